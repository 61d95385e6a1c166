"""Makes one mask network of several that were trained on from the same weights: it is better than any of them.

average_premasks.py PICTURES CHECKPOINTS OTHER_CHECKPOINTS...
"""

import sys
from pathlib import Path

import torch
from torch import nn

import pictures
import train_premask
import training
from crowds import Crowds
from networks import Premask

EXAMPLES = 400


@torch.no_grad()
def main(folder, target, *sources):
    training.seed(1)
    trained = [torch.load(source / "premask.pt") for source in sources]
    network = Premask()
    network.load_state_dict({name: sum(each[name] for each in trained) / len(trained) for name in trained[0]})

    # The averaged layers give other values than those that the norms have seen.
    for layer in network.modules():
        if isinstance(layer, nn.BatchNorm2d):
            layer.momentum = 1
    crowds = Crowds(pictures.load(folder))
    images = [train_premask.example(crowds.scene(train_premask.SIDE))[0] for _ in range(EXAMPLES)]
    network.train()(training.as_batch(images, train_premask.MEAN, train_premask.SCALE))
    torch.save(network.state_dict(), target / "premask.pt")


if __name__ == "__main__":
    main(sys.argv[1], *map(Path, sys.argv[2:]))
