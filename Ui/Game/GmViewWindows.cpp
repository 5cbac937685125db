#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/DlgMsg.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiCtlDistrict.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Ui/Game/Agent/GmNpc.h"
#include "Ui/Game/Book/Credits.h"
#include "Ui/Game/Character/AttribFrame.h"
#include "Ui/Game/Character/FeatBoard.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Chat/GmFriendsList.h"
#include "Ui/Game/Chat/GmVote.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmStartMenuIcon.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Item/GmStylist.h"
#include "Ui/Game/Item/GmTrade.h"
#include "Ui/Game/Item/Inv.h"
#include "Ui/Game/Item/PvpItemCreate.h"
#include "Ui/Game/Map/GmMapWindow.h"
#include "Ui/Game/Map/GmMapWorld.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/Game/Notice/GmAnnouncement.h"
#include "Ui/Game/Observe/Atn.h"
#include "Ui/Game/Observe/Observe.h"
#include "Ui/Game/Observe/PtBattleGuide.h"
#include "Ui/Game/Party/PtFrame.h"
#include "Ui/Game/Party/PtSearch.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/Game/Quest/QuestLog.h"
#include "Ui/Game/Quest/Score.h"
#include "Ui/Game/Skill/GmCtlSkListContext.h"
#include "Ui/Game/Skill/GmDeckBuilder.h"
#include "Ui/Game/Skill/GmSkLearn.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiApi.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"
#include "Ui/UiRoot.h"
#include "Ui/UiSkin.h"

// The windows that the player or the server opens, and the messages that open them.

namespace {

enum : u32 {                                    // flags of UiCtlDlgProc
    BARE = 0,
    UNTITLED = UI_DIALOG_CLOSABLE,
    FIXED = UI_DIALOG_CLOSABLE | UI_DIALOG_TITLE,
    SIZABLE = FIXED | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y,
    SLIM = FIXED | UI_DIALOG_SLIM | UI_DIALOG_NO_ESCAPE,
};
// Whether the preferences remember that a window is open. In the next map, GmViewReopenWindows opens it again if it has
// a menu command (STORED) or in any case (REOPENED).
enum OpenState { NOT_STORED, STORED, REOPENED };
constexpr u32 NONE = ~0u, MODAL = FRAME_STYLE_WINDOW | FRAME_STYLE_MODAL;
constexpr u32 PARTY_PLACEMENT = 71, VENDOR_PLACEMENT = 91;

struct Kind {
    FrameProc procedure;
    const char16_t* name;
    u32 dialog;
    u32 title = NONE;
    u32 command = NONE;                             // its key is displayed in the title
    u32 placement = NONE;                           // window index in the preferences
    OpenState openState = NOT_STORED;
    u32 menu = NONE;
    u32 style = FRAME_STYLE_WINDOW;
};
constexpr Kind KINDS[] = {
    {GmAgentCommanderProc, u"AgentCommander0", SLIM, NONE, GM_KEY_COMMAND_HERO, 50, STORED},
    {GmAgentCommanderProc, u"AgentCommander1", SLIM, NONE, GM_KEY_COMMAND_HERO + 1, 51, STORED},
    {GmAgentCommanderProc, u"AgentCommander2", SLIM, NONE, GM_KEY_COMMAND_HERO + 2, 52, STORED},
    {GmAgentCommanderProc, u"AgentCommander3", SLIM, NONE, GM_KEY_COMMAND_HERO_4, 93, STORED},
    {GmAgentCommanderProc, u"AgentCommander4", SLIM, NONE, GM_KEY_COMMAND_HERO_4 + 1, 94, STORED},
    {GmAgentCommanderProc, u"AgentCommander5", SLIM, NONE, GM_KEY_COMMAND_HERO_4 + 2, 95, STORED},
    {GmAgentCommanderProc, u"AgentCommander6", SLIM, NONE, GM_KEY_COMMAND_HERO_4 + 3, 96, STORED},
    {GmAnnouncementProc, u"Announcement", SIZABLE, 823},
    {AttribFrameProc, u"Attributes", SIZABLE, 706, GM_KEY_HERO, 53, STORED, GM_MENU_HERO},
    {AtnMainProc, u"AutoTourn", SIZABLE, NONE, NONE, 54},
    {GmDeckBuilderProc, u"DeckBuilder", SIZABLE, NONE, GM_KEY_SKILLS, 55, STORED, GM_MENU_SKILLS},
    {GmDyeProc, u"Dye", SIZABLE, 56399, NONE, 56},
    {FeatBoardProc, u"FeatBoard", SIZABLE},
    {GmFriendsListProc, u"Friends", SIZABLE, 1343, GM_KEY_FRIENDS, 57, STORED, GM_MENU_FRIENDS},
    {GuildProc, u"Guild", SIZABLE, 1344, GM_KEY_GUILD, 58, STORED, GM_MENU_GUILD},
    {GmHairStyleProc, u"HairStyle", FIXED, 84433, NONE, 59},
    {GmHelpGuideProc, u"HelpGuide", SIZABLE, 69097, GM_KEY_HELP, 60, STORED, GM_MENU_HELP},
    {InvProc, u"Inventory", FIXED, NONE, GM_KEY_INVENTORY, 61, STORED, GM_MENU_INVENTORY},
    {InvAccountProc, u"InvAccount", FIXED, 795, NONE, 62},
    {InvAggregateProc, u"InvAggregate", SIZABLE, 843, GM_KEY_ALL_BAGS, 63, STORED, GM_MENU_BAGS},
    {InvAuxiliaryProc, u"InvAuxiliary", FIXED, 802, NONE, 64},
    {InvEquipSetProc, u"InvEquipSet", FIXED, 1161},
    {InvUpgradeProc, u"InvUpgrade", FIXED, 39909, NONE, 90, NOT_STORED, NONE, MODAL},
    {MapWindowProc, u"MapWindow", SIZABLE, NONE, GM_KEY_MISSION_MAP, 65, STORED, GM_MENU_MISSION_MAP},
    {GmMercenaryRosterProc, u"MercenaryRoster", FIXED, 93655},
    {GmNpcProc, u"NPCInteract", UNTITLED},
    {ObGameSelectProc, u"ObserveSelect", SIZABLE, 827, GM_KEY_OBSERVE, 67, STORED, GM_MENU_OBSERVE},
    {PtBattleGuideProc, u"PartyBattle", SIZABLE, NONE, NONE, 70},
    {PtMinionWindowProc, u"PartyMinions", SIZABLE, 88052, GM_KEY_MINIONS, 92, REOPENED},
    {PtSearchProc, u"PartySearch", SIZABLE, 52266, GM_KEY_PARTY, 72, STORED, GM_MENU_PARTY_SEARCH},
    {GmPetCommanderProc, u"PetCommanderPlayer", SLIM, NONE, GM_KEY_COMMAND_PET, 73},
    {GmPetCommanderProc, u"PetCommanderHero0", SLIM, NONE, GM_KEY_COMMAND_PET + 1, 74},
    {GmPetCommanderProc, u"PetCommanderHero1", SLIM, NONE, GM_KEY_COMMAND_PET + 2, 75},
    {GmPetCommanderProc, u"PetCommanderHero2", SLIM, NONE, GM_KEY_COMMAND_PET + 3, 76},
    {GmPetCommanderProc, u"PetCommanderHero3", SLIM, NONE, GM_KEY_COMMAND_PET_4, 97},
    {GmPetCommanderProc, u"PetCommanderHero4", SLIM, NONE, GM_KEY_COMMAND_PET_4 + 1, 98},
    {GmPetCommanderProc, u"PetCommanderHero5", SLIM, NONE, GM_KEY_COMMAND_PET_4 + 2, 99},
    {GmPetCommanderProc, u"PetCommanderHero6", SLIM, NONE, GM_KEY_COMMAND_PET_4 + 3, 100},
    {PvpItemCreateProc, u"PvpItemCreate", SIZABLE, 50515, GM_KEY_PVP_EQUIPMENT, 77},
    {QuestLogProc, u"Quest", SIZABLE, 1116, GM_KEY_QUESTS, 78, STORED, GM_MENU_QUESTS},
    {InvSalvageProc, u"Salvage", FIXED, 38526, NONE, 79, NOT_STORED, NONE, MODAL},
    {ScoreChartProc, u"ScoreChart", SIZABLE, 1151, GM_KEY_SCORES, 80, STORED, GM_MENU_SCORES},
    {GmSelectMissionProc, u"SelectMission", SIZABLE, 836, NONE, 82},
    {GmSkCaptureProc, u"DlgSkillCapture", SIZABLE, 860},
    {GmSkPlaceProc, u"DlgSkillPlace", UNTITLED},
    {GmSkTomeProc, u"SkillTome", SIZABLE, NONE, NONE, 83},
    {TemplatesCodeProc, u"TempltCodeEquip", FIXED, 50525, GM_KEY_TEMPLATES},
    {TemplatesCodeProc, u"TempltCodeSkill", FIXED, 50526, GM_KEY_TEMPLATES + 1},
    {TemplatesLoadProc, u"TempltLoadEquip", SIZABLE, 50525, GM_KEY_TEMPLATES, 84},
    {TemplatesLoadProc, u"TempltLoadSkill", SIZABLE, 50526, GM_KEY_TEMPLATES + 1, 84},
    {TemplatesManageProc, u"TempltManage", SIZABLE, 54203, GM_KEY_TEMPLATES + 2, 86},
    {TemplatesSaveProc, u"TempltSaveEquip", SIZABLE, 50530, GM_KEY_TEMPLATES + 3, 87},
    {TemplatesSaveProc, u"TempltSaveSkill", SIZABLE, 50531, GM_KEY_TEMPLATES + 4, 88},
    {GmTradeProc, u"DlgTrade", FIXED, NONE, NONE, 89},
    {VnFrameProc, u"Vendor", SIZABLE, NONE, NONE, VENDOR_PLACEMENT},
    {VnFrameProc, u"NPCInteract", FIXED},
    {GmVoteProc, u"Vote", BARE, NONE, NONE, NONE, NOT_STORED, NONE, MODAL},
};
static_assert(std::size(KINDS) == GM_WINDOW_COUNT);

void StoreOpenState(u32 window, bool isOpen) {
    if (KINDS[window].openState != NOT_STORED)
        PrSetWindowVisible(KINDS[window].placement, isOpen);
}

// Returns the command that opens a window. A hero keeps the same window while in the party, but the command depends on
// the hero's position in the party, which changes when another hero leaves.
u32 GetCommand(u32 window) {
    // Each hero has two windows: a commander, and one for the pet. For all other windows, `slot` is null.
    const u32 firstWindow = window < GM_HERO_SLOTS ? u32(GM_WINDOW_HERO_COMMANDER) : GM_WINDOW_PET_COMMANDER + 1;
    const GmHeroSlot* slot = GmHeroSlotAt(window - firstWindow);
    const u32 heroIndex = slot ? u32(HeroSlotIndex(slot->hero)) : NONE;
    const bool hasKey = heroIndex < GM_HERO_SLOTS;      // servers may name more heroes
    return KINDS[hasKey ? firstWindow + heroIndex : window].command;
}

void UpdateHotkeyText(u32 window) {
    const HFrame frame = GmViewGetWindow(window);
    if (frame && KINDS[window].command != NONE) {
        const char16_t* key = GmCommandGetKeyName(GetCommand(window));
        FrameSetHotkeyText(frame, key ? key : TextEncodeId(UI_TEXT_EMPTY));
    }
}

intptr_t SendToWindow(u32 window, u32 message, FrameArg a = {}) {
    return GmViewSendToChild(GM_CHILD_WINDOW + window, message, a);
}

// Stores where the player has moved a window.
void StorePlacement(HFrame window) {
    const u32 child = FrameGetChildId(window);
    const u32 index = child - GM_CHILD_WINDOW;          // too large if the child isn't one of the windows
    u32 placement = NONE;
    if (child == GM_CHILD_PARTY)
        placement = PARTY_PLACEMENT;
    else if (index < GM_WINDOW_COUNT)
        placement = KINDS[index].placement;
    if (FrameGetParent(window) != g_view.frame || placement == NONE)
        return;
    PrWindowPlacement merged;
    PrMergeWindowPlacement(placement, FrameGetAnchors(window), &merged);
    PrSetWindowPlacement(placement, merged);
}

// The player moves items between these windows, so GmViewArrangeBags places them next to each other.
constexpr u32 ITEM_WINDOWS[] = {GM_WINDOW_INVENTORY, GM_WINDOW_BAGS,   GM_WINDOW_STORAGE,       GM_WINDOW_DYE,
                                GM_WINDOW_TRADE,      GM_WINDOW_VENDOR, GM_WINDOW_UNCLAIMED_ITEMS};

bool IsBagWindow(u32 window) { return window == GM_WINDOW_INVENTORY || window == GM_WINDOW_BAGS; }
bool IsPlacedByPlayer(u32 window) {                 // whether it is open, at a position that the player has chosen
    PrWindowPlacement stored;
    PrGetWindowPlacement(KINDS[window].placement, &stored);
    return GmViewGetWindow(window) && !(stored.flags & PrPlacementDefault);
}
// Returns true if the centre of a window is to the left of `x`. Ignores the windows in ITEM_WINDOWS.
bool HasWindowLeftOf(f32 x) {
    bool found = false;
    CtlForEachChild(g_view.frame, [&](HFrame child) {
        const u32 id = FrameGetChildId(child);
        const u32 window = id - GM_CHILD_WINDOW;        // too large if the child isn't one of the windows
        const bool isOtherWindow = window < GM_WINDOW_COUNT && !std::ranges::count(ITEM_WINDOWS, window);
        if (!isOtherWindow && id != GM_CHILD_PARTY && id != GM_CHILD_BOOK)
            return;
        const FrameGeometry geometry = FrameFindGeometry(child, FrameGetAnchors(child));
        const f32 centre = geometry.position.x + geometry.size.width / 2;
        found |= centre < x;
    });
    return found;
}

// Returns true if the inventory belongs at the left edge of the screen. There, the inventory and the bag next to it
// don't hide the fight on a small screen. Once the inventory has made way for another window, it doesn't return to the
// edge: otherwise, it would appear under the pointer that has just closed that window.
bool IsInventoryAtLeftEdge(HFrame inventory, FrameSize size, FrameSize screen) {
    const FrameAnchors anchors = FrameGetAnchors(inventory);
    const bool isWide = size.width > size.height && 2 * size.width < screen.width;
    const bool wasOnThisScreen = !(anchors.flags & FRAME_PLACE_BY_FORM) && screen == g_view.size;
    const bool mayBeLeft = wasOnThisScreen ? FrameFindGeometry(inventory, anchors).position.x <= 0 : isWide;
    return mayBeLeft && MsCliGetInstanceType() == MS_COMBAT && !HasWindowLeftOf(size.width);
}

// Finds positions for the windows in ITEM_WINDOWS. See GmViewArrangeBags.
class BagArranger {
public:
    // If the player has placed one of the windows, open bags stay where they are.
    explicit BagArranger(bool isArrangedByPlayer) : m_isArrangedByPlayer(isArrangedByPlayer) {}

    // Finds the position of an open window. Those that the player has placed stay where they are.
    void AddWindow(u32 window, HFrame frame) {
        const bool staysInPlace = StaysInPlace(window, frame);
        const FrameAnchors anchors = staysInPlace ? FrameGetAnchors(frame) : FrameAnchors{};
        const FrameGeometry geometry = FrameFindGeometry(frame, anchors);
        f32 x = geometry.position.x;
        if (!staysInPlace) {
            x = FindPosition(window, frame, geometry);
            m_newPositions.push_back({frame, x, geometry.position.y + geometry.size.height});
        }
        if (IsBagWindow(window)) {
            m_bagsLeft = std::min(m_bagsLeft, x);
            m_bagsRight = std::max(m_bagsRight, x + geometry.size.width);
        }
    }

    // Moves the windows to their new positions, unless no bags are open.
    void ApplyPositions() const {
        const bool areBagsOpen = m_bagsRight != 0;
        if (!areBagsOpen)
            return;
        for (const auto& [frame, x, top] : m_newPositions)
            FrameSetAnchoredRect(frame, {x, top}, {}, FRAME_EDGE_LEFT | FRAME_EDGE_TOP);
    }

private:
    struct WindowPosition {
        HFrame frame;
        f32 x, top;
    };

    bool StaysInPlace(u32 window, HFrame frame) const {
        // Before a new window is arranged, its form determines its position.
        const bool isNew = FrameGetAnchors(frame).flags & FRAME_PLACE_BY_FORM;
        const bool isOpenBag = IsBagWindow(window) && !isNew;
        return IsPlacedByPlayer(window) || (m_isArrangedByPlayer && isOpenBag);
    }

    // Returns the x coordinate for a window. `geometry` is its usual position.
    f32 FindPosition(u32 window, HFrame frame, const FrameGeometry& geometry) {
        const f32 width = geometry.size.width;
        const bool isAtLeftEdge =
            window == GM_WINDOW_INVENTORY && IsInventoryAtLeftEdge(frame, geometry.size, geometry.parentSize);
        const f32 x = isAtLeftEdge ? 0 : geometry.position.x;
        const bool wouldCoverBags = x < m_bagsRight && x + width > m_bagsLeft;
        return wouldCoverBags ? FindPositionNextToBags(width, geometry.parentSize.width) : x;
    }

    // Returns the x coordinate for a window next to the bags: to the left of them or, if it only fits there, to the
    // right. If neither side has enough space, the bags move, with the windows that are next to them.
    f32 FindPositionNextToBags(f32 width, f32 screenWidth) {
        const bool fitsLeft = m_bagsLeft >= width, fitsRight = m_bagsRight + width <= screenWidth;
        if (!fitsLeft && fitsRight)
            return m_bagsRight;
        if (!m_isArrangedByPlayer)
            MoveBagsRight(width - m_bagsLeft, screenWidth);
        return m_bagsLeft - width;
    }

    // Moves the bags by this distance, but not beyond the edge of the screen, and never to the left.
    void MoveBagsRight(f32 distance, f32 screenWidth) {
        const f32 spaceAtRight = screenWidth - m_bagsRight;
        const f32 shift = std::max(std::min(distance, spaceAtRight), 0.f);
        for (WindowPosition& position : m_newPositions)
            position.x += shift;
        m_bagsLeft += shift;
        m_bagsRight += shift;
    }

    const bool m_isArrangedByPlayer;
    std::vector<WindowPosition> m_newPositions;
    // The part of the screen's width that the open bags cover
    f32 m_bagsLeft = FrameGetScreenSize().width, m_bagsRight = 0;
};

// The party

// Creates the party window again, or only removes it if there is no party. Observers see the parties of the match, once
// these have been received.
void CreatePartyWindow() {
    GmViewDestroyChildren(GM_CHILD_MORE_PARTIES);
    GmViewDestroyChildren(GM_CHILD_PARTY);
    const bool hasParty = MsCliIsObserving() ? PyCliStateHasFlag100() : PyCliGetOwnPartyId() != 0;
    if (!hasParty)
        return;
    if (MsCliIsObserving())
        GmViewSetHidden(GM_CHILD_PARTY, GM_HIDE_INACTIVE, !PrGetFlag(PrFlagObserverParty));
    const HFrame party = GmViewCreateChild(GM_CHILD_PARTY, FRAME_STYLE_WINDOW, PtFrameProc, {}, u"Party");
    if (GmViewGetWindow(GM_WINDOW_SELECT_MISSION))
        FrameSendMessage(party, PT_FRAME_SET_CHOOSING, true);
    FrameApplyForm(g_view.frame, u"GmView-Party");
    GmViewApplyPlacement(party, PARTY_PLACEMENT, UI_DIALOG_SIZE_X);
}

// In an outpost, the party window can't be closed.
void TogglePartyWindow() {
    const HFrame party = GmViewChildFrame(GM_CHILD_PARTY);
    if (MsCliIsObserving()) {
        const bool show = !PrGetFlag(PrFlagObserverParty);
        PrSetFlag(PrFlagObserverParty, show);
        GmViewSetHidden(GM_CHILD_PARTY, GM_HIDE_INACTIVE, !show);
        if (show && !party)
            CreatePartyWindow();
    } else if (!party) {
        CreatePartyWindow();
    } else if (MsCliGetInstanceType() == MS_OUTPOST) {
        FrameActivate(party);
    } else {
        FrameDestroy(party);
    }
}

void OnPartyChanged() {
    for (const PartyPlayer& member : PyCliGetPlayers(PARTY_OWN))
        GmViewAddRecentContact(member.player, FRIEND_PARTY_MET);
    CreatePartyWindow();
    GmHeroSlotSync();
    for (u32 slot = 0; slot < GM_HERO_SLOTS; ++slot)
        if (!GmHeroSlotAt(slot))                // the hero stayed with the old party
            FrameDestroy(GmViewGetWindow(GM_WINDOW_HERO_COMMANDER + slot));
    GmCtlSkListContextRefreshParty();
}

u32 CountPartyWindows() {
    u32 count = 0;
    CtlForEachChild(g_view.frame, [&count](HFrame child) {
        count += FrameGetChildId(child) == GM_CHILD_PARTY || FrameGetChildId(child) == GM_CHILD_MORE_PARTIES;
    });
    return count;
}

// An observer can have a window for each team. The new one is placed next to `neighbour`.
void AddPartyWindow(HFrame neighbour, FrameArg request) {
    if (!MsCliIsObserving() || CountPartyWindows() >= MsCliGetTeamCount())
        return;
    const auto [position, size, screen, edges] = FrameGetGeometry(neighbour);
    const f32 offset = position.x + size.width / 2 > screen.width / 2 ? -size.width : size.width;
    const HFrame party = GmViewCreateChild(GM_CHILD_MORE_PARTIES, FRAME_STYLE_WINDOW, PtFrameProc);
    FrameSetRect(party, position + Vec2{offset, 0}, size);
    FrameSendMessage(party, PT_FRAME_OBSERVE, request);
}

void OnPartyNotify(const FrameNotify& notify) {
    if (notify.code == PT_FRAME_NOTIFY_QUERY_CLOSE && MsCliIsObserving() && CountPartyWindows() == 1)
        PrSetFlag(PrFlagObserverParty, false);
    if (notify.code == PT_FRAME_NOTIFY_NEW_WINDOW)
        AddPartyWindow(notify.frame, notify.a);
    if (notify.code == PT_FRAME_NOTIFY_CHOOSE_MAP) {
        const bool isOpen = GmViewOpenWindow(GM_WINDOW_SELECT_MISSION, notify.a);
        GmViewSendToChild(GM_CHILD_PARTY, PT_FRAME_SET_CHOOSING, isOpen);
    }
}

void ShowPartyBattle(bool show) {
    if (!show)
        GmViewCloseWindow(GM_WINDOW_PARTY_BATTLE);
    else if (PyCliIsLeader())
        GmViewOpenWindow(GM_WINDOW_PARTY_BATTLE);
}

// Shows that the party is waiting for a battle.
void ShowEnteredBattle() {
    ShowPartyBattle(true);
    const HFrame container = GmViewChildFrame(GM_CHILD_MISSION_STATUS);
    if (const HFrame status = FrameGetChild(container, 0))
        FrameSendMessage(status, MISSION_STATUS_SHOW_BATTLE, true);
}

// Commanders

// Opens or closes the commander of one of the player's heroes.
void ShowHeroCommander(u32 hero, bool show) {
    const GmHeroSlot* slot = GmHeroSlotFind(hero);
    const HeroData* data = CharCliFindHeroData(hero);
    if (!slot)
        return;
    const u32 window = GM_WINDOW_HERO_COMMANDER + slot->slot;
    const bool isInMap = data && data->agent;
    if (show && !isInMap)
        return StoreOpenState(window, true);    // OnHeroActivated opens the window later
    GmViewCloseWindow(window);
    if (show && GmViewOpenWindow(window))
        SendToWindow(window, GM_COMMANDER_SET_AGENT, data->agent);
}

// Called when a hero has entered the map, or has a new agent.
void OnHeroActivated(u32 hero) {
    const GmHeroSlot* slot = GmHeroSlotFind(hero);
    const u32 window = slot ? GM_WINDOW_HERO_COMMANDER + slot->slot : GM_WINDOW_COUNT;
    if (slot && GmViewGetWindow(window))
        SendToWindow(window, GM_COMMANDER_SET_AGENT, CharCliFindHeroData(hero)->agent);  // the agent may have changed
    else if (slot && PrIsWindowVisible(KINDS[window].placement))
        ShowHeroCommander(hero, true);
}

bool IsHeroCommanderOpen(u32 hero) {
    const GmHeroSlot* slot = GmHeroSlotFind(hero);
    return slot && GmViewGetWindow(GM_WINDOW_HERO_COMMANDER + slot->slot);
}

bool ClosePetCommander(u32 pet) {
    for (u32 window = GM_WINDOW_PET_COMMANDER; window < GM_WINDOW_PVP_EQUIPMENT; ++window) {
        if (GmViewGetWindow(window) && SendToWindow(window, GM_PET_COMMANDER_GET_AGENT) == pet) {
            GmViewCloseWindow(window);
            return true;
        }
    }
    return false;
}

void OpenPetCommander(u32 agent) {
    PetData pet;
    if (!CharCliFindPet(agent, pet))
        return;
    if (pet.owner == CharCliGetOwnAgentId()) {
        GmViewOpenWindow(GM_WINDOW_PET_COMMANDER, agent);
        return;
    }
    // The first of these windows is for the player's own pet, the others are for those of the heroes.
    constexpr u32 firstHeroWindow = GM_WINDOW_PET_COMMANDER + 1;
    const ActiveHero* hero = CharCliFindHeroByAgent(pet.owner);
    if (const GmHeroSlot* slot = hero ? GmHeroSlotFind(hero->hero) : nullptr)
        GmViewOpenWindow(firstHeroWindow + slot->slot, agent);
}

// Others

// The windows for skills directly follow those for equipment.
void OpenTemplateWindow(u32 equipmentWindow, u32 type, FrameArg request) {
    GmViewOpenWindow(equipmentWindow + (type != TEMPLATE_EQUIPMENT), request);
}

// Gives a vendor's window the size that its pages need.
void ApplyVendorForm(HFrame frame, const VendorOffer& offer, u32 window, bool wasOpen) {
    const bool needsMoreSpace = offer.kind == VENDOR_GUILD_REGISTER || offer.kind == VENDOR_GUILD_CAPE;
    if (needsMoreSpace) {
        FrameApplyForm(g_view.frame, u"GmView-Vendor-Big");
        FrameSetAnchors(frame, {});                 // the form places the window, not the player
        FrameSetProcFlags(frame, UiCtlDlgProc, UI_DIALOG_SILENT, UI_DIALOG_SILENT);    // doesn't store its position
    } else if (!wasOpen && window == GM_WINDOW_VENDOR) {
        FrameApplyForm(g_view.frame, u"GmView-Vendor");
    }
}

// Adds an offer to the vendor's window, which is opened if necessary.
void OnVendorOffer(const VendorOffer& offer) {
    constexpr u32 unknownName = 3;
    const u32 window = offer.kind == VENDOR_GUILD_FACTION ? GM_WINDOW_VENDOR_TALK : GM_WINDOW_VENDOR;
    if (offer.isNew) {
        GmViewCloseWindow(window);
        GmViewCloseNpcWindows();
        g_view.talkingAgent = offer.agent;
    }
    const bool wasOpen = GmViewGetWindow(window);
    const HFrame frame = GmViewOpenWindow(window);
    if (!frame)
        return;
    ApplyVendorForm(frame, offer, window, wasOpen);
    const char16_t* name = CharCliGetAgentName(offer.agent);
    FrameSetTitle(frame, name && *name ? name : TextEncodeId(unknownName));
    FrameSendMessage(frame, VENDOR_ADD_OFFER, &offer);
}

void OpenNpcWindow(u32 window, u32 agent, FrameArg param) {
    GmViewCloseNpcWindows();
    GmViewOpenWindow(window, param);
    g_view.talkingAgent = agent;
}

void OpenCredits() {
    constexpr u32 lastCampaign = 5, titleText = 100837;
    if (GmViewChildFrame(GM_CHILD_CREDITS))
        return;
    const HFrame credits =
        GmViewCreateChild(GM_CHILD_CREDITS, u32(FRAME_STYLE_WINDOW) | CREDITS_CHOOSER, CreditsProc);
    FrameAddProc(credits, UiCtlDlgProc, SIZABLE);
    FrameSetTitle(credits, TextEncodeId(titleText));
    FrameSetRect(credits, {362, 234}, {300, 300});
    FrameSendMessage(credits, CREDITS_SHOW, lastCampaign);
}

void IgnoreMouseInTree(HFrame frame) {
    FrameSetMouseFlags(frame, 0, ~0u);
    CtlForEachChild(frame, IgnoreMouseInTree);
}

void CloseWorldMap() {
    constexpr f32 fadeSeconds = 0.3f;
    FrameKillTimer(g_view.frame, GM_TIMER_WORLD_MAP);
    g_view.worldMap = GmViewState::WorldMap::Closed;
    GmViewHideGroup(GM_HIDE_WORLD_MAP, false);
    GmWalkReadHeldKeys();
    if (const HFrame map = GmViewChildFrame(GM_CHILD_WORLD_MAP)) {
        FrameSendMessage(map, MAP_WORLD_SET_SHOWN, false);
        IgnoreMouseInTree(map);                         // clicks go to the world again
        FrameAnimateAlpha(map, FRAME_FADE_DESTROY, 1, 0, fadeSeconds);
    }
}

// Handles a notification from one of the windows. Returns 0, except for INV_NOTIFY_ARE_ALL_BAGS_OPEN.
intptr_t OnGameWindowNotify(u32 window, const FrameNotify& notify) {
    const u32 code = notify.code;
    if (code == FRAME_NOTIFY_CLOSE)
        StoreOpenState(window, false);
    if (code == FRAME_NOTIFY_DESTROYING || (code == FRAME_NOTIFY_SIZE && window == GM_WINDOW_INVENTORY))
        FrameInvalidateLayout(g_view.frame);
    switch (window) {
    case GM_WINDOW_INVENTORY:
        if (code == INV_NOTIFY_CLOSE_ALL_BAGS)
            GmViewCloseWindow(GM_WINDOW_BAGS);
        if (code == INV_NOTIFY_TOGGLE_WEAPON_SETS)
            GmViewToggleWindow(GM_WINDOW_EQUIP_SETS);
        if (code == INV_NOTIFY_OPEN_PVP_ITEMS)
            GmViewToggleByCommand(GM_KEY_PVP_EQUIPMENT);
        return code == INV_NOTIFY_ARE_ALL_BAGS_OPEN && GmViewGetWindow(GM_WINDOW_BAGS);
    case GM_WINDOW_BAGS:
        if (code == FRAME_NOTIFY_CREATED || code == FRAME_NOTIFY_DESTROYING)
            SendToWindow(GM_WINDOW_INVENTORY, code == FRAME_NOTIFY_CREATED ? INV_ALL_BAGS_OPENED : INV_ALL_BAGS_CLOSED);
        break;
    case GM_WINDOW_MISSION_MAP:
        if (code == MAP_WINDOW_NOTIFY_FLAG)
            GmViewSendToChild(GM_CHILD_COMPASS, COMPASS_MSG_PLACE_AT_WORLD_POINT, notify.a);
        break;
    case GM_WINDOW_SELECT_MISSION:
        if (code == FRAME_NOTIFY_DESTROYING)
            GmViewSendToChild(GM_CHILD_PARTY, PT_FRAME_SET_CHOOSING, false);
        if (code == SELECT_MISSION_NOTIFY_CHOSEN)
            GmViewSendToChild(GM_CHILD_PARTY, PT_FRAME_ENTER_MAP, notify.a);
        break;
    }
    return 0;
}

void OnIconNotify(u32 command, const FrameNotify& notify) {
    if (notify.code == CTL_BTN_NOTIFY_CLICK)
        GmViewRunMenuCommand(command);
    else if (notify.code == GM_ICON_NOTIFY_REMOVED)
        GmStartMenuIconRemove(command, g_view.frame, notify.childId);
    else if (notify.code == GM_ICON_NOTIFY_MOVED)
        GmStartMenuIconPlace(command, g_view.frame, notify.childId, notify.a.Ref<const FramePoint>());
}

constexpr GmViewHandler HANDLERS[] = {
    {UI_MSG_WINDOW_MOVED,
     [](HFrame window) {
         StorePlacement(window);
         FrameInvalidateLayout(g_view.frame);       // it may be next to the bags
     }},
    {PrMessageWindow, [](const PrChange& change) { GmViewPlaceHud(change.index); }},
    {UI_MSG_GET_HUD,
     [](GmHudTable& hud) {
         hud = {g_view.frame, GmViewGetHudRows()};
     }},
    {UI_MSG_INSTANCE_FLAGS, [] { GmViewCreateMenuIcons(); }},
    {UI_MSG_WHISPER_TO, [](const char16_t* name) { GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_WHISPER, name); }},
    {UI_MSG_DISTRICT_NUMBER,
     [] {
         const UiLocation location = UiDistrictGetCurrent();
         GmViewSendToChild(GM_CHILD_DISTRICT, UI_DISTRICT_SET_LOCATION, &location);
     }},

    {UI_MSG_ANNOUNCEMENT, [](const char16_t* text) { GmViewOpenWindow(GM_WINDOW_ANNOUNCEMENT, text); }},
    {UI_MSG_REPORT_PLAYER, [](const ReportPlayerMsg& player) { GmViewOpenWindow(GM_WINDOW_VOTE, &player); }},
    {UI_MSG_SKILL_CAPTURE, [](const SkillCaptureMsg& capture) { GmViewOpenWindow(GM_WINDOW_SKILL_CAPTURE, &capture); }},
    {UI_MSG_OPEN_DYE, [](const DyeRequest& request) { GmViewOpenWindow(GM_WINDOW_DYE, &request); }},
    {UI_MSG_OPEN_HAIR_STYLE, [] { GmViewOpenWindow(GM_WINDOW_HAIR_STYLE); }},
    {UI_MSG_OPEN_HELP, [] { GmViewOpenWindow(GM_WINDOW_HELP); }},
    {UI_MSG_OPEN_CREDITS, [] { OpenCredits(); }},
    {UI_MSG_TOGGLE_DECK_BUILDER, [](u32 agent) { GmViewToggleWindow(GM_WINDOW_DECK_BUILDER, agent); }},
    {UI_MSG_TOGGLE_TOURNAMENTS, [] { GmViewToggleWindow(GM_WINDOW_TOURNAMENTS); }},
    {UI_MSG_OPEN_TOURNAMENT,
     [](u32 tournament) {
         GmViewOpenWindow(GM_WINDOW_TOURNAMENTS);
         SendToWindow(GM_WINDOW_TOURNAMENTS, ATN_MSG_OPEN, &tournament);
     }},
    {UI_MSG_COUNTER_CHANGED,
     [](u32 counter) {  // the player has the first attribute points to spend
         constexpr u32 secondLevel = 2, exceptedMap = 212;
         if (counter == COUNTER_LEVEL && CharCliGetCounter(COUNTER_LEVEL) == secondLevel &&
             !(MsCliGetMapFlags() & MAP_PVP) && MsCliGetMapId() != exceptedMap)
             GmViewOpenWindow(GM_WINDOW_DECK_BUILDER);
     }},

    // Talks and services of characters
    {UI_MSG_NPC_TALK,
     [](const NpcTalkMsg& talk) {
         if (talk.text && *talk.text)
             OpenNpcWindow(GM_WINDOW_NPC, talk.agent, &talk);
         else
             GmViewCloseWindow(GM_WINDOW_NPC);
     }},
    {UI_MSG_NPC_SKILL,
     [](const NpcSkillMsg& offer) { OpenNpcWindow(GM_WINDOW_SKILL_PLACE, offer.agent, &offer); }},
    {UI_MSG_VENDOR_OPEN, [](const VendorOffer& offer) { OnVendorOffer(offer); }},
    {UI_MSG_SERVICE_STORAGE, [](const ServiceMsg& service) { GmViewOpenWindow(GM_WINDOW_STORAGE, &service); }},
    {UI_MSG_SERVICE_GUILD,
     [](const ServiceMsg& service) { GmViewOpenWindow(GM_WINDOW_TOURNAMENTS, service.agent); }},
    {UI_MSG_SERVICE_FEATS,
     [](const ServiceMsg& service) {
         if (!GmViewGetWindow(GM_WINDOW_FEATS) && GmViewOpenWindow(GM_WINDOW_FEATS))
             SendToWindow(GM_WINDOW_FEATS, UI_MSG_SERVICE_FEATS, &service);
     }},
    {UI_MSG_SERVICE_3, [] { GmViewOpenWindow(GM_WINDOW_HAIR_STYLE); }},
    {UI_MSG_SERVICE_4, [] { GmViewOpenWindow(GM_WINDOW_MERCENARIES); }},
    {UI_MSG_SERVICE_5, [] { NotifyWindows(UI_MSG_ASK_OFFER, true); }},

    // The party
    {UI_MSG_PARTY_SET,
     [] {
         if (!MsCliIsObserving())
             OnPartyChanged();
     }},
    {UI_MSG_PARTY_OBSERVED,
     [] {
         if (!MsCliIsObserving())
             return;
         CreatePartyWindow();
         GmViewOpenWindow(GM_WINDOW_MISSION_MAP);
     }},
    {UI_MSG_PARTY_HERO_ADDED,
     [](const PartyHeroMsg& added) {
         const PartyHero& hero = added.hero;
         if (hero.owner == MsCliGetPlayerNumber())
             GmHeroSlotAdd(hero.hero);
         GmCtlSkListContextOnPartyHero(hero.agent, hero.owner);
     }},
    {UI_MSG_PARTY_HERO_REMOVED,
     [](const PartyHeroMsg& removed) {
         const PartyHero& hero = removed.hero;
         if (hero.owner != MsCliGetPlayerNumber())
             return;
         ShowHeroCommander(hero.hero, false);
         GmHeroSlotRemove(hero.hero);
         GmViewUpdateHotkeyTexts();
     }},
    {UI_MSG_PARTY_BATTLE,
     [](bool isEntered) {
         if (!isEntered)
             ShowPartyBattle(false);
     }},
    {UI_MSG_SHOW_PARTY_BATTLE, [](bool isOpen) { ShowPartyBattle(isOpen); }},
    {UI_MSG_PARTY_ENTRY_PENDING,
     [](bool isPending) {
         if (MsCliGetInstanceType() == MS_OUTPOST && MsCliGetMapFlags() & MAP_NO_PARTIES)
             GmViewSetHidden(GM_CHILD_PARTY, GM_HIDE_INACTIVE, isPending);
         if (!isPending && PyCliIsBattleEntered())
             ShowPartyBattle(true);
     }},
    {UI_MSG_TOGGLE_PARTY_SEARCH, [] { GmViewToggleWindow(GM_WINDOW_PARTY_SEARCH); }},
    {UI_MSG_PARTY_LOCK_CHANGED,
     [](bool isLocked) {
         if (isLocked)
             GmViewCloseWindow(GM_WINDOW_PARTY_SEARCH);
     }},
    {UI_MSG_PARTY_REDIRECT,
     [] {
         const HFrame popup = GmViewReplaceChild(GM_CHILD_REDIRECT, 0, PtRedirectProc, {}, u"DlgRedirect");
         FrameAddProc(popup, UiCtlTipProc);
         FrameSetPriority(popup, 2);
         FrameApplyForm(g_view.frame, u"GmView-Popup");
     }},
    {UI_MSG_HERO_ACTIVATED, [](const ActiveHero& hero) { OnHeroActivated(hero.hero); }},
    {UI_MSG_HERO_COMMANDER_CLOSE, [](u32 hero) { ShowHeroCommander(hero, false); }},
    {UI_MSG_HERO_COMMANDER_OPEN, [](u32 hero) { ShowHeroCommander(hero, true); }},
    {UI_MSG_HERO_COMMANDER_TOGGLE,
     [](u32 hero) { ShowHeroCommander(hero, !IsHeroCommanderOpen(hero)); }},
    {UI_MSG_PET_COMMANDER_CLOSE, [](u32 pet) { ClosePetCommander(pet); }},
    {UI_MSG_PET_COMMANDER_OPEN, [](u32 pet) { OpenPetCommander(pet); }},
    {UI_MSG_PET_COMMANDER_TOGGLE,
     [](u32 pet) {
         if (!ClosePetCommander(pet))
             OpenPetCommander(pet);
     }},

    // Skills and templates
    {UI_MSG_ATTRIBUTE_REMOVED,
     [](const AgentValueMsg& attribute) { GmCtlSkListContextRefreshAttribute(attribute.agent, attribute.value); }},
    {UI_MSG_ATTRIBUTE_CHANGED,
     [](const AttributeMsg& change) {
         GmCtlSkListContextRefreshAttribute(change.agent, change.entry->attribute);
     }},
    {UI_MSG_TEMPLATE_WINDOW_CLOSE,
     [](TemplateWindow window) { GmViewCloseWindow(GM_WINDOW_TEMPLATE_CODE_EQUIP + u32(window)); }},
    {UI_MSG_TEMPLATE_WINDOW_QUERY,
     [](TemplateWindowQuery& query) {
         query.isOpen = GmViewGetWindow(GM_WINDOW_TEMPLATE_CODE_EQUIP + u32(query.window));
     }},
    {UI_MSG_TEMPLATE_MANAGE_OPEN,
     [](const TemplateManageMsg& request) { GmViewOpenWindow(GM_WINDOW_TEMPLATE_MANAGE, &request); }},
    {UI_MSG_TEMPLATE_LOAD_OPEN,
     [](const TemplateLoadMsg& request) {
         if (MsCliGetInstanceType() != MS_COMBAT)
             OpenTemplateWindow(GM_WINDOW_TEMPLATE_LOAD_EQUIP, request.kind, &request);
     }},
    {UI_MSG_TEMPLATE_SAVE_OPEN,
     [](const TemplateSaveMsg& request) {
         OpenTemplateWindow(GM_WINDOW_TEMPLATE_SAVE_EQUIP, request.kind, &request);
     }},
    {UI_MSG_TEMPLATE_CODE_OPEN,
     [](const TemplateCodeMsg& request) {
         OpenTemplateWindow(GM_WINDOW_TEMPLATE_CODE_EQUIP, request.kind, &request);
     }},
};

}  // namespace

const std::span<const GmViewHandler> GmViewWindowHandlers = HANDLERS;

HFrame GmViewGetWindow(u32 window) {
    ASSERT(window < GM_WINDOW_COUNT);
    const HFrame frame = g_view.frame ? GmViewChildFrame(GM_CHILD_WINDOW + window) : 0;
    return frame && !FrameIsDestroying(frame) ? frame : 0;
}

// Called when one of the two windows with bags was opened, so that both are arranged again.
static void ResetBagPositions() {
    for (u32 bags : {GM_WINDOW_INVENTORY, GM_WINDOW_BAGS})
        if (GmViewGetWindow(bags) && !IsPlacedByPlayer(bags))
            FrameSetAnchors(GmViewGetWindow(bags), {});
}

HFrame GmViewOpenWindow(u32 window, FrameArg param) {
    const HFrame open = GmViewGetWindow(window);
    const Kind& kind = KINDS[window];
    StoreOpenState(window, true);
    FrameInvalidateLayout(g_view.frame);            // this also arranges the bags
    if (open && !param) {                       // with a parameter, the window has to show something else
        FrameActivate(open);
        return open;
    }
    const HFrame frame = GmViewReplaceChild(GM_CHILD_WINDOW + window, kind.style, kind.procedure, param, kind.name);
    if (!FrameIsValid(frame))                   // the window had nothing to show
        return 0;
    FrameAddProc(frame, UiCtlDlgProc, kind.dialog);
    if (kind.title != NONE)
        FrameSetTitle(frame, TextEncodeId(kind.title));
    UpdateHotkeyText(window);
    FrameApplyForm(g_view.frame, u"GmView-Dialog", frame);
    if (kind.placement != NONE)
        GmViewApplyPlacement(frame, kind.placement, kind.dialog);
    if (IsBagWindow(window))
        ResetBagPositions();
    return frame;
}

void GmViewCloseWindow(u32 window) {
    FrameDestroy(GmViewGetWindow(window));
    StoreOpenState(window, false);
}

void GmViewToggleWindow(u32 window, FrameArg param) {
    if (GmViewGetWindow(window))
        GmViewCloseWindow(window);
    else
        GmViewOpenWindow(window, param);
}

void GmViewReopenWindows() {
    OnPartyChanged();                               // first, so that the party window is behind the others
    for (u32 window = 0; window < GM_WINDOW_COUNT; ++window) {
        const Kind& kind = KINDS[window];
        const bool isStoredInMenu = kind.openState == STORED && kind.menu != NONE;
        const bool canReopen = kind.openState == REOPENED || (isStoredInMenu && GmStartMenuCanActivate(kind.menu));
        if (canReopen && PrIsWindowVisible(kind.placement))
            GmViewOpenWindow(window);
    }
}

void GmViewUpdateHotkeyTexts() {
    for (u32 window = 0; window < GM_WINDOW_COUNT; ++window)
        UpdateHotkeyText(window);
}

void GmViewCloseWindows() {
    for (u32 window = 0; window < GM_WINDOW_COUNT; ++window) {
        if (window == GM_WINDOW_TRADE)
            continue;
        if (const HFrame frame = GmViewGetWindow(window))
            FrameClose(frame);                      // like its close button: some windows have to notify the server
    }
}

// Places the windows in ITEM_WINDOWS so that they don't cover the bags: to the left of them, or else to the right. If
// neither side has enough space, the bags move. If the player has placed one of these windows, open bags stay where
// they are.
void GmViewArrangeBags() {
    // Begin with the windows that the player has placed, because the others have to avoid them.
    std::array windows = std::to_array(ITEM_WINDOWS);
    std::ranges::stable_partition(windows, IsPlacedByPlayer);
    const bool isArrangedByPlayer = std::ranges::any_of(windows, IsPlacedByPlayer);
    BagArranger arranger(isArrangedByPlayer);
    for (u32 window : windows)
        if (const HFrame frame = GmViewGetWindow(window))
            arranger.AddWindow(window, frame);
    arranger.ApplyPositions();
}

void GmViewCloseNpcWindows() {
    GmViewCloseWindow(GM_WINDOW_NPC);
    GmViewCloseWindow(GM_WINDOW_VENDOR_TALK);
}

// Returns false if the command isn't for a window.
bool GmViewToggleByCommand(u32 command) {
    if (command == GM_KEY_MINIONS) {
        GmViewToggleWindow(GM_WINDOW_MINIONS);
        return true;
    }
    if (command == GM_KEY_PVP_EQUIPMENT) {
        const bool isPvpCharacter = CharCliIsOwnFlag800();
        if (isPvpCharacter && MsCliGetInstanceType() == MS_OUTPOST)
            GmViewToggleWindow(GM_WINDOW_PVP_EQUIPMENT);
        return true;
    }
    for (u32 entry = 0; entry < GM_MENU_COUNT; ++entry) {
        if (GmStartMenuGetAction(entry) == command && GmStartMenuCanActivate(entry)) {
            GmViewRunMenuCommand(entry);
            return true;
        }
    }
    return false;
}

// Returns the window that a command of the menu opens.
static u32 FindWindowOfMenuCommand(u32 command) {
    return u32(std::ranges::find(KINDS, command, &Kind::menu) - KINDS);
}

// Most commands open or close a window.
void GmViewRunMenuCommand(u32 command) {
    constexpr u32 stopObservingText = 830;
    if (!GmStartMenuCanActivate(command))
        return;
    switch (command) {
    case GM_MENU_LOG_OUT: return NotifyWindows(UI_MSG_EXIT_DIALOG);
    case GM_MENU_OPTIONS: return NotifyWindows(UI_MSG_OPTIONS);
    case GM_MENU_WORLD_MAP: return GmViewToggleWorldMap();
    case GM_MENU_PARTY: return TogglePartyWindow();
    case GM_MENU_STOP_OBSERVING: return GmViewAsk(GM_CHILD_ASK_LEAVE, TextEncodeId(stopObservingText));
    default: return GmViewToggleWindow(FindWindowOfMenuCommand(command));
    }
}

void GmViewToggleWorldMap() {
    constexpr f32 fadeSeconds = 0.3f;
    if (g_view.worldMap != GmViewState::WorldMap::Closed)
        return CloseWorldMap();
    // Observers see the continent of the map that they came from.
    const u32 mapId = MsCliIsObserving() ? MsCliGetLastUnflaggedMapId() : MsCliGetMapId();
    const u32 world = mapId < MAP_COUNT ? ConstMissionGet(mapId).world : MsCliGetMapWorld();
    const HFrame map =
        GmViewReplaceChild(GM_CHILD_WORLD_MAP, FRAME_STYLE_WINDOW | FRAME_STYLE_FILL, MapWorldProc, world);
    g_view.worldMap = GmViewState::WorldMap::Opening;
    FrameAnimateAlpha(map, FRAME_FADE_FROM_START, 0, 1, fadeSeconds);
    FrameSetTimer(g_view.frame, GM_TIMER_WORLD_MAP, fadeSeconds);       // then, the windows behind the map are hidden
    FrameSendMessage(map, MAP_WORLD_SET_SHOWN, true);
}

void GmViewOnWorldMapOpened() {
    g_view.worldMap = GmViewState::WorldMap::Open;
    GmViewHideGroup(GM_HIDE_WORLD_MAP, true);
}

intptr_t GmViewOnWindowNotify(const FrameNotify& notify) {
    const u32 child = notify.childId, code = notify.code;
    // The differences are large numbers if the child is before these ranges.
    const u32 window = child - GM_CHILD_WINDOW, menuCommand = child - GM_CHILD_MENU_ICON;
    if (window < GM_WINDOW_COUNT)
        return OnGameWindowNotify(window, notify);
    if (menuCommand < GM_MENU_COUNT) {
        OnIconNotify(menuCommand, notify);
        return 0;
    }
    switch (child) {
    case GM_CHILD_PARTY:
    case GM_CHILD_MORE_PARTIES: OnPartyNotify(notify); break;
    case GM_CHILD_LEVEL:
        if (code == LEVEL_PROGRESS_NOTIFY_CLICK)
            GmViewOpenWindow(GM_WINDOW_DECK_BUILDER);
        break;
    case GM_CHILD_PARTY_QUESTION:
        if (code == UI_ERROR_NOTIFY_CLOSED && PyCliIsBattleEntered())
            ShowEnteredBattle();
        break;
    case GM_CHILD_ASK_LEAVE:
        if (code == DLG_MSG_NOTIFY_YES)
            NotifyWindows(UI_MSG_TRAVEL_RETURN);
        break;
    case GM_CHILD_WORLD_MAP:
        if (code == MAP_WORLD_NOTIFY_CLOSE || code == FRAME_NOTIFY_CLOSE)
            CloseWorldMap();
        break;
    case GM_CHILD_START_MENU:
        if (code == GM_MENU_NOTIFY_CHOSEN) {
            GmViewRunMenuCommand(notify.a.U32());
        } else if (code == GM_MENU_NOTIFY_DROPPED) {
            const auto& drop = notify.a.Ref<const GmMenuDrop>();
            GmStartMenuIconPlace(drop.command, g_view.frame, GM_CHILD_MENU_ICON + drop.command, drop.corner);
        }
        break;
    }
    return 0;
}
