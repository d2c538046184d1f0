#!/usr/bin/python3
"""Keeps a chain in a file, moves it with its data, and renders it from there."""
import os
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
