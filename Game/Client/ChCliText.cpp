#include "Base/rtl/Log.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"

// Strings that the server wants to display, mostly in the chat. A string can be longer than a message, so the server
// sends it in parts, followed by a message that says how to display it.

static void AppendPart(std::u16string& text, const char16_t* part) {
    constexpr size_t maxLength = 65'536;
    if (text.size() + StrLenW(part) > maxLength)
        return LogPrintf(LOG_ERROR, "Text from server is too long");
    text += part;
}

void CharCliAppendServerText(const char16_t* part) { AppendPart(CharCliContext::Get().serverText, part); }
void CharCliAppendNoticeText(const char16_t* part) { AppendPart(CharCliContext::Get().noticeText, part); }

// Moves the collected text to `text`. Returns false if it is empty or invalid.
static bool TakeValidText(std::u16string& collected, std::u16string& text) {
    text = std::exchange(collected, {});
    if (!text.empty() && TextIsValidCoded(text.c_str()))
        return true;
    LogPrintf(LOG_ERROR, "Invalid coded string received from server");
    return false;
}

static bool IsSenderBlocked(u32 channel, const char16_t* sender) {
    if (!sender || !*sender)
        return false;
    const bool isReceivedWhisper = channel == CHAT_WHISPER && !CharCliIsOwnName(sender);
    return isReceivedWhisper ? !FriendMayWhisper(sender) : FriendIsIgnored(sender);
}

// Adds the player's gender to a string that depends on who speaks.
static const char16_t* AppendGender(const char16_t* text, const PlayerRecord& speaker) {
    constexpr u32 textFemale = 10, textMale = 11;           // these select the gender
    const bool isFemale = CharCliUnpackAppearance(CHAR_SEX, speaker.definition.appearance);
    return TextAppendId(text, isFemale ? textFemale : textMale);
}

// Sends the collected text to the windows, unless the player ignores the sender. Player numbers in the text are
// replaced with names. Set `hasGender` if the wording depends on the speaker's gender.
static void PostLine(FrameEvent<ChatMsg> event, ChatMsg line, const char16_t* sender, bool hasGender = false) {
    std::u16string text;
    if (!TakeValidText(CharCliContext::Get().serverText, text) || IsSenderBlocked(line.channel, sender))
        return;
    line.text = TextMapArgs(text.c_str(), TextPlayer1, TextPlayer3, CharCliGetPlayerName);
    // Lines without a player are about the player's own character.
    const u32 player = line.player ? line.player : CharCliGetOwnPlayer();
    const PlayerRecord* speaker = hasGender && player ? CharCliFindPlayer(player) : nullptr;
    if (speaker)
        line.text = AppendGender(line.text, *speaker);
    NotifyWindows(event, line);
}

void CharCliPostChatLine(u32 player, u32 channel) {
    const char16_t* sender = player ? CharCliGetPlayerPlainName(player) : nullptr;
    constexpr bool hasGender = true;
    PostLine(UI_MSG_CHAT_LINE, {.channel = channel, .player = player}, sender, hasGender);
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
    if (CharacterObject* ownCharacter = context.ownCharacter)
        ownCharacter->TurnTowards(agent);
    std::u16string text;
    const bool hasEnded = context.noticeText.empty();       // a message without text ends the conversation
    if (hasEnded || TakeValidText(context.noticeText, text))
        NotifyWindows(UI_MSG_NPC_TALK, NpcTalkMsg{true, agent, hasEnded ? nullptr : text.c_str()});
}
