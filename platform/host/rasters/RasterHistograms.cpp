#include "platform/host/rasters/RasterHistograms.h"

#include "platform/host/documents/Persist.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass about{CLSID_RasterHistograms, u"RasterHistograms", versions};

class RasterHistograms final : public Persisted<IRasterHistograms, IArray> {
 public:
  RasterHistograms() : Persisted(about) {}

  HRESULT get_Count(std::int32_t* out) override { return m_list->get_Count(out); }
  HRESULT get_Element(std::int32_t band, IRasterHistogram** out) override {
    ComPtr<IUnknown> element;
    RETURN_IF_FAILED(m_list->get_Element(band, &element));
    return CopyToOut(element.Query<IRasterHistogram>(), out);
  }
  HRESULT Add(IRasterHistogram* histogram) override { return m_list->Add(Query<IUnknown>(histogram)); }

  HRESULT get_Element(std::int32_t band, IUnknown** out) override { return m_list->get_Element(band, out); }
  HRESULT Add(IUnknown* histogram) override { return m_list->Add(histogram); }
  HRESULT Insert(std::int32_t band, IUnknown* histogram) override { return m_list->Insert(band, histogram); }
  HRESULT Remove(std::int32_t band) override { return m_list->Remove(band); }
  HRESULT RemoveAll() override { return m_list->RemoveAll(); }
  HRESULT put_Element(std::int32_t band, IUnknown* histogram) override { return m_list->put_Element(band, histogram); }

  void Persist(Archive& archive) override {
    std::vector<ComPtr<IUnknown>> histograms;
    if (!archive.reads) histograms = ElementsOf(m_list.Get());
    archive.List(u"Histograms", u"RasterHistogram", histograms);
    if (!archive.reads) return;
    m_list->RemoveAll();
    for (const ComPtr<IUnknown>& histogram : histograms) m_list->Add(histogram);
  }

 private:
  const ComPtr<IArray> m_list = MakeObjectArray();
};

}  // namespace

ComPtr<IRasterHistograms> MakeRasterHistograms() { return Make<RasterHistograms>(); }

const ClassRegistration RasterHistogramsClass{about.clsid, about.name, CreateObject<RasterHistograms>};

}  // namespace tovi
