#include <gtest/gtest.h>

#include <algorithm>

#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Path.h"

namespace tovi {
namespace {

std::string Relative(TextView path, TextView folder) { return ToUtf8(RelativePath(path, folder)); }

TEST(Path, SplitsAndJoinsPaths) {
  EXPECT_EQ(FolderOf(u"/a/b.c.tif"), u"/a");
  EXPECT_EQ(FolderOf(u"/b.tif"), u"/");
  EXPECT_EQ(FolderOf(u"b.tif"), u"");
  EXPECT_EQ(FolderOf(u"C:\\d\\\\b.tif"), u"C:\\d");
  EXPECT_EQ(FolderOf(u"C:\\b.tif"), u"C:\\");
  EXPECT_EQ(FolderOf(u"\\\\server\\b.tif"), u"\\\\server\\");
  EXPECT_EQ(FileOf(u"C:\\d/a.b.tif"), u"a.b.tif");
  EXPECT_EQ(BaseNameOf(u"/a/b.c.tif"), u"b.c");
  EXPECT_EQ(ExtensionOf(u"/a.b/c"), u"");
  EXPECT_EQ(ExtensionOf(u"/a/.hidden"), u"");
  EXPECT_EQ(WithExtension(u"/a.b/c.tif", u"zfr"), u"/a.b/c.zfr");
  EXPECT_EQ(WithExtension(u"/a.b/c", u"zfr"), u"/a.b/c.zfr");
  EXPECT_EQ(JoinPath(u"C:\\d", u"a.tif"), u"C:\\d\\a.tif");
  EXPECT_EQ(JoinPath(u"/", u"a.tif"), u"/a.tif");
}

TEST(Path, FindsRelativePathsOrNoneBetweenDrives) {
  EXPECT_EQ(Relative(u"C:\\a\\data", u"C:\\a"), "data");
  EXPECT_EQ(Relative(u"C:\\other", u"C:\\a"), "../other");
  EXPECT_EQ(Relative(u"C:\\A\\data", u"C:\\a"), "../A/data");  // case-sensitive
  EXPECT_EQ(Relative(u"/a/b/./c", u"/a//b/"), "c");
  EXPECT_EQ(Relative(u"/a/b", u"/a/b"), ".");
  EXPECT_EQ(Relative(u"E:\\x", u"C:\\a"), "");
  EXPECT_EQ(Relative(u"c:\\a\\x", u"C:\\a"), "");
  EXPECT_EQ(Relative(u"data", u"/a"), "");
  EXPECT_EQ(Relative(u"\\\\?\\C:\\a\\x", u"\\\\?\\C:\\a"), "x");
  EXPECT_EQ(Relative(u"\\\\?\\C:\\a\\x", u"C:\\a"), "");  // only one path has the prefix for long paths
}

TEST(FileNames, AreSortedByTheNumbersInThem) {
  std::vector<String> names{u"b1", u"a10.tif", u"a2.tif", u"a1.tif",    u"a02b",
                            u"a2", u"a1b.tif", u"a",      u"a20200131", u"a2019"};
  std::ranges::sort(names, ComesBefore);
  EXPECT_EQ(names, (std::vector<String>{u"a", u"a1.tif", u"a1b.tif", u"a2", u"a2.tif", u"a02b", u"a10.tif", u"a2019",
                                        u"a20200131", u"b1"}));
}

TEST(Path, NormalizesDotsAndSeparators) {
  EXPECT_EQ(NormalizePath(u"/a/./b//../c/"), u"/a/c");
  EXPECT_EQ(NormalizePath(u"/../a"), u"/a");
  EXPECT_EQ(NormalizePath(u"D:/b/../other"), u"D:\\other");
  EXPECT_EQ(NormalizePath(u"../a/../.."), u"../..");
  EXPECT_EQ(NormalizePath(u"a/.."), u".");
}

TEST(Path, OfAFileInMemoryIsNotThatOfAFileOnTheDisk) {
  EXPECT_EQ(FilePathIn(u"/vsimem//dev/null"), u"/vsimem//dev/null");
  EXPECT_EQ(FilePathIn(u"/vsizip//dev/null"), u"/dev/null");
}

TEST(Path, HidesPasswordsAndQueriesOfUrls) {
  for (const auto& [text, shown] : std::initializer_list<std::pair<TextView, TextView>>{
           {u"https://user:secret@host/a.tif", u"https://host/a.tif"},
           {u"https://host/a?b=secret", u"https://host/a?***"},
           {u"https://host/a@b", u"https://host/a@b"},
           {u"http://a:secret@host/x moved to http://b:secret@other", u"http://host/x moved to http://other"},
           {u"http://host moved to http://b:secret@other/x", u"http://host moved to http://other/x"},
           {u"PG:host=h password=secret user=u", u"PG:host=h password=*** user=u"},
           {u"PG:Password='my secret' user=u", u"PG:Password=*** user=u"}})
    EXPECT_EQ(ToUtf8(GetSecurePath(text)), ToUtf8(shown));
}

TEST(Path, APlainNameIsASingleComponent) {
  for (const TextView name : {u"a.tif", u"a b", u"..a"}) EXPECT_TRUE(IsPlainName(name));
  for (const TextView name : {u"", u".", u"..", u"a/b", u"a\\b", u"a\nb"}) EXPECT_FALSE(IsPlainName(name));
}

}  // namespace
}  // namespace tovi
