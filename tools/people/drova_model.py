"""Writes a network in the two files that DROVA reads: the proto and the weight blob.

    model = DrovaModel()
    x = model.input("data", 3, 112, 112)
    x = model.relu(model.convolution(x, weights, bias, stride=2))
    model.output("topout", x)
    model.write("models/premask_proto.bin", "models/premask_weights.bin")

Weights are arrays in torch's layouts: [out][in][ky][kx], and [in][out][ky][kx] for a deconvolution.
"""

import pathlib
from typing import NamedTuple

import numpy as np

# The format is that of src/drova/model/net.h; layer_records.cc there reads each layer's words.
CONV, RELU, DECONV, INPIMG, CONCAT = 0x5501, 0x5507, 0x5509, 0x550A, 0x550B
FRAMEWORK, PLATFORM, LAYER_END = 1, 3, 0xAAAA
READ, WRITTEN, NET_OUTPUT, NET_INPUT = 0x88000, 0x77000, 0x700000, 0x800000
MAP_DIMS, CHANNEL_AXIS = 3, 768
NAME_WORDS = 10  # of two characters each
UNREAD_HEADER_WORDS = (1, 5, 108, 0)


def window_words(side, stride):
    """What a convolution and a deconvolution begin with."""
    dilation, has_bias, groups = 1, 1, 1
    return side, side, stride, stride, dilation, dilation, has_bias, groups


class Map(NamedTuple):
    number: int
    channels: int
    height: int
    width: int


class DrovaModel:
    def __init__(self):
        self._words, self._blob, self._layers, self._maps = [], b"", 0, 0
        self._inputs, self._outputs = [], []
        self._last_written = {}  # of each map, where its latest output reference stands

    def input(self, name, channels, height, width):
        self._begin(INPIMG)
        result = self._write(self._new(channels, height, width))
        self._inputs += self._mark(result, NET_INPUT, name)
        return result

    def convolution(self, x, weights, bias, stride=1):
        """Pads with zeros, by half the kernel."""
        channels, inputs, side, _ = weights.shape
        assert inputs == x.channels
        pad = side // 2
        pad_type, pad_value, is_global = 0, 0, 0
        self._begin(CONV, *window_words(side, stride), *[pad] * 4, pad_type, pad > 0, pad_value, is_global)
        self._kernel(weights, bias)
        self._read(x)
        return self._write(self._new(channels, *((n + 2 * pad - side) // stride + 1 for n in x[2:])))

    def deconvolution(self, x, weights, bias):
        """The stride is the kernel's side."""
        inputs, channels, side, _ = weights.shape
        assert inputs == x.channels
        pads, is_cut = [0] * 4, 0
        self._begin(DECONV, *window_words(side, side), *pads, is_cut)
        self._kernel(weights, bias)
        self._read(x)
        return self._write(self._new(channels, x.height * side, x.width * side))

    def relu(self, x):
        """In place."""
        plain, slopes = 0, 1
        self._begin(RELU, plain, slopes)
        self._blob += np.zeros(slopes, "<f4").tobytes()
        self._read(x)
        return self._write(x)

    def concat(self, *maps):
        self._begin(CONCAT, len(maps))
        for x in maps:
            self._read(x)
        result = self._write(self._new(sum(x.channels for x in maps), *maps[0][2:]))
        self._words.append(CHANNEL_AXIS)
        return result

    def output(self, name, x):
        self._outputs += self._mark(x, NET_OUTPUT, name)

    def write(self, proto_path, blob_path):
        header = [FRAMEWORK, *UNREAD_HEADER_WORDS, PLATFORM, self._layers]
        tables = [word for table in (self._inputs, self._outputs) for word in (len(table) // (1 + NAME_WORDS), *table)]
        proto = np.array([*header, *self._words, LAYER_END, *tables], "<f4")
        pathlib.Path(proto_path).write_bytes(proto.tobytes())
        pathlib.Path(blob_path).write_bytes(self._blob)

    def _begin(self, *words):
        self._layers += 1
        self._words += words

    def _new(self, *shape):
        self._maps += 1
        return Map(self._maps, *shape)

    def _read(self, x):
        self._words += [READ | x.number, MAP_DIMS, *x[1:]]

    def _write(self, x):
        self._last_written[x.number] = len(self._words)
        self._words += [WRITTEN | x.number, MAP_DIMS, *x[1:]]
        return x

    def _mark(self, x, mark, name):
        """Returns the map's entry for a name table."""
        place = self._last_written[x.number]
        self._words[place] |= mark
        return [self._words[place], *np.frombuffer(name.ljust(2 * NAME_WORDS).encode(), "<u2")]

    def _kernel(self, weights, bias):
        self._blob += bytes(4)  # 32-bit floats
        for values in (np.asarray(weights, "<f4"), np.asarray(bias, "<f4")):
            self._blob += values.size.to_bytes(4, "little") + values.tobytes()
