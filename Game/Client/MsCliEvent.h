#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Frame/FrEvent.h"

#include <span>

struct HostAddress;
struct IdListMsg;

// The events that the mission client broadcasts to windows; see ChCliEvent.h.

struct JoinResultMsg {
    u32 result;                                     // a GcResult
    const HostAddress* address;
};
struct MapEnteringMsg { u32 map; };
enum MapLoadFlag : u32 { MAP_LOAD_ARRIVAL_CINEMATIC = 0x1 };
struct MapLoadMsg {
    const char16_t* file;
    u32 map;
    u32 flags;                                      // MapLoadFlag
    bool* isLoaded;                                 // set by the receiver
    MapPoint start;                                 // where the camera starts
    f32 facing;
};
struct SummaryRequestedMsg { u32 map, valueA, valueB; };

struct CreationDoneMsg {
    const u8 (&key)[16];
    const char16_t* name;
    u32 map;                                        // where the character starts
    std::span<const u8> summary;
};
struct CreationRefusedMsg { u32 result; };

struct NoticeMsg { const char16_t* text; };
struct ClockMsg { bool flag1, flag2; const char16_t* text; };
struct MissionEventMsg { const char16_t* text; u32 flags, event, seconds; };
struct ProgressMsg { u32 index; };
struct ScoreBoxRecord {
    u32 flags, value;
    const char16_t* caption;
    u32 captionColor;
    const char16_t* name;
    u32 nameColor;
    u32 iconKind, teamIndex;
};
struct ScoreBoxMsg { u32 id; const ScoreBoxRecord* box; };

struct FeatListMsg { u32 set, category; };
struct TournamentRoundMsg { u32 tournament, round; };

// Entering and leaving maps
constexpr FrameEvent<MapEnteringMsg> UI_MSG_MAP_ENTERING = 0x1000010E;
// A game server has accepted the player, or none has.
constexpr FrameEvent<JoinResultMsg> UI_MSG_JOIN_ENDED = 0x1000010F;
// Follows UI_MSG_JOIN_ENDED. The player no longer waits for a match to observe.
constexpr FrameEvent<> UI_MSG_WATCH_ENDED = 0x1000010A;
constexpr FrameEvent<MapLoadMsg> UI_MSG_MAP_LOAD = 0x10000095;
constexpr FrameEvent<IdListMsg> UI_MSG_MAP_SKILL_ICONS = 0x10000110;    // the files of the icons
constexpr FrameEvent<u32> UI_MSG_LEFT_GAME = 0x1000010D;                // the reason, a GcResult
constexpr FrameEvent<> UI_MSG_INSTANCE_FLAGS = 0x10000089;
constexpr FrameEvent<u32> UI_MSG_DISTRICT_NUMBER = 0x100000C2;
constexpr FrameEvent<SummaryRequestedMsg> UI_MSG_SUMMARY_REQUESTED = 0x10000098;
constexpr FrameEvent<> UI_MSG_ACCOUNT_CAMPAIGNS = 0x10000006;           // the playable campaigns have changed

// A new character
constexpr FrameEvent<> UI_MSG_CREATION_READY = 0x10000092;
constexpr FrameEvent<CreationDoneMsg> UI_MSG_CREATION_DONE = 0x10000093;
constexpr FrameEvent<CreationRefusedMsg> UI_MSG_CREATION_REFUSED = 0x10000094;

// In the instance
constexpr FrameEvent<u32> UI_MSG_CREDITS = 0x10000096;                      // the completed campaign
constexpr FrameEvent<u32> UI_MSG_MISSION_VALUE = 0x10000097;
constexpr FrameEvent<NoticeMsg> UI_MSG_NOTICE = 0x1000009F;
constexpr FrameEvent<ClockMsg> UI_MSG_CLOCK_SHOWN = 0x10000091;
constexpr FrameEvent<> UI_MSG_CLOCK_REMOVED = 0x10000090;
constexpr FrameEvent<MissionEventMsg> UI_MSG_MISSION_EVENT = 0x1000013A;
constexpr FrameEvent<ProgressMsg> UI_MSG_PROGRESS_ADDED = 0x100000AB;
constexpr FrameEvent<ProgressMsg> UI_MSG_PROGRESS_REMOVED = 0x100000AC;
constexpr FrameEvent<ProgressMsg> UI_MSG_PROGRESS_CHANGED = 0x100000AD;
constexpr FrameEvent<ScoreBoxMsg> UI_MSG_SCORE_BOX_ADDED = 0x100000AE;
constexpr FrameEvent<ScoreBoxMsg> UI_MSG_SCORE_BOX_REMOVED = 0x100000AF;    // without a box

// Lists
constexpr FrameEvent<FeatListMsg> UI_MSG_FEATS_ARRIVED = 0x10000084;
constexpr FrameEvent<> UI_MSG_OBSERVABLES_ARRIVED = 0x1000010C;
constexpr FrameEvent<> UI_MSG_TOURNAMENTS_CHANGED = 0x10000159;
constexpr FrameEvent<> UI_MSG_TOURNAMENT_ENTRIES = 0x10000113;      // the player's tournament entries have changed
// The parties of this round have been received.
constexpr FrameEvent<TournamentRoundMsg> UI_MSG_TOURNAMENT_ROUND = 0x1000015A;
