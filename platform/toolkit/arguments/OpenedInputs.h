// Opens each input only once. Otherwise, a template that is used twice would double the work at every level of a chain.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct ITable;

// Put this around binding a function. Until the outermost scope ends, each input of the thread is opened only once.
class OpeningScope : NotCopied {
 public:
  OpeningScope() noexcept;
  ~OpeningScope();

  // Whether so many nested functions are being bound that the thread's stack could overflow.
  static bool IsTooDeep() noexcept;
  static int Depth() noexcept;  // the number of nested scopes on this thread
};

// Returns the path of a raster's name object; empty for other values. Documents contain names instead of paths.
String PathOfName(const VARIANT& value);

// Calls `open` for a path or an object, unless the thread's outermost Bind has already opened it, and no argument or
// variable below it has changed since. Every caller gets its own view. If a pixel type was requested, the result is a
// different raster.
HRESULT OpenOnce(const Variant& input, const std::function<HRESULT(ComPtr<Raster>&)>& open, ComPtr<Raster>& out,
                 rstPixelType requestedType = rstUnknown);

// Whether the thread's outermost Bind has opened it.
bool IsOpened(const Variant& input);

// Like OpenOnce, for the table to which a path or a name refers. But every caller gets the same object.
HRESULT OpenTableOnce(const Variant& input, const std::function<HRESULT(ComPtr<ITable>&)>& open, ComPtr<ITable>& out);
bool IsOpenedTable(const Variant& input);

}  // namespace tovi
