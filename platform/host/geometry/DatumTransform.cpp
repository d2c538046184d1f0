/*
 * Holds a transformation for the host and tells whether two references can be projected into each
 * other. Prepare looks for a transformation with ThreadTransformation only if the references need
 * projecting, and does not use what Init stored.
 */
#include "platform/host/geometry/DatumTransform.h"

#include "platform/host/geometry/Projecting.h"

namespace tovi {
namespace {

class DatumTransformHelper final : public Object<IDatumTransformHelper> {
 public:
  HRESULT Init(IUnknown* transformation, ISpatialReference* geographic) override {
    m_transformation = transformation;
    m_geographic = geographic;
    return S_OK;
  }
  HRESULT Prepare(ISpatialReference* from, ISpatialReference* to, std::int32_t) override {
    // With equal references, for instance, the left side alone decides, and a lookup that finds
    // nothing gives E_FAIL.
    return !NeedProjecting(from, to) || ThreadTransformation(from, to) ? S_OK : E_FAIL;
  }
  HRESULT get_Transformation(IUnknown** out) override { return CopyToOut(m_transformation, out); }

 private:
  ComPtr<IUnknown> m_transformation;
  ComPtr<ISpatialReference> m_geographic;
};

const ClassRegistration helperClass(CLSID_DatumTransformHelper, u"DatumTransformHelper",
                                    CreateObject<DatumTransformHelper>);

}  // namespace
}  // namespace tovi
