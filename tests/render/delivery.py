#!/usr/bin/python3
"""Whatever happens while `render` writes, either the old or the new output exists, and other files are unchanged."""
import os
import shutil
import signal
import stat
import subprocess
import sys
import time
from concurrent.futures import ThreadPoolExecutor

import numpy as np
from osgeo import gdal, ogr, osr

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, write

os.chdir(FOLDER)
OLD, NEW = np.arange(48, dtype="u1").reshape(6, 8) + 1, np.arange(48, dtype="u1").reshape(6, 8)[::-1] + 100
write("old.tif", OLD)
write("new.tif", NEW)
unplaced = gdal.GetDriverByName("GTiff").Create("unplaced.tif", 8, 6)  # without a reference
unplaced.SetGeoTransform((0, 1, 0, 6, 0, -1))
unplaced = None

# Replaces the system's rename functions. The call with the number FAILS fails. At the call with the number DIES, the
# process is killed; at the call STOPS, it gets a signal to stop. With ONE_BY_ONE, files cannot be exchanged atomically.
with open("renames.c", "w") as file:
    file.write(r"""
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <signal.h>
#include <stdlib.h>
static int fails(void) {
  static int count;
  const char *failing = getenv("FAILS"), *dying = getenv("DIES"), *stopping = getenv("STOPS");
  ++count;
  if (dying && atoi(dying) == count) raise(SIGKILL);
  if (stopping && atoi(stopping) == count) raise(SIGTERM);
  if (!failing || atoi(failing) != count) return 0;
  errno = EIO;
  return 1;
}
int rename(const char* from, const char* to) {
  int (*real)(const char*, const char*) = dlsym(RTLD_NEXT, "rename");
  return fails() ? -1 : real(from, to);
}
int renameat2(int a, const char* from, int b, const char* to, unsigned flags) {
  int (*real)(int, const char*, int, const char*, unsigned) = dlsym(RTLD_NEXT, "renameat2");
  if (getenv("ONE_BY_ONE") && flags == 2) {  // RENAME_EXCHANGE
    errno = EINVAL;
    return -1;
  }
  return fails() ? -1 : real(a, from, b, to, flags);
}
""")
subprocess.run(["cc", "-shared", "-fPIC", "-o", "renames.so", "renames.c", "-ldl"], check=True)


def run(*words, most_bytes=None, **settings):
    environment = dict(os.environ, **settings)
    if settings:
        environment["LD_PRELOAD"] = f"{FOLDER}/renames.so"
    # Python ignores the signal for files that are too large, so the write fails like on a full disk.
    limit = [] if most_bytes is None else ["prlimit", f"--fsize={most_bytes}"]
    done = subprocess.run([*limit, sys.argv[1], *words], capture_output=True, text=True, env=environment,
                          restore_signals=False)
    return done.returncode, done.stderr


def files(folder):
    """Returns the contents of all files below the folder."""
    found = {}
    for place, _, names in os.walk(folder):
        for name in names:
            with open(f"{place}/{name}", "rb") as file:
                found[os.path.relpath(f"{place}/{name}", folder)] = file.read()
    return found


def fill(folder, contents):
    shutil.rmtree(folder, ignore_errors=True)
    os.mkdir(folder)
    for path, content in contents.items():
        os.makedirs(os.path.dirname(f"{folder}/{path}"), exist_ok=True)
        with open(f"{folder}/{path}", "wb") as file:
            file.write(content)


def pixels(path):
    data = gdal.Open(path)
    band = data.GetRasterBand(1)
    return band.ReadAsArray() * (band.GetMaskBand().ReadAsArray() != 0)


def there_is_the_old_or_the_new_output(name, one_by_one=False):
    """If files must not become larger than a limit, if any of the renames fails, and if the process is killed at any of
    them. `one_by_one`: the file system cannot exchange two files atomically."""
    folder = name.replace(".", "-")
    function = "P2V" if name == "a.shp" else "Identity"
    write_new = [function, "Raster=new.tif", "-o", f"{folder}/{name}"]
    fill(folder, {})
    assert run(*write_new) == (0, ""), name
    fresh = files(folder)

    fill(folder, {})
    assert run(function, "Raster=old.tif", "-o", f"{folder}/{name}") == (0, ""), name
    if name == "a.tif":
        mask = gdal.GetDriverByName("GTiff").Create(f"{folder}/a.tif.msk", 8, 6, 1)
        mask.WriteArray(OLD % 2 * 255)
        mask.SetMetadataItem("INTERNAL_MASK_FLAGS_1", "2")
        mask = None
        shutil.copy("old.tif", f"{folder}/a.tif.ovr")
    before = files(folder)
    can_read = function == "Identity" and name != "a.zfr"
    versions = (pixels(f"{folder}/{name}"), NEW) if can_read else ()

    def is_new(case):
        after = files(folder)
        if after == before:
            return False
        assert sorted(after) == sorted(fresh), (case, sorted(after))
        if name == "a.zfr":
            assert after == fresh, case
        elif name == "a.shp":
            data = ogr.Open(f"{folder}/{name}")
            values = [feature.GetField("Value") for feature in data.GetLayer(0)]
            assert sorted(values) == sorted(NEW.flat), case
        else:
            assert (pixels(f"{folder}/{name}") == NEW).all(), case
        return True

    for most_bytes in (0, 300, 3000):
        status, message = run(*write_new, most_bytes=most_bytes)
        assert is_new((name, most_bytes)) == (status == 0), (name, most_bytes, message)
        fill(folder, before)
    settings = {"ONE_BY_ONE": "1"} if one_by_one else {}
    for event in ("FAILS", "DIES"):
        for number in range(1, 99):
            status, message = run(*write_new, **{event: str(number)}, **settings)
            if event == "DIES" and status != 0:  # the next process that reads or writes there cleans up
                if can_read:
                    assert run("Identity", f"Raster={folder}/{name}", "-o", f"{folder}.tif") == (0, "")
                    assert any((pixels(f"{folder}.tif") == whole).all() for whole in versions), (name, number)
                assert run("Identity", "Raster=old.tif", "-o", f"{folder}/b.tif") == (0, "")
                os.remove(f"{folder}/b.tif")
            case = (name, event, number, message)
            assert is_new(case) == (status == 0) or event == "DIES", case
            if status == 0:
                break
            fill(folder, before)
        assert number > 1, (name, event)


def files_of_other_data_are_kept():
    def is_refused(reason, *words):
        before = files("kept")
        status, message = run(*words)
        assert status == 1 and reason in message, (words, status, message)
        assert files("kept") == before, words

    fill("kept", {"notes": b"Buy milk."})
    gdal.Translate("kept/scene.img", "old.tif", format="ENVI")
    is_refused("scene.hdr, which may belong to other data", "Identity", "Raster=new.tif", "-o", "kept/scene.bil")
    is_refused("notes, which may belong to other data", "Identity", "Raster=new.tif", "-o", "kept/notes.ers")

    roads = ogr.GetDriverByName("ESRI Shapefile").CreateDataSource("kept/roads.shp")
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(2056)
    roads.CreateLayer("roads", reference, ogr.wkbLineString)
    roads = None
    is_refused("roads.prj, which may belong to other data", "Identity", "Raster=new.tif", "-o", "kept/roads.asc")

    is_refused("roads.shp, which is read from it", "P2V", "Raster=new.tif", "-o", "kept/roads.dbf")
    is_refused("roads.prj, which belongs to other data", "Identity", "Raster=unplaced.tif", "-o", "kept/roads.asc")
    os.remove("kept/roads.prj")
    is_refused("roads.shp, which would be read with the new roads.prj", "Identity", "Raster=new.tif", "-o",
               "kept/roads.asc")

    # A reference with other wording is the same for both.
    for name in ("both.bil", "both.asc", "both.bil"):
        assert run("Identity", "Raster=new.tif", "-o", f"kept/{name}") == (0, ""), name

    tables = ogr.GetDriverByName("GPKG").CreateDataSource("kept/p.gpkg")
    tables.CreateLayer("parcels", reference, ogr.wkbPolygon)
    tables = None
    is_refused("holds other tables or rasters", "Identity", "Raster=new.tif", "-o", "kept/p.gpkg")
    gdal.Translate("kept/r.gpkg", "old.tif", format="GPKG")
    is_refused("holds several layers or rasters", "P2V", "Raster=new.tif", "-o", "kept/r.gpkg")


def links_and_permissions_are_kept():
    fill("real", {})
    shutil.copy("old.tif", "real/private.tif")
    os.chmod("real/private.tif", 0o600)
    os.symlink("real/private.tif", "link.tif")
    data = gdal.Open("link.tif")
    data.GetRasterBand(1).ComputeStatistics(False)
    data = None
    assert run("Identity", "Raster=new.tif", "-o", "link.tif") == (0, "")
    assert os.readlink("link.tif") == "real/private.tif" and (pixels("real/private.tif") == NEW).all()
    assert os.stat("real/private.tif").st_mode & 0o777 == 0o600
    assert os.listdir("real") == ["private.tif"] and not os.path.exists("link.tif.aux.xml")


def pipes_and_circular_links_are_not_replaced():
    fill("special", {})
    for name in "pipe.tif", "pipe.zfr", "pipe.geojson":
        os.mkfifo(f"special/{name}")
    os.symlink("pipe.tif", "special/link.png")
    os.symlink("circle.tif", "special/circle.tif")
    os.symlink("new.txt", "special/new.txt")
    before = sorted(os.listdir("special"))
    for name, function, reason in [("pipe.tif", "Identity", "a pipe"), ("pipe.zfr", "Identity", "a pipe"),
                                   ("pipe.geojson", "P2V", "a pipe"), ("link.png", "Identity", "a pipe"),
                                   ("circle.tif", "Identity", "refers to itself")]:
        status, message = run(function, "Raster=new.tif", "-o", f"special/{name}")
        assert status == 1 and reason in message, (name, message)
    assert sorted(os.listdir("special")) == before and stat.S_ISFIFO(os.stat("special/link.png").st_mode)
    assert run("Identity", "Raster=new.tif", "-o", "special/new.tif") == (0, "")


def pipes_are_refused_before_they_block():
    fill("pipes", {})
    os.mkfifo("pipes/pipe.tif")
    for name, source in ("inner.vrt", "pipe.tif"), ("outer.vrt", "inner.vrt"):
        with open("pipes/" + name, "w") as file:
            file.write('<VRTDataset rasterXSize="9" rasterYSize="9"><VRTRasterBand dataType="Byte" band="1">'
                       f'<SimpleSource><SourceFilename relativeToVRT="1">{source}</SourceFilename></SimpleSource>'
                       "</VRTRasterBand></VRTDataset>")
    for words in (["Identity", "Raster=pipes/pipe.tif"], ["Identity", "Raster=pipes/pipe.tif;pipes/pipe.tif"],
                  ["MergeRasters", "Rasters=pipes/pipe.tif"], ["Mosaic", "Catalog=pipes/pipe.tif"],
                  ["Clip", "Raster=new.tif", "ClippingGeometry=pipes/pipe.tif"], ["Identity", "Raster=/dev/zero"],
                  ["Identity", "Raster=/vsigzip/pipes/pipe.tif"], ["Identity", "Raster=GTIFF_DIR:1:pipes/pipe.tif"],
                  ["Identity", "Raster=pipes/outer.vrt"]):
        status, message = run(*words, "-o", "never.tif")
        assert status == 1 and ("a pipe" in message or ";" in words[1]), (words, message)
    # A pipe does not affect reads of other files in its folder, nor the error for a missing one.
    assert run("Clip", "Raster=new.tif", "ClippingGeometry=pipes/missing.shp", "-o", "never.tif")[0] == 1
    shutil.copy("new.tif", "pipes/image.tif")
    assert run("MergeRasters", "Rasters=pipes/*.tif", "-o", "beside.tif") == (0, "")


def a_stopped_program_dies_of_the_signal_and_leaves_nothing():
    """The signal comes while it writes pixels, while GDAL converts them, and in libraries that never check for
    cancellation."""
    write("large.tif", np.random.default_rng(1).integers(1, 250, (3000, 3000), dtype="u1"))

    def stop(name, function, number):
        folder = f"stopped-{name}"
        fill(folder, {})
        assert run(function, "Raster=old.tif", "-o", f"{folder}/{name}") == (0, "")
        before = files(folder)
        program = subprocess.Popen([sys.argv[1], function, "Raster=large.tif", "-o", f"{folder}/{name}"],
                                   stderr=subprocess.DEVNULL,
                                   preexec_fn=lambda: signal.signal(number, signal.SIG_DFL))
        while program.poll() is None and not any(file.startswith(".new-") for file in os.listdir(folder)):
            time.sleep(0.01)
        program.send_signal(number)
        started = time.monotonic()
        assert program.wait() == -number, (name, program.returncode)
        assert time.monotonic() - started < 4, name  # 2 s on an idle machine
        assert files(folder) == before and not any(file.startswith(".") for file in os.listdir(folder)), name

    for case in [("a.tif", "Identity", signal.SIGTERM), ("a.mrf", "Identity", signal.SIGHUP),
                 ("a.gpkg", "Identity", signal.SIGINT), ("p.gpkg", "P2V", signal.SIGTERM)]:
        stop(*case)

    # The signal comes after everything is written, when the folder is renamed before the files are moved to the output.
    fill("stopped-late", {})
    assert run("Identity", "Raster=old.tif", "-o", "stopped-late/a.mrf") == (0, "")
    before = files("stopped-late")
    assert run("Identity", "Raster=new.tif", "-o", "stopped-late/a.mrf", STOPS="1")[0] == -signal.SIGTERM
    assert files("stopped-late") == before


def a_read_that_never_ends_can_be_stopped():
    """Also by the first process of a container, which is not killed by unhandled signals."""

    def handles(process, number):
        with open(f"/proc/{process}/status") as status:
            caught = next(line for line in status if line.startswith("SigCgt:"))
        return int(caught.split()[1], 16) >> (number - 1) & 1

    container = ["unshare", "--map-root-user", "--pid", "--fork"]
    may_contain = subprocess.run([*container, "true"], stderr=subprocess.DEVNULL).returncode == 0
    for words in [[], container] if may_contain else [[]]:
        program = subprocess.Popen([*words, sys.argv[1], "Identity", "Raster=/vsistdin/", "-o", "never.tif"],
                                   stdin=subprocess.PIPE)
        process = program.pid
        while words and process == program.pid:
            with open(f"/proc/{process}/task/{process}/children") as children:
                process = int(children.read() or process)
        while open(f"/proc/{process}/comm").read() != "render\n" or not handles(process, signal.SIGTERM):
            time.sleep(0.01)
        os.kill(process, signal.SIGTERM)
        assert program.wait(timeout=10) == (128 + signal.SIGTERM if words else -signal.SIGTERM), words


with ThreadPoolExecutor() as pool:
    formats = ["a.tif", "a.bil", "a.ers", "a.mrf", "a.gpkg", "a.asc", "a.shp", "a.nc", "a.zfr"]
    list(pool.map(there_is_the_old_or_the_new_output, formats))
    list(pool.map(lambda name: there_is_the_old_or_the_new_output(name, one_by_one=True), ["a.bil", "a.shp"]))
files_of_other_data_are_kept()
a_stopped_program_dies_of_the_signal_and_leaves_nothing()
a_read_that_never_ends_can_be_stopped()
links_and_permissions_are_kept()
pipes_and_circular_links_are_not_replaced()
pipes_are_refused_before_they_block()

# An image of another size replaces all files of the previous one.
write("part.tif", NEW[:3])
for source in "old.tif", "part.tif":
    assert run("Identity", f"Raster={source}", "-o", "again.bil") == (0, ""), source
assert (pixels("again.bil") == NEW[:3]).all()
# Maps for a globe are replaced, too, although GDAL also recognises them as vector files.
for name in "globe.kmz", "globe.kml":
    for source in "part.tif", "old.tif":
        assert run("Identity", f"Raster={source}", "-o", name) == (0, ""), (name, source)
