/*
 * Lets workspaces and their open tables be found by name without keeping them alive. Constructing
 * a workspace enters it in one list shared by all of them, and its destructor takes it out. Each
 * workspace has a further list for tables, which are entered and removed by calls from outside.
 */
#include "platform/host/tables/MemoryWorkspace.h"

#include "platform/host/tables/BasicTable.h"
#include "platform/runtime/LiveList.h"

namespace tovi {
namespace {

class MemoryWorkspace;
LiveList<MemoryWorkspace>& Workspaces() {
  static LiveList<MemoryWorkspace> workspaces;
  return workspaces;
}

class MemoryWorkspace final : public Object<IWorkspace, ITableRegistry> {
 public:
  explicit MemoryWorkspace(TextView name) : m_name(name) { Workspaces().Add(m_name, this); }
  ~MemoryWorkspace() override { Workspaces().Remove(this); }

  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviDatabaseWorkspace, out); }
  HRESULT get_PathName(BSTR* out) override { return CopyToOut(m_name, out); }

  HRESULT FindTable(const char16_t* name, ITable** out) override {
    RETURN_IF_FAILED(CopyToOut(m_tables.Find(View(name)), out));
    return *out ? S_OK : S_FALSE;
  }
  HRESULT RegisterTable(const char16_t* name, ITable* table) override {
    // A table of a class other than BasicTable is refused; the cast in UnregisterTable relies on
    // that.
    const ComPtr<BasicTable> known = Query<BasicTable>(table);
    if (!known) return E_INVALIDARG;
    return Guard([&] { m_tables.Add(View(name), known); });
  }
  HRESULT UnregisterTable(ITable* table) override {
    return m_tables.Remove(static_cast<BasicTable*>(table)) ? S_OK : S_FALSE;  // no Query: called by its destructor
  }

 private:
  String m_name;
  LiveList<BasicTable> m_tables;
};

}  // namespace

ComPtr<IWorkspace> MakeMemoryWorkspace(TextView name) {
  // The text of the GUID is a temporary that lives until Make returns; by then m_name holds its
  // own copy.
  return Make<MemoryWorkspace>(name.empty() ? TextView(StringFromGUID(CreateGuid())) : name);
}
ComPtr<IWorkspace> FindMemoryWorkspace(TextView name) { return Workspaces().Find(name); }

}  // namespace tovi
