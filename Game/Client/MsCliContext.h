#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMatch.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Client/MsCliServer.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/MsMsg.h"

#include <functional>
#include <map>
#include <optional>

// The state of the mission client, for its own modules. Times are those of TimeGetMs.

struct MsMapToLoad {
    u32 file;
    MapPoint start;
    f32 facing;
    u32 flags;
};
struct MsInstance {
    u32 type = MS_NO_INSTANCE;
    u32 map = MAP_NONE;
    u32 player = 0;
    u32 district = 0, language = TextLanguages;
    u32 flags = 0;                                  // as sent by the server
    bool isObserving = false;
    u32 returnMap = MAP_NONE;
    bool isMapLoaded = false;
    std::optional<MsMapToLoad> pendingMap;          // waits for its file, which is missing in the archive
};
struct MsCampaigns {
    u32 playable, pvp;
    bool canCreatePvm, canCreatePvp;
};

struct MsTeam {
    u32 id = 0, key = 0;
    u32 color = 0, rank = 0, rating = 0, record = 0, region = TEAM_NO_REGION;
    std::optional<std::u16string> name;
    std::optional<CapeDesign> tabard;
};
struct MsStopwatch {
    std::optional<u32> startMs;                     // not set: the watch has stopped
    u32 baseMs = 0;
    bool countsDown = false;
    u32 GetMs() const;
};
struct MsProgressEntry {
    MissionProgress values;
    std::u16string label, tooltip;
};
struct MsMission {
    std::vector<MsTeam> teams;
    std::optional<MsStopwatch> clock;
    u32 clockLimitMs = 0;
    MsStopwatch timers[MISSION_TIMERS];
    std::map<u32, MsProgressEntry> progress;
    std::u16string notice;                          // received in several messages
};

struct MsFeatList {
    std::optional<u32> receivedMs;
    std::vector<FeatRecord> records;
};
struct MsRound {
    std::optional<MsCliTournamentParties> parties;
    u32 version = 0;
    std::optional<u32> requestedMs;
};
struct MsLists {
    MsFeatList feats[FEAT_LIST_SETS][FEAT_LIST_CATEGORIES];
    std::vector<ObservableMatch> matches;
    std::optional<u32> matchesRequestedMs;
    std::map<u32, MsCliTournamentRecord> tournaments;
    std::map<u32, std::map<u32, MsRound>> rounds;   // by tournament and round
    std::map<u32, u32> entryRounds;                 // the player's entries, by tournament
};
// Lists that the server is still sending. If the player leaves the map, they are never completed.
struct MsPartialLists {
    std::map<std::pair<u32, u32>, std::vector<FeatRecord>> feats;      // by set and category
    std::vector<ObservableMatch> matches;
    std::map<u32, MsCliTournamentRecord> tournaments;
    MsCliTournamentParties parties;
};

struct MsCliContext {
    static MsCliContext& Get() { return ClientContext<MsCliContext, PropMissionClient>::Get(); }

    MsInstance instance;
    u32 lastPlayedMap = MAP_NONE;
    u32 marker = 0x6E657762;
    std::optional<MsCampaigns> campaigns;           // as allowed by a game server; not set: those of the account

    std::u16string name;
    MsCliKey key = {};
    std::optional<MsCliKey> joinedKey;
    u32 connectFlags = 0;
    std::function<void()> lastRequest;
    bool isForCreation = false;                     // to create a character; the player isn't asked to return there
    HostAddress address = {};

    MsMission mission;
    MsLists lists;
    MsPartialLists partialLists;
};
