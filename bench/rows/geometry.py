from common import SIZE, Row, data, need
from osgeo import gdal

WARP = "gdalwarp -q -overwrite -co TILED=YES -multi -wo NUM_THREADS=ALL_CPUS"


@data("utm.tif")
def placed_elevation(path):
    gdal.Translate(str(path), str(need("a.tif")), outputSRS="EPSG:32633", creationOptions=["TILED=YES"])


@data("camera.tif")
def photograph(path):
    """An oblique view of the middle of utm.tif, which serves as its terrain."""

    def terms(*first):
        return " ".join(map(str, [*first, *[0] * (20 - len(first))]))

    side = SIZE // 4
    file = gdal.Translate(str(path), str(need("image.tif")), srcWin=[0, 0, side, side], bandList=[1],
                          creationOptions=["TILED=YES"])
    half = str(side // 2)
    file.SetMetadata(
        dict(LINE_OFF=half, SAMP_OFF=half, LAT_OFF="44.8", LONG_OFF="15.5", HEIGHT_OFF="800", LINE_SCALE=half,
             SAMP_SCALE=half, LAT_SCALE="0.05", LONG_SCALE="0.07", HEIGHT_SCALE="500",
             LINE_NUM_COEFF=terms(0, 0.1, -1, 0.02), LINE_DEN_COEFF=terms(1, 0.001),
             SAMP_NUM_COEFF=terms(0, 1, 0.1, 0.03), SAMP_DEN_COEFF=terms(1, 0, 0.002)), "RPC")


def reproject(ours, theirs, target=None):
    return Row(
        f"Reproject, {ours.lower()}, UTM to web Mercator | gdalwarp",
        f"render Reproject Raster=$DATA/utm.tif SpatialReference=3857 XCellsize=14 YCellsize=14 --resampling {ours} -o $OUT",
        f"{WARP} -t_srs EPSG:3857 -tr 14 14 -r {theirs} $DATA/utm.tif $OUT",
        target,
    )


rows = [
    reproject("Bilinear", "bilinear", target=1 / 1.5),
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
]
