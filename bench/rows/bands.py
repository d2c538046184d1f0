import numpy as np
from common import COPY, TRANSLATE, Row, data
from osgeo import gdal


@data("cube.img")
def cube(path):
    """200 bands one after the other, with their wavelengths."""
    side, bands = 700, 200
    file = gdal.GetDriverByName("ENVI").Create(str(path), side, side, bands, gdal.GDT_UInt16)
    random = np.random.default_rng(1)
    for index in range(bands):
        band = file.GetRasterBand(index + 1)
        band.SetMetadataItem("wavelength", str(400 + 10 * index))
        band.WriteArray(random.integers(0, 300, (side, side), "u2") + int(3000 + 1000 * np.sin(index / 9)))


CALC = "gdal_calc.py --quiet --co TILED=YES --outfile $OUT -A $DATA/image.tif --A_band 1 -B $DATA/image.tif --B_band 2"

rows = [
    Row(
        "ExtractBand, 3 of 200 | gdal_translate",
        "render ExtractBand Raster=$DATA/cube.img 'BandIDs=150 7 42' -o $OUT",
        TRANSLATE + " -b 151 -b 8 -b 43 $DATA/cube.img $OUT",
    ),
    Row(
        "ContinuumRemoval | converting the cube",
        "render ContinuumRemoval Raster=$DATA/cube.img -o $OUT",
        TRANSLATE + " -ot Float32 $DATA/cube.img $OUT",
    ),
    Row(
        "NDVI in bytes | gdal_calc",
        "render NDVI Raster=$DATA/image.tif VisibleBandID=0 InfraredBandID=1 -o $OUT",
        CALC + " --type Byte --calc '(B.astype(float)-A)/(B.astype(float)+A)*100+100'",
    ),
    Row(
        "Mask | copying one Float32 band",
        "render Mask Raster=$DATA/a.tif 'IncludedRanges=500 1100' -o $OUT",
        COPY,
    ),
]
