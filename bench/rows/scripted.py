from common import COPY, Row, data


@data("add_one.py")
def module(path):
    path.write_text(
        """
class AddOne:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster", "Required": True}]

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        for values, out in zip(inputs["Raster"].pixels, output.pixels):
            out[:] = values + 1
"""
    )


PYTHON = "render PythonAdapter PythonModule=$DATA/add_one.py ClassName=AddOne --trust $DATA"
CACHE = "render RasterCache CacheLocation=$DATA Raster=$DATA/a.tif -o $OUT"

rows = [
    Row(
        "A Python class that adds 1 | Arithmetic",
        f"{PYTHON} Raster=$DATA/a.tif -o $OUT",
        "render Arithmetic Raster=$DATA/a.tif Raster2=1 -o $OUT",
        max_cpu_ratio=2,
    ),
    Row("Reading a complete raster cache | copying", CACHE, COPY),
]
