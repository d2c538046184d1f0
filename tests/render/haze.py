#!/usr/bin/python3
"""Haze removal by the dark channel prior, step by step with numpy."""
import os
import sys

import numpy as np
from scipy.ndimage import minimum_filter

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import render, write

WINDOW, RADIUS, ROWS, COLUMNS = 7, 3, 900, 700  # the function reads these pixels in two strips


def dark_channel(image):
    """Returns the minimum of all bands in each window. It is 0 near the edge of the block, which extends beyond the
    image by the radius of the window."""
    dark = minimum_filter(image.min(axis=0), WINDOW, mode="constant", cval=np.inf)
    inner = np.zeros_like(dark)
    inner[RADIUS:-RADIUS, RADIUS:-RADIUS] = dark[RADIUS:-RADIUS, RADIUS:-RADIUS]
    return inner


def main():
    random = np.random.default_rng(3)
    y, x = np.mgrid[0:ROWS, 0:COLUMNS]
    scene = random.integers(1, 180, (3, ROWS, COLUMNS)) * (x // 9 % 2 + 0.2)
    clear = np.exp(-y / 400)  # the haze increases downwards
    hazy = (scene * clear + np.array([210, 220, 230])[:, None, None] * (1 - clear)).round().astype("u2")
    found, valid = render("RemoveHaze", "clear.tif", f"Raster={write('hazy.tif', hazy)}", "Method=DarkChannel",
                          f"WindowSize={WINDOW}")
    assert valid.all()

    block = np.full((3, ROWS + 2 * RADIUS, COLUMNS + 2 * RADIUS), np.inf)  # pixels outside are ignored
    block[:, RADIUS:-RADIUS, RADIUS:-RADIUS] = hazy
    dark = dark_channel(block)[RADIUS:-RADIUS, RADIUS:-RADIUS]
    haziest = np.argsort(-dark.ravel(), kind="stable")[:max(100, dark.size // 1000)]
    brightness = np.tensordot([0.08, 0.9, 0.02], hazy.reshape(3, -1)[:, haziest].astype("f8"), 1)
    light = hazy.reshape(3, -1)[:, haziest[np.argmax(brightness)]].astype("f8")[:, None, None]
    transmission = np.maximum(1 - 0.95 * dark_channel(block / light)[RADIUS:-RADIUS, RADIUS:-RADIUS], 0.1)
    expected = np.clip(np.trunc((hazy - light) / transmission + light), 0, 65535)
    assert np.abs(found - expected).max() <= 1 and (found == expected).mean() > 0.999
    # The haziest rows have more contrast than before.
    assert found[:, -10:].std() > 1.5 * hazy[:, -10:].std()


if __name__ == "__main__":
    main()
