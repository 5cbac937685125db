#pragma once
#include "Game/Client/PyCli.h"
#include "Ui/UiSheet.h"

#include <vector>

// What the windows about parties share. Texts are coded.

struct MapRecord;
const MapRecord& PtUtilGetMap();                    // that the player is in
bool PtUtilCanFormParty();                          // on this map
bool PtUtilMapHasStartButton();
bool PtUtilIsTownOfType4Or15();                     // an outpost in which parties challenge each other
bool PtUtilIsRegion2();                             // the account's, whose districts have many languages
u32  PtUtilGetMapPartyLimit();
bool PtUtilCanInviteAgent(u32 agent);               // a player or a henchman who is not along or invited yet

const char16_t* PtUtilGetTeamName(u32 team);
GrColor PtUtilGetTeamColor(u32 colorIndex, u32 alpha);              // 1 to 7
const char16_t* PtUtilGetLeaderName(u32 party);
u32  PtUtilGetPartySize(u32 party);
u32  PtUtilGetPartySizeNoHenchmen(u32 party);

// A name behind its professions and level.
struct HeroData;
const char16_t* PtUtilGetAgentText(u32 agent);
const char16_t* PtUtilGetHeroText(const HeroData& hero);
std::vector<const HeroData*> PtUtilGetHeroesByProfession();         // all that the player owns
constexpr u32 PT_TEXT_MEMBER = 1222;

// The events with which a party grows or shrinks. Their records begin with PartyMsg.
constexpr u32 PT_MEMBERSHIP_EVENTS[] = {
    UI_MSG_PARTY_HENCHMAN_ADDED, UI_MSG_PARTY_HENCHMAN_REMOVED, UI_MSG_PARTY_HENCHMEN_CLEARED, UI_MSG_PARTY_HERO_ADDED,
    UI_MSG_PARTY_HERO_REMOVED, UI_MSG_PARTY_PLAYER_ADDED, UI_MSG_PARTY_PLAYER_REMOVED, UI_MSG_PARTY_EXTRA_MEMBERS,
};
bool PtUtilIsMembershipEvent(u32 message);

constexpr u32 PT_SEARCH_CATEGORY_ORDER[] = {1, 2, 0, 4, 3};         // as they are shown
u32  PtUtilSearchCategoryText(u32 category);        // text id

enum : u32 {
    PT_FILE_REQUESTS = 265'576,                    // 128 x 16: three of 32 x 16, received, sent and both
    PT_FILE_ICONS = 917'001,                       // 256 x 64: those of PtIcon, 22 x 22
    PT_FILE_ASSIST,                                // 64 x 32: four of 32 x 16; to the left and right, then both lit
    PT_FILE_COMMANDER,                             // 64 x 32: two of 20 x 20, closed and open
    PT_FILE_TEAM,                                  // 128 x 64: six of 32 x 32, see PtObserve.cpp
    PT_FILE_MODES,                                 // 128 x 64: for both modes free to choose, chosen, disabled; 22 x 22
};
enum PtIcon : u32 {
    PT_ICON_INVITE = 6, PT_ICON_INVITE_DOWN, PT_ICON_INVITE_DISABLED,
    PT_ICON_READY = 19, PT_ICON_NOT_READY,
};
constexpr UiSheet PT_ICONS = {PT_FILE_ICONS, {256, 64}, {22, 22}}, PT_MODES = {PT_FILE_MODES, {128, 64}, {22, 22}};
