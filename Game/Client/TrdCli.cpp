#include "Game/Client/TrdCli.h"

#include "Game/Client/ChCliObject.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/PendingChange.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Net/Conn/TrdMsg.h"

#include <string>

namespace {

struct OwnSide {
    bool isOpen = false;                            // the trade itself
    bool isSubmitted = false, isAccepted = false;
    TradeOffer offer;
};

void GiveUp();
struct Trade {
    OwnSide own;                                    // as the server has granted it
    TPendingChange<OwnSide> asked{GiveUp};          // as it is once that is granted, too
    TPendingChange<OwnSide> takenBack{GiveUp};      // the same, for what doesn't wait for the answer before it
    bool isLocked = false;
    u32 askedBy = 0;                                // the player who waits for an answer
    TradeOffer partner;
    bool partnerHasOffered = false;
};
struct TrdCliContext {
    Trade trade;
};

TrdCliContext& Context() { return ClientContext<TrdCliContext, PropTradeClient>::Get(); }
Trade& Current() { return Context().trade; }

bool Holds(const OwnSide& own, u32 item) { return std::ranges::count(own.offer.entries, item, &TradeEntry::item); }

// The bags show what is offered.
void TellOffered(const OwnSide& before, const OwnSide& now) {
    for (const TradeEntry& entry : before.offer.entries) {
        if (!Holds(now, entry.item))
            NotifyWindows(UI_MSG_ITEM_WITHDRAWN, ItemMsg{entry.item});
    }
    for (const TradeEntry& entry : now.offer.entries) {
        if (!Holds(before, entry.item))
            NotifyWindows(UI_MSG_ITEM_OFFERED, ItemMsg{entry.item});
    }
}

void EndAndTell() {
    TellOffered(std::exchange(Current(), {}).own, {});
    NotifyWindows(UI_MSG_TRADE_ENDED);
}
void GiveUp() {
    TrdMsgSendEnd();
    EndAndTell();
}

template <typename F>
bool Ask(bool fits, F send) {
    if (!fits || TrdCliIsBusy())
        return false;
    OwnSide own = Current().own;
    send(own);
    Current().asked.Request(own);
    return true;
}

}  // namespace

void TrdCliRequestTrade(u32 agent) {
    if (const CharacterObject* other = CharacterObject::Find(agent); other && other->IsPlayer())
        TrdMsgSendBegin(other->Number());
}

bool TrdCliAddItem(u32 item, u32 quantity) {
    return Ask(true, [=](OwnSide& own) {
        own.offer.entries.push_back({item, quantity});
        TrdMsgSendAddItem(item, quantity);
    });
}
bool TrdCliRemoveItem(u32 item) {
    return Ask(Holds(Current().own, item), [=](OwnSide& own) {
        const auto entry = std::ranges::find(own.offer.entries, item, &TradeEntry::item);
        TrdMsgSendRemoveItem(item, entry->quantity);
        own.offer.entries.erase(entry);
    });
}
bool TrdCliSubmitOffer(u32 gold) {
    return Ask(!TrdCliHasSubmitted(), [=](OwnSide& own) {
        own.isSubmitted = true;
        own.offer.gold = gold;
        TrdMsgSendSubmit(gold);
    });
}
bool TrdCliRetractOffer() {
    return Ask(TrdCliHasSubmitted(), [](OwnSide& own) {
        own.isSubmitted = false;
        TrdMsgSendTakeBack();
    });
}
bool TrdCliAccept() {
    return Ask(TrdCliHasSubmitted(), [](OwnSide& own) {
        own.isAccepted = true;
        TrdMsgSendAgree();
    });
}
bool TrdCliRetractAccept() {
    Trade& trade = Current();
    if (!TrdCliHasAccepted() || trade.takenBack.IsPending())
        return false;
    trade.takenBack.Request({.isOpen = true, .offer = trade.own.offer});
    TrdMsgSendDisagree();
    return true;
}
void TrdCliCancel() {
    Trade& trade = Current();
    if (!trade.takenBack.ValueOr(trade.own).isOpen)
        return;
    trade.takenBack.Request({});
    TrdMsgSendEnd();
}
bool TrdCliIsBusy() { return Current().asked.IsPending() || Current().takenBack.IsPending(); }

bool TrdCliIsOpen() { return Current().own.isOpen; }
bool TrdCliIsLocked() { return Current().isLocked; }
bool TrdCliHasSubmitted() { return Current().own.isSubmitted; }
bool TrdCliHasAccepted() { return Current().asked.ValueOr(Current().own).isAccepted; }
const TradeOffer& TrdCliGetOwnOffer() { return Current().own.offer; }
const TradeOffer& TrdCliGetPartnerOffer() { return Current().partner; }

void TrdCliSetPartnerName(const char16_t* nameOrNull) {
    if (nameOrNull && Current().askedBy)
        TrdMsgSendBegin(std::exchange(Current().askedBy, 0));
}

void TrdCliReset() { Context() = {}; }

void TrdCliOnEnded(u32) { EndAndTell(); }

void TrdCliOnAnswer(u32 result) {
    Trade& trade = Current();
    TPendingChange<OwnSide>& answered = trade.asked.IsPending() ? trade.asked : trade.takenBack;
    const OwnSide own = answered.ValueOr({});
    if (!answered.IsPending())
        return;
    answered.OnAnswer();
    if (answered.IsPending())                       // he has cancelled since
        return;
    if (!own.isOpen && !(result && trade.isLocked))         // a server without this trade refuses everything
        return EndAndTell();
    if (!result)
        TellOffered(std::exchange(trade.own, own), own);
    NotifyWindows(result ? UI_MSG_TRADE_REFUSED : UI_MSG_TRADE_DONE);
}

void TrdCliOnBegun(u32 isRequest, u32 partner) {
    // The window would go on showing the first partner's name over the second one's offer.
    if (TrdCliIsOpen())
        return GameMsgRefuse(__func__, partner, "A trade is open");
    Current() = {.own = {.isOpen = true}, .askedBy = isRequest ? partner : 0};
    NotifyWindows(UI_MSG_TRADE_BEGUN, TradeBegunMsg{isRequest != 0, partner});
}

void TrdCliOnPartnerGold(u32 gold) {
    Current().partner.gold = gold;
    Current().partnerHasOffered = true;
    NotifyWindows(UI_MSG_TRADE_PARTNER_OFFER);
}
void TrdCliOnPartnerItem(u32 item, u32 quantity) {
    auto& entries = Current().partner.entries;
    if (!quantity || !ItCliItemExists(item) || entries.size() >= TRADE_OFFER_SLOTS)
        return GameMsgRefuse(__func__, item, "No such item, or no room for it");
    entries.push_back({item, quantity});
    if (Current().partnerHasOffered)                // the items may come before the gold or after it
        NotifyWindows(UI_MSG_TRADE_PARTNER_OFFER);
}
void TrdCliOnPartnerStatus(u32 value) { NotifyWindows(UI_MSG_TRADE_PARTNER_STATUS, TradeStatusMsg{value}); }
void TrdCliOnPartnerChanges() {
    Trade& trade = Current();
    trade.partner = {};
    trade.partnerHasOffered = false;
    if (!std::exchange(trade.own.isAccepted, false) && TrdCliHasAccepted())
        TrdCliCancel();                             // the agreement on its way would count for his next offer
    NotifyWindows(UI_MSG_TRADE_PARTNER_CHANGES);
}
void TrdCliOnLocked() {
    Current().isLocked = true;
    NotifyWindows(UI_MSG_TRADE_LOCKED);
}
void TrdCliOnNotice() { NotifyWindows(UI_MSG_TRADE_NOTICE); }
void TrdCliOnCompleted() {
    NotifyWindows(UI_MSG_TRADE_COMPLETED);
    TellOffered(std::exchange(Current(), {}).own, {});
}
