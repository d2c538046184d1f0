// Arguments of the extract band function.
#pragma once

#include "functions/bands/BandChoices.h"

namespace tovi {

// Determines which of the three lists is used. If that list is missing, the indices are used.
enum toviExtractBandMethod : std::int32_t {
  toviExtractAsGiven = -1,  // the names, else the indices, else the wavelengths
  toviExtractByName = 0,
  toviExtractByWavelength = 1,
  toviExtractByID = 2,
};
inline constexpr Choice extractBandMethods[] = {
    {u"AsGiven", toviExtractAsGiven},
    {u"BandNames", toviExtractByName},
    {u"BandWavelengths", toviExtractByWavelength},
    {u"BandIDs", toviExtractByID},
};

struct IExtractBandFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8DE0F45A-83D0-4B7B-87AD-69ACA8C11080"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image with several bands.")
  // An array has indices from 0, but a text or a field of a catalog has band numbers from 1. Resolve must distinguish
  // them, so it gets the value unconverted, as for rasters.
  ARGUMENT(ILongArray*, BandIDs, .acceptsNumbers = true, .kindInCatalog = ArgumentKind::Raster,
           .onlyWith = {u"Method", {toviExtractAsGiven, toviExtractByID}}, .onlyWithout = u"BandNames",
           .help =
               u"The numbers of the bands in the output, counted from 0: \"3 2 1\" begins with the fourth band. In a "
               u"template, a text like \"4 3 2\" counts from 1. For names like \"B4 B3 B2\", use BandNames.")
  // Sets one of the three lists and removes the other two. Accepts names ("Red; Green"), wavelengths ("650 860",
  // "0.65 0.86") and band numbers from 1 ("3 2 1").
  virtual HRESULT put_BandSelection(const char16_t* text) = 0;
};

struct IExtractBandFunctionArguments2 : Interface<IExtractBandFunctionArguments> {
  static constexpr GUID iid = "EE22AFBB-419C-474B-BF29-457A4B9899D8"_guid;
  ARGUMENT(toviMissingBandAction, MissingBandAction, .choices = missingBandActions, .codeIfAbsent = S_OK,
           .help = u"What happens if a band does not exist: the function selects the nearest band, or fails.")
  ARGUMENT(double, WavelengthMatchTolerance, .fallback = usualWavelengthTolerance,
           .help = u"The largest allowed difference from a band's wavelength, in nanometres.")
  ARGUMENT(IDoubleArray*, BandWavelengths, .onlyWith = {u"Method", {toviExtractAsGiven, toviExtractByWavelength}},
           .onlyWithout = u"BandIDs",
           .help = u"The wavelengths of the bands in the output, in nanometres, or in micrometres if below 100.")
  ARGUMENT(IStringArray*, BandNames, .onlyWith = {u"Method", {toviExtractAsGiven, toviExtractByName}},
           .help = u"The names of the bands in the output.")
  ARGUMENT_WITHOUT_ACCESSORS(
      toviExtractBandMethod, Method, .fallback = toviExtractAsGiven, .choices = extractBandMethods,
      .acceptsCatalogFields = false,
      .help =
          u"Which of the three lists counts. AsGiven selects the first one that is given: names, BandIDs, wavelengths.")
};

class ExtractBandFunctionArguments final : public FunctionArguments<IExtractBandFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_BandIDs(ILongArray** out) override;  // starts at 0, even if the value is a text
  HRESULT put_BandSelection(const char16_t* text) override;
  // Resolve and Update also remove the lists that are not used.
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  HRESULT Update(IRow* row, IPropertySet* properties, IRasterFunctionArguments* templates) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  HRESULT PutKeepingVariable(const char16_t* name, const Variant& value);
};

}  // namespace tovi
