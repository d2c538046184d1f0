// Workspaces in memory: where live tables are found by their names. A workspace lives as long as somebody holds it, and
// so does each of its tables.
#pragma once

#include "platform/host/datasets/Dataset.h"

namespace tovi {

struct ITable;

struct ITableRegistry : Interface<> {
  static constexpr GUID iid = "8952BA51-E087-11D1-888E-0000F877762D"_guid;
  virtual HRESULT FindTable(const char16_t* name, ITable** out) = 0;  // S_FALSE without one
  // Holds no reference: a table takes itself off the list before it dies.
  virtual HRESULT RegisterTable(const char16_t* name, ITable* table) = 0;
  virtual HRESULT UnregisterTable(ITable* table) = 0;
};

// A new one, also when there is another of that name. Without a name it gets one of its own.
ComPtr<IWorkspace> MakeMemoryWorkspace(TextView name);
ComPtr<IWorkspace> FindMemoryWorkspace(TextView name);  // the newest; null when there is none

}  // namespace tovi
