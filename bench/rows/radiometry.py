"""Physical quantities from image values."""
from common import Row

rows = [
    Row(
        "Reflectance | Identity",
        "render Reflectance Raster=$DATA/image.tif SunElevation=50 'ReflectanceGainValues=2e-5 2e-5' "
        "'ReflectanceBiasValues=-0.1 -0.1' -o $OUT",
        "render Identity Raster=$DATA/image.tif -o $OUT",
        max_cpu_ratio=1.2,
    ),
    Row(
        "RemoveHaze, tiles of 1000 pixels | of 100",
        "render RemoveHaze Raster=$DATA/fields4000.tif -o $OUT",
        "render RemoveHaze Raster=$DATA/fields4000.tif WindowSize=100 -o $OUT",
        max_cpu_ratio=1.2,
        max_memory_ratio=1.2,
    ),
    Row(
        "RemoveHaze, 3000 pixels around each | 30 pixels",
        "render RemoveHaze Raster=$DATA/fields4000.tif Method=HazeLayer WindowSize=3000 -o $OUT",
        "render RemoveHaze Raster=$DATA/fields4000.tif Method=HazeLayer WindowSize=30 -o $OUT",
        max_memory_ratio=2.5,
    ),
]
