#pragma once
#include "Engine/Frame/FrImgList.h"

// Attached texts: small frames that stand over an agent and follow it on the screen. The game view makes them as its
// own children, with the procedure's record as the create parameter, and has the camera's view and projection on their
// stacks for AtAvoidUpdate. Texts are coded.


// What they show of the windows' own.
struct AtParts {
    f32 (*readingSeconds)(const char16_t* shownText);
    HFrameImageList (*createSkillIcons)();
    void (*drawSkillIcon)(HFrameImageList icons, u32 cell, u32 skill);
    HFrame (*createPlayerLabel)(HFrame parent, u32 style, u32 id, u32 player, GrColor color, u32 fontEffects);
};
void AtStartup(const AtParts& parts);               // before the first of them
void AtShutdown();
void AtAvoidUpdate();                               // once the camera has moved: places labels and balloons

enum AtEvent : u32 {
    UI_MSG_LABEL_UPDATE = 0x1000001C,               // to a name plate: its new AtNameRecord
    UI_MSG_SELECT_REQUEST = 0x100000B0,             // SelectRequestMsg
    UI_MSG_LABEL_HOVERED = 0x10000183,              // u32 agent, 0 when the pointer has left
};
enum SelectRequestKind : u32 { SELECT_REQUEST_CLICK = 2, SELECT_REQUEST_DOUBLE_CLICK = 3 };
struct SelectRequestMsg { u32 kind, agent; };

// A name plate. It also takes UI_MSG_AGENT_STATE of its agent.
struct AtNameRecord {
    u32  agent = 0;
    bool hasBackground = false, isInteractive = false;
    const char16_t* name = nullptr;
    s32  priority = 0;
    GrColor nameColor = 0;                          // colours without alpha: those of the style
    u32  nameFont = 0, nameEffects = 0;
    const char16_t* description = nullptr;          // a second line
    GrColor descriptionColor = 0;
    u32  descriptionFont = 0;
};
intptr_t AtNameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A player's name, or how many his party has.
struct AtPartyRecord { u32 player, count; GrColor color; };
intptr_t AtPartyProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A speech balloon. This one and those below destroy themselves when their time is over.
struct AtMonologRecord {
    u32  agent;
    const char16_t* text;
    u32  durationMs = 0;                            // 0: as long as it takes to read
    bool isShortened = false;
};
intptr_t AtMonologProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// What rises from a head: a line of text, a number, a word that pops up.
enum AtFloatKind : u32 { AT_FLOAT_HEALTH, AT_FLOAT_ENERGY, AT_FLOAT_OTHER };
struct AtFloatRecord {
    u32  agent, kind;
    const char16_t* text;
    GrColor color;
    u32  font;
    bool isFast;
};
intptr_t AtFloatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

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

struct AtModelTextRecord {
    u32  agent, kind;
    const char16_t* text;
    GrColor color;
    u32  font;
};
intptr_t AtModelTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
