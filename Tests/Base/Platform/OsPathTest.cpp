/*
 * Checks how paths are split, joined, made relative, searched for and created, and how text is
 * converted between character widths. Tables of cases cover the pure string functions. The
 * functions that use the disk work inside a TestFolder, whose Path gives the form with backslashes
 * and whose `native` gives the host's form.
 */
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsStr.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

TEST(OsPath, SplitsAndJoinsPaths) {
    struct { const char16_t *path, *drive, *directory, *name, *extension; } cases[] = {
        {u"\\\\srv\\share\\dir\\file.tar.gz", u"\\\\srv\\share", u"\\dir\\", u"file.tar", u".gz"},
        {u"C:\\dir.old\\readme", u"C:", u"\\dir.old\\", u"readme", u""},
        {u"a/b", u"", u"a/", u"b", u""},
        {u"\\\\srv", u"\\\\srv", u"", u"", u""},
        {u".x", u"", u"", u"", u".x"},
        {u"", u"", u"", u"", u""},
    };
    // The server and share of a network path count as the drive. Only a dot after the last
    // separator starts an extension, so "dir.old" has none, and a name such as ".x" is all
    // extension.
    for (const auto& c : cases) {
        char16_t parts[4][OsPathPartMax];
        OsPathSplit(c.path, parts[0], parts[1], parts[2], parts[3]);
        const char16_t* expected[] = {c.drive, c.directory, c.name, c.extension};
        for (u32 i = 0; i < 4; ++i)
            EXPECT_EQ(std::u16string(parts[i]), expected[i]) << std::filesystem::path(c.path) << i;
        // Without an extension the result is an empty string, not null.
        EXPECT_EQ(OsPathFindExtension(c.path), std::u16string(c.extension)) << std::filesystem::path(c.path);
    }
    char16_t out[16];
    OsPathMake(out, 16, u"C:", u"games", u"tv", u"dat");
    // No separator is added after the drive, but one is added after the directory, and a dot
    // before the extension.
    EXPECT_EQ(std::u16string(out), u"C:games\\tv.dat");
    OsPathMake(out, 16, nullptr, u"a/b", u"\\c", nullptr);
    // Slashes become backslashes, and a name that starts with a separator doesn't get a second
    // one.
    EXPECT_EQ(std::u16string(out), u"a\\b\\c");
    // The size includes the terminator, so 4 leaves room for three characters.
    OsPathMake(out, 4, nullptr, u"abcdef", nullptr, nullptr);
    EXPECT_EQ(std::u16string(out), u"abc");
}

TEST(OsPath, MakesRelativePaths) {
    struct { const char16_t *from, *to, *relative; } cases[] = {
        {u"C:\\a\\b", u"C:\\a\\c\\f.txt", u"..\\c\\f.txt"}, {u"C:\\a\\", u"C:\\A\\f.txt", u".\\f.txt"},
        {u"C:\\a", u"C:\\a\\f.txt", u"..\\a\\f.txt"},       {u"C:\\ab", u"C:\\xb\\f.txt", u"..\\xb\\f.txt"},
        {u"C:\\a", u"D:\\a\\f.txt", u""},                   {u"\\a\\b\\c\\", u"\\a\\x", u"..\\..\\x"},
    };
    // Folders are compared without regard to case. The last part of `from` is matched only if a
    // backslash follows it: "C:\\a\\" gives ".\\f.txt", but "C:\\a" goes up and back down with
    // "..\\a\\f.txt". Different drives have no relative path, so the call fails and empties the
    // output.
    for (const auto& c : cases) {
        char16_t out[OsPathMax];
        EXPECT_EQ(OsPathMakeRelative(out, OsPathFromIsFolder, c.from, 0, c.to, OsPathMax), *c.relative != 0);
        EXPECT_EQ(std::u16string(out), c.relative) << std::filesystem::path(c.from);
    }
    // A drive alone makes a path absolute here, even without a separator after it.
    struct { const char16_t* path; bool relative; } relativeCases[] = {
        {u"", true}, {u"\\x", false}, {u"C:x", false}, {u"x\\y", true},
    };
    for (const auto& c : relativeCases)
        EXPECT_EQ(OsPathIsRelative(c.path), c.relative);
}

TEST(OsPath, FindsFilesInSubfoldersButNotThroughLinks) {
    const TestFolder folder;
    for (const char* name : {"a.dat", "b.txt", "sub/c.dat", "sub/deep/D.DAT", ".hidden/e.dat", ".f.dat"})
        folder.Write(name, "123");
    std::filesystem::create_symlink("..", folder.native + "/sub/up");
    struct { const char16_t* pattern; u32 flags; std::vector<std::u16string> names; } cases[] = {
        {u"*.dat", PathFindFile, {u"a.dat"}},
        {u"*.dat", PathFindFile | PathFindDeep, {u"a.dat", u"sub\\c.dat", u"sub\\deep\\D.DAT"}},
        {u"*.dat", PathFindFile | PathFindHidden | PathFindDeep,
         {u".f.dat", u"a.dat", u".hidden\\e.dat", u"sub\\c.dat", u"sub\\deep\\D.DAT"}},
        {u"*", PathFindFolder, {u"sub"}},
        {u"none\\*", PathFindFile, {}},
    };
    // The order matters too: the files of a folder come before those of its subfolders. Patterns
    // ignore case, so "*.dat" finds D.DAT.
    for (const auto& c : cases) {
        std::vector<PathFindEntry> found;
        PathFindFiles(found, folder.Path(c.pattern).c_str(), c.flags);
        std::vector<std::u16string> names;
        for (const PathFindEntry& entry : found)
            names.push_back(std::u16string(entry.path).substr(folder.Path().size() + 1));
        EXPECT_EQ(names, c.names) << std::filesystem::path(c.pattern) << c.flags;
    }
}

TEST(OsPath, RemovesOnlyFoldersItCreated) {
    const TestFolder folder;
    folder.Write("old/file", "");
    // Leaves "old" behind as an empty folder that existed before the call.
    std::filesystem::remove(folder.native + "/old/file");
    const std::u16string path = folder.Path(u"old\\new\\newer\\file.txt");
    constexpr u32 flags = OsPathWithParents | OsPathNamesFile;
    u32 created = 99;
    EXPECT_EQ(OsCreateDirectoryPath(path.c_str(), flags, &created), OsPathOk);
    // Only "new" and "newer" are counted, as "old" existed and the last part names a file.
    EXPECT_EQ(created, 2u);
    EXPECT_EQ(OsCreateDirectoryPath(path.c_str(), flags), OsPathOk);
    EXPECT_EQ(OsCreateDirectoryPath(path.c_str(), flags | OsPathReportExisting), OsPathExists);
    // The count limits how many levels are removed, starting from the deepest, which is why "old"
    // survives.
    OsRemoveDirectoryPath(path.c_str(), flags, created);
    EXPECT_TRUE(folder.Has("old"));
    EXPECT_FALSE(folder.Has("old/new"));
    folder.Write("in/the-way", "");
    EXPECT_EQ(OsCreateDirectoryPath(folder.Path(u"in\\the-way").c_str(), OsPathWithParents), OsPathBlockedByFile);
    // Without OsPathWithParents a missing parent is an error.
    EXPECT_EQ(OsCreateDirectoryPath(folder.Path(u"no\\way").c_str(), 0), OsPathFailed);
    // Each of these characters takes 3 bytes in UTF-8, so the name has 300 bytes, more than the
    // usual limit of 255. "fresh" can be created before that fails, and has to be removed again.
    const std::u16string tooLong = u"fresh\\" + std::u16string(100, u'\uAC00');
    EXPECT_EQ(OsCreateDirectoryPath(folder.Path(tooLong).c_str(), OsPathWithParents, &created), OsPathFailed);
    EXPECT_EQ(created, 0u);
    EXPECT_FALSE(folder.Has("fresh"));
}

TEST(OsPath, TemporaryFolderHasFallback) {
    const TestFolder folder;
    char16_t out[OsPathMax];
    // The length includes the final backslash but not the terminator.
    EXPECT_EQ(OsGetTempDir(out, OsPathMax), folder.Path().size() + 1);
    EXPECT_EQ(std::u16string(out), folder.Path() + u"\\");
    EXPECT_EQ(OsGetTempDir(out, 5), 0u);
    // Even when the result is 0, the buffer holds terminated text: four characters and the
    // terminator fill all 5 places.
    EXPECT_EQ(std::u16string(out), u"C:\\t");
}

TEST(OsStr, TruncatesTextAndReturnsLength) {
    char out[8];
    EXPECT_EQ(OsStrToAnsi(out, u"0123456789", 6), 5u);
    EXPECT_STREQ(out, "01234");
    // Without a buffer the result is the full length, which a caller can use to allocate one.
    EXPECT_EQ(OsStrToAnsi(nullptr, u"0123456789", 0), 10u);
    char16_t wide[4];
    EXPECT_EQ(OsStrToWide(wide, "abc", 4), 3u);
    EXPECT_EQ(std::u16string(wide), u"abc");
}
