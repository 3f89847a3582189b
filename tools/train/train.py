#!/usr/bin/env python3
"""Trains the denoiser's networks. See README.md beside it.

Every worker computes gradients on one thread and they are averaged after each step: on a busy machine that is three
times as fast as one process with three threads.
"""

import argparse
import math
import os
import time

import numpy as np
import torch
import torch.distributed as ring
import torch.multiprocessing as processes
from torch.nn import functional as F

from captures import captured_pairs, read_captures
from measure import BLOCK, compare
from network import Denoiser
from scenes import training_scenes
from sensor import random_pairs, to_linear
from to_onnx import load

CROP = 128  # plane samples
SEED = 20210907


def random_crops(scenes, count, dice):
    """Linear RGB crops with random size of detail, orientation, light and contrast."""
    crops = []
    for _ in range(count):
        scene = scenes[dice.integers(len(scenes))]
        size = 2 * CROP
        if dice.random() < 0.25:
            size = int(size / dice.uniform(1.2, 2.2))
        size = min(size, *scene.shape[:2])
        y, x = dice.integers(scene.shape[0] - size + 1), dice.integers(scene.shape[1] - size + 1)
        crop = torch.from_numpy(scene[y:y + size, x:x + size].astype(np.float32) / 65535).permute(2, 0, 1)
        if dice.random() < 0.5:
            crop = crop.flip(2)
        if dice.random() < 0.5:
            crop = crop.transpose(1, 2)
        crop = crop ** (2.2 * dice.uniform(0.8, 1.4)) * torch.from_numpy(
            2 ** dice.normal(0, 0.35, (3, 1, 1))).float()
        if size < 2 * CROP:
            crop = F.interpolate(crop[None], (2 * CROP, 2 * CROP), mode="bicubic", align_corners=False)[0]
        crops.append(crop.clamp(0, 1))
    return torch.stack(crops)


def loss_of(output, noisy, truth, inside, detail_weight):
    """Distance on the curve; then, for every block in linear light, the measure's own error, how far its level (and so
    its hue) has drifted, and how much fine detail has faded."""
    distance = torch.sqrt((output - truth) ** 2 + 1e-6) * inside
    light, true_light = to_linear(output), to_linear(truth)
    left, slope, texture = compare(light, true_light)
    level, true_level, noisy_level = (F.avg_pool2d(planes, BLOCK) for planes in (light, true_light, to_linear(noisy)))
    unclipped = (F.avg_pool2d(inside, BLOCK) == 1) & (F.max_pool2d(truth, BLOCK) < 0.99)
    usable = (unclipped & (true_level > 1e-3)).float()
    # A square whose scale does not depend on the truth is least at the mean of what the truth may be. Anything else
    # would darken the shadows, each colour by another amount.
    drift = ((level - true_level) / (noisy_level + 2e-3)) ** 2

    def mean(values, weights):
        return (values * weights).sum() / (weights.sum() + 1)

    return (
        10 * distance.sum() / (inside.sum() * 4)
        + 0.3 * mean(torch.log10(left + 2e-5), usable)
        + 5 * mean(drift, unclipped.float())
        + detail_weight * mean((1 - slope).clamp(0, 2), usable * (texture > 0))
    )


def training_batch(scenes, captures, options, dice):
    """Mostly merged frames; the rest are single ones, and whatever no simulated capture has."""
    noisy, truth, inside = random_pairs(random_crops(scenes, options.scenes, dice), options.gains)
    if options.batch > options.scenes:
        merged = captured_pairs(captures, options.batch - options.scenes, CROP, dice)
        noisy, truth = torch.cat([noisy, merged[0]]), torch.cat([truth, merged[1]])
        inside = torch.cat([inside, torch.ones_like(merged[0][:, :1])])
    return noisy, truth, inside


def average_gradients(network, workers):
    gradients = [p.grad for p in network.parameters()]
    flat = torch.cat([g.reshape(-1) for g in gradients])
    ring.all_reduce(flat)
    flat /= workers
    norm = flat.norm()
    if norm > 2:
        flat *= 2 / norm
    for gradient, part in zip(gradients, flat.split([g.numel() for g in gradients])):
        gradient.copy_(part.view_as(gradient))


def work(rank, options, scenes, captures):
    torch.set_num_threads(1)
    ring.init_process_group("gloo", init_method=f"file://{options.out}.meet", rank=rank, world_size=options.workers)
    torch.manual_seed(SEED + rank)
    dice = np.random.default_rng(SEED + rank)
    network = Denoiser().to(memory_format=torch.channels_last)
    if options.start:
        network.load_state_dict(load(options.start).state_dict())
    for p in network.parameters():
        ring.broadcast(p.data, 0)
    average = {name: value.clone() for name, value in network.state_dict().items()}
    optimiser = torch.optim.Adam(network.parameters(), options.rate, betas=(0.9, 0.99))
    begin, saved, step, shown = time.time(), time.time(), 0, 0.0
    clock = torch.zeros(1)
    while True:
        clock[0] = (time.time() - begin) / (options.minutes * 60)
        ring.broadcast(clock, 0)
        done = clock.item()
        if done >= 1:
            break
        warm = min(1, (step + 1) / 300)
        for group in optimiser.param_groups:
            group["lr"] = options.rate * warm * (0.01 + 0.99 * 0.5 * (1 + math.cos(math.pi * done)))
        with torch.no_grad():
            noisy, truth, inside = training_batch(scenes, captures, options, dice)
        with torch.autocast("cpu", dtype=torch.bfloat16, enabled=done < 0.95):
            output = network(noisy.contiguous(memory_format=torch.channels_last)).float()
        loss = loss_of(output, noisy, truth, inside, options.detail)
        optimiser.zero_grad()
        loss.backward()
        average_gradients(network, options.workers)
        optimiser.step()
        step += 1
        shown += loss.item()
        keep = min(0.999, step / (step + 10))
        for name, value in network.state_dict().items():
            average[name].mul_(keep).add_(value, alpha=1 - keep)
        if rank == 0 and step % 100 == 0:
            print(f"{time.time() - begin:6.0f} s  step {step}  loss {shown / 100:.4f}", flush=True)
            shown = 0.0
        if rank == 0 and time.time() - saved > 240:
            torch.save({"average": average, "network": network.state_dict()}, options.out)
            saved = time.time()
    if rank == 0:
        torch.save({"average": average, "network": network.state_dict()}, options.out)


def read_scenes(photographs):
    """The training scenes, kept in a file beside the photographs after the first time."""
    kept = os.path.join(photographs, "training-scenes.npz")
    if not os.path.exists(kept):
        np.savez(kept, *training_scenes(photographs))
    with np.load(kept) as file:
        return [file[name] for name in file.files]


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("photographs", help="folder with the unpacked packages")
    parser.add_argument("captures", help="folder that training_pairs has filled")
    parser.add_argument("out", help="checkpoint to write")
    parser.add_argument("--start", help="checkpoint to go on from, or a blob of data/networks")
    parser.add_argument("--minutes", type=float, default=90)
    parser.add_argument("--workers", type=int, default=3)
    parser.add_argument("--batch", type=int, default=4, help="crops for each worker")
    parser.add_argument("--scenes", type=int, default=1, help="how many of them are not of simulated captures")
    parser.add_argument("--rate", type=float, default=1.2e-3)
    parser.add_argument("--detail", type=float, default=0.14, help="weight of fine detail in the loss")
    parser.add_argument("--gains", type=float, nargs=2, default=(1, 200))
    options = parser.parse_args()
    options.out = os.path.abspath(options.out)
    if os.path.exists(options.out + ".meet"):
        os.remove(options.out + ".meet")
    scenes = read_scenes(options.photographs)
    print(f"{len(scenes)} scenes, {sum(s.nbytes for s in scenes) >> 20} MiB", flush=True)
    captures = read_captures(options.captures)
    print(f"{len(captures)} captures, {sum(c.nbytes for c in captures) >> 20} MiB", flush=True)
    processes.start_processes(work, (options, scenes, captures), options.workers, start_method="fork")


if __name__ == "__main__":
    main()
