#include "functions/bands/ExtractBandFunctionArguments.h"

#include "platform/toolkit/arguments/BandLists.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

using Args = ExtractBandFunctionArguments;

constexpr const char16_t* lists[] = {Args::BandWavelengths, Args::BandNames, Args::BandIDs};

static bool IsLetter(char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); }

// Numbers are wavelengths if all are large, or if one has a decimal point, because band numbers are small integers.
static bool AreWavelengths(TextView text, const std::vector<double>& numbers) {
  constexpr double shortestWavelength = 100;  // in nanometres
  return std::ranges::all_of(numbers, [](double number) { return number >= shortestWavelength; }) ||
         text.find_first_not_of(u"0123456789; \t\n\v\f\r") != TextView::npos;
}

HRESULT Args::get_BandIDs(ILongArray** out) {
  return GuardOut(out, [&] {
    const ComPtr<ILongArray> indices = BandIndicesOf(BandIDs.Value(*this));
    return indices ? CopyToOut(indices, out) : S_FALSE;
  });
}

// If the argument is a variable of a template, the variable is kept and gets the value.
HRESULT Args::PutKeepingVariable(const char16_t* name, const Variant& value) {
  ComPtr<IUnknown> stored;
  GetObject(name, &stored);
  if (const auto variable = stored.Query<IRasterFunctionVariable>()) return variable->put_Value(value);
  return IsEmpty(value) ? Remove(name) : PutValue(name, value);
}

HRESULT Args::put_BandSelection(const char16_t* text) {
  if (View(text).empty()) return S_FALSE;
  return Guard([&]() -> HRESULT {
    for (const char16_t* list : lists) RETURN_IF_FAILED(PutKeepingVariable(list, /*value=*/{}));
    const TextView selection = Trim(text);
    const std::vector<String> items = Split(selection, bandDelimiters);
    if (items.empty()) return E_INVALIDARG;
    if (IsLetter(selection[0])) return PutKeepingVariable(BandNames, MakeStringArray(items));
    if (!IsDigit(selection[0])) return E_INVALIDARG;

    std::vector<double> numbers;
    for (const String& item : items) {
      numbers.push_back(ToDouble(item));
      if (std::isnan(numbers.back())) return E_INVALIDARG;
    }
    if (AreWavelengths(selection, numbers)) return PutKeepingVariable(BandWavelengths, MakeDoubleArray(numbers));
    return PutKeepingVariable(BandIDs, IndicesOfBandNumbers(numbers));
  });
}

HRESULT Args::Resolve(IRow* row, IPropertySet* properties) {
  return Guard([&]() -> HRESULT {
    RasterLogWrite("ExtractBandFunction::Resolve", {});
    const Variant before = BandIDs.Value(*this);
    RETURN_IF_FAILED(FunctionArguments::Resolve(row, properties));
    const Variant after = BandIDs.Value(*this);
    ComPtr<ILongArray> indices;
    if (IsNumeric(after) && !tovi::IsEqual(before, after)) indices = IndicesOfBandNumbers(NumbersOf(after));
    else RETURN_IF_FAILED(get_BandIDs(&indices));

    if (indices) {
      RETURN_IF_FAILED(put_BandIDs(indices));
      RasterLogLazyMessage([&] {
        return "ExtractBandFunction::Resolve - band Ids count = " + std::to_string(ElementsOf(indices).size());
      });
    } else {
      RasterLogMessage("ExtractBandFunction::Resolve - no band Ids, remove " + WideToNarrow(BandIDs));
      Remove(BandIDs);
    }
    if (!BandWavelengths.IsGiven(*this)) Remove(BandWavelengths);
    if (!BandNames.IsGiven(*this)) Remove(BandNames);
    return S_OK;
  });
}

HRESULT Args::Update(IRow* row, IPropertySet* properties, IRasterFunctionArguments* templates) {
  if (const HRESULT result = FunctionArguments::Update(row, properties, templates); result != S_OK) return result;
  return Guard([&]() -> HRESULT {
    ComPtr<IArray> found;
    RETURN_IF_FAILED(FindMemberFunctionsArgumentsByCLSID(templates, About().clsid, &found));
    const auto ofTemplate = ElementsOf(found).at(0).Query<IRasterFunctionArguments>();
    std::vector<const char16_t*> unused;
    for (const char16_t* list : lists) {
      Variant value;
      ofTemplate->GetValue(list, &value);
      if (IsEmpty(value)) unused.push_back(list);
    }
    if (unused.size() == std::size(lists)) return E_FAIL;
    for (const char16_t* list : unused) Remove(list);
    return S_OK;
  });
}

HRESULT Args::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
  RasterLogMessage("ExtractBandFunctionArguments::FromJSON");
  return S_OK;
}

}  // namespace tovi
