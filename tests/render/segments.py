#!/usr/bin/python3
"""Segments of a raster against scipy's connected regions."""
import os
import sys

import numpy as np
from scipy import ndimage

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import render, write


def numbered(colours, valid):
    """Indexes of connected pixels of one colour, by their first pixels in row order; 0 for none."""
    keys = (colours.astype("i8") * (1 << 8 * np.arange(len(colours)))[:, None, None]).sum(0)
    labels = np.zeros(keys.shape, "i8")
    for key in np.unique(keys):
        regions, _ = ndimage.label((keys == key) & valid)
        labels[regions > 0] = regions[regions > 0] + labels.max()
    _, first, index = np.unique(labels, return_index=True, return_inverse=True)
    order = np.argsort(np.argsort(np.where(first == np.flatnonzero(labels == 0)[0], -1, first)))
    return order[index].reshape(labels.shape)


random = np.random.default_rng(7)
for bands, softness in ((1, 0), (3, 0), (1, 2), (3, 4)):  # from speckles to long winding segments
    noise = ndimage.gaussian_filter(random.normal(size=(bands, 530, 610)), (0, softness, softness))
    colours = (noise > np.median(noise)).astype("u1") * 100 + 1
    valid = random.random(colours.shape[1:]) > 0.05
    path = write(f"colours{bands}{softness}.tif", colours, valid)
    # With so wide a frame every block sees the whole raster.
    indexes, isValid = render("SegmentToIndex", "indexes.tif", f"Raster={path}", "AddedFrameWidth=1000")
    indexes = indexes.reshape(-1, *valid.shape)[0]
    assert (isValid == valid).all()
    assert (np.where(valid, indexes, 0) == numbered(colours, valid)).all(), (bands, softness)
