import numpy as np
from common import Row, data
from osgeo import gdal

SIDE = 4000  # columns and rows of the result, cells of 10 m
EXTENT = f"-txe 500000 {500000 + 10 * SIDE} -tye 5000000 {5000000 - 10 * SIDE} -outsize {SIDE} {SIDE}"


@data("points.gpkg")
def points(path):
    """A million points over all cells."""
    x, y, height = np.random.default_rng(6).random((3, 1_000_000))
    table = path.with_suffix(".csv")
    np.savetxt(table, np.c_[500000 + 10 * SIDE * x, 5000000 - 10 * SIDE * y, 1000 * height], "%.3f", ",",
               header="x,y,height", comments="")
    columns = ["X_POSSIBLE_NAMES=x", "Y_POSSIBLE_NAMES=y", "AUTODETECT_TYPE=YES"]
    source = gdal.OpenEx(str(table), gdal.OF_VECTOR, open_options=columns)
    gdal.VectorTranslate(str(path), source, layerName="points", selectFields=["height"],
                         layerCreationOptions=["SPATIAL_INDEX=NO"])
    table.unlink()


@data("cells.tif")
def cells(path):
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIDE, SIDE, 1, gdal.GDT_Byte, ["SPARSE_OK=TRUE"])
    file.SetGeoTransform([500000, 10, 0, 5000000, 0, -10])


def interpolate(what, ours, theirs):
    return Row(
        f"A million points, {what} | gdal_grid",
        "render InterpolateIrregularData PointFeatureClass=$DATA/points.gpkg ValueField=height"
        f" RasterInfo=$DATA/cells.tif {ours} -o $OUT",
        f"gdal_grid -q -zfield height -a {theirs} {EXTENT} -ot Float64 -co TILED=YES $DATA/points.gpkg $OUT",
        target=1.0,
    )


rows = [
    interpolate("linear", "InterpolationMethod=Linear", "linear"),
    interpolate("inverse distance", "InterpolationMethod=InverseDistance Radius=80", "invdistnn:radius=80"),
]
