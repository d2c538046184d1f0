import json

import numpy as np
from common import STRIP, Row, data
from osgeo import gdal, osr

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


PAIR = 8000  # columns and rows of complex images


def complex_image(path, seed, keys=None):
    random = np.random.default_rng(seed)
    file = gdal.GetDriverByName("GTiff").Create(str(path), PAIR, PAIR, 1, gdal.GDT_CFloat32, ["TILED=YES"])
    if keys:
        file.SetMetadata({f"SAR_Product_{name}": str(value) for name, value in keys.items()}, "SAR")
        file.SetGCPs(CORNERS, WGS84.ExportToWkt())
    for row in range(0, PAIR, STRIP):
        parts = random.standard_normal((min(STRIP, PAIR - row), PAIR, 2), "f4")
        file.WriteArray(parts.view("c8")[..., 0], 0, row)


@data("first.tif")
def first(path):
    complex_image(path, 1)


@data("second.tif")
def second(path):
    complex_image(path, 2)


# Two passes on a circular orbit over the prime meridian, north from the equator. One of them is 100 m higher.
RADIUS, ANGULAR_SPEED, FIRST_DISTANCE = 7.07e6, 1.06e-3, 8e5  # metres, radians per second, metres to the first column
WGS84 = osr.SpatialReference()
WGS84.ImportFromEPSG(4326)
CORNERS = [gdal.GCP(longitude, latitude, 0, column, row)  # approximate; the orbit georeferences the pixels
           for column, longitude in ((0, 2.8), (PAIR, 4.1)) for row, latitude in ((0, 0), (PAIR, 0.97))]


def pass_keys(day, additional_height):
    """The metadata of a pass: size, times, frequencies, and the satellite's positions and velocities."""
    def vector(time):
        c, s, radius = np.cos(ANGULAR_SPEED * time), np.sin(ANGULAR_SPEED * time), RADIUS + additional_height
        return {"time": f"2020-01-{day}T00:{(time + 60) // 60:02}:{(time + 60) % 60:02}",
                "position": dict(x=radius * c, y=0, z=radius * s),
                "velocity": dict(x=-radius * ANGULAR_SPEED * s, y=0, z=radius * ANGULAR_SPEED * c)}

    return dict(Cols=PAIR, Rows=PAIR, ProductType="SLC", PassDirection="ASCENDING", AzimuthTimeInterval=0.002,
                FirstLineUtcTime=f"2020-01-{day}T00:01:00", LastLineUtcTime=f"2020-01-{day}T00:01:15.998",
                SlantRangeTime=2 * FIRST_DISTANCE / 299792458, RangeSamplingRate=14989622.9, RadarFrequency=5405000000,
                AzimuthPixelSpacing=14, RangePixelSpacing=10,
                OrbitStateVectors=json.dumps([vector(time) for time in range(-30, 51, 10)]))


@data("early.tif")
def early(path):
    complex_image(path, 1, pass_keys("01", 0))


@data("late.tif")
def late(path):
    complex_image(path, 2, pass_keys("13", 100))


@data("interferogram.json")
def interferogram(path):
    """Both images coregistered and multiplied, without the phase of the orbits, filtered and averaged."""
    chain = "$Late"
    for function, arguments in (("Coregistration", {"ReferenceRaster": "$Early"}),
                                ("GenerateInterferogram", {"ReferenceRaster": "$Early"}),
                                ("SubtractFlatEarthPhase", {"ReferenceRaster": "$Early"}), ("ComplexDataFilter", {}),
                                ("ComplexMultilook", {"AzimuthFactor": 4, "RangeFactor": 4})):
        chain = {"rasterFunction": function, "rasterFunctionArguments": {"Raster": chain, **arguments}}
    path.write_text(json.dumps(chain))


COHERENCE = """import numpy, sys
from osgeo import gdal
from scipy.ndimage import uniform_filter
first, second = (gdal.Open(path).ReadAsArray() for path in sys.argv[1:3])
mean = lambda values: uniform_filter(values, (2, 10))
product = first * second.conj()
sums = mean(product.real) + 1j * mean(product.imag)
found = abs(sums) / numpy.sqrt(mean(abs(first) ** 2) * mean(abs(second) ** 2))
file = gdal.GetDriverByName("GTiff").Create(sys.argv[3], *found.shape[::-1], 1, gdal.GDT_Float32, ["TILED=YES"])
file.WriteArray(found)"""

IDENTITY = "render Identity Raster=$DATA/samples.tif --type F32 -o $OUT"

rows = [
    Row(
        "S1RadiometricCalibration | Identity",
        "render S1RadiometricCalibration Raster=$DATA/samples.tif CalibrationType=SigmaNought -o $OUT",
        IDENTITY,
        max_cpu_ratio=1.3,
        max_memory_ratio=1.5,
    ),
    Row("S1ThermalNoiseRemoval | Identity", "render S1ThermalNoiseRemoval Raster=$DATA/samples.tif -o $OUT", IDENTITY),
    Row(
        "ComplexMultilook, 4 x 4 | gdal_translate, average",
        "render ComplexMultilook Raster=$DATA/samples.tif AzimuthFactor=4 RangeFactor=4 -o $OUT",
        "gdal_translate -q -co TILED=YES -r average -outsize 25% 25% $DATA/samples.tif $OUT",
    ),
    Row(
        "Coherence of 8000 x 8000 | scipy's uniform_filter",
        "render Coherence Raster=$DATA/first.tif SecondaryRaster=$DATA/second.tif -o $OUT",
        f"/usr/bin/python3 -c '{COHERENCE}' $DATA/first.tif $DATA/second.tif $OUT",
        max_cpu_ratio=0.2,
    ),
    Row("from two images of 8000 x 8000 to an interferogram | reading them",
        "render $DATA/interferogram.json Early=$DATA/early.tif Late=$DATA/late.tif -o $OUT",
        "gdalinfo -checksum $DATA/early.tif; gdalinfo -checksum $DATA/late.tif"),
    Row("Speckle, Lee, 7 x 7 | Identity",
        "render Speckle Raster=$DATA/samples.tif FilterType=Lee FilterSize=7x7 -o $OUT", IDENTITY),
]
