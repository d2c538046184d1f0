// Tables of calibration and noise as numbers. Key properties hold them as lists in JSON, in which each vector has its
// columns and values as text.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

struct SARVector {
  std::int64_t time;  // microseconds, see SARTexts.h
  std::int32_t line;
  std::vector<std::int32_t> columns;
  std::vector<std::vector<double>> values;  // by the table's names; empty when the vector lacks them
};

struct SARVectorTable {
  std::vector<String> names;  // like "noiseLut"
  std::vector<SARVector> vectors;
};

// The list of a table, which `build` makes when somebody wants its numbers. They become text only for those who look
// into the list, and have the seven digits that products state.
ComPtr<IJSONArray> MakeVectorList(std::function<HRESULT(SARVectorTable&)> build);
// `out` stays null for a list that was made in any other way.
HRESULT GetTableBehind(IJSONArray* list, std::shared_ptr<const SARVectorTable>& out);

}  // namespace tovi
