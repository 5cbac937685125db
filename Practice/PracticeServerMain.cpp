// Runs the practice servers until the process is ended:
//
//   PracticeServer [PORT [ARCHIVE [CONTENT [KILOBYTES [MS]]]]]
//
//   PORT        0 uses any free port
//   ARCHIVE     the client's archive, into which the port is written; the accounts are stored next to it
//   CONTENT     the archive with the files that the file server sends to clients that lack them
//   KILOBYTES   limits what the file server sends per second
//   MS          delays the answers of all servers by so many milliseconds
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
static bool StorePort(const char* archivePath, u16 port) {
    const std::u16string path = FullPath(archivePath);
    if (const HandlePtr<HArchive> archive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite)); archive) {
        FileSetDefaultArchive(archive.get());
        FcStoreClientPort(port);
    } else {
        return false;
    }
    ExeIoShutdown();                                    // waits until the file is closed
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

int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    sigset_t exitSignals;
    sigemptyset(&exitSignals);
    sigaddset(&exitSignals, SIGINT);
    sigaddset(&exitSignals, SIGTERM);
    sigprocmask(SIG_BLOCK, &exitSignals, nullptr);      // the server's thread inherits it

    ServerOptions options;
    options.port = argc > 1 ? u16(std::atoi(argv[1])) : FcDefaultPort;
    if (argc > 2)
        options.accounts = std::filesystem::path(argv[2]).replace_extension("accounts");
    options.log = [](const std::string& line) {
        std::printf("%s\n", line.c_str());
        std::fflush(stdout);
    };
    if (argc > 3) {
        options.files = ContentReadFiles(FullPath(argv[3]).c_str());
        if (options.files.empty()) {
            std::fprintf(stderr, "Cannot read the practice content in %s\n", argv[3]);
            return 1;
        }
        options.news = ContentReadNews(FullPath(argv[3]).c_str());
        options.maps = ContentReadMaps(FullPath(argv[3]).c_str());
        options.listVersion = ServerFileVersion(ServerFileList(options.files));
        options.kilobytesPerSecond = argc > 4 ? u32(std::atoi(argv[4])) : 0;
        options.lagMs = argc > 5 ? u32(std::atoi(argv[5])) : 0;
    }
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
    if (argc > 2 && !StorePort(argv[2], server.Port())) {
        if (access(argv[2], W_OK) == 0)
            std::fprintf(stderr, "The game is running already: its archive %s is in use\n", argv[2]);
        else
            std::fprintf(stderr, "Cannot write to %s\n", argv[2]);
        return 1;
    }
    std::printf("listening on port %u\n", unsigned(server.Port()));
    std::fflush(stdout);
    int signal;
    sigwait(&exitSignals, &signal);
    // At the end of a desktop session, the clients end at the same time and still send their last settings. Wait up to
    // 5 seconds for that. A second signal ends the servers immediately.
    constexpr timespec step = {0, 10'000'000};
    for (u32 steps = 500; steps && HasClients(server) && sigtimedwait(&exitSignals, nullptr, &step) < 0; --steps) {
    }
}
