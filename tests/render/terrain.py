#!/usr/bin/python3
"""Compares terrain functions with gdaldem, with numpy where elevations are missing, and with analytical results."""
import subprocess
import sys
import tempfile

import numpy as np
from osgeo import gdal, osr

gdal.UseExceptions()
RENDER = sys.argv[1]
FOLDER = tempfile.mkdtemp()
COLUMNS, ROWS, CELL = 1111, 389, 30.0  # more than one block of the writer, and not a multiple of any block size
DEGREES = 57.29578


def write(name, values, valid=None, epsg=32633, top=5200000, kind=gdal.GDT_Float32):
    data = gdal.GetDriverByName("GTiff").Create(f"{FOLDER}/{name}", COLUMNS, ROWS, 1, kind, ["TILED=YES"])
    data.SetGeoTransform((500000, CELL, 0, top, 0, -CELL))
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(epsg)
    data.SetSpatialRef(reference)
    data.GetRasterBand(1).WriteArray(np.where(valid, values, -9999) if valid is not None else values)
    if valid is not None:
        data.GetRasterBand(1).SetNoDataValue(-9999)
    return f"{FOLDER}/{name}"


def read(name):
    data = gdal.Open(f"{FOLDER}/{name}")  # a band lives as long as its dataset
    band = data.GetRasterBand(1)
    return band.ReadAsArray().astype("f8"), band.GetMaskBand().ReadAsArray() != 0


def render(function, raster, *words):
    name = "DEM" if function == "SAI" else "Raster"
    subprocess.run([RENDER, function, f"{name}={raster}", *words, "-o", f"{FOLDER}/out.tif"], check=True)
    return read("out.tif")


def gdaldem(mode, raster, *words):
    subprocess.run(["gdaldem", mode, "-q", raster, f"{FOLDER}/gdal.tif", *words], check=True)
    return read("gdal.tif")


def turn(a, b):
    """Returns the angle between two directions."""
    return np.abs((a - b + 180) % 360 - 180)


def rise(z, valid):
    """Returns the gradient by Horn's method. Each side is computed from its valid cells. One of the eight neighbours
    may be missing."""
    cell = lambda a, r, c: np.pad(a, 1)[1 + r : 1 + r + ROWS, 1 + c : 1 + c + COLUMNS]

    def side(cells):
        weights = [w * cell(valid, r, c) for (r, c), w in zip(cells, (1, 2, 1))]
        total = sum(w * cell(np.where(valid, z, 0), r, c) for (r, c), w in zip(cells, weights))
        return 4 * total / np.maximum(sum(weights), 1)

    neighbours = sum(cell(valid, r, c).astype(int) for r in (-1, 0, 1) for c in (-1, 0, 1)) - valid
    dx = side([(-1, 1), (0, 1), (1, 1)]) - side([(-1, -1), (0, -1), (1, -1)])
    dy = side([(1, -1), (1, 0), (1, 1)]) - side([(-1, -1), (-1, 0), (-1, 1)])
    return dx / (8 * CELL), dy / (8 * CELL), valid & (neighbours >= 7)


def check(what, actual, expected, tolerance):
    (a, valid_a), (b, valid_b) = actual, expected
    assert (valid_a == valid_b).all(), (what, "validity", np.argwhere(valid_a != valid_b)[:3])
    worst = np.abs(a - b)[valid_a].max()
    assert worst <= tolerance, (what, worst)


random = np.random.default_rng(4)
y, x = np.mgrid[0:ROWS, 0:COLUMNS]
hills = 900 + 500 * np.sin(x / 70) * np.cos(y / 50) + 60 * np.sin(x / 9 + y / 13) + random.random((ROWS, COLUMNS)) * 8
hills = hills.astype("f4").astype("f8")
whole = write("hills.tif", hills)

# gdaldem computes in single precision, and its shades are 1 to 255 instead of 0 to 255.
check("slope", render("Slope", whole), gdaldem("slope", whole), 1e-3)
check("percent", render("Slope", whole, "SlopeType=2"), gdaldem("slope", whole, "-p"), 3e-3)
ours, valid = render("Aspect", whole, "--type", "F32")
theirs, _ = gdaldem("aspect", whole)
steep = valid & (gdaldem("slope", whole)[0] > 1)
assert turn(ours, theirs)[steep].max() < 0.01, turn(ours, theirs)[steep].max()
north = write("north.tif", y)  # faces north: an aspect of 359.999… because of rounding must become 0, not 360
assert [render("Aspect", north, "--type", kind)[0][1:-1, 1:-1].max() for kind in ("S16", "U32")] == [0, 0]
for azimuth, altitude, z in ((315, 45, 1), (20, 30, 3)):
    shade, valid = render("Hillshade", whole, f"Azimuth={azimuth}", f"Altitude={altitude}", f"ZFactor={z}", "--type", "F64")
    theirs = gdaldem("hillshade", whole, "-az", str(azimuth), "-alt", str(altitude), "-z", str(z))
    check("hillshade", (np.where(shade > 0, 1 + shade * 254 / 255, 1), valid), theirs, 0.51)

# Missing cells, and six light sources as vectors.
valid = random.random(hills.shape) > 0.05
valid[100:140, 300:420] = False
holes = write("holes.tif", hills, valid)
dx, dy, known = rise(hills, valid)
slope = np.arctan(np.hypot(dx, dy)) * DEGREES
aspect = (90 - np.arctan2(dy, -dx) * DEGREES) % 360
check("slope beside holes", render("Slope", holes, "--type", "F64"), (slope, known), 1e-11)
ours, valid_ours = render("Aspect", holes, "--type", "F64")
assert (valid_ours == known).all() and turn(ours, aspect)[known].max() < 1e-9
index, _ = render("SAI", holes)  # the slope aspect index, 0xFF00AASS: AA is the aspect, and SS the slope
assert (np.abs((index % 256 - slope / 90 * 255)[known]) < 0.5001).all()
assert (index[known] // 2**16 == 0xFF00).all()


def light(azimuth, altitude):
    azimuth, altitude = np.radians([azimuth, altitude])
    return np.sin(azimuth) * np.cos(altitude), np.cos(azimuth) * np.cos(altitude), np.sin(altitude)


p, q = 2 * dx, 2 * dy  # with heights doubled
lights = [(315, 60, 3), (270, 60, 5), (225, 60, 3), (360, 60, 2), (180, 60, 1), (0, 90, 4)]
shade = sum(w / 18 * np.maximum(0, 255 * (-p * e + q * n + u) / np.sqrt(1 + p * p + q * q))
            for (e, n, u), w in ((light(a, h), w) for a, h, w in lights))
check("six lights", render("Hillshade", holes, "HillshadeType=1", "--type", "F64"), (shade, known), 1e-9)

# The curvature of a quadric, from its derivatives.
u, v = (x - 500) * CELL, (200 - y) * CELL  # to the east and to the north
xx, yy, xy = 0.002, -0.0006, 0.001
quadric = write("quadric.tif", (xx * u * u + yy * v * v) / 2 + xy * u * v, kind=gdal.GDT_Float64)
p, q = xx * u + xy * v, yy * v + xy * u
inner = np.s_[1:-1, 1:-1]
steepness = p * p + q * q
along = (xx * p * p + 2 * xy * p * q + yy * q * q) / np.maximum(steepness, 1e-9)
across = (xx * q * q - 2 * xy * p * q + yy * p * p) / np.maximum(steepness, 1e-9)
# the types Standard, Profile and Planform
for kind, want in ((0, np.full_like(p, -100 * (xx + yy))), (1, 100 * along), (2, -100 * across)):
    ours, valid = render("Curvature", quadric, f"Type={kind}", "--type", "F64")
    assert valid.all()
    assert np.abs(ours - want)[1:-1, 1:-1][steepness[1:-1, 1:-1] > 0].max() < 1e-6, kind

# A plane that rises by 0.3 to the east and 0.4 to the north, in an image that is rotated by 30 degrees.
c, s = CELL * np.cos(np.pi / 6), CELL * np.sin(np.pi / 6)
turned = write("turned.tif", 0.3 * (c * x + s * y) + 0.4 * (s * x - c * y), kind=gdal.GDT_Float64)
data = gdal.Open(turned, gdal.GA_Update)
data.SetGeoTransform((500000, c, s, 5200000, s, -c))
data = None
for function, want in (("Slope", np.arctan(0.5) * DEGREES), ("Aspect", 180 + np.arctan(0.75) * DEGREES), ("Curvature", 0)):
    ours, valid = render(function, turned, "--type", "F64")
    middle = tuple(slice(side // 2 - 20, side // 2 + 20) for side in ours.shape)
    assert valid[middle].all() and np.abs(ours - want)[middle].max() < 1e-4, (function, ours[middle], want)

# The pixels are the same with one thread or eight, and in any window, also if each row has a different scale.
any_mask = valid[:ROWS, :COLUMNS]  # of the rotated image, whose output is larger
mercator = write("mercator.tif", hills, any_mask, 3857, 8e6)
for function in ("Slope", "Aspect", "Hillshade", "Curvature"):
    one, mask = render(function, mercator, "--threads", "1")
    eight, _ = render(function, mercator, "--threads", "8")
    part, part_mask = render(function, mercator, "--window", "101", "13", "777", "311")
    assert np.array_equal(one, eight, equal_nan=True), function
    assert np.array_equal(part, one[13:324, 101:878], equal_nan=True), function
    assert (part_mask == mask[13:324, 101:878]).all(), function

subprocess.run(["rm", "-r", FOLDER], check=True)
