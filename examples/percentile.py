"""A percentile of the valid values in several rasters, like the slices of a year. 50 is the median."""
import numpy as np


class Percentile:
    def parameter_info(self):
        return [{"Name": "Rasters", "DataType": "Rasters"}, {"Name": "Percent", "DataType": "Numeric", "Value": 50}]

    def configuration(self, arguments):
        return {"Percent": arguments["Percent"]}

    def update_raster_info(self, arguments, inputs, output):
        output["pixel_type"] = "float32"

    def update_pixels(self, inputs, top_left, properties, configuration, output):
        for band, out in enumerate(output.pixels):
            # The same as numpy.nanpercentile, which is slow. Sorting moves NaN to the end.
            valid = [np.where(raster.masks[band], raster.pixels[band], np.nan) for raster in inputs["Rasters"]]
            values = np.sort(valid, axis=0)
            place = np.maximum((~np.isnan(values)).sum(0) - 1, 0) * configuration["Percent"] / 100
            low, high = (np.take_along_axis(values, end(place).astype(int)[None], 0)[0] for end in (np.floor, np.ceil))
            out[:] = low + (high - low) * (place % 1)
            output.masks[band] = ~np.isnan(out)
