"""Trains the network that marks people."""

import cv2
import numpy as np
import torch
import torch.nn.functional as F

import camera
import pictures
import training
from crowds import Crowds
from geometry import chance
from networks import Premask
from pictures import UNKNOWN

SIDE = 112
NEGLIGIBLE = 20  # pixels of person
MEAN, SCALE = 128.0, 1 / 64  # the library does not scale: the export folds that into the first layer


def with_coarse_colour(pixels):
    """One chroma sample for 2 x 2 pixels, as in NV21."""
    ycc = cv2.cvtColor(pixels, cv2.COLOR_BGR2YCrCb)
    coarse = cv2.resize(ycc[::2, ::2], (SIDE, SIDE), interpolation=cv2.INTER_NEAREST)
    coarse[..., 0] = ycc[..., 0]
    return cv2.cvtColor(coarse, cv2.COLOR_YCrCb2BGR)


def example(scene):
    pixels, mask = scene.pixels, scene.mask
    if chance(0.5):
        pixels, mask = cv2.flip(pixels, 1), cv2.flip(mask, 1)
    return camera.shoot(with_coarse_colour(pixels), most_noise=6), mask


def mask_loss(logits, masks):
    """Cross entropy, and what each picture lacks of a full overlap of answer and mask."""
    known = (masks != UNKNOWN).float()
    people, marked = known * masks / 255, known * logits.sigmoid()
    shared = (people * marked).sum((1, 2))
    either = (people + marked).sum((1, 2)) - shared
    overlap = (shared + NEGLIGIBLE) / (either + NEGLIGIBLE)
    return F.binary_cross_entropy_with_logits(logits, masks / 255, known) + (1 - overlap.mean()) / 2


def main():
    options = training.arguments(__doc__, minutes=60)
    crowds = Crowds(pictures.load(options.pictures))
    scenes = training.Replay(lambda: crowds.scene(SIDE), uses=3, capacity=6000)

    def batch_loss(network):
        images, masks = zip(*(example(scenes.draw()) for _ in range(48)))
        logits = training.forward(network, training.as_batch(images, MEAN, SCALE))[:, 0].float()
        return mask_loss(logits, torch.from_numpy(np.stack(masks)))

    training.train(Premask(), "premask", batch_loss, options)


if __name__ == "__main__":
    main()
