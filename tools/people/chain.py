"""The library's face search in torch, with logits in place of decisions."""

import cv2
import numpy as np
import torch

import train_detector
import train_landmarks
from geometry import crop
from networks import Detector, landmark_network, verifier_network
from pictures import overlaps
from training import as_batch, restored

VERIFIER_MEAN, VERIFIER_SCALE = 128.0, 1 / 128


def quarters_to_upright(points):
    """The clockwise quarter turns that bring a face's chin down."""
    dx, dy = train_landmarks.downward(points)
    return round(np.arctan2(dx, dy) / (np.pi / 2)) % 4


def verifier_input(pixels, box, quarters=0):
    """The box in grey, upright, what lies within the picture stretched to the full range."""
    grey = crop(cv2.cvtColor(pixels, cv2.COLOR_BGR2GRAY), box, 64)[0]
    inside = crop(np.ones(pixels.shape[:2], np.uint8), box, 64)[0]
    lowest, highest = cv2.minMaxLoc(grey, inside)[:2]
    stretched = (grey - np.float32(lowest)) * inside * np.float32(255 / max(highest - lowest, 1))
    return np.rot90(stretched, -quarters)[..., None]


class Chain:
    def __init__(self, checkpoints, with_verifier=True):
        self.detector = restored(Detector(), checkpoints / "detector.pt")
        self.landmarks = restored(landmark_network(), checkpoints / "landmarks.pt")
        if with_verifier:
            self.verifier = restored(verifier_network(), checkpoints / "verifier.pt")

    @torch.no_grad()
    def candidates(self, pixels, count):
        """The best boxes that lie apart, with their logits."""
        small, _, step = crop(pixels, (0, 0, *pixels.shape[1::-1]), 256, centred=False)
        outputs = self.detector(as_batch([small], train_detector.MEAN, train_detector.SCALE))
        logits, offsets = (values[0].numpy() for values in train_detector.by_anchor(outputs))
        best = np.argsort(-logits)[:200]
        anchors, offsets = train_detector.anchors(256)[best], offsets[best] * train_detector.VARIANCES
        centres, halves = anchors[:, :2] + anchors[:, 2:] * offsets[:, :2], anchors[:, 2:] * np.exp(offsets[:, 2:]) / 2
        boxes, logits, found = np.hstack([centres - halves, centres + halves]) * step, logits[best], []
        while len(boxes) and len(found) < count:
            found.append((boxes[0], logits[0]))
            apart = overlaps(boxes[:1], boxes)[0] < 0.2
            boxes, logits = boxes[apart], logits[apart]
        return found

    @torch.no_grad()
    def points(self, pixels, box):
        small, corner, step = crop(pixels, box, 64)
        found = self.landmarks(as_batch([small], train_landmarks.MEAN, train_landmarks.SCALE))
        return (found.view(5, 2).numpy() * train_landmarks.OUTPUT_UNIT + 32) * step + corner

    @torch.no_grad()
    def verdict(self, pixels, box, quarters):
        logits = self.verifier(as_batch([verifier_input(pixels, box, quarters)], VERIFIER_MEAN, VERIFIER_SCALE))
        return float(logits[0, 1] - logits[0, 0])
