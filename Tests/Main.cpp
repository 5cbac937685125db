#include "Host/HostMain.h"
#include "Tests/Host/HostTestDesktop.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string_view>

// Runs the tests. They have no display unless the first argument is "x11" or "wayland".
int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    // Start a new process for each death test: a fork can deadlock on a lock that another thread held.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    std::optional<HostTestDesktop> desktop;
    if (argc > 1) {
        desktop.emplace(std::string_view(argv[1]) == "wayland" ? HostTestSystem::Wayland : HostTestSystem::X11);
    } else {
        setenv("HOST_BATCH", "1", 0);                   // no dialogs
        setenv("SDL_VIDEODRIVER", "offscreen", 0);
    }
    return RUN_ALL_TESTS();
}
