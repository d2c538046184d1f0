import numpy as np
from common import SIZE, STRIP, TRANSLATE, Row, data, write_raster
from osgeo import gdal


@data("classes.tif")
def classes(path):
    """Bytes with a colour table, which are resampled by nearest neighbour."""
    random = np.random.default_rng(3)
    write_raster(path, gdal.GDT_Byte, lambda row: random.integers(0, 10, (STRIP, SIZE), "u1"))
    colours = gdal.ColorTable()
    colours.CreateColorRamp(0, (0, 100, 0), 9, (255, 255, 0))
    file = gdal.Open(str(path), gdal.GA_Update)
    file.GetRasterBand(1).SetColorTable(colours)


rows = [
    Row(
        "Bilinear, to 7000 x 7000 | gdal_translate",
        "render Identity Raster=$DATA/a.tif --size 7000 7000 -o $OUT",
        f"{TRANSLATE} -r bilinear -outsize 7000 7000 $DATA/a.tif $OUT",
        max_cpu_ratio=1.3,
    ),
    Row(
        "Nearest, to 7000 x 7000 | gdal_translate",
        "render Identity Raster=$DATA/classes.tif --size 7000 7000 -o $OUT",
        f"{TRANSLATE} -r nearest -outsize 7000 7000 $DATA/classes.tif $OUT",
    ),
]
