#!/usr/bin/env python3
"""Writes a trained network as an ONNX file, for netpack. Takes a checkpoint, or a blob of data/networks."""

import argparse
import struct

import numpy
import torch

from network import Denoiser, Rise

TILE = 512


def in_order(net):
    """The layers with weights, as a blob has them."""
    for part in net.children():
        yield from ((part.first, part.second) if hasattr(part, "first") else (part,))


def from_blob(blob):
    """The network behind a blob. Its weights are 16-bit floats."""
    layers = struct.unpack_from("<5i", blob, 4)[4]
    values = torch.from_numpy(numpy.frombuffer(blob, "<f2", offset=24 + 28 * layers).astype("f4"))
    place = 0

    def take(*shape):
        nonlocal place
        size = numpy.prod(shape)
        place += size
        return values[place - size:place].reshape(shape)

    net = Denoiser()
    with torch.no_grad():
        for part in in_order(net):
            if isinstance(part, Rise):
                part.weight.copy_(take(2, 2, part.out_channels, part.in_channels).permute(3, 2, 0, 1))
                part.bias.copy_(take(4, part.out_channels)[0])
            else:
                part.weight.copy_(take(*part.weight.shape))
                part.bias.copy_(take(part.out_channels))
    if place != len(values):
        raise ValueError("the blob is of another network")
    return net


def load(file):
    if file.endswith(".upna"):
        with open(file, "rb") as blob:
            return from_blob(blob.read())
    net = Denoiser()
    net.load_state_dict(torch.load(file)["average"])
    return net


def use_deconvolutions():
    """As a single node, not in the form that trains fast."""
    Rise.forward = torch.nn.ConvTranspose2d.forward


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("network")
    parser.add_argument("out")
    parser.add_argument("--size", type=int, default=TILE, help="side of the tile")
    options = parser.parse_args()
    use_deconvolutions()
    net = load(options.network).eval()
    torch.onnx.export(net, torch.zeros(1, 4, options.size, options.size), options.out, opset_version=11,
                      input_names=["tile"], output_names=["denoised"])


if __name__ == "__main__":
    main()
