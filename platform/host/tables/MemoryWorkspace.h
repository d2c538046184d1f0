// Workspaces in memory, in which open tables are found by their names. Neither a workspace nor its tables exist longer
// than there are references to them.
#pragma once

#include "platform/host/datasets/Dataset.h"

namespace tovi {

struct ITable;

struct ITableRegistry : Interface<> {
  static constexpr GUID iid = "8952BA51-E087-11D1-888E-0000F877762D"_guid;
  virtual HRESULT FindTable(const char16_t* name, ITable** out) = 0;  // S_FALSE without one
  // Adds no reference to the table, which has to unregister itself before it is destroyed.
  virtual HRESULT RegisterTable(const char16_t* name, ITable* table) = 0;
  virtual HRESULT UnregisterTable(ITable* table) = 0;
};

// Returns a new workspace, even if there is another with that name. Without a name, it gets a unique one.
ComPtr<IWorkspace> MakeMemoryWorkspace(TextView name);
ComPtr<IWorkspace> FindMemoryWorkspace(TextView name);  // the newest one; null if there is none

}  // namespace tovi
