// Runs the practice servers until it is ended:
//
//   PracticeServer [PORT]          0 takes any that is free
//
// Each message that comes or goes is a line of the output.

#include "Base/rtl/Types.h"
#include "Practice/Server.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>

int main(int argc, char** argv) {
    constexpr u16 usualPort = 6112;
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    sigprocmask(SIG_BLOCK, &ends, nullptr);             // the server's thread inherits it

    ServerOptions options;
    options.port = argc > 1 ? u16(std::atoi(argv[1])) : usualPort;
    options.log = [](const std::string& line) {
        std::printf("%s\n", line.c_str());
        std::fflush(stdout);
    };
    const Server server(std::move(options));
    if (!server.Port()) {
        std::fprintf(stderr, "The port is in use\n");
        return 1;
    }
    std::printf("listening on port %u\n", unsigned(server.Port()));
    std::fflush(stdout);
    int signal;
    sigwait(&ends, &signal);
}
