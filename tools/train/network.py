"""The denoiser's network: a small U-Net over the four Bayer planes of a tile, values on the transfer curve.

Only convolutions, 2x2 average pooling, element-wise sums and stride-2 deconvolutions, so that every back end of the
library can run it.
"""

import torch
from torch import nn
from torch.nn import functional as F

WIDTHS = (16, 32, 64, 64)  # channels at full, half, quarter and eighth size


class Block(nn.Module):
    """Two convolutions whose result is added to their input."""

    def __init__(self, width):
        super().__init__()
        self.first = nn.Conv2d(width, width, 3, padding=1)
        self.second = nn.Conv2d(width, width, 3, padding=1)

    def forward(self, x):
        return x + self.second(F.relu(self.first(x)))


class Rise(nn.ConvTranspose2d):
    """Doubles the size. Written as a convolution over points, which PyTorch trains much faster on a CPU."""

    def __init__(self, channels, width):
        super().__init__(channels, width, 2, stride=2)

    def forward(self, x):
        points = self.weight.permute(1, 2, 3, 0).reshape(4 * self.out_channels, self.in_channels, 1, 1)
        return F.pixel_shuffle(F.conv2d(x, points, self.bias.repeat_interleave(4)), 2)


class Denoiser(nn.Module):
    def __init__(self):
        super().__init__()
        a, b, c, d = WIDTHS
        self.enter = nn.Conv2d(4, a, 3, padding=1)
        self.down0 = Block(a)
        self.widen1 = nn.Conv2d(a, b, 3, padding=1)
        self.down1 = Block(b)
        self.widen2 = nn.Conv2d(b, c, 3, padding=1)
        self.down2 = Block(c)
        self.deep = Block(d)
        self.rise2 = Rise(d, c)
        self.up2 = Block(c)
        self.rise1 = Rise(c, b)
        self.up1 = Block(b)
        self.rise0 = Rise(b, a)
        self.up0 = Block(a)
        self.last0 = Block(a)
        self.leave = nn.Conv2d(a, 4, 3, padding=1)
        nn.init.zeros_(self.leave.weight)
        nn.init.zeros_(self.leave.bias)

    def forward(self, x):
        full = self.down0(F.relu(self.enter(x)))
        half = self.down1(F.relu(self.widen1(F.avg_pool2d(full, 2))))
        quarter = self.down2(F.relu(self.widen2(F.avg_pool2d(half, 2))))
        eighth = self.deep(F.avg_pool2d(quarter, 2))
        quarter = self.up2(F.relu(self.rise2(eighth)) + quarter)
        half = self.up1(F.relu(self.rise1(quarter)) + half)
        full = self.last0(self.up0(F.relu(self.rise0(half)) + full))
        return x + self.leave(full)
