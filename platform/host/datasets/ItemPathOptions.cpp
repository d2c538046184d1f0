// Selects which paths IItemPaths2::GetPathsEx lists. With `Folders`, these are the folders of the files.
#include "platform/host/datasets/Dataset.h"

namespace tovi {
namespace {

class ItemPathOptions final : public Object<IItemPathOptions> {
 public:
  HRESULT get_OnlyMissing(VARIANT_BOOL* out) override { return SetOut(m_onlyMissing, out); }
  HRESULT put_OnlyMissing(VARIANT_BOOL value) override { return SetMember(m_onlyMissing, value); }
  HRESULT get_Folders(VARIANT_BOOL* out) override { return SetOut(m_folders, out); }
  HRESULT put_Folders(VARIANT_BOOL value) override { return SetMember(m_folders, value); }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_ItemPathOptions, out); }

 private:
  VARIANT_BOOL m_onlyMissing = VARIANT_FALSE, m_folders = VARIANT_FALSE;
};

const ClassRegistration optionsClass(CLSID_ItemPathOptions, u"ItemPathOptions", CreateObject<ItemPathOptions>);

}  // namespace
}  // namespace tovi
