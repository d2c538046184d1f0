import numpy as np
from common import Row, data
from osgeo import gdal, ogr

SIDE = 4000  # columns and rows of the result, cells of 10 m
EXTENT = f"-txe 500000 {500000 + 10 * SIDE} -tye 5000000 {5000000 - 10 * SIDE} -outsize {SIDE} {SIDE}"


@data("points.gpkg")
def points(path):
    """A million points over all cells."""
    random = np.random.default_rng(6)
    file = ogr.GetDriverByName("GPKG").CreateDataSource(str(path))
    layer = file.CreateLayer("points", geom_type=ogr.wkbPoint)
    layer.CreateField(ogr.FieldDefn("height", ogr.OFTReal))
    feature = ogr.Feature(layer.GetLayerDefn())
    file.StartTransaction()
    for x, y, height in random.random((1_000_000, 3)):
        feature.SetFID(-1)
        feature["height"] = 1000 * height
        feature.SetGeometry(ogr.CreateGeometryFromWkt(f"POINT({500000 + 10 * SIDE * x} {5000000 - 10 * SIDE * y})"))
        layer.CreateFeature(feature)
    file.CommitTransaction()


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
