#include "Ui/UiScreen.h"
#include "Base/Platform/Param.h"
#include "Tests/Host/TestFolder.h"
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
    player.EntersWorld();
    for (const char* extension : {"jpg", "bmp"}) {
        player.net.Do([=] { ParamSetFlag(ParamBmp, extension[0] == 'b'); });
        player.Presses(EvtKeyPrintScreen);
        EXPECT_TRUE(player.Sees(std::string(".") + extension)) << Drawn();
    }
    player.net.Do([] { ParamSetFlag(ParamBmp, false); });
}
