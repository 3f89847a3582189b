#!/usr/bin/env python3
"""Clean pictures to learn from: photographs out of Debian packages, and drawn night scenes.

Every picture is kept as 16-bit RGB on a gamma 2.2 curve. A tenth of the photographs and the last drawn scenes are
held out of training. As a program it writes the others for training_pairs, which simulates captures of them.
"""

import argparse
import glob
import os

import cv2
import numpy as np
from PIL import Image, ImageDraw, ImageFont

PACKAGES = (
    "lomiri-wallpapers-16.04",
    "lomiri-wallpapers-20.04",
    "mate-backgrounds",
    "palapeli-data",
    "plasma-workspace-wallpapers",
)
FONT_PACKAGE = "fonts-dejavu-core"

# What a name holds of these is a photograph; the packages' drawn wallpapers teach nothing about texture.
PHOTOGRAPHS = (
    "Bridge_by", "Dragonfly_by", "Picture_0B", "Picture_1A", "Wine_by", "aitzgorri", "analogpattern", "free_by",
    "greentock", "life_by", "picosdeeuropa", "seeding_by", "sunset_by", "Kleiber_by", "Elephants_5640", "Aqua.jpg",
    "Blinds.jpg", "Garden.jpg", "GreenMeadow.jpg", "LadyBird.jpg", "RainDrops.jpg", "Storm.jpg", "TwoWings.jpg",
    "Wood.jpg", "YellowFlower.jpg", "castle-maintenon", "citrus-fruits", "european-honey-bee", "panther-chameleon",
    "BytheWater/contents/images/2560x1600", "ColdRipple/contents/images/2560x1600", "ColorfulCups",
    "FallenLeaf/contents/images/2560x1600", "Grey/contents/images/2560x1600", "Kite/contents/images/2560x1600",
    "OneStandsOut/contents/images/2560x1600", "Path/contents/images/2560x1600",
)  # fmt: skip
HELD_OUT = ("friends_by", "Dune.jpg", "cincinnati-bridge", "EveningGlow/contents/images/2560x1600")

LONG_SIDES = (1600, 800)  # small enough that the cameras' own noise and the JPEG blocks are gone
DRAWN, DRAWN_HELD_OUT = 10, 1


def _find(root, parts):
    files = sorted(f for kind in ("jpg", "png") for f in glob.glob(f"{root}/**/*.{kind}", recursive=True))
    return [f for f in files if any(part in f for part in parts)]


def _load(file, long_side):
    picture = cv2.imread(file, cv2.IMREAD_COLOR)[:, :, ::-1].astype(np.float32) / 255
    scale = long_side / max(picture.shape[:2])
    if scale > 0.8:
        scale = 0.8
    linear = cv2.resize(picture**2.2, None, fx=scale, fy=scale, interpolation=cv2.INTER_AREA)
    return (np.clip(linear, 0, 1) ** (1 / 2.2) * 65535).astype(np.uint16)


def draw_night(seed, width=1600, height=1200):
    """A street at night: smooth sky and walls, lit windows, lamps, writing of all sizes, and lines as thin as hair."""
    dice = np.random.default_rng(seed)
    big = 2  # drawn twice as large and reduced, for edges without steps
    w, h = width * big, height * big
    sky = np.linspace(0.15, 0.4, h)[:, None, None] * dice.uniform(0.3, 1, 3)
    canvas = Image.fromarray((np.broadcast_to(sky, (h, w, 3)) * 255).astype(np.uint8))
    pen = ImageDraw.Draw(canvas)
    font_files = sorted(glob.glob("/usr/share/fonts/truetype/dejavu/*.ttf"))

    def colour(low, high):
        return tuple(int(v) for v in dice.uniform(low, high) * dice.uniform(0.6, 1, 3) * 255)

    for _ in range(9):
        left, top = dice.integers(0, w), dice.integers(h // 6, h)
        right, bottom = left + dice.integers(w // 10, w // 3), h
        pen.rectangle((left, top, right, bottom), fill=colour(0.1, 0.6))
        step = int(dice.integers(30, 120))
        for x in range(left + step // 2, right - step // 2, step):
            for y in range(top + step // 2, bottom, step):
                if dice.random() < 0.6:
                    pen.rectangle((x, y, x + step // 2, y + step * 2 // 3), fill=colour(0.1, 1))
    letters = np.array(list("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789 .,-"))
    for _ in range(140):
        font = ImageFont.truetype(font_files[dice.integers(len(font_files))], int(2 ** dice.uniform(4, 7.3)))
        text = "".join(dice.choice(letters, dice.integers(4, 30)))
        pen.text((dice.integers(-100, w), dice.integers(0, h)), text, font=font, fill=colour(0.05, 1))
    for _ in range(60):
        centre, size, shade = dice.uniform(0, 1, 2) * (w, h), dice.uniform(100, 700), colour(0.05, 0.9)
        for _ in range(25):
            angles = dice.uniform(0, 6.3) + np.cumsum(dice.normal(0, 0.15, 12))
            path = centre + dice.normal(0, size / 8, 2) + np.cumsum(
                np.stack([np.cos(angles), np.sin(angles)], 1) * size / 12, 0)
            pen.line([tuple(p) for p in path], fill=shade, width=int(dice.integers(2, 6)))
    linear = (np.asarray(canvas, np.float32) / 255) ** 2.2
    for _ in range(12):  # lamps with their glow
        x, y = dice.integers(0, w), dice.integers(0, h)
        distance = np.hypot(np.arange(w) - x, (np.arange(h) - y)[:, None])[..., None].astype(np.float32)
        linear += np.float32(dice.uniform(0.7, 1, 3)) * (0.3 * np.exp(-distance / 150) + 3 * (distance < 14))
    linear = cv2.resize(linear, (width, height), interpolation=cv2.INTER_AREA)
    return (np.clip(linear, 0, 1) ** (1 / 2.2) * 65535).astype(np.uint16)


def training_scenes(root):
    photographs = [_load(f, side) for f in _find(root, PHOTOGRAPHS) for side in LONG_SIDES]
    return photographs + [draw_night(seed) for seed in range(DRAWN)]


def held_out_scenes(root):
    """Name and picture of everything that training never sees."""
    scenes = {part.split("/")[0].split(".")[0]: _load(f, LONG_SIDES[0]) for part in HELD_OUT for f in _find(root, [part])}
    for seed in range(DRAWN, DRAWN + DRAWN_HELD_OUT):
        scenes[f"drawn-{seed}"] = draw_night(seed)
    return scenes


def write_pictures(root, folder):
    """Wide ones of 8 bits, sharp in every sample. Small photographs would make blurred scenes."""
    least, long_side, drawn = 1000, 2000, (1920, 1440)
    os.makedirs(folder, exist_ok=True)

    def write(name, picture):
        cv2.imwrite(os.path.join(folder, name), picture, [cv2.IMWRITE_PNG_COMPRESSION, 1])

    for number, file in enumerate(_find(root, PHOTOGRAPHS)):
        picture = cv2.imread(file)
        if max(picture.shape) < least:
            continue
        if picture.shape[0] > picture.shape[1]:
            picture = cv2.rotate(picture, cv2.ROTATE_90_CLOCKWISE)
        scale = min(0.8, long_side / picture.shape[1])
        write(f"{number:02}.png", cv2.resize(picture, None, fx=scale, fy=scale, interpolation=cv2.INTER_AREA))
    for seed in range(DRAWN):
        write(f"night-{seed}.png", (draw_night(seed, *drawn) >> 8).astype(np.uint8)[:, :, ::-1])


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("photographs", help="folder with the unpacked packages")
    parser.add_argument("out", help="folder for the pictures")
    options = parser.parse_args()
    write_pictures(options.photographs, options.out)


if __name__ == "__main__":
    main()
