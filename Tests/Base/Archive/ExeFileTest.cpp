#include "Base/Archive/ArchiveFormat.h"
#include "Base/Archive/ExeFile.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Log.h"
#include "Host/HostFile.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

using Bytes = std::vector<u8>;

// A folder of its own for every test.
class ExeFile : public testing::Test {
protected:
    void SetUp() override {
        char16_t temp[OsPathMax];
        ASSERT_TRUE(HostPathGetFolder(HostFolder::Temporary, true, temp, OsPathMax));
        const char* name = testing::UnitTest::GetInstance()->current_test_info()->name();
        m_folder = std::u16string(temp) + u"\\ExeFile" + std::u16string(name, name + std::strlen(name));
        HostPathMakeFolder(m_folder.c_str());
        TearDown();
        HostPathMakeFolder(m_folder.c_str());
    }
    void TearDown() override {
        std::vector<PathFindEntry> found;
        PathFindFiles(found, (m_folder + u"\\*").c_str(), PathFindFile | PathFindHidden);
        for (const PathFindEntry& entry : found)
            HostPathDelete(entry.path);
        HostPathRemoveFolder(m_folder.c_str());
    }
    std::u16string Path(const char16_t* name) const { return m_folder + u"\\" + name; }

    Bytes OnDisk(const char16_t* name) const {
        HostFile* file = HostFileOpen(Path(name).c_str(), HostFileRead | HostFileShareRead);
        if (!file)
            return {};
        HostFileInfo info;
        HostFileGetInfo(file, info);
        Bytes data(info.size);
        HostFileReadAt(file, 0, data.data(), u32(data.size()));
        HostFileClose(file);
        return data;
    }
    void PutOnDisk(const char16_t* name, const Bytes& data) const {
        HostFile* file = HostFileOpen(Path(name).c_str(), HostFileWrite | HostFileCreate | HostFileReplace);
        ASSERT_EQ(HostFileWriteAt(file, 0, data.data(), u32(data.size())), data.size());
        HostFileClose(file);
    }
    ArchiveFile* OpenArchive(u32 flags = ExeFileWrite, u32* error = nullptr) const {
        return ExeFileOpenArchive(Path(u"Test.dat").c_str(), flags, error);
    }

private:
    std::u16string m_folder;
};

static void Store(ArchiveFile* file, u32 id, u8 stream, const Bytes& data, u32 flags = 0) {
    ArchiveStream* held = nullptr;
    ExeFileStreamWrite(file, id, stream, data.data(), u32(data.size()), flags, &held);
    ExeFileStreamRelease(&held);
}

static Bytes Load(ArchiveStream* held) {
    u32 length;
    void* data = ExeFileStreamGetData(held, &length);
    Bytes bytes(static_cast<u8*>(data), static_cast<u8*>(data) + length);
    ExeFileDataRelease(data);
    return bytes;
}
static Bytes Load(ArchiveFile* file, u32 id, u8 stream) {
    ArchiveStream* held = nullptr;
    if (!ExeFileStreamOpen(file, id, stream, ExeFileLoad, &held))
        return {'n', 'o', 'n', 'e'};
    Bytes bytes = Load(held);
    ExeFileStreamRelease(&held);
    return bytes;
}

static Bytes Text(u32 size) {
    Bytes text(size);
    for (u32 i = 0; i < size; ++i)
        text[i] = u8("the client keeps its files "[i % 27] + i / 1000 % 3);
    return text;
}

TEST_F(ExeFile, ArchivesKeepTheirStreams) {
    ArchiveFile* file = OpenArchive();
    ASSERT_TRUE(file);
    struct { u32 id; u8 stream; Bytes data; u32 flags; } cases[] = {
        {1, 0, Text(100000), 0}, {1, 7, Text(5), 0}, {2, 0, {}, 0}, {2, 1, Text(3000), ExeFileStoreRaw}, {0x7FFFFFFF, 255, Text(64), 0},
    };
    for (const auto& c : cases)
        Store(file, c.id, c.stream, c.data, c.flags);
    for (u32 round = 0; round < 2; ++round) {
        for (const auto& c : cases)
            EXPECT_EQ(Load(file, c.id, c.stream), c.data) << c.id;
        EXPECT_FALSE(ExeFileStreamExists(file, 1, 1));
        EXPECT_FALSE(ExeFileStreamExists(file, 3, 0));
        ExeFileRelease(file);
        file = OpenArchive(round ? u32(ExeFileWrite) : 0u);
        ASSERT_TRUE(file);
    }
    ExeFileRelease(file);
    EXPECT_LT(OnDisk(u"Test.dat").size(), 20000u);
}
