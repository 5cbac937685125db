#include "Practice/ServerSocial.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Net/Conn/GuMsg.h"
#include "Net/Conn/PyMsg.h"
#include "Practice/FigureFiles.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

namespace {

enum Text : u32 { HIRELING_NAME = 9140, FOUNDED, JOINED };
std::u16string Coded(u32 text) { return {char16_t(0x100 + text)}; }

constexpr u32 HIRELING_PROFESSION = 1, HIRELING_LEVEL = 8;
constexpr u8  GUILD_KEY[16] = {1};
constexpr u32 FOUNDING_DAY = 45'000;                // since 1900

void Hire(ServerLink& link) {
    link.Send(448, SERVER_PARTY, SERVER_HIRELING, Coded(HIRELING_NAME).c_str(), HIRELING_PROFESSION, HIRELING_LEVEL);
}

void SendParty(ServerLink& link) {
    constexpr u32 isPresent = 1, isLeader = 1;
    link.Send(467, SERVER_PARTY);
    link.Send(460, SERVER_PARTY, SERVER_PLAYER, isPresent);
    link.Send(435, SERVER_PARTY, isLeader);
    if (!link.visit.IsOutpost())
        return;
    ServerAddCharacter(link, {SERVER_HIRELING, HIRELING_NAME, FIGURE_GUARD_FILE, {260, 300}, CHAR_RESIDENT,
                              SERVER_OWN_GROUP, HIRELING_LEVEL});
    link.Send(113, SERVER_HIRELING);
}

void SendGuild(ServerLink& link, const char16_t* player) {
    constexpr u32 region = 0, rating = 1000, none = 0;
    constexpr GuildTabard cape = {0x87, 0x84, 0x3F, 1, 6, 12, 0};
    const struct { const char16_t* name; u32 rank, status, minutesOffline; } members[] = {
        {u"Maud Ferrow", GUILD_RANK_LEADER, FRIEND_OFFLINE, 190},
        {player, GUILD_RANK_OFFICER, FRIEND_ONLINE, 0},
        {u"Pell Harrow", GUILD_RANK_MEMBER, FRIEND_OFFLINE, 4400},
    };
    link.Send(308);
    link.Send(292, SERVER_GUILD, GUILD_KEY, u"Lantern Keepers", u"Lamp", GUILD_LEVEL_TABARD, region,
              cape.backgroundColor, cape.patternColor, cape.symbolColor, cape.background, cape.pattern, cape.symbol,
              cape.trim, GUILD_NO_FACTION, none, rating, none, none, none);
    link.Send(283, SERVER_GUILD, GUILD_KEY, GUILD_RANK_OFFICER);
    for (const auto& one : members)
        link.Send(298, one.name, u"", members[0].name, u"", one.minutesOffline, FOUNDING_DAY, one.status, none,
                  one.rank);
    link.Send(281, SERVER_GUILD, GUILD_KEY, GUILD_ALLY_LEADING, FOUNDING_DAY);
    link.Send(290, FOUNDING_DAY, Coded(FOUNDED).c_str());
    link.Send(290, FOUNDING_DAY + 12, Coded(JOINED).c_str());
    link.Send(306, u"We meet at the well when the lamps are lit.", members[0].name);
    link.Send(287);
}

}  // namespace

void ServerSocialEnter(ServerLink& link, const char16_t* playerName) {
    SendParty(link);
    SendGuild(link, playerName);
}

bool ServerSocialAnswer(ServerLink& link, const u32* record) {
    constexpr u32 notAvailable = 11;
    switch (record[0]) {
    case PyMsgSend165.MsgCode: return Hire(link), true;
    case PyMsgSend168.MsgCode:
    case PyMsgSend174.MsgCode: return link.Send(449, SERVER_PARTY, SERVER_HIRELING), true;
    case GuMsgSend196.MsgCode:
        return link.Send(306, std::get<1>(GuMsgSend196.Take(record)), link.world.player.name), true;
    default:
        if (record[0] < GuMsgSend185.MsgCode || record[0] > GuMsgSend197.MsgCode)
            return false;
        return link.Send(309, record[1], notAvailable), true;
    }
}
