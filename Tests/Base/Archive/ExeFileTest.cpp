#include "Base/Archive/ExeFile.h"
#include "Base/Archive/ArchiveFormat.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"
#include "Host/HostInternal.h"
#include "Tests/Base/Archive/TestDisk.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

using Bytes = std::string;

namespace {

class ExeFile : public testing::Test {
protected:
    ArchiveFile* OpenArchive(u32 flags = ExeFileWrite, u32* error = nullptr) const {
        return ExeFileOpenArchive(folder.Path(u"Test.dat").c_str(), flags, error);
    }
    // Returns when everything is on the disk and the file is closed.
    void Close(ArchiveFile* file) const {
        ExeFileRelease(file);
        u32 error;
        LocalFile* closed;
        while (!(closed = ExeFileOpenLocal(folder.Path(u"Test.dat").c_str(), 0, &error)))
            ExeSleep(1);
        ExeFileRelease(closed);
    }
    const TestFolder folder;
};

void Store(ArchiveFile* file, u32 id, u8 stream, const Bytes& data, u32 flags = 0) {
    ArchiveStream* held = nullptr;
    ExeFileStreamWrite(file, id, stream, data.data(), u32(data.size()), flags, &held);
    ExeFileStreamRelease(&held);
}

Bytes Load(ArchiveStream* held) {
    u32 length;
    void* data = ExeFileStreamGetData(held, &length);
    Bytes bytes(static_cast<char*>(data), length);
    EXPECT_EQ(static_cast<char*>(data)[length], 0);
    EXPECT_EQ(static_cast<char*>(data)[length + 1], 0);
    ExeFileDataRelease(data);
    return bytes;
}
Bytes Load(ArchiveFile* file, u32 id, u8 stream = 0) {
    ArchiveStream* held = nullptr;
    if (!ExeFileStreamOpen(file, id, stream, ExeFileLoad, &held))
        return "absent";
    Bytes bytes = Load(held);
    ExeFileStreamRelease(&held);
    return bytes;
}

Bytes Text(u32 size) {
    Bytes text(size, 0);
    for (u32 i = 0; i < size; ++i)
        text[i] = char("the client keeps its files "[i % 27] + i / 1000 % 3);
    return text;
}
Bytes Noise(u32 size) {
    std::mt19937 random(size);
    Bytes noise(size, 0);
    for (char& c : noise)
        c = char(random());
    return noise;
}

struct ErrorLog {
    ErrorLog() { text.clear(); LogAddHandler(Add); }
    ~ErrorLog() { LogRemoveHandler(Add); }
    static void Add(LogLevel level, const char16_t* line) {
        if (level >= LOG_ERROR)
            text += StrToUtf8(line) + "\n";
    }
    static inline std::string text;
};

}  // namespace

TEST_F(ExeFile, ArchivesKeepTheirStreams) {
    ArchiveFile* file = OpenArchive();
    ASSERT_TRUE(file);
    const struct { u32 id; u8 stream; Bytes data; u32 flags; } cases[] = {
        {1, 0, Text(100000), 0}, {1, 7, Text(5), 0}, {2, 0, "", 0}, {2, 1, Text(3000), ExeFileStoreRaw},
        {0x7FFFFFFF, 255, Text(64), 0}, {3, 0, Noise(5000), 0},
    };
    for (const auto& c : cases)
        Store(file, c.id, c.stream, c.data, c.flags);
    for (u32 flags : {u32(ExeFileWrite), 0u, u32(ExeFileShared)}) {
        for (const auto& c : cases)
            EXPECT_EQ(Load(file, c.id, c.stream), c.data) << c.id;
        EXPECT_FALSE(ExeFileStreamExists(file, 1, 1));
        EXPECT_EQ(Load(file, 4), "absent");
        Close(file);
        file = OpenArchive(flags);
        ASSERT_TRUE(file);
    }
    Close(file);
    EXPECT_LT(folder.Read("Test.dat").size(), 20000u);
}

// Its two large files are holes on the disk.
TEST_F(ExeFile, AnArchiveMayHaveSeveralGigabytes) {
    constexpr u64 gigabyte = 1 << 30, start = 1 << 20;
    ArchiveFile* file = OpenArchive();
    Store(file, 1, 0, "x", ExeFileStoreRaw);
    Store(file, 2, 0, "y", ExeFileStoreRaw);
    Close(file);
    {
        std::fstream disk(folder.native + "/Test.dat", std::ios::in | std::ios::out | std::ios::binary);
        ArchiveHeader header;
        disk.read(reinterpret_cast<char*>(&header), sizeof header);
        std::vector<MftEntry> table(header.tableSize / sizeof(MftEntry));
        disk.seekg(std::streamoff(header.tableOffset)).read(reinterpret_cast<char*>(table.data()), header.tableSize);
        for (u32 i = 0; i < 2; ++i) {
            table[MFT_FIRST_FILE + i].offset = start + i * 3 * gigabyte;
            table[MFT_FIRST_FILE + i].size = u32(3 * gigabyte);
        }
        const u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
        table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], (table.size() - MFT_TABLE - 1) * sizeof(MftEntry));
        disk.seekp(std::streamoff(header.tableOffset)).write(reinterpret_cast<char*>(table.data()), header.tableSize);
    }
    std::filesystem::resize_file(folder.native + "/Test.dat", start + 6 * gigabyte);

    const Bytes large = Noise(2 << 20), small = Text(600);
    file = OpenArchive();
    Store(file, 3, 0, large);
    Store(file, 4, 0, small);
    Close(file);
    EXPECT_EQ(std::filesystem::file_size(folder.native + "/Test.dat"), start + 6 * gigabyte + large.size());
    file = OpenArchive();
    EXPECT_TRUE(Load(file, 3) == large && Load(file, 4) == small);
    ExeFileDeleteId(file, 2);
    ExeFileDeleteId(file, 3);
    Close(file);
    EXPECT_EQ(std::filesystem::file_size(folder.native + "/Test.dat"), start + 3 * gigabyte);
}

// Whoever asks whether a large one is ready has it unpacked by another thread. It may be written or closed meanwhile.
TEST_F(ExeFile, LargeStreamsAreUnpackedAhead) {
    Bytes large = Noise(1 << 20);
    for (char& c : large)
        c &= 0xF;                           // packs to a half
    ArchiveFile* archive = OpenArchive();
    for (const u32 fault : {0, 1, 2, 3}) {
        Store(archive, 5, 0, large);
        ArchiveStream *held = nullptr, *other = nullptr;
        ASSERT_TRUE(ExeFileStreamOpen(archive, 5, 0, ExeFileLoad, &held));
        EXPECT_FALSE(ExeFileStreamIsReady(held));
        if (fault == 1)
            ExeFileStreamWrite(archive, 5, 0, "new", 3, 0, &other);
        if (fault == 2)
            ExeFileDeleteId(archive, 5);
        while (fault != 3 && !ExeFileStreamIsReady(held))
            ExeSleep(1);
        if (fault != 3) {
            EXPECT_EQ(Load(held) == large, fault != 1);
            EXPECT_TRUE(ExeFileStreamIsReady(held));
        }
        ExeFileStreamRelease(&held);
        ExeFileStreamRelease(&other);
    }
    Close(archive);
}

TEST_F(ExeFile, WhatIsJustBeingWrittenIsUnpackedWhenAskedFor) {
    Bytes large = Noise(1 << 20);
    for (char& c : large)
        c &= 0xF;
    ArchiveFile* file = OpenArchive();
    for (u32 id = 1; id <= 20; ++id) {
        ArchiveStream* held = nullptr;
        ExeFileStreamWrite(file, id, 0, large.data(), u32(large.size()), 0, &held);
        for (u32 ms = 0; !ExeFileStreamIsReady(held) && ms < 5000; ++ms)
            ExeSleep(1);
        ASSERT_TRUE(ExeFileStreamIsReady(held)) << id;
        EXPECT_TRUE(Load(held) == large);
        ExeFileStreamRelease(&held);
    }
    Close(file);
}

TEST_F(ExeFile, StreamsArePackedWhenThatSavesEightBytes) {
    ArchiveFile* file = OpenArchive();
    const struct { Bytes data; u32 flags; bool packed; } cases[] = {
        {Text(200), 0, true}, {Text(200), ExeFileStoreRaw, false}, {Text(8), 0, false}, {Noise(200), 0, false}};
    for (u32 i = 0; i < std::size(cases); ++i)
        Store(file, 1 + i, 0, cases[i].data, cases[i].flags);
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(file, streams);
    ASSERT_EQ(streams.Count(), std::size(cases));
    for (const ArchiveStreamInfo& stream : streams) {
        const auto& c = cases[stream.smallestId - 1];
        EXPECT_EQ(stream.size < c.data.size(), c.packed) << stream.smallestId;
        EXPECT_TRUE(c.packed || stream.size == c.data.size());
    }
    Close(file);
}

TEST_F(ExeFile, WhatIsHeldStaysWhenItsIdGetsAnotherMeaning) {
    ArchiveFile* file = OpenArchive();
    Store(file, 1, 0, "first");
    Store(file, 2, 0, "second");
    ArchiveStream *deleted = nullptr, *linked = nullptr, *none = nullptr;
    EXPECT_TRUE(ExeFileStreamOpen(file, 1, 0, ExeFileLoad, &deleted));
    EXPECT_TRUE(ExeFileStreamOpen(file, 2, 0, ExeFileLoad, &linked));
    EXPECT_FALSE(ExeFileStreamOpen(file, 9, 0, 0, &none));
    EXPECT_TRUE(ExeFileStreamOpen(file, 9, 0, ExeFileLoad | ExeFileWrite, &none));
    EXPECT_EQ(none, nullptr);

    EXPECT_TRUE(ExeFileDeleteId(file, 1));
    Store(file, 3, 0, "third");                 // takes the place of the deleted one
    EXPECT_TRUE(ExeFileLinkId(file, 2, 3));
    EXPECT_EQ(Load(deleted), "first");
    EXPECT_EQ(Load(linked), "second");
    EXPECT_EQ(Load(file, 1), "absent");
    EXPECT_EQ(Load(file, 2), "third");

    // Writers and readers of one stream see the same.
    ArchiveStream* reader = nullptr;
    EXPECT_TRUE(ExeFileStreamOpen(file, 2, 0, ExeFileLoad, &reader));
    Store(file, 3, 0, Text(500));
    EXPECT_EQ(Load(reader), Text(500));
    u32 smallest, largest;
    EXPECT_TRUE(ExeFileGetIdRange(file, 2, &smallest, &largest));
    EXPECT_EQ(smallest, 2u);
    EXPECT_EQ(largest, 3u);
    for (ArchiveStream** held : {&deleted, &linked, &reader})
        ExeFileStreamRelease(held);
    Close(file);
}

TEST_F(ExeFile, OneFileOpensInOneWay) {
    u32 error;
    ArchiveFile* file = OpenArchive();
    Store(file, 1, 0, "content");
    ArchiveFile* again = OpenArchive(0, &error);
    EXPECT_EQ(again, file);
    ExeFileRelease(again);
    const std::u16string path = folder.Path(u"Test.dat");
    EXPECT_EQ(ExeFileOpenLocal(path.c_str(), 0, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoSharing));
    EXPECT_FALSE(ExeFileDeleteLocal(path.c_str(), &error));
    EXPECT_EQ(error, u32(ExeIoSharing));
    Close(file);

    // Another program that writes keeps everybody out; one that only reads keeps writers out.
    HostFile* other = HostFileOpen(path.c_str(), HostFileRead | HostFileWrite);
    EXPECT_EQ(OpenArchive(ExeFileWrite, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoSharing));
    EXPECT_EQ(OpenArchive(0, &error), nullptr);
    HostFileClose(other);
    other = HostFileOpen(path.c_str(), HostFileRead | HostFileShareRead);
    EXPECT_EQ(OpenArchive(ExeFileWrite, &error), nullptr);
    file = OpenArchive(0, &error);
    ASSERT_TRUE(file);
    EXPECT_EQ(Load(file, 1), "content");
    EXPECT_EQ(OpenArchive(ExeFileWrite, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoSharing));
    Close(file);
    HostFileClose(other);
}

TEST_F(ExeFile, WhatIsNoArchiveIsKeptBesideANewOne) {
    ArchiveFile* file = OpenArchive();
    Store(file, 1, 0, Text(5000));
    Close(file);
    const Bytes good = folder.Read("Test.dat");
    Bytes otherVersion = good, badHeader = good;
    ++otherVersion[0];
    ++badHeader[9];
    const ErrorLog log;
    for (const Bytes& content : {Bytes("a letter"), Text(3000), otherVersion, badHeader}) {
        folder.Write("Test.dat", content);
        u32 error;
        EXPECT_EQ(OpenArchive(0, &error), nullptr);
        EXPECT_EQ(error, ExeFileErrorNoArchive);
        EXPECT_EQ(folder.Read("Test.dat"), content);

        file = OpenArchive(ExeFileWrite, &error);
        ASSERT_TRUE(file);
        Store(file, 2, 0, "new");
        Close(file);
        EXPECT_EQ(folder.Read("Test.dat.old"), content);
        EXPECT_NE(log.text.find("it is renamed to"), std::string::npos);
        file = OpenArchive(0);
        EXPECT_EQ(Load(file, 2), "new");
        Close(file);
    }
}

TEST_F(ExeFile, ADamagedStreamIsEmptyAndGoneTheNextTime) {
    ArchiveFile* file = OpenArchive();
    const Bytes good = Noise(3000), bad = Noise(4000);
    Store(file, 1, 0, good);
    Store(file, 2, 0, bad);
    Store(file, 2, 1, "with it");
    Close(file);
    Bytes image = folder.Read("Test.dat");
    image[image.find(bad) + 2000] ^= 4;
    folder.Write("Test.dat", image);

    const ErrorLog log;
    file = OpenArchive();
    EXPECT_EQ(Load(file, 1), good);
    EXPECT_EQ(Load(file, 2), "");
    EXPECT_EQ(log.text, "File 0x2 stream 0x0 is corrupt\n");
    Close(file);
    file = OpenArchive();
    EXPECT_EQ(Load(file, 1), good);
    EXPECT_EQ(Load(file, 2), "absent");
    EXPECT_EQ(Load(file, 2, 1), "absent");
    Close(file);
}

// What the archive holds is not always what this program stored.
TEST_F(ExeFile, TrailersAreCheckedBeforeTheyAreBelieved) {
    using namespace std::string_literals;
    const struct { Bytes stored; u32 trailerSize; Bytes loaded; } cases[] = {
        {"plain", 0, "plain"},
        {"data\x08\0\x01\x80\0\0\0\0"s, 8, "data"},                                  // not packed
        {"data\x04\0\x01\0\x08\0\x01\x80\0\0\0\0"s, 12, "data"},                     // another record first
        {"data\x04\0\x01\0"s, 4, "data"},
        {"data\x08\0\x01\x80\0\0"s, 6, ""},                                          // runs past the end
        {"data\x03\0\x01\0"s, 4, ""},
        {"data\x04\0\x02\x80"s, 4, ""},
        {"data\x08\0\x01\x80\xff\xff\xff\xff"s, 8, ""},                              // unpacks to 4 GiB
        {"data\x08\0\x01\x80\x02\0\0\0"s, 8, ""},                                    // to less than it is
        {"data\x08\0\x01\x80\x40\0\0\0"s, 8, ""},                                    // no packed data
    };
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    for (u32 i = 0; i < std::size(cases); ++i) {
        const auto& c = cases[i];
        ArchiveWriteStream(disk.archive, 1 + i, 0, c.stored.data(), u32(c.stored.size()), c.trailerSize);
        disk.Run();
    }
    ArchiveClose(disk.archive);
    folder.Write("Test.dat", {disk.Image().begin(), disk.Image().end()});
    ArchiveFile* file = OpenArchive(0);
    for (u32 i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(Load(file, 1 + i), cases[i].loaded) << i;
    Close(file);
}

TEST_F(ExeFile, FilesOnDiskAreReplacedWhole) {
    const std::u16string path = folder.Path(u"Notes.txt");
    u32 error;
    EXPECT_EQ(ExeFileOpenLocal(path.c_str(), ExeFileLoad, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoNotFound));
    for (const Bytes& content : {Text(3000), Text(20), Bytes(), Text(90000)}) {
        LocalFile* file = ExeFileOpenLocal(path.c_str(), ExeFileWrite, &error);
        ASSERT_TRUE(file);
        ExeFileLocalWrite(file, "an earlier try", 14);
        ExeFileLocalWrite(file, content.data(), u32(content.size()));
        u32 length;
        void* data = ExeFileLocalGetData(file, &length);
        EXPECT_EQ(Bytes(static_cast<char*>(data), length), content);
        ExeFileDataRelease(data);
        ExeFileRelease(file);

        file = ExeFileOpenLocal(path.c_str(), ExeFileLoad, &error);
        data = ExeFileLocalGetData(file, &length);
        EXPECT_TRUE(ExeFileLocalIsReady(file));
        EXPECT_EQ(Bytes(static_cast<char*>(data), length), content);
        ExeFileDataRelease(data);
        ExeFileRelease(file);
    }
    EXPECT_TRUE(ExeFileDeleteLocal(path.c_str(), &error));
    EXPECT_FALSE(folder.Has("Notes.txt"));
    EXPECT_FALSE(folder.Has("Notes.txt.new"));
}

TEST_F(ExeFile, TextBecomesUtf16) {
    using namespace std::string_literals;
    const struct { Bytes text, wide; } cases[] = {
        {"\xff\xfe\x41\0"s, "\xff\xfe\x41\0"s}, {"\xfe\xff\0\x41"s, "\xff\xfe\x41\0"s}, {"A", "\xff\xfe\x41\0"s},
        {"", "\xff\xfe"}, {"\xff", "\xff\xfe\xff\0"s},
        {"\xc3\xa9", "\xff\xfe\xe9\0"s},                                       // é in UTF-8 ...
        {"\xef\xbb\xbf\xe2\x82\xac", "\xff\xfe\xac\x20"s},                     // ... and a euro behind its mark
        {"\xe9t\xc3\xa9", "\xff\xfe\xe9\0t\0\xc3\0\xa9\0"s},                   // not UTF-8 from end to end
        {"\xe2\x82", "\xff\xfe\xe2\0\x1a\x20"s},
    };
    ArchiveFile* file = OpenArchive();
    for (const auto& c : cases) {
        Store(file, 1, 0, c.text);
        ArchiveStream* held = nullptr;
        ExeFileStreamOpen(file, 1, 0, ExeFileLoad, &held);
        u32 length, wideLength;
        void* data = ExeFileStreamGetData(held, &length);
        void* wide = ExeFileTextToWide(data, length, &wideLength);
        EXPECT_EQ(Bytes(static_cast<char*>(wide), wideLength), c.wide);
        EXPECT_EQ(wide == data, c.text == c.wide);
        EXPECT_EQ(static_cast<char*>(wide)[wideLength] | static_cast<char*>(wide)[wideLength + 1], 0);
        ExeFileDataRelease(wide);
        ExeFileStreamRelease(&held);
    }
    Close(file);
}

TEST_F(ExeFile, CopyBringsWhatTheOtherArchiveLacks) {
    ArchiveFile* source = OpenArchive();
    ArchiveFile* target = ExeFileOpenArchive(folder.Path(u"Target.dat").c_str(), ExeFileWrite, nullptr);
    Store(source, 1, 0, Text(5000));
    Store(source, 1, 2, "second stream");
    ExeFileLinkId(source, 1001, 1);             // version 1001 of file 1
    Store(source, 2, 0, "old");
    ExeFileLinkId(source, 1002, 2);
    Store(source, 3, 0, "same");
    ExeFileLinkId(source, 1003, 3);
    Store(target, 2, 0, "newer");
    ExeFileLinkId(target, 2002, 2);
    Store(target, 3, 0, "SAME");
    ExeFileLinkId(target, 1003, 3);
    Store(target, 4, 0, "its own");

    struct Progress { u64 done = 0, total = 0; bool goOn = true; };
    auto copy = [&](Progress& progress) {
        TArray<ArchiveStreamInfo> streams;
        ExeFileListStreams(source, streams);
        bool cancelled;
        ExeFileCopyStreams(source, target, streams, [](void* user, u64 done, u64 total) {
            auto& progress = *static_cast<Progress*>(user);
            EXPECT_GT(done, progress.done);
            progress.done = done;
            progress.total = total;
            return progress.goOn;
        }, &progress, &cancelled);
        return !cancelled;
    };
    Progress stopped = {0, 0, false}, whole, nothing;
    EXPECT_FALSE(copy(stopped));
    EXPECT_EQ(Load(target, 1), "absent");
    EXPECT_TRUE(copy(whole));
    EXPECT_EQ(whole.done, whole.total);
    EXPECT_TRUE(copy(nothing));
    EXPECT_EQ(nothing.total, 0u);
    EXPECT_EQ(Load(target, 1), Text(5000));
    EXPECT_EQ(Load(target, 1001, 2), "second stream");
    EXPECT_EQ(Load(target, 2), "newer");
    EXPECT_EQ(Load(target, 3), "SAME");
    EXPECT_EQ(Load(target, 4), "its own");
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(target, streams);
    EXPECT_EQ(streams.Count(), 5u);             // no copy is left over
    Close(source);
    ExeFileRelease(target);
}

// Threads read, write, link and delete the same files while others wait for room.
TEST_F(ExeFile, ManyThreadsShareAnArchive) {
    ArchiveFile* file = OpenArchive();
    ExeFileSetIoLimit(100'000);
    std::vector<std::thread> threads;
    for (u32 t = 0; t < 4; ++t)
        threads.emplace_back([=] {
            std::mt19937 random(t);
            for (u32 i = 0; i < 300; ++i) {
                const u32 id = 1 + random() % 20, kind = random() % 8;
                if (kind == 0) {
                    ExeFileDeleteId(file, id);
                } else if (kind == 1) {
                    ExeFileLinkId(file, id, 1 + random() % 20);
                } else if (kind < 4) {
                    const u32 size = random() % 30'000;
                    Store(file, id, 0, Bytes(size, char('a' + size % 26)), random() % 2);
                } else {
                    const Bytes data = Load(file, id);
                    const Bytes expected(data.size(), char('a' + data.size() % 26));
                    EXPECT_TRUE(data == expected || data == "absent") << id;
                }
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    ExeFileSetIoLimit(0);
    std::map<u32, Bytes> last;
    for (u32 id = 1; id <= 20; ++id)
        last[id] = Load(file, id);
    Close(file);
    file = OpenArchive(0);
    for (const auto& [id, data] : last)
        EXPECT_EQ(Load(file, id), data);
    Close(file);
}

using ExeFileDeathTest = ExeFile;

TEST_F(ExeFileDeathTest, AFullDiskLosesNothingCommitted) {
    ArchiveFile* file = OpenArchive();
    for (u32 id = 1; id <= 5; ++id)
        Store(file, id, 0, Text(id * 1000));
    Close(file);
    // The process that fills the disk runs this test, too, in a folder of its own.
    setenv("ARCHIVE_ON_FULL_DISK", (folder.native + "/Test.dat").c_str(), 0);
    EXPECT_EXIT({
        const std::u16string path = HostPathFromNative(getenv("ARCHIVE_ON_FULL_DISK"));
        file = ExeFileOpenArchive(path.c_str(), ExeFileWrite, nullptr);
        HostTestDiskFull(true);
        Store(file, 1, 0, "changed");
        ExeFileDeleteId(file, 2);
        for (;;)
            ExeSleep(100);
    }, testing::ExitedWithCode(1), "");
    file = OpenArchive();
    for (u32 id = 1; id <= 5; ++id)
        EXPECT_EQ(Load(file, id), Text(id * 1000));
    Close(file);
}
