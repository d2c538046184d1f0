import json

from common import Row, data

LOWEST, HIGHEST = 370, 1230  # of a.tif


def function(name, **arguments):
    return {"rasterFunction": name, "rasterFunctionArguments": arguments}


@data("colour-relief.json")
def colour_relief(path):
    """Both programs are given the range of heights, so that neither reads the input twice."""
    # Type 5 stretches from the minimum to the maximum.
    grey = function("Stretch", Raster="$Input", StretchType=5, Statistics=[{"min": LOWEST, "max": HIGHEST}])
    classes = function("Colormap", Raster=grey, ColorRamp="Spectrum")
    path.write_text(json.dumps(function("ColormapToRGB", Raster=classes)))


@data("spectrum.txt")
def spectrum(path):
    colours = ["0 0 255", "0 255 255", "0 255 0", "255 255 0", "255 0 0"]
    path.write_text("".join(f"{LOWEST + i * (HIGHEST - LOWEST) / 4} {colour}\n" for i, colour in enumerate(colours)))


COLOUR_RELIEF = "gdaldem color-relief -q -co TILED=YES $DATA/a.tif $DATA/spectrum.txt $OUT"

rows = [
    Row(
        "Stretch, colormap and RGB | gdaldem color-relief",
        "render $DATA/colour-relief.json Input=$DATA/a.tif -o $OUT",
        COLOUR_RELIEF,
        max_cpu_ratio=1 / 3,
    ),
    Row(
        "ShadedRelief | gdaldem hillshade and color-relief, not yet blended",
        "render ShadedRelief Raster=$DATA/a.tif ColorRamp=Spectrum -o $OUT",
        f"gdaldem hillshade -q $DATA/a.tif $OUT && {COLOUR_RELIEF}",
    ),
]
