/*
 * Checks a window drawn in software: its painting, text layout, input and closing. Page overrides
 * the callbacks of COsWindow and records what they receive, and the tests read these records after
 * pumping messages or after BeginDraw. The window recorder is created before each page and so
 * outlives it.
 */
#include "Base/Platform/OsWindow.h"
#include "Tests/Host/WindowRecorder.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

namespace {

// Draws a text line by line, and records the input that the window receives.
struct Page : COsWindow {
    Page(const char16_t* text, u32 flags, u32 width = 200)
        : COsWindow(u"Page", 301, 99, true), text(text), flags(flags), width(s32(width)) {
        font = CreateFont(16, false, false);
    }
    void Paint(u8* pixels, u32 stride, f64) override {
        this->stride = stride;
        lineStarts.clear();
        s32 y = 4;
        // DrawText returns the start of the next line, or the terminator at the end. The limit of
        // nine lines ends the loop even if the text doesn't advance.
        for (const char16_t* line = text; *line && lineStarts.size() < 9; y += s32(GetFontHeight(font))) {
            lineStarts.push_back(line - text);
            line = DrawText({font, 0x102030, {10, y, 10 + width, y + 20}, flags, line});
        }
    }
    void Input(const OsInputRecord& record) override {
        // Closing only closes the window. The page belongs to the test, so its members can still
        // be used afterwards.
        if (record.type == OsInputKeyDown && record.value == 'Q')
            Close();
        inputTypes.push_back(record.type);
    }
    void Idle() override { ++idleCount; }

    const char16_t* text;
    u32 flags, font = 0, stride = 0, idleCount = 0;
    s32 width;
    std::vector<std::ptrdiff_t> lineStarts;
    std::vector<u32> inputTypes;
};

using testing::Contains;
using testing::ElementsAre;

}  // namespace

TEST(OsWindow, ClosesOnRequestAndWhenProgramExits) {
    WindowRecorder recorder("dummy");
    // Without an open window there is nothing to wait for, so the pump returns false.
    EXPECT_FALSE(OsWindowPumpMessage(true));
    Page page(u"One line", 0);
    HostWindow* window = OsWindowGetCurrent();
    ASSERT_TRUE(page.IsOpen());
    // The first idle call comes after the window has been painted, so the picture is complete
    // then.
    while (!page.idleCount)
        ASSERT_TRUE(OsWindowPumpMessage(false));
    // The width 301 is rounded up to 304, and the height 99 to 100.
    EXPECT_EQ(page.stride, 304u) << "the window must be painted, with its width rounded up";
    HostTestImage screenshot = HostTestPixels(window);
    SaveImage("OsWindow", screenshot.width, screenshot.height, screenshot.pixels.data());
    EXPECT_EQ(screenshot.height, 100u);
    EXPECT_EQ(screenshot.pixels[0], 0xFFD4D0C8u);
    // The text color 0x102030 has to appear somewhere with full alpha.
    EXPECT_THAT(screenshot.pixels, Contains(0xFF102030u));

    HostTestButton(window, 5, 5, 0, true);
    HostTestKey(window, 'Q', true);
    // Ends because Q closes the only window.
    while (OsWindowPumpMessage(true)) {}
    EXPECT_THAT(page.inputTypes, Contains(u32(OsInputButtonDown)));
    EXPECT_FALSE(page.IsOpen());
    EXPECT_EQ(OsWindowGetCurrent(), nullptr);

    Page otherPage(u"", 0);
    HostMessageQuit();
    while (OsWindowPumpMessage(true)) {}
    EXPECT_FALSE(otherPage.IsOpen()) << "windows must close when the program exits";
}

TEST(OsWindow, WrapsLinesBetweenWords) {
    WindowRecorder recorder("dummy");
    struct { const char16_t* text; u32 flags, width; std::vector<std::ptrdiff_t> lineStarts; } cases[] = {
        {u"several words  here\nand there", OsTextFit, 110, {0, 15, 20}}, {u"several words here", 0, 10, {0}},
        {u"here\n\nthere", OsTextFit, 200, {0, 5, 6}}, {u"ab", OsTextFit, 1, {0, 1}},
        {u"unbreakable", OsTextFit, 1000, {0}}};
    // In the first case "several words" and both spaces take 15 characters, so "here" starts at
    // 15, and "and" follows its line break at 20. Spaces at a break don't start the new line.
    // Without OsTextFit the width is ignored, and a width too small for any character still takes
    // one per line.
    for (const auto& c : cases) {
        Page page(c.text, c.flags, c.width);
        // Paints at once, so the line starts are ready without pumping messages.
        page.BeginDraw();
        EXPECT_EQ(page.lineStarts, c.lineStarts) << HostTextToUtf8(c.text);
        // Text that wasn't drawn is returned from its start.
        EXPECT_EQ(page.DrawText({page.font, 0, {0, 0, 50, 50}, 0, c.text}), c.text) << "can only draw while painting";
    }
}

// The language is only read once, so this needs a new process.
TEST(OsWindowDeathTest, WrapsJapaneseLinesInsideWords) {
    auto draw = [] {
        // Runs only in the child process of EXPECT_EXIT, so the other tests keep their language.
        setenv("LC_ALL", "ja_JP", 1);
        WindowRecorder recorder("dummy");
        Page page(u"several words", OsTextFit, 70);
        page.BeginDraw();
        // "words" starts at 8, so a second line that starts later proves a break inside the word.
        return page.lineStarts.size() == 2 && page.lineStarts[1] > 8 && page.GetCjkFontClass(page.font) == 2;
    };
    // The child can report its result only through the exit code.
    EXPECT_EXIT(std::exit(draw() ? 0 : 1), testing::ExitedWithCode(0), "");
}
