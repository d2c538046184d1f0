#include "functions/classification/LearntNumbers.h"

#include "platform/runtime/ShellText.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/kernels/Wavelengths.h"

namespace tovi {

HRESULT ConvertToLearntPacking(const Binding& binding, const LearntPacking& learnt, const InputList<Input>& inputs) {
  if (learnt.scales.empty()) {
    // False for reflectances times 10000, which users know as they are stored.
    const auto isPacked = [](const Input* input) { return input->raster && PackingToUndo(*input->raster, 0); };
    if (const auto packed = std::ranges::find_if(inputs, isPacked); packed != inputs.end()) {
      std::size_t bands = 0;
      for (const Input* input : inputs) bands += static_cast<std::size_t>(input->BandCount());
      const auto repeat = [&](const char16_t* number) { return Join(std::vector<String>(bands, number), u", "); };
      binding.Warn(
          FormatString(uR"(%s is packed, and the model gets its stored numbers. "Scales": [%s] and "Offsets": )"
                       uR"([%s] in the definition give it measured ones.)",
                       FileOfRaster(*(*packed)->raster, u"A raster"), repeat(u"1"), repeat(u"0")));
    }
    return S_OK;
  }
  std::size_t next = 0;
  String warning;
  for (Input* input : inputs) {
    if (!input->raster) continue;  // an optional input
    std::vector<Packing> packings;
    bool needsConversion = false;
    for (std::int32_t band = 0; band < input->BandCount(); ++band, ++next) {
      const Packing learntPacking{learnt.scales[next], learnt.offsets[next]};
      std::optional<Packing> packing = PackingOf(*input->raster, band);
      if (!packing && IsFloating(input->PixelType())) packing = Packing();
      if (!packing && learntPacking.NeedsUnpacking())
        warning = FormatString(
            u"The raster states no scale, but the training data did. Set the same: gdal_edit.py -scale %g -offset %g "
            u"%s",
            learntPacking.scale, learntPacking.offset, QuoteForShell(FileOfRaster(*input->raster, u"FILE")));
      needsConversion = needsConversion || (packing && packing != learntPacking);
      packings.push_back(packing ? learntPacking : Packing());
    }
    RETURN_IF_FAILED(binding.Check(input->argument, needsConversion ? ShowInPackings(packings, *input->raster) : S_OK));
  }
  binding.Warn(warning);
  return S_OK;
}

}  // namespace tovi
