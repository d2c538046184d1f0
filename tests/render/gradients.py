#!/usr/bin/python3
"""Compares `render Gradient` with numpy's differences: across pixels of all types, and along a cube's dimensions."""
import os
import subprocess
import sys

import netCDF4
import numpy as np

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

ROWS, COLUMNS = 301, 1031  # more than one block
random = np.random.default_rng(3)


def across(values, valid, axis):
    """Returns the difference to the next pixel, or 0 if that is invalid or outside."""
    difference = np.diff(values, axis=axis, append=values.dtype.type(0)) * np.roll(valid, -1, axis)
    difference[(slice(None), -1) if axis else -1] = 0
    return difference


def check_pixels():
    for kind in ("u1", "i2", "u4", "f4", "f8"):
        values = (random.random((ROWS, COLUMNS)) * 200).astype(kind)
        valid = random.random((ROWS, COLUMNS)) > 0.1
        path = write(f"{kind}.tif", values, valid)
        wide = values if kind == "f4" else values.astype("f8")
        x, y = (across(wide, valid, axis).astype("f8") for axis in (1, 0))
        for dimension, unit, want in (("X", "DEFAULT", x), ("y", "CELLSIZE", y / 10), ("XY", "cellsize", [x / 10, y / 10])):
            out, valid_out = render("Gradient", "out.tif", f"Raster={path}", f"GradientDimension={dimension}",
                                    f"DenominatorUnit={unit}")
            assert out.dtype == ("f8" if kind == "f8" else "f4") and (valid_out == valid).all(), (kind, dimension)
            np.testing.assert_array_equal(out[..., valid], np.asarray(want, out.dtype)[..., valid], f"{kind} {dimension}")
        # The direction is the same if the file begins in the south.
        path = write("south.tif", values[::-1], valid[::-1], (500000, 10, 0, 5200000 - 10 * ROWS, 0, 10))
        out, _ = render("Gradient", "out.tif", f"Raster={path}", "GradientDimension=Y")
        np.testing.assert_array_equal(out[valid], y.astype(out.dtype)[valid], kind)


def check_degrees():
    values = random.random((9, 7))
    path = write("degrees.tif", values, placement=(10, 0.0001, 0, 50, 0, -0.0001), epsg=4326)
    out, _ = render("Gradient", "out.tif", f"Raster={path}", "DenominatorUnit=CELLSIZE")
    # At the equator, 0.0001 degrees are 11.1 m.
    widths = 11.1 * np.cos(np.radians(50 - 0.0001 * (np.arange(9) + 0.5)))
    np.testing.assert_allclose(out[:, :-1], np.diff(values) / widths[:, None], rtol=1e-6)


def check_dimensions():
    days, depths = np.array([0, 31, 59, 90, 106, 471], "f8"), np.array([0, 5, 20], "f8")
    cube = random.normal(10, 3, (6, 3, 11, 13))
    cube[random.random(cube.shape) < 0.1] = np.nan
    path = f"{FOLDER}/sea.nc"
    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", days, "days since 2021-01-01"), ("depth", depths, "m"),
                                   ("lat", 50 - np.arange(11), "degrees_north"), ("lon", np.arange(13), "degrees_east")):
            file.createDimension(name, len(values))
            axis = file.createVariable(name, "f8", (name,))
            axis[:], axis.units = values, unit
        file.createVariable("sst", "f8", ("time", "depth", "lat", "lon"), fill_value=-999)[:] = np.nan_to_num(cube, nan=-999)

    steps = np.diff(days)
    # Steps of a month count as a twelfth of a year.
    per_year = np.where(steps == 365, 1, np.where((steps >= 28) & (steps <= 31), 0.083333333, steps / 365))
    for words, axis, divisor in ((("StdTime", "DEFAULT"), 0, 1), (("stdtime", "PER_DAY"), 0, steps),
                                 (("StdTime", "PER_HOUR"), 0, 24 * steps), (("StdTime", "PER_YEAR"), 0, per_year),
                                 (("depth", "DIMENSION_INTERVAL"), 1, np.diff(depths)), (("depth", "DEFAULT"), 1, 1)):
        done = subprocess.run([sys.argv[1], "Gradient", f"Raster={path}", f"GradientDimension={words[0]}",
                               f"DenominatorUnit={words[1]}", "-o", f"{FOLDER}/out.nc"], capture_output=True, text=True)
        assert done.returncode == 0, done.stderr
        shape = [1] * 4
        if np.ndim(divisor): shape[axis] = -1
        with netCDF4.Dataset(f"{FOLDER}/out.nc") as file:
            out = np.ma.filled(file["sst"][:], np.nan)
        np.testing.assert_allclose(out, np.diff(cube, axis=axis) / np.reshape(divisor, shape), rtol=1e-15, err_msg=str(words))

    for words, reason in ((("StdTime", "CELLSIZE"), "DenominatorUnit"), (("depth", "PER_DAY"), "DenominatorUnit"),
                          (("height", "DEFAULT"), "GradientDimension")):
        done = subprocess.run([sys.argv[1], "Gradient", f"Raster={path}", f"GradientDimension={words[0]}",
                               f"DenominatorUnit={words[1]}", "-o", f"{FOLDER}/never.nc"], capture_output=True, text=True)
        assert done.returncode == 1 and reason in done.stderr, (words, done.stderr)


check_pixels()
check_degrees()
check_dimensions()
