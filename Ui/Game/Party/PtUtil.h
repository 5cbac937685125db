#pragma once
#include "Engine/Frame/Frame.h"

// What the windows about parties share. Texts are coded.

bool PtUtilCanFormParty();                          // on this map
bool PtUtilMapHasStartButton();
bool PtUtilIsTownOfType4Or15();                     // an outpost in which parties challenge each other
bool PtUtilIsRegion2();                             // the account's, whose districts have many languages
u32  PtUtilGetMapPartyLimit();
bool PtUtilCanInviteAgent(u32 agent);               // a player or a henchman who is not along or invited yet

const char16_t* PtUtilGetTeamName(u32 team);
const char16_t* PtUtilGetLeaderName(u32 party);
u32  PtUtilGetPartySize(u32 party);
u32  PtUtilGetPartySizeNoHenchmen(u32 party);

// The events with which a party grows or shrinks. Their records begin with PartyMsg.
bool PtUtilIsMembershipEvent(u32 message);
void PtUtilRegisterMembershipEvents(HFrame frame);

constexpr u32 PT_SEARCH_CATEGORY_ORDER[] = {1, 2, 0, 4, 3};         // as they are shown
u32  PtUtilSearchCategoryText(u32 category);        // text id
