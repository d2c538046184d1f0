// The slices of a catalog, read from the files that have them. A mosaic of the catalog shows the same pixels, but
// finds, opens and places each slice by itself.
#pragma once

#include "functions/multidimensional/SliceCatalog.h"
#include "platform/parallel/Lazy.h"
#include "platform/pelmora/inputs/Input.h"

namespace tovi {

class SliceStacks {
 public:
  explicit SliceStacks(std::shared_ptr<const SliceCatalog> catalog);

  // Whether the slices that a definition selects belong to one variable, and each lies in one file.
  bool Has(const SliceDefinition& slices) const;
  // Fills the block with those that the reader asks for: one, or the series of all. S_FALSE when a file does not open
  // as the catalog has it.
  HRESULT Read(const Request& request, PixelBlock& out) const;

 private:
  // All slices that one file has of a variable.
  struct Stack {
    String file, variable;
    std::int32_t length = 0;
    Lazy<Input> input = {};
  };
  struct Place {
    std::size_t stack = 0;
    std::int32_t index = -1;  // of the slice in it; -1 for one that no file has
  };
  struct OfVariable {
    bool isPlain = true;  // no slice lies in two files
    std::vector<Place> places;
  };
  // Slices of one stack, in its order, and where they belong in the series that is read.
  struct Part {
    std::vector<std::int32_t> indices, positions;
  };

  static Part InOrder(const Part& part);
  void Put(const SliceCatalog::Item& item, const Place& place);
  // For a block that takes some of its slices. S_FALSE when the file does not open as the catalog has it.
  HRESULT Open(const Stack& stack, const Part& part, const PixelBlock& out, Input& source) const;
  static HRESULT ReadPart(const Input& source, const Part& part, bool isFirst, const Request& request, PixelBlock& out);

  const std::shared_ptr<const SliceCatalog> m_catalog;
  std::vector<std::unique_ptr<Stack>> m_stacks;
  std::vector<OfVariable> m_variables;  // as the catalog's information has them
};

}  // namespace tovi
