#include "platform/toolkit/kernels/DodgingEngine.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/host/tables/Table.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/kernels/StretchCurves.h"

namespace tovi {
namespace {

struct Tone {
  double mean, deviation;
};
using Tones = std::map<std::int32_t, Tone>;  // by band

using ToneFields = std::array<std::int32_t, std::size(columnsOfBandStatistics)>;
enum ToneField : std::size_t { ItemField, BandField, MeanField, DeviationField };  // in columnsOfBandStatistics
// Finds the indices of the columns. Returns the name of a missing one, or null.
const char16_t* FindToneFields(ITable& table, ToneFields& out) {
  for (std::size_t i = 0; i < out.size(); ++i)
    if (Failed(table.FindField(columnsOfBandStatistics[i], &out[i])) || out[i] < 0) return columnsOfBandStatistics[i];
  return nullptr;
}

HRESULT ReadTones(ITable& table, const ToneFields& fields, std::map<std::int32_t, Tones>& out) {
  return ForEachRow(table, /*filter=*/nullptr, [&](IRow& row) {
    const auto read = [&](ToneField field, auto& number) {
      Variant value;
      return Succeeded(row.get_Value(fields[field], &value)) && !IsEmpty(value) && To(value, number);
    };
    std::int32_t item = 0, band = 0;
    Tone tone{};
    if (read(ItemField, item) && read(BandField, band) && read(MeanField, tone.mean) &&
        read(DeviationField, tone.deviation))
      out[item][band] = tone;
  });
}

HRESULT MeasureTones(const Raster& raster, Tones& out) {
  constexpr bool withHistograms = false;
  std::vector<BandSummary> summaries;
  RETURN_IF_FAILED(ComputeSummaries(raster, /*ignored=*/{}, withHistograms, summaries));
  for (std::int32_t band = 0; band < std::ssize(summaries); ++band) {
    const BandStatistics& statistics = summaries[static_cast<std::size_t>(band)].statistics;
    if (statistics.isValid) out[band] = {statistics.mean, statistics.standardDeviation};
  }
  return S_OK;
}

class DodgingEngine final : public Object<IDodgingEngine> {
 public:
  HRESULT Initialize(ITable* table, rstPixelType type, std::int32_t bands) override {
    if (!table || !IsReal(type) || bands < 1) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      ToneFields fields;
      if (const char16_t* const missing = FindToneFields(*table, fields))
        return ChainError(E_INVALIDARG, {}, {}, FormatString(u"The table has no column %s.", missing));
      std::map<std::int32_t, Tones> tones;
      RETURN_IF_FAILED(ReadTones(*table, fields, tones));
      const std::lock_guard lock(m_mutex);
      m_tones = std::move(tones);
      m_prepared.clear();
      return S_OK;
    });
  }
  HRESULT put_SigmoidLevel(std::int32_t strength) override { return SetMember(m_sigmoidStrength, strength); }
  HRESULT put_Option(VARIANT_BOOL measuresItems) override {
    return SetMember(m_measuresItems, measuresItems != VARIANT_FALSE);
  }

  HRESULT PrepareItem(IUnknown*, IRaster* raster, std::int32_t item) override {
    const auto pixels = Query<Raster>(raster);
    if (!pixels) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const auto prepared = std::make_shared<Item>();
      prepared->tones = TonesOf(item);
      if (prepared->tones.empty() && m_measuresItems) {
        if (pixels->Slices()) prepared->cube = pixels;
        else RETURN_IF_FAILED(MeasureTones(*pixels, prepared->tones));
      }
      const std::lock_guard lock(m_mutex);
      m_prepared[item] = prepared;
      return prepared->tones.empty() && !prepared->cube ? S_FALSE : S_OK;
    });
  }

  HRESULT DodgeBlock(IRaster* reader, std::int32_t item, IPnt*, IPixelBlock* block) override {
    const auto pixels = Query<PixelBlock>(block);
    if (!pixels || !IsReal(pixels->Type()) || pixels->SeriesLength() != 1) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const Tones targets = TonesOf(targetItem);
      std::unique_lock lock(m_mutex);
      if (!m_prepared.contains(item)) return E_FAIL;
      const std::shared_ptr<const Item> prepared = m_prepared[item];
      lock.unlock();
      Tones tones;
      RETURN_IF_FAILED(prepared->TonesFor(Query<Raster>(reader), tones));
      for (std::int32_t band = 0; band < pixels->Bands(); ++band)
        if (tones.contains(band) && targets.contains(band)) Balance(*pixels, band, tones.at(band), targets.at(band));
      return S_OK;
    });
  }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_DodgingEngine, out); }

 private:
  struct Item {
    Tones tones;
    ComPtr<Raster> cube;  // its slices are measured when they are read; null if it has none
    LazyBySlice<Tones> tonesOfSlices;

    HRESULT TonesFor(const ComPtr<Raster>& reader, Tones& out) const {
      out = tones;
      if (!cube) return S_OK;
      const ComPtr<Raster> slice = cube->SliceAt(reader ? reader->view.slices : SliceDefinition());
      std::shared_ptr<const Tones> measured;
      RETURN_IF_FAILED(
          tonesOfSlices.Get({slice}, measured, [&](Tones& result) { return MeasureTones(*slice, result); }));
      out = *measured;
      return S_OK;
    }
  };

  Tones TonesOf(std::int32_t item) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_tones.find(item);
    return found == m_tones.end() ? Tones() : found->second;
  }

  void Balance(PixelBlock& block, std::int32_t band, Tone measured, Tone target) const {
    const double factor = measured.deviation == 0 ? 1 : target.deviation / measured.deviation;
    const PixelRange range = QueryMinMax(block.Type());
    const double span = range.high - range.low;
    double values[pixelsPerRun];
    for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun) {
      const std::span run(values, static_cast<std::size_t>(std::min(pixelsPerRun, block.Count() - first)));
      LoadPixels(block, band, first, std::ssize(run), values);
      for (double& value : run) value = (value - measured.mean) * factor + target.mean;
      if (m_sigmoidStrength > 0 && IsInteger(block.Type()))
        for (double& value : run)
          value = range.low + span * Sigmoid(std::clamp((value - range.low) / span, 0.0, 1.0), m_sigmoidStrength);
      StorePixels(values, block, band, first, std::ssize(run), Store::RoundClampToType);
    }
  }

  std::mutex m_mutex;                     // protects the two maps, whose keys are the items' numbers
  std::map<std::int32_t, Tones> m_tones;  // from the table
  std::map<std::int32_t, std::shared_ptr<const Item>> m_prepared;
  std::int32_t m_sigmoidStrength = 0;
  bool m_measuresItems = false;
};

const ClassRegistration entry{CLSID_DodgingEngine, u"DodgingEngine", CreateObject<DodgingEngine>};

}  // namespace

String WarningOfMissingTargetStatistics(TextView argument, ITable& table, std::int32_t bands) {
  ToneFields fields;
  std::map<std::int32_t, Tones> tones;
  if (FindToneFields(table, fields) || Failed(ReadTones(table, fields, tones))) return {};
  const Tones& targets = tones[targetItem];
  String missing;
  std::int32_t count = 0;
  for (std::int32_t band = 0; band < bands; ++band) {
    if (targets.contains(band)) continue;
    missing += (count++ == 0 ? u"" : u", ") + NumberToText(std::int64_t{band});
  }
  if (count == 0) return {};
  if (count == bands)
    return FormatString(u"%s corrects nothing, because no row has the RasterOID -1 with the target statistics.",
                        argument);
  return FormatString(
      u"%s does not correct the bands %s (counted from 0), because they have no row with the RasterOID -1.", argument,
      missing);
}

}  // namespace tovi
