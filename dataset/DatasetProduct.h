// A product is a file or folder with several rasters. Its items are rasters, like "scene.nc\wind", results of
// processing templates, like "scene.xml\Reflectance", and the whole product, like "scene.nc\Container". Products are
// never changed: the statistics of an item are stored in a sidecar file with its chain, which is opened from then on.
#pragma once

#include "dataset/DatasetPart.h"
#include "platform/host/datasets/Dataset.h"
#include "platform/parallel/Edits.h"

namespace tovi {

struct ProductItem {
  String source, item;          // the path of the file or folder, and the name of the raster or template
  bool isWholeProduct = false;  // `item` is empty
  bool isHypercube = false;     // the product's rasters are the variables of a multidimensional source
  // The sidecar file is "scene.nc.zfrx", because "scene.zfrx" belongs to another product, like "scene.hdf".
  bool sideFileKeepsExtension = false;

  String Path() const;       // like "scene.nc\wind"
  String ShownName() const;  // for users, like "wind_scene"
  String SideFile() const;   // the path of the sidecar file
};

class DatasetProduct final : public DatasetPart<IRasterDatasetContainer> {
 public:
  using DatasetPart::DatasetPart;

  HRESULT Open(TextView path);
  HRESULT SaveSideFile();
  void Clear() { m_item = {}; }

  explicit operator bool() const { return !Item().source.empty(); }  // whether the dataset is an item of a product
  ProductItem Item() const {
    return WithReadLock([&] { return m_item; });
  }
  bool IsContainer() const;
  HRESULT Subsets(IEnumDataset** out);

  HRESULT get_IsContainer(VARIANT_BOOL* out) override { return SetOut(VARIANT_TRUE, out); }
  HRESULT get_ItemCount(std::int32_t* out) override;
  HRESULT get_ItemName(std::int32_t index, BSTR* out) override;
  HRESULT get_ItemPath(std::int32_t index, BSTR* out) override;
  HRESULT get_ItemDatasetName(std::int32_t index, IName** out) override;
  HRESULT OpenItem(std::int32_t index, IRasterDataset** out) override;
  HRESULT OpenItemByName(const char16_t* name, IRasterDataset** out) override;

 protected:
  void* Find(const GUID& wanted) noexcept override {
    void* const found = AggregatedObject::Find(wanted);
    return found && IsContainer() ? found : nullptr;
  }

 private:
  bool OpenSideFile(ProductItem& product);
  HRESULT Bind(const ProductItem& product);
  std::vector<String> ItemNames() const;

  ProductItem m_item;
};

}  // namespace tovi
