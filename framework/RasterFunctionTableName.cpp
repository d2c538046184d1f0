// The name of a function's feature class. It is stored with the function, and creates the table again if that is gone.
#include "module/ObjectMap.h"
#include "platform/host/tables/MemoryWorkspace.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/catalogs/Vectorization.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {-1, -1, -1, -1, 1};  // one for each document version; -1: not supported
constexpr PersistedClass about{CLSID_RasterFunctionTableName, u"RasterFunctionTableName", versions};

class RasterFunctionTableName final
    : public Persisted<IRasterFunctionTableName, IName, ITableName, IDatasetName, IFeatureClassName, IObjectClassName,
                       IMetadata, IMetadataEdit, INativeTypeInfo, IDocumentVersionSupportGEN, IClone> {
 public:
  RasterFunctionTableName() : Persisted(about) {}

  // Init only keeps the three parts that define the table; the table's name and workspace come
  // through put_Name and putref_WorkspaceName. Open hands the parts to each table that it creates.
  HRESULT Init(IRasterFunction* function, IUnknown* arguments, IPropertySet* properties) override {
    m_function = function;
    m_arguments = arguments;
    m_properties = properties;
    return S_OK;
  }

  HRESULT put_NameString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR* out) override { return m_inner.Query<IName>()->get_NameString(out); }
  HRESULT Open(IUnknown** out) override;

  HRESULT get_Name(BSTR* out) override { return m_inner->get_Name(out); }
  HRESULT put_Name(const char16_t* text) override { return m_inner->put_Name(text); }
  HRESULT get_Type(std::int32_t* out) override { return m_inner->get_Type(out); }
  HRESULT get_Category(BSTR* out) override { return m_inner->get_Category(out); }
  HRESULT put_Category(const char16_t*) override { return E_NOTIMPL; }
  HRESULT get_WorkspaceName(IWorkspaceName** out) override { return m_inner->get_WorkspaceName(out); }
  HRESULT putref_WorkspaceName(IWorkspaceName* workspace) override { return m_inner->putref_WorkspaceName(workspace); }
  HRESULT get_SubsetNames(IEnumDatasetName**) override { return E_NOTIMPL; }

  // These three values are not stored in the name. Each call opens the table to ask for one, which
  // can mean creating the table first.
  HRESULT get_ShapeType(toviGeometryType* out) override { return GetFromTable(&IFeatureClass::get_ShapeType, out); }
  HRESULT get_ShapeFieldName(BSTR* out) override { return GetFromTable(&IFeatureClass::get_ShapeFieldName, out); }
  HRESULT get_FeatureType(std::int32_t* out) override { return GetFromTable(&IFeatureClass::get_FeatureType, out); }

  // A computed table has no file, and so no metadata beside it.
  HRESULT get_Metadata(IMetadataDocument** out) override { return SetOut(nullptr, out); }
  HRESULT put_Metadata(IMetadataDocument*) override { return E_NOTIMPL; }
  HRESULT Synchronize() override { return E_NOTIMPL; }
  // S_FALSE still counts as success, so callers that test only for failure read the value that is
  // set here.
  HRESULT get_CanEditMetadata(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT get_NativeType(IUnknown** out) override { return SetOut(nullptr, out, S_FALSE); }

  // Copies and comparisons go through the stream form, so a member that Persist leaves out would
  // be lost in a copy and ignored by IsEqual, and therefore by IsNameOf too.
  HRESULT Clone(IClone** out) override { return CloneByStream(*this, out); }
  HRESULT Assign(IClone* source) override { return AssignByStream(*this, source); }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

  void Persist(Archive& archive) override;
  HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(version >= 10), out);  // the version of the namespace below
  }
  HRESULT get_MinNamespaceSupported(BSTR* out) override { return CopyToOut(c_xml_ns_tovi_106, out); }

 private:
  template <class T>
  HRESULT GetFromTable(HRESULT (IFeatureClass::*getter)(T*), T* out) {
    // The output is cleared before the table is opened. If opening fails, or the table has no
    // IFeatureClass, the caller finds zero or null there and not an old value.
    if (!out) return E_POINTER;
    *out = {};
    ComPtr<IUnknown> table;
    RETURN_IF_FAILED(Open(&table));
    const auto features = table.Query<IFeatureClass>();
    return features ? (features.Get()->*getter)(out) : E_NOINTERFACE;
  }
  bool IsNameOf(ITable* table);

  // The methods above call through this pointer without a check, so it must not become null.
  // Persist replaces it only if the object that was read is a dataset name.
  ComPtr<IDatasetName> m_inner = MakeFeatureClassName({}).Query<IDatasetName>();  // has the table's name and workspace
  ComPtr<IRasterFunction> m_function;
  ComPtr<IUnknown> m_arguments;
  ComPtr<IPropertySet> m_properties;
};

// Tables with other features may have the same name.
bool RasterFunctionTableName::IsNameOf(ITable* table) {
  // A table that still refers to this very name object matches at once. Otherwise the two names
  // are compared by content, which includes function, arguments and properties.
  ComPtr<IName> name;
  VARIANT_BOOL isEqual = VARIANT_FALSE;
  if (const auto dataset = Query<IDataset>(table)) dataset->get_FullName(&name);
  if (IsSameObject(name.Get(), static_cast<IName*>(this))) return true;
  // The result of this call is not tested: isEqual starts as VARIANT_FALSE, so a comparison that
  // fails before setting it counts as a different table.
  IsEqual(name.Query<IClone>(), &isEqual);
  return isEqual != VARIANT_FALSE;
}

HRESULT RasterFunctionTableName::Open(IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    BString name;
    ComPtr<IWorkspaceName> workspaceName;
    ComPtr<IUnknown> workspace;
    RETURN_IF_FAILED(m_inner->get_Name(&name));
    RETURN_IF_FAILED(m_inner->get_WorkspaceName(&workspaceName));
    // A workspace that cannot be opened is no error here. The registry is then null, and a new
    // table is created.
    if (const auto workspaceAsName = workspaceName.Query<IName>()) workspaceAsName->Open(&workspace);
    // Each table of a merge runs its own query, so existing tables are not used.
    const auto registry = m_function.Query<IMergeFunction>() ? nullptr : workspace.Query<ITableRegistry>();
    ComPtr<ITable> existing;
    // Only S_OK counts as found. An equal name is not enough: if "Roads" is registered with other
    // arguments, IsNameOf returns false, and a second table named "Roads" is created.
    if (registry && registry->FindTable(name.Get(), &existing) == S_OK && IsNameOf(existing))
      return CopyToOut(existing.Query<IUnknown>(), out);
    const auto table = Create<IRasterFunctionTable>(CLSID_RasterFunctionTable);
    if (!table) return REGDB_E_CLASSNOTREG;
    RETURN_IF_FAILED(table->Init(name.Get(), m_function, m_arguments, m_properties));
    return CopyToOut(table.Query<IUnknown>(), out);
  });
}

// In XML and JSON, the name of the table is wrapped in a holder, like any name.
void RasterFunctionTableName::Persist(Archive& archive) {
  // The same calls read and write, so their order is part of the stream format. When writing,
  // inner is what goes out; when reading, the archive replaces it.
  ComPtr<IUnknown> inner = m_inner.Query<IUnknown>();
  if (archive.form != Archive::Stream && !archive.reads) inner = MakeObjectHolder(inner).Query<IUnknown>();
  archive(u"InternalName", inner);
  // When reading, a holder is unwrapped in any form. If the result is no dataset name, the next
  // line keeps the current m_inner.
  if (const auto holder = inner.Query<IObjectHolder>(); holder && archive.reads) holder->get_Object(&inner);
  if (const auto read = inner.Query<IDatasetName>()) m_inner = read;
  archive(u"Function", m_function, u"RasterFunction");
  archive(u"Arguments", m_arguments);
  archive(u"Properties", m_properties, c_xml_type_PropertySet);
}

const ObjectMapEntry entry({about.clsid, about.name, CreateObject<RasterFunctionTableName>});

}  // namespace
}  // namespace tovi
