// Reads slices of a catalog directly from their files. A mosaic of the catalog has the same pixels, but searches, opens
// and places each slice separately.
#pragma once

#include "functions/multidimensional/SliceCatalog.h"
#include "platform/parallel/Lazy.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

class SliceStacks {
 public:
  explicit SliceStacks(std::shared_ptr<const SliceCatalog> catalog);

  // Returns whether the selected slices belong to one variable, and each is in only one file.
  bool CanRead(const SliceDefinition& slices) const;
  // Reads the slice or the series that the reader requests. S_FALSE if a file is not as the catalog describes it.
  HRESULT Read(const Request& request, PixelBlock& out) const;

 private:
  // All slices of a variable in one file.
  struct Stack {
    String file, variable;
    std::int32_t length = 0;
    Lazy<Input> input = {};
  };
  struct SliceInStack {
    std::size_t stack = 0;
    std::int32_t index = -1;  // of the slice in the stack; -1 if no file has it
  };
  struct VariableSlices {
    bool isEachInOneFile = true;
    std::vector<SliceInStack> slices;
  };
  // Slices of one stack, and where the series that is read needs them.
  struct StackPart {
    std::vector<std::int32_t> indicesInStack, positionsInSeries;
  };

  static StackPart Sorted(const StackPart& part);
  void AddSlice(const SliceCatalog::Item& item, const SliceInStack& slice);
  // Opens some slices of a stack, for this block. S_FALSE if the file is not as the catalog describes it.
  HRESULT Open(const Stack& stack, const StackPart& part, const PixelBlock& out, Input& source) const;
  static HRESULT ReadStackPart(const Input& source, const StackPart& part, bool isFirstPart, const Request& request,
                               PixelBlock& out);

  const std::shared_ptr<const SliceCatalog> m_catalog;
  std::vector<std::unique_ptr<Stack>> m_stacks;
  std::vector<VariableSlices> m_variables;  // in the order of the catalog's variables
};

}  // namespace tovi
