/*
 * Takes paths apart and rebuilds them as text, keeping no state between calls. RootOf cuts off the
 * drive or server first, so that FileOf, FolderOf, NormalizePath and RelativePath do not mistake
 * it for a file or folder. The last two split the rest with ElementsOf and join the result with
 * WithElements. A returned TextView is a slice of the argument, whose text must outlive it.
 * GetSecurePath instead searches the whole text for secrets.
 */
#include "platform/runtime/Path.h"

namespace tovi {
namespace {

constexpr TextView separators = u"/\\",
                   longPathPrefix = u"\\\\?\\";  // Windows writes long paths as "\\?\C:\data\a.tif"

bool IsSeparator(char16_t c) { return separators.find(c) != TextView::npos; }
bool HasDrive(TextView path) {
  const char16_t letter = path.size() >= 2 && path[1] == u':' ? UpperCase(path[0]) : u' ';
  return letter >= u'A' && letter <= u'Z';
}

// The drive or the server of a path, if any, and the separators after it.
struct Root {
  TextView name;
  bool isAbsolute = false;
  std::size_t length = 0;
};
// The long-path prefix is tested before "\\", or "\\?" would pass for a server. "C:\data" gives
// the name "C:", absolute, length 3; "C:data" gives the same name, but not absolute, length 2;
// "/data" gives an empty name, absolute, length 1.
Root RootOf(TextView path) {
  Root root;
  if (path.starts_with(longPathPrefix) && HasDrive(path.substr(longPathPrefix.size())))
    root.length = longPathPrefix.size() + 2;
  else if (path.starts_with(u"\\\\")) root.length = std::min(path.find_first_of(separators, 2), path.size());
  else if (HasDrive(path)) root.length = 2;  // like "C:"
  root.name = path.substr(0, root.length);
  root.isAbsolute = root.length < path.size() && IsSeparator(path[root.length]);
  while (root.length < path.size() && IsSeparator(path[root.length])) ++root.length;
  return root;
}

// Drops empty elements and ".", so "a//./b/" gives "a" and "b"; ".." is left for the callers to
// resolve.
std::vector<TextView> ElementsOf(TextView path) {
  std::vector<TextView> elements;
  while (!path.empty()) {
    const std::size_t end = std::min(path.find_first_of(separators), path.size());
    if (end > 0 && path.substr(0, end) != u".") elements.push_back(path.substr(0, end));
    path.remove_prefix(std::min(end + 1, path.size()));
  }
  return elements;
}

// No separator precedes the first element: an absolute root in `text` already ends with one, and
// adding one to "C:" would make a relative path absolute.
String WithElements(String text, const std::vector<TextView>& elements, char16_t separator) {
  bool first = true;
  for (const TextView element : elements) {
    if (!first) text += separator;
    text += element;
    first = false;
  }
  return text;
}

}  // namespace

bool IsFullPath(TextView path) { return path.starts_with(u'/') || path.starts_with(u"\\\\") || HasDrive(path); }

bool IsPlainName(TextView name) {
  return !name.empty() && name != u"." && name != u".." && ToUtf8(name).size() <= 255 &&
         std::none_of(name.begin(), name.end(), [](char16_t c) { return IsSeparator(c) || c < 0x20; });
}

TextView FileOf(TextView path) {
  path.remove_prefix(RootOf(path).length);
  return path.substr(path.find_last_of(separators) + 1);
}
TextView FolderOf(TextView path) {
  // Stripping stops at the root, so "C:\a.tif" gives "C:\" and not "C:", which is no longer
  // absolute.
  const std::size_t root = RootOf(path).length;
  path.remove_suffix(FileOf(path).size());
  while (path.size() > root && IsSeparator(path.back())) path.remove_suffix(1);
  return path;
}

TextView ExtensionOf(TextView path) {
  const TextView file = FileOf(path);
  const std::size_t point = file.rfind(u'.');
  return point == TextView::npos || point == 0 ? TextView() : file.substr(point + 1);
}
TextView BaseNameOf(TextView path) {
  const TextView file = FileOf(path), extension = ExtensionOf(path);
  return extension.empty() ? file : file.substr(0, file.size() - extension.size() - 1);
}
bool HasExtension(TextView path, TextView extension) { return EqualNoCase(ExtensionOf(path), extension); }

String WithExtension(TextView path, TextView extension) {
  const TextView old = ExtensionOf(path);
  String text(path.substr(0, path.size() - (old.empty() ? 0 : old.size() + 1)));
  if (extension.empty()) return text;
  return text + u"." + String(extension);
}

String JoinPath(TextView folder, TextView name) {
  String path(folder);
  if (folder.empty() || IsSeparator(folder.back())) return path += name;
  const std::size_t existing = folder.find_first_of(separators);
  path += existing == TextView::npos ? u'/' : folder[existing];
  return path += name;
}

String NormalizePath(TextView path) {
  const Root root = RootOf(path);
  std::vector<TextView> kept;
  for (const TextView element : ElementsOf(path.substr(root.length))) {
    // A ".." cancels the element before it, unless that is a ".." too. With nothing to cancel, a
    // relative path keeps it and an absolute one drops it: "a/../../b" gives "../b", but "/../b"
    // gives "/b".
    if (element != u"..") kept.push_back(element);
    else if (!kept.empty() && kept.back() != u"..") kept.pop_back();
    else if (!root.isAbsolute) kept.push_back(element);
  }
  const char16_t separator = root.name.empty() ? u'/' : u'\\';
  String text(root.name);
  if (root.isAbsolute) text += separator;
  text = WithElements(std::move(text), kept, separator);
  return text.empty() ? u"." : text;
}

String GetSecurePath(TextView path) {
  constexpr TextView beforeHost = u"://";
  String text(path);
  for (std::size_t host = 0; (host = text.find(beforeHost, host)) != String::npos;) {
    host += beforeHost.size();
    // The query is masked first, so that an "@" inside it is not taken for the end of the user.
    if (const std::size_t query = text.find(u'?', host); query != String::npos)
      text.replace(query + 1, String::npos, u"***");
    const std::size_t user = text.rfind(u'@', text.find(u'/', host));
    if (user != String::npos && user > host) text.erase(host, user + 1 - host);
  }
  for (const TextView word : {u"password=", u"pwd=", u"token=", u"key=", u"secret=", u"sig="})
    for (std::size_t from = 0;;) {
      const std::ptrdiff_t at = FindNoCase(text, word, from);
      if (at < 0) break;
      from = static_cast<std::size_t>(at) + word.size();
      const bool isQuoted = from < text.size() && (text[from] == u'\'' || text[from] == u'"');
      // A quoted value runs to its closing quote and may contain separators: "pwd='a;b';x" becomes
      // "pwd=***;x". Without an end, the count passed to replace reaches past the text and
      // everything up to its end is masked.
      const std::size_t end = isQuoted ? text.find(text[from], from + 1) : text.find_first_of(u" ;&'\"", from);
      text.replace(from, end - from + (isQuoted && end != String::npos), u"***");
    }
  return text;
}

String RelativePath(TextView path, TextView folder) {
  if (path.starts_with(longPathPrefix) && folder.starts_with(longPathPrefix)) {
    path.remove_prefix(longPathPrefix.size());
    folder.remove_prefix(longPathPrefix.size());
  }
  const Root from = RootOf(folder), to = RootOf(path);
  if (from.name != to.name || from.isAbsolute != to.isAbsolute) return {};
  const std::vector<TextView> start = ElementsOf(folder.substr(from.length)), end = ElementsOf(path.substr(to.length));
  const auto [a, b] = std::mismatch(start.begin(), start.end(), end.begin(), end.end());
  std::vector<TextView> relative;
  // Each folder left after the common start costs one "..", and a ".." among them takes one back.
  // From "/data/in/x" to "/data/a.tif" this gives "../../a.tif".
  for (auto element = a; element != start.end(); ++element) {
    if (*element != u"..") relative.push_back(u"..");
    else if (relative.empty()) return {};  // the folder that ".." leaves is unknown
    else relative.pop_back();
  }
  relative.insert(relative.end(), b, end.end());
  return relative.empty() ? u"." : WithElements({}, relative, u'/');
}

}  // namespace tovi
