// The cell sizes of a raster's levels of detail (LOD).
#include "platform/host/rasters/RasterInfo.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass about{"94731FD9-83E6-43A6-908F-AD3592A9A9A0"_guid, u"RasterLODInfos", versions};

class RasterLODInfos final : public Persisted<IRasterLODInfos3, IClone> {
 public:
  explicit RasterLODInfos(std::vector<NumberPair> cellSizes = {})
      : Persisted(about), m_cellSizes(std::move(cellSizes)) {}

  HRESULT get_BaseLevel(std::int32_t* out) override { return SetOut(0, out); }
  HRESULT GetLevel(double x, double y, std::int32_t* out) override { return GetLevelEx(x, y, /*reserved=*/0, out); }
  HRESULT GetCellSize(std::int32_t level, double* x, double* y) override {
    if (!x || !y) return E_POINTER;
    if (level < 0 || level >= std::ssize(m_cellSizes)) return E_FAIL;
    const NumberPair& size = m_cellSizes[static_cast<std::size_t>(level)];
    *x = size.x;
    *y = size.y;
    return S_OK;
  }
  // Returns the coarsest level that loses no detail; 0 if all do, -1 if there are no levels.
  HRESULT GetLevelEx(double x, double y, std::int32_t, std::int32_t* out) override {
    if (!out) return E_POINTER;
    constexpr double tolerance = 1 + 1e-6;
    std::int32_t found = m_cellSizes.empty() ? -1 : 0;
    double widest = 0;
    for (std::size_t level = 0; level < m_cellSizes.size(); ++level) {
      const NumberPair& size = m_cellSizes[level];
      if (size.x > x * tolerance || size.y > y * tolerance || size.x < widest) continue;
      found = static_cast<std::int32_t>(level);
      widest = size.x;
    }
    return SetOut(found, out);
  }
  HRESULT Reproject(ISpatialReference* reference, IEnvelope* extent) override {
    const WKSEnvelope original = CoordsOf(extent);
    WKSEnvelope projected = original;
    if (!(original.Width() > 0 && original.Height() > 0)) return E_INVALIDARG;
    RETURN_IF_FAILED(Project(projected, ReferenceOf(extent), reference));
    for (NumberPair& size : m_cellSizes)
      size = {size.x * projected.Width() / original.Width(), size.y * projected.Height() / original.Height()};
    return S_OK;
  }
  // Only a host's own kind of levels defines these two.
  HRESULT FirstHostOperation(VARIANT*) override { return S_FALSE; }
  HRESULT SecondHostOperation(VARIANT*) override { return S_FALSE; }

  HRESULT Clone(IClone** out) override { return CloneByStream(*this, out); }
  HRESULT Assign(IClone* source) override { return AssignByStream(*this, source); }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

  void Persist(Archive& archive) override {
    std::vector<double> numbers;
    for (const NumberPair& size : m_cellSizes) numbers.insert(numbers.end(), {size.x, size.y});
    ComPtr<IDoubleArray> sizes = MakeDoubleArray(numbers);
    archive(u"CellSizes", sizes, u"ArrayOfDouble");
    if (!archive.reads) return;
    numbers = ElementsOf(sizes.Get());
    m_cellSizes.clear();
    for (std::size_t i = 1; i < numbers.size(); i += 2) m_cellSizes.push_back({numbers[i - 1], numbers[i]});
  }

 private:
  std::vector<NumberPair> m_cellSizes;  // of level 0, 1, …
};

}  // namespace

ComPtr<IRasterLODInfos> MakeRasterLODInfos(std::vector<NumberPair> cellSizes) {
  return Make<RasterLODInfos>(std::move(cellSizes));
}

const ClassRegistration RasterLODInfosClass{about.clsid, about.name, CreateObject<RasterLODInfos>};

}  // namespace tovi
