import netCDF4
import numpy as np

from common import Row, data

SIZE, TIMES = 1000, 240


@data("cube.nc")
def temperatures(path):
    """20 years of months, as climate models deliver them: contiguous, slice by slice."""
    random = np.random.default_rng(3)
    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", np.arange(TIMES) * 30.5, "days since 2000-01-01"),
                                   ("lat", 45 - np.arange(SIZE) * 0.01, "degrees_north"),
                                   ("lon", 5 + np.arange(SIZE) * 0.01, "degrees_east")):
            file.createDimension(name, len(values))
            axis = file.createVariable(name, "f8", (name,))
            axis[:] = values
            axis.units = unit
        cube = file.createVariable("tas", "f4", ("time", "lat", "lon"))
        for time in range(TIMES):
            cube[time] = 280 + 15 * np.sin(time / 12 * 2 * np.pi) + random.random((SIZE, SIZE), dtype="f4") * 10


ARGMAX = """import netCDF4, numpy, sys
cube = netCDF4.Dataset(sys.argv[1])
cube.set_auto_mask(False)
cube["time"][:][numpy.argmax(cube["tas"][:], axis=0)].tofile(sys.argv[2])"""

rows = [
    Row(
        "Time of the maximum of 240 slices | netCDF4 and numpy",
        "render ArgStatistics Raster=$DATA/cube.nc ArgStatisticsType=ArgMaxValue Dimension=StdTime AllowTies=false"
        " -o $OUT",
        f"/usr/bin/python3 -c '{ARGMAX}' $DATA/cube.nc $OUT",
        target=1,
    ),
    Row(
        "One slice of 240 | gdal_translate",
        "render Identity Raster=$DATA/cube.nc --slice StdTime=2010-01-08 -o $OUT",
        'gdal_translate -q -co TILED=YES -b 121 NETCDF:"$DATA/cube.nc":tas $OUT',
    ),
]
