#!/usr/bin/python3
"""A signature gives access to a storage, here a server on this machine, and must never be shown or saved."""
import http.server
import os
import subprocess
import sys
import threading
import urllib.parse

import numpy as np
from osgeo import gdal

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

SIGNATURE = "?sv=1&sig=hidden"
first = np.arange(48, dtype="u1").reshape(6, 8)
pages = write("pages.tif", first)
gdal.Translate(pages, write("second.tif", first + 100), creationOptions=["APPEND_SUBDATASET=YES"])


class Storage(http.server.BaseHTTPRequestHandler):
    def do_HEAD(self):
        address = urllib.parse.urlsplit(self.path)
        is_open = address.query == SIGNATURE[1:] and address.path.endswith("/box/pages.tif")
        body = open(pages, "rb").read() if is_open else b""
        if is_open and "Range" in self.headers:
            start, last = map(int, self.headers["Range"].removeprefix("bytes=").split("-"))
            size, body = len(body), body[start:last + 1]
            self.send_response(206)
            self.send_header("Content-Range", f"bytes {start}-{start + len(body) - 1}/{size}")
        else:
            self.send_response(200 if is_open else 404)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        return body

    def do_GET(self):
        self.wfile.write(self.do_HEAD())

    def log_message(self, *_):
        pass


server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Storage)
threading.Thread(target=server.serve_forever, daemon=True).start()
# The server is used as a proxy, so it gets every request, whatever its address.
os.environ.update(GDAL_HTTP_PROXY=f"127.0.0.1:{server.server_port}", no_proxy="", NO_PROXY="",
                  AZURE_STORAGE_ACCOUNT="account", CPL_AZURE_USE_HTTPS="NO", GDAL_DISABLE_READDIR_ON_OPEN="EMPTY_DIR")


def run(raster, output):
    return subprocess.run([sys.argv[1], "Identity", "Raster=" + raster, "-o", output], capture_output=True, text=True)


for storage in ("/vsiaz/box", "/vsicurl/http://store.invalid/box", "http://store.invalid/box"):
    path = storage + "/pages.tif" + SIGNATURE
    assert (render("Identity", "out.tif", "Raster=" + path)[0] == first).all(), storage
    if storage.startswith("/"):
        assert (render("Identity", "out.tif", f"Raster={path}\\2")[0] == first + 100).all(), storage
    document = f"{FOLDER}/chain.zfr"
    assert run(path, document).returncode == 0, storage
    assert b"hidden" not in open(document, "rb").read().replace(b"\0", b""), storage
    failure = run(storage + "/none.tif" + SIGNATURE, document)
    assert failure.returncode != 0 and "none.tif" in failure.stderr and "hidden" not in failure.stderr, failure.stderr

# Query parameters of other services must not appear in messages either.
assert "hidden" not in run("/vsicurl/http://store.invalid/none.tif?Signature=hidden", document).stderr
