// Reads trained models from definitions.
#pragma once

#include "platform/host/documents/DocumentPart.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {

// Returns the first of the document's "Definitions" with a known "Classifier". E_INVALIDARG if there is none.
HRESULT FindModelEntry(const DocumentPart& document, FunctionRef<bool(TextView classifier)> isKnown,
                       std::optional<DocumentPart>& out);

// Reads the bytes of a trained model: "SizeOfByteArray" of them, as base64url texts in "ByteArrayAsArrayOfStrings".
// Incomplete groups of four characters are ignored. E_INVALIDARG without a size, E_FAIL if there are fewer bytes or
// invalid characters.
HRESULT ReadByteArrayAsStrings(const DocumentPart& entry, std::vector<std::uint8_t>& out);

// Scale and offset of the training data for each band: measured value = number × scale + offset. Empty if unknown.
struct LearntPacking {
  std::vector<double> scales, offsets;
};
// Reads "Scales" and "Offsets", which may be missing.
HRESULT ReadLearntPacking(const DocumentPart& entry, std::int32_t bands, LearntPacking& out);

}  // namespace tovi
