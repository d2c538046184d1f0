#!/usr/bin/env bash
# Renders a few functions over the example data. Look at the pictures in examples/out.
set -euo pipefail
render=$(realpath "$1")
cd "$(dirname "$0")"
mkdir -p out
/usr/bin/python3 make-data.py out
"$render" Hillshade DEM=out/elevation.tif -o out/hillshade.png
"$render" Arithmetic Raster=out/elevation.tif Raster2=330 Operation=Difference -o out/above-lake.png
echo "examples/out/hillshade.png: valleys around a lake, in the light of the northwest."
echo "examples/out/above-lake.png: their height above the lake."
