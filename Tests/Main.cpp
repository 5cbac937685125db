#include "Host/HostMain.h"

#include <gtest/gtest.h>

int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    // A forked copy of a process with threads can hang in a lock that one of them held.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    return RUN_ALL_TESTS();
}
