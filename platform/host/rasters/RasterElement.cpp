#include "platform/host/rasters/RasterElement.h"

#include "platform/host/rasters/RasterBand.h"

namespace tovi {
namespace {

// Common base of the elements of datasets and bands.
template <class... Own>
class Element : public Object<IRasterElement, IElementGeography, Own...> {
 public:
  Element(const BasicRasterDataset& dataset, TextView name, TextView catalogPath)
      : m_about(dataset.About()), m_name(name), m_catalogPath(catalogPath) {}

  HRESULT get_Name(BSTR* out) override { return CopyToOut(m_name, out); }
  HRESULT get_CatalogPath(BSTR* out) override { return CopyToOut(m_catalogPath, out); }
  HRESULT get_Children(IArray** out) override { return CopyToOut(m_children, out); }
  HRESULT get_HasAllChildren(VARIANT_BOOL* out) override { return SetOut(VARIANT_TRUE, out); }
  HRESULT get_HasAllValues(VARIANT_BOOL* out) override { return SetOut(VARIANT_TRUE, out); }
  HRESULT get_Extent(IEnvelope** out) override {
    return Guard([&] { return CopyToOut(MakeEnvelope(m_about.extent, m_about.reference), out); });
  }
  HRESULT get_SpatialReference(ISpatialReference** out) override { return CopyToOut(m_about.reference, out); }

 protected:
  const BasicRasterDataset::Description m_about;  // a copy, because the dataset may be closed
  const ComPtr<IArray> m_children = MakeObjectArray();

 private:
  const String m_name, m_catalogPath;
};

class BandElement final : public Element<IBandElement> {
 public:
  BandElement(const BasicRasterDataset& dataset, std::int32_t index, TextView datasetPath)
      : Element(dataset, dataset.BandName(index), String(datasetPath) + u"\\" + dataset.BandName(index)),
        m_noData(DeclaredNoData(m_about.noData, index)) {}

  HRESULT get_Width(std::int32_t* out) override { return SetOut(m_about.native.columns, out); }
  HRESULT get_Height(std::int32_t* out) override { return SetOut(m_about.native.rows, out); }
  HRESULT get_PixelType(rstPixelType* out) override { return SetOut(m_about.pixelType, out); }
  HRESULT get_NoDataValue(VARIANT* out) override { return out ? VariantCopy(out, m_noData) : E_POINTER; }

 private:
  const Variant m_noData;
};

class RasterElement final : public Element<IElementRaster, IElementResult> {
 public:
  RasterElement(const BasicRasterDataset& dataset, TextView name, TextView catalogPath)
      : Element(dataset, name, catalogPath) {
    for (std::int32_t band = 0; band < m_about.bandCount; ++band)
      m_children->Add(Make<BandElement>(dataset, band, catalogPath)->Identity());
  }

  HRESULT get_Format(BSTR* out) override { return CopyToOut(m_about.format, out); }
  HRESULT get_BandCount(std::int32_t* out) override { return SetOut(m_about.bandCount, out); }
};

}  // namespace

ComPtr<IElementResult> MakeRasterElement(const BasicRasterDataset& dataset, TextView name, TextView catalogPath) {
  return Make<RasterElement>(dataset, name, catalogPath);
}

}  // namespace tovi
