#pragma once
#include "Game/Client/PyCli.h"
#include "Ui/UiSheet.h"

#include <vector>

// Functions and constants that the party windows share. Their strings are encoded strings (Engine/Text/Text.h).

struct MapRecord;
const MapRecord& PtUtilGetMap();                    // the current map
bool PtUtilCanFormParty();                          // on the current map
bool PtUtilMapHasStartButton();
bool PtUtilIsTownOfType4Or15();                     // an outpost where parties challenge each other
bool PtUtilIsRegion2();                             // the account is in the region where districts have many languages
u32  PtUtilGetMapPartyLimit();
bool PtUtilCanInviteAgent(u32 agent);               // a player or henchman who is neither a member nor invited

const char16_t* PtUtilGetTeamName(u32 team);
GrColor PtUtilGetTeamColor(u32 colorIndex, u32 alpha);              // `colorIndex`: 1 to 7
const char16_t* PtUtilGetLeaderName(u32 party);
u32  PtUtilGetPartySize(u32 party);
u32  PtUtilGetPartySizeNoHenchmen(u32 party);

// These return an agent's professions and level, followed by its name.
struct HeroData;
const char16_t* PtUtilGetAgentText(u32 agent);
const char16_t* PtUtilGetHeroText(const HeroData& hero);
std::vector<const HeroData*> PtUtilGetHeroesByProfession();         // all of the player's heroes
constexpr u32 PT_TEXT_MEMBER = 1222;                // a member's professions and level, then the name
// Inserts a member's professions, level and name into a string such as PT_TEXT_MEMBER. Returns only the name if the
// member is out of sight, because the professions and the level are unknown then.
const char16_t* PtUtilFormatMember(u32 text, u32 agent, const char16_t* name);

// Events that add or remove members of a party.
constexpr FrameEvent<PartyMsg> PT_MEMBERSHIP_EVENTS[] = {
    UI_MSG_PARTY_HENCHMAN_ADDED, UI_MSG_PARTY_HENCHMAN_REMOVED, UI_MSG_PARTY_HENCHMEN_CLEARED, UI_MSG_PARTY_HERO_ADDED,
    UI_MSG_PARTY_HERO_REMOVED, UI_MSG_PARTY_PLAYER_ADDED, UI_MSG_PARTY_PLAYER_REMOVED, UI_MSG_PARTY_EXTRA_MEMBERS,
};
bool PtUtilIsMembershipEvent(u32 message);

constexpr u32 PT_SEARCH_CATEGORY_ORDER[] = {1, 2, 0, 4, 3};         // in display order
u32  PtUtilSearchCategoryText(u32 category);        // returns a text id

enum : u32 {
    PT_FILE_REQUESTS = 265'576,                    // 128 x 16, cells of 32 x 16: request received, sent, both
    PT_FILE_ICONS = 917'001,                       // 256 x 64, cells of 22 x 22: PtIcon
    PT_FILE_ASSIST,                                // 64 x 32, cells of 32 x 16: left and right, then both highlighted
    PT_FILE_COMMANDER,                             // 64 x 32, cells of 20 x 20: closed, open
    PT_FILE_TEAM,                                  // 128 x 64, cells of 32 x 32: see PtObserve.cpp
    PT_FILE_MODES,                                 // 128 x 64, cells of 22 x 22: available, selected, disabled (twice)
};
enum PtIcon : u32 {
    PT_ICON_INVITE = 6, PT_ICON_INVITE_DOWN, PT_ICON_INVITE_DISABLED,
    PT_ICON_READY = 19, PT_ICON_NOT_READY,
};
constexpr UiSheet PT_ICONS = {PT_FILE_ICONS, {256, 64}, {22, 22}}, PT_MODES = {PT_FILE_MODES, {128, 64}, {22, 22}};
