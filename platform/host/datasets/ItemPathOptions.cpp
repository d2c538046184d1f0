#include "platform/host/datasets/Dataset.h"

namespace tovi {
namespace {

class ItemPathOptions final : public Object<IItemPathOptions> {
 public:
  HRESULT get_OnlyMissing(VARIANT_BOOL* out) override { return Answer(m_onlyMissing, out); }
  HRESULT put_OnlyMissing(VARIANT_BOOL value) override {
    m_onlyMissing = value;
    return S_OK;
  }
  HRESULT get_Folders(VARIANT_BOOL* out) override { return Answer(m_folders, out); }
  HRESULT put_Folders(VARIANT_BOOL value) override {
    m_folders = value;
    return S_OK;
  }
  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_ItemPathOptions, out); }

 private:
  VARIANT_BOOL m_onlyMissing = VARIANT_FALSE, m_folders = VARIANT_FALSE;
};

const LayerClass optionsClass(CLSID_ItemPathOptions, u"ItemPathOptions", CreateObject<ItemPathOptions>);

}  // namespace
}  // namespace tovi
