"""Scenes for the mask network: photographs seen anew, and people before other backgrounds."""

import random
from dataclasses import dataclass

import cv2
import numpy as np

from geometry import blend, chance, log_uniform, placing, warp
from pictures import UNKNOWN, Picture
from studio import Studio


def repainted(pixels):
    """The colours changed from place to place, as if clothes and walls were others."""
    paint = 1 + random.uniform(0, 0.25) * np.random.randn(*np.random.randint(2, 6, 2), 3)
    paint = cv2.resize(paint.astype(np.float32), pixels.shape[1::-1], interpolation=cv2.INTER_CUBIC)
    return cv2.multiply(pixels, paint, dtype=cv2.CV_8U)


def part_of(photo, side):
    """Most of a photograph, or a part of it, squeezed into a square."""
    sides = np.array(photo.pixels.shape[1::-1])
    share, stretch = (1, 1) if chance(0.15) else (log_uniform(0.4, 1), log_uniform(0.65, 1.55))
    part = sides * np.minimum([share * stretch, share / stretch], 1)
    scale = side / part
    matrix = np.column_stack([np.diag(scale), (scale - 1) / 2 - scale * np.random.uniform(0, sides - part)])
    if chance(0.5):
        middle = (side / 2, side / 2)
        matrix = placing(middle, middle, 1.03, random.gauss(0, 7)) @ np.vstack([matrix, (0, 0, 1)])
    planes = (photo.pixels, np.zeros(sides[::-1], np.uint8) if photo.mask is None else photo.mask)
    pixels, mask = (warp(plane, matrix, (side, side), cv2.BORDER_REFLECT) for plane in planes)
    return Picture(repainted(pixels) if chance(0.5) else pixels, [], mask)


@dataclass
class Group:
    """People cut out of a photograph."""

    pixels: np.ndarray  # B, G, R, alpha
    is_cut: list  # by the photograph's edge: at the left and right, at the top and bottom


def groups_in(photo):
    height, width = photo.mask.shape
    count, labels, boxes, _ = cv2.connectedComponentsWithStats((photo.mask > 127).astype(np.uint8))
    for label in range(1, count):
        x, y, w, h, area = boxes[label]
        if max(w, h) > 40 and 0.004 < area / photo.mask.size < 0.75:
            alpha = photo.mask * cv2.dilate((labels == label).astype(np.uint8), np.ones((5, 5)))
            pixels = np.dstack([photo.pixels, alpha])[y : y + h, x : x + w]
            yield Group(pixels, [(x < 3, x + w > width - 3), (y < 3, y + h > height - 3)])


def place(length, side, is_cut):
    """Where to begin along one axis, so that an edge that cut the people off does so again."""
    lowest = side - length if is_cut[1] else -0.3 * length
    highest = 0 if is_cut[0] else side - 0.7 * length
    return random.uniform(lowest, highest)


class Crowds(Studio):
    def __init__(self, pictures):
        masked = [scene for scene in pictures["scenes"] if scene.mask is not None]
        super().__init__(pictures)
        self.crowded = [scene for scene in masked if (scene.mask == 255).any()]
        self.deserted = [scene for scene in masked if not scene.mask.any()]
        self.certain = [scene for scene in self.crowded if not (scene.mask == UNKNOWN).any()]
        self.groups = [group for scene in self.certain for group in groups_in(scene)]

    def some_group(self):
        sitter = next(groups_in(random.choice(self.portraits)), None) if chance(0.5) else None
        return sitter or random.choice(self.groups)

    def add_group(self, scene, group):
        side, sprite = len(scene.pixels), group.pixels
        if chance(0.35):
            light = log_uniform(0.55, 1.5) * np.random.uniform(0.85, 1.15, 3)
            sprite = cv2.convertScaleAbs(sprite * np.array([*light, 1]))
        height, width = sprite.shape[:2]
        scale, stretch = min(side * log_uniform(0.25, 1.15) / max(height, width), 1.6), log_uniform(0.75, 1.33)
        corner = [place(length * scale, side, cut) for length, cut in zip((width * stretch, height), group.is_cut)]
        self.lay(scene, sprite, placing((0, 0), corner, scale, random.gauss(0, 4), stretch=stretch), 255)

    def somewhere(self, side):
        """A scene to put people into, which may have some."""
        if chance(0.2):
            return self.backdrop(side)
        photos = random.choice([self.backgrounds, self.backgrounds, self.deserted, self.crowded])
        return part_of(random.choice(photos), side)

    def grouped(self, side):
        scene = self.somewhere(side)
        for _ in range(random.choice([1, 1, 1, 1, 2, 2, 3])):
            self.add_group(scene, self.some_group())
        if chance(0.25):
            self.add_thing(scene)
        return scene

    def moved(self, side):
        """All people of a photograph, as they stand, somewhere else."""
        scene, people = self.somewhere(side), part_of(random.choice(self.certain), side)
        blend(scene.pixels, people.pixels, people.mask)
        scene.mask = np.maximum(scene.mask, people.mask)
        return scene

    def beside_another(self, side):
        """Two photographs that share a frame, so that neither tells what to expect in the other."""
        scene, other = part_of(random.choice(self.crowded), side), self.somewhere(side)
        (x0, x1), (y0, y1) = np.sort(np.random.randint(-side // 2, side * 3 // 2, (2, 2))).clip(0, side)
        for plane, another in ((scene.pixels, other.pixels), (scene.mask, other.mask)):
            plane[y0:y1, x0:x1] = another[y0:y1, x0:x1]
        return scene

    def portrayed(self, side):
        size, middle = side * random.uniform(0.3, 0.9), np.random.uniform(0.35, 0.65, 2) * side
        photo = random.choice(self.portraits)
        return self.view_of(photo, side, size, log_uniform(0.65, 1.5), middle, cut_out=chance(0.6))

    def drawn(self, side):
        """Figures among things."""
        size, stretch = side * log_uniform(0.08, 0.85), log_uniform(0.65, 1.5)
        scene = self.backdrop(side)
        for _ in range(random.choice([0, 0, 1, 2])):
            self.add_thing(scene)
        for _ in range(random.choice([1, 1, 1, 2, 2, 3]) if size < 0.3 * side else 1):
            centre = np.array([random.uniform(0.12, 0.88), random.triangular(0.08, 0.85, 0.3)]) * side
            centre = np.clip(centre, 0.4 * size, side - 0.4 * size)
            self.add_person(scene, centre, size * log_uniform(0.8, 1.2), stretch, whole=0)
        if chance(0.2):
            self.add_thing(scene, lowest=0.85)
        return scene

    def scene(self, side):
        """An upright frame of any shape, squeezed into a square."""
        kinds = {
            lambda: part_of(random.choice(self.crowded), side): 18,
            lambda: part_of(random.choice(self.deserted), side): 5,
            lambda: part_of(random.choice(self.backgrounds), side): 9,
            lambda: self.beside_another(side): 10,
            lambda: self.grouped(side): 32,
            lambda: self.moved(side): 8,
            lambda: self.portrayed(side): 10,
            lambda: self.drawn(side): 8,
        }
        return random.choices(list(kinds), kinds.values())[0]()
