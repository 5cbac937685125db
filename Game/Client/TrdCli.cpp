#include "Game/Client/TrdCli.h"

#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/PendingChange.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Net/Conn/TrdMsg.h"

#include <optional>
#include <string>

namespace {

// The player's side of a trade.
struct OwnSide {
    bool isOpen = false;                            // the trade itself
    bool isSubmitted = false, isAccepted = false;
    TradeOffer offer;
};

void CancelUnansweredTrade();
struct TrdCliContext {
    OwnSide own;                                    // as confirmed by the server
    // The player's side after the pending request is granted. Retracting doesn't wait for the answer to the previous
    // request, so it is stored separately.
    TPendingChange<OwnSide> pending{CancelUnansweredTrade};
    TPendingChange<OwnSide> pendingRetraction{CancelUnansweredTrade};
    bool isLocked = false;
    u32 requestingPlayer = 0;                       // has asked to trade and waits for the answer; 0: none
    TradeOffer partnerOffer;
    bool hasPartnerOffered = false;
};

TrdCliContext& GetTrade() { return ClientContext<TrdCliContext, PropTradeClient>::Get(); }

bool HasOffered(const OwnSide& side, u32 item) {
    return std::ranges::count(side.offer.entries, item, &TradeEntry::item);
}

// Notifies the bags, which mark the items that are offered.
void NotifyBags(const OwnSide& previous, const OwnSide& current) {
    for (const TradeEntry& entry : previous.offer.entries) {
        if (!HasOffered(current, entry.item))
            NotifyWindows(UI_MSG_ITEM_WITHDRAWN, ItemMsg{entry.item});
    }
    for (const TradeEntry& entry : current.offer.entries) {
        if (!HasOffered(previous, entry.item))
            NotifyWindows(UI_MSG_ITEM_OFFERED, ItemMsg{entry.item});
    }
}

void ClearTrade() {
    const OwnSide previous = GetTrade().own;
    GetTrade() = {};
    NotifyBags(previous, {});
}
void EndTrade() {
    ClearTrade();
    NotifyWindows(UI_MSG_TRADE_ENDED);
}
void CancelUnansweredTrade() {
    TrdMsgSendEnd();
    EndTrade();
}

// Calls `send`, which changes the player's side as requested and sends the message. Returns false without calling it if
// the request isn't possible or another one is pending.
template <typename F>
bool Request(bool isPossible, F send) {
    if (!isPossible || TrdCliIsBusy())
        return false;
    OwnSide own = GetTrade().own;
    send(own);
    GetTrade().pending.Request(own);
    return true;
}

}  // namespace

void TrdCliRequestTrade(u32 agent) {
    const CharacterObject* partner = CharacterObject::Find(agent);
    if (partner && partner->IsPlayer())
        TrdMsgSendBegin(partner->Number());
}

bool TrdCliAddItem(u32 item, u32 quantity) {
    return Request(true, [=](OwnSide& own) {
        own.offer.entries.push_back({item, quantity});
        TrdMsgSendAddItem(item, quantity);
    });
}
bool TrdCliRemoveItem(u32 item) {
    return Request(HasOffered(GetTrade().own, item), [=](OwnSide& own) {
        const auto entry = std::ranges::find(own.offer.entries, item, &TradeEntry::item);
        TrdMsgSendRemoveItem(item, entry->quantity);
        own.offer.entries.erase(entry);
    });
}
bool TrdCliSubmitOffer(u32 gold) {
    return Request(!TrdCliHasSubmitted(), [=](OwnSide& own) {
        own.isSubmitted = true;
        own.offer.gold = gold;
        TrdMsgSendSubmit(gold);
    });
}
bool TrdCliRetractOffer() {
    return Request(TrdCliHasSubmitted(), [](OwnSide& own) {
        own.isSubmitted = false;
        TrdMsgSendTakeBack();
    });
}
bool TrdCliAccept() {
    return Request(TrdCliHasSubmitted(), [](OwnSide& own) {
        own.isAccepted = true;
        TrdMsgSendAgree();
    });
}
bool TrdCliRetractAccept() {
    TrdCliContext& trade = GetTrade();
    if (!TrdCliHasAccepted() || trade.pendingRetraction.IsPending())
        return false;
    trade.pendingRetraction.Request({.isOpen = true, .offer = trade.own.offer});
    TrdMsgSendDisagree();
    return true;
}
void TrdCliCancel() {
    TrdCliContext& trade = GetTrade();
    if (!trade.pendingRetraction.ValueOr(trade.own).isOpen)
        return;
    trade.pendingRetraction.Request({});
    TrdMsgSendEnd();
}
bool TrdCliIsBusy() { return GetTrade().pending.IsPending() || GetTrade().pendingRetraction.IsPending(); }

bool TrdCliIsOpen() { return GetTrade().own.isOpen; }
bool TrdCliIsLocked() { return GetTrade().isLocked; }
bool TrdCliHasSubmitted() { return GetTrade().own.isSubmitted; }
bool TrdCliHasAccepted() { return GetTrade().pending.ValueOr(GetTrade().own).isAccepted; }
const TradeOffer& TrdCliGetOwnOffer() { return GetTrade().own.offer; }
const TradeOffer& TrdCliGetPartnerOffer() { return GetTrade().partnerOffer; }

void TrdCliSetPartnerName(const char16_t* nameOrNull) {
    TrdCliContext& trade = GetTrade();
    if (!nameOrNull || !trade.requestingPlayer)
        return;
    TrdMsgSendBegin(trade.requestingPlayer);
    trade.requestingPlayer = 0;
}

void TrdCliReset() { GetTrade() = {}; }

void TrdCliOnEnded(u32) { EndTrade(); }

// Called for each answer from the server. Returns the player's side of the trade as it will be if the answered request
// is granted. Returns nothing if no request is pending, or if another answer is still to come.
//
// Answers don't say which request they belong to, but arrive in the order of the requests. If there is a request in
// `pending`, it is the oldest. Until it is answered, the player can still retract the acceptance or cancel the trade:
// `pendingRetraction` counts these requests, and contains the player's side after the last of them.
static std::optional<OwnSide> TakeAnsweredRequest(TrdCliContext& trade) {
    TPendingChange<OwnSide>& answered = trade.pending.IsPending() ? trade.pending : trade.pendingRetraction;
    if (!answered.IsPending())
        return {};
    const OwnSide requested = answered.ValueOr({});
    answered.OnAnswer();
    if (answered.IsPending())                       // the player has also cancelled the trade: wait for that answer
        return {};
    return requested;
}

void TrdCliOnAnswer(u32 result) {
    TrdCliContext& trade = GetTrade();
    const std::optional<OwnSide> requested = TakeAnsweredRequest(trade);
    if (!requested)
        return;
    const bool isRefused = result != 0;
    const bool isCancellation = !requested->isOpen;
    if (isCancellation) {
        // A locked trade can't be cancelled. If the server refuses to cancel a trade that isn't locked, the trade has
        // already ended on the server.
        const bool goesOn = isRefused && trade.isLocked;
        if (!goesOn)
            return EndTrade();
    }
    if (!isRefused) {
        const OwnSide previous = trade.own;
        trade.own = *requested;
        NotifyBags(previous, *requested);
    }
    NotifyWindows(isRefused ? UI_MSG_TRADE_REFUSED : UI_MSG_TRADE_DONE);
}

void TrdCliOnBegun(u32 isRequest, u32 partner) {
    // Refuse a second trade: the window would show its offer under the first partner's name.
    if (TrdCliIsOpen())
        return GameMsgRefuse(__func__, partner, "Another trade is open");
    GetTrade() = {.own = {.isOpen = true}, .requestingPlayer = isRequest ? partner : 0};
    NotifyWindows(UI_MSG_TRADE_BEGUN, TradeBegunMsg{isRequest != 0, partner});
}

void TrdCliOnPartnerGold(u32 gold) {
    GetTrade().partnerOffer.gold = gold;
    GetTrade().hasPartnerOffered = true;
    NotifyWindows(UI_MSG_TRADE_PARTNER_OFFER);
}
void TrdCliOnPartnerItem(u32 item, u32 quantity) {
    auto& entries = GetTrade().partnerOffer.entries;
    if (!quantity || !ItCliItemExists(item) || entries.size() >= TRADE_OFFER_SLOTS)
        return GameMsgRefuse(__func__, item, "No such item, or the offer is full");
    entries.push_back({item, quantity});
    if (GetTrade().hasPartnerOffered)               // the items may arrive before or after the gold
        NotifyWindows(UI_MSG_TRADE_PARTNER_OFFER);
}
void TrdCliOnPartnerStatus(u32 value) { NotifyWindows(UI_MSG_TRADE_PARTNER_STATUS, TradeStatusMsg{value}); }
void TrdCliOnPartnerChanges() {
    TrdCliContext& trade = GetTrade();
    trade.partnerOffer = {};
    trade.hasPartnerOffered = false;
    const bool wasAccepted = trade.own.isAccepted;
    trade.own.isAccepted = false;
    if (!wasAccepted && TrdCliHasAccepted())
        TrdCliCancel();                             // the pending acceptance would apply to the partner's next offer
    NotifyWindows(UI_MSG_TRADE_PARTNER_CHANGES);
}
void TrdCliOnLocked() {
    GetTrade().isLocked = true;
    NotifyWindows(UI_MSG_TRADE_LOCKED);
}
void TrdCliOnNotice() { NotifyWindows(UI_MSG_TRADE_NOTICE); }
void TrdCliOnCompleted() {
    NotifyWindows(UI_MSG_TRADE_COMPLETED);
    ClearTrade();
}
