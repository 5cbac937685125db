#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ChCliEvent.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/GmViewInt.h"

// A window that was open while its data changed has to show the same as one that is opened afterwards.

namespace {

class OpenWindowsTest : public testing::Test, protected Player {
protected:
    static u32 GetWindowId(u32 window) { return GM_CHILD_WINDOW + window; }
    // Returns the text that is drawn within a child of the game view, with the positions of the lines.
    std::string GetTexts(u32 child) {
        AdvanceTime(1000);                          // strings load on another thread, new elements glow
        const FrameGeometry geometry = GetChild(child) ? GetGeometry(GetChild(child)) : FrameGeometry();
        std::vector<std::string> lines = GetDrawnLines();
        std::erase_if(lines, [](const std::string& line) { return line.find('"') == line.npos; });
        std::ranges::sort(lines);                   // the order of drawing depends on the order of creation
        std::string texts;
        for (const std::string& line : lines) {
            FrameRect rect = {};
            std::sscanf(line.c_str(), "%f %f %f %f", &rect.left, &rect.bottom, &rect.right, &rect.top);
            if (rect.left >= geometry.position.x && rect.right <= geometry.position.x + geometry.size.width &&
                rect.bottom >= geometry.position.y && rect.top <= geometry.position.y + geometry.size.height)
                texts += line + "\n";
        }
        return texts;
    }
};

}  // namespace

TEST_F(OpenWindowsTest, ShowChangesWithoutReopening) {
    constexpr u32 hero = 1, otherPet = 80, rank = 1, copies = 3, skill = 3201, levelWithoutHall = 1, campaign = 1,
                  skillPoints = 77;
    const auto toggleWindow = [](u32 kind) { return [=] { GmViewToggleWindow(kind); }; };
    struct {
        const char* name;
        u32 map, child;
        std::function<void()> toggle;
        std::function<void(ServerLink&)> change;
    } cases[] = {
        {"an attribute of another profession", SERVER_TOWN, GetWindowId(GM_WINDOW_DECK_BUILDER),
         toggleWindow(GM_WINDOW_DECK_BUILDER),
         [&](ServerLink& link) { link.Send(MSG_ATTRIBUTE_RANK, SERVER_PLAYER_AGENT, 0, rank, rank); }},
        {"the first skill points", SERVER_TOWN, GetWindowId(GM_WINDOW_ATTRIBUTES), toggleWindow(GM_WINDOW_ATTRIBUTES),
         [&](ServerLink& link) {
             for (u32 points : {0u, skillPoints})
                 link.Send(MSG_COUNTERS, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 100, 0, 0, points, points);
         }},
        {"copies of a skill", SERVER_TOWN, GetWindowId(GM_WINDOW_DECK_BUILDER), toggleWindow(GM_WINDOW_DECK_BUILDER),
         [&](ServerLink& link) { link.Send(MSG_LEARNT_SKILL_COPIES, skill, copies); }},
        {"the guild hall is lost", SERVER_TOWN, GetWindowId(GM_WINDOW_GUILD), toggleWindow(GM_WINDOW_GUILD),
         [&](ServerLink& link) { link.Send(MSG_GUILD_LEVEL, SERVER_GUILD, levelWithoutHall); }},
        {"another pet comes first", SERVER_MEADOW, GetWindowId(GM_WINDOW_PET_COMMANDER),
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
        net.Do(AgentViewHideAll);                   // the agents' names would be visible through the windows
        for (const auto& [name, requiredMap, child, toggle, change] : cases) {
            if (requiredMap != map)
                continue;
            net.Do(toggle);
            const std::string before = GetTexts(child);
            RunOnServer(change);
            const std::string after = GetTexts(child);
            EXPECT_NE(after, before) << name;
            net.Do(toggle);
            AdvanceTime(1000);
            net.Do(toggle);
            EXPECT_EQ(after, GetTexts(child)) << name;
            net.Do(toggle);
        }
        net.Do(AgentViewShowAll);
    }
}
