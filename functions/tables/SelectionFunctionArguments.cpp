#include "functions/tables/SelectionFunctionArguments.h"

#include "module/ObjectMap.h"
#include "platform/host/documents/Json.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"UniqueValues", .kind = ArgumentKind::DoubleArray},
    {.name = u"QueryFilter", .kind = ArgumentKind::Object, .resolves = false},
    {.name = u"TableSourceRasterInfo", .kind = ArgumentKind::Object, .resolves = false},
    {.name = u"MaxValOIDs", .kind = ArgumentKind::LongArray, .resolves = false},
};

constexpr ArgumentsClass about{
    .clsid = "A7340AA2-4B37-4C71-9CAC-2C47D8AC1E09"_guid,
    .name = u"SelectionFunctionArguments",
    .function = "838E348B-33C6-4853-8E51-2E056884B669"_guid,
    .rows = rows,
};

class SelectionFunctionArguments final : public Extended<BasicFunctionArguments, ISelectionFunctionArguments> {
 public:
  SelectionFunctionArguments() : Extended(about) {}

  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT get_UniqueValues(IUnknown** out) override { return GetObject(u"UniqueValues", out); }
  HRESULT put_UniqueValues(IUnknown* values) override { return Put(u"UniqueValues", values); }
  HRESULT get_QueryFilter(IQueryFilter** out) override {
    RETURN_IF_FAILED(HandOut(ObjectOf<IQueryFilter>(Value(u"QueryFilter")), out));
    return *out ? S_OK : S_FALSE;
  }
  HRESULT put_QueryFilter(IUnknown* filter) override { return Put(u"QueryFilter", filter); }

  // Integers stay integers, for these select fractions too.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    RETURN_IF_FAILED(Extended::FromJSON(json, mapper));
    ComPtr<IJSONArray> values;
    if (!TryGet(json, u"UniqueValues", values) || !IsArrayLong(values)) return S_OK;
    return Guard([&] { return put_UniqueValues(ToLongArray(values).Query<IUnknown>()); });
  }
};

const ObjectMapEntry entry(ArgumentsRow<SelectionFunctionArguments, about>);

}  // namespace
}  // namespace tovi
