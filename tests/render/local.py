#!/usr/bin/python3
"""Compares masks, transposed bits, converted units and anomalies with numpy, over random rasters of all pixel types."""
import glob
import os
import sys
from concurrent.futures import ThreadPoolExecutor

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

COLUMNS, ROWS = 531, 47
NAMES = dict(u1="U8", i1="S8", u2="U16", i2="S16", u4="U32", i4="S32", f4="F32", f8="F64")
INTEGERS = ["u1", "i1", "u2", "i2", "u4", "i4"]


def make(random, kind, bands=1):
    """Returns values from the whole range of a type, including small ones."""
    shape = (bands, ROWS, COLUMNS) if bands > 1 else (ROWS, COLUMNS)
    if kind[0] == "f":
        return (random.random(shape) * 200 - 100).astype(kind)
    values = random.integers(np.iinfo(kind).min, np.iinfo(kind).max, shape, kind, endpoint=True)
    return np.where(random.random(shape) < 0.5, values, random.integers(0, 3, shape)).astype(kind)


def check_mask(index):
    random = np.random.default_rng(index)
    kind, other = list(NAMES)[index], list(NAMES)[index * 3 % 8]
    values, mask = make(random, kind, bands=3), make(random, other, bands=2)
    valid, valid_mask = random.random((2, ROWS, COLUMNS)) > 0.1
    mask[:, random.random((ROWS, COLUMNS)) < 0.2] = 0
    out, valid_out = render("ApplyMask", f"mask{index}.tif", "Raster=" + write(f"a{index}.tif", values, valid),
                            "MaskRaster=" + write(f"b{index}.tif", mask, valid_mask))
    assert out.dtype == kind and (valid_out == valid & valid_mask & (mask[0] != 0)).all(), (kind, other)
    assert (out[:, valid_out] == values[:, valid_out]).all(), (kind, other)


def check_bits(index):
    random = np.random.default_rng(index)
    kind, output = INTEGERS[index % 6], INTEGERS[(index * 5 + index // 6) % 6]
    values, fill = make(random, kind), make(random, kind)
    valid, valid_fill = random.random((2, ROWS, COLUMNS)) > 0.1
    count = index % 11 + 1
    source, target = random.integers(-5, 40, count), random.permutation(32)[:count]
    constant, invert, filled = int(random.integers(-1000, 1000)), bool(index & 1), index % 3 == 0
    words = ["Raster=" + write(f"c{index}.tif", values, valid), f"InputBitPositions={source.tolist()}",
             f"OutputBitPositions={target.tolist()}", f"ConstantFillValue={constant}", "ConstantFillCheck=false",
             f"Invert={str(invert).lower()}", "--type", NAMES[output]]
    if filled:
        words.append("FillRaster=" + write(f"d{index}.tif", fill, valid_fill))
        valid = valid & valid_fill
    bits = values.astype("i8")
    want = fill.astype("i8") if filled else np.full(values.shape, constant, "i8")
    for a, b in zip(source % 32, target):
        want = want & ~(1 << b) | (bits >> a & 1) << b
    want = want.astype(output)
    if invert:
        want = (want == 0).astype(output)
    out, valid_out = render("TransposeBits", f"bits{index}.tif", *words)
    assert out.dtype == output and (valid_out == valid).all(), (kind, output)
    assert (out[valid] == want[valid]).all(), (kind, output, source, target)


def line(scale, offset=0.0):
    return lambda v: v * scale + offset


def decibel(v):
    return 10 * np.log10(v)


# From, to, and the formula. 101: km/h, 102: knots; 200: Celsius, 201: Fahrenheit, 202: Kelvin; 300: amplitude,
# 301: intensity, 302 and 303: both in decibels.
UNITS = [
    ("Feet", "m", line(0.3048)), ("mi", "Kilometers", line(1609.344 / 1000)), (102, 101, line(0.514444 / 0.277778)),
    ("Celsius", "Fahrenheit", line(1.8, 32)), (201, 202, line(0.5555555555555556, 255.3722222222222)),
    (202, 200, line(1, -273.15)), (300, 301, lambda v: v * v), (301, 300, np.sqrt), (300, 302, decibel),
    (300, 303, lambda v: decibel(v * v)), (301, 302, lambda v: decibel(np.sqrt(v))), (301, 303, decibel),
    (302, 300, lambda v: 10**(v / 10)), (302, 301, lambda v: (10**(v / 10))**2), (302, 303, line(2)),
    (303, 300, lambda v: np.sqrt(10**(v / 10))), (303, 301, lambda v: 10**(v / 10)), (303, 302, line(0.5)),
]


def check_units(index):
    source, target, formula = UNITS[index]
    random = np.random.default_rng(index)
    is_radar = index > 5
    kind, output = list(NAMES)[index % 8], "f8" if is_radar else list(NAMES)[index]
    values, valid = make(random, kind), random.random((ROWS, COLUMNS)) > 0.1
    if is_radar:
        values = np.abs(values % 90).astype(kind)
    out, valid_out = render("UnitConversion", f"units{index}.tif", "Raster=" + write(f"e{index}.tif", values, valid),
                            f"FromUnit={source}", f"ToUnit={target}", "--type", NAMES[output])
    with np.errstate(all="ignore"):
        want = formula(values.astype("f8"))
        valid &= (values != 0) | (target not in (302, 303)) | (source in (302, 303))  # zero has no logarithm
        if output[0] != "f":  # numbers beyond this range become its minimum, before they are cut to the output's bits
            wide = np.iinfo("i8" if output == "u4" else "i4")
            want = np.trunc(want + 0.5)
            want = np.where((want >= wide.min) & (want <= wide.max), want, wide.min).astype("i8")
    want = want.astype(output)
    assert (valid_out == valid).all(), (source, target, kind, output, np.argwhere(valid_out != valid)[:3])
    rounding = {"f4": 2e-7, "f8": 2e-15}.get(output, 0)
    assert np.allclose(out[valid], want[valid], rtol=rounding, atol=rounding * 100), (source, target, kind, output)


def check_displacement():
    """The file declares that it contains phases, and their wavelength in nanometres."""
    phases = np.random.default_rng(0).uniform(-np.pi, np.pi, (ROWS, COLUMNS))
    path = write("phases.tif", phases)
    data = gdal.Open(path, gdal.GA_Update)
    data.SetMetadataItem("Unit", "Radians")
    data.GetRasterBand(1).SetMetadataItem("WavelengthMin", "55465763")
    del data
    out, valid = render("UnitConversion", "metres.tif", f"Raster={path}", "FromUnit=0", "ToUnit=Displacement")
    assert valid.all() and np.allclose(out, phases * 0.055465763 / (-4 * np.pi), rtol=1e-11, atol=0)


def check_snow():
    """SNODAS files have the unit in their header, like that of snow water in thousandths of a metre."""
    depths = np.array([[0, 250], [720, 5]])
    depths.astype(">i2").tofile(f"{FOLDER}/snow.dat")
    with open(f"{FOLDER}/snow.hdr", "w") as header:
        header.write("""Format version: NOHRSC GIS/RS raster file v1.1
Data file pathname: snow.dat
Data units: Meters / 1000.000000
Data type: integer
Data bytes per pixel: 2
Projected: no
Horizontal datum: WGS84
Number of columns: 2
Number of rows: 2
Minimum x-axis coordinate: -110
Maximum x-axis coordinate: -109
Minimum y-axis coordinate: 39
Maximum y-axis coordinate: 40
""")
    for unit, size in ("Millimeters", 1), ("Centimeters", 0.1):
        out, _ = render("UnitConversion", "snow.tif", f"Raster={FOLDER}/snow.hdr", f"ToUnit={unit}")
        np.testing.assert_allclose(out, depths * size, rtol=1e-12, err_msg=unit)


def check_anomalies(index):
    """Uses a single block, since neighbourhoods end at the border of a block."""
    random = np.random.default_rng(index)
    bands, size, is_global = 2 + index, (5, 6, 7)[index % 3], index % 4 > 1
    method = index % 2  # 0: RXD, 1: UTD
    values = random.normal(5, 0.3, (bands, 60, 80)).astype("f4")
    valid = random.random((60, 80)) > 0.1
    means = random.normal(5.1 if method else 4.5, 0.1, bands)  # MeanVec has the threshold after them
    out, valid_out = render("AnomalyDetection", f"anomalies{index}.tif",
                            "Raster=" + write(f"f{index}.tif", values, valid), f"KernelSize={size}",
                            f"DetectionMethod={method}", f"ComputeGlobalMean={str(is_global).lower()}",
                            f"MeanVec={[*means, 0.05]}")
    padded = np.pad(np.where(valid, values, np.nan).astype("f8"), ((0, 0), (size, size), (size, size)),
                    constant_values=np.nan)
    start = size - size // 2
    around = np.array([padded[:, start + dy:start + dy + 60, start + dx:start + dx + 80]
                       for dy in range(size) for dx in range(size)])
    mean = np.nanmean(around, axis=0)
    scatter = np.einsum("kiyx,kjyx->yxij", *[np.nan_to_num(around - mean)] * 2)
    centre = values - (means[:, None, None] if is_global else mean)
    left = 1 - (means[:, None, None] if is_global else mean) if method else centre
    score = np.einsum("iyx,yxij,jyx->yx", left, np.linalg.inv(scatter), centre)
    # Scores outside 0 to 1 are clamped. They become NoData if they reach ten times the mean of the first band.
    plausible = ((score >= 0) & (score <= 1)) | (np.abs(score) < 10 * mean[0])
    clamped = np.clip(score, 0, 1)
    clear = np.abs(clamped - 0.05) > 1e-4  # single precision may round other values across the threshold
    assert (valid_out == valid & plausible & (clamped >= 0.05))[clear].all()
    assert 0.1 < valid_out.mean() < 0.9 and np.abs(out - clamped)[valid_out].max() < 1e-4, index


def check_log():
    """The log for developers describes what the function did. Pixel type 3 is U8."""
    path = write("logged.tif", make(np.random.default_rng(0), "u1"))
    os.environ["RASTER_LOG_FILE"] = f"{FOLDER}/log.txt"
    render("TransposeBits", "logged_bits.tif", f"Raster={path}")
    del os.environ["RASTER_LOG_FILE"]
    with open(*glob.glob(f"{FOLDER}/log_*.txt")) as log:
        messages = {line.rstrip().split("]: ")[1] for line in log}
    assert messages == {"TransposeBitsFunction::Bind - pixel type = 3", "TransposeBitsFunction::Read"}, messages


with ThreadPoolExecutor(4) as pool:
    for check, count in ((check_mask, 8), (check_bits, 12), (check_units, len(UNITS)), (check_anomalies, 4)):
        list(pool.map(check, range(count)))
check_displacement()
check_snow()
check_log()
