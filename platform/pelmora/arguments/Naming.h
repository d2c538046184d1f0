// What documents store in place of open datasets.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

// Lives while something is written. A dataset that stands in several places of it has one name there, so that documents
// can write that once.
class DocumentNames : NotCopied {
 public:
  DocumentNames();
  ~DocumentNames();

  static HRESULT Get(BasicRasterDataset& dataset, ComPtr<IName>& out);

 private:
  static inline thread_local DocumentNames* current = nullptr;  // the outermost
  DocumentNames* const m_outer;
  std::map<ComPtr<BasicRasterDataset>, ComPtr<IName>> m_names;
};

// An open raster or dataset becomes its name, also inside arrays and property sets, which are copied for it. A raster
// that shows something else than its whole dataset, and all other values, stay as they are and persist themselves. In
// XML and JSON (`inDocument`) names travel in an object holder. A table without a name goes with its rows, as a record
// set.
HRESULT ConvertFunctionArgument(const VARIANT& value, bool inDocument, Variant& out);

// What the texts of an argument are paths of.
enum class PathsOf { Nothing, Rasters, Files, Anything };
PathsOf PathsIn(const ArgumentRow* row, TextView name);  // of an argument that its class does not know: null
// In a document the path of a raster becomes a name, also in a list, and in a stream that of another file one that
// TextOfPlace takes out again. Both find their data after these have moved along with the document.
Variant PlaceInDocument(const VARIANT& value, PathsOf what, bool inDocument);
Variant TextOfPlace(const VARIANT& value);  // any other value as it is
// An empty list of the same kind, its elements named alike. Null when the kind is not available.
ComPtr<IArray> MakeListLike(IArray* list);
// What a holder was put around; any other object as it is.
ComPtr<IUnknown> TakeOut(IUnknown* object);

}  // namespace tovi
