#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlMsg.h"
#include "Game/Client/ChCliHero.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerWorld.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmStartMenuIcon.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/Inv.h"

namespace {

// Tests the layout on screens of different sizes, with different text sizes.
class ScreenSizeTest : public testing::Test, protected Player {
protected:
    using Rects = std::map<u32, FrameRect>;         // on the screen, by child id

    void SetScreen(EvtScreenSize screen, s32 textSize) {
        net.Window().Resize(screen.width, screen.height);
        net.Window().Run();
        net.Do([=] { FrameSetTextSize(textSize); });
        AdvanceTime(300);
    }
    // Moves an element as the player does when arranging the interface.
    void MoveElement(u32 child, u32 placement, Vec2 corner) {
        net.Do([=] {
            const HFrame element = GmViewChildFrame(child);
            const FrameGeometry geometry = FrameGetGeometry(element);
            FrameSetAnchoredRect(element, corner, geometry.size, FRAME_EDGE_LEFT | FRAME_EDGE_BOTTOM);
            PrWindowPlacement stored;
            PrMergeWindowPlacement(placement, FrameGetAnchors(element), &stored);
            PrSetWindowPlacement(placement, stored);
        });
        AdvanceTime(100);
    }
    Rects GetChildRects(HFrame parent) {
        return Query([=] {
            Rects rects;
            CtlForEachChild(parent, [&](HFrame child) {
                const FrameSize size = FrameGetGeometry(child).size;
                const FrameRect insets = FrameGetInsets(child);
                const Vec2 at = FrameMapPoint(child, {-insets.left, -insets.bottom}, 0);
                if (FrameGetChildId(child) < GM_CHILD_AGENT_NUMBERS && FrameIsVisible(child))
                    rects[FrameGetChildId(child)] = {at.x, at.y, at.x + size.width, at.y + size.height};
            });
            return rects;
        });
    }
    static bool IsWithin(const FrameRect& inner, const FrameRect& outer) {
        constexpr f32 pixel = 1;
        return inner.left > outer.left - pixel && inner.bottom > outer.bottom - pixel &&
               inner.right < outer.right + pixel && inner.top < outer.top + pixel;
    }
    // Expects that all previous children are back in their previous positions.
    static void ExpectRestored(const Rects& before, Rects after) {
        for (const auto& [child, rect] : before)
            EXPECT_TRUE(IsWithin(rect, after[child]) && IsWithin(after[child], rect)) << child;
    }
};

}  // namespace

TEST_F(ScreenSizeTest, WindowsFitEveryScreenAndReturnToTheirPositions) {
    constexpr EvtScreenSize usualScreen = {1024, 768};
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
    const HFrame bag = FindFrame(GM_WINDOW_INVENTORY, {0});
    const Rects before = GetChildRects(view);
    EXPECT_GT(before.size(), 30u);
    const std::pair<EvtScreenSize, s32> screens[] = {
        {{800, 600}, -1}, {{1366, 768}, 2}, {{1280, 1024}, 1}, {{2560, 1080}, 0}, {{3840, 2160}, 2}};
    for (const auto& [screen, textSize] : screens) {
        SetScreen(screen, textSize);
        const FrameSize size = Query(FrameGetScreenSize);
        const FrameRect screenRect = {0, 0, size.width, size.height};
        for (const auto& [child, rect] : GetChildRects(view))
            EXPECT_TRUE(IsWithin(rect, screenRect)) << child << " at " << screen.width;
        for (const auto& [slot, rect] : GetChildRects(bag))
            EXPECT_TRUE(IsWithin(rect, screenRect)) << "slot " << slot << " of the backpack at " << screen.width;
    }
    SetScreen(usualScreen, 0);
    ExpectRestored(before, GetChildRects(view));

    // A large screen shows the whole continent, a small one the part where the player is.
    net.Do(GmViewToggleWorldMap);
    AdvanceTime(600);
    const HFrame map = GetChild(GM_CHILD_WORLD_MAP);
    const Rects towns = GetChildRects(map);
    SetScreen({3840, 2160}, 0);
    SetScreen(usualScreen, 0);
    ExpectRestored(towns, GetChildRects(map));
}

TEST_F(ScreenSizeTest, SmallScreenWithLargeTextShowsAllWeaponSets) {
    EnterWorld(SERVER_MEADOW);
    SetScreen({1024, 768}, 2);
    const FrameSize size = Query(FrameGetScreenSize);
    const Rects sets = GetChildRects(GetChild(GM_CHILD_WEAPON_BAR));
    EXPECT_EQ(sets.size(), 4u);
    for (const auto& [set, rect] : sets)
        EXPECT_TRUE(IsWithin(rect, {0, 0, size.width, size.height})) << set;
}

TEST_F(ScreenSizeTest, InventoryDoesNotCoverHealthSkillsOrParty) {
    EnterWorld(SERVER_MEADOW);
    OpenWindow(GM_WINDOW_INVENTORY);
    const std::pair<EvtScreenSize, s32> screens[] = {
        {{1024, 768}, 0}, {{1280, 720}, 0}, {{1280, 720}, 1}, {{1366, 768}, 1}, {{1920, 1080}, 0}};
    for (const auto& [screen, textSize] : screens) {
        SetScreen(screen, textSize);
        const Rects rects = GetChildRects(g_view.frame);
        const FrameRect inventory = rects.at(GM_CHILD_WINDOW + u32(GM_WINDOW_INVENTORY));
        constexpr f32 border = 6;                   // of the party window
        for (u32 child : {GM_CHILD_HEALTH, GM_CHILD_SKILL_BAR, GM_CHILD_PARTY}) {
            const FrameRect covered = rects.at(child);
            const bool isBeside = inventory.left >= covered.right || inventory.right <= covered.left + border;
            EXPECT_TRUE(isBeside || inventory.bottom >= covered.top) << child << " at " << screen.width;
        }
        // In the top right corner of the screen, a second click on the window's close button would close the game.
        const FrameSize size = Query(FrameGetScreenSize);
        EXPECT_TRUE(inventory.right <= size.width - 66 || inventory.top <= size.height - 40) << screen.width;
        for (u32 bag : {1, 0}) {
            net.Do([=] { FrameSendMessage(GmViewGetWindow(GM_WINDOW_INVENTORY), INV_SHOW_BAG, bag); });
            AdvanceTime(100);
            EXPECT_EQ(GetGeometry(FindFrame(GM_WINDOW_INVENTORY)).position.x, inventory.left)
                << "the window keeps its position when bags open and close";
        }
        net.Do([] { GmViewCloseWindow(GM_WINDOW_INVENTORY); });
        OpenWindow(GM_WINDOW_INVENTORY);
        AdvanceTime(100);
        EXPECT_EQ(GetGeometry(FindFrame(GM_WINDOW_INVENTORY)).position.x, inventory.left)
            << "the window reopens in the same position";
    }
}

TEST_F(ScreenSizeTest, MapAndUnlockNoticeOpenWhereThereIsSpace) {
    constexpr u32 map = GM_CHILD_WINDOW + u32(GM_WINDOW_MISSION_MAP), vendor = GM_CHILD_WINDOW + u32(GM_WINDOW_VENDOR),
                  skill = 100;
    const std::pair<u32, std::vector<u32>> cases[] = {
        {map, {GM_CHILD_EFFECTS, GM_CHILD_HINTS, GM_CHILD_DISTRICT, GM_CHILD_PARTY, GM_CHILD_WEAPON_BAR}},
        {GM_CHILD_UNLOCKS, {vendor, GM_CHILD_PARTY, GM_CHILD_WEAPON_BAR}},
    };
    EnterWorld(SERVER_CAMP);                       // where the party window has the most buttons
    RunOnServer(ServerOpenTutor);
    OpenWindow(GM_WINDOW_MISSION_MAP);
    Receive(MSG_SKILL_UNLOCKED, skill, 0);
    const std::pair<EvtScreenSize, s32> screens[] = {
        {{1024, 768}, 0}, {{1280, 720}, 0}, {{1366, 768}, 0}, {{1920, 1080}, 1}};
    for (const auto& [screen, textSize] : screens) {
        SetScreen(screen, textSize);
        const Rects rects = GetChildRects(g_view.frame);
        for (const auto& [child, others] : cases)
            for (u32 other : others) {
                constexpr f32 border = 12;          // of each element, which may be covered
                const FrameRect rect = rects.at(child), otherRect = rects.at(other);
                const bool isBeside = rect.left >= otherRect.right || rect.right <= otherRect.left;
                const f32 coveredHeight = std::min(rect.top, otherRect.top) - std::max(rect.bottom, otherRect.bottom);
                EXPECT_TRUE(isBeside || coveredHeight < border)
                    << child << " covers " << other << " at " << screen.width;
            }
    }
}

TEST_F(ScreenSizeTest, PvpEquipmentDoesNotCoverMenuOrSkills) {
    constexpr f32 border = 12;                      // of the window, which may cover them
    EnterWorld(SERVER_TOWN);
    SetScreen({1280, 720}, 1);
    OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
    const Rects rects = GetChildRects(g_view.frame);
    const FrameRect window = rects.at(GM_CHILD_WINDOW + u32(GM_WINDOW_PVP_EQUIPMENT));
    for (u32 child : {GM_CHILD_START_MENU, GM_CHILD_SKILL_BAR})
        EXPECT_GT(window.bottom, rects.at(child).top - border) << child;
}

TEST_F(ScreenSizeTest, SkillsWindowShowsSeveralSkillsOnShortScreen) {
    constexpr u32 deck = 7, list = 3;
    EnterWorld(SERVER_TOWN);
    SetScreen({1280, 720}, 0);
    OpenWindow(GM_WINDOW_DECK_BUILDER);
    const f32 secondSkill = FindText("\"Hearth Glow\"").y;
    const FrameRect listRect = GetChildRects(FindFrame(GM_WINDOW_DECK_BUILDER, {deck})).at(list);
    EXPECT_GT(secondSkill, listRect.bottom + 10);
}

TEST_F(ScreenSizeTest, InventoryLeavesRoomForOtherWindowsOnShortScreen) {
    EnterWorld(SERVER_MEADOW);
    SetScreen({1280, 720}, 0);
    OpenWindow(GM_WINDOW_INVENTORY);
    AdvanceTime(100);
    const FrameGeometry alone = GetGeometry(FindFrame(GM_WINDOW_INVENTORY));
    EXPECT_LT(alone.position.x + alone.size.width, 600) << "the player's character is in the middle";
    net.Do([] { FrameSendMessage(GmViewGetWindow(GM_WINDOW_INVENTORY), INV_TOGGLE_BAG, 0); });
    AdvanceTime(100);
    EXPECT_EQ(GetGeometry(FindFrame(GM_WINDOW_INVENTORY)).position.x, alone.position.x) << "also with a closed bag";
    net.Do([] { FrameSendMessage(GmViewGetWindow(GM_WINDOW_INVENTORY), INV_TOGGLE_BAG, 0); });
    OpenWindow(GM_WINDOW_DECK_BUILDER);
    AdvanceTime(100);
    const FrameGeometry skills = GetGeometry(FindFrame(GM_WINDOW_DECK_BUILDER));
    const f32 leftNextToSkills = GetGeometry(FindFrame(GM_WINDOW_INVENTORY)).position.x;
    EXPECT_GE(leftNextToSkills, skills.position.x + skills.size.width);
    net.Do([] { GmViewCloseWindow(GM_WINDOW_DECK_BUILDER); });
    AdvanceTime(100);
    EXPECT_EQ(GetGeometry(FindFrame(GM_WINDOW_INVENTORY)).position.x, leftNextToSkills)
        << "otherwise a second click on the skills' close button would hit an item";
    for (const bool isInventoryFirst : {true, false}) {
        net.Do([] { GmViewCloseWindow(GM_WINDOW_INVENTORY); });
        if (isInventoryFirst)
            OpenWindow(GM_WINDOW_INVENTORY);
        AdvanceTime(100);
        Receive(MSG_SPEECH, u"\x108\x107" u"Three feathers, please.\x1");
        Receive(MSG_SPEAKER, SERVER_WARDEN);
        OpenWindow(GM_WINDOW_INVENTORY);
        AdvanceTime(100);
        EXPECT_GT(GetGeometry(FindFrame(GM_WINDOW_INVENTORY)).position.x, GetCentre(FindFrame(GM_WINDOW_NPC)).x)
            << "the windows don't cover each other";
        Receive(MSG_SPEAKER, SERVER_WARDEN);
    }
}

TEST_F(ScreenSizeTest, ElementsFromLargeScreenStayVisibleOnSmallOne) {
    constexpr u32 compass = 6, icon = u32(GM_CHILD_MENU_ICON) + GM_MENU_QUESTS;
    EnterWorld(SERVER_MEADOW);
    SetScreen({3840, 2160}, 0);
    MoveElement(GM_CHILD_COMPASS, compass, {2500, 1500});
    net.Do([] { GmStartMenuIconPlace(GM_MENU_QUESTS, g_view.frame, icon, {3000, 1300}); });
    AdvanceTime(100);
    const auto getRects = [=, this] {
        Rects rects = GetChildRects(g_view.frame);
        return Rects{{GM_CHILD_COMPASS, rects.at(GM_CHILD_COMPASS)}, {icon, rects.at(icon)}};
    };
    const Rects before = getRects();
    SetScreen({1024, 768}, 0);
    for (const auto& [child, rect] : getRects())
        EXPECT_TRUE(IsWithin(rect, {0, 0, 1024, 768})) << child;
    SetScreen({3840, 2160}, 0);
    ExpectRestored(before, getRects());
    net.Do([] { PrResetWindowPlacement(compass); });
}

TEST_F(ScreenSizeTest, InventoryAndBagsStaySideBySideAfterOneWasMoved) {
    constexpr u32 windows[] = {GM_WINDOW_INVENTORY, GM_WINDOW_BAGS}, placements[] = {61, 63};
    EnterWorld(SERVER_TOWN);
    SetScreen({1366, 768}, 2);
    for (u32 moved : windows) {
        for (u32 reopened : windows) {
            net.Do([=] {
                for (u32 window : windows)
                    GmViewOpenWindow(window);
            });
            AdvanceTime(100);
            const FrameGeometry geometry = GetGeometry(FindFrame(moved));
            const Vec2 caption = geometry.position + Vec2{40, geometry.size.height - 10};
            Drag(caption, caption - Vec2{40, 0});
            net.Do([=] { GmViewCloseWindow(reopened); });
            AdvanceTime(100);
            OpenWindow(reopened);
            AdvanceTime(100);
            const Rects rects = GetChildRects(g_view.frame);
            const FrameRect inventory = rects.at(GM_CHILD_WINDOW + u32(GM_WINDOW_INVENTORY)),
                            bags = rects.at(GM_CHILD_WINDOW + u32(GM_WINDOW_BAGS));
            EXPECT_TRUE(inventory.left >= bags.right || bags.left >= inventory.right) << moved << ", " << reopened;
            net.Do([=] {
                std::ranges::for_each(windows, GmViewCloseWindow);
                std::ranges::for_each(placements, PrResetWindowPlacement);
            });
        }
    }
}

TEST_F(ScreenSizeTest, MenuAndHeroEffectsOpenWhereThereIsSpace) {
    constexpr u32 menu = 25;
    EnterWorld(SERVER_MEADOW);
    RunOnServer(SendFollowers);
    MoveElement(GM_CHILD_START_MENU, menu, {900, 370});
    Click("\"Menu\"");
    const FrameGeometry button = GetGeometry(GetChild(GM_CHILD_START_MENU));
    EXPECT_LE(FindText("\"Help\"").x, button.position.x)
        << "otherwise releasing the mouse would select an entry";
    Click("\"Menu\"");
    net.Do([] { PrResetWindowPlacement(menu); });

    constexpr u32 effects = HERO_MODES + 1, window = GM_WINDOW_HERO_COMMANDER;
    net.Do([] { NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, 1); });
    Receive(MSG_BUFF_ADDED, HERO, SERVER_FOE, 2, 0, 5);
    const FrameGeometry geometry = GetGeometry(FindFrame(window));
    const Vec2 caption = geometry.position + Vec2{40, geometry.size.height - 10};
    Drag(caption, {caption.x, geometry.size.height - 10});
    AdvanceTime(300);
    const Rects rects = GetChildRects(FindFrame(window));
    EXPECT_GT(rects.at(effects).bottom, GetGeometry(FindFrame(window)).size.height - 1)
        << "the effects are above the window if it is at the lower edge";
}
