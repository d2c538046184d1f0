import json

import numpy as np
from common import STRIP, Row, data
from osgeo import gdal

SIDE = 16000  # columns and rows of an image
COLUMNS, LINES = range(0, SIDE + 40, 40), range(0, SIDE + 640, 640)


def time_of(line):
    return f"2021-12-23T05:11:{line / 640:09.6f}"


def vectors(name):
    """Gains for every 40th column, in every 640th line."""
    return json.dumps([{"azimuthTime": time_of(line), "line": line, "pixel": " ".join(map(str, COLUMNS)),
                        name: " ".join(f"{600 - column / 100 + line / 1000:.3f}" for column in COLUMNS)}
                       for line in LINES])


@data("samples.tif")
def sentinel1(path):
    random = np.random.default_rng(3)
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIDE, SIDE, 1, gdal.GDT_UInt16, ["TILED=YES"])
    for row in range(0, SIDE, STRIP):
        file.WriteArray(random.integers(0, 2000, (STRIP, SIDE), "u2"), 0, row)
    about = dict(Rows=SIDE, Cols=SIDE, FirstLineUtcTime=time_of(0), LastLineUtcTime=time_of(SIDE - 1),
                 AzimuthTimeInterval=1 / 640)
    keys = {f"SAR_Product_{name}": str(value) for name, value in about.items()}
    file.SetMetadata(keys | {"SensorName": "SENTINEL-1A", "Unit": "Amplitude",
                             "SAR_Calibration_CalibrationVectors": vectors("sigmaNought"),
                             "SAR_Noise_NoiseVectors": vectors("noiseLut")}, "SAR")


IDENTITY = "render Identity Raster=$DATA/samples.tif --type F32 -o $OUT"

rows = [
    Row(
        "S1RadiometricCalibration | Identity",
        "render S1RadiometricCalibration Raster=$DATA/samples.tif CalibrationType=SigmaNought -o $OUT",
        IDENTITY,
        target=1.5,
        memory_target=1.5,
    ),
    Row("S1ThermalNoiseRemoval | Identity", "render S1ThermalNoiseRemoval Raster=$DATA/samples.tif -o $OUT", IDENTITY),
    Row(
        "ComplexMultilook, 4 x 4 | gdal_translate, average",
        "render ComplexMultilook Raster=$DATA/samples.tif AzimuthFactor=4 RangeFactor=4 -o $OUT",
        "gdal_translate -q -co TILED=YES -r average -outsize 25% 25% $DATA/samples.tif $OUT",
    ),
    Row("Speckle, Lee, 7 x 7 | Identity",
        "render Speckle Raster=$DATA/samples.tif FilterType=Lee FilterSize=7x7 -o $OUT", IDENTITY),
]
