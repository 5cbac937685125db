#include "Ui/Alert.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/OsWindow.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

namespace {

// Presses a key while the alert is open. If that doesn't close the alert, quits the message loop, which closes all
// windows.
struct KeyPresser : COsWindow {
    explicit KeyPresser(u32 key) : COsWindow(u"KeyPresser", 4, 4, true), key(key) {}
    void Idle() override {
        if (++idleCount == 1)
            for (const bool isDown : {true, false})
                HostTestKey(OsWindowGetCurrent(), key, isDown);
        if (idleCount == 9)
            HostMessageQuit();
    }
    const u32 key;
    u32 idleCount = 0;
};

}  // namespace

TEST(Alert, EnterAndSpaceConfirmWithoutOpeningWebPage) {
    WindowRecorder recorder("dummy");
    recorder.Read();                                // discards the messages of earlier tests
    unsetenv("HOST_BATCH");
    OsUrlSetLanguage(0);
    setenv("PATH", "", 1);                          // so that no browser is found
    struct { u32 key; bool answer; } cases[] = {{13, true}, {' ', true}, {'X', false}};
    for (const auto& [key, answer] : cases) {
        KeyPresser keyPresser(key);
        EXPECT_EQ(AlertAsk("It may not work.", "Go on?", 1), answer) << key;
    }
}
