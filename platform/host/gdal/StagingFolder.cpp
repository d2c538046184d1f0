#include "platform/host/gdal/StagingFolder.h"

#include <cpl_error.h>
#include <cpl_string.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <gdal_priv.h>
#include <ogr_spatialref.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <thread>

#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/DatasetFiles.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileEntries.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

constexpr const char* folderPrefix = ".new-";
constexpr std::size_t digitsOfName = 16;    // after the prefix
constexpr const char* filesName = "files";  // contains the new files, and then those that they replace
constexpr const char* trialName = "trial";  // for testing which files other data are read from
constexpr const char* notesName = "notes";  // lists the files to move to their places, so that this can be undone

// Distinguishes a file from earlier and later ones with the same name. Empty if there is none.
std::string IdentityOf(const fs::path& path) {
  struct stat status {};
  if (lstat(path.c_str(), &status) != 0) return {};
  std::string identity = std::to_string(status.st_ino);
  if (S_ISREG(status.st_mode))
    identity += " " + std::to_string(status.st_mtim.tv_sec) + " " + std::to_string(status.st_mtim.tv_nsec);
  return identity;
}

// Returns the temporary name of a file while it is exchanged with another one step by step.
fs::path TemporaryName(const fs::path& staged) { return fs::path(staged) += ".waits"; }

// Exchanges a new file with the earlier one at its final path, or moves the only one that exists to the other path.
void ExchangeFiles(const fs::path& staged, const fs::path& placed) {
  if (!EntryExists(staged)) return fs::rename(placed, staged);
  if (!EntryExists(placed)) return fs::rename(staged, placed);
  if (renameat2(AT_FDCWD, staged.c_str(), AT_FDCWD, placed.c_str(), RENAME_EXCHANGE) == 0) return;
  if (errno != EINVAL && errno != ENOSYS)
    throw fs::filesystem_error("rename", staged, placed, std::error_code(errno, std::generic_category()));
  // Network file systems can only move one file at a time.
  fs::rename(placed, TemporaryName(staged));
  fs::rename(staged, placed);
  fs::rename(TemporaryName(staged), staged);
}

// Gives a new file the owner and the permissions of the earlier one.
void CopyOwnerAndPermissions(const fs::path& earlier, const fs::path& file) {
  struct stat status {};
  if (stat(earlier.c_str(), &status) != 0 || !S_ISREG(status.st_mode) || !fs::is_regular_file(file)) return;
  // Only root may change the owner, and some file systems have no permissions.
  [[maybe_unused]] const bool isGiven = chown(file.c_str(), status.st_uid, status.st_gid) == 0;
  [[maybe_unused]] const bool isChanged = chmod(file.c_str(), status.st_mode & 07777) == 0;
}

// Undoes a delivery (see Deliver) that ended before it replaced the target, which is the last step. Returns false if
// some files could not be put back.
bool UndoDelivery(const fs::path& folder) {
  std::vector<char> notes;
  const fs::path path = folder / notesName;
  if (!EntryExists(path)) return true;  // nothing was moved
  if (Failed(ReadFile(FromFileName(path.string()), notes))) return false;
  auto rest = notes.cbegin();
  const auto next = [&] {
    const auto end = std::find(rest, notes.cend(), '\0');
    const std::string text(rest, end);
    rest = end == notes.cend() ? end : end + 1;
    return text;
  };
  struct Step {
    std::string identity;  // of the new file; empty if an earlier one was only removed
    fs::path staged, placed;
  };
  const std::string earlierTargetIdentity = next();
  std::vector<Step> steps;
  while (rest != notes.cend()) {
    const std::string identity = next(), name = next();
    if (IsPlainName(FromFileName(name)))
      steps.push_back({identity, folder / filesName / name, folder.parent_path() / name});
  }
  try {
    for (const auto& [identity, staged, placed] : steps)
      if (const fs::path waiting = TemporaryName(staged); EntryExists(waiting))
        fs::rename(waiting, EntryExists(placed) ? staged : placed);
    if (steps.empty() || IdentityOf(steps.back().placed) != earlierTargetIdentity) return true;
    std::for_each(steps.rbegin(), steps.rend(), [](const Step& step) {
      const bool isDone = step.identity.empty() ? EntryExists(step.staged) && !EntryExists(step.placed)
                                                : IdentityOf(step.placed) == step.identity;
      if (isDone) ExchangeFiles(step.staged, step.placed);
    });
    return true;
  } catch (const fs::filesystem_error&) {
    return false;
  }
}

fs::path NewName(const fs::path& parent) {
  return ToNative(GenerateFileName(FromFileName(parent.string()), FromUtf8(folderPrefix), /*extension=*/{}));
}

// The caller must have locked the folder.
void Discard(const fs::path& folder) {
  const auto lock = UnfinishedFiles::LockMoves();
  if (!UndoDelivery(folder)) return;
  // Renames the folder first, because another delivery may take its name as soon as it is empty.
  const fs::path last = NewName(folder.parent_path());
  std::error_code failed, ignored;
  fs::rename(folder, last, failed);
  if (failed) fs::remove_all(folder, ignored);  // only once, to keep a folder that another delivery has put there
  constexpr int mostTries = 20;                 // a library that is still busy may write into it meanwhile
  for (int i = 0; i < mostTries && EntryExists(last); ++i) fs::remove_all(last, ignored);
}

// Locks a folder or a single file that a process works on. If the process dies, the lock is released. Returns -1 with
// EWOULDBLOCK if another process has locked it.
int Lock(const fs::path& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC);
  if (descriptor < 0) return descriptor;
  struct stat opened {
  }, named{};
  const bool isLocked = flock(descriptor, LOCK_EX | LOCK_NB) == 0;
  int reason = errno;
  if (isLocked) {
    // Another process may have replaced the file just before.
    const bool isSame = fstat(descriptor, &opened) == 0 && lstat(path.c_str(), &named) == 0 &&
                        opened.st_ino == named.st_ino && opened.st_dev == named.st_dev;
    if (isSame) return descriptor;
    reason = EWOULDBLOCK;
  }
  close(descriptor);
  errno = reason;
  return -1;
}

// Removes what a dead process has left. Returns false if a process still works there.
bool ClearUpEntry(const fs::path& path) {
  const int lock = Lock(path);
  if (lock < 0) return false;
  Discard(path);
  close(lock);
  return true;
}

void ClearUp(const fs::path& parent) {
  std::string pattern = folderPrefix;
  for (std::size_t i = 0; i < digitsOfName; ++i) pattern += "[0-9a-f]";
  std::error_code none;
  std::vector<fs::path> found;
  for (fs::directory_iterator entry(parent, none), end; !none && entry != end; entry.increment(none))
    if (fnmatch(pattern.c_str(), entry->path().filename().c_str(), 0) == 0) found.push_back(entry->path());
  for (const fs::path& path : found) ClearUpEntry(path);
}

// Returns the folder from which several files are delivered to the target.
fs::path DeliveryFolderOf(const fs::path& target) {
  const std::string digits = ToUtf8(GetDigest(target.filename().string()));
  return target.parent_path() / (folderPrefix + digits.substr(0, digitsOfName));
}

// For waiting until another process has delivered, which takes only a moment.
constexpr int mostWaits = 200;
void Wait() { std::this_thread::sleep_for(std::chrono::milliseconds(10)); }

// Returns whether two files have the same content, or describe the same coordinate system, which formats write
// differently.
bool HaveSameMeaning(const fs::path& file, const fs::path& other) {
  if (AreSameFiles(FromFileName(file.string()), FromFileName(other.string()))) return true;
  if (!EQUAL(file.extension().c_str(), ".prj")) return false;
  OGRSpatialReference first, second;
  const auto read = [](const fs::path& path, OGRSpatialReference& reference) {
    const CPLStringList lines(CSLLoad(path.c_str()), TRUE);
    return lines.size() > 0 && reference.importFromESRI(const_cast<CPLStringList&>(lines).List()) == OGRERR_NONE;
  };
  return read(file, first) && read(other, second) && first.IsSame(&second);
}

[[noreturn]] void Refuse(HRESULT code, const fs::path& target, TextView consequence, const fs::path& file,
                         TextView why) {
  const String reason = u"Writing it would " + String(consequence) + u" " + FromFileName(file.string()) + u", which " +
                        String(why) + u".";
  throw ResultError(ChainError(code, FromFileName(target.string()), {}, reason));
}

// False also for a link that refers to itself.
bool IsFile(const fs::directory_entry& entry) {
  std::error_code none;
  return entry.is_regular_file(none);
}

bool HasFile(const std::vector<fs::path>& files, const fs::path& file) {
  return std::ranges::find(files, file) != files.end();
}

}  // namespace

StagingFolder::StagingFolder(const fs::path& target, std::span<const String> protectedFiles, Links links)
    : m_target(fs::absolute(target).lexically_normal()),
      m_protectedFiles(protectedFiles.begin(), protectedFiles.end()) {
  const fs::path real = links == Links::Follow ? fs::path(ResolveLinks(m_target)) : m_target;
  if (const int reason = FindWriteError(real))
    throw fs::filesystem_error("open", m_target, std::error_code(reason, std::generic_category()));
  const std::string parent = real.parent_path();
  if (!IsInMemory(real) && !EntryExists(parent))
    throw ResultError(ChainError(E_FILE_NOT_FOUND, FromFileName(m_target.string()), {},
                                 u"There is no folder " + FromFileName(parent) + u"."));
  ClearUp(parent);
  if (links == Links::Follow && fs::is_symlink(m_target)) {
    const std::string link = m_target.string();
    for (const fs::path& file : OwnFilesOfDataset(link))
      if (file != link && file.string().starts_with(link)) m_sideFilesOfLink.push_back(file);
    m_target = real;
  }
  // Replacing a file only needs write access to its folder. But users who write-protect a file want to keep it.
  if (EntryExists(m_target.string()) && access(m_target.c_str(), W_OK) != 0)
    throw fs::filesystem_error("open", m_target, std::error_code(errno, std::generic_category()));
  if (IsInMemory(m_target)) CheckProtected(m_target);  // OwnFilesOfDataset only knows the disk
  if (!m_protectedFiles.empty())
    for (const std::vector<fs::path>& files : {OwnFilesOfDataset(m_target), m_sideFilesOfLink})
      for (const fs::path& file : files) CheckProtected(file);
  m_folder.emplace(m_target.parent_path());
}

StagingFolder::Folder::Folder(const fs::path& parent)
    : m_unfinished([this] {
        if (!m_path.empty()) DeleteFolder();
      }) {
  const auto lock = UnfinishedFiles::LockMoves();
  do {
    if (m_lock >= 0) close(m_lock);
    m_path = NewName(parent);
    if (IsInMemory(m_path)) return;
    // Only accessible for this user, because the earlier target may be private.
    if (mkdir(m_path.c_str(), 0700) != 0)
      throw fs::filesystem_error("mkdir", m_path, std::error_code(errno, std::generic_category()));
    m_lock = Lock(m_path);  // fails on file systems without locks, where no process cleans up
    // Before it was locked, another process may have taken the folder for an abandoned one.
  } while (m_lock < 0 && (errno == EWOULDBLOCK || !EntryExists(m_path)));
  for (int& spare : m_reservedDescriptors) spare = open(m_path.c_str(), O_PATH | O_CLOEXEC);
  fs::create_directory(Files());
}

void StagingFolder::Folder::DeleteFolder() {
  if (IsInMemory(m_path)) return void(VSIRmdirRecursive(m_path.c_str()));
  const auto lock = UnfinishedFiles::LockMoves();
  for (int& spare : m_reservedDescriptors)
    if (spare >= 0) close(std::exchange(spare, -1));
  Discard(m_path);
}

StagingFolder::Folder::~Folder() {
  DeleteFolder();
  if (m_lock >= 0) close(m_lock);
}

fs::path StagingFolder::Folder::Files() const { return m_path / filesName; }

void StagingFolder::Folder::RenameForDelivery(const fs::path& path) {
  const auto renameFolder = [&] {
    const auto lock = UnfinishedFiles::LockMoves();
    if (std::rename(m_path.c_str(), path.c_str()) != 0) return errno;
    m_path = path;
    return 0;
  };
  for (int i = 0; i < mostWaits; ++i) {  // without locks, an abandoned folder is not detected, and keeps the name
    const int reason = renameFolder();
    if (reason == 0) return;
    if (reason != ENOTEMPTY && reason != EEXIST)
      throw fs::filesystem_error("rename", m_path, path, std::error_code(reason, std::generic_category()));
    if (!ClearUpEntry(path)) Wait();
  }
}

fs::path StagingFolder::Link(const fs::path& dataset) const {
  const fs::path path = fs::absolute(dataset).lexically_normal(), parent = path.parent_path();
  for (const fs::path& file : FilesOfDataset(path)) {
    const fs::path top = *file.lexically_relative(parent).begin();  // products have their images in subfolders
    const fs::path link = *this / top;
    if (top == ".." || EntryExists(link)) continue;
    if (top.string().ends_with(".aux.xml")) fs::copy_file(file, link);  // GDAL may write into it
    else fs::create_symlink(parent / top, link);
  }
  return *this / path.filename();
}

void StagingFolder::CheckProtected(const fs::path& file) const {
  if (const String* const found = FindSameFile(file, m_protectedFiles))
    Refuse(E_FAIL, m_target, u"destroy", ToFileName(*found), u"belongs to an input");
}

// A new side file applies to all data with its name that have none yet, and might change e.g. their coordinate system.
void StagingFolder::CheckIsUnusedByOtherData(const fs::path& name, const Paths& ownFiles) const {
  if (name.string().starts_with(m_target.filename().string())) return;
  const fs::path parent = m_target.parent_path(), trial = m_folder->Path() / trialName;
  for (const fs::directory_entry& entry : fs::directory_iterator(parent)) {
    const fs::path& other = entry.path();
    const bool isNewOrReplaced =
        HasFile(ownFiles, other) || EntryExists(*this / other.filename());  // also if Link created it
    if (isNewOrReplaced || other.stem() != name.stem() || !IsFile(entry)) continue;
    // Skips files without data: with a header, GDAL would read any file.
    if (const DatasetContents contents = ContentsOf(other); contents.rasters + contents.tables == 0) continue;
    fs::create_directory(trial);
    for (const fs::path& file : FilesOfDataset(other))
      if (file.parent_path() == parent) fs::create_symlink(file, trial / file.filename());
    fs::create_symlink(*this / name, trial / name);
    const fs::path tried = trial / other.filename(), mainFile = parent / MainFileOf(tried).filename();
    const bool isRead = HasFile(FilesOfDataset(tried), trial / name);
    fs::remove_all(trial);
    if (isRead)
      Refuse(E_FILE_EXISTS, m_target, u"change", mainFile,
             u"would be read with the new " + FromFileName(name.string()));
  }
}

// Side files of other data that exist already must not apply to the new files either.
void StagingFolder::CheckUsesNoOtherSideFiles(const Paths& names, const Paths& ownFiles) const {
  const fs::path parent = m_target.parent_path(), trial = m_folder->Path() / trialName;
  Paths others;
  for (const fs::directory_entry& entry : fs::directory_iterator(parent)) {
    const fs::path name = entry.path().filename();
    const bool hasName = IsFile(entry) && name.stem() == m_target.stem() && !HasFile(names, name);
    if (hasName && !HasFile(ownFiles, entry.path()) && !EntryExists(*this / name)) others.push_back(name);
  }
  if (others.empty()) return;
  fs::create_directory(trial);
  for (const fs::path& name : names)
    if (EntryExists(*this / name)) fs::create_symlink(*this / name, trial / name);
  for (const fs::path& name : others) fs::create_symlink(parent / name, trial / name);
  const Paths read = FilesOfDataset(trial / m_target.filename());
  const auto found = std::ranges::find_if(others, [&](const fs::path& name) { return HasFile(read, trial / name); });
  fs::remove_all(trial);
  if (found != others.end()) Refuse(E_FILE_EXISTS, m_target, u"use", parent / *found, u"belongs to other data");
}

// Returns the names of the files to replace, with the target last, because it refers to the others.
StagingFolder::Paths StagingFolder::FilesToReplace() const {
  const fs::path parent = m_target.parent_path();
  if (const fs::path mainFile = EntryExists(m_target) ? MainFileOf(m_target) : m_target; mainFile != m_target)
    Refuse(E_FILE_EXISTS, m_target, u"destroy", mainFile, u"is read from it");
  const Paths ownFiles = OwnFilesOfDataset(m_target);
  Paths names = ListOf(ownFiles, [](const fs::path& file) { return file.filename(); });
  for (const fs::directory_entry& made : fs::directory_iterator(m_folder->Files()))
    if (const fs::path name = made.path().filename(); !made.is_symlink() && !HasFile(names, name))
      names.push_back(name);
  std::erase(names, m_target.filename());
  names.push_back(m_target.filename());
  std::erase_if(names, [&](const fs::path& name) {
    const fs::path placed = parent / name;
    const bool isOfOtherData = placed != m_target && !HasFile(ownFiles, placed), exists = EntryExists(placed);
    if (isOfOtherData && exists && HaveSameMeaning(*this / name, placed)) return true;
    CheckProtected(placed);
    if (isOfOtherData && exists) Refuse(E_FILE_EXISTS, m_target, u"destroy", placed, u"may belong to other data");
    if (isOfOtherData) CheckIsUnusedByOtherData(name, ownFiles);
    return false;
  });
  CheckUsesNoOtherSideFiles(names, ownFiles);
  return names;
}

void StagingFolder::MoveFiles() {
  Paths names = FilesToReplace();
  if (names.size() > 1) {
    m_folder->RenameForDelivery(DeliveryFolderOf(m_target));
    names = FilesToReplace();  // another delivery may have been first
  }
  const auto lock = UnfinishedFiles::LockMoves();
  const fs::path parent = m_target.parent_path(), path = m_folder->Path() / notesName;
  std::ofstream notes(path, std::ios::binary);
  notes << IdentityOf(m_target) << '\0';
  for (const fs::path& name : names) {
    const fs::path staged = *this / name, placed = parent / name;
    CopyOwnerAndPermissions(EntryExists(placed) ? placed : m_target, staged);
    notes << IdentityOf(staged) << '\0' << name.string() << '\0';
  }
  notes.close();
  if (!notes) throw fs::filesystem_error("write", path, std::make_error_code(std::errc::no_space_on_device));
  if (IsCancelled()) throw ResultError(E_CANCELLED);  // some formats do not check this while they write
  for (const fs::path& name : names) {
    const fs::path staged = *this / name, placed = parent / name;
    const bool replaces = placed == m_target && EntryExists(staged) && !fs::is_directory(placed);
    if (replaces) fs::rename(staged, placed);
    else ExchangeFiles(staged, placed);
  }
  std::error_code ignored;
  fs::remove(path, ignored);  // from here on, the delivery must not be undone
}

void StagingFolder::Deliver() {
  if (IsInMemory(m_target)) {
    if (VSIStatBufL state; VSIStatL(File().c_str(), &state) != 0)
      throw fs::filesystem_error("rename", File(), std::make_error_code(std::errc::no_such_file_or_directory));
    if (IsCancelled()) throw ResultError(E_CANCELLED);
    GDALDriver::QuietDelete(m_target.c_str());  // with its side files
    const CPLStringList names(VSIReadDir(m_folder->Files().c_str()));
    for (int i = 0; i < names.size(); ++i)
      VSIRename((*this / names[i]).c_str(), (m_target.parent_path() / names[i]).c_str());
    return;
  }
  if (!EntryExists(File()))
    throw fs::filesystem_error("rename", File(), std::make_error_code(std::errc::no_such_file_or_directory));
  MoveFiles();
  std::error_code ignored;
  for (const fs::path& file : m_sideFilesOfLink) fs::remove(file, ignored);
  m_folder.reset();
}

bool StagingFolder::IsBeingDelivered(const std::string& target) {
  return EntryExists(DeliveryFolderOf(ResolveLinks(target)));
}

bool StagingFolder::AwaitDelivery(const std::string& target) {
  const fs::path folder = DeliveryFolderOf(ResolveLinks(target));
  for (int i = 0; EntryExists(folder); ++i) {
    const bool isDead = ClearUpEntry(folder);
    if (!EntryExists(folder)) break;
    if (isDead || i == mostWaits) {
      CPLError(CE_Failure, CPLE_FileIO,
               "Its files are partly new and partly old, because a program was interrupted while replacing them. To "
               "repair them, read the file with write access to its folder.");
      return false;
    }
    Wait();
  }
  return true;
}

void StagingFolder::Remove(const fs::path& target) {
  if (!EntryExists(target))
    throw fs::filesystem_error("unlink", target, std::make_error_code(std::errc::no_such_file_or_directory));
  StagingFolder(target, /*protectedFiles=*/{}, Links::Replace).MoveFiles();
}

}  // namespace tovi
