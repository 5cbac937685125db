#include "Base/Archive/ExeFile.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Crc.h"
#include "Bench/Compare.h"
#include "Bench/MixedData.h"

#include <fcntl.h>
#include <random>
#include <unistd.h>

// Benchmarks of an archive with 100,000 files. Reading a file from it is compared with reading the same bytes with
// pread into newly allocated memory, and computing their checksum. The archive is already in the system's page cache.

namespace {

constexpr u32 FILE_COUNT = 100'000;
const char* const NATIVE_PATH = "build/Bench.dat";

const std::u16string& GetArchivePath() {
    static const std::u16string path = [] {
        char16_t fullPath[OsPathMax];
        OsPathGetFull(fullPath, u"build\\Bench.dat", OsPathMax);
        return std::u16string(fullPath);
    }();
    return path;
}

// Closes the archive and waits until it is written. Before that, the file can't be opened again.
void CloseArchive(ArchiveFile* archive) {
    ExeFileRelease(archive);
    u32 error;
    LocalFile* file;
    while (!(file = ExeFileOpenLocal(GetArchivePath().c_str(), 0, &error)))
        ExeSleep(1);
    ExeFileRelease(file);
}

// Creates the archive on the first call, and deletes it when the program exits. The files have 256 bytes to 64 KiB, and
// each power of two in between is equally likely.
void MakeArchive() {
    static bool isCreated = false;
    if (std::exchange(isCreated, true))
        return;
    std::atexit([] { unlink(NATIVE_PATH); });
    unlink(NATIVE_PATH);
    u32 error;
    ArchiveFile* file = ExeFileOpenArchive(GetArchivePath().c_str(), ExeFileWrite, &error);
    if (!file)
        FATAL("The archive can't be created");
    const std::vector<u8> data = MakeMixedData("random", 1 << 20);
    std::mt19937 random(5);
    ExeFileSetAutoCommit(file, false);
    ExeFileSetIoLimit(64 << 20);
    for (u32 id = 1; id <= FILE_COUNT; ++id) {
        const u32 size = (256 << random() % 9) | random() % 256;
        ArchiveStream* stream = nullptr;
        ExeFileStreamWrite(file, id, 0, &data[random() % (data.size() - size)], size, ExeFileStoreRaw, &stream);
        ExeFileStreamRelease(&stream);
    }
    ExeFileSetIoLimit(0);
    ExeFileSetAutoCommit(file, true);
    CloseArchive(file);
}

void ArchiveOpen(benchmark::State& state) {
    MakeArchive();
    u32 error;
    for (auto _ : state) {
        ArchiveFile* file = ExeFileOpenArchive(GetArchivePath().c_str(), ExeFileWrite, &error);
        state.PauseTiming();
        CloseArchive(file);
        state.ResumeTiming();
    }
}
BENCHMARK(ArchiveOpen)->UseRealTime()->Unit(benchmark::kMillisecond);

void ArchiveRead(benchmark::State& state) {
    MakeArchive();
    u32 error;
    ArchiveFile* file = ExeFileOpenArchive(GetArchivePath().c_str(), 0, &error);
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(file, streams);
    std::mt19937 random(7);
    std::vector<ArchiveStreamInfo> streamsToRead(1000);
    for (ArchiveStreamInfo& stream : streamsToRead)
        stream = streams[random() % streams.Count()];

    const int fd = open(NATIVE_PATH, O_RDONLY);
    u64 ours = 0, theirs = 0;    // checksums of sizes and last bytes; adding up all bytes would take too long
    BenchCompare(
        state,
        [&] {
            for (const ArchiveStreamInfo& stream : streamsToRead) {
                ArchiveStream* openStream = nullptr;
                u32 length;
                ExeFileStreamOpen(file, stream.smallestId, 0, ExeFileLoad, &openStream);
                void* data = ExeFileStreamGetData(openStream, &length);
                ours += length + static_cast<u8*>(data)[length - 1];
                ExeFileDataRelease(data);
                ExeFileStreamRelease(&openStream);
            }
        },
        [&] {
            for (const ArchiveStreamInfo& stream : streamsToRead) {
                const auto data = std::make_unique_for_overwrite<u8[]>(stream.size);
                const ssize_t length = pread(fd, data.get(), stream.size, off_t(stream.offset));
                theirs += u64(length) + data[size_t(length) - 1];
                benchmark::DoNotOptimize(Crc32(0, data.get(), size_t(length)));    // the archive checks this, too
            }
        });
    if (ours != theirs)
        state.SkipWithError("the two have read different bytes");
    close(fd);
    ExeFileRelease(file);
}
BENCHMARK(ArchiveRead)->UseManualTime();

}  // namespace
