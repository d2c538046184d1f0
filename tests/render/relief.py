#!/usr/bin/python3
"""Compares contours with gdal_contour, and smoothing, flow direction and convolution with numpy."""
import json
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal, osr

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

ROWS, COLUMNS = 301, 1100  # more than one block of the writer on each axis
random = np.random.default_rng(1)
y, x = np.mgrid[0:ROWS, 0:COLUMNS] / 100
hills = 500 + 300 * np.sin(x) * np.cos(1.3 * y) + 40 * np.sin(7 * x + 3 * y)
with_holes = random.random(hills.shape) > 0.02  # a mask: false for missing pixels
with_holes[100:120, 900:1050] = False


def slide(values, dy, dx, outside):
    """Returns the neighbours at this offset."""
    padded = np.pad(values, 40, constant_values=outside)
    return padded[40 + dy:40 + dy + ROWS, 40 + dx:40 + dx + COLUMNS]


def weighted_mean(values, valid, weights, axis):
    sums, found = np.zeros(values.shape), np.zeros(values.shape)
    for offset, weight in enumerate(weights, -(len(weights) // 2)):
        shift = (offset, 0) if axis == 0 else (0, offset)
        present = slide(valid, *shift, False)
        sums += np.where(present, weight * slide(values, *shift, 0), 0)
        found += present * weight
    return np.where(found > 0, sums / np.where(found > 0, found, 1), 0), found > 0


def check_smoothing():
    for valid, sigma, radius in ((np.ones_like(with_holes), 2.5, 6), (with_holes, 2.5, 6), (with_holes, 8, 20)):
        weights = np.exp(-np.arange(-radius, radius + 1.0) ** 2 / (2 * sigma**2))
        means, found = weighted_mean(hills, valid, weights, 0)
        want, _ = weighted_mean(means, found, weights, 1)
        values, valid_out = render("ContourFunction", "smooth.tif", "DEM=" + write("hills.tif", hills, valid),
                                   f"SigmaGaussian={sigma}", "ZFactor=3", "ContourType=SmoothSurface", "--type", "F64")
        assert (valid_out == valid).all()
        assert np.allclose(values[valid], 3 * want[valid], rtol=1e-6), np.abs(values - 3 * want)[valid].max()


def check_colours_of_heights_in_a_vertical_system():
    """The picture has more bands than the heights, and not their unit."""
    gdal.Translate(f"{FOLDER}/levelled.tif", write("hills.tif", hills), outputSRS="EPSG:32633+5773")
    picture, _ = render("ShadedRelief", "relief.tif", f"Raster={FOLDER}/levelled.tif", "ColorRamp=Elevation")
    assert len(picture) == 3 and np.ptp(picture) > 50


def check_heights_in_other_units():
    """A slope of 10 % in a file with heights in feet, also for means, and after their conversion to metres."""
    reference = osr.SpatialReference()
    reference.SetFromUserInput("EPSG:26918+6360")
    ramp = write("feet.tif", np.tile(np.arange(50) / 0.3048006096, (50, 1)))
    gdal.Open(ramp, gdal.GA_Update).SetSpatialRef(reference)
    for step in (("Identity", f"Raster={ramp}"),
                 ("Arithmetic", f"Raster={ramp}", "Raster2=0.3048006096", "Operation=Product"),
                 ("Convolution", f"Raster={ramp}", "Type=Binomial5x5"),
                 ("Convolution", f"Raster={ramp}", "Kernel=[0.333, 0.333, 0.333]", "Columns=3", "Rows=1")):
        render(step[0], "heights.tif", *step[1:])
        slopes, _ = render("Slope", "slopes.tif", f"DEM={FOLDER}/heights.tif", "SlopeType=PercentRise")
        assert np.allclose(slopes[3:-3, 3:-3], 10, rtol=2e-3), (step, slopes[9, 9])


def near(marks):
    """Returns the marked pixels and their neighbours."""
    return np.any([slide(marks, dy, dx, False) for dy in (-1, 0, 1) for dx in (-1, 0, 1)], axis=0)


def check_contours():
    """Every line has a line of gdal_contour within one cell, and vice versa, also if many of them meet in a pixel."""
    for interval, sigma in ((50, 2.5), (7, 1), (1.5, 0)):
        settings = ("DEM=" + write("hills.tif", hills), f"SigmaGaussian={sigma}")
        render("Contour", "surface.tif", *settings, "ContourType=SmoothSurface", "--type", "F64")
        ours, marked = render("Contour", "lines.tif", *settings, f"ContourInterval={interval}")
        lines = f"{FOLDER}/lines-{interval}.gpkg"
        subprocess.run(["gdal_contour", "-q", "-i", str(interval), f"{FOLDER}/surface.tif", lines], check=True)
        burned = gdal.Rasterize(f"{FOLDER}/burned.tif", lines, burnValues=[1], allTouched=True, width=COLUMNS,
                                height=ROWS, outputType=gdal.GDT_Byte,
                                outputBounds=(500000, 5200000 - 10 * ROWS, 500000 + 10 * COLUMNS, 5200000))
        theirs = burned.ReadAsArray() == 1
        assert set(np.unique(ours[marked])) == {1, 2}  # 2: every fifth line, in bold
        assert (near(theirs) | ~marked).all() and (near(marked) | ~theirs).all(), interval


def check_flow():
    """Small integers create pits, plains and ties."""
    heights = random.integers(0, 6, hills.shape).astype("i2")
    heights[200:240, 300:400] = 3
    steps = [(0, 1), (1, 1), (1, 0), (1, -1), (0, -1), (-1, -1), (-1, 0), (-1, 1)]
    around = np.array([slide(heights, dy, dx, -9) for dy, dx in steps])
    present = np.array([slide(with_holes, dy, dx, False) for dy, dx in steps])
    pits = (present & (around > heights)).all(axis=0)
    filled = np.where(pits, around.min(axis=0), heights)
    around = np.array([slide(filled, dy, dx, 0) for dy, dx in steps])
    distance = np.array([1, 2**0.5] * 4)[:, None, None]
    for force, slope_to_missing in (("false", 1e-6), ("true", 1e6)):
        slopes = np.where(present, (filled - around) / distance, slope_to_missing)
        steepest = slopes.max(axis=0)
        level = np.isclose(slopes, steepest, rtol=1e-12, atol=0)
        directions = (level * (1 << np.arange(8))[:, None, None]).sum(axis=0)
        want = np.where(steepest > 0, directions & -directions, directions)
        words = ("DEM=" + write("steps.tif", heights, with_holes), f"ForceFlow={force}")
        values, valid = render("FlowDirection", "flow.tif", *words)
        assert (valid == with_holes).all() and (values[valid] == want[valid]).all()
        drops, valid = render("FlowDirection", "drop.tif", *words, "FlowDirectionType=Drop", "ZFactor=2")
        assert np.allclose(drops[valid], 2 * 100 / 10 * steepest[valid], rtol=1e-6)  # in percent, on cells of 10 m


def check_overviews():
    """On large cells, the flow is computed from an overview of the heights. Here, the overview falls to the west,
    unlike the plain itself."""
    plain = write("plain.tif", np.zeros(hills.shape, "f4"))
    data = gdal.Open(plain, gdal.GA_Update)
    data.BuildOverviews("NEAREST", [4])
    overview = data.GetRasterBand(1).GetOverview(0)
    overview.WriteArray(np.tile(np.arange(overview.XSize, dtype="f4"), (overview.YSize, 1)))
    del overview, data
    # A mean needs heights on cells of a quarter of its size, which are 3 or 2 here. The overview has cells of 4, and is
    # used if that is closer than 1. The direction 16 is west, and 255 stands for all directions, as on a plain.
    for size, direction in ((12, 16), (8, 255)):
        values, _ = render("FlowDirection", "coarse.tif", "DEM=" + plain, "--size", str(COLUMNS // size), str(ROWS // size))
        assert (values[5:-5, 5:-5] == direction).all(), np.unique(values)
    # If the chain declares larger cells, they are computed from the slopes of the plain itself.
    slopes = json.dumps({"rasterFunction": "Slope", "rasterFunctionArguments": {"DEM": plain}})
    values, valid = render("Resample", "coarse.tif", "Raster=" + slopes, "ResamplingType=Bilinear", "OutputCellsize=40")
    assert valid.any() and not values[valid].any()


def check_convolution():
    image = random.integers(0, 256, hills.shape).astype("u1")
    kernel = np.array([[1, 0, 2, 0, -1], [0, 3, 1, -2, 0], [2, 0, 1, 0, 0]]) / 4
    for mirrored in (False, True):
        sums = np.zeros(image.shape)
        mode = dict(mode="symmetric") if mirrored else dict(constant_values=0)
        values, valid = np.pad(image.astype("f8"), 2, **mode), np.pad(with_holes, 2, **mode)
        for (row, column), weight in np.ndenumerate(kernel):
            there = np.s_[row + 1:row + 1 + ROWS, column:column + COLUMNS]
            sums += weight * np.where(valid[there], values[there], image)
        words = ("Raster=" + write("image.tif", image, with_holes), "Type=Own", "Columns=5", "Rows=3",
                 f"Kernel={kernel.ravel().tolist()}", f"MirrorEdges={str(mirrored).lower()}")
        values, valid = render("Convolution", "sum.tif", *words)
        assert (valid == with_holes).all() and (values == sums)[valid].all()
        wide, _ = render("Convolution", "wide.tif", *words, "--type", "S16")
        assert (wide == np.floor(sums + 0.5))[valid].all()


def check_parts():
    """A roof that falls to the north also does so on larger cells, whatever is next to the selected part."""
    heights = 200 - np.mgrid[0:64, 0:64][1] * 0.2
    heights[20:44, 20:44] = 300 + np.arange(24)[:, None] * 0.5
    aspect = {"rasterFunction": "Aspect", "rasterFunctionArguments": {"Raster": write(
        "roof.tif", heights.astype("f4"), None, (500000, 1, 0, 5200000, 0, -1))}}
    found, _ = render("Clip", "part.tif", f"Raster={json.dumps(aspect)}", "Extent=500024 5199960 500040 5199976",
                      "--size", "2", "2")
    assert (found == 0).all(), found


def check_split():
    """The pixels are the same with one thread or eight, and in any window."""
    dem = "DEM=" + write("hills.tif", hills, with_holes)
    for function, *words in (("Contour", dem, "ContourInterval=9"), ("Contour", dem, "ContourType=SmoothSurface"),
                             ("FlowDirection", dem), ("Convolution", dem.replace("DEM", "Raster"), "MirrorEdges=true")):
        whole, valid = render(function, "one.tif", *words, "--threads", "1")
        again, valid_again = render(function, "eight.tif", *words, "--threads", "8")
        assert (valid == valid_again).all() and (whole == again)[valid].all(), function
        part, valid_part = render(function, "part.tif", *words, "--window", "501", "113", "77", "91")
        there = np.s_[113:204, 501:578]
        assert (valid_part == valid[there]).all() and (part == whole[there])[valid_part].all(), function


check_smoothing()
check_contours()
check_flow()
check_overviews()
check_convolution()
check_split()
check_parts()
check_heights_in_other_units()
check_colours_of_heights_in_a_vertical_system()
