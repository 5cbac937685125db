#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// The chat: lines to the server and to the chat windows, and what outlives those windows. The server's own lines come
// through the character client (UI_MSG_CHAT_LINE and the three behind it).

struct ChatMsg;

enum ChatChannel : u32 {
    CHAT_ALLIANCE = 0,
    CHAT_ALLIES = 1,                    // other parties of the team
    CHAT_SERVICE = 2,
    CHAT_ALL = 3,
    CHAT_EMOTE = 6,
    CHAT_ERROR = 7,                     // shown for a moment in the middle of the screen, and never logged
    CHAT_GUILD = 9,
    CHAT_NOTICE = 10,
    CHAT_TEAM = 11,
    CHAT_TRADE = 12,
    CHAT_ADVICE = 13,
    CHAT_WHISPER = 14,
};

enum CommClientEvent : u32 {
    UI_MSG_CHAT_NAMES_CHANGED = 0x1000007D,         // those of ChatEditGetWhisperNames
};

void CommCliPostText(u32 channel, const char16_t* coded);       // to this client's own chat
void CommCliSendChat(const char16_t* line, u32 targetAgent);    // its first character names the channel

// The lines that were shown, the last 512 of them. None is kept until the log is started.
struct ChatLogLine {
    u32 channel;
    std::u16string text;                // coded
    u64 fileTime;
};
constexpr u32 CHAT_LOG_LINES = 512;
void ChatLogStart();                                            // empty
void ChatLogKeep(bool on);                                      // off: forgets them
void ChatLogClose();
void ChatLogAddLine(u32 channel, const char16_t* coded);
u64  ChatLogGetTime();                                          // UTC, also after the machine has slept
const ChatLogLine* ChatLogNext(u32& cursor);                    // oldest first; null behind the last
bool ChatLogIsHidden(u32 channel);                              // by the player's preferences
void ChatLogSetHidden(u32 channel, bool hidden);
void ChatLogDump();                                             // into the next free file of the folder ChatDumps
// What one of the four chat events shows, with its sender in front; coded.
const char16_t* ChatFormatLine(u32 event, const ChatMsg& line);

// What the player is typing, kept while the chat window is made anew.
struct ChatDraft {
    std::u16string text;
    bool hasFocus = false;
};
void ChatEditSetText(const ChatDraft& draft);
const ChatDraft& ChatEditGetText();
void ChatEditSetName(const char16_t* name);                     // whom he whispers to
const char16_t* ChatEditGetName();
void ChatEditNoteWhisper(const char16_t* name);                 // somebody has whispered to him
const char16_t* ChatEditGetLastWhisper();                       // empty: nobody yet

// They complete what he types: friends, guild members who are online, the party, and those with whom he has exchanged
// whispers. Whoever has only whispered to him doesn't get what is meant for somebody of a similar name.
void ChatEditRefresh();
const std::vector<std::u16string>& ChatEditGetWhisperNames();

// The last 50 typed lines. A step in front of the newest gives an empty line.
enum class ChatHistoryStep { Older, Newer };
void ChatEditAddHistory(const char16_t* line);
const char16_t* ChatEditStepHistory(ChatHistoryStep step, const char16_t* typed);   // the newest step is what he types
void ChatEditResetHistory();

void ChatClearAll();                                            // for another player
