"""Map algebra: expressions over several rasters."""
from common import Row

OURS = "render RasterCalculator 'Rasters=[\"'$DATA'/a.tif\",\"'$DATA'/b.tif\",\"'$DATA'/a.tif\"]' InputNames=A,B,C -o $OUT"
THEIRS = "gdal_calc.py --quiet --co TILED=YES --type Float32 -A $DATA/a.tif -B $DATA/b.tif -C $DATA/a.tif --outfile $OUT"

rows = [
    Row(
        "Six operators over three rasters | gdal_calc",
        OURS + " --type F32 'Expression=(A - B) * 2 + A * C - B / 3'",
        THEIRS + " --calc '(A - B) * 2 + A * C - B / 3.0'",
        target=1 / 3,
    ),
    Row(
        "Conditions and a repeated part | gdal_calc",
        OURS + " --type F32 'Expression=con((A + B) > 900, sqrt(A + B), C)'",
        THEIRS + " --calc 'where((A + B) > 900, sqrt(A + B), C)'",
        target=1 / 3,
    ),
]
