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
#include "Net/Conn/PyMsg.h"
#include "Practice/ServerCodes.h"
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

// Called when the client has loaded the map. Sends the player's character and everything that is in the map.
void EnterWorld(ServerLink& link) {
    constexpr u32 startTime = 1000;
    const CharSummary player = link.world.GetPlayerSummary();
    const char16_t* name = *link.world.player.name ? link.world.player.name : u"Nobody";
    const u32 profession = std::max(1u, CharCliUnpackAppearance(CHAR_PROFESSION, player.appearance));
    const u32 level = std::max(1u, player.level);

    link.Send(MSG_LATENCY, std::max(1u, link.Options().lagMs));
    link.Send(MSG_TIME, startTime);
    link.visit.clientTime = ServerNow();
    link.Send(MSG_OWN_GROUP, GROUP);
    link.Send(MSG_OWN_NAME, ServerLiteral(name).c_str());
    link.Send(MSG_PLAYER_NAME, PLAYER, name);
    link.Send(MSG_PLAYER, PLAYER, PLAYER_AGENT, player.appearance, 0, player.isPvp ? u32(CHAR_PVP) : 0, 0, name);
    ServerAddAgent(link, PLAYER_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + PLAYER, {ENTRY_X, ENTRY_Y}, GROUP);
    const struct { u32 property, value; } properties[] = {
        {PROPERTY_LEVEL, level}, {PROPERTY_ENERGY_MAXIMUM, SERVER_ENERGY}, {PROPERTY_HEALTH_MAXIMUM, SERVER_HEALTH}};
    for (const auto [property, value] : properties)
        link.Send(MSG_PROPERTY, property, PLAYER_AGENT, value);
    link.Send(MSG_EQUIPMENT, PLAYER_AGENT, 0, 0, 0, 0, 0, 0, 0, 0, 0);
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

// Plays an emote such as "/dance", and describes it in the chat. The effect of some emotes depends on a rank, as in
// "/salute 5". Returns false if the emote doesn't exist.
bool PlayEmote(ServerLink& link, std::u16string_view command) {
    // The parameters of animations, and the values of the first one
    enum Parameter : u32 { FLAGS = PROPERTY_ANIMATION_1, STRENGTH = FLAGS + 2, RANK_OF_3, RANK };
    enum Flag : u32 { WITH_PROPS = 0x1, WITH_COMPANION = 0x6, LOOPS = 0x10 };
    static constexpr struct { std::u16string_view word; u32 animation, parameter, value, text; } emotes[] = {
        {u"dance", 0x43394F1D, FLAGS, WITH_COMPANION | LOOPS, 100'923},
        {u"juggle", 0x3730E023, FLAGS, WITH_PROPS, 100'924},
        {u"cheer", 0x3730E013, STRENGTH, 1, 100'925},
        {u"salute", 0x3730E013, RANK_OF_3, 3, 100'926},
        {u"boast", 0x3730E023, RANK, 1, 100'927},
    };
    const size_t end = std::min(command.find(u' '), command.size());
    const std::u16string_view word = command.substr(0, end);
    const auto emote = std::ranges::find(emotes, word, [](const auto& entry) { return entry.word; });
    if (emote == std::end(emotes))
        return false;
    u32 rank = 1;
    if (emote->parameter != FLAGS && end + 1 < command.size() && command[end + 1] > '0')
        rank = command[end + 1] - u32('0');
    link.Send(MSG_PROPERTY, emote->parameter, PLAYER_AGENT, emote->value * rank);
    link.Send(MSG_PROPERTY, PROPERTY_ANIMATION, PLAYER_AGENT, emote->animation);
    link.Send(MSG_TEXT, ServerLiteral(link.world.player.name, emote->text).c_str());
    link.Send(MSG_TEXT_IS_CHAT_LINE, PLAYER, u32(CHAT_EMOTE));
    return true;
}

// Sends the line back to the player, who is the only one to receive it.
void OnChat(ServerLink& link, const u32* record) {
    static constexpr struct { char16_t prefix; u32 channel; } channels[] = {
        {'!', CHAT_ALL},  {'%', CHAT_ALLIANCE}, {'@', CHAT_GUILD},
        {'#', CHAT_TEAM}, {'$', CHAT_TRADE},    {'"', CHAT_WHISPER},
    };
    constexpr size_t maxTextLength = 121;
    const auto [text, target] = CommMsgSendChat.Take(record);
    if (*text == '/' && !PlayEmote(link, text + 1)) {
        constexpr u32 unknownCommand = 100'928;
        ServerSendChatLine(link, CHAT_NOTICE, ServerCoded(unknownCommand));
    }
    const auto found = std::ranges::find(channels, *text, [](const auto& entry) { return entry.prefix; });
    if (found == std::end(channels))
        return;
    std::u16string_view message = text + 1;
    if (found->channel == CHAT_WHISPER) {               // the text begins with the recipient's name
        const size_t comma = std::min(message.find(u','), message.size());
        ServerSocialOnWhisper(link, std::u16string(message.substr(0, comma)));
        message.remove_prefix(std::min(comma + 1, message.size()));
    }
    const std::u16string coded = ServerLiteral(message.data());
    for (size_t i = 0; i < coded.size(); i += maxTextLength)
        link.Send(MSG_TEXT, coded.substr(i, maxTextLength).c_str());
    link.Send(MSG_TEXT_FROM_PLAYER, PLAYER, found->channel);
}

}  // namespace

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

void ServerGameHandleMessage(ServerLink& link, const u32* record) {
    enum RefusalText : u32 { NO_ROAD = 100'934, NO_OPPONENT };
    if (ServerItemsHandleMessage(link, record) || ServerHeroHandleMessage(link, record) ||
        ServerAgentsHandleMessage(link, record) || ServerSkillHandleMessage(link, record) ||
        ServerQuestHandleMessage(link, record) || ServerMissionHandleMessage(link, record) ||
        ServerSocialHandleMessage(link, record))
        return;
    switch (record[0]) {
    case REQUEST_LEAVE_GAME: return link.Close();
    case REQUEST_MAP_LOADED: return EnterWorld(link);
    case REQUEST_CHAT: return OnChat(link, record);
    case REQUEST_TALK: return ServerApproach(link, record[1], [] {});    // the agent has nothing to say
    case REQUEST_TRAVEL_TO_HALL: return ServerEnterMap(link, SERVER_HALL);
    case REQUEST_TRAVEL:                                // some destinations exist only on the world map
        return ConstMissionGet(record[1]).file ? ServerEnterMap(link, record[1])
                                               : ServerSendChatLine(link, CHAT_ERROR, ServerCoded(NO_ROAD));
    case REQUEST_ENTER_BATTLE: return ServerSendChatLine(link, CHAT_ERROR, ServerCoded(NO_OPPONENT));
    case REQUEST_TRAVEL_BACK: return ServerEnterMap(link, SERVER_TOWN);
    }
}
