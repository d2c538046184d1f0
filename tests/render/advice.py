#!/usr/bin/python3
"""Warnings appear if a result is likely wrong, not if the same function is used well. Their advice works as typed."""
import json
import os
import re
import subprocess
import sys

import netCDF4
import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, write

LEFT, TOP, CELL = 500000, 5200000, 10
os.chdir(FOLDER)
os.environ["PATH"] = f"{os.path.dirname(os.path.abspath(sys.argv[1]))}:{os.environ['PATH']}"


def messages_of(*words, out="out.tif", mayFail=False):
    """Runs `render`, and returns its messages."""
    done = subprocess.run(["render", *words, "-o", out], capture_output=True, text=True)
    assert done.returncode == 0 or mayFail, (words, done.stderr)
    return done.stderr


def write_points(name, rows):
    """Writes columns x and y in the raster's reference, and v."""
    with open(name, "w") as file:
        file.write("x,y,v\n" + "".join(f"{x},{y},{v}\n" for x, y, v in rows))


rows, columns = np.mgrid[0:20, 0:20]
cells = write("cells.tif", (rows + columns).astype("f4"))
gaps = write("gaps.tif", np.ones((20, 20), "f4"), rows > 3)
write("void.tif", np.ones((20, 20), "f4"), rows < 0)
classes = write("classes.tif", (rows // 5 * 10 + 11).astype("u1"))
image = write("image.tif", np.stack([rows, columns, rows]).astype("u1"))
write("town.tif", (rows * columns % 3 == 1).astype("u1"))
write("large.tif", np.full((4, 4), 5, "f4"), None, (LEFT, 5 * CELL, 0, TOP, 0, -5 * CELL))
field = write("field.tif", np.sin(rows + columns).astype("f4"))
data = gdal.Open(field, gdal.GA_Update)
data.GetRasterBand(1).SetUnitType("mGal")
data = None
data = gdal.Open(write("packed.tif", (rows + 1).astype("i2")), gdal.GA_Update)
data.GetRasterBand(1).SetScale(0.1)
data = None
write("stored.tif", (rows + 2).astype("i2"))
places = [(LEFT + 5 + 10 * (i % 7), TOP - 5 - 10 * (i % 3)) for i in range(60)]
write_points("people.csv", [(*place, i % 5) for i, place in enumerate(places)])
ring = f"{LEFT} {TOP},{LEFT + 50} {TOP},{LEFT + 50} {TOP - 50},{LEFT} {TOP - 50},{LEFT} {TOP}"
with open("ranges.csv", "w") as file:
    file.write("low,high,new\n-1,0,1\n0,0.5,2\n")
with open("areas.csv", "w") as file:
    file.write(f'WKT,v\n"POLYGON(({ring}))",5\n')
table = gdal.OpenEx("people.csv", gdal.OF_VECTOR,
                    open_options=["X_POSSIBLE_NAMES=x", "Y_POSSIBLE_NAMES=y", "AUTODETECT_TYPE=YES"])
gdal.VectorTranslate("stations.gpkg", table, srcSRS="EPSG:32633", dstSRS="EPSG:32633")
for name in "areas.shp", "areas.gpkg":
    gdal.VectorTranslate(name, "areas.csv", srcSRS="EPSG:32633", dstSRS="EPSG:32633", layers=["areas"])

gdal.Warp("degrees.tif", "cells.tif", dstSRS="EPSG:4326")

interpolation = ["ValueField=v", "BackgroundVariance=4", "ObservationVariance=1", "BackgroundCorrelationLength=50"]
# A part of the only warning, or "" if there must be none.
for words, reason in (
        (["Remap", "Raster=classes.tif", "InputRanges=20 30", "OutputValues=1"], ""),
        (["Remap", "Raster=field.tif", "InputRanges=-1 0 0 .5", "OutputValues=1 2"], "AllowUnmatched=false"),
        (["Remap", "Raster=field.tif", "UseTable=true", "Table=ranges.csv", "InputField=low", "InputMaxField=high",
          "OutputField=new"], "AllowUnmatched=false"),
        (["Remap", "Raster=field.tif", "InputRanges=-1 0 0 2", "OutputValues=1 3000000000"], ""),
        (["ExtractBand", "Raster=image.tif", "BandIDs=1 7 8"], "There is no band 7, so 2 "),
        (["MergeRasters", 'Rasters=["cells.tif", "gaps.tif"]', "MosaicOperator=Blend"], ""),
        (["Geometric", "Raster=cells.tif"], "gdal_translate -gcp"),
        (["Identity", "Raster=town.tif"], ""),
        (["Identity", "Raster=town.tif", "--type", "U8"], ""),
        (["RasterCalculator", "Rasters=town.tif", "InputNames=T", "Expression=float(T == 1)", "--size", "1", "1"], ""),
        (["RasterCalculator", "Rasters=cells.tif", "InputNames=T", "Expression=-5 < T <= 7"], "Write (A < B) & (B < C)."),
        (["RasterCalculator", "Rasters=cells.tif", "InputNames=T", "Expression=(-5 < T) & (T <= 7)"], ""),
        (["OptimalInterpolate", "Raster=cells.tif", "PointFeatureClass=people.csv", *interpolation], ""),
        (["InterpolateIrregularData", "PointFeatureClass=stations.gpkg", "ValueField=v", "RasterInfo=degrees.tif",
          "InterpolationMethod=Nearest"], "EPSG:32633"),
        (["InterpolateIrregularData", "PointFeatureClass=stations.gpkg", "ValueField=v", "RasterInfo=degrees.tif"], ""),
        # this part contains only zeros
        (["Clip", "Raster=town.tif", f"Extent={LEFT} {TOP - 10} {LEFT + 200} {TOP}", "--size", "1", "1"], ""),
        *(([function, 'Rasters=["packed.tif", "stored.tif"]'], "gdal_edit.py -scale 0.1 -offset 0 stored.tif")
          for function in ("ArgStatistics", "MergeRasters", "MosaicRasters")),
        (["ArgStatistics", 'Rasters=["cells.tif", "void.tif"]', "ArgStatisticsType=ArgMax"], "IgnoreNoData=true"),
        (["Hillshade", "DEM=field.tif"], "")):
    said = messages_of(*words)
    assert reason in said and said.count("\n") == (reason != ""), (words, said)
    assert len(said.split()) <= 22, said  # "render: Warning:" and twenty words
assert messages_of("RasterCalculator", "Rasters=classes.tif", "InputNames=A", "Expression=A / 7", out="chain.zfr") == ""
both = "RasterCalculator", 'Rasters=["cells.tif", "classes.tif"]', "InputNames=V,T"
said = messages_of(*both, "Expression=V", mayFail=True)
typed = re.search("Write (.*) to get V on their common cells", said)[1]
assert messages_of(*both, f"Expression={typed}") == ""
assert "first band only" in messages_of("P2V", "Raster=image.tif", out="points.gpkg")
assert messages_of("P2V", "Raster=cells.tif", out="points.gpkg") == ""


def command_in(said):
    """Returns the command that a warning recommends."""
    return re.search("Set one: (.*)", said)[1]


def check_advice(path, *words, code="32633"):
    """Reads a file without a spatial reference, whose path is appended to the last word. After the recommended command
    has set the reference, of the file or of a copy, there must be no warning."""
    said = messages_of(*words[:-1], words[-1] + path, mayFail=True)  # this fails if nothing overlaps
    assert "no spatial reference" in said, (path, said)
    typed = command_in(said).replace("EPSG:CODE", f"EPSG:{code}")
    subprocess.run(typed, shell=True, check=True, capture_output=True)
    copy = re.search(r"placed\.\w+", typed)
    said = messages_of(*words[:-1], words[-1] + (copy[0] if copy else path))
    assert "spatial reference" not in said, (typed, said)


# Files of all kinds without a spatial reference.
unplaced = gdal.GetDriverByName("MEM").CreateCopy("", gdal.Open(image))
unplaced.SetProjection("")
for extension, kind in (("tif", "GTiff"), ("img", "HFA"), ("png", "PNG"), ("jpg", "JPEG"), ("asc", "AAIGrid")):
    gdal.Translate(f"lost.{extension}", unplaced, format=kind, bandList=[1, 2, 3] if kind != "AAIGrid" else [1],
                   creationOptions=["WORLDFILE=YES"] if kind in ("PNG", "JPEG") else [])
    check_advice(f"lost.{extension}", "ApplyMask", "Raster=cells.tif", "MaskRaster=")
gdal.Warp("next.tif", "cells.tif", dstSRS="EPSG:32632")
for others, assumed in ((("cells.tif", "next.tif"), "WGS 84 / UTM zone 33N"),
                        (("cells.tif", "cells.tif"), "that of the others")):
    said = messages_of("MosaicRasters", f"Rasters={json.dumps(['lost.asc', *others])}")
    assert f"lost.asc has no spatial reference, so {assumed} is assumed." in said, said
with netCDF4.Dataset("lost.nc", "w") as cube:
    for name, numbers in (("time", [0, 31]), ("y", TOP - 5 - 10 * np.arange(20)), ("x", LEFT + 5 + 10 * np.arange(20))):
        cube.createDimension(name, len(numbers))
        axis = cube.createVariable(name, "f8", (name,))
        axis.units = "days since 2020-01-01" if name == "time" else "m"
        axis.standard_name = "time" if name == "time" else f"projection_{name}_coordinate"
        axis[:] = numbers
    for name in "rain", "heat":
        cube.createVariable(name, "f4", ("time", "y", "x"))[:] = 1
check_advice("lost.nc", "ApplyMask", "Raster=cells.tif", "MaskRaster=")
check_advice("lost.tif", "Clip", "Extent=15 46 15.01 47 EPSG:4326", "Raster=")
# Shapes in degrees, on a map in metres.
gdal.VectorTranslate("lost.shp", "areas.gpkg", dstSRS="EPSG:4326", reproject=True)
os.remove("lost.prj")
check_advice("lost.shp", "Clip", "Raster=cells.tif", "ClippingGeometry=", code="4326")
with open("lost.csv", "w") as file:
    file.write("x,y,v\n15.0003,46.9532,7\n")
check_advice("lost.csv", "RasterizeFeatureClass", "Raster=cells.tif", "ClassIndexField=v", "FeatureClass=", code="4326")
