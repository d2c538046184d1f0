"""Physical quantities from the numbers of images."""
from common import Row

rows = [
    Row(
        "Reflectance | Identity",
        "render Reflectance Raster=$DATA/image.tif SunElevation=50 'ReflectanceGainValues=2e-5 2e-5' "
        "'ReflectanceBiasValues=-0.1 -0.1' -o $OUT",
        "render Identity Raster=$DATA/image.tif -o $OUT",
        target=1.2,
    ),
]
