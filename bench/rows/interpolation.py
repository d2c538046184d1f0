import numpy as np
from common import Row, data
from osgeo import gdal

SIDE = 4000  # columns and rows of the result, cells of 10 m
EXTENT = f"-txe 500000 {500000 + 10 * SIDE} -tye 5000000 {5000000 - 10 * SIDE} -outsize {SIDE} {SIDE}"


@data("points.gpkg")
def points(path):
    """A million points, distributed over all cells."""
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


@data("stations.csv")
def stations(path):
    """A million points with names."""
    x, y, height = np.random.default_rng(6).random((3, 1_000_000))
    with open(path, "w", encoding="utf-8") as file:
        file.write("name,x,y,height\n")
        for i, place in enumerate(zip(500000 + 10 * SIDE * x, 5000000 - 10 * SIDE * y, 1000 * height)):
            file.write("Station %d,%.3f,%.3f,%.3f\n" % (i, *place))


@data("kilometres.tif")
def kilometres(path):
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIDE // 100, SIDE // 100, 1, gdal.GDT_Byte)
    file.SetGeoTransform([500000, 1000, 0, 5000000, 0, -1000])


CELL_MEANS = f"""import numpy, sys
x, y, height = numpy.loadtxt(sys.argv[1], delimiter=",", skiprows=1, usecols=(1, 2, 3), unpack=True)
cells = ((5000000 - y) // 1000 * {SIDE // 100} + (x - 500000) // 1000).astype(int)
(numpy.bincount(cells, height) / numpy.bincount(cells)).tofile(sys.argv[2])"""


def interpolate(what, ours, theirs):
    return Row(
        f"A million points, {what} | gdal_grid",
        "render InterpolateIrregularData PointFeatureClass=$DATA/points.gpkg ValueField=height"
        f" RasterInfo=$DATA/cells.tif {ours} -o $OUT",
        f"gdal_grid -q -zfield height -a {theirs} {EXTENT} -ot Float64 -co TILED=YES $DATA/points.gpkg $OUT",
        max_cpu_ratio=1.0,
    )


rows = [
    interpolate("linear", "InterpolationMethod=Linear", "linear"),
    interpolate("inverse distance", "InterpolationMethod=InverseDistance Radius=80", "invdistnn:radius=80"),
    Row(
        "Means of a million points in a text with names | numpy",
        "render InterpolateIrregularData PointFeatureClass=$DATA/stations.csv ValueField=height"
        " RasterInfo=$DATA/kilometres.tif InterpolationMethod=CellMean -o $OUT",
        f"/usr/bin/python3 -c '{CELL_MEANS}' $DATA/stations.csv $OUT",
        max_cpu_ratio=2,
        max_memory_ratio=2,
    ),
]
