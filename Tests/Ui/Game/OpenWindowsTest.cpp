#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ClientTell.h"
#include "Game/Const/ConstAttrib.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/Game/GmViewEvent.h"

// A window that was open all the time shows the same as one that is opened now.

namespace {

class OpenWindows : public InWorld {
protected:
    // The texts and pictures of a window, by their places.
    std::string Shows(u32 window) {
        Pass(1000);                                 // texts come from another thread, and new things draw the eye
        const FrameGeometry at = Ask([=] {
            return GmViewGetWindow(window) ? FrameGetGeometry(GmViewGetWindow(window)) : FrameGeometry();
        });
        std::vector<std::string> lines = DrawnLines();
        std::ranges::sort(lines);                   // what was made last is drawn last
        std::string shown;
        for (const std::string& line : lines) {
            FrameRect rect = {};
            std::sscanf(line.c_str(), "%f %f %f %f", &rect.left, &rect.bottom, &rect.right, &rect.top);
            if (rect.left >= at.position.x && rect.right <= at.position.x + at.size.width &&
                rect.bottom >= at.position.y && rect.top <= at.position.y + at.size.height)
                shown += line + "\n";
        }
        return shown;
    }
};

}  // namespace

TEST_F(OpenWindows, HearOfAllThatChangesThem) {
    constexpr u32 otherPet = 80, rank = 1, copies = 3, skill = 3201, levelWithoutHall = 1;
    const auto opensPet = [] { ClientTell(UI_MSG_PET_COMMANDER_OPEN, PET); };
    const auto opensHero = [] { ClientTell(UI_MSG_HERO_COMMANDER_OPEN, 1); };
    struct {
        const char* what;
        u32 window;
        std::function<void()> opens;
        std::function<void(ServerLink&)> changes;
    } cases[] = {
        {"an attribute of another profession", GM_WINDOW_DECK_BUILDER, {},
         [&](ServerLink& link) { link.Send(60, SERVER_OWN_AGENT, 0, rank, rank); }},
        {"copies of a skill", GM_WINDOW_DECK_BUILDER, {}, [&](ServerLink& link) { link.Send(222, skill, copies); }},
        {"the hall is gone", GM_WINDOW_GUILD, {},
         [&](ServerLink& link) { link.Send(297, SERVER_GUILD, levelWithoutHall); }},
        {"another pet before it", GM_WINDOW_PET_COMMANDER, opensPet,
         [&](ServerLink& link) { link.Send(179, otherPet, SERVER_OWN_AGENT, u"\x108\x107Pop\x1", 0, 0, 0); }},
        {"a party without the hero", GM_WINDOW_HERO_COMMANDER, opensHero,
         [&](ServerLink& link) { link.Send(467, SERVER_PARTY); }},
    };
    EntersWorld();
    AtGameServer(SendFollowers);
    for (const auto& [what, window, opens, changes] : cases) {
        const auto open = [&] {
            net.Do([&] { opens ? opens() : void(GmViewOpenWindow(window)); });
        };
        open();
        const std::string before = Shows(window);
        AtGameServer(changes);
        const std::string after = Shows(window);
        EXPECT_NE(after, before) << what;
        net.Do([=] { GmViewCloseWindow(window); });
        open();
        EXPECT_EQ(after, Shows(window)) << what;
        net.Do([=] { GmViewCloseWindow(window); });
    }
}
