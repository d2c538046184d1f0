#!/usr/bin/python3
"""Functions written in Python return the same as their classes with numpy arrays, and only trusted ones run."""
import ctypes
import json
import os
import re
import shlex
import signal
import subprocess
import sys
import time
from types import SimpleNamespace

import numpy as np
from osgeo import gdal, ogr

TESTS = os.path.dirname(os.path.abspath(__file__)) + "/.."
EXAMPLES = os.path.abspath(TESTS + "/../examples")
sys.path += [TESTS, EXAMPLES]
sys.dont_write_bytecode = True
from rasters import FOLDER, render, write
from smooth_difference import SmoothDifference


def direct(values, valid, radius):
    """Applies the example's class to the whole raster at once."""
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

# The example for percentiles ignores missing pixels.
series = random.random((5, 20, 30)).astype("f4")
valid = random.random(series.shape) > 0.4
days = [write(f"day-{i}.tif", *day) for i, day in enumerate(zip(series, valid))]
found, found_mask = render("PythonAdapter", "percentile.tif", f"PythonModule={EXAMPLES}/percentile.py", "Percent=30",
                           "ClassName=Percentile", f"Rasters={json.dumps(days)}", "--trust", EXAMPLES)
expected = np.nanpercentile(np.where(valid, series, np.nan), 30, axis=0)
assert (found_mask == valid.any(0)).all() and np.allclose(found.reshape(20, 30)[found_mask], expected[found_mask])


def refused(*words):
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/no.tif"], capture_output=True, text=True)
    assert done.returncode == 1 and not os.path.exists(f"{FOLDER}/no.tif"), words
    return done.stderr


raster = f"Raster={FOLDER}/u1.tif"
assert "trusted" in refused("PythonAdapter", *module, raster)
assert "trusted" in refused("PythonAdapter", *module, raster, "--trust", FOLDER)
assert "It has" in refused("PythonAdapter", *module, raster, "Radios=2", "--trust", EXAMPLES)  # lists the arguments
assert "Radius" in refused("PythonAdapter", *module, raster, "Radius=wide", "--trust", EXAMPLES)

# A template can name a module, but not allow it to run.
with open(f"{FOLDER}/template.json", "w", encoding="utf-8") as file:
    json.dump({"rasterFunction": "PythonAdapter",
               "rasterFunctionArguments": {"PythonModule": f"{EXAMPLES}/smooth_difference.py",
                                           "ClassName": "SmoothDifference", "Raster": "$$"}}, file)
assert "trusted" in refused(f"{FOLDER}/template.json", raster)
with open(f"{FOLDER}/template.json", encoding="utf-8") as file:
    said = refused("RasterCollection", f"RasterCollection={FOLDER}/u1.tif", "AggregationFunction=" + file.read())
assert "--trust FOLDER" in said and said.count("\n") == 1, said
plain, _ = render(f"{FOLDER}/template.json", "template.tif", raster, "--trust", EXAMPLES)
assert plain.shape == (2, 431, 700)

# Several threads start with a module that leaves the import of numpy to the program.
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


# The classes and commands in the page for authors.
with open(f"{EXAMPLES}/python-classes.md", encoding="utf-8") as file:
    page = file.read()
for name, text in re.findall(r"`(\w+\.py)`[^`]*```python\n(.*?)```", page, re.DOTALL):
    with open(f"{FOLDER}/{name}", "w", encoding="utf-8") as file:
        file.write(text)
heights = random.random((600, 500)).astype("f4") * 1000
colours = (random.random((4, 300, 400)) * 10000).astype("u2")
write("elevation.tif", heights)
image = gdal.Open(write("image.tif", colours), gdal.GA_Update)
for band, name in enumerate(["Blue", "Green", "Red", "NearInfrared"]):
    image.GetRasterBand(band + 1).SetDescription(name)
image = None
commands = re.findall(r"^    (render .*)$", page, re.MULTILINE)
assert len(commands) == 3
for command in commands:
    subprocess.run([sys.argv[1], *shlex.split(command)[1:]], cwd=FOLDER, check=True)
assert np.allclose(gdal.Open(f"{FOLDER}/feet.tif").ReadAsArray(), heights / 0.3048)
red, infrared = colours[2:].astype("f8")
greenness = (infrared - red) / (infrared + red)
found = gdal.Open(f"{FOLDER}/greenness.tif")
valid = found.GetRasterBand(1).GetMaskBand().ReadAsArray() != 0
assert (valid == (greenness >= 0.3)).mean() > 0.9999 and np.allclose(found.ReadAsArray()[valid], greenness[valid])
subprocess.run([sys.argv[1], *shlex.split(commands[-1].replace(".geojson", ".gpkg"))[1:]], cwd=FOLDER, check=True)
for extension in "geojson", "gpkg":
    file = ogr.Open(f"{FOLDER}/peaks.{extension}")
    peaks = [peak["Height"] for peak in file.GetLayer(0)]
    assert peaks == [heights[row:row + 250, column:column + 250].max() for row in (0, 250, 500) for column in (0, 250)]

# A Python program can load the library, too.
try:
    ctypes.CDLL(os.path.abspath(os.path.dirname(sys.argv[1])) + "/libquarnelpython.so")
except OSError as error:
    assert "san_" in str(error), error  # a build with sanitizers needs a program with them

# What a class prints and logs is not lost, its processes end with the program, and lost fractions cause a warning.
with open(f"{FOLDER}/Busy.py", "w", encoding="utf-8") as file:
    file.write("""
import atexit
import multiprocessing
import os
import time

log = open("log.txt", "w")


class Busy:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster"}, {"Name": "Rest", "DataType": "Numeric", "Value": 0}]

    def configuration(self, arguments):
        self.pool = multiprocessing.Pool(2)
        self.rest = arguments["Rest"]
        with open("processes", "w") as file:
            print(*(process.pid for process in self.pool._pool), file=file)
        os.rename("processes", "processes.txt")
        atexit.register(print, "the end")

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        log.write("seen")
        time.sleep(self.rest)
        output.pixels[0][:] = inputs["Raster"].pixels[0] / self.pool.map(abs, [-3])[0]
""")
words = [sys.argv[1], "PythonAdapter", "PythonModule=Busy.py", "Raster=u1.tif", "--trust", ".", "-o", "busy.tif"]


def has_ended(process):
    try:
        os.kill(int(process), 0)
    except ProcessLookupError:
        return True
    return False


def expect_no_processes():
    with open(f"{FOLDER}/processes.txt", encoding="utf-8") as file:
        processes = file.read().split()
    end = time.monotonic() + 10
    while not all(map(has_ended, processes)) and time.monotonic() < end:
        time.sleep(0.05)
    assert len(processes) == 2 and all(map(has_ended, processes))
    os.remove(f"{FOLDER}/processes.txt")


done = subprocess.run(words, cwd=FOLDER, capture_output=True, text=True, check=True)
assert "the end" in done.stdout and "Busy.py:25: " in done.stderr and "float32" in done.stderr, done
with open(f"{FOLDER}/log.txt", encoding="utf-8") as file:
    assert "seen" in file.read()
expect_no_processes()
stopped = subprocess.Popen([*words, "Rest=0.2"], cwd=FOLDER, stderr=subprocess.DEVNULL, stdout=subprocess.DEVNULL)
while not os.path.exists(f"{FOLDER}/processes.txt") and stopped.poll() is None:
    time.sleep(0.05)
stopped.send_signal(signal.SIGTERM)
assert stopped.wait() == -signal.SIGTERM
expect_no_processes()

# Rows that are still in memory when the program ends are written, too.
with open(f"{FOLDER}/Rows.py", "w", encoding="utf-8") as file:
    file.write("""
import csv

rows = csv.writer(open("rows.csv", "a"))


class Rows:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster"}]

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        rows.writerow(["seen", *top_left])
        output.pixels[0][:] = inputs["Raster"].pixels[0]
""")
subprocess.run([sys.argv[1], "PythonAdapter", "PythonModule=Rows.py", "Raster=u1.tif", "--trust", ".", "-o", "rows.tif"],
               cwd=FOLDER, check=True)
with open(f"{FOLDER}/rows.csv", encoding="utf-8") as file:
    assert "seen,0,0" in file.read()

# Values beyond the output's type cause a warning, unless the class corrects or masks them. So do names of bands that do
# not exist.
with open(f"{FOLDER}/Bytes.py", "w", encoding="utf-8") as file:
    file.write("""
class Bytes:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster"}, {"Name": "After", "DataType": "String", "Value": ""}]

    def configuration(self, arguments):
        return {"After": arguments["After"], "ExtractBands": ["Heat"]}

    def update_raster_info(self, arguments, inputs, output):
        output["pixel_type"] = "uint8"

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        values = inputs["Raster"].pixels[0].round() * 2.0
        output.pixels[0][:] = values
        if configuration["After"] == "clip":
            output.pixels[0][values > 255] = 255
        if configuration["After"] == "mask":
            output.masks[0][values > 255] = 0
""")
for after, warns in [("", True), ("clip", False), ("mask", False)]:
    done = subprocess.run([sys.argv[1], "PythonAdapter", "PythonModule=Bytes.py", "Raster=elevation.tif",
                           f"After={after}", "ExtentType=Union", "--trust", ".", "-o", "bytes.tif"], cwd=FOLDER, capture_output=True,
                          text=True, check=True)
    assert ("Bytes.py:14: UserWarning: Pixels of type uint8 can be 0 to 255" in done.stderr) == warns, done.stderr
    assert "does not name its bands Heat" in done.stderr and "ExtentType does nothing" in done.stderr, done.stderr

# Arguments that a class declares as optional can be omitted, but not the others.
with open(f"{FOLDER}/Choosing.py", "w", encoding="utf-8") as file:
    file.write("""
class Choosing:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster", "Required": True}, {"Name": "Other", "DataType": "Raster"},
                {"Name": "Factor", "DataType": "Numeric", "Required": True}]

    def configuration(self, arguments):
        return {"Factor": arguments["Factor"]}

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        output.pixels[0][:] = inputs["Raster"].pixels[0] * configuration["Factor"]
""")
words = [sys.argv[1], "PythonAdapter", "PythonModule=Choosing.py", "--trust", ".", "-o", "chosen.tif"]
for more, is_complete in ((["Raster=elevation.tif", "Factor=2"], True), (["Other=elevation.tif", "Factor=2"], False),
                       (["Raster=elevation.tif"], False)):
    done = subprocess.run([*words, *more], cwd=FOLDER, capture_output=True, text=True)
    assert (done.returncode == 0) == is_complete == (" needs " not in done.stderr), done.stderr
assert np.allclose(gdal.Open(f"{FOLDER}/chosen.tif").ReadAsArray(), heights * 2)

# A function that may not run cannot return features either.
subprocess.run([sys.argv[1], "PythonAdapter", "PythonModule=Feet.py", "Raster=elevation.tif", "--trust", ".", "-o",
                "feet.zfr"], cwd=FOLDER, check=True)
for words in (["P2V", f"Raster={FOLDER}/feet.zfr"], ["Identity", f"Raster={FOLDER}/feet.zfr"]):
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/no.{'geojson' if words[0] == 'P2V' else 'tif'}"],
                          capture_output=True, text=True)
    assert done.returncode == 1 and "trusted" in done.stderr, done.stderr
assert not os.path.exists(f"{FOLDER}/no.geojson") and not os.path.exists(f"{FOLDER}/no.tif")
