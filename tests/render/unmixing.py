#!/usr/bin/python3
"""Compares fractions of known spectra with least squares in numpy and scipy, and tests angles between spectra."""
import itertools
import json
import os
import sys

import netCDF4
import numpy as np
from scipy.optimize import nnls

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

BANDS, COUNT, ROWS, COLUMNS = 7, 4, 9, 11
random = np.random.default_rng(5)
SPECTRA = random.uniform(200, 4000, (COUNT, BANDS)).round()
PARTS = random.dirichlet(np.ones(COUNT), ROWS * COLUMNS)
PURE = PARTS @ SPECTRA
NOISY = PURE + random.normal(0, 400, PURE.shape)


def definition(name, spectra):
    endmembers = [dict(Name=f"Material {i}", ID=i, SpectralProfile=list(each)) for i, each in enumerate(spectra)]
    with open(f"{FOLDER}/{name}", "w") as file:
        json.dump(dict(ToviEndmemberDefinitionFile=1, NumberOfEndmembers=len(spectra), NumberOfBands=len(spectra[0]),
                       Endmembers=endmembers), file)
    return f"{FOLDER}/{name}"


def image(name, pixels, kind="f8"):
    return write(name, pixels.T.reshape(-1, ROWS, COLUMNS).astype(kind))


FILE = definition("materials.json", SPECTRA)


def unmix(pixels, file, *options):
    source = image("pixels.tif", pixels)
    values, valid = render("SpectralUnmixing", "fractions.tif", f"Raster={source}", f"SpectralProfileFile={file}",
                           *options)
    assert valid.all()
    return values.reshape(len(values), -1).T


def with_sum(pixel, spectra):
    """Returns the best fractions that add up to 1 and may be negative: the last one is the remainder."""
    found = np.linalg.lstsq((spectra[:-1] - spectra[-1]).T, pixel - spectra[-1], rcond=None)[0]
    return np.append(found, 1 - found.sum())


def fully_constrained(pixel, spectra):
    """Returns the best of all subsets whose fractions are not negative."""
    best, error = None, np.inf
    for size in range(1, len(spectra) + 1):
        for chosen in map(list, itertools.combinations(range(len(spectra)), size)):
            parts = with_sum(pixel, spectra[chosen])
            remaining = np.sum((pixel - parts @ spectra[chosen]) ** 2)
            if (parts >= 0).all() and remaining < error:
                best, error = np.zeros(len(spectra)), remaining
                best[chosen] = parts
    return best


def check_solvers():
    for pixels in (PURE, NOISY):
        for options, solve in (((), lambda x: np.linalg.lstsq(SPECTRA.T, x, rcond=None)[0]),
                               (("SumToOne=true",), lambda x: with_sum(x, SPECTRA)),
                               (("NonNegative=true",), lambda x: nnls(SPECTRA.T, x)[0]),
                               (("NonNegative=true", "SumToOne=true"), lambda x: fully_constrained(x, SPECTRA))):
            found = unmix(pixels, FILE, *options)
            np.testing.assert_allclose(found, [solve(x) for x in pixels], atol=1e-9, err_msg=str(options))
            if pixels is PURE:
                np.testing.assert_allclose(found, PARTS, atol=1e-9)


def check_many_spectra():
    """The error must not decrease if any spectrum gets a little more, at the cost of the others with a share."""
    spectra = random.uniform(200, 4000, (60, 60))
    pixels = random.dirichlet(np.full(60, 0.1), ROWS * COLUMNS) @ spectra + random.normal(0, 400, (ROWS * COLUMNS, 60))
    found = unmix(pixels, definition("many.json", spectra), "NonNegative=true", "SumToOne=true")
    np.testing.assert_allclose(found.sum(1), 1, atol=1e-12)
    gains = (pixels - found @ spectra) @ spectra.T / 4000**2
    for parts, gain in zip(found, gains):
        assert parts.min() == 0
        np.testing.assert_allclose(gain[parts > 0], gain.max(), atol=1e-9)


def check_dependent_spectra():
    """Two equal spectra share their fraction. The error is still the smallest possible one."""
    twice = np.vstack([SPECTRA[:3], SPECTRA[0]])
    file = definition("twice.json", twice)
    for options in ((), ("NonNegative=true",), ("SumToOne=true",), ("NonNegative=true", "SumToOne=true")):
        found = unmix(NOISY, file, *options)
        assert np.isfinite(found).all() and np.abs(found).max() < 10, options
        if options == ("NonNegative=true",):
            error = [np.linalg.norm(parts @ twice - x) for parts, x in zip(found, NOISY)]
            np.testing.assert_allclose(error, [nnls(SPECTRA[:3].T, x)[1] for x in NOISY], rtol=1e-9)
    # These spectra differ only by rounding, since all of them are combinations of three shapes.
    alike = 1000 + 800 * np.sin(np.linspace(0, 3, BANDS) + np.arange(BANDS)[:, None] / 1000)
    # If fractions have a fixed sum, results differ from one spectrum only by two shapes.
    for options, rest in ((), 0), (("SumToOne=true",), alike[0]):
        found = unmix(NOISY, definition("alike.json", alike), *options)
        shapes = np.linalg.svd(alike - rest)[2][:3 if options == () else 2]
        remaining = NOISY - rest - (NOISY - rest) @ shapes.T @ shapes
        np.testing.assert_allclose(found @ alike - NOISY, -remaining, atol=1e-3)


def check_hyperspectral_files():
    """The bands are the wavelength dimension of a file, wherever this is among the dimensions. The library is resampled
    to them."""
    light = np.linspace(450, 2400, BANDS)
    measured = np.linspace(400, 2500, 12)
    library = random.uniform(0.05, 0.9, (3, 12))
    with open(f"{FOLDER}/library.json", "w") as file:
        json.dump(dict(FileType="TOVI Spectral Library", WavelengthUnit="nm", Wavelengths=list(measured),
                       Spectra=[dict(Name=f"Mineral {i}", Values=list(each)) for i, each in enumerate(library)]), file)
    parts = random.dirichlet(np.ones(3), ROWS * COLUMNS)
    pixels = parts @ [np.interp(light, measured, each) for each in library]
    for along in ("wavelength", "y", "x"), ("y", "x", "wavelength"), ("y", "x", "bands"):
        name = next(name for name in along if name not in "xy")
        with netCDF4.Dataset(f"{FOLDER}/scene.nc", "w") as file:
            for dimension, size in dict({name: BANDS}, y=ROWS, x=COLUMNS).items():
                file.createDimension(dimension, size)
            centres = file.createVariable("wavelength", "f4", (name,))
            centres.units = "um"
            centres[:] = light / 1000
            cube = pixels.reshape(ROWS, COLUMNS, BANDS)
            file.createVariable("reflectance", "f8", along)[:] = cube if along[0] == "y" else np.moveaxis(cube, 2, 0)
        found, _ = render("SpectralUnmixing", "fractions.tif", f"Raster={FOLDER}/scene.nc",
                          f"SpectralProfileFile={FOLDER}/library.json", "NonNegative=true", "SumToOne=true")
        np.testing.assert_allclose(found.reshape(3, -1).T, parts, atol=1e-5, err_msg=str(along))


def check_angles():
    source = image("pixels.tif", NOISY)
    angles, _ = render("SpectralAngleMapper", "angles.tif", f"Raster={source}", f"SpectralProfileFile={FILE}")
    cosines = NOISY @ SPECTRA.T / np.linalg.norm(NOISY, axis=1)[:, None] / np.linalg.norm(SPECTRA, axis=1)
    np.testing.assert_allclose(angles.reshape(COUNT, -1).T, np.arccos(cosines), atol=1e-12)


if __name__ == "__main__":
    check_solvers()
    check_many_spectra()
    check_dependent_spectra()
    check_hyperspectral_files()
    check_angles()
