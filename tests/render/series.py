#!/usr/bin/python3
"""Compares functions along the time dimension of a netCDF cube with numpy."""
import json
import os
import subprocess
import sys

import netCDF4
import numpy as np
from scipy import stats

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

TIMES, ROWS, COLUMNS = 30, 23, 41
FIRST_DAY = 43831  # 2020-01-01 in days since 1899-12-30
DAYS = np.cumsum(np.random.default_rng(9).integers(1, 20, TIMES)).astype("f8")


def write_cube(name, cube, depths=None, kind="f4", days=DAYS, **storage):
    """Writes a cube with the dimensions time, optionally depth, latitude and longitude. NaN is missing. Times without
    any value are not written, so the file lacks their chunks."""
    axes = {"time": (days, "days since 2020-01-01"), "lat": (50 - np.arange(ROWS) * 0.5, "degrees_north"),
            "lon": (5 + np.arange(COLUMNS) * 0.5, "degrees_east")}
    if depths is not None:
        axes = {"time": axes.pop("time"), "depth": (np.array(depths, "f8"), "m")} | axes
    path = f"{FOLDER}/{name}"
    with netCDF4.Dataset(path, "w") as file:
        for axis, (values, unit) in axes.items():
            file.createDimension(axis, None if storage and axis == "time" else len(values))
            coordinate = file.createVariable(axis, "f8", (axis,))
            coordinate[:] = values
            coordinate.units = unit
        variable = file.createVariable("sst", kind, tuple(axes), fill_value=-999, **storage)
        for time, values in enumerate(cube):
            if not np.isnan(values).all():
                variable[time] = np.where(np.isnan(values), -999, values)
    return path


def check_positions():
    random = np.random.default_rng(1)
    cube = random.permuted(np.arange(TIMES * ROWS * COLUMNS, dtype="f4")).reshape(TIMES, ROWS, COLUMNS)
    cube[random.random(cube.shape) < 0.2] = np.nan
    cube[:, 3, 4] = np.nan
    path = write_cube("positions.nc", cube)
    known = ~np.isnan(cube)
    middle = np.take_along_axis(np.argsort(cube, axis=0), known.sum(axis=0)[None] // 2, axis=0)[0]
    highest, lowest = (np.argmax(np.where(known, sign * cube, -np.inf), axis=0) for sign in (1, -1))
    for statistic, want in (("ArgMax", highest), ("ArgMin", lowest), ("ArgMedian", middle)):
        for form, expected in (("", want), ("Value", DAYS[want] + FIRST_DAY)):
            out, valid = render("ArgStatistics", "positions.tif", f"Rasters={path}", "Dimension=StdTime",
                                f"ArgStatisticsType={statistic}{form}", "IgnoreNoData=true")
            assert (valid == known.any(axis=0)).all(), (statistic, form)
            assert (out == expected)[valid].all(), (statistic, form)
    out, valid = render("ArgStatistics", "strict.tif", f"Rasters={path}", "ArgStatisticsType=ArgMax")
    assert (valid == known.all(axis=0)).all() and (out == highest)[valid].all()
    out, valid = render("ArgStatistics", "count.tif", f"Rasters={path}", "ArgStatisticsType=RangeCount",
                        "MinValue=5000", "MaxValue=20000", "IgnoreNoData=true")
    assert (out == ((cube >= 5000) & (cube <= 20000)).sum(axis=0))[valid].all()


def check_means():
    """If counts, durations and dates are averaged to a single cell, their mean is not rounded."""
    path = write_cube("heat.nc", np.random.default_rng(6).normal(20, 5, (TIMES, ROWS, COLUMNS)).round())  # with ties
    for statistic, words in (("RangeCount", ["MinValue=25"]), ("Duration", ["MinValue=18"]),
                             ("ArgMaxValue", ["AllowTies=false"])):
        pixels, _ = render("ArgStatistics", "pixels.tif", f"Rasters={path}", "Dimension=StdTime",
                           f"ArgStatisticsType={statistic}", *words)
        mean, _ = render("Identity", "mean.tif", f"Raster={FOLDER}/pixels.tif", "--size", "1", "1")
        np.testing.assert_allclose(mean[0, 0], pixels.mean(), rtol=1e-6, err_msg=statistic)


def check_compressed_chunks():
    cube = np.random.default_rng(2).integers(0, 5000, (TIMES, ROWS, COLUMNS)).astype("f8")
    cube[4:9] = np.nan
    highest = np.argmax(np.nan_to_num(cube, nan=-1), axis=0)
    for kind in ("i2", "i4", "f4", "f8"):
        for storage in ({"chunksizes": (1, ROWS, COLUMNS)}, {"chunksizes": (4, 10, 16), "shuffle": False},
                        {"chunksizes": (64, 10, 16)}, {"chunksizes": (2, 23, 5), "fletcher32": True}):
            path = write_cube("chunked.nc", cube, kind=kind, zlib=True, **storage)
            out, valid = render("ArgStatistics", "chunked.tif", f"Rasters={path}", "ArgStatisticsType=ArgMax",
                                "IgnoreNoData=true", "AllowTies=false")
            assert valid.all() and (out == highest).all(), (kind, storage)
            day = np.datetime64("2020-01-01") + int(DAYS[11])
            out, valid = render("Identity", "slice.tif", f"Raster={path}", "--slice", f"StdTime={day}")
            assert valid.all() and (out == cube[11]).all(), (kind, storage)


def check_variables():
    """Variables whose only dimension is time are still distinguished after a statistic has removed this dimension."""
    cube = np.random.default_rng(4).normal(0, 1, (TIMES, ROWS, COLUMNS)).astype("f4")
    path = write_cube("variables.nc", cube)
    with netCDF4.Dataset(path, "a") as file:
        file.createVariable("wind", "f4", ("time", "lat", "lon"))[:] = -cube
    for variable, position in (("sst", cube.argmax(axis=0)), ("wind", cube.argmin(axis=0))):
        out, valid = render("ArgStatistics", "variable.tif", f"Rasters={path}", "Dimension=StdTime",
                            "ArgStatisticsType=ArgMaxValue", "--slice", f"Variable={variable}")
        assert valid.all() and (out == DAYS[position] + FIRST_DAY).all(), variable


def check_components():
    random = np.random.default_rng(2)
    cube = random.normal(0, 1, (TIMES, ROWS, COLUMNS)).astype("f4")
    cube += np.sin(DAYS / 20)[:, None, None] * random.normal(0, 5, (ROWS, COLUMNS))
    path = write_cube("components.nc", cube)
    pixels = cube.reshape(TIMES, -1).astype("f8")
    covariances = np.cov(pixels)
    out, valid = render("PrincipalComponentAnalysis", "components.tif", f"Raster={path}", "ModeType=Components",
                        f"NumOfRasters={TIMES}", "NumOfPC=3", f"CovMat={covariances.ravel().tolist()}",
                        f"MeanMat={[0.0] * 4 * TIMES}")
    # MeanMat needs four numbers per slice here, but they have no effect.
    vectors = np.linalg.eigh(covariances)[1][:, ::-1][:, :3]
    want = (pixels.T @ vectors).T.reshape(3, ROWS, COLUMNS)
    assert valid.all() and out.shape == want.shape
    for component, expected in zip(out, want):
        sign = np.sign((component * expected).sum())  # the sign of an eigenvector is arbitrary
        assert np.allclose(component * sign, expected, atol=1e-6)

    # By default, the function only shows the loadings in CovMat, as a map whose size is in MeanMat.
    loadings = random.normal(0, 1, (ROWS, COLUMNS, 2))
    out, valid = render("PrincipalComponentAnalysis", "loadings.tif", f"Raster={path}", f"NumOfRasters={TIMES}",
                        "NumOfPC=2", f"CovMat={loadings.ravel().tolist()}", f"MeanMat={[0, ROWS, COLUMNS, 0]}")
    assert valid.all() and (out == np.moveaxis(loadings, 2, 0)).all()

    # Loadings that increase evenly over the map also do so in a small view of it, with an error below a hundredth of a
    # step.
    rise = lambda rows, columns: np.add.outer(100 * (np.arange(rows) + 0.5) * ROWS / rows,
                                              (np.arange(columns) + 0.5) * COLUMNS / columns)
    out, valid = render("PrincipalComponentAnalysis", "small.tif", f"Raster={path}", f"NumOfRasters={TIMES}",
                        "NumOfPC=1", f"CovMat={rise(ROWS, COLUMNS).ravel().tolist()}",
                        f"MeanMat={[0, ROWS, COLUMNS, 0]}", "--size", "10", "5")
    assert valid.all() and np.allclose(out, rise(5, 10), atol=100 * ROWS / 5 / 100)


def interpolate(path, method, *wanted, ignore=False):
    entries = [{"variable": "sst", "dimension": name, "values": [value]} for name, value in wanted]
    return render("InterpolateRasterByDimension", "between.tif", f"Raster={path}", f"InterpolationMethod={method}",
                  f"DimensionDefinition={json.dumps(entries)}", f"IgnoreNoData={str(ignore).lower()}")


def check_interpolation():
    random = np.random.default_rng(3)
    cube = random.normal(0, 1, (TIMES, ROWS, COLUMNS)).astype("f4")
    cube[random.random(cube.shape) < 0.1] = np.nan
    path = write_cube("between.nc", cube)
    for day in (DAYS[3], DAYS[3] + 0.4 * (DAYS[4] - DAYS[3]), (DAYS[7] + DAYS[8]) / 2):
        at = np.interp(day, DAYS, np.arange(TIMES))
        below, share = int(at), at - int(at)
        a, b = cube[below], cube[below + (share > 0)]
        want = (1 - share) * a + share * b
        out, valid = interpolate(path, "Linear", ("StdTime", day + FIRST_DAY))
        assert (valid == ~np.isnan(want)).all() and np.allclose(out[valid], want[valid], atol=1e-6), day
        out, valid = interpolate(path, "Linear", ("StdTime", day + FIRST_DAY), ignore=True)
        want = np.where(np.isnan(a), b, np.where(np.isnan(b), a, want))
        assert (valid == ~np.isnan(want)).all() and np.allclose(out[valid], want[valid], atol=1e-6), day
        out, valid = interpolate(path, "Nearest", ("StdTime", day + FIRST_DAY))
        nearest = cube[int(np.floor(at + 0.5 + 1e-9))]
        assert (valid == ~np.isnan(nearest)).all() and (out == nearest)[valid].all(), day

    depths = [0, 10, 50]
    deep = random.normal(0, 1, (TIMES, 3, ROWS, COLUMNS)).astype("f4")
    path = write_cube("deep.nc", deep, depths)
    out, valid = interpolate(path, "Linear", ("StdTime", (DAYS[1] + DAYS[2]) / 2 + FIRST_DAY), ("depth", 20))
    mean = deep[1:3].mean(axis=0, dtype="f8")
    assert valid.all() and np.allclose(out, 0.75 * mean[1] + 0.25 * mean[2], atol=1e-6)


def kendall_a(x, y):
    """Kendall's tau a: ties are included in the number of pairs, unlike in scipy's variants b and c."""
    rises = [np.sign(series[:, None] - series[None]) for series in (x, y)]
    return (rises[0] * rises[1]).sum() / (len(x) * (len(x) - 1))


def check_correlation():
    random = np.random.default_rng(5)
    first = random.normal(0, 1, (TIMES, ROWS, COLUMNS)).astype("f4")
    second = np.roll(first, 2, axis=0) + random.normal(0, 0.7, first.shape).astype("f4")
    first[3, 5, 6] = second[7, 8, 9] = np.nan
    known = ~np.isnan(first).any(axis=0) & ~np.isnan(second).any(axis=0)
    path = write_cube("first.nc", first)
    lags = range(-3, 4)
    for method, correlate in (("Pearson", stats.pearsonr), ("Spearman", stats.spearmanr), ("Kendall", None)):
        if not correlate:  # scipy uses another approximation of the probability
            variance = [(4 * n + 10) / (9 * n * (n - 1)) for n in range(2, TIMES + 1)]
            correlate = lambda x, y: (tau := stats.kendalltau(x, y)[0],
                                      2 * stats.norm.sf(abs(tau) / np.sqrt(variance[len(x) - 2])))
        words = (f"Raster1={path}", f"Raster2={write_cube('second.nc', second)}", f"CorrelationMethod={method}",
                 "Lag=3", "ComputePValue=true")
        each, valid = render("RasterCorrelation", "each.tif", *words, "ComputeCrossCorrelation=true")
        largest, _ = render("RasterCorrelation", "largest.tif", *words, "ComputeMaxCorrelation=true")
        assert valid.all() and len(each) == 2 * len(lags)
        for row, column in list(zip(*np.nonzero(known)))[::9] + list(zip(*np.nonzero(~known))):
            x, y = first[:, row, column].astype("f8"), second[:, row, column].astype("f8")
            pairs = [np.array([x[max(0, -lag):TIMES - max(0, lag)], y[max(0, lag):TIMES - max(0, -lag)]])
                     for lag in lags]
            want = np.array([correlate(*both[:, ~np.isnan(both).any(axis=0)]) for both in pairs])
            assert np.allclose(each[:, row, column], want.ravel(), rtol=1e-9, atol=1e-12), (method, row, column)
            best = want[:, 0].argmax()
            assert np.allclose(largest[:, row, column], (want[best, 0], lags[best], want[best, 1]), rtol=1e-9)

    ties = [np.round(np.nan_to_num(cube) * 2) for cube in (first, second)]
    words = [f"Raster{i + 1}={write_cube(f'ties{i}.nc', cube)}" for i, cube in enumerate(ties)]
    for method, correlate in (("Kendall", kendall_a), ("Spearman", lambda x, y: stats.spearmanr(x, y)[0])):
        out, valid = render("RasterCorrelation", "ties.tif", *words, f"CorrelationMethod={method}")
        want = [correlate(*pair) for pair in zip(*(cube.reshape(TIMES, -1).T for cube in ties))]
        assert valid.all() and np.allclose(out.ravel(), want, atol=1e-12), method


def check_years():
    """Yearly images match if their days are close, like 14 and 19 July, but not if they are in other seasons."""
    years, files = np.array([0, 366, 731, 1096, 1461]), {}  # of their first days
    for name, day in dict(january=14, july=195, late=200).items():
        files[name] = write_cube(f"{name}.nc", np.random.default_rng(day).random((5, ROWS, COLUMNS)), days=years + day)
    for one, other, matches in (("july", "january", False), ("july", "late", True)):
        done = subprocess.run([sys.argv[1], "RasterCorrelation", f"Raster1={files[one]}", f"Raster2={files[other]}", "-o",
                               f"{FOLDER}/years.tif"], capture_output=True, text=True)
        assert (done.returncode == 0) == matches and ("2020-07-14, 2021-07-15 …" in done.stderr) != matches, done.stderr


check_years()
check_positions()
check_means()
check_compressed_chunks()
check_variables()
check_components()
check_interpolation()
check_correlation()
