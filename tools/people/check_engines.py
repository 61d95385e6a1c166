"""Holds the library's engines against torch: check_engines.py CHECKPOINTS RUN_NETWORKS PHOTO...

Also compares the library's input preparation with the one that the networks were trained on.
"""

import subprocess
import sys
import tempfile
from pathlib import Path

import cv2
import numpy as np
import torch

import chain
import export
import train_detector
import train_landmarks
import train_premask
from geometry import crop
from training import as_batch

TOLERANCE = 1e-4
MOST_MEDIAN_LEVELS = 4  # between the two preparations, which round and sample colour differently
NORMALISATIONS = {
    "detector": (train_detector.MEAN, train_detector.SCALE),
    "landmarks": (train_landmarks.MEAN, train_landmarks.SCALE),
    "verifier": (chain.VERIFIER_MEAN, chain.VERIFIER_SCALE),
    "premask": (train_premask.MEAN, 1),
}


def as_nv21(pixels):
    ycc = cv2.cvtColor(pixels, cv2.COLOR_BGR2YCrCb)
    return ycc[..., 0].tobytes() + ycc[::2, ::2, 1:].tobytes()


def training_inputs(pixels):
    whole = (0, 0, *pixels.shape[1::-1])
    return {
        "detector": crop(pixels, whole, 256, centred=False)[0],
        "landmarks": crop(pixels, whole, 64)[0],
        "verifier": chain.verifier_input(pixels, whole),
        "premask": train_premask.with_coarse_colour(cv2.resize(pixels, (train_premask.SIDE,) * 2)),
    }


@torch.no_grad()
def check(networks, run_networks, photo, folder):
    pixels = cv2.imread(photo)
    height, width = (side // 2 * 2 for side in pixels.shape[:2])
    pixels = pixels[:height, :width]
    (folder / "frame").write_bytes(as_nv21(pixels))
    subprocess.run([run_networks, folder / "frame", str(width), str(height), folder], check=True)
    for name, expected in training_inputs(pixels).items():
        given, answer = (np.fromfile(folder / f"{name}.{end}", np.float32) for end in ("in", "out"))
        given = given.reshape(-1, *expected.shape[:2]).transpose(1, 2, 0)
        outputs = networks[name](as_batch([given], *NORMALISATIONS[name]))
        error = np.abs(torch.cat([output.flatten() for output in outputs]).numpy() - answer).max()
        levels = np.median(np.abs(given - expected))
        print(f"{Path(photo).name} {name}: outputs within {error:.1e}, inputs {levels:.1f} levels apart")
        yield error < TOLERANCE and levels < MOST_MEDIAN_LEVELS


def main(checkpoints, run_networks, *photos):
    networks = export.face_networks(Path(checkpoints)) | {"premask": export.premask_network(Path(checkpoints))}
    with tempfile.TemporaryDirectory() as folder:
        passed = [each for photo in photos for each in check(networks, run_networks, photo, Path(folder))]
    return 0 if all(passed) else 1


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:]))
