// Transposes slices, which are stored one after the other, into a series for each pixel.
#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

namespace tovi {

// The number of slices that fill a line of the processor's cache. With fewer at a time, each line would be fetched
// again for the next slices.
constexpr std::int32_t slicesAtOnce = 16;

// Transposes a square of 4 × 4 numbers.
template <class Number>
void TransposeSquare(const Number* const* rows, std::int64_t first, Number* out, std::ptrdiff_t stride) {
  using Bits = std::conditional_t<sizeof(Number) == 1, std::uint8_t,
                                  std::conditional_t<sizeof(Number) == 2, std::uint16_t, std::uint32_t>>;
  using Four [[gnu::vector_size(4 * sizeof(Number))]] = Bits;
  Four in[4];
  for (std::size_t i = 0; i < 4; ++i) std::memcpy(&in[i], rows[i] + first, sizeof(Four));
  const Four upperLeft = __builtin_shufflevector(in[0], in[1], 0, 4, 1, 5);
  const Four lowerLeft = __builtin_shufflevector(in[2], in[3], 0, 4, 1, 5);
  const Four upperRight = __builtin_shufflevector(in[0], in[1], 2, 6, 3, 7);
  const Four lowerRight = __builtin_shufflevector(in[2], in[3], 2, 6, 3, 7);
  const Four transposed[] = {__builtin_shufflevector(upperLeft, lowerLeft, 0, 1, 4, 5),
                             __builtin_shufflevector(upperLeft, lowerLeft, 2, 3, 6, 7),
                             __builtin_shufflevector(upperRight, lowerRight, 0, 1, 4, 5),
                             __builtin_shufflevector(upperRight, lowerRight, 2, 3, 6, 7)};
  for (const Four& column : transposed) {
    std::memcpy(out, &column, sizeof(Four));
    out += stride;
  }
}

// Transposes `count` rows: writes the numbers column by column. Columns are `stride` numbers apart.
template <class Number>
void TransposeRows(const Number* const* rows, std::int32_t count, std::int64_t columns, Number* out,
                   std::ptrdiff_t stride) {
  std::int64_t column = 0;
  if constexpr (sizeof(Number) <= 4)  // larger ones do not fit into the vectors of every processor
    if (count % 4 == 0)
      for (; column + 4 <= columns; column += 4, out += 4 * stride)
        for (std::int32_t row = 0; row < count; row += 4) TransposeSquare(rows + row, column, out + row, stride);
  for (; column < columns; ++column, out += stride)
    for (std::int32_t row = 0; row < count; ++row) out[row] = rows[row][column];
}

}  // namespace tovi
