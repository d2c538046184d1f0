// What people are told who name a field that a table does not have.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

// "There is no field kode. Did you mean code? There are OID, code." Shapes are not listed. Empty without a name.
String NoSuchField(IClass& table, TextView name);

}  // namespace tovi
