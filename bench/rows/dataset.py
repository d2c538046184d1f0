import shutil

from common import Row, data, data_path
from osgeo import gdal


@data("cache.tif")
def cache_of_unknown_source(path):
    shutil.copy(data_path("a.tif"), path)
    gdal.Open(str(path), gdal.GA_Update).SetMetadataItem("CacheKey", "unknown")  # without a key, it is no cache


rows = [
    Row(
        "A cached chain | its cache",
        "render CachedRaster Raster=$DATA/image.tif CacheLocation=$DATA CacheBaseName=cache.tif -o $OUT",
        "render Identity Raster=$DATA/cache.tif -o $OUT",
    ),
]
