#include "platform/pelmora/catalogs/ListedChains.h"

#include "platform/pelmora/binding/PixelPrecision.h"

namespace tovi {

const Provider itemsOfMosaics(datasetsListedBy, [](IUnknown* function) {
  const auto list = Query<IListedChains>(function);
  return list ? list->ListedChains() : std::vector<ComPtr<BasicRasterDataset>>();
});

}  // namespace tovi
