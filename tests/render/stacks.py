#!/usr/bin/python3
"""Compares the results of ArgStatistics for stacks of random rasters of all pixel types with numpy."""
import json
import os
import sys
from concurrent.futures import ThreadPoolExecutor

import numpy as np

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import render, write

COLUMNS, ROWS = 131, 37
KINDS = ["u1", "i1", "u2", "i2", "u4", "i4", "f4", "f8"]


def expected(statistic, stack):
    """Returns the positions or counts of each pixel. The stack has NaN where rasters are invalid."""
    there = ~np.isnan(stack)
    inside = (stack >= 30) & (stack <= 60)
    if statistic == "ArgMax":
        return np.argmax(np.where(there, stack, -np.inf), axis=0)
    if statistic == "ArgMin":
        return np.argmin(np.where(there, stack, np.inf), axis=0)
    if statistic == "ArgMedian":
        order = np.argsort(np.where(there, stack, np.inf), axis=0, kind="stable")
        return np.take_along_axis(order, there.sum(axis=0)[None] // 2, axis=0)[0]
    if statistic == "RangeCount":
        return inside.sum(axis=0)
    if statistic == "Duration":
        longest = run = np.zeros(stack.shape[1:], int)
        for now, known in zip(inside, there):
            run = np.where(known, (run + 1) * now, run)
            longest = np.maximum(longest, run)
        return longest
    return np.argmax(stack > 50, axis=0)


def check(index):
    random = np.random.default_rng(index)
    kind, count = KINDS[index % 8], 3 + index
    stack = random.integers(0, 100, (count, ROWS, COLUMNS)).astype(kind)
    valid = random.random(stack.shape) > 0.2
    paths = [write(f"{index}_{i}.tif", stack[i], valid[i]) for i in range(count)]
    known = np.where(valid, stack, np.nan)
    above = "ComparisonType=2"
    for place, statistic in enumerate(("ArgMax", "ArgMin", "ArgMedian", "Duration", "RangeCount", "Occurrence")):
        ignores = (place + index) % 3 > 0
        out, valid_out = render("ArgStatistics", f"out{index}.tif", "Rasters=" + json.dumps(paths),
                                f"ArgStatisticsType={statistic}", f"IgnoreNoData={str(ignores).lower()}",
                                "AllowTies=false", "MinValue=30", "MaxValue=60", "Value=50", above)
        want_valid = valid.any(axis=0) if ignores else valid.all(axis=0)
        if statistic == "Occurrence":
            want_valid &= (known > 50).any(axis=0)
        assert (valid_out == want_valid).all(), (statistic, kind, ignores)
        assert (out == expected(statistic, known))[valid_out].all(), (statistic, kind, ignores)


with ThreadPoolExecutor(4) as pool:
    list(pool.map(check, range(8)))
