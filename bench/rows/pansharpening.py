import numpy as np
from common import SIZE, STRIP, Row, data, write_raster
from osgeo import gdal


@data("pan.tif")
def panchromatic(path):
    random = np.random.default_rng(4)
    write_raster(path, gdal.GDT_UInt16, lambda row: random.integers(200, 2000, (STRIP, SIZE), "u2"))


@data("colours.tif")
def four_coarse_bands(path):
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIZE // 4, SIZE // 4, 4, gdal.GDT_UInt16, ["TILED=YES"])
    file.SetGeoTransform([500000, 40, 0, 5000000, 0, -40])
    file.WriteArray(np.random.default_rng(5).integers(200, 2000, (4, SIZE // 4, SIZE // 4), "u2"))


OURS = "render Pansharpening MSImage=$DATA/colours.tif PanImage=$DATA/pan.tif -o $OUT PansharpeningType="
THEIRS = "gdal_pansharpen.py -q -r bilinear -threads ALL_CPUS -co TILED=YES $DATA/pan.tif $DATA/colours.tif $OUT"

rows = [
    Row("Ratio | gdal_pansharpen", OURS + "Ratio", THEIRS, max_cpu_ratio=1),
    Row("Gram-Schmidt | gdal_pansharpen", OURS + "GramSchmidt", THEIRS, max_cpu_ratio=2),
]
