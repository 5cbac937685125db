#include "Practice/ServerSocial.h"
#include "Base/rtl/Str.h"
#include "Engine/Agent/AgApi.h"
#include "Game/Client/CharData.h"
#include "Game/Client/CharProperty.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/GuMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Net/Conn/PyMsg.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

namespace {

enum Text : u32 {
    FAREWELL = 100'829, HIRELING_NAME = 100'910, FOUNDED, JOINED, NOT_HERE = 100'931, NO_TRADE = 101'329,
};
enum HirelingText : u32 { HIRELING_OFFER = 101'240, HIRELING_HIRE, HIRELING_IS_HIRED, HIRELING_NO_ROOM };

constexpr u32 HIRELING_PROFESSION = 1, HIRELING_LEVEL = 8;
constexpr u8  GUILD_KEY[16] = {SERVER_GUILD};
constexpr u32 FOUNDING_DAY = 45'000;                // since 1900

// Adds the hireling, who waits in town. In other maps, this is only called while the hireling is in the party.
void AddHireling(ServerLink& link) {
    constexpr Vec2 townPosition = {260, 300}, partyOffset = {80, 0};
    const bool isInTown = link.visit.IsOutpost();
    const Vec2 position = isInTown ? townPosition : partyOffset;    // players arrive at the origin
    // A click on a hireling of the player's group would only select him. Residents talk at once.
    const u32 group = isInTown ? SERVER_RESIDENT_GROUP : SERVER_PLAYER_GROUP;
    ServerAddCharacter(link, {SERVER_HIRELING, HIRELING_NAME, CHARACTER_GUARD_FILE, position,
                              CHAR_RESIDENT | CHAR_HIREABLE, group, HIRELING_LEVEL});
    ServerGiveSword(link, SERVER_HIRELING);
    if (isInTown)
        link.Send(MSG_HENCHMAN_AVAILABLE, SERVER_HIRELING);
    else
        ServerFollow(link, SERVER_HIRELING, partyOffset);
}
void AddHirelingToParty(ServerLink& link) {
    link.company.hasHireling = true;
    link.Send(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_HIRELING, ServerEncoded(HIRELING_NAME).c_str(),
              HIRELING_PROFESSION, HIRELING_LEVEL);
    ServerUpdateListing(link);
}
void RemoveHireling(ServerLink& link) {
    if (link.company.hasHireling)
        link.Send(MSG_HENCHMAN_LEFT, SERVER_PARTY, SERVER_HIRELING);
    link.company.hasHireling = false;
    ServerUpdateListing(link);
}
bool CanHire(ServerLink& link) { return !link.company.hasHireling && !ServerIsPartyFull(link); }

// Starts the talk with the hireling in town. The code of an answer is the number of its string.
void StartHirelingTalk(ServerLink& link) {
    constexpr u32 yes = 16, no = 15, endsTalk = 128, noSkill = ~0u;
    const bool canHire = CanHire(link);
    u32 speech = HIRELING_NO_ROOM;
    if (link.company.hasHireling)
        speech = HIRELING_IS_HIRED;
    else if (canHire)
        speech = HIRELING_OFFER;
    link.Send(MSG_SPEECH, ServerEncoded(speech).c_str());
    link.Send(MSG_SPEAKER, SERVER_HIRELING);
    if (canHire)
        link.Send(MSG_DIALOG_ANSWER, yes, ServerEncoded(HIRELING_HIRE).c_str(), u32(HIRELING_HIRE), noSkill);
    link.Send(MSG_DIALOG_ANSWER, no, ServerEncoded(FAREWELL).c_str(), endsTalk, noSkill);
}

// The party search. Two other players are looking for a party, and accept every request after a moment.

constexpr u32 OWN_LISTING = 1, FIRST_SEEKER = 20;           // other listings have the number of their player as id
constexpr struct Seeker { u32 player; const char16_t *name, *text; u32 profession, level; Vec2 position; } SEEKERS[] = {
    {FIRST_SEEKER, u"Sorrel Finch", u"Anybody for the south road?", 3, 12, {-110, -60}},
    {FIRST_SEEKER + 1, u"Corbin Vale", u"The Grey Reach, second goal too", 6, 18, {140, -180}},
};

void SendListing(ServerLink& link, u32 id, u32 category, const char16_t* text, const char16_t* name, u32 profession,
                 u32 level, u32 size = 1) {
    constexpr u32 district = 1, english = 0;
    link.Send(MSG_LISTING, id, district, category, 0, english, size, 0, text, name, profession, 0, level, id);
}

void SendListing(ServerLink& link, const Seeker& seeker) {
    constexpr u32 category = 0;
    SendListing(link, seeker.player, category, seeker.text, seeker.name, seeker.profession, seeker.level);
}

u32 CountPartyMembers(ServerLink& link) {
    return 1 + link.company.hasHireling + u32(link.company.players.size()) + link.world.Build().hasHero;
}

u32 GetAgent(const Seeker& seeker) { return 100 + seeker.player; }
const Seeker* FindSeeker(u32 listing) {
    const auto found = std::ranges::find(SEEKERS, listing, &Seeker::player);
    return found != std::end(SEEKERS) ? found : nullptr;
}
const Seeker* FindSeeker(const std::u16string& name) {      // regardless of case
    const auto found =
        std::ranges::find_if(SEEKERS, [&](const Seeker& seeker) { return !StrCompareNIW(name.c_str(), seeker.name); });
    return found != std::end(SEEKERS) ? found : nullptr;
}

// Adds a player from the party search to the party. The members stand behind the player, side by side.
void JoinParty(ServerLink& link, const Seeker& seeker) {
    constexpr u32 isPresent = 1, sex = 1, secondary = 0, flags = 0, unused = 0;
    const u32 agent = GetAgent(seeker);
    const Vec2 partyOffset = {seeker.position.x / 2, -80};
    const u32 appearance =
        CharCliPackAppearance(CHAR_PROFESSION, seeker.profession) | CharCliPackAppearance(CHAR_SEX, sex);
    link.company.players.insert(seeker.player);
    link.Send(MSG_PLAYER_NAME, seeker.player, seeker.name);
    link.Send(MSG_PLAYER, seeker.player, agent, appearance, secondary, flags, unused, seeker.name);
    ServerAddAgent(link, agent, AG_CHARACTER, CHAR_DEFINITION_PLAYER + seeker.player,
                   link.visit.IsOutpost() ? seeker.position : partyOffset, SERVER_PLAYER_GROUP);
    ServerGiveSword(link, agent);
    link.Send(MSG_PROPERTY, PROPERTY_LEVEL, agent, seeker.level);
    link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, seeker.player, isPresent);
    if (!link.visit.IsOutpost())
        ServerFollow(link, agent, partyOffset);
}

// Removes a player from the party. In an outpost, this player is then listed in the party search again.
void RemoveFromParty(ServerLink& link, const Seeker& seeker) {
    if (!link.company.players.erase(seeker.player))
        return;
    link.visit.places.erase(GetAgent(seeker));
    link.Send(MSG_PLAYER_LEFT, SERVER_PARTY, seeker.player);
    link.Send(MSG_AGENT_REMOVED, GetAgent(seeker));
    ServerUpdateListing(link);
    if (link.visit.IsOutpost())
        SendListing(link, seeker);
}

// Answers the player's request to someone in the party search, who joins if there is space. Does nothing if the player
// has withdrawn the request.
void AnswerRequest(ServerLink& link, const Seeker& seeker) {
    const u32 listing = seeker.player;
    const bool isPending = link.visit.joinRequests.erase(listing);
    if (!isPending)
        return;
    if (ServerIsPartyFull(link))
        return link.Send(MSG_SEARCH_REQUEST_ENDED, OWN_LISTING, listing);
    link.Send(MSG_LISTING_REMOVED, listing);
    JoinParty(link, seeker);
    ServerUpdateListing(link);
}

// Asks a player in the party search to join. The answer follows after a moment.
void RequestToJoin(ServerLink& link, u32 listing) {
    constexpr u32 answerDelayMs = 2500;
    const Seeker* seeker = FindSeeker(listing);
    if (!seeker || link.visit.places.contains(GetAgent(*seeker)))
        return;
    const bool isNewRequest = link.visit.joinRequests.insert(listing).second;
    if (!isNewRequest)
        return;
    link.Send(MSG_SEARCH_REQUEST, OWN_LISTING, listing);
    link.Schedule(answerDelayMs, [&link, seeker] { AnswerRequest(link, *seeker); });
}

// Adds the player's party to the party search, or changes its listing. If this answers another player's listing, asks
// that player to join. Otherwise, one of the other players asks to join after a moment.
void Advertise(ServerLink& link, const u32* record) {
    constexpr u32 answerDelayMs = 3000;
    const auto [category, text, answeredListing] = PyMsgSendSearch.Take(record);
    const CharSummary player = link.world.GetPlayerSummary();
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, player.appearance);
    SendListing(link, OWN_LISTING, category, text, link.world.player.name, profession, player.level,
                CountPartyMembers(link));
    if (std::exchange(link.visit.isAdvertising, true))
        link.Send(MSG_LISTING_CATEGORY, OWN_LISTING, category, 0);      // MSG_OWN_LISTING would end requests to join
    else
        link.Send(MSG_OWN_LISTING, OWN_LISTING);
    if (answeredListing)
        return RequestToJoin(link, answeredListing);
    link.Schedule(answerDelayMs, [&link] {
        const auto isFree = [&](const Seeker& seeker) { return !link.company.players.contains(seeker.player); };
        const auto seeker = std::ranges::find_if(SEEKERS, isFree);
        const bool canAnswer = link.visit.isAdvertising && seeker != std::end(SEEKERS);
        if (canAnswer && !std::exchange(link.visit.isAdvertAnswered, true))
            link.Send(MSG_SEARCH_REQUEST, seeker->player, OWN_LISTING);
    });
}

// Sends the player's party, and everybody who can join it.
void SendParty(ServerLink& link) {
    constexpr u32 isPresent = 1, isLeader = 1, hasModes = 1;
    const bool isInTown = link.visit.IsOutpost(), hasHireling = link.company.hasHireling;
    link.Send(MSG_PARTY, SERVER_PARTY);
    link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, SERVER_PLAYER, isPresent);
    link.Send(MSG_OWN_PARTY, SERVER_PARTY, isLeader);
    link.Send(MSG_PARTY_MODE, link.company.isHardMode);
    if (isInTown)
        link.Send(MSG_PARTY_CAN_CHANGE_MODE, hasModes);
    if (isInTown || hasHireling)
        AddHireling(link);
    if (hasHireling)
        AddHirelingToParty(link);
    for (const Seeker& seeker : SEEKERS) {
        if (link.company.players.contains(seeker.player))
            JoinParty(link, seeker);
        else if (isInTown)
            SendListing(link, seeker);
    }
}

// Sends a character that the player has invited to the guild. The client lists invited characters among the members.
void SendInvitedMember(ServerLink& link, const std::u16string& name) {
    link.Send(MSG_GUILD_MEMBER, name.c_str(), u"", link.world.player.name, u"", 0, FOUNDING_DAY + 30,
              u32(FRIEND_OFFLINE), 0, link.company.guildInvitations[name]);
}

// The player's guild, whose other members are never online

constexpr const char16_t* GUILD_LEADER = u"Maud Ferrow";

void SendGuildDescription(ServerLink& link) {
    constexpr u32 region = 0, factionPoints = 0, rating = 1000, tournamentPoints = 0, ladderRank = 0, flags = 0;
    constexpr GuildTabard cape = {.backgroundColor = 0x87,
                                  .patternColor = 0x84,
                                  .symbolColor = 0x3F,
                                  .background = 1,
                                  .pattern = 6,
                                  .symbol = 12,
                                  .trim = 0};
    link.Send(MSG_GUILD, SERVER_GUILD, GUILD_KEY, u"Lantern Keepers", u"Lamp", GUILD_LEVEL_HALL, region,
              cape.backgroundColor, cape.patternColor, cape.symbolColor, cape.background, cape.pattern, cape.symbol,
              cape.trim, GUILD_NO_FACTION, factionPoints, rating, tournamentPoints, ladderRank, flags);
}

// Sends a town that belongs to faction 0, and the guild that controls it.
void SendGuildTown(ServerLink& link) {
    constexpr u32 town = 806, unused = 0, faction = 0, points = 1250;
    constexpr GuildTabard cape = {.backgroundColor = 0x3F,
                                  .patternColor = 0x84,
                                  .symbolColor = 0x87,
                                  .background = 1,
                                  .pattern = 6,
                                  .symbol = 9,
                                  .trim = 0};
    link.Send(MSG_TOWN_OWNER, town, unused, faction, points, u"Marsh Wardens", u"Reed", cape.backgroundColor,
              cape.patternColor, cape.symbolColor, cape.background, cape.pattern, cape.symbol, cape.trim);
}

void SendGuildMembers(ServerLink& link, const char16_t* player) {
    constexpr u32 unused = 0;
    const struct { const char16_t* name; u32 rank, status, minutesOffline; } members[] = {
        {GUILD_LEADER, GUILD_RANK_LEADER, FRIEND_OFFLINE, 190},
        {player, GUILD_RANK_OFFICER, FRIEND_ONLINE, 0},
        {u"Pell Harrow", GUILD_RANK_MEMBER, FRIEND_OFFLINE, 4400},
    };
    for (const auto& member : members)
        link.Send(MSG_GUILD_MEMBER, member.name, u"", GUILD_LEADER, u"", member.minutesOffline, FOUNDING_DAY,
                  member.status, unused, member.rank);
    for (const auto& [name, rank] : link.company.guildInvitations)
        SendInvitedMember(link, name);
}

// Sends everything about the guild and its alliance, which consists of this guild alone.
void SendGuild(ServerLink& link, const char16_t* player) {
    link.Send(MSG_GUILD_DATA_BEGIN);
    SendGuildDescription(link);
    SendGuildTown(link);
    link.Send(MSG_GUILD_HALL, SERVER_HALL);
    link.Send(MSG_OWN_GUILD, SERVER_GUILD, GUILD_KEY, GUILD_RANK_OFFICER);
    if (link.visit.map == SERVER_HALL)
        link.Send(MSG_HALL_OWNER, SERVER_GUILD);
    SendGuildMembers(link, player);
    link.Send(MSG_ALLIED_GUILD, SERVER_GUILD, GUILD_KEY, GUILD_ALLY_LEADING, FOUNDING_DAY);
    link.Send(MSG_GUILD_HISTORY, FOUNDING_DAY, ServerEncoded(FOUNDED).c_str());
    link.Send(MSG_GUILD_HISTORY, FOUNDING_DAY + 12, ServerEncoded(JOINED).c_str());
    link.Send(MSG_GUILD_MESSAGE, u"We meet at the well when the lamps are lit.", GUILD_LEADER);
    link.Send(MSG_GUILD_DATA_END);
}

// Each of the following Handle functions is for one kind of request. They return false for all others.

bool HandleHirelingMessage(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case REQUEST_TALK: {
        const u32 agent = record[1];
        if (agent != SERVER_HIRELING || !link.visit.IsOutpost())
            return false;
        ServerApproach(link, SERVER_HIRELING, [&link] { StartHirelingTalk(link); });
        return true;
    }
    case REQUEST_ANSWER: {
        const u32 answer = record[1];
        if (answer != HIRELING_HIRE)
            return false;
        if (CanHire(link))
            AddHirelingToParty(link);
        link.Send(MSG_SPEAKER, SERVER_HIRELING);    // without a speech, this ends the talk
        return true;
    }
    case REQUEST_ADD_HENCHMAN:
        if (CanHire(link))
            AddHirelingToParty(link);
        return true;
    case REQUEST_REMOVE_HENCHMAN:
        RemoveHireling(link);
        return true;
    default: return false;
    }
}

bool HandlePartyMessage(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case REQUEST_LEAVE_PARTY:                       // the others leave, and the player stays
        for (const Seeker& seeker : SEEKERS)
            RemoveFromParty(link, seeker);
        RemoveHireling(link);
        return true;
    case REQUEST_INVITE_BY_NAME: {
        const auto [name] = PyMsgSendInviteByName.Take(record);
        ServerSocialOnWhisper(link, name);
        return true;
    }
    case REQUEST_REMOVE_PLAYER:
        if (const Seeker* seeker = FindSeeker(record[1]))
            RemoveFromParty(link, *seeker);
        return true;
    case REQUEST_SET_READY: {
        const u32 isReady = record[1];
        link.Send(MSG_PLAYER_READY, SERVER_PARTY, SERVER_PLAYER, isReady);
        return true;
    }
    case REQUEST_SET_PARTY_MODE:
        link.company.isHardMode = record[1];
        link.Send(MSG_PARTY_MODE, link.company.isHardMode);
        return true;
    case REQUEST_START_TRADE:                       // the other players never trade
        if (const Seeker* seeker = FindSeeker(record[1]))
            ServerSendChatLine(link, CHAT_NOTICE, ServerLiteral(seeker->name, NO_TRADE));
        return true;
    default: return false;
    }
}

bool HandleSearchMessage(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case REQUEST_ADVERTISE_PARTY:
        Advertise(link, record);
        return true;
    case REQUEST_REMOVE_ADVERT:
        link.visit.isAdvertising = link.visit.isAdvertAnswered = false;
        link.Send(MSG_LISTING_REMOVED, OWN_LISTING);
        link.Send(MSG_OWN_LISTING, 0);
        return true;
    case REQUEST_ACCEPT_OR_ASK: {
        const u32 listing = record[1];
        RequestToJoin(link, listing);
        return true;
    }
    case REQUEST_DECLINE_OR_WITHDRAW: {              // ends the requests in both directions
        const u32 listing = record[1];
        link.visit.joinRequests.erase(listing);
        link.Send(MSG_SEARCH_REQUEST_ENDED, listing, OWN_LISTING);
        link.Send(MSG_SEARCH_REQUEST_ENDED, OWN_LISTING, listing);
        return true;
    }
    case REQUEST_SET_SEARCH_TYPE: {
        const u32 category = record[1];
        link.Send(MSG_LISTING_CATEGORY, OWN_LISTING, category, 0);
        return true;
    }
    default: return false;
    }
}

enum GuildResult : u32 { GUILD_DONE = 0, GUILD_NOT_AVAILABLE = 11 };

// Invites a character to the guild, as a member or as a guest, for some gold.
void InviteToGuild(ServerLink& link, const u32* record) {
    constexpr u32 price = 100;
    const auto [requestId, name, type] = GuMsgSendInvite.Take(record);
    if (type == GUILD_INVITE_ALLIANCE || !ServerPayGold(link, price))
        return link.Send(MSG_GUILD_RESULT, requestId, GUILD_NOT_AVAILABLE);
    link.company.guildInvitations[name] = type == GUILD_INVITE_GUEST ? GUILD_RANK_GUEST : GUILD_RANK_INVITED;
    SendInvitedMember(link, name);
    link.Send(MSG_GUILD_RESULT, requestId, GUILD_DONE);
}

void RemoveFromGuild(ServerLink& link, const u32* record) {
    const auto [requestId, name] = GuMsgSendRemoveMember.Take(record);
    link.company.guildInvitations.erase(name);
    link.Send(MSG_GUILD_MEMBER_LEFT, name);
    link.Send(MSG_GUILD_RESULT, requestId, GUILD_DONE);
}

// All requests to the guild but three are refused.
bool HandleGuildMessage(ServerLink& link, const u32* record) {
    const u32 code = record[0], requestId = record[1];
    if (code < GuMsgSendDemote.MsgCode || code > GuMsgSendCancelInvitation.MsgCode)
        return false;
    switch (code) {
    case REQUEST_INVITE_TO_GUILD: InviteToGuild(link, record); break;
    case REQUEST_REMOVE_GUILD_MEMBER: RemoveFromGuild(link, record); break;
    case REQUEST_SET_GUILD_MESSAGE: {
        const auto [_, text] = GuMsgSendAnnouncement.Take(record);
        link.Send(MSG_GUILD_MESSAGE, text, link.world.player.name);
        break;
    }
    default: link.Send(MSG_GUILD_RESULT, requestId, GUILD_NOT_AVAILABLE);
    }
    return true;
}

}  // namespace

bool ServerIsPartyFull(ServerLink& link) { return CountPartyMembers(link) >= ConstMissionGet(link.visit.map).maxParty; }

void ServerUpdateListing(ServerLink& link) {
    if (link.visit.isAdvertising)
        link.Send(MSG_LISTING_SIZE, OWN_LISTING, CountPartyMembers(link), 0);
}

bool ServerIsPlayerOnline(const std::u16string& name) { return FindSeeker(name); }

void ServerSocialOnMapEntered(ServerLink& link, const char16_t* playerName) {
    SendParty(link);
    SendGuild(link, playerName);
    link.Send(MSG_PROPERTY, PROPERTY_GUILD, SERVER_PLAYER_AGENT, SERVER_GUILD);
}

// Called when the player whispers to somebody or invites them by name. The two players in the party search answer after
// a moment. If no player has this name, the sender is notified.
void ServerSocialOnWhisper(ServerLink& link, const std::u16string& name) {
    constexpr u32 answerDelayMs = 1500;
    if (!StrCompareNIW(name.c_str(), link.world.player.name))
        return;
    const Seeker* seeker = FindSeeker(name);
    link.Schedule(answerDelayMs, [=, &link] {
        if (!seeker)
            return ServerSendChatLine(link, CHAT_NOTICE, ServerLiteral(name.c_str(), NOT_HERE));
        const bool isInParty = link.company.players.contains(seeker->player);
        const char16_t* answer = isInParty ? u"Right beside you." : u"Gladly! Ask me through the party search.";
        link.Send(MSG_TEXT, ServerLiteral(answer).c_str());
        link.Send(MSG_TEXT_FROM_NAME, u32(CHAT_WHISPER), seeker->name, u"");
    });
}

bool ServerSocialHandleMessage(ServerLink& link, const u32* record) {
    return HandleHirelingMessage(link, record) || HandlePartyMessage(link, record) ||
           HandleSearchMessage(link, record) || HandleGuildMessage(link, record);
}
