#!/usr/bin/python3
"""Makes a small elevation model and a multiband image: hills with a lake, and what a sensor sees of them."""
import sys

import numpy as np
from osgeo import gdal, osr

gdal.UseExceptions()
folder = sys.argv[1] if len(sys.argv) > 1 else "."
size, cell = 1000, 30.0
y, x = np.mgrid[0:size, 0:size] / size


def hill(cx, cy, width, height):
    return height * np.exp(-((x - cx) ** 2 + (y - cy) ** 2) / width**2)


ridges = sum(60 / k * np.sin(2 * np.pi * k * (x * np.cos(k) + y * np.sin(k)) + k) for k in range(1, 12))
elevation = 600 + ridges + hill(0.3, 0.35, 0.18, 900) + hill(0.7, 0.6, 0.22, 700) - hill(0.62, 0.2, 0.12, 500)
lake = elevation < 330
elevation[lake] = 330


def write(name, bands, kind, names=()):
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(32633)
    data = gdal.GetDriverByName("GTiff").Create(f"{folder}/{name}", size, size, len(bands), kind, ["TILED=YES"])
    data.SetGeoTransform([500000, cell, 0, 5200000, 0, -cell])
    data.SetSpatialRef(reference)
    for i, band in enumerate(bands):
        data.GetRasterBand(i + 1).WriteArray(band)
        if names:
            data.GetRasterBand(i + 1).SetDescription(names[i])


write("elevation.tif", [elevation.astype("f4")], gdal.GDT_Float32)
green = np.clip(1.6 - elevation / 1100, 0, 1) * (0.8 + 0.2 * np.sin(40 * x) * np.sin(37 * y))
soil = 1 - green
bands = [
    np.where(lake, 0.06, 0.05 * green + 0.12 * soil),  # blue
    np.where(lake, 0.05, 0.09 * green + 0.16 * soil),  # green
    np.where(lake, 0.03, 0.05 * green + 0.22 * soil),  # red
    np.where(lake, 0.01, 0.45 * green + 0.28 * soil),  # near infrared
]
write("image.tif", [(b * 10000).astype("u2") for b in bands], gdal.GDT_UInt16, ["Blue", "Green", "Red", "NearInfrared"])
