from common import Row

rows = [
    Row(
        "ComputeChange, the difference | Arithmetic",
        "render ComputeChange Raster=$DATA/a.tif Raster2=$DATA/b.tif -o $OUT",
        "render Arithmetic Raster=$DATA/b.tif Raster2=$DATA/a.tif Operation=Difference -o $OUT",
        target=1.2,
    ),
]
