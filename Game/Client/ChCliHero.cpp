#include "Game/Client/ChCliHero.h"

#include "Base/rtl/Log.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/ClientPoint.h"
#include "Game/Const/ConstCostume.h"
#include "Item/ItCli.h"

namespace {

CharCliContext& Context() { return CharCliContext::Get(); }
HeroData* FindData(u32 hero) { return Context().heroPool.Find(hero); }

void AddData(HeroData data) {
    if (FindData(data.hero))
        return LogPrintf(LOG_ERROR, "HeroDataAdd (hero %d, level %d): Hero already added", data.hero, data.level);
    NotifyWindows(UI_MSG_HERO_ADDED, Context().heroPool.Insert(std::move(data)));
}

void Deactivate(ActiveHero& active) {
    const ActiveHero hero = active;
    if (HeroData* data = FindData(hero.hero))
        data->agent = 0;
    Context().heroes.Remove(hero.agent);
    Context().pendingHeroChanges.erase(hero.agent);
    NotifyWindows(UI_MSG_HERO_DEACTIVATED, hero);
}

void TellFlag(u32 agent) { NotifyWindows(UI_MSG_HERO_FLAG_SET, AgentPointMsg{agent, CharCliGetHeroFlag(agent)}); }
// Of the mode, too: what a hero says to a new one is for the server's answer.
void TellOrders(u32 agent) {
    if (const ActiveHero* hero = CharCliFindHeroByAgent(agent))
        NotifyWindows(UI_MSG_HERO_TARGET, *hero);
}

// A piece of a composite figure that shows an item.
u32 PieceOf(u32 model, const ItemInfo& item) { return model | u32(item.dyeMaterial) << 16; }

}  // namespace

PendingHeroChanges::PendingHeroChanges(u32 agent)
    : flag([=] { TellFlag(agent); }), mode([=] { TellOrders(agent); }), target([=] { TellOrders(agent); }) {}

void HeroActivate(u32 hero, u32 agent, u32 inventory, u32 mode) {
    if (Context().heroes.Find(agent))
        return LogPrintf(LOG_ERROR,
                         "HeroActivate (hero %d, agent %d, inventoryId %d, aiMode %d): Hero already activated", hero,
                         agent, inventory, mode);
    HeroData* data = FindData(hero);
    if (!data)
        return GameMsgRefuse(__func__, hero, "Hero not in hero pool");
    if (!agent)
        return GameMsgRefuse(__func__, hero, "No agent");
    data->agent = agent;
    NotifyWindows(UI_MSG_HERO_ACTIVATED, Context().heroes.Insert({hero, agent, inventory, mode, {}, 0}));
}

void HeroDataAdd(u32 hero, u32 level, u32 primary, u32 secondary, u32 appearanceA, u32 appearanceB, u32 option,
                 u32 isDisabled) {
    AddData({.hero = hero, .level = level, .primary = primary, .secondary = secondary,
             .appearance = {appearanceA, appearanceB}, .option = option, .isDisabled = isDisabled != 0});
}

void CharCliOnMsg116(u32 hero, u32 level, u32 primary, u32 secondary, u32 appearanceA, u32 appearanceB, u32 option,
                     u32 isDisabled, u32 custom, u32 pieceA, u32 pieceB, u32 pieceC, u32 pieceD, u32 pieceE, u32 colorA,
                     u32 colorB, u32 colorC, u32 colorD, u32 colorE, const char16_t* name) {
    HeroData data{.hero = hero, .level = level, .primary = primary, .secondary = secondary,
                  .appearance = {appearanceA, appearanceB}, .option = option, .isDisabled = isDisabled != 0,
                  .custom = custom, .pieces = {pieceA, pieceB, pieceC, pieceD, pieceE},
                  .colors = {colorA, colorB, colorC, colorD, colorE}};
    if (custom)
        StrCopyW(data.name, name, std::size(data.name));
    AddData(data);
}

void HeroDeactivate(u32 agent) {
    if (ActiveHero* active = Context().heroes.Find(agent))
        Deactivate(*active);
    else
        LogPrintf(LOG_ERROR, "HeroDeactivate (agent %d): Hero not activated", agent);
}

void HeroDisable(u32 hero) {
    HeroData* data = FindData(hero);
    if (!data)
        return LogPrintf(LOG_ERROR, "HeroDisable (hero %d): Hero not in hero pool", hero);
    data->isDisabled = true;
    NotifyWindows(UI_MSG_HERO_DISABLED, *data);
}

void HeroEnable(u32 hero) {
    HeroData* data = FindData(hero);
    if (!data)
        return LogPrintf(LOG_ERROR, "HeroEnable (hero %d): Hero not in hero pool", hero);
    data->isDisabled = false;
    NotifyWindows(UI_MSG_HERO_ENABLED, *data);
}

void CharCliHeroSetAppearance2(u32 hero, u32 value) {
    HeroData* data = FindData(hero);
    if (!data)
        return GameMsgRefuse(__func__, hero, "Hero not in hero pool");
    data->appearance[1] = value;
    NotifyWindows(UI_MSG_HERO_APPEARANCE, *data);
}

void CharCliHeroSetLevel(u32 agent, u32 level) {
    const ActiveHero* active = Context().heroes.Find(agent);
    if (HeroData* data = active ? FindData(active->hero) : nullptr)
        data->level = level;
}

void CommandMoveToPoint(u32 agent, MapPoint point) {
    ActiveHero* active = Context().heroes.Find(agent);
    if (!active)
        return LogPrintf(LOG_ERROR, "CommandMoveToPoint (agent %d, point %f, %f): Hero not activated", agent, point.x,
                         point.y);
    const MapPoint shown = CharCliGetHeroFlag(agent);
    active->flag = ClientValidPointOrNone(point);
    Context().GetPendingHeroChanges(agent).flag.OnAnswer();
    if (CharCliGetHeroFlag(agent) != shown)
        TellFlag(agent);
}

void CharCliCompanionSetAiMode(u32 agent, u32 mode) {
    if (ActiveHero* active = Context().heroes.Find(agent)) {
        active->mode = mode;
        Context().GetPendingHeroChanges(agent).mode.OnAnswer();
        NotifyWindows(UI_MSG_HERO_MODE, *active);
    }
    if (Pet* pet = Context().pets.Find(agent)) {
        pet->data.mode = mode;
        if (!pet->data.target)
            pet->data.freeMode = mode;
        NotifyWindows(UI_MSG_PET_MODE, AgentValueMsg{agent, mode});
    }
}

void CharCliCompanionSetTarget(u32 agent, u32 target) {
    if (ActiveHero* active = Context().heroes.Find(agent)) {
        active->target = target;
        Context().GetPendingHeroChanges(agent).target.OnAnswer();
        TellOrders(agent);
    }
    if (Pet* pet = Context().pets.Find(agent)) {
        pet->data.target = target;
        NotifyWindows(UI_MSG_PET_TARGET, AgentValueMsg{agent, target});
    }
}

void PetAdd(u32 agent, u32 owner, const char16_t* name, u32 composites, u32 compositeName, u32 mode) {
    if (Context().pets.Find(agent))
        return LogPrintf(LOG_ERROR, "PetAdd (agent %d, aiMode %d): Pet already added", agent, mode);
    Context().pets.Insert({agent, {agent, owner, nullptr, composites, compositeName, mode, 0, mode}, name});
    NotifyWindows(UI_MSG_PET_ADDED, AgentValueMsg{agent, mode});
}

void PetRemove(u32 agent) {
    if (!Context().pets.Remove(agent))
        return LogPrintf(LOG_ERROR, "PetRemove (agent %d): Pet not added", agent);
    NotifyWindows(UI_MSG_PET_REMOVED, agent);
}

void PetRename(u32 agent, const char16_t* name) {
    Pet* pet = Context().pets.Find(agent);
    if (!pet)
        return LogPrintf(LOG_ERROR, "PetRename (agent %d): Pet data not reported", agent);
    pet->name = name;
    NotifyWindows(UI_MSG_PET_RENAMED, agent);
}

void CharCliHeroRemoveAgent(u32 agent) {
    if (ActiveHero* active = Context().heroes.Find(agent))
        Deactivate(*active);
    if (Context().pets.Find(agent))
        PetRemove(agent);
}

static void CopyOwn(HeroData& data, u32 custom) {
    enum : u32 { SHOWS_COSTUME = 0x10, SHOWS_HEAD_COSTUME = 0x40 };
    enum : u32 { CHEST = 2, BODY_COSTUME = 7, HEAD_COSTUME = 8, HEAD_PIECE = 2 };
    const u32 own = CharCliGetOwnAgentId();
    data.custom = custom;
    data.level = custom ? CharCliGetAgentLevel(own) : 0;
    data.primary = custom ? CharCliGetPrimaryProfession(own) : 0;
    data.secondary = custom ? CharCliGetSecondaryProfession(own) : 0;
    const u32 inventory = ItCliGetInventoryAgent();
    if (custom && !inventory)
        return;
    std::ranges::fill(data.pieces, 0);
    std::ranges::fill(data.colors, 0);
    if (!custom)
        return;

    const auto itemIn = [inventory](u32 slot) -> const ItemInfo* {
        const u32 item = ItCliGetEquippedItem(inventory, slot, nullptr);
        return item ? ItCliFindItemInfo(item) : nullptr;
    };
    const auto wear = [&data](u32 piece, u32 model, const ItemInfo& item) {
        data.pieces[piece] = PieceOf(model, item);
        data.colors[piece] = item.color;
    };
    for (u32 i = 0; i < HERO_PIECES; ++i) {
        if (const ItemInfo* item = itemIn(CHEST + i))
            wear(i, item->model, *item);
    }
    const u32 column = data.primary - 1;
    if (column < COSTUME_COLUMNS) {
        static constexpr struct { u32 piece, part; } bodyParts[] = {{0, 3}, {1, 1}, {3, 0}, {4, 2}};
        const u32 shown = CharCliGetEquipVisibility();
        const ItemInfo* body = shown & SHOWS_COSTUME ? itemIn(BODY_COSTUME) : nullptr;
        if (const u32 row = body ? ConstCostumeFindA(body->model, 0) : 0) {
            for (const auto [piece, part] : bodyParts)
                wear(piece, ConstCostumeGetAModel(row, part, column), *body);
        }
        const ItemInfo* head = shown & SHOWS_HEAD_COSTUME ? itemIn(HEAD_COSTUME) : nullptr;
        if (const u32 row = head ? ConstCostumeFindRow(head->model, 0) : 0)
            wear(HEAD_PIECE, ConstCostumeGetBModel(row, column), *head);
    }
    const char16_t* name = CharCliGetPlayerPlainName(CharCliGetOwnPlayer());
    StrCopyW(data.name, name ? name : u"", std::size(data.name));
}

// The hero is a copy of the player's character, in what that wears and shows. Without a custom word he is nobody again.
void CharCliHeroCopyOwnAppearance(u32 hero, u32 custom) {
    HeroData* data = FindData(hero);
    if (!data)
        return GameMsgRefuse(__func__, hero, "Hero not in hero pool");
    CopyOwn(*data, custom);
    NotifyWindows(UI_MSG_HERO_APPEARANCE, *data);
}

const ActiveHero* CharCliNextHero(u32& cursor) { return Context().heroes.Next(cursor); }
const ActiveHero* CharCliFindHeroByAgent(u32 agent) { return Context().heroes.Find(agent); }
MapPoint CharCliGetHeroFlag(u32 agent) {
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    return hero ? Context().GetPendingHeroChanges(agent).flag.ValueOr(hero->flag) : MapPoint();
}
u32 CharCliGetHeroMode(u32 agent) {
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    return hero ? Context().GetPendingHeroChanges(agent).mode.ValueOr(hero->mode) : u32(HERO_MODES);
}
u32 CharCliGetHeroTarget(u32 agent) {
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    return hero ? Context().GetPendingHeroChanges(agent).target.ValueOr(hero->target) : 0;
}
u32 CharCliGetHeroCount() { return Context().heroes.Count(); }
const HeroData* CharCliNextHeroData(u32& cursor) { return Context().heroPool.Next(cursor); }
const HeroData* CharCliFindHeroData(u32 hero) { return FindData(hero); }
u32 CharCliGetHeroDataCount() { return Context().heroPool.Count(); }

bool CharCliIsHeroDisabled(u32 hero) {
    const HeroData* data = FindData(hero);
    return data && data->isDisabled;
}

static bool Show(const Pet* pet, PetData& out) {
    out = pet ? pet->data : PetData();
    if (pet)
        out.name = pet->name.c_str();
    return pet;
}
bool CharCliNextPet(u32& cursor, PetData& out) { return Show(Context().pets.Next(cursor), out); }
bool CharCliFindPet(u32 agent, PetData& out) { return Show(Context().pets.Find(agent), out); }
