#include "Tests/Ui/Player.h"
#include "Base/Platform/Pr.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstText.h"
#include "Host/HostThread.h"
#include "Ui/UiApi.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiGame.h"
#include "Ui/UiOptions.h"
#include "Ui/UiRoot.h"

#include <sstream>

Player::Player(u16 otherPort) : net({.otherPort = otherPort, .hasScreens = true}) {
    net.Do([] {
        PrLoad();
        PrSetString(PrStringEmail, u"");             // an earlier test's
        TextSetLoadCallback([](u32) {}, ConstTextStringsPerFile);
        const auto files = ConstTextGetLanguageFiles(TextEnglish);
        TextSetLanguageFiles(TextEnglish, u32(files.size()), files.data());
        FrameLoadForms(FileIdToName(UI_FILE_FORMS));
        HFrame root = FrameCreate(0, FRAME_STYLE_FILL, 0, FrameDefaultProc, {}, u"Root");
        FrameSetPriority(FrameCreate(root, FRAME_STYLE_FILL, UI_ROOT_GAME, UiGameProc, {}, u"Game"), -1);
        FrameAddProc(root, UiOptionsProc);
    });
}

bool Player::Sees(const std::string& text) {
    return net.Until([&] {
        net.Do([] { TextTick(1); });
        return Draws(text);
    });
}

void Player::Clicks(const std::string& text) {
    EXPECT_TRUE(Sees(text)) << text << " is not in\n" << Drawn();
    f32 x = 0, y = 0;
    for (const std::string& line : DrawnLines()) {
        f32 left, bottom, right, top;
        if (line.find(text) != line.npos && std::istringstream(line) >> left >> bottom >> right >> top) {
            x = (left + right) / 2;
            y = (bottom + top) / 2;
        }
    }
    net.Window().Click(x, y);
}

void Player::Types(std::u16string_view text) {
    for (char16_t c : text) {
        net.Window().KeyDown(EvtKeyA);
        net.Window().Type(c);
        net.Window().KeyUp(EvtKeyA);
    }
    net.Window().Run();
}

void Player::Presses(u32 key) {
    net.Window().Key(key);
    net.Window().Run();
}

u32 Player::Screen() {
    u32 screen = 0;
    net.Do([&] { screen = UiApiGetScreenKind(); });
    return screen;
}

std::string Player::Reads(const char16_t* coded) {
    std::string text = "?";
    TextDecodeAsync(
        coded, [](void* out, const char16_t* shown) { *static_cast<std::string*>(out) = StrToUtf8(shown); }, &text);
    for (u32 i = 0; i < 5000 && text == "?"; ++i) {
        HostSleep(1);
        TextTick(1);
    }
    return text;
}
