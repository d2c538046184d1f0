"""Runs the example of a tile server beside `render`: tiles.py TILES RENDER

Cells of the data are cells of the tiles, so each tile is a window of what `render` writes.
"""
import concurrent.futures
import json
import os
import socket
import subprocess
import sys
import tempfile
import threading
import time
import urllib.error
import urllib.request

import numpy as np
from osgeo import gdal, osr

gdal.UseExceptions()
SIDE, ZOOM, COLUMN, ROW, COUNT = 256, 12, 2150, 1440, 3
CHAINS = [
    {"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "$Data"}},
    {"rasterFunction": "Arithmetic", "rasterFunctionArguments": {
        "Raster": 255, "Raster2": "$Data", "Operation": "Difference"}},
    {"rasterFunction": "Convolution", "rasterFunctionArguments": {"Raster": "$Data", "Type": "Mean3x3"}},
    {"rasterFunction": "Remap", "rasterFunctionArguments": {
        "Raster": "$Data", "InputRanges": [0, 100, 100, 256], "OutputValues": [7, 9]}},
    {"rasterFunction": "Hillshade", "rasterFunctionArguments": {"DEM": "$Data"}},
]


def write(path, numbers):
    rows, columns = numbers.shape
    file = gdal.GetDriverByName("GTiff").Create(path, columns, rows, 1, gdal.GDT_Byte)
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(3857)
    edge = 20037508.342789244
    tile = 2 * edge / 2**ZOOM
    file.SetSpatialRef(reference)
    file.SetGeoTransform([COLUMN * tile - edge, tile / SIDE, 0, edge - ROW * tile, 0, -tile / SIDE])
    file.GetRasterBand(1).WriteArray(numbers)


def fetch(port, place):
    try:
        with urllib.request.urlopen(f"http://127.0.0.1:{port}/{place}") as answer:
            return answer.read()
    except urllib.error.HTTPError as error:
        return error.read()


def read(path):
    """Returns the first band. Invalid pixels are -1."""
    file = gdal.Open(path)
    band = file.GetRasterBand(1)
    return np.where(band.GetMaskBand().ReadAsArray() != 0, band.ReadAsArray().astype(int), -1)


def tile_of(port, column, row):
    path = f"/vsimem/{column}-{row}-{threading.get_ident()}.png"
    gdal.FileFromMemBuffer(path, fetch(port, f"{ZOOM}/{COLUMN + column}/{ROW + row}"))
    return read(path)


def start(server, template):
    with socket.socket() as free:
        free.bind(("127.0.0.1", 0))
        port = free.getsockname()[1]
    process = subprocess.Popen([server, str(port), template, "Data=data.tif"])
    for _ in range(600):
        try:
            socket.create_connection(("127.0.0.1", port)).close()
            return process, port
        except ConnectionRefusedError:
            assert process.poll() is None
            time.sleep(0.1)
    raise TimeoutError


def main(server, render):
    wave = np.add.outer(np.arange(COUNT * SIDE) // 7, np.arange(COUNT * SIDE) // 5) % 200
    for number, chain in enumerate(CHAINS):
        write("data.tif", wave)
        with open("chain.json", "w") as file:
            json.dump(chain, file)
        subprocess.run([render, "chain.json", "Data=data.tif", "--type", "U8", "-o", f"{number}.tif"], check=True)
        expected = read(f"{number}.tif")
        process, port = start(server, "chain.json")
        places = [(column, row) for column in range(COUNT) for row in range(COUNT)] * 4
        with concurrent.futures.ThreadPoolExecutor(4) as threads:
            tiles = threads.map(lambda place: tile_of(port, *place), places)
            for (column, row), tile in zip(places, tiles):
                window = expected[row * SIDE:(row + 1) * SIDE, column * SIDE:(column + 1) * SIDE]
                assert np.array_equal(tile, window), (chain, column, row, np.abs(tile - window).max())
            if number == 0:
                for path in "", "leaflet/leaflet.js":
                    assert b"tileLayer" in fetch(port, path)
                for path in f"{ZOOM + 2**32}/{COLUMN}/{ROW}", "leaflet/../../../../etc/passwd":
                    assert fetch(port, path) == b"", path
                write("new.tif", wave + 1)
                os.replace("new.tif", "data.tif")
                fetch(port, "reload")
                assert np.array_equal(tile_of(port, 0, 0), expected[:SIDE, :SIDE] + 1)
                os.remove("data.tif")
                assert b"data.tif" in fetch(port, "reload").splitlines()[0]
        process.terminate()
        process.wait()


with tempfile.TemporaryDirectory() as folder:
    programs = [os.path.abspath(path) for path in sys.argv[1:]]
    os.chdir(folder)
    main(*programs)
