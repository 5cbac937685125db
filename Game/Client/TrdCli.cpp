#include "Game/Client/TrdCli.h"

#include "Game/Client/ChCliObject.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/ClientTell.h"
#include "Game/Client/Wish.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Net/Conn/TrdMsg.h"

#include <deque>
#include <string>

namespace {

enum class Request { Cancel, Accept, AddItem, RemoveItem, SubmitOffer, RetractOffer };
struct Order {
    Request request;
    TradeEntry entry = {};
    u32  gold = 0;
    bool isVoid = false;                            // the partner has changed what the player agrees to
};

struct OwnSide {
    TradeOffer offer;
    bool isSubmitted = false, isAccepted = false;
};

void EndAndTell();
struct Trade {
    bool isOpen = false, isLocked = false;
    u32 askedBy = 0;                                // the player who waits for an answer
    OwnSide told, wanted;                           // what the server has granted, and with all that was asked for
    std::deque<Order> orders;
    u32 sent = 0;                                   // so many of them wait for their answers
    TWish<bool> end{EndAndTell};
    TradeOffer partner;
    bool partnerHasOffered = false;
};
struct TrdCliContext {
    Trade trade;
    std::u16string partnerName;
};

TrdCliContext& Context() { return ClientContext<TrdCliContext, PropTradeClient>::Get(); }
Trade& Current() { return Context().trade; }

bool Holds(const OwnSide& own, u32 item) { return std::ranges::count(own.offer.entries, item, &TradeEntry::item); }

bool Fits(const OwnSide& own, const Order& order) {
    switch (order.request) {
    case Request::Accept: return own.isSubmitted && !own.isAccepted;
    case Request::AddItem:
        return !own.isSubmitted && own.offer.entries.size() < TRADE_OFFER_SLOTS && !Holds(own, order.entry.item);
    case Request::RemoveItem: return !own.isSubmitted && Holds(own, order.entry.item);
    case Request::SubmitOffer: return !own.isSubmitted;
    case Request::RetractOffer: return own.isSubmitted;
    default: return true;
    }
}
void Apply(OwnSide& own, const Order& order) {
    switch (order.request) {
    case Request::Accept: own.isAccepted = !order.isVoid; break;
    case Request::AddItem: own.offer.entries.push_back(order.entry); break;
    case Request::RemoveItem:
        std::erase_if(own.offer.entries, [&](const TradeEntry& entry) { return entry.item == order.entry.item; });
        break;
    case Request::SubmitOffer:
        own.isSubmitted = true;
        own.offer.gold = order.gold;
        break;
    case Request::RetractOffer: own.isSubmitted = own.isAccepted = false; break;
    default: break;
    }
}

// The bags show what is offered.
void TellOffered(const OwnSide& before, const OwnSide& now) {
    for (const TradeEntry& entry : before.offer.entries) {
        if (!Holds(now, entry.item))
            ClientTell(UI_MSG_ITEM_WITHDRAWN, ItemMsg{entry.item});
    }
    for (const TradeEntry& entry : now.offer.entries) {
        if (!Holds(before, entry.item))
            ClientTell(UI_MSG_ITEM_OFFERED, ItemMsg{entry.item});
    }
}
void UpdateWanted() {
    Trade& trade = Current();
    const OwnSide before = std::exchange(trade.wanted, trade.told);
    for (const Order& order : trade.orders) {
        if (Fits(trade.wanted, order))
            Apply(trade.wanted, order);
    }
    TellOffered(before, OwnSide(trade.wanted));
}

void End() { TellOffered(std::exchange(Current(), {}).wanted, {}); }
void EndAndTell() {
    End();
    ClientTell(UI_MSG_TRADE_ENDED);
}

void Send(const Order& order) {
    const auto& entries = Current().told.offer.entries;
    switch (order.request) {
    case Request::Cancel: return TrdMsgSendEnd();
    case Request::Accept: return TrdMsgSendAgree();
    case Request::AddItem: return TrdMsgSendAddItem(order.entry.item, order.entry.quantity);
    case Request::RemoveItem:
        return TrdMsgSendRemoveItem(order.entry.item,
                                    std::ranges::find(entries, order.entry.item, &TradeEntry::item)->quantity);
    case Request::SubmitOffer: return TrdMsgSendSubmit(order.gold);
    case Request::RetractOffer: return Current().told.isAccepted ? TrdMsgSendDisagree() : TrdMsgSendTakeBack();
    }
}
// One after the other, and none that no longer fits because the one before it was refused.
void SendNext() {
    Trade& trade = Current();
    while (!trade.sent && !trade.orders.empty()) {
        if (!Fits(trade.told, trade.orders.front())) {
            trade.orders.pop_front();
            continue;
        }
        ++trade.sent;
        Send(trade.orders.front());
    }
}
bool Ask(const Order& order) {
    Trade& trade = Current();
    if (!trade.isOpen || trade.isLocked || !Fits(trade.wanted, order))
        return false;
    trade.orders.push_back(order);
    SendNext();
    UpdateWanted();
    return true;
}

}  // namespace

void TrdCliRequestTrade(u32 agent) {
    if (const CharacterObject* other = CharacterObject::Find(agent); other && other->IsPlayer())
        TrdMsgSendBegin(other->Number());
}

void TrdCliCancel() {
    Trade& trade = Current();
    if (!trade.isOpen || trade.end.IsOpen())
        return;
    trade.orders.resize(trade.sent++);
    trade.orders.push_back({Request::Cancel});
    trade.end.Ask(true);
    Send(trade.orders.back());
    UpdateWanted();
}
bool TrdCliAccept() { return Ask({Request::Accept}); }
bool TrdCliAddItem(u32 item, u32 quantity) {
    return quantity <= UINT8_MAX && Ask({Request::AddItem, {item, quantity}});      // it travels in a byte
}
bool TrdCliRemoveItem(u32 item) { return Ask({Request::RemoveItem, {item}}); }
bool TrdCliSubmitOffer(u32 gold) { return Ask({Request::SubmitOffer, {}, gold}); }
bool TrdCliRetractOffer() { return Ask({Request::RetractOffer}); }

bool TrdCliIsOpen() { return Current().isOpen; }
bool TrdCliIsLocked() { return Current().isLocked; }
bool TrdCliHasSubmitted() { return Current().wanted.isSubmitted; }
bool TrdCliHasAccepted() { return Current().wanted.isAccepted; }
const TradeOffer& TrdCliGetOwnOffer() { return Current().wanted.offer; }
const TradeOffer& TrdCliGetPartnerOffer() { return Current().partner; }
const char16_t* TrdCliGetPartnerName() { return Context().partnerName.c_str(); }

void TrdCliSetPartnerName(const char16_t* nameOrNull) {
    Context().partnerName = nameOrNull ? nameOrNull : u"";
    if (nameOrNull && Current().askedBy)
        TrdMsgSendBegin(std::exchange(Current().askedBy, 0));
}

void TrdCliReset() { Context() = {}; }

void TrdCliOnEnded(u32) { EndAndTell(); }

void TrdCliOnAnswer(u32 result) {
    Trade& trade = Current();
    if (!trade.sent)
        return;
    --trade.sent;
    const Order order = trade.orders.front();
    trade.orders.pop_front();
    if (order.request == Request::Cancel && !result)
        return EndAndTell();
    if (order.request == Request::Cancel)
        trade.end.Forget();
    if (!result)
        Apply(trade.told, order);
    if (!result && order.isVoid) {                  // the server has to hear that, too
        trade.told.isAccepted = true;
        trade.orders.push_front({Request::RetractOffer});
    }
    SendNext();
    UpdateWanted();
    ClientTell(result ? UI_MSG_TRADE_REFUSED : UI_MSG_TRADE_DONE);
}

void TrdCliOnBegun(u32 isRequest, u32 partner) {
    // The window would go on showing the first partner's name over the second one's offer.
    if (TrdCliIsOpen())
        return GameMsgRefuse(__func__, partner, "A trade is open");
    Current() = {.isOpen = true, .askedBy = isRequest ? partner : 0};
    ClientTell(UI_MSG_TRADE_BEGUN, TradeBegunMsg{isRequest != 0, partner});
}

void TrdCliOnPartnerGold(u32 gold) {
    Current().partner.gold = gold;
    Current().partnerHasOffered = true;
    ClientTell(UI_MSG_TRADE_PARTNER_OFFER);
}
void TrdCliOnPartnerItem(u32 item, u32 quantity) {
    auto& entries = Current().partner.entries;
    if (!quantity || !ItCliItemExists(item) || entries.size() >= TRADE_OFFER_SLOTS)
        return GameMsgRefuse(__func__, item, "No such item, or no room for it");
    entries.push_back({item, quantity});
    if (Current().partnerHasOffered)                // the items may come before the gold or after it
        ClientTell(UI_MSG_TRADE_PARTNER_OFFER);
}
void TrdCliOnPartnerStatus(u32 value) { ClientTell(UI_MSG_TRADE_PARTNER_STATUS, TradeStatusMsg{value}); }
void TrdCliOnPartnerChanges() {
    Trade& trade = Current();
    trade.partner = {};
    trade.partnerHasOffered = trade.told.isAccepted = false;
    for (size_t i = trade.orders.size(); i-- > 0;) {
        if (trade.orders[i].request == Request::Accept && i < trade.sent)
            trade.orders[i].isVoid = true;
        else if (trade.orders[i].request == Request::Accept)
            trade.orders.erase(trade.orders.begin() + i);
    }
    UpdateWanted();
    ClientTell(UI_MSG_TRADE_PARTNER_CHANGES);
}
void TrdCliOnLocked() {
    Current().isLocked = true;
    Current().orders.resize(Current().sent);
    UpdateWanted();
    ClientTell(UI_MSG_TRADE_LOCKED);
}
void TrdCliOnNotice() { ClientTell(UI_MSG_TRADE_NOTICE); }
void TrdCliOnCompleted() {
    ClientTell(UI_MSG_TRADE_COMPLETED);
    End();
}
