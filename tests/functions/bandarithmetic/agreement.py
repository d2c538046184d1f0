#!/usr/bin/python3
"""Computes the cases that AgreementTest.cpp wrote into a folder again with numpy, and fails if any bit differs."""
import ast
import ctypes
import re
import sys

import numpy as np

np.seterr(all="ignore")
PIXELS, INPUTS, OUTPUTS = 64, 6, 3
# The pixel types by their numbers in rstPixelType.
TYPES = {3: "u1", 5: "u2", 6: "i2", 7: "u4", 8: "i4", 9: "f4", 10: "f8"}


def quotient(dividend, divisor):
    return np.where(divisor == 0, 0.0, dividend / divisor)


def difference(a, b):
    return quotient(a - b, a + b)


def tsavi(a, b, s=1.2, i=0.04, x=0.08):
    return quotient((a - s * b - i) * s, (a * s + b) + ((s * s + 1) * x - i * s))


def msavi(a, b):
    return ((2 * a + 1) - np.sqrt((2 * a + 1) ** 2 - 8 * (a - b))) * 0.5


def gemi(a, b):
    eta = ((a**2 - b**2) * 2 + 1.5 * a + 0.5 * b) / (a + b + 0.5)
    return np.where((a + b + 0.5 == 0) | (b == 1), 0.0, eta * (1 - 0.25 * eta) - (b - 0.125) / (1 - b))


def mtvi(a, b, c):
    root = np.sqrt((2 * a + 1) ** 2 - (6 * a - 5 * np.sqrt(b)) - 0.5)
    return (1.2 * (a - c) - 2.5 * (b - c)) / root * 1.5


def ratios(a, b, c, d, e, kind):
    hundredfold = (np.float32(100) * d.astype("f4")).astype("f8") if kind == "f4" else 100 * d
    a, c, e = (np.where(band == 0, 1.0, band) for band in (a, c, e))
    return hundredfold / e, hundredfold / a, b / c * 100 * (d / c)


def weighted(a, b, c, w=0.3):
    return quotient(a - w * b - (1 - w) * c, w * b + a + (1 - w) * c)


# Number of bands and formula, by the number of the method (functions/bandarithmetic/Indices.h).
METHODS = {
    1: (2, difference),
    2: (2, lambda a, b: quotient((a - b) * (1 + 0.5), a + b + 0.5)),
    3: (2, tsavi),
    4: (2, msavi),
    5: (2, gemi),
    6: (2, lambda a, b: (a - 1.7 * b - 0.3) * (1 / np.sqrt(1.7 * 1.7 + 1))),
    7: (6, lambda a, b, c, d, e, f: -0.2848 * a - 0.2435 * b - 0.5436 * c + 0.7243 * d + 0.084 * e - 0.18 * f),
    8: (5, ratios),
    9: (3, lambda a, b, c: quotient(b - a, a + b - c)),
    11: (2, quotient),
    14: (3, mtvi),
    15: (3, lambda a, b, c: 100 * (a - b) - 10 * (a - c)),
    16: (2, lambda a, b: np.where(b == 0, 0.0, a / b - 1)),
    18: (2, lambda a, b: difference(b, a)),
    19: (3, lambda a, b, c: quotient(a - b, 6 * b + a - 7.5 * c + 1) * 2.5),
    23: (3, weighted),
    24: (2, lambda a, b: quotient(1.0, (0.1 - a) ** 2 + (0.06 - b) ** 2)),
}
# Methods with the formula of another one.
SAME = {10: 1, 12: 1, 13: 11, 17: 16, 20: 11, 21: 11, 22: 11, 25: 1, 26: 1, 27: 1, 28: 1, 29: 1}
# Methods that can also return 32-bit integers.
LONGS = {9, 14, 15, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29}


def keep_low_bits(whole, kind):
    """Converts through a wider signed integer, whose lowest value replaces all that it cannot represent."""
    wide = np.iinfo("i8" if kind == "u4" else "i4")
    fits = (whole >= float(wide.min)) & (whole < -float(wide.min))
    return np.where(fits, whole, float(wide.min)).astype("i8").astype(kind)


def index(method, bands, source, kind):
    count, formula = METHODS[SAME.get(method, method)]
    results = formula(*bands[:count], *([source] if method == 8 else []))
    results = results if method == 8 else (results,)
    stored = [r.astype(kind) if kind[0] == "f" else keep_low_bits(np.floor(r + 0.5), kind) for r in results]
    return stored, range(count)


powf = ctypes.CDLL("libm.so.6").powf
powf.restype, powf.argtypes = ctypes.c_float, [ctypes.c_float] * 2
OPERATORS = {
    ast.Add: lambda a, b: a + b,
    ast.Sub: lambda a, b: a - b,
    ast.Mult: lambda a, b: a * b,
    ast.Div: lambda a, b: np.where(b == 0, np.float32(0), a / b),
    ast.Pow: lambda a, b: np.array([powf(x, y) for x, y in np.broadcast(a, b)], "f4"),
}


def expression(text, bands, kind):
    """Evaluates the text with Python, whose operators have the same precedence."""
    used = {int(number) - 1 for number in re.findall(r"[Bb](\d+)", text)}

    def evaluate(node):
        if isinstance(node, ast.Constant): return np.full(PIXELS, node.value, "f4")
        if isinstance(node, ast.Name): return bands[int(node.id[1:]) - 1].astype("f4")
        if isinstance(node, ast.UnaryOp): return -evaluate(node.operand)
        return OPERATORS[type(node.op)](evaluate(node.left), evaluate(node.right))

    result = evaluate(ast.parse(text.replace("^", "**").strip(), mode="eval").body)
    assert result.dtype == "f4"
    if kind[0] == "f": return [result.astype(kind)], used
    raised = result + np.float32(0.5)
    return [keep_low_bits(np.floor(raised) if kind == "i2" else np.trunc(raised), kind)], used


folder = sys.argv[1]
cases = np.fromfile(f"{folder}/cases").reshape(-1, 4 + 2 * PIXELS * (INPUTS + OUTPUTS))
assert len(cases) > 0
texts = iter(open(f"{folder}/expressions")) if cases[0, 0] == 0 else None
wrong = 0
for case in cases:
    # Whether the function could compute the output in this type.
    method, source, kind, was_computed = int(case[0]), TYPES[case[1]], TYPES[case[2]], bool(case[3])
    bands, valid, actual, actual_valid = np.split(
        case[4:].reshape(-1, PIXELS), np.cumsum([INPUTS, INPUTS, OUTPUTS]))
    text = next(texts) if texts else f"method {method}"
    is_supported = method == 0 or method in LONGS or kind not in ("u4", "i4")
    problem = "" if was_computed == is_supported else "not refused" if was_computed else "refused"
    if was_computed and is_supported:
        expected, used = expression(text, bands, kind) if texts else index(method, bands, source, kind)
        all_valid = valid[list(used)].all(axis=0)
        for band, values in enumerate(expected):
            want, have = values.astype("f8"), actual[band]
            same = (want.view("i8") == have.view("i8")) | (np.isnan(want) & np.isnan(have))
            if (actual_valid[band] != all_valid).any(): problem = "validity"
            elif not same[all_valid].all():
                first = np.flatnonzero(~same & all_valid)[0]
                problem = f"{have[first]!r} instead of {want[first]!r} from {bands[:, first]}"
    if problem:
        wrong += 1
        if wrong < 20: print(f"{text.strip()}, {source} to {kind}: {problem}")
sys.exit(wrong > 0)
