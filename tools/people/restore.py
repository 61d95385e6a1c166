"""Makes checkpoints of the shipped face networks, so that a training can go on from them.

restore.py PICTURES CHECKPOINTS MODELS
"""

import sys
from pathlib import Path

import numpy as np
import torch
import torch.fx
from torch import nn

import export
import networks
import pictures
import train_detector
import train_landmarks
import train_verifier
import training
from check_engines import NORMALISATIONS
from studio import Studio

FLOATS = slice(32, -2)  # of a weights file, which has room at both ends
EXAMPLES = 200


def layers(network):
    """Those with parameters, in the order in which they run."""
    nodes = (node for node in torch.fx.symbolic_trace(network).graph.nodes if node.op == "call_module")
    return [layer for node in nodes if list((layer := network.get_submodule(node.target)).parameters())]


@torch.no_grad()
def fill(network, floats):
    """Spreads a model's floats over the layers; the norms take over the lengths of the filters before them."""
    run = layers(network)
    for layer, norm in zip(run, run[1:] + [None]):
        if isinstance(layer, nn.BatchNorm2d):
            continue
        for values in (layer.weight, norm.bias if layer.bias is None else layer.bias):
            values.copy_(floats[: values.numel()].view_as(values))
            floats = floats[values.numel() :]
        if layer.bias is None:
            norm.weight.copy_(layer.weight.flatten(1).norm(dim=1) + 1e-6)
            norm.running_var.fill_(1 - norm.eps)
            layer.weight /= norm.weight.view(-1, 1, 1, 1)
    assert len(floats) == 0


@torch.no_grad()
def measure_norms(network, batch):
    """Gives the batch norms the statistics of a batch, and the same results as before."""

    def adjust(norm, inputs, output):
        (values,) = inputs
        variance, mean = torch.var_mean(values, (0, 2, 3), unbiased=False)
        gain = norm.weight / torch.sqrt(norm.running_var + norm.eps)
        norm.bias += gain * (mean - norm.running_mean)
        norm.weight.copy_(gain * torch.sqrt(variance + norm.eps))
        norm.running_mean.copy_(mean)
        norm.running_var.copy_(variance)

    hooks = [layer.register_forward_hook(adjust) for layer in layers(network) if isinstance(layer, nn.BatchNorm2d)]
    network.eval()(batch)
    for hook in hooks:
        hook.remove()


def main(folder, checkpoints, models):
    training.seed(1)
    studio = Studio(pictures.load(folder))
    restored = {
        "detector": networks.Detector(),
        "landmarks": networks.landmark_network(),
        "verifier": networks.verifier_network(),
    }
    for name, network in restored.items():
        fill(network, torch.from_numpy(np.fromfile(models / f"face_{name}_weights.bin", np.float32)[FLOATS]))
    with torch.no_grad():  # what the export folds in
        for head in restored["detector"].scores:
            head.bias[1::2] -= export.LIBRARY_THRESHOLD - networks.DETECTOR_THRESHOLD
        for values in restored["landmarks"][-1].parameters():
            values /= train_landmarks.OUTPUT_UNIT
        restored["verifier"][-1].bias[1] += networks.VERIFIER_THRESHOLD
    examples = {
        "detector": lambda: train_detector.example(studio.with_faces(256, 22, 250))[0],
        "landmarks": lambda: train_landmarks.example(train_landmarks.close_up(studio))[0],
        "verifier": lambda: train_verifier.example(train_landmarks.close_up(studio)),
    }
    for name, example in examples.items():
        batch = training.as_batch([example() for _ in range(EXAMPLES)], *NORMALISATIONS[name])
        measure_norms(restored[name], batch)
        torch.save(restored[name].state_dict(), checkpoints / f"{name}.pt")


if __name__ == "__main__":
    main(sys.argv[1], *map(Path, sys.argv[2:]))
