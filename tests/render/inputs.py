#!/usr/bin/python3
"""Files that a chain reads through lists, catalogs and archives cannot be overwritten by it, and changes to them make
caches stale."""
import os
import shutil
import subprocess
import sys
import zipfile

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, write

gdal.UseExceptions()
os.chdir(FOLDER)
PLACEMENT = 500000, 10, 0, 5200000, 0, -10


def run(*words):
    return subprocess.run([sys.argv[1], *words], capture_output=True, text=True)


def store(name, value, column=0):
    write(name, np.full((20, 20), value, "u1"), None, (PLACEMENT[0] + 200 * column, *PLACEMENT[1:]))


def zipped(name):
    with zipfile.ZipFile("scenes.zip", "w") as archive:
        archive.write(name, name)


def first_pixel(*words):
    done = run(*words, "-o", "first.tif")
    assert done.returncode == 0, (words, done.stderr)
    return gdal.Open("first.tif").ReadAsArray(0, 0, 1, 1)[0, 0]


for i in range(3):
    store(f"scene{i}.tif", i + 1, i)
zipped("scene0.tif")
subprocess.run(["gdaltindex", "index.gpkg", *(f"scene{i}.tif" for i in range(3))], check=True, capture_output=True)

# Chains that read the first scene, and their other inputs.
CHAINS = {
    "list.zfr": (["MergeRasters", "Rasters=scene?.tif"], ["scene0.tif", "scene2.tif"]),
    "catalog.zfr": (["Mosaic", "Catalog=index.gpkg"], ["scene0.tif", "index.gpkg"]),
    "zipped.zfr": (["Arithmetic", "Raster=/vsizip/scenes.zip/scene0.tif", "Raster2=0"], ["scenes.zip"]),
    "outer.zfr": (["CompositeBand", 'Rasters=["list.zfr", "list.zfr"]'], ["scene1.tif", "list.zfr"]),
}
for chain, (words, files) in CHAINS.items():
    assert run(*words, "-o", chain).returncode == 0, chain
    for file in files:
        with open(file, "rb") as opened:
            before = opened.read()
        for source in (words, [chain]):
            done = run(*source, "-o", file)
            assert done.returncode == 1 and file in done.stderr, (source, file, done.stderr)
        with open(file, "rb") as opened:
            assert opened.read() == before, (chain, file)

for chain in CHAINS:
    cached = "RasterCache", f"Raster={chain}", "CacheLocation=caches"
    assert first_pixel(*cached) == 1, chain
    store("scene0.tif", 9)
    zipped("scene0.tif")
    assert first_pixel(*cached) == 9, chain
    store("scene0.tif", 1)
    zipped("scene0.tif")
    shutil.rmtree("caches")

# A file at the location of a cache is not necessarily a cache.
assert first_pixel("CachedRasterFunction", "Raster=scene0.tif", "CacheLocation=.", "CacheBaseName=scene2") == 1

# Recast does not affect other uses of the chain. This one multiplies scene1.tif, which contains 2, by the gain.
with open("product.json", "w", encoding="utf-8") as template:
    template.write("""{"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "scene1.tif", "Operation": 3,
        "Raster2": {"type": "RasterFunctionVariable", "name": "Gain", "value": 2}}}""")
assert run("product.json", "-o", "product.zfr").returncode == 0
recast = """{"rasterFunction": "Recast", "rasterFunctionArguments":
    {"Raster": "product.zfr", "Arguments": {"Gain": 6}}}"""
assert first_pixel("Arithmetic", f"Raster={recast}", "Raster2=product.zfr", "Operation=Difference") == 2 * 6 - 2 * 2

# Recast also changes variables of chains in files that the chain reads. No chain has a variable "Loss".
for chain, inputs in {"sum.zfr": ("Arithmetic", "Raster=product.zfr", "Raster2=100", "Operation=Sum"),
                      "bands.zfr": ("CompositeBand", 'Rasters=["product.zfr", "scene1.tif"]')}.items():
    assert run(*inputs, "-o", chain).returncode == 0
    before = first_pixel(chain)
    assert first_pixel("Recast", f"Raster={chain}", 'Arguments={"Gain": 6}') == before + 2 * (6 - 2), chain
    assert first_pixel("Recast", f"Raster={chain}", 'Arguments={"Loss": 6}') == before, chain

for i in range(3):
    os.remove(f"scene{i}.tif")
gone = run("catalog.zfr", "-o", "gone.tif")
assert gone.returncode == 1 and not os.path.exists("gone.tif"), gone.stderr
