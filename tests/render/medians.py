#!/usr/bin/python3
"""Compares `render GeometricMedian` with the result of a general minimiser, for files, slices and mosaics."""
import glob
import json
import os
import subprocess
import sys

import netCDF4
import numpy as np
from scipy import optimize

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

ROWS, COLUMNS = 6, 9
random = np.random.default_rng(4)
EXACT = ("MaxIteration=5000", "Epsilon=1e-9")


def cost(point, vectors):
    return np.linalg.norm(vectors - point, axis=1).sum()


def check_best(found, valid, stack, known):
    """No point is better than the result. `stack` has images, bands, rows and columns."""
    assert (valid == known.any(axis=0)).all()
    for row, column in np.argwhere(valid):
        vectors = stack[known[:, row, column], :, row, column].astype("f8")
        point = found[:, row, column]
        starts = [vectors.mean(axis=0), *vectors]
        best = min(cost(start, vectors) for start in starts)
        best = min(best, optimize.minimize(cost, starts[0], vectors, "Nelder-Mead",
                                           options={"xatol": 1e-7, "fatol": 1e-9, "maxiter": 5000}).fun)
        assert cost(point, vectors) <= best * (1 + 1e-5), (row, column, point, vectors)


def check_files():
    """A fifth of the images is cloudy, and some pixels have only one vector or none."""
    stack = random.normal(300, 20, (7, 3, ROWS, COLUMNS))
    clouds = random.random((7, ROWS, COLUMNS)) < 0.2
    stack = np.where(clouds[:, None], stack + 4000, stack)
    known = random.random(clouds.shape) > 0.3
    known[:, 0, 0] = known[1:, 0, 1] = False
    paths = [write(f"{i}.tif", stack[i], known[i]) for i in range(7)]
    found, valid = render("GeometricMedian", "out.tif", "Rasters=" + json.dumps(paths), *EXACT)
    check_best(found, valid, stack, known)


def check_slices():
    cube = random.normal(10, 3, (6, ROWS, COLUMNS))
    path = f"{FOLDER}/series.nc"
    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", np.arange(6), "days since 2021-01-01"),
                                   ("lat", 50 - np.arange(ROWS), "degrees_north"), ("lon", np.arange(COLUMNS), "degrees_east")):
            file.createDimension(name, len(values))
            axis = file.createVariable(name, "f8", (name,))
            axis[:], axis.units = values, unit
        file.createVariable("sst", "f8", ("time", "lat", "lon"))[:] = cube
    found, valid = render("GeometricMedian", "out.tif", f"Rasters={path}", *EXACT)
    check_best(found[None], valid, cube[:, None], np.ones(cube.shape, bool))
    with netCDF4.Dataset(path, "a") as file:
        file.createVariable("ice", "f8", ("time", "lat", "lon"))[:] = cube > 9


def check_mosaics():
    """Images at random places in a square. By default, the function searches the catalog for the images of each block.
    With another extent or cell size, it opens all images when it is bound, and logs the query."""
    side, half = 18, 9
    corners = [(0, 0), (half, half), *random.integers(0, half, (4, 2))]
    stack = random.normal(500, 90, (len(corners), 2, side, side)).astype("f4")
    known = np.zeros((len(corners), side, side), bool)
    names = []
    for i, (top, left) in enumerate(corners):
        window = slice(top, top + half), slice(left, left + half)
        known[i][window] = random.random((half, half)) > 0.1
        placement = 500000 + 10 * left, 10, 0, 5200000 - 10 * top, 0, -10
        names.append(write(f"image{i}.tif", stack[i][:, *window], known[i][window], placement))
    subprocess.run(["gdaltindex", "images.gpkg", *names], cwd=FOLDER, check=True, capture_output=True)
    for kind, argument, *words in (("Mosaic", "Catalog"), ("RasterCollection", "RasterCollection"),
                                   ("Mosaic", "Catalog", "ExtentType=Union", "CellsizeType=Smallest")):
        mosaic, log = f"{FOLDER}/mosaic.zfr", f"{FOLDER}/log{kind}{len(words)}"
        subprocess.run([sys.argv[1], kind, f"{argument}={FOLDER}/images.gpkg", "-o", mosaic], check=True)
        os.environ["RASTER_LOG_FILE"] = log + ".txt"
        found, valid = render("GeometricMedian", "out.tif", f"Rasters={mosaic}", *words, *EXACT)
        del os.environ["RASTER_LOG_FILE"]
        check_best(found, valid, stack, known)
        with open(*glob.glob(log + "_*.txt")) as file:
            text = file.read()
        assert "not mdim raster, ipCatalog is not empty" in text, text
        assert ("query catalog, maxCount = 4000" in text) == bool(words), text


def check_refusals():
    one = write("one.tif", np.ones((4, 4), "u1"))
    both = "Rasters=" + json.dumps([one, one])
    for words, reason in (((both, "MaxIteration=0"), "MaxIteration"), ((both, "Epsilon=0"), "Epsilon"),
                          ((f"Rasters={one}",), "several"), ((f"Rasters={FOLDER}/series.nc",), "variables")):
        done = subprocess.run([sys.argv[1], "GeometricMedian", *words, "-o", f"{FOLDER}/never.tif"], capture_output=True,
                              text=True)
        assert done.returncode == 1 and reason in done.stderr, done.stderr


check_files()
check_slices()
check_mosaics()
check_refusals()
