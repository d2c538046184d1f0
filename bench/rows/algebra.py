"""Map algebra: expressions over several rasters."""
import numpy as np
from common import SIZE, STRIP, Row, data, write_raster
from osgeo import gdal


@data("c.tif")
def waves(path):
    x = np.arange(SIZE, dtype="f4") / 300
    write_raster(path, gdal.GDT_Float32,
                 lambda row: 50 * np.sin(x + (np.arange(row, row + STRIP, dtype="f4") / 200)[:, None]))


FILES = ",".join(f'\\"$DATA/{name}.tif\\"' for name in "abc")
OURS = f'render RasterCalculator "Rasters=[{FILES}]" InputNames=A,B,C --type F32 -o $OUT'
MAX_CPU_RATIO = 1 / 3  # of the processor time of gdal_calc
THEIRS = "gdal_calc.py --quiet --co TILED=YES --type Float32 -A $DATA/a.tif -B $DATA/b.tif -C $DATA/c.tif --outfile $OUT"

rows = [
    Row(
        "Six operators over three rasters | gdal_calc",
        OURS + " 'Expression=(A - B) * 2 + A * C - B / 3'",
        THEIRS + " --calc '(A - B) * 2 + A * C - B / 3'",
        max_cpu_ratio=MAX_CPU_RATIO,
    ),
    Row(
        "A condition and a repeated part | gdal_calc",
        OURS + " 'Expression=con(A + B > 900, sqrt(A + B), C)'",
        THEIRS + " --calc 'where(A + B > 900, sqrt(A + B), C)'",
        max_cpu_ratio=MAX_CPU_RATIO,
    ),
]
