"""What a phone makes of a scene at night: dark, tinted, noisy, with colour at half resolution."""

import random

import cv2
import numpy as np

from geometry import chance, log_uniform

GAMMA = 2.2
LEVELS = np.arange(256, dtype=np.float32)[:, None] / 255
NOISE_SIDE = 768


def noise_field(seed):
    """Unit noise: luma's for every pixel, chroma's shared by 2 x 2 pixels."""
    rng = np.random.default_rng(seed)
    luma = rng.standard_normal((NOISE_SIDE, NOISE_SIDE, 1))
    u, v = rng.standard_normal((2, NOISE_SIDE // 2, NOISE_SIDE // 2)).repeat(2, 1).repeat(2, 2)
    chroma = np.dstack([1.77 * u, -0.34 * u - 0.71 * v, 1.4 * v])
    return [(luma + share * chroma).astype(np.float32) for share in (0.2, 0.6, 1.0)]


NOISE = noise_field(0)


def darken(pixels, stops, cast=(1, 1, 1), contrast=1.0, haze=0.0):
    curve = (haze + (1 - haze) * LEVELS**contrast) * np.float32(cast) * 2 ** (-stops / GAMMA)
    return cv2.LUT(pixels, np.minimum(curve * 255 + 0.5, 255).astype(np.uint8)[None])


def add_noise(pixels, sigma):
    height, width = pixels.shape[:2]
    y, x = random.randrange(NOISE_SIDE - height), random.randrange(NOISE_SIDE - width)
    noise = random.choice(NOISE)[y : y + height, x : x + width]
    return cv2.addWeighted(pixels, 1, noise, sigma, 0, dtype=cv2.CV_8U)


def shoot(pixels, most_noise=9.0):
    """The scene under a random light and exposure."""
    if chance(0.25):
        grey = cv2.cvtColor(cv2.cvtColor(pixels, cv2.COLOR_BGR2GRAY), cv2.COLOR_GRAY2BGR)
        saturation = 0 if chance(0.25) else random.uniform(0.3, 1.5)
        pixels = cv2.addWeighted(pixels, saturation, grey, 1 - saturation, 0)
    dim = chance(0.6)
    stops = random.uniform(1.5, 5) if dim else random.uniform(-0.8, 1.5)
    warmth = random.gauss(0.02, 0.11)
    cast = (1 - warmth, random.gauss(1, 0.035), 1 + warmth / 2)
    if chance(0.12):  # a lamp's colour, orange as a rule
        cast = np.random.uniform(0.2, 1.3, 3)
        cast = cast if chance(0.3) else np.sort(cast)
    haze = random.uniform(0, 0.2) if chance(0.2) else 0
    pixels = darken(pixels, stops, cast, log_uniform(0.75, 1.4), haze)
    return add_noise(pixels, log_uniform(most_noise / 7, most_noise) if dim or chance(0.4) else 0.5)


def dim(pixels, sigma=5):
    """The shot that the measurements call dim."""
    return add_noise(darken(pixels, stops=4), sigma)
