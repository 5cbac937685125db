#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndSound.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/MsCli.h"
#include "Host/HostThread.h"
#include "Practice/ServerItems.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/Followers.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/UiApi.h"
#include "Ui/UiGame.h"

#include <malloc.h>

#include <filesystem>
#include <iostream>
#include <set>

// A night in the world, shortened: what a player does for hours is done again and again, and nothing may pile up.
//
// TV_MINUTES=n goes on for that long and tells the counts after each round. `./test` ends each test after five minutes,
// so a long night runs by itself:
//     HOST_BATCH=1 SDL_VIDEODRIVER=offscreen TV_MINUTES=60 build/StageTests --gtest_filter='Night*'

namespace {

// What is open or in use. Memory is counted in KB.
using Counts = std::map<std::string, s64>;
constexpr const char* MEMORY = "memory";

class Night : public testing::Test {
protected:
    Night() {
        SndDevSetLoopback(true);
        player.net.Do([] { SndInit(1); });
    }
    ~Night() override {
        player.net.Do(SndShutdown);
        SndDevSetLoopback(false);
        RecordDrawing(true);
    }

    void Walks() {
        const Vec2 start = Stands();
        constexpr u32 forward = EvtKeyA + 'W' - 'A', left = EvtKeyA, right = EvtKeyA + 'D' - 'A';
        for (u32 turn : {left, right}) {
            for (u32 key : {forward, turn})
                Window().KeyDown(key);
            Passes(2'000);
            for (u32 key : {forward, turn})
                Window().KeyUp(key);
            Passes(500);
        }
        EXPECT_FALSE(Stands() == start);
    }

    void Fights() {
        player.net.Do([] {
            AgentViewSelect(SERVER_FOE);
            CharCliSendAgentAction(SERVER_FOE, false);
        });
        EXPECT_TRUE(player.WaitUntil([] {
            return !AgExists(SERVER_FOE) || AgentViewGetHealthBar(SERVER_FOE).fraction < 1;
        }));
        for (u32 skill = 0; skill < 8; ++skill) {
            player.PressKey(EvtKey0 + 1 + skill);
            Passes(2'000);
        }
    }

    // Each window that needs nothing but a player, and what the people of the place show.
    void LooksAtAll() {
        player.RunOnServer(SendFollowers);
        for (u32 command = 0; command < GM_MENU_COUNT; ++command)
            if (command != GM_MENU_LOG_OUT)
                Opens([=] { GmViewRunMenuCommand(command); });
        for (u32 window : {GM_WINDOW_TOURNAMENTS, GM_WINDOW_FEATS, GM_WINDOW_HAIR_STYLE, GM_WINDOW_UNCLAIMED_ITEMS,
                           GM_WINDOW_EQUIP_SETS, GM_WINDOW_MERCENARIES, GM_WINDOW_PARTY_BATTLE, GM_WINDOW_MINIONS,
                           GM_WINDOW_PVP_EQUIPMENT})
            Opens([=] { GmViewOpenWindow(window); });
        Opens([] { FrameBroadcastMessage(UI_MSG_OPEN_CREDITS); });
        Opens([] { NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, 1); });
        Opens([] { NotifyWindows(UI_MSG_PET_COMMANDER_OPEN, PET); });
        for (u32 kind = 0; kind < TEMPLATE_KINDS; ++kind) {
            Opens([=] { NotifyWindows(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{kind, SERVER_PLAYER_AGENT}); });
            Opens([=] { NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{kind, SERVER_PLAYER_AGENT}); });
            Opens([=] { NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{SERVER_PLAYER_AGENT, kind}); });
            Opens([=] { NotifyWindows(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{kind}); });
        }
    }
    void Talks() {
        constexpr std::pair<u32, u32> people[] = {
            {SERVER_WARDEN, GM_WINDOW_NPC}, {SERVER_MERCHANT, GM_WINDOW_VENDOR}, {SERVER_KEEPER, GM_WINDOW_STORAGE}};
        for (const auto& [somebody, window] : people) {
            player.net.Do([=] { CharCliSendAgentAction2(somebody, false); });
            EXPECT_TRUE(player.WaitUntil([=] { return GmViewGetWindow(window); })) << somebody;
            Opens([] {});
        }
    }
    template <typename F>
    void Opens(F&& open) {
        player.net.Do(open);
        Passes(400);
        player.net.Do([this] {
            for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
                if (GmViewGetWindow(window))
                    seen.insert(window);
            GmViewCloseWindows();
        });
        player.PressKey(EvtKeyEscape);
        Passes(100);
    }

    void Travels(u32 map) {
        player.TravelTo(map);
        Passes(2'000);
    }

    void Passes(u32 ms) {
        constexpr u32 frameMs = 50, rate = 44'100;
        s16 samples[rate * frameMs / 1000][2];      // the sounds' time passes while they are played
        for (u32 passed = 0; passed < ms; passed += frameMs) {
            ASSERT_TRUE(Window().Run(frameMs));
            SndDevRender(samples[0], u32(std::size(samples)));
            player.net.Do([this] { heard += SndSoundsCount().heard; });
        }
    }

    Counts Count() {
        player.SaveScreenshot("Night");             // when all has loaded
        player.net.ClearLog();                      // the servers' log
        player.net.Do(StageEndDrawing);             // and what the watcher keeps
        Counts counts;
        for (const auto& [type, count] : StageHandles())
            counts["handles " + type] = count;
        for (const char* kind : {"task", "fd"})
            counts[kind] = std::distance(std::filesystem::directory_iterator(std::string("/proc/self/") + kind), {});
        player.net.Do([&] {
            const SndSoundCounts sounds = SndSoundsCount();
            counts["sounds"] = sounds.heard + sounds.waiting + sounds.streams;
        });
        const auto heap = mallinfo2();
        counts[MEMORY] = s64(heap.uordblks + heap.hblkhd) / 1024;
        return counts;
    }

    Vec2 Stands() {
        Vec2 place;
        player.net.Do([&] { place = AgGetPosition2d(SERVER_PLAYER_AGENT); });
        return place;
    }

    Stage& Window() { return player.net.Window(); }

    Player player;
    std::set<u32> seen;                             // windows
    u32 heard = 0;                                  // sounds
};

// By how much a count may differ from round to round.
s64 Play(const std::string& what) {
    constexpr s64 kept = 256, others = 8;                   // what is kept for its next use, as TKept does
    // The driver lets go of deleted textures when others are drawn, up to 6 MB each, and keeps room for the triangles of
    // the richest picture so far, up to 36 MB.
    constexpr s64 memory = 60'000;
    if (what == MEMORY)
        return memory;
    return what == "handles HGrMaterial" || what == "handles HGrGeoset" ? kept : others;
}

// What has changed since the last round.
void Tell(std::span<const Counts> rounds) {
    std::cerr << "round " << rounds.size();
    const Counts before = rounds.size() > 1 ? rounds[rounds.size() - 2] : Counts();
    for (const auto& [what, count] : rounds.back())
        if (!before.contains(what) || before.at(what) != count)
            std::cerr << ", " << what << " " << count;
    std::cerr << std::endl;
}

}  // namespace

TEST_F(Night, NothingGrows) {
    using std::chrono::steady_clock;
    const char* minutes = std::getenv("TV_MINUTES");
    const auto end = steady_clock::now() + std::chrono::minutes(minutes ? std::atoi(minutes) : 0);
    player.EnterWorld();
    RecordDrawing(false);
    std::vector<Counts> rounds;
    while (rounds.size() < 3 || steady_clock::now() < end) {
        for (u32 map : {SERVER_TOWN, SERVER_CAMP, SERVER_MEADOW}) {
            Travels(map);
            if (HasFatalFailure())
                return;
            Walks();
            if (map == SERVER_MEADOW) {
                Talks();
                Fights();
            }
            LooksAtAll();
        }
        rounds.push_back(Count());
        if (minutes)
            Tell(rounds);
    }
    constexpr size_t windows = 32;                  // the others want a server or a party that the practice world lacks
    EXPECT_GE(seen.size(), windows);
    EXPECT_GT(heard, 0u);

    // Each count goes up and down. What grows never comes back to where it was in the first half.
    const auto middle = rounds.begin() + std::ptrdiff_t(rounds.size() / 2);
    for (const auto& [what, count] : rounds.back()) {
        const auto isLess = [&](Counts& a, Counts& b) { return a[what] < b[what]; };
        const s64 before = (*std::max_element(rounds.begin(), middle, isLess))[what];
        const s64 after = (*std::min_element(middle, rounds.end(), isLess))[what];
        EXPECT_LE(after, before + Play(what)) << what;
    }
}
