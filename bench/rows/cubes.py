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


rows = [
    Row(
        "One slice of a cube of 1 GB | gdal_translate",
        "render Identity Raster=$DATA/cube.nc --slice StdTime=2010-01-08 -o $OUT",
        f"{TRANSLATE} -b 121 'NETCDF:\"$DATA/cube.nc\":rain' $OUT",
        target=2,
        memory_target=1.5,
    ),
]
