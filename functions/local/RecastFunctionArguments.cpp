#include "functions/local/RecastFunctionArguments.h"

#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster, .resolves = false},
    {.name = u"Arguments", .kind = ArgumentKind::Object, .resolves = false},
};

constexpr ArgumentsClass about{
    .clsid = "F7F08102-607E-4953-9CE8-644F89A2F8E6"_guid,
    .name = u"RecastFunctionArguments",
    .function = "F8928696-FD8A-4195-9037-E93E490D7E2A"_guid,
    .rows = rows,
    .documentVersion = 6,
};

ComPtr<IPropertySet> MembersOf(IJSONObject* json) {
  ComPtr<IPropertySet> set = MakePropertySet();
  std::int32_t count = 0;
  if (json) json->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    json->get_Member(i, &name, &value);
    set->SetProperty(name.Get(), ValueFromJSON(value));
  }
  return count > 0 ? set : nullptr;
}

class RecastFunctionArguments final : public Extended<BasicFunctionArguments, IRecastFunctionArguments> {
 public:
  RecastFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_Arguments(IUnknown** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    return Guard([&] {
      const Variant value = Value(u"Arguments");
      auto json = ObjectOf<IJSONObject>(value);
      if (value.vt == VT_UNKNOWN && !json) return HandOut(value.punkVal, out);
      if (value.vt == VT_BSTR) json = ParseJSONObject(View(value.bstrVal));
      HandOut(MembersOf(json), out);
      return *out ? S_OK : S_FALSE;
    });
  }
  HRESULT put_Arguments(IUnknown* values) override { return Put(u"Arguments", values); }
};

const ObjectMapEntry entry(ArgumentsRow<RecastFunctionArguments, about>);

}  // namespace
}  // namespace tovi
