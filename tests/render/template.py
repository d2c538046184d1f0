#!/usr/bin/python3
"""Renders a template of three nested functions with two files, and compares the output with numpy."""
import json
import os
import subprocess
import sys
import tempfile

import numpy as np
from osgeo import gdal

gdal.UseExceptions()
RENDER = os.path.abspath(sys.argv[1])
random = np.random.default_rng(1)


def function(name, **arguments):
    return {"rasterFunction": name, "rasterFunctionArguments": arguments}


def write(path, values):
    data = gdal.GetDriverByName("GTiff").Create(path, values.shape[1], values.shape[0], 1, gdal.GDT_Float64)
    data.SetGeoTransform((500000, 10, 0, 5200000, 0, -10))
    data.GetRasterBand(1).SetNoDataValue(-9999)
    data.GetRasterBand(1).WriteArray(np.where(np.isnan(values), -9999, values))


def render(*words):
    done = subprocess.run([RENDER, *words], capture_output=True, text=True, cwd=FOLDER)
    return done.returncode, done.stderr


with tempfile.TemporaryDirectory() as FOLDER:
    a, b = (random.random((300, 517)) * 100 for _ in range(2))
    a[random.random(a.shape) < 0.1] = np.nan
    b[random.random(b.shape) < 0.1] = np.nan
    write(f"{FOLDER}/a.tif", a)
    write(f"{FOLDER}/b.tif", b)
    difference = function("Arithmetic", Raster="$A", Raster2="$B", Operation="Difference")
    product = function("Arithmetic", Raster=difference, Raster2="$Factor", Operation="Product")
    with open(f"{FOLDER}/chain.json", "w") as file:
        json.dump(function("Arithmetic", Raster=product, Raster2="$A"), file)

    # The letter case of variables does not matter.
    code, message = render("chain.json", "A=a.tif", "b=b.tif", "Factor=2.5", "-o", "out.tif")
    assert code == 0, message
    out = gdal.Open(f"{FOLDER}/out.tif")
    values, valid = out.ReadAsArray(), out.GetRasterBand(1).GetMaskBand().ReadAsArray() != 0
    want = (a - b) * 2.5 + a
    assert (valid == ~np.isnan(want)).all() and (values[valid] == want[valid]).all()

    for words, reason in ((["A=a.tif", "Factor=1"], "The variable B has no value."),
                          (["A=a.tif", "B=b.tif", "Faktor=1"], "The template has no variable Faktor.")):
        code, message = render("chain.json", *words, "-o", "never.tif")
        assert code == 1 and reason in message, message

    # The library ignores unknown names in a template, but the user is warned. Editors may add a byte order mark.
    for arguments, unknown in (({"ZFactr": 2}, "ZFactr"), ({"zfactor": 2}, "zfactor"), ({"ZFactor": 2}, None)):
        with open(f"{FOLDER}/steep.json", "w", encoding="utf-8-sig") as file:
            json.dump(function("Arithmetic", Raster=function("Slope", DEM="a.tif", **arguments), Raster2=1), file)
        code, message = render("steep.json", "-o", "steep.tif")
        assert code == 0 and (f"Slope has no argument {unknown}." in message if unknown else not message), message
    slope = function("Slope", DEM="a.tif", ZFactr=2)
    for words in (["Identity", f"Raster={json.dumps(slope)}"], ["MosaicRasters", f"Rasters={json.dumps([slope])}"],
                  ["Identity", f"Raster={json.dumps(function('Arithmetic', Raster=slope, Raster2=1))}"]):
        code, message = render(*words, "-o", "steep.tif")
        assert code == 0 and "Slope has no argument ZFactr." in message, message
    with open(f"{FOLDER}/typed.json", "w") as file:
        json.dump(function("Slope", DEM="a.tif") | {"outputPixeltype": "U8"}, file)
    code, message = render("typed.json", "-o", "steep.tif")
    assert code == 0 and "A template has no member outputPixeltype." in message, message
    full = {"type": "RasterFunctionTemplate", "function": {"type": "SlopeFunction"},
            "arguments": {"type": "SlopeFunctionArguments", "DEM": "a.tif", "ZFactr": 2}}
    with open(f"{FOLDER}/full.json", "w") as file:
        json.dump(full, file)
    code, message = render("full.json", "-o", "steep.tif")
    assert code == 0 and "Slope has no argument ZFactr." in message, message

    # The chain in a file of its own gives the same result, also after it was moved with its data.
    assert render("chain.json", "A=a.tif", "B=b.tif", "Factor=2.5", "-o", "chain.zfr")[0] == 0
    os.mkdir(f"{FOLDER}/moved")
    for name in ("a.tif", "b.tif", "chain.zfr"):
        os.rename(f"{FOLDER}/{name}", f"{FOLDER}/moved/{name}")
    assert render("moved/chain.zfr", "-o", "again.tif") == (0, "")
    again = gdal.Open(f"{FOLDER}/again.tif").ReadAsArray()
    assert (again[valid] == want[valid]).all()

    # A pattern in a template matches the files beside the template.
    with open(f"{FOLDER}/moved/largest.json", "w") as file:
        json.dump(function("LocalOperation", Rasters="?.tif", Operation="Largest"), file)
    assert render("moved/largest.json", "-o", "largest.tif") == (0, "")
    largest = gdal.Open(f"{FOLDER}/largest.tif").ReadAsArray()
    both = ~np.isnan(a + b)
    assert (largest[both] == np.maximum(a, b)[both]).all()
