import numpy as np
from common import Row, data
from osgeo import gdal
from scipy import ndimage

SIDE = 4000


@data("patches.tif")
def patches(path):
    """Six classes in patches of all sizes."""
    random = np.random.default_rng(8)
    hills = sum(width * ndimage.gaussian_filter(random.random((SIDE, SIDE), "f4"), width) for width in (1, 4, 16))
    limits = np.quantile(hills[::10, ::10], np.arange(1, 6) / 6)
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIDE, SIDE, 1, gdal.GDT_Byte, ["TILED=YES"])
    file.SetGeoTransform([0, 1, 0, 0, 0, -1])
    file.WriteArray(np.searchsorted(limits, hills).astype("u1"))


def write_seeds(path, apart, radius, difference):
    places = np.arange(apart / 2, SIDE, apart) + 0.5
    across, down = np.meshgrid(places, places)
    table = np.c_[across.ravel(), -down.ravel()]
    np.savetxt(path, np.c_[table, np.full(len(table), radius), np.full(len(table), difference)], "%g", ",",
               header="x,y,radius,difference", comments="")


@data("seeds.csv")
def seeds(path):
    """A seed in each square of 100 cells."""
    write_seeds(path, 100, 80, 1.5)


@data("wide-seeds.csv")
def wide_seeds(path):
    """Nine seeds whose regions cover much of the raster."""
    write_seeds(path, 1300, 3000, 2.5)


LABEL = """
import sys, numpy as np
from osgeo import gdal
from scipy import ndimage
source = gdal.Open(sys.argv[1])
classes = source.ReadAsArray()
counts = np.zeros(classes.shape, "u2")
for value in np.unique(classes):
    labels, _ = ndimage.label(classes == value, np.ones((3, 3)))
    sizes = np.minimum(np.bincount(labels.ravel()), 1001).astype("u2")
    sizes[0] = 0
    counts += sizes[labels]
gdal.GetDriverByName("GTiff").Create(sys.argv[2], *classes.shape[::-1], 1, gdal.GDT_UInt16).WriteArray(counts)
"""

FLOOD = """
import csv, sys, cv2
from osgeo import gdal
pixels = gdal.Open(sys.argv[1]).ReadAsArray()
for seed in csv.DictReader(open(sys.argv[2])):
    column, row, reach = int(float(seed["x"])), int(-float(seed["y"])), int(seed["radius"]) - 1
    left, top = max(column - reach, 0), max(row - reach, 0)
    square = pixels[top : row + reach + 1, left : column + reach + 1]
    place, alike = (column - left, row - top), int(float(seed["difference"]))
    cv2.floodFill(square, None, place, int(square[place[::-1]]), alike, alike, 8 | cv2.FLOODFILL_FIXED_RANGE)
gdal.GetDriverByName("GTiff").Create(sys.argv[3], *pixels.shape[::-1], 1, gdal.GDT_Byte).WriteArray(pixels)
"""

GROW = (
    "render RegionGrow Raster=$DATA/patches.tif PointFeatureClass=$DATA/{} MaxGrowthRadiusField=radius"
    " SimilarityThresholdField=difference -o $OUT"
)

rows = [
    Row(
        "Pixels of each region, up to 1000 | scipy.ndimage.label",
        "render RegionPixelCount Raster=$DATA/patches.tif MaxRegionSize=1000 PixelNeighborhood=Eight -o $OUT",
        f"/usr/bin/python3 -c '{LABEL}' $DATA/patches.tif $OUT",
        max_cpu_ratio=1.0,
    ),
    Row(
        "Regions from 1600 seeds | cv2.floodFill in squares",
        GROW.format("seeds.csv"),
        f"/usr/bin/python3 -c '{FLOOD}' $DATA/patches.tif $DATA/seeds.csv $OUT",
        max_cpu_ratio=1.0,
    ),
    Row(
        "Wide regions from nine seeds | cv2.floodFill in squares",
        GROW.format("wide-seeds.csv"),
        f"/usr/bin/python3 -c '{FLOOD}' $DATA/patches.tif $DATA/wide-seeds.csv $OUT",
        max_cpu_ratio=1.0,
    ),
]
