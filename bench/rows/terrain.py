from common import SIZE, TRANSLATE, Row, data, data_path


@data("sharpened.vrt")
def sharpened(path):
    path.write_text(
        f'<VRTDataset rasterXSize="{SIZE}" rasterYSize="{SIZE}"><VRTRasterBand dataType="Float32" band="1">'
        f"<KernelFilteredSource><SourceFilename>{data_path('a.tif')}</SourceFilename>"
        "<Kernel><Size>3</Size><Coefs>0 -1 0 -1 5 -1 0 -1 0</Coefs></Kernel>"
        "</KernelFilteredSource></VRTRasterBand></VRTDataset>"
    )


HILLSHADE = "render Hillshade DEM=$DATA/a.tif -o $OUT"

rows = [
    Row("Hillshade | gdaldem", HILLSHADE, "gdaldem hillshade -q $DATA/a.tif $OUT"),
    Row("Hillshade, six lights | one", f"{HILLSHADE} HillshadeType=1", HILLSHADE),
    Row("Slope | gdaldem", "render Slope DEM=$DATA/a.tif -o $OUT", "gdaldem slope -q $DATA/a.tif $OUT"),
    Row(
        "Convolution | a kernel of gdal_translate",
        "render Convolution Raster=$DATA/a.tif -o $OUT",
        f"{TRANSLATE} $DATA/sharpened.vrt $OUT",
    ),
    Row(
        "Contour lines | gdal_contour",
        "render Contour DEM=$DATA/a.tif -o $OUT",
        "gdal_contour -q -i 100 -f GPKG $DATA/a.tif $OUT 2> /dev/null",
    ),
]
