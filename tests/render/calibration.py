#!/usr/bin/python3
"""Compares calibration and noise removal for Sentinel-1 with numpy, for small products with all table layouts."""
import os
import sys
import xml.etree.ElementTree as xml

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

START = np.datetime64("2021-12-23T05:11:22.594441")
ROWS, COLUMNS, INTERVAL = 90, 70, 0.25  # a quarter of a second between lines, for simple numbers
random = np.random.default_rng(7)


def time_of(row):
    return START + np.timedelta64(round(row * INTERVAL * 1e6), "us")


def element(name, *children, **values):
    """Returns <name> with these children and <key>value</key>."""
    made = xml.Element(name)
    made.extend(children)
    for key, value in values.items():
        xml.SubElement(made, key).text = " ".join(map(str, value)) if np.ndim(value) else str(value)
    return made


def product(name, noise, samples, bursts=()):
    """Writes a product folder with one image, and returns the path of its pixels. Each burst begins at its own row of
    continuous time."""
    folder, image = f"{FOLDER}/{name}.SAFE", "s1a-iw-grd-vv-001"
    for part in ("measurement", "annotation/calibration"):
        os.makedirs(f"{folder}/{part}")
    lines = len(samples) // len(bursts) if bursts else 0
    about = element("imageInformation", productFirstLineUtcTime=time_of(0), azimuthTimeInterval=INTERVAL,
                    productLastLineUtcTime=time_of(bursts[-1] + lines - 1 if bursts else len(samples) - 1),
                    numberOfSamples=samples.shape[1], numberOfLines=len(samples), pixelValue="Detected")
    valid = dict(firstValidSample=[0] * lines, lastValidSample=[samples.shape[1] - 1] * lines)
    starts = [element("burst", azimuthTime=time_of(row), **valid) for row in bursts]
    timing = element("swathTiming", element("burstList", *starts), linesPerBurst=lines)
    annotation = element("product", element("adsHeader", missionId="S1A", polarisation="VV"),
                         element("imageAnnotation", about), timing)
    gains = [element("calibrationVector", azimuthTime=time_of(row), line=row, pixel=np.arange(0, 80, 10),
                     **{key: random.uniform(200, 700, 8).round(3) for key in ("sigmaNought", "betaNought", "gamma")})
             for row in range(0, 100, 24)]
    for path, root in ((f"{image}.xml", annotation), (f"calibration/noise-{image}.xml", noise),
                       (f"calibration/calibration-{image}.xml",
                        element("calibration", element("calibrationVectorList", *gains)))):
        xml.ElementTree(root).write(f"{folder}/annotation/{path}")
    path = f"{folder}/measurement/{image}.tiff"
    data = gdal.GetDriverByName("GTiff").Create(path, samples.shape[1], len(samples), 1, gdal.GDT_UInt16)
    data.WriteArray(samples)
    return path


def numbers(node, name):
    return np.array(node.find(name).text.split(), float)


def along_range(vectors, name, rows, columns):
    """Interpolates linearly between the columns of each vector, then in time. `rows` refer to continuous time."""
    seconds = [(np.datetime64(v.find("azimuthTime").text) - START) / np.timedelta64(1, "s") for v in vectors]
    values = np.array([np.interp(columns, numbers(v, "pixel"), numbers(v, name)) for v in vectors])
    times = np.array(rows) * INTERVAL
    return np.array([np.interp(times, seconds, column) for column in values.T]).T


def noise_power(root, times, rows, columns):
    if old := root.findall(".//noiseVector"):
        return along_range(old, "noiseLut", times, columns)
    power = along_range(root.findall(".//noiseRangeVector"), "noiseRangeLut", times, columns)
    for part in root.findall(".//noiseAzimuthVector"):
        edge = lambda name, other: int(part.findtext(name, str(other)))
        inside = ((rows >= edge("firstAzimuthLine", 0)) & (rows <= edge("lastAzimuthLine", 10**9)))[:, None] & (
            (columns >= edge("firstRangeSample", 0)) & (columns <= edge("lastRangeSample", 10**9)))
        factors = np.interp(rows, numbers(part, "line"), numbers(part, "noiseAzimuthLut"))
        power = np.where(inside, power * factors[:, None], power)
    return power


def range_vectors(kind, lut, rows=range(0, 100, 30)):
    return [element(kind, azimuthTime=time_of(row), line=row, pixel=np.arange(0, 80, 8),
                    **{lut: random.uniform(4e5, 5e5, 10).round(1)}) for row in rows]


def azimuth_vector(lines, columns):
    knots = np.arange(lines[0], lines[1] + 1, 3)
    return element("noiseAzimuthVector", firstAzimuthLine=lines[0], lastAzimuthLine=lines[1],
                   firstRangeSample=columns[0], lastRangeSample=columns[1], line=knots,
                   noiseAzimuthLut=random.uniform(0.9, 1.3, len(knots)).round(5))


def check(name, noise, bursts=()):
    samples = random.integers(500, 3000, (ROWS, COLUMNS), "u2")
    image = product(name, noise, samples, bursts)
    rows, columns, power = np.arange(ROWS), np.arange(COLUMNS), samples.astype(float) ** 2
    lines = ROWS // max(len(bursts), 1)
    times = np.concatenate([np.arange(lines) + start for start in bursts]) if bursts else rows
    gains = xml.parse(image.replace("measurement/", "annotation/calibration/calibration-").replace("tiff", "xml"))
    removed = noise_power(noise, times, rows, columns)
    clean = np.maximum(power - removed, 0)
    assert 0 < (clean == 0).sum() < clean.size / 2, "some pixels have more noise than power, but not most"

    denoised, valid = render("S1ThermalNoiseRemoval", "denoised.tif", f"Raster={image}")
    assert valid.all()
    # Our table has a vector at each vertex of the factors. Between them, the product of two lines is approximated by a
    # line.
    np.testing.assert_allclose(denoised, clean, rtol=0, atol=2e-3 * removed.max())
    for choice, key in (("BetaNought", "betaNought"), ("SigmaNought", "sigmaNought"), ("GammaNought", "gamma")):
        squares = along_range(gains.findall(".//calibrationVector"), key, times, columns) ** 2
        calibrated, valid = render("S1RadiometricCalibration", "out.tif", f"Raster={image}",
                                   f"CalibrationType={choice}")
        assert valid.all()
        np.testing.assert_allclose(calibrated, power / squares, rtol=1e-6)
    # A calibrated file still contains its noise table.
    denoised, valid = render("S1ThermalNoiseRemoval", "later.tif", f"Raster={FOLDER}/out.tif")
    assert valid.all()
    np.testing.assert_allclose(denoised, clean / squares, rtol=0, atol=2e-3 * (removed / squares).max())


check("before-2018", element("noise", element("noiseVectorList", *range_vectors("noiseVector", "noiseLut"))))
newer = element("noiseRangeVectorList", *range_vectors("noiseRangeVector", "noiseRangeLut"))
check("one-part", element("noise", newer, element("noiseAzimuthVectorList", azimuth_vector((0, 89), (0, 69)))))
check("many-parts", element("noise", newer, element(
    "noiseAzimuthVectorList", azimuth_vector((0, 40), (0, 30)), azimuth_vector((41, 89), (0, 30)),
    azimuth_vector((0, 37), (31, 69)), azimuth_vector((38, 89), (31, 69)))))
check("bursts", element("noise", newer, element("noiseAzimuthVectorList", azimuth_vector((0, 89), (0, 69)))),
      (0, 25, 52))
