/*
 * Finds the path of a workspace, but only if it reports that it is a folder.
 */
#include "platform/host/datasets/Dataset.h"

namespace tovi {

String FolderOf(IWorkspace* workspace) {
  std::int32_t type = toviDatabaseWorkspace;
  BString path;
  if (workspace && workspace->get_Type(&type) == S_OK && type == toviFolderWorkspace) workspace->get_PathName(&path);
  return String(path.Text());
}

}  // namespace tovi
