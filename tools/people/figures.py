"""Whole people made of a portrait's head and shoulders, another skin, other clothes and drawn limbs."""

import math
import random
from dataclasses import dataclass

import cv2
import numpy as np

from geometry import blend, chance, log_uniform, placing, warp
from pictures import Face, Picture, skin_colour

UNIT = 64  # the height of a figure's face, in pixels
CANVAS = (6 * UNIT, 9 * UNIT)
HEAD = np.array([3.0, 1.3]) * UNIT


@dataclass
class Figure:
    pixels: np.ndarray  # B, G, R, alpha
    face: Face
    tone: int  # where its skin stands among the faces, sorted from dark to light


def random_colour():
    grey = 255 * random.random() ** 1.4
    return np.clip(grey + np.random.randn(3) * random.choice([4, 15, 50]), 0, 255)


def smooth_field(size, cells, spread):
    """Random factors around 1 that vary over about `cells` steps."""
    field = 1 + spread * np.random.randn(cells, cells).astype(np.float32)
    return cv2.resize(field, size, interpolation=cv2.INTER_CUBIC)


def patch_of(picture, size, scale):
    height, width = picture.pixels.shape[:2]
    source = (random.uniform(0, width), random.uniform(0, height))
    matrix = placing(source, (size[0] / 2, size[1] / 2), scale, random.uniform(0, 360))
    return warp(picture.pixels, matrix, size, cv2.BORDER_REFLECT)


def cloth(backgrounds, size, colour=None):
    """Plain, folded or patterned material."""
    small = (size[0] // 2, size[1] // 2)
    pattern = patch_of(random.choice(backgrounds), small, log_uniform(0.3, 2)).astype(np.float32)
    if colour is None and chance(0.15):
        return cv2.resize(pattern.astype(np.uint8), size)
    folds = 1 + (pattern[..., 1] - pattern[..., 1].mean()) * log_uniform(0.002, 0.008)
    shade = folds * smooth_field(small, random.randint(5, 24), 0.14)
    colour = random_colour() if colour is None else colour
    return cv2.resize(cv2.convertScaleAbs(cv2.merge([shade * float(c) for c in colour])), size)


def at(point):
    return tuple(int(value) for value in HEAD + np.asarray(point) * UNIT)


def limb(layer, start, degrees, length, width):
    """Draws a limb that hangs from `start`, and gives its end. Measures are in face heights."""
    angle = math.radians(degrees)
    end = (start[0] + length * math.sin(angle), start[1] + length * math.cos(angle))
    cv2.line(layer, at(start), at(end), 255, int(width * UNIT))
    return end


def body_layers():
    """The shapes of trousers, shirt and bare skin in a random pose."""
    trousers, shirt, skin = np.zeros((3, CANVAS[1], CANVAS[0]), np.uint8)
    half, middle = random.uniform(0.6, 1.1), random.gauss(0, 0.15)
    hip, waist = middle + random.gauss(0, 0.3), random.uniform(2.7, 3.5)
    shoulder = random.uniform(0.75, 1.05)
    outline = [(-0.25, 0.5), (middle - half, shoulder), (hip - 0.85 * half, waist)]
    outline += [(hip + 0.85 * half, waist), (middle + half, shoulder), (0.25, 0.5)]
    cv2.fillPoly(shirt, [np.array([at(point) for point in outline])], 255)
    sleeves = random.choice([(skin, skin), (shirt, skin), (shirt, skin), (shirt, shirt), (shirt, shirt)])
    for side in (-1, 1):
        lift = side * (random.uniform(-5, 18) if chance(0.87) else random.uniform(25, 110))
        elbow = limb(sleeves[0], (middle + side * (half - 0.1), shoulder + 0.22), lift, 1.25, 0.52)
        bend = lift + (random.gauss(0, 20) if chance(0.4) else random.uniform(-160, 160))
        limb(skin, limb(sleeves[1], elbow, bend, 1.1, 0.38), bend, 0.35, 0.36)
        stride = side * abs(random.gauss(0, 10 if chance(0.7) else 45))
        knee = limb(trousers, (hip + side * 0.42 * half, waist), stride, 1.9, 0.85 * half)
        limb(trousers if chance(0.8) else skin, knee, random.gauss(0, 12), 1.9, 0.55)
    return trousers, shirt, skin


def with_skin(portrait, colour):
    """The portrait's pixels with whatever has the hue of its skin brought to `colour`."""
    own = skin_colour(portrait)
    pixels = portrait.pixels.astype(np.float32) + 1
    hue = pixels[..., 0] / pixels[..., 2] - own[0] / own[2], pixels[..., 1] / pixels[..., 2] - own[1] / own[2]
    likeness = np.exp(-(hue[0] ** 2 + hue[1] ** 2) / 0.05)
    gains = cv2.merge([1 + likeness * float(gain - 1) for gain in colour / own])
    return cv2.convertScaleAbs(pixels * gains)


def bust(portrait, face, colour):
    """Head and shoulders on the canvas: pixels, alpha that fades out at the portrait's frame, face."""
    height, width = portrait.mask.shape
    x, y = np.arange(width)[None], np.arange(height)[:, None]
    below_chin = (y - face.box[3]) / face.size
    if chance(0.5):  # keep the clothes
        fade = np.minimum(np.minimum(x, width - 1 - x), height - 1 - y) / (0.12 * face.size)
        fade = np.maximum(fade, -8 * below_chin)
    else:
        fade = 1.5 - 7 * below_chin - 5 * np.abs(x - face.centre[0]) / face.size
        fade = np.maximum(fade, -8 * below_chin - 1)
    alpha = (portrait.mask * np.clip(fade, 0, 1)).astype(np.uint8)
    matrix = placing(face.centre, HEAD, UNIT / face.size)
    pixels = warp(cv2.blur(with_skin(portrait, colour), (2, 2)), matrix, CANVAS)
    return pixels, cv2.erode(warp(alpha, matrix, CANVAS), np.ones((2, 2))), face.moved(matrix)


def draw_hair(layer):
    """Long hair, a hood or a hat, to be seen behind the head."""
    drop = random.uniform(-0.35, 0.35)
    axes = (int(UNIT * random.uniform(0.48, 0.72)), int(UNIT * (0.68 + drop * 0.9)))
    cv2.ellipse(layer, at((random.gauss(0, 0.07), drop - 0.08)), axes, random.gauss(0, 8), 0, 360, 255, -1)
    return layer


def rounded(pixels, shape, light):
    """Darkens a shape's edges on the side away from the light."""
    lit = cv2.blur(shape, (15, 15), anchor=light) // 2 + 128
    return cv2.multiply(pixels, cv2.cvtColor(lit, cv2.COLOR_GRAY2BGR), scale=1 / 255)


def make_figure(portrait, backgrounds, colour, tone):
    face = max((face for face in portrait.faces if face.points is not None), key=lambda face: face.size)
    head, head_alpha, face = bust(portrait, face, colour)
    hair_colour = np.array([0.6, 0.8, 1.0]) * log_uniform(12, 170) if chance(0.75) else None
    layers = list(zip(body_layers(), (None, None, colour)))
    if chance(0.45):
        layers.append((draw_hair(np.zeros_like(head_alpha)), hair_colour))
    pixels, alpha = cloth(backgrounds, CANVAS), np.zeros_like(head_alpha)
    light = tuple(np.random.randint(0, 15, 2).tolist())
    for shape, shade in layers:
        cv2.copyTo(rounded(cloth(backgrounds, CANVAS, shade), shape, light), shape, pixels)
        alpha |= shape
    if chance(0.5):  # most portraits have grey hair
        brow = int(face.box[1] + 0.2 * UNIT)
        dye = np.interp(np.arange(brow), [brow - 0.2 * UNIT, brow], [random.uniform(0.1, 0.6), 1])
        head[:brow] = head[:brow] * dye[:, None, None]
    blend(pixels, head, head_alpha)
    return Figure(np.dstack([pixels, np.maximum(cv2.blur(alpha, (3, 3)), head_alpha)]), face, tone)


def drawn_face(skin):
    """A face of a few shaded shapes, framed like the photographed ones."""
    pixels = np.full((112, 112, 3), random_colour(), np.uint8)
    dark = (skin * random.uniform(0.1, 0.4)).tolist()
    eye, mouth, line = random.randint(16, 21), random.randint(11, 17), random.randint(2, 4)
    eye_y, mouth_y = random.randint(36, 46), random.randint(78, 86)

    def oval(x, y, width, height, colour, arc=(0, 360), thickness=-1):
        cv2.ellipse(pixels, (x, y), (width, height), 0, *arc, list(colour), thickness, cv2.LINE_AA)

    oval(56, 34, 52, 58, dark)
    oval(56, 52, 43, 55, skin.tolist())
    white, iris = (random.randint(7, 10), random.randint(3, 6)), random.randint(3, 5)
    for x in (56 - eye, 56 + eye):
        oval(x, eye_y, *white, [min(255, 1.5 * skin.max())] * 3)
        oval(x, eye_y, iris, iris, dark)
        oval(x, eye_y - 8, 11, 4, dark, (200, 340), line)
    oval(56, 63, 7, 4, (skin * 0.7).tolist(), (0, 180), random.choice([-1, 2]))
    lips = (skin * (0.5, 0.45, 0.8)).tolist()
    oval(56, mouth_y, mouth, random.randint(2, 7), lips, (0, random.choice([180, 360])), random.choice([-1, 3]))
    pixels = cv2.convertScaleAbs(pixels * smooth_field((112, 112), 3, 0.1)[..., None])
    points = [(56 - eye, eye_y), (56 + eye, eye_y), (56, 62), (56 - mouth, mouth_y), (56 + mouth, mouth_y)]
    return Picture(pixels, [Face(np.array([13.0, -3, 99, 107]), np.array(points, float))])
