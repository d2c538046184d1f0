#!/usr/bin/python3
"""Installs the library, and builds and runs the host of the examples with the installed files only."""
import os
import re
import subprocess
import sys

import numpy as np

sys.path.append(f"{os.path.dirname(os.path.abspath(__file__))}/..")
from rasters import FOLDER, write

build = os.path.dirname(sys.argv[1])  # the argument is the path of `render`
host = os.path.abspath(f"{os.path.dirname(__file__)}/../../examples/host.cpp")
cache = dict(re.findall(r"^(\w+):\w+=(.*)$", open(f"{build}/CMakeCache.txt").read(), re.M))


def run(*command):
    done = subprocess.run(command, capture_output=True, text=True, cwd=FOLDER)
    assert done.returncode == 0 and not done.stderr, done.stderr
    return done.stdout


run("cmake", "--install", build, "--prefix", f"{FOLDER}/installed")
assert "Slope" in run("installed/bin/render", "--list")

libraries = os.path.dirname(subprocess.check_output(["find", f"{FOLDER}/installed", "-name", "libquarnel.so"], text=True))
flags = [flag for flag in cache["CMAKE_CXX_FLAGS"].split() if flag.startswith("-fsanitize")]
run(cache["CMAKE_CXX_COMPILER"], "-std=c++20", *flags, "-Iinstalled/include/quarnel", host, f"-L{libraries}",
    "-lquarnelplatform", f"-Wl,-rpath,{libraries}", "-o", "host")
heights = np.repeat(np.r_[np.zeros(12), 20 * np.arange(12)][None], 24, axis=0)  # flat, then 63 degrees
lines = run("./host", write("heights.tif", heights)).splitlines()
assert lines[12][1:23] == "." * 11 + "#" * 11, lines
