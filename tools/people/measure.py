"""Measures the face search and the mask on the pictures that were kept out of training."""

import random
import sys
from collections import namedtuple
from pathlib import Path

import cv2
import numpy as np
import torch

import camera
import export
import pictures
import train_premask
import training
from chain import Chain, quarters_to_upright
from geometry import log_uniform, placing, turned, warp
from networks import DETECTOR_THRESHOLD, VERIFIER_THRESHOLD
from pictures import Picture, overlaps, skin_colour
from studio import Studio

FRAME = (500, 374)
Outcome = namedtuple("Outcome", "detector verifier is_face is_upright")


def dim(pixels, sigma=5):
    return camera.add_noise(camera.darken(pixels, stops=4), sigma)


def framed(photo, face=None):
    """The photograph at 500 pixels, or as much of it as makes the face a twelfth of that or more."""
    sides = np.array(photo.pixels.shape[1::-1])
    scale = max(FRAME / sides)
    centre = sides / 2
    if face is not None:
        scale = max(scale, FRAME[0] / 12 * log_uniform(1, 1.6) / face.size)
        reach = np.array(FRAME) / 2 / scale
        centre = np.clip(face.centre + np.random.uniform(-0.5, 0.5, 2) * reach, reach, sides - reach)
    matrix = placing(centre, np.array(FRAME) / 2, scale)
    return Picture(warp(photo.pixels, matrix, FRAME, cv2.BORDER_REPLICATE), [f.moved(matrix) for f in photo.faces])


def pasted(studio, faces):
    """Scenes of one figure each, with these faces."""
    studio.faces, studio.figures = faces, []
    scenes = [studio.backdrop(FRAME[0]) for _ in range(300)]
    for scene in scenes:
        studio.add_person(scene, np.random.uniform(100, 280, 2), log_uniform(42, 150))
    return [Picture(scene.pixels[: FRAME[1]], scene.faces) for scene in scenes]


def face_sets(held_out):
    studio = Studio(held_out)
    by_tone, third = studio.faces, len(studio.faces) // 3
    faces = [(s, f) for s in held_out["scenes"] for f in s.faces if f.points is not None and f.size > 20]
    return {
        "scenes": [framed(scene, face) for scene, face in faces * 4],
        "portraits": held_out["portraits"],
        "darkest third of faces": pasted(studio, by_tone[:third]),
        "lightest third of faces": pasted(studio, by_tone[-third:]),
        "no face": [framed(photo) for photo in held_out["backgrounds"] * 2],
    }


def outcome(chain, picture, dimmed, quarters):
    picture = turned(picture, quarters)
    pixels = dim(picture.pixels) if dimmed else picture.pixels
    ((box, logit),) = chain.candidates(pixels, 1)
    found = quarters_to_upright(chain.points(pixels, box))
    is_face = any(overlaps(box[None], face.box[None]).item() > 0.3 for face in picture.faces)
    return Outcome(logit, chain.verdict(pixels, box, found), is_face, (found + quarters) % 4 == 0)


def outcomes(chain, held_out):
    for name, photos in face_sets(held_out).items():
        for light, dimmed, turns in (("as is", False, [0]), ("dim", True, [0]), ("dim, turned", True, [1, 2, 3])):
            yield f"{name}, {light}", [outcome(chain, photo, dimmed, random.choice(turns)) for photo in photos]


def report_faces(name, results, thresholds=(DETECTOR_THRESHOLD, VERIFIER_THRESHOLD)):
    reported = [r for r in results if r.detector >= thresholds[0] and r.verifier > thresholds[1]]
    hits = [r for r in reported if r.is_face]
    line = f"{name:38} {len(results):4} pictures: face {len(hits) / len(results):4.0%}"
    line += f", something else {(len(reported) - len(hits)) / len(results):5.1%}"
    print(line + (f", right turn {np.mean([r.is_upright for r in hits]):4.0%}" if hits else ""))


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
    for name, results in outcomes(Chain(checkpoints), held_out):
        report_faces(name, results)


if __name__ == "__main__":
    main(sys.argv[1], Path(sys.argv[2]))
