#!/usr/bin/python3
"""Satellite products and copies of them have the same unpacked values in each form in which they are distributed."""
import json
import os
import re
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
    """Returns the pixels and the warnings."""
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/out.tif"], capture_output=True, text=True)
    assert done.returncode == 0, (words, done.stderr)
    return gdal.Open(f"{FOLDER}/out.tif").ReadAsArray(), done.stderr


def declare_baseline(path, baseline):
    """Declares the processing baseline like GDAL's copies of Sentinel-2 products."""
    data = gdal.Open(path, gdal.GA_Update)
    data.SetMetadata({"PRODUCT_URI": f"{SENTINEL}.SAFE", "PROCESSING_BASELINE": baseline})
    return path


# ---- If only names identify the product, a warning or a refusal has the command that adds its scale and offset.

LANDSAT, SENTINEL = "LC09_L2SP_008059_20231201_20231203_02_T1", "S2A_MSIL2A_20230821T100031_N0509_R122_T33UUP"
SURFACE, NUMBERED = (  # band names of Landsat's surface reflectance, and of Sentinel-2
    [form % i for i in numbers] for form, numbers in (("SR_B%d", (2, 3, 4, 5)), ("B%d", (2, 3, 4, 8))))
# Scale and offset of Sentinel-2 before and since 2022, and of Landsat.
TIMES_10000, SINCE_2022, LANDSAT_PACKING = (1e-4, 0), (1e-4, -0.1), (2.75e-5, -0.2)


def follow_advice(*words):
    """Runs the command that `render` recommends."""
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/out.tif"], capture_output=True, text=True)
    command = re.search(r"gdal_edit.py.*?(?= \(before|$)", done.stderr, re.MULTILINE)
    assert command, (words, done.stderr)
    subprocess.run(command[0], shell=True, check=True)


UNPACK = ("Reflectance", "Albedo=true"), REFLECTANCE
RATIO = ("BandArithmetic", "Method=UserDefined", "BandIndexes=(B4 - B3) / (B4 + B3)"), NDVI
for name, bands, packing in ((LANDSAT, SURFACE, LANDSAT_PACKING), ("export", SURFACE, LANDSAT_PACKING), (SENTINEL, NUMBERED, SINCE_2022)):
    for words, expected in (("BandArithmetic", "Method=NDVI", "BandIndexes=4 3"), NDVI), RATIO, UNPACK:
        stack = store(f"{name}.tif", bands, REFLECTANCE, *packing, "u2")
        follow_advice(words[0], f"Raster={stack}", *words[1:])
        found, said = run(words[0], f"Raster={stack}", *words[1:])
        assert np.abs(found - expected).max() < 0.01 and "gdal_edit" not in said, (name, words, said)
for form, numbers, packing in ((LANDSAT + "_SR_B%s.TIF", "45", LANDSAT_PACKING), ("T33UUP_20230821T100031_B0%s_10m.tif", "48", SINCE_2022)):
    files = [store(form % number, [], REFLECTANCE[band], *packing, "u2") for band, number in zip((2, 3), numbers)]
    words = "RasterCalculator", f"Rasters={json.dumps(files)}", "InputNames=R,N", "Expression=(N - R) / (N + R)"
    follow_advice(*words)
    found, said = run(*words)
    assert np.abs(found - NDVI).max() < 0.01 and not said, (files, said)
heat = store(f"{LANDSAT}_ST_B10.TIF", [], KELVIN, 0.00341802, 149, "u2")
follow_advice("Reflectance", f"Raster={heat}", "Albedo=true")
assert np.abs(run("Reflectance", f"Raster={heat}", "Albedo=true")[0] - KELVIN[0]).max() < 0.01

# ---- Copies keep the scale and offset of the product's document. Floating-point copies are already unpacked.

for baseline, packing, kind in (("03.01", TIMES_10000, "u2"), ("05.09", SINCE_2022, "u2"), ("05.09", (1, 0), "f4")):
    stack = declare_baseline(store("copy.tif", NUMBERED, REFLECTANCE, *packing, kind), baseline)
    for words, expected in (("NDVI", "ScientificOutput=true"), NDVI), (("Reflectance", "Albedo=true"), REFLECTANCE):
        found, said = run(words[0], f"Raster={stack}", *words[1:])
        assert np.abs(found - expected).max() < 0.01 and not said, (baseline, packing, words, said)

# ---- MODIS and VIIRS declare scales, but in some of their products they are divisors. HDF4 subtracts offsets from
# stored values.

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
    # A copy made with GDAL.
    array = f'HDF4_SDS:UNKNOWN:"{path}":0'
    subprocess.run(["gdal_translate", "-q", array, f"{FOLDER}/copy.tif"], check=True)
    for source in array, f"{FOLDER}/copy.tif":
        render("Identity", "stored.tif", f"Raster={source}")
        data = gdal.Open(f"{FOLDER}/stored.tif")
        band = data.GetRasterBand(1)
        np.testing.assert_allclose(STORED * (band.GetScale() or 1) + (band.GetOffset() or 0), expected, err_msg=source, rtol=1e-6)

# ---- Formulas read satellite products as stored. Warnings appear for offsets in quotients, for different offsets, and
# for fractions that are compared with the stored whole numbers.

late, early = (declare_baseline(store(f"{day}.tif", NUMBERED, REFLECTANCE, *packing, "u2"), baseline)
               for day, packing, baseline in (("20230821", SINCE_2022, "05.09"), ("20190821", TIMES_10000, "03.01")))
formula = "BandArithmetic", f"Raster={late}", "Method=UserDefined"
of_early = "RasterCalculator", f'Rasters=["{early}"]', "InputNames=E"
for words, warns in (((*formula, "BandIndexes=(B4 - B3) / (B4 + B3)"), True),
                      ((*formula, "BandIndexes=B4 - B3"), False),
                      (("Arithmetic", f"Raster={late}", f"Raster2={early}", "Operation=Difference"), True),
                      (("Arithmetic", f"Raster={late}", f"Raster2={late}", "Operation=Difference"), False),
                      (("RasterCalculator", f'Rasters=["{late}", "{early}"]', "InputNames=L,E", "Expression=L - E"), True),
                      ((*of_early, "Expression=E / 10000"), False),
                      ((*of_early, "Expression=E > 0.2"), True),
                      ((*of_early, "Expression=E > 2000"), False),
                      ((*of_early, "Expression=E / 10000 > 0.2"), False),
                      (("Mask", f"Raster={early}", "IncludedRanges=0.2 1"), True)):
    said = run(*words)[1]
    assert ("stored numbers" in said) == warns, (words, said)
