#include "platform/toolkit/binding/DescribedOutput.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/multidimensional/SourceTime.h"
#include "platform/host/pixels/Store.h"
#include "platform/host/rasters/HostOptions.h"
#include "platform/toolkit/binding/WholeNumbers.h"
#include "platform/toolkit/kernels/BandMatching.h"
#include "platform/toolkit/kernels/Directions.h"

namespace tovi {

// Sets a grid of the function's own, which lies on the map without a transform.
static void PutCells(IRasterInfo3& info, const WKSEnvelope& box, NumberPair cell, ISpatialReference* reference,
                     const Output& output) {
  const ComPtr<IEnvelope> extent = MakeEnvelope(box, reference);
  info.put_GeodataXform(MakeIdentityTransform(reference));
  info.put_NativeSpatialReference(reference);
  info.put_NativeExtent(extent);
  info.put_Extent(extent);
  info.put_Origin(nullptr);
  info.put_CellSize(Make<Pnt>(cell.x, cell.y));
  info.put_LODInfos(MakeRasterLODInfos({cell}));
  info.put_ComputesOnAnyGrid(ToVariantBool(output.cells == Cells::OfReaderOnAnyMap));
}

static bool HaveSameSlices(const CubeInfo& a, const CubeInfo& b) {
  const auto areSame = [](const CubeDimension& one, const CubeDimension& other) {
    return EqualNoCase(one.name, other.name) && one.values == other.values &&
           SourceTime::CalendarOf(one).HasSameDatesAs(SourceTime::CalendarOf(other));
  };
  return std::ranges::equal(a.variables, b.variables, [&](const CubeVariable& one, const CubeVariable& other) {
    return std::ranges::equal(one.dimensions, other.dimensions, areSame);
  });
}

HRESULT DescribedOutput::Describe(Input& input, const Output& output) {
  const auto helper = Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
  if (!helper) return REGDB_E_CLASSNOTREG;
  // If the output has its own grid, which lies on the map, the input must be on the map, too.
  helper->put_ComputesOnAnyGrid(ToVariantBool(output.cells == Cells::OfReaderOnAnyMap || m_sharesGrid || output.grid));
  helper->put_ComputesOnlyRequestedBands(ToVariantBool(output.onlyRequestedBands));
  helper->put_PropertyMask(output.readOptions);
  const HRESULT result = helper->Init(static_cast<IRaster*>(input.raster));
  if (Failed(result)) return Refuse(/*argument=*/nullptr, result);
  helper->get_RasterInfo(&info);

  // The helper may have removed the raster's own transform, and may have changed the options because of classes.
  const ComPtr<IRaster> bound = CallGetter(helper, &IRasterFunctionHelper::get_Raster);
  PutReadSettings(output, CallGetter(helper, &IRasterFunctionHelper::get_PropertyMask));
  Replace(input, bound.Query<Raster>());
  m_keyProperties.describedBy = input.raster;
  m_isDescribedByInput = true;
  if (!m_commonSlices && !output.slices && !output.choosesSlices) RETURN_IF_FAILED(UseSlicesOfOtherInputs(input));
  if (m_commonSlices && !output.slices) CopyAttributesOf(input, m_commonSlices->cube.variables);
  return DescribeDifferences(output);
}

// If the described input has no slices, but another input has, the output gets these. If several inputs have slices,
// the output has those that all of them share.
HRESULT DescribedOutput::UseSlicesOfOtherInputs(const Input& described) {
  const ComPtr<MultidimensionalInfo> slicesOfInput = described.raster->Slices();
  std::vector<Input> series;
  bool haveSameSlices = slicesOfInput != nullptr;
  for (const ComPtr<Raster>& raster : m_openedRasters)
    if (const ComPtr<MultidimensionalInfo> slices = raster->Slices()) {
      series.emplace_back().raster = raster;
      haveSameSlices = haveSameSlices && HaveSameSlices(slicesOfInput->cube, slices->cube);
    }
  return haveSameSlices ? S_OK : ShareSlices(series);
}

HRESULT DescribedOutput::Describe(const Output& output) {
  if (!output.grid) return Refuse(/*argument=*/nullptr, E_INVALIDARG);
  return Describe(/*like=*/nullptr, MakeEnvelope(output.grid->extent, output.grid->reference), output);
}

HRESULT DescribedOutput::Describe(IRasterInfo3* like, IEnvelope* bounds, const Output& output) {
  constexpr double cellsOfLongerSide = 250;
  if (like) RETURN_IF_FAILED(CloneAs<IRasterInfo3>(like, &info));
  else if (!info) info = Create<IRasterInfo3>(CLSID_RasterInfo);
  if (!info) return REGDB_E_CLASSNOTREG;
  const ComPtr<IEnvelope> extent = CallGetter(info, &IRasterInfo::get_Extent);
  ComPtr<ISpatialReference> reference = CallGetter(info, &IRasterInfo::get_SpatialReference);
  const ComPtr<IPnt> cellSize = CallGetter(info, &IRasterInfo::get_CellSize);
  const std::int32_t bands = CallGetter(info, &IRasterInfo::get_BandCount);

  if (!IsValidSpatialReference(reference)) reference = ReferenceOf(extent);
  if (!IsValidSpatialReference(reference)) reference = ReferenceOf(bounds);
  WKSEnvelope box = CoordsOf(extent);
  const bool isAroundBounds = box.IsEmpty();
  if (isAroundBounds) {
    box = CoordsOf(bounds);
    if (box.IsEmpty()) return Refuse(/*argument=*/nullptr, E_INVALIDARG, u"The output has no extent.");
    if (const HRESULT result = Project(box, ReferenceOf(bounds), reference); Failed(result))
      return Refuse(/*argument=*/nullptr, result);
  }
  NumberPair cell = cellSize ? CoordsOf(cellSize) : NumberPair{};
  if (!(cell.x > 0 && cell.y > 0)) cell.x = cell.y = std::max(box.Width(), box.Height()) / cellsOfLongerSide;
  if (!(cell.x > 0)) return Refuse(/*argument=*/nullptr, E_CELL_SIZE);
  // The extent of a line or a point has no width or height, so one cell is centred on it.
  const auto widen = [](double& low, double& high, double size) {
    if (high > low) return;
    low -= size / 2;
    high = low + size;
  };
  widen(box.xmin, box.xmax, cell.x);
  widen(box.ymin, box.ymax, cell.y);
  if (isAroundBounds) {  // the cell size is exact, so the extent grows to whole cells
    constexpr double rounding = 1e-6;
    box.xmax = box.xmin + std::ceil(box.Width() / cell.x - rounding) * cell.x;
    box.ymin = box.ymax - std::ceil(box.Height() / cell.y - rounding) * cell.y;
  }

  PutCells(*info, box, cell, reference, output);
  m_hasOwnGrid = true;
  m_isDescribedByInput = false;
  RemoveColormapStatsHistograms(info);
  info->put_BandCount(std::max(bands, 1));
  info->put_ComputesOnlyRequestedBands(ToVariantBool(output.onlyRequestedBands));
  PutReadSettings(output, output.readOptions);
  return DescribeDifferences(output);
}

void DescribedOutput::PutReadSettings(const Output& output, std::int32_t options) {
  const InputAveraging means =
      output.values == ResultValues::FromUser ? InputAveraging::OfMeasurements : InputAveraging::AsReader;
  *m_readSettings = {options, output.onlyRequestedBands, output.choosesSlices, means};
}

HRESULT DescribedOutput::DescribeDifferences(const Output& output) {
  m_output = output;
  const ComPtr<MultidimensionalInfo> slices = output.slices.value_or(m_commonSlices);
  if (slices || output.slices) info->put_MdInfo(slices ? slices->Identity() : nullptr);
  // The new slices may contain what this Bind has found to be untrue.
  RemoveVariableAttributes(m_untrueVariableAttributes);
  if (const auto& grid = output.grid) {
    const NumberPair cell{grid->CellWidth(), grid->CellHeight()};
    if (!(cell.x > 0 && cell.y > 0)) return Refuse(/*argument=*/nullptr, E_CELL_SIZE);
    PutCells(*info, grid->extent, cell, grid->reference, output);
    m_hasOwnGrid = true;
    // Nearest neighbour on the output's own cells does not apply to inputs with other cells.
    if (const ComPtr<Raster>& input = m_keyProperties.describedBy) {
      RasterView cells = input->view;
      cells.grid = *grid;
      if (!cells.HasCellsOfDatasets()) m_readSettings->options &= ~ReadNeedForNearest;
    }
  }
  if (output.bands > 0) info->put_BandCount(output.bands);
  // With its own grid, the output may have pixels outside the input's footprint.
  m_keyProperties.staysWithinFootprint = output.values == ResultValues::AllFromInput && !output.grid;
  if (output.values != ResultValues::AllFromInput) info->RemoveStatisticsAndHistograms();
  if (output.noData || AreNewValues(output.values)) info->put_NoData(output.noData.value_or(Variant()));
  if (AreNewValues(output.values)) {
    DropValueFacts();
    ForgetClasses();
  } else if (const ComPtr<Raster>& input = m_keyProperties.describedBy;
             output.values == ResultValues::SameQuantity && input) {
    if (!input->view.HasMeans()) ForgetClasses();
    WarnOfMeans(*input);
  }

  if (const auto [type, rule] = output.pixelType; type != rstUnknown) {
    const bool isChosen = rule == OutputType::Chosen || rule == OutputType::Only;
    if (isChosen) m_pixelType = RequestedOrDeclaredType();  // ignores the type that an earlier Bind has remembered
    if (rule == OutputType::Always || (rule == OutputType::Remembered && m_pixelType == rstUnknown)) m_pixelType = type;
    RETURN_IF_FAILED(info->put_PixelType(isChosen ? type : m_pixelType));
  }
  MakeRoomForFractions();
  return S_OK;
}

bool DescribedOutput::MayChooseType() const {
  return HostOptions::Include(HostOptions::ChoosesTypes) && RequestedType() == rstUnknown;
}

bool DescribedOutput::RequestWiderType(rstPixelType type, TypeLimitation limitation) const {
  if (!MayChooseType()) return false;
  const rstPixelType narrowType = PixelTypeBeforeWidening();
  m_pixelType = m_typeBeforeWidening.type == rstUnknown ? type : CommonPixelType(m_pixelType, type);
  m_typeBeforeWidening = {narrowType, std::max(m_typeBeforeWidening.limitation, limitation)};
  return true;
}

static bool NeedsDouble(const BandOf& band) {
  const BasicRasterDataset::Description& about = band.dataset->About();
  return about.narrow.type != rstF32 && !Holds(rstF32, about.pixelType);
}

void DescribedOutput::LimitPrecision(std::span<const ComPtr<Raster>> inputs) const {
  const bool isWidened = m_typeBeforeWidening.type != rstUnknown;  // then files get the type that holds all results
  if (!isWidened && MayChooseType() && PixelType() == rstF64 && !AnyBand(inputs, NeedsDouble))
    m_typeBeforeWidening = {rstF32, TypeLimitation::Range};
}

void DescribedOutput::MakeRoomForFractions() {
  const auto givesFractionsToFloatReaders = [](const BandOf& band) {
    return band.dataset->About().givesFractionsToFloatReaders;
  };
  const bool passesOnHiddenFractions = (AreOfInput(m_output.values) || m_output.keepsFractionsOfInputs) &&
                                       AnyBand(m_openedRasters, givesFractionsToFloatReaders);
  m_givesFractionsToFloatReaders = false;
  // A host that requests integers expects to lose fractions.
  if (!(m_output.givesFractions || passesOnHiddenFractions) || !IsInteger(PixelType()) || IsInteger(RequestedType()))
    return;
  const bool areMeans = m_output.values == ResultValues::SameQuantity;
  const ComPtr<Raster>& source = m_keyProperties.Source();
  const bool isBlurredImage = areMeans && source && IsImage(*source);
  const TypeLimitation limitation = areMeans ? TypeLimitation::FractionsOfMeans : TypeLimitation::Fractions;
  const rstPixelType type = AnyBand(m_openedRasters, NeedsDouble) ? rstF64 : CommonPixelType(PixelType(), rstF32);
  if (!isBlurredImage && RequestWiderType(type, limitation)) return;
  m_givesFractionsToFloatReaders = Part() != ExpressionPart::None;  // the next step of the expression reads them
  if (!m_givesFractionsToFloatReaders && !isBlurredImage && !m_output.roundsSilently) WarnOfLostFractions(*this);
}

void DescribedOutput::WarnOfMeans(const Raster& averaged) const {
  Warn(WarningOfDecibels(averaged));
  const String warning = WarningOfDirections(averaged);
  if (warning.empty()) return;
  m_averagedDirections = averaged.Copy();
  Warn(warning);
}

void DescribedOutput::WarnOfRotatedNorth(double degrees) const {
  constexpr double visible = 1;
  if (degrees >= visible)
    Warn(FormatString(u"North turns by up to %.0f degrees, so directions come out wrong. Do not reproject vectors.",
                      degrees));
}

rstPixelType DescribedOutput::PixelType() const {
  rstPixelType type = m_pixelType;
  if (type == rstUnknown && info) info->get_PixelType(&type);
  return type;
}

}  // namespace tovi
