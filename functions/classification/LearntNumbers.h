// Models know only the numbers that they learnt from. Series of scenes, for one, are unpacked, and the scenes are not.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/kernels/ModelBytes.h"

namespace tovi {

// From now on the inputs, whose bands the model takes together, have their numbers in its packing. Where a band states
// none, whole numbers have it already and others stand for themselves, and the user is told. So he is where the model
// states none, and may know only whole numbers in place of reflectances.
HRESULT TakeLearntPacking(const Binding& binding, const LearntPacking& learnt, const InputList<Input>& inputs);

}  // namespace tovi
