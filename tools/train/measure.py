"""The team's measure of pictures, in PyTorch: gain in dB and detail kept, over 16 x 16 blocks of every Bayer plane."""

import torch
from torch.nn import functional as F

BLOCK = 16
TEXTURED = 0.04  # fine detail of a textured block, against its light


def _blocks(planes):
    return F.avg_pool2d(planes, BLOCK)


def fine_detail(planes):
    return planes - F.avg_pool2d(planes, 5, 1, 2, count_include_pad=False)


def compare(output, truth):
    """Of every block: what is left after fitting one gain, as a share of the output; the slope of the output's fine
    detail on the truth's; and how much detail there is to keep, 0 for smooth blocks."""
    power = _blocks(truth * truth) + 1e-12
    cross = _blocks(output * truth).clamp(min=1e-12)
    own = _blocks(output * output) + 1e-12
    left = (1 - cross * cross / (power * own)).clamp(0, 1)
    detail = fine_detail(truth)
    texture = _blocks(detail * detail)
    slope = _blocks(fine_detail(output) * detail) / (texture + 1e-12) * power / cross
    texture = texture / (_blocks(truth) ** 2 + 1e-12)
    return left, slope, texture * (texture >= TEXTURED**2)


def score(output, noisy, truth):
    """Gain in dB (all blocks, darkest third), share of blocks worse by 3 dB, detail kept; linear planes."""
    left, slope, texture = compare(output, truth)
    before, _, _ = compare(noisy, truth)
    light = _blocks(truth)
    usable = (F.max_pool2d(truth, BLOCK) < 0.9) & (light > 0.0015)
    gain = 10 * (torch.log10((1 - left) / (left + 1e-9)) - torch.log10((1 - before) / (before + 1e-9)))
    dark = usable & (light <= light[usable].quantile(1 / 3))
    return {
        "gain": gain[usable].mean().item(),
        "dark": gain[dark].mean().item(),
        "worse": (gain[usable] < -3).float().mean().item(),
        "detail": ((slope * texture)[usable].sum() / (texture[usable].sum() + 1e-12)).item(),
    }
