"""A view of a whole large raster in few pixels must cost a fraction of reading all of it, since overviews are used."""
import numpy as np
from common import TRANSLATE, Row, data
from osgeo import gdal

SIDE, STRIP = 24000, 1000  # cells, and rows that are written at a time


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


LARGE = '"\'$DATA\'/large.tif"'  # for JSON in single quotes; they end at $DATA, so that the shell replaces it


def chain(*steps):
    """Returns nested functions. The first step is the outermost one, and is computed last."""
    inner = LARGE
    for function, arguments in reversed(steps):
        inner = f'{{"rasterFunction": "{function}", "rasterFunctionArguments": {{{arguments}: {inner}}}}}'
    return f"'{inner}'"


IDENTITY = ("Identity", '"Raster"')
SLOPE = ("Slope", '"DEM"')
COLOURS = ("Colormap", '"ColorRamp": "Elevation", "Raster"')
DOUBLE = ("Arithmetic", '"Operation": "Product", "Raster2": 2, "Raster"')
STRETCH = "Stretch Raster=$DATA/large.tif StretchType=MinimumMaximum EstimateStatsHistogram=true"


def view(what, call, max_cpu_ratio=0.1):
    whole = f"render {call} -o $OUT"
    return Row(f"{what}, 600 x 600 | the whole", f"{whole} --size 600 600", whole, max_cpu_ratio)


def coarse(what, call, max_cpu_ratio):
    theirs = f"{TRANSLATE} -outsize 1200 1200 $DATA/large.tif $OUT"
    return Row(f"{what} at 1:20 | gdal_translate", f"render {call} --size 1200 1200 -o $OUT", theirs, max_cpu_ratio)


rows = [
    view("Identity", "Identity Raster=$DATA/large.tif"),
    view("Arithmetic", "Arithmetic Raster=$DATA/large.tif Raster2=2"),
    view("Slope", "Slope DEM=$DATA/large.tif"),
    view("Hillshade", "Hillshade DEM=$DATA/large.tif"),
    view("Stretch", STRETCH),
    view("ShadedRelief", "ShadedRelief Raster=$DATA/large.tif ColorRamp=Elevation"),
    view("MergeRasters, Sum", f"MergeRasters 'Rasters=[{LARGE}, {LARGE}]' MosaicOperator=Sum --type S32"),
    view("Colours of classes", f"ColormapToRGB Raster={chain(COLOURS)}", 0.25),  # overviews do not average classes
    view("Arithmetic, Slope, Identity", f"Identity Raster={chain(DOUBLE, SLOPE)}"),
    coarse("Identity", "Identity Raster=$DATA/large.tif", 2),
    coarse("Slope", "Slope DEM=$DATA/large.tif", 2.5),
    coarse("Stretch", STRETCH, 2.5),
    coarse("A chain of five", f"Identity Raster={chain(DOUBLE, SLOPE, DOUBLE, IDENTITY)}", 2.5),
    Row(
        "400 overlapping tiles at 1:20 | gdalbuildvrt with gdal_translate",
        "render Mosaic Catalog=$DATA/tiles.gpkg --size 400 400 -o $OUT",
        f"gdalbuildvrt -q $OUT.vrt $DATA/tiles/*.tif && {TRANSLATE} -outsize 400 400 $OUT.vrt $OUT",
        max_cpu_ratio=0.4,
    ),
]
