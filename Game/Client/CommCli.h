#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

#include <string>
#include <vector>

// The chat: sends lines to the server and the chat windows, and stores the data that must outlive those windows. Lines
// from the server are broadcast by the character client (UI_MSG_CHAT_LINE and the three events after it).

struct ChatMsg;

enum ChatChannel : u32 {
    CHAT_ALLIANCE = 0,
    CHAT_ALLIES = 1,                    // other parties in the team
    CHAT_SERVICE = 2,
    CHAT_ALL = 3,
    CHAT_EMOTE = 6,
    CHAT_ERROR = 7,                     // shown for a moment in the middle of the screen, but not logged
    CHAT_GUILD = 9,
    CHAT_NOTICE = 10,
    CHAT_TEAM = 11,
    CHAT_TRADE = 12,
    CHAT_ADVICE = 13,
    CHAT_WHISPER = 14,
};

constexpr FrameEvent<> UI_MSG_CHAT_NAMES_CHANGED = 0x1000007D;      // the names that ChatEditGetWhisperNames returns

void CommCliPostText(u32 channel, const char16_t* encoded);     // only displayed on this client
void CommCliSendChat(const char16_t* line, u32 targetAgent);    // the first character selects the channel

// The chat log: the last 512 displayed lines. It stays empty until ChatLogStart is called.
struct ChatLogLine {
    u32 channel;
    std::u16string text;                // encoded string
    u64 fileTime;
};
constexpr u32 CHAT_LOG_LINES = 512;
void ChatLogStart();                                            // starts with an empty log
void ChatLogKeep(bool isEnabled);                               // false: deletes all lines
void ChatLogClose();
void ChatLogAddLine(u32 channel, const char16_t* encoded);
u64  ChatLogGetTime();                                          // UTC; also advances while the machine is suspended
const ChatLogLine* ChatLogNext(u32& cursor);                    // oldest first; null after the last
bool ChatLogIsHidden(u32 channel);                              // according to the player's preferences
void ChatLogSetHidden(u32 channel, bool hidden);
void ChatLogDump();                                             // writes the log to a new file in the folder ChatDumps
// Returns the line for one of the four chat events as an encoded string. It begins with the sender, if there is one.
const char16_t* ChatFormatLine(u32 event, const ChatMsg& line);

// The line that the player is typing, stored while the chat window is recreated.
struct ChatDraft {
    std::u16string text;
    bool hasFocus = false;
};
void ChatEditSetText(const ChatDraft& draft);
const ChatDraft& ChatEditGetText();
void ChatEditSetName(const char16_t* name);                     // the recipient of whispers
const char16_t* ChatEditGetName();
void ChatEditNoteWhisper(const char16_t* name);                 // `name` has whispered to the player
const char16_t* ChatEditGetLastWhisper();                       // the last sender; empty if there is none

// Names for auto-completion: friends, online guild members, the party, and players with whom the player has exchanged
// whispers. Players who have only whispered to the player are left out: otherwise they could get messages that are
// meant for someone with a similar name.
void ChatEditRefresh();
const std::vector<std::u16string>& ChatEditGetWhisperNames();

// The last 50 typed lines. Stepping past the newest one brings back the text that the player was typing before.
enum class ChatHistoryStep { Older, Newer };
void ChatEditAddHistory(const char16_t* line);
const char16_t* ChatEditStepHistory(ChatHistoryStep step, const char16_t* typed);   // `typed` is the current text
void ChatEditResetHistory();

void ChatClearAll();                                            // called when another character is played
