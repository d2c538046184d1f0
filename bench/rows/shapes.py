import numpy as np
from common import SIZE, TRANSLATE, Row, data
from osgeo import ogr


@data("polygons.gpkg")
def polygons(path):
    """100,000 polygons with twelve vertices, about 30 cells wide, which cover two thirds of a.tif."""
    random = np.random.default_rng(4)
    file = ogr.GetDriverByName("GPKG").CreateDataSource(str(path))
    layer = file.CreateLayer("polygons", geom_type=ogr.wkbPolygon)
    layer.CreateField(ogr.FieldDefn("class", ogr.OFTInteger))
    directions = np.exp(2j * np.pi * np.arange(12) / 12)
    file.StartTransaction()
    for _ in range(100_000):
        centre = complex(500000 + 10 * SIZE * random.random(), 5000000 - 10 * SIZE * random.random())
        ring = centre + directions * random.uniform(100, 200, 12)
        vertices = ",".join(f"{point.real} {point.imag}" for point in [*ring, ring[0]])
        feature = ogr.Feature(layer.GetLayerDefn())
        feature["class"] = int(random.integers(1, 1000))
        feature.SetGeometry(ogr.CreateGeometryFromWkt(f"POLYGON(({vertices}))"))
        layer.CreateFeature(feature)
    file.CommitTransaction()


def downsample(size):
    return Row(
        f"Downsample, to {size} x {size} | gdal_translate -r cubicspline",
        f"render Downsample Raster=$DATA/b.tif --size {size} {size} -o $OUT",
        f"{TRANSLATE} -r cubicspline -outsize {size} {size} $DATA/b.tif $OUT",
    )


rows = [
    Row(
        "Rasterize 100,000 polygons | gdal_rasterize",
        "render RasterizeFeatureClass Raster=$DATA/a.tif FeatureClass=$DATA/polygons.gpkg ClassIndexField=class -o $OUT",
        "gdal_rasterize -q -a class -ot Int32 -a_nodata 0 -co TILED=YES -te 500000 4920000 580000 5000000 -tr 10 10"
        " $DATA/polygons.gpkg $OUT",
        max_cpu_ratio=1.0,
    ),
    downsample(3200),
    downsample(200),
    downsample(2),  # one block covers the whole input, which needs much memory
    Row(
        "Footprint | gdal_calc",
        "render Footprint Raster=$DATA/a.tif IncludedRanges=600,900 -o $OUT",
        'gdal_calc.py --quiet -A $DATA/a.tif --calc "(A>=600)&(A<=900)" --type Byte --co TILED=YES --outfile $OUT',
    ),
]
