"""Slices of multidimensional files."""
import numpy as np
from common import TRANSLATE, Row, data


@data("cube.nc")
def months(path):
    """240 months of 1000 x 1000 cells: 960 MB."""
    import netCDF4  # only here: the other rows do without it

    random = np.random.default_rng(1)
    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", np.arange(240) * 30.5, "days since 2000-01-01"),
                                   ("y", np.arange(1000)[::-1] * 10.0, "m"), ("x", np.arange(1000) * 10.0, "m")):
            file.createDimension(name, len(values))
            coordinates = file.createVariable(name, "f8", (name,))
            coordinates.units = unit
            coordinates[:] = values
        cube = file.createVariable("rain", "f4", ("time", "y", "x"))
        for month in range(240):
            cube[month] = random.random((1000, 1000), dtype="f4")


def days(path, latitudes):
    """1200 days of 94 x 192 cells: 87 MB."""
    import netCDF4

    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", np.arange(1200), "days since 2003-01-01"),
                                   ("lat", latitudes, "degrees_north"),
                                   ("lon", np.arange(192) * 1.875, "degrees_east")):
            file.createDimension(name, len(values))
            coordinates = file.createVariable(name, "f8", (name,))
            coordinates.units = unit
            coordinates[:] = values
        heat = file.createVariable("heat", "f4", ("time", "lat", "lon"))
        heat[:] = np.random.default_rng(1).random((1200, 94, 192), dtype="f4")


@data("gaussian.nc")
def gaussian(path):
    days(path, np.degrees(np.arcsin(np.polynomial.legendre.leggauss(94)[0]))[::-1])


@data("even.nc")
def even(path):
    days(path, np.linspace(89, -89, 94))


ARGMAX = """import netCDF4, numpy, sys
cube = netCDF4.Dataset(sys.argv[1])
cube.set_auto_mask(False)
cube["time"][:][numpy.argmax(cube["rain"][:], axis=0)].tofile(sys.argv[2])"""

rows = [
    Row(
        "One slice of a cube of 1 GB | gdal_translate",
        "render Identity Raster=$DATA/cube.nc --slice StdTime=2010-01-08 -o $OUT",
        f'{TRANSLATE} -b 121 "NETCDF:$DATA/cube.nc:rain" $OUT',
        target=2,
        memory_target=1.5,
    ),
    Row(
        "Time of the maximum of 240 slices | netCDF4 and numpy",
        "render ArgStatistics Rasters=$DATA/cube.nc ArgStatisticsType=ArgMaxValue AllowTies=false -o $OUT",
        f"/usr/bin/python3 -c '{ARGMAX}' $DATA/cube.nc $OUT",
        target=0.8,
        memory_target=0.5,
    ),
    Row(
        "Slice of the maximum of 1200, on a Gaussian grid | on an even grid",
        "render ArgStatistics Rasters=$DATA/gaussian.nc Dimension=StdTime ArgStatisticsType=ArgMax -o $OUT",
        "render ArgStatistics Rasters=$DATA/even.nc Dimension=StdTime ArgStatisticsType=ArgMax -o $OUT",
        target=1.5,
    ),
]
