#!/usr/bin/python3
"""Prints how many pixels each class of a raster has: count-classes.py RASTER

Classes have the names in the raster's attribute table, or else their numbers."""
import sys

import numpy
from osgeo import gdal

gdal.UseExceptions()
raster = gdal.Open(sys.argv[1])
band = raster.GetRasterBand(1)
pixels = band.ReadAsArray()[band.GetMaskBand().ReadAsArray() != 0]
counts = dict(zip(*numpy.unique(pixels, return_counts=True)))
table = band.GetDefaultRAT()
if table is None:
    for code, count in counts.items():
        print(f"{count:12}  {code}")
    sys.exit()
value, name = table.GetColOfUsage(gdal.GFU_MinMax), table.GetColOfUsage(gdal.GFU_Name)
names = [table.GetNameOfCol(column) for column in range(table.GetColumnCount())]
if value < 0 and "Value" in names:
    value = names.index("Value")
if name < 0:  # the first column of texts
    types = [table.GetTypeOfCol(column) for column in range(table.GetColumnCount())]
    name = types.index(gdal.GFT_String)
for row in range(table.GetRowCount()):
    code = table.GetValueAsInt(row, value) if value >= 0 else row
    if code in counts:
        print(f"{counts[code]:12}  {table.GetValueAsString(row, name)}")
