#!/usr/bin/python3
"""Fitted trends and tests for trends, compared with numpy and scipy."""
import json
import os
import sys

import netCDF4
import numpy as np
from scipy import special, stats

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

ROWS, COLUMNS = 9, 70
RANDOM = np.random.default_rng(11)
DAYS = np.cumsum(RANDOM.integers(20, 40, 60)).astype("f8")  # since 2000-01-01
FIRST_DAY = 36526.0  # 2000-01-01 as StdTime


def write_cube(name, cube):
    days = DAYS if len(cube) == len(DAYS) else 8.0 * np.arange(len(cube))
    with netCDF4.Dataset(f"{FOLDER}/{name}", "w") as file:
        for dimension, values, unit in (("time", days, "days since 2000-01-01"),
                                        ("y", np.arange(cube.shape[1])[::-1] * 10.0, "m"), ("x", np.arange(cube.shape[2]) * 10.0, "m")):
            file.createDimension(dimension, len(values))
            coordinates = file.createVariable(dimension, "f8", (dimension,))
            coordinates.units = unit
            coordinates[:] = values
        file.createVariable("rain", cube.dtype, ("time", "y", "x"), fill_value=np.nan)[:] = cube
    return f"{FOLDER}/{name}"


def terms(model, degree, t):
    if model == "Polynomial":
        return np.stack([t**power for power in range(degree, -1, -1)], axis=1)
    angles = 2 * np.pi / 365.25 * (DAYS + FIRST_DAY)
    waves = [wave(k * angles) for k in range(1, degree + 1) for wave in (np.sin, np.cos)]
    return np.stack([t, np.ones_like(t), *waves], axis=1)


def fit(model, degree, values):
    """Returns fitted values, the first coefficient, RMSE, R2 and the p-value of this coefficient."""
    there = ~np.isnan(values)
    # Far from 0, the powers of times are nearly collinear, so times are centred and scaled here.
    x, y = terms(model, degree, (DAYS - 900) / 900)[there], values[there]
    weights, *_ = np.linalg.lstsq(x, y, rcond=None)
    squares = ((x @ weights - y) ** 2).sum()
    freedom = len(y) - x.shape[1]
    error = np.sqrt(np.linalg.inv(x.T @ x)[0, 0] * squares / freedom)
    scale = 900 ** (degree if model == "Polynomial" else 1)
    return (x @ weights, weights[0] / scale, np.sqrt(squares / len(y)), 1 - squares / ((y - y.mean()) ** 2).sum(),
            2 * stats.t.sf(abs(weights[0] / error), freedom))


def make_cube(gaps):
    t = DAYS[:, None, None]
    cube = (20 + RANDOM.normal(0, 1e-3, (1, ROWS, COLUMNS)) * t + 3 * np.sin(2 * np.pi * t / 365.25) +
            RANDOM.normal(0, 1, (len(DAYS), ROWS, COLUMNS))).astype("f4")
    if gaps:
        cube[RANDOM.random(cube.shape) < 0.1] = np.nan
        cube[:, 1, 2] = np.nan
        cube[1:, 1, 3] = np.nan  # a single value
        cube[8:, 1, 4] = np.nan  # only the first values
    return cube


def check_models():
    for gaps in (False, True):
        cube = make_cube(gaps)
        path = write_cube(f"models{gaps}.nc", cube)
        for model, degree, words in (("Linear", 0, []), ("Polynomial", 3, ["Order=3"]),
                                     ("Harmonic", 2, ["Frequency=2", "CycleLength=1", "CycleUnit=years"])):
            out, valid = render("TrendAnalysis", "trend.tif", f"Raster={path}", f"RegressionType={model}", "R2=true",
                                "SlopePValue=true", *words)
            design = terms(model, degree, DAYS + FIRST_DAY)
            count = design.shape[1]
            assert out.shape[0] == count + 3
            assert (valid == ((~np.isnan(cube)).sum(axis=0) >= count)).all(), model
            for y, x in zip(*np.nonzero(valid)):
                there = ~np.isnan(cube[:, y, x])
                if there.sum() <= count:
                    continue
                fitted, first, *statistics = fit(model, degree, cube[:, y, x].astype("f8"))
                found = (design @ out[:count, y, x])[there]
                place = f"{model} at {x}, {y}"
                np.testing.assert_allclose(found, fitted, rtol=1e-5, atol=1e-5, err_msg=place)
                np.testing.assert_allclose(out[0, y, x], first, rtol=1e-7, err_msg=place)
                np.testing.assert_allclose(out[count:, y, x], statistics, rtol=1e-6, atol=1e-12, err_msg=place)


def check_mann_kendall_tests():
    compare_mann_kendall_test(np.round(make_cube(True) * 2) / 2)  # with ties
    long = np.concatenate([make_cube(False) for _ in range(160 // len(DAYS) + 1)])[:, :4, :5]
    compare_mann_kendall_test(np.concatenate([long, np.round(long)], axis=2))
    # The function does not store a million slopes.
    longest = RANDOM.normal(0, 9, (1500, 1, 4)).astype("f4") + np.array([0, 0.01, 0, -0.01], "f4") * np.arange(1500)[:, None, None]
    compare_mann_kendall_test(np.concatenate([longest, np.round(longest / 3)], axis=2).astype("f4"))


def compare_mann_kendall_test(cube):
    path = write_cube("tests.nc", cube)
    out, valid = render("TrendAnalysis", "trend.tif", f"Raster={path}", "RegressionType=MannKendall")
    assert (valid == ((~np.isnan(cube)).sum(axis=0) >= 2)).all()
    for y, x in zip(*np.nonzero(valid)):
        places, = np.nonzero(~np.isnan(cube[:, y, x]))
        values = cube[places, y, x].astype("f8")
        n = len(values)
        score = np.sign(values[None, :] - values[:, None])[np.triu_indices(n, 1)].sum()
        _, ties = np.unique(values, return_counts=True)
        variance = (n * (n - 1) * (2 * n + 5) - (ties * (ties - 1) * (2 * ties + 5)).sum()) / 18
        z = (score - np.sign(score)) / np.sqrt(variance) if variance > 0 else 0
        slope = stats.theilslopes(values, places)[0]
        np.testing.assert_allclose(out[:, y, x], [slope, special.erfc(abs(z) / np.sqrt(2)), score, variance, z],
                                   rtol=1e-10, atol=1e-12, err_msg=f"{x}, {y}")


def check_variables():
    path = write_cube("variables.nc", make_cube(False))
    with netCDF4.Dataset(path, "a") as file:
        file.createVariable("snow", "f4", ("time", "y", "x"))[:] = 2 * file["rain"][:]
    rain, snow = (render("TrendAnalysis", f"{name}.tif", f"Raster={path}", "--slice", f"Variable={name}")[0][:2]
                  for name in ("rain", "snow"))
    np.testing.assert_allclose(snow, 2 * rain, rtol=1e-9)


def check_stored():
    """A file of trends declares their model, which copies keep."""
    path = write_cube("stored.nc", make_cube(False))
    with netCDF4.Dataset(path, "a") as file:
        file["rain"].units = "mm"
    render("TrendAnalysis", "trend.nc", f"Raster={path}", "RegressionType=Harmonic", "CycleLength=1", "CycleUnit=years")
    render("Identity", "copy.nc", f"Raster={FOLDER}/trend.nc")
    for name in ("trend.nc", "copy.nc"):
        with netCDF4.Dataset(f"{FOLDER}/{name}") as file:
            assert json.loads(file.TrendParameters) == {"RegressionType": 1, "Frequency": 1, "DimensionName": "StdTime",
                                                        "CycleLength": 365.25}, name
            assert "units" not in file["rain"].ncattrs(), "a slope is in other units than the rain"
    render("Trend", "forecast.nc", f"Raster={FOLDER}/copy.nc", "DimensionValues=2030-01-01")
    with netCDF4.Dataset(f"{FOLDER}/forecast.nc") as file:
        assert file["rain"].units == "mm"


check_models()
check_mann_kendall_tests()
check_variables()
check_stored()
