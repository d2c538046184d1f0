#!/usr/bin/python3
"""Compares `render Clip` with gdal_rasterize and gdalwarp -cutline: holes, many vertices, other references, any split."""
import json
import subprocess
import sys
import tempfile

import numpy as np
from osgeo import gdal, ogr, osr

gdal.UseExceptions()
ogr.UseExceptions()
RENDER = sys.argv[1]
FOLDER = tempfile.mkdtemp()
COLUMNS, ROWS, CELL = 1013, 707, 30
DRIVERS = {"geojson": "GeoJSON", "gpkg": "GPKG", "shp": "ESRI Shapefile"}


def reference(epsg):
    system = osr.SpatialReference()
    system.ImportFromEPSG(epsg)
    system.SetAxisMappingStrategy(osr.OAMS_TRADITIONAL_GIS_ORDER)
    return system


def write_raster():
    data = gdal.GetDriverByName("GTiff").Create(f"{FOLDER}/in.tif", COLUMNS, ROWS, 1, gdal.GDT_UInt16, ["TILED=YES"])
    data.SetGeoTransform([500000, CELL, 0, 5200000, 0, -CELL])
    data.SetSpatialRef(reference(32633))
    data.GetRasterBand(1).WriteArray(np.random.default_rng(0).integers(1, 65535, (ROWS, COLUMNS), "u2"))
    return data.ReadAsArray()


def star(random, vertices, centre, size):
    """A spiky ring around a smaller one."""
    angles = np.linspace(0, 2 * np.pi, vertices, endpoint=False)
    rings = []
    for scale in (1, 0.4):
        radius = scale * (0.5 + 0.5 * random.random(vertices))
        ring = np.column_stack([centre[0] + size[0] * radius * np.cos(angles),
                                centre[1] + size[1] * radius * np.sin(angles)]).tolist()
        rings.append(ring + ring[:1])
    return rings


def write_areas(name, epsg, areas):
    driver = ogr.GetDriverByName(DRIVERS[name.split(".")[1]])
    data = driver.CreateDataSource(f"{FOLDER}/{name}")
    layer = data.CreateLayer("areas", reference(epsg), ogr.wkbPolygon)
    for rings in areas:
        feature = ogr.Feature(layer.GetLayerDefn())
        feature.SetGeometry(ogr.CreateGeometryFromJson(json.dumps({"type": "Polygon", "coordinates": rings})))
        layer.CreateFeature(feature)
    return f"{FOLDER}/{name}"


def clip(*words):
    done = subprocess.run([RENDER, "Clip", f"Raster={FOLDER}/in.tif", *words, "-o", f"{FOLDER}/out.tif"],
                          capture_output=True, text=True)
    assert done.returncode == 0, done.stderr
    data = gdal.Open(f"{FOLDER}/out.tif")
    band = data.GetRasterBand(1)
    return band.ReadAsArray(), band.GetMaskBand().ReadAsArray() != 0


def check_shapes(pixels):
    metres = dict(epsg=32633, centre=(515000, 5189000), size=(15500, 11000))
    degrees = dict(epsg=4326, centre=(15.2, 46.85), size=(0.2, 0.1))
    for vertices, ending in zip((5, 500, 5000), DRIVERS):
        for place in (metres, degrees):
            rings = star(np.random.default_rng(vertices), vertices, place["centre"], place["size"])
            path = write_areas(f"{vertices}-{place['epsg']}.{ending}", place["epsg"], [rings])
            cut = gdal.Warp("", f"{FOLDER}/in.tif", format="MEM", cutlineDSName=path, dstNodata=0).ReadAsArray() != 0
            values, valid = clip(f"ClippingGeometry={path}")
            # Edges that bend between references are followed closely, not exactly.
            assert (valid != cut).sum() <= (0 if place is metres else 3), (path, (valid != cut).sum())
            assert (values[valid] == pixels[valid]).all()
            if vertices == 5:
                text = json.dumps({"rings": rings, "spatialReference": {"wkid": place["epsg"]}})
                assert (clip(f"ClippingGeometry={text}", "ClippingType=2")[1] == ~valid).all()


def check_overlap():
    """Areas that overlap are one; gdal_rasterize burns them one after the other."""
    random = np.random.default_rng(7)
    areas = [star(random, 30, (505000 + 4000 * i, 5190000), (9000, 9000)) for i in range(6)]
    path = write_areas("overlap.gpkg", 32633, areas)
    burnt = gdal.Rasterize("", path, format="MEM", width=COLUMNS, height=ROWS, burnValues=[1], outputType=gdal.GDT_Byte,
                           outputBounds=[500000, 5200000 - ROWS * CELL, 500000 + COLUMNS * CELL, 5200000]).ReadAsArray()
    whole = clip(f"ClippingGeometry={path}/areas", "--threads", "1")[1]
    assert (whole == (burnt != 0)).all()
    assert (clip(f"ClippingGeometry={path}", "--threads", "8")[1] == whole).all()
    part = clip(f"ClippingGeometry={path}", "--window", "101", "13", "377", "521")[1]
    assert (part == whole[13:534, 101:478]).all()


def check_far_away():
    """The whole world but a hole: most of it has no place in the raster's projection."""
    hole = [[15.1, 46.8], [15.2, 46.95], [15.3, 46.75], [15.1, 46.8]]
    world = write_areas("world.gpkg", 4326, [[[[-180, -90], [-180, 90], [180, 90], [180, -90], [-180, -90]], hole]])
    inside = clip(f"ClippingGeometry={write_areas('hole.gpkg', 4326, [[hole]])}")[1]
    assert inside.any() and (clip(f"ClippingGeometry={world}")[1] == ~inside).all()


raster = write_raster()
check_shapes(raster)
check_overlap()
check_far_away()
subprocess.run(["rm", "-r", FOLDER], check=True)
