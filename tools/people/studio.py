"""Labelled scenes without end: photographs seen anew, and figures and decoys before backgrounds."""

import bisect
import math
import random

import cv2
import numpy as np

from figures import UNIT, cloth, drawn_face, make_figure, patch_of, random_colour, smooth_field
from geometry import blend, chance, log_uniform, placing, warp
from pictures import UNKNOWN, Face, Picture, skin_colour

FIGURES = 200  # kept at a time; they cost too much to be used only once
CROP_SIDE = 112
_ramp = np.clip(np.minimum(np.arange(CROP_SIDE), np.arange(CROP_SIDE)[::-1]) / 9, 0, 1)
CROP_FADE = (255 * np.outer(_ramp, _ramp)).astype(np.uint8)


def roll():
    return random.gauss(0, 8 if chance(0.7) else 22)


def is_profile(picture):
    """Whether the nose stands out beyond an eye; such faces are rarer in the crops than in life."""
    left, right, nose = picture.faces[0].points[:3, 0]
    return not left < nose < right


def at_night(pixels):
    """Dusk, with lit windows and lamps."""
    side = len(pixels)
    pixels = cv2.convertScaleAbs(pixels, alpha=random.uniform(0.15, 0.6))
    for _ in range(random.randint(2, 14)):
        x, y = random.randrange(side), random.randrange(side)
        width, height = (int(side * log_uniform(0.02, 0.25)) for _ in range(2))
        light = np.random.uniform((140, 200, 220), 300).tolist()
        if chance(0.3):
            cv2.circle(pixels, (x, y), width // 4, light, -1)
        else:
            cv2.rectangle(pixels, (x, y), (x + width, y + height), light, -1)
    return pixels


def guessed_mask(picture):
    """For a scene without a mask: faces are people, and what is well away from them is not."""
    mask = np.zeros(picture.pixels.shape[:2], np.uint8)
    for face in picture.faces:
        corners = face.centre + face.size * np.array([(-2.2, -1.1), (2.2, 9)])
        cv2.rectangle(mask, *(tuple(map(int, corner)) for corner in corners), UNKNOWN, -1)
    for face in picture.faces:
        if face.points is not None:
            chest = face.centre + (0, 1.3 * face.size)
            for centre in (face.centre, chest):
                cv2.ellipse(mask, (tuple(centre), (0.7 * face.size, face.size), 0), 255, -1)
    return mask


class Studio:
    def __init__(self, pictures):
        self.backgrounds, self.portraits = pictures["backgrounds"], pictures["portraits"]
        self.scenes = pictures["scenes"]
        self.peopled = [s for s in self.scenes if any(face.points is not None for face in s.faces)]
        for scene in self.peopled:
            scene.mask = guessed_mask(scene) if scene.mask is None else scene.mask
        # The official portraits, all of one size and much alike, would swamp the casual ones.
        self.portraits = self.portraits + 3 * [p for p in self.portraits if p.mask.shape != (275, 225)]
        faces = pictures["faces"] + 2 * [face for face in pictures["faces"] if is_profile(face)]
        self.faces = sorted(faces, key=lambda face: skin_colour(face).sum())
        self.tones = [skin_colour(face).sum() for face in self.faces]
        self.figures = []

    def figure(self):
        if len(self.figures) < FIGURES // 10 or chance(0.03):
            tone = random.randrange(len(self.faces))
            made = make_figure(random.choice(self.portraits), self.backgrounds, skin_colour(self.faces[tone]), tone)
            self.figures = self.figures[-FIGURES:] + [made]
        return random.choice(self.figures)

    def face_near(self, tone):
        face = self.faces[min(max(tone + random.randint(-600, 600), 0), len(self.faces) - 1)]
        return drawn_face(skin_colour(face)) if chance(0.015) else face

    def scene_for(self, size):
        """A scene with a face that can be brought to this size without too much blur, if one turns up."""
        for scene in random.sample(self.peopled, 8):
            if any(face.points is not None and 2.2 * face.size > size for face in scene.faces):
                return scene
        return random.choice(self.portraits)

    def backdrop(self, side):
        """A background in new colours, often with the plain walls and straight edges of a room."""
        photo = random.choice(self.backgrounds)
        degrees = roll() if chance(0.6) else random.uniform(0, 360)
        scale = log_uniform(0.35, 1.5) * max(1, side / 224)
        matrix = placing(np.random.uniform(60, 240, 2), (side / 2, side / 2), scale, degrees, chance(0.5))
        pixels = warp(photo.pixels, matrix, (side, side), cv2.BORDER_REFLECT)
        if chance(0.25):
            pixels = cv2.merge(random.sample(cv2.split(pixels), 3))
        if chance(0.3):
            for _ in range(random.randint(1, 6)):
                corners = np.random.randint(-side // 2, side * 3 // 2, (2, 2)).tolist()
                thickness = -1 if chance(0.6) else random.randint(1, 5)
                cv2.rectangle(pixels, *map(tuple, corners), random_colour().tolist(), thickness)
            pixels = cv2.convertScaleAbs(pixels * smooth_field((side, side), 3, 0.15)[..., None])
        if chance(0.12):
            pixels = at_night(pixels)
        elif chance(0.08):  # against the light
            pixels = cv2.convertScaleAbs(pixels, alpha=random.uniform(1.5, 3))
        if chance(0.2):
            pixels = cv2.blur(pixels, (random.choice([2, 3, 5]),) * 2)
        return Picture(pixels, [], np.zeros((side, side), np.uint8))

    def view_of(self, photo, side, face_size, stretch=1.0, centre=None, cut_out=False):
        """A photograph with one of its faces brought near the given size, or any part of it.

        With `cut_out`, only its people are taken.
        """
        faces = [face for face in photo.faces if face.points is not None]
        height, width = photo.pixels.shape[:2]
        if faces and face_size:
            (face,) = random.choices(faces, [face.size**2 for face in faces])
            source, scale = face.centre, min(face_size / face.size, 3.0)
            target = np.random.uniform(0.2, 0.8, 2) * side if centre is None else centre
        else:
            source, target = np.random.uniform(0.3, 0.7, 2) * (width, height), (side / 2, side / 2)
            scale = max(side, 112) / min(width, height) * log_uniform(0.9, 2.2)
        matrix = placing(source, target, scale, roll(), chance(0.5), stretch)
        view = self.backdrop(side)
        taken = warp(photo.mask if cut_out else np.full((height, width), 255, np.uint8), matrix, (side, side))
        blend(view.pixels, warp(photo.pixels, matrix, (side, side), cv2.BORDER_REPLICATE), taken)
        if photo.mask is not None:
            view.mask = warp(photo.mask, matrix, (side, side))
        view.faces = [face.moved(matrix) for face in photo.faces]
        return view

    def change_faces(self, scene):
        """Puts other faces on a photograph's heads, which keep their hair, their light and their surroundings."""
        for i, face in enumerate(scene.faces):
            if face.points is None or face.points.min() < 0 or face.points.max() > len(scene.pixels) or chance(0.5):
                continue
            tone = bisect.bisect(self.tones, skin_colour(Picture(scene.pixels, [face])).sum())
            dx, dy = face.points[3:].mean(0) - face.points[:2].mean(0)
            lean = -math.degrees(math.atan2(dx, dy))
            scene.faces[i] = self.lay_face(scene, self.face_near(tone), face.centre, face.size, lean, 1, whole=False)

    def lay_face(self, scene, source, centre, size, degrees, stretch, whole):
        """Lays a face crop into the scene, whole or as an oval, and gives the face as it lies there."""
        face = source.faces[0]
        alpha = CROP_FADE
        if not whole:
            oval = np.zeros_like(alpha)
            cv2.ellipse(oval, (tuple(face.centre), tuple(face.sides * 1.05), 0), 255, -1)
            alpha = cv2.min(alpha, cv2.blur(oval, (9, 9)))
        pixels = source.pixels
        if chance(0.15):  # a hand, a glass, a hat, a shadow
            pixels = pixels.copy()
            x, y = random.randint(0, 112), random.choice([random.randint(-5, 12), random.randint(85, 120)])
            shape = ((x, y), (random.randint(25, 110), random.randint(20, 45)), random.gauss(0, 25))
            cv2.ellipse(pixels, shape, random_colour().tolist(), -1)
        if chance(0.3):  # light from one side
            pixels = cv2.convertScaleAbs(pixels * smooth_field((CROP_SIDE,) * 2, 2, 0.22)[..., None])
        if size < 50 and chance(0.6):
            pixels = cv2.blur(pixels, (3, 3))
        matrix = placing(face.centre, centre, size / face.size, degrees, chance(0.5), stretch)
        self.lay(scene, np.dstack([pixels, alpha]), matrix, None)
        return face.moved(matrix)

    @staticmethod
    def lay(scene, sprite, matrix, label):
        """Lays pixels with alpha over the scene and, unless it is None, `label` over its mask."""
        height, width = sprite.shape[:2]
        corners = np.array([(0, 0, 1), (width, 0, 1), (0, height, 1), (width, height, 1)]) @ matrix.T
        (x0, y0), (x1, y1) = np.clip([corners.min(0), corners.max(0)], 0, len(scene.pixels)).astype(int)
        if x0 == x1 or y0 == y1:
            return
        laid = warp(sprite, matrix - [(0, 0, x0), (0, 0, y0)], (x1 - x0, y1 - y0))
        alpha = laid[..., 3]
        blend(scene.pixels[y0:y1, x0:x1], cv2.cvtColor(laid, cv2.COLOR_BGRA2BGR), alpha)
        if label is not None:
            scene.mask[y0:y1, x0:x1][alpha > 127] = label
            for face in scene.faces:  # a face whose middle is now covered no longer counts
                x, y = (face.centre - (x0, y0)).astype(int)
                if 0 <= x < x1 - x0 and 0 <= y < y1 - y0 and alpha[y, x]:
                    face.points = None

    def add_person(self, scene, centre, size, stretch=1.0, faceless=False, whole=0.45):
        figure, degrees = self.figure(), roll()
        matrix = placing(figure.face.centre, centre, size / UNIT, 0.7 * degrees, chance(0.5), stretch)
        self.lay(scene, figure.pixels, matrix, 255)
        source = self.face_near(figure.tone)
        if faceless:  # the same seam around something else, so that seams give no face away
            if chance(0.5):
                other = patch_of(random.choice(self.backgrounds), (CROP_SIDE,) * 2, log_uniform(0.5, 2))
            else:
                other = cloth(self.backgrounds, (CROP_SIDE,) * 2, skin_colour(source) * log_uniform(0.2, 1.1))
            decoy = Picture(other, [Face(np.array([8.0, 6, 104, 106]))])
            self.lay_face(scene, decoy, centre, size, degrees, stretch, chance(whole))
        elif size < 1.5 * UNIT and chance(0.08):
            scene.faces.append(figure.face.moved(matrix))
        else:
            scene.faces.append(self.lay_face(scene, source, centre, size, degrees, stretch, chance(whole)))

    def add_thing(self, scene, lowest=0.0, face=None):
        """Something cut out and pasted like a person, but none; before the edge of a face if that is given."""
        alpha = np.zeros((64, 64), np.uint8)
        if chance(0.5):
            cv2.fillPoly(alpha, [np.random.randint(1, 63, (random.randint(3, 6), 2))], 255)
        for _ in range(random.randint(1, 3)):
            ends = np.random.randint(14, 50, (2, 2)).tolist()
            cv2.line(alpha, *map(tuple, ends), 255, random.randint(5, 26))
        side, colour = len(scene.pixels), None
        target = (random.uniform(0, side), random.uniform(lowest, 1.1) * side)
        if face is not None:
            away = random.uniform(0, 2 * math.pi)
            target = face.centre + face.sides * (0.6 * math.cos(away), 0.6 * math.sin(away))
            side = 1.6 * face.size
            colour = skin_colour(random.choice(self.faces)) if chance(0.5) else None  # a hand
        matrix = placing((32, 32), target, side / 64 * log_uniform(0.25, 1.1), random.uniform(0, 360))
        self.lay(scene, np.dstack([cloth(self.backgrounds, (64, 64), colour), alpha]), matrix, 0)

    def with_faces(self, side, smallest, largest, centre=None):
        """An upright scene for the face networks; one face lies at `centre` if that is given."""
        scene = self.some_faces(side, log_uniform(smallest, largest), log_uniform(0.9, 1.1), centre)
        for face in scene.faces:
            if face.points is not None and chance(0.12):
                self.add_thing(scene, face=face)
        if chance(0.2):  # light from one side
            scene.pixels = cv2.convertScaleAbs(scene.pixels * smooth_field((side, side), 2, 0.45)[..., None])
        return scene

    def some_faces(self, side, size, stretch, centre):
        kind = random.random()
        if kind < 0.45:
            photo = self.scene_for(size) if kind < 0.27 else random.choice(self.portraits)
            cut_out = kind > 0.27 and chance(0.5)
            scene = self.view_of(photo, side, size, stretch, centre, cut_out)
            if chance(0.65):
                self.change_faces(scene)
            return scene
        scene = self.view_of(random.choice(self.scenes), side, None) if kind < 0.6 else self.backdrop(side)
        if centre is not None:
            self.add_person(scene, centre, size, stretch)
            return scene
        if chance(0.2):
            self.add_thing(scene)
        count = 0 if chance(0.3) else random.randint(1, min(4, max(1, int(side / size / 1.3))))
        margin = min(0.35 * size, 0.45 * side)
        for y in sorted(random.uniform(margin, side - margin) for _ in range(count)):
            place = np.array([random.uniform(margin, side - margin), y])
            if all(np.abs(place - face.centre).max() > 0.5 * (size + face.size) for face in scene.faces):
                self.add_person(scene, place, size * log_uniform(0.8, 1.25), stretch, chance(0.12))
        return scene
