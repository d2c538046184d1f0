// A function with its arguments and the properties of its result: all that a function dataset is made of, and all that
// streams keep of it.
#pragma once

#include "platform/pelmora/arguments/FunctionDataset.h"

namespace tovi {

// The property that tells which item of which file a dataset stands for.
inline constexpr const char16_t* catalogProperty = u"CatalogPath";

// The property that holds a raster info with what was computed about the pixels, or said about them.
inline constexpr const char16_t* infoProperty = u"RasterInfo";

// Whether a format is that of function datasets, which is also the default.
inline bool IsOwnFormat(TextView format) {
  return format.empty() || EqualNoCase(format, u"ZFR") || EqualNoCase(format, u"ZMD");
}

struct StoredChain {
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;  // one object, or an IArray of them
  ComPtr<IPropertySet> properties;

  // Function and arguments as one object, for walks and searches: a template reads rasters that it holds itself.
  ComPtr<IArray> Whole() const;

  // Open datasets among the arguments are written as their names. The properties take up what the function wants kept.
  HRESULT Save(IStream* stream, bool clearDirty);
  void Persist(Archive& archive);  // in XML and JSON
  // Streams of old names have neither a count of arguments nor properties.
  HRESULT Load(IStream* stream, bool countsArguments = true, bool hasProperties = true);
};

}  // namespace tovi
