// Remove from interferograms the phase that comes from the orbits and from the terrain.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/radar/InterferogramPhase.h"
#include "platform/toolkit/binding/HeightUnits.h"

namespace tovi {
namespace {

// Changes the samples of a complex interferogram by a phase that an operator computes, either from
// the products of both images or also from a DEM. Binding opens the rasters, checks that they
// belong together, records the step and then creates the operator. A read loads the
// interferogram's samples and lets the operator change them in place, given their position
// relative to the interferogram's upper left corner. One base class holds the opening, the checks
// and that corner. The terrain function adds the preparation of the DEM and combines the masks of
// both images.
struct IRemoveTopographicPhaseFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "ED43F7A3-33BD-4C10-800C-618B54EE75D6"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A complex interferogram.")
  ARGUMENT(IUnknown*, ReferenceRaster, .help = u"The first image of the interferogram, which has the same pixels.")
  ARGUMENT(IUnknown*, DEM, .help = u"A DEM of the ground, in metres.")
  ARGUMENT(bool, CorrectGeoid, .acceptsCatalogFields = false, .helpOmitsDefault = true, .help = helpOfCorrectGeoid)
};

// PhaseRemoval opens both rasters through this struct, even when the terrain function is being
// bound. The two structs therefore have to declare Raster and ReferenceRaster alike.
struct ISubtractFlatEarthPhaseFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "CC15B89F-274F-4945-848E-6DAA9817FE40"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A complex interferogram.")
  ARGUMENT(IUnknown*, ReferenceRaster, .help = u"The first image of the interferogram, which has the same pixels.")
};

// The base of both functions, which share these two arguments.
class PhaseRemoval : public RadarFunction {
 protected:
  using Args = FunctionArguments<ISubtractFlatEarthPhaseFunctionArguments>;

  HRESULT OpenImages(const Binding& binding) {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    return binding.Open(Args::ReferenceRaster, m_reference);
  }

  // Expects OpenImages to have succeeded. On success, m_corner is set for Read and the reference
  // has lost its geodata transform, so the operators are created after this call.
  HRESULT Describe(Binding& binding, ProcessingHistoryNames step, const ComPtr<IPropertySet>& settings) {
    if (m_reference.BandCount() != 1) return binding.Refuse(Args::ReferenceRaster, E_BAND_COUNT);
    if (m_image.BandCount() != 1) return binding.Refuse(Args::Raster, E_BAND_COUNT);
    if (!IsComplex(m_image.PixelType())) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
    String name;
    RETURN_IF_FAILED(RadarUtil::GetFunctionName(step, name));
    // Each function looks for its own step in the history. A second run of the same function is
    // refused, but one function may follow the other.
    if (FindHistoryStep(m_image, name.c_str()))
      return binding.Refuse(Args::Raster, E_INVALIDARG, u"This phase has already been removed from the input raster.");

    RETURN_IF_FAILED(
        DescribeRadar(binding, m_image, {.values = ResultValues::NewQuantity, .pixelType = TypeOfSamples(m_image)}));
    RadarUtil::RemoveGeodataXform(m_reference.raster->view);  // pixels are paired by their columns and rows
    // Taken after the transform is removed, so that the sizes are those of the bare pixels.
    // Columns and rows are compared but not extents: 5000 × 4000 pixels match 5000 × 4000 pixels
    // wherever the two grids lie.
    const Grid &imageGrid = m_image.raster->view.grid, &referenceGrid = m_reference.raster->view.grid;
    BasicRasterDataset* const dataset = m_reference.raster->view.Dataset();
    if (imageGrid.columns != referenceGrid.columns || imageGrid.rows != referenceGrid.rows || !dataset ||
        !RadarUtil::HasPixelsOfProduct(*dataset))
      return binding.Refuse(Args::ReferenceRaster, E_INVALIDARG,
                            u"The reference must be the radar image on whose pixels the interferogram lies.");
    m_corner = {imageGrid.extent.xmin, imageGrid.extent.ymax};

    return RecordInterferogram(binding, m_image, m_reference, step, settings);
  }

  // Blames no single argument, because the operators need both images. The code with which an
  // operator failed is replaced by E_FAIL.
  static HRESULT RefuseOrbits(const Binding& binding) {
    return binding.Refuse(/*argument=*/nullptr, E_FAIL, u"The products do not tell from where both images were taken.");
  }

  Input m_reference;
  WKSPoint m_corner{};  // the upper left one of the interferogram
};

class SubtractFlatEarthPhaseFunction final : public PhaseRemoval {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(OpenImages(binding));
    RETURN_IF_FAILED(Describe(binding, ProcessingHistoryNames::SubtractFlatEarthPhase, MakePropertySet()));
    return Failed(m_operator.Create(*m_reference.raster, *m_image.raster)) ? RefuseOrbits(binding) : S_OK;
  }

  // The phase is applied to the block that ComputeSamples provides, after the interferogram has
  // been read into it. Measuring the position from m_corner gives a pixel the same phase whichever
  // request it is read with.
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return ComputeSamples(m_image, out, [&](PixelBlock& samples) -> HRESULT {
      RETURN_IF_FAILED(m_image.Read(request, samples));
      return m_operator.ProcessBlock(RadarUtil::AdjustTLC(request, m_corner), samples);
    });
  }

 private:
  InterferogramFlatEarthPhaseGenOperator m_operator;
};

class RemoveTopographicPhaseFunction final : public PhaseRemoval {
 public:
  HRESULT Bind(Binding& binding) override {
    using TerrainArgs = FunctionArguments<IRemoveTopographicPhaseFunctionArguments>;
    // Local, because reads do not open the DEM again: they reach the terrain through m_operator.
    Input elevation;
    RETURN_IF_FAILED(OpenImages(binding));
    RETURN_IF_FAILED(binding.Open(TerrainArgs::DEM, elevation, {.onlyFirstBand = true}));
    // Asked before Describe, so it sees the reference's grid with its geodata transform still in
    // place.
    const bool isAboveSea =
        AreHeightsAboveSea(binding, TerrainArgs::CorrectGeoid, elevation.raster.Get(), m_reference.raster->view.grid);
    // The history names the DEM as it was opened, so the name is fetched before ConvertToMetres
    // works on the raster.
    const BString name = CallGetter(elevation.raster->view.Dataset(), &BasicRasterDataset::get_BrowseName);
    RETURN_IF_FAILED(Describe(binding, ProcessingHistoryNames::RemoveTopographicPhase,
                              MakePropertySet({{TerrainArgs::DEM, name.Text()}})));
    // Has to precede Create, which takes heights in metres: 100 feet must arrive as 30.48.
    RETURN_IF_FAILED(ConvertToMetres(binding, TerrainArgs::DEM, elevation.raster));
    const HRESULT result = m_operator.Create(*m_reference.raster, *m_image.raster, elevation.raster, isAboveSea);
    return Failed(result) ? RefuseOrbits(binding) : S_OK;
  }

  // Pixels that are missing in the reference become invalid, too.
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return ComputeSamples(m_image, out, [&](PixelBlock& samples) -> HRESULT {
      ComPtr<PixelBlock> reference;
      RETURN_IF_FAILED(m_image.Read(request, samples));
      // Read for its mask; its sample values are not used. The same request fits both rasters
      // because Describe has checked that their columns and rows agree.
      RETURN_IF_FAILED(m_reference.ReadNewBlock(request, samples, samples.Bands(), m_reference.PixelType(), reference));
      // A pixel stays valid if it is valid in both: 1101 and 1011 give 1001. This is done before
      // ProcessBlock, which thus receives the final mask.
      for (std::int32_t band = 0; band < samples.Bands(); ++band) samples.Mask(band).Intersect(reference->Mask(band));
      return m_operator.ProcessBlock(RadarUtil::AdjustTLC(request, m_corner), samples);
    });
  }

 private:
  InterferogramTerrainPhaseGenOperator m_operator;
};

constexpr FunctionClass aboutFlatEarth{
    .clsid = "049E8227-8E4D-4D08-BA98-D4949DA89744"_guid,
    .name = u"SubtractFlatEarthPhaseFunction",
    .description = u"Subtract Flat Earth Phase Function.",
    .help = u"Removes the flat-earth phase from a radar interferogram.",
    .firstDocumentVersion = 11,
    .isListedForUsers = false,
};
constexpr FunctionClass aboutTerrain{
    .clsid = "2C040EEA-336B-4B0E-A6F2-8692892E1B83"_guid,
    .name = u"RemoveTopographicPhaseFunction",
    .description = u"Remove Topographic Phase Function.",
    .help = u"Removes the topographic phase from a radar interferogram.",
    .firstDocumentVersion = 11,
};

// An entry ties a description to its argument struct and its class. The terrain entry needs its
// own struct, since the one that the base class uses has neither DEM nor CorrectGeoid.
const FunctionEntry<aboutFlatEarth, FunctionArguments<ISubtractFlatEarthPhaseFunctionArguments>,
                    RadarObject<SubtractFlatEarthPhaseFunction>>
    entryOfFlatEarth({.clsid = "882DB7F6-D505-4DA3-8834-0EBB9F0B8FD5"_guid});
const FunctionEntry<aboutTerrain, FunctionArguments<IRemoveTopographicPhaseFunctionArguments>,
                    RadarObject<RemoveTopographicPhaseFunction>>
    entryOfTerrain({.clsid = "2F70F0D8-9A3B-4C61-839F-8621E022A6DC"_guid});

}  // namespace
}  // namespace tovi
