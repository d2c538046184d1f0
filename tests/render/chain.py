#!/usr/bin/python3
"""Saves a function chain to a file, moves it with its data, and renders it from there."""
import json
import os
import shutil
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

os.makedirs(f"{FOLDER}/old/data")
pixels = np.random.default_rng(2).integers(0, 200, (2, 70, 130), "u1")
data = gdal.Open(write("old/data/a.tif", pixels), gdal.GA_Update)
data.GetRasterBand(2).SetDescription("Near infrared")
data = None

for chain in "sum.zfr", "sum.zmd", "sum.zfrx":
    words = ["Arithmetic", f"Raster={FOLDER}/old/data/a.tif", "Raster2=50", "-o", f"{FOLDER}/old/{chain}"]
    assert os.spawnv(os.P_WAIT, sys.argv[1], [sys.argv[1], *words]) == 0
    os.rename(f"{FOLDER}/old", f"{FOLDER}/new")
    out, valid = render(f"{FOLDER}/new/{chain}", "out.tif")
    os.rename(f"{FOLDER}/new", f"{FOLDER}/old")
    assert (out == pixels.astype(int) + 50).all() and valid.all()
    file = gdal.Open(f"{FOLDER}/out.tif")
    assert file.GetRasterBand(2).GetDescription() == "Near infrared"
    assert file.GetGeoTransform() == (500000, 10, 0, 5200000, 0, -10)

# Files with the same names in the working directory must not be used instead of the chain's own.
for folder, value in ("year", 1), ("another", 2):
    os.makedirs(f"{FOLDER}/{folder}/images")
    for month in "0503", "0601":
        write(f"{folder}/images/vh_2023{month}.tif", np.full((3, 4), value, "f4"))
    write(f"{folder}/factor.tif", np.full((3, 4), 10 * value, "f4"))
# "@0" is the slice to which the function is applied.
product = {"rasterFunction": "Arithmetic",
           "rasterFunctionArguments": {"Raster": "@0", "Raster2": "factor.tif", "Operation": "Product"}}
for chain in "all.zfr", "all.zfrx":
    words = ["RasterCollection", "RasterCollection=images/vh_*.tif", f"ItemFunction={json.dumps(product)}", "-o", chain]
    assert subprocess.run([sys.argv[1], *words], cwd=f"{FOLDER}/year").returncode == 0
    for place in "year", "elsewhere":  # if only the chain is moved, it finds the data at their old location
        os.makedirs(f"{FOLDER}/{place}", exist_ok=True)
        shutil.copy(f"{FOLDER}/year/{chain}", f"{FOLDER}/{place}/copy.{chain}")
        words = [f"{FOLDER}/{place}/copy.{chain}", "-o", f"{FOLDER}/first.tif"]
        assert subprocess.run([sys.argv[1], *words], cwd=f"{FOLDER}/another").returncode == 0
        assert (gdal.Open(f"{FOLDER}/first.tif").ReadAsArray() == 10).all(), (chain, place)
