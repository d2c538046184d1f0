// Operations on the whole dataset for hosts and their tools: copies, with or without the data that the chain reads, and
// attribute tables.
#pragma once

#include "dataset/DatasetPart.h"
#include "platform/host/datasets/SaveAs.h"
#include "platform/host/rasters/DatasetInterfaces.h"

namespace tovi {

class Relocation;

class DatasetTools final : public DatasetPart<ISaveAs2, ISaveAsImpl, IItemPaths, IRasterDatasetImpl> {
 public:
  using DatasetPart::DatasetPart;

  // Saves the chain with copies of its data. Unlike SaveAs, never replaces a file.
  HRESULT Copy(const char16_t* name, IWorkspace* workspace, IDataset** out);

  HRESULT SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) override;
  HRESULT CanSaveAs(const char16_t* format, VARIANT_BOOL* out) override;
  HRESULT SaveAsRasterDataset(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                              IRasterStorageDef* storage, IRasterDataset** out) override;
  HRESULT SaveAsRasterDatasetEx(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                IRasterStorageDef* storage, IPropertySet* properties, IRasterDataset** out) override;
  HRESULT GetPaths(IStringArray** out) override;
  HRESULT ReplacePaths(IStringArray* old, IStringArray* replacements) override;

  HRESULT CopyRasterDataset(const char16_t* name, IWorkspace* workspace, IDataset** out) override {
    return Copy(name, workspace, out);
  }
  HRESULT get_IsGeoreferenced(VARIANT_BOOL* out) override;
  HRESULT CreateAttributeTableName(BSTR* out) override;
  HRESULT get_AttributeTable(ITable** out) override;
  HRESULT GetRasterInfoFlag(VARIANT_BOOL* out) override;  // whether the function computes only the requested bands
  HRESULT CopyToFolder(const char16_t* folder, VARIANT_BOOL reserved, IDataset** out) override;
  // `product` is a stream with an object of the host that reads the same data. It is replaced by one that reads the
  // copies.
  HRESULT ExportToFolder(const char16_t* folder, VARIANT_BOOL reserved, VARIANT* product, IDataset** out) override;
  HRESULT BuildAttributeTable() override;
  // From the distinct values of the pixels, and the number of pixels with each.
  HRESULT BuildAttributeTableFromUVCM(IDoubleArray* values, IDoubleArray* counts) override;
  HRESULT DeleteSelf() override;
  HRESULT CanResample(VARIANT_BOOL* out) override;          // whether the function computes on any grid
  HRESULT CreateCopyWithNewPaths(IDataset** out) override;  // reads the same data, but gets its own caches
  HRESULT AlterNoDataValue(const VARIANT& value) override;

 private:
  HRESULT SaveWithData(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out);
  HRESULT CopyWithData(Relocation& relocation, ComPtr<FunctionRasterDataset>& out);  // without saving the chain
  String CopyProduct(Relocation& relocation) const;
};

}  // namespace tovi
