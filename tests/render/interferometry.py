#!/usr/bin/python3
"""Computes the subsidence of the ground from two simulated radar images, with the template of the examples."""
import glob
import importlib
import json
import os
import re
import shutil
import subprocess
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
# For each pixel of the first image: column and row of the same place in the second one, and the phase difference.
TRUTH = gdal.Open(f"{FOLDER}/truth.tif").ReadAsArray()
TEMPLATE = f"{TESTS}/../examples/interferogram.json"
INPUTS = [f"Before={FOLDER}/before.SAFE", f"After={FOLDER}/after.SAFE", f"Height={FOLDER}/heights.tif",
          "AboveSea=false", "First=1", "Last=3"]


def arguments_of(function):
    """Returns a function's arguments in the template, where each function is the main input of the previous one."""
    with open(TEMPLATE) as file:
        found = json.load(file)
    while found["rasterFunction"] != function:
        found = found["rasterFunctionArguments"]["Raster"]
    return found["rasterFunctionArguments"]


def by_pixels(chain):
    """Renders a part of the template in the pixels of the radar image, and not on the map."""
    on_image = {"Raster": chain, "GeodataXform": [{"type": "IdentityTransform"}], "XCellsize": 1, "YCellsize": 1}
    with open(f"{FOLDER}/part.json", "w") as file:
        json.dump({"rasterFunction": "Geometric", "rasterFunctionArguments": on_image}, file)
    return render(f"{FOLDER}/part.json", "part.tif", *INPUTS, "--resampling", "Nearest")


def means(values, rows, columns):
    """Returns the means of complete windows."""
    height, width = values.shape[0] // rows, values.shape[1] // columns
    return values[:height * rows, :width * columns].reshape(height, rows, width, columns).mean((1, 3))


def check_offsets():
    (right, up, *_), valid = by_pixels(arguments_of("RampAndModulate")["MappingRaster"])
    row, column = np.indices(valid.shape)
    assert valid.shape == TRUTH[0].shape and valid.mean() > 0.85
    assert abs(column + right - TRUTH[0])[valid].max() < 0.05
    assert abs(row - up - TRUTH[1])[valid].max() < 0.05


def check_joined_bursts():
    """No window and no strip of lines differs from the truth, not even where bursts meet."""
    samples, valid = by_pixels(arguments_of("ComplexDataFilter")["Raster"])
    phase = np.zeros(samples.shape)
    for burst, first in enumerate(pair.BEFORE.bursts):
        phase[first:first + pair.LINES] = TRUTH[2, burst * pair.LINES:(burst + 1) * pair.LINES]
    inside = np.s_[pair.EDGE_LINES:-16, pair.EDGE_COLUMNS:-16]
    assert valid[inside].mean() > 0.999
    rest = (samples * np.exp(-1j * phase))[inside]
    for window in (20, 38), (4, rest.shape[1]):
        assert abs(np.angle(means(rest, *window))).max() < 0.1, window
    strips = means(abs(rest), 10, rest.shape[1])
    assert abs(strips / strips.mean() - 1).max() < 0.2


def check_map():
    phase, valid = render(TEMPLATE, "map.tif", *INPUTS)
    left, width, _, top, _, height = gdal.Open(f"{FOLDER}/map.tif").GetGeoTransform()
    row, column = np.indices(phase.shape) + 0.5
    sinking = pair.sinking(np.radians(left + column * width), np.radians(top + row * height))
    error = means(np.exp(1j * (phase - pair.PHASE_OF_METRE * sinking)), 8, 8)[means(valid, 8, 8) == 1]
    assert len(error) > 200 and abs(np.angle(error)).max() < 0.1

    # The image contains the wavelength to which its phases refer.
    with open(TEMPLATE) as file, open(f"{FOLDER}/metres.json", "w") as converted:
        json.dump({"rasterFunction": "UnitConversion", "rasterFunctionArguments": {
            "Raster": json.load(file), "FromUnit": "Radians", "ToUnit": "Displacement"}}, converted)
    metres, valid = render(f"{FOLDER}/metres.json", "metres.tif", *INPUTS)
    assert np.allclose(metres[valid], -phase[valid] / pair.PHASE_OF_METRE, rtol=1e-5)


def check_files_between_steps():
    """A chain with files between its steps gives the same pixels as the whole chain. The files are sufficient."""
    def step(function, out, image, *values):
        render(function, out, f"Raster={FOLDER}/{image}", *values)

    heights, first = f"DEM={FOLDER}/heights.tif", f"ReferenceRaster={FOLDER}/first.tif"
    for name, out in ("before.SAFE", "first.tif"), ("after.SAFE", "second.tif"):
        step("TOPSARSplit", out, name, "FirstBurstIndex=1", "LastBurstIndex=3")
    os.rename(f"{FOLDER}/after.SAFE", f"{FOLDER}/moved.SAFE")
    step("RampAndModulate", "deramped.tif", "second.tif", "Operation=DERAMPING")
    step("Coregistration", "coregistered.tif", "deramped.tif", first, heights)
    step("CoregistrationMapping", "mapping.tif", "second.tif", first, heights)
    step("RampAndModulate", "reramped.tif", "coregistered.tif", f"SecondaryRaster={FOLDER}/second.tif",
         f"MappingRaster={FOLDER}/mapping.tif", "Operation=RERAMPING/REMODULATION")
    step("GenerateInterferogram", "interferogram.tif", "reramped.tif", first)
    step("SubtractFlatEarthPhase", "without_earth.tif", "interferogram.tif", first)
    step("RemoveTopographicPhase", "without_terrain.tif", "without_earth.tif", first, heights)
    step("Deburst", "deburst.tif", "without_terrain.tif")
    step("ComplexDataFilter", "filtered.tif", "deburst.tif", "OuterBlockWidth=32")
    step("ComplexMultilook", "multilooked.tif", "filtered.tif", "AzimuthFactor=2", "RangeFactor=8")
    step("Geometric", "georeferenced.tif", "multilooked.tif", heights)  # by the orbit, since heights are given
    cut, valid = render("Complex", "phase.tif", f"Raster={FOLDER}/georeferenced.tif", "ValueType=Phase")
    os.rename(f"{FOLDER}/moved.SAFE", f"{FOLDER}/after.SAFE")
    whole, valid_whole = render(TEMPLATE, "whole.tif", *INPUTS)
    assert (valid == valid_whole).all() and (cut[valid] == whole[valid]).all()

    def refuse(words, function, image, *values):
        command = [sys.argv[1], function, f"Raster={FOLDER}/{image}", *values, "-o", f"{FOLDER}/none.tif"]
        done = subprocess.run(command, capture_output=True, text=True)
        assert done.returncode and words in done.stderr, done.stderr

    refuse("already been removed", "SubtractFlatEarthPhase", "without_earth.tif", first)
    refuse("clip the image", "Deburst", "georeferenced.tif")


def check_paths_of_a_product():
    """Products can be read from an archive, and a single image by a part of its name. Calibrated complex
    images are refused, because GDAL lists them without calibrating them."""
    product = "S1A_IW_SLC__1SDV_20210401.SAFE"
    shutil.copytree(f"{FOLDER}/before.SAFE", f"{FOLDER}/packed/{product}")
    archive = shutil.make_archive(f"{FOLDER}/product", "zip", f"{FOLDER}/packed", product)
    window = "--window", "100", "100", "50", "40"
    expected, _ = render("Identity", "a.tif", f"Raster={FOLDER}/before.SAFE", *window)
    assert expected.any()
    with open(f"{FOLDER}/beside.json", "w") as template:
        json.dump({"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "before.SAFE\\IW1_VV"}}, template)
    assert (render(template.name, "b.tif", *window)[0] == expected).all()
    for path in archive, f"{archive}\\IW1_VV", f"{FOLDER}/before.SAFE\\VV":
        samples, _ = render("Identity", "b.tif", f"Raster={path}", *window)
        assert (samples == expected).all(), path
    # A product folder with two polarisations returns both.
    both = f"{FOLDER}/both.SAFE"
    shutil.copytree(f"{FOLDER}/before.SAFE", both)
    for path in glob.glob(f"{both}/**/*-vv.*", recursive=True):
        shutil.copy(path, path.replace("-vv.", "-vh."))
    parts = (r'<xfdu:contentUnit unit.*?</xfdu:contentUnit>|<metadataObject ID="annotated">.*?(?=<metadataObject ID="pl)|'
             r'<dataObject ID="annotation".*?(?=\n</dataObjectSection>)')
    names = r'(annotated|calibrated|annotation|calibration|pixels)(?=[" ])'
    twice = lambda found: found[0] + re.sub(names, r"\1-2", found[0]).replace("-vv.", "-vh.")
    with open(f"{both}/manifest.safe", "r+") as file:
        text = re.sub(parts, twice, file.read(), flags=re.S)
        file.seek(0)
        file.write(text)
    with open(f"{both}/annotation/s1a-iw1-slc-vh.xml", "r+") as file:
        text = file.read().replace(">VV<", ">VH<")
        file.seek(0)
        file.write(text)
    samples, _ = render("Identity", "b.tif", f"Raster={both}", *window)
    assert samples.shape == (2, *expected.shape) and (samples == expected).all()
    command = [sys.argv[1], "Identity", f"Raster={FOLDER}/before.SAFE\\BETA0:IW1_VV", "-o", f"{FOLDER}/c.tif"]
    assert "no such raster" in subprocess.run(command, capture_output=True, text=True).stderr


check_offsets()
check_joined_bursts()
check_map()
check_files_between_steps()
check_paths_of_a_product()
