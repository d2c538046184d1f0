#include "platform/toolkit/binding/GeoreferenceCheck.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Units.h"
#include "platform/host/geometry/VerticalSystem.h"
#include "platform/host/rasters/SensorTransform.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/ShellText.h"
#include "platform/toolkit/binding/BoundArguments.h"
#include "platform/toolkit/binding/CommonPacking.h"

namespace tovi {

// Images and masks may also have a vertical datum. A second band may contain the errors of the heights.
static bool MayBeHeights(const Raster& raster) {
  if (raster.BandCount() > 2 || PixelSize(raster.view.pixelType) < 2 || MovesPixels(raster.view.transform) ||
      raster.FactsOf(0).AreOfCodes())
    return false;
  const String unit = raster.FactsOf(0).unit;
  return unit.empty() || IsLength(StringToToviUnits(unit));
}

// Returns whether the values are depths, according to the vertical datum or the variable. None for heights of the sea
// surface, which are added to depths, and for depths of groundwater, which are subtracted from heights.
static std::optional<bool> StatesDepths(const Raster& raster) {
  const BasicRasterDataset* const dataset = raster.view.Dataset();
  if (const VerticalSystem system = VerticalSystemOf(dataset ? dataset->About().reference : nullptr);
      !system.name.empty())
    return system.countsDown;
  const ComPtr<MultidimensionalInfo> slices = raster.Slices();
  if (!slices || slices->cube.variables.empty()) return std::nullopt;
  const OwnProperties& about = slices->cube.variables.front().properties;
  const String name = about.Text(u"standard_name");
  if (name.find(u"water_table") != String::npos) return std::nullopt;
  if (EqualNoCase(about.Text(u"positive"), u"down") || name.find(u"depth_below") != String::npos) return true;
  if (name.starts_with(u"height_above") || name.find(u"altitude") != String::npos) return false;
  return std::nullopt;
}

bool HoldsDepths(const Raster& raster) { return StatesDepths(raster).value_or(false) && MayBeHeights(raster); }

String DescribeMissingReference(const Raster& raster, TextView consequence) {
  const String path = FileOfRaster(raster);
  return FormatString(
      raster.Slices() ? u"%s has no spatial reference, %s. Set one: render Reproject Raster=%s "
                        u"SpatialReference=EPSG:CODE -o placed.nc"
                      : u"%s has no spatial reference, %s. Set one: gdal_translate -a_srs EPSG:CODE %s placed.tif",
      path.empty() ? u"One of the rasters" : FileOf(path), consequence, QuoteForShell(path.empty() ? u"FILE" : path));
}

void CopyMissingReference(const ComPtr<Raster>& other, ComPtr<Raster>& raster) {
  if (!other || IsValidSpatialReference(raster->view.grid.reference) || MovesPixels(raster->view.transform)) return;
  raster = raster->Copy();
  raster->view.grid.reference = other->view.grid.reference;
}

HRESULT CheckCells(const BoundArguments& binding, const char16_t* size, const WKSEnvelope& raster, const Grid& out) {
  const bool isLarger = out.CellWidth() > 2 * raster.Width() && out.CellHeight() > 2 * raster.Height();
  if (!IsGeographic(out.reference) || !isLarger) return S_OK;
  return binding.Refuse(
      size, E_INVALIDARG,
      FormatString(u"The cells would be %.4g degrees wide, and the raster is %.3g.", out.CellWidth(), raster.Width()));
}

GeoreferenceCheck::Heights GeoreferenceCheck::HeightsOf(const Raster& raster, ISpatialReference* reference) {
  const VerticalSystem heights = VerticalSystemOf(reference);
  if (!MayBeHeights(raster)) return {};
  return {heights.name, heights.level, StatesDepths(raster)};
}

bool GeoreferenceCheck::Heights::HasSameZeroAndDirection(const Heights& other) const {
  if (countsDown != other.countsDown) return false;
  return system.empty() || other.system.empty() || EqualNoCase(level, other.level);
}

void GeoreferenceCheck::Add(const Raster& raster) {
  const RasterView& view = raster.view;
  const BasicRasterDataset* const dataset = view.Dataset();
  if (!dataset || view.grid.extent.IsEmpty() || dataset->About().isUnbounded) return;
  if (!IsValidSpatialReference(view.grid.reference)) {
    // An image with a transform needs no spatial reference of its own.
    constexpr std::size_t mostWarnings = 3;
    if (!MovesPixels(view.transform) && !MovesPixels(dataset->About().transform) &&
        m_rastersWithoutReference.size() < mostWarnings)
      m_rastersWithoutReference.push_back({raster.Copy(), view.grid.extent});
    return;
  }
  // The view may have the common grid of several rasters, so its dataset tells where the raster lies.
  const BasicRasterDataset::Description& about = dataset->About();
  WKSEnvelope extent = about.extent;
  if (!IsValidSpatialReference(about.reference)) return;
  const Heights heights = HeightsOf(raster, about.reference);
  if (heights.countsDown && std::ranges::find(m_heights, heights) == m_heights.end()) m_heights.push_back(heights);
  if (!m_reference) m_reference = about.reference;
  m_haveOneReference = m_haveOneReference && !NeedProjecting(about.reference, m_reference);
  if (Succeeded(Project(extent, about.reference, m_reference))) m_extent = Union(m_extent, extent);
}

std::vector<String> GeoreferenceCheck::Assumptions() const {
  std::vector<String> texts;
  BString name;
  if (m_reference && !m_haveOneReference) m_reference->get_Name(&name);
  const String assumed = m_haveOneReference ? u"that of the others" : String(name.Text());
  for (const RasterWithoutReference& other : m_rastersWithoutReference)
    if (m_reference) texts.push_back(DescribeMissingReference(*other.raster, u"so " + assumed + u" is assumed"));
  return texts;
}

String GeoreferenceCheck::DifferingHeights() const {
  for (const Heights& heights : m_heights)
    for (const Heights& other : m_heights) {
      if (heights.HasSameZeroAndDirection(other)) continue;
      if (heights.system.empty() || other.system.empty())
        return u"One raster holds depths, another heights. Convert depths to heights by LocalOperation with "
               u"Operation=Negate.";
      return FormatString(
          u"The rasters state the vertical systems '%s' and '%s'. Convert one by Reproject with VCS=true.",
          heights.system, other.system);
    }
  return {};
}

void GeoreferenceCheck::AddWarnings(const BoundArguments& binding) const {
  for (const String& assumption : Assumptions()) binding.Warn(assumption);
  binding.Warn(DifferingHeights());
}

String GeoreferenceCheck::Problem() const {
  constexpr double tooFar = 1000;  // times the area of the rasters
  const auto area = [](const WKSEnvelope& box) { return box.Width() * box.Height(); };
  for (const RasterWithoutReference& other : m_rastersWithoutReference)
    if (m_reference && area(Union(m_extent, other.extent)) > tooFar * (area(m_extent) + area(other.extent)))
      return DescribeMissingReference(*other.raster, u"and its coordinates are far away from the other rasters");
  return {};
}

}  // namespace tovi
