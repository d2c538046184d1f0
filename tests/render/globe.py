#!/usr/bin/python3
"""Compares maps of the world and of the poles with those of gdalwarp on the same grid. Each pixel on the globe has its
value, pixels outside it have none, and the meridian at which a grid ends is not an edge."""
import itertools
import json
import os
import sys

import numpy as np
from osgeo import gdal, osr

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render

gdal.SetErrorHandler("CPLQuietErrorHandler")  # gdalwarp reports each point outside the globe
gdal.SetConfigOption("CHECK_WITH_INVERT_PROJ", "YES")  # without this, it continues outside
TILES_OF_THE_GLOBE = "+proj=sinu +R=6371007.181"  # the projection of MODIS tiles
MAPS = {
    "Equal Earth": "EPSG:8857",
    "Winkel Tripel": "+proj=wintri",
    "Eckert IV": "+proj=eck4",
    "Natural Earth": "+proj=natearth",
    "sinusoidal": "+proj=sinu",
    "Hammer": "+proj=hammer",
    "Aitoff": "+proj=aitoff",
    "Mollweide": "+proj=moll",
    "Robinson around the Pacific": "+proj=robin +lon_0=150",
    "Europe": "EPSG:3035",
    "the Arctic": "EPSG:6931",
    "the Antarctic": "EPSG:6932",
}


def reference_of(text):
    reference = osr.SpatialReference()
    reference.SetFromUserInput(text)
    reference.SetAxisMappingStrategy(osr.OAMS_TRADITIONAL_GIS_ORDER)
    return reference


def store(name, reference, left, top, cell, columns, rows):
    """Writes a raster whose pixels contain their location, as a point on a globe of radius 1, which has no seam."""
    system = reference_of(reference)
    x, y = np.meshgrid(left + cell * (np.arange(columns) + 0.5), top - cell * (np.arange(rows) + 0.5))
    if not system.IsGeographic():
        way = osr.CoordinateTransformation(system, reference_of("EPSG:4326"))
        x, y, _ = np.array(way.TransformPoints(np.stack([x.ravel(), y.ravel()], 1).tolist())).T.reshape(3, *x.shape)
    x, y = np.radians(np.where(np.isfinite(x), (x, y), np.nan))
    data = gdal.GetDriverByName("GTiff").Create(f"{FOLDER}/{name}", columns, rows, 3, gdal.GDT_Float32)
    data.SetGeoTransform((left, cell, 0, top, 0, -cell))
    data.SetSpatialRef(system)
    data.WriteArray(np.stack([np.cos(y) * np.cos(x), np.cos(y) * np.sin(x), np.sin(y)]).astype("f4"))
    data.GetRasterBand(1).SetNoDataValue(np.nan)
    return f"{FOLDER}/{name}"


def bounds_of(name):
    data = gdal.Open(f"{FOLDER}/{name}")
    left, width, _, top, _, height = data.GetGeoTransform()
    return left, top + height * data.RasterYSize, left + width * data.RasterXSize, top


def check_maps():
    greenwich = store("greenwich.tif", "EPSG:4326", 0, 90, 1, 360, 180)
    # gdalwarp does not wrap around the globe, so its source extends beyond both ends.
    wide = store("wide.tif", "EPSG:4326", -189, 90, 1, 378, 180)
    alaska = store("alaska.tif", TILES_OF_THE_GLOBE, -7783653.64, 7783653.64, 55597.526, 40, 20)
    arctic = store("arctic.tif", "EPSG:3413", -4e6, 4e6, 5e4, 160, 160)
    for source, same in (greenwich, wide), (alaska, alaska), (arctic, arctic):
        for title, reference in MAPS.items():
            values, valid = render("Reproject", "out.tif", f"Raster={source}", f"SpatialReference={reference}",
                                   "XCellsize=100000", "--resampling", "Bilinear")
            like = gdal.Open(f"{FOLDER}/out.tif")
            want = gdal.Warp("", same, format="MEM", dstSRS=like.GetProjection(), outputBounds=bounds_of("out.tif"),
                             width=like.RasterXSize, height=like.RasterYSize, resampleAlg="bilinear", dstNodata=np.nan,
                             errorThreshold=0, warpOptions=["XSCALE=1", "YSCALE=1", "SAMPLE_GRID=YES",
                                                            "SOURCE_EXTRA=300"]).ReadAsArray()
            want_valid = ~np.isnan(want[0])
            what = os.path.basename(source), title
            assert want_valid.sum() > 50 and (valid != want_valid).sum() <= 3, (what, want_valid.sum(), valid.sum())
            # Our large pixels contain the mean location of their area, which spans many degrees near a pole.
            assert abs(values - want)[:, valid & want_valid].max() < 0.05, what

    # The corners of the tile are outside the globe, and have no location.
    render("Reproject", "out.tif", f"Raster={alaska}", "SpatialReference=EPSG:4326")
    assert np.allclose(bounds_of("out.tif"), (-180, 60, -100, 70), atol=1), bounds_of("out.tif")


def check_blocks_beyond_the_globe():
    tiles = [store(f"tile{west}.tif", "EPSG:4326", west, 90, 1, 90, 180) for west in (-180, -90, 0, 90)]
    for function in "MosaicRasters", "MergeRasters":
        mosaic = json.dumps({"rasterFunction": function, "rasterFunctionArguments": {"Rasters": tiles}})
        for title in "Mollweide", "Europe", "Robinson around the Pacific":
            _, valid = render("Reproject", "out.tif", f"Raster={mosaic}", f"SpatialReference={MAPS[title]}",
                              "XCellsize=100000", "--window", "0", "0", "5", "5")
            assert not valid.any(), (function, title)


def check_worlds():
    """Some rasters have longitudes from 0, and others from -180. Together, they are a single world with the longitudes
    of the first one."""
    worlds = [store(f"world{west}.tif", "EPSG:4326", west, 90, 10, 36, 18) for west in (0, -180)]
    part = store("part.tif", "EPSG:4326", -90, 90, 10, 9, 18)
    for rasters in worlds, worlds[::-1], [*worlds, part]:
        want = gdal.Open(rasters[0])
        for (*words,), listed in itertools.product(
                (("MosaicRasters", "MosaicType=Mean"), ("MergeRasters", "MosaicOperator=Mean"), ("MergeRasters",),
                 ("CompositeBand",)), (json.dumps(rasters), ";".join(rasters))):
            values, valid = render(words[0], "out.tif", f"Rasters={listed}", *words[1:])
            assert gdal.Open(f"{FOLDER}/out.tif").GetGeoTransform() == want.GetGeoTransform(), (words, listed)
            assert values.shape[1:] == (18, 36), (words, listed)
            assert np.allclose(values[:3], want.ReadAsArray(), atol=1e-6), (words, listed)
            assert valid.all() or (words == ["CompositeBand"] and part in rasters), (words, listed)


def check_seam():
    """Averages of a grid from 0 to 360, on the coarser cells of a map of Europe."""
    cells = np.random.default_rng(3).random((180, 360)).astype("f4")
    europe = np.zeros((7, 12), "f4")
    for name, values, left, top, cell in ("cells.tif", cells, 0, 90, 1), ("europe.tif", europe, -15, 70, 5):
        data = gdal.GetDriverByName("GTiff").Create(f"{FOLDER}/{name}", *values.shape[::-1], 1, gdal.GDT_Float32)
        data.SetGeoTransform((left, cell, 0, top, 0, -cell))
        data.SetSpatialRef(reference_of("EPSG:4326"))
        data.WriteArray(values)
        data = None
    windows = np.roll(cells, 15, 1)[20:55, :60].reshape(7, 5, 12, 5)
    for method, want in ("Average", windows.mean((1, 3))), ("Minimum", windows.min((1, 3))), \
                        ("Maximum", windows.max((1, 3))):
        means = {"rasterFunction": "Resample",
                 "rasterFunctionArguments": {"Raster": f"{FOLDER}/cells.tif", "ResamplingType": method}}
        values, valid = render("Arithmetic", "out.tif", f"Raster={FOLDER}/europe.tif", f"Raster2={json.dumps(means)}",
                               "Operation=Sum", "ExtentType=First", "CellsizeType=First")
        assert valid.all() and np.allclose(values, want, atol=1e-6), method
    for west, east in (-5, 2), (-2, 5), (-1, 1), (357, 361):  # the same cells, wherever the seam is
        values, _ = render("Clip", "out.tif", f"Raster={FOLDER}/cells.tif", f"Extent={west} 40 {east} 44")
        assert (values == np.roll(cells, -west, 1)[46:50, :east - west]).all(), (west, east)


check_maps()
check_blocks_beyond_the_globe()
check_worlds()
check_seam()
