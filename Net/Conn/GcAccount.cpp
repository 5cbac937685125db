/*
 * Keeps what the auth server has reported about the account in g_account and answers queries from
 * there. The handlers in the table at the end either store what arrives, such as access rights and
 * messages, or pass it on as an event, by which other code learns of it. The queries ask the
 * server nothing, so they are only as new as the last message received. Latencies are kept apart
 * from g_account, in a short history that GcAddLatency fills and GcGetLatency averages.
 */
#include "Net/Conn/GcAccountState.h"

#include "Base/Platform/OsTime.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"

#include <algorithm>

GcAccountState g_account;

static constexpr u32 LATENCY_COUNT = 10;
// The first 0 ends the list of samples, so a measured value must not be stored as 0.
static u32 s_latencies[LATENCY_COUNT];              // in ms, newest first; 0: not measured yet

// Adds the PvP versions of the campaigns. The campaigns are bits 0 to 2 of the content mask, and their PvP versions
// bits 3 to 5.
static constexpr u64 GcWithPvp(u64 campaigns) {
    // The shift moves each campaign bit to its PvP bit. Campaigns 1 and 3 are 0x5, which gives 0x5
    // | 0x28 = 0x2D.
    constexpr u32 campaignCount = 3;
    static_assert(GcCampaign1 << campaignCount == GcCampaign1ForPvp);
    return campaigns | campaigns << campaignCount;
}

// Accounts with prepaid time can use more content than their masks contain. Adds this content: campaigns 1 and 3 if the
// account is billed by time, otherwise all campaigns and the expansion.
static GcAccountState::Masks GcApplyAccessGrants(GcAccountState::Masks masks, u32 kind) {
    constexpr u64 hasPrepaidTime = u64(1) << 62;
    constexpr u32 billedByTime = 10, billedByTime2 = 12;
    if (!(masks.content & hasPrepaidTime))
        return masks;
    if (kind == billedByTime || kind == billedByTime2) {
        masks.content |= GcWithPvp(GcCampaign1 | GcCampaign3);
    } else {
        masks.content |= GcWithPvp(GcAllCampaigns);
        masks.feature |= GcExpansion | GcExpansionForPvp;
    }
    return masks;
}

// Keeps the masks as received beside the extended ones, so that both can be queried. `kind` must
// be set before the call because the extras depend on it. Setting it later doesn't change
// `effective` until the next call.
void GcAccountState::SetAccess(const Masks& masks, std::span<const u8> productPairs) {
    received = masks;
    effective = GcApplyAccessGrants(masks, kind);
    // A Product takes 4 bytes, so 200 bytes give 50 products. The division rounds down, which
    // drops an incomplete pair at the end.
    products.resize(productPairs.size() / sizeof(Product));
    // Copied bytewise because a span of bytes needn't be aligned for a Product.
    for (size_t i = 0; i < products.size(); ++i)
        std::memcpy(&products[i], &productPairs[i * sizeof(Product)], sizeof(Product));
    // GcGetAccountCount does a binary search and needs this order. The stable sort keeps equal ids
    // in the order received, so that the search finds the one sent first.
    std::ranges::stable_sort(products, {}, &Product::id);
}

// Leaves the account name, the masks and the characters alone. The empty character name is enough
// to make GcIsLoggedIn return 0. The bytes of the preferences stay too, but their state now hides
// them from GcGetStoredPreferences.
void GcAccountState::ClearLogin() {
    *characterName = 0;
    // Unlike memset, this can't be optimized away as a write that nobody reads.
    explicit_bzero(gameToken, sizeof gameToken);
    messages.clear();
    products.clear();
    preferencesState = GcPreferencesNotReceived;
}

void GcGetAccountName(char16_t* name, u32 capacity) {
    ASSERT(name);
    StrCopyW(name, g_account.accountName, capacity);
}

s32 GcGetLoginRegion() { return g_account.loginRegion; }
s32 GcGetRegion() { return g_account.region; }
void GcSetRegion(s32 region) {
    if (region != GcRegionCurrent)
        g_account.region = region;
}

u32 GcGetAccountKind() { return g_account.kind; }
u32 GcGetLoginValueE() { return g_account.renamesUsed; }
void GcCountLoginValueE() { ++g_account.renamesUsed; }
u64 GcGetContentMask(u32 effective) { return (effective ? g_account.effective : g_account.received).content; }
u64 GcGetFeatureMask(u32 effective) { return (effective ? g_account.effective : g_account.received).feature; }

u32 GcGetAccountCount(u16 productId) {
    // Finds the first id that is not less than the wanted one, which may be another product or the
    // end. With ids 3 and 7, a search for 5 stops at 7, and the result is 0.
    const auto found = std::ranges::lower_bound(g_account.products, productId, {}, &GcAccountState::Product::id);
    return found != g_account.products.end() && found->id == productId ? found->count : 0;
}

// The pointer leads into g_account.characters. It becomes invalid when another character is added
// or the list is cleared, so don't keep it.
GcCharacterRecord* GcFindCharacter(const char16_t* name, bool addIfMissing) {
    for (GcCharacterRecord& character : g_account.characters)
        if (StrCompareNW(character.name, name) == 0)
            return &character;
    if (!addIfMissing)
        return nullptr;
    // The new record is zeroed, so everything but the name is 0 until the caller fills it in.
    GcCharacterRecord& newCharacter = g_account.characters.emplace_back();
    StrCopyW(newCharacter.name, name, GcNameSize);
    return &newCharacter;
}

// Always writes the record, with zeros if the index is too high. Callers can count up from 0 until
// the result is 0.
u32 GcGetCharacter(u32 index, GcCharacterRecord* character) {
    const bool exists = index < g_account.characters.size();
    *character = exists ? g_account.characters[index] : GcCharacterRecord{};
    return exists;
}

void GcGetCharacterByName(const char16_t* nameOrNull, GcCharacterRecord* character) {
    const GcCharacterRecord* found = GcFindCharacter(nameOrNull ? nameOrNull : g_account.characterName, false);
    *character = found ? *found : GcCharacterRecord{};
}

// Needs both a current character and a login on the current auth connection. Losing either one
// ends the logged-in state.
u32 GcIsLoggedIn() { return *g_account.characterName && GcIsAuthLoggedIn(); }

// Logs out and clears the login before GcPostLoggedIn, so that GcIsLoggedIn already returns 0 at
// that point. The account name and both regions are kept.
void GcResetAccount() {
    GcPortalCancel();
    GcCancelRequestsMatching(GcRequestAll);
    GcPumpRequests();
    GcLogout();
    g_account.ClearLogin();
    GcPostLoggedIn();
    g_account.characters.clear();
    g_account.received = g_account.effective = {};
    // Takes the default from a new state, so that it is defined only in the struct.
    g_account.onlineStatus = GcAccountState{}.onlineStatus;
}

void GcAddLatency(u32 ms) {
    // Limit extreme values instead of ignoring them. Otherwise, the last good values would still be displayed while no
    // data gets through.
    constexpr u32 maxLatency = 5000;
    // Makes room at the front. The oldest sample drops out at the end.
    std::shift_right(std::begin(s_latencies), std::end(s_latencies), 1);
    // The lower limit matters as well: a 0 in front would make GcGetLatency see an empty history.
    // Thus 0 ms is stored as 1, and 9000 ms as 5000.
    s_latencies[0] = std::clamp(ms, 1u, maxLatency);
    GcPost(GcEventLatency);
}

void GcClearLatency() { std::ranges::fill(s_latencies, 0); }

// Averages only the samples up to the first 0. After 40, 50 and 61 ms, the mean is 151 / 3 = 50,
// rounded down. Without samples, both results are 0 and nothing is divided.
u32 GcGetLatency(u32* newest, u32* mean) {
    u32 sum = 0, count = 0;
    for (; count < LATENCY_COUNT && s_latencies[count]; ++count)
        sum += s_latencies[count];
    *newest = s_latencies[0];
    return *mean = count ? sum / count : 0;
}

// Returns no data if the server has sent no preferences yet.
void GcGetStoredPreferences(std::vector<u8>& preferences) {
    // After an upload error, the state is neither of the two named ones, and the server's copy is
    // still returned.
    preferences = g_account.preferencesState == GcPreferencesNotReceived ? std::vector<u8>() : g_account.preferences;
}

// Leaves `message` unchanged if no message has the key.
bool GcFindMessage(const u8 (&key)[16], GcMessage* message) {
    for (const GcMessage& stored : g_account.messages) {
        if (std::memcmp(stored.key, key, sizeof key) == 0) {
            *message = stored;
            return true;
        }
    }
    return false;
}

// Refers to the live list. A message that arrives later can move its elements, so don't keep
// pointers into it.
const std::vector<GcMessage>& GcGetMessages() { return g_account.messages; }

// Replaces the masks and products as a whole, so the server must send the complete access each
// time. The event follows once the new values can be queried.
static void OnAccess(u32, u64 contentMask, u64 featureMask, std::span<const u8> products) {
    g_account.SetAccess({contentMask, featureMask}, products);
    GcPost(GcEventAccess);
}

// Posts no event itself. While the server sends its list, the messages are stored silently, and
// OnMessagesEnd reports them all with one event.
static void OnMessage(u32 value, u32 date, const u8 (&key)[16], const char16_t* name, const char16_t* secondName,
                      const char16_t* text) {
    constexpr size_t maxMessages = 1000;            // far more than players have
    if (g_account.messages.size() >= maxMessages)
        return;
    GcMessage& message = g_account.messages.emplace_back();
    std::ranges::copy(key, message.key);
    message.value = value;
    StrCopyW(message.name, name, GcNameSize);
    StrCopyW(message.secondName, secondName, GcNameSize);
    message.fileTime = OsTimeFromPackedDate(date);
    StrCopyW(message.text, text, std::size(message.text));
}

// Stores the message first, because the event carries only the key, with which GcFindMessage can
// look it up.
static void OnNewMessage(u32 value, u32 date, const u8 (&key)[16], const char16_t* name, const char16_t* secondName,
                         const char16_t* text) {
    OnMessage(value, date, key, name, secondName, text);
    GcPost(GcEventMessage, key);
}

// A nonzero code is reported as a server notice instead of the count. An empty list posts nothing.
static void OnMessagesEnd(u32 code) {
    const u32 count = u32(g_account.messages.size());
    if (code)
        GcOnServerNotice(code, 0, u"", u"");
    else if (count)
        GcPost(GcEventMessages, count);
}

static void OnFriendRenamed(u32 value, const char16_t* name, const char16_t* secondName) {
    GcNameNotice notice = {{}, {}, value};
    StrCopyW(notice.name, name, GcNameSize);
    StrCopyW(notice.secondName, secondName, GcNameSize);
    GcPost(GcEventFriendRenamed, notice);
}

static void OnWhisper(u32 value, const char16_t* name, const char16_t* text) {
    if (!GcIsAuthLoggedIn())
        return;                                     // it was sent to the previous player, who has logged out
    GcWhisper notice = {value, {}, {}};
    StrCopyW(notice.name, name, GcNameSize);
    StrCopyW(notice.text, text, std::size(notice.text));
    // Leave out the unused end of the text.
    constexpr u32 terminatorCount = 2;
    // A text of 2 characters gives (2 + 2) * 2 = 8 bytes. The event is therefore usually shorter
    // than a GcWhisper, and its receiver must not read past the end of the text.
    const u32 textBytes = u32(StrLenW(notice.text) + terminatorCount) * 2;
    GcPost(GcEventWhisper, notice, u32(offsetof(GcWhisper, text)) + textBytes);
}

void GcOnServerNotice(u32 result, u32 value, const char16_t* text, const char16_t* secondText) {
    GcServerNotice notice = {result, value, {}, {}};
    StrCopyW(notice.text, text, std::size(notice.text));
    StrCopyW(notice.secondText, secondText, std::size(notice.secondText));
    GcPost(GcEventServerNotice, notice);
}

// Two messages have the same fields and differ only in the event that they cause. As a template
// argument, the event needs no parameter, so both instances fit the table.
template <GcEvent<GcFriendNotice> Event>
static void OnFriendStatus(u32 id, u32 map, u32 type, u32 status, const char16_t* name) {
    // The message has the map before type and status, but the notice has it last.
    GcFriendNotice notice = {{}, id, type, status, map};
    StrCopyW(notice.name, name, GcNameSize);
    GcPost(Event, notice);
}

// The types of each entry must match the parameters of its handler in number and order.
static constexpr MsgRecvEntry Receive[] = {
    MsgIn<AUTH_MSG_FRIEND_RENAMED, u32, MsgText<20>, MsgText<20>>::To<OnFriendRenamed>,
    MsgIn<AUTH_MSG_WHISPER, u32, MsgText<20>, MsgText<256>>::To<OnWhisper>,
    MsgIn<AUTH_MSG_SERVER_NOTICE, u32, u32, MsgText<256>, MsgText<256>>::To<GcOnServerNotice>,
    MsgIn<AUTH_MSG_LETTER, u32, u32, MsgBlob<16>, MsgText<20>, MsgText<20>, MsgText<256>>::To<OnMessage>,
    MsgIn<AUTH_MSG_NEW_LETTER, u32, u32, MsgBlob<16>, MsgText<20>, MsgText<20>, MsgText<256>>::To<OnNewMessage>,
    MsgIn<AUTH_MSG_LETTERS_END, u32>::To<OnMessagesEnd>,
    MsgIn<AUTH_MSG_ACCESS, u32, u64, u64, MsgList<u8, 200>>::To<OnAccess>,
    MsgIn<AUTH_MSG_FRIEND, u32, u16, u8, u8, MsgText<20>>::To<OnFriendStatus<GcEventFriendStatus>>,
    MsgIn<AUTH_MSG_FRIEND_CHANGED, u32, u16, u8, u8, MsgText<20>>::To<OnFriendStatus<GcEventFriendStatus2>>,
};
// The send half is empty because nothing here sends a message. AuthMsgAllTables lists these
// tables, through which GcAuthStart registers them.
const MsgTables GcAccountTables = {{}, Receive};
