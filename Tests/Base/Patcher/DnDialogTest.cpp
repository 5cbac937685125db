/*
 * Drives dialogs directly, by calling their drawing and input methods, and looks at the resulting
 * pixels, focus and activated controls. TestDialog stands between the tests and DnDialog: it keeps
 * a copy of each painted image and a list of activated IDs. One test instead calls the choice
 * dialog with HOST_BATCH set, where the result has to come without a player.
 */
#include "Base/Patcher/DnDialog.h"
#include "Engine/Frame/EvtOs.h"
#include "Tests/SaveImage.h"

#include <gtest/gtest.h>

namespace {

// Records which controls were activated, and the newest image.
class TestDialog : public DnDialog {
public:
    TestDialog() : DnDialog(u"Test", 128, 64) {}
    void Activate(u32 id) override { activated.push_back(id); }
    void Paint(u8* pixels, u32 width, f64 scale) override {
        DnDialog::Paint(pixels, width, scale);
        image.clear();
        // The bytes of a pixel are blue, green, red, so 255, 0, 0 becomes 0x0000FF. Rows follow
        // each other without padding, and the loop relies on the size given to the constructor.
        for (u32 i = 0; i < 128 * 64; ++i)
            image.push_back(u32(pixels[i * 3 + 2]) << 16 | u32(pixels[i * 3 + 1]) << 8 | pixels[i * 3]);
    }
    // Drawing comes first because the image is only filled by Paint.
    u32 GetPixel(u32 x, u32 y) {
        BeginDraw();
        return image.at(y * 128 + x);
    }
    void SendInput(u32 type, s32 x, s32 y, u32 value = 0) { Input({type, x, y, value, 0, nullptr}); }
    // The index is the position in AddControls and starts at 0, unlike the IDs in these tests,
    // which start at 1.
    u32 GetBits(u32 index) const { return m_controls[index].bits; }

    std::vector<u32> activated;
    std::vector<u32> image;
};

}  // namespace

TEST(DnDialog, BarsShowTheirValue) {
    // A fraction of 4096 is a full bar: 2048 fills 50 of 100 pixels, and 9000 is limited to 100.
    // The percent bar has 96 pixels inside its border, so 1 percent fills about one, which ends at
    // 3 when counted from the left edge.
    struct { DnControl::Kind kind; u32 value; s32 filledWidth; } cases[] = {
        {DnControl::FractionBar, 2048, 50}, {DnControl::FractionBar, 9000, 100}, {DnControl::FractionBar, 0, 0},
        {DnControl::PercentBar, 1, 3},                      // inside a border of two pixels
    };
    for (const auto& c : cases) {
        TestDialog dialog;
        dialog.AddControls({{c.kind, {0, 0, 100, 10}, {255, 0, 0}, u"", 0, 1}});
        dialog.SetValue(1, c.value);
        for (s32 x : {2, 49, 50, 97})
            EXPECT_EQ(dialog.GetPixel(u32(x), 5) == 0x0000FF, x < c.filledWidth) << c.value << " at " << x;
    }
}

TEST(DnDialog, OnlyUninstallWorksWithoutDisplay) {
    setenv("HOST_BATCH", "1", 1);
    EXPECT_EQ(DnChoiceDialog(u"C:\\Tv", true), DnChoice::Uninstall);
    EXPECT_EQ(DnChoiceDialog(u"C:\\Tv", false), DnChoice::Closed);
}

TEST(DnDialog, ButtonsRespondToMouseAndKeyboard) {
    TestDialog dialog;
    dialog.AddControls({{DnControl::Button, {0, 0, 40, 20}, DN_FACE, u"A", 0, 1},
                        {DnControl::Button, {50, 0, 90, 20}, DN_FACE, u"B", 0, 2, DN_BLACK, 0, DN_DEFAULT}});
    dialog.SendInput(OsInputButtonDown, 10, 10);
    // The button is released over B after it was pressed over A, which must activate neither.
    dialog.SendInput(OsInputButtonUp, 60, 10);
    EXPECT_TRUE(dialog.activated.empty());
    dialog.SendInput(OsInputButtonDown, 10, 10);
    dialog.SendInput(OsInputButtonUp, 10, 10);
    EXPECT_EQ(dialog.activated, std::vector<u32>{1});

    // The click has moved the focus to A, although B is the default button.
    EXPECT_TRUE(dialog.GetBits(0) & DN_FOCUSED);
    dialog.SendInput(OsInputKeyDown, 0, 0, EvtKeyRight);
    EXPECT_TRUE(dialog.GetBits(1) & DN_FOCUSED);
    dialog.SendInput(OsInputKeyDown, 0, 0, EvtKeyEnter);
    dialog.SendInput(OsInputKeyUp, 0, 0, EvtKeyEnter);
    EXPECT_EQ(dialog.activated, (std::vector<u32>{1, 2}));
}
