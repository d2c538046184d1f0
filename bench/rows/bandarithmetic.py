from common import COPY, Row

NDVI = "render BandArithmetic Raster=$DATA/image.tif 'BandIndexes=2 1' -o $OUT"

rows = [
    Row("NDVI | copying one Float32 band", NDVI, COPY),
    Row(
        "NDVI | gdal_calc",
        NDVI,
        "gdal_calc.py --quiet --co TILED=YES --type Float32 -A $DATA/image.tif --A_band 1 -B $DATA/image.tif --B_band 2"
        " --calc '(B.astype(float)-A)/(B.astype(float)+A)' --outfile $OUT",
    ),
]
