// Small convolutional networks: their ONNX files, and what they make of an image.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tovi::test {

class BandImage {
 public:
  BandImage(std::int32_t b, std::int32_t r, std::int32_t c)
      : bands(b), rows(r), columns(c), values(static_cast<std::size_t>(b) * r * c) {}

  std::int32_t bands, rows, columns;
  std::vector<float> values;  // band after band

  float& At(std::int32_t band, std::int32_t row, std::int32_t column) { return values[Place(band, row, column)]; }
  float At(std::int32_t band, std::int32_t row, std::int32_t column) const { return values[Place(band, row, column)]; }

 private:
  std::size_t Place(std::int32_t band, std::int32_t row, std::int32_t column) const {
    return (static_cast<std::size_t>(band) * rows + row) * columns + column;
  }
};

// Convolutions with weights drawn at random. Behind all but the last one, negative values become 0.
class ConvolutionalNetwork {
 public:
  // The sides of each convolution's window, and the channels before, between and behind them.
  ConvolutionalNetwork(std::vector<std::int32_t> sides, std::vector<std::int32_t> channels, std::uint32_t seed = 1);

  struct Form {
    bool keepsSize = false;     // zeros surround the input of each convolution
    bool choosesClass = false;  // the output is the channel with the highest score
    bool isNewer = false;       // limits are inputs of a layer, as in files since 2019
    bool hasBandsLast = false;  // the image, and scores
    bool isCoarse = false;      // the output has a score for each 2 x 2 pixels, their mean
  };
  // For an input of that size; one of 0 is free.
  std::string ToOnnx(std::int32_t rows, std::int32_t columns, std::int32_t batch, Form form) const;
  std::string ToOnnx(std::int32_t rows, std::int32_t columns, std::int32_t batch = 1) const {
    return ToOnnx(rows, columns, batch, {});
  }
  // The scores, smaller than the image by what the windows reach over.
  BandImage Run(BandImage image) const;

 private:
  struct Layer {
    std::int32_t side, inputs, outputs;
    std::vector<float> weights, offsets;
  };
  std::vector<Layer> m_layers;
};

// The channel with the highest value at each pixel of the first rows and columns.
std::vector<float> HighestChannel(const BandImage& scores, std::int32_t rows, std::int32_t columns);

}  // namespace tovi::test
