#!/usr/bin/python3
"""Gram-Schmidt against the textbook form in numpy, and the ratio against gdal_pansharpen."""
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

random = np.random.default_rng(5)
ROWS, COLUMNS = 21, 30


def interpolate(coarse, valid, ratio):
    """Bilinear among the valid cells. Odd ratios go from one coarse value right to the next."""

    def along(count):
        fine = np.arange(count * ratio) + (ratio + 1) // 2
        step = fine % ratio
        return fine // ratio, step / (ratio - 1) if ratio % 2 else (2 * step + 1) / (2 * ratio)

    (i, y), (j, x) = along(ROWS), along(COLUMNS)

    def mix(cells):
        cells = np.pad(cells, 1)
        rows = cells[i] * (1 - y[:, None]) + cells[i + 1] * y[:, None]
        return rows[:, j] * (1 - x) + rows[:, j + 1] * x

    weight = mix(valid * 1.0)
    return mix(coarse * valid) / np.maximum(weight, 1e-9), weight > 1e-6


def gram_schmidt(colour, valid, pan, weights, ratio):
    components = [np.tensordot(np.array(weights) / sum(weights), colour, 1)]
    shares = []
    for band in colour:
        shares.append([np.cov(band[valid], c[valid], bias=True)[0, 1] / c[valid].var() for c in components])
        components.append(band - sum(share * c for share, c in zip(shares[-1], components)))
    simulated = components[0][valid]
    fine = [(pan - pan.mean()) * simulated.std() / pan.std() + simulated.mean()]
    fine += [interpolate(c, valid, ratio)[0] for c in components[1:]]
    bands = [fine[k + 1] + sum(share * c for share, c in zip(row, fine)) for k, row in enumerate(shares)]
    return np.maximum(bands, 1), interpolate(simulated[0], valid, ratio)[1]


def placed(ratio):
    return dict(placement=(500000, 12 / ratio, 0, 5200000, 0, -12 / ratio))


def images(ratio, valid=None, weights=(3, 1, 2, 4)):
    scene = random.integers(300, 900, (ROWS * ratio, COLUMNS * ratio)) + random.integers(0, 900, (4, ROWS, COLUMNS)).repeat(ratio, 1).repeat(ratio, 2)
    colour = scene.reshape(4, ROWS, ratio, COLUMNS, ratio).mean((2, 4)).round()
    pan = (np.tensordot(weights, scene, 1) / 7).round()
    words = [f"MSImage={write('colour.tif', colour.astype('u2'), valid, **placed(1))}",
             f"PanImage={write('pan.tif', pan.astype('u2'), **placed(ratio))}"]
    return colour, pan, words


def expect(actual, expected, tolerance, what):
    (values, valid), (wanted, wanted_valid) = actual, expected
    assert (valid == wanted_valid).all(), what
    worst = np.abs(values - wanted)[:, valid].max()
    assert worst <= tolerance, (what, worst)


everywhere = np.ones((ROWS, COLUMNS), bool)
holes = random.random((ROWS, COLUMNS)) > 0.3
for ratio, valid, more in [(2, everywhere, []), (3, holes, []), (4, holes, ["EnforceGlobal=true"])]:
    colour, pan, words = images(ratio, valid)
    result = render("Pansharpening", "out.tif", *words, "PansharpeningType=GramSchmidt", "Weights=1 2 3 2", *more)
    expect(result, gram_schmidt(colour, valid, pan, [1, 2, 3, 2], ratio), 0.502, (ratio, more))

# Across the blocks in which a large image is read, one transform leaves no seams.
small = ROWS, COLUMNS
ROWS, COLUMNS = 70, 270
colour, pan, words = images(4)
result = render("Pansharpening", "out.tif", *words, "PansharpeningType=GramSchmidt", "Weights=1 2 3 2", "EnforceGlobal=true")
expect(result, gram_schmidt(colour, np.ones((ROWS, COLUMNS), bool), pan, [1, 2, 3, 2], 4), 0.502, "seams")
ROWS, COLUMNS = small

# Weights that are not given are those of the regression.
colour, pan, words = images(2)
coarse = pan.reshape(ROWS, 2, COLUMNS, 2).mean((1, 3))
weights = np.linalg.lstsq(np.c_[colour.reshape(4, -1).T, np.ones(ROWS * COLUMNS)], coarse.ravel(), rcond=None)[0][:4]
expect(render("PanSharpenGramSchmidt", "out.tif", *words), gram_schmidt(colour, everywhere, pan, weights, 2), 0.502, "estimated")

# A panchromatic band without detail of its own gives the colours back. Interpolation keeps a plane's mean, and nearly
# its deviation.
y, x = np.mgrid[0:ROWS, 0:COLUMNS]
planes = np.array([500 + 8 * x, 700 + 8 * y, 900 - 4 * x + 4 * y], float)
smooth = np.array([interpolate(band, everywhere, 2)[0] for band in planes])
words = [f"MSImage={write('planes.tif', planes.astype('u2'), **placed(1))}",
         f"PanImage={write('simulated.tif', smooth.sum(0).astype('u2'), **placed(2))}"]
expect(render("PanSharpenGramSchmidt", "out.tif", *words, "Weights=1 1 1"), (smooth, True), 1, "simulated")

# Both round the interpolated colours first, but they may round a half apart.
colour, pan, words = images(4)
weights = [0.1, 0.2, 0.3, 0.4]
subprocess.run(["gdal_pansharpen.py", "-q", "-r", "bilinear", *[word for w in weights for word in ("-w", str(w))],
                f"{FOLDER}/pan.tif", f"{FOLDER}/colour.tif", f"{FOLDER}/theirs.tif"], check=True)
result = render("Pansharpening", "out.tif", *words, "PansharpeningType=WeightedRatio", f"Weights={weights}")
expect(result, (gdal.Open(f"{FOLDER}/theirs.tif").ReadAsArray().astype(float), True), 2, "ratio")
