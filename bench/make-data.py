#!/usr/bin/python3
"""Makes data to time. Rasters of 8000 x 8000 pixels: a.tif is an elevation model, b.tif noise, both floats; image.tif has
a red and a near-infrared band of 16-bit numbers. coast.shp is an area with a rugged border."""
import sys

import numpy as np
from osgeo import gdal, ogr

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

data = gdal.GetDriverByName("GTiff").Create(f"{sys.argv[1]}/image.tif", size, size, 2, gdal.GDT_UInt16, ["TILED=YES"])
for row in range(0, size, 500):
    data.WriteArray(noise.integers(100, 5000, (2, 500, size), "u2"), 0, row)

angles = np.linspace(0, 2 * np.pi, 100000)
radius = 30000 + sum(9000 / k * np.sin(k * angles + k * k) for k in 2 ** np.arange(1, 14))
coast = ogr.Geometry(ogr.wkbLinearRing)
for x, y in zip(540000 + radius * np.cos(angles), 4960000 + radius * np.sin(angles)):
    coast.AddPoint_2D(x, y)
coast.CloseRings()
area = ogr.Geometry(ogr.wkbPolygon)
area.AddGeometry(coast)
file = ogr.GetDriverByName("ESRI Shapefile").CreateDataSource(f"{sys.argv[1]}/coast.shp")
layer = file.CreateLayer("coast")
feature = ogr.Feature(layer.GetLayerDefn())
feature.SetGeometry(area)
layer.CreateFeature(feature)
