// Names and texts that functions, readers of file metadata and stored documents share. All are compared ignoring case.
#pragma once

namespace tovi {

// key properties of a raster
inline constexpr const char16_t* c_name_ABPP = u"ABPP";  // actual bits per pixel
inline constexpr const char16_t* c_name_AcquisitionDate = u"AcquisitionDate";
inline constexpr const char16_t* c_name_BandProperties = u"BandProperties";  // a list with a property set for each band
// The number that is stored for a reflectance of 1 at the bottom of the atmosphere (BOA).
inline constexpr const char16_t* c_name_BOA_Quantification_Value = u"BOA_Quantification_Value";
inline constexpr const char16_t* c_name_ChangeAnalysisParameters = u"ChangeAnalysisParameters";
inline constexpr const char16_t* c_name_CloudCover = u"CloudCover";
// The part of a product, like "MS" (multispectral) or a swath.
inline constexpr const char16_t* c_name_DatasetTag = u"DatasetTag";
inline constexpr const char16_t* c_name_DataType = u"DataType";
inline constexpr const char16_t* c_name_Footprint = u"Footprint";
// Cell sizes that hosts state, in map units. Reprojection converts them.
inline constexpr const char16_t* c_name_HighCellSize = u"HighCellSize";
inline constexpr const char16_t* c_name_LowCellSize = u"LowCellSize";
inline constexpr const char16_t* c_name_MaxCellSize = u"MaxCellSize";
inline constexpr const char16_t* c_name_MinCellSize = u"MinCellSize";
inline constexpr const char16_t* c_name_InfraredBandID = u"InfraredBandID";
inline constexpr const char16_t* c_name_VisibleBandID = u"VisibleBandID";
inline constexpr const char16_t* c_name_Memoization = u"Memoization";  // 0: hosts do not cache the output
inline constexpr const char16_t* c_name_OffNadir = u"OffNadir";
inline constexpr const char16_t* c_name_ParentRasterType = u"ParentRasterType";
// The name of the template that created the dataset.
inline constexpr const char16_t* c_name_ParentTemplate = u"ParentTemplate";
inline constexpr const char16_t* c_name_ProcessingHistory = u"ProcessingHistory";
// 0: the overviews are computed by reads, not stored.
inline constexpr const char16_t* c_name_RealPyramidLevel = u"RealPyramidLevel";
inline constexpr const char16_t* c_name_SARDataType = u"SARDataType";
inline constexpr const char16_t* c_name_Segmented = u"Segmented";  // whether each pixel has the colour of its segment
inline constexpr const char16_t* c_name_SensorName = u"SensorName";
inline constexpr const char16_t* c_name_SensorAzimuth = u"SensorAzimuth";
inline constexpr const char16_t* c_name_SensorElevation = u"SensorElevation";
inline constexpr const char16_t* c_name_SunDistance = u"SunDistance";
inline constexpr const char16_t* c_name_SunElevation = u"SunElevation";
inline constexpr const char16_t* c_name_TrendParameters = u"TrendParameters";
inline constexpr const char16_t* c_name_Unit = u"Unit";

// key properties of a band
inline constexpr const char16_t* c_name_BandName = u"BandName";
inline constexpr const char16_t* c_name_BOA_Add_Offset = u"BOA_Add_Offset";
inline constexpr const char16_t* c_name_IsBadBand = u"IsBadBand";
inline constexpr const char16_t* c_name_ProductBand = u"ProductBand";  // the name of the band in its product, like "B4"
inline constexpr const char16_t* c_name_RadianceGain = u"RadianceGain";
inline constexpr const char16_t* c_name_RadianceBias = u"RadianceBias";
inline constexpr const char16_t* c_name_ReflectanceGain = u"ReflectanceGain";
inline constexpr const char16_t* c_name_ReflectanceBias = u"ReflectanceBias";
inline constexpr const char16_t* c_name_SolarIrradiance = u"SolarIrradiance";
inline constexpr const char16_t* c_name_SourceBandIndex = u"SourceBandIndex";
inline constexpr const char16_t* c_name_ThermalConstant_K1 = u"ThermalConstant_K1";
inline constexpr const char16_t* c_name_ThermalConstant_K2 = u"ThermalConstant_K2";
// Wavelengths are in nanometres.
inline constexpr const char16_t* c_name_Wavelength = u"Wavelength";
inline constexpr const char16_t* c_name_WavelengthMin = u"WavelengthMin";
inline constexpr const char16_t* c_name_WavelengthMax = u"WavelengthMax";

// multidimensional
inline constexpr const char16_t* c_name_StdTime = u"StdTime";
inline constexpr const char16_t* c_name_Variable = u"Variable";
// Also the key property with the whole dataset's attributes.
inline constexpr const char16_t* c_name_AllVariables = u"*";
inline constexpr const char16_t* c_name_MdInfo_Dimension_Alias = u"Alias";
inline constexpr const char16_t* c_name_MdInfo_Dimension_Unit = u"Unit";
inline constexpr const char16_t* c_name_MdInfo_Dimension_HasRanges = u"HasRanges";
inline constexpr const char16_t* c_name_MdInfo_Dimension_Recurring = u"Recurring";
inline constexpr const char16_t* c_name_MdInfo_Variable_Unit = u"Unit";
inline constexpr const char16_t* c_name_MdInfo_MatchVariable = u"MatchVariable";
inline constexpr const char16_t* c_name_MdInfo_UnionDimension = u"UnionDimension";
inline constexpr const char16_t* c_name_MdInfo_RenameVariableMap = u"RenameVariableMap";
inline constexpr const char16_t* c_name_MdInfo_RenameDimensionMap = u"RenameDimensionMap";

// arguments and settings
inline constexpr const char16_t* c_name_BlockUntrustedModules = u"BlockUntrustedModules";

// Python functions (PAF: PythonAdapterFunction); examples/python-classes.md describes these settings
inline constexpr const char16_t* c_name_PAF_Resampling = u"Resampling";
inline constexpr const char16_t* c_name_PAF_InheritProperties = u"InheritProperties";
inline constexpr const char16_t* c_name_PAF_InvalidateProperties = u"InvalidateProperties";
inline constexpr const char16_t* c_name_PAF_ResamplingType = u"ResamplingType";
inline constexpr const char16_t* c_name_PAF_ExtractBands = u"ExtractBands";
inline constexpr const char16_t* c_name_PAF_Parameter_Name = u"Name";
inline constexpr const char16_t* c_name_PAF_Parameter_DataType = u"DataType";
inline constexpr const char16_t* c_name_PAF_Parameter_Value = u"Value";
inline constexpr const char16_t* c_name_PAF_Parameter_Required = u"Required";
inline constexpr const char16_t* c_value_PAF_Parameter_DataType_Raster = u"Raster";
inline constexpr const char16_t* c_value_PAF_Parameter_DataType_Rasters = u"Rasters";
inline constexpr const char16_t* c_value_PAF_Parameter_DataType_Numeric = u"Numeric";
inline constexpr const char16_t* c_value_PAF_Parameter_DataType_Boolean = u"Boolean";
inline constexpr const char16_t* c_value_PAF_HomePrefix = u"$modules/";

// data types
inline constexpr const char16_t* c_value_Generic = u"Generic";
inline constexpr const char16_t* c_value_Thematic = u"Thematic";
inline constexpr const char16_t* c_value_Scientific = u"Scientific";
inline constexpr const char16_t* c_value_Processed = u"Processed";
inline constexpr const char16_t* c_value_Vector_UV = u"Vector_UV";
inline constexpr const char16_t* c_value_Vector_MagDir = u"Vector_MagDir";
inline constexpr const char16_t* c_value_Vector_U = u"Vector_U";
inline constexpr const char16_t* c_value_Vector_V = u"Vector_V";
inline constexpr const char16_t* c_value_Vector_Magnitude = u"Vector_Magnitude";
inline constexpr const char16_t* c_value_Vector_Direction = u"Vector_Direction";
inline constexpr const char16_t* c_value_Flow_Direction = u"Flow_Direction";
inline constexpr const char16_t* c_value_Flow_MFD = u"Flow_MFD";  // multiple flow directions
inline constexpr const char16_t* c_value_Flow_Partition = u"Flow_Partition";
inline constexpr const char16_t* c_value_Flow_Pattern = u"Flow_Pattern";

// parts of band names
inline constexpr const char16_t* c_value_Slope = u"Slope";
inline constexpr const char16_t* c_value_Intercept = u"Intercept";
inline constexpr const char16_t* c_value_Harmonic_sin = u"Harmonic_sin";
inline constexpr const char16_t* c_value_Harmonic_cos = u"Harmonic_cos";
inline constexpr const char16_t* c_value_RMSE = u"RMSE";
inline constexpr const char16_t* c_value_P_Value = u"P_Value";

// bands and sensors
inline constexpr const char16_t* c_band_Blue = u"Blue";
inline constexpr const char16_t* c_band_Green = u"Green";
inline constexpr const char16_t* c_band_Red = u"Red";
inline constexpr const char16_t* c_band_NearInfrared = u"NearInfrared";
inline constexpr const char16_t* c_band_ShortWaveInfrared_1 = u"ShortWaveInfrared_1";
inline constexpr const char16_t* c_band_ShortWaveInfrared_2 = u"ShortWaveInfrared_2";
inline constexpr const char16_t* c_band_Thermal = u"Thermal";
inline constexpr const char16_t* c_SensorName_Landsat_8 = u"Landsat_8";
inline constexpr const char16_t* c_SensorName_Landsat_9 = u"Landsat_9";
inline constexpr const char16_t* c_SensorName_WorldView_2 = u"WorldView_2";
inline constexpr double c_WavelengthMid_Red = 660.0, c_WavelengthMid_Infrared = 840.0;  // nanometres

// fields of raster catalogs
inline constexpr const char16_t* c_name_ObjectIdField = u"OBJECTID";
inline constexpr const char16_t* c_name_ShapeField = u"SHAPE";
inline constexpr const char16_t* c_name_RasterField = u"Raster";
inline constexpr const char16_t* c_name_NameField = u"Name";
inline constexpr const char16_t* c_name_GroupField = u"GroupName";

// XML elements and types
inline constexpr const char16_t* c_xml_element_Extent = u"Extent";
inline constexpr const char16_t* c_xml_element_NativeExtent = u"NativeExtent";
inline constexpr const char16_t* c_xml_element_GeodataXform = u"GeodataXform";
inline constexpr const char16_t* c_xml_element_PixelType = u"PixelType";
inline constexpr const char16_t* c_xml_type_Point = u"Point";
inline constexpr const char16_t* c_xml_type_Envelope = u"Envelope";
inline constexpr const char16_t* c_xml_type_SpatialReference = u"SpatialReference";
inline constexpr const char16_t* c_xml_type_PropertySet = u"PropertySet";
inline constexpr const char16_t* c_xml_type_RasterColormap = u"RasterColormap";
inline constexpr const char16_t* c_xml_type_RasterStatistics = u"RasterStatistics";
inline constexpr const char16_t* c_xml_type_RasterHistogram = u"RasterHistogram";
inline constexpr const char16_t* c_xml_type_ArrayOfDouble = u"ArrayOfDouble";
inline constexpr const char16_t* c_xml_type_MultidimensionalInfo = u"MultidimensionalInfo";
inline constexpr const char16_t* c_xml_ns_tovi_10 = u"urn:tovi:10";
inline constexpr const char16_t* c_xml_ns_tovi_106 = u"urn:tovi:10.6";
inline constexpr const char16_t* c_xml_ns_tovi_107 = u"urn:tovi:10.7";

}  // namespace tovi
