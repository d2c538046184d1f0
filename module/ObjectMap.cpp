#include "module/ObjectMap.h"

// One line for each class: its own file defines `const Class& <name>Class()`. Plain classes come first, then the raster
// functions that hosts offer; a few stand in both lists.
#define PLAIN_CLASSES(CLASS)               \
  CLASS(RelativePathManager)               \
  CLASS(CopyToPathManager)                 \
  CLASS(RasterJSONConverter)               \
  CLASS(RasterJSONTypeMapper)              \
  CLASS(FunctionRasterDatasetName)         \
  CLASS(FunctionRasterDataset)             \
  CLASS(RasterInfo)                        \
  CLASS(RasterInfos)                       \
  CLASS(RasterFunctionHelper)              \
  CLASS(Scalar)                            \
  CLASS(ArgumentArray)                     \
  CLASS(RasterFunctionCollection)          \
  CLASS(IdentityFunction)                  \
  CLASS(ArithmeticFunctionArguments)       \
  CLASS(ConvolutionFunctionArguments)      \
  CLASS(RasterFunctionTemplate)            \
  CLASS(RasterFunctionTemplateArguments)   \
  CLASS(RasterFunctionVariable)            \
  CLASS(ClipFunctionArguments)             \
  CLASS(HillshadeFunctionArguments)        \
  CLASS(SlopeFunctionArguments)            \
  CLASS(SAIFunction)                       \
  CLASS(SAIFunctionArguments)              \
  CLASS(CurvatureFunctionArguments)        \
  CLASS(SimpleRasterTable)                 \
  CLASS(TableFunctionArguments)            \
  CLASS(BandArithmeticFunctionArguments)   \
  CLASS(CachedRasterFunctionArguments)     \
  CLASS(SelectionFunction)                 \
  CLASS(SelectionFunctionArguments)        \
  CLASS(UnitConversionFunctionArguments)   \
  CLASS(TransposeBitsFunctionArguments)    \
  CLASS(RecastFunctionArguments)           \
  CLASS(BufferedRasterFunction)            \
  CLASS(BufferedRasterFunctionArguments)   \
  CLASS(RasterFunctionArguments)           \
  CLASS(ContourFunction)                   \
  CLASS(ContourFunctionArguments)          \
  CLASS(FlowDirectionFunction)             \
  CLASS(FlowDirectionFunctionArguments)    \
  CLASS(RasterFunctionTable)               \
  CLASS(RasterFunctionTableName)           \
  CLASS(EnumRecordSet)                     \
  CLASS(AnomalyDetectionFunction)          \
  CLASS(AnomalyDetectionFunctionArguments) \
  CLASS(ApplyMaskFunctionArguments)

#define RASTER_FUNCTIONS(CLASS)   \
  CLASS(ArithmeticFunction)       \
  CLASS(ConvolutionFunction)      \
  CLASS(ClipFunction)             \
  CLASS(HillshadeFunction)        \
  CLASS(SlopeFunction)            \
  CLASS(AspectFunction)           \
  CLASS(TableFunction)            \
  CLASS(BandArithmeticFunction)   \
  CLASS(CachedRasterFunction)     \
  CLASS(UnitConversionFunction)   \
  CLASS(CurvatureFunction)        \
  CLASS(TransposeBitsFunction)    \
  CLASS(RecastFunction)           \
  CLASS(AnomalyDetectionFunction) \
  CLASS(ApplyMaskFunction)

namespace tovi {

#define DECLARE(name) const Class& name##Class();
PLAIN_CLASSES(DECLARE)
RASTER_FUNCTIONS(DECLARE)
#undef DECLARE

std::span<const ObjectMapEntry> ObjectMap() {
  static const ObjectMapEntry entries[] = {
#define PLAIN(name) {&name##Class(), GUID()},
#define FUNCTION(name) {&name##Class(), CATID_RasterFunction},
      PLAIN_CLASSES(PLAIN) RASTER_FUNCTIONS(FUNCTION)
#undef PLAIN
#undef FUNCTION
  };
  return entries;
}

}  // namespace tovi
