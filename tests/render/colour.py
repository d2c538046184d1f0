#!/usr/bin/python3
"""Passes colours to `render` in every form, and compares them with gdal_translate, colorsys and GDAL's own palettes."""
import colorsys
import json
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

random = np.random.default_rng(1)
CODES = write("codes.tif", np.array([[0, 255]], "u1"))


def run(*words):
    return subprocess.run([os.path.abspath(sys.argv[1]), *words], capture_output=True, text=True, cwd=FOLDER)


def function(name, **arguments):
    return {"rasterFunction": name, "rasterFunctionArguments": arguments}


def text_file(name, text):
    with open(f"{FOLDER}/{name}", "w") as file:
        file.write(text)
    return f"{FOLDER}/{name}"


def check_expansion():
    """Indices become the same colours as in GDAL, also if there are more than 256, or if a colour contains the number
    that is the input's NoData value."""
    for kind, count in ("u1", 256), ("u2", 1000):
        classes = write("classes.tif", random.integers(0, count, (301, 1100)).astype(kind))
        table = gdal.ColorTable()
        for value, colour in enumerate(random.integers(0, 256, (count, 3)).tolist()):
            table.SetColorEntry(value, tuple(colour))
        data = gdal.Open(classes, gdal.GA_Update)
        data.GetRasterBand(1).SetColorTable(table)
        data.GetRasterBand(1).SetNoDataValue(255)
        has_data = data.ReadAsArray() != 255
        data = None
        theirs = gdal.Translate("", classes, format="MEM", rgbExpand="rgb").ReadAsArray()
        ours, valid = render("ColormapToRGB", "rgb.tif", "Raster=" + classes)
        assert (valid == has_data).all() and (ours == theirs)[:, valid].all(), kind
        smaller, _ = render("ColormapToRGB", "smaller.tif", "Raster=" + classes, "--size", "500", "150")
        colours = lambda bands: set(map(tuple, bands.reshape(3, -1).T))
        assert colours(smaller) <= colours(theirs), kind  # no colours between those of two classes


def check_colours_in_files():
    """All bytes keep their colours, signed ones too."""
    for kind in "u1", "i1", "u2":
        data, table = gdal.Open(write("classes.tif", np.array([[1, 7, 44]], kind)), gdal.GA_Update), gdal.ColorTable()
        table.SetColorEntry(44, (10, 20, 30))
        data.GetRasterBand(1).SetColorTable(table)
        data = None
        render("Identity", "kept.tif", f"Raster={FOLDER}/classes.tif")
        data = gdal.Open(f"{FOLDER}/kept.tif")
        assert data.GetRasterBand(1).GetColorTable().GetColorEntry(44)[:3] == (10, 20, 30), kind


def check_forms():
    """All forms of a ramp from blue at 0 to red at 255."""
    file = text_file("two.clr", "0 0 0 255\n255 255 0 0\n")
    ramp = dict(type="algorithmic", fromColor=[0, 0, 255, 255], toColor=[255, 0, 0, 255], algorithm="toviCIELabAlgorithm")
    direct = ["Colormap", "Raster=" + CODES]
    variable = text_file("variable.json", json.dumps(function("Colormap", Raster=CODES, Colormap="$Colours")))
    written = text_file("written.json", json.dumps(function("Colormap", Raster=CODES, ColormapFile=file)))
    assert run(*direct, "ColorRamp=" + json.dumps(ramp), "-o", "kept.zfr").returncode == 0
    for source, *words in (direct + ["Colormap=blue to red"], direct + ["ColormapName=Spectrum"],
                           direct + ["Colormap=" + file], direct + ["ColormapFile=" + file],
                           direct + ["Colormap=[[0, 0, 0, 255], [255, 255, 0, 0]]"],
                           direct + ["ColorRamp=Blue to Red"], direct + ["ColorRampName=Spectrum"],
                           [variable, "Colours=" + file], [written], [f"{FOLDER}/kept.zfr"]):
        render(source, "coloured.tif", *words)
        shown = gdal.Translate("", f"{FOLDER}/coloured.tif", format="MEM", rgbExpand="rgb").ReadAsArray()
        assert shown[:, 0].T.tolist() == [[0, 0, 255], [255, 0, 0]], words


def check_help_and_messages():
    listing = run("--list", "Colormap").stdout
    assert "NDVI3" in listing and "Yellow to Red" in listing, listing
    unknown = text_file("unknown.json", json.dumps(function("Colormap", Raster=CODES, ColorRamp="Plaid")))
    direct = ["Colormap", "Raster=" + CODES]
    for words, *reasons in ((direct + ["Colormap=Plaid"], "Colormap: Plaid", "Hillshade"),
                            (direct + ["Colormap=[[0, 1]]"], "An entry is not"),
                            (direct + ["Colormap=" + text_file("bad.clr", "0 1 2 3\n1 2\n")], "Colormap: ", "Line 2"),
                            (direct + ['ColorRamp={"type": "multipart"}'], "ColorRamp: ", "no parts"),
                            (direct + ['ColorRamp={"type": "algorithmic"}'], "ColorRamp: ", '"algorithm"'),
                            ([unknown], "ColorRamp: Plaid", "Spectrum")):
        done = run(*words, "-o", "never.tif")
        assert done.returncode == 1 and all(reason in done.stderr for reason in reasons), (words, done.stderr)
    for heights, out, expected in (([[1, 1]], "colours.tif", "does not keep these colours"), ([[1, 1]], "colours.png", ""),
                                   ([[1, 2]], "colours.tif", "lists no colour")):
        done = run("Colormap", "Raster=" + write("heights.tif", np.array(heights, "f4")), "Colormap=[[1, 9, 9, 9]]", "-o", out)
        assert done.returncode == 0 and expected in done.stderr and bool(expected) == bool(done.stderr), done.stderr


def check_colour_models():
    rgb = random.integers(0, 256, (3, 40, 50)).astype("u1")
    hsv, _ = render("ColorspaceConversion", "hsv.tif", "Raster=" + write("rgb.tif", rgb), "--type", "F64")
    want = np.apply_along_axis(lambda pixel: colorsys.rgb_to_hsv(*pixel), 0, rgb.astype(float))
    assert np.allclose(hsv[0] % 240, want[0] * 240) and np.allclose(hsv[1:], [want[1] * 255, want[2]])
    back, _ = render("ColorspaceConversion", "back.tif", f"Raster={FOLDER}/hsv.tif", "ConversionType=HSVToRGB")
    assert (back == rgb).all()


def check_relief_of_a_finer_picture():
    """Reds on both sides of hue 0 stay red when the picture is resampled to the grid of the heights."""
    reds = write("reds.tif", np.tile(np.array([[[255, 255]], [[20, 0]], [[0, 20]]], "u1"), (1, 8, 4)))
    gdal.Translate(f"{FOLDER}/plain.tif", reds, bandList=[1], width=4, height=4)
    relief, _ = render("ShadedRelief", "relief.tif", f"Raster={FOLDER}/plain.tif", "RGB=" + reds)
    inner = relief[:, 1:3, 1:3]
    assert (inner[0] == 180).all() and (inner[1:] < 20).all(), inner  # level ground has the brightness 255 sin(45°)


def check_palette():
    """The colours are about as close to the originals as those of GDAL's median cut, and each is the mean of its
    pixels."""
    y, x = np.mgrid[0:300, 0:2100] / 100
    smooth = np.stack([np.sin(x) * y, np.cos(x / 3 + y) * 3, np.sin(y + 2 * x) + y - 1.5]) * 35 + 128
    rgb = np.clip(smooth + random.normal(0, 4, smooth.shape), 0, 255).astype("u1")
    picture = write("picture.tif", rgb)
    indices, valid = render("RGBToColormap", "indices.tif", "Raster=" + picture)
    ours = gdal.Translate("", f"{FOLDER}/indices.tif", format="MEM", rgbExpand="rgb").ReadAsArray().astype(float)
    assert valid.all() and len(np.unique(indices)) == 255
    for band in range(3):
        means = np.bincount(indices.ravel(), rgb[band].ravel()) / np.bincount(indices.ravel())
        assert (np.floor(means + 0.5)[indices] == ours[band]).all()

    data, table = gdal.Open(picture), gdal.ColorTable()
    gdal.ComputeMedianCutPCT(*(data.GetRasterBand(band) for band in (1, 2, 3)), 255, table)
    sample = rgb.reshape(3, -1).T[::97].astype(float)
    palette = np.array([table.GetColorEntry(i)[:3] for i in range(table.GetCount())])
    their_error = np.linalg.norm(sample[:, None] - palette, axis=2).min(axis=1).mean()
    assert np.linalg.norm(ours - rgb, axis=0).mean() < 1.1 * their_error


check_expansion()
check_colours_in_files()
check_forms()
check_help_and_messages()
check_colour_models()
check_relief_of_a_finer_picture()
check_palette()
