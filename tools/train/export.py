#!/usr/bin/env python3
"""Writes a trained network as the blob that the tensor processor's runtime takes."""

import argparse
import struct

import torch

from network import Denoiser

CONVOLUTION, AVERAGE, DECONVOLUTION = range(3)
TILE = 512


class Blob:
    """Layers as {kind, from, to, channels, kernel, positive, adds}, and their weights as 16-bit floats."""

    def __init__(self):
        self.layers, self.weights = [], []

    def layer(self, kind, source, target, channels, kernel=0, positive=False, adds=False):
        self.layers.append(struct.pack("<7i", kind, source, target, channels, kernel, positive, adds))

    def keep(self, weight, bias):
        self.weights += [part.detach().half().numpy().tobytes() for part in (weight, bias)]

    def convolution(self, module, source, target, **how):
        self.layer(CONVOLUTION, source, target, module.out_channels, module.kernel_size[0], **how)
        self.keep(module.weight, module.bias)

    def block(self, module, target, between):
        self.convolution(module.first, target, between, positive=True)
        self.convolution(module.second, between, target, adds=True)

    def average(self, source, target, channels):
        self.layer(AVERAGE, source, target, channels)

    def rise(self, module, source, target):
        self.layer(DECONVOLUTION, source, target, module.out_channels, 2, positive=True, adds=True)
        self.keep(module.weight.permute(2, 3, 1, 0).contiguous(), module.bias.repeat(4))

    def bytes(self, channels, tensors):
        header = struct.pack("<4s5i", b"UPNA", 1, TILE, channels, tensors, len(self.layers))
        return header + b"".join(self.layers) + b"".join(self.weights)


def to_blob(net):
    """Tensor 0 is the tile. Every size has its features and, beside them, what lies between two convolutions."""
    blob = Blob()
    tile, full, full2, half_in, half, half2, quarter_in, quarter, quarter2, eighth, eighth2 = range(11)
    blob.convolution(net.enter, tile, full, positive=True)
    blob.block(net.down0, full, full2)
    blob.average(full, half_in, net.enter.out_channels)
    blob.convolution(net.widen1, half_in, half, positive=True)
    blob.block(net.down1, half, half2)
    blob.average(half, quarter_in, net.widen1.out_channels)
    blob.convolution(net.widen2, quarter_in, quarter, positive=True)
    blob.block(net.down2, quarter, quarter2)
    blob.average(quarter, eighth, net.widen2.out_channels)
    blob.block(net.deep, eighth, eighth2)
    blob.rise(net.rise2, eighth, quarter)
    blob.block(net.up2, quarter, quarter2)
    blob.rise(net.rise1, quarter, half)
    blob.block(net.up1, half, half2)
    blob.rise(net.rise0, half, full)
    blob.block(net.up0, full, full2)
    blob.block(net.last0, full, full2)
    blob.convolution(net.leave, full, tile, adds=True)
    return blob.bytes(channels=4, tensors=eighth2 + 1)


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("checkpoint")
    parser.add_argument("out")
    options = parser.parse_args()
    network = Denoiser()
    network.load_state_dict(torch.load(options.checkpoint)["average"])
    with open(options.out, "wb") as file:
        file.write(to_blob(network))


if __name__ == "__main__":
    main()
