#include "Base/rtl/Log.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"

// Texts that the server wants to be shown. They may be longer than a message can carry, so they come in pieces, and
// then a message that says what they are.

static void Append(std::u16string& text, const char16_t* piece) {
    constexpr size_t longest = 65'536;
    if (text.size() + StrLenW(piece) > longest)
        return LogPrintf(LOG_ERROR, "Text from server is too long");
    text += piece;
}

void CharCliAppendServerText(const char16_t* piece) { Append(CharCliContext::Get().serverText, piece); }
void CharCliAppendNoticeText(const char16_t* piece) { Append(CharCliContext::Get().noticeText, piece); }

// Takes the text that has come; false when it isn't fit to be shown.
static bool TakeText(std::u16string& pending, std::u16string& out) {
    out = std::exchange(pending, {});
    if (!out.empty() && TextIsValidCoded(out.c_str()))
        return true;
    LogPrintf(LOG_ERROR, "Invalid coded string received from server");
    return false;
}

// The line, with names in place of the numbers of players, goes to those who listen, unless the player wants nothing of
// its sender.
static void PostLine(u32 event, ChatMsg line, const char16_t* sender, bool withGender = false) {
    std::u16string text;
    const bool isWhisperToHim = line.channel == CHAT_WHISPER && !CharCliIsOwnName(sender);
    if (!TakeText(CharCliContext::Get().serverText, text) ||
        (sender && *sender && (isWhisperToHim ? !FriendMayWhisper(sender) : FriendIsIgnored(sender))))
        return;
    line.text = TextMapArgs(text.c_str(), TextPlayer1, TextPlayer3, CharCliGetPlayerName);
    if (withGender) {
        constexpr u32 female = 10, male = 11;
        const u32 speaker = line.player ? line.player : CharCliGetOwnPlayer();
        if (const PlayerRecord* player = speaker ? CharCliFindPlayer(speaker) : nullptr)
            line.text =
                TextAppendId(line.text, CharCliUnpackAppearance(CHAR_SEX, player->data.appearance) ? female : male);
    }
    NotifyWindows(event, line);
}

void CharCliPostChatLine(u32 player, u32 channel) {
    PostLine(UI_MSG_CHAT_LINE, {.channel = channel, .player = player},
             player ? CharCliGetPlayerPlainName(player) : nullptr, true);
}

void CharCliPostNotice(u32 agent, u32 channel, const char16_t* name) {
    PostLine(UI_MSG_CHAT_AGENT, {.channel = channel, .name = name, .agent = agent}, nullptr);
}

void CharCliPostNamedLine(u32 channel, const char16_t* sender, const char16_t* tag) {
    PostLine(UI_MSG_CHAT_NAMED, {.channel = channel, .name = sender, .tag = tag}, sender);
}

void CharCliPostPlayerLine(u32 player, u32 channel) {
    PostLine(UI_MSG_CHAT_PLAYER, {.channel = channel, .player = player}, CharCliGetPlayerPlainName(player));
}

void CharCliPostAgentNotice(u32 agent) {
    CharCliContext& context = CharCliContext::Get();
    if (CharacterObject* own = context.own)
        own->TurnTowards(agent);
    std::u16string text;
    const bool isOver = context.noticeText.empty();
    if (isOver || TakeText(context.noticeText, text))
        NotifyWindows(UI_MSG_NPC_TALK, NpcTalkMsg{true, agent, isOver ? nullptr : text.c_str()});
}
