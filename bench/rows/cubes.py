"""Slices of multidimensional files."""
import json

import numpy as np
from common import TRANSLATE, Row, data


def add_axes(file, *axes):
    """Adds dimensions, each with its name, values and unit."""
    for name, values, unit in axes:
        file.createDimension(name, len(values))
        coordinates = file.createVariable(name, "f8", (name,))
        coordinates.units = unit
        coordinates[:] = values


@data("cube.nc")
def months(path):
    """240 months of 1000 x 1000 cells: 960 MB."""
    import netCDF4  # imported here because the other rows do not need it

    random = np.random.default_rng(1)
    with netCDF4.Dataset(path, "w") as file:
        add_axes(file, ("time", np.arange(240) * 30.5, "days since 2000-01-01"),
                 ("y", np.arange(1000)[::-1] * 10.0, "m"), ("x", np.arange(1000) * 10.0, "m"))
        cube = file.createVariable("rain", "f4", ("time", "y", "x"))
        for month in range(240):
            cube[month] = random.random((1000, 1000), dtype="f4")


@data("days.nc")
def days_in_large_chunks(path):
    """A year of 800 x 800 cells in 16 compressed chunks, each of which contains all days for a part of the map."""
    import netCDF4

    random = np.random.default_rng(2)
    with netCDF4.Dataset(path, "w") as file:
        add_axes(file, ("time", np.arange(365), "days since 2001-01-01"),
                 ("lat", 50 - np.arange(800) / 100, "degrees_north"),
                 ("lon", 10 + np.arange(800) / 100, "degrees_east"))
        heat = file.createVariable("heat", "f4", ("time", "lat", "lon"), zlib=True, complevel=1, chunksizes=(365, 200, 200))
        for row in range(0, 800, 200):
            heat[:, row:row + 200] = np.round(random.normal(280, 5, (365, 200, 800)), 1)


def series(path, times, latitudes, width):
    """A time series of a world map."""
    import netCDF4

    with netCDF4.Dataset(path, "w") as file:
        add_axes(file, ("time", *times), ("lat", latitudes, "degrees_north"),
                 ("lon", np.arange(width) * 360 / width, "degrees_east"))
        heat = file.createVariable("heat", "f4", ("time", "lat", "lon"))
        heat[:] = np.random.default_rng(1).random(heat.shape, dtype="f4")


DAYS = np.arange(1200), "days since 2003-01-01"


@data("gaussian.nc")
def gaussian(path):
    series(path, DAYS, np.degrees(np.arcsin(np.polynomial.legendre.leggauss(94)[0]))[::-1], 192)


@data("even.nc")
def even(path):
    series(path, DAYS, np.linspace(89, -89, 94), 192)


@data("year.nc")
def hours_of_a_year(path):
    series(path, (np.arange(8760), "hours since 2003-01-01"), np.linspace(87.75, -87.75, 40), 60)


@data("quarter.nc")
def hours_of_a_quarter(path):
    series(path, (np.arange(2190), "hours since 2003-01-01"), np.linspace(87.75, -87.75, 40), 60)


ARGMAX = """import netCDF4, numpy, sys
cube = netCDF4.Dataset(sys.argv[1])
cube.set_auto_mask(False)
cube["time"][:][numpy.argmax(cube["rain"][:], axis=0)].tofile(sys.argv[2])"""

MEAN = """import netCDF4, numpy, sys
cube = netCDF4.Dataset(sys.argv[1])
cube.set_auto_mask(False)
cube["heat"][:].mean(0, dtype="f8").tofile(sys.argv[2])"""

LAST_8 = """import netCDF4, numpy, sys
with netCDF4.Dataset(sys.argv[1]) as cube, netCDF4.Dataset(sys.argv[2], "w") as means:
    for name, axis in cube.dimensions.items():
        means.createDimension(name, len(axis))
    hours = cube["heat"][:]
    places = numpy.arange(len(hours))
    total = sum(hours[numpy.maximum(places - i, 0)].astype("f8") for i in range(8))
    means.createVariable("heat", "f4", cube["heat"].dimensions)[:] = total / 8"""


def means_of_8_hours(name):
    """Returns a command. In it, "@-1" is the slice before the current one."""
    mean = {"Rasters": [f"@{-i}" for i in range(8)], "MosaicType": "Mean"}
    function = json.dumps({"rasterFunction": "MosaicRasters", "rasterFunctionArguments": mean})
    return f"render RasterCollection RasterCollection=$DATA/{name} 'ItemFunction={function}' -o $OUT.nc"


rows = [
    Row(
        "One slice of a cube of 1 GB | gdal_translate",
        "render Identity Raster=$DATA/cube.nc --slice StdTime=2010-01-08 -o $OUT",
        f'{TRANSLATE} -b 121 "NETCDF:$DATA/cube.nc:rain" $OUT',
        max_cpu_ratio=2,
        max_memory_ratio=1.5,
    ),
    Row(
        "Time of the maximum of 240 slices | netCDF4 and numpy",
        "render ArgStatistics Rasters=$DATA/cube.nc ArgStatisticsType=ArgMaxValue AllowTies=false -o $OUT",
        f"/usr/bin/python3 -c '{ARGMAX}' $DATA/cube.nc $OUT",
        max_cpu_ratio=0.8,
        max_memory_ratio=0.5,
    ),
    Row(
        "Slice of the maximum of 1200, on a Gaussian grid | on an even grid",
        "render ArgStatistics Rasters=$DATA/gaussian.nc Dimension=StdTime ArgStatisticsType=ArgMax -o $OUT",
        "render ArgStatistics Rasters=$DATA/even.nc Dimension=StdTime ArgStatisticsType=ArgMax -o $OUT",
        max_cpu_ratio=1.5,
    ),
    Row(
        "Mean of a year in chunks of all days | netCDF4 and numpy",
        "render MosaicRasters Rasters=$DATA/days.nc MosaicType=Mean -o $OUT",
        f"/usr/bin/python3 -c '{MEAN}' $DATA/days.nc $OUT",
        max_cpu_ratio=1.5,
    ),
    Row(
        "Running means of 8760 hours | netCDF4 and numpy",
        means_of_8_hours("year.nc"),
        f"/usr/bin/python3 -c '{LAST_8}' $DATA/year.nc $OUT",
    ),
    Row(
        "Running means of 8760 hours | of 2190 hours",
        means_of_8_hours("year.nc"),
        means_of_8_hours("quarter.nc"),
        max_cpu_ratio=4.5,
    ),
]
