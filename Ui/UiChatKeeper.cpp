#include "Ui/UiChatKeeper.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"

#include <algorithm>

namespace {

constexpr u32 LINE_EVENTS[] = {UI_MSG_CHAT_LINE, UI_MSG_CHAT_AGENT, UI_MSG_CHAT_NAMED, UI_MSG_CHAT_PLAYER};
constexpr u32 NAME_EVENTS[] = {
    UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_MEMBER_ADDED, UI_MSG_GUILD_MEMBER_REMOVED,
    UI_MSG_GUILD_MEMBER_CHANGED, UI_MSG_PARTY_SET, UI_MSG_PARTY_PLAYER_ADDED, UI_MSG_PARTY_PLAYER_REMOVED,
    UI_MSG_FRIEND_ADDED, UI_MSG_FRIEND_REMOVED, UI_MSG_FRIEND_CHANGED,
};

void Keep(u32 event, const ChatMsg& line) {
    ChatLogAddLine(line.channel, ChatFormatLine(event, line));
    if (line.channel != CHAT_WHISPER)
        return;
    if (event == UI_MSG_CHAT_NAMED)
        ChatEditNoteWhisper(line.name);
    else if (const char16_t* name = CharCliGetPlayerPlainName(line.player);
             name && line.player != MsCliGetPlayerNumber())
        ChatEditNoteWhisper(name);
}

}  // namespace

intptr_t UiChatKeeperProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (std::ranges::count(LINE_EVENTS, msg.message))
        Keep(msg.message, a.Ref<const ChatMsg>());
    else if (std::ranges::count(NAME_EVENTS, msg.message))
        ChatEditRefresh();
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        ChatLogStart();
        for (u32 event : LINE_EVENTS)
            FrameRegisterMessage(msg.frame, event);
        for (u32 event : NAME_EVENTS)
            FrameRegisterMessage(msg.frame, event);
        FrameRegisterMessage(msg.frame, UI_EVENT_CHARACTER_PLAYS);
        break;
    case UI_EVENT_CHARACTER_PLAYS:
        if (a)
            ChatLogStart();
        break;
    case FRAME_MSG_DESTROY:
        ChatLogClose();
        ChatClearAll();
        break;
    }
    return FrameDefaultProc(msg, a, b);
}
