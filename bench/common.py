"""What the files in rows/ are made of: Row, @data, and the inputs and yardsticks that several families use."""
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
STRIP = 500  # rows that are made at a time


@dataclasses.dataclass
class Row:
    """Two shell commands that do like work. In them `render` is the program under test, $OUT a GeoTIFF to write, and
    $DATA/NAME a file that a @data function makes."""

    what: str  # "ours | theirs"
    ours: str
    theirs: str
    target: float = None  # the highest ratio of processor times, ours to theirs, that is good enough
    memory_target: float = None  # the same for peak memory
    wall_target: float = None  # and for wall time, which only a quiet machine tells
    patience: int = 1  # how many times as many runs it takes; a short process needs many


makers = {}


def data(name):
    """Declares the function that writes $DATA/name, and any files beside it, given the path."""

    def declare(maker):
        if name in makers:
            raise ValueError(f"Two functions make {name}.")
        makers[name] = maker
        return maker

    return declare


def need(name):
    """The path of a data file, made if it is not there. It appears whole or not at all: others may time meanwhile."""
    path = FOLDER / name
    if not path.exists():
        FOLDER.mkdir(exist_ok=True)
        with tempfile.TemporaryDirectory(dir=FOLDER) as staging:
            makers[name](Path(staging) / name)
            for made in sorted(os.listdir(staging), key=lambda file: file == name):
                shutil.move(Path(staging) / made, FOLDER / made)
    return path


def vector_driver(extension):
    """The driver that writes shapes into files with this extension."""
    for driver in map(gdal.GetDriver, range(gdal.GetDriverCount())):
        about = driver.GetMetadata()
        if "DCAP_VECTOR" in about and "DCAP_CREATE" in about and extension in about.get("DMD_EXTENSIONS", "").split():
            return driver
    raise ValueError(f"GDAL writes no shapes into a .{extension} file.")


def write_raster(path, kind, strip_at, bands=1, placed=True):
    """A tiled GeoTIFF of SIZE x SIZE cells of 10 m. strip_at(row) gives the STRIP rows from that one on."""
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIZE, SIZE, bands, kind, ["TILED=YES"])
    if placed:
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
    write_raster(path, gdal.GDT_UInt16, lambda row: random.integers(100, 5000, (2, STRIP, SIZE), "u2"), 2, placed=False)


TRANSLATE = "gdal_translate -q -co TILED=YES"
COPY = f"{TRANSLATE} $DATA/a.tif $OUT"
