#include "platform/host/gdal/CloudAccess.h"

#include <cpl_vsi.h>

#include <algorithm>

namespace tovi {

String GrantCloudAccess(TextView path) {
  const bool isSigned = path.starts_with(u"/vsiaz/") || path.starts_with(u"/vsiadls/");
  const std::size_t query = isSigned ? path.find(u'?') : TextView::npos;
  if (query == TextView::npos) return String(path);
  const std::size_t end = std::min(path.find(u'\\', query), path.size());  // before an item of the file
  const std::size_t storage = path.find(u'/', path.find(u'/', 1) + 1);
  VSISetPathSpecificOption(ToUtf8(path.substr(0, std::min(storage, query))).c_str(), "AZURE_SAS",
                           ToUtf8(path.substr(query + 1, end - query - 1)).c_str());
  return String(path.substr(0, query)).append(path.substr(end));
}

}  // namespace tovi
