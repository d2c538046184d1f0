/*
 * Answers which level of detail belongs to a cell size, either from a source object or with level
 * numbers of its own. With a source, questions about levels and sizes are passed on. When
 * synthesizing, GetLevelEx compares the requested size with the last one, stores it if it differs
 * and moves on to the next number; GetCellSize then knows the size of that latest level alone. A
 * caller must therefore ask for the size of a level before it requests a level for another size.
 */
#include "framework/SimpleRasterLODInfos.h"

#include <algorithm>

namespace tovi {
namespace {

constexpr std::int32_t rollingLevels = 8;

class SimpleRasterLODInfos final : public Object<IRasterLODInfos3, ISimpleRasterLODInfoImpl, IClone> {
 public:
  static constexpr GUID iid = "6A1B0C5E-2F43-4E0D-8E57-93D2C4A7B816"_guid;

  // A source is ignored when levels are synthesized, so the tests of m_source then lead to the
  // members below. If neither applies, GetLevelEx and GetCellSize return E_FAIL.
  SimpleRasterLODInfos(IUnknown* source, bool synthesize, double x, double y)
      : m_source(synthesize ? nullptr : Query<IRasterLODInfos3>(source)),
        m_synthesize(synthesize),
        m_minimum{x, y},
        m_baseLevel(synthesize ? 42 : 30) {}

  HRESULT get_BaseLevel(std::int32_t* out) override {
    if (m_source) return m_source->get_BaseLevel(out);
    return Answer(m_baseLevel, out);
  }
  HRESULT GetLevel(double x, double y, std::int32_t* out) override { return GetLevelEx(x, y, 0, out); }
  HRESULT GetCellSize(std::int32_t level, double* x, double* y) override {
    if (!x || !y) return E_POINTER;
    if (m_source) return m_source->GetCellSize(level, x, y);
    // Earlier levels fail here, because their sizes were overwritten.
    if (!m_synthesize || level != m_baseLevel + m_counter) return E_FAIL;
    *x = m_current.x;
    *y = m_current.y;
    return S_OK;
  }
  HRESULT GetLevelEx(double x, double y, std::int32_t reserved, std::int32_t* out) override {
    if (m_source) return m_source->GetLevelEx(x, y, reserved, out);
    if (!out) return E_POINTER;
    if (!m_synthesize) return E_FAIL;
    const PointPair asked{std::max(m_minimum.x, x), std::max(m_minimum.y, y)};
    // The difference is relative to the wanted size. The negated comparison also accepts NaN, so 0
    // against 0, which divides 0 by 0, counts as near.
    const auto near = [](double current, double wanted) { return !(std::fabs(current - wanted) / wanted > 1e-10); };
    if (!near(m_current.x, asked.x) || !near(m_current.y, asked.y)) {
      m_current = asked;  // only the last size is remembered
      // Numbers repeat after eight changes: from 42 they go to 43 and on to 49, then back to 42.
      m_counter = (m_counter + 1) % rollingLevels;
    }
    return Answer(m_baseLevel + m_counter, out);
  }
  HRESULT Reproject(ISpatialReference* reference, IEnvelope* extent) override {
    return m_source ? m_source->Reproject(reference, extent) : S_FALSE;
  }
  HRESULT FirstHostOperation(VARIANT* value) override {
    return m_source ? m_source->FirstHostOperation(value) : S_FALSE;
  }
  HRESULT SecondHostOperation(VARIANT* value) override {
    return m_source ? m_source->SecondHostOperation(value) : S_FALSE;
  }
  HRESULT SetSourceValue(double value) override {
    const auto source = m_source.Query<ILODSourceValue>();
    return source ? source->put_SourceValue(value) : S_FALSE;
  }

  HRESULT Clone(IClone** out) override {
    if (!out) return E_POINTER;
    return Guard([&]() -> HRESULT {
      auto copy = Make<SimpleRasterLODInfos>(nullptr, m_synthesize, m_minimum.x, m_minimum.y);
      RETURN_IF_FAILED(copy->Assign(this));
      return HandOut(copy, out);
    });
  }
  HRESULT Assign(IClone* source) override {
    const auto other = Query<SimpleRasterLODInfos>(source);
    if (!other) return E_INVALIDARG;
    // The copy gets its own clone of the source. This comes first, so that a failure leaves the
    // level state below as it was.
    RETURN_IF_FAILED(CloneAs<IRasterLODInfos3>(other->m_source.Get(), &m_source));
    m_synthesize = other->m_synthesize;
    m_minimum = other->m_minimum;
    m_current = other->m_current;
    m_baseLevel = other->m_baseLevel;
    m_counter = other->m_counter;
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = VARIANT_FALSE;
    const auto source = m_source.Query<IClone>();
    return source ? source->IsEqual(other, out) : S_FALSE;
  }

 protected:
  // Lets Assign query another object for this very class and read its private members.
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

 private:
  ComPtr<IRasterLODInfos3> m_source;
  bool m_synthesize;
  PointPair m_minimum, m_current;
  std::int32_t m_baseLevel, m_counter = 0;
};

}  // namespace

ComPtr<IRasterLODInfos> MakeSimpleRasterLODInfos(IUnknown* source, bool synthesize, double minCellSizeX,
                                                 double minCellSizeY) {
  return Make<SimpleRasterLODInfos>(source, synthesize, minCellSizeX, minCellSizeY);
}

}  // namespace tovi
