"""Writes the trained networks in the library's formats: export.py CHECKPOINTS MAKE_MODEL MODELS"""

import math
import operator
import subprocess
import sys
from pathlib import Path

import torch
import torch.fx
from torch import nn
from torch.fx.experimental.optimization import fuse
from torch.nn.utils.fusion import fuse_conv_bn_weights

import networks
import train_landmarks
import train_premask
from drova_model import DrovaModel
from training import restored

LIBRARY_THRESHOLD = math.log(0.3 / 0.7)  # the logit from which the library takes an anchor
FACE_INPUTS = {"detector": (3, 256), "landmarks": (3, 64), "verifier": (1, 64)}


@torch.no_grad()
def face_networks(checkpoints):
    """The three networks as the library runs them."""
    detector = restored(networks.Detector(), checkpoints / "detector.pt")
    for head in detector.scores:
        head.bias[1::2] += LIBRARY_THRESHOLD - networks.DETECTOR_THRESHOLD
    landmarks = restored(networks.landmark_network(), checkpoints / "landmarks.pt")
    for values in landmarks[-1].parameters():
        values *= train_landmarks.OUTPUT_UNIT
    verifier = restored(networks.verifier_network(), checkpoints / "verifier.pt")
    verifier[-1].bias[1] -= networks.VERIFIER_THRESHOLD
    return {"detector": detector, "landmarks": landmarks, "verifier": verifier.append(nn.Softmax(1)).eval()}


def premask_network(checkpoints):
    return networks.FinishedPremask(restored(networks.Premask(), checkpoints / "premask.pt"), train_premask.SCALE)


def words_for(layer):
    """The kind and the settings of a layer in make_model's list."""
    if isinstance(layer, nn.Conv2d):
        window = f"kernel={layer.kernel_size[0]} stride={layer.stride[0]} pad={layer.padding[0]}"
        return "conv", f"outputs={layer.out_channels} {window} groups={layer.groups}"
    if isinstance(layer, nn.Linear):
        return "dense", f"outputs={layer.out_features}"
    return {nn.Upsample: "upsample", nn.AdaptiveAvgPool2d: "avgpool", nn.Softmax: "softmax"}[type(layer)], ""


def layer_list(network, channels, side):
    """The text and the floats that make_model reads."""
    traced = fuse(network)
    lines, floats, names = [], [], {}
    for node in traced.graph.nodes:
        layer = traced.get_submodule(node.target) if node.op == "call_module" else None
        sources = [names[source] for source in node.all_input_nodes]
        names[node] = node.name
        if node.op == "placeholder":
            lines.append(f"input {node.name} channels={channels} height={side} width={side}")
        elif node.op == "output":
            lines += [f"output {source}" for source in sources]
        elif node.target is operator.add:
            lines.append(f"add {node.name} {' '.join(sources)}")
        elif isinstance(layer, (nn.ReLU, nn.Flatten)):  # part of the layer before, and of the one after
            lines[-1] += " relu" * isinstance(layer, nn.ReLU)
            names[node] = sources[0]
        else:
            kind, settings = words_for(layer)
            lines.append(f"{kind} {node.name} {sources[0]} {settings}")
            floats += [values.detach().flatten() for values in layer.parameters()]
    return "\n".join(lines) + "\n", torch.cat(floats).numpy()


def folded(layer, norm):
    """Weights and bias of a convolution or deconvolution, with the batch norm after it, if any."""
    weights, bias = next(layer.parameters()), getattr(layer, "bias", None)
    if isinstance(layer, networks.Deconvolution):
        weights = weights.reshape(2, 2, -1, weights.shape[1]).permute(2, 3, 0, 1)
    if norm is not None:
        statistics = norm.running_mean, norm.running_var, norm.eps
        weights, bias = fuse_conv_bn_weights(weights, bias, *statistics, norm.weight, norm.bias)
    return weights.detach(), torch.zeros(len(weights)) if bias is None else bias.detach()


class PremaskTracer(torch.fx.Tracer):
    def is_leaf_module(self, module, name):
        return isinstance(module, networks.Deconvolution) or super().is_leaf_module(module, name)


def premask_model(network):
    model, maps = DrovaModel(), {}
    side = train_premask.SIDE

    def layer_of(node):
        return network.get_submodule(node.target) if node.op == "call_module" else None

    for node in PremaskTracer().trace(network).nodes:
        layer, sources = layer_of(node), [maps[source] for source in node.all_input_nodes]
        norm = next((each for each in map(layer_of, node.users) if isinstance(each, nn.BatchNorm2d)), None)
        if node.op == "placeholder":
            maps[node] = model.input("data", 3, side, side)
            model.input("premask", 1, side, side)  # the last run's mask: a capture has none
        elif node.op == "output":
            model.output("topout", *sources)
        elif node.target is torch.cat:
            maps[node] = model.concat(*sources)
        elif isinstance(layer, nn.Conv2d):
            maps[node] = model.convolution(*sources, *folded(layer, norm), layer.stride[0])
        elif isinstance(layer, networks.Deconvolution):
            weights, bias = folded(layer, norm)
            maps[node] = model.deconvolution(*sources, weights.transpose(0, 1), bias)
        else:
            maps[node] = model.relu(*sources) if isinstance(layer, nn.ReLU) else sources[0]
    return model


def main(checkpoints, make_model, models):
    for name, network in face_networks(checkpoints).items():
        text, floats = layer_list(network, *FACE_INPUTS[name])
        sources = checkpoints / f"{name}.layers", checkpoints / f"{name}.floats"
        sources[0].write_text(text)
        floats.tofile(sources[1])
        results = [models / f"face_{name}_{block}.bin" for block in ("image", "weights")]
        subprocess.run([make_model, *sources, *results], check=True)
    premask_model(premask_network(checkpoints)).write(models / "premask_proto.bin", models / "premask_weights.bin")


if __name__ == "__main__":
    main(*map(Path, sys.argv[1:]))
