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

bool IsOwnCharacterAlive() { return CharacterObject::Own(); }
bool IsInCombat() { return MsCliGetInstanceType() == MS_COMBAT; }

// Called before actions that end the character's movement. Returns false if the character is dead or doesn't exist.
bool CancelOwnMovement() {
    CharacterObject* ownCharacter = CharacterObject::Own();
    if (ownCharacter)
        ownCharacter->CancelMovement();
    return ownCharacter;
}

bool IsOnMap(const MapPoint& point) { return MapGetRect().Contains(point.Flat()); }

// Also returns true right next to a walkable area, because a wall can stop the character there.
bool IsNearWalkableArea(const MapPoint& point) {
    constexpr Vec2 offsets[] = {{}, {1, 0}, {-1, 0}, {0, 1}, {0, -1}};
    return std::ranges::any_of(offsets, [&](Vec2 offset) {
        return MapIsOnPathMap({point.x + offset.x, point.y + offset.y, point.plane});
    });
}

// Displays the title before the server has confirmed it.
void DisplayTitle(u32 track) {
    CharCliContext::Get().pendingTitle.Request(track);
    NotifyWindows(UI_MSG_PLAYER_TITLE, PlayerValueMsg{CharCliGetOwnPlayer(), track});
}

// Returns true if the server was notified that the character has stopped at this position.
bool WasPositionReported(const MapPoint& position) {
    const MapPoint& reported = CharCliContext::Get().reportedPosition;
    return std::fabs(position.x - reported.x) < 1 && std::fabs(position.y - reported.y) < 1 &&
           position.plane == reported.plane;
}

// Called if the character can't walk from where it is. If it isn't near a walkable area either, its position is wrong,
// and the server's position replaces it.
void AbortImpossibleWalk(CharacterObject& ownCharacter) {
    ownCharacter.AbortWalk();
    if (!IsNearWalkableArea(AgGetPosition(ownCharacter.agent)))
        AgResyncAll();
}

}  // namespace

// Walking

void CharCliWalkTo(const MapPoint& point) {
    CharacterObject* ownCharacter = CharacterObject::Own();
    if (!ownCharacter || !IsOnMap(point))
        return;
    if (!ownCharacter->WalkToPoint(point))
        AbortImpossibleWalk(*ownCharacter);
    CharMsgSend68(point);
}

// Returns how the character faces relative to its path. A character that walks sideways still faces ahead: to the left
// of its path when it walks to the right.
static u32 GetFacingMode(s32 forward, s32 side) {
    const bool walksLeft = side < 0;
    const bool walksRight = side > 0;
    if (walksLeft) {
        if (forward > 0)
            return AG_FACING_FORWARD_RIGHT;
        return forward < 0 ? AG_FACING_BACKWARD_RIGHT : AG_FACING_RIGHT;
    }
    if (walksRight) {
        if (forward > 0)
            return AG_FACING_FORWARD_LEFT;
        return forward < 0 ? AG_FACING_BACKWARD_LEFT : AG_FACING_LEFT;
    }
    return forward < 0 ? AG_FACING_BACKWARD : AG_FACING_FORWARD;
}

// Returns false if an obstacle blocks the character.
bool CharCliMoveDirection(Vec2 direction, s32 forward, f32 distance, s32 side, bool report) {
    CharacterObject* ownCharacter = CharacterObject::Own();
    if (!ownCharacter)
        return true;
    const u32 facingMode = GetFacingMode(forward, side);
    const MapPoint position = AgGetPosition(ownCharacter->agent);
    const Vec2 offset = direction * distance;
    const bool hasPath = ownCharacter->WalkDirection(direction, distance, facingMode);
    if (!hasPath) {
        if (IsNearWalkableArea(position)) {
            // The character's position is valid, so an obstacle blocks it. It stops, and the server needs no request.
            CharCliReportPosition();
            return false;
        }
        // The client has a wrong position for the character. The server still gets the request, because it may have the
        // right one.
        AbortImpossibleWalk(*ownCharacter);
    }
    if (report)
        CharMsgSend67(position, {offset.x, offset.y, facingMode});
    return true;
}

// Stops the player's character and sends its position to the server, unless the server has it already.
void CharCliReportPosition() {
    CharacterObject* ownCharacter = CharacterObject::Own();
    if (!ownCharacter)
        return;
    const MapPoint position = AgGetPosition(ownCharacter->agent);
    if (WasPositionReported(position))
        return;
    CharCliContext::Get().reportedPosition = position;
    AgStop(ownCharacter->agent, 0);
    CharMsgSend77(position);
}

void CharCliSendMapPoint(const MapPoint& point) {
    if (IsOnMap(point) && IsOwnCharacterAlive())
        CharMsgSend78(point);
}

// Actions on nearby agents

void CharCliSendAgentAction(u32 agent, bool call) {
    CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter;
    if (!IsInCombat() || !ownCharacter || !AgExists(agent))
        return;
    ownCharacter->CancelMovement();
    CharMsgSend44(agent, call);
}
void CharCliSendAgentFollow(u32 agent) {
    if (CancelOwnMovement())
        CharMsgSend57(agent);
}
void CharCliSendAgentAction2(u32 agent, bool call) {
    if (CancelOwnMovement())
        CharMsgSend63(agent, call);
}
void CharCliSendAgentAction3(u32 agent, bool call) {
    if (CancelOwnMovement())
        CharMsgSend69(agent, call);
}
void CharCliSendAgentAction5(u32 agent, bool call) {
    if (CancelOwnMovement())
        CharMsgSend87(agent, call);
}
void CharCliSendAgentRequest79(u32 agent) {
    if (CancelOwnMovement())
        CharMsgSend79(agent);
}
void CharCliSendAgentRequest88(u32 agent, u32 value) {
    if (CancelOwnMovement())
        CharMsgSend88(agent, value);
}
void CharCliSendDropBundle() {
    const CharacterObject* ownCharacter = CharCliContext::Get().ownCharacter;
    if (!ownCharacter || !CharCliGetAgentBundle(ownCharacter->agent))
        return;
    CharCliContext::Get().pendingBundle.Request(0);
    CharMsgSend52();
}
void CharCliSendRequest72(u32 agent) { CharMsgSend72(agent); }
void CharCliObservePlayer(u32 player) { CharMsgSend74(player); }
void CharCliSendRequest46() {
    const CharacterObject* ownCharacter = CharacterObject::Own();
    if (!ownCharacter)
        return;
    CharMsgSend46();
    AgMarkPending(ownCharacter->agent);                  // the server's copy may still follow an earlier request
    const MapPoint position = AgGetPosition(ownCharacter->agent);
    if (WasPositionReported(position))
        CharMsgSend77(position);
}

// Conversations

bool CharCliSendDialogAnswer(u32 answer) {
    if (!IsOwnCharacterAlive())
        return false;
    CharMsgSend65(answer);
    return true;
}
bool CharCliSendRequest89(u32 answer) {
    if (!IsOwnCharacterAlive())
        return false;
    CharMsgSend89(answer);
    return true;
}
void CharCliSendRequest66(u32 slot) {
    if (IsOwnCharacterAlive())
        CharMsgSend66(slot);
}
void CharCliSendRequest95() { CharMsgSend95(); }
void CharCliSendRequest96(u32 skill) { CharMsgSend96(skill); }

// Trading

// Returns true if the request can omit the quantities, which means that the player gives whole stacks. Items that can
// be stacked always need a quantity, because the stack may grow before the request arrives.
static bool CanOmitQuantities(const TradeSide& given) {
    for (size_t i = 0; i < given.quantities.size(); ++i) {
        const u32 item = given.items[i];
        const bool canStack = ItCliGetItemInfo(item).flags & ITEM_STACKS;
        if (canStack || given.quantities[i] != ItCliGetItemQuantity(item))
            return false;
    }
    return true;
}

bool CharCliRequestTransaction(u32 kind, const TradeSide& given, const TradeSide& received) {
    ASSERT(given.items.size() <= TRADE_MAX_ITEMS && received.items.size() <= TRADE_MAX_ITEMS);
    if (!IsOwnCharacterAlive())
        return false;
    // The received items are the vendor's. The player chooses how many to buy, so their quantities are always sent.
    const std::span<const u8> givenQuantities = CanOmitQuantities(given) ? std::span<const u8>() : given.quantities;
    CharMsgSend80(kind, given.gold, given.items, received.gold, received.items, givenQuantities, received.quantities);
    return true;
}

bool CharCliSendTradeQuote(u32 kind, bool isList, const TradeSide& given, const TradeSide& received) {
    if (IsOwnCharacterAlive())
        CharMsgSend82(kind, isList, given.gold, given.items, received.gold, received.items);
    return IsOwnCharacterAlive();
}
void CharCliSendTradeRequest(u32 kind) {
    if (IsOwnCharacterAlive())
        CharMsgSend81(kind);
}
bool CharCliSendGuildRegister(u32 price, const char16_t* name, const char16_t* tag) {
    if (IsOwnCharacterAlive())
        CharMsgSend60(price, name, tag);
    return IsOwnCharacterAlive();
}
bool CharCliSendRequest58(u32 price, u32 service, std::span<const u32> values) {
    if (IsOwnCharacterAlive())
        CharMsgSend58(price, service, values);
    return IsOwnCharacterAlive();
}
bool CharCliSendRequest59(u32 unused, u32 faction, u32 amount) {
    if (IsOwnCharacterAlive())
        CharMsgSend59(unused, faction, amount);
    return IsOwnCharacterAlive();
}
bool CharCliSendRequest62(u32 price, const CapeDesign& design) {
    const auto [word0, word1, word2, word3, word4, word5, word6] = design.words;
    if (IsOwnCharacterAlive())
        CharMsgSend62(price, word0, word1, word2, word3, word4, word5, word6);
    return IsOwnCharacterAlive();
}
bool CharCliSendRequest84(u32 kind, const char16_t* name) {
    if (IsOwnCharacterAlive())
        CharMsgSend84(kind, name);
    return IsOwnCharacterAlive();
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
    const u32 player = CharCliGetOwnPlayer();
    CharCliHeroCopyOwnAppearance(hero, player ? CharCliGetPlayerDefinition(player).appearance : 0);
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

// Announcements to other players

void CharCliSendCompassDrawing(u32 stroke, std::span<const CompassStroke> points) {
    u32 packed[16];
    ASSERT(points.size() <= std::size(packed));
    std::ranges::transform(points, packed,
                           [](CompassStroke point) { return u32(u16(point.x)) | u32(u16(point.y)) << 16; });
    CharMsgSend49(stroke, {packed, points.size()});
}
void CharCliSendRequest38(u32 agent, u32 buff) { CharMsgSend38(agent, buff); }
void CharCliSendRequest39(u32 agent, u32 skill) { CharMsgSend39(agent, skill); }
void CharCliSendRequest42(u32 agent, u32 skill) { CharMsgSend42(agent, skill); }
void CharCliSendRequest43(u32 agent, u32 mainItem, u32 offItem) { CharMsgSend43(agent, mainItem, offItem); }
void CharCliSendRequest40(u32 kind, u32 agent) { CharMsgSend40(kind, agent); }

// The character

void CharCliSendRequest47(u32 buff) {
    if (CharCliContext::Get().ownCharacter)
        CharMsgSend47(buff);
}
void CharCliSendRequest50(u32 item, u32 quantity) {
    constexpr u32 maxQuantity = UINT8_MAX;          // the server gets it as a byte
    if (IsInCombat())
        CharMsgSend50(item, std::min(quantity, maxQuantity));
}
void CharCliSendRequest53(u32 gold) { CharMsgSend53(gold); }
void CharCliEquipItem(u32 item) { CharMsgSend54(item); }
void CharCliEquipHero(u32 agent, u32 item) { CharMsgSend55(agent, item); }
void CharCliSendRequest56(u32 weaponSet) { CharMsgSend56(weaponSet); }
void CharCliSendRequest71(u32 agent, u32 profession) {
    CharMsgSend71(agent, profession);
    CharCliSkillbarRecordChange(agent);             // the server may remove skills from the bar
}
void CharCliSendRequest85(u32 slot, u32 bag, u32 bagSlot) { CharMsgSend85(slot, bag, bagSlot); }
void CharCliSendRequest86(u32 agent, u32 slot, u32 bag, u32 bagSlot) { CharMsgSend86(agent, slot, bag, bagSlot); }
void CharCliSendRequest90(u32 appearance) { CharMsgSend90(appearance); }
void CharCliSendRequest93(u32 title) {
    CharMsgSend93(title);
    DisplayTitle(CharCliGetTitleEntry(title).track);
}
void CharCliSendRequest94() {
    CharMsgSend94();
    DisplayTitle(0);
}
void CharCliSendEquipVisibility(u32 value, u32 mask) {
    CharMsgSend92(value, mask);
    const u32 visibility = (CharCliGetEquipVisibility() & ~mask) | value;
    CharCliContext::Get().pendingEquipVisibility.Request(visibility);
    NotifyWindows(UI_MSG_EQUIP_VISIBILITY, EquipVisibilityMsg{mask, visibility});
}

// The map and the server

void CharCliSendRequest73(u32 marker) { CharMsgSend73(marker); }
void CharCliSendObserveRequest(u32 isAutomatic) { CharMsgSend37(isAutomatic); }
bool CharCliSendServerPrefs(std::span<const u8> record) {
    if (!CharCliContext::Get().ownCharacter)
        return false;
    CharMsgSend75(record);
    return true;
}
void CharCliSendVote(const char16_t* name, u32 reason) {
    ASSERT(reason <= 5);
    CharMsgSend198(name, reason);
}
void CharCliSendRequest101(u32 campaign, u32 profession) { CharMsgSend101(campaign, profession); }
