/*
 * Registers a class that can be created by its ID and reports that ID, but does no resampling of
 * its own.
 */
#include "platform/host/rasters/PackedColours.h"

namespace tovi {
namespace {

class PackedColorResampler final : public Object<IValueResampler> {
 public:
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_PackedColorResampler, out); }
};

const ClassRegistration packedClass{CLSID_PackedColorResampler, u"PackedColorResampler",
                                    CreateObject<PackedColorResampler>};

}  // namespace
}  // namespace tovi
