#!/usr/bin/python3
"""Compares random rasters with scipy's distributions, and each cell with its position in the sequence of values."""
import os
import subprocess
import sys

import numpy as np
from scipy import stats

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

BANDS = 2
U64 = np.uint64


def mix(z):
    """Returns a hash of 64 bits, as in the generator SplitMix64."""
    z = (z ^ z >> U64(30)) * U64(0xBF58476D1CE4E5B9)
    z = (z ^ z >> U64(27)) * U64(0x94D049BB133111EB)
    return z ^ z >> U64(31)


def uniform(steps, seed):
    """Returns the generator's uniform numbers at these steps."""
    generator_type = 1  # the default
    with np.errstate(over="ignore"):
        key = mix(np.array([generator_type << 32 | seed], U64))
        return ((mix(key + (steps + U64(1)) * U64(0x9E3779B97F4A7C15)) >> U64(12)).astype("f8") + 0.5) * 2.0**-52


def numbers(columns, rows):
    """Returns the position of each cell in the sequence, which covers one tile after the other."""
    wide, high = min(columns, 1024), min(rows, 1024)
    across, down = -(-columns // wide), -(-rows // high)
    band, row, column = np.ogrid[:BANDS, :rows, :columns]
    tile = (band * down + row // high) * across + column // wide
    return ((tile * high + row % high) * wide + column % wide).astype(U64)


def normal(n, seed):
    radius = np.sqrt(-2 * np.log(uniform(n // U64(2) * U64(2), seed)))
    angle = 2 * np.pi * uniform(n // U64(2) * U64(2) + U64(1), seed)
    return np.where(n % U64(2) == 0, radius * np.cos(angle), radius * np.sin(angle))


def check(law, parameters, kind, expected, reference, columns=230, rows=170):
    seed = len(law)
    like = write("like.tif", np.zeros((BANDS, rows, columns), "u1"))
    words = [f"RasterInfo={like}", f"Distribution={law}", f"Seed={seed}", *parameters]
    values, valid = render("Random", f"{law}.tif", *words)
    assert values.dtype == kind and values.shape == (BANDS, rows, columns) and valid.all(), (law, values.dtype)
    if expected is not None:
        wanted = expected(numbers(columns, rows), seed)
        if kind[0] == "f":
            assert np.allclose(values, wanted, rtol=1e-6, atol=1e-6), (law, np.abs(values - wanted).max())
        else:
            assert (values == wanted).all(), (law, (values != wanted).sum())

    # The largest distance between the two distribution functions. For 0.1 %, Kolmogorov's limit is 1.95 / sqrt(n).
    found, counts = np.unique(values, return_counts=True)
    reached = np.cumsum(counts) / values.size
    distance = np.abs(reached - reference.cdf(found.astype("f8"))).max()
    assert distance < 1.95 / np.sqrt(values.size), (law, distance)
    assert np.isclose(values.mean(dtype="f8"), reference.mean(), atol=5 * reference.std() / np.sqrt(values.size)), law
    assert np.isclose(values.std(dtype="f8"), reference.std(), rtol=0.01), law

    left, top = columns - 99, rows - 80
    part, _ = render("Random", f"{law}-part.tif", *words, "--window", f"{left}", f"{top}", "77", "80")
    assert (part == values[:, top:, left:left + 77]).all(), law


check("Uniform01", [], "f4", uniform, stats.uniform(), columns=1100, rows=1030)  # several tiles
check("Uniform", ["MinimumUniform=-3", "MaximumUniform=5"], "f4", lambda n, s: uniform(n, s) * 8 - 3,
      stats.uniform(-3, 8))
check("UniformInteger", ["MinimumInteger=-5", "MaximumInteger=200"], "i2",
      lambda n, s: np.floor(uniform(n, s) * 206) - 5, stats.randint(-5, 201))
check("Normal", ["NormalMean=10", "StandardDeviation=2"], "f4", lambda n, s: normal(n, s) * 2 + 10, stats.norm(10, 2),
      columns=1100, rows=1030)
check("Exponential", ["ExponentialMean=4"], "f4", lambda n, s: -4 * np.log(uniform(n, s)), stats.expon(scale=4))
check("Poisson", ["ExponentialMean=3.5"], "u4", lambda n, s: stats.poisson.ppf(uniform(n, s), 3.5), stats.poisson(3.5))
# For such a high mean, scipy's own quantiles are not always the smallest numbers that reach the probability.
COUNTS = np.arange(97000, 103000)
check("Poisson", ["ExponentialMean=100000"], "u4",
      lambda n, s: COUNTS[np.searchsorted(stats.poisson.cdf(COUNTS, 1e5), uniform(n, s))], stats.poisson(1e5))
check("Gamma", ["DistributionArgs=2.5 3"], "f4", lambda n, s: stats.gamma.ppf(uniform(n, s), 2.5, scale=3),
      stats.gamma(2.5, scale=3))
check("Binomial", ["N=300", "Probability=0.3"], "u2", lambda n, s: stats.binom.ppf(uniform(n, s), 300, 0.3),
      stats.binom(300, 0.3))
# scipy counts the trials up to the first success, but this function the failures before it.
check("Geometric", ["Probability=0.2"], "u4", lambda n, s: np.floor(np.log(uniform(n, s)) / np.log(0.8)),
      stats.geom(0.2, loc=-1))
check("NegativeBinomial", ["r=4", "Probability=0.4"], "u4", lambda n, s: stats.nbinom.ppf(uniform(n, s), 4, 0.4),
      stats.nbinom(4, 0.4))

# Without a limit or a spread, all values are equal. A warning suggests one that makes them different.
for words, advice in (([], "MaximumUniform=100"), (["Distribution=Normal", "NormalMean=7"], "StandardDeviation=10"),
                    (["Distribution=Exponential"], "ExponentialMean=10"),
                    (["Distribution=Poisson"], "ExponentialMean=10"),
                    (["Distribution=Binomial", "Probability=0.3"], " N=10")):
    DONE = subprocess.run([sys.argv[1], "Random", f"RasterInfo={FOLDER}/like.tif", *words, "-o", f"{FOLDER}/zeros.tif"],
                          capture_output=True, text=True)
    assert DONE.returncode == 0 and advice in DONE.stderr, (words, DONE.stderr)
assert render("Random", "some.tif", f"RasterInfo={FOLDER}/like.tif", "MaximumUniform=100")[0].max() > 90
