#include "Host/HostMain.h"
#include "Tests/Host/HostTestDesktop.h"

#include <gtest/gtest.h>

#include <string_view>

// Tests run without a display. An argument can give them one: "x11" or "wayland".
int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    // A forked copy of a process with threads can hang in a lock that one of them held.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    std::optional<HostTestDesktop> desktop;
    if (argc > 1)
        desktop.emplace(std::string_view(argv[1]) == "wayland" ? HostTestSystem::Wayland : HostTestSystem::X11);
    return RUN_ALL_TESTS();
}
