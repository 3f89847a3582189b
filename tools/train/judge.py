#!/usr/bin/env python3
"""Measures a checkpoint on the held-out pictures, as single dark frames, and lays crops of them side by side."""

import argparse
import os

import cv2
import numpy as np
import torch

from measure import score
from scenes import held_out_scenes
from sensor import BLACK as LEVELS_UNDER_BLACK
from sensor import Exposure, bayer_planes, take_frame, to_curve, to_linear
from to_onnx import load

WHITE_BALANCE = (1.9, 1, 1, 1.6)
STOPS = 3  # under white
TOO_DARK = 0.0015  # counts as black


def frame_of(scene, gain, seed):
    """True values of a dark frame, and the frame with its samples below black, both in linear light."""
    torch.manual_seed(seed)
    height, width = (side // 16 * 16 for side in scene.shape[:2])
    rgb = torch.from_numpy(scene[:height, :width].astype(np.float32) / 65535).permute(2, 0, 1)[None] ** 2.2
    truth = bayer_planes(rgb) * 2.0**-STOPS
    balance = torch.tensor(WHITE_BALANCE).view(1, 4, 1, 1)
    exposure = Exposure(torch.tensor(float(gain)), balance, torch.tensor(1.0))
    return truth, take_frame(truth, exposure, least=-LEVELS_UNDER_BLACK).clamp(max=1)


def hue_drift(output, truth):
    """How far each plane's mean is from the truth's in the darkest fifth of what is not black, in stops."""
    light = truth.mean(1)
    seen = light > TOO_DARK
    shadows = (seen & (light <= light[seen].quantile(0.2))).unsqueeze(1)
    means = [(planes * shadows).sum((0, 2, 3)) for planes in (output, truth)]
    return torch.log2(means[0] / means[1])


def picture(planes):
    """For the eye: green averaged, brightened, 8 bits."""
    planes = (planes[0] * 2.0**STOPS).clamp(0, 1) ** (1 / 2.2) * 255
    return torch.stack([planes[3], (planes[1] + planes[2]) / 2, planes[0]], 2).numpy().astype(np.uint8)


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("photographs")
    parser.add_argument("checkpoint", help="or a blob of data/networks")
    parser.add_argument("--crops", help="folder for the pictures")
    parser.add_argument("--gains", type=float, nargs="+", default=(16, 4, 1))
    options = parser.parse_args()
    torch.set_num_threads(2)
    network = load(options.checkpoint)
    for gain in options.gains:
        for number, (name, scene) in enumerate(held_out_scenes(options.photographs).items()):
            truth, noisy = frame_of(scene, gain, number)
            with torch.no_grad():
                output = to_linear(network(to_curve(noisy)))  # black is cut off here, as before the library's denoiser
            figures = score(output, noisy, truth)
            drift = " ".join(f"{stops:+.2f}" for stops in hue_drift(output, truth))
            print(f"gain {gain:4g}  {name:28.28}  {figures['gain']:5.2f} dB  dark {figures['dark']:5.2f} dB  "
                  f"worse {100 * figures['worse']:4.1f} %  detail {figures['detail']:.2f}  shadows {drift}", flush=True)
            if options.crops:
                os.makedirs(options.crops, exist_ok=True)
                top, left = (max(0, side // 2 - 150) for side in truth.shape[2:])
                crops = [picture(p[:, :, top:top + 300, left:left + 300]) for p in (noisy, output, truth)]
                cv2.imwrite(os.path.join(options.crops, f"{name}-{gain:g}.png"), np.hstack(crops))


if __name__ == "__main__":
    main()
