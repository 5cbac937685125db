#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

// Gadgets: objects in the world that can be used, such as chests, doors and levers.

const char16_t* GdCliGetGadgetName(u32 agent);              // encoded string; null if the agent isn't a gadget
void GdCliReset();

struct GadgetNoticeMsg { u32 value; const char16_t* text; };
constexpr FrameEvent<GadgetNoticeMsg> UI_MSG_GADGET_NOTICE = 0x100000A1;

// Handlers for the messages in Net/Conn/GdMsg.cpp. `propKey` identifies a prop of the map.
void GdCliOnDefinition(u32 number, u32 modelFile, u32 typeFlags, u32 scalePercent, const char16_t* name);
void GdCliOnDefinitionRemoved(u32 number);
void GdCliOnNotice(u32 value, const char16_t* text);
void GdCliOnTalk(u32 agent);
void GdCliOnLaunch(u32 agent);
void GdCliOnSwitch(u32 agent, u32 isActive, u32 flags);
void GdCliOnDisabled(u32 agent, u32 isDisabled);
void GdCliOnOwner(u32 agent, u32 teamKey);
void GdCliOnProjectileHit(u32 agent, u32 key, u32 result);
void GdCliOnName(u32 agent, const char16_t* name);
void GdCliOnPropPaths(u32 propKey, u32 closedBits);
void GdCliOnPropSequence(u32 propKey, u32 sequence);
void GdCliOnPropColor(u32 propKey, u32 color);
