#!/usr/bin/env bash
# Renders a few functions over the example data. Look at the pictures in examples/out.
set -euo pipefail
render=$(realpath "$1")
cd "$(dirname "$0")"
mkdir -p out
/usr/bin/python3 make-data.py out
"$render" Hillshade DEM=out/elevation.tif -o out/hillshade.png
echo "examples/out/hillshade.png: valleys around a lake, with the light in the northwest."
"$render" shaded-relief.json Height=out/elevation.tif -o out/shaded-relief.png
echo "examples/out/shaded-relief.png: the same valleys in colour, by the ramp in shaded-relief.json."
"$render" Arithmetic Raster=out/elevation.tif Raster2=330 Operation=Difference -o out/above-lake.png
echo "examples/out/above-lake.png: the height above the lake, computed by the library."
"$render" Contour DEM=out/elevation.tif ContourInterval=50 -o out/contours.png
echo "examples/out/contours.png: contour lines every 50 m."
"$render" BandArithmetic Raster=out/image.tif BandIndexes="4 3" -o out/vegetation.png
echo "examples/out/vegetation.png: the vegetation index of the near-infrared and the red band."
"$render" shaded-vegetation.json Height=out/elevation.tif Image=out/image.tif -o out/shaded-vegetation.png
echo "examples/out/shaded-vegetation.png: both in one picture, by the template beside this script."
/usr/bin/python3 train_classifier.py out/image.tif out/land-cover.geojson out/land-cover.json
"$render" Classify Raster=out/image.tif ClassifierDefinitionFile=out/land-cover.json -o out/land-cover.png
echo "examples/out/land-cover.png: water, forest, meadows and rock, learnt from 48 squares by OpenCV's random trees."
"$render" ExtractBand Raster=out/image.tif BandNames=Red,Green,Blue --size 125 125 -o out/coarse.tif
"$render" BandArithmetic Raster=out/image.tif Method=UserDefined BandIndexes="(B1 + B2 + B3) / 3" -o out/pan.tif
"$render" Pansharpening MSImage=out/coarse.tif PanImage=out/pan.tif PansharpeningType=Ratio -o out/sharpened.png
echo "examples/out/sharpened.png: colours in cells of 240 m, with the detail of a panchromatic band of 30 m."
rm -f out/scenes.gpkg
gdaltindex out/scenes.gpkg out/scene-*.tif >/dev/null
"$render" Mosaic Catalog=out/scenes.gpkg -o out/scenes.png
echo "examples/out/scenes.png: six overlapping scenes, each with its own light, by the index that gdaltindex made."
"$render" Mosaic Catalog=out/scenes.gpkg MosaicOperator=Blend BlendWidth=240 -o out/mosaic.png
echo "examples/out/mosaic.png: the same scenes, blended where they overlap."
"$render" TrendAnalysis Raster=out/greenness.nc RMSE=false -o out/trend.nc
"$render" TrendToRGB Raster=out/trend.nc -o out/trend.png
echo "examples/out/trend.png: ten years of vegetation; it has grown where the picture is red, and gone where it is blue."
"$render" TrendAnalysis Raster=out/greenness.nc RegressionType=Harmonic CycleLength=1 CycleUnit=years -o out/seasons.nc
"$render" TrendToRGB Raster=out/seasons.nc ModelType=Harmonic -o out/seasons.png
echo "examples/out/seasons.png: the colour tells when the year is greenest, its strength how much the seasons differ."
/usr/bin/python3 make-radar-pair.py out/radar
"$render" interferogram.json Before=out/radar/before.SAFE After=out/radar/after.SAFE First=1 Last=3 \
    Height=out/radar/heights.tif -o out/sinking.tif
"$render" Stretch Raster=out/sinking.tif StretchType=MinimumMaximum EstimateStatsHistogram=true --type U8 \
    -o out/fringes.tif
"$render" Colormap Raster=out/fringes.tif ColorRamp=Spectrum -o out/fringes.png
echo "examples/out/fringes.png: how far the ground sank between two radar images: 28 mm from blue to the next blue."
