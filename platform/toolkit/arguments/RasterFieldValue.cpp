/*
 * Keeps a single source object and derives from it, at each request, the dataset or the name that
 * a raster field needs. The putref methods all replace this one member, so the last call decides
 * what both getters return. Asking for the name does not call OpenRaster, while asking for the
 * dataset does so if the source is only a name.
 */
#include "platform/toolkit/arguments/RasterFieldValue.h"

#include "platform/toolkit/arguments/Opening.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {-1, -1, -1, -1, 1};  // by document version; -1: cannot be stored
constexpr PersistedClass about{CLSID_RasterFieldValue, u"RasterFieldValue", versions};

class RasterFieldValue final : public Persisted<IRasterFieldValue> {
 public:
  RasterFieldValue() : Persisted(about) {}

  HRESULT get_RasterDatasetName(IName** out) override {
    const ComPtr<IUnknown> source = Source();
    if (const auto name = source.Query<IName>()) return CopyToOut(name, out);
    const ComPtr<BasicRasterDataset> dataset = DatasetOf(source);
    // S_FALSE with a null name means that there is no source, or that no dataset belongs to it.
    return dataset ? dataset->get_FullName(out) : SetOut(nullptr, out, S_FALSE);
  }
  HRESULT get_RasterDataset(IRasterDataset** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const ComPtr<IUnknown> source = Source();
      if (!source) return E_FAIL;
      if (const ComPtr<BasicRasterDataset> dataset = DatasetOf(source)) return CopyToOut(dataset, out);
      ComPtr<Raster> raster;
      // Reached if the source is neither a dataset nor a raster that has one, so typically for a
      // name.
      RETURN_IF_FAILED(OpenRaster(Variant(source), raster));
      const ComPtr<BasicRasterDataset> dataset = raster->view.Dataset();
      return dataset ? CopyToOut(dataset, out) : E_FAIL;
    });
  }
  HRESULT putref_RasterDatasetName(IName* name) override { return Put(name); }
  HRESULT putref_RasterDataset(IRasterDataset* dataset) override { return Put(dataset); }
  HRESULT putref_Raster(IRaster* raster) override { return Put(raster); }

  void Persist(Archive& archive) override { archive(u"Source", m_source); }

 private:
  ComPtr<IUnknown> Source() const { return ObjectOf<IUnknown>(m_source); }
  static ComPtr<BasicRasterDataset> DatasetOf(const ComPtr<IUnknown>& source) {
    const auto raster = source.Query<Raster>();
    return raster ? ComPtr<BasicRasterDataset>(raster->view.Dataset()) : source.Query<BasicRasterDataset>();
  }
  // Null empties the member. After that, the getter of the name returns S_FALSE and that of the
  // dataset E_FAIL.
  HRESULT Put(IUnknown* source) { return SetMember(m_source, source ? Variant(source) : Variant()); }

  Variant m_source;  // a name, a dataset or a raster
};

const ClassRegistration valueClass(CLSID_RasterFieldValue, u"RasterFieldValue", CreateObject<RasterFieldValue>);

}  // namespace

ComPtr<IRasterFieldValue> MakeRasterFieldValue(IUnknown* source) {
  const auto value = Make<RasterFieldValue>();
  // Null, or an object of none of these kinds, ends as a null name, so the caller gets an empty
  // value and not a null pointer.
  if (const auto raster = Query<IRaster>(source)) value->putref_Raster(raster);
  else if (const auto dataset = Query<IRasterDataset>(source)) value->putref_RasterDataset(dataset);
  else value->putref_RasterDatasetName(Query<IName>(source));
  return value;
}

}  // namespace tovi
