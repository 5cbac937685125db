#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/NotifyWindows.h"
#include "Practice/ServerCodes.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/GmViewInt.h"

// A window that was open all the time shows the same as one that is opened now.

namespace {

class OpenWindows : public WorldTest {
protected:
    // The texts of a window, by their places.
    std::string Shows(u32 child) {
        AdvanceTime(1000);                          // texts come from another thread, and new things draw the eye
        const FrameGeometry at = GetChild(child) ? GetGeometry(child) : FrameGeometry();
        std::vector<std::string> lines = GetDrawnLines();
        std::erase_if(lines, [](const std::string& line) { return line.find('"') == line.npos; });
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
    constexpr u32 hero = 1, otherPet = 80, rank = 1, copies = 3, skill = 3201, levelWithoutHall = 1, campaign = 1,
                  skillPoints = 77;
    const auto window = [](u32 kind) { return [=] { GmViewToggleWindow(kind); }; };
    struct {
        const char* what;
        u32 map, child;
        std::function<void()> toggles;
        std::function<void(ServerLink&)> changes;
    } cases[] = {
        {"an attribute of another profession", SERVER_TOWN, GetWindowId(GM_WINDOW_DECK_BUILDER),
         window(GM_WINDOW_DECK_BUILDER),
         [&](ServerLink& link) { link.Send(MSG_RANK, SERVER_PLAYER_AGENT, 0, rank, rank); }},
        {"the first skill points", SERVER_TOWN, GetWindowId(GM_WINDOW_ATTRIBUTES), window(GM_WINDOW_ATTRIBUTES),
         [&](ServerLink& link) {
             for (u32 points : {0u, skillPoints})
                 link.Send(MSG_COUNTERS, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 100, 0, 0, points, points);
         }},
        {"copies of a skill", SERVER_TOWN, GetWindowId(GM_WINDOW_DECK_BUILDER), window(GM_WINDOW_DECK_BUILDER),
         [&](ServerLink& link) { link.Send(222, skill, copies); }},
        {"the hall is gone", SERVER_TOWN, GetWindowId(GM_WINDOW_GUILD), window(GM_WINDOW_GUILD),
         [&](ServerLink& link) { link.Send(297, SERVER_GUILD, levelWithoutHall); }},
        {"another pet before it", SERVER_MEADOW, GetWindowId(GM_WINDOW_PET_COMMANDER),
         [] { NotifyWindows(UI_MSG_PET_COMMANDER_TOGGLE, PET); },
         [&](ServerLink& link) { link.Send(MSG_PET, otherPet, SERVER_PLAYER_AGENT, u"\x108\x107Pop\x1", 0, 0, 0); }},
        {"a party without the hero", SERVER_MEADOW, GetWindowId(GM_WINDOW_HERO_COMMANDER),
         [&] { NotifyWindows(UI_MSG_HERO_COMMANDER_TOGGLE, hero); },
         [&](ServerLink& link) { link.Send(MSG_PARTY, SERVER_PARTY); }},
        {"another campaign", SERVER_MEADOW, GM_CHILD_WORLD_MAP, GmViewToggleWorldMap,
         [&](ServerLink& link) { link.Send(MSG_CAMPAIGNS, campaign, campaign, 0, 0); }},
    };
    for (u32 map : {SERVER_MEADOW, SERVER_TOWN}) {
        map == SERVER_MEADOW ? EnterWorld() : TravelTo(map);
        RunOnServer(SendFollowers);
        net.Do(AgentViewHideAll);                   // their names can be seen through a window
        for (const auto& [what, where, child, toggles, changes] : cases) {
            if (where != map)
                continue;
            net.Do(toggles);
            const std::string before = Shows(child);
            RunOnServer(changes);
            const std::string after = Shows(child);
            EXPECT_NE(after, before) << what;
            net.Do(toggles);
            AdvanceTime(1000);
            net.Do(toggles);
            EXPECT_EQ(after, Shows(child)) << what;
            net.Do(toggles);
        }
        net.Do(AgentViewShowAll);
    }
}
