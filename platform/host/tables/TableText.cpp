/*
 * Keeps valid UTF-8 as it is and has GDAL recode all else from CP1252.
 */
#include "platform/host/tables/TableText.h"

#include <cpl_string.h>

namespace tovi {

String FromTableText(std::string_view text) {
  if (CPLIsUTF8(text.data(), static_cast<int>(text.size()))) return FromUtf8(text);
  // The copy is needed because a view need not end in a null character.
  char* const known = CPLRecode(std::string(text).c_str(), "CP1252", CPL_ENC_UTF8);
  const String out = FromUtf8(known);
  CPLFree(known);
  return out;
}

}  // namespace tovi
