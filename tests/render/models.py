#!/usr/bin/python3
"""Compares the models of CCDC and LandTrendr, in all slices of a file, with numpy's least squares."""
import os
import sys

import netCDF4
import numpy as np

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

DAYS = np.cumsum(np.random.default_rng(2).integers(5, 30, 90)).astype("f8")
ROWS, COLUMNS = 3, 5


def write_cube(name, days, **variables):
    path = f"{FOLDER}/{name}"
    with netCDF4.Dataset(path, "w") as file:
        for axis, values, unit in (("time", days, "days since 1899-12-30"), ("y", -30.0 * np.arange(ROWS), "m"),
                                   ("x", 30.0 * np.arange(COLUMNS), "m")):
            file.createDimension(axis, len(values))
            coordinate = file.createVariable(axis, "f8", (axis,))
            coordinate[:] = values
            coordinate.units = unit
        for variable, cube in variables.items():
            file.createVariable(variable, "f8", ("time", "y", "x"))[:] = cube
    return path


def models_of(function, path, *words, argument="Raster"):
    """Returns an array with time, band, row and column."""
    render(function, "models.nc", f"{argument}={path}", *words)
    with netCDF4.Dataset(f"{FOLDER}/models.nc") as file:
        return np.ma.filled(file["Change_Analysis"][:], np.nan)


def check_seasons():
    days = 40000 + DAYS
    angles = 2 * np.pi / 365.25 * days[:, None] * [1, 2, 3]
    design = np.stack([days, np.ones_like(days)] + [f(angles[:, k]) for k in range(3) for f in (np.sin, np.cos)], 1)
    noise = np.random.default_rng(3).uniform(-20, 20, (len(days), ROWS * COLUMNS))
    series = 500 + 100 * np.sin(angles[:, :1]) + 0.05 * DAYS[:, None] + noise
    centred = design - [days.mean(), *[0] * 7]
    want = np.linalg.lstsq(centred, series, rcond=None)[0]
    rmse = np.sqrt(((series - centred @ want) ** 2).sum(0) / (len(days) - 8))
    want[1] -= want[0] * days.mean()
    models = models_of("CCDC", write_cube("seasons.nc", days, red=series.reshape(-1, ROWS, COLUMNS)))
    assert models.shape == (len(days), 9, ROWS, COLUMNS)  # 8 coefficients and the RMSE
    np.testing.assert_allclose(models.reshape(len(days), 9, -1), np.tile(np.vstack([want, rmse]), (len(days), 1, 1)),
                               rtol=1e-6, atol=1e-6)


def check_trends():
    """A single straight segment is the regression line of the years."""
    years = np.arange(1990, 2010)
    days = 32874.0 + np.round((years - 1990) * 365.25) + 180  # 32874 is 1990-01-01
    noise = np.random.default_rng(4).uniform(-20, 20, (len(years), ROWS * COLUMNS))
    series = 30.0 * (years - 1990)[:, None] + noise
    slope, intercept = np.polyfit(years - 2000.0, series, 1)
    models = models_of("LandTrendr", write_cube("trends.nc", days, red=series.reshape(-1, ROWS, COLUMNS)),
                       "MaxSegments=1", "SpikeThreshold=1")
    # The bands are slope, intercept, fitted value, RMSE and magnitude.
    assert models.shape == (len(years), 5, ROWS, COLUMNS)
    models = models.reshape(len(years), 5, -1)
    np.testing.assert_allclose(models[:, 0], np.tile(slope, (len(years), 1)), rtol=1e-9)
    np.testing.assert_allclose(models[:, 2], slope * (years - 2000.0)[:, None] + intercept, rtol=1e-7, atol=1e-6)


def check_variables():
    """The template of the examples uses two variables as bands, of which only the second one changes."""
    days = 40000 + 16.0 * np.arange(100)
    noise = np.random.default_rng(5).uniform(-20, 20, (2, len(days), ROWS, COLUMNS))
    red, nir = 500 + noise
    nir[60:] += 300
    path = write_cube("variables.nc", days, red=red, nir=nir)
    models_of(os.path.abspath(os.path.dirname(__file__) + "/../../examples/changes.json"), path, argument="Images")
    dates, _ = render("DetectChange", "changes.tif", f"Raster={FOLDER}/models.nc", "ChangeType=Latest")
    np.testing.assert_allclose(dates, days[60], atol=16)


check_seasons()
check_trends()
check_variables()
