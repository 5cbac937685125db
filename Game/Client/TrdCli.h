#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

#include <vector>

// Trading with another player: both offers, as confirmed by the server. Only one request can be pending. It ends with
// UI_MSG_TRADE_DONE, or with UI_MSG_TRADE_REFUSED if nothing has changed. If there is no answer, the trade is
// cancelled.

struct TradeBegunMsg {
    bool isRequest;                                 // true: the partner asks, and the player has to answer first
    u32  partner;                                   // a player's number
};
struct TradeStatusMsg { u32 value; };

constexpr FrameEvent<> UI_MSG_TRADE_ENDED = 0x1000015B;
constexpr FrameEvent<> UI_MSG_TRADE_PARTNER_OFFER = 0x1000015C;         // the partner has made an offer
constexpr FrameEvent<> UI_MSG_TRADE_COMPLETED = 0x1000015D;             // both offers can still be read
constexpr FrameEvent<TradeBegunMsg> UI_MSG_TRADE_BEGUN = 0x1000015E;
constexpr FrameEvent<> UI_MSG_TRADE_NOTICE = 0x1000015F;
constexpr FrameEvent<> UI_MSG_TRADE_PARTNER_CHANGES = 0x10000160;       // the partner retracts the offer to change it
constexpr FrameEvent<> UI_MSG_TRADE_LOCKED = 0x10000161;                // both have accepted
constexpr FrameEvent<TradeStatusMsg> UI_MSG_TRADE_PARTNER_STATUS = 0x10000162;
constexpr FrameEvent<> UI_MSG_TRADE_REFUSED = 0x10000163;               // the pending request has changed nothing
constexpr FrameEvent<> UI_MSG_TRADE_DONE = 0x10000164;                  // the pending request has been granted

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

// These return false without sending anything if another request is pending, or if the request isn't possible now: for
// example, players can only accept after they have submitted their own offer.
bool TrdCliAddItem(u32 item, u32 quantity);                 // at most 255
bool TrdCliRemoveItem(u32 item);
bool TrdCliSubmitOffer(u32 gold);
bool TrdCliRetractOffer();
bool TrdCliAccept();                                        // accepts the partner's current offer
// These two are sent even while another request is pending, so that a player can quickly undo a mistake.
bool TrdCliRetractAccept();                                 // also retracts the offer
void TrdCliCancel();
bool TrdCliIsBusy();                                        // a request is pending

bool TrdCliIsOpen();
bool TrdCliIsLocked();                                      // both have accepted
bool TrdCliHasSubmitted();
bool TrdCliHasAccepted();                                   // also true while the request to accept is pending
const TradeOffer& TrdCliGetOwnOffer();
const TradeOffer& TrdCliGetPartnerOffer();
void TrdCliSetPartnerName(const char16_t* nameOrNull);      // if the partner has asked to trade, this accepts

void TrdCliReset();                                         // called between two maps; doesn't notify the windows

// Handlers for the server's messages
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
