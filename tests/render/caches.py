#!/usr/bin/python3
"""Processes that share a raster cache read correct pixels, also after one was killed while it filled the cache."""
import glob
import os
import subprocess
import sys
import time

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

random = np.random.default_rng(1)
pixels = random.integers(0, 65535, (2, 2300, 2100)).astype("u2")
valid = random.random((2300, 2100)) > 0.02
source, location = write("a.tif", pixels, valid), f"{FOLDER}/caches"
words = ["RasterCache", f"Raster={source}", f"CacheLocation={location}"]


def start(out):
    return subprocess.Popen([sys.argv[1], *words, "-o", f"{FOLDER}/{out}"], stderr=subprocess.PIPE, text=True)


def check(path):
    data = gdal.Open(path)
    found, mask = data.ReadAsArray(), data.GetRasterBand(1).GetMaskBand().ReadAsArray() != 0
    assert (mask == valid).all() and (found[:, valid] == pixels[:, valid]).all(), path


killed, others = start("killed.tif"), [start(f"{i}.tif") for i in range(3)]
while killed.poll() is None and not glob.glob(f"{location}/cache/*/*.lock"):
    time.sleep(0.001)
killed.kill()
killed.wait()
for i, other in enumerate(others):
    _, error = other.communicate()
    assert other.returncode == 0, error
    check(f"{FOLDER}/{i}.tif")
assert len(glob.glob(f"{location}/cache/*/L00_*.tif")) == 9  # packets of 1024 × 1024 cells

# The next process reads the pixels from the cache.
times = {path: os.stat(path).st_mtime_ns for path in glob.glob(f"{location}/cache/*/*.tif")}
render(words[0], "next.tif", *words[1:])
check(f"{FOLDER}/next.tif")
assert times == {path: os.stat(path).st_mtime_ns for path in glob.glob(f"{location}/cache/*/*.tif")}
