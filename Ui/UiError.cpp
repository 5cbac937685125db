/*
 * Turns the result record of a request into a message for the player and shows it on a page inside
 * a parent frame. UiErrorGetText first collects what the event's record can add, such as a name, a
 * server address or a finished text, then falls back from texts for that event to texts for the
 * result alone, and finally to a general one. Store events take a shorter path, because their
 * reason is in a second number. ShowPage then picks the page by the code, and the page's procedure
 * reports the player's answer to the parent through ClosePage. The pages share one convention: the
 * frame's instance slot holds the focus to restore, so SaveFocus has to run when the page is
 * created.
 */
#include "Ui/UiError.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Text/Text.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Pregame/ActDlgAuth.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <algorithm>
#include <cstring>

namespace {

// The TEXT_WITH strings wrap a finished message, which they take as their first argument.
// TEXT_UNEXPLAINED is the last resort for a result that no table contains.
enum : u32 {
    TEXT_WITH_CODE = 1240, TEXT_WITH_ADDRESS = 1241, TEXT_WITH_TWO_ADDRESSES = 38864,
    TEXT_SERVICE_FAULT = 1262, TEXT_UNEXPLAINED = 1272,
};
// Results that change more than the text. 14 and 104 select other pages in ShowPage, 227 aligns
// its text to the left, and 8 and 45 need further fields of the record.
enum : u32 {
    RESULT_BLOCKED_REGION = 8, RESULT_LOG_IN_AGAIN = 14, RESULT_SUSPENDED = 45, RESULT_QUESTION = 104,
    RESULT_LONG_TEXT = 227,
};
// PageProc reads these from the frame's style when it is created, so they must be passed to
// FrameCreate.
enum : u32 { PAGE_PLAIN = 0x400, PAGE_ALIGN_LEFT = 0x800 };       // styles

constexpr char16_t NO_ACCOUNT[] = u"This login has no account for this game yet.",
                   NO_CREATION[] = u"Accounts can only be created on the website.";

// Strings for results that mean something special after a certain request. If `hasName` is set, the text contains the
// name that the request was about. `literalText` replaces the text id where the game has no suitable text.
struct SpecialText { u32 event, result, textId; bool hasName; const char16_t* literalText; };
// Searched by event and result together, so the same number can mean different things: 21 after a
// login inserts the account name, but has no entry for a character's new name. Members left out of
// a row are false or null. An event with a `hasName` row must also supply the name, in
// GetErrorDetails or GetLoginText.
constexpr SpecialText SPECIAL_TEXTS[] = {
    {GcEventLogin, 18, 1280}, {GcEventLogin, 21, 1277, true}, {GcEventLogin, 32, 1261}, {GcEventLogin, 224, 81871},
    {GcEventLogin, 226, 82873}, {GcEventLogin, 227, 89055},
    {GcEventLogin, GcResultPortalNoAccount, 0, false, NO_ACCOUNT},
    {GcEventLogin, GcResultPortalNoAccountStatus, 0, false, NO_ACCOUNT},
    {GcEventAccountName, 22, 1270, true}, {GcEventAccountName, 70, 1252},
    {GcEventAccountText, 21, 1277, true}, {GcEventAccountText, 67, 1278, true}, {GcEventAccountText, 68, 1269},
    {GcEventAccountCreated, GcResultNotPossible, 0, false, NO_CREATION},
    {GcEventEnterMap, 33, 1291},
    {GcEventCharacterRenamed, 25, 1273, true}, {GcEventCharacterRenamed, 29, 1274, true},
    {GcEventCharacterRenamed, 31, 1275, true},
    {GcEventPaidRename, 25, 1273, true}, {GcEventPaidRename, 29, 1274, true}, {GcEventPaidRename, 31, 1275, true},
    {GcEventPaidRename, 232, 88054, true}, {GcEventPaidRename, 235, 87738, true},
    {GcEventStorePaid, GcResultLinkLost, 0, false, UI_ERROR_ORDER_IS_OPEN},
    {GcEventStorePaid, GcResultNoConnection, 0, false, UI_ERROR_ORDER_IS_OPEN},
    {GcEventStorePaid, GcResultNoAddress, 0, false, UI_ERROR_ORDER_IS_OPEN},
};

struct TextRange { u32 firstCode, lastCode, firstText; };    // error codes with consecutive strings
template <size_t N>
u32 FindText(const TextRange (&ranges)[N], u32 code) {
    // Both ends of a range belong to it, and the first match wins. With {1001, 1008, 39379}, code
    // 1003 gives 39379 + 1003 - 1001 = 39381.
    for (const TextRange& range : ranges)
        if (code >= range.firstCode && code <= range.lastCode)
            return range.firstText + code - range.firstCode;
    // Callers take 0 as "not found" and use a default, so no range may yield 0 as a text.
    return 0;
}

// The reasons why the store can refuse a request.
constexpr TextRange STORE_TEXTS[] = {
    {1001, 1008, 39379}, {1009, 1021, 39388}, {1022, 1022, 38529}, {1023, 1032, 39401}, {1036, 1049, 39411},
    {1051, 1071, 39425}, {1072, 1072, 40463}, {1073, 1078, 39446}, {1079, 1080, 38534}, {1081, 1082, 39452},
    {1083, 1087, 39372}, {1088, 1089, 39454}, {1090, 1090, 39377}, {1091, 1092, 39456}, {1093, 1093, 39378},
    {1094, 1110, 39458}, {1111, 1111, 39387}, {1112, 1125, 39475}, {1126, 1126, 40833}, {1129, 1129, 78168},
    {1131, 1131, 38529}, {1132, 1132, 77601}, {1133, 1133, 77643}, {1175, 1175, 58887}, {1187, 1187, 68153},
    {1188, 1188, 77602}, {1189, 1189, 81086}, {1190, 1203, 81326}, {1204, 1204, 81088}, {1205, 1238, 81340},
    {1239, 1240, 81089}, {1241, 1252, 81374}, {1253, 1253, 81091}, {1254, 1255, 81386}, {1256, 1257, 81092},
    {1258, 1288, 81388}, {1289, 1289, 81094}, {1290, 1296, 81419}, {1297, 1297, 81095}, {1298, 1322, 81426},
    {1323, 1323, 81096}, {1324, 1338, 81451}, {1339, 1339, 81087}, {1340, 1346, 81466},
};

// Meanings that don't depend on the event. Codes that share one string can't be joined into a
// range, because the text number rises with the code. The row for 45 serves events other than the
// login, which explains suspensions in more detail.
constexpr TextRange RESULT_TEXTS[] = {
    {5, 5, 1258}, {6, 6, 1255}, {7, 7, 1257}, {9, 9, 1283}, {11, 11, 1265}, {12, 12, 1256}, {17, 17, 1279},
    {26, 26, 1264}, {34, 34, 1302}, {35, 35, 1282}, {41, 41, 1266}, {43, 43, 1267}, {44, 44, 1268}, {45, 45, 1271},
    {47, 47, 1281}, {49, 49, 1263}, {58, 58, 1253}, {93, 93, 1284}, {94, 95, 1299}, {102, 102, 1244}, {103, 103, 1243},
    {104, 105, 1246}, {107, 107, 1254}, {116, 116, 1288}, {119, 119, 1250}, {120, 121, 1248}, {122, 122, 1251},
    {125, 126, 1297}, {133, 133, 1245}, {140, 140, 1306}, {141, 141, 1305}, {164, 165, 1259}, {180, 180, 61773},
    {181, 181, 41983}, {186, 186, 47358}, {207, 207, 59815}, {223, 223, 81475}, {247, 247, 99707},
};
// These all get the same text. 19 is also the answer for a full district after GcEventEnterMap,
// but GetEnterMapDetails supplies that text before this list is consulted.
constexpr u32 SERVICE_FAULTS[] = {3, 4, 10, 13, 15, 16, 19, 20, 24, 40, 42, 46, 48, 50, 56, 57, 72, 109, 127, 241};

// The inner string is passed in encoded form, as an argument of the outer one, so the outer string
// must have a place for an encoded text.
const char16_t* InsertText(u32 outerText, u32 innerText) {
    return TextEncodeIdArgs(outerText, {{TextEncoded1, TextEncodeId(innerText)}});
}

const char16_t* GetGenericText(u32 result) {
    if (std::ranges::find(SERVICE_FAULTS, result) != std::end(SERVICE_FAULTS))
        return TextEncodeId(TEXT_SERVICE_FAULT);
    // These two need a pair of strings, which a row in RESULT_TEXTS can't express.
    switch (result) {
    case 128: return InsertText(81872, 81862);
    case 167: return InsertText(31413, 31412);
    }
    const u32 text = FindText(RESULT_TEXTS, result);
    return TextEncodeId(text ? text : TEXT_UNEXPLAINED);
}

// `name` may be null if the event has no row with `hasName`, since it isn't used otherwise.
// GetStoreText relies on this.
const char16_t* GetResultText(u32 event, u32 result, const char16_t* name) {
    for (const SpecialText& special : SPECIAL_TEXTS) {
        if (special.event != event || special.result != result)
            continue;
        // This must come before the text id is used, because rows with a literal text have 0
        // there.
        if (special.literalText)
            return TextEncodePlain(special.literalText);
        if (special.hasName)
            return TextEncodeIdArgs(special.textId, {{TextStr1, name}});
        return TextEncodeId(special.textId);
    }
    return GetGenericText(result);
}

// Compares the raw bytes, so an address counts as missing only if all of them are zero.
bool IsEmpty(const HostAddress& address) {
    constexpr HostAddress none = {};
    return std::memcmp(&address, &none, sizeof none) == 0;
}

const char16_t* EncodeAddress(const HostAddress& address) {
    char16_t text[32];
    ExeAddrToString(address, text, std::size(text), ExeAddrForm::AddressAndPort);
    return TextEncodePlain(text);
}

const char16_t* GetRegionText(u32 region, const HostAddress& address) {
    constexpr u32 blockedText = 1295, blockedAddressText = 1296, supportText = 17;
    const char16_t* name = TextEncodeId(UiApiGetRegionTextId(s32(region)));
    // The support text is the second argument without an address and the third with one. The order
    // must match the two strings.
    if (IsEmpty(address))
        return TextEncodeIdArgs(blockedText, {{TextEncoded1, name}, {TextEncoded2, TextEncodeId(supportText)}});
    return TextEncodeIdArgs(blockedAddressText, {{TextEncoded1, name}, {TextEncoded2, EncodeAddress(address)},
                                                 {TextEncoded3, TextEncodeId(supportText)}});
}

// The reasons why an account can be suspended.
constexpr TextRange PERMANENT_SUSPENSION_TEXTS[] = {
    {4, 4, 1315},    {5, 5, 1309},    {6, 6, 1308},    {7, 7, 1307},    {16, 19, 1311},
    {20, 20, 81870}, {26, 26, 81875}, {27, 27, 81874}, {29, 29, 88053}, {30, 30, 88053},
};
// Separate from the permanent reasons because the same number has another text there: reason 4
// gives 1322 here, but 1315 above. Reasons 29 and 30 need a row each, as a range from 29 to 30
// would give 88054 for the second.
constexpr TextRange TEMPORARY_SUSPENSION_TEXTS[] = {
    {1, 1, 1319},   {2, 2, 1321},   {4, 4, 1322},    {5, 5, 1318},    {6, 6, 1317},    {7, 7, 1316},    {10, 10, 1320},
    {12, 19, 1324}, {21, 22, 1333}, {25, 25, 79423}, {28, 28, 85985}, {29, 29, 88053}, {30, 30, 88053},
};

const char16_t* GetPermanentSuspensionText(u32 reason) {
    constexpr u32 defaultText = 1310;
    // A result of 0 means that the reason isn't in the table, so the default text is used.
    const u32 text = FindText(PERMANENT_SUSPENSION_TEXTS, reason);
    return TextEncodeId(text ? text : defaultText);
}

const char16_t* GetTemporarySuspensionText(u32 reason, u32 hours) {
    constexpr u32 defaultText = 1323, reasonWithDetails = 25, detailsText = 81877;
    const u32 text = FindText(TEMPORARY_SUSPENSION_TEXTS, reason);
    const TextArg hoursArg = {TextNum1, hours};
    // This reason has a row in the table, so `text` isn't 0 here. Its string takes the details as
    // well as the hours.
    if (reason == reasonWithDetails)
        return TextEncodeIdArgs(text, {{TextEncoded1, TextEncodeId(detailsText)}, hoursArg});
    return TextEncodeIdArgs(text ? text : defaultText, {hoursArg});
}

// Returns why an account is suspended, and for how many hours. `minutes` is 0 if the server doesn't explain it.
const char16_t* GetSuspensionText(u32 minutes, u32 reason) {
    constexpr u32 unexplainedText = 1271;
    constexpr u32 maxTemporaryHours = 8759;       // longer suspensions are treated as permanent
    if (!minutes)
        return TextEncodeId(unexplainedText);
    // The sum is made in 64 bits so that it can't wrap around for very large values. 60 minutes
    // give 119 / 60 = 1 hour, and 61 minutes give 120 / 60 = 2.
    const u64 hours = (u64(minutes) + 59) / 60;   // rounded up
    // 525,540 minutes are exactly 8759 hours and still temporary. One minute more rounds up to
    // 8760 hours, or 365 days, and counts as permanent.
    if (hours > maxTemporaryHours)
        return GetPermanentSuspensionText(reason);
    return GetTemporarySuspensionText(reason, u32(hours));
}

// Handles the results that need more of the record than the account name. The rest go through
// SPECIAL_TEXTS like those of other events.
const char16_t* GetLoginText(const GcLoginResult& login) {
    switch (login.result) {
    case RESULT_BLOCKED_REGION: return GetRegionText(login.region, login.address);
    case RESULT_SUSPENDED: return GetSuspensionText(login.suspensionMinutes, login.suspensionReason);
    case 225: return InsertText(81873, 81864);
    default: return GetResultText(GcEventLogin, login.result, login.accountName);
    }
}

// Adds the portal's status codes, which players quote to support.
const char16_t* AddPortalStatus(const char16_t* text, const u16 (&status)[4]) {
    // A first code of 0 means that there is no status, and the text stays as it is, whatever the
    // other three contain.
    if (!status[0])
        return text;
    // The first and last codes are signed and the middle ones aren't: {0xFFFF, 2, 3, 0xFFFE} is
    // shown as [-1:2:3:-2].
    const std::u16string line = StrFormatW(u"\n\n[%d:%u:%u:%d]", s16(status[0]), status[1], status[2], s16(status[3]));
    return TextConcat(text, TextEncodePlain(line.c_str()));
}

// Adds the address of the server that refused the request. If a connection was lost, also adds the game server's.
const char16_t* AddServerAddresses(const char16_t* text, u32 result, const HostAddress* server) {
    // Stays empty unless the connection was lost, so that the checks below ignore the game server
    // for other results.
    HostAddress gameServer = {};
    if (result == GcResultLinkLost)
        MsCliGetServerAddress(&gameServer);
    const bool hasServer = server && !IsEmpty(*server);
    // `hasServer` is tested first because `server` may be null. If both addresses are the same, it
    // is shown once.
    const bool isSameServer = hasServer && std::memcmp(server, &gameServer, sizeof gameServer) == 0;
    const bool hasGameServer = !IsEmpty(gameServer) && !isSameServer;
    if (hasServer && hasGameServer)
        return TextEncodeIdArgs(TEXT_WITH_TWO_ADDRESSES, {{TextEncoded1, text}, {TextEncoded2, EncodeAddress(*server)},
                                                          {TextEncoded3, EncodeAddress(gameServer)}});
    if (hasServer)
        return TextEncodeIdArgs(TEXT_WITH_ADDRESS, {{TextEncoded1, text}, {TextEncoded2, EncodeAddress(*server)}});
    if (hasGameServer)
        return TextEncodeIdArgs(TEXT_WITH_ADDRESS, {{TextEncoded1, text}, {TextEncoded2, EncodeAddress(gameServer)}});
    return text;
}

// The store reports the reason for a refusal in a second number. The code on the error page contains both numbers: for
// example, 1750012 is result 175 with reason 12.
UiErrorText GetStoreText(u32 event, const void* record) {
    enum : u32 { WRONG_LOGIN = 173, IDLE = 174, REFUSED = 175, REFUSED_2 = 179 };
    constexpr u32 resultFactor = 10'000;
    // The result is the first field of the record, so it can be read before it is known whether a
    // reason follows.
    const u32 result = *static_cast<const u32*>(record);
    switch (result) {
    case WRONG_LOGIN: return {TextEncodeId(40825), result};
    case IDLE: return {TextEncodeId(41252), result};
    case REFUSED:
    case REFUSED_2: {
        // The record is read as a GcNumberResult for these two results only.
        const u32 reason = static_cast<const GcNumberResult*>(record)->number;
        const u32 text = FindText(STORE_TEXTS, reason);
        // A reason without a string falls back to the text for the result. Neither 175 nor 179 has
        // one, so that is TEXT_UNEXPLAINED, but the code still shows the reason.
        return {text ? TextEncodeId(text) : GetGenericText(result), result * resultFactor + reason};
    }
    // No name is needed, because the rows for store events in SPECIAL_TEXTS don't insert one.
    default: return {GetResultText(event, result, nullptr), result};
    }
}

// These pages have no object, so the instance slot is free to hold the frame with the focus. Call
// this before creating the page's child, or a focus that the child takes would be stored instead.
void SaveFocus(const FrameMsg& page) { *page.instance = FrameArg(FrameGetFocus()).Ptr(); }

// Closes the page and notifies the parent. The focus returns to the frame that had it before, unless the page doesn't
// have the focus, or the parent has already moved it.
void ClosePage(const FrameMsg& page, u32 code) {
    // Read this before notifying the parent, whose handler may destroy the page and its slot with
    // it.
    const HFrame previousFocus = FrameArg(*page.instance).U32();
    FrameNotifyParent(page.frame, code);
    // The parent may have closed the page in response, and then there is nothing left to do.
    if (!FrameIsValid(page.frame))
        return;
    // The earlier frame may have been destroyed while the page was open, so it is checked too.
    // This has to happen while the page still exists, because FrameContains needs it.
    if (FrameGetFocus() && FrameContains(page.frame, FrameGetFocus()) && FrameIsValid(previousFocus))
        FrameSetFocus(previousFocus);
    FrameDestroy(page.frame);
}

void OpenLink(u32 linkNumber) {
    // Links are numbered from 1: link 1 opens entry 17, and link 9 opens entry 12. Other numbers,
    // including 0, are ignored.
    constexpr u32 urlIds[] = {17, 8, 37, 13, 14, 16, 18, 11, 12};
    if (linkNumber > 0 && linkNumber <= std::size(urlIds))
        UiApiOpenUrl(urlIds[linkNumber - 1]);
}

// A page with text and an OK button.
intptr_t PageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE: {
        const u32 icon = msg.style & PAGE_PLAIN ? 0 : u32(DLG_MSG_ICON_2);
        const u32 alignment = msg.style & PAGE_ALIGN_LEFT ? u32(DLG_MSG_ALIGN_LEFT) : 0;
        SaveFocus(msg);
        // On creation, `a` refers to the parameter that was given to FrameCreate, which here is
        // the encoded text.
        UiAsk(msg.frame, 0, a.Ref<FrameArg>().Ptr<const char16_t>(),
              DLG_MSG_HAS_OK | DLG_MSG_STAYS | icon | alignment);
        break;
    }
    case FRAME_MSG_ACTIVATE:
        // Passes the activation on to the message box. Nothing happens if `a` is zero or the box
        // doesn't exist.
        if (HFrame box = FrameGetChild(msg.frame, 0); a && box)
            FrameActivate(box);
        break;
    case FRAME_MSG_CHILD_NOTIFY:
        switch (a.Ref<FrameNotify>().code) {
        case DLG_MSG_NOTIFY_OK: ClosePage(msg, UI_ERROR_NOTIFY_CLOSED); break;
        // Following a link leaves the page open.
        case DLG_MSG_NOTIFY_LINK: OpenLink(a.Ref<FrameNotify>().a.U32()); break;
        }
        // The breaks above only leave the inner switch, so notifications from the box end here and
        // don't reach the default procedure. The parent hears from the page through ClosePage.
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// A page that asks whether to continue.
intptr_t QuestionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        SaveFocus(msg);
        UiAsk(msg.frame, 0, a.Ref<FrameArg>().Ptr<const char16_t>(),
              DLG_MSG_HAS_OK | DLG_MSG_HAS_CANCEL | DLG_MSG_ICON_1);
        break;
    case FRAME_MSG_CHILD_NOTIFY:
        switch (a.Ref<FrameNotify>().code) {
        // The parent tells the answers apart by the code: agreeing has its own, while cancelling
        // sends the same one as closing an ordinary error page.
        case DLG_MSG_NOTIFY_OK: ClosePage(msg, UI_ERROR_NOTIFY_AGREED); break;
        case DLG_MSG_NOTIFY_CANCEL: ClosePage(msg, UI_ERROR_NOTIFY_CLOSED); break;
        }
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

constexpr u32 PAGE_STYLE = FRAME_STYLE_FILL | FRAME_STYLE_WINDOW;

// Shows an error. Two codes stand for pages of their own; all others are displayed below the text.
void ShowPage(HFrame parent, u32 childId, const char16_t* text, u32 code) {
    // `text` isn't used here, since this page consists of the login dialog.
    if (code == RESULT_LOG_IN_AGAIN) {
        FrameCreate(parent, FRAME_STYLE_FILL, childId, UiReauthPageProc);
        return;
    }
    if (code == RESULT_QUESTION) {
        FrameCreate(parent, PAGE_STYLE, childId, QuestionProc, text);
        return;
    }
    // Pads short codes to three digits: 7 becomes 007, while a store code such as 1750012 keeps
    // all of its digits.
    const std::u16string codeText = StrFormatW(u"%03u", code);
    const char16_t* textWithCode =
        TextEncodeIdArgs(TEXT_WITH_CODE, {{TextEncoded1, text}, {TextStr2, codeText.c_str()}});
    const u32 alignment = code == RESULT_LONG_TEXT ? u32(PAGE_ALIGN_LEFT) : 0;
    FrameCreate(parent, PAGE_STYLE | alignment, childId, PageProc, textWithCode);
}

// Details for an error message, which some events provide in addition to the result code. Missing details are empty.
struct ErrorDetails {
    const char16_t* text = nullptr;               // explains the result better than the generic text
    const char16_t* name = nullptr;               // the name that was refused
    const HostAddress* server = nullptr;          // the server that refused the request
};

// The text is always set here, so UiErrorGetText doesn't search SPECIAL_TEXTS again for a login.
// GetLoginText has already done so, with the account name.
ErrorDetails GetLoginDetails(const GcLoginResult& login) {
    const char16_t* text = AddPortalStatus(GetLoginText(login), login.portalStatus);
    if (login.result == RESULT_BLOCKED_REGION)
        return {.text = text};                    // it contains the address
    // This points into the record, so the details must not be used after the record is gone.
    return {.text = text, .server = &login.address};
}

ErrorDetails GetEnterMapDetails(const GcEnterMapResult& map) {
    constexpr u32 districtFull = 19, districtFullText = 1290, allDistrictsFullText = 1289;
    // Without a text, UiErrorGetText looks the result up in the tables: 33, for example, gives
    // 1291.
    if (map.result != districtFull)
        return {.server = &map.address};
    const u32 requestedDistrict = map.c;          // 0: any
    const u32 text = requestedDistrict ? districtFullText : allDistrictsFullText;
    return {.text = TextEncodeId(text), .server = &map.address};
}

ErrorDetails GetPlayDetails(const GcPlayResult& play) {
    // The region comes from the login here, not from this record. The server is left out because
    // the text already contains its address.
    if (play.result == RESULT_BLOCKED_REGION)
        return {.text = GetRegionText(u32(GcGetLoginRegion()), play.address)};
    return {.server = &play.address};
}

ErrorDetails GetErrorDetails(u32 event, const void* record) {
    switch (event) {
    case GcEventLogin: return GetLoginDetails(GcEventLogin.Read(record));
    case GcEventAccountName: return {.name = GcEventAccountName.Read(record).newName};
    // What the player entered is the refused name here. As `text`, it would replace the error
    // message.
    case GcEventAccountText: return {.name = GcEventAccountText.Read(record).text};
    case GcEventEnterMap: return GetEnterMapDetails(GcEventEnterMap.Read(record));
    case GcEventGameServer: return {.server = &GcEventGameServer.Read(record).address};
    case GcEventCharacterPlayed: return GetPlayDetails(GcEventCharacterPlayed.Read(record));
    case GcEventCharacterRenamed: return {.name = GcEventCharacterRenamed.Read(record).newName};
    case GcEventPaidRename: return {.name = GcEventPaidRename.Read(record).newName};
    default: return {};
    }
}

}  // namespace

UiErrorText UiErrorGetText(u32 event, const void* record) {
    ASSERT(record);
    // Store errors return early, so they get no server addresses.
    if (event == GcEventStore || event == GcEventStorePaid || event == GcEventStoreQuote)
        return GetStoreText(event, record);
    const u32 result = *static_cast<const u32*>(record);          // all records begin with it
    const ErrorDetails details = GetErrorDetails(event, record);
    // A text from the details has priority, because it was made with more of the record than the
    // result code.
    const char16_t* text = details.text ? details.text : GetResultText(event, result, details.name);
    return {AddServerAddresses(text, result, details.server), result};
}

void UiErrorSetText(HFrame parent, u32 childId, const FrameAppEventMsg& answer) {
    const UiErrorText error = UiErrorGetText(answer.code, answer.data);
    ShowPage(parent, childId, error.text, error.code);
}

// Without an event, texts from SPECIAL_TEXTS can't apply, and there are no addresses to add.
void UiErrorShowResult(HFrame parent, u32 childId, u32 result) {
    ShowPage(parent, childId, GetGenericText(result), result);
}

void UiPregameShowNameError(HFrame parent, u32 childId, u32 result, const char16_t* name) {
    // Borrows the event for renaming so that its rows with a name apply: result 29 gives text 1274
    // with the name, where the result alone would be unexplained.
    ShowPage(parent, childId, GetResultText(GcEventCharacterRenamed, result, name), result);
}

HFrame UiMessageBoxCreate(HFrame parent, u32 childId, const char16_t* text, bool isPlain, bool alignLeft) {
    const u32 style = PAGE_STYLE | (isPlain ? u32(PAGE_PLAIN) : 0) | (alignLeft ? u32(PAGE_ALIGN_LEFT) : 0);
    // Bypasses ShowPage, so no code is added below the text. The page still sends
    // UI_ERROR_NOTIFY_CLOSED when the player confirms it.
    return FrameCreate(parent, style, childId, PageProc, text);
}

intptr_t UiReauthPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        SaveFocus(msg);
        // The dialog is a modal child of this page, which itself only stores the focus and
        // translates the dialog's answer.
        FrameAddProc(FrameCreate(msg.frame, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, 0, ActFrReloginProc), UiCtlDlgProc);
        break;
    case FRAME_MSG_CHILD_NOTIFY: {
        const u32 code = a.Ref<FrameNotify>().code;
        // Uses the same two answers as QuestionProc, so a parent can treat both pages alike. Other
        // notifications from the dialog are dropped.
        if (code == ACT_RELOGIN_NOTIFY_DONE || code == ACT_RELOGIN_NOTIFY_CANCELLED)
            ClosePage(msg, code == ACT_RELOGIN_NOTIFY_DONE ? UI_ERROR_NOTIFY_AGREED : UI_ERROR_NOTIFY_CLOSED);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}
