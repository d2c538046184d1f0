"""Trends in the pixels of a cube."""
import subprocess

import numpy as np
from common import Row, data, data_path
from osgeo import gdal, osr


@data("gaps.nc")
def months_with_gaps(path):
    """The cube of 240 months with a tenth of its values missing."""
    import netCDF4

    random = np.random.default_rng(2)
    with netCDF4.Dataset(data_path("cube.nc")) as whole, netCDF4.Dataset(path, "w") as file:
        for name in ("time", "y", "x"):
            file.createDimension(name, len(whole[name]))
            coordinates = file.createVariable(name, "f8", (name,))
            coordinates.units = whole[name].units
            coordinates[:] = whole[name][:]
        cube = file.createVariable("rain", "f4", ("time", "y", "x"))
        for month in range(len(whole["time"])):
            values = whole["rain"][month]
            cube[month] = np.where(random.random(values.shape, dtype="f4") < 0.1, np.nan, values)


@data("chunks.nc")
def images(path):
    """300 images of 1024 x 1024 cells, each packed in eight chunks: 630 MB of numbers."""
    import netCDF4

    random = np.random.default_rng(3)
    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", np.arange(300) * 16, "days since 2000-01-01"),
                                   ("y", np.arange(1024)[::-1] * 10.0, "m"), ("x", np.arange(1024) * 10.0, "m")):
            file.createDimension(name, len(values))
            coordinates = file.createVariable(name, "f8", (name,))
            coordinates.units = unit
            coordinates[:] = values
        green = file.createVariable("green", "i2", ("time", "y", "x"), zlib=True, chunksizes=(1, 256, 512))
        for time in range(300):
            green[time] = random.integers(time, time + 200, (1024, 1024), "i2")


SCENES = 400
SIDE = 1000  # cells of a scene


def scenes():
    random = np.random.default_rng(4)
    return (random.integers(1, 10000, (SIDE, SIDE), "i2") for _ in range(SCENES))


def write_images(folder, options):
    """Writes a file for each scene, named after its date."""
    folder.mkdir()
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(32633)
    first = np.datetime64("2000-01-01")
    for number, values in enumerate(scenes()):
        name = str(folder / f"{first + 16 * number}.tif")
        file = gdal.GetDriverByName("GTiff").Create(name, SIDE, SIDE, 1, gdal.GDT_Int16, options)
        file.SetGeoTransform([500000, 10, 0, 5000000, 0, -10])
        file.SetSpatialRef(reference)
        file.WriteArray(values)
        file = None


def write_index(path, folder):
    """An index of images with their dates, made like in docs/cubes.md."""
    names = sorted(f"{folder.name}/{file.name}" for file in folder.iterdir())
    files = path.with_name("files.gpkg")
    subprocess.run(["gdaltindex", "-f", "GPKG", files, *names], cwd=folder.parent, check=True, capture_output=True)
    query = f"SELECT *, CAST(SUBSTR(location, {len(folder.name) + 2}, 10) AS date) AS StdTime FROM files"
    subprocess.run(["ogr2ogr", path, files, "-dialect", "OGRSQL", "-sql", query], check=True)
    files.unlink()


@data("scenes")
def dated_images(path):
    write_images(path, ["TILED=YES"])


@data("scenes.gpkg")
def dates_of_images(path):
    write_index(path, data_path("scenes"))


@data("packed")
def compressed_images(path):
    write_images(path, ["TILED=YES", "COMPRESS=DEFLATE"])


@data("packed.gpkg")
def dates_of_compressed_images(path):
    write_index(path, data_path("packed"))


def write_cube(path, **options):
    import netCDF4

    with netCDF4.Dataset(path, "w") as file:
        for name, values, unit in (("time", np.arange(SCENES) * 16, "days since 2000-01-01"),
                                   ("y", 4999995 - np.arange(SIDE) * 10.0, "m"),
                                   ("x", 500005 + np.arange(SIDE) * 10.0, "m")):
            file.createDimension(name, len(values))
            coordinates = file.createVariable(name, "f8", (name,))
            coordinates.units = unit
            coordinates[:] = values
        cube = file.createVariable("scenes", "i2", ("time", "y", "x"), **options)
        for number, values in enumerate(scenes()):
            cube[number] = values


@data("scenes.nc")
def same_images_in_one_file(path):
    write_cube(path)


@data("packed.nc")
def compressed_images_in_one_file(path):
    write_cube(path, zlib=True, chunksizes=(1, 256, 256))


LSTSQ = """import netCDF4, numpy, sys
cube = netCDF4.Dataset(sys.argv[1])
cube.set_auto_mask(False)
times = cube["time"][:]
terms = numpy.stack([times, numpy.ones_like(times)], axis=1)
numpy.linalg.lstsq(terms, cube["rain"][:].reshape(len(times), -1), rcond=None)[0].tofile(sys.argv[2])"""

SEN = """import netCDF4, numpy, scipy.stats, sys
cube = netCDF4.Dataset(sys.argv[1])["rain"][:, :60, :60].reshape(240, -1)
numpy.array([scipy.stats.theilslopes(series)[0] for series in cube.T]).tofile(sys.argv[2])"""

rows = [
    Row(
        "Linear trend of 240 slices | netCDF4 and one lstsq of numpy",
        "render TrendAnalysis Raster=$DATA/cube.nc -o $OUT",
        f"/usr/bin/python3 -c '{LSTSQ}' $DATA/cube.nc $OUT",
        max_cpu_ratio=1,
        max_memory_ratio=0.2,
    ),
    Row(
        "Linear trend with a tenth of the values missing | the same without gaps",
        "render TrendAnalysis Raster=$DATA/gaps.nc -o $OUT",
        f"/usr/bin/python3 -c '{LSTSQ}' $DATA/cube.nc $OUT",
        max_cpu_ratio=3,
        max_memory_ratio=0.2,
    ),
    Row(
        "Mann-Kendall test and Sen's slope of 3600 pixels | theilslopes of scipy, pixel by pixel",
        "render TrendAnalysis Raster=$DATA/cube.nc RegressionType=MannKendall --window 0 0 60 60 -o $OUT",
        f"/usr/bin/python3 -c '{SEN}' $DATA/cube.nc $OUT",
        max_cpu_ratio=0.05,
    ),
    Row(
        "Trend of 300 slices in large chunks, on four threads | on one",
        "render TrendAnalysis Raster=$DATA/chunks.nc --threads 4 -o $OUT",
        "render TrendAnalysis Raster=$DATA/chunks.nc --threads 1 -o $OUT",
        max_wall_ratio=0.35,
    ),
    Row(
        "Linear trend of 400 dated images | of one netCDF file with the same",
        "render RasterCollection RasterCollection=$DATA/scenes.gpkg Dimensions=StdTime -o $OUT.zfr && "
        "render TrendAnalysis Raster=$OUT.zfr -o $OUT",
        "render TrendAnalysis Raster=$DATA/scenes.nc -o $OUT",
        max_wall_ratio=1.5,
        max_memory_ratio=4,
    ),
    Row(
        "Linear trend of 400 compressed dated images | of one netCDF file with the same",
        "render RasterCollection RasterCollection=$DATA/packed.gpkg Dimensions=StdTime -o $OUT.zfr && "
        "render TrendAnalysis Raster=$OUT.zfr -o $OUT",
        "render TrendAnalysis Raster=$DATA/packed.nc -o $OUT",
        max_cpu_ratio=1.5,
        max_memory_ratio=1.5,
    ),
    Row(
        "Which of 400 compressed images is highest | which slice of one netCDF file with the same",
        'render ArgStatistics "Rasters=$DATA/packed/*.tif" ArgStatisticsType=ArgMax -o $OUT',
        "render ArgStatistics Rasters=$DATA/packed.nc ArgStatisticsType=ArgMax -o $OUT",
        max_cpu_ratio=1.5,
        max_memory_ratio=1.5,
    ),
]
