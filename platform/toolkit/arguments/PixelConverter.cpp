// The standard pixel converter: rounds values and clamps them to the target's type.
#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/arguments/FunctionInterfaces.h"

namespace tovi {
namespace {

class PixelConverter final : public Object<IPixelConverter> {
 public:
  HRESULT Convert(IPixelBlock* source, IPixelBlock* target) override {
    const ComPtr<PixelBlock> from = Query<PixelBlock>(source), to = Query<PixelBlock>(target);
    if (!from || !to) return E_INVALIDARG;
    if (from->Bands() != to->Bands()) return S_FALSE;  // only the caller knows which bands are needed
    return Guard([&] { return tovi::Convert(*from, *to); });
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_PixelConverter, out); }
};

const ClassRegistration PixelConverterClass{CLSID_PixelConverter, u"PixelConverter", CreateObject<PixelConverter>};

}  // namespace
}  // namespace tovi
