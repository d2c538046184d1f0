// The features that a function finds, as a read-only feature class. No row is stored: each cursor runs the function.
#pragma once

#include "platform/host/tables/MemoryWorkspace.h"
#include "platform/host/tables/TableEditing.h"
#include "platform/toolkit/catalogs/Vectorization.h"

namespace tovi {

class RasterFunctionTable final : public Extended<BasicTable, IRasterFunctionTable, IGeoDataset, IDatasetEditInfo,
                                                  IDatasetEdit, IDatasetEditEx, ITableCapabilities, ISchemaLock> {
 public:
  ~RasterFunctionTable() override;

  HRESULT Init(const char16_t* name, IRasterFunction* function, IUnknown* arguments, IPropertySet* properties) override;
  HRESULT get_Function(IRasterFunction** out) override { return CopyToOut(m_function, out); }
  HRESULT get_Arguments(IUnknown** out) override { return CopyToOut(m_arguments, out); }
  HRESULT get_Properties(IPropertySet** out) override { return CopyToOut(m_properties, out); }
  HRESULT AcquireFunction(IRasterFunction** out) override;
  HRESULT ReleaseFunction(IRasterFunction* function) override;
  HRESULT GetFootprintFeatureClass(IFeatureClass** out) override;
  HRESULT put_WhereClause(const char16_t* clause) override;
  HRESULT get_WhereClause(BSTR* out) override { return CopyToOut(m_whereClause, out); }

  HRESULT CreateRowBuffer(IRowValues** out) override;
  HRESULT RowCount(IQueryFilter* filter, std::int64_t* out) override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override;
  HRESULT Select(IQueryFilter* filter, std::int32_t type, std::int32_t option, IWorkspace* workspace,
                 ISelectedRows** out) override;
  using Extended::Search;

  HRESULT get_FullName(IName** out) override;
  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviFeatureClass, out); }
  HRESULT get_Category(BSTR* out) override { return CopyToOut(u"Feature Class", out); }
  HRESULT get_Workspace(IWorkspace** out) override { return CopyToOut(m_workspace, out); }
  HRESULT get_PropertySet(IPropertySet** out) override { return get_Properties(out); }
  HRESULT CanCopy(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT Copy(const char16_t*, IWorkspace*, IDataset** out) override { return SetOut(nullptr, out, E_NOTIMPL); }

  HRESULT get_FeatureType(std::int32_t* out) override { return SetOut(toviSimpleFeature, out); }
  HRESULT get_AreaField(IUnknown** out) override { return SetOut(nullptr, out, E_FAIL); }
  HRESULT get_LengthField(IUnknown** out) override { return SetOut(nullptr, out, E_FAIL); }

  HRESULT get_SpatialReference(ISpatialReference** out) override;
  HRESULT get_Extent(IEnvelope** out) override;

  HRESULT get_CanEdit(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT get_CanUndo(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT get_CanRedo(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT get_IsBeingEdited(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out); }
  HRESULT get_CanSelect(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out); }
  HRESULT ChangeSchemaLock(std::int32_t) override { return E_FAIL; }
  HRESULT GetCurrentSchemaLocks(IUnknown** out) override { return SetOut(nullptr, out, E_FAIL); }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RasterFunctionTable, out); }

 protected:
  // The table is a feature class even if the function does not state its fields, like that of the shape.
  void* Find(const GUID& wanted) noexcept override {
    return wanted == IFeatureClass::iid ? static_cast<IFeatureClass*>(this) : Extended::Find(wanted);
  }

 private:
  ComPtr<IQueryFilter> AddOwnWhereClause(IQueryFilter* filter) const;
  HRESULT GetCopyOfRows(ComPtr<ITable>& out);
  void RegisterInWorkspace();
  void UnregisterFromWorkspace();

  ComPtr<IRasterFunction> m_function;
  ComPtr<IUnknown> m_arguments;
  ComPtr<IPropertySet> m_properties;
  ComPtr<IRasterInfo3> m_info;
  ComPtr<IVectorizationFunction2> m_functionWithQueries;  // null for a function that processes one tile after the other
  String m_whereClause;
  ComPtr<IWorkspace> m_workspace;
  ComPtr<IName> m_fullName;

  std::mutex m_mutex;  // protects the functions and the rows below, and queries of m_functionWithQueries
  std::vector<ComPtr<IRasterFunction>> m_idleFunctions;  // bound functions that closed cursors have returned
  std::set<IRasterFunction*> m_borrowedFunctions;        // by cursors
  bool m_cursorsReadCopy = false;                        // instead of running the function
  ComPtr<ITable> m_copyOfRows;                           // created by the first cursor
};

// Opens a cursor over the rows that the filter selects.
HRESULT OpenFunctionCursor(const ComPtr<RasterFunctionTable>& table, IQueryFilter* filter, bool recycles,
                           ICursor** out);

}  // namespace tovi
