"""Shared by the files in rows/: Row, @data, and inputs and reference commands that several of them use."""
import dataclasses
import os
import shutil
import tempfile
from pathlib import Path

import numpy as np
from osgeo import gdal

gdal.UseExceptions()

FOLDER = Path(tempfile.gettempdir()) / "quarnel-bench"
SIZE = 8000  # columns and rows of the rasters
STRIP = 500  # rows that are written at a time


@dataclasses.dataclass
class Row:
    """Two shell commands that do equivalent work. In them, `render` is the program under test, $OUT a GeoTIFF to write,
    and $DATA/NAME a file that a @data function creates."""

    title: str  # "ours | theirs"
    ours: str
    theirs: str
    max_cpu_ratio: float = None  # the highest acceptable ratio of processor times, ours to theirs
    max_memory_ratio: float = None  # the same for peak memory
    max_wall_ratio: float = None  # and for wall time, which is reliable only on an idle machine
    run_factor: int = 1  # multiplies the number of runs; short processes need many


makers = {}


def data(name):
    """Declares the function that creates $DATA/name and any files beside it, given the path."""

    def declare(maker):
        if name in makers:
            raise ValueError(f"Two functions make {name}.")
        makers[name] = maker
        return maker

    return declare


def data_path(name):
    """Returns the path of a data file, and creates the file if it is missing."""
    path = FOLDER / name
    if not path.exists():
        FOLDER.mkdir(exist_ok=True)
        with tempfile.TemporaryDirectory(dir=FOLDER) as staging:
            makers[name](Path(staging) / name)
            # The file itself is moved last, because other processes use the data as soon as it exists.
            for made in sorted(os.listdir(staging), key=lambda file: file == name):
                shutil.move(Path(staging) / made, FOLDER / made)
    return path


def vector_driver(extension):
    """Returns the driver that writes vector files with this extension."""
    for driver in map(gdal.GetDriver, range(gdal.GetDriverCount())):
        about = driver.GetMetadata()
        if "DCAP_VECTOR" in about and "DCAP_CREATE" in about and extension in about.get("DMD_EXTENSIONS", "").split():
            return driver
    raise ValueError(f"GDAL writes no shapes into a .{extension} file.")


def write_raster(path, kind, strip_at, bands=1, georeferenced=True):
    """Writes a tiled GeoTIFF of SIZE x SIZE cells of 10 m. strip_at(row) returns STRIP rows, from this one on."""
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIZE, SIZE, bands, kind, ["TILED=YES"])
    if georeferenced:
        file.SetGeoTransform([500000, 10, 0, 5000000, 0, -10])
    for row in range(0, SIZE, STRIP):
        file.WriteArray(strip_at(row), 0, row)


@data("a.tif")
def elevation(path):
    x = np.arange(SIZE, dtype="f4") / 500

    def hills(row):
        y = (np.arange(row, row + STRIP, dtype="f4") / 500)[:, None]
        return (800 + 400 * np.sin(x) * np.cos(y) + 30 * np.sin(9 * x + 4 * y)).astype("f4")

    write_raster(path, gdal.GDT_Float32, hills)


@data("b.tif")
def noise(path):
    random = np.random.default_rng(1)
    write_raster(path, gdal.GDT_Float32, lambda row: random.random((STRIP, SIZE), dtype="f4") * 1000)


@data("image.tif")
def red_and_near_infrared(path):
    random = np.random.default_rng(2)
    write_raster(path, gdal.GDT_UInt16, lambda row: random.integers(100, 5000, (2, STRIP, SIZE), "u2"), bands=2,
                 georeferenced=False)


TRANSLATE = "gdal_translate -q -co TILED=YES"
COPY = f"{TRANSLATE} $DATA/a.tif $OUT"
