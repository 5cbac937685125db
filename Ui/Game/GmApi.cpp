#include "Ui/Game/GmApi.h"
#include "Base/Platform/Pr.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstMission.h"
#include "Item/ItCli.h"
#include "Ui/Game/GmCam.h"

#include <algorithm>

void GmApiApplyCameraPrefs() {
    GmCamSetFov(f32(PrGetInt(PrIntCameraFov)));
    GmCamSetSensitivity(f32(PrGetInt(PrIntCameraRotationSpeed)) / 100);
}

// Returns the values that a preference can have, each with the code that is stored for it. The first one is the
// default.
std::span<const GmListOrder> GmApiListOrder(u32 listKind) {
    static constexpr GmListOrder tournaments[] = {{1, 0}, {0, 1}}, threeEntries[] = {{2, 2}, {0, 0}, {1, 1}};
    static constexpr GmListOrder groupings[] = {{0, 0}, {1, 1}, {2, 2}, {3, 7}, {4, 3}, {5, 4}, {6, 5}, {7, 6}};
    switch (listKind) {
    case PrIntAutoTournPartySort: return tournaments;
    case PrIntSkillListSortMethod: return groupings;
    case PrIntSkillListFilterRarity:
    case PrIntSkillListViewMode: return threeEntries;
    default: return {};
    }
}

// Returns the map's type or, for missions that are still locked, that of an outpost.
u32 GmApiMapCategory(u32 map) {
    constexpr u32 outpostCategory = 10, missionInThreeParts = 38, parts[] = {116, 117, 118};
    constexpr u32 completedMaps = 1, completedInHardMode = 3;           // sets of CharCliGetIdSet
    constexpr u32 noQuest = 1440, startsWithQuest = 0x100, worldsWithLocks[] = {4, 5};
    if (map == missionInThreeParts) {           // it counts as played after all three parts
        const auto isCompleted = [](u32 part) {
            return CharCliGetIdSet(completedMaps).Get(part) || CharCliGetIdSet(completedInHardMode).Get(part);
        };
        return std::ranges::all_of(parts, isCompleted) ? u32(MAP_KIND_MISSION) : outpostCategory;
    }
    // In two worlds, some missions are locked until the player has completed the quest that leads to them.
    const MapRecord& record = ConstMissionGet(map);
    const bool isCompleted = CharCliGetIdStateA(map);                  // in either mode
    const bool isLocked = std::ranges::count(worldsWithLocks, record.world) && record.flags & startsWithQuest &&
                          !isCompleted && record.quest != noQuest && !CharCliGetQuestFlags().Get(record.quest);
    return isLocked ? outpostCategory : record.kind;
}

f32 GmApiReadingTime(const char16_t* shownText) { return f32(std::u16string_view(shownText).size()) * 0.075f + 1; }

u32 GmApiUnlockTextId(u32 itemType, u32 itemFlags) {
    constexpr u32 inscription = 39906, insignia = 53717, rune = 8629;
    // Item types, and the text ids for the two types of upgrade of each weapon. 0: there is no prefix.
    static constexpr u32 armor[] = {0, 4, 7, 13, 16, 19};
    static constexpr struct { u32 type, prefix, suffix; } weapons[] = {
        {2, 8624, 8636},    {5, 8625, 8637},    {15, 8626, 8638},   {26, 8627, 8639}, {27, 8628, 8640},
        {32, 21694, 21697}, {35, 39535, 39539}, {36, 39536, 39540}, {12, 0, 39659},   {22, 0, 39660},
        {24, 0, 39661},
    };
    if (itemFlags & ITEM_INSCRIPTION)
        return inscription;
    if (std::ranges::count(armor, itemType))
        return itemFlags & ITEM_PREFIX ? insignia : rune;
    for (const auto& weapon : weapons) {
        if (weapon.type == itemType && weapon.prefix && itemFlags & ITEM_PREFIX)
            return weapon.prefix;
        if (weapon.type == itemType && itemFlags & ITEM_SUFFIX)
            return weapon.suffix;
    }
    return TextIdNone;
}

static bool IsPlayerDead() { return AgentViewGetStateFlags(CharCliGetOwnAgentId()) & AV_STATE_DEAD; }

bool GmApiCanFollowPlayer(u32 player) {
    return MsCliIsObserving() || player == MsCliGetPlayerNumber() ||
           (IsPlayerDead() && PyCliFindPlayer(PARTY_OWN, player));
}

bool GmApiCanFollowAgent(u32 agent) {
    if (const u32 player = AgentViewGetPlayerNumber(agent))
        return GmApiCanFollowPlayer(player);
    return agent && (MsCliIsObserving() || agent == CharCliGetOwnAgentId() ||
                     (IsPlayerDead() && (PyCliFindHero(PARTY_OWN, agent) || PyCliFindHenchman(PARTY_OWN, agent))));
}
