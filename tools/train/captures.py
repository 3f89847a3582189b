"""Merged frames of simulated captures, as training_pairs writes them: what the pipeline gives to the denoiser."""

import glob

import cv2
import numpy as np
import torch

from sensor import to_curve

WHITE = 65535


def read_captures(folder):
    """Noisy and true Bayer frames, side by side in one array for each capture."""
    files = sorted(glob.glob(f"{folder}/*-noisy.png"))
    return [np.stack([cv2.imread(f.replace("-noisy", kind), cv2.IMREAD_UNCHANGED) for kind in ("-noisy", "-truth")])
            for f in files]


def planes_of(frames):
    """Red, green, green and blue planes of RGGB frames."""
    return np.stack([frames[..., y::2, x::2] for y in (0, 1) for x in (0, 1)], -3)


def _crop(capture, side, dice):
    """Turned at random. With a row and a column more than it keeps, a mirrored crop begins with red again."""
    _, height, width = capture.shape
    y, x = (2 * dice.integers((room - 2 * side - 1) // 2 + 1) for room in (height, width))
    crop = capture[:, y:y + 2 * side + 1, x:x + 2 * side + 1]
    if dice.random() < 0.5:
        crop = crop[:, ::-1]
    if dice.random() < 0.5:
        crop = crop[:, :, ::-1]
    if dice.random() < 0.5:
        crop = crop.transpose(0, 2, 1)
    light = 2 ** dice.uniform(0, 2) if dice.random() < 0.25 else 1  # a digital gain
    return planes_of(crop[:, :2 * side, :2 * side]).astype(np.float32) * (light / WHITE)


def captured_pairs(captures, count, side, dice):
    """Network inputs and true values on the curve, `side` samples of every plane each way."""
    crops = np.stack([_crop(captures[dice.integers(len(captures))], side, dice) for _ in range(count)], 1)
    noisy, truth = to_curve(torch.from_numpy(crops))
    return noisy, truth
