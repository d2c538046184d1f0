// Trained models inside definitions.
#pragma once

#include "platform/host/documents/DocumentPart.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {

// The first of the document's "Definitions" whose "Classifier" is known; others are passed over. E_INVALIDARG without
// one.
HRESULT FindModelEntry(const DocumentPart& document, FunctionRef<bool(TextView classifier)> isKnown,
                       std::optional<DocumentPart>& out);

// The bytes of a trained model: "SizeOfByteArray" of them, in base64url texts in "ByteArrayAsArrayOfStrings". Whole
// groups of four characters count. E_INVALIDARG without a size, E_FAIL for anything that is not that many bytes.
HRESULT ReadByteArrayAsStrings(const DocumentPart& entry, std::vector<std::uint8_t>& out);

// What the numbers stood for from which a model learnt: number × scale + offset, for each band. Empty where nothing is
// known of it.
struct LearntPacking {
  std::vector<double> scales, offsets;
};
// "Scales" and "Offsets", which may be missing.
HRESULT ReadLearntPacking(const DocumentPart& entry, std::int32_t bands, LearntPacking& out);

}  // namespace tovi
