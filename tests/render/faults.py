#!/usr/bin/python3
"""Makes single writes, reads, file openings and allocations fail; on full and broken disks, also all later ones. Then
`render` must write the right output, or report an error and keep the old one. A library that does not check its
allocations may crash. This cannot be distinguished from a real fault, so it remains a crash. A number after the path of
`render` sets the number of faults of each kind."""
import os
import random
import shutil
import signal
import subprocess
import sys
from concurrent.futures import ThreadPoolExecutor

import numpy as np
from osgeo import gdal, ogr

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, write

if os.uname().machine != "x86_64":
    sys.exit()  # faults.c supports only these registers
FAULTS_OF_A_KIND = int(sys.argv[2]) if len(sys.argv) > 2 else 1
LIBRARY = f"{FOLDER}/faults.so"
subprocess.run(["cc", "-O1", "-shared", "-fPIC", "-o", LIBRARY, os.path.dirname(__file__) + "/faults.c"], check=True)

numbers = np.random.default_rng(1).integers(0, 250, (300, 400), "i2")
write("old.tif", numbers[:8, :8])
write("new.tif", numbers, numbers > 5)
write("small.tif", numbers[:20, :30])
cube = gdal.GetDriverByName("netCDF").CreateMultiDimensional(f"{FOLDER}/cube.nc")
sides = [cube.GetRootGroup().CreateDimension(name, None, None, size) for name, size in zip("tyx", (5, 60, 80))]
for side in sides:
    axis = cube.GetRootGroup().CreateMDArray(side.GetName(), [side], gdal.ExtendedDataType.Create(gdal.GDT_Float64))
    axis.Write(np.arange(side.GetSize(), dtype="f8"))
depths = cube.GetRootGroup().CreateMDArray("depth", sides, gdal.ExtendedDataType.Create(gdal.GDT_Float32))
depths.Write(np.random.default_rng(2).random((5, 60, 80), "f4"))
cube = sides = side = axis = depths = None


def shown(path):
    """Returns what readers see: pixels, their validity and georeferencing, or features."""
    if path.endswith(".shp"):
        data = ogr.Open(path)
        return [(feature.GetGeometryRef().ExportToWkt(), feature.items()) for feature in data.GetLayer(0)]
    data = gdal.Open(path)
    parts = [data.GetGeoTransform()]
    for band in range(1, data.RasterCount + 1):
        one = data.GetRasterBand(band)
        parts += [one.ReadAsArray().tobytes(), one.GetMaskBand().ReadAsArray().tobytes()]
    return parts


def contents(folder):
    found = {}
    for name in os.listdir(folder):
        with open(f"{folder}/{name}", "rb") as file:
            found[name] = file.read()
    return found


def run(function, source, out, **settings):
    # The leak sanitizer does not support intercepted calls.
    environment = dict(os.environ, LD_PRELOAD=LIBRARY, ASAN_OPTIONS="detect_leaks=0", **settings)
    done = subprocess.run([sys.argv[1], function, f"Raster={FOLDER}/{source}", "-o", out], capture_output=True,
                          text=True, errors="replace", env=environment, timeout=100)
    return done.returncode, done.stderr


def check(name, function, source, fault):
    """Returns what is wrong with a run that should replace the old output, or None if it is right."""
    folder = f"{FOLDER}/{name}-{fault}".replace(" ", "-")
    shutil.copytree(f"{FOLDER}/{name}-old", folder)
    before = contents(folder)
    status, message = run(function, source, f"{folder}/{name}", FAULT=fault)
    is_crash = status in (-signal.SIGSEGV, -signal.SIGABRT) and "the system refused it something" in message
    if status == 0 or (is_crash and contents(folder) != before):  # also while the library closes its files
        is_right = shown(f"{folder}/{name}") == shown(f"{FOLDER}/{name}-new/{name}")
    else:
        is_right = is_crash or (status == 1 and contents(folder) == before and
                                message not in ("", "render: The operation failed.\n"))
    shutil.rmtree(folder)
    return None if is_right else (name, fault, status, message)


def cases():
    for name, function, source in [("a.tif", "Identity", "new.tif"), ("a.nc", "Identity", "new.tif"),
                                   ("a.gpkg", "Identity", "new.tif"), ("a.jp2", "Identity", "new.tif"),
                                   ("a.png", "Identity", "new.tif"), ("a.bil", "Identity", "new.tif"),
                                   ("a.mrf", "Identity", "new.tif"), ("a.shp", "P2V", "small.tif"),
                                   ("cube.nc", "Identity", "cube.nc")]:
        for state, input_ in ("old", "old.tif"), ("new", source):
            os.mkdir(f"{FOLDER}/{name}-{state}")
            counts = f"{FOLDER}/counts"
            done = run(function, input_, f"{FOLDER}/{name}-{state}/{name}", FAULT_COUNTS=counts)
            assert done == (0, ""), (name, state, done)
        with open(counts, encoding="utf-8") as file:
            for kind, count in map(str.split, file):
                if kind == "crash":
                    continue
                if kind == "allocation" and name == "cube.nc" and len(sys.argv) < 3:
                    continue  # netCDF then corrupts its memory, which rarely causes a crash
                chosen = random.Random(name).sample(range(1, int(count) + 1), min(FAULTS_OF_A_KIND, int(count)))
                for number in {*chosen, int(count)}:
                    yield name, function, source, f"{kind} {number}"
                    if kind in ("write", "read"):
                        yield name, function, source, f"{kind} {number}+"  # and all later ones


def check_crash():
    status, message = run("Identity", "new.tif", f"{FOLDER}/crashed.tif", FAULT="crash 100")
    assert status == -signal.SIGSEGV and "the system refused it something" in message, (status, message)
    assert not [name for name in os.listdir(FOLDER) if "crashed" in name]


with open(sys.argv[1], "rb") as program:
    if b"__asan_init" not in program.read():  # the address sanitizer has its own allocator
        check_crash()

with ThreadPoolExecutor() as pool:
    faults = list(filter(None, pool.map(lambda case: check(*case), cases())))
assert not faults, faults
