#!/usr/bin/python3
"""Compares the functions of bands with numpy and GDAL, over rasters that are large enough for several threads."""
import os
import subprocess
import sys

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

random = np.random.default_rng(1)
values = random.integers(0, 256, (6, 131, 301), "u1")
valid = random.random(values.shape[1:]) > 0.05
wavelengths = np.array([480, 560, 835, 660, 1650, 2215.0])
path = write("six.tif", values, valid)
data = gdal.Open(path, gdal.GA_Update)
data.SetMetadataItem("SensorName", "Landsat-7-ETM+")
for band, wavelength in enumerate(wavelengths):
    data.GetRasterBand(band + 1).SetMetadataItem("Wavelength", str(wavelength))
data = None
x = values.astype(float)


def check(function, words, expected, expected_valid=valid, tolerance=0):
    out, valid_out = render(function, function + ".tif", "Raster=" + path, *words)
    assert out.shape == expected.shape and (valid_out == expected_valid).all(), function
    assert np.abs(out - expected)[..., valid_out].max() <= tolerance, function


def upper_hull(spectra):
    """For each band, returns the highest of all chords above it."""
    hull = spectra.copy()
    for left, a in zip(wavelengths, spectra):
        for right, b in zip(wavelengths, spectra):
            for band in np.flatnonzero((left < wavelengths) & (wavelengths < right)):
                hull[band] = np.maximum(hull[band], a + (b - a) * (wavelengths[band] - left) / (right - left))
    return hull


translated = gdal.Translate("", path, format="MEM", bandList=[4, 1, 1]).ReadAsArray()
check("ExtractBand", ["BandIDs=3 0 0"], translated)
assert "counted from 0" in subprocess.check_output([sys.argv[1], "--list", "ExtractBand"], text=True)
check("ExtractBand", ["BandWavelengths=0.65 470 400"], translated)
check("SubsetBands", ["Method=BandWavelengths", "Bands=1600-2300;480nm"], x[[0, 4, 5]])
check("SubsetBands", ["Bands=1..3"], x[1:4])

with np.errstate(invalid="ignore"):
    index = (x[2] - x[3]) / (x[3] + x[2])
    hull = upper_hull(x)
    check("ContinuumRemoval", [], np.where(hull > 0, x / hull, 1), tolerance=1e-7)
bands = ["VisibleBandID=3", "InfraredBandID=2"]
check("NDVI", bands, np.nan_to_num(np.trunc(index * 100 + 100 + 0.5)))
check("NDVI", bands + ["ScientificOutput=true"], np.nan_to_num(index).astype("f4"))
check("Grayscale", [], np.floor(x[0] * 0.114 + x[1] * 0.587 + x[3] * 0.299 + 0.5))  # blue, green, red

# The published rows of the tasselled cap are orthonormal, so the transformation preserves the length of every spectrum.
components, _ = render("KauthThomas", "cap.tif", "Raster=" + path)
assert np.allclose(np.linalg.norm(components, axis=0)[valid], np.linalg.norm(x, axis=0)[valid], rtol=1e-3)

matrix = random.normal(size=(2, 6)).round(3)
check("LinearPixelTransform",
      ["MatrixWidth=6", "MatrixHeight=2", "Matrix=" + str(matrix.ravel().tolist()), "OffsetVector1=7 7"],
      7 + np.tensordot(matrix, x, 1), tolerance=1e-4)

check("Mask", ["IncludedRanges=10 250", 'NoDataValues=["", "20 30", ""]'], x,
      valid & ((x >= 10) & (x <= 250)).all(0) & ~np.isin(x[1], [20, 30]))
for ranges in "10\t250", "10 - 250":
    check("Mask", ["IncludedRanges=" + ranges], x, valid & ((x >= 10) & (x <= 250)).all(0))
check("Mask", ["NoDataValues=20\t30"], x, valid & ~np.isin(x, [20, 30]).any(0))
for words in ["Mask", "NoDataValues=2-5"], ["Mask", "NoDataValues=2|5"], ["SubsetBands", "Bands=1x"]:
    assert subprocess.run([sys.argv[1], *words, f"Raster={path}", "-o", f"{FOLDER}/none.tif"], capture_output=True).returncode
# BlueThreshold limits blue minus the mean of red and green, plus 128, so grey pixels have 128.
check("ExcludedArea", ["WhiteThreshold=200", "BlueThreshold=220"], x,
      valid & (x[:3].sum(0) / 3 <= 200) & (x[2] - (x[0] + x[1]) // 2 <= 92))
check("CreateColorComposite", ["BandIndexesR=B6", "BandIndexesG=B1 - B2", "BandIndexesB=B3 * 2"],
      np.array([x[5], x[0] - x[1], x[2] * 2]))

path = write("world.tif", values[0, :90, :180], placement=(-180, 2, 0, 90, 0, -2), epsg=4326)
# The output has another half of the world on each side.
check("GCS360", [], np.tile(np.roll(x[0, :90, :180], 90, 1), 2), expected_valid=True)
