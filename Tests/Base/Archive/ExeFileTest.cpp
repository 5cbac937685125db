/*
 * Tests archives and plain files on the real disk, from the calls that open, write and read them
 * down to the stored bytes. Writes are completed in the background, so a test that wants to
 * inspect or damage the stored bytes first closes the archive and waits until the disk file is
 * free. It then edits the file directly and opens it again. Some tests take other ways: one builds
 * its archive on a disk in memory, and others let reads fail or the disk run full.
 */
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

class ExeFileTest : public testing::Test {
protected:
    ArchiveFile* OpenArchive(u32 flags = ExeFileWrite, u32* error = nullptr) const {
        return ExeFileOpenArchive(folder.Path(u"Test.dat").c_str(), flags, error);
    }
    // Returns when everything is on the disk and the file is closed.
    void Close(ArchiveFile* file) const {
        // Releasing the archive doesn't wait for its last writes. While they go on, the file can't
        // be opened as a local file, so the first success of the loop shows that they are done.
        // There is no time limit: the caller must hold the last reference to the archive, or the
        // loop never ends.
        ExeFileRelease(file);
        u32 error;
        LocalFile* diskFile;
        while (!(diskFile = ExeFileOpenLocal(folder.Path(u"Test.dat").c_str(), 0, &error)))
            ExeSleep(1);
        ExeFileRelease(diskFile);
    }
    const TestFolder folder;
};

// Gives the stream back at once, without waiting for the disk. The archive finishes the write by
// itself.
void WriteStream(ArchiveFile* file, u32 id, u8 stream, const Bytes& data, u32 flags = 0) {
    ArchiveStream* openStream = nullptr;
    ExeFileStreamWrite(file, id, stream, data.data(), u32(data.size()), flags, &openStream);
    ExeFileStreamRelease(&openStream);
}

// Also checks the two zero bytes that follow the data and aren't part of its length. They are
// enough to end text of 8-bit as well as 16-bit characters.
Bytes ReadStream(ArchiveStream* openStream) {
    u32 length;
    void* data = ExeFileStreamGetData(openStream, &length);
    Bytes bytes(static_cast<char*>(data), length);
    EXPECT_EQ(static_cast<char*>(data)[length], 0);
    EXPECT_EQ(static_cast<char*>(data)[length + 1], 0);
    ExeFileDataRelease(data);
    return bytes;
}
// Returns "absent" if the stream can't be opened. A corrupt stream can be opened but reads as
// empty, so the tests can tell the two apart.
Bytes ReadStream(ArchiveFile* file, u32 id, u8 stream = 0) {
    ArchiveStream* openStream = nullptr;
    if (!ExeFileStreamOpen(file, id, stream, ExeFileLoad, &openStream))
        return "absent";
    Bytes bytes = ReadStream(openStream);
    ExeFileStreamRelease(&openStream);
    return bytes;
}

// Returns text that compresses well.
Bytes MakeText(u32 size) {
    Bytes text(size, 0);
    // Repeats a phrase of 27 characters, shifted by 0, 1 or 2 character codes in turn for each
    // 1000 bytes. Bytes 1000 to 1999 are shifted by 1, for example, and from byte 3000 on the
    // shift is 0 again.
    for (u32 i = 0; i < size; ++i)
        text[i] = char("the client keeps its files "[i % 27] + i / 1000 % 3);
    return text;
}
// Returns random bytes, which don't compress.
Bytes MakeNoise(u32 size) {
    // The size is the seed: the same size gives the same bytes again, and two files of different
    // sizes get different content.
    std::mt19937 random(size);
    Bytes noise(size, 0);
    for (char& c : noise)
        c = char(random());
    return noise;
}

// Collects the lines of errors while an object of this type exists. The text is static because the
// handler is a plain function without an object, so two of these objects would share it, and a new
// one clears what the last one collected.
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

TEST_F(ExeFileTest, ArchiveRoundTripsStreams) {
    ArchiveFile* file = OpenArchive();
    ASSERT_TRUE(file);
    const struct { u32 id; u8 stream; Bytes data; u32 flags; } cases[] = {
        {1, 0, MakeText(100000), 0}, {1, 7, MakeText(5), 0}, {2, 0, "", 0}, {2, 1, MakeText(3000), ExeFileStoreRaw},
        {0x7FFFFFFF, 255, MakeText(64), 0}, {3, 0, MakeNoise(5000), 0},
    };
    for (const auto& c : cases)
        WriteStream(file, c.id, c.stream, c.data, c.flags);
    // Each pass reads the streams from the archive as the pass before left it, and then reopens it
    // with its own flags. So the first pass reads before the archive was ever closed, and the
    // second one after it was reopened for writing.
    for (u32 flags : {u32(ExeFileWrite), 0u, u32(ExeFileShared)}) {
        for (const auto& c : cases)
            EXPECT_EQ(ReadStream(file, c.id, c.stream), c.data) << c.id;
        EXPECT_FALSE(ExeFileStreamExists(file, 1, 1));
        EXPECT_EQ(ReadStream(file, 4), "absent");
        Close(file);
        file = OpenArchive(flags);
        ASSERT_TRUE(file);
    }
    Close(file);
    // The streams have 108,069 bytes together. The noise and the raw text need 8,000 of them in
    // any case, so the limit can be kept only if the long text is compressed.
    EXPECT_LT(folder.Read("Test.dat").size(), 20000u);
}

// The two large files are holes, which take no space on the disk.
TEST_F(ExeFileTest, SupportsArchivesOfSeveralGigabytes) {
    constexpr u64 gigabyte = 1 << 30, start = 1 << 20;
    ArchiveFile* file = OpenArchive();
    WriteStream(file, 1, 0, "x", ExeFileStoreRaw);
    WriteStream(file, 2, 0, "y", ExeFileStoreRaw);
    Close(file);
    {
        // Opened for reading too, because a stream that is opened only for output would empty the
        // file.
        std::fstream disk(folder.native + "/Test.dat", std::ios::in | std::ios::out | std::ios::binary);
        ArchiveHeader header;
        disk.read(reinterpret_cast<char*>(&header), sizeof header);
        std::vector<MftEntry> table(header.tableSize / sizeof(MftEntry));
        disk.seekg(std::streamoff(header.tableOffset)).read(reinterpret_cast<char*>(table.data()), header.tableSize);
        // Moves the two files of one byte to 1 MiB and to 1 MiB + 3 GiB, and makes each of them 3
        // GiB long. That size still fits into 32 bits, but only without a sign. The second offset
        // doesn't fit into 32 bits.
        for (u32 i = 0; i < 2; ++i) {
            table[MFT_FIRST_FILE + i].offset = start + i * 3 * gigabyte;
            table[MFT_FIRST_FILE + i].size = u32(3 * gigabyte);
        }
        // The table's checksum has to match the edited entries and leaves out the table's own
        // entry. The checksums of the two files stay wrong, which doesn't matter here because the
        // test never reads them.
        const u32 crc = Crc32(0, table.data(), MFT_TABLE * sizeof(MftEntry));
        table[MFT_TABLE].crc = Crc32(crc, &table[MFT_TABLE + 1], (table.size() - MFT_TABLE - 1) * sizeof(MftEntry));
        disk.seekp(std::streamoff(header.tableOffset)).write(reinterpret_cast<char*>(table.data()), header.tableSize);
    }
    // The file must reach to the end of the second entry. An entry beyond the end of the file
    // would make the table invalid.
    std::filesystem::resize_file(folder.native + "/Test.dat", start + 6 * gigabyte);

    const Bytes large = MakeNoise(2 << 20), small = MakeText(600);
    file = OpenArchive();
    WriteStream(file, 3, 0, large);
    WriteStream(file, 4, 0, small);
    Close(file);
    // The large file has 2 MiB and doesn't fit into the 1 MiB before the two holes, so it goes
    // behind them. The small one finds room in front and adds nothing to the size.
    EXPECT_EQ(std::filesystem::file_size(folder.native + "/Test.dat"), start + 6 * gigabyte + large.size());
    file = OpenArchive();
    EXPECT_TRUE(ReadStream(file, 3) == large && ReadStream(file, 4) == small);
    // Without files 2 and 3, file 1 is the last one on the disk, and the archive shrinks to its
    // end.
    ExeFileDeleteId(file, 2);
    ExeFileDeleteId(file, 3);
    Close(file);
    EXPECT_EQ(std::filesystem::file_size(folder.native + "/Test.dat"), start + 3 * gigabyte);
}

// Asking whether a large stream is ready decompresses it on another thread. Until that is done, the stream may be
// written, deleted or closed.
TEST_F(ExeFileTest, DecompressesLargeStreamsInBackground) {
    enum Interruption { NONE, WRITE, DELETE, CLOSE };
    Bytes large = MakeNoise(1 << 20);
    for (char& c : large)
        c &= 0xF;                           // compresses to a half
    ArchiveFile* file = OpenArchive();
    // Each round writes stream 5 again, because the one before may have replaced or deleted it.
    for (const Interruption interruption : {NONE, WRITE, DELETE, CLOSE}) {
        WriteStream(file, 5, 0, large);
        ArchiveStream *openStream = nullptr, *other = nullptr;
        ASSERT_TRUE(ExeFileStreamOpen(file, 5, 0, ExeFileLoad, &openStream));
        // The first question only starts the work, so the answer is no.
        EXPECT_FALSE(ExeFileStreamIsReady(openStream));
        if (interruption == WRITE)
            ExeFileStreamWrite(file, 5, 0, "new", 3, 0, &other);
        if (interruption == DELETE)
            ExeFileDeleteId(file, 5);
        // With CLOSE, the stream is released below while the other thread may still be
        // decompressing it.
        while (interruption != CLOSE && !ExeFileStreamIsReady(openStream))
            ExeSleep(1);
        if (interruption != CLOSE) {
            // A deleted stream keeps its content for those who have it open, while a write
            // replaces the content for them as well.
            EXPECT_EQ(ReadStream(openStream) == large, interruption != WRITE);
            EXPECT_TRUE(ExeFileStreamIsReady(openStream));
        }
        ExeFileStreamRelease(&openStream);
        // This pointer is null unless the round wrote the stream.
        ExeFileStreamRelease(&other);
    }
    Close(file);
}

TEST_F(ExeFileTest, DecompressesStreamsThatAreBeingWritten) {
    Bytes large = MakeNoise(1 << 20);
    for (char& c : large)
        c &= 0xF;
    ArchiveFile* file = OpenArchive();
    for (u32 id = 1; id <= 20; ++id) {
        ArchiveStream* openStream = nullptr;
        ExeFileStreamWrite(file, id, 0, large.data(), u32(large.size()), 0, &openStream);
        // Gives up after 5000 steps of at least a millisecond, so that a stream that never becomes
        // ready fails the test instead of blocking it.
        for (u32 ms = 0; !ExeFileStreamIsReady(openStream) && ms < 5000; ++ms)
            ExeSleep(1);
        ASSERT_TRUE(ExeFileStreamIsReady(openStream)) << id;
        EXPECT_TRUE(ReadStream(openStream) == large);
        ExeFileStreamRelease(&openStream);
    }
    Close(file);
}

TEST_F(ExeFileTest, CompressesStreamsOnlyIfThatSavesSpace) {
    ArchiveFile* file = OpenArchive();
    const struct { Bytes data; u32 flags; bool isCompressed; } cases[] = {
        {MakeText(200), 0, true},
        {MakeText(200), ExeFileStoreRaw, false},
        {MakeText(8), 0, false},
        {MakeNoise(200), 0, false},
    };
    for (u32 i = 0; i < std::size(cases); ++i)
        WriteStream(file, 1 + i, 0, cases[i].data, cases[i].flags);
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(file, streams);
    ASSERT_EQ(streams.Count(), std::size(cases));
    for (const ArchiveStreamInfo& stream : streams) {
        // The ids were assigned as 1 + i, which leads back to the case whatever the order of the
        // list is.
        const auto& c = cases[stream.smallestId - 1];
        // The listed size is that of the stored bytes. A stream that isn't compressed must have
        // exactly the size of its data, with nothing added.
        EXPECT_EQ(stream.size < c.data.size(), c.isCompressed) << stream.smallestId;
        EXPECT_TRUE(c.isCompressed || stream.size == c.data.size());
    }
    Close(file);
}

TEST_F(ExeFileTest, OpenStreamsStayReadableWhenTheirIdChanges) {
    ArchiveFile* file = OpenArchive();
    WriteStream(file, 1, 0, "first");
    WriteStream(file, 2, 0, "second");
    ArchiveStream *deleted = nullptr, *linked = nullptr, *none = nullptr;
    EXPECT_TRUE(ExeFileStreamOpen(file, 1, 0, ExeFileLoad, &deleted));
    EXPECT_TRUE(ExeFileStreamOpen(file, 2, 0, ExeFileLoad, &linked));
    // An absent stream is a failure for a reader. With the flag for writing, the call succeeds
    // although there is nothing to open yet, and the pointer stays null.
    EXPECT_FALSE(ExeFileStreamOpen(file, 9, 0, 0, &none));
    EXPECT_TRUE(ExeFileStreamOpen(file, 9, 0, ExeFileLoad | ExeFileWrite, &none));
    EXPECT_EQ(none, nullptr);

    EXPECT_TRUE(ExeFileDeleteId(file, 1));
    WriteStream(file, 3, 0, "third");           // uses the index of the deleted stream
    // Id 2 now leads to the file of id 3. The stream that was opened through id 2 before still
    // belongs to the old file, which has no id any more.
    EXPECT_TRUE(ExeFileLinkId(file, 2, 3));
    EXPECT_EQ(ReadStream(deleted), "first");
    EXPECT_EQ(ReadStream(linked), "second");
    EXPECT_EQ(ReadStream(file, 1), "absent");
    EXPECT_EQ(ReadStream(file, 2), "third");

    // All readers of a stream get what was written last.
    ArchiveStream* reader = nullptr;
    EXPECT_TRUE(ExeFileStreamOpen(file, 2, 0, ExeFileLoad, &reader));
    // The reader was opened through id 2 and the write goes through id 3. Both ids share one file,
    // so the reader gets the new text, and the ids are still linked afterwards.
    WriteStream(file, 3, 0, MakeText(500));
    EXPECT_EQ(ReadStream(reader), MakeText(500));
    u32 smallest, largest;
    EXPECT_TRUE(ExeFileGetIdRange(file, 2, &smallest, &largest));
    EXPECT_EQ(smallest, 2u);
    EXPECT_EQ(largest, 3u);
    for (ArchiveStream** openStream : {&deleted, &linked, &reader})
        ExeFileStreamRelease(openStream);
    Close(file);
}

TEST_F(ExeFileTest, RejectsConflictingAccessToOpenFile) {
    u32 error;
    ArchiveFile* file = OpenArchive();
    WriteStream(file, 1, 0, "content");
    // Within the process, opening the same path again gives the same object with one more
    // reference. So it is released once more than it would be otherwise, and the file stays open.
    ArchiveFile* sameFile = OpenArchive(0, &error);
    EXPECT_EQ(sameFile, file);
    ExeFileRelease(sameFile);
    const std::u16string path = folder.Path(u"Test.dat");
    // A file that is open as an archive can't be opened or deleted as a local file.
    EXPECT_EQ(ExeFileOpenLocal(path.c_str(), 0, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoSharing));
    EXPECT_FALSE(ExeFileDeleteLocal(path.c_str(), &error));
    EXPECT_EQ(error, u32(ExeIoSharing));
    Close(file);

    // A program that writes the file keeps all others out. One that only reads it keeps writers out.
    HostFile* other = HostFileOpen(path.c_str(), HostFileRead | HostFileWrite);
    EXPECT_EQ(OpenArchive(ExeFileWrite, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoSharing));
    EXPECT_EQ(OpenArchive(0, &error), nullptr);
    HostFileClose(other);
    // This program lets others read but not write, so the archive can be opened only without the
    // flag for writing.
    other = HostFileOpen(path.c_str(), HostFileRead | HostFileShareRead);
    EXPECT_EQ(OpenArchive(ExeFileWrite, &error), nullptr);
    file = OpenArchive(0, &error);
    ASSERT_TRUE(file);
    EXPECT_EQ(ReadStream(file, 1), "content");
    // The archive is already open for reading, and a request to write doesn't upgrade it.
    EXPECT_EQ(OpenArchive(ExeFileWrite, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoSharing));
    Close(file);
    HostFileClose(other);
}

TEST_F(ExeFileTest, RenamesInvalidArchivesAndCreatesNewOnes) {
    ArchiveFile* file = OpenArchive();
    WriteStream(file, 1, 0, MakeText(5000));
    Close(file);
    const Bytes valid = folder.Read("Test.dat");
    Bytes otherVersion = valid, badHeader = valid;
    // The two copies differ from the valid archive in one byte each, both within the first 12
    // bytes, which the checksum of the header covers.
    ++otherVersion[0];
    ++badHeader[9];
    const ErrorLog log;
    for (const Bytes& content : {Bytes("a letter"), MakeText(3000), otherVersion, badHeader}) {
        folder.Write("Test.dat", content);
        u32 error;
        // A reader gets an error, and the file stays untouched. Only a program that opens the
        // archive for writing may move the file away.
        EXPECT_EQ(OpenArchive(0, &error), nullptr);
        EXPECT_EQ(error, ExeFileErrorNoArchive);
        EXPECT_EQ(folder.Read("Test.dat"), content);

        file = OpenArchive(ExeFileWrite, &error);
        ASSERT_TRUE(file);
        WriteStream(file, 2, 0, "new");
        Close(file);
        // Each round replaces the renamed file of the round before.
        EXPECT_EQ(folder.Read("Test.dat.old"), content);
        EXPECT_NE(log.text.find("it is renamed to"), std::string::npos);
        file = OpenArchive(0);
        EXPECT_EQ(ReadStream(file, 2), "new");
        Close(file);
    }

    // If the disk fails, the archive stays where it is: the disk may work again next time.
    folder.Write("Test.dat", valid);
    HostTestReadsFail(true);
    EXPECT_EQ(OpenArchive(), nullptr);
    HostTestReadsFail(false);
    EXPECT_EQ(folder.Read("Test.dat"), valid);
}

TEST_F(ExeFileTest, CorruptStreamsReadAsEmptyAndAreDeletedOnNextOpen) {
    ArchiveFile* file = OpenArchive();
    // Noise isn't compressed, so its bytes are in the archive as they are, and the test can find
    // and damage them there.
    const Bytes good = MakeNoise(3000), bad = MakeNoise(4000);
    WriteStream(file, 1, 0, good);
    WriteStream(file, 2, 0, bad);
    WriteStream(file, 2, 1, "with it");
    Close(file);
    Bytes image = folder.Read("Test.dat");
    // Flips a single bit in the first stream of file 2. The second stream stays intact.
    image[image.find(bad) + 2000] ^= 4;
    folder.Write("Test.dat", image);

    const ErrorLog log;
    file = OpenArchive();
    EXPECT_EQ(ReadStream(file, 1), good);
    // The damage is noticed when the stream is read, and reported exactly once. The file remains
    // in the archive until it is opened again.
    EXPECT_EQ(ReadStream(file, 2), "");
    EXPECT_EQ(log.text, "File 0x2 stream 0x0 is corrupt\n");
    Close(file);
    file = OpenArchive();
    EXPECT_EQ(ReadStream(file, 1), good);
    EXPECT_EQ(ReadStream(file, 2), "absent");
    // The whole file is deleted, together with its intact stream.
    EXPECT_EQ(ReadStream(file, 2, 1), "absent");
    Close(file);
}

// Archives may be corrupt, or written by other programs.
TEST_F(ExeFileTest, RejectsStreamsWithInvalidTrailers) {
    using namespace std::string_literals;
    const struct { Bytes stored; u32 trailerSize; Bytes loaded; } cases[] = {
        {"plain", 0, "plain"},
        {"data\x08\0\x01\x80\0\0\0\0"s, 8, "data"},                                  // not compressed
        {"data\x04\0\x01\0\x08\0\x01\x80\0\0\0\0"s, 12, "data"},                     // another record first
        {"data\x04\0\x01\0"s, 4, "data"},
        {"data\x08\0\x01\x80\0\0"s, 6, ""},                                          // extends beyond the trailer
        {"data\x03\0\x01\0"s, 4, ""},
        {"data\x04\0\x02\x80"s, 4, ""},
        {"data\x08\0\x01\x80\xff\xff\xff\xff"s, 8, ""},                              // decompresses to 4 GiB
        {"data\x08\0\x01\x80\x02\0\0\0"s, 8, ""},                                    // shorter than the compressed data
        {"data\x08\0\x01\x80\x40\0\0\0"s, 8, ""},                                    // no compressed data
    };
    // Written on the disk in memory, where a test can choose the stored bytes and the size of the
    // trailer freely. The image then becomes an ordinary archive file.
    TestDisk disk;
    disk.archive = ArchiveCreate(disk);
    for (u32 i = 0; i < std::size(cases); ++i) {
        const auto& c = cases[i];
        // The trailer is the last part of the stored bytes: 12 bytes with a trailer of 8 leave
        // "data".
        ArchiveWriteStream(disk.archive, 1 + i, 0, c.stored.data(), u32(c.stored.size()), c.trailerSize);
        disk.Run();
    }
    ArchiveClose(disk.archive);
    folder.Write("Test.dat", {disk.Image().begin(), disk.Image().end()});
    ArchiveFile* file = OpenArchive(0);
    for (u32 i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(ReadStream(file, 1 + i), cases[i].loaded) << i;
    Close(file);
}

TEST_F(ExeFileTest, ReplacesFilesOnDisk) {
    const std::u16string path = folder.Path(u"Notes.txt");
    u32 error;
    EXPECT_EQ(ExeFileOpenLocal(path.c_str(), ExeFileLoad, &error), nullptr);
    EXPECT_EQ(error, u32(ExeIoNotFound));
    // A short content and an empty one follow a longer one, so bytes left over from the file
    // before would be noticed.
    for (const Bytes& content : {MakeText(3000), MakeText(20), Bytes(), MakeText(90000)}) {
        LocalFile* file = ExeFileOpenLocal(path.c_str(), ExeFileWrite, &error);
        ASSERT_TRUE(file);
        // Two writes in quick succession: the second one must win, in memory as well as on the
        // disk.
        ExeFileLocalWrite(file, "an earlier try", 14);
        ExeFileLocalWrite(file, content.data(), u32(content.size()));
        u32 length;
        void* loaded = ExeFileLocalGetData(file, &length);
        EXPECT_EQ(Bytes(static_cast<char*>(loaded), length), content);
        ExeFileDataRelease(loaded);
        ExeFileRelease(file);

        // Opened again right away, while the write may still be going on. The file must be ready
        // with the new content nevertheless.
        file = ExeFileOpenLocal(path.c_str(), ExeFileLoad, &error);
        loaded = ExeFileLocalGetData(file, &length);
        EXPECT_TRUE(ExeFileLocalIsReady(file));
        EXPECT_EQ(Bytes(static_cast<char*>(loaded), length), content);
        ExeFileDataRelease(loaded);
        ExeFileRelease(file);
        // Allows the background write about five seconds to arrive.
        for (u32 ms = 0; ms < 5'000 && folder.Read("Notes.txt") != content; ++ms)
            ExeSleep(1);
        EXPECT_EQ(folder.Read("Notes.txt"), content) << "only the first of two quick writes reached the disk";
    }
    LocalFile* file = ExeFileOpenLocal(path.c_str(), ExeFileWrite, &error);
    ExeFileLocalWrite(file, "new", 3);
    ExeFileRelease(file);
    EXPECT_TRUE(ExeFileDeleteLocal(path.c_str(), &error)) << "although it is still being written";
    // The unfinished write must not bring the file back, nor leave its temporary file behind.
    EXPECT_FALSE(folder.Has("Notes.txt"));
    EXPECT_FALSE(folder.Has("Notes.txt.new"));
}

TEST_F(ExeFileTest, ConvertsTextToUtf16) {
    using namespace std::string_literals;
    // The result is little-endian UTF-16 with a byte-order mark, even for empty text. Text that
    // isn't valid UTF-8 throughout is converted byte by byte instead, as in Windows-1252: the byte
    // 0x82 becomes U+201A there, and the valid pair C3 A9 in such a text becomes two characters.
    const struct { Bytes text, wide; } cases[] = {
        {"\xff\xfe\x41\0"s, "\xff\xfe\x41\0"s}, {"\xfe\xff\0\x41"s, "\xff\xfe\x41\0"s}, {"A", "\xff\xfe\x41\0"s},
        {"", "\xff\xfe"}, {"\xff", "\xff\xfe\xff\0"s},
        {"\xc3\xa9", "\xff\xfe\xe9\0"s},                                       // é in UTF-8
        {"\xef\xbb\xbf\xe2\x82\xac", "\xff\xfe\xac\x20"s},                     // a byte-order mark and a euro sign
        {"\xe9t\xc3\xa9", "\xff\xfe\xe9\0t\0\xc3\0\xa9\0"s},                   // not completely valid UTF-8
        {"\xe2\x82", "\xff\xfe\xe2\0\x1a\x20"s},
    };
    ArchiveFile* file = OpenArchive();
    for (const auto& c : cases) {
        WriteStream(file, 1, 0, c.text);
        ArchiveStream* openStream = nullptr;
        ExeFileStreamOpen(file, 1, 0, ExeFileLoad, &openStream);
        u32 length, wideLength;
        void* data = ExeFileStreamGetData(openStream, &length);
        // Takes over the data. It returns the same pointer if the text already has the wanted
        // form, and a new one otherwise, so just the result is released below.
        void* wide = ExeFileTextToWide(data, length, &wideLength);
        EXPECT_EQ(Bytes(static_cast<char*>(wide), wideLength), c.wide);
        EXPECT_EQ(wide == data, c.text == c.wide);
        EXPECT_EQ(static_cast<char*>(wide)[wideLength] | static_cast<char*>(wide)[wideLength + 1], 0);
        ExeFileDataRelease(wide);
        ExeFileStreamRelease(&openStream);
    }
    Close(file);
}

TEST_F(ExeFileTest, CopiesOnlyFilesMissingFromDestination) {
    ArchiveFile* source = OpenArchive();
    ArchiveFile* target = ExeFileOpenArchive(folder.Path(u"Target.dat").c_str(), ExeFileWrite, nullptr);
    WriteStream(source, 1, 0, MakeText(5000));
    WriteStream(source, 1, 2, "second stream");
    ExeFileLinkId(source, 1001, 1);             // version 1001 of file 1
    WriteStream(source, 2, 1, "old");           // even if the streams have other numbers
    ExeFileLinkId(source, 1002, 2);
    WriteStream(source, 3, 0, "same");
    ExeFileLinkId(source, 1003, 3);
    // The destination has another version of file 2, and the same version of file 3 with different
    // content. Neither may be overwritten.
    WriteStream(target, 2, 0, "newer");
    ExeFileLinkId(target, 2002, 2);
    WriteStream(target, 3, 0, "SAME");
    ExeFileLinkId(target, 1003, 3);
    WriteStream(target, 4, 0, "its own");

    struct Progress { u64 done = 0, total = 0; bool continues = true; };
    auto copy = [&](Progress& progress) {
        TArray<ArchiveStreamInfo> streams;
        ExeFileListStreams(source, streams);
        bool cancelled;
        ExeFileCopyStreams(source, target, streams, [](void* user, u64 done, u64 total) {
            auto& progress = *static_cast<Progress*>(user);
            // The amount done must grow with each call, and the first call already reports more
            // than 0.
            EXPECT_GT(done, progress.done);
            progress.done = done;
            progress.total = total;
            return progress.continues;
        }, &progress, &cancelled);
        return !cancelled;
    };
    // The first copy is cancelled by its first call of the progress function. The third one
    // follows a complete copy and has nothing left to do, so its total stays 0.
    Progress cancelled = {0, 0, false}, complete, unneeded;
    EXPECT_FALSE(copy(cancelled));
    // A cancelled copy must not leave a part of file 1 under its id.
    EXPECT_EQ(ReadStream(target, 1), "absent");
    EXPECT_TRUE(copy(complete));
    EXPECT_EQ(complete.done, complete.total);
    EXPECT_TRUE(copy(unneeded));
    EXPECT_EQ(unneeded.total, 0u);
    EXPECT_EQ(ReadStream(target, 1), MakeText(5000));
    EXPECT_EQ(ReadStream(target, 1001, 2), "second stream");
    EXPECT_EQ(ReadStream(target, 2), "newer");
    EXPECT_EQ(ReadStream(target, 3), "SAME");
    EXPECT_EQ(ReadStream(target, 4), "its own");
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(target, streams);
    // File 1 has two streams, and files 2, 3 and 4 have one each. Linked ids don't count again.
    EXPECT_EQ(streams.Count(), 5u);             // the temporary copies were removed
    Close(source);
    // Close waits for Test.dat, so it can't be used for this archive.
    ExeFileRelease(target);
}

TEST_F(ExeFileTest, OpenStreamKeepsItsContentWhenFileIsReplaced) {
    ArchiveFile* file = OpenArchive();
    WriteStream(file, 1, 0, "old");
    WriteStream(file, 1001, 0, "new");
    ArchiveStream* oldStream = nullptr;
    ASSERT_TRUE(ExeFileStreamOpen(file, 1, 0, ExeFileLoad, &oldStream));
    // Takes the last id from the old file while its stream is open. The next write may then reuse
    // the entry in the table, and the open stream must not show that content.
    ExeFileLinkId(file, 1, 1001);
    WriteStream(file, 2, 0, "another file in the same entry of the table");
    EXPECT_EQ(ReadStream(oldStream), "old");
    EXPECT_EQ(ReadStream(file, 1), "new");
    ExeFileStreamRelease(&oldStream);
    Close(file);
}

TEST_F(ExeFileTest, DoesNotCopyCorruptFiles) {
    ArchiveFile* source = OpenArchive();
    const Bytes good = MakeNoise(3000), bad = MakeNoise(4000);
    WriteStream(source, 1, 0, good);
    WriteStream(source, 2, 0, bad);
    Close(source);
    Bytes archive = folder.Read("Test.dat");
    // Damages the first byte of file 2, whose noise is stored uncompressed and can be found.
    ++archive[archive.find(bad)];
    folder.Write("Test.dat", archive);
    source = OpenArchive();
    ArchiveFile* target = ExeFileOpenArchive(folder.Path(u"Target.dat").c_str(), ExeFileWrite, nullptr);
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(source, streams);
    bool cancelled;
    // The copy continues past the corrupt file. It leaves the file out, where a plain read would
    // give an empty one.
    ExeFileCopyStreams(source, target, streams, [](void*, u64, u64) { return true; }, nullptr, &cancelled);
    EXPECT_EQ(ReadStream(target, 1), good);
    EXPECT_EQ(ReadStream(target, 2), "absent");
    Close(source);
    ExeFileRelease(target);
}

// Threads read, write, link and delete the same files while the limit of bytes in transit makes them wait.
TEST_F(ExeFileTest, SupportsConcurrentAccess) {
    ArchiveFile* file = OpenArchive();
    ExeFileSetIoLimit(100'000);
    std::vector<std::thread> threads;
    for (u32 t = 0; t < 4; ++t)
        threads.emplace_back([=] {
            // Each thread has a fixed sequence of actions, but the order in which the threads meet
            // varies from run to run.
            std::mt19937 random(t);
            for (u32 i = 0; i < 300; ++i) {
                const u32 id = 1 + random() % 20, action = random() % 8;
                if (action == 0) {
                    ExeFileDeleteId(file, id);
                } else if (action == 1) {
                    ExeFileLinkId(file, id, 1 + random() % 20);
                } else if (action < 4) {
                    // The size determines the letter that fills the stream: 28 bytes are all 'c',
                    // for example. So a reader can check a stream by its length alone, without
                    // knowing which thread wrote it last, and a mixture of two writes would be
                    // noticed.
                    const u32 size = random() % 30'000;
                    WriteStream(file, id, 0, Bytes(size, char('a' + size % 26)), random() % 2);
                } else {
                    const Bytes data = ReadStream(file, id);
                    const Bytes expected(data.size(), char('a' + data.size() % 26));
                    // A file may be deleted or not yet written at this moment, so "absent" is a
                    // valid result too.
                    EXPECT_TRUE(data == expected || data == "absent") << id;
                }
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    ExeFileSetIoLimit(0);
    // With the threads finished, the content no longer changes. What is read now must be the same
    // after the archive is closed and opened again.
    std::map<u32, Bytes> written;
    for (u32 id = 1; id <= 20; ++id)
        written[id] = ReadStream(file, id);
    Close(file);
    file = OpenArchive(0);
    for (const auto& [id, data] : written)
        EXPECT_EQ(ReadStream(file, id), data);
    Close(file);
}

using ExeFileDeathTest = ExeFileTest;

TEST_F(ExeFileDeathTest, CommittedFilesSurviveFullDisk) {
    ArchiveFile* file = OpenArchive();
    for (u32 id = 1; id <= 5; ++id)
        WriteStream(file, id, 0, MakeText(id * 1000));
    Close(file);
    // The child process that fills the disk runs this test from the start, with another folder. So only the first
    // process sets the path.
    setenv("ARCHIVE_ON_FULL_DISK", (folder.native + "/Test.dat").c_str(), 0);
    // The child changes file 1 and deletes file 2 on a full disk, and then sleeps forever. So it
    // can end only if the failed write itself ends the process with exit code 1.
    EXPECT_EXIT({
        const std::u16string path = HostPathFromNative(getenv("ARCHIVE_ON_FULL_DISK"));
        file = ExeFileOpenArchive(path.c_str(), ExeFileWrite, nullptr);
        HostTestDiskFull(true);
        WriteStream(file, 1, 0, "changed");
        ExeFileDeleteId(file, 2);
        for (;;)
            ExeSleep(100);
    }, testing::ExitedWithCode(1), "");
    // Neither the write nor the deletion was committed, so the archive still has its former
    // content.
    file = OpenArchive();
    for (u32 id = 1; id <= 5; ++id)
        EXPECT_EQ(ReadStream(file, id), MakeText(id * 1000));
    Close(file);
}
