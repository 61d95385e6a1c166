"""Measures the person's mask on the pictures that were kept out of training: measure.py PICTURES CHECKPOINTS"""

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
from crowds import Crowds, groups_in
from pictures import Picture, skin_colour

LIGHTS = {"as it is": lambda pixels: pixels, "dim": dim}


@torch.no_grad()
def marked_in(network, pixels):
    """What the pipelines take for the person."""
    small = train_premask.with_coarse_colour(cv2.resize(pixels, (train_premask.SIDE,) * 2))
    shares = network(training.as_batch([small], train_premask.MEAN, 1)).softmax(1)[0, 1].numpy()
    mask = cv2.normalize(shares, None, 0, 255, cv2.NORM_MINMAX)
    return cv2.resize(mask, pixels.shape[1::-1], interpolation=cv2.INTER_NEAREST) >= 21


def shares(network, pixels, mask):
    """The overlap over the union of answer and people, and how much of the background is marked."""
    marked, people = marked_in(network, pixels), mask > 127
    return (marked & people).sum() / max((marked | people).sum(), 1), marked[~people].mean()


def moved_sitters(held_out):
    """The sitters of the portraits, each before another photograph."""
    crowds, photos = Crowds(held_out), []
    for background, portrait in zip(held_out["backgrounds"], held_out["portraits"]):
        photos.append(Picture(background.pixels.copy(), [], np.zeros(background.pixels.shape[:2], np.uint8)))
        for sitter in groups_in(portrait):
            crowds.add_group(photos[-1], sitter)
    return [photo for photo in photos if photo.mask.any()]


def main(folder, checkpoints):
    training.seed(1)
    held_out, premask = pictures.load(folder, held_out=True), export.premask_network(checkpoints)
    scenes = [scene for scene in held_out["scenes"] if scene.mask is not None]
    by_tone = sorted(held_out["portraits"], key=lambda portrait: skin_colour(portrait).sum())
    sets = {
        "scenes with people": [scene for scene in scenes if scene.mask.any()],
        "scenes without people": [scene for scene in scenes if not scene.mask.any()],
        "darkest quarter of portraits": by_tone[: len(by_tone) // 4],
        "other portraits": by_tone[len(by_tone) // 4 :],
        "sitters before other pictures": moved_sitters(held_out),
    }
    for name, photos in sets.items():
        for light, expose in LIGHTS.items():
            overlap, spill = np.mean([shares(premask, expose(p.pixels), p.mask) for p in photos], 0)
            print(f"{name:30} {light:9} {len(photos):4}: overlap {overlap:.2f}, background marked {spill:.1%}")


if __name__ == "__main__":
    main(sys.argv[1], Path(sys.argv[2]))
