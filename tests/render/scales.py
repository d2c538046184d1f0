#!/usr/bin/python3
"""What stored numbers stand for, in each form in which satellites' products and copies of them are delivered."""
import json
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write, write_hdf4

# Forest, water, fields and bare soil, in blue, green, red and near infrared.
random = np.random.default_rng(93)
COVERS = np.array([[3, 5, 3, 30], [4, 5, 3, 1], [5, 9, 6, 45], [12, 18, 25, 32]]) / 100
GROUND = np.kron(random.integers(0, 4, (6, 8)), np.ones((8, 8), int))
REFLECTANCE = np.moveaxis(COVERS[GROUND], 2, 0) + random.uniform(0, 0.02, (4, *GROUND.shape))
NDVI = (REFLECTANCE[3] - REFLECTANCE[2]) / (REFLECTANCE[3] + REFLECTANCE[2])
KELVIN = random.uniform(280, 310, (1, *GROUND.shape))


def store(name, bands, truth, scale, offset, kind):
    stored = (truth - offset) / scale
    path = write(name, (stored if scale == 1 else np.round(stored)).astype(kind))
    data = gdal.Open(path, gdal.GA_Update)
    for band, text in enumerate(bands, 1): data.GetRasterBand(band).SetDescription(text)
    return path


def run(*words):
    """The pixels, and what users hear."""
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/out.tif"], capture_output=True, text=True)
    assert done.returncode == 0, (words, done.stderr)
    return gdal.Open(f"{FOLDER}/out.tif").ReadAsArray(), done.stderr


# ---- Names tell the product, and pixels whether the numbers are still its own. Users hear where both may be.

LANDSAT, SENTINEL = "LC09_L2SP_008059_20231201_20231203_02_T1", "S2A_MSIL2A_20230821T100031_N0509_R122_T33UUP"
FIRST = "LC08_L2SP_008059_20181201_20181203_01_T1"
SURFACE, NUMBERED, IN_FIRST = ([form % i for i in numbers] for form, numbers in (
    ("SR_B%d", (2, 3, 4, 5)), ("B%d", (2, 3, 4, 8)), ("sr_band%d", (2, 3, 4, 5))))
PACKED, TIMES_10000, SINCE_2022, UNPACKED = (2.75e-5, -0.2), (1e-4, 0), (1e-4, -0.1), (1, 0)
for name, bands, packing, kinds, isDoubtful in (
        (LANDSAT, SURFACE, PACKED, "u2 i2 f4", False),
        (LANDSAT, SURFACE, TIMES_10000, "u2 i2 f4", False),
        (LANDSAT, SURFACE, UNPACKED, "f4", False),
        (FIRST, IN_FIRST, TIMES_10000, "i2 f4", False),
        (SENTINEL, NUMBERED, SINCE_2022, "u2 i2 f4", True),
        (SENTINEL, NUMBERED, TIMES_10000, "u2 i2 f4", False),
        (SENTINEL + "_harmonized", NUMBERED, TIMES_10000, "u2", False),
        (SENTINEL, NUMBERED, UNPACKED, "f4", False),
        (SENTINEL.replace("0509", "0301"), NUMBERED, TIMES_10000, "u2", False),
        ("T33UUP_20200821T100031", NUMBERED, TIMES_10000, "u2", False),
        ("T33UUP_20200821T100031", NUMBERED, SINCE_2022, "u2", True),  # processed anew
        ("stack", NUMBERED, TIMES_10000, "u2", False),
        ("stack", NUMBERED, SINCE_2022, "u2", True)):
    for kind in kinds.split():
        stack = store(name + ".tif", bands, REFLECTANCE, *packing, kind)
        render("Identity", "copy.tif", f"Raster={stack}")
        for path in stack, f"{FOLDER}/copy.tif":
            for words, expected in ((("NDVI", "ScientificOutput=true"), NDVI), (("BandArithmetic", "Method=NDVI"), NDVI),
                                    (("Reflectance", "Albedo=true"), REFLECTANCE)):
                if words[0] == "Reflectance" and packing == UNPACKED and name == LANDSAT: continue  # it is refused
                found, said = run(words[0], f"Raster={path}", *words[1:])
                assert np.abs(found - expected).max() < 0.01, (name, packing, kind, path, words, found, expected)
                assert ("Only names tell" in said) == isDoubtful == bool(said), (name, packing, kind, path, words, said)

for packing, kind in ((0.00341802, 149), "u2"), ((0.1, 0), "u2"), (UNPACKED, "f4"):
    band = store(f"{LANDSAT}_ST_B10.tif", ["ST_B10"], KELVIN, *packing, kind)
    if packing != UNPACKED: assert np.abs(run("Reflectance", f"Raster={band}")[0] - KELVIN[0]).max() < 0.1, packing

# Bands in a file each: only the dark ones tell.
files = [store(f"T33UUP_20230821T100031_{name}_10m.tif", [], REFLECTANCE[band], *TIMES_10000, "u2")
         for name, band in (("B08", 3), ("B04", 2))]
both = json.dumps({"rasterFunction": "CompositeBand", "rasterFunctionArguments": {"Rasters": files}})
found, said = run("NDVI", f"Raster={both}", "ScientificOutput=true")
assert np.abs(found - NDVI).max() < 0.01 and not said, said

# Bright bands and scenes show less of an offset than dark ones, so none is put on them beside these.
bright, dark = (store(f"T33TWM_20150711T100031_{name}.tif", [], REFLECTANCE[band] + more, *TIMES_10000, "u2")
                for name, band, more in (("B08", 3, 0.12), ("B04", 2, 0)))
found, said = run("Arithmetic", f"Raster={bright}", f"Raster2={dark}", "Operation=Difference")
assert np.abs(found / 1e4 - (REFLECTANCE[3] + 0.12 - REFLECTANCE[2])).max() < 0.01 and not said, said

# Over water, a product's own numbers fall a little below 0.
lake = np.where(GROUND == 1, -0.015, REFLECTANCE[3])
own = store(LANDSAT + ".tif", SURFACE, np.stack([*REFLECTANCE[:3], lake]), *PACKED, "u2")
found, said = run("Reflectance", f"Raster={own}", "Albedo=true")
assert np.abs(found[:3] - REFLECTANCE[:3]).max() < 0.01 and not said, said

# ---- MODIS and VIIRS state scales, and some of their products divide by them. HDF4 takes offsets from stored numbers.

STORED = np.arange(12, dtype="i2").reshape(3, 4) * 100
for product, conventions, scale, offset, expected in (
        ("MOD13Q1", "", 10000, 0, STORED / 1e4),
        ("VNP13A1", "", 100, 0, STORED / 100),  # angles
        ("MOD09GA", "", 10000, 0, STORED / 1e4),
        ("MOD09GA", "", 25, 0, STORED * 25),  # distances
        ("MOD09A1", "", 0.0001, 0, STORED / 1e4),
        ("MOD11A1", "", 1, -65, STORED - 65),
        ("MOD11A1", "", 0.002, 0.49, STORED * 0.002 + 0.49),
        ("VNP21A1D", "", 0.002, 0.49, STORED * 0.002 + 0.49),
        ("MOD15A2H", "", 0.1, 0, STORED / 10),
        ("MOD16A2", "", 10000, 0, STORED * 1e4),
        ("MCD12Q1", "", 1, 0, STORED),
        ("MCD43A4", "", 0.0001, 0, STORED / 1e4),
        ("MOD06_L2", "", 0.01, -15000, 0.01 * (STORED + 15000)),
        ("", "", 0.01, -15000, 0.01 * (STORED + 15000)),
        ("", "CF-1.6", 0.01, -15000, 0.01 * STORED - 15000)):
    path = write_hdf4("numbers.hdf", {"v": (STORED, scale, offset)}, {"SHORTNAME": product, "Conventions": conventions})
    np.testing.assert_allclose(render("Identity", "values.tif", f"Raster={path}")[0], expected, rtol=1e-6)
    # As GDAL copies it.
    array = f'HDF4_SDS:UNKNOWN:"{path}":0'
    subprocess.run(["gdal_translate", "-q", array, f"{FOLDER}/copy.tif"], check=True)
    for source in array, f"{FOLDER}/copy.tif":
        render("Identity", "stored.tif", f"Raster={source}")
        data = gdal.Open(f"{FOLDER}/stored.tif")
        band = data.GetRasterBand(1)
        np.testing.assert_allclose(STORED * (band.GetScale() or 1) + (band.GetOffset() or 0), expected, err_msg=source, rtol=1e-6)

# ---- Formulas get satellites' numbers as they are stored, and people hear where an offset counts in them, or where
# their own numbers are for measured pixels.

bands = [store(f"{LANDSAT}_SR_B{5 - i}.TIF", [], REFLECTANCE[3 - i], *PACKED, "u2") for i in (0, 1)]
scene = store(f"{SENTINEL}.tif", NUMBERED, REFLECTANCE, *SINCE_2022, "u2")
heat = store(f"{LANDSAT}_ST_B10.TIF", [], KELVIN, 0.00341802, 149, "u2")
celsius = "RasterCalculator", f"Rasters={json.dumps([heat])}", "InputNames=T"
calculate = "RasterCalculator", f"Rasters={json.dumps(bands)}", "InputNames=N,R"
formula = "BandArithmetic", f"Raster={scene}", "Method=UserDefined"
for words, isTold in (((*calculate, "Expression=(N - R) / (N + R)"), True),
                      ((*calculate, "Expression=(N * 0.0000275 - 0.2) / (R * 0.0000275 - 0.2)"), False),
                      ((*calculate, "Expression=con(N > R, N, R)"), False),
                      ((*calculate, "Expression=N * (R > 9000)"), False),
                      ((*calculate, "Expression=N / 10000 + 0 * R"), True),
                      ((*calculate, "Expression=(N / 10000 - R / 10000) / (N / 10000 + R / 10000 + 0.5)"), True),
                      ((*celsius, "Expression=T - 273.15"), True),
                      ((*celsius, "Expression=T / 10 - 273"), True),
                      ((*celsius, "Expression=T * 0.00341802 + 149 - 273.15"), False),
                      ((*celsius, "Expression=T * 0.00341802 - 124.15"), False),
                      (("Arithmetic", f"Raster={heat}", "Raster2=273.15", "Operation=Difference"), True),
                      (("Arithmetic", f"Raster={scene}", "Raster2=10000", "Operation=Quotient"), True),
                      (("Arithmetic", f"Raster={scene}", "Raster2=1000", "Operation=Difference"), False),
                      ((*formula, "BandIndexes=B4 / 10000"), True),
                      ((*formula, "BandIndexes=B4 / 10000 - 0.1"), False),
                      ((*formula, "BandIndexes=(B4 - 1000) / 10000"), False),
                      ((*formula, "BandIndexes=B4 / 10000 - B3 / 10000"), False),
                      (("Arithmetic", f"Raster={bands[0]}", f"Raster2={bands[1]}", "Operation=Difference"), True),
                      ((*formula, "BandIndexes=(B4 - B3) / (B4 + B3)"), True),
                      ((*formula, "BandIndexes=2.5 * (B4 - B3) / (B4 + 6 * B3 - 7.5 * B1 + 10000)"), True),
                      ((*formula, "BandIndexes=((B4 - 1000) - (B3 - 1000)) / ((B4 - 1000) + (B3 - 1000))"), False),
                      ((*formula, "BandIndexes=B4 - B3"), False)):
    said = run(*words)[1]
    assert ("packed numbers" in said) == isTold == bool(said), (words, said)

# ---- Of images that only their bands' names tell, the pixels show that some have an offset.

dated = [store(f"{day}.tif", NUMBERED, REFLECTANCE, *packing, "u2")
         for day, packing in (("20190821", TIMES_10000), ("20200821", TIMES_10000), ("20230821", SINCE_2022))]
for other, isTold in (1, False), (2, True):
    pair = f"Raster={dated[0]}", f"Raster2={dated[other]}"
    stack = f"Rasters={json.dumps([dated[0], dated[other]])}"
    for words in (("ComputeChange", *pair), ("Arithmetic", *pair, "Operation=Difference"),
                  ("ArgStatistics", stack, "ArgStatisticsType=ArgMax"),
                  ("RasterCalculator", stack, "InputNames=A,B", "Expression=B - A")):
        said = run(*words)[1]
        assert ("offset of 1000, others none" in said) == isTold, (words, said)
