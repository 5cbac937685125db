/*
 * Checks frame text: where lines break and land, what size is measured, how encoded strings
 * arrive, and how fonts and styles are picked. The fixture makes one frame on a Stage and ends the
 * stage afterwards; calls on the frame run inside stage.Do. Laid-out lines are turned into one
 * string, so that text and positions are compared at once. Encoded strings come back later as
 * messages to ReceiverProc, which collects them in s_receivedTexts while the test keeps ticking.
 */
#include "Base/rtl/Str.h"
#include "Engine/Frame/FrText.h"
#include "Tests/Engine/Text/TextFixture.h"
#include "Tests/WaitForThreads.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

// Text layout in frames. The recorder's characters are half as wide as the font is high: 7 by 14 in the default font.

namespace {

std::string s_receivedTexts;

// Writes an arrival as its key, the text and a space, with nothing between key and text: key 2
// with "two" gives "2two ".
intptr_t ReceiverProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_TEXT)
        s_receivedTexts += std::to_string(a.Ref<FrameTextMsg>().key) + StrToUtf8(a.Ref<FrameTextMsg>().text) + " ";
    return FrameDefaultProc(msg, a, b);
}

struct FrText : testing::Test {
    FrText() {
        stage.Do([&] { frame = FrameCreate(0, 0, 0, ReceiverProc); });
    }
    ~FrText() override { stage.End(); }

    // Returns the lines with their positions, each as TEXT@X,Y|.
    std::string LayOutLines(const std::u16string& text, const FrameRect& rect, u32 flags, Vec2* pen = nullptr) {
        std::vector<FrameTextLine> lines;
        FrameTextOut out{nullptr, nullptr, &lines, pen};
        stage.Do([&] { FrameLayoutText(frame, {text.c_str(), ~0u, rect, flags, FrameOwnStyle, 0, 0, &out}); });
        std::string result;
        // Only the first line.drawn characters are copied, so spaces dropped at a break don't
        // show. The y written is the line's lower edge; y grows upwards, so later lines have
        // smaller numbers.
        for (const FrameTextLine& line : lines)
            result += StrToUtf8(std::u16string(line.text, line.drawn).c_str()) + "@" +
                      std::to_string(s32(line.rect.left)) + "," + std::to_string(s32(line.rect.bottom)) + "|";
        return result;
    }

    Stage stage;
    HFrame frame = 0;
};

}  // namespace

TEST_F(FrText, BreaksLinesWhereTheLanguageAllows) {
    // The first line's lower edge is at 100 - 14 = 86, and each further line is 16 lower. A final
    // line feed adds no empty line. Of the four spaces in "ab    cd", one is left to start the
    // second line. Even at width 0 a line takes one character, so that the layout advances.
    struct { const char* name; const char16_t* text; u32 characters; const char* lines; } cases[] = {
        {"at a space", u"abc def", 5, "abc@0,86|def@0,70|"},
        {"a word that fits exactly", u"abc def", 7, "abc def@0,86|"},
        {"line feeds", u"ab\n\ncd\n", 9, "ab@0,86|@0,70|cd@0,54|"},
        {"a line feed after a bracket", u"ab (\ncd", 9, "ab (@0,86|cd@0,70|"},
        {"a word that is too long", u"abcdefg hi", 4, "abcd@0,86|efg@0,70|hi@0,54|"},
        {"spaces at the end", u"ab    cd", 4, "ab@0,86| cd@0,70|"},
        {"between ideographs", u"\u6F22\u6F22\u6F22\u6F22", 3, "\u6F22\u6F22\u6F22@0,86|\u6F22@0,70|"},
        {"but not before a full stop", u"\u6F22\u6F22\u6F22\u3002", 3, "\u6F22\u6F22@0,86|\u6F22\u3002@0,70|"},
        {"nor after a bracket", u"\u6F22\u6F22\u300C\u6F22", 3, "\u6F22\u6F22@0,86|\u300C\u6F22@0,70|"},
        {"too narrow for one character", u"ab", 0, "a@0,86|b@0,70|"},
        {"an empty text", u"", 5, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(LayOutLines(c.text, {0, 0, f32(c.characters) * 7, 100}, 0), c.lines) << c.name;
}

TEST_F(FrText, IsAlignedAccordingToFlags) {
    // Two lines take 14 + 16 = 30 of the height of 60. On the right, "abcd" starts at 200 - 28 =
    // 172; centred, at 100 + 72 / 2 = 136. In the middle, 15 stay free below, so the lower line is
    // at 115.
    const FrameRect rect{100, 100, 200, 160};
    struct { u32 flags; const char* lines; } cases[] = {
        {0, "abcd@100,146|ef@100,130|"},
        {FRAME_TEXT_RIGHT | FRAME_TEXT_BOTTOM, "abcd@172,116|ef@186,100|"},
        {FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE, "abcd@136,131|ef@143,115|"},
        {FRAME_TEXT_SINGLE_LINE, "abcd\nef@100,146|"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(LayOutLines(u"abcd\nef", rect, c.flags), c.lines) << c.flags;
    // The third line covers -6 to 8, so 8 of its 14 are inside and it is kept. A fourth would lie
    // below the rectangle and is dropped.
    EXPECT_EQ(LayOutLines(u"a\nb\nc\nd", {0, 0, 50, 40}, 0), "a@0,26|b@0,10|c@0,-6|") << "half of the last line fits";
    EXPECT_EQ(LayOutLines(u"abcd", {100, 0, 90, 100}, 0), "a@100,86|") << "only one line if there is no width";

    // With a pen, a string continues where the previous one ended. A word that doesn't fit there begins a new line.
    Vec2 pen;
    EXPECT_EQ(LayOutLines(u"abc", rect, 0, &pen), "abc@100,146|");
    // After "abc" the pen is at 121. That leaves 79, too little for 13 * 7 = 91, so the first line
    // stays empty.
    EXPECT_EQ(LayOutLines(u"defghijklmnop", rect, 0, &pen), "@121,146|defghijklmnop@100,130|");
    // The pen is relative to the upper-left corner of the rectangle: 91 to the right and one line
    // step of 16 down.
    EXPECT_EQ(pen, (Vec2{91, -16}));
}

TEST_F(FrText, MeasuredSizeMatchesLayout) {
    stage.Do([&] {
        FrameSize size = FrameMeasureText(frame, u"abc def", ~0u, {0, 0, 35, 1000}, 0, FrameOwnStyle, 0);
        EXPECT_EQ(size, (FrameSize{21, 30}));
        EXPECT_EQ(FrameMeasureText(frame, u"", ~0u, {0, 0, 35, 1000}, 0, FrameOwnStyle, 0), (FrameSize{0, 0}));
    });
}

TEST_F(FrText, StringsArriveWithTheirRequestKey) {
    // The string file with two strings is written later.
    const TestFolder folder;
    const std::u16string file = folder.Path(u"texts");
    const char16_t* const files[] = {file.c_str()};
    s_receivedTexts.clear();
    stage.Do([&] {
        TextSetLoadCallback([](u32) {}, 2);
        TextSetLanguageFiles(TextEnglish, 1, files);
        FrameTextSetKeyed(frame, TextEncodeIdArgs(0, {{TextNum1, 1}}), 1);
        FrameTextSetKeyed(frame, TextEncodeIdArgs(0, {{TextNum1, 2}}), 1);     // replaces the previous one
        FrameTextSetKeyed(frame, TextEncodeId(1), 2);
        FrameSetTitle(frame, TextEncodeId(0));
        FrameSetTitle(frame, TextEncodeId(1));
        EXPECT_EQ(StrToUtf8(FrameGetTitle(frame)), "");
    });
    folder.Write("texts", TextFixture::Entry(u"one %num1%") + TextFixture::Entry(u"two"));
    // The expected string has 7 + 5 = 12 characters, which ends the loop. With the limit, a string
    // that doesn't arrive gives a failed comparison instead of a hang.
    for (u32 i = 0; i < 5000 && s_receivedTexts.size() < 12; ++i) {
        WaitForThreads();
        stage.Do([] { TextTick(1); });
    }
    EXPECT_EQ(s_receivedTexts, "1one 2 2two ");
    stage.Do([&] {
        EXPECT_EQ(StrToUtf8(FrameGetTitle(frame)), "two");
        EXPECT_EQ(StrToUtf8(FrameGetHotkeyText(frame)), "");
    });
}

TEST_F(FrText, FontsDependOnLanguageAndSize) {
    const char16_t* const faces[] = {u"latin", nullptr};
    constexpr FontRange ranges[] = {{33, 127}, {161, 255}};
    for (u32 id : {0, 1, 3}) {
        FontRegister(0, 0, id, 0, {14 + id, 12 + id}, 2, faces, ranges);
        FontRegister(0, 1, id, 0, {16 + id, 14 + id}, 2, faces, ranges);
        FontRegister(2, 0, id, id, {20, 18}, 2, faces, ranges);
    }
    TextStyleRegister(0, 0, 0, {240, 240, 240, 255}, u"Body");
    TextStyleRegister(2, 3, 0x40, {1, 2, 3, 255}, u"Header");
    // A missing font falls back to the next lower id: 2 gives font 1 with 12 + 1 = 13. Size 5 uses
    // the fonts of size 1, and language 1 those of language 0. Effects aren't taken over: 7 in
    // language 2 gives 0, though font 3 has 3. The scale compares heights, as in 18 / 12 = 1.5;
    // size -1 keeps the fonts and scales by 0.9.
    struct { u32 language; s32 size; u32 font; f32 height; u32 effects; f32 scale; } cases[] = {
        {0, 0, 0, 12, 0, 1},       {0, 0, 2, 13, 0, 1},       {0, 0, 9, 15, 0, 1},
        {0, 1, 0, 14, 0, 14 / 12.0f}, {0, 5, 3, 17, 0, 14 / 12.0f},
        {0, -1, 0, 12, 0, 0.9f}, {1, 0, 0, 12, 0, 1}, {2, 0, 3, 18, 3, 1.5f}, {2, 0, 7, 18, 0, 1.5f},
    };
    stage.Do([&] {
        for (const auto& c : cases) {
            f32 height;
            u32 effects;
            FontSetLanguage(c.language);
            FontSetSize(c.size);
            FontGet(c.font, nullptr, &height, &effects);
            EXPECT_EQ(height, c.height) << &c - cases;
            EXPECT_EQ(effects, c.effects) << &c - cases;
            EXPECT_FLOAT_EQ(FontGetScale(), c.scale) << &c - cases;
        }
        FontSetLanguage(0);
        FontSetSize(0);
        EXPECT_EQ(TextStyleGet(1).fontId, 0u);
        EXPECT_EQ(TextStyleGet(20).fontId, 3u);
        EXPECT_EQ(TextStyleFind(u"HEADER"), 2);
        EXPECT_EQ(TextStyleFind(u"none"), -1);
        FrameSetFont(frame, 2);
        // FrameSetFont takes a style, not a font id: style 2 leads to font 3, which is 12 + 3 = 15
        // high.
        EXPECT_EQ(FrameGetFontHeight(frame), 15);

        // Larger text makes the whole interface larger.
        f32 previousWidth = FrameGetScreenSize().width;
        FrameSetTextSize(1);
        EXPECT_FLOAT_EQ(FrameGetScreenSize().width, previousWidth * 12 / 14);
        FrameSetTextSize(0);
    });
}
