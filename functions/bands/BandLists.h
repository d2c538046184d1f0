// Texts that list bands, like "0; 5-7" or "1340-1460 1790-1960", for the functions that take them as "Bands".
#pragma once

#include "functions/bands/BandChoices.h"
#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// The items of the list. A comma is refused: it might be a decimal one.
HRESULT SplitBandList(const Binding& binding, const Argument<String>& list, std::vector<String>& items);

// An item that is a number, or two with a "-" between.
struct BandItem {
  double first = 0, last = 0;  // as written; equal for a single number
  bool isRange = false;

  double Low() const { return std::min(first, last); }
  double High() const { return std::max(first, last); }
};
// Refuses anything else with E_INVALIDARG. What a leading "-" means, the caller has decided before.
HRESULT ParseBandItem(const Binding& binding, const Argument<String>& list, TextView text, BandItem& out);

// A band of the input and the wavelength by which a list finds it.
struct BandAt {
  std::int32_t band;
  double wavelength;
};

// Arguments that take over a template's values only for an item of a catalog, with all that belongs to one.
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
