"""Measures the person's mask on the pictures that were kept out of training: measure.py PICTURES CHECKPOINTS

The scenes with people are halved, and each half is measured with the edge that suits the other.
"""

import sys
from pathlib import Path

import cv2
import numpy as np
import torch

import export
import pictures
import train_premask
import training
from camera import dim
from pictures import skin_colour

EDGES = np.arange(-1.6, 1.7, 0.4)
LIGHTS = {"as it is": lambda pixels: pixels, "dim": dim}


@torch.no_grad()
def marked_in(network, pixels):
    """What the pipelines take for the person."""
    small = train_premask.with_coarse_colour(cv2.resize(pixels, (train_premask.SIDE,) * 2))
    shares = network(training.as_batch([small], train_premask.MEAN, 1)).softmax(1)[0, 1].numpy()
    mask = cv2.normalize(shares, None, 0, 255, cv2.NORM_MINMAX)
    return cv2.resize(mask, pixels.shape[1::-1], interpolation=cv2.INTER_NEAREST) >= 21


def shares(network, photo, expose):
    """The overlap over the union of mask and people, and how much of the background is marked."""
    marked, people = marked_in(network, expose(photo.pixels)), photo.mask > 127
    either = (marked | people).sum()
    return (marked & people).sum() / either if either else 1.0, marked[~people].mean()


def measured(network, photos):
    """The two shares by light."""
    return np.array([np.mean([shares(network, photo, expose) for photo in photos], 0) for expose in LIGHTS.values()])


def report(name, count, found):
    for light, (overlap, spill) in zip(LIGHTS, found):
        print(f"{name:30} {light:9} {count:4}: overlap {overlap:.2f}, background marked {spill:.1%}")


def main(folder, checkpoints):
    training.seed(1)
    held_out = pictures.load(folder, held_out=True)
    scenes = [scene for scene in held_out["scenes"] if scene.mask is not None]
    peopled = [scene for scene in scenes if scene.mask.any()]
    halves = [[measured(export.premask_network(checkpoints, edge), peopled[i::2]) for edge in EDGES] for i in range(2)]
    best = [np.argmax([found[:, 0].mean() for found in half]) for half in halves]
    print("best edges by half:", *EDGES[best])
    report("scenes with people", len(peopled), np.mean([halves[0][best[1]], halves[1][best[0]]], 0))

    premask = export.premask_network(checkpoints)
    by_tone = sorted(held_out["portraits"], key=lambda portrait: skin_colour(portrait).sum())
    others = {
        "darkest quarter of portraits": by_tone[: len(by_tone) // 4],
        "other portraits": by_tone[len(by_tone) // 4 :],
        "scenes without people": [scene for scene in scenes if not scene.mask.any()],
    }
    for name, photos in others.items():
        report(name, len(photos), measured(premask, photos))


if __name__ == "__main__":
    main(sys.argv[1], Path(sys.argv[2]))
