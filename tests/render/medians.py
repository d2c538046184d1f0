#!/usr/bin/python3
"""Compares `render GeometricMedian` with the point that a general minimiser finds, for files, slices and mosaics."""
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
    """`stack` has images, bands, rows and columns. No point is better than the one found."""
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
    """Clouds in a fifth of the images; some pixels have one vector or none."""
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


def check_refusals():
    one = write("one.tif", np.ones((4, 4), "u1"))
    both = "Rasters=" + json.dumps([one, one])
    for words, reason in (((both, "MaxIteration=0"), "MaxIteration"), ((both, "Epsilon=0"), "Epsilon"),
                          ((f"Rasters={one}",), "several")):
        done = subprocess.run([sys.argv[1], "GeometricMedian", *words, "-o", f"{FOLDER}/never.tif"], capture_output=True,
                              text=True)
        assert done.returncode == 1 and reason in done.stderr, done.stderr


check_files()
check_slices()
check_refusals()
