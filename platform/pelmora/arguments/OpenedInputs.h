// A template may stand in several places of a chain. Opened for each of them, it would double the work on every level.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct ITable;

// Lives while a thread binds a function. Until the outermost one ends, each input is opened once.
class OpeningScope : NotCopied {
 public:
  OpeningScope() noexcept;
  ~OpeningScope();

  // Whether so many functions are bound inside each other that the thread's stack could end.
  static bool IsTooDeep() noexcept;
  static bool IsOutermost() noexcept;
};

// The path that a raster's name stands for; empty for other values. Documents have names in place of paths.
String PathOfName(const VARIANT& value);

// Calls `open` for a path or an object, unless the thread's outermost Bind has opened it before and no argument or
// variable below it has got another value since. Every caller gets a view of its own. What is opened in a pixel type
// that was asked for is another raster.
HRESULT OpenOnce(const Variant& input, const std::function<HRESULT(ComPtr<Raster>&)>& open, ComPtr<Raster>& out,
                 rstPixelType asked = rstUnknown);

// Whether the thread's outermost Bind has opened it.
bool IsOpened(const Variant& input);

// OpenOnce for the table that a path or a name leads to. Every caller gets the same object.
HRESULT OpenTableOnce(const Variant& input, const std::function<HRESULT(ComPtr<ITable>&)>& open, ComPtr<ITable>& out);
bool IsOpenedTable(const Variant& input);

}  // namespace tovi
