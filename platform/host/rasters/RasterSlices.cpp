// The slices of a raster, for hosts and for functions on lists of rasters.
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {
namespace {

// Iterates over the selected slices of a raster, each as a raster that is fixed to it.
class SliceRasters final : public Object<IRasterEnumeration> {
 public:
  SliceRasters(const Raster& raster, const CubeInfo& cube, const SliceSelection& selection) : m_raster(raster.Copy()) {
    for (const Slice& slice : selection.Slices()) m_slices.push_back(cube.DefinitionOf(slice));
  }

  HRESULT Next(IRaster** out) override {
    return GuardOut(out, [&] { return m_next == m_slices.size() ? S_FALSE : CopyToOut(At(m_next++), out); });
  }
  HRESULT Reset() override { return SetMember(m_next, 0); }
  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(m_slices.size()), out); }
  HRESULT GetAll(IArray** out) override {
    return Guard([&] {
      const ComPtr<IArray> rasters = MakeObjectArray();
      for (std::size_t i = 0; i < m_slices.size(); ++i) rasters->Add(At(i)->Identity());
      return CopyToOut(rasters, out);
    });
  }

 private:
  ComPtr<Raster> At(std::size_t index) const {
    const ComPtr<Raster> slice = m_raster->Copy();
    slice->view.slices = m_slices[index];
    slice->view.slicesAreFixed = true;
    return slice;
  }

  const ComPtr<Raster> m_raster;
  std::vector<SliceDefinition> m_slices;
  std::size_t m_next = 0;
};

}  // namespace

ComPtr<Raster> Raster::SliceAt(const SliceDefinition& definition) {
  if (!Slices()) return this;
  const ComPtr<Raster> slice = Copy();
  if (!definition.entries.empty()) slice->view.slices = definition;
  // Leaves out the slice's index, which is valid only for this selection.
  const SliceDefinition exact = DefinitionForSources(slice->Slices()->cube, /*definition=*/{}, /*wantsSeries=*/false);
  if (!exact.entries.empty()) slice->view.slices = {.entries = exact.entries};
  slice->view.slicesAreFixed = true;
  return slice;
}

std::vector<ComPtr<Raster>> Raster::EachSlice() {
  const ComPtr<MultidimensionalInfo> info = Slices();
  if (!info) return {this};
  return ListOf(MatchSlices(info->cube, /*definition=*/{}).Slices(),
                [&](const Slice& slice) { return SliceAt(info->cube.DefinitionOf(slice)); });
}

void* Raster::Find(const GUID& wanted) noexcept {
  if (wanted == iid) return this;
  if (wanted == IMultidimensionalRaster::iid) {
    const auto hasSlices = [](const BandOf& band) { return band.dataset->About().slices != nullptr; };
    if (view.slicesAreFixed || std::ranges::none_of(view.bands, hasSlices)) return nullptr;
  }
  if (wanted == IRasterCollectionMarker::iid &&
      (view.slicesAreFixed || !view.Dataset() || !view.Dataset()->HasCatalog()))
    return nullptr;
  return Object::Find(wanted);
}

HRESULT Raster::get_Definition(IMultidimensionalDefinition** out) {
  return GuardOut(out,
                  [&] { return view.slices.entries.empty() ? S_OK : CopyToOut(MakeDefinition(view.slices), out); });
}
HRESULT Raster::put_Definition(IMultidimensionalDefinition* definition) {
  if (view.slicesAreFixed) return S_FALSE;
  return Guard([&] { view.slices = ValueOf(definition); });
}
HRESULT Raster::get_MultidimensionalInfo(IMultidimensionalInfo** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const ComPtr<MultidimensionalInfo> info = Slices();
    return info ? CopyToOut(info, out) : S_FALSE;
  });
}
HRESULT Raster::get_SliceCount(std::int32_t* out) {
  return Guard([&] {
    const ComPtr<MultidimensionalInfo> info = Slices();
    return SetOut(info ? static_cast<std::int32_t>(info->cube.SliceCount()) : 0, out);
  });
}
// Unlike get_SliceCount, also counts variables that have a single layer instead of slices.
HRESULT Raster::get_RasterCount(std::int32_t* out) {
  return Guard([&] {
    const ComPtr<MultidimensionalInfo> info = Slices();
    const std::int64_t count = info ? MatchSlices(info->cube, /*definition=*/{}).RasterCount() : 1;
    return SetOut(static_cast<std::int32_t>(std::max<std::int64_t>(count, 1)), out);
  });
}
HRESULT Raster::get_VariableNames(IStringArray** out) {
  return Guard([&] {
    const ComPtr<MultidimensionalInfo> info = Slices();
    const auto names = info ? ListOf(info->cube.variables, &CubeVariable::name) : std::vector<String>();
    return CopyToOut(MakeStringArray(names), out);
  });
}
HRESULT Raster::GetSliceEnumeration(IRasterEnumeration** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const ComPtr<MultidimensionalInfo> info = Slices();
    if (!info) return S_FALSE;
    return CopyToOut(Make<SliceRasters>(*this, info->cube, MatchSlices(info->cube, /*definition=*/{})), out);
  });
}
HRESULT Raster::GetSliceRasters(IArray** out) {
  ComPtr<IRasterEnumeration> slices;
  RETURN_IF_FAILED(GetSliceEnumeration(&slices));
  return slices ? slices->GetAll(out) : CopyToOut(MakeObjectArray(), out);
}

}  // namespace tovi
