/*
 * Covers the mapping between file ids and short names, and the life of a file on disk: write,
 * close, load, free, delete. The death tests show the order that this needs, since a handle can't
 * be closed while its data is loaded.
 */
#include "Base/rtl/File.h"

#include <gtest/gtest.h>

TEST(File, ConvertsFileIdsToNamesAndBack) {
    EXPECT_EQ(std::u16string(FileIdToName(1)), u"\u0100\u0100");
    // The first character counts through the 65,280 values from 0x100 to 0xFFFF, then the second
    // one advances. So id 1 + 65,280 has 0x101 there. A stream number is added to 0x100 as a third
    // character.
    EXPECT_EQ(std::u16string(FileIdToName(65'281)), u"\u0100\u0101");
    EXPECT_EQ(std::u16string(FileIdToNameEx(1, 7)), u"\u0100\u0100\u0107");
    for (u32 id : {1u, 65'280u, 65'281u, 376'457u, 0x80000001u, 4'261'478'400u}) {
        for (u8 stream : {0, 1, 255}) {
            // 99 is none of the streams tried, so a result that was not written is noticed.
            u8 foundStream = 99;
            EXPECT_EQ(FileNameToIdEx(FileIdToNameEx(id, stream), &foundStream), id);
            EXPECT_EQ(foundStream, stream);
        }
    }
    for (const char16_t* path : {u"AB", u"", u"\u0100", u"\u0100A", u"\u0100\u0100A", u"\u0100\u0100\u0107A"})
        EXPECT_EQ(FileNameToId(path), 0u);
}

TEST(File, LoadsAndReplacesFilesOnDisk) {
    const char16_t* path = u"FileTest.tmp";
    u32 error;
    EXPECT_EQ(FileOpen(path, ExeFileLoad, &error), nullptr);
    EXPECT_EQ(error, 2u);
    // The shorter text comes second, so remains of the longer one would show up in the loaded
    // size.
    for (std::string text : {"a longer text", "short"}) {
        HandlePtr<HFile> file(FileOpen(path, ExeFileWrite));
        ASSERT_TRUE(file);
        FileWrite(file.get(), text.data(), u32(text.size()));
        file.reset();
        file.reset(FileOpen(path, ExeFileLoad));
        u32 size;
        void* data = FileLoad(file.get(), &size);
        EXPECT_EQ(std::string(static_cast<char*>(data), size), text);
        FileFreeLoaded(file.get(), data);
    }
    EXPECT_TRUE(FileDelete(path));
    EXPECT_FALSE(FileDelete(path, &error));
    EXPECT_EQ(error, 4u);
}

TEST(FileDeathTest, WritingReadOnlyFileOrClosingLoadedFileIsFatal) {
    const char16_t* path = u"FileDeathTest.tmp";
    // Creates the file. In the processes that EXPECT_EXIT starts, this fails because the file is open.
    HandleCloseSafe(FileOpen(path, ExeFileWrite));
    HFile file = FileOpen(path, ExeFileLoad | ExeFileShared);
    u32 size;
    EXPECT_EXIT(FileWrite(file, "x", 1), testing::ExitedWithCode(1), "neededFlags");
    // The load happens in the child process only. Here the file has no loaded data, so it can be
    // closed below.
    EXPECT_EXIT((FileLoad(file, &size), HandleClose(file)), testing::ExitedWithCode(1), "m_loadCount");
    HandleClose(file);
    FileDelete(path);
}

TEST(FileDeathTest, OpeningIdWithoutArchiveIsFatal) {
    EXPECT_EXIT(FileOpenId(5, ExeFileLoad), testing::ExitedWithCode(1), "archive != nullptr");
}
