"""The training loop that the four networks share: single-threaded workers on one set of weights."""

import argparse
import copy
import os
import random
import time
from pathlib import Path

import cv2
import numpy as np
import torch

torch.set_num_threads(1)
cv2.setNumThreads(0)


def arguments(description, minutes):
    parser = argparse.ArgumentParser(description=description)
    parser.add_argument("pictures", help="the folder with labels.csv")
    parser.add_argument("checkpoints", type=Path, help="where weights are kept; training goes on from them")
    parser.add_argument("--minutes", type=float, default=minutes)
    parser.add_argument("--workers", type=int, default=1)
    parser.add_argument("--rate", type=float, default=1.0, help="a factor on the learning rates")
    parser.add_argument("--seed", type=int, default=1)
    parser.add_argument("--settle", action="store_true", help="train on with the batch norms as they will be used")
    options = parser.parse_args()
    seed(options.seed)
    return options


def seed(value):
    random.seed(value)
    np.random.seed(value)
    torch.manual_seed(value)


def restored(network, path):
    network.load_state_dict(torch.load(path))
    return network.to(memory_format=torch.channels_last).eval()


def as_batch(images, mean, scale):
    """Interleaved pictures as a normalised batch, channels last."""
    batch = torch.from_numpy(np.stack(images)).float().sub_(torch.tensor(mean)).mul_(scale)
    return batch.permute(0, 3, 1, 2)


def note(scenes, losses):
    """Tells the scenes how hard they were."""
    for scene, loss in zip(scenes, losses.tolist()):
        scene.loss = loss


class Replay:
    """Scenes cost more to make than to learn from, so each is shown about `uses` times, and hard ones more often."""

    def __init__(self, make, uses, capacity):
        self.make, self.uses, self.capacity, self.kept = make, uses, capacity, []

    def draw(self):
        if len(self.kept) < self.capacity // 10 or random.random() * self.uses < 1:
            made = self.make()
            if len(self.kept) < self.capacity:
                self.kept.append(made)
            else:
                rivals = random.sample(range(self.capacity), 3)
                self.kept[min(rivals, key=lambda i: self.kept[i].loss)] = made
            return made
        return random.choice(self.kept)


class Muon(torch.optim.Optimizer):
    """Momentum whose steps are made orthogonal: small networks learn from fewer pictures with it."""

    def __init__(self, weights, lr, decay=0.02, momentum=0.9):
        super().__init__(weights, {"lr": lr})
        self.decay, self.momentum = decay, momentum

    @staticmethod
    def orthogonal(matrix):
        if len(matrix) > matrix.shape[1]:
            return Muon.orthogonal(matrix.T).T
        matrix = matrix / (matrix.norm() + 1e-9)
        for _ in range(4):  # Newton-Schulz
            gram = matrix @ matrix.T
            matrix = torch.addmm(matrix, torch.addmm(gram, gram, gram, beta=-4.775, alpha=2.0315), matrix, beta=3.4445)
        return matrix

    @torch.no_grad()
    def step(self):
        (group,) = self.param_groups
        for weight in group["params"]:
            mean = self.state[weight].setdefault("mean", torch.zeros_like(weight))
            mean.mul_(self.momentum).add_(weight.grad)
            step = self.orthogonal(weight.grad.add(mean, alpha=self.momentum).flatten(1))
            weight.mul_(1 - group["lr"] * self.decay).sub_(step.reshape(weight.shape), alpha=group["lr"])


@torch.no_grad()
def follow(average, network, share):
    for mean, value in zip(average.state_dict().values(), network.state_dict().values()):
        mean.copy_(torch.lerp(mean, value, share) if mean.is_floating_point() else value)


def work(network, batch_loss, options, path, reports):
    """One worker reports each minute. It keeps the running average of the weights, which is better than they are."""

    def is_hidden(weight):
        return weight.dim() > 1 and min(weight.shape[:2]) >= 8 and len(weight) > 10

    muon = Muon([w for w in network.parameters() if is_hidden(w)], 0.012 * options.rate)
    adam = torch.optim.AdamW([w for w in network.parameters() if not is_hidden(w)], 0.004 * options.rate)
    peaks = [(optimiser, optimiser.param_groups[0]["lr"]) for optimiser in (muon, adam)]
    average = copy.deepcopy(network)
    start, losses, steps, reported = time.time(), [], 0, 0
    while (minutes := (time.time() - start) / 60) < options.minutes:
        network.zero_grad(set_to_none=True)
        loss = batch_loss(network)
        loss.backward()
        steps += 1
        for optimiser, peak in peaks:
            optimiser.param_groups[0]["lr"] = peak * min(steps / 50, 1.01 - minutes / options.minutes)
            optimiser.step()
        losses.append(loss.item())
        if reports and steps % 10 == 0:
            follow(average, network, 0.03)
        if reports and minutes > reported + 1:
            print(f"{minutes:.0f} min, {steps} steps, loss {np.mean(losses):.4f}", flush=True)
            torch.save(average.state_dict(), path)
            losses, reported = [], reported + 1
    if reports:
        torch.save(average.state_dict(), path)


def forward(network, batch):
    with torch.autocast("cpu", torch.bfloat16):
        return network(batch)


def train(network, name, batch_loss, options):
    """Lowers batch_loss(network) for the given time and leaves the weights in the checkpoint `name`."""
    path = options.checkpoints / f"{name}.pt"
    if path.exists():
        restored(network, path)
    network.to(memory_format=torch.channels_last).train(not options.settle).share_memory()
    for worker in range(1, options.workers):
        if os.fork() == 0:
            seed(1000 * options.seed + worker)
            work(network, batch_loss, options, path, reports=False)
            os._exit(0)
    work(network, batch_loss, options, path, reports=True)
    for _ in range(1, options.workers):
        os.wait()
