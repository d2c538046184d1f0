// Blocks of pixels as Python sees them: arrays of numpy over the block's own memory.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/python/bridge/Interpreter.h"

namespace tovi::python {

// Python's class "PixelBlock". It keeps the pixels alive, and so does each of its arrays.
class Block {
 public:
  Block(ComPtr<PixelBlock> block, bool isOutput) : m_block(std::move(block)), m_isOutput(isOutput) {}

  // One array a band: rows, columns and, in a block of series, values.
  py::object Pixels();
  // 1 for valid pixels, in an array of bands, rows and columns.
  py::array_t<std::uint8_t> Masks();
  // What Python wrote into the masks, if it asked for them.
  void PutMasks();
  bool WasAsked() const { return m_hasMasks || m_pixels; }

 private:
  ComPtr<PixelBlock> m_block;
  bool m_isOutput;  // inputs cannot be written
  py::array_t<std::uint8_t> m_masks;
  bool m_hasMasks = false;
  py::object m_pixels;
};

}  // namespace tovi::python
