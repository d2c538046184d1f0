#!/usr/bin/python3
"""Files from untrusted sources only make `render` write caches, beside themselves or in the user's cache folder."""
import json
import os
import subprocess
import sys
import threading
from http.server import BaseHTTPRequestHandler, HTTPServer

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, write

os.mkdir(f"{FOLDER}/received")
os.mkdir(f"{FOLDER}/home")
os.chdir(f"{FOLDER}/received")
RASTER = write("received/plain.tif", np.full((600, 600), 7, "u1"))


def run(*words):
    return subprocess.run([sys.argv[1], *words, "-o", "../out.tif"], capture_output=True, text=True,
                          env=os.environ | {"HOME": f"{FOLDER}/home", "XDG_CACHE_HOME": ""})


def check_formats_that_write():
    """GDAL recognises these formats by their content, and they specify which files to write."""
    with open("points.csv", "w", encoding="utf-8") as file:
        file.write("x,y\n1,2\n")
    gdal.VectorTranslate("points.gpkg", "points.csv", options="-oo X_POSSIBLE_NAMES=x -oo Y_POSSIBLE_NAMES=y")
    service = ("<GDAL_WMS><Service name='TMS'><ServerUrl>http://127.0.0.1:9/${x}</ServerUrl></Service><DataWindow/>"
               "<Cache><Path>new</Path></Cache></GDAL_WMS>")
    copying = ("<MRF_META><CachedSource><Source>plain.tif</Source></CachedSource><Raster><Size x='600' y='600' c='1'/>"
               "<DataFile>new.dat</DataFile><IndexFile>new.idx</IndexFile></Raster></MRF_META>")
    table = ("<OGRVRTDataSource><OGRVRTLayer name='t'><SrcDataSource>points.gpkg</SrcDataSource>"
             "<SrcSQL>VACUUM INTO 'new.db'</SrcSQL></OGRVRTLayer></OGRVRTDataSource>")
    virtual = ("<VRTDataset rasterXSize='600' rasterYSize='600'><VRTRasterBand dataType='Byte' band='1'><SimpleSource>"
               "<SourceFilename>%s</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>")
    for name, text, *words in (
            ("picture.png", service, "Identity", "Raster=picture.png"),
            ("copy.png", copying, "Identity", "Raster=copy.png"),
            ("nested.vrt", virtual % "copy.png", "Identity", "Raster=nested.vrt"),
            ("shapes.geojson", table, "Clip", f"Raster={RASTER}", "ClippingGeometry=shapes.geojson"),
            ("table.dat", table, "InterpolateIrregularData", "PointFeatureClass=table.dat")):
        with open(name, "w", encoding="utf-8") as file:
            file.write(text)
        before = set(os.listdir("."))
        done = run(*words)
        assert done.returncode == 1 and "can write files" in done.stderr, (name, done.stderr)
        assert set(os.listdir(".")) == before, name
    os.rename("copy.png", "copy.mrf")
    assert run("Identity", "Raster=copy.mrf").returncode == 0 and os.path.exists("new.dat")


def check_map_services():
    """A map service that the user specifies may cache what it downloads. Inside a virtual raster, it is read as well,
    but caches nothing."""
    write("tile.tif", np.full((3, 256, 256), 7, "u1"))
    gdal.Translate("../tile.png", "../tile.tif", format="PNG")
    with open("../tile.png", "rb") as file:
        tile = file.read()

    class Tiles(BaseHTTPRequestHandler):
        def do_GET(self):
            self.send_response(200)
            self.end_headers()
            self.wfile.write(tile)

        def log_message(self, *_):
            pass

    server = HTTPServer(("127.0.0.1", 0), Tiles)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    with open("map.wms", "w", encoding="utf-8") as file:
        file.write(f"<GDAL_WMS><Service name='TMS'><ServerUrl>http://127.0.0.1:{server.server_port}/${{x}}</ServerUrl>"
                   "</Service><DataWindow><SizeX>256</SizeX><SizeY>256</SizeY></DataWindow><BandsCount>3</BandsCount>"
                   "<BlockSizeX>256</BlockSizeX><BlockSizeY>256</BlockSizeY><Cache><Path>kept</Path></Cache></GDAL_WMS>")
    gdal.Translate("map.vrt", "map.wms", format="VRT")
    for name, keeps in ("map.vrt", False), ("map.wms", True):
        done = run("Identity", f"Raster={name}")
        assert done.returncode == 0 and os.path.exists("kept") == keeps, (name, done.stderr)
        assert (gdal.Open("../out.tif").ReadAsArray() == 7).all(), name
    server.shutdown()


def check_cache_locations_in_documents():
    """Caches are beside the document or in the user's cache folder, unless the user chooses another place."""
    chosen, user_cache = f"{FOLDER}/chosen", f"{FOLDER}/home/.cache/quarnel"
    for place, made in (("near", "near"), (chosen, user_cache), ("../chosen", user_cache), ("$Place", chosen),
                        ({"type": "RasterFunctionVariable", "name": "Other", "value": chosen}, user_cache)):
        arguments = {"Raster": "plain.tif", "CacheLocation": place}
        with open("cache.json", "w", encoding="utf-8") as file:
            json.dump({"rasterFunction": "RasterCache", "rasterFunctionArguments": arguments}, file)
        done = run("cache.json", *([f"Place={chosen}"] if place == "$Place" else []))
        assert done.returncode == 0 and os.path.isdir(made), (place, done.stderr)
        assert os.path.exists(chosen) == (made == chosen), place
        subprocess.run(["rm", "-r", made], check=True)
    recast = {"Raster": {"rasterFunction": "RasterCache",
                         "rasterFunctionArguments": {"Raster": "plain.tif", "CacheLocation": "$Place"}},
              "Arguments": {"type": "PropertySet", "Place": chosen}}
    with open("recast.json", "w", encoding="utf-8") as file:
        json.dump({"rasterFunction": "Recast", "rasterFunctionArguments": recast}, file)
    assert run("recast.json").returncode == 1 and not os.path.exists(chosen)


def check_surfaces():
    """A surface is not stored in a folder that contains another file with its name."""
    os.mkdir("store")
    with open("store/surface.bin", "w", encoding="utf-8") as file:
        file.write("precious")
    with open("heights.csv", "w", encoding="utf-8") as file:
        file.write("x,y,z\n0,0,1\n9,0,2\n0,9,3\n9,9,5\n")
    words = ["InterpolateIrregularData", "PointFeatureClass=heights.csv", "ValueField=z", "InterpolationMethod=Linear"]
    done = run(*words, "TempPath=store")
    assert done.returncode == 1 and "no stored surface" in done.stderr, done.stderr
    with open("store/surface.bin", encoding="utf-8") as file:
        assert file.read() == "precious"
    for _ in range(2):
        assert run(*words, "TempPath=new/folders").returncode == 0


check_formats_that_write()
check_map_services()
check_cache_locations_in_documents()
check_surfaces()
