/*
 * Gives a single image a spatial reference of its own and reads pixels in that image's native
 * space. ImageSpaceDataset pairs a dataset with an item identifier, and makes an ImageReference
 * from the dataset's path and that identifier. ReadImage needs neither class: it takes the native
 * reference straight from the raster's dataset.
 */
#include "platform/host/rasters/ImageSpaceDataset.h"

namespace tovi {
namespace {

class ImageReference final : public Object<ISpatialReference, IUnknownSystem, IImageSystem, IClone> {
 public:
  ImageReference(String path, std::int32_t identifier) : m_path(std::move(path)), m_identifier(identifier) {}

  HRESULT get_Name(BSTR* out) override { return CopyToOut(u"Image", out); }
  HRESULT get_FactoryCode(std::int32_t* out) override { return SetOut(0, out); }
  HRESULT get_MetersPerUnit(double*) override { return S_FALSE; }
  HRESULT get_WellKnownText(BSTR* out) override { return CopyToOut(u"", out); }
  HRESULT get_ItemID(std::int32_t* out) override { return SetOut(m_identifier, out); }
  // Returns the same object, which can be shared because its members are const and Assign is not
  // implemented.
  HRESULT Clone(IClone** out) override { return CopyToOut(static_cast<IClone*>(this), out); }
  HRESULT Assign(IClone*) override { return E_NOTIMPL; }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    // The query finds only objects of this class, through the class's own iid below, so any other
    // reference compares as unequal.
    const auto theirs = Query<ImageReference>(other);
    return SetOut(ToVariantBool(theirs && theirs->m_path == m_path && theirs->m_identifier == m_identifier), out);
  }

  static constexpr GUID iid = "5C4B1D5E-7A35-4A52-9D0B-7B4F3F0D6E21"_guid;

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

 private:
  const String m_path;
  const std::int32_t m_identifier;
};

class ImageSpaceDataset final : public Object<IImageSpaceDataset> {
 public:
  HRESULT get_RasterDataset(IRasterDataset** out) override { return CopyToOut(m_dataset, out); }
  HRESULT putref_RasterDataset(IRasterDataset* dataset) override { return SetMember(m_dataset, dataset); }
  HRESULT get_ItemID(std::int32_t* out) override { return SetOut(m_identifier, out); }
  HRESULT put_ItemID(std::int32_t identifier) override { return SetMember(m_identifier, identifier); }
  HRESULT get_ImageReference(ISpatialReference** out) override {
    const auto dataset = m_dataset.Query<BasicRasterDataset>();
    // Also the result while no dataset has been set.
    if (!dataset) return E_PENDING;
    // Each call makes a new object, so compare references with IsEqual, not by pointer.
    return Guard([&] { return CopyToOut(Make<ImageReference>(dataset->About().path, m_identifier), out); });
  }

 private:
  ComPtr<IRasterDataset> m_dataset;
  std::int32_t m_identifier = -1;
};

const ClassRegistration imageSpaceClass(CLSID_ImageSpaceDataset, u"ImageSpaceDataset", CreateObject<ImageSpaceDataset>);

}  // namespace

// Works on a copy, so that the caller's raster keeps its view. The raster must have at least one
// band.
HRESULT ReadImage(const Raster& raster, const Grid& grid, std::int64_t column, std::int64_t row, PixelBlock& block) {
  const ComPtr<Raster> image = raster.Copy();
  image->view.grid = grid;
  // Replaces whatever reference the given grid carries, so its coordinates are taken as native
  // ones. All bands are read in the space of the first band's dataset.
  image->view.grid.reference = image->view.bands.front().dataset->About().native.reference;
  image->view.transform = nullptr;
  return image->Read(column, row, block, /*readsOutside=*/true);
}

}  // namespace tovi
