"""Trains the verifier on the boxes and false alarms of the trained detector and landmark network."""

import random

import cv2
import numpy as np
import torch
import torch.nn.functional as F

import camera
import pictures
import training
from chain import VERIFIER_MEAN, VERIFIER_SCALE, Chain, quarters_to_upright, verifier_input
from geometry import chance, log_uniform, placing, turned, warp
from figures import random_colour
from networks import verifier_network
from pictures import Face, Picture, overlaps
from studio import Studio
from train_landmarks import close_up, loosely

SIDE = 384
LEAST_LOGIT = -2  # candidates far below the threshold are never asked about


def cut_out(scene, box, quarters):
    """The box with some of its surroundings, turned."""
    face = Face(box)
    corner = np.maximum(face.centre - 0.7 * face.size, 0).astype(int)
    x1, y1 = (face.centre + 0.7 * face.size).astype(int)
    pixels = scene.pixels[corner[1] : y1, corner[0] : x1].copy()
    return turned(Picture(pixels, [face.moved(placing(corner, (0, 0), 1))]), quarters)


class Miner:
    """Sorts what the detector proposes for new scenes into faces and false alarms."""

    def __init__(self, studio, chain):
        self.studio, self.chain, self.faces, self.false_alarms = studio, chain, [], []

    def mine(self):
        scene = self.studio.with_faces(SIDE, 28, 200) if chance(0.4) else self.studio.backdrop(SIDE)
        scene = turned(scene, random.randrange(4))
        shot = camera.shoot(scene.pixels)
        for box, logit in self.chain.candidates(shot, 2 + len(scene.faces[:4])):
            if logit < LEAST_LOGIT or not (0 < box[:2] + box[2:]).all() or not (box[:2] + box[2:] < 2 * SIDE).all():
                continue
            shares = [overlaps(box[None], face.box[None]).item() for face in scene.faces]
            if max(shares, default=0) < 0.08:
                self.false_alarms.append(cut_out(scene, box, quarters_to_upright(self.chain.points(shot, box))))
            elif max(shares) > 0.45 and (points := scene.faces[np.argmax(shares)].points) is not None:
                self.faces.append(cut_out(scene, box, quarters_to_upright(points)))

    def false_alarm(self):
        while not self.false_alarms:
            self.mine()
        return self.false_alarms.pop()

    def face(self):
        if chance(0.12):  # few, but as hard as faces are in life
            scene = random.choice(self.studio.peopled)
            face = random.choice([face for face in scene.faces if face.points is not None])
            return cut_out(scene, face.box, 0)
        return self.faces.pop() if self.faces else close_up(self.studio)


def spoilt(patch):
    """Tilted, resized, blurred and partly covered: the face crops are all too clear."""
    middle, scale = np.array(patch.pixels.shape[1::-1]) / 2, log_uniform(0.7, 1.3)
    scale = max(scale, 36 / patch.faces[0].size)
    matrix = placing(middle, middle * scale, scale, random.gauss(0, 10), chance(0.5), log_uniform(0.87, 1.15))
    pixels = warp(patch.pixels, matrix, tuple(int(side) + 1 for side in 2 * middle * scale), cv2.BORDER_REPLICATE)
    face = patch.faces[0].moved(matrix)
    if chance(0.25):
        centre, sides = face.centre + np.random.uniform(-0.5, 0.5, 2) * face.size, np.random.uniform(0.1, 0.6, 2)
        shape = tuple(centre), tuple(sides * face.size), random.uniform(0, 180)
        cv2.ellipse(pixels, shape, random_colour().tolist(), -1)
    if chance(0.35):
        pixels = cv2.blur(pixels, tuple(1 + int(face.size * random.uniform(0.02, 0.1)) for _ in range(2)))
    return pixels, face


def example(patch):
    pixels, face = spoilt(patch)
    return verifier_input(camera.shoot(pixels), loosely(face))


def main():
    options = training.arguments(__doc__, minutes=25)
    miner = Miner(Studio(pictures.load(options.pictures)), Chain(options.checkpoints, with_verifier=False))
    false_alarms = training.Replay(miner.false_alarm, uses=20, capacity=3000)
    faces = training.Replay(miner.face, uses=12, capacity=3000)
    labels = torch.arange(128) % 2

    def batch_loss(network):
        patches = [(faces if label else false_alarms).draw() for label in labels.tolist()]
        images = training.as_batch(list(map(example, patches)), VERIFIER_MEAN, VERIFIER_SCALE)
        losses = F.cross_entropy(training.forward(network, images).float(), labels, reduction="none")
        training.note(patches, losses)
        return losses.mean()

    training.train(verifier_network(), "verifier", batch_loss, options)


if __name__ == "__main__":
    main()
