"""Measures the face search on the pictures that were kept out of training: measure_faces.py PICTURES CHECKPOINTS

They are halved, and each half is measured with the thresholds that suit the other.
"""

import random
import sys
from collections import namedtuple
from itertools import product
from pathlib import Path

import cv2
import numpy as np

import pictures
import training
from camera import dim
from chain import Chain, quarters_to_upright
from geometry import log_uniform, placing, turned, warp
from pictures import Picture, overlaps
from studio import Studio

FRAME = (500, 374)
LIGHTS = {"as it is": (False, [0]), "dim": (True, [0]), "dim and turned": (True, [1, 2, 3])}
MOST_FALSE = 0.015  # of the pictures without a face, on average over the lights
Outcome = namedtuple("Outcome", "detector verifier is_face is_upright")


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


def parts(photo, count):
    """Nearer views of a photograph without a face."""
    sides = np.array(photo.pixels.shape[1::-1])
    corners = [np.random.uniform(0, 0.4, 2) * sides for _ in range(count)]
    boxes = [np.concatenate([corner, corner + 0.6 * sides]).astype(int) for corner in corners]
    return [framed(Picture(photo.pixels[y0:y1, x0:x1])) for x0, y0, x1, y1 in boxes]


def is_hard(crop):
    """Whether the head is turned so far that the nose meets an eye, or leans."""
    (x0, y0), (x1, y1), (nose, _) = crop.faces[0].points[:3]
    return not 0.12 < (nose - x0) / (x1 - x0) < 0.88 or abs(y1 - y0) > 0.45 * abs(x1 - x0)


def pasted(studio, faces, count):
    """Scenes of one figure each, with these faces."""
    studio.faces, studio.figures = faces, []
    scenes = [studio.backdrop(FRAME[0]) for _ in range(count)]
    for scene in scenes:
        studio.add_person(scene, np.random.uniform(100, 280, 2), log_uniform(42, 150))
    return [Picture(scene.pixels[: FRAME[1]], scene.faces) for scene in scenes]


def face_sets(held_out):
    """Every scene counts alike, whether it shows one face or a crowd."""
    scenes, studio = [], Studio(held_out)
    for scene in held_out["scenes"]:
        faces = [face for face in scene.faces if face.points is not None and face.size > 20]
        scenes += [framed(scene, random.choice(faces)) for _ in range(6 if faces else 0)]
    by_tone = studio.faces
    return {
        "everyday scenes": scenes,
        "hard heads": pasted(studio, list(filter(is_hard, by_tone)), 100),
        "darkest third of faces": pasted(studio, by_tone[: len(by_tone) // 3], 60),
        "lightest third of faces": pasted(studio, by_tone[-len(by_tone) // 3 :], 60),
        "portraits": held_out["portraits"],
        "no face": [part for photo in held_out["backgrounds"] for part in (framed(photo), *parts(photo, 2))],
    }


def outcome(chain, picture, dimmed, quarters):
    picture = turned(picture, quarters)
    pixels = dim(picture.pixels) if dimmed else picture.pixels
    ((box, logit),) = chain.candidates(pixels, 1)
    found = quarters_to_upright(chain.points(pixels, box))
    is_face = any(overlaps(box[None], face.box[None]).item() > 0.3 for face in picture.faces)
    return Outcome(logit, chain.verdict(pixels, box, found), is_face, (found + quarters) % 4 == 0)


def outcomes(chain, held_out):
    """By set of pictures and by light."""
    return {
        (name, light): [outcome(chain, photo, dimmed, random.choice(turns)) for photo in photos]
        for name, photos in face_sets(held_out).items()
        for light, (dimmed, turns) in LIGHTS.items()
    }


def rates(results, thresholds):
    """How often a face is reported, how often something else, and how often a face's turn is right."""
    reported = [r for r in results if r.detector >= thresholds[0] and r.verifier > thresholds[1]]
    hits = [r for r in reported if r.is_face]
    upright = sum(r.is_upright for r in hits) / max(len(hits), 1)
    return np.array([len(hits) / len(results), (len(reported) - len(hits)) / len(results), upright])


def best_thresholds(results):
    """Those that find most faces, the scenes' above all, and report few where there is none."""
    def merit(thresholds):
        found = {key: rates(each, thresholds) for key, each in results.items()}
        excess = max(np.mean([found["no face", light][1] for light in LIGHTS]) - MOST_FALSE, 0)
        return sum(found[key][0] * (3 if key[0] == "everyday scenes" else 1) for key in found) - 100 * excess

    return max(product(np.arange(-2, 2, 0.1), np.arange(-4, 3, 0.25)), key=merit)


def main(folder, checkpoints):
    training.seed(1)
    chain, held_out = Chain(checkpoints), pictures.load(folder, held_out=True)
    halves = [{group: photos[i::2] for group, photos in held_out.items()} for i in range(2)]
    results = [outcomes(chain, half) for half in halves]
    thresholds = [best_thresholds(half) for half in reversed(results)]
    print("thresholds of the detector and the verifier, by half:", *np.round(thresholds, 2))
    for name, light in results[0]:
        found, false, upright = np.mean([rates(half[name, light], t) for half, t in zip(results, thresholds)], 0)
        count = sum(len(half[name, light]) for half in results)
        print(f"{name:24} {light:15} {count:4}: face {found:4.0%}, not a face {false:5.1%}, right turn {upright:4.0%}")
    both = {key: results[0][key] + results[1][key] for key in results[0]}
    print("for networks.py, from all pictures:", *np.round(best_thresholds(both), 2))


if __name__ == "__main__":
    main(sys.argv[1], Path(sys.argv[2]))
