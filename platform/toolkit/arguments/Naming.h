// Determines what documents contain instead of open datasets.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// Put this around writing a document. A dataset that is used several times then has one name object, written once.
class DocumentNames : NotCopied {
 public:
  DocumentNames();
  ~DocumentNames();

  // Returns the name object that the current document contains for the dataset.
  static HRESULT Get(BasicRasterDataset& dataset, ComPtr<IName>& out);

 private:
  static inline thread_local DocumentNames* current = nullptr;  // the outermost
  DocumentNames* const m_outer;
  std::map<ComPtr<BasicRasterDataset>, ComPtr<IName>> m_names;
};

// Replaces an open raster or dataset by its name, also in arrays and property sets, which are copied for this. A raster
// that does not show its whole dataset, and all other values, are saved directly. In XML and JSON (`asText`), names are
// in an object holder. A table without a name is saved with its rows, as a record set.
HRESULT ConvertFunctionArgument(const VARIANT& value, bool asText, Variant& out);

// The kind of paths in an argument's texts.
enum class PathsOf { Nothing, Rasters, Files, Anything };
PathsOf KindOfPaths(const ArgumentRow* row, TextView name);  // `row` is null if its class does not know the argument
// Replaces the path of a raster by a name, also in lists. In a stream, also replaces the path of another file by an
// object that FromMovablePath converts back. Both find data that were moved together with the document.
Variant ToMovablePath(const VARIANT& value, PathsOf kind, bool asText);
Variant FromMovablePath(const VARIANT& value);  // returns any other value unchanged
// Creates an empty list of the same type, with the same name for its elements. Null if this type is not available.
ComPtr<IArray> MakeListLike(IArray* list);
// Returns the object in a holder; any other object is returned unchanged.
ComPtr<IUnknown> ObjectInHolder(IUnknown* object);

}  // namespace tovi
