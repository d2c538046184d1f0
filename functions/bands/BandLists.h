// Parses texts that list bands, like "0; 5-7" or "1340-1460 1790-1960", for functions with an argument "Bands".
#pragma once

#include "functions/bands/BandChoices.h"
#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// Returns the items of the list. Commas are rejected, because they might be decimal commas.
HRESULT SplitBandList(const Binding& binding, const Argument<String>& list, std::vector<String>& items);

// A number, or a range of two numbers separated by "-".
struct BandItem {
  double first = 0, last = 0;  // as written; equal for a single number
  bool isRange = false;

  double Low() const { return std::min(first, last); }
  double High() const { return std::max(first, last); }
};
// Rejects any other text with E_INVALIDARG. The caller must handle negative numbers first.
HRESULT ParseBandItem(const Binding& binding, const Argument<String>& list, TextView text, BandItem& out);

// A band of the input, and the wavelength by which a list refers to it.
struct BandWithWavelength {
  std::int32_t band;
  double wavelength;
};

// Arguments whose Update fails unless the row, its properties and a template are all given.
template <class Interface>
class BandListArguments final : public FunctionArguments<Interface> {
 public:
  using FunctionArguments<Interface>::FunctionArguments;

  HRESULT Update(IRow* row, IPropertySet* properties, IRasterFunctionArguments* templates) override {
    if (!row || !properties || !templates) return E_INVALIDARG;
    return BasicFunctionArguments::Update(row, properties, templates);
  }
};

}  // namespace tovi
