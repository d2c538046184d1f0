from common import Row

rows = [
    Row(
        "A cached chain | its cache",
        "render CachedRaster Raster=$DATA/image.tif CacheLocation=$DATA CacheBaseName=a.tif -o $OUT",
        "render Identity Raster=$DATA/a.tif -o $OUT",
    ),
]
