#!/usr/bin/python3
"""If the cell size changes, codes keep their values, if a file or a function declares them, or if a file declares
nothing, and they look like classes. All other values are averaged."""
import json
import os
import sys

import netCDF4
import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

SIDE, SMALL = 256, 90


def rough(seed, power=2.0, side=SIDE):
    """Returns hills of all sizes with values between 0 and 1. A larger power makes them smoother."""
    random = np.random.default_rng(seed)
    y, x = np.meshgrid(np.fft.fftfreq(side), np.fft.rfftfreq(side), indexing="ij")
    waves = np.hypot(x, y)
    waves[0, 0] = np.inf
    field = np.fft.irfft2(np.fft.rfft2(random.normal(size=(side, side))) * waves ** -power, (side, side))
    return (field - field.min()) / np.ptp(field)


def classes(codes, seed=1, power=1.7):
    return np.array(codes)[np.argmax([rough(100 * seed + i, power) for i in range(len(codes))], 0)]


relief, random = rough(1, 2.2), np.random.default_rng(3)
cover, corine = classes([10, 20, 30, 40, 50, 60, 80, 90, 95]), classes([111, 112, 211, 231, 242, 311, 312, 313, 512])
quality = classes([21824, 21888, 22280, 23888, 30048, 54596])
photo = np.stack([rough(20 + band, 1.4) * 255 for band in range(4)])


def change(path, **settings):
    """Calls Set… of the first band for each of these settings."""
    data = gdal.Open(path, gdal.GA_Update)
    for name, value in settings.items():
        getattr(data.GetRasterBand(1), "Set" + name)(value)
    return path


def ramp(path, last):
    table = gdal.ColorTable()
    table.CreateColorRamp(0, (255, 255, 255), last, (0, 90, 0))
    return change(path, ColorTable=table)


def name_classes(path):
    return change(path, CategoryNames=[f"class {code}" for code in range(600)])


def name_bands(path, *words):
    data = gdal.Open(path, gdal.GA_Update)
    for band, word in enumerate(words, 1):
        data.GetRasterBand(band).SetDescription(word)
    return path


def copy(path, extension, **options):
    return gdal.Translate(path[:-3] + extension, path, **options).GetDescription()


def cube(path, unit=None, **attributes):
    """Writes the bands as months of a variable."""
    with netCDF4.Dataset(path[:-3] + "nc", "w") as file:
        pixels = gdal.Open(path).ReadAsArray().reshape(-1, SIDE, SIDE)
        for name, values, kind in (("time", np.arange(len(pixels)), "days since 2001-01-01"),
                                   ("lat", 50 - np.arange(SIDE) / 100, "degrees_north"),
                                   ("lon", np.arange(SIDE) / 100, "degrees_east")):
            file.createDimension(name, len(values))
            file.createVariable(name, "f8", (name,))[:] = values
            file[name].units = kind
        file.createVariable("layer", pixels.dtype, ("time", "lat", "lon"))[:] = pixels
        file["layer"].setncatts({**({"units": unit} if unit else {}), **attributes})
    return path[:-3] + "nc"


# Label, pixel type and values; a function that declares what they are, and returns the new path; the compared band.
CODES = [
    ("colours of classes", "u1", cover, lambda path: ramp(path, 95)),
    ("names of classes", "u2", corine, name_classes),
    ("a cube with flags", "u1", cover,
     lambda path: cube(path, flag_values=np.array([10, 20], "u1"), flag_meanings="trees shrubs")),
    ("directions", "f4", relief * 360, lambda path: cube(path, "degree", standard_name="wind_from_direction")),
    ("scenes with their classes", "u2", [*photo * 30, classes(range(1, 12), 4)],
     lambda path: name_bands(path, "B2", "B3", "B4", "B8", "SCL"), 4),
    ("a scene's quality", "u2", quality, lambda path: name_bands(path, "QA_PIXEL")),
    ("undeclared bytes", "u1", cover), ("undeclared numbers", "f4", corine), ("an undeclared cube", "i2", cover, cube),
    ("a mask of fires", "u1", np.random.default_rng(1).random(cover.shape) < 0.05),
    ("a map with a vertical datum", "u1", cover, lambda path: copy(path, "datum.tif", outputSRS="EPSG:25832+7837")),
]
MEASUREMENTS = [
    ("heights", "i2", 200 + 2200 * relief), ("a photo", "u1", photo[:3]),
    ("heights with a flat in the middle", "i2", np.where(abs(relief - 0.5) < 0.3, relief > 0.5, 2200 * relief)),
    ("a band with a unit", "i2", cover, lambda path: change(path, UnitType="mm")),
    ("a cube with a unit", "i2", cover, lambda path: cube(path, "mm")),
]


def has_means(path, values, band=0):
    """Returns whether other cells contain averages."""
    out, _ = render("Identity", os.path.basename(path) + "-small.tif", "Raster=" + path, "--size", *[str(SMALL)] * 2)
    at = ((np.arange(SMALL) + 0.5) * SIDE / SMALL).astype(int)
    out, values = (each.reshape(-1, *each.shape[-2:])[band] for each in (out, values))
    return (out != values[np.ix_(at, at)]).any()


def check(rows, are_codes):
    for number, (name, kind, values, *how) in enumerate(rows):
        values = np.asarray(values).astype(kind)
        path = write(f"{are_codes}{number}.tif", values)
        path = how[0](path) if how else path
        assert has_means(path, values, *how[1:]) != are_codes, (name, kind)


def check_formulas():
    """The quotient of a class and a number is a class, too, if it is rounded. It is not averaged."""
    fine = name_classes(write("fine.tif", corine.astype("u2")))
    out, _ = render("RasterCalculator", "coarse.tif", f"Rasters={json.dumps([fine])}", "InputNames=a", "Expression=int(a/100)",
                    "--size", str(SMALL), str(SMALL))
    at = ((np.arange(SMALL) + 0.5) * SIDE / SMALL).astype(int)
    assert (out == corine[np.ix_(at, at)] // 100).all()

    # Functions that only select classes return classes.
    codes = name_classes(write("codes.tif", corine.astype("i4")))
    for expression, want in ("setnull(a < 200, a)", corine), ("con(a < 200, 1, a)", np.where(corine < 200, 1, corine)), \
                            ("con(a < 200, 0.5, a)", np.where(corine < 200, 0.5, corine)):
        chosen = {"rasterFunction": "RasterCalculator",
                  "rasterFunctionArguments": {"Rasters": [codes], "InputNames": "a", "Expression": expression}}
        for name in ("Identity", "Table")[:1 + (want.dtype.kind == "i")]:  # only integers can have a table
            out, valid = render(name, "chosen.tif", "Raster=" + json.dumps(chosen))
            assert out.dtype.kind == want.dtype.kind and (out == want)[valid].all(), (name, expression, out.dtype)


# Shares that the user assigns to classes are averaged, but classes are not.
parcels = write("parcels.tif", np.repeat(np.repeat(np.array([[10, 20, 30], [20, 30, 10], [30, 30, 20]], "u1"), 8, 0), 8, 1))
for outputs, want in (("1 0.5 0", [1 / 2, 1 / 6, 1 / 2]), ("7 8 9", [8, 9, 7])):
    render("Remap", "shares.tif", f"Raster={parcels}", "InputRanges=10 10 20 20 30 30", f"OutputValues={outputs}")
    remapped = {"rasterFunction": "Remap", "rasterFunctionArguments": {
        "Raster": parcels, "InputRanges": "10 10 20 20 30 30", "OutputValues": outputs}}
    for raster in f"{FOLDER}/shares.tif", remapped:
        got, _ = render("RasterCalculator", "share.tif", f"Rasters={json.dumps([raster])}", "InputNames=S",
                        "Expression=S * 2", "--size", "3", "1")
        np.testing.assert_allclose(got.ravel(), np.multiply(want, 2), rtol=1e-5)

# Finer cells and those of other maps get the classes as they are.
for name, *more in ("Identity", "--size", "97", "97"), ("Reproject", "SpatialReference=EPSG:32632"):
    for raster in f"{FOLDER}/shares.tif", json.dumps(remapped):
        got, valid = render(name, "share.tif", f"Raster={raster}", *more)
        assert set(got[valid]) == {7, 8, 9}, (name, raster, np.unique(got))

# The result of a threshold can also be averaged, if this is requested. Threshold includes the slope 70 itself, but
# S > 70 does not.
slope = write("slope.tif", np.tile(np.arange(100, dtype="f4"), (60, 1)), None, (500000, 10, 0, 5000000, 0, -10))
for size, want in (("1", "1"), [[0.3]]), (("5", "1", "--resampling", "Bilinear"), [[0, 0, 0, 0.5, 1]]):
    out, _ = render("Threshold", "steep.tif", "Raster=" + slope, "Thresholds=70", "--size", *size)
    np.testing.assert_allclose(out, want, atol=1e-6)
for expression, want in (("100 * (S > 70)", [0, 0, 0, 45, 100]), ("100 * ((S > 70) & (S < 90))", [0, 0, 0, 45, 50]),
                         ("(S > 70) - (S < 10)", [-0.5, 0, 0, 0.45, 1]), ("100 - 100 * (S > 70)", [100, 100, 100, 55, 0]),
                         ("100 * (S > 70) + 0 + 0", [0, 0, 0, 45, 100])):
    for name in "percent.tif", "percent.nc":
        out, _ = render("RasterCalculator", name, f"Rasters={json.dumps([slope])}", "InputNames=S", f"Expression={expression}",
                        "--size", "5", "1", "--resampling", "Bilinear")
        np.testing.assert_allclose(np.squeeze(out), want, atol=1e-4, err_msg=expression)
flags = write("flags.tif", quality.astype("u2"))
out, _ = render("TransposeBits", "share.tif", "Raster=" + flags, "InputBitPositions=3", "--size", "1", "1")
np.testing.assert_allclose(out, (quality >> 3 & 1).mean(), atol=1e-6)

# Reprojected classes stay classes, also if they are ranges of heights, and on cells that are larger than the areas of a
# class.
for name, values, outputs in (("mixed", np.kron(random.integers(1, 6, (30, 30)), np.ones((10, 10))), [30, 10, 50, 20, 40]),
                              ("heights", 0.6 + 8.8 * relief, list(range(1, 10)))):
    path = write(name + ".tif", values.astype("f4"), None, (500000, 10, 0, 5000000, 0, -10))
    ranges = [each + end for each in range(1, len(outputs) + 1) for end in (-0.5, 0.5)]
    remapped = {"rasterFunction": "Remap", "rasterFunctionArguments": {"Raster": path, "InputRanges": ranges, "OutputValues": outputs}}
    for size in 45, 300:
        got, _ = render("Reproject", "large.tif", f"Raster={json.dumps(remapped)}", "SpatialReference=EPSG:32632", f"XCellsize={size}")
        assert set(got[~np.isnan(got)]) <= set(outputs), (name, size, np.unique(got))

check_formulas()
check(CODES, True)
check(MEASUREMENTS, False)
