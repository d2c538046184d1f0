import json

import numpy as np
from common import COPY, Row, data, vector_driver
from osgeo import ogr


@data("coast.shp")
def rugged_area(path):
    angles = np.linspace(0, 2 * np.pi, 100000)
    radius = 30000 + sum(9000 / k * np.sin(k * angles + k * k) for k in 2 ** np.arange(1, 14))
    coast = ogr.Geometry(ogr.wkbLinearRing)
    for x, y in zip(540000 + radius * np.cos(angles), 4960000 + radius * np.sin(angles)):
        coast.AddPoint_2D(x, y)
    coast.CloseRings()
    area = ogr.Geometry(ogr.wkbPolygon)
    area.AddGeometry(coast)
    file = vector_driver(path.suffix[1:]).Create(str(path), 0, 0, 0)
    layer = file.CreateLayer("coast")
    feature = ogr.Feature(layer.GetLayerDefn())
    feature.SetGeometry(area)
    layer.CreateFeature(feature)


def sums(length):
    """A template that adds a constant to its input this number of times."""
    chain = "$Input"
    for _ in range(length):
        chain = {"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": chain, "Raster2": 2}}
    return json.dumps(chain)


@data("one-sum.json")
def one_sum(path):
    path.write_text(sums(1))


@data("five-sums.json")
def five_sums(path):
    path.write_text(sums(5))


rows = [
    Row(
        "Arithmetic, a raster and a number | cp",
        "render Arithmetic Raster=$DATA/a.tif Raster2=2 --type F32 -o $OUT",
        "cp $DATA/a.tif $OUT",
        max_wall_ratio=3,
    ),
    Row("Arithmetic, two rasters | copying one", "render Arithmetic Raster=$DATA/a.tif Raster2=$DATA/b.tif -o $OUT", COPY),
    Row(
        "Arithmetic, a chain of five | one",
        "render $DATA/five-sums.json Input=$DATA/a.tif --type F32 -o $OUT",
        "render $DATA/one-sum.json Input=$DATA/a.tif --type F32 -o $OUT",
        max_cpu_ratio=1.3,
    ),
    Row(
        "Clip, 100000 vertices | gdalwarp -cutline",
        "render Clip Raster=$DATA/a.tif ClippingGeometry=$DATA/coast.shp -o $OUT",
        "gdalwarp -q -multi -wo NUM_THREADS=ALL_CPUS -dstnodata 0 -co TILED=YES -cutline $DATA/coast.shp $DATA/a.tif $OUT",
    ),
]
