#include "platform/host/documents/KeyValues.h"

#include "platform/host/documents/Json.h"
#include "platform/names/Names.h"

namespace tovi {
namespace {

// The types of key properties that are not texts. Functions check the type, and several do not convert values. The
// types of most facts about a band follow from the members of `BandFacts`.
struct ValueKind {
  const char16_t* name;
  VARTYPE kind;
};
constexpr ValueKind valueKinds[] = {
    {c_name_ABPP, VT_I4},
    {c_name_AcquisitionDate, VT_DATE},
    {c_name_BOA_Add_Offset, VT_I4},
    {c_name_BOA_Quantification_Value, VT_R8},
    {c_name_CloudCover, VT_R8},
    {c_name_HighCellSize, VT_R8},
    {c_name_InfraredBandID, VT_I4},
    {c_name_LowCellSize, VT_R8},
    {c_name_MaxCellSize, VT_R8},
    {c_name_Memoization, VT_I4},
    {c_name_MinCellSize, VT_R8},
    {c_name_OffNadir, VT_R8},
    {c_name_RealPyramidLevel, VT_I4},
    {c_name_Segmented, VT_BOOL},
    {c_name_SensorAzimuth, VT_R8},
    {c_name_SensorElevation, VT_R8},
    {c_name_SourceBandIndex, VT_I4},
    {c_name_SunDistance, VT_R8},
    {c_name_SunElevation, VT_R8},
    {c_name_VisibleBandID, VT_I4},
};

ComPtr<IJSONObjectEx> JsonOfSet(IPropertySet* set) {
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  for (const auto& [name, value] : ValuesOf(set)) {
    const auto nested = ObjectOf<IPropertySet>(value);
    json->AddValue(name.c_str(), nested ? Variant(JsonOfSet(nested)) : value);
  }
  return json;
}

Variant SetOfJson(IJSONObject& json) {
  const ComPtr<IPropertySet> set = MakePropertySet();
  for (const auto& [name, value] : MembersOf(&json)) {
    const auto nested = ObjectOf<IJSONObject>(value);
    set->SetProperty(name.c_str(), nested ? SetOfJson(*nested) : value);
  }
  return Variant(set);
}

}  // namespace

bool IsKeyPropertySet(TextView name) {
  return EqualNoCase(name, c_name_TrendParameters) || EqualNoCase(name, c_name_ChangeAnalysisParameters) ||
         EqualNoCase(name, c_name_ProcessingHistory);
}

String TextOfKeyPropertySet(IPropertySet* set) {
  String text;
  return Succeeded(TextOf(JsonOfSet(set), text)) ? text : String();
}

Variant KeyPropertyFromAttribute(TextView name, const Variant& value) {
  if (value.vt == VT_BSTR && IsKeyPropertySet(name)) {
    const ComPtr<IJSONObjectEx> json = ParseJSONObject(View(value.bstrVal));
    return json ? SetOfJson(*json) : value;
  }
  if (IsEmpty(value)) return {};  // it would be converted to 0
  Variant typed = value;
  for (const ValueKind& row : valueKinds)
    if (EqualNoCase(row.name, name) && Failed(typed.ChangeType(row.kind))) return {};
  return typed;
}

}  // namespace tovi
