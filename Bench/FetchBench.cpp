/*
 * Serves 500 files of random bytes from a test server and fetches them through the engine's
 * download client into a prepared archive. The first file is fetched before the counters are read,
 * and the other 499 are measured one at a time. Both counters belong to the whole process, so they
 * include the work of all its threads.
 */
#include "Base/Archive/DnBloat.h"
#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcRequest.h"
#include "Base/rtl/File.h"
#include "Host/HostThread.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Practice/TestFileServer.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <ctime>
#include <fstream>
#include <random>
#include <thread>

// Downloads files one after another, at the pace of a connection with 2 MB per second, into an archive that already has
// many files. Measures the bytes written to disk for each downloaded byte, and the processor time for each file,
// including the server's.

namespace {

// 20,000 bytes every 10 ms make 2 MB per second.
constexpr u32 FILE_COUNT = 500, FILE_SIZE = 20'000, INTERVAL_MS = 10;
// The existing files start far above the downloaded ones, 20,001 to 20,500, so no number is used
// twice.
constexpr u32 FIRST_FILE = 20'001, FIRST_VERSION = 200'001, FIRST_EXISTING_FILE = 300'000;

u64 ReadWrittenBytes() {
    std::ifstream io("/proc/self/io");
    std::string name;
    // Each line is a name and a number. Linux counts under `wchar` the bytes passed to write
    // calls, even if they are still in its cache.
    for (u64 value; io >> name >> value;)
        if (name == "wchar:")
            return value;
    return 0;
}

f64 GetProcessorMs() {
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return f64(time.tv_sec) * 1e3 + f64(time.tv_nsec) * 1e-6;
}

void AddSmallFiles(HArchive archive, u32 count) {
    // Flushing is off only during the preparation; the measured downloads run with it on.
    FileArchiveSetAutoFlush(archive, false);
    for (u32 i = 0; i < count; ++i) {
        const HandlePtr<HFile> file(FileOpenInArchive(archive, FIRST_EXISTING_FILE + i, 0, ExeFileWrite));
        FileWrite(file.get(), "text", 4);
    }
    FileArchiveSetAutoFlush(archive, true);
}

bool DownloadFile(u32 file) {
    const u32 request = FcRequestFiles({&file, 1}, 2);
    // Polls about once per millisecond and gives up after 10,000 attempts.
    for (u32 ms = 0; ms < 10'000; ++ms, HostSleep(1))
        if (FcGetRequestState(request) == FcState::Done)
            return true;
    return false;
}

void FileDownload(benchmark::State& state) {
    std::vector<ServerFile> files;
    // The fixed seed gives the same contents in each run, and random bytes hardly compress.
    std::mt19937 random(3);
    for (u32 i = 0; i < FILE_COUNT; ++i) {
        std::vector<u8> bytes(FILE_SIZE);
        std::ranges::generate(bytes, [&] { return u8(random()); });
        files.push_back({FIRST_FILE + i, FIRST_VERSION + i, std::move(bytes)});
    }
    ServerOptions options;
    options.files = std::move(files);
    options.listVersion = TestFileServer::NEW_LIST;
    const TestFileServer server(std::move(options));
    const TestFolder folder;
    HArchive archive = FileOpenArchive(folder.Path(u"Tv.dat").c_str(), ExeFileLoad | ExeFileWrite);
    AddSmallFiles(archive, u32(state.range(0)));
    FileSetDefaultArchive(archive);
    FcStoreClientPort(server.Port());
    FcInit(archive, false);
    FcSetMode({.lowestPriority = 1});
    if (!DownloadFile(FIRST_FILE))                // also downloads the list of all files
        state.SkipWithError("the first file wasn't downloaded");
    const u64 initialWrittenBytes = ReadWrittenBytes();
    const f64 initialProcessorMs = GetProcessorMs();
    for (auto _ : state)    // runs only once
        for (u32 i = 1; i < FILE_COUNT; ++i) {
            // Taken before the download, so that its duration counts towards the interval. A late
            // download isn't followed by a wait.
            const auto nextTime = std::chrono::steady_clock::now() + std::chrono::milliseconds(INTERVAL_MS);
            DownloadFile(FIRST_FILE + i);
            std::this_thread::sleep_until(nextTime);
        }
    // The client and the archive are closed before the counters are read, so writes made while
    // closing are included.
    FcShutdown();
    HandleClose(archive);
    state.counters["ms"] = (GetProcessorMs() - initialProcessorMs) / (FILE_COUNT - 1);
    state.counters["bytes written per byte"] =
        f64(ReadWrittenBytes() - initialWrittenBytes) / f64((FILE_COUNT - 1) * FILE_SIZE);
}
// One iteration only, because a second one would ask for files that the archive already has.
BENCHMARK(FileDownload)->Arg(4'000)->Arg(64'000)->Iterations(1);

}  // namespace
