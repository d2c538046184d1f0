#!/usr/bin/python3
"""From two radar images to the ground's sinking, by the template of the examples. The images are simulated."""
import importlib
import json
import os
import sys

import numpy as np
from osgeo import gdal

TESTS = os.path.dirname(os.path.abspath(__file__)) + "/.."
sys.path += [TESTS, TESTS + "/../examples"]
from rasters import FOLDER, render

pair = importlib.import_module("make-radar-pair")
pair.NEAR += 510 * pair.SPACING  # only the middle of the swath
pair.COLUMNS = 480
pair.main(FOLDER)
TRUTH = gdal.Open(f"{FOLDER}/truth.tif").ReadAsArray()
TEMPLATE = f"{TESTS}/../examples/interferogram.json"
INPUTS = [f"Before={FOLDER}/before.SAFE", f"After={FOLDER}/after.SAFE", f"Height={FOLDER}/heights.tif",
          "AboveSea=false", "First=1", "Last=3"]


def arguments_of(function):
    """In the template, where each function is the main input of the one before."""
    with open(TEMPLATE) as file:
        found = json.load(file)
    while found["rasterFunction"] != function:
        found = found["rasterFunctionArguments"]["Raster"]
    return found["rasterFunctionArguments"]


def by_pixels(chain):
    """What a part of the template gives for the pixels of the radar image, not on the map."""
    on_image = {"Raster": chain, "GeodataXform": [{"type": "IdentityTransform"}], "XCellsize": 1, "YCellsize": 1}
    with open(f"{FOLDER}/part.json", "w") as file:
        json.dump({"rasterFunction": "Geometric", "rasterFunctionArguments": on_image}, file)
    return render(f"{FOLDER}/part.json", "part.tif", *INPUTS, "--resampling", "Nearest")


def means(values, rows, columns):
    """Of whole windows."""
    height, width = values.shape[0] // rows, values.shape[1] // columns
    return values[:height * rows, :width * columns].reshape(height, rows, width, columns).mean((1, 3))


def check_offsets():
    (right, up, *_), valid = by_pixels(arguments_of("RampAndModulate")["MappingRaster"])
    row, column = np.indices(valid.shape)
    assert valid.shape == TRUTH[0].shape and valid.mean() > 0.85
    assert abs(column + right - TRUTH[0])[valid].max() < 0.05
    assert abs(row - up - TRUTH[1])[valid].max() < 0.05


def check_joined_bursts():
    """No window and no strip of lines differs from the truth, those where bursts meet included."""
    samples, valid = by_pixels(arguments_of("ComplexDataFilter")["Raster"])
    phase = np.zeros(samples.shape)
    for burst, first in enumerate(pair.BEFORE.bursts):
        phase[first:first + pair.LINES] = TRUTH[2, burst * pair.LINES:(burst + 1) * pair.LINES]
    inside = np.s_[pair.EDGE_LINES:-16, pair.EDGE_COLUMNS:-16]
    assert valid[inside].mean() > 0.999
    left = (samples * np.exp(-1j * phase))[inside]
    for window in (20, 38), (4, left.shape[1]):
        assert abs(np.angle(means(left, *window))).max() < 0.1, window
    strips = means(abs(left), 10, left.shape[1])
    assert abs(strips / strips.mean() - 1).max() < 0.2


def check_map():
    phase, valid = render(TEMPLATE, "map.tif", *INPUTS)
    left, width, _, top, _, height = gdal.Open(f"{FOLDER}/map.tif").GetGeoTransform()
    row, column = np.indices(phase.shape) + 0.5
    sinking = pair.sinking(np.radians(left + column * width), np.radians(top + row * height))
    error = means(np.exp(1j * (phase - pair.PHASE_OF_METRE * sinking)), 8, 8)[means(valid, 8, 8) == 1]
    assert len(error) > 200 and abs(np.angle(error)).max() < 0.1

    # The image knows the wave that its phases are parts of.
    with open(TEMPLATE) as file, open(f"{FOLDER}/metres.json", "w") as converted:
        json.dump({"rasterFunction": "UnitConversion", "rasterFunctionArguments": {
            "Raster": json.load(file), "FromUnit": "Radians", "ToUnit": "Displacement"}}, converted)
    metres, valid = render(f"{FOLDER}/metres.json", "metres.tif", *INPUTS)
    assert np.allclose(metres[valid], -phase[valid] / pair.PHASE_OF_METRE, rtol=1e-5)


check_offsets()
check_joined_bursts()
check_map()
