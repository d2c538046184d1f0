#!/usr/bin/python3
"""Series without noise are restored after a trend is fitted to them, stored, opened again and used for predictions."""
import datetime
import os
import subprocess
import sys

import netCDF4
import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

DATES = [datetime.date(2000 + month // 12, month % 12 + 1, 15) for month in range(0, 60, 3)]
DAYS = np.array([(date - datetime.date(2000, 1, 1)).days for date in DATES], "f8")[:, None, None]
EACH = np.arange(35).reshape(5, 7)
YEARLY = 2 * np.pi * DAYS / 365.25


def write_cube(name, values):
    with netCDF4.Dataset(f"{FOLDER}/{name}", "w") as file:
        for dimension, numbers, unit in (("time", DAYS.ravel(), "days since 2000-01-01"),
                                         ("y", np.arange(5)[::-1] * 10.0, "m"), ("x", np.arange(7) * 10.0, "m")):
            file.createDimension(dimension, len(numbers))
            coordinates = file.createVariable(dimension, "f8", (dimension,))
            coordinates.units = unit
            coordinates[:] = numbers
        file.createVariable("rain", "f8", ("time", "y", "x"))[:] = values
    return f"{FOLDER}/{name}"


def check(values, *words, stores=("trend.nc",)):
    path = write_cube("series.nc", values)
    wanted = ";".join(map(str, DATES))
    for stored in stores:
        subprocess.run([sys.argv[1], "TrendAnalysis", f"Raster={path}", *words, "-o", f"{FOLDER}/{stored}"], check=True)
        render("Trend", "again.nc", f"Raster={FOLDER}/{stored}", f"DimensionValues={wanted}")
        with netCDF4.Dataset(f"{FOLDER}/again.nc") as file:
            np.testing.assert_allclose(file["rain"][:], values, rtol=0, atol=1e-8, err_msg=f"{words} {stored}")
            assert "TrendParameters" not in file.ncattrs()


check(EACH + 0.01 * EACH * DAYS, "RegressionType=Linear", stores=("trend.zfr", "trend.nc"))
check(EACH * ((DAYS - 900) / 900)**2 + 0.01 * DAYS, "RegressionType=Polynomial", "Order=2")
check(0.01 * DAYS + EACH * np.sin(YEARLY) + 3 * np.cos(2 * YEARLY), "RegressionType=Harmonic", "Frequency=2",
      "CycleLength=1", "CycleUnit=years")
# A cycle of another length is stored with the trend.
check(EACH + EACH * np.sin(YEARLY / 3), "RegressionType=Harmonic", "Frequency=1", "CycleLength=3", "CycleUnit=years")


def check_picture():
    """The colours do not depend on statistics that the file has for all bands together."""
    words = f"Raster={FOLDER}/trend.nc", "ModelType=Harmonic"
    before, _ = render("TrendToRGB", "wave.tif", *words)
    file = gdal.OpenEx(f"{FOLDER}/trend.nc", gdal.OF_MULTIDIM_RASTER)
    file.GetRootGroup().OpenMDArray("rain").ComputeStatistics(False)
    del file
    assert os.path.exists(f"{FOLDER}/trend.nc.aux.xml")
    np.testing.assert_array_equal(render("TrendToRGB", "wave.tif", *words)[0], before)


check_picture()
