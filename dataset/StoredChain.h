// A function with its arguments and the properties of its result. This is all that a function dataset consists of, and
// all that streams store of it.
#pragma once

#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {

// The property of a dataset that was made from a product: the path of the product, and the name of the item in it.
inline constexpr const char16_t* itemPathProperty = u"CatalogPath";

// The property with a raster info, which has computed statistics, and what a host has stated about the pixels.
inline constexpr const char16_t* rasterInfoProperty = u"RasterInfo";

// Whether a format is that of function datasets, which is the default.
inline bool IsFunctionDatasetFormat(TextView format) {
  return format.empty() || EqualNoCase(format, u"ZFR") || EqualNoCase(format, u"ZMD");
}

struct StoredChain {
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;  // one object, or an IArray of them
  ComPtr<IPropertySet> properties;

  // Returns an array of the function and the arguments. Search both for datasets, because a template contains some,
  // too.
  ComPtr<IArray> ToArray() const;

  // Stores open datasets in the arguments as their names. The function adds its own data to the properties.
  HRESULT Save(IStream* stream, bool clearDirty);
  void Persist(Archive& archive);  // in XML and JSON
  // Earlier versions of FunctionRasterDatasetName stored neither a count of arguments nor properties.
  HRESULT Load(IStream* stream, bool countsArguments = true, bool hasProperties = true);
};

}  // namespace tovi
