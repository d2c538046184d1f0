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
        target=1,
        memory_target=0.5,
    ),
]
