#!/usr/bin/python3
"""Compares segments and grown regions with scipy's connected regions, and classes of segments with scipy's means."""
import json
import os
import sys

import numpy as np
from osgeo import gdal
from scipy import ndimage

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import render, write

SHAPE = 530, 610
random = np.random.default_rng(7)


def numbered(colours, valid):
    """Returns indexes of connected pixels of one colour, in row order of their first pixels. 0 if there is none."""
    keys = (colours.astype("i8") * (1 << 8 * np.arange(len(colours)))[:, None, None]).sum(0)
    labels = np.zeros(keys.shape, "i8")
    for key in np.unique(keys):
        regions, _ = ndimage.label((keys == key) & valid, np.ones((3, 3)))
        labels[regions > 0] = regions[regions > 0] + labels.max()
    _, first, index = np.unique(labels, return_index=True, return_inverse=True)
    order = np.argsort(np.argsort(np.where(first == np.flatnonzero(labels == 0)[0], -1, first)))
    return order[index].reshape(labels.shape)


def describe(path, **items):
    data = gdal.Open(path, gdal.GA_Update)
    for name, value in items.items():
        data.SetMetadataItem(name, str(value))


def segments(bands, softness):
    """Writes a picture of two to eight colours with missing pixels: from speckles to long winding segments."""
    noise = ndimage.gaussian_filter(random.normal(size=(bands, *SHAPE)), (0, softness, softness))
    colours = (noise > np.median(noise)).astype("u1") * 100 + 1
    valid = random.random(SHAPE) > 0.05
    path = write(f"colours{bands}{softness}.tif", colours, valid)
    describe(path, Segmented="true")
    return path, numbered(colours, valid), valid


for bands, softness in ((1, 0), (3, 0), (1, 2), (3, 4)):
    path, numbers, valid = segments(bands, softness)
    # A segment's number determines its first cell. A frame of this width includes the whole raster everywhere.
    firstCells = np.unique(numbers, return_index=True)[1] + 1
    indexes, isValid = render("SegmentToIndex", "indexes.tif", f"Raster={path}", "AddedFrameWidth=1000")
    indexes = indexes.reshape(-1, *SHAPE)[0]
    assert (isValid == valid).all()
    assert (indexes[valid] == firstCells[numbers[valid]]).all(), (bands, softness)

# Each segment has the class with the closest mean and standard deviation.
path, numbers, valid = segments(3, 2)
ids = np.arange(1, numbers.max() + 1)
image = random.normal(size=(2, *SHAPE)).astype("f4") * 20 + random.normal(size=ids.size + 1)[numbers] * 30 + 1000
isKnown = random.random(SHAPE) > 0.3
below = write("image.tif", image, isKnown)
used = np.where(isKnown, numbers, 0)
with np.errstate(invalid="ignore"):  # segments without a valid pixel
    measures = [measure(band.astype("f8"), used, ids) for measure in (ndimage.mean, ndimage.standard_deviation)
                for band in image]
classes = np.array([[980, 980, 12, 12], [1000, 1000, 15, 15], [1020, 1020, 15, 15], [1000, 1000, 25, 25]])
distances = ((np.array(measures)[:, None] - classes.T[:, :, None])**2).sum(0)
expected = np.append(-1, np.where(np.bincount(used.ravel(), minlength=ids.size + 1)[1:], distances.argmin(0), -1))
definition = f"{os.path.dirname(path)}/classes.json"
inverse = np.eye(4)[np.triu_indices(4)].tolist()
with open(definition, "w") as file:
    json.dump({"FileVersion": 3, "Definitions": [{
        "Classifier": "MaximumLikelihood", "RasterIsSegmented": True,
        "SegmentAttributes": {"ImageMean": True, "ImageDeviation": True, "ImageBands": 2},
        "Classes": [{"ClassValue": value} for value in range(4)],
        "MLC_Stats": [{"LnDet": 0, "Means": means.tolist(), "InvCovarMat": inverse} for means in classes]}]}, file)
words = f"Raster={path}", f"Raster2={below}", f"ClassifierDefinitionFile={definition}"


def check(*more):
    found, isValid = render("Classify", "classes.tif", *words, *more)
    assert (isValid == (expected[numbers] >= 0)).all()
    wrong = isValid & (found != expected[numbers])
    assert not wrong.any(), (more, wrong.sum())


check("AddedFrameWidth=1000")
# A file with segment numbers replaces the frame. The tiles around a block cover the whole raster here.
beside = write(path.rsplit("/", 1)[1].replace(".tif", "_index.tif"), numbers.astype("i4"), valid)
describe(beside, SegmentTileSize=256, SegmentCount=ids.size + 1)
check("AddedFrameWidth=0")

# A file of segments still declares that it contains segments.
render("SegmentMeanShift", "shifted.tif", f"Raster={write('small.tif', random.integers(1, 255, (50, 60), 'u1'))}")
render("Classify", "classes.tif", f"Raster={os.path.dirname(path)}/shifted.tif", *words[1:])

# Regions cover the pixels that scipy finds connected with their seeds, including those of other seeds.
noise = ndimage.gaussian_filter(random.normal(size=(3, 700, 900)), (0, 2, 2)) * 100 + 50
known = random.random(noise.shape[1:]) > 0.1
image = write("noise.tif", noise.astype("f4"), known)
pixels = gdal.Open(image).ReadAsArray().astype("f8")
rows, columns = np.indices(known.shape)
expected = np.zeros(known.shape, int)
with open(f"{os.path.dirname(image)}/seeds.csv", "w") as file:
    print("x,y,radius,difference,number", file=file)
    for number in range(1, 20):
        row, column = random.integers(known.shape)
        radius, difference = random.integers(2, 700), random.uniform(5, 40)
        down, across = abs(rows - row), abs(columns - column)
        half = np.floor(np.sqrt(np.maximum(radius**2 - down**2, 0)) + 0.5)
        isNear = (np.maximum(down, across) < radius) & (across <= half)
        isLike = ((pixels - pixels[:, row, column, None, None])**2).sum(0) < difference**2
        labels, _ = ndimage.label(isLike & isNear & known, np.ones((3, 3)))
        if known[row, column]:
            expected[labels == labels[row, column]] = number
        x, y = 500005 + 10 * column, 5199995 - 10 * row
        print(x, y, 10 * radius, difference, number, sep=",", file=file)
found, isValid = render("RegionGrow", "grown.tif", f"Raster={image}", f"PointFeatureClass={file.name}",
                        "MaxGrowthRadiusField=radius", "SimilarityThresholdField=difference", "FillValueField=number",
                        "NoDataValue=0")
assert len(np.unique(expected)) > 10
assert (isValid == (expected > 0)).all()
assert (found[:, isValid] == expected[isValid]).all()
