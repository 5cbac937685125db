#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlMsg.h"
#include "Game/Client/ChCliHero.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmStartMenuIcon.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/Inv.h"

namespace {

// A screen, in pixels, and how large the player has the interface.
class Sizes : public WorldTest {
protected:
    using Places = std::map<u32, FrameRect>;        // on the screen, by the child's number

    void Shows(EvtScreenSize screen, s32 textSize) {
        net.Window().Resize(screen.width, screen.height);
        net.Window().Run();
        net.Do([=] { FrameSetTextSize(textSize); });
        AdvanceTime(300);
    }
    // As the player does while he arranges the interface.
    void Puts(u32 child, u32 placement, Vec2 corner) {
        net.Do([=] {
            const HFrame part = GmViewChildFrame(child);
            const FrameGeometry at = FrameGetGeometry(part);
            FrameSetAnchoredRect(part, corner, at.size, FRAME_EDGE_LEFT | FRAME_EDGE_BOTTOM);
            PrWindowPlacement stored;
            PrMergeWindowPlacement(placement, FrameGetAnchors(part), &stored);
            PrSetWindowPlacement(placement, stored);
        });
        AdvanceTime(100);
    }
    Places ChildrenOf(HFrame parent) {
        return Query([=] {
            Places places;
            CtlForEachChild(parent, [&](HFrame child) {
                const FrameSize size = FrameGetGeometry(child).size;
                const FrameRect insets = FrameGetInsets(child);
                const Vec2 at = FrameMapPoint(child, {-insets.left, -insets.bottom}, 0);
                if (FrameGetChildId(child) < GM_CHILD_AGENT_NUMBERS && FrameIsVisible(child))
                    places[FrameGetChildId(child)] = {at.x, at.y, at.x + size.width, at.y + size.height};
            });
            return places;
        });
    }
    static bool IsWithin(const FrameRect& inner, const FrameRect& outer) {
        constexpr f32 pixel = 1;
        return inner.left > outer.left - pixel && inner.bottom > outer.bottom - pixel &&
               inner.right < outer.right + pixel && inner.top < outer.top + pixel;
    }
    // Whether all that was there is there again.
    static void ExpectBack(const Places& before, Places now) {
        for (const auto& [child, place] : before)
            EXPECT_TRUE(IsWithin(place, now[child]) && IsWithin(now[child], place)) << child;
    }
};

}  // namespace

TEST_F(Sizes, WindowsFitEachScreenAndComeBackToTheirPlaces) {
    constexpr EvtScreenSize usual = {1024, 768};
    EnterWorld(SERVER_TOWN);
    RunOnServer(SendFollowers);
    net.Do([] {
        for (u32 command :
             {GM_MENU_HERO, GM_MENU_SKILLS, GM_MENU_FRIENDS, GM_MENU_GUILD, GM_MENU_HELP, GM_MENU_INVENTORY,
              GM_MENU_MISSION_MAP, GM_MENU_OBSERVE, GM_MENU_OPTIONS, GM_MENU_PARTY_SEARCH, GM_MENU_QUESTS})
            GmViewRunMenuCommand(command);
        for (u32 window : {GM_WINDOW_TOURNAMENTS, GM_WINDOW_HAIR_STYLE, GM_WINDOW_UNCLAIMED_ITEMS, GM_WINDOW_EQUIP_SETS,
                           GM_WINDOW_MERCENARIES, GM_WINDOW_MINIONS})
            GmViewOpenWindow(window);
    });
    AdvanceTime(300);
    const HFrame view = Query(GmViewGetFrame);
    const HFrame bag = Query([] { return FrameGetChild(GmViewGetWindow(GM_WINDOW_INVENTORY), 0); });
    const Places before = ChildrenOf(view);
    EXPECT_GT(before.size(), 30u);
    const std::pair<EvtScreenSize, s32> screens[] = {
        {{800, 600}, -1}, {{1366, 768}, 2}, {{1280, 1024}, 1}, {{2560, 1080}, 0}, {{3840, 2160}, 2}};
    for (const auto& [screen, textSize] : screens) {
        Shows(screen, textSize);
        const FrameSize size = Query(FrameGetScreenSize);
        const FrameRect all = {0, 0, size.width, size.height};
        for (const auto& [child, place] : ChildrenOf(view))
            EXPECT_TRUE(IsWithin(place, all)) << child << " at " << screen.width;
        for (const auto& [slot, place] : ChildrenOf(bag))
            EXPECT_TRUE(IsWithin(place, all)) << "slot " << slot << " of the backpack at " << screen.width;
    }
    Shows(usual, 0);
    ExpectBack(before, ChildrenOf(view));

    // A large screen shows the whole continent, a small one the part where the player is.
    net.Do(GmViewToggleWorldMap);
    AdvanceTime(600);
    const HFrame map = GetChild(GM_CHILD_WORLD_MAP);
    const Places towns = ChildrenOf(map);
    Shows({3840, 2160}, 0);
    Shows(usual, 0);
    ExpectBack(towns, ChildrenOf(map));
}

TEST_F(Sizes, ALargeInterfaceOnASmallScreenShowsEveryWeaponSet) {
    EnterWorld(SERVER_MEADOW);
    Shows({1024, 768}, 2);
    const FrameSize size = Query(FrameGetScreenSize);
    const Places sets = ChildrenOf(GetChild(GM_CHILD_WEAPON_BAR));
    EXPECT_EQ(sets.size(), 4u);
    for (const auto& [set, place] : sets)
        EXPECT_TRUE(IsWithin(place, {0, 0, size.width, size.height})) << set;
}

TEST_F(Sizes, TheInventoryLeavesHealthSkillsAndPartyInSight) {
    EnterWorld(SERVER_MEADOW);
    net.Do([] { GmViewOpenWindow(GM_WINDOW_INVENTORY); });
    const std::pair<EvtScreenSize, s32> screens[] = {
        {{1024, 768}, 0}, {{1280, 720}, 0}, {{1280, 720}, 1}, {{1366, 768}, 1}, {{1920, 1080}, 0}};
    for (const auto& [screen, textSize] : screens) {
        Shows(screen, textSize);
        const Places places = ChildrenOf(g_view.frame);
        const FrameRect inventory = places.at(GetWindowId(GM_WINDOW_INVENTORY));
        constexpr f32 border = 6;                   // of the party's window
        for (u32 child : {GM_CHILD_HEALTH, GM_CHILD_SKILL_BAR, GM_CHILD_PARTY}) {
            const FrameRect part = places.at(child);
            const bool isBeside = inventory.left >= part.right || inventory.right <= part.left + border;
            EXPECT_TRUE(isBeside || inventory.bottom >= part.top) << child << " at " << screen.width;
        }
        // There a second click on its cross would end the game.
        const FrameSize size = Query(FrameGetScreenSize);
        EXPECT_TRUE(inventory.right <= size.width - 66 || inventory.top <= size.height - 40) << screen.width;
        for (u32 bag : {1, 0}) {
            net.Do([=] { FrameSendMessage(GmViewGetWindow(GM_WINDOW_INVENTORY), INV_SHOW_BAG, bag); });
            AdvanceTime(100);
            EXPECT_EQ(GetGeometry(GetWindowId(GM_WINDOW_INVENTORY)).position.x, inventory.left)
                << "it flees from the pointer";
        }
        net.Do([] { GmViewCloseWindow(GM_WINDOW_INVENTORY); });
        net.Do([] { GmViewOpenWindow(GM_WINDOW_INVENTORY); });
        AdvanceTime(100);
        EXPECT_EQ(GetGeometry(GetWindowId(GM_WINDOW_INVENTORY)).position.x, inventory.left)
            << "as on the screen before";
    }
}

TEST_F(Sizes, OnALowScreenTheInventoryHidesNeitherTheFightNorOtherWindows) {
    EnterWorld(SERVER_MEADOW);
    Shows({1280, 720}, 0);
    net.Do([] { GmViewOpenWindow(GM_WINDOW_INVENTORY); });
    AdvanceTime(100);
    const FrameGeometry alone = GetGeometry(GetWindowId(GM_WINDOW_INVENTORY));
    EXPECT_LT(alone.position.x + alone.size.width, 600) << "the player stands in the middle";
    net.Do([] { FrameSendMessage(GmViewGetWindow(GM_WINDOW_INVENTORY), INV_TOGGLE_BAG, 0); });
    AdvanceTime(100);
    EXPECT_EQ(GetGeometry(GetWindowId(GM_WINDOW_INVENTORY)).position.x, alone.position.x) << "without a bag, too";
    net.Do([] { FrameSendMessage(GmViewGetWindow(GM_WINDOW_INVENTORY), INV_TOGGLE_BAG, 0); });
    net.Do([] { GmViewOpenWindow(GM_WINDOW_DECK_BUILDER); });
    AdvanceTime(100);
    const FrameGeometry skills = GetGeometry(GetWindowId(GM_WINDOW_DECK_BUILDER));
    const f32 beside = GetGeometry(GetWindowId(GM_WINDOW_INVENTORY)).position.x;
    EXPECT_GE(beside, skills.position.x + skills.size.width);
    net.Do([] { GmViewCloseWindow(GM_WINDOW_DECK_BUILDER); });
    AdvanceTime(100);
    EXPECT_EQ(GetGeometry(GetWindowId(GM_WINDOW_INVENTORY)).position.x, beside)
        << "a second click on that cross would meet an item";
    for (const bool isFirst : {true, false}) {
        net.Do([] { GmViewCloseWindow(GM_WINDOW_INVENTORY); });
        if (isFirst)
            net.Do([] { GmViewOpenWindow(GM_WINDOW_INVENTORY); });
        AdvanceTime(100);
        Receive(MSG_SPEECH, u"\x108\x107" u"Three feathers, please.\x1");
        Receive(MSG_SPEAKER, SERVER_WARDEN);
        net.Do([] { GmViewOpenWindow(GM_WINDOW_INVENTORY); });
        AdvanceTime(100);
        EXPECT_GT(GetGeometry(GetWindowId(GM_WINDOW_INVENTORY)).position.x, GetCentre(GetWindowId(GM_WINDOW_NPC)).x)
            << "one hides the other";
        Receive(MSG_SPEAKER, SERVER_WARDEN);
    }
}

TEST_F(Sizes, WhatStoodOnALargeScreenIsSeenOnASmallOne) {
    constexpr u32 compass = 6, icon = u32(GM_CHILD_MENU_ICON) + GM_MENU_QUESTS;
    EnterWorld(SERVER_MEADOW);
    Shows({3840, 2160}, 0);
    Puts(GM_CHILD_COMPASS, compass, {2500, 1500});
    net.Do([] { GmStartMenuIconPlace(GM_MENU_QUESTS, g_view.frame, icon, {3000, 1300}); });
    AdvanceTime(100);
    const auto parts = [=, this] {
        Places places = ChildrenOf(g_view.frame);
        return Places{{GM_CHILD_COMPASS, places.at(GM_CHILD_COMPASS)}, {icon, places.at(icon)}};
    };
    const Places before = parts();
    Shows({1024, 768}, 0);
    for (const auto& [child, place] : parts())
        EXPECT_TRUE(IsWithin(place, {0, 0, 1024, 768})) << child;
    Shows({3840, 2160}, 0);
    ExpectBack(before, parts());
    net.Do([] { PrResetWindowPlacement(compass); });
}

TEST_F(Sizes, AllBagsAndTheInventoryStandSideBySideOnceOneOfThemWasMoved) {
    constexpr u32 windows[] = {GM_WINDOW_INVENTORY, GM_WINDOW_BAGS}, placements[] = {61, 63};
    EnterWorld(SERVER_TOWN);
    Shows({1366, 768}, 2);
    for (u32 moved : windows) {
        for (u32 last : windows) {
            net.Do([=] {
                for (u32 window : windows)
                    GmViewOpenWindow(window);
            });
            AdvanceTime(100);
            const FrameGeometry at = GetGeometry(GetWindowId(moved));
            const Vec2 caption = at.position + Vec2{40, at.size.height - 10};
            Drag(caption, caption - Vec2{40, 0});
            net.Do([=] { GmViewCloseWindow(last); });
            AdvanceTime(100);
            net.Do([=] { GmViewOpenWindow(last); });
            AdvanceTime(100);
            const Places places = ChildrenOf(g_view.frame);
            const FrameRect inventory = places.at(GetWindowId(GM_WINDOW_INVENTORY)),
                            bags = places.at(GetWindowId(GM_WINDOW_BAGS));
            EXPECT_TRUE(inventory.left >= bags.right || bags.left >= inventory.right) << moved << ", " << last;
            net.Do([=] {
                std::ranges::for_each(windows, GmViewCloseWindow);
                std::ranges::for_each(placements, PrResetWindowPlacement);
            });
        }
    }
}

TEST_F(Sizes, WhatHasNoRoomOpensElsewhere) {
    constexpr u32 menu = 25;
    EnterWorld(SERVER_MEADOW);
    RunOnServer(SendFollowers);
    Puts(GM_CHILD_START_MENU, menu, {900, 370});
    Click("\"Menu\"");
    const FrameGeometry button = GetGeometry(GM_CHILD_START_MENU);
    EXPECT_LE(FindText("\"Help\"").x, button.position.x)
        << "beside the button, which would take the release for a choice";
    Click("\"Menu\"");
    net.Do([] { PrResetWindowPlacement(menu); });

    constexpr u32 effects = HERO_MODES + 1, window = GM_WINDOW_HERO_COMMANDER;
    net.Do([] { FrameBroadcastMessage(UI_MSG_HERO_COMMANDER_OPEN, 1); });
    Receive(MSG_BUFF_ADDED, HERO, SERVER_FOE, 2, 0, 5);
    const FrameGeometry at = GetGeometry(GetWindowId(window));
    const Vec2 caption = at.position + Vec2{40, at.size.height - 10};
    Drag(caption, {caption.x, at.size.height - 10});
    AdvanceTime(300);
    const Places parts = ChildrenOf(Query([] { return GmViewGetWindow(window); }));
    EXPECT_GT(parts.at(effects).bottom, GetGeometry(GetWindowId(window)).size.height - 1)
        << "of a hero at the lower edge";
}
