#include "Ui/Alert.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/OsWindow.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

namespace {

// Presses a key in the window that was there first; whoever isn't content with that finds all windows closed.
struct Hand : COsWindow {
    explicit Hand(u32 key) : COsWindow(u"Hand", 4, 4, true), key(key) {}
    void Idle() override {
        if (++idles == 1)
            for (const bool isDown : {true, false})
                HostTestKey(OsWindowGetCurrent(), key, isDown);
        if (idles == 9)
            HostMessageQuit();
    }
    const u32 key;
    u32 idles = 0;
};

}  // namespace

TEST(Alert, EnterAnswersAndOpensNoPage) {
    WindowRecorder recorder("dummy");
    recorder.Read();                                // what earlier tests have left
    unsetenv("HOST_BATCH");
    OsUrlSetLanguage(0);
    setenv("PATH", "", 1);                          // no browser
    struct { u32 key; bool answer; } cases[] = {{13, true}, {' ', true}, {'X', false}};
    for (const auto& [key, answer] : cases) {
        Hand hand(key);
        EXPECT_EQ(AlertAsk("It may not work.", "Go on?", 1), answer) << key;
    }
}
