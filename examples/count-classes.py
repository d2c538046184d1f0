#!/usr/bin/python3
"""Tells how many pixels each class of a raster has, by the names in its attribute table: count-classes.py RASTER"""
import sys

import numpy
from osgeo import gdal

gdal.UseExceptions()
raster = gdal.Open(sys.argv[1])
band = raster.GetRasterBand(1)
table = band.GetDefaultRAT()
if table is None:
    sys.exit(f"{sys.argv[1]} has no attribute table.")
pixels = band.ReadAsArray()[band.GetMaskBand().ReadAsArray() != 0]
counts = dict(zip(*numpy.unique(pixels, return_counts=True)))
value, name = table.GetColOfUsage(gdal.GFU_MinMax), table.GetColOfUsage(gdal.GFU_Name)
if name < 0:  # the first column of texts
    types = [table.GetTypeOfCol(column) for column in range(table.GetColumnCount())]
    name = types.index(gdal.GFT_String)
for row in range(table.GetRowCount()):
    code = table.GetValueAsInt(row, value) if value >= 0 else row
    if code in counts:
        print(f"{counts[code]:12}  {table.GetValueAsString(row, name)}")
