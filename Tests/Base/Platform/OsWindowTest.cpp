#include "Base/Platform/OsWindow.h"
#include "Tests/Host/WindowRecorder.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

namespace {

// Draws its text below itself, line by line, and notes what it is told.
struct Page : COsWindow {
    Page(const char16_t* text, u32 flags, u32 width = 200)
        : COsWindow(u"Page", 301, 99, true), text(text), flags(flags), width(s32(width)) {
        font = CreateFont(16, false, false);
    }
    void Paint(u8* pixels, u32 stride, f64) override {
        this->stride = stride;
        starts.clear();
        s32 y = 4;
        for (const char16_t* at = text; *at && starts.size() < 9; y += s32(GetFontHeight(font))) {
            starts.push_back(at - text);
            at = DrawText({font, 0x102030, {10, y, 10 + width, y + 20}, flags, at});
        }
    }
    void Input(const OsInputRecord& record) override {
        if (record.type == OsInputKeyDown && record.value == 'Q')
            Close();
        types.push_back(record.type);
    }
    void Idle() override { ++idles; }

    const char16_t* text;
    u32 flags, font = 0, stride = 0, idles = 0;
    s32 width;
    std::vector<std::ptrdiff_t> starts;
    std::vector<u32> types;
};

using testing::Contains;
using testing::ElementsAre;

}  // namespace

TEST(OsWindow, LivesUntilItIsClosed) {
    WindowRecorder recorder("dummy");
    EXPECT_FALSE(OsWindowPumpMessage(true));
    Page page(u"One line", 0);
    HostWindow* window = OsWindowGetCurrent();
    ASSERT_TRUE(page.IsOpen());
    while (!page.idles)
        ASSERT_TRUE(OsWindowPumpMessage(false));
    EXPECT_EQ(page.stride, 304u) << "painted, and rounded up";
    HostTestImage picture = HostTestPixels(window);
    SaveImage("OsWindow", picture.width, picture.height, picture.pixels.data());
    EXPECT_EQ(picture.height, 100u);
    EXPECT_EQ(picture.pixels[0], 0xFFD4D0C8u);
    EXPECT_THAT(picture.pixels, Contains(0xFF102030u));

    HostTestButton(window, 5, 5, 0, true);
    HostTestKey(window, 'Q', true);
    while (OsWindowPumpMessage(true)) {}
    EXPECT_THAT(page.types, Contains(u32(OsInputButtonDown)));
    EXPECT_FALSE(page.IsOpen());
    EXPECT_EQ(OsWindowGetCurrent(), nullptr);

    Page next(u"", 0);
    HostMessageQuit();
    while (OsWindowPumpMessage(true)) {}
    EXPECT_FALSE(next.IsOpen()) << "the program ends";
}

TEST(OsWindow, LinesEndBetweenWords) {
    WindowRecorder recorder("dummy");
    struct { const char16_t* text; u32 flags, width; std::vector<std::ptrdiff_t> starts; } cases[] = {
        {u"several words  here\nand there", OsTextFit, 110, {0, 15, 20}}, {u"several words here", 0, 10, {0}},
        {u"here\n\nthere", OsTextFit, 200, {0, 5, 6}}, {u"ab", OsTextFit, 1, {0, 1}}, {u"unbreakable", OsTextFit, 1000, {0}}};
    for (const auto& c : cases) {
        Page page(c.text, c.flags, c.width);
        page.BeginDraw();
        EXPECT_EQ(page.starts, c.starts) << HostTextToUtf8(c.text);
        EXPECT_EQ(page.DrawText({page.font, 0, {0, 0, 50, 50}, 0, c.text}), c.text) << "not now";
    }
}

// The language is read once, so it needs a process of its own.
TEST(OsWindowDeathTest, JapaneseLinesEndAnywhere) {
    auto draw = [] {
        setenv("LC_ALL", "ja_JP", 1);
        WindowRecorder recorder("dummy");
        Page page(u"several words", OsTextFit, 70);
        page.BeginDraw();
        return page.starts.size() == 2 && page.starts[1] > 8 && page.GetCjkFontClass(page.font) == 2;
    };
    EXPECT_EXIT(std::exit(draw() ? 0 : 1), testing::ExitedWithCode(0), "");
}
