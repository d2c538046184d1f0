// A model needs numbers in the form in which it learnt them. A multidimensional series, for example, is unpacked, and
// its scenes are not.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/kernels/ModelBytes.h"

namespace tovi {

// Converts the numbers of the inputs, whose bands feed the model together, to the scale and offset of its training
// data. If a band states no scale, integers are used as they are, because they should be packed already, and other
// numbers as unpacked ones. Warns about such integers, and about models that state no scale if they may have learnt
// other numbers than these.
HRESULT TakeLearntPacking(const Binding& binding, const LearntPacking& learnt, const InputList<Input>& inputs);

}  // namespace tovi
