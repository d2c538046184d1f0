#!/usr/bin/python3
"""Times whole commands, file to file: ours, and the open tool that a user would otherwise take, in turn.

Every file in rows/ has a list `rows` and makes the data that only it needs; see common.py. Each run begins without an
output file and with the inputs in the system's cache. The status is 1 when a row fails or misses its target."""
import argparse
import collections
import contextlib
import os
import re
import runpy
import statistics
import subprocess
import sys
import tempfile
from pathlib import Path

sys.dont_write_bytecode = True
import common

HERE = Path(__file__).resolve().parent
BINDING = "host: Open a file, bind ten functions"
BLOCKS = "host: All blocks of 256 x 256 through ten functions | GDAL"
SLOPE = "host: Slope in larger blocks, on a busy machine | with ThreadLimit(1)"
# The index of the first of four numbers in the output (wall and processor time, ours and theirs), and the highest
# allowed ratio of the processor times.
HOST_PAIRS = {BLOCKS: (2, 3), SLOPE: (6, 1.2)}
Cost = collections.namedtuple("Cost", "wall processor megabytes")

# A process starts with the peak memory of its parent, so a bare Python interpreter starts and measures the commands.
METER = """
import os, sys, time
start = time.perf_counter()
quiet = [(os.POSIX_SPAWN_OPEN, 1, os.devnull, os.O_WRONLY, 0)]
_, status, usage = os.wait4(os.posix_spawn("/bin/sh", ["sh", "-c", sys.argv[1]], os.environ, file_actions=quiet), 0)
print(time.perf_counter() - start, usage.ru_utime + usage.ru_stime, usage.ru_maxrss / 1024)
sys.exit(status != 0)
"""


def all_rows():
    """Returns pairs of a title, like "terrain: Slope | gdaldem", and a row."""
    files = sorted((HERE / "rows").glob("*.py"))
    return [(f"{file.stem}: {row.title}", row) for file in files for row in runpy.run_path(str(file))["rows"]]


def measure(command, render):
    with tempfile.TemporaryDirectory(dir=common.FOLDER) as folder:
        names = {"RENDER": str(render), "DATA": str(common.FOLDER), "OUT": f"{folder}/out.tif"}
        script = f'render() {{ "$RENDER" "$@"; }}; {command}'
        meter = [sys.executable, "-I", "-S", "-c", METER, script]
        answer = subprocess.run(meter, env=os.environ | names, stdout=subprocess.PIPE, check=True)
        return Cost(*map(float, answer.stdout.split()))


def median(costs):
    return Cost(*map(statistics.median, zip(*costs)))


def time_row(row, render, runs):
    """Returns the line that reports on a row, and whether the row meets its target."""
    for name in re.findall(r"\$DATA/([\w.-]+)", f"{row.ours} {row.theirs}"):
        common.data_path(name)
    pairs = [(measure(row.ours, render), measure(row.theirs, render)) for _ in range(runs * row.run_factor + 1)]
    del pairs[0]  # the first run only fills the caches
    ours, theirs = map(median, zip(*pairs))
    ratio = median([a / b for a, b in zip(*pair)] for pair in pairs)
    line = f"{report(ours, theirs, ratio)}   {ours.megabytes:6.0f} {theirs.megabytes:6.0f}"
    targets = Cost(row.max_wall_ratio, row.max_cpu_ratio, row.max_memory_ratio)
    if targets == Cost(None, None, None):
        return line, True
    is_met = all(target is None or value <= target for value, target in zip(ratio, targets))
    shown = f"{row.max_cpu_ratio:6.2f}" if row.max_cpu_ratio is not None else " " * 6
    wall = f" wall {row.max_wall_ratio:.2f}" if row.max_wall_ratio is not None else ""
    return f"{line}   {shown}{wall}{'' if is_met else ' MISSED'}", is_met


def report(ours, theirs, ratio):
    return (
        f"{ours.wall:6.2f} {theirs.wall:6.2f} {ratio.wall:5.2f}   "
        f"{ours.processor:6.2f} {theirs.processor:6.2f} {ratio.processor:5.2f}"
    )


@contextlib.contextmanager
def busy_machine():
    """Keeps all processors busy with other processes."""
    others = [subprocess.Popen([sys.executable, "-I", "-S", "-c", "while True: pass"]) for _ in range(os.cpu_count())]
    try:
        yield
    finally:
        for other in others:
            other.kill()
            other.wait()


def time_host(title, render, runs):
    """Returns the line on a program that binds functions and reads blocks itself, and whether it meets the target."""
    program = render.with_name("bench_binding")
    if not program.exists():
        return f"not timed: {program} is not built", True
    command = [program, render.with_name("libquarnel.so"), common.data_path("a.tif"), str(runs + 1)]
    with busy_machine() if title == SLOPE else contextlib.nullcontext():
        lines = subprocess.check_output(command, text=True).splitlines()
    times = [[float(number) for number in line.split()] for line in lines]
    if title == BINDING:
        first, *later = (run[0] for run in times)
        return f"{statistics.median(later) * 1e3:6.2f} ms, the first time {first * 1e3:.2f} ms", True
    begin, target = HOST_PAIRS[title]
    ours, theirs = ([Cost(*run[at : at + 2], 0) for run in times[1:]] for at in (begin, begin + 2))
    ratio = median([Cost(a.wall / b.wall, a.processor / b.processor, 0) for a, b in zip(ours, theirs)])
    is_met = ratio.processor <= target
    line = f"{report(median(ours), median(theirs), ratio)}   {'':13}   {target:6.2f}{'' if is_met else ' MISSED'}"
    return line, is_met


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("filter", nargs="?", default="", help="a regular expression that is sought in the rows' titles")
    parser.add_argument("--render", type=Path, default=HERE.parent / "build/release/render", help="the program to time")
    parser.add_argument("--runs", type=int, default=5, help="how many runs each median is taken of")
    parser.add_argument("--list", action="store_true", help="show the titles only")
    options = parser.parse_args()
    wanted = re.compile(options.filter, re.IGNORECASE)
    rows = [(title, row) for title, row in all_rows() if wanted.search(title)]
    host_titles = [title for title in (BINDING, BLOCKS, SLOPE) if wanted.search(title)]
    titles = [title for title, _ in rows] + host_titles
    if not titles:
        parser.error("no row matches the filter")
    if options.list:
        print("\n".join(titles))
        return 0
    if options.runs < 1:
        parser.error("--runs must be at least 1")
    if not options.render.is_file():
        parser.error(f"there is no {options.render}")

    render = options.render.resolve()
    common.FOLDER.mkdir(exist_ok=True)
    width = max(map(len, titles))
    print(f"{'':{width}} {'wall, s':^19}   {'processor, s':^19}   {'peak, MB':^13}")
    print(f"{f'median of {options.runs}':{width}}   ours theirs ratio     ours theirs ratio     ours theirs   target")
    all_good = True
    for title, row in rows:
        try:
            line, is_good = time_row(row, render, options.runs)
        except subprocess.CalledProcessError:
            line, is_good = "FAILED", False
        print(f"{title:{width}} {line}", flush=True)
        all_good &= is_good
    for title in host_titles:
        line, is_good = time_host(title, render, options.runs)
        print(f"{title:{width}} {line}", flush=True)
        all_good &= is_good
    return 0 if all_good else 1


if __name__ == "__main__":
    sys.exit(main())
