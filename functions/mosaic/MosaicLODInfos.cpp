#include "platform/toolkit/catalogs/MosaicLODInfos.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {-1, -1, -1, -1, 1};  // by document version; -1: cannot be stored
constexpr PersistedClass about{CLSID_MosaicLODInfos, u"MosaicLODInfos", versions};

// For each mode of FindLevel: above this fraction of the way from the finer to the coarser level, the coarser is used.
constexpr double thresholds[] = {0.99, 0.5, 0.99, 0.01, 0.5};

HRESULT PutPositive(double value, double& out) {
  if (!(value > 0)) return E_INVALIDARG;
  out = value;
  return S_OK;
}

class MosaicLODInfos final : public Persisted<IMosaicLODInfos> {
 public:
  MosaicLODInfos() : Persisted(about) {}

  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(m_levels.size()), out); }
  HRESULT Add(double cellSize, double value) override {
    return Guard([&] { m_levels.push_back({cellSize, value}); });
  }
  HRESULT QueryLevel(std::int32_t index, double* cellSize, double* value) override {
    if (index < 0 || index >= std::ssize(m_levels)) return E_INVALIDARG;
    return HandOutLevel(m_levels[static_cast<std::size_t>(index)], cellSize, value);
  }
  HRESULT RemoveAll() override {
    m_levels.clear();
    return S_OK;
  }
  HRESULT put_ScaleDivisor(double value) override { return PutPositive(value, m_divisor); }
  HRESULT get_ScaleDivisor(double* out) override { return SetOut(m_divisor, out); }
  HRESULT put_ScaleMultiplier(double value) override { return PutPositive(value, m_multiplier); }
  HRESULT get_ScaleMultiplier(double* out) override { return SetOut(m_multiplier, out); }
  HRESULT FindLevel(double cellSize, std::int32_t mode, double* levelCellSize, double* value) override;

  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }

  // A stream contains only the numbers. Load adds its levels to the existing ones.
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Load(IStream* stream) override;
  void Persist(Archive& archive) override;

 private:
  struct Level {
    double cellSize, value;  // the value that items of this level have in the catalog's level field
  };
  static HRESULT HandOutLevel(const Level& level, double* cellSize, double* value) {
    if (!cellSize || !value) return E_POINTER;
    *cellSize = level.cellSize;
    *value = level.value;
    return S_OK;
  }

  std::vector<Level> m_levels;
  double m_divisor = 0, m_multiplier = 0;  // of requested cell sizes; 0 if not set
};

HRESULT MosaicLODInfos::FindLevel(double cellSize, std::int32_t mode, double* levelCellSize, double* value) {
  if (mode < 0 || mode >= std::ssize(thresholds)) return E_INVALIDARG;
  const double requested = m_divisor > 0 && m_multiplier > 0 ? cellSize * (m_multiplier / m_divisor) : cellSize;
  const Level *finer = nullptr, *coarser = nullptr;  // the nearest ones
  for (const Level& level : m_levels) {
    if (level.cellSize == requested) return HandOutLevel(level, levelCellSize, value);
    if (level.cellSize > requested && (!coarser || level.cellSize < coarser->cellSize)) coarser = &level;
    if (level.cellSize < requested && level.cellSize > 0 && (!finer || level.cellSize > finer->cellSize))
      finer = &level;
  }
  if (!finer && !coarser) return E_FAIL;
  if (!finer) return HandOutLevel(*coarser, levelCellSize, value);
  const double threshold = thresholds[static_cast<std::size_t>(mode)];
  const bool takesCoarser = coarser && requested - finer->cellSize > (coarser->cellSize - finer->cellSize) * threshold;
  return HandOutLevel(takesCoarser ? *coarser : *finer, levelCellSize, value);
}

HRESULT MosaicLODInfos::Save(IStream* stream, bool) {
  if (!stream) return E_POINTER;
  const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), versions);
  if (version < 1) return E_FAIL;
  RETURN_IF_FAILED(Write(stream, version));
  RETURN_IF_FAILED(Write(stream, static_cast<std::int32_t>(m_levels.size())));
  for (const Level& level : m_levels) RETURN_IF_FAILED(Write(stream, level));
  RETURN_IF_FAILED(Write(stream, m_divisor));
  return Write(stream, m_multiplier);
}

HRESULT MosaicLODInfos::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    std::int32_t count = 0;
    RETURN_IF_FAILED(Read(stream, version));
    if (version > versions[std::ssize(versions) - 1]) return E_FAIL;
    RETURN_IF_FAILED(Read(stream, count));
    for (std::int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(Read(stream, m_levels.emplace_back()));
    RETURN_IF_FAILED(Read(stream, m_divisor));
    return Read(stream, m_multiplier);
  });
}

// For XML and JSON. Older documents lack all of these fields, and do not change the object.
void MosaicLODInfos::Persist(Archive& archive) {
  std::vector<double> numbers;
  for (const Level& level : m_levels) numbers.insert(numbers.end(), {level.cellSize, level.value});
  ComPtr<IDoubleArray> levels = MakeDoubleArray(numbers);
  archive(u"Levels", levels, u"ArrayOfDouble");
  archive(u"ScaleDivisor", m_divisor);
  archive(u"ScaleMultiplier", m_multiplier);
  if (!archive.reads) return;
  numbers = ElementsOf(levels.Get());
  m_levels.clear();
  for (std::size_t i = 1; i < numbers.size(); i += 2) m_levels.push_back({numbers[i - 1], numbers[i]});
}

const ObjectMapEntry entry({about.clsid, about.name, CreateObject<MosaicLODInfos>});

}  // namespace
}  // namespace tovi
