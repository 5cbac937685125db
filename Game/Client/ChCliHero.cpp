/*
 * Keeps the client's records of the player's heroes and pets, and tells the windows when they
 * change. Hero data enters a pool first; activating a hero then links its pool entry to an agent
 * through a second record, which is found by the agent's number, as pets are. Most functions check
 * their precondition, change the state in CharCliContext and then broadcast an event, so windows
 * that react to it read the new state. The player's unanswered orders are kept apart from the
 * server's values, and the getters for flag, mode and target prefer them.
 */
#include "Game/Client/ChCliHero.h"

#include "Base/rtl/Log.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/ClientPoint.h"
#include "Game/Const/ConstCostume.h"
#include "Item/ItCli.h"

namespace {

CharCliContext& GetContext() { return CharCliContext::Get(); }
HeroData* FindHeroData(u32 hero) { return GetContext().heroPool.Find(hero); }

// The hero number is the key of the pool. A second record for the same hero is logged and dropped,
// so the first one stays as it was and the windows hear nothing.
void AddHeroData(HeroData data) {
    if (FindHeroData(data.hero))
        return LogPrintf(LOG_ERROR, "HeroDataAdd (hero %d, level %d): Hero already added", data.hero, data.level);
    NotifyWindows(UI_MSG_HERO_ADDED, GetContext().heroPool.Insert(std::move(data)));
}

// Ends the link between hero and agent but leaves the hero in the pool, so HeroActivate can use
// the entry again. The event comes last: a window that looks up the agent while handling it no
// longer finds the hero, and has to use the copy that the event carries.
void DeactivateHero(const ActiveHero& active) {
    const ActiveHero hero = active;                         // a copy, because `active` is removed below
    if (HeroData* data = FindHeroData(hero.hero))
        data->agent = 0;
    GetContext().activeHeroes.Remove(hero.agent);
    // Pending orders are stored by agent. If they stayed, a later hero with the same agent number
    // would seem to have this hero's unanswered orders.
    GetContext().pendingHeroChanges.erase(hero.agent);
    NotifyWindows(UI_MSG_HERO_DEACTIVATED, hero);
}

// Sends the flag that the getter returns, which is the requested one while a request is pending,
// so the event and a later call of the getter agree.
void NotifyFlag(u32 agent) { NotifyWindows(UI_MSG_HERO_FLAG_SET, AgentPointMsg{agent, CharCliGetHeroFlag(agent)}); }
// Notifies the windows of the player's new order, whether it is a target or a mode. UI_MSG_HERO_MODE is only sent for
// the server's answer, because it makes the hero confirm the order in the chat.
void NotifyOrders(u32 agent) {
    // An agent without an active hero is skipped silently, because this also runs from the
    // callbacks of PendingHeroChanges.
    if (const ActiveHero* hero = CharCliFindHeroByAgent(agent))
        NotifyWindows(UI_MSG_HERO_TARGET, *hero);
}

const ItemInfo* FindEquippedItem(u32 inventory, u32 slot) {
    const u32 item = ItCliGetEquippedItem(inventory, slot, nullptr);
    return item ? ItCliFindItemInfo(item) : nullptr;
}

// The indices of HeroData::pieces, in the order of the equipment slots.
enum HeroPiece : u32 { PIECE_CHEST, PIECE_LEGS, PIECE_HEAD, PIECE_BOOTS, PIECE_GLOVES };

void SetPiece(HeroData& data, u32 piece, u32 model, const ItemInfo& item) {
    // The model fills the lower 16 bits and the dye material starts at bit 16: model 0x1234 with
    // material 2 becomes 0x00021234. A model above 0xFFFF would run into the material's bits.
    data.pieces[piece] = model | u32(item.dyeMaterial) << 16;
    data.colors[piece] = item.color;
}

// The player's costume replaces four pieces of the hero's equipment. `column` is the hero's profession, minus 1.
void ApplyBodyCostume(HeroData& data, u32 inventory, u32 column) {
    // This order differs from that of HeroPiece, so the parts are paired by name below and can't
    // be copied with a common index.
    enum CostumePart : u32 { PART_BOOTS, PART_LEGS, PART_GLOVES, PART_CHEST };
    const ItemInfo* costume = FindEquippedItem(inventory, EQUIP_COSTUME);
    const u32 row = costume ? ConstCostumeFindA(costume->model, 0) : 0;
    // Row 0 means that no costume is worn or that the item has no row. The hero then keeps the
    // pieces that were set before.
    if (!row)
        return;
    SetPiece(data, PIECE_CHEST, ConstCostumeGetAModel(row, PART_CHEST, column), *costume);
    SetPiece(data, PIECE_LEGS, ConstCostumeGetAModel(row, PART_LEGS, column), *costume);
    SetPiece(data, PIECE_BOOTS, ConstCostumeGetAModel(row, PART_BOOTS, column), *costume);
    SetPiece(data, PIECE_GLOVES, ConstCostumeGetAModel(row, PART_GLOVES, column), *costume);
}

// The player's head costume replaces the hero's headgear. `column` is the hero's profession, minus 1.
void ApplyHeadCostume(HeroData& data, u32 inventory, u32 column) {
    const ItemInfo* costume = FindEquippedItem(inventory, EQUIP_COSTUME_HEAD);
    const u32 row = costume ? ConstCostumeFindRow(costume->model, 0) : 0;
    if (row)
        SetPiece(data, PIECE_HEAD, ConstCostumeGetBModel(row, column), *costume);
}

// Replaces the hero's equipment with the costumes that the player's character displays.
void ApplyCostumes(HeroData& data, u32 inventory) {
    // These are the lower bits of the third and fourth pair in the equipment visibility: costume
    // has bits 4 and 5, costume head bits 6 and 7.
    enum : u32 { VISIBLE_COSTUME = 0x10, VISIBLE_HEAD_COSTUME = 0x40 };
    // The check must come before the subtraction below. Profession 0 would wrap around to column
    // 0xFFFFFFFF, while a profession equal to COSTUME_COLUMNS is still valid and gives the last
    // column.
    const bool hasProfession = data.primary > 0 && data.primary <= COSTUME_COLUMNS;
    if (!hasProfession)
        return;
    const u32 column = data.primary - 1;
    const u32 visibility = CharCliGetEquipVisibility();
    if (visibility & VISIBLE_COSTUME)
        ApplyBodyCostume(data, inventory, column);
    if (visibility & VISIBLE_HEAD_COSTUME)
        ApplyHeadCostume(data, inventory, column);
}

// Resets everything that CopyOwnCharacter sets, except for the name.
void ClearCopiedCharacter(HeroData& data) {
    data.custom = data.level = data.primary = data.secondary = 0;
    std::ranges::fill(data.pieces, 0);
    std::ranges::fill(data.colors, 0);
}

// Copies the player's character to the hero: level, professions, name and visible equipment.
void CopyOwnCharacter(HeroData& data, u32 packedAppearance) {
    const u32 ownAgent = CharCliGetOwnAgentId();
    data.custom = packedAppearance;
    data.level = CharCliGetAgentLevel(ownAgent);
    data.primary = CharCliGetPrimaryProfession(ownAgent);
    data.secondary = CharCliGetSecondaryProfession(ownAgent);
    const u32 inventory = ItCliGetInventoryAgent();
    if (!inventory)
        return;                                             // the equipment is still loading
    // Slots without an item are skipped in the loop, so without this reset they would keep the
    // pieces of an earlier copy.
    std::ranges::fill(data.pieces, 0);
    std::ranges::fill(data.colors, 0);
    for (u32 piece = 0; piece < HERO_PIECES; ++piece) {
        // Relies on the five equipment slots from EQUIP_CHEST on having the same order as
        // HeroPiece. Piece 2, for example, is the headgear and is read from slot EQUIP_CHEST + 2.
        if (const ItemInfo* item = FindEquippedItem(inventory, EQUIP_CHEST + piece))
            SetPiece(data, piece, item->model, *item);
    }
    // Has to follow the loop, because costumes overwrite the pieces of the normal equipment.
    ApplyCostumes(data, inventory);
    const char16_t* name = CharCliGetPlayerPlainName(CharCliGetOwnPlayer());
    // The size is in characters, not bytes. A missing name is stored as an empty string.
    StrCopyW(data.name, name ? name : u"", std::size(data.name));
}

}  // namespace

// The callbacks capture the agent's number rather than a pointer to the hero, and look the hero up
// when they run. Mode and target share a callback because one event covers both orders.
PendingHeroChanges::PendingHeroChanges(u32 agent)
    : flag([=] { NotifyFlag(agent); }), mode([=] { NotifyOrders(agent); }), target([=] { NotifyOrders(agent); }) {}

// Called when a hero joins the party.
void HeroActivate(u32 hero, u32 agent, u32 inventory, u32 mode) {
    if (GetContext().activeHeroes.Find(agent))
        return LogPrintf(LOG_ERROR,
                         "HeroActivate (hero %d, agent %d, inventoryId %d, aiMode %d): Hero already activated", hero,
                         agent, inventory, mode);
    HeroData* data = FindHeroData(hero);
    if (!data)
        return GameMsgRefuse(__func__, hero, "Hero not in hero pool");
    // Agent 0 marks a hero in the pool as inactive, so it can't be accepted as the agent of an
    // active one.
    if (!agent)
        return GameMsgRefuse(__func__, hero, "No agent");
    data->agent = agent;
    const ActiveHero& active = GetContext().activeHeroes.Insert(
        {.hero = hero, .agent = agent, .inventory = inventory, .mode = mode, .flag = {}, .target = 0});
    NotifyWindows(UI_MSG_HERO_ACTIVATED, active);
}

// Adds an ordinary hero. The fields that only a copy of the player's character needs keep their
// defaults.
void HeroDataAdd(u32 hero, u32 level, u32 primary, u32 secondary, u32 appearanceA, u32 appearanceB, u32 option,
                 u32 isDisabled) {
    AddHeroData({.hero = hero, .level = level, .primary = primary, .secondary = secondary,
             .appearance = {appearanceA, appearanceB}, .option = option, .isDisabled = isDisabled != 0});
}

// Adds a hero that is a copy of the player's character.
void CharCliOnMsg116(u32 hero, u32 level, u32 primary, u32 secondary, u32 appearanceA, u32 appearanceB, u32 option,
                     u32 isDisabled, u32 custom, u32 pieceA, u32 pieceB, u32 pieceC, u32 pieceD, u32 pieceE, u32 colorA,
                     u32 colorB, u32 colorC, u32 colorD, u32 colorE, const char16_t* name) {
    HeroData data{.hero = hero, .level = level, .primary = primary, .secondary = secondary,
                  .appearance = {appearanceA, appearanceB}, .option = option, .isDisabled = isDisabled != 0,
                  .custom = custom, .pieces = {pieceA, pieceB, pieceC, pieceD, pieceE},
                  .colors = {colorA, colorB, colorC, colorD, colorE}};
    // The name is only read if `custom` isn't 0, which is what marks the hero as a copy.
    if (custom)
        StrCopyW(data.name, name, std::size(data.name));
    AddHeroData(data);
}

void HeroDeactivate(u32 agent) {
    if (ActiveHero* active = GetContext().activeHeroes.Find(agent))
        DeactivateHero(*active);
    else
        LogPrintf(LOG_ERROR, "HeroDeactivate (agent %d): Hero not activated", agent);
}

// Only sets the mark in the pool. A hero that is active stays active, and the event is sent even
// if the hero was already disabled.
void HeroDisable(u32 hero) {
    HeroData* data = FindHeroData(hero);
    if (!data)
        return LogPrintf(LOG_ERROR, "HeroDisable (hero %d): Hero not in hero pool", hero);
    data->isDisabled = true;
    NotifyWindows(UI_MSG_HERO_DISABLED, *data);
}

void HeroEnable(u32 hero) {
    HeroData* data = FindHeroData(hero);
    if (!data)
        return LogPrintf(LOG_ERROR, "HeroEnable (hero %d): Hero not in hero pool", hero);
    data->isDisabled = false;
    NotifyWindows(UI_MSG_HERO_ENABLED, *data);
}

void CharCliHeroSetAppearance2(u32 hero, u32 value) {
    HeroData* data = FindHeroData(hero);
    if (!data)
        return GameMsgRefuse(__func__, hero, "Hero not in hero pool");
    data->appearance[1] = value;
    NotifyWindows(UI_MSG_HERO_APPEARANCE, *data);
}

// Takes an agent, unlike the functions above, and finds the pool entry through the active hero.
// Other agents are ignored without a log entry, and no event is sent.
void CharCliHeroSetLevel(u32 agent, u32 level) {
    const ActiveHero* active = GetContext().activeHeroes.Find(agent);
    if (HeroData* data = active ? FindHeroData(active->hero) : nullptr)
        data->level = level;
}

// Called when the server has moved or removed a hero's flag, or has answered the player's request to do so.
void CommandMoveToPoint(u32 agent, MapPoint point) {
    ActiveHero* active = GetContext().activeHeroes.Find(agent);
    if (!active)
        return LogPrintf(LOG_ERROR, "CommandMoveToPoint (agent %d, point %f, %f): Hero not activated", agent, point.x,
                         point.y);
    // While a request of the player is pending, CharCliGetHeroFlag returns the requested flag, and not `active->flag`.
    // So the displayed flag often stays the same.
    const MapPoint oldFlag = CharCliGetHeroFlag(agent);
    // The old flag has to be read before this line and the new one after OnAnswer, since both
    // steps can change what the getter returns. Suppose the flag is at A and the player has
    // requested B, so B is displayed. If the server's answer is B and ends the request, B stays
    // displayed and no event is needed. If the answer is A, the display goes back from B to A and
    // the windows are told.
    active->flag = ClientValidPointOrNone(point);
    GetContext().GetPendingHeroChanges(agent).flag.OnAnswer();
    if (CharCliGetHeroFlag(agent) != oldFlag)
        NotifyFlag(agent);
}

// The agent can belong to a hero or a pet, so both collections are searched, and an agent in
// neither is ignored.
void CharCliCompanionSetAiMode(u32 agent, u32 mode) {
    if (ActiveHero* active = GetContext().activeHeroes.Find(agent)) {
        active->mode = mode;
        // Comes before the event, so that windows which call CharCliGetHeroMode while handling it
        // see the state after the answer.
        GetContext().GetPendingHeroChanges(agent).mode.OnAnswer();
        NotifyWindows(UI_MSG_HERO_MODE, *active);
    }
    if (Pet* pet = GetContext().pets.Find(agent)) {
        pet->data.mode = mode;
        // A mode that arrives while the pet has a target leaves `freeMode` alone. With mode and
        // `freeMode` 1 and a target set, a new mode 0 changes only `mode`; without a target, both
        // become 0. This makes the order of calls matter: a mode meant for a target must arrive
        // after that target.
        if (!pet->data.target)
            pet->data.freeMode = mode;    // the pet returns to this mode without a target
        NotifyWindows(UI_MSG_PET_MODE, AgentValueMsg{agent, mode});
    }
}

// Changes the target only. Clearing a pet's target with 0 doesn't restore its mode here; that
// needs a call of CharCliCompanionSetAiMode.
void CharCliCompanionSetTarget(u32 agent, u32 target) {
    if (ActiveHero* active = GetContext().activeHeroes.Find(agent)) {
        active->target = target;
        GetContext().GetPendingHeroChanges(agent).target.OnAnswer();
        NotifyOrders(agent);
    }
    if (Pet* pet = GetContext().pets.Find(agent)) {
        pet->data.target = target;
        NotifyWindows(UI_MSG_PET_TARGET, AgentValueMsg{agent, target});
    }
}

void PetAdd(u32 agent, u32 owner, const char16_t* name, u32 composites, u32 compositeName, u32 mode) {
    if (GetContext().pets.Find(agent))
        return LogPrintf(LOG_ERROR, "PetAdd (agent %d, aiMode %d): Pet already added", agent, mode);
    // The name in the data stays null because the Pet entry owns the text. CopyPetData fills in
    // the pointer when the data is read. A new pet has no target, so its first mode is also its
    // free mode.
    const PetData data{.agent = agent, .owner = owner, .name = nullptr, .composites = composites,
                       .compositeName = compositeName, .mode = mode, .target = 0, .freeMode = mode};
    GetContext().pets.Insert({.agent = agent, .data = data, .name = name});
    NotifyWindows(UI_MSG_PET_ADDED, AgentValueMsg{agent, mode});
}

void PetRemove(u32 agent) {
    if (!GetContext().pets.Remove(agent))
        return LogPrintf(LOG_ERROR, "PetRemove (agent %d): Pet not added", agent);
    NotifyWindows(UI_MSG_PET_REMOVED, agent);
}

void PetRename(u32 agent, const char16_t* name) {
    Pet* pet = GetContext().pets.Find(agent);
    if (!pet)
        return LogPrintf(LOG_ERROR, "PetRename (agent %d): Pet data not reported", agent);
    // Replaces the text that earlier results of CharCliFindPet and CharCliNextPet point to, so
    // callers must not keep that pointer and should read the pet again after the event.
    pet->name = name;
    NotifyWindows(UI_MSG_PET_RENAMED, agent);
}

// For callers that don't know what the agent is. Both lookups come first, so an agent that is
// neither hero nor pet isn't logged as an error, as it would be by HeroDeactivate or PetRemove.
void CharCliHeroRemoveAgent(u32 agent) {
    if (ActiveHero* active = GetContext().activeHeroes.Find(agent))
        DeactivateHero(*active);
    if (GetContext().pets.Find(agent))
        PetRemove(agent);
}

// Turns the hero into a copy of the player's character, and displays that before the server has confirmed it. If
// `packedAppearance` is 0, the hero stops being a copy.
void CharCliHeroCopyOwnAppearance(u32 hero, u32 packedAppearance) {
    HeroData* data = FindHeroData(hero);
    if (!data)
        return GameMsgRefuse(__func__, hero, "Hero not in hero pool");
    if (packedAppearance)
        CopyOwnCharacter(*data, packedAppearance);
    else
        ClearCopiedCharacter(*data);
    NotifyWindows(UI_MSG_HERO_APPEARANCE, *data);
}

const ActiveHero* CharCliNextHero(u32& cursor) { return GetContext().activeHeroes.Next(cursor); }
const ActiveHero* CharCliFindHeroByAgent(u32 agent) { return GetContext().activeHeroes.Find(agent); }
MapPoint CharCliGetHeroFlag(u32 agent) {
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    // The hero is checked before the pending orders are touched, so they are only requested for
    // active heroes. Without a pending request, the server's value is returned.
    return hero ? GetContext().GetPendingHeroChanges(agent).flag.ValueOr(hero->flag) : MapPoint();
}
u32 CharCliGetHeroMode(u32 agent) {
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    // HERO_MODES stands for "no active hero" here, so callers must check for it before they use
    // the result as a mode.
    return hero ? GetContext().GetPendingHeroChanges(agent).mode.ValueOr(hero->mode) : u32(HERO_MODES);
}
u32 CharCliGetHeroTarget(u32 agent) {
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    // The result 0 means either no target or no active hero.
    return hero ? GetContext().GetPendingHeroChanges(agent).target.ValueOr(hero->target) : 0;
}
u32 CharCliGetHeroCount() { return GetContext().activeHeroes.Count(); }
const HeroData* CharCliNextHeroData(u32& cursor) { return GetContext().heroPool.Next(cursor); }
const HeroData* CharCliFindHeroData(u32 hero) { return FindHeroData(hero); }
u32 CharCliGetHeroDataCount() { return GetContext().heroPool.Count(); }

bool CharCliIsHeroDisabled(u32 hero) {
    const HeroData* data = FindHeroData(hero);
    // An unknown hero also gives false, so this can't be used to check whether the hero is in the
    // pool.
    return data && data->isDisabled;
}

// Copies the pet's data to `pet`. If `source` is null, clears `pet` and returns false.
static bool CopyPetData(const Pet* source, PetData& pet) {
    // Overwrites all of the caller's data in either case, so nothing from the previous pet remains
    // when a loop reaches its end.
    pet = source ? source->data : PetData();
    if (source)
        pet.name = source->name.c_str();
    return source;
}
bool CharCliNextPet(u32& cursor, PetData& pet) { return CopyPetData(GetContext().pets.Next(cursor), pet); }
bool CharCliFindPet(u32 agent, PetData& pet) { return CopyPetData(GetContext().pets.Find(agent), pet); }
