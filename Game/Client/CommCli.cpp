/*
 * Formats and sends chat lines, and keeps the chat log and the state of the edit line. The log
 * holds encoded lines, which are decoded only when ChatLogDump copies them into s_dump; the
 * callback for the last line then writes the file. Separately, s_edit holds the draft, the typed
 * history and the recent whisper partners. Changes to those partners rebuild the names offered for
 * whispers, which also come from the friend, guild and party clients.
 */
#include "Game/Client/CommCli.h"

#include "Base/Platform/ExeTime.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsTime.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Time.h"
#include "Engine/Controls/CtlMarkup.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GmName.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Net/Conn/CommMsg.h"

#include <deque>
#include <optional>

namespace {

struct {
    bool isEnabled = false;
    std::deque<ChatLogLine> lines;
} s_log;

struct EditState {
    ChatDraft draft;
    std::u16string name;
    // Newest first:
    std::deque<std::u16string> whisperers;              // players who have whispered to the player
    std::deque<std::u16string> addressees;              // players to whom the player has whispered
    std::deque<std::u16string> history;                 // typed lines
    size_t stepsBack = 0;                               // in the history; 0: before the first step
    std::u16string typed;                               // the current text before the first step
    // Rebuilt as a whole by ChatEditRefresh, and free of duplicates as judged by IsSameName.
    std::vector<std::u16string> whisperNames;
} s_edit;

// The lines of a chat dump, which is written when all of them have been decoded.
struct Dump {
    struct Line { u64 fileTime; std::u16string text; };
    // Pending decodes hold pointers to these elements, so the vector must not be resized or
    // replaced before they finish or are cancelled.
    std::vector<Line> lines;
    // Lines whose callback hasn't come yet.
    size_t pendingCount = 0;
} s_dump;

// Allies and team share a flag, so hiding one hides the other too. A channel that isn't listed,
// such as CHAT_WHISPER, has no flag and can't be hidden.
std::optional<u32> GetHiddenFlag(u32 channel) {
    switch (channel) {
    case CHAT_ALLIANCE: return PrFlagChatHidesAlliance;
    case CHAT_EMOTE: return PrFlagChatHidesEmotes;
    case CHAT_GUILD: return PrFlagChatHidesGuild;
    case CHAT_ALL: return PrFlagChatHidesAll;
    case CHAT_ALLIES:
    case CHAT_TEAM: return PrFlagChatHidesTeam;
    case CHAT_TRADE: return PrFlagChatHidesTrade;
    }
    return {};
}

// Returns the lines of the dump with their times, and removes them from s_dump.
std::u16string TakeDumpText() {
    constexpr char16_t byteOrderMark = 0xFEFF;              // marks the file as UTF-16
    std::u16string text = {byteOrderMark};
    const std::vector<Dump::Line> lines = std::exchange(s_dump.lines, {});
    for (const Dump::Line& line : lines) {
        OsCalendarTime time;
        OsTimeSplitLocalFileTime(time, line.fileTime);
        // A line from 9:05:07 begins with "09:05:07 ".
        text += StrFormatW(u"%02u:%02u:%02u ", time.hour, time.minute, time.second) + line.text + u"\r\n";
    }
    return text;
}

// Writes the dump to a new file in the folder ChatDumps. The files are numbered.
void WriteDump() {
    constexpr u32 maxNumber = 999;
    // Taken before a file name is found, so the dump is used up even if no file can be written.
    const std::u16string text = TakeDumpText();
    char16_t documents[OsPathMax], folder[OsPathMax], path[OsPathMax];
    InGetDocumentsFolder(documents, OsPathMax);
    PathJoin(folder, documents, u"ChatDumps", OsPathMax);
    OsCreateDirectoryPath(folder, OsPathWithParents);
    // Takes the lowest free number: if tv001.txt and tv003.txt exist, the dump becomes tv002.txt.
    // A failed write isn't tried again under another number.
    for (u32 number = 1; number <= maxNumber; ++number) {
        PathJoin(path, folder, StrFormatW(u"tv%03u.txt", number).c_str(), OsPathMax);
        if (OsPathIsFile(path))
            continue;
        if (!OsWriteFile(path, text.data(), u32(text.size() * sizeof(char16_t))))
            LogPrintf(LOG_ERROR, "The chat log could not be written to a file");
        return;
    }
    LogPrintf(LOG_ERROR, "The chat log was not written: the folder ChatDumps has %u files already", maxNumber);
}

// The lines may arrive in any order, because each callback fills the element that it was given.
void OnDumpLineDecoded(void* parameter, const char16_t* text) {
    static_cast<Dump::Line*>(parameter)->text = CtlMarkupParse(text).text;
    if (--s_dump.pendingCount == 0)
        WriteDump();
}

// The decodes must be cancelled before s_dump is cleared, as their callbacks would otherwise write
// to destroyed lines.
void CancelDump() {
    for (Dump::Line& line : s_dump.lines)
        TextCancelDecode(OnDumpLineDecoded, &line);
    s_dump = {};
}

bool IsSameName(const std::u16string& a, const char16_t* b) { return StrCompareNIW(a.c_str(), b) == 0; }
bool HasName(const auto& names, const char16_t* name) {
    return std::ranges::any_of(names, [=](const std::u16string& listedName) { return IsSameName(listedName, name); });
}

// Moves a name to the front of a list of recently used names.
void AddRecentName(std::deque<std::u16string>& names, const char16_t* name) {
    constexpr size_t maxNames = 16;
    char16_t plainName[GcNameSize];
    ChatNormalizeName(plainName, name, GcNameSize);
    if (!*plainName)
        return;
    // Removing the old entry first keeps each name in the list once: adding C to A, B, C gives C,
    // A, B.
    std::erase_if(names, [&](const std::u16string& listedName) { return IsSameName(listedName, plainName); });
    names.push_front(plainName);
    // The minimum makes this only shorten the list. A plain resize to 16 would fill a shorter one
    // with empty names.
    names.resize(std::min(names.size(), maxNames));
    ChatEditRefresh();
}

}  // namespace

void CommCliPostText(u32 channel, const char16_t* encoded) {
    if (!encoded || !*encoded || !TextIsValidCoded(encoded))
        return LogPrintf(LOG_ERROR, "Invalid encoded string posted to chat channel %u", channel);
    NotifyWindows(UI_MSG_CHAT_LINE,
                  ChatMsg{channel, TextMapArgs(encoded, TextPlayer1, TextPlayer3, CharCliGetPlayerName)});
}

void CommCliSendChat(const char16_t* line, u32 targetAgent) {
    const std::u16string_view typed = line;
    if (typed.starts_with(u'"')) {                      // a whisper, such as: "Name, text
        // For "Name, text the comma is at index 5, so 4 characters are taken from index 1: Name.
        // The name is only noted here; the server gets the whole line as typed.
        const std::u16string_view name = typed.substr(1, typed.find(u',') - 1);
        AddRecentName(s_edit.addressees, std::u16string(name).c_str());
    }
    CommMsgSendChat(line, targetAgent);
}

// Returns a chat line with its sender as an encoded string. `line.name` is an encoded string for UI_MSG_CHAT_AGENT, but
// plain text for UI_MSG_CHAT_NAMED.
const char16_t* ChatFormatLine(u32 event, const ChatMsg& line) {
    enum : u32 { SAYS = 1643, OBSERVER_SAYS = 1644, NAME_WITH_TAG = 2067, ALLY_SAYS = 36304 };
    const auto formatLine = [&](u32 format, const char16_t* sender) {
        // A sender that is null, such as that of a player without a name, is passed as an empty
        // string.
        return TextEncodeIdArgs(format, {{TextEncoded1, sender ? sender : u""}, {TextEncoded2, line.text}});
    };
    switch (event) {
    case UI_MSG_CHAT_AGENT: return formatLine(SAYS, line.name);
    case UI_MSG_CHAT_NAMED:
        // NAME_WITH_TAG turns the plain name and tag into one encoded string, which formatLine can
        // then take as the sender.
        if (line.tag && *line.tag)
            return formatLine(SAYS, TextEncodeIdArgs(NAME_WITH_TAG, {{TextStr1, line.name}, {TextStr2, line.tag}}));
        // formatLine would need an encoded name.
        return TextEncodeIdArgs(SAYS, {{TextStr1, line.name}, {TextEncoded2, line.text}});
    case UI_MSG_CHAT_PLAYER: {
        u32 format = SAYS;
        if (line.channel == CHAT_TEAM && MsCliIsObserving())
            format = OBSERVER_SAYS;
        else if (line.channel == CHAT_ALLIES)
            format = ALLY_SAYS;
        return formatLine(format, CharCliGetPlayerName(line.player));
    }
    }
    // Other events, such as UI_MSG_CHAT_LINE, get their text back without a sender.
    return line.text;
}

// Also drops the lines of an earlier log, whereas ChatLogKeep(true) would keep them.
void ChatLogStart() { s_log = {.isEnabled = true}; }

void ChatLogKeep(bool isEnabled) {
    s_log.isEnabled = isEnabled;
    if (!isEnabled)
        s_log.lines.clear();
}

void ChatLogClose() {
    // A dump that is still being decoded is given up, and no file is written for it.
    CancelDump();
    ChatLogKeep(false);
}

void ChatLogAddLine(u32 channel, const char16_t* encoded) {
    if (!s_log.isEnabled || channel == CHAT_ERROR)
        return;
    // Lines are added only here and one at a time, so dropping the oldest one is enough to keep
    // the log at CHAT_LOG_LINES.
    if (s_log.lines.size() == CHAT_LOG_LINES)
        s_log.lines.pop_front();
    s_log.lines.push_back({channel, encoded, ChatLogGetTime()});
}

u64 ChatLogGetTime() { return EvtIsPlayback() ? TimeGetFileTime() : ExeTimeGetFileTime(); }

// The cursor is a position, beginning with 0. Adding to a full log moves every line down by one,
// so a loop that goes on after that would miss a line.
const ChatLogLine* ChatLogNext(u32& cursor) { return cursor < s_log.lines.size() ? &s_log.lines[cursor++] : nullptr; }

bool ChatLogIsHidden(u32 channel) {
    const std::optional<u32> flag = GetHiddenFlag(channel);
    return flag && PrGetFlag(*flag);
}

void ChatLogSetHidden(u32 channel, bool hidden) {
    if (const std::optional<u32> flag = GetHiddenFlag(channel))
        PrSetFlag(*flag, hidden);
}

// Writes the log to a file. Its lines are decoded asynchronously, and OnDumpLineDecoded writes the file after the last
// one.
void ChatLogDump() {
    CancelDump();
    const size_t lineCount = s_log.lines.size();
    // Without lines no callback would come to write the file, so it is written here, with just the
    // byte order mark.
    if (lineCount == 0)
        return WriteDump();
    // The full count is set before the first decode starts. A callback that comes during the loop
    // therefore can't bring it to 0 while other lines have yet to be requested.
    s_dump = {.lines = std::vector<Dump::Line>(lineCount), .pendingCount = lineCount};
    for (size_t i = 0; i < lineCount; ++i) {
        s_dump.lines[i].fileTime = s_log.lines[i].fileTime;
        TextDecodeAsync(s_log.lines[i].text.c_str(), OnDumpLineDecoded, &s_dump.lines[i]);
    }
}

void ChatEditSetText(const ChatDraft& draft) { s_edit.draft = draft; }
const ChatDraft& ChatEditGetText() { return s_edit.draft; }
void ChatEditSetName(const char16_t* name) { s_edit.name = name; }
const char16_t* ChatEditGetName() { return s_edit.name.c_str(); }
void ChatEditNoteWhisper(const char16_t* name) { AddRecentName(s_edit.whisperers, name); }
// Returns an empty string, not null, if nobody has whispered yet.
const char16_t* ChatEditGetLastWhisper() { return s_edit.whisperers.empty() ? u"" : s_edit.whisperers.front().c_str(); }

// Updates the list of names that the edit line offers for whispers.
void ChatEditRefresh() {
    // The order of the sources is the order of the list, and a name keeps its first place: a
    // friend who is also in the party is listed once, among the friends.
    std::vector<std::u16string>& names = s_edit.whisperNames;
    names.clear();
    const auto addName = [&](const char16_t* name) {
        if (name && *name && !HasName(names, name))
            names.push_back(name);
    };
    // Friends are listed whatever their status, guild members only while online. A friend without
    // a current character name is listed by the name of the record.
    for (u32 cursor = 0; const FriendRecord* record = FriendEnum(cursor);)
        if (record->type == FRIEND_FRIEND)
            addName(*record->characterName ? record->characterName : record->name);
    for (u32 cursor = 0; const GuildMember* member = GuCliNextMember(cursor);)
        if (FriendIsOnline(member->status))
            addName(member->displayName);
    for (const PartyPlayer& member : PyCliGetPlayers(PARTY_OWN))
        addName(CharCliGetPlayerPlainName(member.player));
    // Add the players who have whispered, but only if the player has also whispered to them.
    for (const std::u16string& name : s_edit.whisperers)
        if (HasName(s_edit.addressees, name.c_str()))
            addName(name.c_str());
    NotifyWindows(UI_MSG_CHAT_NAMES_CHANGED);
}

const std::vector<std::u16string>& ChatEditGetWhisperNames() { return s_edit.whisperNames; }

void ChatEditAddHistory(const char16_t* line) {
    constexpr size_t maxLines = 50;
    // Only a repeat of the newest line is skipped. With a, b in the history, typing a changes
    // nothing, but typing b gives b, a, b.
    if (!s_edit.history.empty() && s_edit.history.front() == line)
        return;
    s_edit.history.push_front(line);
    s_edit.history.resize(std::min(s_edit.history.size(), maxLines));
}

// With c, b in the history and x typed, stepping to older lines gives c, b and then b again;
// stepping back gives c and then x. With an empty history, the typed text is returned.
const char16_t* ChatEditStepHistory(ChatHistoryStep step, const char16_t* typed) {
    size_t& stepsBack = s_edit.stepsBack;
    // Saved only before the first step, because after that `typed` may be a line from the history.
    if (stepsBack == 0)
        s_edit.typed = typed;
    if (step == ChatHistoryStep::Older)
        stepsBack = std::min(stepsBack + 1, s_edit.history.size());
    else if (stepsBack > 0)
        --stepsBack;
    // The index stays valid because the history gets shorter only in ChatClearAll, which resets
    // stepsBack as well.
    return stepsBack ? s_edit.history[stepsBack - 1].c_str() : s_edit.typed.c_str();
}

// The next step then starts from the newest line and saves the typed text anew.
void ChatEditResetHistory() { s_edit.stepsBack = 0; }

void ChatClearAll() {
    // isEnabled is left alone, so a log that is being kept goes on with the next line.
    s_log.lines.clear();
    s_edit = {};
}
