"""Catalogs of overlapping rasters."""
import subprocess

import numpy as np
from common import SIZE, TRANSLATE, Row, data
from osgeo import gdal, ogr, osr

ACROSS = 20  # tiles in each direction
OVERLAP = 50  # pixels on each side


@data("tiles.gpkg")
def overlapping_tiles(path):
    """SIZE x SIZE cells in ACROSS x ACROSS overlapping tiles, with an index beside them."""
    folder = path.parent / "tiles"
    folder.mkdir()
    random = np.random.default_rng(3)
    step = SIZE // ACROSS
    for row in range(ACROSS):
        for column in range(ACROSS):
            left, top = max(column * step - OVERLAP, 0), max(row * step - OVERLAP, 0)
            width, height = (min((n + 1) * step + OVERLAP, SIZE) - start for n, start in ((column, left), (row, top)))
            name = str(folder / f"{row:02}-{column:02}.tif")
            file = gdal.GetDriverByName("GTiff").Create(name, width, height, 1, gdal.GDT_Byte, ["TILED=YES"])
            file.SetGeoTransform([500000 + 10 * left, 10, 0, 5000000 - 10 * top, 0, -10])
            file.SetProjection("EPSG:32633")
            file.WriteArray(random.integers(1, 255, (height, width), "u1"))
            file = None
    names = sorted(f"tiles/{file.name}" for file in folder.iterdir())
    subprocess.run(["gdaltindex", "-t_srs", "EPSG:32633", path.name, *names], cwd=path.parent, check=True, capture_output=True)


@data("list")
def small_tiles(folder):
    """10 000 tiles of 100 x 100 cells, side by side."""
    folder.mkdir()
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(32633)
    random = np.random.default_rng(4)
    for row in range(100):
        for column in range(100):
            name = str(folder / f"{row:02}-{column:02}.tif")
            file = gdal.GetDriverByName("GTiff").Create(name, 100, 100, 1, gdal.GDT_Byte)
            file.SetGeoTransform([500000 + 1000 * column, 10, 0, 5000000 - 1000 * row, 0, -10])
            file.SetSpatialRef(reference)
            file.WriteArray(random.integers(1, 255, (100, 100), "u1"))


def write_catalog(path, side):
    """A catalog of side x side items of 64 cells. Only those near the upper left corner have files."""
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(32633)
    folder = path.with_suffix("")
    folder.mkdir()
    file = ogr.GetDriverByName("GPKG").CreateDataSource(str(path))
    layer = file.CreateLayer("items", reference, ogr.wkbPolygon)
    layer.CreateField(ogr.FieldDefn("location", ogr.OFTString))
    layer.StartTransaction()
    for row in range(side):
        for column in range(side):
            left, top = 500000 + 560 * column, 5000000 - 560 * row
            name = f"{folder.name}/{row}-{column}.tif"
            if row < 10 and column < 10:
                tile = gdal.GetDriverByName("GTiff").Create(str(path.parent / name), 64, 64, 1, gdal.GDT_Byte)
                tile.SetGeoTransform([left, 10, 0, top, 0, -10])
                tile.SetSpatialRef(reference)
                tile.GetRasterBand(1).Fill(1 + (row + column) % 255)
            item = ogr.Feature(layer.GetLayerDefn())
            item["location"] = name
            right, bottom = left + 640, top - 640
            corners = ((left, top), (right, top), (right, bottom), (left, bottom), (left, top))
            item.SetGeometry(ogr.CreateGeometryFromWkt(f"POLYGON(({','.join(f'{x} {y}' for x, y in corners)}))"))
            layer.CreateFeature(item)
    layer.CommitTransaction()


@data("items-100.gpkg")
def small_catalog(path):
    write_catalog(path, 10)


@data("items-100000.gpkg")
def large_catalog(path):
    write_catalog(path, 317)


BLOCK = "--window 200 200 256 256 -o $OUT"

rows = [
    Row(
        "400 overlapping tiles as one raster | gdalbuildvrt with gdal_translate",
        "render Mosaic Catalog=$DATA/tiles.gpkg -o $OUT",
        f"gdalbuildvrt -q $OUT.vrt $DATA/tiles/*.tif && {TRANSLATE} $OUT.vrt $OUT",
        max_cpu_ratio=0.4,
    ),
    Row(
        "A block from a catalog of 100 000 items | from one of 100",
        f"render Mosaic Catalog=$DATA/items-100000.gpkg {BLOCK}",
        f"render Mosaic Catalog=$DATA/items-100.gpkg {BLOCK}",
        max_cpu_ratio=2,
    ),
    Row(
        "A list of 10 000 tiles | gdalbuildvrt with gdal_translate",
        "render MergeRasters Rasters=\"$DATA/list/*.tif\" -o $OUT",
        f"gdalbuildvrt -q $OUT.vrt $DATA/list/*.tif && {TRANSLATE} $OUT.vrt $OUT",
        max_wall_ratio=0.5,
    ),
]
