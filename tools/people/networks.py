"""The four networks, of layers that the library's engines have. Batch norms are folded on export."""

import copy

import torch
from torch import nn

# The logits from which a network says yes. The export moves them to where the library decides.
DETECTOR_THRESHOLD = -0.5
VERIFIER_THRESHOLD = -1.25
MASK_EDGE = 0.4


def conv(inputs, outputs, kernel=3, stride=1, groups=1, relu=True):
    layers = [nn.Conv2d(inputs, outputs, kernel, stride, kernel // 2, groups=groups, bias=False)]
    return nn.Sequential(*layers, nn.BatchNorm2d(outputs), *[nn.ReLU(inplace=True)] * relu)


def separable(inputs, outputs, stride=1):
    return nn.Sequential(conv(inputs, inputs, 3, stride, inputs, relu=False), conv(inputs, outputs, 1))


def stem(inputs, outputs):
    """The first layer goes without a batch norm, which would cost a tenth of the training time."""
    return nn.Sequential(nn.Conv2d(inputs, outputs, 3, 2, 1), nn.ReLU(inplace=True))


class Deconvolution(nn.Module):
    """2 x 2 with stride 2, computed as a 1 x 1 convolution: torch's own is ten times slower."""

    def __init__(self, inputs, outputs):
        super().__init__()
        self.phases = nn.Conv2d(inputs, 4 * outputs, 1, bias=False)  # by row, column and channel

    def forward(self, x):
        count, _, height, width = x.shape
        phases = self.phases(x).permute(0, 2, 3, 1).reshape(count, height, width, 2, -1)
        return phases.transpose(2, 3).reshape(count, 2 * height, 2 * width, -1).permute(0, 3, 1, 2)


def doubling(inputs, outputs):
    return nn.Sequential(Deconvolution(inputs, outputs), nn.BatchNorm2d(outputs), nn.ReLU(inplace=True))


class Residual(nn.Sequential):
    def forward(self, x):
        return x + super().forward(x)


def pair(channels):
    return Residual(conv(channels, channels), conv(channels, channels, relu=False))


def refinements(channels, count):
    return [Residual(separable(channels, channels)) for _ in range(count)]


class Detector(nn.Module):
    """256 x 256 colour to scores and box offsets, in turn, at strides 8, 16, 32 and 64."""

    ANCHORS = {8: (16, 24), 16: (32, 48, 64, 80), 32: (96, 128, 160, 192), 64: (256,)}

    def __init__(self):
        super().__init__()
        self.to8 = nn.Sequential(stem(3, 16), conv(16, 32, 3, 2), conv(32, 32, 3, 2), conv(32, 32), pair(32), pair(32))
        self.to16 = nn.Sequential(conv(32, 64, 3, 2), *refinements(64, 3), pair(64), pair(64))
        self.to32 = nn.Sequential(separable(64, 64, 2), *refinements(64, 3), pair(64), pair(64), pair(64))
        self.to64 = separable(64, 64, 2)
        self.enlarge = nn.Upsample(scale_factor=2)
        self.mix16, self.narrow, self.mix8 = separable(64, 64), conv(64, 32, 1), separable(32, 32)
        levels = list(zip((32, 64, 64, 64), map(len, self.ANCHORS.values())))
        self.scores = nn.ModuleList(nn.Conv2d(channels, 2 * anchors, 1) for channels, anchors in levels)
        self.boxes = nn.ModuleList(nn.Conv2d(channels, 4 * anchors, 1) for channels, anchors in levels)
        for head in self.scores:
            head.bias.data[0::2] = 5  # nearly everything is background

    def forward(self, x):
        at8 = self.to8(x)
        at16 = self.to16(at8)
        at32 = self.to32(at16)
        at16 = self.mix16(at16 + self.enlarge(at32))
        at8 = self.mix8(at8 + self.enlarge(self.narrow(at16)))
        levels = zip((at8, at16, at32, self.to64(at32)), self.scores, self.boxes)
        return [head(features) for features, *heads in levels for head in heads]


def landmark_network():
    """64 x 64 colour to five points, in pixels from the centre."""
    return nn.Sequential(
        *(stem(3, 8), conv(8, 24, 3, 2), Residual(conv(24, 24)), pair(24)),
        *(conv(24, 32, 3, 2), Residual(conv(32, 32)), *refinements(32, 1), pair(32), pair(32)),
        *(separable(32, 56, 2), *refinements(56, 3), conv(56, 16, 1)),
        *(nn.Flatten(), nn.Linear(256, 56), nn.ReLU(), nn.Linear(56, 10)),
    )


def verifier_network():
    """64 x 64 grey to the logits of not-face and face."""
    return nn.Sequential(
        *(stem(1, 8), conv(8, 16, 3, 2), Residual(conv(16, 16)), pair(16), pair(16)),
        *(conv(16, 24, 3, 2), Residual(conv(24, 24)), pair(24), pair(24)),
        *(separable(24, 40, 2), *refinements(40, 3), pair(40)),
        *(nn.AdaptiveAvgPool2d(1), nn.Flatten(), nn.Linear(40, 2)),
    )


class Premask(nn.Module):
    """112 x 112 colour to the logit of a person at every pixel."""

    def __init__(self):
        super().__init__()
        self.to56 = stem(3, 16)
        self.to28 = nn.Sequential(conv(16, 24, 3, 2), conv(24, 24))
        self.to14 = nn.Sequential(conv(24, 40, 3, 2), conv(40, 40))
        self.to7 = nn.Sequential(conv(40, 56, 3, 2), conv(56, 56), conv(56, 56), conv(56, 56), doubling(56, 24))
        self.from14 = nn.Sequential(conv(64, 28), doubling(28, 16))
        self.from28 = nn.Sequential(conv(40, 20), Deconvolution(20, 8))
        self.from56 = nn.Sequential(nn.Conv2d(24, 8, 1), nn.ReLU(inplace=True), Deconvolution(8, 1))

    def forward(self, x):
        at56 = self.to56(x)
        at28 = self.to28(at56)
        at14 = self.to14(at28)
        x = self.from14(torch.cat([at14, self.to7(at14)], 1))
        x = self.from28(torch.cat([at28, x], 1))
        return self.from56(torch.cat([at56, x], 1))


class FinishedPremask(nn.Sequential):
    """The premask network as the library runs it: unscaled colour to the logits of two classes.

    The library stretches any variation to the full range, so the logit is smoothed against specks
    and then clipped, as the difference of two ramps: off the person it is exactly constant.
    """

    LOWEST, GAIN, RAMP = -4.0, 5.0, 1.5
    MARKED_FROM = 0.35  # how far up the ramp the stretched mask reaches 21 of 255

    @torch.no_grad()
    def __init__(self, trained, input_scale, edge=MASK_EDGE):
        ramps, classes = nn.Conv2d(1, 2, 5, padding=2), nn.Conv2d(2, 2, 1)
        super().__init__(copy.deepcopy(trained), ramps, nn.ReLU(), classes)
        self[0].to56[0].weight *= input_scale
        foot = edge - self.MARKED_FROM
        ramps.weight[:] = 1 / 25
        ramps.bias[:] = -torch.tensor([foot, foot + self.RAMP])
        classes.weight[..., 0, 0] = torch.tensor([[0, 0], [self.GAIN, -self.GAIN]])
        classes.bias[:] = torch.tensor([0, self.LOWEST])
        self.eval()
