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
#include "Ui/Game/Skill/SkListGrouping.h"

#include <algorithm>

void GmApiApplyCameraPrefs() {
    GmCamSetFov(f32(PrGetInt(PrIntCameraFov)));
    GmCamSetSensitivity(f32(PrGetInt(PrIntCameraRotationSpeed)) / 100);
}

// Returns the values that a preference can have. Each entry consists of a value and the code that is stored for it. The
// first one is the default.
std::span<const GmListOrder> GmApiListOrder(u32 listKind) {
    static constexpr GmListOrder partyOrders[] = {{1, 0}, {0, 1}};      // 1: a plain list, 0: in pairs
    static constexpr GmListOrder skillGroupings[] = {
        {SKLIST_GROUP_ATTRIBUTE, 0},  {SKLIST_GROUP_CHAPTER, 1},  {SKLIST_GROUP_COST, 2}, {SKLIST_GROUP_RARITY, 7},
        {SKLIST_GROUP_PROFESSION, 3}, {SKLIST_GROUP_RECHARGE, 4}, {SKLIST_GROUP_TYPE, 5}, {SKLIST_GROUP_ACTIVATION, 6},
    };
    static constexpr GmListOrder skillFiltersOrViews[] = {{2, 2}, {0, 0}, {1, 1}};
    switch (listKind) {
    case PrIntAutoTournPartySort: return partyOrders;
    case PrIntSkillListSortMethod: return skillGroupings;
    case PrIntSkillListFilterRarity:
    case PrIntSkillListViewMode: return skillFiltersOrViews;
    default: return {};
    }
}

// There is a mission that only counts as completed after all three of its parts.
static bool IsThreePartMissionCompleted() {
    constexpr u32 parts[] = {116, 117, 118};
    constexpr u32 completedMaps = 1, completedInHardMode = 3;           // sets of CharCliGetIdSet
    return std::ranges::all_of(parts, [](u32 part) {
        return CharCliGetIdSet(completedMaps).Get(part) || CharCliGetIdSet(completedInHardMode).Get(part);
    });
}

// In two worlds, some missions are locked until the player has completed the quest that leads to them.
static bool IsMissionLocked(u32 map) {
    constexpr u32 noQuest = 1440, startsWithQuest = 0x100, worldsWithLocks[] = {4, 5};
    const MapRecord& record = ConstMissionGet(map);
    const bool isInWorldWithLocks = std::ranges::count(worldsWithLocks, record.world);
    if (!isInWorldWithLocks || !(record.flags & startsWithQuest) || record.quest == noQuest)
        return false;
    const bool isMissionCompleted = CharCliGetIdStateA(map);            // with or without the bonus
    return !isMissionCompleted && !CharCliGetQuestFlags().Get(record.quest);
}

// Returns the map's type or, for missions that are still locked, that of an outpost.
u32 GmApiMapCategory(u32 map) {
    constexpr u32 outpostCategory = 10, missionInThreeParts = 38;
    if (map == missionInThreeParts)
        return IsThreePartMissionCompleted() ? u32(MAP_KIND_MISSION) : outpostCategory;
    return IsMissionLocked(map) ? outpostCategory : ConstMissionGet(map).kind;
}

f32 GmApiReadingTime(const char16_t* shownText) { return f32(std::u16string_view(shownText).size()) * 0.075f + 1; }

// Returns the name of the type of upgrade that an item unlocks, or TextIdNone.
u32 GmApiUnlockTextId(u32 itemType, u32 itemFlags) {
    constexpr u32 inscription = 39906, insignia = 53717, rune = 8629;
    constexpr u32 anyArmor = 0;                 // for upgrades that fit all pieces of armour
    static constexpr u32 armor[] = {anyArmor,        ITEM_TYPE_BOOTS, ITEM_TYPE_CHEST,
                                    ITEM_TYPE_GLOVES, ITEM_TYPE_HEAD,  ITEM_TYPE_LEGS};
    // The text ids for the two types of upgrade of each weapon. 0: there is no prefix.
    static constexpr struct { u32 type, prefix, suffix; } weapons[] = {
        {ITEM_TYPE_AXE, 8624, 8636},      {ITEM_TYPE_BOW, 8625, 8637},     {ITEM_TYPE_HAMMER, 8626, 8638},
        {ITEM_TYPE_STAFF, 8627, 8639},    {ITEM_TYPE_SWORD, 8628, 8640},   {ITEM_TYPE_DAGGERS, 21694, 21697},
        {ITEM_TYPE_SCYTHE, 39535, 39539}, {ITEM_TYPE_SPEAR, 39536, 39540}, {ITEM_TYPE_FOCUS, 0, 39659},
        {ITEM_TYPE_ROD, 0, 39660},        {ITEM_TYPE_SHIELD, 0, 39661},
    };
    if (itemFlags & ITEM_INSCRIPTION)
        return inscription;
    if (std::ranges::count(armor, itemType))
        return itemFlags & ITEM_PREFIX ? insignia : rune;
    for (const auto& weapon : weapons) {
        if (weapon.type != itemType)
            continue;
        if (weapon.prefix && itemFlags & ITEM_PREFIX)
            return weapon.prefix;
        if (itemFlags & ITEM_SUFFIX)
            return weapon.suffix;
    }
    return TextIdNone;
}

static bool IsPlayerDead() { return AgentViewGetStateFlags(CharCliGetOwnAgentId()) & AV_STATE_DEAD; }

bool GmApiCanFollowPlayer(u32 player) {
    if (MsCliIsObserving() || player == MsCliGetPlayerNumber())
        return true;
    return IsPlayerDead() && PyCliFindPlayer(PARTY_OWN, player);
}

bool GmApiCanFollowAgent(u32 agent) {
    if (const u32 player = AgentViewGetPlayerNumber(agent))
        return GmApiCanFollowPlayer(player);
    if (!agent)
        return false;
    if (MsCliIsObserving() || agent == CharCliGetOwnAgentId())
        return true;
    return IsPlayerDead() && (PyCliFindHero(PARTY_OWN, agent) || PyCliFindHenchman(PARTY_OWN, agent));
}
