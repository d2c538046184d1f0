#!/usr/bin/python3
"""Series of two products meet by the months, days and years that they describe, however each dates them. The expected
numbers are numpy's, made of the slices that belong together."""
import itertools
import os
import sys

import cftime
import netCDF4
import numpy as np

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

UNIT = "days since 1990-01-01"
RANDOM = np.random.default_rng(69)


def series(name, values, times, calendar="standard", bounds=None):
    path = f"{FOLDER}/{name}.nc"
    with netCDF4.Dataset(path, "w") as file:
        for axis, places, unit in (("time", times, UNIT), ("lat", [10.5, 9.5], "degrees_north"),
                                   ("lon", [0.5, 1.5, 2.5], "degrees_east"), ("side", [0, 1], "1")):
            file.createDimension(axis, len(places))
            coordinate = file.createVariable(axis, "f8", (axis,))
            coordinate.units = unit
            coordinate[:] = places
        file["time"].calendar = calendar
        if bounds is not None:
            file["time"].bounds = "time_bounds"
            file.createVariable("time_bounds", "f8", ("time", "side"))[:] = bounds
        file.createVariable(name, "f8", ("time", "lat", "lon"))[:] = values
    return path


def limits(calendar, years, months):
    """The first moments of so many months of each year, and their last."""
    number = lambda year, month: cftime.date2num(cftime.datetime(year + month // 12, month % 12 + 1, 1,
                                                                 calendar=calendar), UNIT, calendar)
    return np.array([(number(year, month), number(year, month + 12 // months))
                     for year in years for month in range(0, 12, 12 // months)], "f8")


HABITS = {"first": lambda start, end: start, "15th": lambda start, end: start + 14,
          "middle": lambda start, end: (start + end) / 2, "last": lambda start, end: end - 1}


def correlation(x, y):
    return np.array([np.corrcoef(a, b)[0, 1] for a, b in zip(x.reshape(len(x), -1).T, y.reshape(len(y), -1).T)])


def check_months():
    """Ten years of one product, and eleven that begin two years later of another. They rise and fall against each other,
    but for their Februaries."""
    first = RANDOM.normal(0, 1, (120, 2, 3))
    second = RANDOM.normal(0, 0.5, (132, 2, 3))
    second[:96] -= first[24:]
    second[1:96:12] = 9 * first[25::12]
    want = correlation(first[24:], second[:96])
    kinds = list(itertools.product(HABITS, ("standard", "noleap", "360_day"), (False, True)))
    files = {}
    for kind in kinds:
        habit, calendar, has_bounds = kind
        for name, values, years in (("a", first, range(2001, 2011)), ("b", second, range(2003, 2014))):
            bounds = limits(calendar, years, 12)
            path = series(name, values, HABITS[habit](*bounds.T), calendar, bounds if has_bounds else None)
            files[name, kind] = os.rename(path, own := f"{FOLDER}/{name}{kinds.index(kind)}.nc") or own
    for one, other in itertools.product(kinds, kinds):
        if (kinds.index(one) + 5 * kinds.index(other)) % 23:  # all habits and calendars on both sides
            continue
        out, valid = render("RasterCorrelation", "r.tif", f"Raster1={files['a', one]}", f"Raster2={files['b', other]}")
        assert valid.all() and np.allclose(out.ravel(), want, atol=1e-12), (one, other)


check_months()
