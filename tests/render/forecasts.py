#!/usr/bin/python3
"""Weather forecasts in GRIB files: times, members and longitudes, compared with the values written."""
import json
import os
import subprocess
import sys
from datetime import datetime, timedelta

import netCDF4
import numpy as np
from osgeo import gdal, osr

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

START = datetime(2021, 1, 31, 18)
LATITUDES, COLUMNS = np.arange(80, -81, -40), 9
# What a message contains: category and parameter in GRIB's tables. Those of pollutants have more numbers.
HEAT, HUMIDITY, EAST, NORTH, RAIN, SMOKE = (0, 0), (1, 1), (2, 2), (2, 3), (1, 8), (13, 195)
COARSE_DUST, FINE_DUST, HOURLY_NO2 = (20, 0, 40008), (20, 0, 40009), (20, 0, 5)
HAZE = (20, 102, 62000, 255, 0, 0, 0, 0, 7, 9, 533, 9, 560)  # a range between two wavelengths
RED_HAZE = (*HAZE[:8], 11, 9, 670, 0, 0)
PLAIN, OF_MEMBER, OF_SPAN = {2: 0, 3: 40, 13: 48}, 1, {2: 8, 3: 42}  # product templates, by the length of the subject


def pattern(step, subject, member=0):
    """Returns values that differ in each pixel and message. They are integers, which the format stores exactly."""
    return (1000 * step + 300 * member + 100 * sum(subject) + np.arange(5 * COLUMNS).reshape(5, COLUMNS)).astype("f4")


def message(values, subject, step, run=START, member=None, west=0, width=40, since=None):
    """Writes a field for `step` hours after the start of the run. Rain is that of the previous hour, or since
    `since`."""
    data = gdal.GetDriverByName("MEM").Create("", values.shape[1], values.shape[0], 1, gdal.GDT_Float32)
    data.SetGeoTransform([west - width / 2, width, 0, 100, 0, -40])
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(4326)
    data.SetSpatialRef(reference)
    data.WriteArray(values)
    template, more = (PLAIN[len(subject)], "") if member is None else (OF_MEMBER, f"3 {member} 2")
    end = run + timedelta(hours=step)
    begin = step
    if subject in (RAIN, HOURLY_NO2):
        begin = step - 1 if since is None else since
        template, more = OF_SPAN[len(subject)], f"{end.year} {end.month} {end.day} {end.hour} 0 0 1 0 1 2 1 {step - begin} 255 0"
    path = f"{FOLDER}/message.grb2"
    gdal.GetDriverByName("GRIB").CreateCopy(path, data, options=[
        "DISCIPLINE=0", f"PDS_PDTN={template}", "DATA_ENCODING=IEEE_FLOATING_POINT", "INPUT_UNIT=K",
        f"IDS=CENTER=7 SUBCENTER=0 MASTER_TABLE=2 LOCAL_TABLE=0 SIGNF_REF_TIME=1 REF_TIME={run:%Y-%m-%dT%H:%M:%SZ} "
        "PROD_STATUS=0 TYPE=1",
        f"PDS_TEMPLATE_ASSEMBLED_VALUES={' '.join(map(str, subject))} 2 0 96 0 0 1 {begin} 103 0 10 255 0 0 {more}".strip(),
    ])
    with open(path, "rb") as file:
        return file.read()


def old_message(centre, table, parameter):
    """Returns a message in GRIB edition 1: 3 x 2 cells of 290."""
    about = bytes([0, 0, 28, table, centre, 0, 255, 128, parameter, 1, 0, 0, 24, 6, 1, 0, 0, 1]).ljust(28, b"\0")
    grid = bytes([0, 0, 32, 0, 255, 0, 0, 3, 0, 2, 0, 3, 232, 0, 0, 0, 128, 0, 0, 0, 0, 7, 208, 3, 232, 3, 232])
    numbers = bytes([0, 0, 12, 8, 0, 0, 0x43, 0x12, 0x20, 0, 0, 0])
    rest = b"\1" + about + grid.ljust(32, b"\0") + numbers + b"7777"
    return b"GRIB" + (len(rest) + 7).to_bytes(3, "big") + rest


def grib(name, messages):
    with open(f"{FOLDER}/{name}", "wb") as file:
        file.write(b"".join(messages))
    return f"{FOLDER}/{name}"


def series_of(path):
    """Returns the times and pixels of each variable."""
    subprocess.run([sys.argv[1], "Identity", f"Raster={path}", "-o", f"{FOLDER}/all.nc"], check=True)
    found = {}
    with netCDF4.Dataset(f"{FOLDER}/all.nc") as file:
        for name, variable in file.variables.items():
            if variable.ndim == 3:
                time = file[variable.dimensions[0]]
                unit = time.units.replace("sec UTC", "seconds since 1970-01-01")
                found[name] = netCDF4.num2date(time[:], unit, only_use_cftime_datetimes=False), variable[:]
    return found


def check_orders():
    """A variable has all of its times, however the messages are sorted."""
    steps, subjects = (1, 2, 3, 4), {"RH_10-HTGL": HUMIDITY, "UGRD_10-HTGL": EAST, "APCP01_10-HTGL": RAIN}
    field = lambda subject, step: message(pattern(step, subject), subject, step)
    orders = {
        "by variable": [field(subject, step) for subject in subjects.values() for step in steps],
        "by step": [field(subject, step) for step in steps for subject in subjects.values()],
        "from the last step": [field(subject, step) for step in steps[::-1] for subject in subjects.values()],
        "two files in one": [field(subject, step) for half in ((1, 2), (3, 4)) for subject in subjects.values()
                             for step in half],
        "to and fro": [field(subject, step) for step in steps
                       for subject in list(subjects.values())[::1 if step % 2 else -1]],
        "analyses": [message(pattern(step, subject), subject, 1, START + timedelta(hours=step - 1))
                     for step in steps for subject in subjects.values()],
    }
    for order, messages in orders.items():
        path = grib("sorted.grb2", messages)
        found = series_of(path)
        assert found.keys() == subjects.keys(), (order, found.keys())
        for name, (times, values) in found.items():
            assert list(times) == [START + timedelta(hours=step) for step in steps], (order, name, times)
            np.testing.assert_array_equal(values, [pattern(step, subjects[name]) for step in steps], order)
        evening, _ = render("Identity", "evening.tif", f"Raster={path}", "--slice", "Variable=UGRD_10-HTGL", "--slice",
                         "StdTime=2021-01-31T21:00")
        np.testing.assert_array_equal(evening, pattern(3, EAST), order)


def check_pollutants():
    """Their templates have more numbers. Two fields of the same quantity are distinguished by their names."""
    subjects = {"MASSDEN_10-HTGL_PM10": COARSE_DUST, "MASSDEN_10-HTGL_PM25": FINE_DUST, "AOTK_10-HTGL_62000_533nm": HAZE,
                "AOTK_10-HTGL_62000_670nm": RED_HAZE,
                "unknown_unknown": HOURLY_NO2}  # unknown to GDAL
    for names in list(subjects), list(subjects)[1:]:
        found = series_of(grib("air.grb2", [message(pattern(step, subjects[name]), subjects[name], step)
                                            for step in (1, 2, 3) for name in names]))
        assert list(found) == [name if len(names) == 5 else name.removesuffix("_PM25") for name in names], found.keys()
        for name, (times, values) in zip(names, found.values()):
            assert list(times) == [START + timedelta(hours=step) for step in (1, 2, 3)], (name, times)
            np.testing.assert_array_equal(values, [pattern(step, subjects[name]) for step in (1, 2, 3)], name)
    # Sums since the start of the run are one series, too.
    found = series_of(grib("air.grb2", [message(pattern(step, HOURLY_NO2), HOURLY_NO2, step, since=0)
                                        for step in (1, 2, 3)]))
    np.testing.assert_array_equal(found["unknown_unknown"][1], [pattern(step, HOURLY_NO2) for step in (1, 2, 3)])


def check_sums():
    """Rain since the start of a run is a separate variable from hourly rain, and each run has its own."""
    later = START + timedelta(hours=6)
    whole = [message(pattern(step, RAIN), RAIN, step, since=0) for step in (1, 2, 3)]
    hourly = [message(pattern(step, RAIN, 1), RAIN, step) for step in (2, 3)]
    second = [message(pattern(step, RAIN, 2), RAIN, step, later, since=0) for step in (1, 2, 3)]
    # The expected member of pattern() for each step: 0 is from `whole`, 1 from `hourly`, and 2 from `second`.
    for messages, series in ((whole, {"APCP_10-HTGL": (0, 0, 0)}), (whole[::-1], {"APCP_10-HTGL": (0, 0, 0)}),
                             (whole + hourly, {"APCP_10-HTGL": (0, 0, 0), "APCP01_10-HTGL": (0, 1, 1)}),
                             (whole + second, {"APCP_10-HTGL": (0, 0, 0), "APCP_10-HTGL_2": (2, 2, 2)})):
        found = series_of(grib("sums.grb2", messages))
        assert found.keys() == series.keys(), found.keys()
        for name, members in series.items():
            np.testing.assert_array_equal(
                found[name][1], [pattern(step, RAIN, member) for step, member in enumerate(members, 1)], name)


def check_days():
    """Rain until midnight belongs to the previous day."""
    hours = [message(pattern(step, RAIN), RAIN, step) for step in range(1, 31)]
    total = {"rasterFunction": "MosaicRasters", "rasterFunctionArguments": {"Rasters": "$$", "MosaicType": "Sum"}}
    days = {"dimension": "StdTime", "intervalUnits": "days", "intervalValue": 1}
    for messages in hours, hours[::-1]:
        subprocess.run([sys.argv[1], "RasterCollection", f"RasterCollection={grib('rain.grb2', messages)}", "-o",
                        f"{FOLDER}/days.nc", f"AggregationDefinition={json.dumps(days)}",
                        f"AggregationFunction={json.dumps(total)}"], check=True)
        with netCDF4.Dataset(f"{FOLDER}/days.nc") as file:
            sums = next(variable for variable in file.variables.values() if variable.ndim == 3)[:]
        np.testing.assert_array_equal(sums, [sum(pattern(step, RAIN) for step in steps)
                                             for steps in (range(1, 7), range(7, 31))])


def check_runs_and_members():
    """Fields with the same time are different variables: members of an ensemble, and later runs."""
    members = grib("members.grb2", [message(pattern(step, subject, member), subject, step, member=member)
                                    for step in (1, 2, 3) for member in (1, 2) for subject in (HUMIDITY, EAST)])
    later = START + timedelta(hours=1)
    runs = grib("runs.grb2", [message(pattern(step, subject, number), subject, step, run)
                              for number, run in ((1, START), (2, later)) for step in (1, 2, 3)
                              for subject in (HUMIDITY, EAST)])
    for path, first in ((members, START), (runs, later)):
        found = series_of(path)
        assert len(found) == 4, found.keys()
        for subject, letter in ((HUMIDITY, "R"), (EAST, "U")):
            for member, (_, values) in enumerate((found[name] for name in found if name[0] == letter), 1):
                np.testing.assert_array_equal(values, [pattern(step, subject, member) for step in (1, 2, 3)])
    # Also if there are no messages with other names between them.
    for messages in ([message(pattern(step, HUMIDITY, member), HUMIDITY, step, member=member)
                      for step in (1, 2, 3) for member in (1, 2, 3)],
                     [message(pattern(step, HUMIDITY, number), HUMIDITY, step, START + timedelta(hours=number))
                      for number in (1, 2, 3) for step in (1, 2, 3)]):
        found = series_of(grib("together.grb2", messages))
        assert list(found) == ["RH_10-HTGL", "RH_10-HTGL_2", "RH_10-HTGL_3"], found.keys()
        for member, (_, values) in enumerate(found.values(), 1):
            np.testing.assert_array_equal(values, [pattern(step, HUMIDITY, member) for step in (1, 2, 3)])


def check_longitudes():
    """The format stores longitudes from 0 to 360. Pixels must be at the right location, also in parts of the map west
    of Greenwich."""
    for west, width, columns, shown in ((0, 40, 9, 0), (180, 40, 9, -180), (240, 10, 9, -120), (150, 10, 9, 150)):
        longitudes = west + width * np.arange(columns)
        values = np.tile(longitudes % 360, (5, 1)).astype("f4")
        path = grib("globe.grb2", [message(values, HUMIDITY, 1, west=west, width=width)])
        pixels, _ = render("Identity", "globe.tif", f"Raster={path}")
        left, step = gdal.Open(f"{FOLDER}/globe.tif").GetGeoTransform()[:2]
        assert left + step / 2 == shown, (west, left)
        np.testing.assert_array_equal(pixels[0], (shown + step * np.arange(columns)) % 360, str(west))
    path = grib("globe.grb2", [message(np.tile(40 * np.arange(9), (5, 1)).astype("f4"), HUMIDITY, 1)])
    pixels, _ = render("Clip", "atlantic.tif", f"Raster={path}", "Extent=-100 -100 60 100")
    np.testing.assert_array_equal(pixels[0], [280, 320, 0, 40])


def check_files_of_one_hour():
    """The files have dates, although they have no time dimension."""
    winds = np.random.default_rng(4).permuted(np.arange(4 * 5 * COLUMNS, dtype="f4")).reshape(4, 5, COLUMNS)
    files = [grib(f"hour{step}.grb2", [message(wind, EAST, step)]) for step, wind in enumerate(winds)]
    first = (START - datetime(1899, 12, 30)) / timedelta(days=1)
    for rasters in f"{FOLDER}/hour?.grb2", ";".join(files), json.dumps(files):
        times, _ = render("ArgStatistics", "when.tif", f"Rasters={rasters}", "ArgStatisticsType=ArgMaxValue",
                          "Dimension=StdTime")
        np.testing.assert_allclose(times, first + winds.argmax(0) / 24, rtol=0, atol=1e-6, err_msg=rasters)
    for step in (1, 2, 3):  # the hours are in the file names
        grib(f"sum{step}.grb2", [message(pattern(step, RAIN), RAIN, step, since=0)])
    done = subprocess.run([sys.argv[1], "Identity", f"Raster={FOLDER}/sum?.grb2", "-o", f"{FOLDER}/all.nc"],
                          capture_output=True, text=True)
    assert "APCP01_10-HTGL to APCP03_10-HTGL are sums" in done.stderr and "cat" in done.stderr, done.stderr


def check_units():
    """Values are those of the file, in the unit that it declares."""
    for name, one, value, unit in (
            ("heat.grb2", message(np.full((5, 9), 290, "f4"), HEAT, 1), 290, "K"),
            ("rain.grb2", message(np.full((5, 9), 7, "f4"), RAIN, 1), 7, "kg/(m^2)"),
            ("smoke.grb2", message(np.full((5, 9), 2, "f4"), SMOKE, 1), 2, "log10(10^-6g/m^3)"),
            ("heat.grb", old_message(7, 2, 11), 290, "K"), ("european_heat.grb", old_message(98, 128, 167), 290, "K")):
        path = grib(name, [one])
        subprocess.run([sys.argv[1], "Identity", f"Raster={path}", "-o", f"{FOLDER}/unit.nc"], check=True)
        with netCDF4.Dataset(f"{FOLDER}/unit.nc") as file:
            field = next(variable for variable in file.variables.values() if variable.ndim > 1)
            assert (field[:] == value).all() and field.units == unit, (name, field)
        gdal.Translate(f"{FOLDER}/list.vrt", path, format="VRT")  # contains kelvins that GDAL has converted
        pixels, _ = render("Identity", "unit.tif", f"Raster={FOLDER}/list.vrt")
        copy = gdal.Open(f"{FOLDER}/unit.tif")
        stated = copy.GetRasterBand(1).GetUnitType()
        assert (pixels == value).all() and stated == ("" if unit == "K" else unit), (name, pixels, stated)


def check_wind():
    """The components are known by their numbers, in any order: 3 m/s to the east and 4 to the north are 5 m/s."""
    path = grib("wind.grb2", [message(np.full((5, COLUMNS), speed, "f4"), part, step)
                              for part, speed in ((NORTH, 4), (HEAT, 280), (EAST, 3)) for step in (1, 2)])
    speed, _ = render("VectorField", "speed.tif", f"Raster1={path}", f"Raster2={path}", "OutputDataType=Vector_MagDir",
                      "--slice", "StdTime=2021-01-31T20:00")
    np.testing.assert_allclose(speed[:, 0, 0], [5, np.degrees(np.arctan2(3, 4))], rtol=1e-6)


check_orders()
check_pollutants()
check_sums()
check_days()
check_files_of_one_hour()
check_units()
check_wind()
check_runs_and_members()
check_longitudes()
