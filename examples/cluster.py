#!/usr/bin/python3
"""Shares a command of `render` among the workers of a Dask cluster: cluster.py SCHEDULER render … -o NAME.vrt

Each worker writes windows of the output as files beside NAME.vrt, which joins them. A window that fails is repeated,
also on another worker. All workers need `render`, and the folder in which you call this script."""
import os
import re
import subprocess
import sys

from distributed import Client, as_completed
from osgeo import gdal

SIDE = 4096  # of a window, in pixels
if sys.argv[-2:-1] != ["-o"] or not sys.argv[-1].endswith(".vrt"):
    sys.exit(__doc__)
scheduler, *command, out = sys.argv[1:]
folder = os.getcwd()


def render(*window, check=True):
    part = f"{out[:-4]}-{window[0]}-{window[1]}.tif"
    words = [*command, part, "--window", *map(str, window)]
    return part, subprocess.run(words, cwd=folder, check=check, capture_output=True, text=True).stderr


def gaps_differ(part):
    image = gdal.Open(part)
    first, *others = (image.GetRasterBand(i + 1).GetMaskBand() for i in range(image.RasterCount))
    return any(band.ReadRaster() != first.ReadRaster() for band in others)


_, error = render(2**31 - 1, 0, 1, 1, check=False)  # outside the output, so the error tells the size of the output
columns, rows = map(int, (re.search(r"(\d+) columns and (\d+) rows", error) or sys.exit(error)).groups())
windows = [(x, y, min(SIDE, columns - x), min(SIDE, rows - y))
           for y in range(0, rows, SIDE) for x in range(0, columns, SIDE)]
parts, warnings = [], {}
hasMask, noData = False, set()  # of the windows without a mask
gdal.UseExceptions()
futures = as_completed(Client(scheduler).map(render, *zip(*windows), retries=3, pure=False), with_results=True)
try:
    for _, (part, text) in futures:
        parts.append(part)
        warnings.update(dict.fromkeys(text.splitlines(), part))
        print(f"\r{len(parts)} of {len(windows)} windows", end="", file=sys.stderr)
        band = gdal.Info(part, format="json")["bands"][0]
        if band.get("mask", {}).get("flags") == ["PER_DATASET"]:
            hasMask = True
        else:
            noData.add(band.get("noDataValue"))
except subprocess.CalledProcessError as failure:
    sys.exit(f"\n{failure.stderr or failure}")
print("", *(f"{part}: {text}" for text, part in warnings.items()), sep="\n", file=sys.stderr)
# A mask applies to all bands, so it cannot replace the NoData value of a window whose bands have different gaps.
if any(map(gaps_differ, parts)) if hasMask and noData - {None} else len(noData) > 1 and not hasMask:
    sys.exit("The windows have different NoData values. Add a larger pixel type, like --type F32.")
# If a window has a mask, the NoData value of another may be valid there.
gdal.BuildVRT(out, sorted(parts), strict=True, hideNodata=hasMask)
