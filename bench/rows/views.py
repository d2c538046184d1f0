"""A view that shows all of a large raster in few pixels costs a part of the whole, since overviews serve it."""
import numpy as np
from common import Row, data
from osgeo import gdal

SIDE, STRIP = 24000, 1000  # cells, and rows that are made at a time


@data("large.tif")
def large(path):
    options = ["TILED=YES", "COMPRESS=DEFLATE", "NUM_THREADS=ALL_CPUS"]
    dataset = gdal.GetDriverByName("GTiff").Create(str(path), SIDE, SIDE, 1, gdal.GDT_Byte, options)
    dataset.SetGeoTransform([500000, 10, 0, 5000000, 0, -10])
    x = np.arange(SIDE, dtype="f4") / 700
    for row in range(0, SIDE, STRIP):
        y = (np.arange(row, row + STRIP, dtype="f4") / 700)[:, None]
        heights = 128 + 90 * np.sin(x) * np.cos(y) + 20 * np.sin(9 * x + 4 * y)
        dataset.GetRasterBand(1).WriteArray(heights.astype("u1"), 0, row)
    dataset.BuildOverviews("AVERAGE", [2, 4, 8, 16, 32])


CHAIN = (
    '\'{"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Operation": 3, "Raster2": 2, "Raster": '
    '{"rasterFunction": "Slope", "rasterFunctionArguments": {"DEM": "\'$DATA\'/large.tif"}}}}\''
)


def view(what, call):
    whole = f"render {call} -o $OUT"
    return Row(f"{what}, 600 x 600 | the whole", f"{whole} --size 600 600", whole, target=0.1)


rows = [
    view("Identity", "Identity Raster=$DATA/large.tif"),
    view("Arithmetic", "Arithmetic Raster=$DATA/large.tif Raster2=2"),
    view("Slope", "Slope DEM=$DATA/large.tif"),
    view("Hillshade", "Hillshade DEM=$DATA/large.tif"),
    view("Stretch", "Stretch Raster=$DATA/large.tif StretchType=MinimumMaximum EstimateStatsHistogram=true"),
    view("Arithmetic, Slope, Identity", f"Identity Raster={CHAIN}"),
]
