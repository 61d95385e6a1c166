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
from pictures import skin_colour


@torch.no_grad()
def marked_in(network, pixels):
    """What the pipelines take for the person."""
    small = train_premask.with_coarse_colour(cv2.resize(pixels, (train_premask.SIDE,) * 2))
    shares = network(training.as_batch([small], train_premask.MEAN, 1)).softmax(1)[0, 1].numpy()
    mask = cv2.normalize(shares, None, 0, 255, cv2.NORM_MINMAX)
    return cv2.resize(mask, pixels.shape[1::-1], interpolation=cv2.INTER_NEAREST) >= 21


def report_masks(name, network, photos):
    for light, expose in (("as is", lambda pixels: pixels), ("dim", dim)):
        pairs = [(marked_in(network, expose(photo.pixels)), photo.mask > 127) for photo in photos]
        overlap = np.mean([(marked & person).sum() / (marked | person).sum() for marked, person in pairs])
        spill = np.mean([marked[~person].mean() for marked, person in pairs])
        print(f"mask, {name}, {light}: {len(photos)} pictures, overlap {overlap:.2f}, background marked {spill:.1%}")


def main(folder, checkpoints):
    training.seed(1)
    held_out = pictures.load(folder, held_out=True)
    premask = export.premask_network(checkpoints)
    report_masks("scenes", premask, [scene for scene in held_out["scenes"] if scene.mask is not None])
    by_tone = sorted(held_out["portraits"], key=lambda portrait: skin_colour(portrait).sum())
    report_masks("darkest quarter of portraits", premask, by_tone[: len(by_tone) // 4])
    report_masks("other portraits", premask, by_tone[len(by_tone) // 4 :])


if __name__ == "__main__":
    main(sys.argv[1], Path(sys.argv[2]))
