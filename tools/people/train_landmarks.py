"""Trains the network that finds eyes, nose and mouth, and with them which way up a face is."""

import random

import numpy as np
import torch
import torch.nn.functional as F

import camera
import pictures
import training
from geometry import chance, crop, log_uniform, turned
from networks import landmark_network
from pictures import Picture
from studio import Studio

SIDE = 64
MEAN, SCALE = (103.52, 116.28, 123.675), 0.017
OUTPUT_UNIT = 16  # pixels; the export folds it into the last layer


def close_up(studio):
    """A small scene around one face."""
    side = int(log_uniform(44, 130))
    middle = np.array([side, side]) / 2
    while True:
        scene = studio.with_faces(side, side / 1.5, side / 1.4, middle)
        for face in scene.faces:
            if face.points is not None and np.allclose(face.centre, middle):  # and not covered
                return Picture(scene.pixels, [face])


def loosely(face):
    """The face's box as a detector might give it."""
    centre = face.centre + np.random.randn(2) * 0.06 * face.size
    half = face.sides / 2 * np.exp(random.gauss(0, 0.11))
    return np.concatenate([centre - half, centre + half])


def example(scene):
    scene = turned(scene, random.randrange(4), chance(0.5))
    (face,) = scene.faces
    pixels, corner, step = crop(camera.shoot(scene.pixels), loosely(face), SIDE)
    return pixels, ((face.points - corner) / step - SIDE / 2) / OUTPUT_UNIT


def downward(points):
    """From between the eyes to the middle of the mouth."""
    return (points[..., 3, :] + points[..., 4, :] - points[..., 0, :] - points[..., 1, :]) / 2


def main():
    options = training.arguments(__doc__, minutes=25)
    studio = Studio(pictures.load(options.pictures))
    scenes = training.Replay(lambda: close_up(studio), uses=5, capacity=20000)

    def batch_loss(network):
        images, points = zip(*(example(scenes.draw()) for _ in range(128)))
        points = torch.from_numpy(np.stack(points)).float()
        found = training.forward(network, training.as_batch(images, MEAN, SCALE)).float().view(-1, 5, 2)
        direction = F.smooth_l1_loss(downward(found), downward(points), beta=0.1)
        return F.smooth_l1_loss(found, points, beta=0.05) + direction

    training.train(landmark_network(), "landmarks", batch_loss, options)


if __name__ == "__main__":
    main()
