#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndSound.h"
#include "Game/Client/ChCliRequest.h"
#include "Host/HostThread.h"
#include "Practice/ServerItems.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/Followers.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Template/Templates.h"

#include <malloc.h>

#include <filesystem>
#include <iostream>
#include <set>

// A long session, shortened: repeats what a player does for hours, and checks that no resource usage grows.
//
// TV_MINUTES=n continues for that many minutes and prints the counts after each round. `./test` ends each test after
// five minutes, so run a long session directly:
//     TV_MINUTES=60 build/StageTests --gtest_filter='LongSession*'

namespace {

// Numbers of open handles, threads and the like, by name. Memory is counted in KB.
using Counts = std::map<std::string, s64>;
constexpr const char* MEMORY = "memory";

class LongSessionTest : public testing::Test, protected Player {
protected:
    LongSessionTest() {
        SndDevSetLoopback(true);
        net.Do([] { SndInit(1); });
    }
    ~LongSessionTest() override {
        net.Do(SndShutdown);
        SndDevSetLoopback(false);
        RecordDrawing(true);
    }

    void WalkAround() {
        const Vec2 start = GetPosition();
        constexpr u32 forward = EvtKeyA + 'W' - 'A', left = EvtKeyA, right = EvtKeyA + 'D' - 'A';
        for (u32 turn : {left, right}) {
            for (u32 key : {forward, turn})
                Window().KeyDown(key);
            AdvanceTime(2'000);
            for (u32 key : {forward, turn})
                Window().KeyUp(key);
            AdvanceTime(500);
        }
        EXPECT_FALSE(GetPosition() == start);
    }

    void Fight() {
        net.Do([] {
            AgentViewSelect(SERVER_FOE);
            CharCliSendAgentAction(SERVER_FOE, false);
        });
        EXPECT_TRUE(WaitUntil([] {
            return !AgExists(SERVER_FOE) || AgentViewGetHealthBar(SERVER_FOE).fraction < 1;
        }));
        for (u32 skill = 0; skill < 8; ++skill) {
            PressKey(EvtKey0 + 1 + skill);
            AdvanceTime(2'000);
        }
    }

    // Opens all windows that need only a player with followers.
    void OpenAllWindows() {
        RunOnServer(SendFollowers);
        for (u32 command = 0; command < GM_MENU_COUNT; ++command)
            if (command != GM_MENU_LOG_OUT)
                OpenAndClose([=] { GmViewRunMenuCommand(command); });
        for (u32 window : {GM_WINDOW_TOURNAMENTS, GM_WINDOW_FEATS, GM_WINDOW_HAIR_STYLE, GM_WINDOW_UNCLAIMED_ITEMS,
                           GM_WINDOW_EQUIP_SETS, GM_WINDOW_MERCENARIES, GM_WINDOW_PARTY_BATTLE, GM_WINDOW_MINIONS,
                           GM_WINDOW_PVP_EQUIPMENT})
            OpenAndClose([=] { GmViewOpenWindow(window); });
        OpenAndClose([] { NotifyWindows(UI_MSG_OPEN_CREDITS); });
        OpenAndClose([] { NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, 1); });
        OpenAndClose([] { NotifyWindows(UI_MSG_PET_COMMANDER_OPEN, PET); });
        for (u32 kind = 0; kind < TEMPLATE_KINDS; ++kind) {
            OpenAndClose([=] { NotifyWindows(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{kind, SERVER_PLAYER_AGENT}); });
            OpenAndClose([=] { NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{kind, SERVER_PLAYER_AGENT}); });
            OpenAndClose([=] { NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{SERVER_PLAYER_AGENT, kind}); });
            OpenAndClose([=] { NotifyWindows(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{kind}); });
        }
    }
    void TalkToNpcs() {
        constexpr std::pair<u32, u32> npcs[] = {
            {SERVER_WARDEN, GM_WINDOW_NPC}, {SERVER_MERCHANT, GM_WINDOW_VENDOR}, {SERVER_KEEPER, GM_WINDOW_STORAGE}};
        for (const auto& [agent, window] : npcs) {
            net.Do([=] { CharCliSendAgentAction2(agent, false); });
            EXPECT_TRUE(WaitUntil([=] { return GmViewGetWindow(window); })) << agent;
            OpenAndClose([] {});
        }
    }
    template <typename F>
    void OpenAndClose(F&& open) {
        net.Do(open);
        AdvanceTime(400);
        net.Do([this] {
            for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
                if (GmViewGetWindow(window))
                    openedWindows.insert(window);
            GmViewCloseWindows();
        });
        PressKey(EvtKeyEscape);
        AdvanceTime(100);
    }

    void Travel(u32 map) {
        TravelTo(map);
        AdvanceTime(2'000);
    }

    void AdvanceTime(u32 ms) {
        constexpr u32 frameMs = 50, rate = 44'100;
        s16 samples[rate * frameMs / 1000][2];      // sounds advance only while samples are rendered
        for (u32 passed = 0; passed < ms; passed += frameMs) {
            ASSERT_TRUE(Window().Run(frameMs));
            SndDevRender(samples[0], u32(std::size(samples)));
            net.Do([this] { heardSounds += SndSoundsCount().heard; });
        }
    }

    Counts CountResources() {
        SaveScreenshot("Night");                    // waits until everything has loaded
        net.ClearLog();                             // the servers' log would count as memory
        net.Do(StageReleaseDrawnObjects);           // also clears what the watcher has recorded
        Counts counts;
        for (const auto& [type, count] : StageCountHandles())
            counts["handles " + type] = count;
        for (const char* directory : {"task", "fd"})
            counts[directory] =
                std::distance(std::filesystem::directory_iterator(std::string("/proc/self/") + directory), {});
        net.Do([&] {
            const SndSoundCounts sounds = SndSoundsCount();
            counts["sounds"] = sounds.heard + sounds.waiting + sounds.streams;
        });
        const auto heap = mallinfo2();
        counts[MEMORY] = s64(heap.uordblks + heap.hblkhd) / 1024;
        return counts;
    }

    Vec2 GetPosition() {
        return Query([] { return AgGetPosition2d(SERVER_PLAYER_AGENT); });
    }

    Stage& Window() { return net.Window(); }

    std::set<u32> openedWindows;                    // ids
    u32 heardSounds = 0;
};

// Returns by how much a count may differ from round to round.
s64 GetTolerance(const std::string& resource) {
    constexpr s64 cachedHandles = 256, otherCounts = 8;     // caches keep handles for their next use
    // The graphics driver frees deleted textures, up to 6 MB each, only when others are drawn. It also keeps buffers
    // for the triangles of the most complex frame so far, up to 36 MB.
    constexpr s64 memory = 60'000;
    if (resource == MEMORY)
        return memory;
    return resource == "handles HGrMaterial" || resource == "handles HGrGeoset" ? cachedHandles : otherCounts;
}

// Prints the counts that have changed since the previous round.
void PrintChanges(std::span<const Counts> rounds) {
    std::cerr << "round " << rounds.size();
    const Counts previousCounts = rounds.size() > 1 ? rounds[rounds.size() - 2] : Counts();
    for (const auto& [resource, count] : rounds.back())
        if (!previousCounts.contains(resource) || previousCounts.at(resource) != count)
            std::cerr << ", " << resource << " " << count;
    std::cerr << std::endl;
}

}  // namespace

TEST_F(LongSessionTest, ResourceUsageDoesNotGrow) {
    using std::chrono::steady_clock;
    const char* minutes = std::getenv("TV_MINUTES");
    const auto end = steady_clock::now() + std::chrono::minutes(minutes ? std::atoi(minutes) : 0);
    EnterWorld();
    RecordDrawing(false);
    std::vector<Counts> rounds;
    while (rounds.size() < 3 || steady_clock::now() < end) {
        for (u32 map : {SERVER_TOWN, SERVER_CAMP, SERVER_MEADOW}) {
            Travel(map);
            if (HasFatalFailure())
                return;
            WalkAround();
            if (map == SERVER_MEADOW) {
                TalkToNpcs();
                Fight();
            }
            OpenAllWindows();
        }
        rounds.push_back(CountResources());
        if (minutes)
            PrintChanges(rounds);
    }
    constexpr size_t minWindowCount = 32;           // the others need a server or a party that the practice world lacks
    EXPECT_GE(openedWindows.size(), minWindowCount);
    EXPECT_GT(heardSounds, 0u);

    // Counts go up and down. A resource leaks if its count stays above the maximum of the first half during the whole
    // second half.
    const auto middle = rounds.begin() + std::ptrdiff_t(rounds.size() / 2);
    for (const auto& [resource, count] : rounds.back()) {
        const auto isLess = [&](Counts& a, Counts& b) { return a[resource] < b[resource]; };
        const s64 maxBefore = (*std::max_element(rounds.begin(), middle, isLess))[resource];
        const s64 minAfter = (*std::min_element(middle, rounds.end(), isLess))[resource];
        EXPECT_LE(minAfter, maxBefore + GetTolerance(resource)) << resource;
    }
}
