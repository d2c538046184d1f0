#!/usr/bin/python3
"""Slices of two series are matched by the days that they describe, however each file dates them. Expected values are
computed with numpy from the slices that belong together."""
import itertools
import json
import os
import re
import subprocess
import sys
from datetime import date, timedelta

import cftime
import netCDF4
import numpy as np

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write_hdf4

UNIT = "days since 1990-01-01"
RANDOM = np.random.default_rng(69)


def series(name, values, times, calendar="standard", bounds=None, kind="bounds", unit=UNIT):
    """Writes a file. `kind` is the attribute that refers to the bounds: "bounds" or "climatology"."""
    path = f"{FOLDER}/{name}.nc"
    with netCDF4.Dataset(path, "w") as file:
        for axis, places, unit in (("time", times, unit), ("lat", [10.5, 9.5], "degrees_north"),
                                   ("lon", [0.5, 1.5, 2.5], "degrees_east"), ("side", [0, 1], "1")):
            file.createDimension(axis, len(places))
            coordinate = file.createVariable(axis, "f8", (axis,))
            coordinate.units = unit
            coordinate[:] = places
        file["time"].calendar = calendar
        if bounds is not None:
            file["time"].setncattr(kind, "time_bounds")
            file.createVariable("time_bounds", "f8", ("time", "side"))[:] = bounds
        file.createVariable(name, "f8", ("time", "lat", "lon"))[:] = values
    return path


def write_cube(name, axes, numbers):
    """Writes a file. `axes` has values and attributes by name."""
    path = f"{FOLDER}/{name}.nc"
    with netCDF4.Dataset(path, "w") as file:
        for axis, (places, attributes) in (axes | {"lat": ([10.5, 9.5], {"units": "degrees_north"}),
                                                   "lon": ([0.5, 1.5, 2.5], {"units": "degrees_east"})}).items():
            file.createDimension(axis, len(places))
            coordinate = file.createVariable(axis, "f8", (axis,))
            coordinate.setncatts(attributes)
            coordinate[:] = places
        file.createVariable("heat", "f8", (*axes, "lat", "lon"))[:] = numbers[..., None, None]
    return path


def limits(calendar, years, count):
    """Returns the start and the end of each interval, if every year is divided into this number of intervals."""
    number = lambda year, month: cftime.date2num(cftime.datetime(year + month // 12, month % 12 + 1, 1,
                                                                 calendar=calendar), UNIT, calendar)
    return np.array([(number(year, month), number(year, month + 12 // count))
                     for year in years for month in range(0, 12, 12 // count)], "f8")


# By which moment of its interval a slice is dated.
HABITS = {"first": lambda start, end: start, "15th": lambda start, end: start + 14,
          "middle": lambda start, end: (start + end) / 2, "last": lambda start, end: end - 1}


def correlation(x, y):
    return np.array([np.corrcoef(a, b)[0, 1] for a, b in zip(x.reshape(len(x), -1).T, y.reshape(len(y), -1).T)])


def check_months():
    """Ten years of one product, and eleven years of another one that begins two years later. Their values change in
    opposite directions, except in February."""
    first = RANDOM.normal(0, 1, (120, 2, 3))
    second = RANDOM.normal(0, 0.5, (132, 2, 3))
    second[:96] -= first[24:]
    second[1:96:12] = 9 * first[25::12]
    want = correlation(first[24:], second[:96])
    kinds = list(itertools.product(HABITS, ("standard", "noleap", "360_day"), (False, True)))
    files = {}
    for kind in kinds:
        habit, calendar, has_bounds = kind
        for name, values, years in (("a", first, range(2001, 2011)), ("b", second, range(2003, 2014))):
            bounds = limits(calendar, years, 12)
            path = series(name, values, HABITS[habit](*bounds.T), calendar, bounds if has_bounds else None)
            # os.rename returns None, so this is the new path.
            files[name, kind] = os.rename(path, own := f"{FOLDER}/{name}{kinds.index(kind)}.nc") or own
    for one, other in itertools.product(kinds, kinds):
        if (kinds.index(one) + 5 * kinds.index(other)) % 23:  # tests all conventions and calendars on both sides
            continue
        out, valid = render("RasterCorrelation", "r.tif", f"Raster1={files['a', one]}", f"Raster2={files['b', other]}")
        assert valid.all() and np.allclose(out.ravel(), want, atol=1e-12), (one, other)


def slices_of(function, *words):
    """Returns one number for each slice, since all its pixels are equal."""
    subprocess.run([sys.argv[1], function, *words, "-o", f"{FOLDER}/slices.nc"], check=True)
    with netCDF4.Dataset(f"{FOLDER}/slices.nc") as file:
        return next(v for v in file.variables.values() if v.ndim == 3)[:, 0, 0]


def means(path, unit, interval=1, **more):
    """Returns the means of months, years, days or hours. With maximum=0, these are joined over all years or days."""
    steps = {"dimension": "StdTime", "intervalUnits": unit, "intervalValue": interval, **more}
    mean = {"rasterFunction": "MosaicRasters", "rasterFunctionArguments": {"Rasters": "$$", "MosaicType": "Mean"}}
    return slices_of("RasterCollection", f"RasterCollection={path}", f"AggregationDefinition={json.dumps(steps)}",
                     f"AggregationFunction={json.dumps(mean)}")


def anomalies(path, normal):
    return slices_of("Arithmetic", f"Raster={path}", f"Raster2={normal}", "Operation=Difference")


def uniform(numbers):
    return np.broadcast_to(np.reshape(numbers, (-1, 1, 1)), (len(numbers), 2, 3))


def check_climatologies():
    """All months of a climatology span the same years, and all hours of a mean day the same days. They are
    distinguished by the file's own dates, often in the year 1, or by what recurs in their bounds."""
    first, last = limits("standard", [1981], 12), limits("standard", [2010], 12)
    months = 10.0 * np.arange(12)
    bounds = limits("standard", range(2007, 2010), 12)
    monthly = [series(f"monthly{i}", uniform(np.tile(months, 3) + 1), bounds.mean(axis=1) if i else bounds[:, 0],
                      bounds=bounds if i else None) for i in range(2)]
    for year, end in itertools.product((1, 1995), (0, 1)):  # in some files, a month ends at the start of its last day
        dates = limits("standard", [year], 12)[:, 0] + (0 if year == 1 else 15)
        normal = series("normal", uniform(months), dates, bounds=np.c_[first[:, 0], last[:, end]], kind="climatology")
        for path in monthly:
            np.testing.assert_array_equal(anomalies(path, normal), np.ones(36))
        np.testing.assert_array_equal(means(normal, "months", maximum=0), months)
        np.testing.assert_array_equal(means(normal, "months", 3), [10, 40, 70, 100])
        np.testing.assert_array_equal(means(normal, "years"), [55])
        for date, month in (("1995-03", 2), ("1995-03-02", 2), ("1996-07", 6)):
            shown, _ = render("Identity", "month.tif", f"Raster={normal}", "--slice", f"StdTime={date}")
            assert (shown == months[month]).all(), (year, end, date)
    # CDO declares ordinary bounds, and dates each month in the last year.
    normals = series("normals", uniform(months), last.mean(axis=1), bounds=np.c_[first[:, 0], last[:, 1]])
    for path in monthly:
        np.testing.assert_array_equal(anomalies(path, normals), np.ones(36))
    years = 'Filter=[{"dimension": "StdTime", "values": [["1981", "2010"]]}]'
    np.testing.assert_array_equal(slices_of("MultidimensionalFilter", f"Raster={normals}", years), months)
    # Without bounds in its input, it declares the first and the last date.
    for day in 0, 15, 27:
        normals = series("normals", uniform(months), last[:, 0] + day,
                         bounds=np.c_[first[:, 0] + day, last[:, 0] + day])
        for path in monthly:
            np.testing.assert_array_equal(anomalies(path, normals), np.ones(36))
    between, _ = render("InterpolateRasterByDimension", "between.tif", f"Raster={normal}",
                        "--slice", "StdTime=1995-03-31T12:00",
                        'DimensionDefinition=[{"dimension": "StdTime", "values": ["1995-03-31T12:00"]}]')
    assert (between == 25).all()
    for date, value in (("1995-04-01", 20 + 10 * 16 / 31), ("2007-04-01", 20 + 10 * 16 / 31),
                        ("2007-01-01", 110 - 110 * 16 / 31)):  # in any year, and between December and January
        between, _ = render("InterpolateRasterByDimension", "between.tif", f"Raster={normal}",
                            f'DimensionDefinition=[{{"dimension": "StdTime", "values": ["{date}"]}}]')
        np.testing.assert_allclose(between, np.full(between.shape, value), rtol=1e-6, err_msg=date)
    numbered = series("numbered", uniform(months), np.arange(1, 13), unit="months")
    for path in monthly:
        np.testing.assert_array_equal(anomalies(path, numbered), np.ones(36))
        np.testing.assert_array_equal(anomalies(numbered, path), -np.ones(36))
    grouped = write_cube("grouped", {"month": (np.arange(1, 13), {})}, months)  # as written by xarray
    np.testing.assert_array_equal(anomalies(monthly[0], grouped), np.ones(36))
    start = np.arange(0, 10, 0.25)
    hourly = series("hourly", uniform(np.tile(months[:4] + 1, 10)), start + 0.125, bounds=np.c_[start, start + 0.25])
    gauge = series("gauge", uniform(start), np.arange(40))
    for hour in (6, 9):  # hour at which rain days begin
        begin = np.arange(40) + hour / 24
        rain = series("rain", uniform(start + 1), begin + 0.5, bounds=np.c_[begin, begin + 1])
        np.testing.assert_array_equal(anomalies(rain, gauge), np.ones(40))
        np.testing.assert_array_equal(anomalies(gauge, rain), -np.ones(40))
    day = series("day", uniform(months[:4]), start[:4] + 0.125, bounds=np.c_[start[:4], start[:4] + 29.25],
                 kind="climatology")
    np.testing.assert_array_equal(anomalies(hourly, day), np.ones(40))


def dated(calendar, has_bounds):
    """Returns each day of two first quarters, with the number of its date as its value, and its dates for cftime."""
    days = [cftime.datetime(year, 1, 1, calendar=calendar) + timedelta(day) for year in (2020, 2021) for day in range(91)]
    start = cftime.date2num(days, UNIT, calendar).astype("f8")
    path = series("day", uniform([day.month * 100 + day.day for day in days]), start, calendar,
                  np.c_[start, start + 1] if has_bounds else None)
    return path, [(day.year, day.month, day.day) for day in days]


def check_calendars():
    """Daily values of models and observations are matched by date, both as series and as climatologies. Users are
    warned if days are lost."""
    days = [date(2020, 1, 1) + timedelta(day) for day in range(731)]
    real = {(day.year, day.month, day.day) for day in days} | {(day.month, day.day) for day in days}
    files = []
    for calendar, has_bounds in ("standard", False), ("standard", True), ("noleap", False), ("noleap", True):
        path, dates = dated(calendar, has_bounds)
        files.append((os.rename(path, own := f"{FOLDER}/days{len(files)}.nc") or own, dates))
        if len(files) == 1:  # the climatology of the first series
            means(own, "days", maximum=0)
            files.append((os.rename(f"{FOLDER}/slices.nc", own := f"{FOLDER}/days{len(files)}.nc") or own,
                          sorted({date[1:] for date in dates})))
    for i, k in itertools.permutations(range(len(files)), 2):
        # Tests all kinds on both sides, except the climatology with noleap bounds, where 28 February can last two days.
        if (i + 2 * k) % 5 > 1 or {i, k} == {1, 4}:
            continue
        (one, own), (other, others) = files[i], files[k]
        length = min(len(own[0]), len(others[0]))  # climatologies have no year
        known = {date[-length:] for date in own} & {date[-length:] for date in others}
        # The first three files have the standard calendar, and the others noleap.
        has = lambda date: date[-length:] in known and (date in real or i // 3 == k // 3)
        counts = [sum(map(has, dates)) for dates in (own, others)]
        shown = counts[len(own[0]) < len(others[0])]
        done = subprocess.run([sys.argv[1], "Arithmetic", f"Raster={one}", f"Raster2={other}", "Operation=Difference",
                               "-o", f"{FOLDER}/pairs.nc"], capture_output=True, text=True)
        assert done.returncode == 0, (one, other, done.stderr)
        with netCDF4.Dataset(f"{FOLDER}/pairs.nc") as file:
            matched = next(v for v in file.variables.values() if v.ndim == 3)[:, 0, 0]
        assert len(matched) == shown and (matched == 0).all(), (one, other, len(matched), shown)
        lost = {f"{len(dates) - count} of {len(dates)}" for dates, count in zip((own, others), counts)
                if count < len(dates) and len(dates[0]) >= max(len(own[0]), len(others[0]))}
        reported = set(re.findall(r"\d+ of \d+", done.stderr))
        assert reported == lost, (one, other, done.stderr, lost)
    path, thirties = dated("360_day", False)
    for pair in (path, files[0][0]), (files[0][0], path):
        np.testing.assert_array_equal(anomalies(*pair), np.zeros(len({*thirties} & {*files[0][1]})), str(pair))


def check_single_maps():
    """The map of one month is compared with the mean of the same month in all years, and so is a dated mask."""
    months = np.arange(1.0, 13)
    begins = limits("standard", (2019, 2020), 12)[:, 0]

    def heat(name, numbers, times, **about):
        path = series("t", uniform(numbers), times, **about)
        with netCDF4.Dataset(path, "a") as file:
            file["t"].units = "K"
        return os.rename(path, own := f"{FOLDER}/{name}.nc") or own

    monthly, may = heat("monthly", np.tile(months, 2), begins), heat("may", [105], begins[4:5])
    numbered, recurring = heat("numbered", months, np.arange(1, 13), unit="months"), f"{FOLDER}/recurring.nc"
    means(monthly, "months", maximum=0)
    os.replace(f"{FOLDER}/slices.nc", recurring)
    with netCDF4.Dataset(recurring) as file:  # a climatology by the CF conventions
        time, years = file["time"], [limits("standard", [year], 12) for year in (2019, 2020)]
        assert time.climatology == "climatology_bounds" and "bounds" not in time.ncattrs()
        assert file["t"].cell_methods == "time: mean within years time: mean over years"
        for found, want in (time, years[0][:, 0]), (file[time.climatology], np.c_[years[0][:, 0], years[1][:, 1]]):
            days = cftime.date2num(cftime.num2date(found[:], time.units), UNIT)
            np.testing.assert_array_equal(days, want)
    mask = series("mask", uniform([2]), begins[:1])
    words = [sys.argv[1], "Identity", f"Raster={recurring}", "-o", f"{FOLDER}/one.tif"]
    advice = re.search("--slice (StdTime=[^ ]+)", subprocess.run(words, capture_output=True, text=True).stderr)
    assert (render("Identity", "one.tif", f"Raster={recurring}", "--slice", advice[1])[0] == 2).all(), advice
    for normal in numbered, recurring:
        for paths, want in ((mask, normal), [1]), ((normal, mask), [-1]), ((may, normal), [100]), \
                           ((normal, may), [-100]), ((monthly, mask), np.tile(months - 2, 2)):
            np.testing.assert_array_equal(anomalies(*paths), want, err_msg=str(paths))
    bounds = limits("standard", [2019], 12)[6:7]
    july = heat("july", [107], bounds.mean(axis=1), bounds=bounds)
    for paths in (july, monthly), (monthly, july):  # the result has the bounds that one of them declares
        np.testing.assert_array_equal(np.abs(anomalies(*paths)), [100])
        with netCDF4.Dataset(f"{FOLDER}/slices.nc") as file:
            np.testing.assert_array_equal(file[file["time"].bounds][:], bounds)


def check_members():
    """The mean of members or depths has the coordinate in their middle, and is matched with the slice there. Without
    dimensions, it is matched with all slices."""
    mean = {"rasterFunction": "MosaicRasters", "rasterFunctionArguments": {"Rasters": "$$", "MosaicType": "Mean"}}
    for name, unit in ("number", "1"), ("depth", "m"):
        for file, count in ("past", 3), ("next", 5):
            path = series("t", uniform(np.arange(count)), np.arange(count), unit=unit)
            with netCDF4.Dataset(path, "a") as ensemble:
                ensemble["time"].delncattr("calendar")
                ensemble.renameDimension("time", name)
                ensemble.renameVariable("time", name)
            os.replace(path, f"{FOLDER}/{file}.nc")
        slices_of("RasterCollection", f"RasterCollection={FOLDER}/past.nc", f"AggregationFunction={json.dumps(mean)}",
                  f"AggregationDefinition={json.dumps({'dimension': name})}")
        os.replace(f"{FOLDER}/slices.nc", f"{FOLDER}/past.nc")
        message = messages_of("Arithmetic", f"Raster={FOLDER}/next.nc", f"Raster2={FOLDER}/past.nc",
                              "Operation=Difference")
        assert "4 of 5" in message, message
        assert "are not used. MultidimensionalFilter with Dimensionless=true" in message, message
        # as the message suggests
        messages_of("MultidimensionalFilter", f"Raster={FOLDER}/past.nc", "Dimensionless=true")
        np.testing.assert_array_equal(anomalies(f"{FOLDER}/next.nc", f"{FOLDER}/out.nc"), np.arange(5) - 1, name)


def check_layouts():
    """Archives change their layout over the years. Their files remain one series if the dimension that only one of them has
    has a single value."""
    months = np.arange(24.0)

    def year(name, begins, numbers, dimension=None, places=(), unit=None):
        with netCDF4.Dataset(f"{FOLDER}/{name}.nc", "w") as file:
            axes = {"time": (begins, UNIT), "lat": ([10.5, 9.5], "degrees_north"), "lon": ([0.5, 1.5, 2.5], "degrees_east")}
            for axis, (values, own) in (axes | ({dimension: (places, unit)} if dimension else {})).items():
                file.createDimension(axis, len(values))
                coordinate = file.createVariable(axis, "f8", (axis,))
                coordinate[:] = values
                if own:
                    coordinate.units = own
            along = ("time", dimension) if dimension else ("time",)
            numbers = np.ma.masked_invalid(np.reshape(numbers, (12, -1) if dimension else 12))
            file.createVariable("t", "f8", (*along, "lat", "lon"))[:] = np.ma.repeat(numbers[..., None], 6, -1).reshape(
                *numbers.shape, 2, 3)
        return f"{FOLDER}/{name}.nc"

    first = year("first", limits("standard", [2022], 12)[:, 0], months[:12])
    for words, refused in (((months[12:], "level", [1000], "hPa"), None), ((months[12:],), None),
                           ((np.c_[months[12:], months[12:]], "version", [1, 5]), "version=1"),
                           ((np.c_[months[12:], months[12:]], "level", [850, 1000], "hPa"), "level=850")):
        second = year("second", limits("standard", [2023], 12)[:, 0], *words)
        for files in itertools.permutations((first, second)):
            done = subprocess.run([sys.argv[1], "Identity", f"Raster={';'.join(files)}", "-o", f"{FOLDER}/slices.nc"],
                                  capture_output=True, text=True)
            assert done.returncode == bool(refused), (words, done.stderr)
            listed = f"Rasters={json.dumps(files)}", "MosaicType=Mean"
            if refused:
                assert f"Identity Raster={second} --slice {refused} " in done.stderr, done.stderr
                done = subprocess.run([sys.argv[1], "MosaicRasters", *listed, "-o", f"{FOLDER}/mean.tif"],
                                      capture_output=True, text=True)
                assert done.returncode and f"--slice {refused}" in done.stderr, done.stderr
                continue
            assert not done.stderr, done.stderr
            with netCDF4.Dataset(f"{FOLDER}/slices.nc") as file:
                np.testing.assert_array_equal(file["t"][:, 1, 1], months, err_msg=str(words))
            for rasters, want in ((f"Rasters={';'.join(files)}", "MosaicType=Mean"), 11.5), (listed, 11.5), \
                                 ((f"Rasters={second}", "MosaicType=Mean"), 17.5):
                mean, valid = render("MosaicRasters", "mean.tif", *rasters)
                assert valid.all() and (mean == want).all(), (words, rasters, mean)


def check_products():
    """Files with one map each are a series if their metadata contain dates. Otherwise, they are only a list."""
    about = '\nOBJECT = RANGEBEGINNINGDATE\nNUM_VAL = 1\nVALUE = "2020-01-%02d"\nEND_OBJECT = RANGEBEGINNINGDATE\nEND\n'
    for is_dated in False, True:
        files = [write_hdf4(f"MOD11A2.{is_dated}.{day}.hdf", {"LST": (np.full((4, 6), 100 * day, "i2"), 1, 0)},
                            {"CoreMetadata.0": about % day} if is_dated else {"title": "LST"}) for day in (1, 9, 17)]
        for rasters in ";".join(f"{file}\\LST" for file in files), f"{FOLDER}/MOD11A2.{is_dated}.*.hdf\\LST":
            mean, _ = render("MosaicRasters", "mean.tif", f"Rasters={rasters}", "MosaicType=Mean")
            assert (mean == 900).all(), rasters
            if is_dated:
                np.testing.assert_array_equal(slices_of("Identity", f"Raster={rasters}"), [100, 900, 1700])


def check_slices_across_seasons():
    """Slices that span two seasons belong to the one that contains their middle, both in means and in anomalies."""
    years = limits("standard", range(2005, 2008), 1)[:, 0]
    eight = (years[:, None] + np.arange(0, 365, 8)).ravel()  # they begin again each year
    for start, length, unit, interval, season in (
            (years[0] + np.arange(0, 1092, 7), 7, "months", 1, lambda date: date.month),
            (eight, 8, "days", 8, lambda date: (date.dayofyr - 1) // 8),
            (eight, 8, "days", 1, lambda date: date.dayofyr),
            (years[0] + np.arange(0, 20, 0.125), 0.125, "hours", 1, lambda date: date.hour)):
        values = RANDOM.normal(0, 1, len(start))
        path = series("own", uniform(values), start + length / 2, bounds=np.c_[start, start + length])
        seasons = np.array([season(date) for date in cftime.num2date(start + length / 2, UNIT, "standard")])
        want = {k: values[seasons == k].mean() for k in np.unique(seasons)}
        np.testing.assert_allclose(means(path, unit, interval, maximum=0), list(want.values()), atol=1e-12)
        os.replace(f"{FOLDER}/slices.nc", f"{FOLDER}/seasons.nc")
        np.testing.assert_allclose(anomalies(path, f"{FOLDER}/seasons.nc"), values - [want[k] for k in seasons],
                                   atol=1e-12)


def check_levels():
    """Levels are matched by their size, also if another level has the same number in its own unit."""
    levels = np.array([10, 100, 850, 1000.0])
    for kind, units in ("plev", {"hPa": 1, "Pa": 100, "kPa": 0.1}), ("depth", {"m": 1, "cm": 100, "ft": 1 / 0.3048}):
        values = RANDOM.normal(0, 1, (len(units), 2, 4, 2, 3))
        files = []
        for own, (unit, size) in zip(values, units.items()):
            files.append(f"{FOLDER}/{unit}.nc")
            with netCDF4.Dataset(files[-1], "w") as file:
                for axis, places, unit in (("time", [0, 1], UNIT), (kind, (levels * size).astype("f4"), unit),
                                           ("lat", [10.5, 9.5], "degrees_north"), ("lon", [0, 1, 2], "degrees_east")):
                    file.createDimension(axis, len(places))
                    coordinate = file.createVariable(axis, "f8", (axis,))
                    coordinate.units = unit
                    coordinate[:] = places
                file.createVariable("t", "f8", ("time", kind, "lat", "lon"))[:] = own
        listed = json.dumps(files)
        for words, want in ((("Arithmetic", f"Raster={files[0]}", f"Raster2={files[1]}", "Operation=Difference"),
                             values[0] - values[1]),
                            (("RasterCalculator", f"Rasters={listed}", "InputNames=a,b,c", "Expression=a - b * c"),
                             values[0] - values[1] * values[2]),
                            (("MergeRasters", f"Rasters={listed}", "MosaicOperator=Mean"), values.mean(0)),
                            (("MosaicRasters", f"Rasters={listed}", "MosaicType=Mean"), values.mean(0))):
            done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/levels.nc"], capture_output=True, text=True)
            assert done.returncode == 0 and not done.stderr, (words, done.stderr)
            with netCDF4.Dataset(f"{FOLDER}/levels.nc") as file:
                np.testing.assert_allclose(file[kind][:], levels, err_msg=str(words))
                np.testing.assert_allclose(file["t"][:], want, atol=1e-5, err_msg=str(words))


def check_yearly_sums():
    """A sum of several months has the dates from the first to the last month, and belongs to its year."""
    months, years = limits("standard", range(2001, 2005), 12), limits("standard", range(2001, 2005), 1)
    steps = {"dimension": "StdTime", "intervalUnits": "years", "intervalValue": 1}
    total = {"rasterFunction": "MosaicRasters", "rasterFunctionArguments": {"Rasters": "$$", "MosaicType": "Sum"}}
    for habit, other in ("first", "last"), ("15th", "first"), ("middle", "middle"), ("last", "first"):
        rain = series("rain", uniform(np.arange(48.0)), HABITS[habit](*months.T))
        subprocess.run([sys.argv[1], "RasterCollection", f"RasterCollection={rain}", "-o", f"{FOLDER}/totals.nc",
                        f"AggregationDefinition={json.dumps(steps)}", f"AggregationFunction={json.dumps(total)}"],
                       check=True)
        people = series("people", uniform(np.array([2.0, 3, 5, 7])), HABITS[other](*years.T))
        done = subprocess.run([sys.argv[1], "Arithmetic", f"Raster={FOLDER}/totals.nc", f"Raster2={people}",
                               "Operation=Quotient", "-o", f"{FOLDER}/each.nc"], capture_output=True, text=True)
        assert done.returncode == 0 and not done.stderr, (habit, other, done.stderr)
        with netCDF4.Dataset(f"{FOLDER}/each.nc") as file:
            assert np.allclose(file["rain"][:, 0, 0], np.arange(48).reshape(4, 12).sum(1) / [2, 3, 5, 7]), (habit, other)


def dates(first, length, every, count):
    """Returns the first and the last moment of each interval. Intervals are counted in months from 2001 on."""
    moment = lambda month: cftime.date2num(cftime.datetime(2001 + month // 12, month % 12 + 1, 1), UNIT, "standard")
    return np.array([(moment(k), moment(k + length)) for k in range(first, first + every * count, every)], "f8")


def check_intervals():
    """All slices are matched, whatever day and hour they are dated by, if one series declares bounds, or if each has one
    slice a day or a month. Otherwise, dates have to be equal."""
    start, tenths = dates(0, 1, 1, 1)[0, 0], np.sort((dates(0, 1, 1, 7)[:, :1] + [0, 10, 20]).ravel())
    intervals = {"days": start + np.c_[0:20, 1:21], "weeks": start + 7.0 * np.c_[0:14, 1:15],
                 "ten days": np.c_[tenths[:-1], tenths[1:]], "months": dates(0, 1, 1, 24),
                 "seasons": dates(2, 3, 3, 20), "winters": dates(11, 3, 12, 5), "half years": dates(3, 6, 6, 10),
                 "water years": dates(9, 12, 12, 5), "years": dates(0, 12, 12, 5), "one mean": dates(-120, 360, 1, 1)}
    kinds = list(itertools.product(("first", "middle", "last"), (0, 0.5),
                                   ("none", "bounds", "first to last date")))
    for interval, bounds in intervals.items():
        numbers, paths = RANDOM.normal(0, 1, (2, len(bounds))), {}
        for (side, values), (i, (habit, hour, kind)) in itertools.product(enumerate(numbers), enumerate(kinds)):
            of_dates = np.c_[bounds[:, 0], bounds[:, 1] - 1] + hour
            path = series("v", uniform(values), np.floor(HABITS[habit](*bounds.T)) + hour,
                          bounds={"none": None, "bounds": bounds}.get(kind, of_dates))
            paths[side, i] = os.rename(path, own := f"{FOLDER}/interval{side}_{i}.nc") or own
        for i, k in itertools.product(range(len(kinds)), repeat=2):
            if (i + 5 * k) % 23:  # tests all kinds on both sides
                continue
            done = subprocess.run([sys.argv[1], "Arithmetic", f"Raster={paths[0, i]}", f"Raster2={paths[1, k]}",
                                   "Operation=Difference", "-o", f"{FOLDER}/pairs.nc"], capture_output=True, text=True)
            if (kinds[i][2] == kinds[k][2] == "none" and kinds[i][0] != kinds[k][0] and
                    interval not in ("days", "months", "one mean")):
                assert done.returncode and "share no StdTime" in done.stderr, (interval, kinds[i], kinds[k], done.stderr)
                continue
            assert done.returncode == 0 and not done.stderr, (interval, kinds[i], kinds[k], done.stderr)
            with netCDF4.Dataset(f"{FOLDER}/pairs.nc") as file:
                np.testing.assert_allclose(np.atleast_3d(file["v"][:].T).T[:, 0, 0], numbers[0] - numbers[1],
                                           err_msg=str((interval, kinds[i], kinds[k])))


def check_intervals_of_images():
    """Means and sums of intervals are matched on whatever days the images were taken, except for quarters that begin in
    other months."""
    months, files = dates(0, 1, 1, 12)[:, :1], {}
    summer = slice(4, 10)  # other quarters
    for name, days, part in (("early", (4, 11), slice(12)), ("late", (19, 26), slice(12)), ("one", (22,), slice(12)),
                             ("summer", (4, 11), summer)):
        files[name] = series(name, uniform(np.arange(12.0)[part].repeat(len(days))), (months + days)[part].ravel())
        for unit, interval in ("months", 1), ("months", 3), ("years", 1):
            means(files[name], unit, interval)
            os.replace(f"{FOLDER}/slices.nc", f"{FOLDER}/{name} {unit}{interval}.nc")
    for other, interval, want in (("late", "months1", np.zeros(12)), ("one", "months1", np.zeros(12)),
                                  ("summer", "months1", np.zeros(6)), ("late", "months3", np.zeros(4)),
                                  ("one", "months3", np.zeros(4)), ("late", "years1", [0]), ("one", "years1", [0])):
        pair = [f"{FOLDER}/{name} {interval}.nc" for name in ("early", other)]
        for one, another in pair, pair[::-1]:
            np.testing.assert_array_equal(anomalies(one, another), want, err_msg=f"{other} {interval}")
    done = subprocess.run([sys.argv[1], "Arithmetic", f"Raster={FOLDER}/early months3.nc", "Operation=Difference",
                           f"Raster2={FOLDER}/summer months3.nc", "-o", f"{FOLDER}/pairs.nc"],
                          capture_output=True, text=True)
    assert done.returncode and "share no StdTime" in done.stderr, done.stderr


def check_different_lengths():
    """A single date is matched with all months, but a month with bounds only with the same month, or with its days. If a year is dated 1
    January and has no bounds, users are told that it is matched only with that month."""
    months, numbers = dates(0, 1, 1, 24), np.arange(24.0)
    path = series("monthly", uniform(numbers), months[:, 0])
    for name, times, bounds, want in (("mean", [months[12, 0]], None, numbers - 1),
                                      ("march", [months[2, 0]], months[2:3], [1.0])):
        np.testing.assert_array_equal(anomalies(path, series(name, uniform([1.0]), times, bounds=bounds)), want)
    # July lasts from 1 July to 1 August, and does not contain 1 August.
    july, daily = months[6], series("daily", uniform(np.arange(60.0)), months[6, 0] + np.arange(60))
    np.testing.assert_array_equal(anomalies(daily, series("july", uniform([0.0]), july[:1], bounds=july[None])),
                                  np.arange(31.0))
    hourly = series("hourly", uniform(np.arange(72.0)), months[0, 0] + np.arange(72) / 24)
    for path, times, unit, left, want in ((path, months[::12, 0], "years", "22 of 24", [5.5, 17.5]),
                                          (hourly, months[0, 0] + np.arange(3), "days", "69 of 72", [11.5, 35.5, 59.5])):
        longer = series("longer", uniform(np.ones(len(times))), times)
        done = subprocess.run([sys.argv[1], "Arithmetic", f"Raster={path}", f"Raster2={longer}", "Operation=Difference",
                               "-o", f"{FOLDER}/strays.nc"], capture_output=True, text=True)
        assert done.returncode == 0 and f"{left} are not used" in done.stderr, done.stderr
        np.testing.assert_array_equal(means(path, unit), want)  # these match
        os.replace(f"{FOLDER}/slices.nc", f"{FOLDER}/means.nc")
        np.testing.assert_array_equal(anomalies(f"{FOLDER}/means.nc", longer), np.subtract(want, 1))


def check_moments():
    """A value that is dated by the end of its hour is matched with the moment of that date, whatever other moments
    there are. A day is matched with the month, the year or the 8 days that contain it. Forecasts may count hours since
    their start, and declare the dates in addition."""
    start, hours = dates(0, 1, 1, 1)[0, 0], np.arange(1, 25)
    analyses = series("analyses", uniform(hours), start + hours / 24, bounds=start + np.c_[hours - 1, hours] / 24)
    for ranges, date, want in ((start + np.c_[hours - 1, hours] / 24, "2001-01-01T12:00:00", 12),
                               (dates(0, 1, 1, 24), "2002-03-01", 15), (dates(0, 12, 12, 3), "2002-01-01", 2),
                               (start + 8 * np.c_[hours - 1, hours], "2001-01-09", 2)):
        path = series("ends", uniform(np.arange(len(ranges)) + 1), ranges[:, 1], bounds=ranges)
        shown, _ = render("Identity", "moment.tif", f"Raster={path}", "--slice", f"StdTime={date}")
        assert (shown == want).all(), (date, shown)
    for steps in range(1, 13), range(25), range(1, 25), range(0, 24, 3):
        steps = np.array(steps)
        moments = series("moments", uniform(steps), start + steps / 24)
        forecast = os.rename(series("forecast", uniform(steps), steps, unit="hours"), own := f"{FOLDER}/steps.nc") or own
        with netCDF4.Dataset(forecast, "a") as file:
            file["time"].delncattr("calendar")
            file.renameDimension("time", "step")
            file.renameVariable("time", "step")
            run = file.createVariable("time", "f8")
            run.units, run.standard_name, run[...] = UNIT, "forecast_reference_time", start
            valid = file.createVariable("valid_time", "f4", ("step",))  # less precise than milliseconds
            valid.units, valid.standard_name, valid[:] = "days since 2001-01-01", "time", steps / 24
            file["forecast"].coordinates = "time valid_time"
        count = ((steps > 0) & (steps < 25)).sum()
        for pair in itertools.permutations((analyses, moments, forecast), 2):
            matched = anomalies(*pair)
            np.testing.assert_array_equal(matched, np.zeros(count if analyses in pair else len(steps)), str(pair))


def check_forecasts():
    """Forecasts with the dimensions run and step are series of the times that they predict."""
    day = dates(0, 1, 1, 1)[0, 0]
    axes = {"time": ([day, day + 0.5], {"units": UNIT, "standard_name": "forecast_reference_time"}),
            "step": (np.arange(1, 13), {"units": "hours", "standard_name": "forecast_period"})}
    numbers = np.arange(24) + 1.0
    observed = series("observed", uniform(numbers), day + np.arange(1, 25) / 24)
    table = numbers.reshape(2, 12)
    for path in (write_cube("runs", axes, table), write_cube("steps", dict(reversed(axes.items())), table.T)):
        for pair in (path, observed), (observed, path):
            np.testing.assert_array_equal(anomalies(*pair), np.zeros(24), err_msg=path)


def messages_of(*words):
    """Writes out.nc, and returns the messages."""
    done = subprocess.run([sys.argv[1], *words, "-o", f"{FOLDER}/out.nc"], capture_output=True, text=True)
    assert done.returncode == 0, done.stderr
    return done.stderr


def check_dates_of_runs():
    """The predicted times have priority over the start of the runs."""
    observed = series("observed", uniform(np.arange(8.0)), np.arange(8))
    lead = series("lead", uniform(np.arange(1.0, 5)), np.arange(4))
    with netCDF4.Dataset(lead, "a") as file:
        file["time"].standard_name = "forecast_reference_time"
        valid = file.createVariable("valid_time", "f8", ("time",))
        valid.units, valid.standard_name, valid[:] = UNIT, "time", np.arange(1, 5)
        file["lead"].coordinates = "valid_time"
    np.testing.assert_array_equal(anomalies(lead, observed), np.zeros(4))


def check_partial_intervals():
    """Warns if the first or last interval is only half complete, or if a sum is incomplete, and says how to omit it.
    Irregular images cause no warning."""
    to_february = '"maximum": "1990-02-01"'
    for days, kind, more, want in ((np.arange(73), "Mean", {}, to_february), (np.arange(73), "Mean", {"maximum": "1990-02-01"}, ""),
                                   (np.arange(86), "Sum", {}, to_february), (np.arange(86), "Mean", {}, ""),
                                   (np.arange(9, 90), "Sum", {}, '"minimum": "1990-02-01"'),
                                   (np.arange(0, 80, 5), "Max", {}, ""), (np.arange(90), "Sum", {}, ""),
                                   (np.array([3, 9, 20, 34, 41, 47, 62]), "Sum", {}, "")):
        joined = {"rasterFunction": "MosaicRasters", "rasterFunctionArguments": {"Rasters": "$$", "MosaicType": kind}}
        path = series("days", uniform(days), days)
        months = {"dimension": "StdTime", "intervalUnits": "months", "intervalValue": 1, **more}
        message = messages_of("RasterCollection", f"RasterCollection={path}",
                              f"AggregationDefinition={json.dumps(months)}",
                              f"AggregationFunction={json.dumps(joined)}")
        assert want in message and bool(want) == bool(message), (days, kind, message)


def check_sums_of_rates():
    """A sum of daily rates may be an amount, so it has no unit."""
    path = series("rain", uniform(np.ones(12)), np.arange(12))
    with netCDF4.Dataset(path, "a") as file:
        file["rain"].units = "mm/day"
    years = '{"dimension": "StdTime", "intervalUnits": "years", "intervalValue": 1}'
    for kind, want in ("Sum", None), ("Mean", "mm/day"):
        total = {"rasterFunction": "MosaicRasters", "rasterFunctionArguments": {"Rasters": "$$", "MosaicType": kind}}
        for words in (["MosaicRasters", f"Rasters={path}", f"MosaicType={kind}"],
                      ["RasterCollection", f"RasterCollection={path}", f"AggregationDefinition={years}",
                       f"AggregationFunction={json.dumps(total)}"]):
            messages_of(*words)
            with netCDF4.Dataset(f"{FOLDER}/out.nc") as file:
                result = next(one for one in file.variables.values() if one.dimensions[-2:] == ("lat", "lon"))
                assert getattr(result, "units", None) == want, (words, result)


def check_units():
    """Each variable keeps its unit in sums and means. Otherwise, it has the unit of the last function's output."""
    path = series("rain", uniform([25.4] * 12), limits("standard", [2001], 12)[:, 0])
    with netCDF4.Dataset(path, "a") as file:
        file.createVariable("loss", "f8", ("time", "lat", "lon"))[:] = 50.8
        file["rain"].units = file["loss"].units = "mm"
    total = {"rasterFunction": "MosaicRasters", "rasterFunctionArguments": {"Rasters": "$$", "MosaicType": "Sum"}}
    inches = {"rasterFunction": "UnitConversion", "rasterFunctionArguments": {"Raster": "$$", "ToUnit": "Inches"}}
    years = ["RasterCollection", f"RasterCollection={path}", f"AggregationFunction={json.dumps(total)}",
             'AggregationDefinition={"dimension": "StdTime", "intervalUnits": "years", "intervalValue": 1}']
    for words in ([*years, "-o", f"{FOLDER}/sums.nc"],
                  ["UnitConversion", f"Raster={FOLDER}/sums.nc", "ToUnit=Inches", "-o", f"{FOLDER}/inches.nc"],
                  [*years, f"ProcessingFunction={json.dumps(inches)}", "-o", f"{FOLDER}/chain.nc"]):
        subprocess.run([sys.argv[1], *words], check=True)
    for name, unit, one in ("sums", "mm", 25.4), ("inches", "in", 1), ("chain", "in", 1):
        with netCDF4.Dataset(f"{FOLDER}/{name}.nc") as file:
            for variable, count in ("rain", 12), ("loss", 24):
                assert file[variable].units == unit, (name, file[variable])
                np.testing.assert_allclose(file[variable][:], count * one, rtol=1e-6, err_msg=name)


check_moments()
check_forecasts()
check_dates_of_runs()
check_partial_intervals()
check_sums_of_rates()
check_units()
check_intervals()
check_intervals_of_images()
check_different_lengths()
check_months()
check_climatologies()
check_calendars()
check_single_maps()
check_members()
check_layouts()
check_products()
check_slices_across_seasons()
check_levels()
check_yearly_sums()
