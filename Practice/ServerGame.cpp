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

// The game server: hosts a meadow and a town for one player.

namespace {

constexpr u32 PLAYER = SERVER_PLAYER, AGENT = SERVER_PLAYER_AGENT, GROUP = SERVER_PLAYER_GROUP;
constexpr f32 ENTRY_X = 0, ENTRY_Y = 0;

void Tick(ServerLink& link) {
    constexpr u32 ms = 250;
    link.Schedule(ms, [&link] {
        ServerSendElapsedTime(link);
        Tick(link);
    });
}

// The client has loaded the map: who it is there, and what that character can do.
void EnterWorld(ServerLink& link) {
    constexpr u32 start = 1000;
    const CharSummary player = link.world.GetPlayerSummary();
    const char16_t* name = *link.world.player.name ? link.world.player.name : u"Nobody";
    const u32 profession = std::max(1u, CharCliUnpackAppearance(CHAR_PROFESSION, player.appearance));
    const u32 level = std::max(1u, player.level);

    link.Send(MSG_LATENCY, std::max(1u, link.Options().lagMs));
    link.Send(MSG_TIME, start);
    link.visit.clientTime = ServerNow();
    link.Send(MSG_OWN_GROUP, GROUP);
    link.Send(MSG_OWN_NAME, ServerLiteral(name).c_str());
    link.Send(MSG_PLAYER_NAME, PLAYER, name);
    link.Send(MSG_PLAYER, PLAYER, AGENT, player.appearance, 0, player.isPvp ? u32(CHAR_PVP) : 0, 0, name);
    ServerAddAgent(link, AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + PLAYER, {ENTRY_X, ENTRY_Y}, GROUP);
    const struct { u32 property, value; } properties[] = {
        {PROPERTY_LEVEL, level}, {PROPERTY_ENERGY_MAXIMUM, SERVER_ENERGY}, {PROPERTY_HEALTH_MAXIMUM, SERVER_HEALTH}};
    for (const auto [property, value] : properties)
        link.Send(MSG_PROPERTY, property, AGENT, value);
    link.Send(MSG_EQUIPMENT, AGENT, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    ServerSkillOnMapEntered(link, profession, level);
    ServerAgentsOnMapEntered(link);
    ServerItemsOnMapEntered(link);
    ServerQuestOnMapEntered(link);
    ServerSocialOnMapEntered(link, name);
    ServerHeroOnMapEntered(link);
    constexpr u32 isYou = 1, isReady = 2;
    link.Send(MSG_AGENT_EVENT, AGENT, isYou | isReady);
    ServerMissionOnMapEntered(link);                        // that event ends the goals of the last one
    Tick(link);
}

// "/dance", with a line that says so. Some of them shine by rank: "/salute 5".
bool Gesture(ServerLink& link, std::u16string_view command) {
    enum Property : u32 { HOW = PROPERTY_ANIMATION_1, STRENGTH = HOW + 2, RANK_IN_3, RANK };
    enum How : u32 { WITH_PROPS = 0x1, WITH_COMPANION = 0x6, LOOPS = 0x10 };
    static constexpr struct { std::u16string_view word; u32 movement, property, value, text; } gestures[] = {
        {u"dance", 0x43394F1D, HOW, WITH_COMPANION | LOOPS, 100'923},
        {u"juggle", 0x3730E023, HOW, WITH_PROPS, 100'924},
        {u"cheer", 0x3730E013, STRENGTH, 1, 100'925},
        {u"salute", 0x3730E013, RANK_IN_3, 3, 100'926},
        {u"boast", 0x3730E023, RANK, 1, 100'927},
    };
    const size_t end = std::min(command.find(u' '), command.size());
    const std::u16string_view word = command.substr(0, end);
    const auto found = std::ranges::find(gestures, word, [](const auto& entry) { return entry.word; });
    if (found == std::end(gestures))
        return false;
    const bool isRanked = found->property != HOW && end + 1 < command.size() && command[end + 1] > '0';
    link.Send(MSG_PROPERTY, found->property, AGENT, found->value * (isRanked ? command[end + 1] - u32('0') : 1));
    link.Send(MSG_PROPERTY, PROPERTY_ANIMATION, AGENT, found->movement);
    link.Send(MSG_TEXT, ServerLiteral(link.world.player.name, found->text).c_str());
    link.Send(MSG_TEXT_IS_CHAT_LINE, PLAYER, u32(CHAT_EMOTE));
    return true;
}

// Everybody who can hear a line is the player himself.
void OnChat(ServerLink& link, const u32* record) {
    static constexpr struct { char16_t mark; u32 channel; } channels[] = {{'!', 3},  {'%', 0},  {'@', 9},
                                                                          {'#', 11}, {'$', 12}, {'"', 14}};
    constexpr size_t longest = 121;
    const auto [text, target] = CommMsgSendChat.Take(record);
    if (*text == '/' && !Gesture(link, text + 1)) {
        constexpr u32 unknownCommand = 100'928;
        ServerSendChatLine(link, CHAT_NOTICE, ServerCoded(unknownCommand));
    }
    const auto channel = std::ranges::find(channels, *text, [](const auto& entry) { return entry.mark; });
    if (channel == std::end(channels))
        return;
    std::u16string_view said = text + 1;
    if (channel->channel == CHAT_WHISPER) {             // to whom stands before it
        const size_t comma = std::min(said.find(u','), said.size());
        ServerSocialOnWhisper(link, std::u16string(said.substr(0, comma)));
        said.remove_prefix(std::min(comma + 1, said.size()));
    }
    const std::u16string coded = ServerLiteral(said.data());
    for (size_t i = 0; i < coded.size(); i += longest)
        link.Send(MSG_TEXT, coded.substr(i, longest).c_str());
    link.Send(MSG_TEXT_FROM_PLAYER, PLAYER, channel->channel);
}

}  // namespace

void ServerEnterMap(ServerLink& link, u32 map, bool isMission) {
    constexpr u32 district = 1, english = 0, playing = 0, north = 64;
    link.ForgetLater();
    const bool isOutpost = map == SERVER_TOWN || map == SERVER_CAMP || map == SERVER_HALL || map == SERVER_LANDING;
    link.visit = {isOutpost ? map : SERVER_MEADOW, isMission};
    link.Send(MSG_INSTANCE, PLAYER, link.visit.map, link.visit.IsOutpost() ? MS_OUTPOST : MS_COMBAT, district, english,
              playing);
    link.Send(MSG_INSTANCE_FLAGS, 0);
    link.Send(MSG_LOAD_MAP, ConstMissionGet(link.visit.map).file, ENTRY_X, ENTRY_Y, 0, north, 0);
}

void ServerGameOnConnected(ServerLink& link) { ServerEnterMap(link, link.game.map); }

void ServerGameHandleMessage(ServerLink& link, const u32* record) {
    enum Refusal : u32 { NO_WAY = 100'934, NO_MATCH };
    if (ServerItemsHandleMessage(link, record) || ServerHeroHandleMessage(link, record) || ServerAgentsHandleMessage(link, record) ||
        ServerSkillHandleMessage(link, record) || ServerQuestHandleMessage(link, record) || ServerMissionHandleMessage(link, record) ||
        ServerSocialHandleMessage(link, record))
        return;
    switch (record[0]) {
    case REQUEST_LEAVE_GAME: return link.Close();
    case REQUEST_MAP_LOADED: return EnterWorld(link);
    case REQUEST_CHAT: return OnChat(link, record);
    case REQUEST_TALK: return ServerApproach(link, record[1], [] {});    // who has nothing to say
    case REQUEST_TRAVEL_TO_HALL: return ServerEnterMap(link, SERVER_HALL);
    case REQUEST_TRAVEL:                                // some places are only on the world map
        return ConstMissionGet(record[1]).file ? ServerEnterMap(link, record[1])
                                               : ServerSendChatLine(link, CHAT_ERROR, ServerCoded(NO_WAY));
    case REQUEST_ENTER_BATTLE: return ServerSendChatLine(link, CHAT_ERROR, ServerCoded(NO_MATCH));
    case REQUEST_TRAVEL_BACK: return ServerEnterMap(link, SERVER_TOWN);
    }
}
