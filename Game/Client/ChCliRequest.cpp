#include "Game/Client/ChCliRequest.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Const/ConstHero.h"
#include "Item/ItCli.h"
#include "Net/Conn/CharMsg.h"

namespace {

bool IsAlive() { return CharacterObject::Own(); }
bool IsInCombat() { return MsCliGetInstanceType() == MS_COMBAT; }

// What the player does next ends his way.
bool StopFirst() {
    CharacterObject* own = CharacterObject::Own();
    if (own)
        own->CancelMovement();
    return own;
}

bool IsOnMap(const MapPoint& point) {
    const Rect map = MapGetRect();
    return point.x >= map.left && point.x < map.right && point.y >= map.top && point.y < map.bottom;
}

// Also right at the edge, where a wall has stopped it.
bool IsWhereOneWalks(const MapPoint& point) {
    constexpr Vec2 around[] = {{}, {1, 0}, {-1, 0}, {0, 1}, {0, -1}};
    return std::ranges::any_of(
        around, [&](Vec2 by) { return MapIsOnPathMap({point.x + by.x, point.y + by.y, point.plane}); });
}

// What others see of him stands at once in his own windows.
void WearTitle(u32 track) {
    CharCliContext::Get().pendingTitle.Request(track);
    NotifyWindows(UI_MSG_PLAYER_TITLE, PlayerValueMsg{CharCliGetOwnPlayer(), track});
}

// Whether the server has been told that he has stopped there.
bool IsReported(const MapPoint& position) {
    const MapPoint& reported = CharCliContext::Get().reportedPosition;
    return std::fabs(position.x - reported.x) < 1 && std::fabs(position.y - reported.y) < 1 &&
           position.plane == reported.plane;
}

// The way that it has begun here was none.
void GiveUpWalk(CharacterObject& own) {
    own.GiveUpWalk();
    if (!IsWhereOneWalks(AgGetPosition(own.agent)))
        AgResyncAll();
}

}  // namespace

// Walking

void CharCliWalkTo(const MapPoint& point) {
    CharacterObject* own = CharacterObject::Own();
    if (!own || !IsOnMap(point))
        return;
    if (!own->WalkToPoint(point))
        GiveUpWalk(*own);
    CharMsgSend68(point);
}

bool CharCliMoveDirection(Vec2 direction, s32 forward, f32 scale, s32 side, bool report) {
    CharacterObject* own = CharacterObject::Own();
    if (!own)
        return true;
    const u32 facing = forward > 0   ? side == 0 ? AG_FACING_FORWARD : side < 0 ? AG_FACING_FORWARD_RIGHT : AG_FACING_FORWARD_LEFT
                       : forward < 0 ? side == 0 ? AG_FACING_BACKWARD : side < 0 ? AG_FACING_BACKWARD_RIGHT : AG_FACING_BACKWARD_LEFT
                                     : side == 0 ? AG_FACING_FORWARD : side < 0 ? AG_FACING_RIGHT : AG_FACING_LEFT;
    const MapPoint position = AgGetPosition(own->agent);
    const Vec2 way = direction * scale;
    if (!own->WalkDirection(direction, way, facing)) {
        if (IsWhereOneWalks(position))
            return CharCliReportPosition(), false;
        GiveUpWalk(*own);
    }
    if (report)
        CharMsgSend67(position, {way.x, way.y, facing});
    return true;
}

void CharCliReportPosition() {
    CharacterObject* own = CharacterObject::Own();
    if (!own)
        return;
    const MapPoint position = AgGetPosition(own->agent);
    if (IsReported(position))
        return;
    CharCliContext::Get().reportedPosition = position;
    AgStop(own->agent, 0);
    CharMsgSend77(position);
}

void CharCliSendMapPoint(const MapPoint& point) {
    if (IsOnMap(point) && IsAlive())
        CharMsgSend78(point);
}

// Agents near by

void CharCliSendAgentAction(u32 agent, bool call) {
    CharacterObject* own = CharCliContext::Get().own;
    if (!IsInCombat() || !own || !AgExists(agent))
        return;
    own->CancelMovement();
    CharMsgSend44(agent, call);
}
void CharCliSendAgentFollow(u32 agent) {
    if (StopFirst())
        CharMsgSend57(agent);
}
void CharCliSendAgentAction2(u32 agent, bool call) {
    if (StopFirst())
        CharMsgSend63(agent, call);
}
void CharCliSendAgentAction3(u32 agent, bool call) {
    if (StopFirst())
        CharMsgSend69(agent, call);
}
void CharCliSendAgentAction5(u32 agent, bool call) {
    if (StopFirst())
        CharMsgSend87(agent, call);
}
void CharCliSendAgentRequest79(u32 agent) {
    if (StopFirst())
        CharMsgSend79(agent);
}
void CharCliSendAgentRequest88(u32 agent, u32 value) {
    if (StopFirst())
        CharMsgSend88(agent, value);
}
void CharCliSendDropBundle() {
    const CharacterObject* own = CharCliContext::Get().own;
    if (!own || !CharCliGetAgentBundle(own->agent))
        return;
    CharCliContext::Get().bundle.Request(0);
    CharMsgSend52();
}
void CharCliSendRequest72(u32 agent) { CharMsgSend72(agent); }
void CharCliObservePlayer(u32 player) { CharMsgSend74(player); }
void CharCliSendRequest46() {
    const CharacterObject* own = CharacterObject::Own();
    if (!own)
        return;
    CharMsgSend46();
    AgMarkPending(own->agent);                  // an earlier order may still lead the character away from here
    if (const MapPoint position = AgGetPosition(own->agent); IsReported(position))
        CharMsgSend77(position);
}

// Conversations

bool CharCliSendDialogAnswer(u32 answer) {
    if (!IsAlive())
        return false;
    CharMsgSend65(answer);
    return true;
}
bool CharCliSendRequest89(u32 answer) {
    if (!IsAlive())
        return false;
    CharMsgSend89(answer);
    return true;
}
void CharCliSendRequest66(u32 slot) {
    if (IsAlive())
        CharMsgSend66(slot);
}
void CharCliSendRequest95() { CharMsgSend95(); }
void CharCliSendRequest96(u32 skill) { CharMsgSend96(skill); }

// Trading

bool CharCliRequestTransaction(u32 kind, const TradeSide& given, const TradeSide& asked) {
    ASSERT(given.items.size() <= TRADE_MAX_ITEMS && asked.items.size() <= TRADE_MAX_ITEMS);
    if (!IsAlive())
        return false;
    // More may be on its way onto a stack, and would go with it if that were named without a number.
    const auto isWhole = [&](const TradeSide& side) {
        for (size_t i = 0; i < side.quantities.size(); ++i) {
            const u32 item = side.items[i];
            if (ItCliGetItemInfo(item).flags & ITEM_STACKS || side.quantities[i] != ItCliGetItemQuantity(item))
                return false;
        }
        return true;
    };
    CharMsgSend80(kind, given.gold, given.items, asked.gold, asked.items,
                  isWhole(given) ? std::span<const u8>() : given.quantities, asked.quantities);
    return true;
}

bool CharCliSendTradeQuote(u32 kind, bool isList, const TradeSide& given, const TradeSide& asked) {
    if (IsAlive())
        CharMsgSend82(kind, isList, given.gold, given.items, asked.gold, asked.items);
    return IsAlive();
}
void CharCliSendTradeRequest(u32 kind) {
    if (IsAlive())
        CharMsgSend81(kind);
}
bool CharCliSendGuildRegister(u32 price, const char16_t* name, const char16_t* tag) {
    if (IsAlive())
        CharMsgSend60(price, name, tag);
    return IsAlive();
}
bool CharCliSendRequest58(u32 price, u32 service, std::span<const u32> values) {
    if (IsAlive())
        CharMsgSend58(price, service, values);
    return IsAlive();
}
bool CharCliSendRequest59(u32 value, u32 faction, u32 amount) {
    if (IsAlive())
        CharMsgSend59(value, faction, amount);
    return IsAlive();
}
bool CharCliSendRequest62(u32 price, const CapeDesign& design) {
    const auto& w = design.words;
    if (IsAlive())
        CharMsgSend62(price, w[0], w[1], w[2], w[3], w[4], w[5], w[6]);
    return IsAlive();
}
bool CharCliSendRequest84(u32 kind, const char16_t* name) {
    if (IsAlive())
        CharMsgSend84(kind, name);
    return IsAlive();
}

// Heroes and pets

void CharCliRequestHeroAdd(u32 hero) {
    ASSERT(hero >= 1 && hero < HERO_COUNT);
    if (MsCliGetInstanceType() == MS_OUTPOST)
        CharMsgSend35(hero);
}
void CharCliRequestHeroRemove(u32 hero) {
    ASSERT(hero >= 1 && hero <= HERO_COUNT);
    if (MsCliGetInstanceType() == MS_OUTPOST)
        CharMsgSend36(hero);
}
void CharCliMercenarySet(u32 hero, u32 voice) {
    const u32 own = CharCliGetOwnPlayer();
    CharCliHeroCopyOwnAppearance(hero, own ? CharCliGetPlayerDefinition(own).appearance : 0);
    CharCliRequestHeroRemove(hero);
    CharMsgSend91(hero, voice + 1);
}
void CharCliMercenaryClear(u32 hero) {
    CharCliHeroCopyOwnAppearance(hero, 0);
    CharCliRequestHeroRemove(hero);
    CharMsgSend91(hero, 0);
}
void CharCliSendCommandMode(u32 agent, u32 mode) {
    ASSERT(mode < HERO_MODES);
    CharMsgSend23(agent, mode);
    if (const ActiveHero* hero = CharCliFindHeroByAgent(agent)) {
        CharCliContext::Get().GetPendingHeroChanges(agent).mode.Request(mode);
        NotifyWindows(UI_MSG_HERO_TARGET, *hero);
    }
}
void CharCliSendCommandTarget(u32 agent, u32 target) {
    CharMsgSend24(agent, target);
    if (const ActiveHero* hero = CharCliFindHeroByAgent(agent)) {
        CharCliContext::Get().GetPendingHeroChanges(agent).target.Request(target);
        NotifyWindows(UI_MSG_HERO_TARGET, *hero);
    }
}
void CharCliSendCommandClear(u32 agent) { CharMsgSend25(agent); }
void CharCliSendSlotCommand(u32 agent, u32 slot) {
    ASSERT(slot < SKILLBAR_SLOTS);
    CharMsgSend28(agent, slot);
}
void CharCliSendCompassMarker(u32 agent, const MapPoint& flag) {
    if (!IsInCombat() || !CharCliFindHeroByAgent(agent))
        return;
    CharMsgSend30(agent, flag);
    CharCliContext::Get().GetPendingHeroChanges(agent).flag.Request(flag);
    NotifyWindows(UI_MSG_HERO_FLAG_SET, AgentPointMsg{agent, flag});
}
void CharCliSendCompassPing(const MapPoint& flag) {
    if (!IsInCombat())
        return;
    CharMsgSend31(flag);
    CharCliContext::Get().pendingPartyFlag.Request(flag);
    NotifyWindows(UI_MSG_PARTY_FLAG_SET, flag);
}

// Telling others

void CharCliSendCompassDrawing(u32 stroke, std::span<const CompassStroke> points) {
    u32 packed[16];
    ASSERT(points.size() <= std::size(packed));
    std::ranges::transform(points, packed, [](CompassStroke p) { return u32(u16(p.x)) | u32(u16(p.y)) << 16; });
    CharMsgSend49(stroke, {packed, points.size()});
}
void CharCliSendRequest38(u32 agent, u32 buff) { CharMsgSend38(agent, buff); }
void CharCliSendRequest39(u32 agent, u32 skill) { CharMsgSend39(agent, skill); }
void CharCliSendRequest42(u32 agent, u32 skill) { CharMsgSend42(agent, skill); }
void CharCliSendRequest43(u32 agent, u32 mainItem, u32 offItem) { CharMsgSend43(agent, mainItem, offItem); }
void CharCliSendRequest40(u32 kind, u32 agent) { CharMsgSend40(kind, agent); }

// The character

void CharCliSendRequest47(u32 buff) {
    if (CharCliContext::Get().own)
        CharMsgSend47(buff);
}
void CharCliSendRequest50(u32 item, u32 quantity) {
    if (IsInCombat())
        CharMsgSend50(item, quantity);
}
void CharCliSendRequest53(u32 gold) { CharMsgSend53(gold); }
void CharCliEquipItem(u32 item) { CharMsgSend54(item); }
void CharCliEquipHero(u32 agent, u32 item) { CharMsgSend55(agent, item); }
void CharCliSendRequest56(u32 weaponSet) { CharMsgSend56(weaponSet); }
void CharCliSendRequest71(u32 agent, u32 profession) {
    CharMsgSend71(agent, profession);
    CharCliSkillbarAwait(agent);                    // which may lose skills
}
void CharCliSendRequest85(u32 slot, u32 bag, u32 bagSlot) { CharMsgSend85(slot, bag, bagSlot); }
void CharCliSendRequest86(u32 agent, u32 slot, u32 bag, u32 bagSlot) { CharMsgSend86(agent, slot, bag, bagSlot); }
void CharCliSendRequest90(u32 appearance) { CharMsgSend90(appearance); }
void CharCliSendRequest93(u32 title) {
    CharMsgSend93(title);
    WearTitle(CharCliGetTitleEntry(title).track);
}
void CharCliSendRequest94() {
    CharMsgSend94();
    WearTitle(0);
}
void CharCliSendEquipVisibility(u32 value, u32 mask) {
    CharMsgSend92(value, mask);
    const u32 visibility = (CharCliGetEquipVisibility() & ~mask) | value;
    CharCliContext::Get().pendingEquipVisibility.Request(visibility);
    NotifyWindows(UI_MSG_EQUIP_VISIBILITY, EquipVisibilityMsg{mask, visibility});
}

// The map and the server

void CharCliSendRequest73(u32 marker) { CharMsgSend73(marker); }
void CharCliSendObserveRequest(u32 value) { CharMsgSend37(value); }
bool CharCliSendServerPrefs(std::span<const u8> record) {
    if (!CharCliContext::Get().own)
        return false;
    CharMsgSend75(record);
    return true;
}
void CharCliSendVote(const char16_t* name, u32 choice) {
    ASSERT(choice <= 5);
    CharMsgSend198(name, choice);
}
void CharCliSendRequest101(u32 first, u32 second) { CharMsgSend101(first, second); }
