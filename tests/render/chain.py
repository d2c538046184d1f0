#!/usr/bin/python3
"""Keeps a chain in a file, moves it with its data, and renders it from there."""
import os
import subprocess
import sys
import tempfile

import numpy as np
from osgeo import gdal

gdal.UseExceptions()
RENDER = os.path.abspath(sys.argv[1])

with tempfile.TemporaryDirectory() as folder:
    os.makedirs(f"{folder}/old/data")
    pixels = np.random.default_rng(2).integers(0, 200, (2, 70, 130), "u1")
    data = gdal.GetDriverByName("GTiff").Create(f"{folder}/old/data/a.tif", 130, 70, 2, gdal.GDT_Byte)
    data.SetGeoTransform((500000, 10, 0, 5200000, 0, -10))
    data.WriteArray(pixels)
    data.GetRasterBand(2).SetDescription("Near infrared")
    data = None

    for name in "sum.zfr", "sum.zmd", "sum.zfrx":
        os.chdir(f"{folder}/old")
        subprocess.run([RENDER, "Arithmetic", "Raster=data/a.tif", "Raster2=50", "-o", name], check=True)
        os.chdir(folder)
        os.rename("old", "new")
        subprocess.run([RENDER, f"new/{name}", "-o", "out.tif"], check=True)
        os.rename("new", "old")
        out = gdal.Open("out.tif")
        assert (out.ReadAsArray() == pixels.astype(int) + 50).all()
        assert out.GetRasterBand(2).GetDescription() == "Near infrared"
        assert out.GetGeoTransform() == (500000, 10, 0, 5200000, 0, -10)
    os.chdir("/")
