#!/usr/bin/python3
"""The results of integers get a pixel type for their fractions and sums, but no larger one than necessary."""
import json
import subprocess
import sys

import numpy as np
from osgeo import gdal
from scipy import ndimage

sys.path.append(__file__.rsplit("/", 1)[0] + "/..")
from rasters import FOLDER, render, write

random = np.random.default_rng(94)
SHAPE = 700, 600  # several blocks
forest = (random.random(SHAPE) < 0.4).astype("u1")
grey = random.integers(0, 256, SHAPE).astype("u1")
cover = random.choice([111, 142, 231, 312, 324, 511], SHAPE).astype("u2")
months = [random.integers(0, 190, SHAPE).astype("i2") for _ in range(12)]
# GDAL calls three bands of bytes red, green and blue, unless the file is written as grey.
photo = random.integers(0, 256, (3, *SHAPE)).astype("u1")
stands, percents = (random.random((3, *SHAPE)) < 0.4).astype("u1"), random.integers(0, 101, (3, *SHAPE)).astype("u1")
rain = np.stack(months)
PHOTO, RAIN = write("photo.tif", photo), write("rain.tif", rain)


def write_grey(name, values):
    gdal.Translate(f"{FOLDER}/{name}", write("coloured.tif", values), options="-co PHOTOMETRIC=MINISBLACK -colorinterp gray,undefined,undefined")
    return f"{FOLDER}/{name}"


STANDS, PERCENTS = write_grey("stands.tif", stands), write_grey("percents.tif", percents)
FOREST, GREY, COVER = write("forest.tif", forest), write("grey.tif", grey), write("cover.tif", cover)
heights = random.uniform(0, 510, SHAPE).astype("f4")
HEIGHTS = write("heights.tif", heights)
MONTHS = json.dumps([write(f"month-{i}.tif", month) for i, month in enumerate(months)])


def step(name, **arguments):
    return {"rasterFunction": name, "rasterFunctionArguments": arguments}


def around(values, statistic):
    """Returns the statistic of the 3 x 3 neighbourhood of each pixel."""
    return statistic(np.stack([np.roll(values.astype("f8"), (i, j), (-2, -1)) for i in (-1, 0, 1) for j in (-1, 0, 1)]), 0)


hundredths = step("Arithmetic", Raster=COVER, Raster2=100, Operation="Quotient")
masked = json.dumps(step("Mask", Raster=hundredths, NoDataValues=[9]))  # passes on all pixels: none is 9
ones = "Type=Own", "Kernel=1 1 1 1 1 1 1 1 1"
neighbours = "Convolution", f"Raster={FOREST}", *ones
with open(f"{FOLDER}/colours.clr", "w") as file: file.writelines(f"{i} {40 * i} 0 0\n" for i in range(1, 7))
half_up = lambda x: np.floor(x + 0.5)
halves = "Type=Own", "Kernel=0 0 0 0 .5 .5 0 0 0"
sharp = lambda x: 5.0 * x - sum(np.roll(x.astype("f8"), step, axis) for step in (-1, 1) for axis in (-2, -1))
CASES = [
    # Sums keep their type if all of them fit.
    (neighbours, "u1", around(forest, np.sum)),
    (("Mask", "Raster=" + json.dumps(step("Convolution", Raster=FOREST, Type="Own", Kernel=[1] * 9)), "NoDataValues=99"),
     "u1", around(forest, np.sum)),
    (("Convolution", f"Raster={GREY}", *ones), "i2", around(grey, np.sum)),
    ((*neighbours, "--type", "S32"), "i4", around(forest, np.sum)),
    # the next window may need the larger type
    ((*neighbours, "--window", "0", "0", "600", "700"), "i2", around(forest, np.sum)),
    (("MosaicRasters", f"Rasters={MONTHS}", "MosaicType=Sum"), "i2", sum(months)),
    # Fractions
    (("Convolution", f"Raster={FOREST}", "Type=Own", "Kernel=0 .25 0 .25 0 .25 0 .25 0"), "f4",
     ndimage.convolve(forest.astype("f8"), [[0, .25, 0], [.25, 0, .25], [0, .25, 0]], mode="wrap")),
    (("Convolution", f"Raster={FOREST}", "Type=Mean3x3", "--type", "U8"), "u1", half_up(around(forest, np.mean))),
    (("Stretch", f"Raster={GREY}", "StretchType=MinimumMaximum", "Min=0", "Max=1"), "f4", grey / 255),
    # Means of several maps in one file have fractions, too, but those of a photo are not needed.
    (("Statistics", f"Raster={STANDS}", "Type=Mean"), "f4", around(stands, np.mean)),
    (("Statistics", f"Raster={PERCENTS}", "Type=Mean"), "f4", around(percents, np.mean)),
    (("Statistics", f"Raster={RAIN}", "Type=Mean"), "f4", around(rain, np.mean)),
    (("Statistics", f"Raster={PHOTO}", "Type=Mean"), "u1", half_up(around(photo, np.mean))),
    (("Convolution", f"Raster={PHOTO}", *halves), "u1", half_up((photo.astype("f8") + np.roll(photo, -1, -1)) / 2)),
    (("Convolution", f"Raster={STANDS}", *halves), "f4", (stands + np.roll(stands, -1, -1)) / 2),
    (("MosaicRasters", f'Rasters=["{STANDS}", "{PERCENTS}"]', "MosaicType=Mean"), "f4", (stands + percents) / 2),
    (("SpectralConversion", f"Raster={STANDS}", "ConversionMatrix=.5 .5 0 0 1 0 0 0 1"), "f4",
     np.stack([stands[:2].mean(0), *stands[1:]])),
    # Sharpened maps have values below 0, but photos end at black.
    (("Convolution", f"Raster={GREY}", "Type=Sharpen"), "i2", sharp(grey)),
    (("Convolution", f"Raster={PHOTO}", "Type=Sharpen"), "u1", sharp(photo).clip(0, 255)),
    # A formula has as many digits as its inputs, unless this would change whole numbers.
    (("Arithmetic", f"Raster={HEIGHTS}", "Raster2=330.1", "Operation=Difference"), "f4", heights - 330.1),
    (("RasterCalculator", f"Rasters={COVER}", "InputNames=C", "Expression=(C - 9.) / (C + 9)"), "f4", (cover - 9.) / (cover + 9.)),
    (("RasterCalculator", f"Rasters={HEIGHTS}", "InputNames=H", "Expression=20230805 + (H > 9) * 1."), "f8", 20230805. + (heights > 9)),
    (("Remap", f"Raster={HEIGHTS}", "InputRanges=0 9 9 999", "OutputValues=20230805 20230806"), "f8", 20230805. + (heights >= 9)),
    (("Remap", f"Raster={HEIGHTS}", "InputRanges=0 9", "OutputValues=1", "ReplacementValue=20230805"), "f8",
     np.where(heights < 9, 1, 20230805.)),
    # Functions that need integers get them, and fractional limits are used exactly.
    (("Remap", f"Raster={masked}", "InputRanges=1 1.4 1.4 9", "OutputValues=1 2"), "f4", 1 + (cover >= 140)),
    (("Remap", f"Raster={masked}", "InputRanges=0 3", "OutputValues=0"), "f4", np.where(cover < 300, 0, cover / 100)),
    (("Table", f"Raster={masked}"), "u2", half_up(cover / 100)),
    (("TransposeBits", f"Raster={masked}", "InputBitPositions=0"), "u2", half_up(cover / 100) % 2),
    (("Colormap", f"Raster={masked}", f"Colormap={FOLDER}/colours.clr"), "u2", half_up(cover / 100)),
]
INSIDE = ..., slice(1, -1), slice(1, -1)
for words, kind, wanted in CASES:
    for out in ("out.tif", "out.nc") if wanted.ndim == 2 else ("out.tif",):
        values, _ = render(words[0], out, *words[1:])
        assert values.dtype == np.dtype(kind), (words, out, values.dtype)
        assert np.allclose(values[INSIDE], wanted[INSIDE], atol=1e-5), (words, out)
        assert kind != "f8" or (values == wanted).all(), (words, out)
coloured = gdal.Open(f"{FOLDER}/out.tif")
assert coloured.GetRasterBand(1).GetColorTable().GetColorEntry(3)[:3] == (120, 0, 0)

# A blurred photo is shown unchanged, and shares are stretched to the whole range.
blurred, _ = render("Statistics", "blurred.png", f"Raster={GREY}", "Type=Mean")
assert np.allclose(blurred[INSIDE], half_up(around(grey, np.mean))[INSIDE])
shares, _ = render("Arithmetic", "shares.png", f"Raster={FOREST}", "Raster2=4", "Operation=Quotient")
assert (shares.min(), shares.max()) == (0, 255)

# Larger cells of measurements contain means.
coarse, _ = render("Downsample", "coarse.tif", f"Raster={PERCENTS}", "--size", "60", "70")
assert coarse.dtype == np.float32 and abs(coarse.mean() - 50) < 1 and (coarse % 1 > 0).mean() > 0.9

# NaN marks missing means.
data = gdal.Open(write("declared.tif", rain[0]), gdal.GA_Update)
data.GetRasterBand(1).SetNoDataValue(7)
data = None
render("Statistics", "means.tif", f"Raster={FOLDER}/declared.tif", "Type=Mean")
means = gdal.Open(f"{FOLDER}/means.tif")
assert np.isnan(means.GetRasterBand(1).GetNoDataValue())

# A saved chain contains no results that could be rounded.
quotient = "Arithmetic", f"Raster={FOREST}", "Raster2=4", "Operation=Quotient"
done = subprocess.run([sys.argv[1], *quotient, "-o", f"{FOLDER}/shares.zfr"], capture_output=True, text=True)
assert (done.returncode, done.stderr) == (0, ""), done.stderr
np.testing.assert_array_equal(render("Identity", "shares.tif", f"Raster={FOLDER}/shares.zfr")[0], forest / 4)

# Rounding to classes causes a warning, since 3.9 becomes 4.
done = subprocess.run([sys.argv[1], "Table", f"Raster={masked}", "-o", f"{FOLDER}/classes.tif"], capture_output=True,
                      text=True)
assert "Operation=Integer" in done.stderr, done.stderr
