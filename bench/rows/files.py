"""Small files, and files whose stored blocks differ from those in which they are read."""
import numpy as np
from common import TRANSLATE, Row, data
from osgeo import gdal


@data("wide.tif")
def wide_strips(path):
    file = gdal.GetDriverByName("GTiff").Create(str(path), 60000, 1024, 6, gdal.GDT_Float32, ["COMPRESS=DEFLATE"])
    row = np.ones((6, 1, file.RasterXSize), "f4")
    for y in range(file.RasterYSize):
        file.WriteArray(row, 0, y)


@data("one-strip.tif")
def one_strip(path):
    side = 12000
    options = ["COMPRESS=DEFLATE", "ZLEVEL=1", f"BLOCKYSIZE={side}"]
    file = gdal.GetDriverByName("GTiff").Create(str(path), side, side, 1, gdal.GDT_Float32, options)
    steps = np.arange(side, dtype="f4") // 8
    file.WriteArray(np.add.outer(steps, steps))


@data("small.tif")
def small(path):
    file = gdal.GetDriverByName("GTiff").Create(str(path), 600, 400, 1, gdal.GDT_Float32)
    file.SetGeoTransform([500000, 10, 0, 5000000, 0, -10])
    file.SetProjection("EPSG:32633")
    file.WriteArray(np.random.default_rng(3).random((400, 600), dtype="f4"))


rows = [
    Row(
        "Identity of a small file | gdal_translate",
        "render Identity Raster=$DATA/small.tif -o $OUT",
        f"{TRANSLATE} $DATA/small.tif $OUT",
        max_wall_ratio=1.0,
        run_factor=10,
    ),
    Row(
        "Identity of a small file, four at once | gdal_translate, four at once",
        "for i in 1 2 3 4; do render Identity Raster=$DATA/small.tif -o $OUT.$i.tif & done; wait",
        f"for i in 1 2 3 4; do {TRANSLATE} $DATA/small.tif $OUT.$i.tif & done; wait",
        max_cpu_ratio=1.1,
        run_factor=3,
    ),
    Row(
        "An index of two bands in wide strips | gdal_translate",
        "render BandArithmetic Raster=$DATA/wide.tif Method=NDVI BandIndexes='4 3' -o $OUT",
        f"{TRANSLATE} -b 4 -b 3 $DATA/wide.tif $OUT",
        max_cpu_ratio=1.3,
        max_memory_ratio=1.3,
    ),
    Row(
        "A file in one strip | gdal_translate",
        "render Identity Raster=$DATA/one-strip.tif -o $OUT",
        f"{TRANSLATE} $DATA/one-strip.tif $OUT",
        max_cpu_ratio=1.3,
        max_memory_ratio=1.3,
    ),
]
