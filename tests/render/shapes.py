#!/usr/bin/python3
"""Compares rasterized polygons with gdal_rasterize, and Downsample with scipy, and tests P2V's features in various
formats."""
import json
import os
import pathlib
import shlex
import subprocess
import sys

import numpy as np
from osgeo import gdal, ogr
from scipy import ndimage

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

ogr.UseExceptions()
LEFT, TOP, CELL = 500000, 5200000, 10


def write_polygons(name, rings_of_polygons, epsg=32633):
    features = [
        {"type": "Feature", "properties": {"class": i + 1}, "geometry": {"type": "Polygon", "coordinates": rings}}
        for i, rings in enumerate(rings_of_polygons)
    ]
    crs = {"type": "name", "properties": {"name": f"EPSG:{epsg}"}}
    with open(f"{FOLDER}/{name}", "w") as file:
        json.dump({"type": "FeatureCollection", "crs": crs, "features": features}, file)
    return f"{FOLDER}/{name}"


def check_shapes_without_reference():
    """Shapes without a reference have the raster's. If degrees miss a raster in metres, the user gets the reason, and
    no file."""
    degrees = write_polygons("placed.geojson", [[[[14, 46], [16, 46], [16, 48], [14, 48], [14, 46]]]], 4326)
    gdal.VectorTranslate(f"{FOLDER}/lost.shp", degrees)
    os.remove(f"{FOLDER}/lost.prj")
    cells = write("cells.tif", np.ones((6, 11), "u1"))
    for words in (["Clip", "ClippingGeometry="], ["RasterizeFeatureClass", "FeatureClass="]):
        for shapes, isLost in ((degrees, False), (f"{FOLDER}/lost.shp", True)):
            done = subprocess.run([sys.argv[1], words[0], words[1] + shapes, f"Raster={cells}", "-o",
                                   f"{FOLDER}/cut.tif"], capture_output=True, text=True)
            assert done.returncode == isLost and ("no spatial reference" in done.stderr) == isLost, done.stderr


def check_lines_in_place_of_areas():
    """A shoreline that is stored as a line has no inside."""
    cells = write("cells.tif", np.ones((3, 4), "u1"))
    ring = [[LEFT, TOP], [LEFT + 20, TOP], [LEFT + 20, TOP - 20], [LEFT, TOP - 20], [LEFT, TOP]]
    line, area = f"{FOLDER}/line.gpkg", write_polygons("area.geojson", [[ring]])
    gdal.VectorTranslate(line, area, geometryType="LINESTRING")
    subprocess.run(["gdaltindex", f"{FOLDER}/index.gpkg", cells], check=True, capture_output=True)
    with open(f"{FOLDER}/points.csv", "w") as file:
        file.write("x,y,v\n" + "".join(f"{x},{y},1\n" for x, y in ring[:4]))
    for function, argument, *words in [
        ("Clip", "ClippingGeometry", f"Raster={cells}"),
        ("Clip", "ClippingGeometry", f"Raster={cells}", "ComputeExtent=true"),
        ("MergeRasters", "Footprints", f'Rasters=["{cells}"]'),
        ("Remap", "Geometries", f"Raster={cells}", "InputRanges=0,9", "OutputValues=5"),
        ("Mosaic", "Boundary", f"Catalog={FOLDER}/index.gpkg"),
        ("InterpolateIrregularData", "MaskFC", f"PointFeatureClass={FOLDER}/points.csv", "ValueField=v", f"RasterInfo={cells}"),
    ]:
        for shapes in (area, line):
            done = subprocess.run([sys.argv[1], function, *words, f"{argument}={shapes}", "-o", f"{FOLDER}/cut.tif"],
                                  capture_output=True, text=True)
            isRefused = done.returncode != 0 and "only lines or points" in done.stderr and argument in done.stderr
            assert isRefused if shapes == line else done.returncode == 0, (function, done.stderr)
    # The areas also place the points, which have no spatial reference.
    subprocess.run([sys.argv[1], "InterpolateIrregularData", f"PointFeatureClass={FOLDER}/points.csv", "ValueField=v",
                    f"MaskFC={area}", "-o", f"{FOLDER}/cut.tif"], check=True)
    assert gdal.Open(f"{FOLDER}/cut.tif").GetSpatialRef().IsSame(gdal.Open(cells).GetSpatialRef())
    # The error contains the command that converts the lines to areas. Points among areas cause a warning.
    clip = [sys.argv[1], "Clip", f"Raster={cells}", "-o", f"{FOLDER}/cut.tif"]
    with open(area) as file:
        lines = json.load(file)
    lines["features"][0]["geometry"] = {"type": "LineString", "coordinates": [[LEFT, TOP - 15], [LEFT + 40, TOP - 15]]}
    with open(f"{FOLDER}/open.geojson", "w") as file:
        json.dump(lines, file)
    # `count` is the number of cells inside the areas.
    for shape, before, count in (line, "are needed: ", 4), (f"{FOLDER}/open.geojson", "around them: ", 12):
        message = subprocess.run([*clip, f"ClippingGeometry={shape}"], capture_output=True, text=True).stderr
        subprocess.run(shlex.split(message.split(before)[1]), cwd=FOLDER, check=True)
        subprocess.run([*clip, f"ClippingGeometry={FOLDER}/areas.gpkg"], check=True)
        cut = gdal.Open(f"{FOLDER}/cut.tif")  # a band lives as long as its dataset
        assert np.count_nonzero(cut.GetRasterBand(1).GetMaskBand().ReadAsArray()) == count, shape
        os.remove(f"{FOLDER}/areas.gpkg")
    subprocess.run(["ogr2ogr", "-append", "-nln", "both", f"{FOLDER}/both.gpkg", area, "-nlt", "GEOMETRY"], check=True)
    subprocess.run(["ogr2ogr", "-append", "-nln", "both", f"{FOLDER}/both.gpkg", line], check=True)
    done = subprocess.run([*clip, f"ClippingGeometry={FOLDER}/both.gpkg"], capture_output=True, text=True, check=True)
    assert "1 of 2 shapes" in done.stderr, done.stderr


def check_polygons():
    random = np.random.default_rng(0)
    cells = write("cells.tif", np.zeros((600, 1100), "u1"))

    def ring(centre, size):
        points = centre + size * random.uniform(0.5, 1, 9) * np.exp(2j * np.pi * np.arange(9) / 9)
        return [[point.real, point.imag] for point in [*points, points[0]]]

    centres = LEFT + 11000 * random.random(200) + 1j * (TOP - 6000 * random.random(200))
    metres = write_polygons("metres.geojson", [[ring(centre, 600), ring(centre, 200)] for centre in centres])
    gdal.VectorTranslate(f"{FOLDER}/degrees.gpkg", metres, dstSRS="EPSG:4326", segmentizeMaxDist=10)
    expected = gdal.Rasterize("", metres, format="MEM", attribute="class", outputType=gdal.GDT_Int32, where="class > 9",
                              outputBounds=[LEFT, TOP - 6000, LEFT + 11000, TOP], xRes=CELL, yRes=CELL).ReadAsArray()
    for features in (metres, f"{FOLDER}/degrees.gpkg"):
        values, valid = render("RasterizeFeatureClass", "burned.tif", f"Raster={cells}", f"FeatureClass={features}",
                               "ClassIndexField=class", "QueryFilter=class > 9")
        assert (values * valid == expected).all(), features

    # Edges are straight in the reference of the shapes, and curved on the map.
    corners = np.array([[-105, 27], [-88, 27], [-88, 42], [-105, 42], [-105, 27]])
    many = [list(a + (b - a) * t) for a, b in zip(corners, corners[1:]) for t in np.linspace(0, 1, 2000)]
    wide, dense = (write_polygons(f"{name}.geojson", [[ring]], 4326)
                   for name, ring in [("wide", corners.tolist()), ("dense", many)])
    gdal.VectorTranslate(f"{FOLDER}/moved.gpkg", dense, dstSRS="EPSG:5070")
    expected = gdal.Rasterize("", f"{FOLDER}/moved.gpkg", format="MEM", burnValues=[1], outputType=gdal.GDT_Byte,
                              outputBounds=[-1200000, 1000000, 1200000, 2800000], xRes=6000, yRes=6000).ReadAsArray()
    plate = write("plate.tif", np.ones((300, 400), "u1"), placement=(-1200000, 6000, 0, 2800000, 0, -6000), epsg=5070)
    for words in (["RasterizeFeatureClass", "burned.tif", f"FeatureClass={wide}"],
                  ["Clip", "clipped.tif", f"ClippingGeometry={wide}"]):
        assert (render(*words, f"Raster={plate}")[1] == expected).all(), words

    # One polygon ends at 180 degrees, and the other begins at -180. On a polar map, this line runs through a column of
    # cells.
    polar = write("polar.tif", np.ones((81, 81), "u1"), placement=(-4050000, 100000, 0, 4050000, 0, -100000), epsg=3995)
    halves = write_polygons("halves.geojson", [[[[west, 60], [west + 20, 60], [west + 20, 75], [west, 75], [west, 60]]]
                                               for west in (160, -180)], 4326)
    for words in ("RasterizeFeatureClass", f"FeatureClass={halves}"), ("Clip", f"ClippingGeometry={halves}"):
        assert render(words[0], "halves.tif", f"Raster={polar}", words[1])[1][8:22, 40].all(), words

    square = [[LEFT, TOP], [LEFT + 20, TOP], [LEFT + 20, TOP - 20], [LEFT, TOP - 20]]
    gap = write_polygons("open.geojson", [[square + square[:1]], [square]])
    values, valid = render("RasterizeFeatureClass", "burned.tif", f"Raster={cells}", f"FeatureClass={gap}",
                           "ClassIndexField=class")
    assert list(values[valid]) == [1] * 4, "an open ring is left out"

    for method, warns in (("Largest", True), ("Last", False)):
        done = run("RasterizeFeatureClass", f"Raster={cells}", f"FeatureClass={metres}", f"ResolveOverlapMethod={method}",
                   "-o", f"{FOLDER}/first.tif")
        assert done.returncode == 0 and ("the last polygon stays" in done.stderr) == warns, done.stderr


def smooth(values, valid, factor, axis):
    """Returns weighted means of the valid values along an axis, and where there were any."""
    sigma = factor / 4
    radius = int(np.sqrt(-2 * np.log(0.05)) * sigma)
    weights = np.exp(-np.arange(-radius, radius + 1) ** 2 / (2 * sigma**2))
    sums, found = (ndimage.convolve1d(a, weights, axis, mode="constant") for a in (values * valid, valid * 1.0))
    return sums / np.maximum(found, 1e-300), found > 0


def check_downsample():
    """The input is large enough to be read in several strips."""
    random = np.random.default_rng(1)
    values, valid = random.random((1000, 1200)) * 1000, random.random((1000, 1200)) > 0.05
    fine = write("fine.tif", values, valid)
    for columns, rows in [(480, 450), (171, 31)]:
        across, down = 1200 / columns, 1000 / rows
        smoothed, _ = smooth(*smooth(values, valid, down, 0), across, 1)
        y, x = np.meshgrid((np.arange(rows) + 0.5) * down, (np.arange(columns) + 0.5) * across, indexing="ij")
        sums, found = (ndimage.map_coordinates(a, [y - 0.5, x - 0.5], order=1) for a in (smoothed * valid, valid * 1.0))
        got, got_valid = render("Downsample", "coarse.tif", f"Raster={fine}", "--size", str(columns), str(rows))
        assert (got_valid == valid[(y + 1e-6).astype(int), (x + 1e-6).astype(int)]).all()
        assert np.allclose(got[got_valid], sums[got_valid] / found[got_valid], rtol=1e-9, atol=0)


def run(*words):
    return subprocess.run([sys.argv[1], *words], capture_output=True, text=True)


def features_of(function, out, *words):
    """Returns the value, the centre and the area of the feature for each PIXELID."""
    done = run(function, *words, "-o", f"{FOLDER}/{out}")
    assert done.returncode == 0, done.stderr
    file = ogr.Open(f"{FOLDER}/{out}")
    layer = file.GetLayer(0)
    assert out.endswith("csv") or layer.GetSpatialRef().GetAuthorityCode(None) == "32633"
    return sorted(
        (int(f["PIXELID"]), float(f["VALUE"]), *f.geometry().Centroid().GetPoint_2D(), f.geometry().Buffer(0).Area())
        for f in layer
    )


def check_features():
    """The raster is wider than a tile."""
    random = np.random.default_rng(2)
    values, valid = random.integers(-99, 99, (3, 600), "i2"), random.random((3, 600)) > 0.8
    raster = f"Raster={write('pixels.tif', values, valid)}"

    def expected(area, where=valid):
        return [(r * 600 + c, values[r, c], LEFT + (c + 0.5) * CELL, TOP - (r + 0.5) * CELL, area)
                for r, c in np.argwhere(where)]

    for extension in ("gpkg", "shp", "geojson", "fgb", "csv"):
        assert features_of("P2V", f"out.{extension}", raster, "GeometryType=Polygon") == expected(100), extension
    for extension in ("xlsx", "ods"):  # these formats have no geometries, only texts
        assert run("P2V", raster, "GeometryType=Polygon", "-o", f"{FOLDER}/out.{extension}").returncode == 0
        file = ogr.Open(f"{FOLDER}/out.{extension}")
        texts = [f.GetFieldAsString("Shape") for f in file.GetLayer(0)]
        assert len(texts) == valid.sum() and ogr.CreateGeometryFromWkt(texts[0]).Area() == 100, texts[:2]
    window = np.zeros_like(valid)
    window[1:2, 500:560] = True
    assert features_of("P2V", "out.shp", raster, "GeometryType=Polygon", "--window", "500", "1", "60", "1") == expected(
        100, valid & window)
    with open(f"{FOLDER}/points.json", "w") as file:
        json.dump({"rasterFunction": "P2V", "rasterFunctionArguments": {"Raster": "$$"}}, file)
    assert features_of(f"{FOLDER}/points.json", "out.gpkg", raster) == expected(0)
    assert (render("P2V", "out.tif", raster)[1] == valid).all()

    with open(f"{FOLDER}/out.gpkg", "rb") as file:
        before = file.read()
    os.truncate(write("cut.tif", np.ones((600, 600), "f4")), 3000)
    assert run("P2V", f"Raster={FOLDER}/cut.tif", "-o", f"{FOLDER}/out.gpkg").returncode == 1
    with open(f"{FOLDER}/out.gpkg", "rb") as file:
        assert file.read() == before, "a failure leaves the earlier file"
    assert not [name for name in os.listdir(FOLDER) if name.startswith(".")]


def check_that_no_file_is_lost():
    folder = f"{FOLDER}/kept"
    os.makedirs(f"{folder}/mine.gdb")
    cells = write("kept/cells.tif", np.ones((3, 4), "u1"))
    elsewhere = write("kept/elsewhere.tif", np.ones((3, 4), "u1"), epsg=32634)
    square = [[LEFT, TOP], [LEFT + 20, TOP], [LEFT + 20, TOP - 20], [LEFT, TOP - 20], [LEFT, TOP]]
    areas = write_polygons("kept/areas.geojson", [[square]])
    gdal.Translate(f"{folder}/raw.bil", cells, format="EHdr")
    for name, layer in [("areas.shp", "areas"), ("one.gpkg", "a"), ("two.gpkg", "a")]:
        gdal.VectorTranslate(f"{folder}/{name}", areas, layerName=layer)
    gdal.VectorTranslate(f"{folder}/two.gpkg", areas, layerName="b", accessMode="update")
    burn = {"rasterFunction": "RasterizeFeatureClass", "rasterFunctionArguments": {"Raster": "$$", "FeatureClass": areas}}
    for name in ("chain.json", "mine.gdb/notes.json"):
        with open(f"{folder}/{name}", "w") as file:
            json.dump({"rasterFunction": "P2V", "rasterFunctionArguments": {"Raster": burn}}, file)

    def contents():
        return {path: path.read_bytes() for path in pathlib.Path(folder).rglob("*") if path.is_file()}

    before = contents()
    for function, out, reason, *words in [
        ("P2V", "mine.gdb", "is a folder", f"Raster={cells}"),
        ("P2V", "two.gpkg", "several layers", f"Raster={cells}"),
        ("P2V", "raw.shp", "raw.prj, which may belong to other data", f"Raster={elsewhere}"),
        ("P2V", "raw.csv", "raw.prj, which may belong to other data", f"Raster={elsewhere}"),
        (f"{folder}/chain.json", "chain.json", "reads this file", f"Raster={cells}"),
        (f"{folder}/chain.json", "areas.geojson", "reads this file", f"Raster={cells}"),
        ("RasterizeFeatureClass", "one.gpkg", "reads this file", f"Raster={cells}", f"FeatureClass={folder}/one.gpkg/a"),
    ]:
        done = run(function, *words, "-o", f"{folder}/{out}")
        assert done.returncode == 1 and reason in done.stderr, (out, done.stderr)
        assert contents() == before, out
    for _ in range(2):
        features_of("P2V", "kept/areas.csv", f"Raster={cells}")
    assert before.items() <= contents().items(), "areas.prj belongs to areas.shp"


check_shapes_without_reference()
check_lines_in_place_of_areas()
check_polygons()
check_downsample()
check_features()
check_that_no_file_is_lost()
