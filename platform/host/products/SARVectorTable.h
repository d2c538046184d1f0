// Tables of calibration and noise as numbers. Key properties contain them as JSON lists, in which the columns and
// values of each vector are texts.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

struct SARVector {
  std::int64_t time;  // microseconds, see SARTexts.h
  std::int32_t line;
  std::vector<std::int32_t> columns;
  std::vector<std::vector<double>> values;  // in the order of the table's names; empty if the vector lacks them
};

struct SARVectorTable {
  std::vector<String> names;  // like "noiseLut"
  std::vector<SARVector> vectors;
};

// Returns the list of a table. `build` computes its numbers when they are first needed. They are only converted to text
// if the elements of the list are read, and are rounded to the seven digits that products state.
ComPtr<IJSONArray> MakeVectorList(std::function<HRESULT(SARVectorTable&)> build);
// Returns the numbers behind such a list. For any other list, `out` stays null.
HRESULT GetVectorTable(IJSONArray* list, std::shared_ptr<const SARVectorTable>& out);

}  // namespace tovi
