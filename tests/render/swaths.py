#!/usr/bin/python3
"""Files whose cells have longitudes and latitudes of their own lie where these say, compared with numpy."""
import os
import sys

import netCDF4
import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

RANDOM = np.random.default_rng(3)
ACROSS, ALONG = np.meshgrid(np.arange(24), np.arange(31))
EAST = 172 + 0.9 * ACROSS - 0.3 * ALONG + 0.01 * ACROSS**2  # crosses the date line
LONGITUDES, LATITUDES = np.where(EAST > 180, EAST - 360, EAST), 30 + 0.25 * ACROSS + 0.8 * ALONG
STORED = RANDOM.integers(-5, 200, (3, *EAST.shape)).astype("i2")
STORED[RANDOM.random(STORED.shape) < 0.1] = -99


def write_swath(name):
    with netCDF4.Dataset(f"{FOLDER}/{name}", "w") as file:
        for dimension, size in (("time", 3), ("along", 31), ("across", 24), ("lat", 5), ("lon", 6)):
            file.createDimension(dimension, size)
        for variable, kind, along, numbers, attributes in (
                ("time", "f8", ("time",), [0, 1, 2], {"units": "days since 2020-01-01"}),
                ("longitude", "f8", ("along", "across"), LONGITUDES, {"units": "degrees_east"}),
                ("latitude", "f8", ("along", "across"), LATITUDES, {"units": "degrees_north"}),
                ("lat", "f8", ("lat",), np.arange(40, 45), {"units": "degrees_north"}),
                ("lon", "f8", ("lon",), np.arange(170, 176), {"units": "degrees_east"}),
                ("smoke", "i2", ("time", "along", "across"), STORED,
                 {"scale_factor": 0.5, "add_offset": 3.0, "coordinates": "longitude latitude"}),
                ("even", "u1", ("time", "lat", "lon"), np.arange(90).reshape(3, 5, 6), {"scale_factor": 2.0})):
            made = file.createVariable(variable, kind, along, fill_value=-99 if kind == "i2" else None)
            made.setncatts(attributes)
            made.set_auto_maskandscale(False)
            made[:] = numbers
    return f"{FOLDER}/{name}"


SWATH = write_swath("swath.nc")


def centres(path):
    left, width, _, top, _, height = gdal.Open(path).GetGeoTransform()
    columns, rows = gdal.Open(path).RasterXSize, gdal.Open(path).RasterYSize
    return np.meshgrid(left + (np.arange(columns) + 0.5) * width, top + (np.arange(rows) + 0.5) * height)


def expect_nearest(values, valid, time):
    x, y = centres(f"{FOLDER}/shown.tif")
    cells = STORED[time] != -99
    dx = (x[..., None] - LONGITUDES[cells] + 180) % 360 - 180
    distances = dx**2 + (y[..., None] - LATITUDES[cells])**2
    nearest = (STORED[time][cells] * 0.5 + 3)[distances.argmin(-1)]
    assert valid[distances.min(-1) < 0.6**2].all() and valid.any()
    assert not valid[distances.min(-1) > 2**2].any()
    np.testing.assert_allclose(values[valid], nearest[valid], rtol=1e-6)


def check_slices():
    for time, day in enumerate(("2020-01-01", "2020-01-02", "2020-01-03")):
        values, valid = render("Identity", "shown.tif", f"Raster={SWATH}", "--slice", "Variable=smoke", "--slice",
                               f"StdTime={day}")
        expect_nearest(values, valid, time)


def check_even_variables_beside_swaths():
    values, valid = render("Identity", "even.tif", f"Raster={SWATH}", "--slice", "Variable=even", "--slice",
                           "StdTime=2020-01-02", "--resampling", "Nearest")
    x, y = centres(f"{FOLDER}/even.tif")
    inside = (np.abs(x - 172.5) < 2.9) & (np.abs(y - 42) < 2.4)
    column, row = np.round(x).astype(int) - 170, 4 - np.round(y - 40).astype(int)
    want = 2 * np.arange(30, 60).reshape(5, 6)[::-1]
    clear = inside & (np.abs(x - np.round(x)) < 0.3) & (np.abs(y - np.round(y)) < 0.3)
    assert clear.any() and valid[inside].all()
    np.testing.assert_array_equal(values[clear], want[row[clear], column[clear]])


check_slices()
check_even_variables_beside_swaths()
