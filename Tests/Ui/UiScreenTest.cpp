/*
 * Checks how screenshots get their names, that the chat reports them, and what they contain. The
 * first test only creates files and asks for the next name, while the others press the print key
 * in a running client. The `-bmp` option outlives a player, so tests that set it also reset it.
 */
#include "Ui/UiScreen.h"
#include "Base/Platform/Param.h"
#include "Game/Client/CommCli.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"

#include <filesystem>

namespace {

std::string GetNextName() {
    char16_t path[260];
    if (!UiScreenMakePath(path))
        return "none";
    const std::string file = std::filesystem::path(path).string();
    // Keeps what follows the last backslash, or the whole path if there is none.
    return file.substr(file.find_last_of('\\') + 1);
}

}  // namespace

TEST(UiScreen, ScreenshotsAreNumberedConsecutively) {
    TestFolder folder;
    EXPECT_EQ(GetNextName(), "tv001.jpg");
    std::string screenshotFolder;
    // Finds the folder by its name, as the first call has created it somewhere below the test
    // folder.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.native))
        if (entry.path().filename() == "Screens")
            screenshotFolder = entry.path().string().substr(folder.native.size() + 1);
    ASSERT_FALSE(screenshotFolder.empty());

    const auto createFile = [&](const char* name) { folder.Write(screenshotFolder + "/" + name, "a picture"); };
    createFile("tv005.jpg");
    EXPECT_EQ(GetNextName(), "tv006.jpg");
    // Numbering continues after the highest number, whatever the extension. Once 999 is taken, it
    // goes back to the lowest free number.
    createFile("tv998.bmp");
    EXPECT_EQ(GetNextName(), "tv999.jpg");
    createFile("tv999.jpg");
    EXPECT_EQ(GetNextName(), "tv001.jpg");
    // Fills the gaps. Adding 1000 and dropping the first digit pads the number: 7 becomes 1007 and
    // then "007".
    for (int i = 1; i < 999; ++i)
        createFile(("tv" + std::to_string(1000 + i).substr(1) + ".jpg").c_str());
    EXPECT_EQ(GetNextName(), "none");
}

TEST(UiScreen, ChatNamesSavedFile) {
    Player player;
    player.EnterWorld();
    // The chat can break a long path anywhere, so read its log instead of what is drawn.
    const auto isInChat = [&](const std::string& text) {
        for (u32 cursor = 0; const ChatLogLine* line = ChatLogNext(cursor);)
            if (player.DecodeText(line->text.c_str()).ends_with(text))
                return true;
        return false;
    };
    for (const char* file : {"tv001.jpg", "tv002.bmp"}) {
        player.net.Do([=] { ParamSetFlag(ParamBmp, std::string_view(file).ends_with("bmp")); });
        player.PressKey(EvtKeyPrintScreen);
        EXPECT_TRUE(player.WaitUntil([&] { return isInChat(std::string("/Screens/") + file); })) << file;
    }
    player.net.Do([] { ParamSetFlag(ParamBmp, false); });
}

TEST(UiScreen, SavesScreenshotsWithAndWithoutInterface) {
    // Has to precede the player, who starts with this option.
    ParamParse(u"-bmp");
    Player player;
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    Stage& window = player.net.Window();
    const std::vector<u32> expected = StageSaveScreenshot(window, "Screen");
    // Returns how many pixels in the area of the login window are the same as in `expected`.
    const auto countMatchingPixels = [&](const std::string& name) {
        constexpr u32 width = 1024, height = 768, headerSize = 56;
        std::ifstream file(std::getenv("XDG_DATA_HOME") + ("/Screens/" + name), std::ios::binary);
        const std::string bytes{std::istreambuf_iterator<char>(file), {}};
        EXPECT_FALSE(bytes.empty()) << name;
        u32 count = 0;
        for (u32 y = 200; y < 600; ++y) {
            for (u32 x = 550; x < 900; ++x) {
                // Rows of a BMP run from bottom to top. A row has 1024 * 3 bytes, a multiple of
                // four, so there is no padding.
                const size_t position = headerSize + ((height - 1 - y) * width + x) * 3;
                const u32 color = expected[y * width + x];
                // Compares only the green byte and tolerates small differences.
                count += position + 2 < bytes.size() && std::abs(u8(bytes[position + 1]) - s32(color >> 8 & 255)) < 8;
            }
        }
        return count;
    };
    window.Key(EvtKeyPrintScreen);
    StageSaveNextFrame(window, "Screen");
    // The area has 140,000 pixels, of which at least 90% must match. With Shift the window is left
    // out, so fewer than half may.
    EXPECT_GT(countMatchingPixels("tv001.bmp"), 350u * 400 * 9 / 10);
    window.KeyDown(EvtKeyShift);
    window.Key(EvtKeyPrintScreen);
    StageSaveNextFrame(window, "Screen");
    EXPECT_LT(countMatchingPixels("tv002.bmp"), 350u * 400 / 2);
    ParamParse(u"");
}
