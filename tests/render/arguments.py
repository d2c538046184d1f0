#!/usr/bin/python3
"""Arguments of `render`: choices by name, values by type, listings and errors."""
import json
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

ROWS, COLUMNS = np.mgrid[0:8, 0:10]
RAMP = write("ramp.tif", (COLUMNS * 5).astype("f4"))  # rises 5 m in each cell of 10 m: 50 %
CODES = write("codes.tif", (COLUMNS % 2 + 1).astype("u1"))
IMAGE = write("image.tif", np.stack([np.full((8, 10), value, "u1") for value in (10, 30)]))


def run(*words):
    return subprocess.run([os.path.abspath(sys.argv[1]), *words], capture_output=True, text=True, cwd=FOLDER)


def function(name, **arguments):
    return {"rasterFunction": name, "rasterFunctionArguments": arguments}


def template(name, content):
    with open(f"{FOLDER}/{name}", "w") as file:
        json.dump(content, file)
    return f"{FOLDER}/{name}"


def centre(source, *words):
    return render(source, "out.tif", *words)[0][4, 5]


def check_choices():
    """Choices work by name with any letter case and by number: on the command line, for a variable, and inside JSON."""
    variable = template("variable.json", function("Slope", DEM=RAMP, SlopeType="$Unit"))
    percent = function("Slope", DEM=RAMP, SlopeType="percentRise")
    nested = template("nested.json", function("Arithmetic", Raster=percent, Raster2=2, Operation="Product"))
    assert run(nested, "-o", "nested.zfr").returncode == 0
    for words, want in ((["Slope", f"DEM={RAMP}", "SlopeType=PercentRise"], 50),
                        (["Slope", f"raster={RAMP}", "slopetype=PERCENTRISE"], 50),
                        (["Slope", f"DEM={RAMP}", "SlopeType=2"], 50),
                        (["BandArithmetic", f"Raster={IMAGE}", "Method=NDVI", "BandIndexes=2 1"], 20 / 40),
                        (["BandArithmetic", f"Raster={IMAGE}", "Method=UserDefined", "BandIndexes=B2 - B1"], 20),
                        (["Curvature", f"Raster={RAMP}", "Type=Profile"], 0),
                        (["Aspect", f"DEM={RAMP}", "AnalysisTargetDevice=Processor"], 270),
                        (["UnitConversion", f"Raster={RAMP}", "FromUnit=m", "ToUnit=Centimeters"], 2500),
                        (["Identity", f"Raster={json.dumps(percent)}"], 50),
                        ([variable, "unit=PercentRise"], 50),
                        ([nested], 100),
                        ([f"{FOLDER}/nested.zfr"], 100)):
        assert abs(centre(*words) - want) < 1e-4, words


def check_extents():
    """Columns 2 to 5 and rows 1 to 3, in the raster's own reference, and in the same zone with a false northing of
    10,000 km."""
    variable = template("cut.json", function("Clip", Raster=RAMP, Extent="$Box"))
    for words in (["Clip", f"Raster={RAMP}", "Extent=500020 5199960 500060 5199990"],
                  ["Clip", f"Raster={RAMP}", "Extent=500021,15199961,500059,15199989 EPSG:32733"],
                  [variable, "Box=500020 5199960 500060 5199990"]):
        values, valid = render(words[0], "out.tif", *words[1:])
        assert values.shape == (3, 4) and (values == [10, 15, 20, 25]).all() and valid.all(), words


def check_placing():
    """Identity has no arguments class, but accepts an extent. 10 by 8 square cells do not fill this one: they
    begin at its upper left corner, and have its width."""
    gdal.GetDriverByName("GTiff").Create(f"{FOLDER}/nowhere.tif", 10, 8).FlushCache()
    assert run("Identity", "Raster=nowhere.tif", "Extent=6 49.6 6.2 49.8 EPSG:4326", "-o", "placed.tif").returncode == 0
    placed = gdal.Open(f"{FOLDER}/placed.tif")
    assert np.allclose(placed.GetGeoTransform(), (6, 0.02, 0, 49.8, 0, -0.02))
    assert placed.GetSpatialRef().GetAuthorityCode(None) == "4326"


def check_table():
    """A file can be a table, and a saved chain contains its rows."""
    with open(f"{FOLDER}/classes.csv", "w") as file:
        file.write("Value,ClassName,Red,Green,Blue\n1,Water,0,0,255\n2,Forest,0,128,0\n")
    assert run("Table", "Raster=codes.tif", "AttributeTable=classes.csv", "-o", "classes.zfr").returncode == 0
    os.remove(f"{FOLDER}/classes.csv")
    assert centre(f"{FOLDER}/classes.zfr") == 2
    with open(f"{FOLDER}/classes.zfr", "rb") as file:
        saved = file.read()
    assert any("Forest".encode(encoding) in saved for encoding in ("utf-8", "utf-16-le"))

    # Files declare the purpose of columns for other programs, also if they have other names.
    uses = {"Value": gdal.GFU_MinMax, "Cover": gdal.GFU_Name, "R": gdal.GFU_Red, "G": gdal.GFU_Green}
    table = gdal.RasterAttributeTable()
    for name, use in uses.items():
        table.CreateColumn(name, gdal.GFT_String if name == "Cover" else gdal.GFT_Integer, use)
    table.SetRowCount(1)
    write("covers.tif", np.ones((8, 10), "u1"))
    covers = gdal.Open(f"{FOLDER}/covers.tif", gdal.GA_Update)
    covers.GetRasterBand(1).SetDefaultRAT(table)
    covers = None
    ours = {"ClassName": gdal.GFU_Name, "Red": gdal.GFU_Red, "Blue": gdal.GFU_Blue}
    for source, want in ((f"{FOLDER}/covers.tif", uses), (f"{FOLDER}/classes.zfr", ours)):
        assert run("Identity", f"Raster={source}", "-o", "kept.tif").returncode == 0
        file = gdal.Open(f"{FOLDER}/kept.tif")  # a band lives as long as its dataset
        kept = file.GetRasterBand(1).GetDefaultRAT()
        found = {kept.GetNameOfCol(column): kept.GetUsageOfCol(column) for column in range(kept.GetColumnCount())}
        assert want.items() <= found.items(), found


def check_types():
    for name, kind in (("Float64", "f8"), ("uint16", "u2"), ("Int8", "i1"), ("Byte", "u1"), ("uint8", "u1"), ("s32", "i4")):
        assert render("Identity", "out.tif", f"Raster={RAMP}", "--type", name)[0].dtype == kind, name
    # The function itself computes in the requested type.
    greys = write("greys.tif", np.array([[200, 201], [150, 250]], "u1"))
    twice = f'Rasters=["{greys}", "{greys}"]'
    for words, want in ((["MosaicRasters", twice, "MosaicType=Sum"], [[400, 402], [300, 500]]),
                        (["Resample", f"Raster={greys}", "ResamplingType=Average", "InputCellsize=10 10",
                          "OutputCellsize=20 20"], 200.25)):
        assert (render(words[0], "asked.tif", *words[1:], "--type", "F32")[0] == want).all(), words
    # ContrastBrightness is defined for bytes, so its result is the same in any type.
    adjust = "ContrastBrightness", f"Raster={greys}", "ContrastOffset=20", "BrightnessOffset=10"
    adjusted = [render(adjust[0], "adjusted.tif", *adjust[1:], *words)[0] for words in ([], ["--type", "F32"])]
    assert (adjusted[0] == adjusted[1]).all() and (adjusted[0] != [[200, 201], [150, 250]]).any()


def check_refusals():
    """Each error names the argument and the allowed values, and nothing is written."""
    shade = ["Hillshade", f"DEM={RAMP}"]
    assert run(*shade, "-o", "shade.zfr").returncode == 0
    sun = template("sun.json", function("Hillshade", DEM=RAMP, Altitude="$Sun"))
    wrong = template("wrong.json", function("Identity", Raster=function("Slope", DEM=RAMP, SlopeType="Percent")))
    high = template("high.json", function("Hillshade", DEM=RAMP, Altitude=4500))
    twice = template("twice.json", function("Arithmetic", Raster=RAMP, Raster2=1, ExtentType="$A", CellsizeType="$A"))
    gdal.Translate(f"{FOLDER}/day_1.tif", RAMP)
    open(f"{FOLDER}/day_2.tif", "w").close()  # left by a failed download
    for words, *reasons in (
            (["MosaicRasters", "Rasters=day_*.tif"], "day_2.tif: GDAL reads no raster from it."),
            (["MosaicRasters", "Rasters=day_[2-9].tif"], "day_2.tif: GDAL reads no raster from it."),
            (shade + ["HillshadeType=7"], "HillshadeType: 7", "Traditional (0), Multidirectional (1)"),
            (shade + ["HillshadeType=Soft"], "HillshadeType: Soft", "Traditional (0)"),
            (shade + ["Altitude=4500"], "Altitude: 4500", "from -90 to 90"),
            (shade + ["Azimuth=north"], "Azimuth: north", "from 0 to 360"),
            (shade + ["ZFactor=-1"], "ZFactor: -1", "at least 0"),
            (shade + ["RemoveEdgeEffect=ture"], "RemoveEdgeEffect: ture", "true or false"),
            (shade + ["--type", "Float16"], "Float16", "F32 (Float32)"),
            (["Arithmetic", f"Raster={RAMP}", "Raster2=1", "Operation=Plus"], "Operation", "Sum (1), Difference (2)"),
            (["UnitConversion", f"Raster={RAMP}", "ToUnit=Cubits"], "ToUnit", "Meters (3)"),
            (["BandArithmetic", f"Raster={IMAGE}", "Method=UserDefined"], 'needs an expression, like "B4 - B3"'),
            (["Clip", f"Raster={RAMP}", "Extent=1 2 3"], "Extent: 1 2 3", "XMIN YMIN XMAX YMAX"),
            (["Table", f"Raster={CODES}", "AttributeTable=missing.csv"], "missing.csv: There is no such file."),
            (["CompositeBand", "Rasters=a.tif", "Rasters=b.tif"], "Rasters is given twice"),
            (["shade.zfr", "Azimuth=90", "Nonsense=1"], "Azimuth, Nonsense"),
            ([sun, "Sun=4500"], "Sun: 4500", "from -90 to 90"),
            ([wrong], "SlopeType: Percent", "PercentRise (2)"),
            ([high], "Altitude: 4500", "from -90 to 90"),
            ([twice, "A=Intersection"], "A: Intersection", "Smallest (1)")):
        done = run(*words, "-o", "never.tif")
        assert done.returncode == 1 and all(reason in done.stderr for reason in reasons), (words, done.stderr)
        assert not os.path.exists(f"{FOLDER}/never.tif"), words


def check_newcomers():
    """Typical mistakes of users who know GDAL cause one line with the solution."""
    slope = "Slope", f"DEM={RAMP}"
    point = {"type": "Feature", "properties": {"code": 1}, "geometry": {"type": "Point", "coordinates": [15, 47]}}
    places = template("places.geojson", {"type": "FeatureCollection", "features": [point]})
    chart = f"{FOLDER}/chart.gpkg"
    for layer, mode in ("land", None), ("sea", "update"):
        gdal.VectorTranslate(chart, places, layerName=layer, accessMode=mode)
    far, world = f"{FOLDER}/far.tif", f"{FOLDER}/world.tif"
    gdal.Translate(far, RAMP, outputBounds=[600000, 5200000, 600100, 5199920])
    gdal.Translate(world, RAMP, outputSRS="EPSG:4326", outputBounds=[-180, 90, 180, -90])
    for words, reason in (
            ([], "render --list names them all"),
            (["-h", "Slop"], "Did you mean Slope?"),
            (["list"], "Did you mean render --list?"),
            (["Slope", f"DEM={RAMP}"], "-o out.tif"),
            ([*slope, "-o"], "-o out.tif"),
            ([*slope, "-o", "no/such/folder/a.tif"], "no folder no/such/folder"),
            ([*slope, "-o", "a"], "like .tif"),
            ([*slope, "-o", "a.geojson"], "P2V makes points or polygons"),
            ([*slope, "--output", "a.tif"], "-o out.tif"),
            ([*slope, "-ot", "Float32"], "--type F32"),
            ([*slope, "-alt", "30"], "Arguments are written NAME=VALUE"),
            ([*slope, "ZFactor:2", "-o", "a.tif"], "ZFactor=VALUE"),
            ([*slope, "--ZFactor=2"], "ZFactor=2"),
            ([*slope, "--size", "100", "-o", "a.tif"], "It takes 2, as in --size 800 600"),
            ([*slope, "-o", "a.tif", "--window", "0", "0", "100"], "It takes 4, "),
            ([*slope, "--slice", "2014"], "--slice StdTime=2020-01-31"),
            (["Slope", RAMP, "-o", "a.tif"], f"DEM={RAMP}"),
            ([RAMP, "Slope", "-o", "a.tif"], "render Slope"),
            (["Slope", "DEM=", RAMP, "-o", "a.tif"], f"Write DEM={RAMP}, without blanks."),
            (["DEM", "=", RAMP, "Slope", "-o", "a.tif"], f"Write DEM={RAMP}, without blanks."),
            ([f"DEM={RAMP}", "Slope", "-o", "a.tif"], f"render Slope DEM={RAMP} -o a.tif"),
            (["BandArithmetic", f"Raster={IMAGE}", "BandIndexes=2", "1", "-o", "a.tif"], 'BandIndexes="2 1"'),
            (["MosaicRasters", f"Rasters={RAMP}", CODES, "-o", "a.tif"], f"""Rasters='["{RAMP}", "{CODES}"]'"""),
            (["MosaicRasters", "Rasters=ramp.tif,codes.tif", "-o", "a.tif"], """'["a.tif", "b.tif"]'"""),
            (["CompositeBand", "Rasters=none/*.tif", "-o", "a.tif"], "none/*.tif: No file has such a name."),
            (["Mosaic", "Catalog=co?es.tif", "-o", "a.tif"], "which gdaltindex makes."),
            (["RasterCalculator", "Rasters=ramp.tif,codes.tif", 'InputNames=["A", "B"]', "Expression=A+B", "-o", "a.tif"],
             """'["a.tif", "b.tif"]'"""),
            (["Slope", f"DEM={places}", "-o", "a.tif"], "RasterizeFeatureClass makes one of shapes."),
            (["RasterizeFeatureClass", f"Raster={RAMP}", f"FeatureClass={places}", "ClassIndexField=kode", "-o", "a.tif"],
             "ClassIndexField: There is no field kode. Did you mean code? There are "),
            (["Selection", "Raster=" + json.dumps({"rasterFunction": "Table", "rasterFunctionArguments": {
                "Raster": CODES, "AttributeTable": places}}), "QueryFilter=code = 1", "-o", "a.tif"],
             "column Value"),
            (["PythonAdapter", f"PythonModule={RAMP}", "-o", "a.tif"],
             f"render: PythonAdapter: PAFArguments: PythonModule: {RAMP}: The name of a Python file ends in .py."),
            (["reprojection", "-o", "a.tif"], "Did you mean Reproject?"),
            (["Crop", "-o", "a.tif"], "Did you mean Clip?"),
            (["Reclassify", "-o", "a.tif"], "Did you mean Remap?"),
            (["NDWI", "-o", "a.tif"], "Did you mean BandArithmetic Method=NDWI?"),
            (["ZonalStatistics", "-o", "a.tif"], "docs/jobs.md"),
            (["Distance", "-o", "a.tif"], "gdal_proximity.py"),
            (["FillNoData", "-o", "a.tif"], "Statistics with FillNoDataOnly=true"),
            (["Clip", f"Raster={RAMP}", "Extent=30 40 20 50", "-o", "a.tif"], "XMIN YMIN XMAX YMAX"),
            (["Clip", f"Raster={RAMP}", "Extent=170 -25 -170 -10 EPSG:4326", "-o", "a.tif"], '"170 -25 190 -10"'),
            ([*slope, "SlopeType", "-o", "a.tif"], "SlopeType needs a value"),
            (["Mosaic", f"Catalog={RAMP}", "-o", "a.tif"], f"Catalog: {RAMP}: GDAL reads no table from it."),
            (["steep.json", "-o", "a.tif"], "steep.json: There is no such file."),
            ([*slope, "SlopeType=Percent", "-o", "a.tif"], "Did you mean PercentRise?"),
            ([*slope, "ZFactor=1,5", "-o", "a.tif"], "It takes a number"),
            (["Reproject", f"Raster={RAMP}", "SpatialReference=epsg3857", "-o", "a.tif"], "EPSG:CODE"),
            (["Reproject", f"Raster={RAMP}", "EPSG:3857", "-o", "a.tif"], "SpatialReference=EPSG:3857"),
            (["ArgStatistics", "Rasters=ramp.tif", "Dimension=StdTime", "-o", "a.tif"], "RasterCollection"),
            (["Reproject", f"Raster={RAMP}", "SpatialReference=EPSG:32633+5773", "VCS=true", "-o", "a.tif"],
             f"gdal_edit.py -a_srs EPSG:32633+5773 {RAMP}"),
            (["Reproject", f"Raster={RAMP}", "SpatialReference=EPSG:99999", "-o", "a.tif"], "There is no EPSG:99999."),
            (["Reproject", f"Raster={world}", "SpatialReference=EPSG:3995", "XCellsize=1000", "-o", "a.tif"],
             "Clip it first."),
            (["Clip", f"Raster={RAMP}", f"ClippingGeometry={CODES}", "-o", "a.tif"], "It is a raster: Clip takes it as"),
            (["Clip", f"Raster={RAMP}", f"ClippingGeometry={chart}", "-o", "a.tif"], f"{chart}/land: land, sea."),
            (["Clip", f"Raster={RAMP}", f"ClippingRaster={far}", "-o", "a.tif"], f"{RAMP} and {far} do not overlap."),
            (["Clip", f"Raster={RAMP}", "ClippingGeometry=20 47 21 48 EPSG:4326", "-o", "a.tif"],
             f"{RAMP} and ClippingGeometry do not overlap."),
            (["Arithmetic", f"Raster={RAMP}", f"Raster2={far}", "-o", "a.nc"], f"{RAMP} and {far} do not overlap."),
            (["Clip", f"Raster={RAMP}", f"ClippingGeometry={chart}/lake", "-o", "a.tif"], "no table lake, only land, sea."),
            (["RasterizeFeatureClass", f"Raster={RAMP}", f"FeatureClass={chart}/lake", "-o", "a.tif"],
             "no table lake, only land, sea."),
            (["Clip", f"Raster={RAMP}", "Extent=15 46.9 15.1 47", "-o", "a.tif"], "Add EPSG:4326 if it is in degrees."),
            (["Clip", f"Raster={RAMP}", "Extent=46.9 15 47 15.1 EPSG:4326", "-o", "a.tif"], "longitudes are X."),
            (["Clip", f"Raster={RAMP}", "ClippingGeometry=15 46.9 15.1 47", "-o", "a.tif"], "do not overlap."),
            (["Reproject", f"Raster={RAMP}", "SpatialReference=EPSG:4326", "XCellsize=10", "-o", "a.tif"],
             "The cells would be 10 degrees wide"),
            (["Resample", f"Raster={world}", "OutputCellsize=1000", "-o", "a.tif"],
             "The cells would be 1000 degrees wide, and the raster is 360."),
            (["InterpolateIrregularData", f"PointFeatureClass={places}", "ValueField=code",
              'RasterInfo={"dx": 10, "dy": 10}', "-o", "a.tif"], "The cells would be 10 degrees wide"),
            (["Slope", 'DEM={"rasterFunction": "Clip", "rasterFunctionArguments": {"Raster": "a.tif"}', "-o", "a.tif"],
             "DEM: The text is no valid JSON. See line 1, column 7"),
            (["RasterCalculator", r'Rasters=["a.nc\u10"]', "InputNames=A", "Expression=A", "-o", "a.tif"],
             "Write each backslash twice."),
            (["MosaicRasters", r'Rasters=["a.nc\tas"]', "-o", "a.tif"], "contains an invisible character."),
            (["NDVI", f"Raster={IMAGE}", "VisibleBandID=0", "InfraredBandID=4", "-o", "a.tif"],
             "There is no band 4, only 0 to 1."),
            (["BandArithmetic", f"Raster={IMAGE}", "Method=NDVI", "BandIndexes=4 1", "-o", "a.tif"],
             "There is no band 4, only 1"),
            (["Colormap", f"Raster={CODES}", "Colormap=[[-5, 255, 0, 0]]", "-o", "a.tif"], "Remap makes classes first"),
            (["Constant", "Constant=1", 'RasterInfo={"noDataValue": 0}', "-o", "a.tif"], "There is no noDataValue, only "),
            (["Clip", "Raster=" + json.dumps(function("Clip", Raster=RAMP)), "Extent=500020 5199960 500060 5199990",
              "-o", "a.tif"], "render: Clip: Raster: Clip: "),
            (["Slope", "DEM=" + json.dumps(function("Resample", Raster="none.tif")), "-o", "a.tif"],
             "render: none.tif: There is no such file.")):
        done = run(*words)
        assert done.returncode == 1 and reason in done.stderr and done.stderr.count("\n") == 1, (words, done.stderr)
    assert run("Slope", f"DEM={RAMP}", "--type=F64", "-o=typed.tif").returncode == 0
    assert gdal.Open(f"{FOLDER}/typed.tif").GetRasterBand(1).DataType == gdal.GDT_Float64


def check_means():
    """Warns if cells of many latitudes are averaged."""
    for placement, epsg, warns in (((0, 10, 0, 80, 0, -10), 4326, True), ((0, 1, 0, 48, 0, -1), 4326, False),
                                  ((500000, 10, 0, 5200000, 0, -10), 32633, False)):
        words = "Identity", f"Raster={write('heights.tif', 300.5 + ROWS, None, placement, epsg)}", "-o", "mean.tif"
        assert ("EPSG:6933" in run(*words, "--size", "1", "1").stderr) == warns, epsg
        assert not run(*words).stderr
    # The sum of conditions is a count. Counts are averaged like measurements, although they are whole numbers.
    run("RasterCalculator", f"Rasters={RAMP}", "InputNames=A", "Expression=(A > 9) + (A > 19)", "-o", "count.tif")
    words = "Identity", "Raster=count.tif", "--size", "1", "1", "-o", "mean.tif"
    assert not run(*words).stderr
    np.testing.assert_allclose(gdal.Open(f"{FOLDER}/mean.tif").ReadAsArray(), [[1.4]], rtol=1e-6)


def check_listings():
    shown = run("--list", "Hillshade").stdout
    text = " ".join(shown.split())
    for part in ("Azimuth: a number from 0 to 360; default 315", "Required: DEM: a raster; also called Raster",
                 "one of Traditional (0), Multidirectional (1); default Traditional", "true or false; default false"):
        assert part in text, (part, text)
    assert all(len(line) <= 80 for line in shown.splitlines()), shown
    assert run("Hillshade", "--help").stdout == run("--help", "Hillshade").stdout == shown
    assert "bandCount" in run("RasterInfo", "--help").stdout
    assert run("--version").stdout == "render 1.0\n"
    unit = {"type": "RasterFunctionVariable", "name": "Unit", "value": 2, "isDataset": False}
    variables = run(template("named.json", function("Slope", DEM="$Height", SlopeType=unit)), "--help").stdout
    assert "Height: a raster" in variables and "default PercentRise" in " ".join(variables.split()), variables
    for name, values, shown in (("Remap", {"InputRanges": [0, 10, 10, 90.5]}, "0 10 10 90.5"),
                                ("Mask", {"NoDataValues": ["0 1", "7"]}, '["0 1","7"]')):
        listed = {key: {"type": "RasterFunctionVariable", "name": "Some", "value": value, "isDataset": False}
                  for key, value in values.items()}
        text = run(template("list.json", function(name, Raster="$In", **listed)), "--help").stdout
        assert f"; default {shown}\n" in text, text
    # The example has an argument without which the function often fails, but none that has no effect by default.
    for name, others in (("Clip", "Raster=in.tif ClippingGeometry=shapes.gpkg"), ("Random", "RasterInfo=in.tif"),
                         ("Selection", "Raster=in.tif UniqueValues=…"), ("SubsetBands", "Raster=in.tif Bands=…"),
                         ("Trend", "Raster=in.tif DimensionValues=…"), ("Slope", "DEM=in.tif")):
        assert f"    render {name} {others} -o out.tif\n" in run(name, "--help").stdout, name
    lines = run("--list").stdout.splitlines()
    assert all(len(line) <= 100 for line in lines), lines
    # Users search the list for such words.
    for word, name in (("yearly", "RasterCollection"), ("mean", "RasterCollection"), ("ndvi", "BandArithmetic"),
                       ("mosaic", "Mosaic"), ("reproject", "Reproject"), ("resample", "Resample"), ("clip", "Clip"),
                       ("mask", "Mask"), ("reclass", "Remap"), ("classif", "Classify"), ("trend", "TrendAnalysis"),
                       ("heights", "Hillshade"), ("colour", "Colormap"), ("polygons", "Clip"), ("merge", "MergeRasters")):
        found = [line.split()[0] for line in lines if word in line.lower()]
        assert name in found, (word, found)


check_choices()
check_extents()
check_placing()
check_table()
check_types()
check_refusals()
check_means()
check_newcomers()
check_listings()
