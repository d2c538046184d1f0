// Rasters inside files of several, like "scene.nc\wind", a file through a processing template, "scene.xml\Reflectance",
// and a file as a whole, "scene.nc\Container". Nobody writes into the file: what is computed about a raster is kept in
// a chain beside it, which is opened from then on.
#pragma once

#include "platform/host/datasets/Dataset.h"
#include "platform/parallel/Edits.h"
#include "platform/runtime/Part.h"

namespace tovi {

class FunctionRasterDataset;

// A raster inside a file of several, or that file as a whole.
struct ProductItem {
  String path, item;
  bool isWhole = false;
  bool isHypercube = false;  // its rasters are the variables of a multidimensional source
  bool hasNamesake = false;  // whose side file has the plain name

  String Path() const;
  String ShownName() const;
  String SideFile() const;  // keeps what was computed about it
};

class DatasetProduct final : public Part<IRasterDatasetContainer> {
 public:
  explicit DatasetProduct(FunctionRasterDataset& dataset);

  HRESULT Open(TextView path);
  HRESULT Keep();  // what was computed about it
  void Forget() { m_item = {}; }

  explicit operator bool() const { return !Item().path.empty(); }  // the dataset stands for one
  ProductItem Item() const {
    return AskHeld([&] { return m_item; });
  }
  bool IsContainer() const;
  HRESULT Subsets(IEnumDataset** out);

  HRESULT get_IsContainer(VARIANT_BOOL* out) override { return Answer(VARIANT_TRUE, out); }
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
