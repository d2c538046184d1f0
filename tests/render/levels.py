#!/usr/bin/python3
"""Depths and heights: a level is at its declared value, wherever its layer is. Values decrease by 0.1 per metre, so the
depth determines every expected result."""
import json
import os
import subprocess
import sys

import netCDF4
import numpy as np

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

DEPTHS = np.array([0, 10, 30, 100.0])
LAYERS = np.array([[0, 5], [5, 20], [20, 65], [65, 135.0]])  # levels are not in the middle of their layers


def value_at(depth):
    return 20 - np.asarray(depth) / 10


def column(name, depths=DEPTHS, layers=None, axis="depth", unit="m", **attributes):
    """Writes a water column: a file whose values depend only on the depth."""
    path = f"{FOLDER}/{name}.nc"
    with netCDF4.Dataset(path, "w") as file:
        for dimension, places, units in ((axis, depths, unit), ("lat", [1.5, 0.5], "degrees_north"),
                                         ("lon", [0.5, 1.5], "degrees_east"), ("side", [0, 1], "1")):
            file.createDimension(dimension, len(places))
            coordinate = file.createVariable(dimension, "f8", (dimension,))
            coordinate.units = units
            coordinate[:] = places
        file[axis].setncatts(attributes)
        if layers is not None:
            file[axis].bounds = "layers"
            file.createVariable("layers", "f8", (axis, "side"))[:] = layers
        metres = np.asarray(depths) * (1000 if unit == "km" else 1)
        file.createVariable("warmth", "f8", (axis, "lat", "lon"))[:] = value_at(metres)[:, None, None] * np.ones((2, 2))
    return path


def cube_of(*words):
    """Returns the positions on the first dimension, its name, the values there, and the warnings."""
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/out.nc"], capture_output=True, text=True)
    assert done.returncode == 0, done.stderr
    with netCDF4.Dataset(f"{FOLDER}/out.nc") as file:
        name = file["warmth"].dimensions[0]
        return file[name][:], name, file["warmth"][..., 0, 0], done.stderr


def check_layers():
    layered = column("layered", layers=LAYERS)
    for wanted in DEPTHS, [0, 20, 65, 100]:
        definition = json.dumps([{"dimension": "depth", "values": list(wanted)}])
        depths, _, values, _ = cube_of("InterpolateRasterByDimension", f"Raster={layered}", f"DimensionDefinition={definition}")
        np.testing.assert_array_equal(depths, wanted)
        np.testing.assert_allclose(values, value_at(wanted), rtol=1e-6)
    _, _, values, _ = cube_of("Gradient", f"Raster={layered}", "GradientDimension=depth", "DenominatorUnit=DIMENSION_INTERVAL")
    np.testing.assert_allclose(values, [-0.1] * 3, rtol=1e-6)
    values, _ = render("TrendAnalysis", "trend.tif", f"Raster={layered}", "DimensionName=depth")
    np.testing.assert_allclose(values[0], -0.1, rtol=1e-6)
    values, _ = render("ArgStatistics", "lowest.tif", f"Rasters={layered}", "ArgStatisticsType=ArgMinValue", "Dimension=depth")
    np.testing.assert_array_equal(values, 100)


def check_matching():
    """Levels are matched by their depths, whichever layers the files declare, if any."""
    columns = [column("bare"), column("layered", layers=LAYERS), column("thin", layers=DEPTHS[:, None] + [0, 1])]
    for first in columns:
        for second in columns:
            depths, _, values, said = cube_of("Arithmetic", f"Raster={first}", f"Raster2={second}",
                                              "Operation=Difference")
            assert len(depths) == 4 and np.abs(values).max() < 1e-6 and "Warning" not in said, (first, second, said)


def check_units():
    """Depths in different units are converted before they are matched."""
    first, far = column("first"), column("far", DEPTHS / 1000, unit="km")
    depths, _, values, said = cube_of("Arithmetic", f"Raster={first}", f"Raster2={far}", "Operation=Difference")
    assert len(depths) == 4 and np.abs(values).max() < 1e-6 and not said, (depths, values, said)


def check_directions():
    """The mean of 350 and 10 degrees is 0. A spread of directions is a width, and can be averaged."""
    path = column("waves", [0, 1])
    for name, warns in ("sea_surface_wave_from_direction", True), ("sea_surface_wave_directional_spread", False):
        with netCDF4.Dataset(path, "a") as file:
            file["warmth"].setncatts({"standard_name": name, "units": "degree"})
        done = subprocess.run([sys.argv[1], "MosaicRasters", f"Rasters={path}", "MosaicType=Mean", "-o", f"{FOLDER}/mean.tif"],
                              capture_output=True, text=True)
        assert done.returncode == 0 and ("directions" in done.stderr) == warns, (name, done.stderr)


check_layers()
check_directions()
check_matching()
check_units()
