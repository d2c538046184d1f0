// Rasters inside a file with several, like "scene.nc\wind", files that are read through a processing template, like
// "scene.xml\Reflectance", and whole files, like "scene.nc\Container". These files are never changed: what is computed
// about a raster is stored in a chain beside the file, which is opened from then on.
#pragma once

#include "platform/host/datasets/Dataset.h"
#include "platform/parallel/Edits.h"
#include "platform/runtime/Part.h"

namespace tovi {

class FunctionRasterDataset;

// A raster inside a file with several, or that file as a whole.
struct ProductItem {
  String path, item;
  bool isWhole = false;
  bool isHypercube = false;  // its rasters are the variables of a multidimensional source
  bool keepsExtension =
      false;  // another product, like "scene.hdf" beside "scene.nc", has the sidecar file "scene.zfrx"

  String Path() const;
  String ShownName() const;
  String SideFile() const;  // the file that stores what was computed about the item
};

class DatasetProduct final : public Part<IRasterDatasetContainer> {
 public:
  explicit DatasetProduct(FunctionRasterDataset& dataset);

  HRESULT Open(TextView path);
  HRESULT SaveSideFile();  // stores what was computed about the item
  void Clear() { m_item = {}; }

  explicit operator bool() const { return !Item().path.empty(); }  // whether the dataset is an item of a product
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
    void* const found = Part::Find(wanted);
    return found && IsContainer() ? found : nullptr;
  }

 private:
  bool OpenSideFile(ProductItem& product);
  HRESULT Bind(const ProductItem& product);
  std::vector<String> ItemNames() const;

  FunctionRasterDataset& m_dataset;
  ProductItem m_item;
};

}  // namespace tovi
