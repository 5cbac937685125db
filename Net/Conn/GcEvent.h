#pragma once
#include "Host/HostNet.h"

#include <cstddef>

// An event that the network posts, such as the answer to a request. Windows receive it in OnEvent, and other modules in
// their handler for EvtTypePosted. `Data` is the type of its data. GcEvent<> has no data. All events are listed at the
// end of this file.
//
//     GcPost(GcEventMessages, count);
//
//     case GcEventMessages: return ShowMessageCount(GcEventMessages.Read(event.data));
template <typename Data = void>
struct GcEvent {
    constexpr GcEvent(u32 code) : code(code) {}
    constexpr operator u32() const { return code; }
    static const auto& Read(const void* data) { return *static_cast<const Data*>(data); }

    u32 code;
};

// The answer to a request begins with its result: GcResultOk, GcResultCancelled or an error. Most errors have no name.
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

struct GcPlainResult { u32 result; };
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
// `text` ends with two terminators. The event ends there, too, so it can be shorter than this record.
struct GcWhisper { u32 value; char16_t name[GcNameSize], text[257]; };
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

constexpr GcEvent<u32>                    GcEventHello = 10;              // territory of the auth server
constexpr GcEvent<GcPlainResult>          GcEventAccountCreated = 13;
constexpr GcEvent<GcLoginResult>          GcEventLogin = 14;
constexpr GcEvent<u32>                    GcEventAccountNameState = 15;   // 2 and 3: the address isn't confirmed yet
constexpr GcEvent<GcAccountNameResult>    GcEventAccountName = 16;
constexpr GcEvent<GcPlainResult>          GcEventValidation = 17;
constexpr GcEvent<GcTextResult>           GcEventAccountText = 18;
constexpr GcEvent<GcTextResult>           GcEventPassword = 19;           // `text` is the account
constexpr GcEvent<GcPlainResult>          GcEventPreferences = 21;
constexpr GcEvent<GcPlainResult>          GcEventDetailsSet = 23;
constexpr GcEvent<GcDetailsResult>        GcEventDetails = 24;
constexpr GcEvent<GcContentResult>        GcEventContent = 25;
constexpr GcEvent<>                       GcEventAccess = 26;             // what the account may use has changed
constexpr GcEvent<GcDistrictCountsResult> GcEventDistrictCounts = 27;
constexpr GcEvent<GcEnterMapResult>       GcEventEnterMap = 29;
constexpr GcEvent<GcGameServerResult>     GcEventGameServer = 30;
constexpr GcEvent<u32>                    GcEventGameServerClosed = 31;   // the reason
constexpr GcEvent<GcCharacterResult>      GcEventCharacterDeleted = 33;
constexpr GcEvent<GcPlayResult>           GcEventCharacterPlayed = 35;
constexpr GcEvent<GcCreateResult>         GcEventCharacterCreated = 36;
constexpr GcEvent<GcRenameResult>         GcEventCharacterRenamed = 37;
constexpr GcEvent<GcFriendResult>         GcEventFriend = 38;
constexpr GcEvent<GcFriendNotice>         GcEventFriendStatus = 40;
constexpr GcEvent<GcFriendNotice>         GcEventFriendStatus2 = 41;
constexpr GcEvent<u32>                    GcEventLoginChanged = 43;       // 1 if a character is logged in
constexpr GcEvent<GcNameNotice>           GcEventFriendRenamed = 44;
constexpr GcEvent<GcWhisper>              GcEventWhisper = 45;
constexpr GcEvent<GcServerNotice>         GcEventServerNotice = 46;
constexpr GcEvent<u8[16]>                 GcEventMessage = 48;            // key of the new message
constexpr GcEvent<u32>                    GcEventMessages = 50;           // number of messages that are waiting
constexpr GcEvent<>                       GcEventChatFilter = 51;         // word list and announcements are up to date
constexpr GcEvent<GcNumberResult>         GcEventStore = 55;
constexpr GcEvent<GcStorePricesResult>    GcEventStorePrices = 56;
constexpr GcEvent<GcStorePaymentResult>   GcEventStorePaid = 59;
constexpr GcEvent<GcStoreQuoteResult>     GcEventStoreQuote = 60;
constexpr GcEvent<GcPlainResult>          GcEventStoreClosed = 62;
constexpr GcEvent<>                       GcEventLatency = 162;
constexpr GcEvent<GcStorePhoneResult>     GcEventStorePhoneOption = 190;
constexpr GcEvent<GcPlainResult>          GcEventMatrixAnswer = 191;
constexpr GcEvent<GcNumberResult>         GcEventOffer = 193;
constexpr GcEvent<GcStorePaymentResult>   GcEventStorePhonePaid = 201;
constexpr GcEvent<GcRenameResult>         GcEventPaidRename = 203;
constexpr GcEvent<u32>                    GcEventSecondaryAuth = 205;     // what the player has to enter
