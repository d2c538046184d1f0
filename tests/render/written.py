#!/usr/bin/python3
"""What a file says about the pixels that `render` writes into it: their range, which ones are invalid, what they are."""
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

os.chdir(FOLDER)
random = np.random.default_rng(0)
ITEMS = ["STATISTICS_" + item for item in ("MINIMUM", "MAXIMUM", "MEAN", "STDDEV")]


def check_summaries(name, case, bands=None):
    """What the file states of its first bands, or of all, is true of their valid pixels."""
    data = gdal.Open(name)
    for band in map(data.GetRasterBand, range(1, (bands or data.RasterCount) + 1)):
        items = band.GetMetadata()
        pixels = band.ReadAsArray()
        if band.GetMetadataItem("PIXELTYPE", "IMAGE_STRUCTURE") == "SIGNEDBYTE":
            pixels = pixels.view("i1")
        valid = pixels[band.GetMaskBand().ReadAsArray() != 0].astype("f8")
        if len(valid) == 0:
            assert not any(item in items for item in ITEMS), (case, items)
            continue
        found = [float(items[item]) for item in ITEMS]
        expected = [valid.min(), valid.max(), valid.mean(), valid.std()]
        assert np.allclose(found, expected, rtol=1e-9, atol=1e-12), (case, found, expected)


def summaries_are_counted():
    rows, columns = 300, 1100  # several blocks
    relief = np.add.outer(np.arange(rows) ** 2.0, np.arange(columns)) / 7 - 9000
    valid = random.random((rows, columns)) > 0.2
    valid[:200, :500] = False
    for kind, values in (("f4", relief), ("f8", relief * 1e9), ("u1", relief % 251), ("i2", relief), ("i1", relief % 99),
                         ("u2", np.abs(relief)), ("i4", relief * 1e4)):
        write("source.tif", np.stack([values, values / 2]).astype(kind), valid)
        for ending in ("tif", "img") if kind != "i1" else ("tif",):
            render("Identity", f"out.{ending}", "Raster=source.tif")
            check_summaries(f"out.{ending}", (kind, ending))
    # A source's claims are true neither of a part of it nor of other numbers.
    data = gdal.Open(write("claims.tif", relief.astype("f4")))
    data.GetRasterBand(1).ComputeStatistics(False)
    data = None
    for words in (["--window", "40", "20", "900", "100"], ["--size", "500", "100"], ["--type", "U8"], ["--type", "S16"]):
        render("Identity", "out.tif", "Raster=claims.tif", *words)
        check_summaries("out.tif", words)
    for ending in ("mrf", "jp2", "nc", "bil"):
        render("Identity", f"out.{ending}", "Raster=" + write("bytes.tif", (relief % 251).astype("u1")))
        check_summaries(f"out.{ending}", ending)
    # Pixels of no height, and none at all.
    for part, case in ((np.full((3, 4), np.nan, "f4"), "none"), (np.full((3, 4), 7, "f4"), "even")):
        render("Identity", "out.tif", "Raster=" + write("source.tif", part))
        check_summaries("out.tif", case)
    # Transparent pixels do not count.
    colours = random.integers(1, 250, (4, rows, columns), "u1")
    colours[3, valid] = 0
    gdal.Translate("alpha.tif", write("source.tif", colours), options=["-colorinterp", "red,green,blue,alpha"])
    render("Identity", "out.tif", "Raster=alpha.tif")
    check_summaries("out.tif", "alpha", 3)


summaries_are_counted()
