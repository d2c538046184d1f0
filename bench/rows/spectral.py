"""Which materials a pixel is made of."""
import json

import numpy as np
from common import Row, data

MATERIALS, BANDS, SIDE = 6, 100, 1000


def spectra():
    return np.random.default_rng(1).uniform(200, 4000, (MATERIALS, BANDS)).round()


@data("mixtures.tif")
def mixtures(path):
    """Random parts of six spectra, and noise."""
    from osgeo import gdal

    random = np.random.default_rng(2)
    file = gdal.GetDriverByName("GTiff").Create(str(path), SIDE, SIDE, BANDS, gdal.GDT_UInt16, ["TILED=YES"])
    parts = random.dirichlet(np.ones(MATERIALS), SIDE * SIDE)
    for band, values in enumerate(spectra().T):
        pixels = parts @ values + random.normal(0, 50, SIDE * SIDE)
        file.GetRasterBand(band + 1).WriteArray(pixels.clip(0).round().reshape(SIDE, SIDE).astype("u2"))


@data("materials.json")
def materials(path):
    endmembers = [dict(Name=f"Material {i}", SpectralProfile=list(each)) for i, each in enumerate(spectra())]
    with open(path, "w") as file:
        json.dump(dict(ToviEndmemberDefinitionFile=1, NumberOfEndmembers=MATERIALS, NumberOfBands=BANDS,
                       Endmembers=endmembers), file)


# One pixel in twenty.
NNLS = """import json, numpy, sys
from osgeo import gdal
from scipy.optimize import nnls
matrix = numpy.array([each["SpectralProfile"] for each in json.load(open(sys.argv[2]))["Endmembers"]]).T
pixels = gdal.Open(sys.argv[1]).ReadAsArray(0, 0, 1000, 50).reshape(100, -1).T.astype("f8")
numpy.array([nnls(matrix, pixel)[0] for pixel in pixels]).tofile(sys.argv[3])"""

rows = [
    Row(
        "Non-negative unmixing | scipy's nnls for one pixel in twenty",
        "render SpectralUnmixing Raster=$DATA/mixtures.tif SpectralProfileFile=$DATA/materials.json NonNegative=true "
        "-o $OUT",
        f"OPENBLAS_NUM_THREADS=1 /usr/bin/python3 -c '{NNLS}' $DATA/mixtures.tif $DATA/materials.json $OUT",
        target=1,
    ),
]
