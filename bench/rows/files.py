"""Files that are stored in another shape than the blocks in which they are read."""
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


rows = [
    Row(
        "An index of two bands in wide strips | gdal_translate",
        "render BandArithmetic Raster=$DATA/wide.tif Method=NDVI BandIndexes='4 3' -o $OUT",
        f"{TRANSLATE} -b 4 -b 3 $DATA/wide.tif $OUT",
        target=1.3,
        memory_target=1.3,
    ),
    Row(
        "A file in one strip | gdal_translate",
        "render Identity Raster=$DATA/one-strip.tif -o $OUT",
        f"{TRANSLATE} $DATA/one-strip.tif $OUT",
        target=1.3,
        memory_target=1.3,
    ),
]
