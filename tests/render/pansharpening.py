#!/usr/bin/python3
"""Compares sharpening with its published formulas in numpy, and the ratio with gdal_pansharpen."""
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

random = np.random.default_rng(5)
ROWS, COLUMNS = 21, 30
WEIGHTS = np.array([3, 1, 2, 4]) / 10


def interpolate(coarse, valid, ratio, offset=0):
    """Interpolates bilinearly at the centres of fine cells, using the valid ones. `offset` is the distance of the grids
    in fine cells."""

    def along(count):
        place = (np.arange(count * ratio) + 0.5 + offset) / ratio + 0.5
        return np.floor(place).astype(int), place % 1

    (i, y), (j, x) = along(coarse.shape[-2]), along(coarse.shape[-1])

    def mix(cells):
        cells = np.pad(cells, 1)
        rows = cells[i] * (1 - y[:, None]) + cells[i + 1] * y[:, None]
        return rows[:, j] * (1 - x) + rows[:, j + 1] * x

    return mix(coarse * valid) / np.maximum(mix(valid * 1.0), 1e-9)


def sharpen(kind, colour, valid, pan, averages, weights, ratio, offset=0):
    """`averages` are the means of the panchromatic cells in each colour cell."""
    total = np.tensordot(weights, colour, 1)
    matched = (pan - averages[valid].mean()) * total[valid].std() / averages[valid].std() + total[valid].mean()
    fine = np.array([interpolate(band, valid, ratio, offset) for band in colour])
    simulated = np.tensordot(weights, fine, 1)
    if kind == "Ratio":
        return fine * matched / np.maximum(simulated, 1e-9)
    slopes = [np.cov(band[valid], total[valid], bias=True)[0, 1] / total[valid].var() for band in colour]
    gains = np.array(slopes if kind == "GramSchmidt" else [1] * len(colour))
    return fine + gains[:, None, None] * (matched - simulated)


def placed(ratio, offset=0):
    """Returns the position of a raster whose cells are 12 m / ratio wide. `offset` is in metres."""
    return dict(placement=(500000 + offset, 12 / ratio, 0, 5200000 - offset, 0, -12 / ratio))


def shrink(fine, ratio):
    shape = fine.shape
    return fine.reshape(*shape[:-2], shape[-2] // ratio, ratio, shape[-1] // ratio, ratio).mean((-3, -1))


def images(ratio, valid=None):
    scene = random.integers(300, 900, (ROWS * ratio, COLUMNS * ratio)) + random.integers(0, 900, (4, ROWS, COLUMNS)).repeat(ratio, 1).repeat(ratio, 2)
    colour = shrink(scene, ratio).round()
    pan = (2 * np.tensordot(WEIGHTS, scene, 1) + 50).round()
    words = [f"MSImage={write('colour.tif', colour.astype('u2'), valid, **placed(1))}",
             f"PanImage={write('pan.tif', pan.astype('u2'), **placed(ratio))}",
             "--resampling", "Bilinear"]  # random pixels look like counts, which are not interpolated
    return colour, pan, words


def expect(actual, expected, tolerance, what):
    (values, valid), (wanted, wanted_valid) = actual, expected
    assert (valid == wanted_valid).all(), what
    worst = np.abs(values - wanted)[:, valid].max()
    assert worst <= tolerance, (what, worst)


def regress(colour, averages, valid):
    columns = np.c_[colour[:, valid].T, np.ones(valid.sum())]
    weights = np.maximum(np.linalg.lstsq(columns, averages[valid], rcond=None)[0][:-1], 0)
    return weights / weights.sum()


everywhere = np.ones((ROWS, COLUMNS), bool)
with_holes = random.random((ROWS, COLUMNS)) > 0.3
for ratio, valid in (2, everywhere), (3, with_holes), (4, with_holes), (5, everywhere):
    colour, pan, words = images(ratio, valid)
    averages = shrink(pan, ratio)
    shown = valid.repeat(ratio, 0).repeat(ratio, 1)
    for kind in "Additive", "Ratio", "GramSchmidt":
        for given in [None] if kind != "GramSchmidt" else [None, np.array([1, 2, 3, 2]) / 8]:
            weights = regress(colour, averages, valid) if given is None else given
            more = [] if given is None else ["Weights=1 2 3 2"]
            result = render("Pansharpening", "out.tif", *words, f"PansharpeningType={kind}", *more)
            wanted = sharpen(kind, colour, valid, pan, averages, weights, ratio)
            expect(result, (wanted.clip(1, 65535), shown), 0.51, (kind, ratio, more))

# Grids that are half a fine cell apart, like those of Landsat. The panchromatic pixels keep their sharpness.
colour, pan, words = images(2)
words[1] = f"PanImage={write('apart.tif', pan.astype('u2'), **placed(2, offset=3))}"
ahead = np.pad(pan, ((1, 0), (1, 0)), mode="edge")
averages = shrink((ahead[1:, 1:] + ahead[:-1, 1:] + ahead[1:, :-1] + ahead[:-1, :-1]) / 4, 2)
values, valid = render("Pansharpening", "out.tif", *words, "PansharpeningType=GramSchmidt", "Weights=1 1 1 1")
wanted = sharpen("GramSchmidt", colour, everywhere, pan, averages, np.ones(4) / 4, 2, offset=0.5)
cells = np.s_[:, :-1, :-1]  # the last centres are on the edge of the colour image
expect((values[cells], valid[cells[1:]]), (wanted.clip(1, 65535)[cells], True), 0.51, "half a cell apart")

# A panchromatic band without additional detail returns the original colours. Interpolation keeps the mean of a plane,
# and almost its standard deviation.
y, x = np.mgrid[0:ROWS, 0:COLUMNS]
planes = np.array([500 + 8 * x, 700 + 8 * y, 900 - 4 * x + 4 * y], float)
smooth = np.array([interpolate(band, everywhere, 2) for band in planes])
words = [f"MSImage={write('planes.tif', planes.astype('u2'), **placed(1))}",
         f"PanImage={write('simulated.tif', smooth.sum(0).astype('u2'), **placed(2))}"]
expect(render("PanSharpenGramSchmidt", "out.tif", *words, "Weights=1 1 1"), (smooth, True), 1, "simulated")

# gdal_pansharpen rounds the interpolated colours first.
colour, pan, words = images(4)
subprocess.run(["gdal_pansharpen.py", "-q", "-r", "bilinear", *[word for w in WEIGHTS for word in ("-w", str(w))],
                f"{FOLDER}/pan.tif", f"{FOLDER}/colour.tif", f"{FOLDER}/theirs.tif"], check=True)
result = render("Pansharpening", "out.tif", *words, "PansharpeningType=WeightedRatio", f"Weights={list(WEIGHTS)}")
expect(result, (gdal.Open(f"{FOLDER}/theirs.tif").ReadAsArray().astype(float), True), 2, "ratio")
