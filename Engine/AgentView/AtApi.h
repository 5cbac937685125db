#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Engine/Frame/FrImgList.h"

// Attached labels are small frames that follow an agent on the screen. The game view creates them as its children. Each
// procedure below takes the record declared above it as its create parameter. All their strings are encoded strings
// (Engine/Text/Text.h).

// The functions of the user interface that attached labels need.
struct AtParts {
    f32 (*readingSeconds)(const char16_t* shownText);
    HFrameImageList (*createSkillIcons)();
    void (*drawSkillIcon)(HFrameImageList icons, u32 cell, u32 skill);
    HFrame (*createPlayerLabel)(HFrame parent, u32 style, u32 id, u32 player, GrColor color, u32 fontEffects);
};
void AtStartup(const AtParts& parts);               // call this before the first label is created
void AtShutdown();
// Positions labels and balloons. Call this after the camera has moved, while its view and projection matrices are on
// the GrTrans stacks.
void AtAvoidUpdate();

enum SelectRequestKind : u32 { SELECT_REQUEST_CLICK = 2, SELECT_REQUEST_DOUBLE_CLICK = 3 };
struct SelectRequestMsg { u32 kind, agentOrPlayer; };

// A name plate. It also handles UI_MSG_AGENT_STATE of its agent.
struct AtNameRecord {
    u32  agent = 0;
    bool hasBackground = false, isInteractive = false;
    const char16_t* name = nullptr;
    s32  priority = 0;
    GrColor nameColor = 0;                          // if the alpha of a colour is 0, the style's is used
    u32  nameFont = 0, nameEffects = 0;
    const char16_t* description = nullptr;          // a second line
    GrColor descriptionColor = 0;
    u32  descriptionFont = 0;
};
intptr_t AtNameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr FrameEvent<AtNameRecord> UI_MSG_LABEL_UPDATE = 0x1000001C;    // only sent to the name plate that it changes
constexpr FrameEvent<SelectRequestMsg> UI_MSG_SELECT_REQUEST = 0x100000B0;
constexpr FrameEvent<u32> UI_MSG_LABEL_HOVERED = 0x10000183;            // the agent, 0 when the pointer has left

// Shows the player's name or, if `count` is at least 2, the number of members in the player's party.
struct AtPartyRecord { u32 player, count; GrColor color; };
intptr_t AtPartyProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A speech balloon. This frame and the types that follow destroy themselves when their time is over.
struct AtMonologRecord {
    u32  agent;
    const char16_t* text;
    u32  durationMs = 0;                            // 0 for the time that it takes to read
    bool isShortened = false;
};
intptr_t AtMonologProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Text that rises from a character's head.
enum AtFloatKind : u32 { AT_FLOAT_HEALTH, AT_FLOAT_ENERGY, AT_FLOAT_OTHER };
struct AtFloatRecord {
    u32  agent, kind;
    const char16_t* text;
    GrColor color;
    u32  font;
    bool isFast;
};
intptr_t AtFloatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A number that rises from a character's head, with the skill that caused it.
enum AtIconMode : u32 { AT_ICON_NONE, AT_ICON_BESIDE, AT_ICON_CAPTION };
struct AtModelNumberRecord {
    u32  agent = 0, kind = 0;
    const char16_t* caption = nullptr;
    u32  captionFont = 0;
    u32  skill = 0, iconMode = AT_ICON_NONE;
    u32  source = 0;                                // the agent that caused it
    s32  value = 0;
};
intptr_t AtModelNumberProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A word that pops up next to a character.
struct AtModelTextRecord {
    u32  agent, kind;
    const char16_t* text;
    GrColor color;
    u32  font;
};
intptr_t AtModelTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
