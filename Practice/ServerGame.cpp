#include "Engine/Agent/AgApi.h"
#include "Game/Client/CharData.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/CommMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Net/Conn/PyMsg.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"

// The game server: runs the practice world's maps for one player.

namespace {

constexpr u32 PLAYER = SERVER_PLAYER, PLAYER_AGENT = SERVER_PLAYER_AGENT, GROUP = SERVER_PLAYER_GROUP;
constexpr f32 ENTRY_X = 0, ENTRY_Y = 0;

// Advances the client's clock four times a second, from now on.
void Tick(ServerLink& link) {
    constexpr u32 intervalMs = 250;
    link.Schedule(intervalMs, [&link] {
        ServerSendElapsedTime(link);
        Tick(link);
    });
}

// Sends the player's character, without its skills and items.
void SendPlayer(ServerLink& link, const char16_t* name, u32 level) {
    constexpr u32 secondary = 0, unused = 0, noItem = 0;
    const CharSummary player = link.world.GetPlayerSummary();
    const u32 flags = player.isPvp ? u32(CHAR_PVP) : 0;
    link.Send(MSG_OWN_GROUP, GROUP);
    link.Send(MSG_OWN_NAME, ServerLiteral(name).c_str());
    link.Send(MSG_PLAYER_NAME, PLAYER, name);
    link.Send(MSG_PLAYER, PLAYER, PLAYER_AGENT, player.appearance, secondary, flags, unused, name);
    ServerAddAgent(link, PLAYER_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + PLAYER, {ENTRY_X, ENTRY_Y}, GROUP);
    link.Send(MSG_PROPERTY, PROPERTY_LEVEL, PLAYER_AGENT, level);
    link.Send(MSG_PROPERTY, PROPERTY_ENERGY_MAXIMUM, PLAYER_AGENT, SERVER_ENERGY);
    link.Send(MSG_PROPERTY, PROPERTY_HEALTH_MAXIMUM, PLAYER_AGENT, SERVER_HEALTH);
    // The items in the nine slots of the equipment. ServerItemsOnMapEntered sends what the character really wears.
    link.Send(MSG_EQUIPMENT, PLAYER_AGENT, noItem, noItem, noItem, noItem, noItem, noItem, noItem, noItem, noItem);
}

// Called when the client has loaded the map. Sends the player's character and everything that is in the map.
void EnterWorld(ServerLink& link) {
    constexpr u32 startTime = 1000;
    const CharSummary player = link.world.GetPlayerSummary();
    const char16_t* name = *link.world.player.name ? link.world.player.name : u"Nobody";
    const u32 profession = std::max(1u, CharCliUnpackAppearance(CHAR_PROFESSION, player.appearance));
    const u32 level = std::max(1u, player.level);

    link.visit.isLoading = false;
    link.Send(MSG_LATENCY, std::max(1u, link.Options().lagMs));
    link.Send(MSG_TIME, startTime);
    link.visit.clientTime = ServerNow();
    SendPlayer(link, name, level);
    ServerSkillOnMapEntered(link, profession, level);
    ServerAgentsOnMapEntered(link);
    ServerItemsOnMapEntered(link);
    ServerQuestOnMapEntered(link);
    ServerSocialOnMapEntered(link, name);
    ServerHeroOnMapEntered(link);
    constexpr u32 isOwnAgent = 1, isReady = 2;
    link.Send(MSG_AGENT_EVENT, PLAYER_AGENT, isOwnAgent | isReady);
    ServerMissionOnMapEntered(link);                        // last, because that event removes all objectives
    Tick(link);
}

// Before each animation, the server sends one of five parameters, which determines the type of the animation. Four of
// them are used here.
enum EmoteParameter : u32 {
    EMOTE_FLAGS = PROPERTY_ANIMATION_1,                     // an animation with these EmoteFlags
    EMOTE_VARIANT = PROPERTY_ANIMATION_1 + 2,               // a plain emote
    EMOTE_GRADE_A, EMOTE_GRADE_B,                           // emotes with an effect, whose model depends on the value
};
enum EmoteFlag : u32 { EMOTE_WITH_PROPS = 0x1, EMOTE_WITH_COMPANION = 0x6, EMOTE_LOOPS = 0x10 };

struct Emote {
    std::u16string_view word;
    u32 animation;
    u32 parameter, value;
    u32 text;                                               // describes the emote in the chat
};
constexpr Emote EMOTES[] = {
    {u"dance", 0x43394F1D, EMOTE_FLAGS, EMOTE_WITH_COMPANION | EMOTE_LOOPS, 100'923},
    {u"juggle", 0x3730E023, EMOTE_FLAGS, EMOTE_WITH_PROPS, 100'924},
    {u"cheer", 0x3730E013, EMOTE_VARIANT, 1, 100'925},
    {u"salute", 0x3730E013, EMOTE_GRADE_A, 3, 100'926},
    {u"boast", 0x3730E023, EMOTE_GRADE_B, 1, 100'927},
};

// Plays an emote such as "/dance", and describes it in the chat. Players can add a digit from 1 to 9, which selects
// another version of some emotes, as in "/salute 5". Returns false if the emote doesn't exist.
bool PlayEmote(ServerLink& link, std::u16string_view command) {
    const size_t wordEnd = std::min(command.find(u' '), command.size());
    const auto emote = std::ranges::find(EMOTES, command.substr(0, wordEnd), &Emote::word);
    if (emote == std::end(EMOTES))
        return false;
    u32 value = emote->value;
    const size_t digit = command.find_first_not_of(u' ', wordEnd);
    const bool hasDigit = digit < command.size() && command[digit] >= u'1' && command[digit] <= u'9';
    if (hasDigit && emote->parameter != EMOTE_FLAGS)
        value *= command[digit] - u32('0');
    link.Send(MSG_PROPERTY, emote->parameter, PLAYER_AGENT, value);
    link.Send(MSG_PROPERTY, PROPERTY_ANIMATION, PLAYER_AGENT, emote->animation);
    link.Send(MSG_TEXT, ServerLiteral(link.world.player.name, emote->text).c_str());
    link.Send(MSG_TEXT_IS_CHAT_LINE, PLAYER, u32(CHAT_EMOTE));
    return true;
}

// Removes the recipient's name and the comma after it from the beginning of a whisper, and returns the name.
std::u16string TakeRecipient(std::u16string& whisper) {
    const std::u16string name = whisper.substr(0, whisper.find(u','));
    whisper.erase(0, name.size() + 1);
    return name;
}

// Handles a line of the chat. Its first character is a slash for an emote, or else determines the channel. The line is
// sent back to the player, who is the only one to receive it.
void OnChat(ServerLink& link, const u32* record) {
    static constexpr struct { char16_t prefix; u32 channel; } channels[] = {
        {'!', CHAT_ALL},  {'%', CHAT_ALLIANCE}, {'@', CHAT_GUILD},
        {'#', CHAT_TEAM}, {'$', CHAT_TRADE},    {'"', CHAT_WHISPER},
    };
    constexpr u32 unknownCommand = 100'928;
    constexpr size_t maxPieceLength = 121;              // longer strings are sent in several pieces
    const auto [text, target] = CommMsgSendChat.Take(record);
    if (*text == '/') {
        if (!PlayEmote(link, text + 1))
            ServerSendChatLine(link, CHAT_NOTICE, ServerEncoded(unknownCommand));
        return;
    }
    const auto found = std::ranges::find(channels, *text, [](const auto& entry) { return entry.prefix; });
    if (found == std::end(channels))
        return;
    std::u16string message = text + 1;
    if (found->channel == CHAT_WHISPER) {
        const std::u16string recipient = TakeRecipient(message);
        ServerSocialOnWhisper(link, recipient);
        message = u"(to " + recipient + u") " + message;
    }
    const std::u16string encoded = ServerLiteral(message.c_str());
    for (size_t i = 0; i < encoded.size(); i += maxPieceLength)
        link.Send(MSG_TEXT, encoded.substr(i, maxPieceLength).c_str());
    link.Send(MSG_TEXT_FROM_PLAYER, PLAYER, found->channel);
}

}  // namespace

// Sends the player to a map. The client answers with REQUEST_MAP_LOADED.
void ServerEnterMap(ServerLink& link, u32 map, bool isMission) {
    constexpr u32 district = 1, english = 0, playing = 0, north = 64;
    link.CancelScheduled();
    const bool isOutpost = map == SERVER_TOWN || map == SERVER_CAMP || map == SERVER_HALL || map == SERVER_LANDING;
    link.visit = {isOutpost ? map : SERVER_MEADOW, isMission};
    link.Send(MSG_INSTANCE, PLAYER, link.visit.map, link.visit.IsOutpost() ? MS_OUTPOST : MS_COMBAT, district, english,
              playing);
    link.Send(MSG_INSTANCE_FLAGS, 0);
    link.Send(MSG_LOAD_MAP, ConstMissionGet(link.visit.map).file, ENTRY_X, ENTRY_Y, 0, north, 0);
}

void ServerGameOnConnected(ServerLink& link) { ServerEnterMap(link, link.game.map); }

// Each part of the server handles its own requests. The others are handled here.
void ServerGameHandleMessage(ServerLink& link, const u32* record) {
    enum RefusalText : u32 { NO_ROAD = 100'934, NO_OPPONENT };
    constexpr bool (*parts[])(ServerLink&, const u32*) = {
        ServerItemsHandleMessage, ServerHeroHandleMessage,    ServerAgentsHandleMessage, ServerSkillHandleMessage,
        ServerQuestHandleMessage, ServerMissionHandleMessage, ServerSocialHandleMessage,
    };
    // Until the client has loaded the new map, the player may still give orders in the previous one. Ignore them: they
    // would move the character on the new map, or begin a second journey. The client would then load both maps, and
    // enter the second one twice.
    constexpr u32 orders[] = {
        REQUEST_TRAVEL, REQUEST_TRAVEL_TO_HALL, REQUEST_TRAVEL_BACK, REQUEST_ENTER_MISSION,
        REQUEST_WALK, REQUEST_WALK_DIRECTION, REQUEST_STOP, REQUEST_FOLLOW, REQUEST_TALK, REQUEST_ATTACK,
        REQUEST_PICK_UP, REQUEST_USE_SKILL, REQUEST_ATTACK_WITH_SKILL,
    };
    if (link.visit.isLoading && std::ranges::count(orders, record[0]))
        return;
    for (const auto handleMessage : parts) {
        if (handleMessage(link, record))
            return;
    }
    switch (record[0]) {
    case REQUEST_LEAVE_GAME: return link.Close();
    case REQUEST_MAP_LOADED: return EnterWorld(link);
    case REQUEST_CHAT: return OnChat(link, record);
    case REQUEST_TALK: return ServerApproach(link, record[1], [] {});    // the agent has nothing to say
    case REQUEST_TRAVEL_TO_HALL: return ServerEnterMap(link, SERVER_HALL);
    case REQUEST_TRAVEL: {
        const u32 map = record[1];
        if (ConstMissionGet(map).file)
            return ServerEnterMap(link, map);
        return ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(NO_ROAD));   // the map exists only on the world map
    }
    case REQUEST_ENTER_BATTLE: return ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(NO_OPPONENT));
    case REQUEST_TRAVEL_BACK: return ServerEnterMap(link, SERVER_TOWN);
    }
}
