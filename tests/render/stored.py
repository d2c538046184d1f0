#!/usr/bin/python3
"""Features of real files besides a plain grid of numbers, and how `render` handles them."""
import json
import os
import sqlite3
import subprocess
import sys

import numpy as np
from osgeo import gdal, osr

sys.path.append(os.path.dirname(__file__) + "/..")
from rasters import FOLDER, render, write

os.chdir(FOLDER)
random = np.random.default_rng(0)


def run(*words):
    done = subprocess.run([sys.argv[1], *words], capture_output=True)
    return done.returncode, done.stderr.decode()


def refuses(reason, *words):
    status, message = run(*words)
    assert status == 1 and reason in message, (words, status, message)


def image(values):
    """Returns a dataset in memory without georeferencing."""
    bands = values.reshape(-1, *values.shape[-2:])
    kind = gdal.GetDataTypeByName({"uint8": "Byte", "uint64": "UInt64"}.get(values.dtype.name, values.dtype.name))
    data = gdal.GetDriverByName("MEM").Create("", bands.shape[2], bands.shape[1], len(bands), kind)
    data.WriteArray(bands)
    return data


def bands_of(name, ask):
    data = gdal.Open(name)
    return [ask(data.GetRasterBand(band + 1)) for band in range(data.RasterCount)]


def masks(name):
    return np.stack(bands_of(name, lambda band: band.GetMaskBand().ReadAsArray()))


def zeros_stay_valid():
    for name, no_data in (("zero.tif", 0), ("other.tif", -9999)):
        gdal.Translate(name, write("zeros.tif", np.zeros((3, 4), "f4")), noData=no_data)
    gdal.BuildVRT("both.vrt", ["zero.tif", "other.tif"], separate=True)
    out, _ = render("Identity", "out.tif", "Raster=both.vrt")
    assert np.isnan(out[0]).all() and (out[1] == 0).all()

    # A tile of zeros beside a tile with a missing pixel.
    values = np.zeros((256, 512), "i2")
    values[0, 511] = -1
    gdal.Translate("gap.tif", write("zeros.tif", values), noData=-1)
    assert (render("Identity", "out.tif", "Raster=gap.tif")[0] == values).all()

    # A text grid uses -9999 if it declares no NoData value.
    with open("plain.asc", "w") as file: file.write("ncols 3\nnrows 1\nxllcorner 0\nyllcorner 0\ncellsize 1\n5.5 -9999 7\n")
    assert render("Identity", "out.tif", "Raster=plain.asc")[1].ravel().tolist() == [True, False, True]

    # The NoData value is declared even if no pixel has it.
    render("Identity", "out.tif", "Raster=other.tif")
    assert bands_of("out.tif", gdal.Band.GetNoDataValue) == [-9999]

    red_and_black = np.array([[[255, 0]], [[0, 0]], [[0, 0]]], "u1")
    gdal.Translate("red.tif", write("rgb.tif", red_and_black), noData=0, metadataOptions=["NODATA_VALUES=0 0 0"])
    render("Identity", "out.tif", "Raster=red.tif")
    assert (masks("out.tif") == [255, 0]).all()


def rotated_images_get_the_grid_of_gdalwarp():
    values = random.random((30, 200), "f4")
    utm = osr.SpatialReference()
    utm.ImportFromEPSG(32633)

    def by_points(data):
        corners = [(0, 0), (200, 0), (0, 30), (200, 30)]
        data.SetGCPs([gdal.GCP(5e5 + 8 * c + 5 * r, 5e6 + 6 * c - 9 * r, 0, c, r) for c, r in corners], utm)

    def by_camera(data):
        def terms(*first):
            return " ".join(map(str, first + (0,) * (20 - len(first))))

        model = dict(LINE_OFF=15, SAMP_OFF=100, LAT_OFF=45, LONG_OFF=7, HEIGHT_OFF=0, LINE_SCALE=100, SAMP_SCALE=100,
                     LAT_SCALE=0.01, LONG_SCALE=0.01, HEIGHT_SCALE=100, LINE_NUM_COEFF=terms(0, 0.6, -0.8),
                     SAMP_NUM_COEFF=terms(0, 0.8, 0.6), LINE_DEN_COEFF=terms(1), SAMP_DEN_COEFF=terms(1))
        data.SetMetadata({name: str(value) for name, value in model.items()}, "RPC")

    for name, place in (("quarter", lambda data: data.SetGeoTransform([5e5, 0, 10, 5e6, 10, 0])),
                        ("slanted", lambda data: data.SetGeoTransform([5e5, 8, 6, 5e6, 6, -8])),
                        ("points", by_points), ("camera", by_camera)):
        data = image(values)
        place(data)
        gdal.GetDriverByName("GTiff").CreateCopy(f"{name}.tif", data)
        warped = gdal.Warp("", f"{name}.tif", format="MEM", dstNodata=-1)
        cell = warped.GetGeoTransform()[1]
        for function, *words in (("Identity",), ("Arithmetic", "Raster2=0")):
            out, valid = render(function, "out.tif", f"Raster={name}.tif", *words)
            assert out.shape == (warped.RasterYSize, warped.RasterXSize), (name, function, out.shape)
            placement = gdal.Open("out.tif").GetGeoTransform()
            assert np.allclose(placement, warped.GetGeoTransform(), rtol=0, atol=cell / 20), (name, function, placement)
            assert (valid != (warped.ReadAsArray() >= 0)).mean() < 0.002, (name, function)
            if name == "quarter":
                assert (out == np.rot90(values)).all(), function

    # An image that is only stored upside down keeps its cells, whether they are square or not.
    out, _ = render("Identity", "out.tif", "Raster=" + write("flipped.tif", values, placement=(5e5, 10, 0, 5e6, 0, 25)))
    assert (out == values[::-1]).all()


def packed_values_keep_their_meaning():
    data = gdal.Open(write("packed.tif", np.full((6, 8), 556, "i2")), gdal.GA_Update)
    data.GetRasterBand(1).SetScale(0.1)
    data.GetRasterBand(1).SetOffset(220)
    data.GetRasterBand(1).SetUnitType("K")
    data = None
    with open("sum.json", "w") as file:
        json.dump({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "packed.tif", "Raster2": 1}}, file)
    write("plain.tif", np.ones((6, 8), "i2"))
    subprocess.run(["gdaltindex", "packed.gpkg", "packed.tif"], check=True, capture_output=True)
    joined = [{"rasterFunction": function, "rasterFunctionArguments": arguments} for function, arguments in (
        ("MosaicRasters", {"Rasters": ["packed.tif"]}), ("Mosaic", {"Catalog": "packed.gpkg"}),
        ("RasterCollection", {"RasterCollection": "packed.gpkg"}))]
    for words, value in ((["Identity", "Raster=packed.tif"], 275.6),
                         *((["Identity", "Raster=" + json.dumps(mosaic)], 275.6) for mosaic in joined),
                         *((["Arithmetic", "Raster=" + json.dumps(mosaic), "Raster2=1"], 276.6) for mosaic in joined),
                         (["Clip", "Raster=packed.tif", "Extent=500000 5199970 500040 5200000"], 275.6),
                         (["Arithmetic", "Raster=packed.tif", "Raster2=1"], 276.6),
                         (["Arithmetic", "Raster=plain.tif", "Raster2=packed.tif"], 276.6),
                         (["sum.json"], 276.6)):
        assert run(*words, "-o", "out.tif") == (0, ""), words
        meaning = bands_of("out.tif", lambda band: (band.GetScale() or 1, band.GetOffset() or 0, band.GetUnitType()))
        assert meaning == [(0.1, 220, "K") if value == 275.6 else (1, 0, "")], (words, meaning)
        (scale, offset, _), = meaning
        assert np.allclose(gdal.Open("out.tif").ReadAsArray() * scale + offset, value, atol=1e-4), words
    assert run("Identity", "Raster=packed.tif", "-o", "out.nc") == (0, "")
    assert bands_of("out.nc", lambda band: (band.GetScale(), band.GetOffset(), band.GetUnitType())) == [(0.1, 220, "K")]


def alpha_stays_alpha():
    for count, kind in ((4, "u1"), (2, "u1"), (4, "u2")):
        values = random.integers(1, 255, (count, 6, 8)).astype(kind)
        values[-1, 0], values[-1, 2:] = 0, np.iinfo(kind).max
        colours = ["red", "green", "blue", "alpha"] if count == 4 else ["gray", "alpha"]
        gdal.Translate("alpha.tif", write("bands.tif", values), options=["-colorinterp", ",".join(colours)])
        for out in ("out.tif", "out.png") if kind == "u1" else ("out.tif",):
            assert run("Identity", "Raster=alpha.tif", "-o", out) == (0, "")
            kept = bands_of(out, lambda band: gdal.GetColorInterpretationName(band.GetColorInterpretation()).lower())
            assert kept == colours, (count, kind, out, kept)
            assert (gdal.Open(out).ReadAsArray()[:, 1:] == values[:, 1:]).all(), (count, kind, out)
            assert (masks(out) == masks("alpha.tif")).all(), (count, kind, out)
    # Pixels that a function removes become transparent.
    render("Clip", "out.tif", "Raster=alpha.tif", "ClippingType=Inside", "ClippingGeometry=500000 5199940 500040 5200000")
    alpha = gdal.Open("out.tif").ReadAsArray()[3]
    assert (alpha[:, :4] == 0).all() and (alpha[:, 4:] == values[3, :, 4:]).all()


def images_without_georeferencing_stay_so():
    gdal.Translate("photo.tif", image(random.integers(0, 255, (6, 8), "u1")))
    for function, *words in (("Identity",), ("Arithmetic", "Raster2=1"), ("Identity", "--window", "2", "1", "3", "3"),
                             ("Identity", "--size", "4", "3")):
        render(function, "out.tif", "Raster=photo.tif", *words)
        assert gdal.Open("out.tif").GetGeoTransform(can_return_null=True) is None, (function, words)
    like_pixels = (-0.5, 1, 0, 0.5, 0, -1)
    render("Identity", "out.tif", "Raster=" + write("placed.tif", np.ones((6, 8), "u1"), placement=like_pixels))
    assert gdal.Open("out.tif").GetGeoTransform() == like_pixels


def files_that_cannot_be_read_correctly_are_refused():
    for kind, value, no_data, fits in (("i8", 2**53, None, True), ("i8", -2**53 - 1, None, False),
                                       ("u8", 2**64 - 1, None, False), ("u8", 2**64 - 1, 2**64 - 1, True),
                                       ("u8", 2**64 - 2, 2**64 - 1, False)):
        data = gdal.GetDriverByName("GTiff").CreateCopy("long.tif", image(np.array([[7, value]], kind)))
        if no_data:
            data.GetRasterBand(1).SetNoDataValue(no_data)
        data = None
        if fits:
            out, valid = render("Identity", "out.tif", "Raster=long.tif")
            assert valid.tolist() == [[True, not no_data]] and (no_data or out[0, 1] == value), value
        else:
            refuses("64-bit integers", "Identity", "Raster=long.tif", "-o", "never.tif")

    for columns in (200, 1100):
        gdal.Translate("cut.jpg", image(random.integers(0, 255, (3, 64, columns), "u1")))
        os.truncate("cut.jpg", os.path.getsize("cut.jpg") // 2)
        refuses("Premature end", "Identity", "Raster=cut.jpg", "-o", "never.tif")

    # GDAL returns zeros for a tile that it cannot decode. For a valid grey WebP tile, it reports an error without need.
    write("plain.tif", random.integers(100, 255, (1, 600, 600), "u1"))
    for form in ("PNG", "JPEG", "WEBP"):
        gdal.Translate("tiles.gpkg", "plain.tif", creationOptions=[f"TILE_FORMAT={form}"])
        out, _ = render("Identity", "out.tif", "Raster=tiles.gpkg")
        assert out.min() > 50, form
        with sqlite3.connect("tiles.gpkg") as tiles:
            tiles.execute("UPDATE tiles SET tile_data = substr(tile_data, 1, 400) WHERE id = 2")
        tiles.close()
        refuses("tiles.gpkg", "Identity", "Raster=tiles.gpkg", "-o", "never.tif")
        os.remove("tiles.gpkg")

    # A plain path opens the first page of a TIFF.
    gdal.Translate("pages.tif", image(np.full((1, 9, 40), 1, "u1")))
    gdal.Translate("pages.tif", image(np.full((1, 9, 40), 2, "u1")), creationOptions=["APPEND_SUBDATASET=YES"])
    for page, value in ("", 1), ("\\2", 2):
        assert (render("Identity", "out.tif", "Raster=pages.tif" + page)[0] == value).all()

    gdal.Translate("weather.nc", image(np.arange(1, 3, dtype="f4")[:, None, None] * np.ones((2, 3), "f4")))
    assert (render("Identity", "out.tif", "Raster=weather.nc")[0] == 1).all()  # the first variable, with a warning
    assert (render("Identity", "out.tif", "Raster=weather.nc\\Band2")[0] == 2).all()
    assert not os.path.exists("never.tif")


def inputs_are_not_replaced():
    before = open(write("dem.tif", random.random((6, 8), "f4")), "rb").read()
    os.symlink("dem.tif", "link.tif")
    gdal.BuildVRT("inner.vrt", ["dem.tif"])
    gdal.BuildVRT("outer.vrt", ["inner.vrt"])
    with open("slope.json", "w") as file:
        json.dump({"rasterFunction": "Slope", "rasterFunctionArguments": {"DEM": "dem.tif"}}, file)
    assert run("Slope", "DEM=dem.tif", "-o", "slope.zfr")[0] == 0
    for words in (["Slope", "DEM=dem.tif"], ["Slope", "DEM=link.tif"], ["Slope", "DEM=outer.vrt"], ["slope.json"],
                  ["slope.zfr"], ["Identity", "Raster=slope.zfr"]):
        refuses("reads this file and cannot replace it", *words, "-o", "./dem.tif")
    assert open("dem.tif", "rb").read() == before
    gdal.Translate("dem.nc", "dem.tif")
    for name in ('NETCDF:"dem.nc":Band1', "dem.nc"):
        refuses("reads this file and cannot replace it", "Slope", f"DEM={name}", "-o", "dem.nc")


def side_files_of_inputs_are_kept_and_old_masks_removed():
    values = random.integers(1, 255, (6, 8), "u1")
    gdal.Translate("scene.img", write("plain.tif", values.astype("f4")), format="ENVI")
    refuses("scene.hdr, which belongs to an input", "Identity", "Raster=scene.img", "--type", "U8", "-o", "scene.bil")
    assert (gdal.Open("scene.img").ReadAsArray() == values).all() and not os.path.exists("scene.bil")

    gdal.Translate("old.tif.ovr", "plain.tif", format="GTiff")
    refuses("old.tif.ovr, which belongs to an input", "Identity", "Raster=old.tif.ovr", "-o", "old.tif")

    # The mask of an earlier file would hide the whole new one.
    gdal.Translate("old.tif.msk", image(np.zeros((6, 8), "u1")), format="GTiff",
                   metadataOptions=["INTERNAL_MASK_FLAGS_1=2"])
    assert render("Identity", "old.tif", "Raster=plain.tif")[1].all()


def formats_do_not_round():
    refuses("never.rst", "Identity", "Raster=" + write("odd.tif", np.full((2, 2), 2**24 + 1, "i4")), "-o", "never.rst")
    assert (render("Identity", "out.asc", "Raster=odd.tif")[0] == 2**24 + 1).all()
    thirds = np.arange(1, 49).reshape(6, 8) / 3
    for ending in "asc", "grd", "xyz":  # text formats store them as text, which readers may parse in single precision
        out, _ = render("Identity", f"thirds.{ending}", "Raster=" + write("thirds.tif", thirds))
        assert np.allclose(out, thirds, rtol=2e-7), ending
        for kind in "u4", "f8":  # integers may be identifiers of buildings
            names = 190012345 + np.arange(48).reshape(6, 8)
            out, _ = render("Identity", f"names.{ending}", "Raster=" + write("names.tif", names.astype(kind)))
            assert (out == names).all(), (ending, kind)
    refuses("never.xyz", "Identity", "Raster=" + write("long.tif", names * 1e6 + 1), "-o", "never.xyz")


def only_known_colours_are_marked():
    """GDAL treats any three bands of bytes as red, green and blue."""
    values = np.add.outer(np.arange(4), np.arange(1, 49).reshape(6, 8)).astype("u1")
    for name, marks, names in (("photo", "red,green,blue", ""), ("grey", "gray,undefined,undefined", ""),
                               ("four", "undefined,undefined,undefined,undefined", ""),  # the first band may be blue
                               ("reversed", "undefined,undefined,undefined", "Blue Green Red"), ("month", "gray", "")):
        bands = image(values[:marks.count(",") + 1])
        for number, text in enumerate(names.split()):
            bands.GetRasterBand(number + 1).SetDescription(text)
        gdal.Translate(f"{name}.tif", bands, options="-co PHOTOMETRIC=MINISBLACK -colorinterp " + marks)
    for words, marks in ((["Identity", "Raster=photo.tif"], "RGB"), (["Identity", "Raster=grey.tif"], "GUU"),
                         (["Identity", "Raster=four.tif"], "GUUU"),
                         (["Identity", "Raster=reversed.tif"], "GUU"),
                         (["CompositeBand", 'Rasters=["month.tif", "month.tif", "month.tif"]'], "GUU"),
                         (["ExtractBand", "Raster=photo.tif", "BandIDs=2 1 0"], "BGR"),
                         (["Convolution", "Raster=photo.tif", "Type=Sharpen"], "RGB"),
                         (["ColorspaceConversion", "Raster=photo.tif"], "GUU"),
                         (["ShadedRelief", "Raster=month.tif", "ColorRamp=Elevation"], "RGB")):
        render(words[0], "out.tif", *words[1:])
        found = bands_of("out.tif", lambda band: gdal.GetColorInterpretationName(band.GetColorInterpretation())[0])
        assert "".join(found) == marks, (words, found)


def heights_are_no_classes_in_any_format():
    heights = write("heights.tif", np.add.outer(np.arange(4), np.arange(5)).astype("f4"))
    expected, _ = render("Identity", "out.tif", f"Raster={heights}", "--size", "10", "8")
    for driver, name in (("PCIDSK", "heights.pix"), ("HFA", "heights.img"), ("ERS", "heights.ers")):
        gdal.Translate(name, heights, format=driver)
        out, _ = render("Identity", "out.tif", f"Raster={name}", "--size", "10", "8")
        assert (out == expected).all() and (out % 1).any(), name


def names_need_not_be_utf8():
    values = random.random((6, 8), "f4")
    folder = "M\xfcnchen \U0001F4C0".encode("utf8") + b" \xe9\xf0\x9f"
    os.mkdir(folder)
    os.rename(write("named.tif", values), folder + b"/h\xf6he.tif")
    assert run("Identity", b"Raster=" + folder + b"/h\xf6he.tif", "-o", folder + b"/\xe4.zfr") == (0, "")
    assert run(folder + b"/\xe4.zfr", "-o", folder + b"/\xfc.tif") == (0, "")
    os.rename(folder + b"/\xfc.tif", "out.tif")
    assert (gdal.Open("out.tif").ReadAsArray() == values).all()


def years_are_kept_as_band_names_but_not_band_numbers():
    for given, kept in (("2016", "2020", "2024"),) * 2, (("1", "2", "3"), ("",) * 3), (("0", "1", "2"), ("",) * 3):
        data = gdal.Open(write("years.tif", np.ones((3, 2, 2), "u1")), gdal.GA_Update)
        for band, name in enumerate(given, 1):
            data.GetRasterBand(band).SetDescription(name)
        data = None
        render("Identity", "named.tif", f"Raster={FOLDER}/years.tif")
        data = gdal.Open(f"{FOLDER}/named.tif")
        assert tuple(data.GetRasterBand(band).GetDescription() for band in (1, 2, 3)) == kept, given


def blocks_have_the_pixels_that_gdal_reads():
    # Wider than a block, and so high that GDAL returns a strip of bytes as single rows.
    values = (np.add.outer(np.arange(2100) * 7, np.arange(1100)) + np.arange(4)[:, None, None] * 50).astype("u1")
    source = image(values)
    one_tile = "-co BLOCKXSIZE=1100 -co BLOCKYSIZE=2100"
    for name, options in (("rows.tif", "-b 1 -b 2 -b 3 -co COMPRESS=LZW"),
                          ("bands.tif", "-b 1 -b 2 -ot Int16 -co COMPRESS=LZW -co INTERLEAVE=BAND -co BLOCKYSIZE=37"),
                          ("one.tif", "-b 1 -b 2 -ot Float32 -co COMPRESS=DEFLATE -co BLOCKYSIZE=2100"),
                          ("split.tif", "-b 1 -b 2 -co COMPRESS=DEFLATE -co INTERLEAVE=BAND -co BLOCKYSIZE=2100"),
                          ("cloud.tif", "-b 1 -of COG -co BLOCKSIZE=2560"), ("lossy.tif", "-b 1 -co COMPRESS=JPEG"),
                          ("alpha.png", ""), ("grey.png", "-b 1"), ("photo.jpg", "-b 1 -b 2 -b 3"), ("grey.jpg", "-b 1"),
                          ("tiles.jp2", "-b 1"), ("tile.jp2", f"-b 1 {one_tile}"), ("tile3.jp2", f"-b 1 -b 2 -b 3 {one_tile}"),
                          ("wide.jp2", f"-b 1 -ot UInt16 {one_tile} -co REVERSIBLE=YES -co QUALITY=100"),
                          ("grey.img", "-b 1 -co COMPRESSED=YES"), ("tile.pix", "-b 1 -co INTERLEAVING=TILED -co TILESIZE=2100"),
                          ("grey.nc", "-b 1 -co FORMAT=NC4 -co COMPRESS=DEFLATE"), ("grey.mrf", "-b 1 -co BLOCKSIZE=2560"),
                          ("grey.ntf", "-b 1 -co IC=C8"), ("grey.bil", "-b 1 -of EHdr"), ("grey.gif", "-b 1")):
        gdal.Translate(name, source, options=options)
        for threads, overviews in (("1", []), ("8", []), ("8", [2, 4])):
            if overviews: gdal.Open(name).BuildOverviews("AVERAGE", overviews)
            expected, shown = gdal.Open(name).ReadAsArray(), masks(name)[0] != 0
            out, valid = render("Identity", "out.tif", f"Raster={name}", "--threads", threads)
            assert (valid == shown).all() and ((out == expected) | ~valid).all(), (name, threads, overviews)
    out, _ = render("BandArithmetic", "out.tif", "Raster=rows.tif", "Method=UserDefined", "BandIndexes=B3 - B1", "--window", "1000",
                    "1900", "90", "150")
    assert (out == (values[2].astype(int) - values[0])[1900:2050, 1000:1090]).all()
    os.truncate("rows.tif", os.path.getsize("rows.tif") // 2)
    refuses("rows.tif", "Identity", "Raster=rows.tif", "-o", "never.tif")


def files_cut_short_are_refused():
    """GDAL returns zeros or old memory for pixels beyond the end of the file."""
    values = random.integers(1, 255, (2, 90, 80)).astype("u1")
    for form, name, cut, *options in (("PCIDSK", "band.pix", "band.pix", "INTERLEAVING=BAND"),
                                      ("PCIDSK", "pixel.pix", "pixel.pix", "INTERLEAVING=PIXEL"),
                                      ("PCIDSK", "file.pix", "file.002", "INTERLEAVING=FILE"),
                                      ("PCIDSK", "tiles.pix", "tiles.pix", "INTERLEAVING=TILED", "TILESIZE=50"),
                                      ("PCIDSK", "old.pix", "old.pix", "INTERLEAVING=TILED", "TILEVERSION=1"),
                                      ("ENVI", "plain.dat", "plain.dat"), ("ENVI", "turned.dat", "turned.dat",
                                                                            "INTERLEAVE=BIP")):
        gdal.Translate(name, image(values), format=form, creationOptions=options)
        assert (render("Identity", "out.tif", f"Raster={name}")[0] == values).all(), name
        os.truncate(cut, os.path.getsize(cut) - 600)
        refuses("cut short", "Identity", f"Raster={name}", "-o", "never.tif")
    for version in "12":  # tiles that were never written have only a part of their entry in the table
        gdal.GetDriverByName("PCIDSK").Create("blank.pix", 2000, 900, 2, gdal.GDT_Byte,
                                              ["INTERLEAVING=TILED", "TILESIZE=20", f"TILEVERSION={version}"])
        assert (render("Identity", "out.tif", "Raster=blank.pix")[0] == 0).all()


def codes_of_other_authorities_are_found():
    # 54009 is the Mollweide projection, which is not in EPSG. The box is 10 cells wide around the origin.
    path = write("world.tif", np.ones((20, 20), "u1"), placement=(-1, 0.1, 0, 1, 0, -0.1), epsg=4326)
    box = {"xmin": -50000, "ymin": -61000, "xmax": 50000, "ymax": 61000, "spatialReference": {"wkid": 54009}}
    _, valid = render("Clip", "out.tif", f"Raster={path}", f"ClippingGeometry={json.dumps(box)}")
    assert valid.sum() == 100


zeros_stay_valid()
rotated_images_get_the_grid_of_gdalwarp()
packed_values_keep_their_meaning()
alpha_stays_alpha()
images_without_georeferencing_stay_so()
files_that_cannot_be_read_correctly_are_refused()
inputs_are_not_replaced()
side_files_of_inputs_are_kept_and_old_masks_removed()
formats_do_not_round()
years_are_kept_as_band_names_but_not_band_numbers()
only_known_colours_are_marked()
heights_are_no_classes_in_any_format()
names_need_not_be_utf8()
blocks_have_the_pixels_that_gdal_reads()
codes_of_other_authorities_are_found()
files_cut_short_are_refused()
