#!/usr/bin/env python3
"""Writes the network that finds people, published in TensorFlow Lite's format, as the ONNX file that netpack takes."""

import argparse
import struct

import numpy as np
import onnx
from onnx import helper, numpy_helper

SIDE = 320  # the network was made for 256, but finds groups of people better at this size

ADD, AVERAGE, CONVOLUTION, DEPTHWISE, DEQUANTIZE, SIGMOID, PRODUCT, RELU, RESIZE, CUSTOM, HARD_SWISH = (
    0, 1, 3, 4, 6, 14, 18, 19, 23, 32, 117)
PLAIN = {ADD: "Add", AVERAGE: "GlobalAveragePool", SIGMOID: "Sigmoid", PRODUCT: "Mul", RELU: "Relu",
         HARD_SWISH: "HardSwish"}


class Table:
    """A FlatBuffers table; its fields go by their place in the schema."""

    def __init__(self, data, at):
        self.data, self.at = data, at

    def read(self, form, at):
        return struct.unpack_from("<" + form, self.data, at)[0]

    def field(self, index):
        """Where a field lies; 0 when it was left out."""
        places = self.at - self.read("i", self.at)
        offset = self.read("H", places + 4 + 2 * index) if 4 + 2 * index < self.read("H", places) else 0
        return offset and self.at + offset

    def value(self, index, form="i"):
        return self.read(form, self.field(index)) if self.field(index) else 0

    def table(self, index):
        return Table(self.data, self.field(index) + self.read("I", self.field(index)))

    def array(self, index, kind):
        if not self.field(index):
            return np.zeros(0, kind)
        at = self.table(index).at
        return np.frombuffer(self.data, kind, self.read("I", at), at + 4)

    def tables(self, index):
        at = self.table(index).at
        places = range(at + 4, at + 4 + 4 * self.read("I", at), 4)
        return [Table(self.data, place + self.read("I", place)) for place in places]


class Network:
    """The published network: its operators in order, and its constant tensors."""

    def __init__(self, data):
        root = Table(data, struct.unpack_from("<I", data)[0])
        graph, = root.tables(2)
        codes = [max(code.value(0, "b"), code.value(3)) for code in root.tables(1)]
        buffers = root.tables(4)
        self.input = graph.array(1, "<i4")[0]
        self.constants = {}
        for index, tensor in enumerate(graph.tables(0)):
            content = buffers[tensor.value(2, "I")].array(0, "u1")
            if content.size:
                kind = {1: "<f2", 2: "<i4"}[tensor.value(1, "b")]
                self.constants[index] = content.view(kind).reshape(tensor.array(0, "<i4"))
        self.nodes = []
        for node in graph.tables(3):
            code, inputs, output = codes[node.value(0, "I")], node.array(1, "<i4"), node.array(2, "<i4")[0]
            if code == DEQUANTIZE:  # the weights are stored as half floats
                self.constants[output] = self.constants[inputs[0]].astype(np.float32)
            else:
                self.nodes.append((code, inputs, output, node))


class Graph:
    def __init__(self, network):
        self.constants, self.nodes, self.weights, self.sides = network.constants, [], [], {network.input: SIDE}
        *body, last = network.nodes
        assert last[0] == SIGMOID  # the caller turns the two scores into a probability
        self.names = {network.input: "picture", last[1][0]: "scores"}
        for code, inputs, output, node in body:
            self.add(code, inputs, output, node)

    def weight(self, name, value):
        self.weights.append(numpy_helper.from_array(np.ascontiguousarray(value, np.float32), name))
        return name

    def node(self, kind, inputs, output, side, **settings):
        self.sides[output] = side
        names = [str(self.names.get(tensor, tensor)) for tensor in (*inputs, output)]
        self.nodes.append(helper.make_node(kind, names[:-1], names[-1:], f"{kind}-{output}", **settings))

    def add(self, code, inputs, output, node):
        side = self.sides[inputs[0]]
        if code in PLAIN:
            self.node(PLAIN[code], inputs, output, 1 if code == AVERAGE else side)
        elif code in (CONVOLUTION, DEPTHWISE):
            self.convolution(inputs, output, side, node.table(4).value(1), code == DEPTHWISE)
        elif code == RESIZE:
            scales = self.weight(f"scales-{output}", [1, 1, 2, 2])
            self.node("Resize", [inputs[0], "", scales], output, 2 * side, mode="linear",
                      coordinate_transformation_mode="half_pixel")
        elif code == CUSTOM:
            self.deconvolution(inputs, output, side)
        else:
            raise ValueError(f"operator {code}")

    def convolution(self, inputs, output, side, stride, depthwise):
        """An odd padding has more at the bottom and on the right."""
        source, kernel, bias = inputs[0], self.constants[inputs[1]], self.constants[inputs[2]]
        if not self.nodes:  # this one sees the picture: it was made for red, green, blue, and gets blue, green, red
            kernel = kernel[..., ::-1]
        size, result = kernel.shape[1], -(-side // stride)
        padding = max((result - 1) * stride + size - side, 0)
        start, end = padding // 2, padding - padding // 2
        kernel = kernel.transpose((3, 0, 1, 2) if depthwise else (0, 3, 1, 2))
        self.node("Conv", [source, self.weight(f"kernel-{output}", kernel), self.weight(f"bias-{output}", bias)],
                  output, result, kernel_shape=[size, size], strides=[stride, stride], pads=[start, start, end, end],
                  group=len(kernel) if depthwise else 1)

    def deconvolution(self, inputs, output, side):
        """Every pixel becomes four: four channels, laid side by side. The score of a person stands against a background
        that always scores 0."""
        kernel, bias = self.constants[inputs[1]], self.constants[inputs[2]]
        people = kernel.reshape(4, -1, 1, 1)
        kernel, bias = np.concatenate([0 * people, people]), np.repeat([0, bias[0]], 4)
        quarters = f"quarters-{output}"
        self.node("Conv", [inputs[0], self.weight(f"kernel-{output}", kernel), self.weight(f"bias-{output}", bias)],
                  quarters, side, kernel_shape=[1, 1])
        self.node("DepthToSpace", [quarters], output, 2 * side, blocksize=2, mode="CRD")

    def model(self):
        def tensor(name, channels):
            return helper.make_tensor_value_info(name, onnx.TensorProto.FLOAT, [1, channels, SIDE, SIDE])

        graph = helper.make_graph(self.nodes, "portrait", [tensor("picture", 3)], [tensor("scores", 2)],
                                  self.weights)
        return helper.make_model(graph, opset_imports=[helper.make_opsetid("", 14)], producer_name="nyxe")


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("published", help="selfie_segmentation.tflite")
    parser.add_argument("onnx")
    arguments = parser.parse_args()
    with open(arguments.published, "rb") as file:
        model = Graph(Network(file.read())).model()
    onnx.checker.check_model(model, full_check=True)
    onnx.save(model, arguments.onnx)


if __name__ == "__main__":
    main()
