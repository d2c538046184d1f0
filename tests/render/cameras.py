#!/usr/bin/python3
"""Images of a camera maker that also makes thermal cameras: only files with thermal data contain temperatures."""
import os
import struct
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render


def segment(kind, content):
    return struct.pack(">BBH", 0xFF, kind, len(content) + 2) + content


def picture(name, *segments):
    """Writes a grey JPEG file of a camera made by DJI."""
    path = f"{FOLDER}/{name}"
    grey = gdal.GetDriverByName("MEM").Create("", 16, 8)
    grey.GetRasterBand(1).Fill(90)
    gdal.GetDriverByName("JPEG").CreateCopy(path, grey)
    with open(path, "rb") as file:
        start, rest = file.read(2), file.read()
    make = b"Exif\0\0II*\0\x08\0\0\0" + struct.pack("<HHHI4sI", 1, 0x010F, 2, 4, b"DJI\0", 0)
    with open(path, "wb") as file:
        file.write(start + segment(0xE1, make) + b"".join(segments) + rest + b"thermal:16 8 250")
    return path


# The replacement for the maker's library in these tests finds the temperatures at the end of the file: 16 x 8 pixels,
# the first with 250 tenths of a degree.
values, _ = render("RJPEG", "celsius.tif", "Raster=" + picture("thermal.jpg", segment(0xE3, b"raw")),
                   "OutputUnit=toviCelsius")
assert abs(values[0, 0] - 25) < 1e-5, values
values, _ = render("Radiometric", "plain.tif", "Raster=" + picture("plain.jpg"))
assert values.dtype == np.uint16 and abs(values.astype(int) - 90).max() <= 1, values
