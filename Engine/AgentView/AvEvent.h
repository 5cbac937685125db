#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ChCliEvent.h"

// The messages that the views of agents send to the windows, like those in ChCliEvent.h. They also send
// UI_MSG_AGENT_APPEARED and UI_MSG_CAMERA_SHAKE_AGENT. Records whose names begin with At are in AtApi.h.

struct AtFloatRecord;
struct AtModelNumberRecord;
struct AtModelTextRecord;
struct AtNameRecord;

struct AgentStateMsg { u32 agent, flags, changed; };            // flags of AV_STATE_REPORTED
struct DamageTakenMsg { u32 points, skill; };
struct SelectionMsg {
    u32  effective;
    bool effectiveChanged;
    u32  secondary;
    bool secondaryChanged;
    u32  target;
    bool targetChanged;
};
struct SkillStartedMsg { u32 agent, skill; f32 secondsToHit, seconds; };
struct FocusPointMsg { u32 marker; MapPoint point; };
struct ItemPickedUpMsg { u32 item, agent; };

constexpr FrameEvent<u32> UI_MSG_AGENT_REMOVED = 0x10000008;                    // a character
constexpr FrameEvent<AgentStateMsg> UI_MSG_AGENT_STATE = 0x10000009;
constexpr FrameEvent<AgentValueMsg> UI_MSG_AGENT_MARKER = 0x1000000A;           // see AgentViewGetMarker
constexpr FrameEvent<DamageTakenMsg> UI_MSG_DAMAGE_TAKEN = 0x1000000B;          // by the player's character or an ally
constexpr FrameEvent<AtFloatRecord> UI_MSG_FLOAT_TEXT = 0x1000000D;
constexpr FrameEvent<AtModelNumberRecord> UI_MSG_FLOAT_NUMBER = 0x1000000F;
constexpr FrameEvent<AtModelTextRecord> UI_MSG_FLOAT_WORD = 0x10000011;
constexpr FrameEvent<AgentValueMsg> UI_MSG_AGENT_LEVEL = 0x10000014;
constexpr FrameEvent<AtNameRecord> UI_MSG_LABEL_SHOWN = 0x10000019;
constexpr FrameEvent<u32> UI_MSG_LABEL_HIDDEN = 0x1000001A;                     // the agent
constexpr FrameEvent<AtNameRecord> UI_MSG_LABEL_CHANGED = 0x1000001B;
constexpr FrameEvent<ProfessionMsg> UI_MSG_AGENT_PROFESSIONS = 0x1000001D;
// The player's character was damaged while invisible. The screen flashes in this colour.
constexpr FrameEvent<GrColor> UI_MSG_DAMAGED_WHILE_INVISIBLE = 0x1000001F;
constexpr FrameEvent<SelectionMsg> UI_MSG_SELECTION_CHANGED = 0x10000020;
constexpr FrameEvent<u32> UI_MSG_FOCUS_AGENT_CHANGED = 0x10000022;              // the agent
constexpr FrameEvent<AgentValueMsg> UI_MSG_SKILL_HIT = 0x10000024;              // the skill takes effect
constexpr FrameEvent<AgentValueMsg> UI_MSG_SKILL_CANCELLED = 0x10000026;        // it was interrupted or cancelled
constexpr FrameEvent<SkillStartedMsg> UI_MSG_SKILL_STARTED = 0x10000027;
constexpr FrameEvent<FocusPointMsg> UI_MSG_FOCUS_POINT_CHANGED = 0x1000006F;
constexpr FrameEvent<> UI_MSG_FOCUS_DIED = 0x1000008A;                          // after the focus agent has fallen
constexpr FrameEvent<> UI_MSG_FOCUS_REVIVED = 0x1000008B;
constexpr FrameEvent<ItemPickedUpMsg> UI_MSG_ITEM_PICKED_UP = 0x100000F3;       // by the focus agent
