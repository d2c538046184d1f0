#!/usr/bin/python3
"""Compares `render Clip` with gdal_rasterize and gdalwarp -cutline: holes, many vertices, references, and windows."""
import json
import os
import sys

import numpy as np
from osgeo import gdal, ogr, osr

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, vector_driver, write

ogr.UseExceptions()
COLUMNS, ROWS, CELL = 1013, 707, 30
PIXELS = np.random.default_rng(0).integers(1, 65535, (ROWS, COLUMNS), "u2")
RASTER = write("in.tif", PIXELS, placement=(500000, CELL, 0, 5200000, 0, -CELL))
ENDINGS = ("geojson", "gpkg", "shp")


def clip(*words):
    return render("Clip", "out.tif", f"Raster={RASTER}", *words)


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
    data = vector_driver(name.split(".")[1]).Create(f"{FOLDER}/{name}", 0, 0, 0)
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(epsg)
    layer = data.CreateLayer("areas", reference, ogr.wkbPolygon)
    for rings in areas:
        feature = ogr.Feature(layer.GetLayerDefn())
        feature.SetGeometry(ogr.CreateGeometryFromJson(json.dumps({"type": "Polygon", "coordinates": rings})))
        layer.CreateFeature(feature)
    return f"{FOLDER}/{name}"


def check_shapes():
    metres = dict(epsg=32633, centre=(515000, 5189000), size=(15500, 11000))
    degrees = dict(epsg=4326, centre=(15.2, 46.85), size=(0.2, 0.1))
    for vertices, ending in zip((5, 500, 5000), ENDINGS):
        for place in (metres, degrees):
            rings = star(np.random.default_rng(vertices), vertices, place["centre"], place["size"])
            path = write_areas(f"{vertices}-{place['epsg']}.{ending}", place["epsg"], [rings])
            cut = gdal.Warp("", RASTER, format="MEM", cutlineDSName=path, dstNodata=0).ReadAsArray() != 0
            values, valid = clip(f"ClippingGeometry={path}")
            # Edges that are curved in the other reference are approximated.
            assert (valid != cut).sum() <= (0 if place is metres else 3), (path, (valid != cut).sum())
            assert (values[valid] == PIXELS[valid]).all()
            if vertices == 5:
                text = json.dumps({"rings": rings, "spatialReference": {"wkid": place["epsg"]}})
                assert (clip(f"ClippingGeometry={text}", "ClippingType=Inside")[1] == ~valid).all()


def check_overlap():
    """Overlapping areas form one area, as in gdal_rasterize, which burns them one after the other."""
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
    """The area is the whole world except a hole. Most of it cannot be projected to the raster's reference."""
    hole = [[15.1, 46.8], [15.2, 46.95], [15.3, 46.75], [15.1, 46.8]]
    world = write_areas("world.gpkg", 4326, [[[[-180, -90], [-180, 90], [180, 90], [180, -90], [-180, -90]], hole]])
    inside = clip(f"ClippingGeometry={write_areas('hole.gpkg', 4326, [[hole]])}")[1]
    assert inside.any() and (clip(f"ClippingGeometry={world}")[1] == ~inside).all()


def check_open_ring():
    """The end of a ring may differ slightly from its beginning, or the last side may be missing."""
    ring = [[505000, 5185000], [515000, 5195000], [525000, 5185000], [505000, 5185000]]
    closed, almost_closed, open_ring = (
        write_areas(f"{name}.gpkg", 32633, [[points]]) for name, points in
        (("closed", ring), ("almost_closed", ring[:-1] + [[505000, 5185000.0000001]]), ("open", ring[:-1])))
    valid = clip(f"ClippingGeometry={closed}")[1]
    assert valid.any() and not valid.all()
    for path in (almost_closed, open_ring):
        assert (clip(f"ClippingGeometry={path}")[1] == valid).all(), path


def check_template():
    """A template finds the area in the file beside it."""
    write_areas("beside.gpkg", 32633, [[[[505000, 5185000], [515000, 5195000], [525000, 5185000], [505000, 5185000]]]])
    with open(f"{FOLDER}/cut.json", "w") as template:
        json.dump({"rasterFunction": "Clip",
                   "rasterFunctionArguments": {"Raster": "$A", "ClippingGeometry": "beside.gpkg"}}, template)
    valid = render(f"{FOLDER}/cut.json", "out.tif", f"A={RASTER}")[1]
    assert (valid == clip(f"ClippingGeometry={FOLDER}/beside.gpkg")[1]).all() and valid.any()


def check_without_reference():
    """A raster without a spatial reference gets that of the area."""
    ring = [[505000, 5185000], [515000, 5195000], [525000, 5185000], [505000, 5185000]]
    area = write_areas("known.gpkg", 32633, [[ring]])
    copy = gdal.Translate("", RASTER, format="MEM")
    copy.SetProjection("")
    gdal.Translate(f"{FOLDER}/unknown.tif", copy)
    assert not gdal.Open(f"{FOLDER}/unknown.tif").GetSpatialRef()
    assert (render("Clip", "out.tif", f"Raster={FOLDER}/unknown.tif", f"ClippingGeometry={area}")[1]
            == clip(f"ClippingGeometry={area}")[1]).all()


def check_poles():
    """A polar cap in degrees on a polar raster, and a circle around the pole on a raster of the whole world."""
    def carry(source, target, x, y):
        systems = []
        for epsg in (source, target):
            systems.append(osr.SpatialReference())
            systems[-1].ImportFromEPSG(epsg)
            systems[-1].SetAxisMappingStrategy(osr.OAMS_TRADITIONAL_GIS_ORDER)
        points = osr.CoordinateTransformation(*systems).TransformPoints(np.column_stack([x.ravel(), y.ravel()]))
        return np.array(points)[:, :2].T.reshape(2, *x.shape)

    y, x = np.mgrid[0:200, 0:200] + 0.5
    latitudes = carry(3031, 4326, -3e6 + x * 4e4, 4e6 - y * 4e4)[1]
    polar = write("polar.tif", np.ones((200, 200), "u1"), placement=(-3e6, 4e4, 0, 4e6, 0, -4e4), epsg=3031)
    cap = write_areas("cap.gpkg", 4326, [[[[-180, -90], [180, -90], [180, -65], [-180, -65], [-180, -90]]]])
    valid = render("Clip", "out.tif", f"Raster={polar}", f"ClippingGeometry={cap}")[1]
    assert (valid != (latitudes < -65)).sum() < 10

    y, x = np.mgrid[0:180, 0:360] + 0.5
    places = carry(4326, 3031, x - 180, 90 - y)
    world = write("whole.tif", np.ones((180, 360), "u1"), placement=(-180, 1, 0, 90, 0, -1), epsg=4326)
    angles = np.linspace(0, 2 * np.pi, 1000)[:-1]
    circle = write_areas("circle.gpkg", 3031,
                         [[np.column_stack([3e5 + 2e6 * np.cos(angles), 2e6 * np.sin(angles)]).tolist()]])
    valid = render("Clip", "out.tif", f"Raster={world}", f"ClippingGeometry={circle}")[1]
    assert (valid != (np.hypot(places[0] - 3e5, places[1]) < 2e6)).sum() < 10


def check_extent():
    """An extent in degrees: the output has the bounds of the projected extent, which is clipped like a polygon."""
    box = dict(xmin=15.05, ymin=46.8, xmax=15.25, ymax=46.93)
    text = json.dumps({**box, "spatialReference": {"wkid": 4326}})
    values, valid = clip(f"Extent={text}")
    bounds = gdal.Warp("", RASTER, format="MEM", outputBounds=list(box.values()), outputBoundsSRS="EPSG:4326", xRes=CELL,
                       yRes=CELL, targetAlignedPixels=True)
    assert abs(values.shape[0] - bounds.RasterYSize) <= 1 and abs(values.shape[1] - bounds.RasterXSize) <= 1 and valid.all()


def check_raster():
    """A raster with other cells in another reference. Each pixel belongs to the cell that contains its centre."""
    cells = np.random.default_rng(3).integers(0, 2, (300, 500), "u1") * 7
    # Cells with the value 0 are outside, although all cells are valid.
    mask = write("mask.tif", cells, cells == cells, (15.02, 0.0007, 0, 46.94, 0, -0.0006), 4326)
    near = gdal.Warp("", mask, format="MEM", dstSRS="EPSG:32633", width=COLUMNS, height=ROWS, errorThreshold=0,
                     outputBounds=[500000, 5200000 - ROWS * CELL, 500000 + COLUMNS * CELL, 5200000]).ReadAsArray() != 0
    _, valid = clip(f"ClippingRaster={mask}")
    assert near.mean() > 0.3 and (valid != near).mean() < 1e-4, (valid != near).sum()
    assert (clip(f"ClippingRaster={mask}", "ClippingType=Inside")[1] == ~valid).all()


check_shapes()
check_extent()
check_raster()
check_overlap()
check_far_away()
check_open_ring()
check_template()
check_without_reference()
check_poles()
