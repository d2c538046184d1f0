// Clears invalid pixels after a read.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/parallel/Edits.h"

namespace tovi {

// Put this around the code that fills a block. Functions leave old memory contents in invalid pixels, which may be
// parts of another user's image. The outermost read of a thread clears them, so that they never leave the process, and
// reading the same pixels again returns the same bytes. After a failed read, the whole block is cleared. Edits wait
// until the read has ended.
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
  // Clears earlier errors, because a host's thread may have worked for another user before.
  struct FreshErrors {
    FreshErrors() noexcept;
  };
  const FreshErrors m_errors;  // before m_readLock, which would hide that this is the outermost read
  const ReadLock m_readLock;
  PixelBlock& m_block;
  bool m_isFilled = false;
};

}  // namespace tovi
