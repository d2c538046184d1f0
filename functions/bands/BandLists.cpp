#include "functions/bands/BandLists.h"

namespace tovi {

HRESULT SplitBandList(const Binding& binding, const Argument<String>& list, std::vector<String>& items) {
  const String text = list(binding.arguments);
  if (text.find(u',') != String::npos) return binding.Refuse(list, E_BANDS_COMMA);
  items = Split(text, bandDelimiters);
  return S_OK;
}

HRESULT ParseBandItem(const Binding& binding, const Argument<String>& list, TextView text, BandItem& out) {
  out.isRange = text.find(u'-') != TextView::npos;
  const std::vector<String> ends = Split(text, u"-");
  if (ends.size() == (out.isRange ? 2 : 1)) {
    out.first = ToDouble(ends.front());
    out.last = ToDouble(ends.back());
    if (!std::isnan(out.first) && !std::isnan(out.last)) return S_OK;
  }
  return binding.Refuse(list, E_INVALIDARG, FormatString(u"%s is neither a number nor a range.", text));
}

}  // namespace tovi
