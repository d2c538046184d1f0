/*
 * Keeps workspaces that exist only in memory, and the tables registered in them, so that both can
 * be found by name. The lists hold plain pointers without a reference, so being listed keeps
 * nothing alive. A workspace enters the global list in its constructor and leaves it in its
 * destructor, while tables are added and removed by calls from outside.
 */
#include "platform/host/datasets/MemoryWorkspace.h"

#include <algorithm>
#include <mutex>

#include "platform/host/tables/BasicTable.h"

namespace tovi {
namespace {

// Named objects that are listed without being held.
template <class T>
class LiveList {
 public:
  void Add(TextView name, T* object) {
    const std::lock_guard lock(m_mutex);
    m_entries.push_back({String(name), object});
  }
  // True when it was there. An object does this first of all when it dies.
  bool Remove(const T* object) {
    const std::lock_guard lock(m_mutex);
    return std::erase_if(m_entries, [&](const Entry& entry) { return entry.object == object; }) > 0;
  }
  // The newest of that name that still lives.
  ComPtr<T> Find(TextView name) {
    const std::lock_guard lock(m_mutex);
    // Searches from the end because Add appends. An object may have lost its last reference but
    // not yet have called Remove; AddRefIfAlive skips it. The lock makes Remove wait, so the
    // pointer stays valid during this test. Attach takes over the reference that was just added.
    for (auto entry = m_entries.rbegin(); entry != m_entries.rend(); ++entry)
      if (EqualNoCase(entry->name, name) && entry->object->AddRefIfAlive()) return ComPtr<T>::Attach(entry->object);
    return nullptr;
  }

 private:
  struct Entry {
    String name;
    T* object;
  };
  std::mutex m_mutex;
  std::vector<Entry> m_entries;
};

class MemoryWorkspace;
LiveList<MemoryWorkspace>& Workspaces() {
  static LiveList<MemoryWorkspace> workspaces;
  return workspaces;
}

class MemoryWorkspace final : public Object<IWorkspace, ITableRegistry> {
 public:
  explicit MemoryWorkspace(TextView name) : m_name(name) { Workspaces().Add(m_name, this); }
  ~MemoryWorkspace() override { Workspaces().Remove(this); }

  HRESULT get_Type(std::int32_t* out) override { return Answer(toviDatabaseWorkspace, out); }
  HRESULT get_PathName(BSTR* out) override { return HandOut(m_name, out); }

  HRESULT FindTable(const char16_t* name, ITable** out) override {
    RETURN_IF_FAILED(HandOut(m_tables.Find(View(name)), out));
    // An unknown table is no error: the caller gets null and S_FALSE.
    return *out ? S_OK : S_FALSE;
  }
  HRESULT RegisterTable(const char16_t* name, ITable* table) override {
    // Only tables of the class BasicTable can be listed.
    const ComPtr<BasicTable> known = Query<BasicTable>(table);
    if (!known) return E_INVALIDARG;
    return Guard([&] {
      m_tables.Add(View(name), known);
      return S_OK;
    });
  }
  HRESULT UnregisterTable(ITable* table) override {
    return m_tables.Remove(static_cast<BasicTable*>(table)) ? S_OK : S_FALSE;
  }

 private:
  String m_name;
  LiveList<BasicTable> m_tables;
};

}  // namespace

ComPtr<IWorkspace> MakeMemoryWorkspace(TextView name) {
  // Without a name, a new GUID serves as one, so that unnamed workspaces do not hide each other in
  // FindMemoryWorkspace.
  return Make<MemoryWorkspace>(name.empty() ? TextView(StringFromGUID(CreateGuid())) : name);
}
ComPtr<IWorkspace> FindMemoryWorkspace(TextView name) { return Workspaces().Find(name); }

}  // namespace tovi
