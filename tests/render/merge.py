#!/usr/bin/python3
"""Compares `render` with numpy: lists of rasters merged by each operator, and a raster blended into another."""
import json
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

RANDOM = np.random.default_rng(3)
CELL = 10
LEFT, TOP = 500000, 5200000
ROWS, COLUMNS = 190, 330
PLACES = ((0, 0), (40, 110), (75, 60), (20, 215))  # row and column of each tile of 115 x 115 cells
SIDE = 115


def make_tiles():
    """Returns tiles with missing pixels, each on the grid of the whole, with NaN where a tile has no pixel."""
    layers = []
    for i, (row, column) in enumerate(PLACES):
        values = RANDOM.integers(0, 4000, (SIDE, SIDE), "i2")
        valid = RANDOM.random((SIDE, SIDE)) > 0.2
        write(f"tile{i}.tif", values, valid, (LEFT + CELL * column, CELL, 0, TOP - CELL * row, 0, -CELL))
        layer = np.full((ROWS, COLUMNS), np.nan)
        layer[row:row + SIDE, column:column + SIDE] = np.where(valid, values, np.nan)
        layers.append(layer)
    return np.array(layers)


def first_of(layers):
    merged = layers[-1].copy()
    for layer in layers[-2::-1]:
        merged = np.where(np.isnan(layer), merged, layer)
    return merged


def check_operators(layers):
    covered = ~np.isnan(layers).all(axis=0)
    expected = dict(First=first_of(layers), Last=first_of(layers[::-1]))
    for name, combine in dict(Min=np.nanmin, Max=np.nanmax, Sum=np.nansum, Mean=np.nanmean).items():
        expected[name] = np.full(covered.shape, np.nan)
        expected[name][covered] = combine(layers[:, covered], axis=0)
    for i in range(len(layers)):
        subprocess.run([sys.argv[1], "Identity", f"Raster={FOLDER}/tile{i}.tif", "-o", f"{FOLDER}/chain{i}.zfr"], check=True)
    for name, wanted in expected.items():
        tiles = f"{FOLDER}/tile*.tif"
        several = json.dumps([f"{FOLDER}/{name}" for name in ("tile0.tif", "tile[12].tif", "t*3.tif")])
        for function, argument, rasters in (("MergeRasters", "MosaicOperator", json.dumps([tiles])),
                                            ("MergeRasters", "MosaicOperator", several),
                                            ("MergeRasters", "MosaicOperator", f"{FOLDER}/chain*.zfr"),
                                            # a pattern that also matches the folder
                                            ("MosaicRasters", "MosaicType", f"{FOLDER[:-1]}?/tile*.tif")):
            values, valid = render(function, "merged.tif", f"Rasters={rasters}", f"{argument}={name}")
            assert (valid == covered).all(), (function, name)
            # A running mean of integers is rounded.
            difference = np.abs(values[valid] - wanted[valid]).max()
            assert difference <= (0.5 if name == "Mean" else 0), (function, name, difference)


def check_blend():
    """Missing pixels near valid ones are a mixture of these and the background, weighted by distance."""
    radius, side = 3, 40
    front = RANDOM.uniform(0, 100, (side, side)).astype("f4")
    valid = RANDOM.random((side, side)) > 0.7
    valid[20:32, 5:25] = False
    behind = RANDOM.uniform(200, 300, (side, side)).astype("f4")
    placement = (LEFT, CELL, 0, TOP, 0, -CELL)
    extent = f"{LEFT} {TOP - CELL * side} {LEFT + CELL * side} {TOP}"
    blended, all_valid = render("Blend", "blended.tif", f"Raster={write('front.tif', front, valid, placement)}",
                                f"BackgroundRaster={write('behind.tif', behind, None, placement)}",
                                f"Radius={radius}", f"Extent={extent}")
    assert all_valid.all()
    expected = np.where(valid, front, behind).astype("f8")
    for row, column in np.argwhere(~valid):
        near = [(y, x) for y in range(row - radius, row + radius + 1) for x in range(column - radius, column + radius + 1)
                if 0 <= y < side and 0 <= x < side and valid[y, x]]
        if not near:
            continue
        squares = np.array([(y - row) ** 2 + (x - column) ** 2 for y, x in near], "f8")
        mean = np.average([front[place] for place in near], weights=1 / squares)
        nearest = min(squares.min(), radius ** 2)
        away = (radius - np.sqrt(nearest) + 1) ** 2
        expected[row, column] = (behind[row, column] / away + mean / nearest) / (1 / away + 1 / nearest)
    assert np.abs(blended - expected).max() < 1e-4
    # The mean of equal values must not be smaller than they are.
    around_hole = np.ones((side, side), bool)
    around_hole[10:25, 12:30] = False
    for kind in "u1", "i2":
        plain = write("plain.tif", np.full((side, side), 100, kind), around_hole, placement)
        filled, seen = render("Blend", "filled.tif", "Raster=" + plain)
        assert (filled[seen] == 100).all() and seen.sum() > around_hole.sum()


def check_rows_from_the_south():
    """Grids of points are placed correctly, also if they begin at 0, 0, or if the other raster declares a NoData
    value."""
    heights = np.add.outer(np.arange(20), 3 * np.arange(20)).astype("f4") + 200
    for left, bottom in (0, 0), (1000, 2000):
        path = write("heights.tif", heights, placement=(left, 1, 0, bottom + 20, 0, -1))
        gdal.Translate(f"{FOLDER}/north.tif", path, noData=-9999)
        with open(f"{FOLDER}/south.xyz", "w") as file:
            for row, column in np.ndindex(20, 20):
                file.write(f"{left + column + 0.5} {bottom + row + 0.5} {heights[19 - row, column] - 1}\n")
        gdal.Translate(f"{FOLDER}/south.grd", f"{FOLDER}/south.xyz", format="GSBG")
        for south in f"{FOLDER}/south.xyz", f"{FOLDER}/south.grd":
            both = f'Rasters=["{FOLDER}/north.tif", "{south}"]'
            for words, expected in ((("Identity", f"Raster={south}"), heights - 1),
                                    (("MergeRasters", both, "MosaicOperator=Sum"), 2 * heights - 1),
                                    (("MosaicRasters", both, "MosaicType=Sum"), 2 * heights - 1),
                                    (("CompositeBand", both), np.array([heights, heights - 1])),
                                    (("RasterCalculator", both, "InputNames=N,S", "Expression=con(isnull(S), 0, N - S)"),
                                     np.ones((20, 20)))):
                values, valid = render(words[0], "out.tif", *words[1:])
                assert valid.all() and np.array_equal(values, expected), (left, words)


def check_names_and_units():
    """The output has the name of the rasters that have one, in any order, but a unit only if all rasters have it."""
    def band(name, unit=None, title=None):
        path = write(name, np.full((2, 3), 7, "f4"))
        file = gdal.Open(path, gdal.GA_Update)
        if unit: file.GetRasterBand(1).SetUnitType(unit)
        if title: file.GetRasterBand(1).SetDescription(title)
        return path

    unnamed, metres, feet = band("unnamed.tif"), band("metres.tif", "m", "depth"), band("feet.tif", "ft", "depth")
    formula = "RasterCalculator", "InputNames=a,b,c"
    for words in ("MergeRasters",), ("MosaicRasters",), (*formula, "Expression=con(a > 99, b, con(b > 99, a, c))"), \
                 (*formula, "Expression=a + b + c"):
        for rasters, unit in (((metres, unnamed, unnamed), ""), ((metres, metres, metres), "m"),
                              ((metres, metres, feet), "")):
            done = subprocess.run([sys.argv[1], *words, f"Rasters={json.dumps(rasters)}", "-o", f"{FOLDER}/named.tif"],
                                  capture_output=True, text=True, check=True)
            file = gdal.Open(f"{FOLDER}/named.tif")
            made = file.GetRasterBand(1)
            # For different units, the warning suggests to convert one with "UnitConversion or a factor".
            assert made.GetUnitType() == unit and ("or a factor" in done.stderr) == (feet in rasters), (words, rasters, done.stderr)
            if "+" not in words[-1]: assert made.GetDescription() == "depth", (words, rasters, made.GetDescription())

    def messages(*words):
        return subprocess.run([sys.argv[1], *words], capture_output=True, text=True, cwd=FOLDER).stderr

    for path in "area.tif", "area.nc":  # square feet are not metres
        assert messages("Arithmetic", f"Raster={feet}", f"Raster2={feet}", "Operation=Product", "-o", path) == ""
        file = gdal.Open(f"{FOLDER}/{path}")
        assert file.GetRasterBand(1).GetUnitType() == ""
    band("power.tif", "dB")
    for raster in "power.tif", '{"rasterFunction": "UnitConversion", "rasterFunctionArguments": ' \
                               '{"Raster": "power.tif", "ToUnit": "Intensity"}}':
        for words in ["Statistics"], ["Identity", "--size", "1", "1"]:
            said = messages(*words[:1], f"Raster={raster}", *words[1:], "-o", "mean.tif")
            assert ("means of decibels" in said) == (raster == "power.tif"), (words, raster, said)


def check_colours():
    """A single band in a mosaic with colour images becomes grey, or gets the colours of its table."""
    right_half = np.arange(36).reshape(6, 6) % 6 > 2

    def flat(name, valid, numbers, table=()):
        path = write(name, np.stack([np.full((6, 6), number, "u1") for number in numbers]), valid)
        file, colours = gdal.Open(path, gdal.GA_Update), gdal.ColorTable()
        for code, colour in enumerate(table): colours.SetColorEntry(code, colour)
        if table: file.GetRasterBand(1).SetColorTable(colours)
        return path, np.reshape(table[numbers[0]] if table else numbers * (3 // len(numbers)), (3, 1, 1))

    # The value of each band and, for classes, the colour table.
    picture, grey = ((10, 20, 30),), ((200,),)
    classes, others = ((2,), ((0, 0, 0), (9, 8, 7), (60, 170, 60))), ((1,), ((0, 0, 0), (90, 80, 70), (6, 17, 6)))
    for pair in ((picture, grey), (grey, picture), (classes, picture), (picture, classes), (classes, others)):
        (front, shown), (back, behind) = flat("front.tif", right_half, *pair[0]), flat("back.tif", None, *pair[1])
        blended, _ = render("Blend", "blended.tif", f"Raster={front}", f"BackgroundRaster={back}", "Radius=0")
        np.testing.assert_array_equal(blended, np.where(right_half, shown, behind), str(pair))


def check_seams():
    """Heights continue evenly from tile to tile, even if the cells of the tiles have different widths."""
    tiles = []
    for top, width in (0, 10), (-200, 15):
        heights = np.tile((top - 10 * np.arange(20.0) - 5)[:, None], 300 // width).astype("f4")
        tiles.append(write(f"width{width}.tif", heights, None, (500000, width, 0, 5200000 + top, 0, -10)))
    for function in "MergeRasters", "MosaicRasters":
        heights, _ = render(function, "finer.tif", f"Rasters={json.dumps(tiles)}", "--size", "150", "200")
        np.testing.assert_allclose(heights[5:-5, 5:-5], np.tile(-2 * np.arange(200.0)[:, None] - 1, 150)[5:-5, 5:-5],
                                   atol=0.01)


check_operators(make_tiles())
check_colours()
check_seams()
check_rows_from_the_south()
check_names_and_units()
check_blend()
