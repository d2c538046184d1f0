// Arguments of the selection function.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ISelectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E36DC2E7-0A56-4824-8468-7C0CA449AA09"_guid;
  ARGUMENT_PUT_FIRST(IUnknown*, Raster)
  ARGUMENT(IUnknown*, UniqueValues, .kind = ArgumentKind::DoubleArray, .need = Need::Depends,
           .help = u"Values whose pixels stay and become 1; a whole number like 3 also selects 3.7.")
  ARGUMENT_ROW(IQueryFilter*, QueryFilter, .resolves = false, .need = Need::Depends, .onlyWithout = u"UniqueValues",
               .help =
                   u"Selects rows of the raster's attribute table when there are no UniqueValues; their pixels stay as "
                   u"they are.")
  ARGUMENT_GET(IQueryFilter*, get_QueryFilter, QueryFilter)
  ARGUMENT_PUT(IUnknown*, put_QueryFilter, QueryFilter)
  ARGUMENT_ROW(Variant, TableSourceRasterInfo, .kind = ArgumentKind::RasterInfo, .resolves = false,
               .help =
                   u"Raster whose cells are shown in place of values; UniqueValues then holds their numbers, counted "
                   u"row by row from 1.")
  ARGUMENT_ROW(
      IDoubleArray*, MaxValOIDs, .kind = ArgumentKind::LongArray, .resolves = false,
      .onlyWith = {u"TableSourceRasterInfo"},
      .help = u"Numbers of the cells of TableSourceRasterInfo that become 2, where other selected ones become 1.")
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
