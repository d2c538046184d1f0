#!/usr/bin/python3
"""Functions written in Python give what their classes give on numpy arrays directly, and only trusted ones run."""
import json
import os
import subprocess
import sys
from types import SimpleNamespace

import numpy as np

TESTS = os.path.dirname(os.path.abspath(__file__)) + "/.."
EXAMPLES = os.path.abspath(TESTS + "/../examples")
sys.path += [TESTS, EXAMPLES]
sys.dont_write_bytecode = True
from rasters import FOLDER, render, write
from smooth_difference import SmoothDifference


def direct(values, valid, radius):
    """The example's class on the whole raster at once."""
    def grow(array):
        return np.pad(array, ((0, 0), (radius, radius), (radius, radius)))

    function, out = SmoothDifference(), SimpleNamespace(pixels=np.zeros(values.shape, "f4"))
    configuration = function.configuration({"Radius": radius})
    block = SimpleNamespace(pixels=grow(values), masks=grow(valid.astype("u1")))
    function.update_pixels({"Raster": block}, (0, 0), {}, configuration, out)
    return out.pixels


random = np.random.default_rng(3)
module = [f"PythonModule={EXAMPLES}/smooth_difference.py", "ClassName=SmoothDifference"]
for kind, radius in [("u1", 1), ("i2", 4), ("f4", 2)]:
    pixels = (random.random((2, 431, 700)) * 200).astype(kind)
    mask = random.random((431, 700)) > 0.1
    words = [*module, "Raster=" + write(f"{kind}.tif", pixels, mask), f"Radius={radius}", "--trust", EXAMPLES]
    found, found_mask = render("PythonAdapter", f"{kind}-out.tif", *words)
    assert found.dtype == "f4" and (found_mask == mask).all(), kind
    assert (found[:, mask] == direct(pixels, np.broadcast_to(mask, pixels.shape), radius)[:, mask]).all(), kind


def refused(*words):
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/no.tif"], capture_output=True, text=True)
    assert done.returncode == 1 and not os.path.exists(f"{FOLDER}/no.tif"), words
    return done.stderr


raster = f"Raster={FOLDER}/u1.tif"
assert "trusted" in refused("PythonAdapter", *module, raster)
assert "trusted" in refused("PythonAdapter", *module, raster, "--trust", FOLDER)
assert "It has" in refused("PythonAdapter", *module, raster, "Radios=2", "--trust", EXAMPLES)
assert "Radius" in refused("PythonAdapter", *module, raster, "Radius=wide", "--trust", EXAMPLES)

# A template names a module, but does not make it run.
with open(f"{FOLDER}/template.json", "w", encoding="utf-8") as file:
    json.dump({"rasterFunction": "PythonAdapter",
               "rasterFunctionArguments": {"PythonModule": f"{EXAMPLES}/smooth_difference.py",
                                           "ClassName": "SmoothDifference", "Raster": "$$"}}, file)
assert "trusted" in refused(f"{FOLDER}/template.json", raster)
plain, _ = render(f"{FOLDER}/template.json", "template.tif", raster, "--trust", EXAMPLES)
assert plain.shape == (2, 431, 700)

# Threads begin together with a module that leaves the import of numpy to the program.
with open(f"{FOLDER}/add_one.py", "w", encoding="utf-8") as file:
    file.write("""
class AddOne:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster", "Required": True}]

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        output.pixels[0][:] = inputs["Raster"].pixels[0] + 1
""")
pixels = np.arange(1200 * 1200, dtype="i4").reshape(1200, 1200)
words = [f"PythonModule={FOLDER}/add_one.py", "ClassName=AddOne", "Raster=" + write("many.tif", pixels)]
found, _ = render("PythonAdapter", "many-out.tif", *words, "--trust", FOLDER)
assert (found == pixels + 1).all()
