/*
 * Turns key commands into actions of the game view. ROWS assigns ranges of consecutive commands to
 * functions, and GmViewRegisterKeys registers these commands as hotkeys, leaving out the rows for
 * players while a match is observed. GmViewOnKeyDown offers a key to the developers' keys and the
 * free camera first, then finds its row and calls the function there, or passes the command on to
 * the windows and to walking if the row has none. GmViewOnKeyUp ends what lasts only while a key
 * is held. Held state is kept in g_view and in the camera and walking code, so each press that
 * sets something needs its release.
 */
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/Game/Item/Inv.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Skill/GmWeaponBar.h"
#include "Ui/Game/Template/Templates.h"

// The functions that the game's keys run. GmCommand.h has the commands.

namespace {

struct Press {
    // Counts from 0. For a row that starts at command 100, the key for command 102 arrives with
    // index 2.
    u32  index;                                 // of the command in its row
    bool isShifted, withControl;
};

// The party

struct Member {
    // A player is selected by player number and the others by agent, so player also decides which
    // request Select sends.
    u32 agent, player;                          // player 0: a hero, henchman or other agent
};
// Lists the members in the order of the party window, where each player is followed by their heroes.
std::vector<Member> ListMembers(bool withFollowers) {
    std::vector<Member> members;
    for (const PartyPlayer& player : PyCliGetPlayers(PARTY_OWN)) {
        members.push_back({CharCliGetPlayerAgentId(player.player), player.player});
        // The list of heroes covers the whole party, so it is filtered by owner for each player.
        // This keeps the heroes next to their player, and the number keys depend on that order.
        for (const PartyHero& hero : PyCliGetHeroes(PARTY_OWN))
            if (hero.owner == player.player)
                members.push_back({hero.agent, 0});
    }
    for (const PartyHenchman& henchman : PyCliGetHenchmen(PARTY_OWN))
        members.push_back({henchman.agent, 0});
    // Followers go last, so that they never shift the positions of the members before them.
    if (withFollowers)
        for (u32 agent : PyCliGetPartyAgents(PARTY_OWN))
            members.push_back({agent, 0});
    return members;
}

void Select(const Member& member) {
    // The value has to fit the message: a player number goes with UI_MSG_SELECT_PLAYER_REQUEST, an
    // agent with UI_MSG_SELECT_REQUEST. The two numberings are separate, so both lines must test
    // the same condition.
    const SelectRequestMsg request = {SELECT_REQUEST_ONLY, member.player ? member.player : member.agent};
    NotifyWindows(member.player ? UI_MSG_SELECT_PLAYER_REQUEST : UI_MSG_SELECT_REQUEST, request);
}

void SelectMember(u32 index) {
    // There are keys for twelve members. A key beyond the end of the list does nothing.
    if (const std::vector<Member> members = ListMembers(false); index < members.size())
        Select(members[index]);
}

// If the player is dead, this includes members who are out of sight, because the camera can follow them.
void SelectNextMember(bool forward) {
    // Going backward is the same search on the reversed list, so the code below only has to handle
    // one direction.
    std::vector<Member> members = ListMembers(true);
    if (!forward)
        std::ranges::reverse(members);
    const bool isDead = AgentViewGetStateFlags(CharCliGetOwnAgentId()) & AV_STATE_DEAD;
    // A dead player steps on from the agent in focus, a living one from the selected agent.
    const u32 current = isDead ? AgentViewGetFocusAgent() : AgentViewGetSelection();
    // Start after the current member, and end with it.
    const auto found = std::ranges::find(members, current, &Member::agent);
    // With members A, B, C and B as the current one, the order becomes C, A, B. Backward, C, B, A
    // becomes A, C, B. If nothing is selected, or the agent isn't a member, the search starts at
    // the first entry of the list.
    if (current && found != members.end())
        std::ranges::rotate(members, found + 1);
    // A living player skips members for whom AgentViewGetKind returns 0. The current member comes
    // last and is selected again if no other one qualifies.
    for (const Member& member : members)
        if (isDead || AgentViewGetKind(member.agent))
            return Select(member);
}

// Heroes and pets. The keys use the numbers that the party window displays.

const HeroData* FindHero(u32 index) {
    // The index counts from 0. The result is null if there is no hero at this position or no data
    // for the hero, so callers have to check it.
    const PartyHero* hero = HeroAtIndex(index);
    return hero ? CharCliFindHeroData(hero->hero) : nullptr;
}

void ToggleHeroCommander(u32 index) {
    if (const HeroData* hero = FindHero(index))
        NotifyWindows(UI_MSG_HERO_COMMANDER_TOGGLE, hero->hero);
}

void TogglePetCommander(u32 number) {           // 0: the player's pet
    u32 owner = CharCliGetOwnAgentId();
    // Numbers from 1 stand for the heroes, so number 1 is the hero at index 0. A missing hero
    // leaves the owner at 0, which ends the function below.
    if (number) {
        const HeroData* hero = FindHero(number - 1);
        owner = hero ? hero->agent : 0;
    }
    if (!owner)
        return;
    PetData pet;
    // CharCliNextPet advances the cursor itself. The first pet of the owner ends the loop.
    for (u32 cursor = 0; CharCliNextPet(cursor, pet);)
        if (pet.owner == owner)
            return NotifyWindows(UI_MSG_PET_COMMANDER_TOGGLE, pet.agent);
}

// While actions are suppressed, the key toggles whether the hero uses the skill automatically.
void UseHeroSkill(u32 index) {
    // The index runs through the skill bars of the heroes one after another. With 8 slots, index
    // 19 is slot 3 of the hero at index 2, both counted from 0.
    const HeroData* hero = FindHero(index / SKILLBAR_SLOTS);
    const u32 slot = index % SKILLBAR_SLOTS;
    // Empty slots are ignored, also when the key would only toggle automatic use.
    if (!hero || !CharCliGetSkillbarSlot(hero->agent, slot).skill)
        return;
    // This test comes first, so that a skill in use isn't cancelled while GM_KEY_SUPPRESS is held.
    // Otherwise a second press cancels the skill instead of using it again.
    if (g_view.suppressesActions)
        CharCliSendSlotCommand(hero->agent, slot);
    else if (CharCliSkillbarIsSlotActive(hero->agent, slot))
        CharCliSkillbarCancelHeroSkill(hero->agent, slot);
    else
        CharCliSkillbarUseHeroSkill(hero->agent, slot, AgentViewGetEffectiveTarget());
}

// Windows

// Opens or closes a template window. The keys are in the same order as the windows.
void ToggleTemplates(Press press) {
    // The index is added to the first window, so the order of the TEMPLATE_WINDOW values must
    // match the order of the key commands.
    const u32 window = TEMPLATE_WINDOW_LOAD_EQUIPMENT + press.index, ownAgent = CharCliGetOwnAgentId();
    const bool isEquipment = window == TEMPLATE_WINDOW_LOAD_EQUIPMENT || window == TEMPLATE_WINDOW_SAVE_EQUIPMENT;
    const u32 type = isEquipment ? TEMPLATE_EQUIPMENT : TEMPLATE_SKILLS;
    const bool isPvpCharacter = CharCliIsOwnFlag800();
    if (isEquipment && !isPvpCharacter)             // only PvP characters have equipment templates
        return;
    // This relies on the GM_WINDOW values of the template windows having the same order as the
    // TEMPLATE_WINDOW values. Closing is handled before the switch, so the ban on saving for
    // observers only applies to opening.
    const bool isOpen = GmViewGetWindow(GM_WINDOW_TEMPLATE_CODE_EQUIP + window);
    if (isOpen)
        return NotifyWindows(UI_MSG_TEMPLATE_WINDOW_CLOSE, TemplateWindow(window));
    switch (window) {
    case TEMPLATE_WINDOW_LOAD_EQUIPMENT:
    case TEMPLATE_WINDOW_LOAD_SKILLS: {
        const TemplateLoadMsg load = {type, ownAgent};
        return NotifyWindows(UI_MSG_TEMPLATE_LOAD_OPEN, load);
    }
    case TEMPLATE_WINDOW_MANAGE: {
        const TemplateManageMsg manage;
        return NotifyWindows(UI_MSG_TEMPLATE_MANAGE_OPEN, manage);
    }
    case TEMPLATE_WINDOW_SAVE_EQUIPMENT:
    case TEMPLATE_WINDOW_SAVE_SKILLS: {
        if (MsCliIsObserving())                     // an observer would save an empty skill bar
            return;
        const TemplateSaveMsg save = {type, ownAgent};
        return NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, save);
    }
    }
}

void BeginChat(Press press) {
    // With Control, the chat starts a whisper to the selected player. If the selection yields no
    // player name, nothing happens.
    if (!press.withControl) {
        GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_OPEN);
        GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_FOCUS);
    } else if (const char16_t* name = CharCliGetPlayerPlainName(AgentViewGetPlayerNumber(AgentViewGetSelection()))) {
        GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_WHISPER, name);
    }
}

// Besides sending the request, this stops the character's walking and tells the compass that no
// flag is being placed any more.
void Cancel(Press) {
    CharCliSendRequest46();
    CharCliReportPosition();
    GmWalkSuspend();
    GmViewSendToChild(GM_CHILD_COMPASS, COMPASS_MSG_COMMAND_KEY, COMPASS_NO_FLAG);
}

// Targets

u32 GetEnemyMask() { return MsCliGetInstanceType() == MS_COMBAT ? AV_ENEMIES | AV_NO_DEAD : AV_ALLIES | AV_NO_FOCUS; }
// Outside combat the ally key only reaches residents and agents for hire. In combat the mask is
// wider, and AV_NO_FOCUS is left out for observers.
u32 GetAllyMask() {
    if (MsCliGetInstanceType() != MS_COMBAT)
        return AV_RESIDENTS | AV_HIREABLE;
    return AV_ALLIES | AV_ANIMALS | AV_FRIENDS | AV_RESIDENTS | AV_RESIDENTS_LAST |
           (MsCliIsObserving() ? 0 : u32(AV_NO_FOCUS));
}
constexpr u32 OBJECT_MASK = AV_KIND_GADGET | AV_KIND_ITEM | AV_NO_RESERVED_ITEMS;
void SelectNext(u32 mask, bool forward) { forward ? AgentViewTargetNext(mask) : AgentViewTargetPrev(mask); }

void FlipNames(bool& flips, bool isDown) {
    // The flag is set before the names are refreshed, so that the refresh already sees the new
    // state.
    flips = isDown;
    GmViewShowNames();
}

// This is checked only when the keys are registered. GmViewOnKeyDown doesn't test it again.
enum Users { PLAYERS, OBSERVERS_TOO };
struct Row {
    // The row covers the commands from command up to, but not including, command + count.
    u32 command, count;
    Users users;
    void (*press)(Press) = nullptr;             // null: GmWalk or a window handles the command
    void (*release)() = nullptr;
};
// Ranges must not overlap, because FindRow takes the first match. Where numbering continues in a
// second row, that row adds the offset: the first key of GM_KEY_MEMBER_9 selects index 8, the
// ninth member. In rows with a next and a previous key, index 0 is next, and comparing Shift with
// the index gives the direction: index 0 without Shift and index 1 with Shift both go forward.
constexpr Row ROWS[] = {
    {GM_KEY_ACT, 1, OBSERVERS_TOO, [](Press) { GmViewActOn(AgentViewGetEffectiveTarget(), 0); }},
    {GM_KEY_FOLLOW, 1, PLAYERS, [](Press) { GmViewActOn(AgentViewGetEffectiveTarget(), 0, true); }},
    {GM_KEY_CANCEL, 1, PLAYERS, Cancel},
    {GM_KEY_DROP_BUNDLE, 1, PLAYERS, [](Press) { CharCliSendDropBundle(); }},
    {GM_KEY_SUPPRESS, 1, OBSERVERS_TOO, [](Press) { g_view.suppressesActions = true; },
     [] { g_view.suppressesActions = false; }},
    {GM_KEY_SKILL, 8, PLAYERS, [](Press press) { GmSkUseSkillbarSlot(CharCliGetOwnAgentId(), press.index); }},
    {GM_KEY_WEAPON_SET, 4, PLAYERS,
     [](Press press) { GmViewSendToChild(GM_CHILD_WEAPON_BAR, WEAPON_BAR_SWITCH, press.index); }},
    {GM_KEY_NEXT_WEAPON_SET, 1, PLAYERS,
     [](Press press) { GmViewSendToChild(GM_CHILD_WEAPON_BAR, WEAPON_BAR_CYCLE, !press.isShifted); }},

    {GM_KEY_STRAFE_LEFT, 2, PLAYERS},
    {GM_KEY_TURN_LEFT, 2, PLAYERS},
    {GM_KEY_BACKWARD, 2, PLAYERS},
    {GM_KEY_TURN_AROUND, 1, PLAYERS},
    {GM_KEY_AUTORUN, 1, PLAYERS},
    {GM_KEY_FREE_LOOK, 1, OBSERVERS_TOO, [](Press) { GmCamSetFreeLook(true); }, [] { GmCamSetFreeLook(false); }},
    {GM_KEY_LOOK_BEHIND, 1, OBSERVERS_TOO, [](Press) { GmCamSetLookBehind(true); }, [] { GmCamSetLookBehind(false); }},
    {GM_KEY_ZOOM_IN, 2, OBSERVERS_TOO, [](Press press) { GmCamZoom(press.index ? -1 : 1); }},

    {GM_KEY_SHOW_OTHERS, 1, OBSERVERS_TOO, [](Press) { FlipNames(g_view.flipsOthersNames, true); },
     [] { FlipNames(g_view.flipsOthersNames, false); }},
    {GM_KEY_SHOW_TARGETS, 1, OBSERVERS_TOO, [](Press) { FlipNames(g_view.flipsTargetNames, true); },
     [] { FlipNames(g_view.flipsTargetNames, false); }},
    // Shift swaps the keys for the next and the previous target or party member.
    {GM_KEY_NEAREST_FOE, 1, OBSERVERS_TOO, [](Press) { AgentViewTargetNearest(GetEnemyMask()); }},
    {GM_KEY_NEXT_FOE, 1, OBSERVERS_TOO, [](Press press) { SelectNext(GetEnemyMask(), !press.isShifted); }},
    {GM_KEY_PREVIOUS_FOE, 1, OBSERVERS_TOO, [](Press press) { SelectNext(GetEnemyMask(), press.isShifted); }},
    {GM_KEY_NEAREST_ALLY, 1, OBSERVERS_TOO, [](Press) { AgentViewTargetNearest(GetAllyMask()); }},
    {GM_KEY_NEAREST_ITEM, 1, OBSERVERS_TOO, [](Press) { AgentViewTargetNearest(OBJECT_MASK); }},
    {GM_KEY_NEXT_ITEM, 2, OBSERVERS_TOO,
     [](Press press) { SelectNext(OBJECT_MASK, press.isShifted == bool(press.index)); }},
    {GM_KEY_MEMBER, 8, OBSERVERS_TOO, [](Press press) { SelectMember(press.index); }},
    {GM_KEY_MEMBER_9, 4, OBSERVERS_TOO, [](Press press) { SelectMember(8 + press.index); }},
    {GM_KEY_NEXT_MEMBER, 2, PLAYERS, [](Press press) { SelectNextMember(press.isShifted == bool(press.index)); }},
    {GM_KEY_SELF, 1, OBSERVERS_TOO, [](Press) { AgentViewSelect(CharCliGetOwnAgentId()); }},
    {GM_KEY_CLEAR_TARGET, 1, OBSERVERS_TOO, [](Press) { AgentViewSelect(0); }},
    {GM_KEY_CALLED_TARGET, 1, OBSERVERS_TOO,
     [](Press) {
         // Only the first call in the list counts. Player 0 makes Select treat the target as an
         // agent.
         if (!PyCliGetTargetCalls().empty())
             Select({PyCliGetTargetCalls().front().target, 0});
     }},

    {GM_KEY_FLAG, 4, OBSERVERS_TOO,
     [](Press press) { GmViewSendToChild(GM_CHILD_COMPASS, COMPASS_MSG_COMMAND_KEY, press.index); }},
    {GM_KEY_FLAG_4, 4, OBSERVERS_TOO,
     [](Press press) { GmViewSendToChild(GM_CHILD_COMPASS, COMPASS_MSG_COMMAND_KEY, 4 + press.index); }},
    {GM_KEY_CLEAR_FLAGS, 1, OBSERVERS_TOO, [](Press) { GmViewSendToChild(GM_CHILD_COMPASS, COMPASS_MSG_CLEAR_FLAGS); }},
    {GM_KEY_COMMAND_HERO, 3, OBSERVERS_TOO, [](Press press) { ToggleHeroCommander(press.index); }},
    {GM_KEY_COMMAND_HERO_4, 4, OBSERVERS_TOO, [](Press press) { ToggleHeroCommander(3 + press.index); }},
    {GM_KEY_COMMAND_PET, 4, OBSERVERS_TOO, [](Press press) { TogglePetCommander(press.index); }},
    {GM_KEY_COMMAND_PET_4, 4, OBSERVERS_TOO, [](Press press) { TogglePetCommander(4 + press.index); }},
    {GM_KEY_HERO_SKILL, 3 * SKILLBAR_SLOTS, PLAYERS, [](Press press) { UseHeroSkill(press.index); }},
    {GM_KEY_HERO_SKILL_4, 4 * SKILLBAR_SLOTS, PLAYERS,
     [](Press press) { UseHeroSkill(3 * SKILLBAR_SLOTS + press.index); }},

    {GM_KEY_CHAT, 1, OBSERVERS_TOO, BeginChat},
    {GM_KEY_TOGGLE_CHAT, 1, OBSERVERS_TOO,
     [](Press) {
         // The inner message asks for the present state, and its answer picks the message that
         // reverses it.
         GmViewSendToChild(GM_CHILD_CHAT, GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_IS_COLLAPSED) ? GM_CHAT_OPEN_FULL
                                                                                                 : GM_CHAT_COLLAPSE);
     }},
    {GM_KEY_REPLY, 1, OBSERVERS_TOO,
     [](Press) {
         GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_OPEN);
         GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_WHISPER, ChatEditGetLastWhisper());
     }},
    {GM_KEY_CLOSE_WINDOWS, 1, OBSERVERS_TOO,
     [](Press) {
         GmViewCloseWindows();
         GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_COLLAPSE);
     }},
    {GM_KEY_BAG, 4, PLAYERS,
     [](Press press) {  // an open inventory handles these keys itself
         // Opening comes last in the condition, so it is only tried if the other tests pass, and
         // the bag is only shown if the window did open.
         if (!GmViewGetWindow(GM_WINDOW_INVENTORY) && !GmViewIsStoryMap() && GmViewOpenWindow(GM_WINDOW_INVENTORY))
             GmViewSendToChild(GM_CHILD_WINDOW + u32(GM_WINDOW_INVENTORY), INV_SHOW_BAG, press.index);
     }},
    {GM_KEY_TEMPLATES, 5, OBSERVERS_TOO, ToggleTemplates},
    {GM_KEY_HERO, 2, PLAYERS},
    {GM_KEY_QUESTS, 2, PLAYERS},
    {GM_KEY_ALL_BAGS, 1, PLAYERS},
    {GM_KEY_MINIONS, 1, PLAYERS},
    {GM_KEY_WORLD_MAP, 1, OBSERVERS_TOO},
    {GM_KEY_MISSION_MAP, 1, OBSERVERS_TOO},
    {GM_KEY_FRIENDS, 2, OBSERVERS_TOO},
    {GM_KEY_SCORES, 1, OBSERVERS_TOO},
    {GM_KEY_PARTY, 1, OBSERVERS_TOO},
    {GM_KEY_OBSERVE, 1, OBSERVERS_TOO},
    {GM_KEY_PVP_EQUIPMENT, 1, OBSERVERS_TOO},
    {GM_KEY_HELP, 1, OBSERVERS_TOO},
};

// Returns the row that contains the command, or null. For commands before a row, the difference wraps around to a large
// number.
const Row* FindRow(u32 command) {
    // For a row with command 100 and count 4, command 103 gives 3 and matches, 104 gives 4 and
    // doesn't, and 99 gives 4294967295 and doesn't.
    const Row* row =
        std::ranges::find_if(ROWS, [command](const Row& row) { return command - row.command < row.count; });
    return row != std::end(ROWS) ? row : nullptr;
}

}  // namespace

// Observing, the map's flag and the free camera are read here, so a change in one of them only
// affects the registered keys after another call.
void GmViewRegisterKeys() {
    // Dropping the old hotkeys first lets this function be called repeatedly without leaving keys
    // that no longer apply.
    FrameUnregisterHotkeys(g_view.frame);
    for (const Row& row : ROWS) {
        if (row.users == PLAYERS && MsCliIsObserving())
            continue;
        for (u32 i = 0; i < row.count; ++i)
            FrameRegisterHotkey(g_view.frame, row.command + i, FRAME_HOTKEY_ANY);
    }
    if (MsCliHasMapFlag8())
        GmViewRegisterDevKeys();
    if (GmCamGetRequest(GM_CAM_FREE))
        GmCamRegisterFreeKeys(g_view.frame);
}

void GmViewOnKeyDown(const FrameKeyMsg& key) {
    // The developers' keys and the free camera take priority.
    const bool isFreeCamera = GmCamGetRequest(GM_CAM_FREE);
    if (GmViewOnDevKeyDown(key))
        return;
    if (isFreeCamera && GmCamFreeKeyDown(key.code))
        return;
    // During a cinematic, new presses of the game's keys are dropped. Releases still get through
    // in GmViewOnKeyUp.
    if (CiCliIsCinematicRunning())
        return;

    const Row* row = FindRow(key.code);
    if (!row)
        return;
    // While the world map is open, only the key that closes it works.
    if (g_view.worldMap == GmViewState::WorldMap::Open && key.code != GM_KEY_WORLD_MAP)
        return;
    if (row->press) {
        const bool isShiftHeld = key.modifiers & EvtModShift, isControlHeld = key.modifiers & EvtModControl;
        // FindRow guarantees that the index is below the row's count.
        row->press({key.code - row->command, isShiftHeld, isControlHeld});
        return;
    }
    // Keys without a function of their own open a window or move the character.
    if (GmViewToggleByCommand(key.code) || isFreeCamera)
        return;
    // This is reached only by commands that opened no window, and not with the free camera, so the
    // character stays put while the camera is flown.
    const bool isWalkKey = GmWalkKeyDown(key.code);
    if (isWalkKey)
        GmViewCloseNpcWindows();                // the character walks away from the NPC
}

// Releases aren't blocked by the world map, a cinematic or the free camera. Otherwise a key let go
// during one of them would leave its state on, such as suppressed actions or flipped names. A
// release without a handled press does no harm to the rows here, since their release functions
// only set a state to false.
void GmViewOnKeyUp(u32 command) {
    GmViewOnDevKeyUp(command);
    const Row* row = FindRow(command);
    if (row && row->release && !GmCommandIsHeld(command))       // another key for this command may still be held
        row->release();
    GmCamFreeKeyUp(command);
    GmWalkKeyUp(command);
}
