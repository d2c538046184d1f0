"""Segments of a colour image."""
import numpy as np
from common import Row, data
from osgeo import gdal


def write_fields(path, side):
    """Fields of 40 x 40 pixels, each with a different colour, and noise."""
    random = np.random.default_rng(5)
    colours = random.integers(40, 200, (3, side // 40, side // 40))
    image = np.kron(colours, np.ones((40, 40))) + random.normal(0, 6, (3, side, side))
    file = gdal.GetDriverByName("GTiff").Create(str(path), side, side, 3, gdal.GDT_Byte, ["TILED=YES"])
    file.WriteArray(image.clip(1, 255).astype("u1"))


@data("fields1000.tif")
def small_image(path):
    write_fields(path, 1000)


@data("fields4000.tif")
def large_image(path):
    write_fields(path, 4000)


OPENCV = """import cv2, sys
from osgeo import gdal
image = gdal.Open(sys.argv[1]).ReadAsArray().transpose(1, 2, 0)
cv2.imwrite(sys.argv[2], cv2.pyrMeanShiftFiltering(image, 7, 6.5, maxLevel=0))"""

# For use in single quotes, which end at $DATA, so that the shell replaces it.
SEGMENTS = (
    '{"rasterFunction": "SegmentMeanShift", '
    '"rasterFunctionArguments": {"Raster": "\'$DATA\'/fields1000.tif"}}'
)

rows = [
    Row(
        "SegmentMeanShift, 1000 x 1000 | OpenCV's filter alone",
        "render SegmentMeanShift Raster=$DATA/fields1000.tif -o $OUT",
        f"/usr/bin/python3 -c '{OPENCV}' $DATA/fields1000.tif $OUT",
        max_cpu_ratio=1,
    ),
    Row(
        "SegmentMeanShift, 4000 x 4000 | 16 times 1000 x 1000",
        "render SegmentMeanShift Raster=$DATA/fields4000.tif -o $OUT",
        "for i in $(seq 16); do render SegmentMeanShift Raster=$DATA/fields1000.tif -o $OUT; done",
        max_cpu_ratio=1.5,  # more blocks have neighbours on all sides, which are needed for their segments
    ),
    Row(
        "SegmentMeanShift in two places of a chain | SegmentMeanShift",
        f"render CompositeBand 'Rasters=[{SEGMENTS}, {SEGMENTS}]' -o $OUT",
        "render SegmentMeanShift Raster=$DATA/fields1000.tif -o $OUT",
        max_cpu_ratio=1.2,
    ),
    Row(
        "Stretch over SegmentMeanShift | SegmentMeanShift",
        f"render Stretch StretchType=PercentClip 'Raster={SEGMENTS}' -o $OUT",
        "render SegmentMeanShift Raster=$DATA/fields1000.tif -o $OUT",
        max_cpu_ratio=1.2,
    ),
]
