"""The materials that a pixel consists of."""
import json

import numpy as np
from common import Row, data


def spectra(materials, bands):
    return np.random.default_rng(1).uniform(200, 4000, (materials, bands)).round()


def write_mixtures(path, side, known):
    """Random mixtures of the spectra, with noise."""
    from osgeo import gdal

    random = np.random.default_rng(2)
    file = gdal.GetDriverByName("GTiff").Create(str(path), side, side, len(known[0]), gdal.GDT_UInt16, ["TILED=YES"])
    parts = random.dirichlet(np.full(len(known), min(1, 6 / len(known))), side * side)
    for band, values in enumerate(known.T):
        pixels = parts @ values + random.normal(0, 50, side * side)
        file.GetRasterBand(band + 1).WriteArray(pixels.clip(0).round().reshape(side, side).astype("u2"))


def write_materials(path, known):
    endmembers = [dict(Name=f"Material {i}", SpectralProfile=list(each)) for i, each in enumerate(known)]
    with open(path, "w") as file:
        json.dump(dict(ToviEndmemberDefinitionFile=1, NumberOfEndmembers=len(known), NumberOfBands=len(known[0]),
                       Endmembers=endmembers), file)


data("mixtures.tif")(lambda path: write_mixtures(path, 1000, spectra(6, 100)))
data("materials.json")(lambda path: write_materials(path, spectra(6, 100)))
data("many-mixtures.tif")(lambda path: write_mixtures(path, 100, spectra(285, 285)))
data("many-materials.json")(lambda path: write_materials(path, spectra(285, 285)))

# One pixel in twenty.
NNLS = """import json, numpy, sys
from osgeo import gdal
from scipy.optimize import nnls
matrix = numpy.array([each["SpectralProfile"] for each in json.load(open(sys.argv[2]))["Endmembers"]]).T
pixels = gdal.Open(sys.argv[1]).ReadAsArray(0, 0, 1000, 50).reshape(100, -1).T.astype("f8")
numpy.array([nnls(matrix, pixel)[0] for pixel in pixels]).tofile(sys.argv[3])"""

MANY = (
    "render SpectralUnmixing Raster=$DATA/many-mixtures.tif SpectralProfileFile=$DATA/many-materials.json "
    "-o $OUT NonNegative=true"
)

rows = [
    Row(
        "Non-negative unmixing | scipy's nnls for one pixel in twenty",
        "render SpectralUnmixing Raster=$DATA/mixtures.tif SpectralProfileFile=$DATA/materials.json NonNegative=true "
        "-o $OUT",
        f"OPENBLAS_NUM_THREADS=1 /usr/bin/python3 -c '{NNLS}' $DATA/mixtures.tif $DATA/materials.json $OUT",
        max_cpu_ratio=1,
    ),
    Row(
        "Fractions of 285 materials that sum to 1 | without the sum",
        f"{MANY} SumToOne=true",
        MANY,
        max_cpu_ratio=3,
    ),
]
