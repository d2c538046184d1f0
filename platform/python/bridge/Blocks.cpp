#include "platform/python/bridge/Blocks.h"

#include "platform/python/bridge/Values.h"

namespace tovi::python {

static void MakeReadOnly(const py::array& array) { array.attr("setflags")(py::arg("write") = false); }

static py::capsule OwnerCapsule(const ComPtr<PixelBlock>& block) {
  return py::capsule(new ComPtr<PixelBlock>(block), [](void* held) { delete static_cast<ComPtr<PixelBlock>*>(held); });
}

py::object Block::Pixels() {
  if (m_pixels) return m_pixels;
  const py::object name = DtypeName(m_block->Type());
  if (!py::isinstance<py::str>(name)) throw py::type_error("numpy has no type for these pixels.");
  const auto type = py::dtype::from_args(name);
  std::vector<py::ssize_t> shape{m_block->Height(), m_block->Width()};
  if (m_block->SeriesLength() > 1) shape.push_back(m_block->SeriesLength());
  // The classes in guidance.py explain mistakes, like writing fractions to integers.
  py::list bands;
  for (std::int32_t band = 0; band < m_block->Bands(); ++band) {
    const py::array pixels(type, shape, {}, m_block->Pixels(band), OwnerCapsule(m_block));
    if (!m_isOutput) MakeReadOnly(pixels);
    if (m_isOutput && IsInteger(m_block->Type())) bands.append(pixels.attr("view")(Guidance("IntegerPixels")));
    else bands.append(pixels);
  }
  return m_pixels = Guidance("Bands")(bands);
}

py::array_t<std::uint8_t> Block::Masks() {
  if (m_hasMasks) return m_masks;
  m_masks = py::array_t<std::uint8_t>({m_block->Bands(), m_block->Height(), m_block->Width()});
  std::uint8_t* next = m_masks.mutable_data();
  for (std::int32_t band = 0; band < m_block->Bands(); ++band) {
    const BitMask mask = m_block->Mask(band);
    for (std::int64_t pixel = 0; pixel < mask.Count(); ++pixel) *next++ = mask.IsValid(pixel) ? 1 : 0;
  }
  if (!m_isOutput) MakeReadOnly(m_masks);
  m_hasMasks = true;
  return m_masks;
}

void Block::CopyMasksBack() {
  if (!m_hasMasks) return;
  const std::uint8_t* next = m_masks.data();
  for (std::int32_t band = 0; band < m_block->Bands(); ++band) {
    BitMask mask = m_block->Mask(band);
    for (std::int64_t pixel = 0; pixel < mask.Count(); ++pixel)
      if (*next++) mask.SetValid(pixel);
      else mask.SetInvalid(pixel);
  }
}

}  // namespace tovi::python
