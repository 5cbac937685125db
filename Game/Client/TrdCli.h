#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// The trade with another player: what both offer, as the server has granted it. One thing is asked for at a time. It ends
// with UI_MSG_TRADE_DONE, or with _REFUSED and nothing changed; without an answer, the trade ends.

enum TradeClientEvent : u32 {
    UI_MSG_TRADE_ENDED = 0x1000015B,
    UI_MSG_TRADE_PARTNER_OFFER = 0x1000015C,
    UI_MSG_TRADE_COMPLETED = 0x1000015D,            // both offers can still be read
    UI_MSG_TRADE_BEGUN = 0x1000015E,                // TradeBegunMsg
    UI_MSG_TRADE_NOTICE = 0x1000015F,
    UI_MSG_TRADE_PARTNER_CHANGES = 0x10000160,
    UI_MSG_TRADE_LOCKED = 0x10000161,               // both have accepted
    UI_MSG_TRADE_PARTNER_STATUS = 0x10000162,       // TradeStatusMsg
    UI_MSG_TRADE_REFUSED = 0x10000163,
    UI_MSG_TRADE_DONE = 0x10000164,
};
struct TradeBegunMsg {
    bool isRequest;                                 // the partner asks, and the player has to answer first
    u32  partner;                                   // a player's number
};
struct TradeStatusMsg { u32 value; };

constexpr u32 TRADE_OFFER_SLOTS = 7;
struct TradeEntry {
    u32 item, quantity;
    bool operator==(const TradeEntry&) const = default;
};
struct TradeOffer {
    u32 gold = 0;
    std::vector<TradeEntry> entries;
    bool operator==(const TradeOffer&) const = default;
};

void TrdCliRequestTrade(u32 agent);

// False, and nothing is sent, while something else waits for its answer, or when it doesn't fit what is granted.
bool TrdCliAddItem(u32 item, u32 quantity);                 // at most 255
bool TrdCliRemoveItem(u32 item);
bool TrdCliSubmitOffer(u32 gold);
bool TrdCliRetractOffer();
bool TrdCliAccept();                                        // what the partner offers now
// These two go out at once: each moment counts for who has agreed by mistake.
bool TrdCliRetractAccept();                                 // and the offer with it
void TrdCliCancel();
bool TrdCliIsBusy();                                        // an answer is due

bool TrdCliIsOpen();
bool TrdCliIsLocked();                                      // both have accepted
bool TrdCliHasSubmitted();
bool TrdCliHasAccepted();                                   // or has asked to
const TradeOffer& TrdCliGetOwnOffer();
const TradeOffer& TrdCliGetPartnerOffer();
void TrdCliSetPartnerName(const char16_t* nameOrNull);      // naming a partner who has asked agrees to trade

void TrdCliReset();                                         // before another map; the windows aren't told

// The ends of the server's messages
void TrdCliOnEnded(u32 reason);
void TrdCliOnAnswer(u32 result);
void TrdCliOnBegun(u32 isRequest, u32 partner);
void TrdCliOnPartnerGold(u32 gold);
void TrdCliOnPartnerItem(u32 item, u32 quantity);
void TrdCliOnPartnerStatus(u32 value);
void TrdCliOnPartnerChanges();
void TrdCliOnLocked();
void TrdCliOnNotice();
void TrdCliOnCompleted();
