#include "Ui/UiScreen.h"
#include "Base/Platform/Param.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"

#include <filesystem>

namespace {

std::string Next() {
    char16_t path[260];
    if (!UiScreenMakePath(path))
        return "none";
    const std::string file = std::filesystem::path(path).string();
    return file.substr(file.find_last_of('\\') + 1);
}

}  // namespace

TEST(UiScreen, EachPictureGetsTheNextNumber) {
    TestFolder folder;
    EXPECT_EQ(Next(), "tv001.jpg");
    std::string screens;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.native))
        if (entry.path().filename() == "Screens")
            screens = entry.path().string().substr(folder.native.size() + 1);
    ASSERT_FALSE(screens.empty());

    const auto keep = [&](const char* name) { folder.Write(screens + "/" + name, "a picture"); };
    keep("tv005.jpg");
    EXPECT_EQ(Next(), "tv006.jpg");
    keep("tv998.bmp");
    EXPECT_EQ(Next(), "tv999.jpg");
    keep("tv999.jpg");
    EXPECT_EQ(Next(), "tv001.jpg");
    for (int i = 1; i < 999; ++i)
        keep(("tv" + std::to_string(1000 + i).substr(1) + ".jpg").c_str());
    EXPECT_EQ(Next(), "none");
}

TEST(UiScreen, TheChatNamesTheFileThatWasWritten) {
    Player player;
    player.EnterWorld();
    for (const char* extension : {"jpg", "bmp"}) {
        player.net.Do([=] { ParamSetFlag(ParamBmp, extension[0] == 'b'); });
        player.PressKey(EvtKeyPrintScreen);
        EXPECT_TRUE(player.WaitForText(std::string(".") + extension)) << GetDrawing();
    }
    player.net.Do([] { ParamSetFlag(ParamBmp, false); });
}

TEST(UiScreen, ThePlayerKeepsPicturesWithAndWithoutTheInterface) {
    ParamParse(u"-bmp");
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    Stage& window = player.net.Window();
    const std::vector<u32> seen = StageSaveScreenshot(window, "Screen");
    // Pixels that look as before, where the frame of the login stands.
    const auto countInterface = [&](const std::string& name) {
        constexpr u32 width = 1024, height = 768, header = 56;
        std::ifstream file(std::getenv("XDG_DATA_HOME") + ("/Screens/" + name), std::ios::binary);
        const std::string kept{std::istreambuf_iterator<char>(file), {}};
        EXPECT_FALSE(kept.empty()) << name;
        u32 count = 0;
        for (u32 y = 200; y < 600; ++y) {
            for (u32 x = 550; x < 900; ++x) {
                const size_t at = header + ((height - 1 - y) * width + x) * 3;
                const u32 colour = seen[y * width + x];
                count += at + 2 < kept.size() && std::abs(u8(kept[at + 1]) - s32(colour >> 8 & 255)) < 8;
            }
        }
        return count;
    };
    window.Key(EvtKeyPrintScreen);
    StageSaveNextFrame(window, "Screen");
    EXPECT_GT(countInterface("tv001.bmp"), 350u * 400 * 9 / 10);
    window.KeyDown(EvtKeyShift);
    window.Key(EvtKeyPrintScreen);
    StageSaveNextFrame(window, "Screen");
    EXPECT_LT(countInterface("tv002.bmp"), 350u * 400 / 2);
    ParamParse(u"");
}
