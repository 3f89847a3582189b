"""What the pipeline feeds the denoiser: a scene through sensor, merge and preprocessing, on the transfer curve."""

from dataclasses import dataclass

import torch

BLACK = 64.0  # levels of a 10-bit sensor
RANGE = 1023.0 - BLACK
CURVE = 1 / 2.2


def to_curve(linear):
    return linear.clamp(0, 1) ** CURVE


def to_linear(curve):
    return curve.clamp(1e-4, 1) ** 2.2


def bayer_planes(rgb):
    """Red, green, green and blue planes of an RGGB sensor that looks at `rgb` (count, 3, height, width)."""
    return torch.stack(
        [rgb[:, 0, 0::2, 0::2], rgb[:, 1, 0::2, 1::2], rgb[:, 1, 1::2, 0::2], rgb[:, 2, 1::2, 1::2]], 1)


@dataclass
class Exposure:
    """Everything but the scene; tensors that broadcast over (count, 4, height, width)."""

    gain: torch.Tensor  # total gain at the sensor, which sets its noise
    correction: torch.Tensor  # white balance x lens shading x digital gain, applied after it
    step: torch.Tensor  # size of a raw level, in 10-bit levels


def take_frame(planes, exposure, generator=None, least=0.0):
    """One noisy frame of the true working values `planes`, black subtracted, every gain applied. Samples end at `least`
    levels: at black, unless the frame is on its way into a merge."""
    level = (planes / exposure.correction * RANGE).clamp(max=RANGE)
    variance = 0.15 * exposure.gain * level + 0.04 * exposure.gain**2 + 2
    noisy = level + variance.sqrt() * torch.randn(level.shape, generator=generator)
    noisy = (noisy / exposure.step).round() * exposure.step
    return noisy.clamp(least, RANGE) / RANGE * exposure.correction


def _uniform(count, low, high):
    return torch.empty(count, 1, 1, 1).uniform_(low, high)


def _white_balance(count):
    red, blue, green = _uniform(count, 1.3, 2.6), _uniform(count, 1.3, 2.6), torch.ones(count, 1, 1, 1)
    return torch.cat([red, green, green, blue], 1)


def _lens_shading(count, height, width):
    """A slope of the shading grid, a little different for every plane."""
    level = 1 + 1.8 * _uniform(count, 0, 1) ** 2
    x = torch.linspace(-1, 1, width).view(1, 1, 1, width) * _uniform(count, -0.04, 0.04)
    y = torch.linspace(-1, 1, height).view(1, 1, height, 1) * _uniform(count, -0.04, 0.04)
    return (level * torch.empty(count, 4, 1, 1).uniform_(0.95, 1.05) * (1 + x + y)).clamp(min=1)


def _merge(planes, exposure):
    """The mean of several frames. Warped frames have softer noise, and what moved is left to one frame. Samples below
    black count as they are, so that the mean is not too bright in the shadows; only the merged frame ends at black."""
    count = int(torch.randint(2, 9, ()))
    soft = torch.rand(()) < 0.6
    total = torch.zeros_like(planes)
    for _ in range(count):
        noise = take_frame(planes, exposure, least=-BLACK) - planes
        if soft:
            fx, fy = torch.rand(2).tolist()
            noise = (1 - fx) * noise + fx * noise.roll(1, 3)
            noise = (1 - fy) * noise + fy * noise.roll(1, 2)
        total += noise
    merged = planes + total / count
    if torch.rand(()) < 0.3:
        column = int(torch.randint(0, planes.shape[3], ()))
        merged[..., column:] = take_frame(planes, exposure)[..., column:]
    return merged


def random_exposure(count, height, width, gains):
    low, high = gains
    gain = low * (high / low) ** (_uniform(count, 0, 1) ** 1.2)
    digital = 2 ** (_uniform(count, -1.5, 2).clamp(min=0))
    step = 0.25 ** torch.randint(0, 3, (count, 1, 1, 1)).float()
    return Exposure(gain, _white_balance(count) * _lens_shading(count, height, width) * digital, step), digital


def random_pairs(rgb, gains):
    """Network inputs, true values on the curve, and which samples belong to the frame, for linear scenes `rgb`."""
    count = len(rgb)
    planes = bayer_planes(rgb)
    height, width = planes.shape[2:]
    exposure, digital = random_exposure(count, height, width, gains)
    # Scenes are up to five stops under white at the sensor; the digital gain lifts them again.
    planes = planes * 2 ** -_uniform(count, 0, 5) * digital
    noisy = take_frame(planes, exposure)
    for i in range(count):
        if torch.rand(()) < 0.35:
            one = Exposure(exposure.gain[i:i + 1], exposure.correction[i:i + 1], exposure.step[i:i + 1])
            noisy[i:i + 1] = _merge(planes[i:i + 1], one)
    noisy = (noisy.clamp(0, 1) * 16383).floor() / 16383
    inside = torch.ones(count, 1, height, width)
    for i in range(count):  # the last tiles of a frame are filled up with zeros
        if torch.rand(()) < 0.1:
            inside[i, :, int(torch.randint(height // 4, height, ())):] = 0
        if torch.rand(()) < 0.1:
            inside[i, :, :, int(torch.randint(width // 4, width, ())):] = 0
    return to_curve(noisy) * inside, to_curve(planes) * inside, inside
