#!/usr/bin/python3
"""Files whose cells have their own longitudes and latitudes are georeferenced by these. Compares with numpy."""
import ctypes
import os
import subprocess
import sys

import netCDF4
import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

RANDOM = np.random.default_rng(3)
ACROSS, ALONG = np.meshgrid(np.arange(24), np.arange(31))
EAST = 172 + 0.9 * ACROSS - 0.3 * ALONG + 0.01 * ACROSS**2  # crosses the date line
LONGITUDES, LATITUDES = np.where(EAST > 180, EAST - 360, EAST), 30 + 0.25 * ACROSS + 0.8 * ALONG
STORED = RANDOM.integers(-5, 200, (3, *EAST.shape)).astype("i2")
STORED[RANDOM.random(STORED.shape) < 0.1] = -99


def write_swath(name):
    with netCDF4.Dataset(f"{FOLDER}/{name}", "w") as file:
        for dimension, size in (("time", 3), ("along", 31), ("across", 24), ("lat", 5), ("lon", 6)):
            file.createDimension(dimension, size)
        for variable, kind, along, numbers, attributes in (
                ("time", "f8", ("time",), [0, 1, 2], {"units": "days since 2020-01-01"}),
                ("longitude", "f8", ("along", "across"), LONGITUDES, {"units": "degrees_east"}),
                ("latitude", "f8", ("along", "across"), LATITUDES, {"units": "degrees_north"}),
                ("lat", "f8", ("lat",), np.arange(40, 45), {"units": "degrees_north"}),
                ("lon", "f8", ("lon",), np.arange(170, 176), {"units": "degrees_east"}),
                ("smoke", "i2", ("time", "along", "across"), STORED,
                 {"scale_factor": 0.5, "add_offset": 3.0, "coordinates": "longitude latitude"}),
                ("even", "u1", ("time", "lat", "lon"), np.arange(90).reshape(3, 5, 6), {"scale_factor": 2.0})):
            made = file.createVariable(variable, kind, along, fill_value=-99 if kind == "i2" else None)
            made.setncatts(attributes)
            made.set_auto_maskandscale(False)
            made[:] = numbers
    return f"{FOLDER}/{name}"


SWATH = write_swath("swath.nc")


def centres(path):
    left, width, _, top, _, height = gdal.Open(path).GetGeoTransform()
    columns, rows = gdal.Open(path).RasterXSize, gdal.Open(path).RasterYSize
    return np.meshgrid(left + (np.arange(columns) + 0.5) * width, top + (np.arange(rows) + 0.5) * height)


def expect_nearest(values, valid, time):
    x, y = centres(f"{FOLDER}/shown.tif")
    cells = STORED[time] != -99
    dx = ((x[..., None] - LONGITUDES[cells] + 180) % 360 - 180) * np.cos(np.radians(y))[..., None]
    distances = dx**2 + (y[..., None] - LATITUDES[cells])**2
    nearest = (STORED[time][cells] * 0.5 + 3)[distances.argmin(-1)]
    isInside = np.zeros(cells.shape, bool)  # outside the outer cells and next to missing ones, there are no pixels
    isInside[1:-1, 1:-1] = True
    assert valid[(distances.min(-1) < 0.25**2) & isInside[cells][distances.argmin(-1)]].all() and valid.any()
    assert not valid[distances.min(-1) > 2**2].any()
    np.testing.assert_allclose(values[valid], nearest[valid], rtol=1e-6)


def check_slices():
    for time, day in enumerate(("2020-01-01", "2020-01-02", "2020-01-03")):
        values, valid = render("Identity", "shown.tif", f"Raster={SWATH}", "--slice", "Variable=smoke", "--slice",
                               f"StdTime={day}")
        expect_nearest(values, valid, time)
        # Interpolation loses no pixels at the edges or next to missing cells.
        between, same = render("Identity", "shown.tif", f"Raster={SWATH}", "--slice", "Variable=smoke", "--slice",
                               f"StdTime={day}", "--resampling", "Bilinear")
        assert (same == valid).all() and (between != values)[valid].any()


def check_functions_over_slices():
    """Functions over several slices use their original cells, also for joined files, unless a resampling method is
    selected or the function has its own, as for heights."""
    later = write_swath("later.nc")
    with netCDF4.Dataset(later, "a") as file:
        file["time"][:] = [3, 4, 5]
    cells = np.unique(STORED[STORED != -99]) * 0.5 + 3
    for files in (SWATH, f"{SWATH};{later}"):
        series = '{"rasterFunction": "MultidimensionalFilter", "rasterFunctionArguments": {"Raster": "%s", ' \
                 '"Variables": "smoke"}}' % files
        highest, valid = render("MosaicRasters", "highest.tif", f"Rasters={series}", "MosaicType=Max")
        assert valid.any() and np.isin(highest[valid], cells).all(), files
        between, valid = render("MosaicRasters", "highest.tif", f"Rasters={series}", "MosaicType=Max", "--resampling",
                                "Bilinear")
        assert not np.isin(between[valid], cells).all(), files
    refused = subprocess.run([sys.argv[1], "MosaicRasters", f"Rasters={SWATH};{write_swath('member.nc')}", "-o",
                              f"{FOLDER}/members.tif"], capture_output=True, text=True)
    assert "at the same place, and at the same time" in refused.stderr, refused.stderr
    with netCDF4.Dataset(f"{FOLDER}/plane.nc", "w") as file:
        for dimension, size in (("along", 31), ("across", 24)):
            file.createDimension(dimension, size)
        for name, numbers, unit in (("longitude", EAST - 172, "degrees_east"), ("latitude", LATITUDES, "degrees_north"),
                                    ("height", 2 * LATITUDES, "m")):
            made = file.createVariable(name, "f8", ("along", "across"))
            made.setncatts({"units": unit, **({"coordinates": "longitude latitude"} if name == "height" else {})})
            made[:] = numbers
    plane = '{"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "%s/plane.nc", "Raster2": 1, ' \
            '"Operation": "Sum"}}' % FOLDER
    for raster in (f"{FOLDER}/plane.nc", plane):
        slopes, valid = render("Slope", "slopes.tif", f"DEM={raster}")
        assert valid.any() and slopes[valid].max() < 1.1 * slopes[valid].min() and slopes[valid].min() > 0


def check_interpolation():
    """Measurements are interpolated if this is requested. Codes keep their values."""
    plane = 40 * EAST + 90 * LATITUDES
    for kind, about, tolerance in (("f4", {}, 0.1), ("i2", {"units": "m"}, 1), ("i2", {"scale_factor": 0.5}, 1),
                                   ("i2", {"flag_values": np.arange(9, dtype="i2")}, None)):
        with netCDF4.Dataset(f"{FOLDER}/between.nc", "w") as file:
            file.createDimension("along", 31)
            file.createDimension("across", 24)
            for name, stored, numbers, attributes in (
                    ("longitude", "f8", EAST - 172, {"units": "degrees_east"}),
                    ("latitude", "f8", LATITUDES, {"units": "degrees_north"}),
                    ("height", kind, plane, {"coordinates": "longitude latitude", **about})):
                made = file.createVariable(name, stored, ("along", "across"))
                made.setncatts(attributes)
                made.set_auto_maskandscale(False)
                made[:] = np.round(numbers) if stored == "i2" else numbers
        values, valid = render("Identity", "shown.tif", f"Raster={FOLDER}/between.nc",
                               *[] if tolerance is None else ["--resampling", "Bilinear"])
        x, y = centres(f"{FOLDER}/shown.tif")
        if tolerance is None:
            assert np.isin(values[valid], np.round(plane)).all()
        else:
            want = (40 * (x + 172) + 90 * y) * about.get("scale_factor", 1)
            assert valid.any() and np.abs(values - want)[valid].max() <= tolerance, (kind, about)


def check_regular_grids_beside_swaths():
    """A variable on a regular grid keeps it, although other variables in the file have their own locations."""
    values, valid = render("Identity", "even.tif", f"Raster={SWATH}", "--slice", "Variable=even", "--slice",
                           "StdTime=2020-01-02", "--resampling", "Nearest")
    x, y = centres(f"{FOLDER}/even.tif")
    inside = (np.abs(x - 172.5) < 2.9) & (np.abs(y - 42) < 2.4)
    column, row = np.round(x).astype(int) - 170, 4 - np.round(y - 40).astype(int)
    want = 2 * np.arange(30, 60).reshape(5, 6)[::-1]
    clear = inside & (np.abs(x - np.round(x)) < 0.3) & (np.abs(y - np.round(y)) < 0.3)
    assert clear.any() and valid[inside].all()
    np.testing.assert_array_equal(values[clear], want[row[clear], column[clear]])


def check_groups():
    """A path with the names of groups selects a variable if several groups have one with this name."""
    path = f"{FOLDER}/groups.nc"
    with netCDF4.Dataset(path, "w") as file:
        for number, name in enumerate(("first", "second")):
            group = file.createGroup(name)
            for dimension, size in (("along", 31), ("across", 24)):
                group.createDimension(dimension, size)
            for variable, numbers, attributes in (
                    ("longitude", ACROSS, {"units": "degrees_east"}), ("latitude", ALONG, {"units": "degrees_north"}),
                    ("other", ACROSS * 0 - 1, {"coordinates": "longitude latitude"}),
                    ("smoke", ACROSS * 0 + number, {"coordinates": "longitude latitude"})):
                made = group.createVariable(variable, "f4", ("along", "across"))
                made.setncatts(attributes)
                made[:] = numbers
    for number, name in enumerate(("first", "second")):
        out, valid = render("Swath", "group.tif", f"Raster={path}\\{name}/smoke")
        assert valid.any() and (out[valid] == number).all(), name


def check_spectra():
    """A spectrometer's cube keeps its bands and their wavelengths from file to file."""
    shares = np.array([0.1, 0.2, 0.3, 0.6])
    for bands in ("bands", "spectrum"):
        with netCDF4.Dataset(f"{FOLDER}/spectra.nc", "w") as file:
            for dimension, size in (("along", 31), ("across", 24), (bands, 4)):
                file.createDimension(dimension, size)
            for name, kind, along, numbers, unit in (
                    ("place/lon", "f8", ("along", "across"), EAST, "degrees_east"),
                    ("place/lat", "f8", ("along", "across"), LATITUDES, "degrees_north"),
                    ("sensor/wavelengths", "f4", (bands,), [450, 550, 650, 850], "nm"),
                    ("sensor/good_wavelengths", "u1", (bands,), [1, 0, 1, 1], "1"),
                    ("reflectance", "f4", ("along", "across", bands), np.tile(shares, (*EAST.shape, 1)), "1"),
                    ("doubt", "f4", ("along", "across", bands), np.tile(shares / 9, (*EAST.shape, 1)), "1")):
                made = file.createVariable(name, kind, along)
                made.units = unit
                made[:] = numbers
        path = "spectra.nc"
        for copy in ("first.nc", "second.nc"):
            subprocess.run([sys.argv[1], "Identity", f"Raster={path}", "-o", copy], check=True, cwd=FOLDER)
            path = copy
            values, valid = render("Identity", "bands.tif", f"Raster={FOLDER}/{path}\\reflectance")
            np.testing.assert_allclose(values[:, valid], np.tile(shares[:, None], valid.sum()), rtol=1e-6)
            values, valid = render("NDVI", "green.tif", f"Raster={FOLDER}/{path}\\reflectance", "ScientificOutput=true")
            np.testing.assert_allclose(values[valid], 1 / 3, rtol=1e-6)
            values, valid = render("SubsetBands", "good.tif", f"Raster={FOLDER}/{path}\\reflectance",
                                   "ExcludeBadBands=true")
            np.testing.assert_allclose(values[:, valid], np.tile(shares[[0, 2, 3], None], valid.sum()), rtol=1e-6)


def check_files_with_different_scales():
    """Each file has its own scale and offset, like the yearly files of models."""
    files = []
    for left, scale, offset in ((0, 0.5, 10.0), (6, 0.25, -3.0)):
        files.append(f"{FOLDER}/from{left}.nc")
        with netCDF4.Dataset(files[-1], "w") as file:
            for axis, unit, places in (("lat", "degrees_north", np.arange(44, 40, -1.0)),
                                       ("lon", "degrees_east", np.arange(6.0) + left)):
                file.createDimension(axis, len(places))
                coordinates = file.createVariable(axis, "f8", (axis,))
                coordinates.units = unit
                coordinates[:] = places
            made = file.createVariable("v", "i2", ("lat", "lon"))
            made.setncatts({"scale_factor": scale, "add_offset": offset})
            made.set_auto_maskandscale(False)
            made[:] = 100
    values, valid = render("MultidimensionalRaster", "both.tif", "Raster=" + ";".join(files))
    assert valid.all()
    np.testing.assert_array_equal(values, [[60] * 6 + [22] * 6] * 4)


def check_pictures():
    """HDF4 stores images separately from arrays."""
    hdf = ctypes.CDLL("libdfalt.so.0")
    create, int16, pixel_by_pixel = 4, 22, 0  # codes of the library
    colours = np.arange(60, dtype="i2").reshape(4, 5, 3)
    file = hdf.Hopen(f"{FOLDER}/picture.hdf".encode(), create, 0)
    pictures = hdf.GRstart(file)
    size = (ctypes.c_int32 * 2)(5, 4)
    picture = hdf.GRcreate(pictures, b"scene", 3, int16, pixel_by_pixel, size)
    hdf.GRwriteimage(picture, (ctypes.c_int32 * 2)(), (ctypes.c_int32 * 2)(1, 1), size,
                     colours.ctypes.data_as(ctypes.c_void_p))
    assert hdf.GRendaccess(picture) == 0 and hdf.GRend(pictures) == 0 and hdf.Hclose(file) == 0
    values, _ = render("Identity", "picture.tif", f"Raster={FOLDER}/picture.hdf")
    np.testing.assert_array_equal(values, colours.transpose(2, 0, 1))


check_slices()
check_functions_over_slices()
check_interpolation()
check_pictures()
check_files_with_different_scales()
check_regular_grids_beside_swaths()
check_groups()
check_spectra()
