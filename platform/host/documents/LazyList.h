// A JSON list whose elements take long to create. They are created when the list is first used.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

// Creates the elements of such a list. A function that knows the class of the source can get more data from it than the
// list contains.
struct IListSource : Interface<> {
  static constexpr GUID iid = "5D1C7E0A-93B4-4D0F-8B62-1F6E4A2C9D57"_guid;
  // Called once; after a failure, it is called again when the list is next used.
  virtual HRESULT AddElements(IJSONArrayEx& list) = 0;
};

ComPtr<IJSONArrayEx> MakeLazyList(ComPtr<IListSource> source);
// Returns the source of a list that MakeLazyList created; null for other lists.
ComPtr<IListSource> SourceOf(IJSONArray* list);

}  // namespace tovi
