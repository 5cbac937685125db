/*
 * Checks the archive writer by writing archives into a temporary folder and reading them back
 * through the file functions. A file can be stored under several ids, and a rewrite can take over
 * player files from an older archive.
 */
#include "Base/rtl/File.h"
#include "Practice/ContentArchive.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

// Returns "absent" if the file cannot be opened, which keeps a missing file distinct from an empty
// one. The loaded data is copied before it is freed, and the handle closes by itself.
static std::string ReadFile(HArchive archive, u32 id, u8 stream) {
    HandlePtr<HFile> file(FileOpenInArchive(archive, id, stream, ExeFileLoad));
    if (!file)
        return "absent";
    u32 size;
    void* data = FileLoad(file.get(), &size);
    std::string bytes(static_cast<char*>(data), size);
    FileFreeLoaded(file.get(), data);
    return bytes;
}

TEST(ContentArchive, StoresFilesUnderAllIdsAndKeepsPlayerFiles) {
    const TestFolder folder;
    const std::string text(5000, 't');
    // The first file has three ids in no particular order, and the last has no bytes.
    const std::vector<ContentFile> files = {
        {{300, 200, 400}, {text.begin(), text.end()}}, {{500}, {1, 2, 3}}, {{600}, {}}};
    ASSERT_TRUE(ContentWriteArchive(folder.Path(u"Old.dat").c_str(), files, nullptr));
    {
        // Adds two files that are not in the content list. The inner scope closes both and then
        // the archive before the next write reads Old.dat.
        HandlePtr<HArchive> old(FileOpenArchive(folder.Path(u"Old.dat").c_str(), ExeFileLoad | ExeFileWrite));
        HandlePtr<HFile> preferences(FileOpenInArchive(old.get(), 3, 0, ExeFileWrite));
        FileWrite(preferences.get(), "volume", 6);
        HandlePtr<HFile> otherFile(FileOpenInArchive(old.get(), 700, 0, ExeFileWrite));
        FileWrite(otherFile.get(), "gone", 4);
    }
    ASSERT_TRUE(ContentWriteArchive(folder.Path(u"New.dat").c_str(), files, folder.Path(u"Old.dat").c_str()));
    HandlePtr<HArchive> archive(FileOpenArchive(folder.Path(u"New.dat").c_str(), ExeFileLoad));
    // File 3 must be carried over from the old archive, while 700 must not. The entries with
    // "absent" also show that 500 has no second stream and that an unused id stays unused.
    const struct { u32 id; u8 stream; std::string bytes; } cases[] = {
        {200, 0, text}, {300, 0, text}, {400, 0, text}, {500, 0, "\1\2\3"}, {500, 1, "absent"},
        {600, 0, ""}, {3, 0, "volume"}, {1, 0, "absent"}, {700, 0, "absent"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ReadFile(archive.get(), c.id, c.stream), c.bytes) << c.id << " " << int(c.stream);
    // Id 2 belongs to two files, which is an error, not a choice of one of them.
    EXPECT_THROW(ContentWriteArchive(folder.Path(u"New.dat").c_str(), {{{1, 2}, {}}, {{2}, {}}}, nullptr),
                 std::runtime_error);
}
