#!/usr/bin/python3
"""Compares speckle filters, multilooks and radar indices with numpy."""
import os
import sys
from concurrent.futures import ThreadPoolExecutor

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

COLUMNS, ROWS, LOOKS, DAMP, VARIANCE = 61, 47, 3, 1.5, 0.3
SMOOTH = 1 / np.sqrt(LOOKS)  # relative standard deviation of speckle on an even surface


def speckled(random):
    """Two fields with an edge between them, and missing pixels."""
    rows, columns = np.mgrid[:ROWS, :COLUMNS]
    signal = np.where(rows + 2 * columns < 90, 5, 40)
    return (signal * random.gamma(LOOKS, 1 / LOOKS, signal.shape)).astype("f4"), random.random(signal.shape) > 0.05


# Each filter gets the pixels z, the mean m and the standard deviation s of their windows, all pixels of the windows,
# and the distance of each from the centre.
def enhanced_lee(z, m, s, around, distance):
    ci, most = s / m, np.sqrt(1 + 2 / LOOKS)
    w = np.exp(-DAMP * (ci - SMOOTH) / np.where(ci < most, most - ci, 1))
    return np.where(ci <= SMOOTH, m, np.where(ci >= most, z, m * w + z * (1 - w)))


def frost(z, m, s, around, distance):
    w = np.exp(-DAMP * (s / m) ** 2 * distance[:, None, None]) * np.isfinite(around)
    return np.nansum(w * around, 0) / w.sum(0)


def gamma_map(z, m, s, around, distance):
    ci = s / m
    alpha = (1 + SMOOTH**2) / np.where(ci > SMOOTH, ci**2 - SMOOTH**2, 1)
    b = alpha - LOOKS - 1
    most = (b * m + np.sqrt(b**2 * m**2 + 4 * alpha * LOOKS * m * z)) / (2 * alpha)
    return np.where(ci <= SMOOTH, m, np.where(ci >= np.sqrt(2) * SMOOTH, z, most))


def kuan(z, m, s, around, distance):
    return m + np.maximum(0, (1 - SMOOTH**2 * m**2 / s**2) / (1 + SMOOTH**2)) * (z - m)


def lee(model, u=1.1, n=0.4):
    """The noise is multiplicative (model 0), additive (1), or both (2)."""
    vu, vn = VARIANCE * (model != 1), VARIANCE * (model != 0)
    u, n = u if model != 1 else 1, n if model != 0 else 0

    def compute(z, m, s, around, distance):
        e = (m - n) / u
        q = np.maximum(0, (s**2 + (m - n) ** 2 - vn) / (vu + u**2) - e**2)
        return e + u * q / (e**2 * vu + u**2 * q + vn) * (z - u * e - n)

    return compute


def refined_lee(z, m, s, around, distance):
    """Uses only the half of the window that lies on the pixel's side of the strongest edge."""
    around = around.reshape(7, 7, *z.shape)
    out = np.empty(z.shape)
    for place in np.ndindex(z.shape):
        window = around[(..., *place)]
        middle = np.nanmean(window[2:5, 2:5])
        parts = [[window[r:r + 3, c:c + 3] for c in (0, 2, 4)] for r in (0, 2, 4)]
        known = np.array([[np.isfinite(part).any() for part in row] for row in parts])
        means = np.array([[np.nanmean(part) if np.isfinite(part).any() else middle for part in row] for row in parts])
        unlike = np.where(known, np.abs(means - middle), np.inf)
        down, right = np.mgrid[-1:2, -1:2]
        half_down, half_right = np.mgrid[-3:4, -3:4]
        sides = [(0, 1), (-1, 1), (-1, 0), (-1, -1)]
        rises = [(means * np.sign(down * y + right * x)).sum() for y, x in sides]
        y, x = sides[int(np.argmax(np.abs(rises)))]
        if unlike[1 + y, 1 + x] > unlike[1 - y, 1 - x]:
            y, x = -y, -x
        half = window[(half_down * y + half_right * x >= 0) & np.isfinite(window)]
        mean, variance = half.mean(), half.var()
        w = max(0, (variance - mean**2 / LOOKS) / (1 + 1 / LOOKS)) / variance if variance else 0
        out[place] = mean + w * (z[place] - mean)
    return out


# Name, width of the window, noise model and formula.
FILTERS = [("EnhancedLee", 5, 0, enhanced_lee), ("Frost", 7, 0, frost), ("GammaMAP", 9, 0, gamma_map),
           ("Kuan", 11, 0, kuan), ("Lee", 3, 0, lee(0)), ("Lee", 5, 1, lee(1)), ("Lee", 7, 2, lee(2)),
           ("RefinedLee", 7, 0, refined_lee)]


def check_speckle(index):
    name, size, model, expected = FILTERS[index]
    values, valid = speckled(np.random.default_rng(index))
    out, valid_out = render("Speckle", f"speckle{index}.tif", "Raster=" + write(f"a{index}.tif", values, valid),
                            f"FilterType={name}", f"FilterSize={size}x{size}", f"NoiseModel={model}",
                            f"NoiseVar={VARIANCE}", "MultiplicativeNoiseMean=1.1", "AdditiveNoiseMean=0.4",
                            f"NLooks={LOOKS}", f"DampFactor={DAMP}")
    border = size // 2
    padded = np.pad(np.where(valid, values, np.nan).astype("f8"), border, constant_values=np.nan)
    around = np.array([padded[y:y + ROWS, x:x + COLUMNS] for y in range(size) for x in range(size)])
    distance = np.hypot(*np.mgrid[-border:border + 1, -border:border + 1]).ravel()
    with np.errstate(invalid="ignore"):
        want = expected(values.astype("f8"), np.nanmean(around, 0), np.nanstd(around, 0), around, distance)
    assert out.dtype == "f4" and (valid_out == valid).all()
    assert np.allclose(out[valid], want[valid], rtol=1e-6), (name, np.abs(out - want)[valid].max())


def check_edges():
    """A level surface is as smooth along the edges of an image and its gaps as anywhere else."""
    values = np.random.default_rng(5).gamma(4, 10 / 4, (60, 400)).astype("f4")
    valid = np.ones(values.shape, bool)
    valid[28:32] = False
    out = render("Speckle", "level.tif", "Raster=" + write("level_in.tif", values, valid), "FilterType=RefinedLee",
                 "FilterSize=7x7", "NLooks=4")[0]
    inside = out[8:20, 8:-8].std()
    for row in (0, 27, 32, 59):
        assert out[row, 8:-8].std() < 1.6 * inside, (row, out[row, 8:-8].std(), inside)


def windows(values, rows, columns):
    """Returns an array with the cells of each window on the last axis."""
    height, width = ROWS // rows, COLUMNS // columns
    whole = values[:height * rows, :width * columns].reshape(height, rows, width, columns)
    return whole.transpose(0, 2, 1, 3).reshape(height, width, -1)


def check_multilook(index):
    random = np.random.default_rng(index)
    rows, columns = ((1, 1), (2, 3), (5, 4), (47, 61))[index]
    real, valid = speckled(random)
    imaginary, _ = speckled(random)
    factors = f"AzimuthFactor={rows}", f"RangeFactor={columns}"
    path, other = write(f"b{index}.tif", real, valid), write(f"c{index}.tif", imaginary)
    render("Complex", f"pairs{index}.tif", f"Raster={path}", f"ImaginaryRaster={other}", "ValueType=Complex")
    counts = windows(valid, rows, columns).sum(-1)
    enough = counts >= max(rows * columns // 2, 1)
    for source, values in (path, real.astype("f8")), (f"{FOLDER}/pairs{index}.tif", real + 1j * imaginary):
        out, valid_out = render("ComplexMultilook", f"looks{index}.tif", f"Raster={source}", *factors)
        want = windows(np.where(valid, values, 0), rows, columns).sum(-1) / np.maximum(counts, 1)
        assert (valid_out == enough).all() and np.allclose(out[enough], want[enough], rtol=1e-6), (index, source)
    data = gdal.Open(f"{FOLDER}/looks{index}.tif")
    assert data.GetGeoTransform() == (500000, 10 * columns, 0, 5200000, 0, -10 * rows), data.GetGeoTransform()


def check_indices():
    random = np.random.default_rng(0)
    powers = dict(VH=random.random((ROWS, COLUMNS)), HH=random.random((ROWS, COLUMNS)),
                  VV=random.random((ROWS, COLUMNS)), HV=random.random((ROWS, COLUMNS)))
    path = write("powers.tif", np.array([*powers.values()]).astype("f4"))
    data = gdal.Open(path, gdal.GA_Update)
    for band, name in enumerate(powers, 1):
        data.GetRasterBand(band).SetDescription(name)
    del data
    hh, hv, vv, vh = (powers[name].astype("f4").astype("f8") for name in ("HH", "HV", "VV", "VH"))
    for name, want in (("RadarVegetationIndex", 8 * hv / (hh + hv + vv + vh)),
                       ("RadarForestDegradationIndex", (hh - hv) / (hh + hv)),
                       ("CopolarisedNormalisedDifference", (hh - vv) / (hh + vv))):
        out, valid = render("SARIndices", f"{name}.tif", f"Raster={path}", f"Index={name}")
        assert valid.all() and (out == want.astype("f4")).all(), name


with ThreadPoolExecutor(4) as pool:
    for check, count in ((check_speckle, len(FILTERS)), (check_multilook, 4)):
        list(pool.map(check, range(count)))
check_edges()
check_indices()
