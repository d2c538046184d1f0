// Converts pixel values to the scale and offset of a model's training data. These may differ: for example, a
// multidimensional series is unpacked, but its single scenes are not.
#pragma once

#include "platform/toolkit/binding/Binding.h"
#include "platform/toolkit/kernels/ModelBytes.h"

namespace tovi {

// Converts the values of all inputs, whose bands together feed the model, to the scale and offset of its training data.
// If a band states no scale, integers are assumed to be packed already, and floating-point numbers to be unpacked.
// Warns about such integers, and about packed inputs of a model that states no scale.
HRESULT ConvertToLearntPacking(const Binding& binding, const LearntPacking& learnt, const InputList<Input>& inputs);

}  // namespace tovi
