#include "platform/host/gdal/StagingFolder.h"

#include <cpl_string.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <ogr_spatialref.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fstream>
#include <string>

#include "platform/host/gdal/DatasetFiles.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

constexpr const char* folderPrefix = ".new-";
constexpr const char* filesName = "files";  // the folder of what is made, and of what it replaces
constexpr const char* notesName = "notes";  // what a delivery exchanges

bool Exists(const fs::path& path) {
  std::error_code none;
  return fs::exists(fs::symlink_status(path, none));
}

// Tells a file from others that have its name before or after it. Empty for none.
std::string IdentityOf(const fs::path& path) {
  struct stat status {};
  if (lstat(path.c_str(), &status) != 0) return {};
  std::string identity = std::to_string(status.st_ino);
  if (S_ISREG(status.st_mode))
    identity += " " + std::to_string(status.st_mtim.tv_sec) + " " + std::to_string(status.st_mtim.tv_nsec);
  return identity;
}

fs::path BehindLinks(fs::path path) {
  constexpr int mostLinks = 40;
  std::error_code none;
  for (int i = 0; i < mostLinks && fs::is_symlink(path, none); ++i)
    path = (path.parent_path() / fs::read_symlink(path)).lexically_normal();
  return path;
}

// Where a file waits while two others change places by turns.
fs::path WaitingPlace(const fs::path& staged) { return fs::path(staged) += ".waits"; }

void ChangePlaces(const fs::path& staged, const fs::path& placed) {
  if (!Exists(staged)) return fs::rename(placed, staged);
  if (!Exists(placed)) return fs::rename(staged, placed);
  if (renameat2(AT_FDCWD, staged.c_str(), AT_FDCWD, placed.c_str(), RENAME_EXCHANGE) == 0) return;
  if (errno != EINVAL && errno != ENOSYS)
    throw fs::filesystem_error("rename", staged, placed, std::error_code(errno, std::generic_category()));
  // Network file systems move one at a time.
  fs::rename(placed, WaitingPlace(staged));
  fs::rename(staged, placed);
  fs::rename(WaitingPlace(staged), staged);
}

// A new file may be read by those who could read the earlier one.
void TakeOverAccess(const fs::path& earlier, const fs::path& file) {
  struct stat status {};
  if (stat(earlier.c_str(), &status) != 0 || !S_ISREG(status.st_mode) || !fs::is_regular_file(file)) return;
  // Only root may give files away, and some file systems know no modes.
  [[maybe_unused]] const bool isGiven = chown(file.c_str(), status.st_uid, status.st_gid) == 0;
  [[maybe_unused]] const bool isChanged = chmod(file.c_str(), status.st_mode & 07777) == 0;
}

// Undoes a delivery that did not reach the target, which comes last. False when files are left that belong elsewhere.
bool PutBack(const fs::path& folder) {
  std::ifstream notes(folder / notesName, std::ios::binary);
  const auto next = [&] {
    std::string text;
    std::getline(notes, text, '\0');
    return text;
  };
  struct Step {
    std::string identity;  // of the new file; empty when an earlier one was only taken away
    fs::path staged, placed;
  };
  const std::string earlierTarget = next();
  std::vector<Step> steps;
  while (notes.good()) {
    const std::string identity = next(), name = next();
    if (notes.good() && IsPlainName(FromFileName(name)))
      steps.push_back({identity, folder / filesName / name, folder.parent_path() / name});
  }
  try {
    for (const auto& [identity, staged, placed] : steps)
      if (const fs::path waiting = WaitingPlace(staged); Exists(waiting))
        fs::rename(waiting, Exists(placed) ? staged : placed);
    if (steps.empty() || IdentityOf(steps.back().placed) != earlierTarget) return true;
    std::for_each(steps.rbegin(), steps.rend(), [](const Step& step) {
      const bool isDone = step.identity.empty() ? Exists(step.staged) && !Exists(step.placed)
                                                : IdentityOf(step.placed) == step.identity;
      if (isDone) ChangePlaces(step.staged, step.placed);
    });
    return true;
  } catch (const fs::filesystem_error&) {
    return false;
  }
}

void Discard(const fs::path& folder) {
  std::error_code ignored;
  if (PutBack(folder)) fs::remove_all(folder, ignored);
}

// Whoever works in a folder, or on a single file, locks it, and lets go when it dies. -1 with EWOULDBLOCK while another
// one does.
int Lock(const fs::path& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC);
  if (descriptor < 0 || flock(descriptor, LOCK_EX | LOCK_NB) == 0) return descriptor;
  const int reason = errno;
  close(descriptor);
  errno = reason;
  return -1;
}

void ClearUp(const fs::path& parent) {
  const std::string pattern = std::string(folderPrefix) + "????????????????";
  std::error_code none;
  std::vector<fs::path> found;
  for (fs::directory_iterator entry(parent, none), end; !none && entry != end; entry.increment(none))
    if (fnmatch(pattern.c_str(), entry->path().filename().c_str(), 0) == 0) found.push_back(entry->path());
  for (const fs::path& path : found)
    if (const int lock = Lock(path); lock >= 0) {
      Discard(path);
      close(lock);
    }
}

// Formats write the same coordinate system in different words.
bool SayTheSame(const fs::path& file, const fs::path& other) {
  if (IsSameContent(FromFileName(file.string()), FromFileName(other.string()))) return true;
  if (!EQUAL(file.extension().c_str(), ".prj")) return false;
  OGRSpatialReference first, second;
  const auto read = [](const fs::path& path, OGRSpatialReference& reference) {
    const CPLStringList lines(CSLLoad(path.c_str()), TRUE);
    return lines.size() > 0 && reference.importFromESRI(const_cast<CPLStringList&>(lines).List()) == OGRERR_NONE;
  };
  return read(file, first) && read(other, second) && first.IsSame(&second);
}

[[noreturn]] void Refuse(HRESULT code, const fs::path& target, const fs::path& file, TextView why) {
  const String reason = u"Writing it would destroy " + FromFileName(file.string()) + u", which " + String(why) + u".";
  throw ResultError(ChainError(code, FromFileName(target.string()), {}, reason));
}

}  // namespace

StagingFolder::StagingFolder(const fs::path& target, std::span<const String> spared, Links links)
    : m_target(fs::absolute(target).lexically_normal()), m_spared(spared.begin(), spared.end()) {
  if (links == Links::Follow && fs::is_symlink(m_target)) {
    const std::string link = m_target.string();
    for (const fs::path& file : OwnFilesOfDataset(link))
      if (file != link && file.string().starts_with(link)) m_besideLink.push_back(file);
    m_target = BehindLinks(m_target);
  }
  if (!m_spared.empty())
    for (const std::vector<fs::path>& files : {OwnFilesOfDataset(m_target), m_besideLink})
      for (const fs::path& file : files) CheckSpared(file);
  const fs::path parent = m_target.parent_path();
  ClearUp(parent);
  do {
    if (m_lock >= 0) close(m_lock);
    m_folder = ToNative(GenerateFileName(FromFileName(parent.string()), FromUtf8(folderPrefix), {}));
    // Nobody else looks into it: the earlier target may be private.
    if (mkdir(m_folder.c_str(), 0700) != 0)
      throw fs::filesystem_error("mkdir", m_folder, std::error_code(errno, std::generic_category()));
    m_lock = Lock(m_folder);  // some file systems have no locks; nobody clears up there
  } while ((m_lock < 0 && errno == EWOULDBLOCK) || !Exists(m_folder));  // taken for one that was left
  m_files = m_folder / filesName;
  fs::create_directory(m_files);
}

StagingFolder::~StagingFolder() {
  Discard(m_folder);
  if (m_lock >= 0) close(m_lock);
}

fs::path StagingFolder::Link(const fs::path& dataset) const {
  const fs::path path = fs::absolute(dataset).lexically_normal(), parent = path.parent_path();
  for (const fs::path& file : FilesOfDataset(path)) {
    const fs::path top = *file.lexically_relative(parent).begin();  // products have their images in folders below
    const fs::path link = m_files / top;
    if (top == ".." || Exists(link)) continue;
    if (top.string().ends_with(".aux.xml")) fs::copy_file(file, link);  // GDAL may write into it
    else fs::create_symlink(parent / top, link);
  }
  return m_files / path.filename();
}

void StagingFolder::CheckSpared(const fs::path& file) const {
  std::error_code none;
  for (const String& spared : m_spared)
    if (fs::equivalent(file, ToFileName(spared), none))
      Refuse(E_FAIL, m_target, ToFileName(spared), u"belongs to an input");
}

std::vector<StagingFolder::Exchange> StagingFolder::Plan() const {
  const std::vector<fs::path> own = OwnFilesOfDataset(m_target);
  std::vector<fs::path> names;
  for (const fs::path& file : own) names.push_back(file.filename());
  for (const fs::directory_entry& made : fs::directory_iterator(m_files))
    if (const fs::path name = made.path().filename();
        !made.is_symlink() && std::ranges::find(names, name) == names.end())
      names.push_back(name);
  std::erase(names, m_target.filename());
  names.push_back(m_target.filename());  // the target leads to the others, so it comes last

  std::vector<Exchange> exchanges;
  for (const fs::path& name : names) {
    const Exchange exchange{m_files / name, m_target.parent_path() / name};
    const bool isOthers = exchange.placed != m_target && std::ranges::find(own, exchange.placed) == own.end();
    if (isOthers && Exists(exchange.placed) && SayTheSame(exchange.staged, exchange.placed)) continue;
    CheckSpared(exchange.placed);
    if (isOthers && Exists(exchange.placed))
      Refuse(E_FILE_EXISTS, m_target, exchange.placed, u"may belong to other data");
    exchanges.push_back(exchange);
  }
  return exchanges;
}

void StagingFolder::Carry(const std::vector<Exchange>& exchanges) const {
  const fs::path path = m_folder / notesName;
  std::ofstream notes(path, std::ios::binary);
  notes << IdentityOf(m_target) << '\0';
  for (const auto& [staged, placed] : exchanges) {
    TakeOverAccess(Exists(placed) ? placed : m_target, staged);
    notes << IdentityOf(staged) << '\0' << placed.filename().string() << '\0';
  }
  notes.close();
  if (!notes) throw fs::filesystem_error("write", path, std::make_error_code(std::errc::no_space_on_device));
  for (const auto& [staged, placed] : exchanges) {
    const bool replaces = placed == m_target && Exists(staged) && !fs::is_directory(placed);
    if (replaces) fs::rename(staged, placed);
    else ChangePlaces(staged, placed);
  }
}

void StagingFolder::Deliver() {
  if (!Exists(File()))
    throw fs::filesystem_error("rename", File(), std::make_error_code(std::errc::no_such_file_or_directory));
  Carry(Plan());
  std::error_code ignored;
  for (const fs::path& file : m_besideLink) fs::remove(file, ignored);
}

void StagingFolder::Remove(const fs::path& target) {
  if (!Exists(target))
    throw fs::filesystem_error("unlink", target, std::make_error_code(std::errc::no_such_file_or_directory));
  StagingFolder staging(target, {}, Links::Replace);
  staging.Carry(staging.Plan());
}

}  // namespace tovi
