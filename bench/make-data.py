#!/usr/bin/python3
"""Makes large rasters to time: a.tif is an elevation model, b.tif noise, both 8000 x 8000 floats."""
import sys

import numpy as np
from osgeo import gdal

gdal.UseExceptions()
size = 8000
x = np.arange(size, dtype="f4") / 500
noise = np.random.default_rng(1)
for name in ("a", "b"):
    data = gdal.GetDriverByName("GTiff").Create(f"{sys.argv[1]}/{name}.tif", size, size, 1, gdal.GDT_Float32, ["TILED=YES"])
    data.SetGeoTransform([500000, 10, 0, 5000000, 0, -10])
    for row in range(0, size, 500):
        y = (np.arange(row, row + 500, dtype="f4") / 500)[:, None]
        hills = 800 + 400 * np.sin(x) * np.cos(y) + 30 * np.sin(9 * x + 4 * y)
        values = hills if name == "a" else noise.random((500, size), dtype="f4") * 1000
        data.GetRasterBand(1).WriteArray(values.astype("f4"), 0, row)
