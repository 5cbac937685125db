// Runs the practice servers until it is ended:
//
//   PracticeServer [PORT [ARCHIVE [CONTENT [KILOBYTES [MS]]]]]
//
// Port 0 takes any that is free. The port is written into the archive, where the client looks for it. The accounts are
// kept beside it. What the archive lacks, the file server sends from the other one, CONTENT, at so many kilobytes a
// second. All servers answer after so many milliseconds. Each message that comes or goes is a line of the output.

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

static bool TellClient(const char* archivePath, u16 port) {
    const std::u16string path = FullPath(archivePath);
    if (const HandlePtr<HArchive> archive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite)); archive) {
        FileSetDefaultArchive(archive.get());
        FcStoreClientPort(port);
    } else {
        return false;
    }
    ExeIoShutdown();                                    // returns when the file is closed
    return true;
}

static bool HasClients(Server& server) {
    bool has = false;
    server.Do([&] { server.ForEachLink([&](ServerLink&) { has = true; }); });
    return has;
}

// Some containers have no loopback interface that is up, and some firewalls guard it.
static bool IsReached(const Server& server) {
    const sockaddr_in address = {AF_INET, server.Address().port, {server.Address().ip}, {}};
    const timeval patience = {5, 0};
    const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    setsockopt(probe, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    const bool isReached = connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(probe);
    return isReached;
}

int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    sigprocmask(SIG_BLOCK, &ends, nullptr);             // the server's thread inherits it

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
    if (!IsReached(server)) {
        std::fprintf(stderr, "Programs on this machine can't reach each other at 127.0.0.1, port %u: the loopback "
                             "interface is down, or a firewall blocks them\n", unsigned(server.Port()));
        return 1;
    }
    if (argc > 2 && !TellClient(argv[2], server.Port())) {
        if (access(argv[2], W_OK) == 0)
            std::fprintf(stderr, "The game is running already: its archive %s is in use\n", argv[2]);
        else
            std::fprintf(stderr, "Cannot write to %s\n", argv[2]);
        return 1;
    }
    std::printf("listening on port %u\n", unsigned(server.Port()));
    std::fflush(stdout);
    int signal;
    sigwait(&ends, &signal);
    // The end of a desktop session reaches the clients at the same time, and they have yet to tell their last settings.
    // A second signal ends the servers at once.
    constexpr timespec step = {0, 10'000'000};
    for (u32 steps = 500; steps && HasClients(server) && sigtimedwait(&ends, nullptr, &step) < 0; --steps) {
    }
}
