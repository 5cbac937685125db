/*
 * Sends guild requests to the server under a fresh id and tells the player how they ended.
 * GuildTransactionStart records the kind and name in s_pending, then calls the request function
 * that KINDS holds for that kind. GuildTransactionComplete takes the record out again by the id in
 * the answer, and shows a chat notice on success or a message box with the text from
 * FormatFailure. The answer is read only for its id and result, so the record is what supplies the
 * name for the text. Rows of KINDS must stay in the order of GuildTransactionKind.
 */
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Base/rtl/File.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CommCli.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/UiApi.h"
#include "Ui/UiError.h"

#include <map>

namespace {

// Strings for results that have a special meaning for certain types of requests.
struct Failure { u32 result, text; };
// Matches whatever the result is. The search stops at the first match, so this entry must come
// last in its table: in DISBAND, result 19 gives text 643, while result 5 gives 641.
constexpr u32 ANY_RESULT = ~0u;
constexpr Failure DEMOTE[] = {{25, 619}, {26, 620}, {29, 621}}, MAKE_LEADER[] = {{25, 622}, {26, 623}};
constexpr Failure DISBAND[] = {{10, 1852}, {19, 643}, {ANY_RESULT, 641}};
constexpr Failure ANSWER_ALLIANCE[] = {{3, 34372}, {17, 642}}, ANSWER_GUILD[] = {{17, 1835}};
constexpr Failure INVITE_GUILD[] = {{3, 1842},   {4, 32230},  {5, 1843},   {6, 32926},  {7, 28236},
                                    {13, 28234}, {15, 28235}, {22, 31698}, {23, 28237}, {25, 632}};
constexpr Failure INVITE_PLAYER[] = {{12, 629}, {14, 625}, {15, 626}, {16, 628}, {18, 627},
                                     {21, 630}, {23, 631}, {25, 632}, {26, 633}};
constexpr Failure REMOVE_PLAYER[] = {{19, 643}, {25, 634}, {26, 635}}, REMOVE_GUILD[] = {{13, 28239}, {25, 28238}};
constexpr Failure LEAVE_ALLIANCE[] = {{20, 28240}}, LEAVE[] = {{19, 643}, {20, 28241}};
constexpr Failure PROMOTE[] = {{25, 637}, {26, 638}, {29, 639}};
constexpr Failure CANCEL_GUILD[] = {{17, 1838}, {25, 1839}}, CANCEL_MEMBER[] = {{17, 27928}, {25, 27929}};

// Indexed by GuildTransactionKind.
constexpr struct Kind {
    u32 successText, requestNameText;
    std::span<const Failure> failures;
    void (*requestByName)(const char16_t* name, u32 transaction) = nullptr;    // exactly one of these three is set
    void (*requestByIndex)(u32 index, u32 transaction) = nullptr;
    void (*request)(u32 transaction) = nullptr;
} KINDS[GUILD_TX_END] = {
    {},
    {1836, 595, DEMOTE, GuCliRequestDemote},
    {1837, 596, MAKE_LEADER, GuCliRequestMakeLeader},
    {27934, 605, DISBAND, nullptr, nullptr, GuCliRequestLeave},
    {1846, 593, ANSWER_ALLIANCE, nullptr, GuCliRequestAcceptInvite},
    {1845, 592, ANSWER_GUILD, nullptr, GuCliRequestAcceptInvite},
    {27935, 599, INVITE_GUILD, GuCliRequestInviteGuild},
    {27932, 594, ANSWER_ALLIANCE, nullptr, GuCliRequestDeclineInvite},
    {27933, 607, ANSWER_GUILD, nullptr, GuCliRequestDeclineInvite},
    {1840, 598, INVITE_PLAYER, GuCliRequestInviteGuest},
    {1841, 600, INVITE_PLAYER, GuCliRequestInviteMember},
    {1847, 602, REMOVE_PLAYER, GuCliRequestRemoveGuest},
    {1848, 603, REMOVE_GUILD, nullptr, GuCliRequestRemoveGuild},
    {1849, 604, REMOVE_PLAYER, GuCliRequestKick},
    {27936, 610, LEAVE_ALLIANCE, nullptr, nullptr, GuCliRequestLeaveAlliance},
    {27937, 624, LEAVE, nullptr, nullptr, GuCliRequestLeave},
    {1851, 606, PROMOTE, GuCliRequestPromote},
    {27938, 27532, CANCEL_GUILD, GuCliRequestCancelGuildInvite},
    {27939, 27533, CANCEL_MEMBER, GuCliRequestCancelMemberInvite},
};

// Holds its own copy of the name, because the caller's string may be gone when the answer arrives.
struct Transaction {
    u32 kind;
    std::u16string name;
};
std::map<u32, Transaction> s_pending;
u32 s_lastId;                                       // never restarts, or a late answer could be mistaken for that of a
                                                    // later request

// Returns the text for a failed request: a special one for this result, or one that names the request and the result.
const char16_t* FormatFailure(const Transaction& transaction, u32 result) {
    enum : u32 { NOT_AVAILABLE = 11, TEXT_NOT_AVAILABLE = 71292, TEXT_FAILED = 617 };
    const Kind& kind = KINDS[transaction.kind];
    for (const Failure& failure : kind.failures)
        if (failure.result == result || failure.result == ANY_RESULT)
            return TextEncodeIdArgs(failure.text, {{TextStr1, transaction.name.c_str()}});
    // Tested after the table, so a kind's own entries take precedence. For DISBAND, result 11
    // already matches ANY_RESULT and gives text 641, not this one.
    if (result == NOT_AVAILABLE)
        return TextEncodeIdArgs(TEXT_NOT_AVAILABLE, {{TextStr1, transaction.name.c_str()}});
    return TextEncodeIdArgs(
        TEXT_FAILED,
        {{TextEncoded1, TextEncodeId(kind.requestNameText)}, {TextStr2, transaction.name.c_str()}, {TextNum1, result}});
}

}  // namespace

// Each type of request passes on the name, the index or neither: see KINDS.
u32 GuildTransactionStart(u32 kind, const char16_t* name, u32 index) {
    // Row 0 of KINDS is empty, so kind 0 would end in a call through a null pointer below.
    ASSERT(kind && kind < GUILD_TX_END);
    const u32 id = ++s_lastId;
    const std::u16string target = name ? name : u"";
    // The record must exist before the request is made, because the answer can arrive during that
    // call. The request gets the local string, which stays valid even if the record is removed
    // meanwhile.
    s_pending[id] = {kind, target};
    const Kind& info = KINDS[kind];
    if (info.requestByName)
        info.requestByName(target.c_str(), id);
    else if (info.requestByIndex)
        info.requestByIndex(index, id);
    else
        info.request(id);
    // A request that is refused immediately has already been completed.
    return s_pending.contains(id) ? id : 0;
}

void GuildTransactionComplete(const GuildResultMsg& answer) {
    // Taking the record out first means that a second answer with the same id finds nothing and is
    // ignored, as is one that comes after GuildTransactionDiscardAll. The node owns the record
    // until the function returns, so the reference below stays valid.
    const auto node = s_pending.extract(answer.transaction);
    if (!node)
        return;
    const Transaction& transaction = node.mapped();
    if (answer.result != GUILD_DONE)
        return void(UiMessageBoxCreate(0, 0, FormatFailure(transaction, answer.result)));
    CommCliPostText(CHAT_NOTICE,
                    TextEncodeIdArgs(KINDS[transaction.kind].successText, {{TextStr1, transaction.name.c_str()}}));
    if (transaction.kind == GUILD_TX_ACCEPT_MEMBER_INVITE)
        UiPlaySound(FileIdToName(GUILD_FILE_JOINED_SOUND), false);
}

// Leaves s_lastId alone, so that ids of discarded requests aren't given out again.
void GuildTransactionDiscardAll() { s_pending.clear(); }
