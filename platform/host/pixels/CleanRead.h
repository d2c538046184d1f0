// What a reader finds under invalid pixels.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/parallel/Edits.h"

namespace tovi {

// Stands around what fills a block. Functions leave under invalid pixels what the memory held before, which may be a
// picture for somebody else. The outermost read of a thread clears that: it never leaves the process, and whoever reads
// the same pixels again gets the same bytes. Of a failed read nothing is left. Until it ends, nobody edits what is
// read.
//
//   CleanRead read(block);
//   return read.End(Fill(block));
class CleanRead : NotCopied {
 public:
  explicit CleanRead(PixelBlock& block) noexcept;
  ~CleanRead();

  HRESULT End(HRESULT result) noexcept {
    m_isFilled = Succeeded(result);
    return result;
  }

 private:
  // A host's thread may have served somebody else before, whose failures are none of this reader's.
  struct FreshErrors {
    FreshErrors() noexcept;
  };
  const FreshErrors m_errors;  // before the hold, which tells the outermost read
  const ReadHold m_hold;
  PixelBlock& m_block;
  bool m_isFilled = false;
};

}  // namespace tovi
