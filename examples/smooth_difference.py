"""The difference between each cell and the mean of its neighbourhood.

    render PythonAdapter PythonModule=examples/smooth_difference.py ClassName=SmoothDifference \\
        Raster=elevation.tif Radius=3 --trust examples -o difference.tif
"""
import numpy as np


class SmoothDifference:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster", "Required": True},
                {"Name": "Radius", "DataType": "Numeric", "Value": 1}]

    def configuration(self, arguments):
        # The mean needs this number of additional cells on each side of a block.
        return {"Padding": int(arguments.get("Radius", 1))}

    def update_raster_info(self, arguments, inputs, output):
        output["pixel_type"] = "float32"

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        border = configuration["Padding"]
        block = inputs["Raster"]
        size = 2 * border + 1
        for values, valid, out in zip(block.pixels, block.masks, output.pixels):
            values = np.where(valid, values, 0).astype("float64")
            windows = np.lib.stride_tricks.sliding_window_view
            total = windows(values, (size, size)).sum(axis=(2, 3))
            count = windows(valid, (size, size)).sum(axis=(2, 3), dtype="int64")
            out[:] = values[border:values.shape[0] - border, border:values.shape[1] - border] \
                - total / np.maximum(count, 1)
