#!/usr/bin/python3
"""Makes a small elevation model with valleys around a lake, and measurements of sensors and observers in this area."""
import csv
import json
import sys

import netCDF4
import numpy as np
from numpy.lib.stride_tricks import sliding_window_view
from osgeo import gdal, gdal_array, osr

gdal.UseExceptions()
folder = sys.argv[1] if len(sys.argv) > 1 else "."
size, cell = 1000, 30.0
random = np.random.default_rng(3)


def hills(size, smoothness):
    """Returns random values that vary smoothly from cell to cell, with a standard deviation of 1."""
    frequency = np.hypot(*np.meshgrid(np.fft.fftfreq(size), np.fft.fftfreq(size)))
    frequency[0, 0] = np.inf
    field = np.fft.ifft2(np.fft.fft2(random.standard_normal((size, size))) / frequency**smoothness).real
    return field / field.std()


def enlarge(field, size):
    return gdal_array.OpenArray(field).ReadAsArray(buf_xsize=size, buf_ysize=size, resample_alg=gdal.GRIORA_CubicSpline)


def erode(land, water, steps):
    """The land rises, rain flows down the steepest path and erodes valleys, and soil moves slowly down the slopes."""
    size = len(land)
    cells = np.arange(size * size).reshape(size, size)
    rain = np.ones((size, size))
    for _ in range(steps):
        around = np.pad(land, 1, mode="edge")
        fall, target = np.zeros((size, size)), cells
        for r, c in [(r, c) for r in (-1, 0, 1) for c in (-1, 0, 1) if r or c]:
            drop = (land - around[1 + r : size + 1 + r, 1 + c : size + 1 + c]) / np.hypot(r, c)
            target = np.where(drop > fall, cells + r * size + c, target)
            fall = np.maximum(drop, fall)
        rain = 1 + np.bincount(target.ravel(), (rain * (fall > 0)).ravel(), size * size).reshape(size, size)
        creep = around[:-2, 1:-1] + around[2:, 1:-1] + around[1:-1, :-2] + around[1:-1, 2:] - 4 * land
        land = land + 3 - np.minimum(0.02 * np.sqrt(rain), 0.5) * fall + 0.03 * creep
        land[water] = 0
    return land


# An island of mountains around a lake. First the coarse valleys are eroded, then finer ones. The coast is cropped.
y, x = np.mgrid[0:250, 0:250] / 250
bend = 0.05 * hills(250, 2.2)
shore = np.hypot(x - 0.57 + bend, 1.5 * (y - 0.42 + bend.T)) - 0.1
coast = np.minimum(np.minimum(x, 1 - x), np.minimum(y, 1 - y))
water = (shore < 0) | (coast <= 1 / 250)
land = erode(1500 * np.clip(np.minimum(coast + bend, shore), 0, 1) + 50 * hills(250, 1.6), water, 250)
land = erode(enlarge(land, 500) + 3 * hills(500, 1.2), enlarge(water.astype("f8"), 500) > 0.5, 60)
elevation = 330 + np.maximum(enlarge(land, 1300)[150:1150, 150:1150], 0)
lake = elevation == 330
y, x = np.mgrid[0:size, 0:size] / size


def write(name, bands, kind, names=(), classes=(), left=0, top=0, cell=cell):
    """Writes bands of the whole area, or of a part whose first pixel is at (left, top)."""
    height, width = bands[0].shape
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(32633)
    data = gdal.GetDriverByName("GTiff").Create(f"{folder}/{name}", width, height, len(bands), kind, ["TILED=YES"])
    data.SetGeoTransform([500000 + left * cell, cell, 0, 5200000 - top * cell, 0, -cell])
    data.SetSpatialRef(reference)
    for i, band in enumerate(bands):
        data.GetRasterBand(i + 1).WriteArray(band)
        if names:
            data.GetRasterBand(i + 1).SetDescription(names[i])
    if classes:
        table = gdal.RasterAttributeTable()
        for name, kind, use in (("Value", gdal.GFT_Integer, gdal.GFU_MinMax), ("Name", gdal.GFT_String, gdal.GFU_Name),
                                ("Red", gdal.GFT_Integer, gdal.GFU_Red), ("Green", gdal.GFT_Integer, gdal.GFU_Green),
                                ("Blue", gdal.GFT_Integer, gdal.GFU_Blue)):
            table.CreateColumn(name, kind, use)
        for row, (name, colour, _) in enumerate(classes):
            for column, value in enumerate((row + 1, name, *bytes.fromhex(colour[1:]))):
                (table.SetValueAsString if column == 1 else table.SetValueAsInt)(row, column, value)
        data.GetRasterBand(1).SetDefaultRAT(table)


write("elevation.tif", [elevation.astype("f4")], gdal.GDT_Float32)
green = np.clip(1.6 - elevation / 1100, 0, 1) * (0.8 + 0.2 * np.sin(40 * x) * np.sin(37 * y))
soil = 1 - green
bands = [
    np.where(lake, 0.06, 0.05 * green + 0.12 * soil),  # blue
    np.where(lake, 0.05, 0.09 * green + 0.16 * soil),  # green
    np.where(lake, 0.03, 0.05 * green + 0.22 * soil),  # red
    np.where(lake, 0.01, 0.45 * green + 0.28 * soil),  # near infrared
]
write("image.tif", [(b * 10000).astype("u2") for b in bands], gdal.GDT_UInt16, ["Blue", "Green", "Red", "NearInfrared"])

# Reference data for the land cover: squares that contain a single class.
covers = (("Rock", "#a09688", green < 0.4), ("Forest", "#146e28", ~lake & (green > 0.75)),
          ("Water", "#3c78c8", lake), ("Meadow", "#aad25a", (green < 0.7) & (green > 0.45)))
squares = []
for i, (name, colour, cover) in enumerate(covers):
    inside = np.argwhere(sliding_window_view(cover, (12, 12))[::12, ::12].all(axis=(2, 3))) * 12
    for top, left in random.permutation(inside)[:12]:
        x0, y0, side = 500000 + float(left) * cell, 5200000 - float(top) * cell, 12 * cell
        ring = [[x0, y0], [x0, y0 - side], [x0 + side, y0 - side], [x0 + side, y0], [x0, y0]]
        squares.append({"type": "Feature", "properties": {"Value": i + 1, "Classname": name, "colour": colour},
                        "geometry": {"type": "Polygon", "coordinates": [ring]}})
# A meadow is a mixture of materials, so its squares, which are the last ones, are not among them.
for name, features in (("land-cover", squares), ("materials", squares[:36])):
    with open(f"{folder}/{name}.geojson", "w") as file:
        crs = {"type": "name", "properties": {"name": "EPSG:32633"}}
        json.dump({"type": "FeatureCollection", "crs": crs, "features": features}, file)

district = [[506000, 5193000], [519000, 5195000], [524000, 5186000], [515000, 5178000], [505000, 5184000]]
with open(f"{folder}/district.geojson", "w") as file:
    shape = {"type": "Polygon", "coordinates": [[*district, district[0]]]}
    json.dump({"type": "FeatureCollection", "crs": crs,
               "features": [{"type": "Feature", "properties": {"name": "Lakeside"}, "geometry": shape}]}, file)

# Land cover in two years. The forest has grown in some places, and was cut in others. The code of a class is its
# position in `covers`, counted from 1.
growth = hills(250, 1.8)
for year, now in ((1990, green), (2020, green + 0.08 * enlarge(growth, size))):
    cover = np.select([lake, now > 0.7, now > 0.45], [3, 2, 4], 1)
    write(f"cover-{year}.tif", [cover.astype("u1")], gdal.GDT_Byte, classes=covers)

# The sunlit land as seen by a camera, the same under haze, and the image of a sensor with lower resolution in colour
# than in grey.
slope = np.gradient(elevation, cell)
light = np.clip(0.75 + 0.6 * (slope[1] + slope[0]), 0.3, 1.3) * np.where(lake, 0.9, 1)
colours = np.stack([bands[2], bands[1], bands[0]]) * light * 1100
write("hazy.tif", np.clip(0.8 * colours + [[[45]], [[55]], [[75]]], 0, 255).astype("u1"), gdal.GDT_Byte)
write("fine.tif", [colours.mean(0).astype("u1")], gdal.GDT_Byte)
write("coarse.tif", colours.reshape(3, 125, 8, 125, 8).mean((2, 4)).astype("u1"), gdal.GDT_Byte, cell=8 * cell)

# Six overpasses, each with different light. Neighbours overlap by 120 pixels.
for i, (top, left) in enumerate((top, left) for top in (0, 440) for left in (0, 293, 587)):
    part = colours[:, top : top + 560, left : left + 413]
    brightness = (0.75, 1.1, 0.9, 1.15, 0.8, 1)[i]
    write(f"scene-{i + 1}.tif", np.clip(part * brightness, 1, 255).astype("u1"), gdal.GDT_Byte, left=left, top=top)

# Weather stations. Temperatures decrease with height.
with open(f"{folder}/stations.csv", "w", newline="") as file:
    table = csv.writer(file)
    table.writerow(("x", "y", "temperature"))
    for row, column in random.integers(0, size, (150, 2)):
        warmth = 18 - 0.0065 * (elevation[row, column] - 330) + random.normal(0, 0.2)
        table.writerow((500000 + float(column) * cell, 5200000 - float(row) * cell, round(warmth, 1)))

# Ten years of greenness in monthly images with cells of 120 m. Summer begins later at higher altitudes, and forests
# grow or shrink. A storm fells some of them.
coarse = np.s_[2::4, 2::4]
felled = growth < -1.7
height, plants = elevation[coarse] - 330, green[coarse]
months = np.arange("2010-01", "2020-01", dtype="M8[M]").astype("M8[D]")
middles = (months - months[0]).astype(int) + 14  # the 15th of each month
with netCDF4.Dataset(f"{folder}/greenness.nc", "w") as file:
    for name, unit, values in (("time", "days since 2010-01-01", middles),
                               ("y", "m", 5200000 - 4 * cell * (np.arange(250) + 0.5)),
                               ("x", "m", 500000 + 4 * cell * (np.arange(250) + 0.5))):
        file.createDimension(name, len(values))
        file.createVariable(name, "f8", (name,)).units = unit
        file[name][:] = values
    packed = file.createVariable("greenness", "i2", ("time", "y", "x"), fill_value=-1, zlib=True)
    packed.scale_factor = 0.0001
    for month in range(120):
        season = np.cos(2 * np.pi * (month / 12 - 0.4 - height / 5000))
        now = plants * (0.5 + 0.2 * season + 0.015 * growth * month / 12) + random.normal(0, 0.02, plants.shape)
        now[felled & (month > 65)] *= 0.4
        packed[month] = np.ma.masked_where(lake[coarse], np.clip(now, 0, 1))
        if month % 12 == 6:  # July is also written as a separate image
            write(f"july-{2010 + month // 12}.tif", [np.clip(now, 0, 1).astype("f4")], gdal.GDT_Float32, cell=4 * cell)

# Wind over a sea: a low moves from west to east within two days.
hours = np.arange(0, 48, 6)
latitudes, longitudes = np.arange(60, 49.9, -0.25), np.arange(-20, 0.1, 0.25)
with netCDF4.Dataset(f"{folder}/wind.nc", "w") as file:
    for name, unit, values in (("time", "hours since 2020-01-10", hours), ("latitude", "degrees_north", latitudes),
                               ("longitude", "degrees_east", longitudes)):
        file.createDimension(name, len(values))
        file.createVariable(name, "f8", (name,)).units = unit
        file[name][:] = values
    east = longitudes + 16 - hours[:, None, None] / 4  # distance to the east from the centre of the low
    north = latitudes[:, None] - 55
    strength = 5 * np.exp(-(east**2 + (2 * north) ** 2) / 60)
    for name, part in (("u10", 6 - 2 * north * strength), ("v10", east * strength)):
        file.createVariable(name, "f4", ("time", "latitude", "longitude")).units = "m s-1"
        file[name][:] = part
