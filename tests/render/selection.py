#!/usr/bin/python3
"""Compares selected pixels with numpy's isin, over random rasters of all pixel types."""
import os
import sys

import numpy as np

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import render, write

for index, kind in enumerate(["u1", "i1", "u2", "i2", "u4", "i4", "f4", "f8"]):
    random = np.random.default_rng(index)
    bands = index % 3 + 1
    values = (random.random((bands, 61, 530)) * 20 - (0 if kind[0] == "u" else 10)).astype(kind)
    valid = random.random(values.shape[1:]) > 0.1
    chosen = random.choice(np.arange(-10, 20), 6, replace=False)
    out, valid_out = render("Selection", f"{kind}.tif", "Raster=" + write(f"in-{kind}.tif", values, valid),
                            f"UniqueValues={chosen.tolist()}")
    selected = np.isin(np.trunc(values), chosen)  # values are compared without their fractions
    out = out.reshape(values.shape)
    assert out.dtype == kind and (valid_out == valid & selected.any(axis=0)).all(), kind
    # Selected values become 1.
    assert (out == np.where(selected, 1, values))[:, valid_out].all(), kind
