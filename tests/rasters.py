"""Writes small rasters to files, and reads the output of `render`. Scripts get its path as their argument."""
import atexit
import ctypes
import shutil
import subprocess
import sys
import tempfile

import numpy as np
from osgeo import gdal, osr

gdal.UseExceptions()
gdal.SetConfigOption("GDAL_TIFF_INTERNAL_MASK", "YES")
FOLDER = tempfile.mkdtemp()
atexit.register(shutil.rmtree, FOLDER)
GDAL_TYPES = dict(u1=gdal.GDT_Byte, i1=gdal.GDT_Byte, u2=gdal.GDT_UInt16, i2=gdal.GDT_Int16, u4=gdal.GDT_UInt32,
                  i4=gdal.GDT_Int32, f4=gdal.GDT_Float32, f8=gdal.GDT_Float64)


def write(name, values, valid=None, placement=(500000, 10, 0, 5200000, 0, -10), epsg=32633):
    """Writes a file with these pixels in one or several bands. Returns its path. `valid` marks the valid pixels."""
    kind = values.dtype.str[1:]
    options = ["TILED=YES", "ALPHA=NO"] + (["PIXELTYPE=SIGNEDBYTE"] if kind == "i1" else [])
    bands = values.reshape(-1, *values.shape[-2:])
    count, rows, columns = bands.shape
    data = gdal.GetDriverByName("GTiff").Create(f"{FOLDER}/{name}", columns, rows, count, GDAL_TYPES[kind], options)
    data.SetGeoTransform(placement)
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(epsg)
    data.SetSpatialRef(reference)
    data.WriteArray(bands.view("u1") if kind == "i1" else bands)
    if valid is not None:
        data.CreateMaskBand(gdal.GMF_PER_DATASET)
        data.GetRasterBand(1).GetMaskBand().WriteArray(valid.astype("u1") * 255)
    return f"{FOLDER}/{name}"


def write_hdf4(name, arrays, attributes):
    """Writes a file with HDF4's own library. `arrays` has values and their calibration by name."""
    hdf = ctypes.CDLL("libmfhdfalt.so.0")  # comes with GDAL
    file = hdf.SDstart(f"{FOLDER}/{name}".encode(), 4)  # 4: a new file
    for key, text in attributes.items():
        hdf.SDsetattr(file, key.encode(), 4, len(text), text.encode())  # 4: characters
    for key, (numbers, scale, offset) in arrays.items():
        sizes = (ctypes.c_int32 * 2)(*numbers.shape)
        array = hdf.SDcreate(file, key.encode(), 22, 2, sizes)  # 22: 16-bit integers
        hdf.SDsetcal(array, *map(ctypes.c_double, (scale, 0, offset, 0)), 22)
        hdf.SDwritedata(array, (ctypes.c_int32 * 2)(), None, sizes, numbers.ctypes.data_as(ctypes.c_void_p))
        hdf.SDendaccess(array)
    assert hdf.SDend(file) == 0
    return f"{FOLDER}/{name}"


def formula_type(results, inputs=()):
    """Returns the type of a file with floating-point results of a formula: as precise as its inputs, if all fit."""
    with np.errstate(over="ignore"):
        fits = (results % 1 != 0) | (results.astype("f4") == results)
    return "f4" if fits.all() and all(np.can_cast(kind, "f4") for kind in inputs) else "f8"


def vector_driver(extension):
    """Returns the driver that writes vector files with this extension."""
    for driver in map(gdal.GetDriver, range(gdal.GetDriverCount())):
        about = driver.GetMetadata()
        if "DCAP_VECTOR" in about and "DCAP_CREATE" in about and extension in about.get("DMD_EXTENSIONS", "").split():
            return driver
    raise ValueError(f"GDAL writes no shapes into a .{extension} file.")


def render(function, out, *words):
    """Returns a function's pixels, and the validity of its first band."""
    done = subprocess.run([sys.argv[1], function, *words, "-o", f"{FOLDER}/{out}"], capture_output=True, text=True)
    assert done.returncode == 0, done.stderr
    data = gdal.Open(f"{FOLDER}/{out}")
    band = data.GetRasterBand(1)
    values = data.ReadAsArray()
    if band.GetMetadataItem("PIXELTYPE", "IMAGE_STRUCTURE") == "SIGNEDBYTE":
        values = values.view("i1")
    return values, band.GetMaskBand().ReadAsArray() != 0
