#!/usr/bin/env bash
# Renders a few functions over the example data. Look at the pictures in examples/out.
set -euo pipefail
render=$(realpath "$1")
cd "$(dirname "$0")"
mkdir -p out
/usr/bin/python3 make-data.py out
"$render" Arithmetic Raster=out/elevation.tif Raster2=330 Operation=Difference -o out/above-lake.png
echo "examples/out/above-lake.png: the height above the lake, computed by the library."
"$render" BandArithmetic Raster=out/image.tif BandIndexes="4 3" -o out/vegetation.png
echo "examples/out/vegetation.png: the vegetation index of the near-infrared and the red band."
