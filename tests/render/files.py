#!/usr/bin/python3
"""The output of `render` if a file's format or type cannot represent the raster as it is."""
import os
import subprocess
import sys
import zipfile

import netCDF4
import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

valid = np.arange(48).reshape(6, 8) % 5 != 0
# PNG files have one or three bands, and a band for the mask.
for count, shown in ((1, 1), (2, 1), (3, 3), (5, 3)):
    values = np.arange(count * 48, dtype="u1").reshape(count, 6, 8)
    picture, _ = render("Identity", f"{count}.png", "Raster=" + write(f"{count}.tif", values, valid))
    assert (picture[-1] == valid * 255).all() and len(picture) == shown + 1, count
    assert (picture[:-1, valid] == values[:shown, valid]).all(), count

# Bytes cannot represent -9999, and 0 and 255 are valid values.
values = np.array([[-9999, 0, 255], [7, 0, -9999]], "i2")
path = write("number.tif", values)
data = gdal.Open(path, gdal.GA_Update)
data.GetRasterBand(1).SetNoDataValue(-9999)
data = None
out, valid = render("Identity", "bytes.tif", f"Raster={path}", "--type", "U8")
assert out.dtype == "u1" and (valid == (values != -9999)).all() and (out[valid] == values[valid]).all()

# Impossible requests are rejected, and nothing is written. archive.nc is a ZIP archive with the wrong extension, like
# some downloads of reanalysis data.
with netCDF4.Dataset(f"{FOLDER}/series.nc", "w") as cube:
    for axis, unit in ("time", "days since 2000-01-01"), ("lat", "degrees_north"), ("lon", "degrees_east"):
        cube.createDimension(axis, 2)
        cube.createVariable(axis, "f8", (axis,))[:] = 1, 2
        cube[axis].units = unit
    for name in "t2m", "tp":
        cube.createVariable(name, "f4", ("time", "lat", "lon"))[:] = 1
with zipfile.ZipFile(f"{FOLDER}/archive.nc", "w") as archive:
    archive.write(f"{FOLDER}/series.nc", "series.nc")
for words, reason in ((["Slope", f"DEM={path}", "ZFactr=2"], "Slope has no argument ZFactr. Did you mean ZFactor? It has"),
                      (["Slope", f"DEM={__file__}"], "reads no raster"),
                      (["Identity", "Raster=archive.nc"], "unzip 'archive.nc'"),
                      (["Identity", "Raster=series.nc\\t2"], "There is no variable t2, but t2m and tp."),
                      (["Slope", f"DEM={path}", "--type", "U8", "-o", "never.zfr"], "A chain keeps no pixels"),
                      (["Identity", f"Raster={path}", "--window", "3", "0", "1", "1"], "3 columns and 2 rows")):
    done = subprocess.run([sys.argv[1], "-o", "never.tif", *words], capture_output=True, text=True, cwd=FOLDER)
    assert done.returncode == 1 and reason in done.stderr, done.stderr
    assert not any(name.startswith("never") for name in os.listdir(FOLDER)), words


def masks(name):
    data = gdal.Open(f"{FOLDER}/{name}")
    return np.stack([data.GetRasterBand(band + 1).GetMaskBand().ReadAsArray() != 0 for band in range(data.RasterCount)])


# Codes keep their colours, also in image formats.
COLOURS = np.array([[0, 0, 0], [250, 10, 20], [30, 240, 40], [50, 60, 230]], "u1")
codes = np.kron(np.arange(8, dtype="u1").reshape(2, 4) % 4, np.ones((32, 32), "u1"))
table = gdal.ColorTable()
for code, colour in enumerate(COLOURS.tolist()):
    table.SetColorEntry(code, tuple(colour))
plain = gdal.Translate("", write("plain.tif", codes), format="MEM")
plain.GetRasterBand(1).SetColorTable(table)
gdal.GetDriverByName("GTiff").CreateCopy(f"{FOLDER}/codes.tif", plain)
area = '{"xmin":500000,"ymin":5199360,"xmax":500640,"ymax":5200000}'
for function, words in (("Identity", ()), ("Clip", (f"ClippingGeometry={area}",))):
    for ending in ("tif", "png", "img", "webp"):
        out, _ = render(function, f"shown.{ending}", f"Raster={FOLDER}/codes.tif", *words)
        valid = masks(f"shown.{ending}")[0]
        assert valid.sum() == codes.size / (2 if words else 1), (function, ending)
        if out.ndim == 2:
            data = gdal.Open(f"{FOLDER}/shown.{ending}")
            kept = data.GetRasterBand(1).GetColorTable()
            out = np.array([kept.GetColorEntry(code)[:3] for code in range(4)])[out * valid].transpose(2, 0, 1)
        error = abs(out[:3].astype(int) - COLOURS[codes].transpose(2, 0, 1))[:, valid].mean()
        assert error <= (5 if ending == "webp" else 0), (function, ending, error)  # WebP is lossy

# A fourth band is not an alpha band.
bands = (np.arange(48).reshape(6, 8) + np.arange(4)[:, None, None]).astype("u1") % 3
write("bands.tif", np.concatenate([bands, bands[:1]]))
gdal.Translate(f"{FOLDER}/nir.vrt", f"{FOLDER}/bands.tif", bandList=[1, 2, 3, 4])
out, _ = render("Identity", "four.tif", f"Raster={FOLDER}/nir.vrt")
assert (out == bands).all() and masks("four.tif").all()

# Each band has its own NoData value, or all have the same.
parts = []
for number in range(3):
    parts.append(write(f"part{number}.tif", bands[number]))
    data = gdal.Open(parts[-1], gdal.GA_Update)
    data.GetRasterBand(1).SetNoDataValue(2 * number % 3)
    data = None
gdal.BuildVRT(f"{FOLDER}/parts.vrt", parts, separate=True)
gdal.Translate(f"{FOLDER}/together.vrt", write("three.tif", bands[:3]), metadataOptions=["NODATA_VALUES=0 1 2"])
for name in ("parts", "together"):
    render("Identity", "floats.tif", f"Raster={FOLDER}/{name}.vrt", "--type", "F32")
    expected = masks(f"{name}.vrt")
    assert not expected.all() and (masks("floats.tif") == expected).all(), name
# A NoData value that a file stores as a text may be rounded. So GDAL also treats the nearest numbers as missing, but no
# others.
for kind, number, stated in (("f4", -3.4028234e38, -3.402823e38), ("f4", -9999, -9999), ("f8", 0.1, 0.1),
                             ("f8", -1.7976931348623157e308, -1.79769e308)):
    step = np.finfo("f4").eps * abs(number)
    heights = np.array([[1, 0, number, number + step, number + 50 * step, number / 2, -3.4e38]], kind)
    gdal.Translate(f"{FOLDER}/gaps.tif", write("heights.tif", heights), noData=stated)
    expected = masks("gaps.tif")
    assert expected[0, 0, :4].tolist() == [True, True, False, False], (number, expected)
    render("Arithmetic", "less.tif", f"Raster={FOLDER}/gaps.tif", "Raster2=500", "Operation=Difference")
    assert (masks("less.tif") == expected).all(), number
# Integers need a NoData value that no band contains. Otherwise, the file gets a larger type.
every = np.arange(256, dtype="u1").reshape(16, 16)
numbers = []
for number in (3, 9):
    numbers.append(write(f"every{number}.tif", every))
    data = gdal.Open(numbers[-1], gdal.GA_Update)
    data.GetRasterBand(1).SetNoDataValue(number)
    data = None
gdal.BuildVRT(f"{FOLDER}/every.vrt", numbers, separate=True)
for name, out, kind in ("parts", "bytes.tif", "u1"), ("every", "bytes.tif", "u2"), ("parts", "picture.png", "u1"):
    words = ["Identity", f"Raster={FOLDER}/{name}.vrt", "-o", out]
    done = subprocess.run([sys.argv[1], *words], capture_output=True, text=True, cwd=FOLDER)
    assert (done.returncode, done.stderr) == (0, ""), (name, out, done.stderr)
    assert gdal.Open(f"{FOLDER}/{out}").ReadAsArray().dtype == kind, (name, out)
    assert out == "picture.png" or (masks(out) == masks(f"{name}.vrt")).all(), (name, out)

# Data are not changed, and invalid pixels stay invalid, in formats that could change them.
noise = np.random.default_rng(0).integers(0, 255, (3, 60, 80), "u1")
valid = noise[0] > 9
for count in (1, 3):
    path = write("noise.tif", noise[:count], valid)
    for ending in ("jp2", "gpkg") + (("nc",) if count == 1 else ()):
        out, kept = render("Identity", f"kept.{ending}", f"Raster={path}")
        out = out.reshape(-1, 60, 80)[:count]
        assert (kept == valid).all() and (out[:, valid] == noise[:count, valid]).all(), (count, ending)
    out, _ = render("Identity", "whole.gpkg", "Raster=" + write("whole.tif", noise[:count]))
    assert (out == noise[:count]).all(), count

# An image without georeferencing stays upright.
image = gdal.GetDriverByName("MEM").Create("", 80, 60, 1)
image.WriteArray(noise[0])
gdal.GetDriverByName("MRF").CreateCopy(f"{FOLDER}/upright.mrf", image)
assert (render("Identity", "upright.tif", f"Raster={FOLDER}/upright.mrf")[0] == noise[0]).all()

# Overviews are used in whatever order they were built.
smooth = np.add.outer(np.arange(512.0), np.arange(512.0) ** 2).astype("f4")
path = write("levels.tif", smooth)
for factor in (8, 2, 4):
    gdal.Open(path).BuildOverviews("AVERAGE", [factor])
out, _ = render("Clip", "quarter.tif", f"Raster={path}", "--size", "128", "128",
                'ClippingGeometry={"xmin":0,"ymin":0,"xmax":1e7,"ymax":1e7}')
assert np.allclose(out, smooth.reshape(128, 4, 128, 4).mean((1, 3)), rtol=1e-6)

# Overviews in a separate file do not include the mask in the main file.
valid = np.ones((512, 512), bool)
valid[100:300, 40:200] = False
path = write("masked.tif", smooth, valid)
gdal.Open(path).BuildOverviews("AVERAGE", [4])
_, kept = render("Clip", "quarter.tif", f"Raster={path}", "--size", "128", "128",
                 'ClippingGeometry={"xmin":0,"ymin":0,"xmax":1e7,"ymax":1e7}')
assert (kept == valid[::4, ::4]).all()

# A folder with the output's name is not replaced.
for name in ("folder.tif", "folder.nc"):
    os.makedirs(f"{FOLDER}/{name}/precious")
    done = subprocess.run([sys.argv[1], "Identity", f"Raster={path}", "-o", f"{FOLDER}/{name}"], capture_output=True, text=True)
    assert "This is a folder" in done.stderr and os.path.exists(f"{FOLDER}/{name}/precious"), done.stderr
