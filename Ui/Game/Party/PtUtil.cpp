/*
 * Answers the party windows' questions about the current map, parties, agents and heroes by
 * querying client state on each call; the only thing kept between calls is a constant empty map
 * record. Text helpers build encoded strings, and the agent and hero variants share one member
 * format so that both read alike. Calls need no particular order.
 */
#include "Ui/Game/Party/PtUtil.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstHero.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"

#include <algorithm>

bool PtUtilCanFormParty() { return !(MsCliGetMapFlags() & MAP_NO_PARTIES); }
bool PtUtilIsRegion2() { return GcGetRegion() == REGION_EUROPE; }

// The type is the index of a bit in the mask: type 4 gives 0x9BF3 >> 4 = 0x9BF, whose lowest bit
// is 1, while type 2 gives 0x26FC and 0. The range test must come first, because shifting a u32 by
// 32 or more is undefined.
bool PtUtilMapHasStartButton() {
    constexpr u32 mapTypesWithButton = 0x9BF3;      // a bit for each type
    constexpr u32 noButtonFlag = 0x1000000;
    const u32 type = MsCliGetMapType();
    return type < 32 && mapTypesWithButton >> type & 1 && !(MsCliGetMapFlags() & noButtonFlag);
}

bool PtUtilIsTownOfType4Or15() {
    return (MsCliGetMapType() == MAP_KIND_GUILD_HALL || MsCliGetMapType() == MAP_KIND_CHALLENGES) &&
           MsCliGetInstanceType() == MS_OUTPOST;
}

// An id outside the table yields the static empty record, so the returned reference stays valid
// and callers need no check.
const MapRecord& PtUtilGetMap() {
    static const MapRecord noMap;
    return MsCliGetMapId() < MAP_COUNT ? ConstMissionGet(MsCliGetMapId()) : noMap;
}
u32 PtUtilGetMapPartyLimit() { return PtUtilGetMap().maxParty; }

// Player number 0 means that the agent isn't a player, so it must then be an NPC to qualify.
bool PtUtilCanInviteAgent(u32 agent) {
    if (const u32 player = AgentViewGetPlayerNumber(agent))
        return !PyCliFindPlayer(PARTY_OWN, player) && !PyCliIsPlayerInInvitedParty(player);
    return AgentViewIsNpcFlag(agent) && !PyCliFindHenchman(PARTY_OWN, agent);
}

const char16_t* PtUtilGetTeamName(u32 team) {
    constexpr u32 numberedNameText = 2655;
    const u32 number = MsCliGetTeamRecordNumber(team);
    const char16_t* name = MsCliGetTeamName(team);
    return number ? TextEncodeIdArgs(numberedNameText, {{TextNum1, number}, {TextEncoded1, name}}) : name;
}

// Packs alpha, red, green and blue from the top byte down: alpha 0x80 with 0x12, 0x34, 0x56 gives
// 0x80123456.
GrColor PtUtilGetTeamColor(u32 colorIndex, u32 alpha) {
    const Color32 color = ConstColorGetTeamColor(colorIndex);
    return alpha << 24 | u32(color.r) << 16 | u32(color.g) << 8 | color.b;
}

// The first player in the list counts as the leader. An empty list and a missing name both give
// the fallback text.
const char16_t* PtUtilGetLeaderName(u32 party) {
    constexpr u32 unknownNameText = 3;
    const std::span<const PartyPlayer> players = PyCliGetPlayers(party);
    const char16_t* name = players.empty() ? nullptr : CharCliGetPlayerName(players.front().player);
    return name ? name : TextEncodeId(unknownNameText);
}

u32 PtUtilGetPartySize(u32 party) { return PtUtilGetPartySizeNoHenchmen(party) + u32(PyCliGetHenchmen(party).size()); }
u32 PtUtilGetPartySizeNoHenchmen(u32 party) {
    return PyCliGetExtraMemberCount(party) + u32(PyCliGetPlayers(party).size() + PyCliGetHeroes(party).size());
}

const char16_t* PtUtilFormatMember(u32 text, u32 agent, const char16_t* name) {
    // Either a primary profession or a known level is enough for the full format.
    if (!AgentViewGetProfessions(agent).primary && AgentViewGetLevel(agent) == AV_LEVEL_UNKNOWN)
        return name;
    return TextEncodeIdArgs(text, {{TextEncoded1, GmFormatAgentProfessionLevel(agent, true)}, {TextEncoded2, name}});
}

const char16_t* PtUtilGetAgentText(u32 agent) {
    return PtUtilFormatMember(PT_TEXT_MEMBER, agent, CharCliGetAgentName(agent));
}

const char16_t* PtUtilGetHeroText(const HeroData& hero) {
    const TextArg professions = {TextEncoded1, GmFormatProfessionLevel(hero.primary, hero.secondary, hero.level)};
    // A custom name is passed as a plain string, the others as encoded text.
    const TextArg name =
        hero.custom ? TextArg(TextStr2, hero.name) : TextArg(TextEncoded2, TextEncodeId(ConstHeroGet(hero.hero).name));
    return TextEncodeIdArgs(PT_TEXT_MEMBER, {professions, name});
}

std::vector<const HeroData*> PtUtilGetHeroesByProfession() {
    std::vector<const HeroData*> heroes;
    for (u32 cursor = 0; const HeroData* hero = CharCliNextHeroData(cursor);)
        if (hero->hero && hero->hero < HERO_COUNT && hero->primary && hero->primary < PROFESSION_COUNT)
            heroes.push_back(hero);
    // Stable, so heroes with the same primary profession keep the client's order.
    std::ranges::stable_sort(heroes, {}, &HeroData::primary);
    return heroes;
}

bool PtUtilIsMembershipEvent(u32 message) {
    return std::ranges::any_of(PT_MEMBERSHIP_EVENTS, [=](u32 event) { return event == message; });
}

// Category 4 gives 57833; 5 and above give TextIdNone.
u32 PtUtilSearchCategoryText(u32 category) {
    constexpr u32 texts[] = {57782, 57784, 57785, 57786, 57833};
    return category < std::size(texts) ? texts[category] : TextIdNone;
}
