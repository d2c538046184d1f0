// Blocks of pixels in Python: numpy arrays that use the memory of the block.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/python/bridge/Interpreter.h"

namespace tovi::python {

// Python's class "PixelBlock". The object and each of its arrays keep the pixels alive.
class Block {
 public:
  Block(ComPtr<PixelBlock> block, bool isOutput) : m_block(std::move(block)), m_isOutput(isOutput) {}

  // An array for each band, with rows, columns and, in a block of series, values.
  py::object Pixels();
  // An array of bands, rows and columns, with 1 for valid pixels.
  py::array_t<std::uint8_t> Masks();
  // Copies the masks to the block, if Python has used them.
  void CopyMasksBack();
  bool HasPythonAccessed() const { return m_hasMasks || m_pixels; }

 private:
  ComPtr<PixelBlock> m_block;
  bool m_isOutput;  // arrays of inputs are read-only
  py::array_t<std::uint8_t> m_masks;
  bool m_hasMasks = false;
  py::object m_pixels;
};

}  // namespace tovi::python
