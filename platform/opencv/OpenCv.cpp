#include "platform/opencv/OpenCv.h"

#include "platform/runtime/LateLibrary.h"

namespace tovi {

HRESULT OpenCv::Load(const OpenCv*& out) {
  out = LoadSymbol<const OpenCv>(u"libquarnelopencv.so", "quarnelOpenCv");
  return out ? S_OK : E_FAIL;
}

HRESULT LoadTrees(std::span<const std::uint8_t> bytes, std::int32_t variables, TextView source,
                  std::unique_ptr<const RandomTrees>& out) {
  const OpenCv* openCv = nullptr;
  RETURN_IF_FAILED(OpenCv::Load(openCv));
  return openCv->loadTrees(bytes, variables, source, out);
}

}  // namespace tovi
