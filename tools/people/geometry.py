"""Affine maps as 2 x 3 matrices, and the few random draws that everything else is made of."""

import math
import random

import cv2
import numpy as np

from pictures import Picture


def chance(probability):
    return random.random() < probability


def log_uniform(low, high):
    return low * (high / low) ** random.random()


def placing(source, target, scale, degrees=0.0, mirror=False, stretch=1.0):
    """The map that mirrors, turns, scales and widens about `source` and brings it to `target`."""
    c, s = scale * math.cos(math.radians(degrees)), scale * math.sin(math.radians(degrees))
    m = -1 if mirror else 1
    a, b, d, e = c * m * stretch, -s * stretch, s * m, c
    x, y = source
    return np.array([[a, b, target[0] - a * x - b * y], [d, e, target[1] - d * x - e * y]])


def warp(pixels, matrix, size, border=cv2.BORDER_CONSTANT):
    """Resamples without smoothing, so that a reduction aliases as the library's own do."""
    return cv2.warpAffine(pixels, matrix, size, flags=cv2.INTER_LINEAR, borderMode=border)


def blend(below, above, alpha):
    """Lays `above` over `below` in place; alpha is in bytes."""
    weight = alpha.astype(np.float32) * np.float32(1 / 255)
    below[:] = cv2.blendLinear(above, below, weight, 1 - weight)


def turned(picture, quarters, mirror=False):
    """The picture mirrored, then turned clockwise by quarters."""
    height, width = picture.pixels.shape[:2]
    middle = np.array([width - 1, height - 1]) / 2
    matrix = placing(middle, middle[::-1] if quarters % 2 else middle, 1, 90 * quarters, mirror)

    def turn(plane):
        plane = cv2.flip(plane, 1) if mirror else plane
        return cv2.rotate(plane, quarters - 1) if quarters else plane

    mask = None if picture.mask is None else turn(picture.mask)
    return Picture(turn(picture.pixels), [face.moved(matrix) for face in picture.faces], mask)


def crop(pixels, box, side, centred=True):
    """The box, padded to a square and sampled as the face detector does; black beyond the picture."""
    x0, y0, x1, y1 = (int(corner) for corner in box)
    extent = max(x1 - x0, y1 - y0, 1)
    if centred:
        x0, y0 = (x0 + x1 - extent) / 2, (y0 + y1 - extent) / 2
    step = extent / side
    matrix = np.array([[step, 0, x0 - 0.499], [0, step, y0 - 0.499]])
    flags = cv2.INTER_NEAREST | cv2.WARP_INVERSE_MAP
    return cv2.warpAffine(pixels, matrix, (side, side), flags=flags), np.array([x0, y0]), step
