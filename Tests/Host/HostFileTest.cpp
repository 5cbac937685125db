/*
 * Checks that the file functions keep Windows rules, such as error codes, sharing, backslashes and
 * ignored case, on a Linux file system. Tests that touch the disk work in a TestFolder of their
 * own: they pass folder.Path to the functions under test, and use folder.native or the folder's
 * methods to prepare files and look at the outcome. Many tests go through a table of cases.
 * HostErrorGet is read right after a failed call, before another call can change the code.
 */
#include "Host/HostError.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/TestFolder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Closes the file when it leaves the scope.
struct ScopedFile {
    // May be null, because the tests also wrap the result of an open that fails.
    HostFile* file;
    explicit ScopedFile(HostFile* openedFile) : file(openedFile) {}
    ~ScopedFile() { HostFileClose(file); }
    // Allows the object to be passed to the file functions and compared with nullptr.
    operator HostFile*() const { return file; }
};

// Returns an empty list if nothing matches, since HostFindOpen then returns null and the loop is
// skipped.
std::vector<std::u16string> FindNames(const std::u16string& pattern) {
    std::vector<std::u16string> foundNames;
    HostFind* find = HostFindOpen(pattern.c_str());
    HostFindEntry entry;
    while (find && HostFindNext(find, entry))
        foundNames.push_back(entry.name);
    HostFindClose(find);
    return foundNames;
}

// Also checks that the returned length fits the text, which is 0 for a path that can't be
// resolved.
std::u16string GetFullPath(const char16_t* path, const char16_t* base) {
    char16_t fullPath[260];
    const u32 length = HostPathGetFull(path, base, fullPath, 260);
    EXPECT_EQ(length, std::u16string(fullPath).size());
    return fullPath;
}

} // namespace

TEST(HostFile, OpenReportsWhyItFailed) {
    const TestFolder folder;
    folder.Write("file", "text");
    folder.Write("dir/inside", "");
    folder.Write("read-only", "");
    chmod((folder.native + "/read-only").c_str(), 0444);
    // A missing file and a missing folder give different errors, and a file used as a folder
    // counts as a missing folder. The case of letters and the drive don't matter.
    struct { std::u16string path; u32 mode, error; } cases[] = {
        {folder.Path(u"file"), HostFileRead, 0},
        {folder.Path(u"FILE"), HostFileRead, 0},
        {folder.Path(u"missing"), HostFileRead | HostFileWrite, HostErrorNotFound},
        {folder.Path(u"no\\missing"), HostFileWrite | HostFileCreate, HostErrorPathNotFound},
        {folder.Path(u"file\\below"), HostFileRead, HostErrorPathNotFound},
        {folder.Path(u"dir"), HostFileRead, HostErrorAccessDenied},
        {folder.Path(u"read-only"), HostFileWrite, HostErrorAccessDenied},
        {u"\\\\server\\share", HostFileRead, HostErrorBadNetworkPath},
        {u"C:" + folder.Path(u"file"), HostFileRead, 0},
    };
    for (const auto& c : cases) {
        // Cleared so that a code from the previous case can't pass for the expected one.
        HostErrorSet(0);
        const ScopedFile file(HostFileOpen(c.path.c_str(), c.mode));
        EXPECT_EQ(file == nullptr, c.error != 0) << std::filesystem::path(c.path);
        EXPECT_EQ(file ? 0 : HostErrorGet(), c.error) << std::filesystem::path(c.path);
    }
}

// The rules for sharing a file also apply if one process opens it twice.
TEST(HostFile, ReadersCanShareButWritersAreExclusive) {
    const TestFolder folder;
    folder.Write("file", "text");
    const std::u16string path = folder.Path(u"file");
    // Without HostFileShareRead a reader keeps out other readers too.
    constexpr u32 shared = HostFileRead | HostFileShareRead, exclusive = HostFileRead;
    constexpr u32 write = HostFileRead | HostFileWrite;
    // Both sides must agree: a reader that shares is still refused if the first one doesn't share
    // or writes.
    struct { u32 first, second; bool canOpenBoth; } cases[] = {
        {shared, shared, true}, {shared, write, false}, {write, shared, false},
        {exclusive, shared, false}, {write, write, false},
    };
    for (const auto& c : cases) {
        const ScopedFile first(HostFileOpen(path.c_str(), c.first));
        ASSERT_NE(first.file, nullptr);
        const ScopedFile second(HostFileOpen(path.c_str(), c.second));
        EXPECT_EQ(second != nullptr, c.canOpenBoth) << c.first << " " << c.second;
        EXPECT_TRUE(second || HostErrorGet() == HostErrorSharing);
        // An open file can't be deleted, so it is still there for the next case.
        EXPECT_FALSE(HostPathDelete(path.c_str()));
        EXPECT_EQ(HostErrorGet(), HostErrorSharing);
    }
    // A refused writer must not have emptied the file.
    {
        const ScopedFile reader(HostFileOpen(path.c_str(), shared));
        // HostFileReplace empties the file, so sharing must be checked before that happens.
        EXPECT_EQ(HostFileOpen(path.c_str(), write | HostFileCreate | HostFileReplace), nullptr);
    }
    EXPECT_EQ(folder.Read("file"), "text");
    EXPECT_TRUE(HostPathDelete(path.c_str()));
    EXPECT_FALSE(folder.Has("file"));
}

TEST(HostFile, ReadsAndWritesAtAnyOffset) {
    const TestFolder folder;
    const std::u16string path = folder.Path(u"new");
    {
        const ScopedFile file(
            HostFileOpen(path.c_str(), HostFileRead | HostFileWrite | HostFileCreate | HostFilePrivate));
        ASSERT_NE(file.file, nullptr);
        // Starts behind the end of the empty file, so bytes 0 to 2 become zeros and the size 6.
        EXPECT_EQ(HostFileWriteAt(file, 3, "abc", 3), 3u);
        char data[8] = "xxxxxxx";
        // Only 4 of the 8 bytes exist from offset 2 on: a zero and "abc". The fifth character
        // keeps its "x", and the short read isn't an error.
        EXPECT_EQ(HostFileReadAt(file, 2, data, 8), 4u);
        EXPECT_EQ(HostErrorGet(), HostErrorNone);
        EXPECT_EQ(std::string(data, 5), std::string("\0abcx", 5));
        EXPECT_TRUE(HostFileSetSize(file, 5) && HostFileFlush(file));
        // The second entry is the time of writing. Windows counts units of 100 ns from 1601, which
        // is 11,644,473,600 seconds before 1970. Together with 1,355,526,400 that makes
        // 13,000,000,000 seconds, or the value below.
        const timespec times[2] = {{}, {1'355'526'400, 0}};
        EXPECT_EQ(utimensat(AT_FDCWD, (folder.native + "/new").c_str(), times, 0), 0);
        HostFileInfo info;
        EXPECT_TRUE(HostFileGetInfo(file, info));
        EXPECT_EQ(info.size, 5u);
        EXPECT_EQ(info.writeTime, 130'000'000'000'000'000u);

        HostTestDiskFull(true);
        EXPECT_EQ(HostFileWriteAt(file, 0, "xyz", 3), 0u);
        EXPECT_EQ(HostErrorGet(), HostErrorDiskFull);
        // Switched off again, because it would affect later writes.
        HostTestDiskFull(false);
    }
    struct stat status;
    stat((folder.native + "/new").c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    // A temporary file is deleted when it is closed.
    HostFileClose(HostFileOpen(path.c_str(), HostFileWrite | HostFileTemporary));
    EXPECT_FALSE(folder.Has("new"));
}

TEST(HostFile, PathsIgnoreCaseAndSupportInvalidUtf8) {
    const TestFolder folder;
    folder.Write("Art/Größe.TXT", "1");
    folder.Write("b", "small");
    folder.Write("B", "capital");
    // The byte FF can't occur in UTF-8. In the UTF-16 path it is written as the single surrogate
    // DCFF, which is DC00 plus the byte.
    folder.Write("bad\xFF", "2");
    HostFileInfo info;
    EXPECT_TRUE(HostPathGetInfo(folder.Path(u"ART/GRÖßE.txt").c_str(), info));
    EXPECT_TRUE(HostPathGetInfo(folder.Path(u"b").c_str(), info));
    // "small" has 5 bytes and "capital" 7, so the name with the exact case was preferred.
    EXPECT_EQ(info.size, 5u);
    EXPECT_TRUE(HostPathGetInfo((folder.Path(u"bad") + char16_t(0xDCFF)).c_str(), info));
    // Creating the file again in another case replaces its content, but keeps its name.
    HostFileClose(
        HostFileOpen(folder.Path(u"ART\\größe.txt").c_str(), HostFileWrite | HostFileCreate | HostFileReplace));
    EXPECT_TRUE(folder.Has("Art/Größe.TXT"));
    EXPECT_EQ(folder.Read("Art/Größe.TXT"), "");
}

TEST(HostFile, MoveReplacesFilesOnlyIfRequested) {
    const TestFolder folder;
    folder.Write("a", "1");
    folder.Write("b", "2");
    EXPECT_FALSE(HostPathMove(folder.Path(u"a").c_str(), folder.Path(u"b").c_str(), false));
    EXPECT_EQ(HostErrorGet(), HostErrorAlreadyExists);
    // Only the case changes, so the source itself must not count as an existing target.
    EXPECT_TRUE(HostPathMove(folder.Path(u"a").c_str(), folder.Path(u"A").c_str(), false));
    EXPECT_TRUE(folder.Has("A"));
    EXPECT_TRUE(HostPathMove(folder.Path(u"A").c_str(), folder.Path(u"b").c_str(), true));
    EXPECT_EQ(folder.Read("b"), "1");
    EXPECT_FALSE(HostPathMove(folder.Path(u"gone").c_str(), folder.Path(u"c").c_str(), false));
    EXPECT_EQ(HostErrorGet(), HostErrorNotFound);
}

TEST(HostFile, CreatesFoldersOneLevelAtATime) {
    const TestFolder folder;
    EXPECT_FALSE(HostPathMakeFolder(folder.Path(u"x\\y").c_str()));
    EXPECT_EQ(HostErrorGet(), HostErrorPathNotFound);
    EXPECT_TRUE(HostPathMakeFolder(folder.Path(u"x").c_str()));
    EXPECT_FALSE(HostPathMakeFolder(folder.Path(u"x").c_str()));
    EXPECT_EQ(HostErrorGet(), HostErrorAlreadyExists);
    HostTestFreeSpace(0);
    // The folder doesn't exist yet, as before an installation, but the call must still give a
    // result.
    const u64 freeSpace = HostPathFreeSpace(folder.Path(u"not\\yet").c_str());
    EXPECT_TRUE(freeSpace > 0 && freeSpace < ~0ull) << freeSpace;
    EXPECT_EQ(HostPathFreeSpace(u"\\proc"), ~0ull);         // unlimited, because it has no size
    HostTestFreeSpace(~0ull);
    folder.Write("x/y", "");
    EXPECT_FALSE(HostPathRemoveFolder(folder.Path(u"x").c_str()));
    EXPECT_EQ(HostErrorGet(), HostErrorNotEmpty);
    // Deleting the last file makes the folder empty, so that it can be removed.
    HostPathDelete(folder.Path(u"x\\y").c_str());
    EXPECT_TRUE(HostPathRemoveFolder(folder.Path(u"x").c_str()));
}

TEST(HostFile, ResolvesRelativePaths) {
    // The drive is dropped, also from the base. Surplus ".." steps stop at the root, repeated
    // separators become one, and one at the end is kept. "c:a" counts as relative, and a network
    // path gives an empty result.
    struct { const char16_t *path, *fullPath; } cases[] = {
        {u"a", u"\\base\\a"},       {u"..\\a", u"\\a"},     {u"..\\..\\..\\a", u"\\a"},
        {u"C:/x//y/", u"\\x\\y\\"}, {u"\\", u"\\"},         {u"\\x\\.\\y\\..\\z", u"\\x\\z"},
        {u"\\\\srv\\share", u""},   {u"c:a", u"\\base\\a"}, {u"a..b", u"\\base\\a..b"},
        {u".", u"\\base"},          {u"", u""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(GetFullPath(c.path, u"D:\\base"), c.fullPath) << std::filesystem::path(c.path);
    char16_t truncated[4];
    // The result is the full length of 7, though only 3 characters and the final zero fit into the
    // buffer.
    EXPECT_EQ(HostPathGetFull(u"\\abcdef", nullptr, truncated, 4), 7u);
    EXPECT_EQ(std::u16string(truncated), u"\\ab");
}

TEST(HostFile, FindReturnsMatchingNamesInOrder) {
    const TestFolder folder;
    // "with\\slash" is a single name with a backslash in it. Such a name can't be written as a
    // path here, so no pattern may return it.
    for (const char* name :
         {"tv7.jpg", "TV010.bmp", "tv1234.jpg", "readme", ".hidden", "with\\slash", "b.txt", "A.txt"})
        folder.Write(name, "");
    std::filesystem::create_directory(folder.native + "/sub.dir");
    struct { const char16_t* pattern; std::vector<std::u16string> names; } cases[] = {
        {u"*", {u".hidden", u"A.txt", u"b.txt", u"readme", u"sub.dir", u"TV010.bmp", u"tv1234.jpg", u"tv7.jpg"}},
        {u"*.*", {u".hidden", u"A.txt", u"b.txt", u"readme", u"sub.dir", u"TV010.bmp", u"tv1234.jpg", u"tv7.jpg"}},
        {u"tv???.???", {u"TV010.bmp", u"tv7.jpg"}},
        {u"*.TXT", {u"A.txt", u"b.txt"}},
        {u"**me", {u"readme"}},
        {u"?.txt", {u"A.txt", u"b.txt"}},
        {u"README", {u"readme"}},
        {u"none*", {}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FindNames(folder.Path(c.pattern)), c.names) << std::filesystem::path(c.pattern);
    // No match and a missing folder both return null and differ only in the error.
    EXPECT_EQ(HostFindOpen(folder.Path(u"none*").c_str()), nullptr);
    EXPECT_EQ(HostErrorGet(), HostErrorNotFound);
    EXPECT_EQ(HostFindOpen(folder.Path(u"no\\*").c_str()), nullptr);
    EXPECT_EQ(HostErrorGet(), HostErrorPathNotFound);
}

TEST(HostFile, SharedFilesAreExecutableOnlyIfTheyArePrograms) {
    const TestFolder folder;
    // The literal is split because E is a hexadecimal digit and would become part of the \x7F.
    // These four bytes start every ELF program.
    folder.Write("program", "\x7F" "ELF...");
    folder.Write("text", "text");
    for (const char16_t* name : {u"program", u"text"})
        EXPECT_TRUE(HostPathShare(folder.Path(name).c_str()));
    EXPECT_EQ(access((folder.native + "/program").c_str(), X_OK), 0);
    EXPECT_NE(access((folder.native + "/text").c_str(), X_OK), 0);
}

TEST(HostFile, KnownFoldersAreInTheHomeFolder) {
    const TestFolder folder;
    char16_t path[260];
    // With true the folder is created, which the check of "Tolvane/shell" confirms.
    EXPECT_TRUE(HostPathGetFolder(HostFolder::AppData, true, path, 260));
    EXPECT_EQ(std::u16string(path), folder.Path(u"Tolvane\\shell"));
    EXPECT_TRUE(folder.Has("Tolvane/shell"));
    EXPECT_TRUE(HostPathGetFolder(HostFolder::Programs, false, path, 260));
    EXPECT_EQ(std::u16string(path), folder.Path(u".local\\opt"));
    EXPECT_FALSE(HostPathGetFolder(HostFolder::AllUsers, false, path, 260));
}
