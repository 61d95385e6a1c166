"""Trains the three sets of the learned 7 x 7 filter on merged bursts of photographs.

    train_learned_filter.py MERGE_SHOTS PICTURES models/learned_filter.bin

One unit carries the picture, and with the mean keeps flat planes as they are. The others are off on
flat planes, and give back the detail that stands out of the noise.
"""

import concurrent.futures
import pathlib
import random
import subprocess
import sys

import numpy as np
import torch

SIDE, MARGIN = 7, 16
TAPS = SIDE * SIDE
CENTRE = TAPS // 2
ZOOMS = (2, 3, 4)  # the pictures are sharp to the pixel, and a phone's frames are not
PICTURES, HELD_OUT, WINDOWS = 60, 21, 20000
STEPS, BATCH = 12000, 8192

# The mean's weight, the units' weights, the unit that carries the picture, and each ISO's weight.
SETS = (
    (0.15187, (-0.50625, 0.34457, -0.90658, -0.97053), 1, {100: 1, 1600: 9, 3200: 3}),
    (1.69131, (-0.39313, -0.64568, -1.14666, -0.96158), 0, {3200: 1, 6400: 1}),
    (0.19905, (0.52927, 0.41334, -0.65589, 0.85296), 1, {0: 1}),
)


def q8(values):
    return torch.round(torch.as_tensor(values) * 256)


def shoot(program, picture, index, iso):
    """Random windows of the merged luma, and the clean value at the centre of each."""
    side = 300 * ZOOMS[index % len(ZOOMS)]
    output = subprocess.check_output([program, picture, str(side), str(iso)])
    planes = np.frombuffer(output, np.uint8).reshape(2, side, side)
    y, x = np.random.default_rng(index).integers(MARGIN, side - MARGIN - SIDE, (2, WINDOWS))
    windows = np.lib.stride_tricks.sliding_window_view(planes, (SIDE, SIDE), (1, 2))[:, y, x]
    clean, merged = torch.from_numpy(windows.reshape(2, WINDOWS, TAPS).copy())
    return merged, clean[:, CENTRE].float()


def error(values, clean):
    return torch.mean((values - clean) ** 2)


def train(shots, mean_weight, unit_weights, carrier, importance):
    """The kernels in Q8. Every picture counts by how much its own error shrinks."""
    windows = torch.cat([merged for iso in importance for merged, _ in shots[iso]])
    clean = torch.cat([values for iso in importance for _, values in shots[iso]])
    weights = torch.cat([importance[iso] / error(m[:, CENTRE], c).expand(WINDOWS) for iso in importance for m, c in shots[iso]])
    mean_weight, unit_weights = q8(mean_weight) / 256, q8(unit_weights) / 256

    # Steps are taken along the windows' principal axes, in units of their spread.
    sample = windows[::50].float()
    variances, axes = torch.linalg.eigh(torch.cov((sample - sample.mean(1, True)).T))
    basis = (axes[:, 1:] / variances[1:].sqrt()).T  # the first axis is the flat plane
    shapes = (0.05 * torch.randn(len(unit_weights), TAPS - 1)).requires_grad_()
    thresholds = torch.ones(len(unit_weights), requires_grad=True)  # in hundredths of the brightness
    neutral = (torch.eye(TAPS)[CENTRE] - mean_weight / TAPS) / unit_weights[carrier]

    def kernels():
        sums = [neutral if u == carrier else -t.abs().expand(TAPS) / (100 * TAPS) for u, t in enumerate(thresholds)]
        return shapes @ basis + torch.stack(sums)

    optimiser = torch.optim.Adam([shapes, thresholds], 0.03)
    schedule = torch.optim.lr_scheduler.CosineAnnealingLR(optimiser, STEPS)
    for _ in range(STEPS):
        batch = torch.randint(len(windows), (BATCH,))
        taps = windows[batch].float()
        result = mean_weight * taps.mean(1) + torch.relu(taps @ kernels().T) @ unit_weights
        optimiser.zero_grad()
        torch.mean(weights[batch] * (result.clamp(0, 255) - clean[batch]) ** 2).backward()
        optimiser.step()
        schedule.step()

    # Rounding the running sum keeps each kernel's answer to a flat plane.
    return torch.diff(q8(kernels().detach().cumsum(1)), prepend=torch.zeros(len(unit_weights), 1))


def filtered(windows, kernels, mean_weight, unit_weights):
    """In the library's fixed point."""
    taps = windows.float()
    mean = torch.trunc(taps.sum(1) * q8(mean_weight) / TAPS * 16 + 0.5)
    total = mean + torch.floor(torch.relu(taps @ kernels.T) / 16) @ q8(unit_weights)
    return torch.floor((total + 2048) / 4096).clamp(0, 255)


def gain_in_db(shots, *weights):
    ratios = [error(m[:, CENTRE], clean) / error(filtered(m, *weights), clean) for m, clean in shots]
    return 10 * torch.stack(ratios).log10().mean()


def packed(kernels, mean_weight, unit_weights):
    rows_of_eight = np.pad(kernels.numpy().reshape(-1, SIDE, SIDE) / 256, ((0, 0), (0, 0), (0, 1)))
    units = np.pad(rows_of_eight.reshape(len(kernels), -1), ((0, 0), (0, 1)))
    return [*units.ravel(), *unit_weights, mean_weight]


def main(program, folder, destination):
    torch.manual_seed(1)
    pictures = random.Random(1).sample(sorted(pathlib.Path(folder).glob("*.jpg")), PICTURES)
    with concurrent.futures.ThreadPoolExecutor(2) as pool:
        isos = {iso for *_, importance in SETS for iso in importance}
        shots = {iso: list(pool.map(lambda i: shoot(program, pictures[i], i, iso), range(PICTURES))) for iso in isos}
    values = []
    for number, (mean_weight, unit_weights, carrier, importance) in enumerate(SETS, 1):
        training = {iso: shots[iso][HELD_OUT:] for iso in importance}
        weights = train(training, mean_weight, unit_weights, carrier, importance), mean_weight, unit_weights
        for iso in importance:
            print(f"set {number}, ISO {iso}: {gain_in_db(shots[iso][:HELD_OUT], *weights):+.2f} dB")
        values += packed(*weights)
    pathlib.Path(destination).write_bytes(np.array(values, "<f4").tobytes())


if __name__ == "__main__":
    main(*sys.argv[1:])
