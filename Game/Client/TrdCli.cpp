#include "Game/Client/TrdCli.h"

#include "Game/Client/ChCliObject.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/ClientTell.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Net/Conn/TrdMsg.h"

#include <string>

namespace {

enum class Request { None, Cancel, Accept, AddItem, RetractAccept, RemoveItem, RetractOffer, SubmitOffer };

struct Trade {
    bool isOpen = false, isSubmitted = false, isAccepted = false;
    u32 askedBy = 0;                                // the player who waits for an answer
    Request pending = Request::None;
    TradeEntry pendingEntry = {};
    u32 pendingGold = 0;
    TradeOffer own, partner;
    bool partnerHasOffered = false;
};
struct TrdCliContext {
    Trade trade;
    std::u16string partnerName;
};

TrdCliContext& Context() { return ClientContext<TrdCliContext, PropTradeClient>::Get(); }
Trade& Current() { return Context().trade; }

bool Begin(Request request, bool fits = true) {
    if (!fits || TrdCliIsBusy())
        return false;
    Current().pending = request;
    return true;
}

// The bags show what was offered as free again.
void End() {
    for (const TradeEntry& entry : std::exchange(Current(), {}).own.entries)
        ClientTell(UI_MSG_ITEM_WITHDRAWN, ItemMsg{entry.item});
}

void Apply(Request request) {
    Trade& trade = Current();
    const u32 item = trade.pendingEntry.item;
    switch (request) {
    case Request::Cancel: return End();
    case Request::AddItem:
        trade.own.entries.push_back(trade.pendingEntry);
        return ClientTell(UI_MSG_ITEM_OFFERED, ItemMsg{item});
    case Request::RemoveItem:
        std::erase_if(trade.own.entries, [=](const TradeEntry& entry) { return entry.item == item; });
        return ClientTell(UI_MSG_ITEM_WITHDRAWN, ItemMsg{item});
    case Request::SubmitOffer: trade.own.gold = trade.pendingGold; break;
    case Request::RetractAccept:
    case Request::RetractOffer: trade.isAccepted = trade.isSubmitted = false; break;
    default: break;
    }
}

}  // namespace

void TrdCliRequestTrade(u32 agent) {
    if (const CharacterObject* other = CharacterObject::Find(agent); other && other->IsPlayer())
        TrdMsgSendBegin(other->Number());
}

bool TrdCliCancel() {
    if (!TrdCliIsOpen())
        return !TrdCliIsBusy();
    if (!Begin(Request::Cancel))
        return false;
    TrdMsgSendEnd();
    return true;
}
bool TrdCliAccept() {
    if (!Begin(Request::Accept))
        return false;
    Current().isAccepted = true;
    TrdMsgSendAgree();
    return true;
}
bool TrdCliRetractAccept() {
    if (!Begin(Request::RetractAccept, Current().isSubmitted))
        return false;
    TrdMsgSendDisagree();
    return true;
}
bool TrdCliAddItem(u32 item, u32 quantity) {
    if (!Begin(Request::AddItem, quantity <= UINT8_MAX))        // it travels in a byte
        return false;
    Current().pendingEntry = {item, quantity};
    TrdMsgSendAddItem(item, quantity);
    return true;
}
bool TrdCliRemoveItem(u32 item) {
    const auto& entries = Current().own.entries;
    const auto entry = std::ranges::find(entries, item, &TradeEntry::item);
    if (!Begin(Request::RemoveItem, entry != entries.end()))
        return false;
    Current().pendingEntry = *entry;
    TrdMsgSendRemoveItem(item, entry->quantity);
    return true;
}
bool TrdCliSubmitOffer(u32 gold) {
    if (!Begin(Request::SubmitOffer, !Current().isSubmitted))
        return false;
    Current().isSubmitted = true;
    Current().pendingGold = gold;
    TrdMsgSendSubmit(gold);
    return true;
}
bool TrdCliRetractOffer() {
    if (!Begin(Request::RetractOffer, Current().isSubmitted))
        return false;
    TrdMsgSendTakeBack();
    return true;
}

bool TrdCliIsOpen() { return Current().isOpen; }
bool TrdCliHasAccepted() { return Current().isAccepted; }
bool TrdCliIsBusy() { return Current().pending != Request::None; }
const TradeOffer& TrdCliGetOwnOffer() { return Current().own; }
const TradeOffer& TrdCliGetPartnerOffer() { return Current().partner; }
const char16_t* TrdCliGetPartnerName() { return Context().partnerName.c_str(); }

void TrdCliSetPartnerName(const char16_t* nameOrNull) {
    Context().partnerName = nameOrNull ? nameOrNull : u"";
    if (nameOrNull && Current().askedBy)
        TrdMsgSendBegin(std::exchange(Current().askedBy, 0));
}

void TrdCliReset() { Context() = {}; }

void TrdCliOnEnded(u32) {
    End();
    ClientTell(UI_MSG_TRADE_ENDED);
}

void TrdCliOnAnswer(u32 result) {
    Trade& trade = Current();
    const Request request = trade.pending;
    if (request == Request::None)
        return;
    if (!result)
        Apply(request);
    else if (request == Request::SubmitOffer)
        trade.isSubmitted = false;
    else if (request == Request::Accept)
        trade.isAccepted = false;
    trade.pending = Request::None;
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
    Current().partner = {};
    Current().partnerHasOffered = Current().isAccepted = false;
    ClientTell(UI_MSG_TRADE_PARTNER_CHANGES);
}
void TrdCliOnLocked() { ClientTell(UI_MSG_TRADE_LOCKED); }
void TrdCliOnNotice() { ClientTell(UI_MSG_TRADE_NOTICE); }
void TrdCliOnCompleted() {
    ClientTell(UI_MSG_TRADE_COMPLETED);
    End();
}
