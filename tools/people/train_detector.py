"""Trains the face detector."""

import functools
import random

import numpy as np
import torch
import torch.nn.functional as F

import camera
import pictures
import training
from geometry import chance, turned
from networks import Detector
from studio import Studio

MEAN, SCALE = (123.68, 116.78, 103.94), 0.017  # red's mean for blue and blue's for red, as in the library
VARIANCES = np.array([0.1, 0.1, 0.2, 0.2])
SMALLEST_FACE = 13
FACE, BACKGROUND, NEITHER = 1, 0, -1


@functools.cache
def anchors(side):
    """Centre x, centre y and size of every anchor, in the order of the outputs."""
    return np.array([
        ((x + 0.5) * stride, (y + 0.5) * stride, size)
        for stride, sizes in Detector.ANCHORS.items()
        for y in range(side // stride) for x in range(side // stride) for size in sizes
    ], np.float32)


def by_anchor(outputs):
    """The face logit and the four offsets of every anchor."""
    def joined(heads, width):
        return torch.cat([head.permute(0, 2, 3, 1).reshape(len(head), -1, width) for head in heads], 1).float()

    scores = joined(outputs[0::2], 2)
    return scores[..., 1] - scores[..., 0], joined(outputs[1::2], 4)


def targets(faces, side):
    """What every anchor should say: its label and, for a face, its offsets."""
    x, y, size = table = anchors(side).T.copy()
    labels, offsets = np.full(len(x), BACKGROUND, np.int8), np.zeros((len(x), 4), np.float32)
    matches = []
    for face in faces:
        (cx, cy), extent = face.centre.tolist(), float(np.sqrt(face.sides.prod()))
        if min(cx, cy) < -extent / 2 or max(cx, cy) > side + extent / 2:
            continue
        reach, most = (size + extent) / 2, np.minimum(size, extent)
        both = np.clip(reach - np.abs(x - cx), 0, most) * np.clip(reach - np.abs(y - cy), 0, most)
        overlap = both / (size * size + extent * extent - both)
        inside = min(cx, cy, side - cx, side - cy) > 0.15 * extent
        if face.points is None or face.size < SMALLEST_FACE or not inside:
            labels[overlap > 0.15] = NEITHER
        else:
            labels[overlap > 0.3] = NEITHER
            matches.append((face, np.flatnonzero(overlap >= min(0.45, 0.9 * overlap.max()))))
    for face, chosen in matches:
        centres, sizes = table[:2, chosen].T, size[chosen, None]
        labels[chosen] = FACE
        offsets[chosen] = np.hstack([(face.centre - centres) / sizes, np.log(face.sides / sizes)]) / VARIANCES
    return labels, offsets


def example(scene):
    scene = turned(scene, 0 if chance(0.15) else random.randrange(4), chance(0.5))
    pixels, side = camera.shoot(scene.pixels), len(scene.pixels)
    if chance(0.5):  # the padding of a picture that is not square, most often 4 : 3
        axis, edge = random.randrange(2), int(side * (0.75 if chance(0.7) else random.uniform(0.56, 0.9)))
        pixels.swapaxes(0, 1 - axis)[edge:] = 0
        scene.faces = [face for face in scene.faces if face.box[axis] < edge]
        for face in scene.faces:
            face.points = face.points if face.centre[axis] + 0.15 * face.size < edge else None
    return pixels, *targets(scene.faces, side)


def loss_of(network, scenes):
    images, labels, offsets = zip(*map(example, scenes))
    labels, offsets = torch.from_numpy(np.stack(labels)), torch.from_numpy(np.stack(offsets))
    logits, found = by_anchor(training.forward(network, training.as_batch(images, MEAN, SCALE)))
    faces = labels == FACE
    misses = torch.where(faces, -logits, logits)
    focal = F.softplus(misses) * torch.sigmoid(misses) ** 1.5 * (labels != NEITHER)
    boxes = F.smooth_l1_loss(found, offsets, reduction="none", beta=0.5).sum(2) * faces
    losses, counts = (focal + 0.15 * boxes).sum(1), faces.sum(1)
    training.note(scenes, losses / (1 + counts))
    return losses.sum() / max(int(counts.sum()), 20)


def main():
    options = training.arguments(__doc__, minutes=60)
    studio = Studio(pictures.load(options.pictures))
    tiles = training.Replay(lambda: studio.with_faces(128, 16, 72), uses=3, capacity=4000)
    frames = training.Replay(lambda: studio.with_faces(256, 22, 250), uses=3, capacity=1000)

    def batch_loss(network):
        source, count = (tiles, 48) if chance(0.65) else (frames, 16)
        return loss_of(network, [source.draw() for _ in range(count)])

    training.train(Detector(), "detector", batch_loss, options)


if __name__ == "__main__":
    main()
