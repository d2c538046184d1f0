import json

import numpy as np
from common import SIZE, Row, data, data_path
from osgeo import gdal

WARP = "gdalwarp -q -overwrite -co TILED=YES -multi -wo NUM_THREADS=ALL_CPUS"


@data("utm.tif")
def elevation_in_utm(path):
    gdal.Translate(str(path), str(data_path("a.tif")), outputSRS="EPSG:32633", creationOptions=["TILED=YES"])


@data("camera.tif")
def photograph(path):
    """An oblique view of the middle of utm.tif, which is also used as its terrain."""

    def terms(*first):
        """Returns the 20 coefficients of an RPC polynomial: the given ones, and zeros."""
        return " ".join(map(str, [*first, *[0] * (20 - len(first))]))

    side = SIZE // 4
    file = gdal.Translate(str(path), str(data_path("image.tif")), srcWin=[0, 0, side, side], bandList=[1],
                          creationOptions=["TILED=YES"])
    half = str(side // 2)
    file.SetMetadata(
        dict(LINE_OFF=half, SAMP_OFF=half, LAT_OFF="44.8", LONG_OFF="15.5", HEIGHT_OFF="800", LINE_SCALE=half,
             SAMP_SCALE=half, LAT_SCALE="0.05", LONG_SCALE="0.07", HEIGHT_SCALE="500",
             LINE_NUM_COEFF=terms(0, 0.1, -1, 0.02), LINE_DEN_COEFF=terms(1, 0.001),
             SAMP_NUM_COEFF=terms(0, 1, 0.1, 0.03), SAMP_DEN_COEFF=terms(1, 0, 0.002)), "RPC")


@data("radar.tif")
def radar_image(path):
    """The area of camera.tif, seen by a satellite that flies north over the meridian of 10 degrees."""
    radius, turn = 7.07e6, 1.06e-3  # metres, radians a second
    middle = np.array([4368953.2, 1211618.0, 4472168.6])  # 15.5° E, 44.8° N, 800 m high: metres from the earth's centre
    equator = np.array([np.cos(np.radians(10)), np.sin(np.radians(10)), 0])
    north = np.array([0, 0, 1])
    angle = np.arctan2(middle @ north, middle @ equator)
    distance = np.linalg.norm(middle - radius * (np.cos(angle) * equator + np.sin(angle) * north))
    side, interval, spacing = SIZE // 4, 8e-4, 3.6  # lines and columns, seconds, metres
    light = 299792458

    vectors = []
    for second in range(0, 60, 10):  # the middle line was acquired at 30 s
        at = angle + turn * (second - 30)
        place = radius * (np.cos(at) * equator + np.sin(at) * north)
        speed = radius * turn * (np.cos(at) * north - np.sin(at) * equator)
        vectors.append(dict(time=f"2020-01-01T00:00:{second:02}", position=dict(zip("xyz", place)),
                            velocity=dict(zip("xyz", speed))))
    keys = dict(Cols=side, Rows=side, FirstLineUtcTime=f"2020-01-01T00:00:{30 - side / 2 * interval:09.6f}",
                AzimuthTimeInterval=interval, SlantRangeTime=2 * (distance - side / 2 * spacing) / light,
                RangeSamplingRate=light / 2 / spacing, OrbitStateVectors=json.dumps(vectors))
    file = gdal.Translate(str(path), str(data_path("image.tif")), srcWin=[0, 0, side, side], bandList=[1],
                          creationOptions=["TILED=YES"])
    file.SetMetadata({"SAR_Product_" + key: str(value) for key, value in keys.items()}, "SAR")


def reproject(ours, theirs, max_cpu_ratio=None):
    return Row(
        f"Reproject, {ours.lower()}, UTM to web Mercator | gdalwarp",
        f"render Reproject Raster=$DATA/utm.tif SpatialReference=3857 XCellsize=14 YCellsize=14 --resampling {ours} -o $OUT",
        f"{WARP} -t_srs EPSG:3857 -tr 14 14 -r {theirs} $DATA/utm.tif $OUT",
        max_cpu_ratio,
    )


rows = [
    reproject("Bilinear", "bilinear", max_cpu_ratio=1 / 1.5),
    reproject("Nearest", "near"),
    reproject("Cubic", "cubic"),
    Row(
        "Resample, average of 4 x 4 | gdalwarp",
        "render Resample Raster=$DATA/utm.tif ResamplingType=Average OutputCellsize=40 -o $OUT",
        f"{WARP} -tr 40 40 -r average $DATA/utm.tif $OUT",
    ),
    Row(
        "Geometric, camera over terrain, 2000 x 2000 | gdalwarp",
        "render Geometric Raster=$DATA/camera.tif DEM=$DATA/utm.tif XCellsize=6e-5 YCellsize=6e-5 -o $OUT",
        f"{WARP} -rpc -to RPC_DEM=$DATA/utm.tif -tr 6e-5 6e-5 -r bilinear $DATA/camera.tif $OUT",
    ),
    Row(
        "Geometric, radar image over terrain | gdalwarp, camera over terrain",
        "render Geometric Raster=$DATA/radar.tif 'GeodataXform=[{\"type\": \"SensorModelXform\"}]' DEM=$DATA/utm.tif "
        "XCellsize=6e-5 YCellsize=6e-5 -o $OUT",
        f"{WARP} -rpc -to RPC_DEM=$DATA/utm.tif -tr 6e-5 6e-5 -r bilinear $DATA/camera.tif $OUT",
    ),
]
