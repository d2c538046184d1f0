#!/usr/bin/env bash
# Renders a picture for each family of functions into examples/out.
set -euo pipefail
export PATH="$(dirname "$(realpath "$1")"):$PATH"
cd "$(dirname "$0")"
mkdir -p out

show() {  # SENTENCE FUNCTION [NAME=VALUE …] -o PICTURE
    render "${@:2}" > /dev/null
    echo "examples/out/${*: -1}: $1"
}

# Radar takes longest, so it runs in parallel with the others.
{
    /usr/bin/python3 make-radar-pair.py out/radar
    cd out
    # First and Last select bursts, the strips of an image.
    render ../interferogram.json Before=radar/before.SAFE After=radar/after.SAFE First=1 Last=3 \
        Height=radar/heights.tif AboveSea=false -o phase.tif
    show "how far the ground sank between two radar images: 28 mm from blue to the next blue." \
        Colormap Raster=phase.tif ColorRamp=Spectrum -o fringes.png
} &

/usr/bin/python3 make-data.py out
/usr/bin/python3 train_classifier.py out/image.tif out/land-cover.geojson out/land-cover.json
cd out
rm -f scenes.gpkg
gdaltindex scenes.gpkg scene-*.tif > /dev/null

show "valleys around a lake, in colours by height and with light from the northwest." \
    ../shaded-relief.json Height=elevation.tif -o relief.png
show "heights in grey, and slopes steeper than 30 degrees in white." \
    RasterCalculator Rasters=elevation.tif InputNames=H Expression="con(slope(H, 1) > 30, 255, H / 10)" -o steep.png
show "the vegetation index of the near-infrared and the red band." \
    BandArithmetic Raster=image.tif Method=NDVI BandIndexes="4 3" -o vegetation.png
show "vegetation times light, by a template of three functions." \
    ../shaded-vegetation.json Height=elevation.tif Image=image.tif -o shaded-vegetation.png
show "water, forest, meadows and rock, learnt from 48 squares." \
    Classify Raster=image.tif ClassifierDefinitionFile=land-cover.json -o land-cover.png
show "land cover in 1990 and 2020; what changed has a colour between those of its two kinds." \
    ComputeChange Raster=cover-1990.tif Raster2=cover-2020.tif Method=ClassTransition KeepMethod=All -o change.png
show "colours in cells of 240 m, with the detail of a grey image in cells of 30 m." \
    Pansharpening MSImage=coarse.tif PanImage=fine.tif PansharpeningType=Ratio -o sharpened.png
show "six scenes, each with its own light, blended where they overlap." \
    Mosaic Catalog=scenes.gpkg MosaicOperator=Blend BlendWidth=240 -o mosaic.png
show "a scene with more contrast." \
    Stretch Raster=scene-5.tif StretchType=PercentClip -o contrast.png
show "an image whose haze is gone." \
    RemoveHaze Raster=hazy.tif WindowSize=1000 -o clear.png
show "segments of a scene: neighbours of like colour." \
    SegmentMeanShift Raster=scene-2.tif SpectralRadius=4 -o segments.png
show "how much of each pixel is rock (red), plants (green) and water (blue)." \
    SpectralUnmixing Raster=image.tif TrainingFeature=materials.geojson NonNegative=true SumToOne=true -o parts.png
show "the hazy image on a map of the Arctic, where north is elsewhere." \
    Reproject Raster=hazy.tif SpatialReference=EPSG:3413 --resampling Bilinear -o arctic.png
show "the temperature between 150 weather stations." \
    InterpolateIrregularData PointFeatureClass=stations.csv ValueField=temperature \
    InterpolationMethod=NaturalNeighbor -o temperature.png
show "in how many months of ten years the land was green." \
    ArgStatistics Rasters=greenness.nc Dimension=StdTime ArgStatisticsType=RangeCount MinValue=0.25 MaxValue=1 \
    -o green-months.png
show "how green the land was on 1 May 2014, from the images before and after that day." \
    InterpolateRasterByDimension Raster=greenness.nc \
    DimensionDefinition='[{"dimension": "StdTime", "values": ["2014-05-01"]}]' -o may.png
render TrendAnalysis Raster=greenness.nc RegressionType=Harmonic CycleLength=1 CycleUnit=years -o seasons.nc
show "the colour tells when the year is greenest, its strength how much the seasons differ." \
    TrendToRGB Raster=seasons.nc ModelType=Harmonic -o seasons.png
wait $!
