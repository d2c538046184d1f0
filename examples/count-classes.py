#!/usr/bin/python3
"""Prints how many pixels each class of a raster has: count-classes.py RASTER

Classes have the names in the raster's attribute table, or else their numbers."""
import sys

import numpy
from osgeo import gdal

gdal.UseExceptions()
raster = gdal.Open(sys.argv[1])
band = raster.GetRasterBand(1)
pixels = band.ReadAsArray()
# GDAL 3.6 has no mask for negative NoData values of signed bytes.
valid = (band.GetMaskBand().ReadAsArray() != 0) & (pixels != band.GetNoDataValue())
names = {}
table = band.GetDefaultRAT()
columns = range(table.GetColumnCount()) if table else []
texts = [column for column in columns if table.GetTypeOfCol(column) == gdal.GFT_String]
if texts:
    value, name = table.GetColOfUsage(gdal.GFU_MinMax), table.GetColOfUsage(gdal.GFU_Name)
    if value < 0:
        value = next((column for column in columns if table.GetNameOfCol(column) == "Value"), -1)
    for row in range(table.GetRowCount()):
        code = table.GetValueAsInt(row, value) if value >= 0 else row
        names[code] = table.GetValueAsString(row, name if name >= 0 else texts[0])
for code, count in zip(*numpy.unique(pixels[valid], return_counts=True)):
    print(f"{count:12}  {names.get(code, code)}")
