"""Changes between two images, and in time series."""
import numpy as np
from common import Row, data

DATES, BANDS, ROWS, COLUMNS = 400, 6, 32, 64


@data("images.nc")
def images(path):
    """A season and noise in 6 bands, every 16 days; half of the pixels change once."""
    import netCDF4  # imported here because the other rows do not need it

    random = np.random.default_rng(1)
    days = np.arange(DATES) * 16.0
    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", days, "days since 1999-01-01"), ("band", np.arange(BANDS), ""),
                                   ("y", np.arange(ROWS)[::-1] * 30.0, "m"), ("x", np.arange(COLUMNS) * 30.0, "m")):
            file.createDimension(name, len(values))
            if name == "band":
                continue
            coordinates = file.createVariable(name, "f8", (name,))
            coordinates.units = unit
            coordinates[:] = values
        season = 2000 + 400 * np.sin(2 * np.pi * days / 365.25)[:, None, None, None]
        changed = random.integers(100, 2 * DATES, (ROWS, COLUMNS)) <= np.arange(DATES)[:, None, None, None]
        noise = random.normal(0, 50, (DATES, BANDS, ROWS, COLUMNS))
        variable = file.createVariable("reflectance", "f4", ("time", "band", "y", "x"))
        variable[:] = season + 1000 * changed + noise


LSTSQ = """import netCDF4, numpy, sys
file = netCDF4.Dataset(sys.argv[1])
file.set_auto_mask(False)
series = file["reflectance"][:].astype("f8")
days = file["time"][:]
angles = 2 * numpy.pi / 365.25 * days[:, None] * [1, 2, 3]
design = numpy.hstack([numpy.ones((len(days), 1)), days[:, None], numpy.sin(angles), numpy.cos(angles)])
for pixel in numpy.ndindex(series.shape[2:]):
    for _ in range(50):
        fit = numpy.linalg.lstsq(design, series[:, :, pixel[0], pixel[1]], rcond=None)
fit[0].tofile(sys.argv[2])"""

rows = [
    Row(
        "ComputeChange, the difference | Arithmetic",
        "render ComputeChange Raster=$DATA/a.tif Raster2=$DATA/b.tif -o $OUT",
        "render Arithmetic Raster=$DATA/b.tif Raster2=$DATA/a.tif Operation=Difference -o $OUT",
        max_cpu_ratio=1.2,
    ),
    Row(
        "CCDC of 400 dates in 6 bands | 50 calls of numpy.linalg.lstsq a pixel",
        "render CCDC Raster=$DATA/images.nc -o $OUT",
        f"OPENBLAS_NUM_THREADS=1 /usr/bin/python3 -c '{LSTSQ}' $DATA/images.nc $OUT",
        max_cpu_ratio=1,
    ),
]
