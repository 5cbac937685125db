#include "Ui/UiChatKeeper.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Ui/UiApi.h"
#include "Ui/UiError.h"

#include <algorithm>
#include <set>

namespace {

// Events that add a line to the chat.
constexpr u32 LINE_EVENTS[] = {UI_MSG_CHAT_LINE, UI_MSG_CHAT_AGENT, UI_MSG_CHAT_NAMED, UI_MSG_CHAT_PLAYER};
// Events that change which names the chat can complete.
constexpr u32 NAME_EVENTS[] = {
    UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_MEMBER_ADDED, UI_MSG_GUILD_MEMBER_REMOVED,
    UI_MSG_GUILD_MEMBER_CHANGED, UI_MSG_PARTY_SET, UI_MSG_PARTY_PLAYER_ADDED, UI_MSG_PARTY_PLAYER_REMOVED,
    UI_MSG_FRIEND_ADDED, UI_MSG_FRIEND_REMOVED, UI_MSG_FRIEND_CHANGED,
};

// The sender of messages for which the server doesn't name one. The player can't answer these.
constexpr std::u16string_view UNKNOWN_SENDER = u"?";

void SaveLine(u32 event, const ChatMsg& line) {
    ChatLogAddLine(line.channel, ChatFormatLine(event, line));
    const char16_t* partnerName = event == UI_MSG_CHAT_NAMED ? line.name : CharCliGetPlayerPlainName(line.player);
    if (line.channel == CHAT_WHISPER && partnerName && partnerName != UNKNOWN_SENDER && !CharCliIsOwnName(partnerName))
        ChatEditNoteWhisper(partnerName);
}

// Messages from the auth server that wait until there is a chat window.
struct Notice { std::u16string sender, text; };     // `text` is encoded; notices of the server itself have no sender
std::vector<Notice> s_notices;
std::set<MsCliKey> s_readMessages;                  // keys of the messages that were already added

// Encodes text that the program has received. Nothing in it is treated as markup.
std::u16string QuoteText(const char16_t* text) {
    const std::u16string quote = TextEncodePlain(u"<quote>");
    return TextConcat(quote.c_str(), TextEncodePlain(text));
}

void AddSenderNotice(std::u16string_view sender, const char16_t* text) {
    s_notices.push_back({std::u16string(sender.empty() ? UNKNOWN_SENDER : sender), TextEncodePlain(text)});
}

void AddNewMessages() {
    for (const GcMessage& message : GcGetMessages())
        if (s_readMessages.insert(MsCliMakeKey(message.key)).second)
            AddSenderNotice(*message.name ? message.name : message.secondName, message.text);
}

void OnServerNotice(const GcServerNotice& notice) {
    const char16_t* texts[] = {notice.text, notice.secondText};
    for (const char16_t* text : texts)
        if (*text)
            s_notices.push_back({{}, QuoteText(text)});
    const u32 result = notice.a;
    if (!*notice.text && !*notice.secondText && result > GcResultCancelled)
        s_notices.push_back({{}, UiErrorGetText(0, &result).text});
}

// Called after a login and after a logout. The next account must not see the messages to the previous one.
void OnLoginChanged() {
    if (!GcIsAuthLoggedIn())
        std::erase_if(s_notices, [](const Notice& notice) { return !notice.sender.empty(); });
}

// Collects messages from the auth server. They are posted immediately if there is a chat window.
void OnServerEvent(const FrameAppEventMsg& event) {
    switch (event.code) {
    case GcEventLoginChanged: return OnLoginChanged();
    case GcEventWhisper: {
        const GcWhisper& whisper = GcEventWhisper.Read(event.data);
        AddSenderNotice(whisper.name, whisper.text);
        break;
    }
    case GcEventServerNotice: OnServerNotice(GcEventServerNotice.Read(event.data)); break;
    case GcEventMessage:
    case GcEventMessages: break;                  // UiChatPostNotices adds these
    default: return;
    }
    // There is at least one new message.
    if (UiApiGetScreenKind() == UI_SCREEN_GAME)
        UiChatPostNotices();
}

}  // namespace

void UiChatPostNotices() {
    AddNewMessages();
    for (const Notice& notice : std::exchange(s_notices, {})) {
        const ChatMsg line = {CHAT_WHISPER, notice.text.c_str(), notice.sender.c_str()};
        if (notice.sender.empty())
            CommCliPostText(CHAT_NOTICE, notice.text.c_str());
        else if (FriendMayWhisper(notice.sender.c_str()))
            NotifyWindows(UI_MSG_CHAT_NAMED, line);
    }
}

// Records the chat, even while no window shows it.
intptr_t UiChatKeeperProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (std::ranges::count(LINE_EVENTS, msg.message))
        SaveLine(msg.message, FrameEvent<ChatMsg>::Read(a));
    else if (std::ranges::count(NAME_EVENTS, msg.message))
        ChatEditRefresh();
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        ChatLogStart();
        for (u32 event : LINE_EVENTS)
            FrameRegisterMessage(msg.frame, event);
        for (u32 event : NAME_EVENTS)
            FrameRegisterMessage(msg.frame, event);
        FrameRegisterMessage(msg.frame, FRAME_MSG_APP_EVENT);
        FrameRegisterMessage(msg.frame, UI_MSG_PLAYING_CHANGED);
        break;
    case FRAME_MSG_APP_EVENT: OnServerEvent(a.Ref<const FrameAppEventMsg>()); break;
    case UI_MSG_PLAYING_CHANGED:
        if (UI_MSG_PLAYING_CHANGED.Read(a))
            ChatLogStart();
        break;
    case FRAME_MSG_DESTROY:
        ChatLogClose();
        ChatClearAll();
        s_notices.clear();
        s_readMessages.clear();
        break;
    }
    return FrameDefaultProc(msg, a, b);
}
