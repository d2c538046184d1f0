from common import TRANSLATE, Row

rows = [
    Row(
        "Bilinear, to 7000 x 7000 | gdal_translate",
        "render Identity Raster=$DATA/a.tif --size 7000 7000 -o $OUT",
        f"{TRANSLATE} -r bilinear -outsize 7000 7000 $DATA/a.tif $OUT",
        target=1.3,
    ),
]
