"""The folder of labelled photographs, split into a part to train on and a part to measure on."""

import csv
import zlib
from dataclasses import dataclass, field
from pathlib import Path

import cv2
import numpy as np

POINTS = ["eye0", "eye1", "nose", "mouth0", "mouth1"]
UNKNOWN = 128  # in a mask: neither person nor background
HELD_OUT_ONE_IN = {"faces": 10, "portraits": 10, "backgrounds": 6, "scenes": 3}


@dataclass
class Face:
    box: np.ndarray  # x0, y0, x1, y1
    points: np.ndarray = None  # 5 x 2; none for a doubtful face, which is neither face nor background

    @property
    def centre(self):
        return (self.box[:2] + self.box[2:]) / 2

    @property
    def sides(self):
        return self.box[2:] - self.box[:2]

    @property
    def size(self):
        return float(self.sides.max())

    def moved(self, matrix):
        """The face under a 2 x 3 map. Its box is that of the ellipse within the old box."""
        linear, shift = matrix[:, :2], matrix[:, 2]
        centre = linear @ self.centre + shift
        half = np.sqrt(linear**2 @ (self.sides / 2) ** 2)
        points = None if self.points is None else self.points @ linear.T + shift
        if points is not None and linear[0, 0] * linear[1, 1] < linear[0, 1] * linear[1, 0]:
            points = points[[1, 0, 2, 4, 3]]  # a mirror swaps left and right
        return Face(np.concatenate([centre - half, centre + half]), points)


@dataclass
class Picture:
    pixels: np.ndarray  # B, G, R bytes
    faces: list = field(default_factory=list)
    mask: np.ndarray = None  # 255 on people, UNKNOWN where that is doubtful
    loss: float = 0.0  # of the network that was last trained on it


def read_face(row):
    box = np.array([float(row[key]) for key in ("x0", "y0", "x1", "y1")])
    if row["kind"] != "face":
        return Face(box)
    return Face(box, np.array([[float(row[p + "_x"]), float(row[p + "_y"])] for p in POINTS]))


def second_looks():
    """What a look settled about boxes that the pictures' labels leave doubtful: faces with points, and no faces."""
    with open(Path(__file__).with_name("second_looks.csv")) as looks:
        return {(row["file"], row["x0"], row["y0"]): row for row in csv.DictReader(looks)}


def add_outlined_masks(photos):
    """Some scenes that came without a mask were outlined by hand, in percent of their sides."""
    labels = {"person": 255, "unknown": UNKNOWN, "nobody": 0}
    with open(Path(__file__).with_name("outlines.csv")) as outlines:
        for row in csv.DictReader(outlines):
            if row["file"] in photos:
                photo = photos[row["file"]]
                height, width = photo.pixels.shape[:2]
                photo.mask = np.zeros((height, width), np.uint8) if photo.mask is None else photo.mask
                corners = np.array(row["corners"].split(), float).reshape(-1, 2) / 100 * (width, height)
                cv2.fillPoly(photo.mask, [corners.round().astype(np.int32)], labels[row["kind"]])


def load(folder, held_out=False):
    """Lists of pictures by subfolder: faces, portraits, scenes and backgrounds."""
    folder, settled = Path(folder), second_looks()
    groups = {group: {} for group in HELD_OUT_ONE_IN}
    with open(folder / "labels.csv") as labels:
        for row in csv.DictReader(labels):
            name = row["file"]
            group = name.split("/")[0]
            if (zlib.crc32(name.encode()) % HELD_OUT_ONE_IN[group] == 0) != held_out:
                continue
            if name not in groups[group]:
                mask = cv2.imread(str(folder / row["mask"]), 0) if row["mask"] else None
                groups[group][name] = Picture(cv2.imread(str(folder / name)), [], mask)
            row.update(settled.get((name, row["x0"], row["y0"]), {}))
            if row["kind"] != "none":
                groups[group][name].faces.append(read_face(row))
    add_outlined_masks(groups["scenes"])
    return {group: list(pictures.values()) for group, pictures in groups.items()}


def skin_colour(picture):
    """The median colour between the eyes and the mouth of the first face with points."""
    points = next(face.points for face in picture.faces if face.points is not None)
    x0, y0 = np.maximum(points.min(0), 0).astype(int)
    x1, y1 = points.max(0).astype(int) + 2
    return np.median(picture.pixels[y0:y1:2, x0:x1:2].reshape(-1, 3), axis=0) + 1


def overlaps(a, b):
    """Intersection over union of every box of a with every box of b."""
    low = np.maximum(a[:, None, :2], b[None, :, :2])
    high = np.minimum(a[:, None, 2:], b[None, :, 2:])
    both = np.maximum(high - low, 0).prod(2)
    return both / ((a[:, 2:] - a[:, :2]).prod(1)[:, None] + (b[:, 2:] - b[:, :2]).prod(1) - both)
