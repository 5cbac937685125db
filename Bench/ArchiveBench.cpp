#include "Base/Archive/ExeFile.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Crc.h"
#include "Bench/Compare.h"
#include "Bench/MixedData.h"

#include <fcntl.h>
#include <random>
#include <unistd.h>

// An archive of 100,000 files. Reading one is measured beside a pread of the same bytes into memory of their own, and
// their checksum; the system has both in memory.

namespace {

constexpr u32 FILES = 100'000;
const char* const NATIVE = "build/Bench.dat";

const std::u16string& Path() {
    static const std::u16string path = [] {
        char16_t full[OsPathMax];
        OsPathGetFull(full, u"build\\Bench.dat", OsPathMax);
        return std::u16string(full);
    }();
    return path;
}

// Waits until nothing is left to be written.
void Close(ArchiveFile* file) {
    ExeFileRelease(file);
    u32 error;
    LocalFile* closed;
    while (!(closed = ExeFileOpenLocal(Path().c_str(), 0, &error)))
        ExeSleep(1);
    ExeFileRelease(closed);
}

// Of 256 bytes to 64 KiB, as many small ones as large ones. It goes with the program.
void MakeArchive() {
    static bool made = false;
    if (std::exchange(made, true))
        return;
    std::atexit([] { unlink(NATIVE); });
    unlink(NATIVE);
    u32 error;
    ArchiveFile* file = ExeFileOpenArchive(Path().c_str(), ExeFileWrite, &error);
    if (!file)
        FATAL("The archive cannot be made");
    const std::vector<u8> data = MakeMixedData("random", 1 << 20);
    std::mt19937 random(5);
    ExeFileSetAutoCommit(file, false);
    ExeFileSetIoLimit(64 << 20);
    for (u32 id = 1; id <= FILES; ++id) {
        const u32 size = 256 << random() % 9 | random() % 256;
        ArchiveStream* held = nullptr;
        ExeFileStreamWrite(file, id, 0, &data[random() % (data.size() - size)], size, ExeFileStoreRaw, &held);
        ExeFileStreamRelease(&held);
    }
    ExeFileSetIoLimit(0);
    ExeFileSetAutoCommit(file, true);
    Close(file);
}

void ArchiveOpens(benchmark::State& state) {
    MakeArchive();
    u32 error;
    for (auto _ : state) {
        ArchiveFile* file = ExeFileOpenArchive(Path().c_str(), ExeFileWrite, &error);
        state.PauseTiming();
        Close(file);
        state.ResumeTiming();
    }
}
BENCHMARK(ArchiveOpens)->UseRealTime()->Unit(benchmark::kMillisecond);

void ArchiveReads(benchmark::State& state) {
    MakeArchive();
    u32 error;
    ArchiveFile* file = ExeFileOpenArchive(Path().c_str(), 0, &error);
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(file, streams);
    std::mt19937 random(7);
    std::vector<ArchiveStreamInfo> wanted(1000);
    for (ArchiveStreamInfo& stream : wanted)
        stream = streams[random() % streams.Count()];

    const int fd = open(NATIVE, O_RDONLY);
    u64 ours = 0, theirs = 0;               // a sum over all bytes would hide the reading
    BenchCompare(
        state,
        [&] {
            for (const ArchiveStreamInfo& stream : wanted) {
                ArchiveStream* held = nullptr;
                u32 length;
                ExeFileStreamOpen(file, stream.smallestId, 0, ExeFileLoad, &held);
                void* data = ExeFileStreamGetData(held, &length);
                ours += length + static_cast<u8*>(data)[length - 1];
                ExeFileDataRelease(data);
                ExeFileStreamRelease(&held);
            }
        },
        [&] {
            for (const ArchiveStreamInfo& stream : wanted) {
                const auto plain = std::make_unique_for_overwrite<u8[]>(stream.size);
                const ssize_t length = pread(fd, plain.get(), stream.size, off_t(stream.offset));
                theirs += u64(length) + plain[size_t(length) - 1];
                benchmark::DoNotOptimize(Crc32(0, plain.get(), size_t(length)));
            }
        });
    if (ours != theirs)
        state.SkipWithError("the two read different bytes");
    close(fd);
    ExeFileRelease(file);
}
BENCHMARK(ArchiveReads)->UseManualTime();

}  // namespace
