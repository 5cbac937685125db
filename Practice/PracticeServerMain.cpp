// Runs the practice servers until the process is ended:
//
//   PracticeServer [PORT [ARCHIVE [CONTENT [KILOBYTES [MS]]]]]
//
//   PORT        0 uses any free port
//   ARCHIVE     the client's archive, into which the port is written; the accounts are stored next to it
//   CONTENT     the archive with the files that the file server sends to clients that lack them
//   KILOBYTES   limits what the file server sends per second
//   MS          delays the answers of all servers by this many milliseconds
//
// Prints a line for each message that is sent or received.

#include "Base/Archive/FcPort.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/File.h"
#include "Host/HostMain.h"
#include "Practice/ContentArchive.h"
#include "Practice/ServerWorld.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

static std::u16string FullPath(const char* name) {
    std::u16string path = std::filesystem::absolute(name).lexically_normal().u16string();
    std::ranges::replace(path, u'/', u'\\');
    return path;
}

// Writes the port into the client's archive. Returns false if the archive can't be opened.
static bool WritePort(const char* archivePath, u16 port) {
    const std::u16string path = FullPath(archivePath);
    const HandlePtr<HArchive> archive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
    if (!archive)
        return false;
    FileSetDefaultArchive(archive.get());
    FcStoreClientPort(port);
    return true;
}

// Like WritePort, but also waits until the archive is closed, so that the client can open it.
static bool StorePort(const char* archivePath, u16 port) {
    if (!WritePort(archivePath, port))
        return false;
    ExeIoShutdown();
    return true;
}

static bool HasClients(Server& server) {
    bool hasClients = false;
    server.Do([&] { server.ForEachLink([&](ServerLink&) { hasClients = true; }); });
    return hasClients;
}

// Returns false if the loopback interface is down, as in some containers, or a firewall blocks it.
static bool IsReachable(const Server& server) {
    const sockaddr_in address = {AF_INET, server.Address().port, {server.Address().ip}, {}};
    const timeval timeout = {5, 0};
    const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    setsockopt(descriptor, SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
    const bool isReachable = connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(descriptor);
    return isReachable;
}

enum Argument { PORT = 1, ARCHIVE, CONTENT, KILOBYTES, MS };

// Reads the options from the arguments that are described at the top of this file. Returns false if the content can't
// be read.
static bool ParseOptions(int argc, char** argv, ServerOptions& options) {
    options.port = argc > PORT ? u16(std::atoi(argv[PORT])) : FcDefaultPort;
    if (argc > ARCHIVE)
        options.accounts = std::filesystem::path(argv[ARCHIVE]).replace_extension("accounts");
    if (argc > CONTENT) {
        const std::u16string content = FullPath(argv[CONTENT]);
        options.files = ContentReadFiles(content.c_str());
        if (options.files.empty()) {
            std::fprintf(stderr, "Cannot read the practice content in %s\n", argv[CONTENT]);
            return false;
        }
        options.news = ContentReadNews(content.c_str());
        options.maps = ContentReadMaps(content.c_str());
        options.listVersion = ServerFileVersion(ServerFileList(options.files));
    }
    if (argc > KILOBYTES)
        options.kilobytesPerSecond = u32(std::atoi(argv[KILOBYTES]));
    if (argc > MS)
        options.lagMs = u32(std::atoi(argv[MS]));
    return true;
}

static void PrintLine(const std::string& line) {
    std::printf("%s\n", line.c_str());
    std::fflush(stdout);
}

// Waits up to 5 seconds until all clients have disconnected. When a desktop session ends, they quit at the same time as
// this program, and send their last settings. A second signal ends the wait immediately.
static void WaitForClients(Server& server, const sigset_t& exitSignals) {
    constexpr timespec step = {0, 10'000'000};          // 10 milliseconds
    constexpr u32 maxSteps = 500;
    for (u32 i = 0; i < maxSteps && HasClients(server); ++i) {
        const bool hasSignal = sigtimedwait(&exitSignals, nullptr, &step) >= 0;
        if (hasSignal)
            return;
    }
}

int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    sigset_t exitSignals;
    sigemptyset(&exitSignals);
    sigaddset(&exitSignals, SIGINT);
    sigaddset(&exitSignals, SIGTERM);
    sigprocmask(SIG_BLOCK, &exitSignals, nullptr);      // the server's thread inherits it

    ServerOptions options;
    options.log = PrintLine;
    if (!ParseOptions(argc, argv, options))
        return 1;
    Server server(std::move(options));
    if (!server.Port()) {
        std::fprintf(stderr, "The port is in use\n");
        return 1;
    }
    if (!IsReachable(server)) {
        std::fprintf(stderr, "Programs on this machine can't reach each other at 127.0.0.1, port %u: the loopback "
                             "interface is down, or a firewall blocks them\n", unsigned(server.Port()));
        return 1;
    }
    const char* archive = argc > ARCHIVE ? argv[ARCHIVE] : nullptr;
    if (archive && !StorePort(archive, server.Port())) {
        if (access(archive, W_OK) == 0)
            std::fprintf(stderr, "The game is running already: its archive %s is in use\n", archive);
        else
            std::fprintf(stderr, "Cannot write to %s\n", archive);
        return 1;
    }
    PrintLine("listening on port " + std::to_string(server.Port()));
    int signal;
    sigwait(&exitSignals, &signal);
    WaitForClients(server, exitSignals);
}
