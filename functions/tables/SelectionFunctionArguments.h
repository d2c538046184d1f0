// Arguments of the selection function.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct ISelectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E36DC2E7-0A56-4824-8468-7C0CA449AA09"_guid;
  ARGUMENT_PUT_FIRST(IUnknown*, Raster)
  // An array of numbers; whole ones also select the fractions above them.
  ARGUMENT(IUnknown*, UniqueValues, .kind = ArgumentKind::DoubleArray)
  ARGUMENT_ROW(IQueryFilter*, QueryFilter, .resolves = false)
  ARGUMENT_GET(IQueryFilter*, get_QueryFilter, QueryFilter)
  ARGUMENT_PUT(IUnknown*, put_QueryFilter, QueryFilter)
  ARGUMENT_ROW(Variant, TableSourceRasterInfo, .kind = ArgumentKind::RasterInfo, .resolves = false)
  ARGUMENT_ROW(IDoubleArray*, MaxValOIDs, .kind = ArgumentKind::LongArray, .resolves = false)
};

class SelectionFunctionArguments final : public FunctionArguments<ISelectionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Integers stay integers, because a whole number also selects the fractions above it.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
    ComPtr<IJSONArray> values;
    if (!TryGet(json, UniqueValues.name, values) || !IsArrayLong(values)) return S_OK;
    return Guard([&] { return put_UniqueValues(ToLongArray(values).Query<IUnknown>()); });
  }
};

}  // namespace tovi
