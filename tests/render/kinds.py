#!/usr/bin/python3
"""Maps of codes in the forms of their providers keep their codes on other cells, while measurements are averaged."""
import concurrent.futures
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


def spread(values, low, high):
    return low + values * (high - low)


relief, light, random = rough(1, 2.2), rough(2, 1.4), np.random.default_rng(3)
cover, corine = classes([10, 20, 30, 40, 50, 60, 80, 90, 95]), classes([111, 112, 211, 231, 242, 311, 312, 313, 512])
steep = np.hypot(*np.gradient(relief))
flow = 2 ** ((np.arctan2(*np.gradient(rough(4, 2.6))) + np.pi) * 4 / np.pi).astype(int).clip(0, 7)
years = np.stack([np.where(rough(10 + year, 1.7) > 0.7, 20, cover) for year in range(5)])
parcels = random.permutation(60000)[:SIDE * SIDE // 64].reshape(SIDE // 8, -1).repeat(8, 0).repeat(8, 1)
blocks = np.arange(SIDE) // 8
quality = classes([21824, 21888, 22280, 23888, 30048, 54596])
clouds, burnt = light > 0.6, np.where(rough(5, 2) > 0.75, classes([190, 198, 214, 230, 251]), 0)
photo = np.stack([(0.7 * light + 0.3 * rough(20 + band, 1.4)) * 255 for band in range(4)])
country = np.where(np.hypot(*np.mgrid[-128:128, -128:128]) < 110, spread(relief, 20, 160), 0)
lights = np.where(rough(6, 1.6) > 0.62, (rough(6, 1.6) - 0.62) * 160, 0)

dated, river = np.random.default_rng(6), abs(np.add(*np.mgrid[:SIDE, :SIDE]) - 250) < 3
few = {count: np.isin(np.arange(SIDE * SIDE), np.random.default_rng(count).choice(SIDE * SIDE, count, False)).reshape(SIDE, SIDE)
       for count in (30, 300)}

# Pixels without vegetation or buildings are 0.
woods = rough(16, 1.8) > 0.6
trees, sealed = 20 + 4 * dated.normal(size=woods.shape), dated.uniform(20, 100, woods.shape)

# A plain in whole metres with rough fields, and objects on it and below it.
plain = 40 + spread(rough(15, 2.4), 0, 12)
fields = plain + 0.8 * random.normal(size=plain.shape)
PLAINS = {"woods": fields + 9 * woods, "a lake": np.where(rough(5, 2) > 0.7, 35, fields)}


def change(path, **settings):
    """Calls Set… of the first band or the dataset for each of these settings."""
    data = gdal.Open(path, gdal.GA_Update)
    for name, value in settings.items():
        getattr(data.GetRasterBand(1), "Set" + name)(value)
    return path


def ramp(path, last):
    table = gdal.ColorTable()
    table.CreateColorRamp(0, (255, 255, 255), last, (0, 90, 0))
    return change(path, ColorTable=table)


def names(path, *words):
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


# The kind of values, their content, their form, their type, the values, and the function that writes the file.
CODES = [
    ("land cover", "u1", cover), ("land cover", "u2", corine), ("land cover", "i2", corine),
    ("land cover", "i4", corine), ("land cover in floats", "f4", cover), ("signed bytes", "i1", cover),
    ("land cover with gaps", "i2", np.where(relief > 0.5, cover, -9999), lambda path: change(path, NoDataValue=-9999)),
    ("colours of classes", "u1", cover, lambda path: ramp(path, 95)),
    ("JPEG 2000", "u1", cover, lambda path: copy(path, "jp2", creationOptions=["QUALITY=100", "REVERSIBLE=YES"])),
    ("an ASCII grid", "i2", corine, lambda path: copy(path, "asc")), ("Zarr", "u1", cover, lambda path: copy(path, "zarr", format="Zarr")),
    ("bands as variables", "u1", years, lambda path: copy(path, "nc", format="netCDF")),
    ("a cube", "u1", years, cube), ("a cube with a word as its unit", "i2", years, lambda path: cube(path, "class")),
    ("a cube with flags", "u1", cover,
     lambda path: cube(path, flag_values=np.array([10, 20], "u1"), flag_meanings="trees shrubs")),
    *((f"{count} years as bands", kind, years[:count]) for count in (2, 3, 4, 5) for kind in ("u1", "i2")),
    ("a mask", "u1", clouds), ("a mask of black and white", "u1", clouds * 255),
    ("three masks", "u1", [clouds, relief > 0.6, rough(7) > 0.7]), ("a mask of few pixels", "u1", rough(8, 1.9) > 0.93),
    ("days of fires", "i2", burnt),
    *((f"{name} of {count} single cells", "u2", np.where(cells, dated.integers(*limits, cells.shape), 0)) for count, cells in few.items()
      for name, limits in (("days of fires", (1, 366)), ("alerts", (32000, 32900)), ("postal codes", (1067, 99998)))),
    ("alerts with their certainty", "u2", few[300] * (dated.integers(2, 5, few[300].shape) * 10000 + dated.integers(3000, 3730, few[300].shape))),
    ("severities, or heights of a low plain", "u1", spread(relief, 0, 7)),
    ("numbers of single sites", "u2", few[300] * few[300].cumsum().reshape(SIDE, SIDE)),
    ("bits of quality", "u2", quality), ("directions of flow", "u1", flow),
    ("directions of flow", "i4", flow), ("parcels", "u2", parcels), ("parcels", "i4", parcels * 1001),
    ("squares", "u2", blocks[:, None] // 6 * 6 + blocks // 6 + 1),
    ("roads", "u1", np.add(*np.mgrid[:SIDE, :SIDE * 2:2]) % 90 < 2),
    ("density of towns beside other land", "u1",
     np.where(relief > 0.4, 21 + (rough(17, 1.5) * 4).astype(int), classes([41, 71, 82, 90], 5, 2.8))),
    *(("directions of slopes", kind, np.degrees(np.arctan2(*np.gradient(rough(4, 2.6)))) % 360) for kind in ("f4", "i2")),
    ("soils", "u2", classes(random.integers(1, 9999, 40), 2)), ("countries", "u1", classes(range(1, 60), 3, 2.5)),
    ("scenes with their classes", "u2", [*photo * 30, classes(range(1, 12), 4)],
     lambda path: names(path, "B2", "B3", "B4", "B8", "SCL"), 4),
    ("a scene's quality", "u2", quality, lambda path: names(path, "QA_PIXEL")),
]
MEASUREMENTS = [
    *(("heights", kind, spread(relief, 200, 2400)) for kind in ("i2", "u2", "i4", "f4")),
    ("heights in floats without fractions", "f4", spread(relief, 200, 2400).round()),
    ("halves of a degree", "f4", (2 * spread(relief, -4, 9)).round() / 2),
    ("depths", "i2", spread(relief, -4000, -20)), ("hills", "u1", spread(relief, 20, 160)),
    *(("a plain with " + name, "i2", values.round()) for name, values in PLAINS.items()),
    ("hills of one country", "i2", country),
    ("a coast", "i2", spread(relief, -400, 600).clip(0)),
    ("a scene", "u2", photo * 12 + 300), ("a scene of many bands", "u2", np.concatenate([photo * 9, photo * 12])),
    ("a photo", "u1", photo[:3]), ("a photo with infrared", "u1", photo), ("a grey photo", "u1", photo[0]),
    ("a dark photo with a white edge", "u1", np.where(blocks < 7, 255, 90 * light)),
    ("a dark photo with colours and lamps", "u1", [np.where(river, 230, 90 * light)] * 3),
    ("a PNG", "u1", photo[:3], lambda path: copy(path, "png")), ("a JPEG", "u1", photo[:3], lambda path: copy(path, "jpg")),
    ("plants", "i2", spread(light, -2000, 9000)), ("plants in bytes", "u1", spread(light, 90, 200)),
    ("radar", "u2", (photo[0] * random.gamma(4, 0.25, light.shape))), ("surface temperatures", "u2", spread(light, 14000, 15900)),
    ("steepness", "u1", steep / steep.max() * 60), ("shades", "u1", 180 + 2e4 * np.gradient(relief)[0]),
    ("trees in percent", "u1", spread(light, -30, 130).clip(0, 100)),
    ("heights of trees", "u1", spread(light, -20, 45).clip(0)),
    *(("heights of woods", kind, np.where(woods, trees * scale, 0)) for kind, scale in (("u1", 1), ("u2", 10), ("u2", 100))),
    ("even heights of woods", "u2", np.where(woods, spread(relief, 12, 28) * 10, 0)),
    ("sealed ground", "u1", np.where(woods, sealed, 0)), ("sun and shadows", "f4", np.where(woods, 35 + relief, 335 + 9 * light)),
    ("lights at night", "u1", lights),
    ("showers", "u1", spread(rough(9, 1.7), -90, 90).clip(0)),
    ("a scene without its clouds", "u2", np.where(clouds, 0, photo[0] * 12 + 300)),
    ("rain", "i2", spread(rough(9, 2.5), 20, 300)), ("rain in dry land", "i2", spread(rough(9, 2.5), -20, 30).clip(0)),
    ("months of rain", "i2", [spread(rough(9, 2.5), -9 * month, 300 - 50 * month).clip(0) for month in range(6)]),
    ("acidity", "u1", spread(rough(10, 1.6), 45, 75)), ("clay", "i2", spread(rough(11, 1.6), 50, 420)),
    ("people", "i4", np.exp(spread(rough(12, 1.5), -2, 8))), ("animals that were counted", "u1", random.poisson(9, light.shape)),
    ("distances", "u2", np.hypot(*np.mgrid[-99:157, -30:226]) * 30),
    ("a cube", "i2", [spread(rough(13, 2.5), month, 300 + month) for month in range(6)], cube),
    ("a cube with a unit", "i2", cover, lambda path: cube(path, "mm")),
]


def has_means(path, values, band=0):
    """Returns whether other cells contain averages."""
    out, _ = render("Identity", os.path.basename(path) + "-small.tif", "Raster=" + path, "--size", *[str(SMALL)] * 2)
    at = ((np.arange(SMALL) + 0.5) * SIDE / SMALL).astype(int)
    out, values = (each.reshape(-1, *each.shape[-2:])[band] for each in (out, values))
    return (out != values[np.ix_(at, at)]).any()


def check(rows, are_codes):
    with concurrent.futures.ThreadPoolExecutor(4) as pool:
        found = []
        for number, (name, kind, values, *how) in enumerate(rows):
            values = np.asarray(values).astype(kind)
            path = write(f"{are_codes}{number}.tif", values)
            path = how[0](path) if how else path
            found.append((name, kind, pool.submit(has_means, path, values, *how[1:])))
        return [(name, kind) for name, kind, means in found if means.result() == are_codes]


def check_formulas():
    """Coarser classes that a quotient makes of fine ones are still classes, without values in between."""
    fine = write("fine.tif", corine.astype("u2"))
    out, _ = render("RasterCalculator", "coarse.tif", f"Rasters={json.dumps([fine])}", "InputNames=a", "Expression=int(a/100)",
                    "--size", str(SMALL), str(SMALL))
    at = ((np.arange(SMALL) + 0.5) * SIDE / SMALL).astype(int)
    assert (out == corine[np.ix_(at, at)] // 100).all()

    # Functions that only select classes return classes.
    codes = write("codes.tif", corine.astype("i4"))
    for expression, want in ("setnull(a < 200, a)", corine), ("con(a < 200, 1, a)", np.where(corine < 200, 1, corine)), \
                            ("con(a < 200, 0.5, a)", np.where(corine < 200, 0.5, corine)):
        chosen = {"rasterFunction": "RasterCalculator",
                  "rasterFunctionArguments": {"Rasters": [codes], "InputNames": "a", "Expression": expression}}
        for name in ("Identity", "Table")[:1 + (want.dtype.kind == "i")]:
            out, valid = render(name, "chosen.tif", "Raster=" + json.dumps(chosen))
            assert out.dtype.kind == want.dtype.kind and (out == want)[valid].all(), (name, expression, out.dtype)


def check_events():
    """There are no dates between those of two clearings, whether a function detects them or the file contains them."""
    years = np.array([0, 1461, 2922])
    with netCDF4.Dataset(cube(write("forest.tif", np.stack([np.where(classes(years, 4) == year, 1, 6) for year in years]).astype("i2")),
                              "mm"), "a") as file:
        file["time"][:] = years
    found = {"rasterFunction": "ArgStatistics", "rasterFunctionArguments": {
        "Rasters": f"{FOLDER}/forest.nc", "Dimension": "StdTime", "ArgStatisticsType": "ArgMinValue", "AllowTies": False}}
    out, _ = render("Identity", "cleared.tif", "Raster=" + json.dumps(found), "--size", *[str(3 * SIDE // 2)] * 2)
    assert set(out.ravel()) == set(years + 36892), np.unique(out)


def check_differences():
    """Differences of measurements are measurements, too, although these terraces look like classes."""
    terraces = np.floor(plain / 3)[:255, :255] * 3
    ground = write("ground.tif", np.full((85, 85), 0.5, "f4"), None, (500000, 30, 0, 5200000, 0, -30))
    heights = write("terraces.tif", terraces.astype("i2"), None, (500000, 10, 0, 5200000, 0, -10))
    for words in ("Arithmetic", "Operation=Difference", "CellsizeType=Largest", f"Raster={heights}", f"Raster2={ground}"), \
                 ("ComputeChange", f"Raster={ground}", f"Raster2={heights}"):
        out, _ = render(words[0], "difference.tif", *words[1:])
        np.testing.assert_allclose(abs(out), terraces.reshape(85, 3, 85, 3).mean((1, 3)) - 0.5, atol=1e-4, err_msg=words[0])

    # Sums insured stay in their cells. So do fees of zones, which apply to each of their smaller cells.
    places = np.zeros((40, 40), "i4")
    places[3::5, 3::5] = np.random.default_rng(1).integers(1e5, 2e6, (8, 8))
    sums = write("sums.tif", places, None, (500000, 60, 0, 5200000, 0, -60))
    flood = write("flood.tif", np.ones((240, 240), "u1"), None, (500000, 10, 0, 5200000, 0, -10))
    out, _ = render("RasterCalculator", "lost.tif", f"Rasters={json.dumps([sums, flood])}", "InputNames=S,F", "Expression=S * F")
    assert (out == places.repeat(6, 0).repeat(6, 1)).all()
    zones = np.random.default_rng(1).integers(0, 4, (5, 8)).repeat(4, 0).repeat(4, 1)
    losses = write("losses.tif", np.full((200, 320), 0.5, "f4"), None, (500000, 5, 0, 5200000, 0, -5))
    fees = np.array([8, 15, 32, 95], "i2")[zones]
    of_zones = write("fees.tif", fees, None, (500000, 50, 0, 5200000, 0, -50))
    for words in ("Arithmetic", "Operation=Difference", f"Raster={of_zones}", f"Raster2={losses}"), \
                 ("ComputeChange", f"Raster={losses}", f"Raster2={of_zones}", "CellsizeType=Smallest"):
        out, _ = render(words[0], "margin.tif", *words[1:])
        np.testing.assert_allclose(out, fees.repeat(10, 0).repeat(10, 1) - 0.5, atol=1e-5, err_msg=words[0])


def check_parts():
    """A flat tile beside a hilly one, and a dry month between wet ones, contain the same kind of values."""
    flat = np.where(rough(14) > 0.5, 10, 0).astype("i2")
    tiles = [write(f"tile{left}.tif", values.astype("i2"), None, (500000 + left, 10, 0, 5200000, 0, -10))
             for left, values in ((0, flat), (10 * SIDE, spread(relief, 0, 900)))]
    for name in "MosaicRasters", "MergeRasters":
        out, _ = render(name, name + ".tif", f"Rasters={json.dumps(tiles)}", "--size", str(2 * SMALL), str(SMALL))
        assert len(np.unique(out[:, :SMALL - 1])) > 2, name
    months = cube(write("months.tif", np.stack([spread(relief, 0, 900), flat, spread(light, 0, 900)]).astype("i2")))
    out, _ = render("Identity", "small.nc", "Raster=" + months, "--size", str(SMALL), str(SMALL))
    assert len(np.unique(out[1])) > 2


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

# The result of a threshold can also be averaged, if this is requested.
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

# Also for classes of heights, and on cells that are larger than the patches.
for name, values, outputs in (("mixed", np.kron(random.integers(1, 6, (30, 30)), np.ones((10, 10))), [30, 10, 50, 20, 40]),
                              ("heights", spread(relief, 0.6, 9.4), list(range(1, 10)))):
    path = write(name + ".tif", values.astype("f4"), None, (500000, 10, 0, 5000000, 0, -10))
    ranges = [each + end for each in range(1, len(outputs) + 1) for end in (-0.5, 0.5)]
    remapped = {"rasterFunction": "Remap", "rasterFunctionArguments": {"Raster": path, "InputRanges": ranges, "OutputValues": outputs}}
    for size in 45, 300:
        got, _ = render("Reproject", "large.tif", f"Raster={json.dumps(remapped)}", "SpatialReference=EPSG:32632", f"XCellsize={size}")
        assert set(got[~np.isnan(got)]) <= set(outputs), (name, size, np.unique(got))

check_formulas()
check_events()
check_differences()
check_parts()
wrong = check(CODES, True), check(MEASUREMENTS, False)
assert wrong == ([], []), wrong
