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

// Files that come one after another, as over a line of 2 MB a second, into an archive that has many already: what is
// written to the disk for each byte that came, and the processor time for each file, the server's included.

namespace {

constexpr u32 FILES = 500, FILE_SIZE = 20'000, MS_BETWEEN = 10;
constexpr u32 FIRST_FILE = 20'001, FIRST_VERSION = 200'001, FIRST_OLD = 300'000;

u64 BytesWritten() {
    std::ifstream io("/proc/self/io");
    std::string name;
    for (u64 value; io >> name >> value;)
        if (name == "wchar:")
            return value;
    return 0;
}

f64 ProcessorMs() {
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return f64(time.tv_sec) * 1e3 + f64(time.tv_nsec) * 1e-6;
}

void Fill(HArchive archive, u32 count) {
    FileArchiveSetAutoFlush(archive, false);
    for (u32 i = 0; i < count; ++i) {
        const HandlePtr<HFile> file(FileOpenInArchive(archive, FIRST_OLD + i, 0, ExeFileWrite));
        FileWrite(file.get(), "text", 4);
    }
    FileArchiveSetAutoFlush(archive, true);
}

bool Fetch(u32 file) {
    const u32 request = FcRequestFiles({&file, 1}, 2);
    for (u32 ms = 0; ms < 10'000; ++ms, HostSleep(1))
        if (FcGetRequestState(request) == FcState::Done)
            return true;
    return false;
}

void FilesArrive(benchmark::State& state) {
    std::vector<ServerFile> files;
    std::mt19937 random(3);
    for (u32 i = 0; i < FILES; ++i) {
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
    Fill(archive, u32(state.range(0)));
    FileSetDefaultArchive(archive);
    FcStoreClientPort(server.Port());
    FcInit(archive, false);
    FcSetMode({1});
    if (!Fetch(FIRST_FILE))                       // with the list of all files
        state.SkipWithError("no file came");
    const u64 written = BytesWritten();
    const f64 start = ProcessorMs();
    for (auto _ : state)
        for (u32 i = 1; i < FILES; ++i) {
            const auto next = std::chrono::steady_clock::now() + std::chrono::milliseconds(MS_BETWEEN);
            Fetch(FIRST_FILE + i);
            std::this_thread::sleep_until(next);
        }
    FcShutdown();
    HandleClose(archive);
    state.counters["ms"] = (ProcessorMs() - start) / (FILES - 1);
    state.counters["written per byte"] = f64(BytesWritten() - written) / f64((FILES - 1) * FILE_SIZE);
}
BENCHMARK(FilesArrive)->Arg(4'000)->Arg(64'000)->Iterations(1);

}  // namespace
