#!/usr/bin/python3
"""Compares a raster computed by a Dask cluster, one of whose workers is killed, with the output of `render`."""
import json
import os
import subprocess
import sys

import numpy as np
from distributed import LocalCluster
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

SCRIPT = os.path.dirname(os.path.abspath(__file__)) + "/../../examples/cluster.py"


def main():
    rows, columns = np.mgrid[:4200, :4200]
    heights = (columns * rows // 997 % 251).astype("u1")
    path = write("heights.tif", heights, valid=columns > 100)
    # The shading of the lake leaves values free, but the window below it has all of them, and no gap.
    terrain = np.random.default_rng(1).integers(0, 251, heights.shape, dtype="u1")
    terrain[:4110, 4080:] = 7
    shading = json.dumps({"rasterFunction": "Hillshade", "rasterFunctionArguments": {
        "DEM": write("terrain.tif", terrain, valid=columns > 100)}})
    image = np.stack([heights, heights]).astype("u2")
    image[0, 0, 0] = 65535  # the NoData value of the windows without this pixel
    image = write("image.tif", image)
    with open(f"{FOLDER}/render", "w", encoding="utf-8") as program:
        program.write(f"""#!/bin/sh
            case "$*" in *"--window 4096 0 "*) mkdir {FOLDER}/killed 2> /dev/null && kill -9 $PPID && exit 1;; esac
            exec {os.path.abspath(sys.argv[1])} "$@" """)
    os.chmod(f"{FOLDER}/render", 0o700)
    with LocalCluster(n_workers=2, threads_per_worker=1, dashboard_address="127.0.0.1:0") as cluster:
        for words in (["Hillshade", f"DEM={path}"], ["Stretch", f"Raster={path}", "StretchType=StandardDeviation"],
                      ["Clip", f"Raster={shading}", "Extent=500000 5158100 541900 5200000"],
                      ["Identity", f"Raster={image}"]):
            subprocess.run(["/usr/bin/python3", SCRIPT, cluster.scheduler_address, "./render", *words, "-o", "all.vrt"],
                           cwd=FOLDER, check=True)
            joined = gdal.Open(f"{FOLDER}/all.vrt")
            values, valid = render(words[0], "all.tif", *words[1:])
            assert os.path.exists(f"{FOLDER}/killed")
            assert np.array_equal(joined.GetRasterBand(1).GetMaskBand().ReadAsArray() != 0, valid), words
            assert np.array_equal(joined.ReadAsArray()[..., valid], values[..., valid]), words
        # Only one band has a gap on the right, so these windows have a NoData value. In the others, both have one mask.
        for start in 0, 100:
            inside = columns >= start
            bands = json.dumps([write("whole.tif", heights, valid=inside),
                                write("gap.tif", heights, valid=inside & (columns < 4150))])
            command = ["/usr/bin/python3", SCRIPT, cluster.scheduler_address, "./render", "CompositeBand",
                       f"Rasters={bands}"]
            done = subprocess.run([*command, "-o", "all.vrt"], cwd=FOLDER, capture_output=True, text=True)
            assert done.returncode and "like --type F32" in done.stderr, done.stderr
            subprocess.run([*command, "--type", "F32", "-o", "all.vrt"], cwd=FOLDER, check=True)
            joined = gdal.Open(f"{FOLDER}/all.vrt")
            valid = joined.GetRasterBand(2).GetMaskBand().ReadAsArray() != 0
            assert np.array_equal(valid, inside & (columns < 4150))


if __name__ == "__main__":  # not in the workers
    main()
