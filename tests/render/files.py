#!/usr/bin/python3
"""What `render` writes where a file's format or type cannot hold the raster as it is."""
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

valid = np.arange(48).reshape(6, 8) % 5 != 0
for count, shown in ((1, 1), (2, 1), (3, 3), (5, 3)):
    values = np.arange(count * 48, dtype="u1").reshape(count, 6, 8)
    picture, _ = render("Identity", f"{count}.png", "Raster=" + write(f"{count}.tif", values, valid))
    assert (picture[-1] == valid * 255).all() and len(picture) == shown + 1, count
    assert (picture[:-1, valid] == values[:shown, valid]).all(), count

# Bytes have no -9999; 0 and 255 are values like others.
values = np.array([[-9999, 0, 255], [7, 0, -9999]], "i2")
path = write("number.tif", values)
data = gdal.Open(path, gdal.GA_Update)
data.GetRasterBand(1).SetNoDataValue(-9999)
data = None
out, valid = render("Identity", "bytes.tif", f"Raster={path}", "--type", "U8")
assert out.dtype == "u1" and (valid == (values != -9999)).all() and (out[valid] == values[valid]).all()

# What cannot be meant is refused, and nothing is written.
for words, reason in ((["Slope", f"DEM={path}", "ZFactr=2"], "Slope has no argument ZFactr. It has"),
                      (["Slope", f"DEM={__file__}"], "reads no raster"),
                      (["Slope", f"DEM={path}", "--type", "U8", "-o", "never.zfr"], "A chain keeps no pixels"),
                      (["Identity", f"Raster={path}", "--window", "3", "0", "1", "1"], "3 columns and 2 rows")):
    done = subprocess.run([sys.argv[1], "-o", "never.tif", *words], capture_output=True, text=True, cwd=FOLDER)
    assert done.returncode == 1 and reason in done.stderr, done.stderr
    assert not any(name.startswith("never") for name in os.listdir(FOLDER)), words
