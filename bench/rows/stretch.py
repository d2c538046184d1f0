"""Contrast stretch, focal statistics, and new values for ranges."""
from common import TRANSLATE, Row, data, data_path
from osgeo import gdal

FOCAL = "render Statistics Raster=$DATA/a.tif -o $OUT"
BYTES = "render Statistics Raster=$DATA/bytes.tif Columns=15 Rows=15 -o $OUT"


@data("bytes.tif")
def bytes_of_heights(path):
    gdal.Translate(str(path), str(data_path("a.tif")), outputType=gdal.GDT_Byte, scaleParams=[[370, 1230, 0, 255]],
                   creationOptions=["TILED=YES"])


def remap(count):
    """Equal ranges over random values, so that the processor cannot predict branches."""
    bounds = " ".join(f"{1000 * i / count} {1000 * (i + 1) / count}" for i in range(count))
    outputs = " ".join(str(i) for i in range(count))
    return f"render Remap Raster=$DATA/b.tif 'InputRanges={bounds}' 'OutputValues={outputs}' -o $OUT"


rows = [
    Row(
        "Stretch | gdal_translate -scale",
        "render Stretch Raster=$DATA/a.tif StretchType=MinimumMaximum --type U8 -o $OUT",
        f"{TRANSLATE} -ot Byte -scale 370 1230 0 255 $DATA/a.tif $OUT",
    ),
    Row("Focal mean, 31 x 31 | 3 x 3", f"{FOCAL} Columns=31 Rows=31", FOCAL, max_cpu_ratio=2),
    Row("Focal median | mean, 3 x 3", f"{FOCAL} Type=Median", FOCAL, max_cpu_ratio=3),
    Row("Focal median | mean, 15 x 15 on bytes", f"{BYTES} Type=Median", BYTES, max_cpu_ratio=8),
    Row("Remap, 1000 ranges | 3", remap(1000), remap(3), max_cpu_ratio=1.5),
]
