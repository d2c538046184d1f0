// A list in JSON whose elements take long to make: they are made when somebody first looks into it.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

// What such a list is made of. Readers who know the source may ask it for more than the list shows.
struct IListSource : Interface<> {
  static constexpr GUID iid = "5D1C7E0A-93B4-4D0F-8B62-1F6E4A2C9D57"_guid;
  // Once; after a failure the next reader of the list tries again.
  virtual HRESULT AddElements(IJSONArrayEx& list) = 0;
};

ComPtr<IJSONArrayEx> MakeLateList(ComPtr<IListSource> source);
// Null for a list that holds its elements already.
ComPtr<IListSource> SourceOf(IJSONArray* list);

}  // namespace tovi
