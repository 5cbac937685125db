#pragma once
#include "Host/HostNet.h"

#include <cstddef>

// Events that the network posts to the user interface (EvtTypePosted), and their data. The answer to a request begins
// with its result: 0 for success, 1 if it was cancelled, otherwise the error.

enum GcEvent : u32 {
    GcEventHello = 10,              // u32 territory of the auth server
    GcEventAccountCreated = 13,     // u32 result
    GcEventLogin = 14,              // GcLoginResult
    GcEventAccountNameState = 15,   // u32; 2 and 3: the address isn't confirmed yet
    GcEventAccountName = 16,        // GcAccountNameResult
    GcEventValidation = 17,         // u32 result
    GcEventAccountText = 18,        // GcTextResult
    GcEventPassword = 19,           // GcTextResult, the account
    GcEventPreferences = 21,        // u32 result
    GcEventDetailsSet = 23,         // u32 result
    GcEventDetails = 24,            // GcDetailsResult
    GcEventContent = 25,            // GcContentResult
    GcEventAccess = 26,             // what the account may use has changed
    GcEventDistrictCounts = 27,     // GcDistrictCountsResult
    GcEventEnterMap = 29,           // GcEnterMapResult
    GcEventGameServer = 30,         // GcGameServerResult
    GcEventGameServerClosed = 31,   // u32 reason
    GcEventCharacterDeleted = 33,   // GcCharacterResult
    GcEventCharacterPlayed = 35,    // GcPlayResult
    GcEventCharacterCreated = 36,   // GcCreateResult
    GcEventCharacterRenamed = 37,   // GcRenameResult
    GcEventFriend = 38,             // GcFriendResult
    GcEventFriendStatus = 40,       // GcFriendNotice
    GcEventFriendStatus2 = 41,      // GcFriendNotice
    GcEventLoginChanged = 43,       // u32; 1 if a character is logged in
    GcEventFriendRenamed = 44,      // GcNameNotice
    GcEventWhisper = 45,            // u32, the name in 20 characters, the text and its terminator twice
    GcEventServerNotice = 46,       // GcServerNotice
    GcEventMessage = 48,            // 16-byte key of the new message
    GcEventMessages = 50,           // u32 number of messages that are waiting
    GcEventChatFilter = 51,         // the word list and the announcements are up to date
    GcEventStore = 55,              // GcNumberResult
    GcEventStorePrices = 56,        // GcStorePricesResult
    GcEventStorePaid = 59,          // GcStorePaymentResult
    GcEventStoreQuote = 60,         // GcStoreQuoteResult
    GcEventStoreClosed = 62,        // u32 result
    GcEventLatency = 162,           // no data
    GcEventStorePhoneOption = 190,  // GcStorePhoneResult
    GcEventMatrixAnswer = 191,      // u32 result
    GcEventOffer = 193,             // GcNumberResult
    GcEventStorePhonePaid = 201,    // GcStorePaymentResult
    GcEventPaidRename = 203,        // GcRenameResult
    GcEventSecondaryAuth = 205,     // u32; what the player has to enter
};

enum GcResult : u32 {
    GcResultOk = 0,
    GcResultCancelled = 1,
    GcResultNoGameServer = 5,
    GcResultLinkLost = 7,
    GcResultTooMuch = 10,
    GcResultNoAddress = 26,
    GcResultNoConnection = 58,
    GcResultNotPossible = 240,          // this client doesn't support it
    GcResultPortalUnknown = 243,
    GcResultPortalNoAccount = 244,
    GcResultPortalManyAccounts = 245,
    GcResultPortalAbsent = 248,
    GcResultPortalNoAccountStatus = 249,
};

constexpr u32 GcNameSize = 20, GcAccountNameSize = 64;

struct GcLoginResult {
    u32 result;
    char16_t accountName[GcAccountNameSize], characterName[GcNameSize], extraText[GcNameSize];
    HostAddress address;
    u32 region;
    u16 portalStatus[4];
    u32 accountNameState;
    u32 valueB;
    u32 accountKind;
    u8  valueA[16], gameToken[16];
    u32 reserved;
    u64 contentMask, featureMask;
    u32 licence;                    // the version that the player has accepted
    u32 renamesUsed;
    u32 suspensionMinutes, suspensionReason;
    u32 hasMatrixCard;
    u32 matrixPositions[3];
};
static_assert(sizeof(GcLoginResult) == 344 && offsetof(GcLoginResult, licence) == 312);

struct GcAccountNameResult { u32 result; char16_t oldName[GcAccountNameSize], newName[GcAccountNameSize]; };
struct GcTextResult { u32 result; char16_t text[GcAccountNameSize]; };
struct GcNumberResult { u32 result, number; };
struct GcDetails {
    char16_t firstName[28], lastName[28], address1[32], address2[32], postalCode[12], city[28], country[28];
};
struct GcDetailsResult { u32 result; GcDetails details; };
struct GcContentResult {
    u32 result, minutes, count;
    struct { u32 hours, count; } entries[8];
};
struct GcDistrictCountsResult { u32 result, kind, map, key, total, counts[11]; };
struct GcEnterMapResult {
    // In a request, `a` is the kind of district, `b` the map, `c` the district and `d` the language. The answer
    // replaces `a` and `b` and adds `e`. GcConnectGameServer needs all five.
    u32 result, a, b, c, region, d;
    u8  gameToken[16], value[16];
    HostAddress address;
    u32 e;
};
struct GcGameServerResult {
    u32 result, a, b;
    HostAddress address;
    u32 c, d, e;
};
struct GcCharacterResult { u32 result; char16_t name[GcNameSize]; };
struct GcPlayResult {
    u32 result;
    char16_t name[GcNameSize];
    u8  gameToken[16];
    HostAddress address;
    u32 value;
};
constexpr u32 GcCharacterDataSize = 64;
struct GcCreateResult { u32 result, size; char16_t name[GcNameSize]; u8 data[GcCharacterDataSize]; };
struct GcRenameResult { u32 result; char16_t newName[GcNameSize], oldName[GcNameSize]; };
struct GcFriendResult { u32 result, value; char16_t name[GcNameSize], secondName[GcNameSize]; };
struct GcFriendNotice { char16_t name[GcNameSize]; u32 w, y, z, x; };
struct GcNameNotice { char16_t name[GcNameSize], secondName[GcNameSize]; u32 value; };
struct GcServerNotice { u32 a, b; char16_t text[512], secondText[512]; };
static_assert(sizeof(GcDetailsResult) == 380 && sizeof(GcContentResult) == 76 && sizeof(GcDistrictCountsResult) == 64 &&
              sizeof(GcEnterMapResult) == 84 && sizeof(GcGameServerResult) == 48 && sizeof(GcPlayResult) == 88 &&
              sizeof(GcCreateResult) == 112 && sizeof(GcFriendNotice) == 56 && sizeof(GcServerNotice) == 2056);

constexpr u32 GcStoreMaxItems = 128;
struct GcStorePricesResult {
    u32 result, currency, mode, count;
    u32 codes[GcStoreMaxItems];
    u32 prices[3][4][GcStoreMaxItems];      // as f32: 0 list prices, 1 and 2 phone prices; by currency and item
    u8  reserved[128];
    char16_t text[16];
    u8  reserved2[3936];
};
struct GcStorePaymentResult { u32 result, number, currency, order; f32 amounts[5]; };
struct GcStoreQuoteResult : GcStorePaymentResult {
    u32 methodCount, methods[16];
    s32 methodValues[16];
};
struct GcStorePhoneResult { u32 result, currency, value; char16_t country[4], text[20], secondText[16]; };
static_assert(sizeof(GcStorePricesResult) == 10768 && sizeof(GcStorePaymentResult) == 36 &&
              sizeof(GcStoreQuoteResult) == 168 && sizeof(GcStorePhoneResult) == 92);
