/*
 * Stores the definitions and names of gadgets, and passes messages about them on to the agent
 * view, the map or the windows. A definition has to arrive before an agent that uses it, because
 * OnNotification looks it up when the agent is created. From then on the agent has its own copy of
 * the name, which GdCliOnName can replace. Both maps are in the client context, and GdCliReset
 * empties them.
 */
#include "Game/Client/GdCli.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/Agent/AgNotify.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Map/Map.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Game/Const/ConstColor.h"
#include "Net/Conn/GdMsg.h"

#include <map>

namespace {

struct Definition {
    AvGadgetLook appearance;
    std::u16string name;
};
struct Gadgets {
    std::map<u32, Definition> definitions;
    std::map<u32, std::u16string> names;            // of the existing agents
};
Gadgets& Context() { return ClientContext<Gadgets, PropGadgetClient>::Get(); }

// An agent's `record` isn't a pointer. It contains the number of the agent's definition.
void OnNotification(const AgNotification& notification) {
    Gadgets& gadgets = Context();
    if (notification.type == AG_NOTICE_CREATED) {
        const u32 definition = u32(reinterpret_cast<uintptr_t>(notification.record));
        const auto found = gadgets.definitions.find(definition);
        // A refused agent gets neither a name nor a view, so GdCliGetGadgetName returns null for
        // it.
        if (found == gadgets.definitions.end())
            return GameMsgRefuse("GdCliCreate", notification.agent, "No such definition");
        gadgets.names[notification.agent] = found->second.name;
        AgentViewCreateGadget(notification.agent, found->second.appearance);
    } else if (notification.type == AG_NOTICE_REMOVED) {
        AgentViewDestroyGadget(notification.agent);
        gadgets.names.erase(notification.agent);
    }
}

// The constant exists so that its initializer registers both agent kinds at program start.
const bool s_isRegistered = [] {
    AgRegisterKind(AG_GADGET, [](u32, u32 kindValue) {
        // The upper four bits aren't part of the number: 0x20000005 gives definition 5.
        constexpr u32 definitionBits = 0x0FFFFFFF;
        return AgRecord{OnNotification, reinterpret_cast<void*>(uintptr_t(kindValue & definitionBits))};
    });
    // This module keeps no state for plain gadgets, and ignores their notifications.
    AgRegisterKind(AG_GADGET_PLAIN, [](u32, u32) { return AgRecord{[](const AgNotification&) {}, nullptr}; });
    return true;
}();

}  // namespace

// The pointer refers to the stored string, so it must not be kept after the agent is renamed or
// removed, or after GdCliReset.
const char16_t* GdCliGetGadgetName(u32 agent) {
    const auto found = Context().names.find(agent);
    return found != Context().names.end() ? found->second.c_str() : nullptr;
}

void GdCliReset() {
    Context() = {};
    GdMsgTakeText();
}

void GdCliOnDefinition(u32 number, u32 modelFile, u32 typeFlags, u32 scalePercent, const char16_t* name) {
    constexpr u32 numberLimit = 0x100000;
    if (number >= numberLimit)
        return GameMsgRefuse(__func__, number, "Invalid definition number");
    // A definition with the same number is replaced. Agents that already exist keep their names.
    Context().definitions[number] = {{modelFile, typeFlags, scalePercent}, name};
}

void GdCliOnDefinitionRemoved(u32 number) { Context().definitions.erase(number); }
void GdCliOnNotice(u32 value, const char16_t* text) {
    NotifyWindows(UI_MSG_GADGET_NOTICE, GadgetNoticeMsg{value, text});
}

void GdCliOnTalk(u32 agent) {
    // The message points into this local string, so the text is only valid until this function
    // returns.
    const std::u16string text = GdMsgTakeText();
    NotifyWindows(UI_MSG_NPC_TALK, NpcTalkMsg{false, agent, text.empty() ? nullptr : text.c_str()});
}

void GdCliOnName(u32 agent, const char16_t* name) {
    // Without this check, the assignment below would create an entry for an agent that isn't a
    // gadget.
    if (!Context().names.contains(agent))
        return GameMsgRefuse(__func__, agent, "No such gadget");
    Context().names[agent] = name;
}

void GdCliOnLaunch(u32 agent) { AgentViewGadgetLaunch(agent); }
void GdCliOnDisabled(u32 agent, u32 isDisabled) { AgentViewGadgetSetDisabled(agent, isDisabled); }
void GdCliOnProjectileHit(u32 agent, u32 key, u32 result) { AgentViewGadgetProjectileHit(agent, key, result); }
void GdCliOnSwitch(u32 agent, u32 isActive, u32 flags) {
    (isActive ? AgentViewGadgetActivate : AgentViewGadgetDeactivate)(agent, flags);
}

void GdCliOnOwner(u32 agent, u32 teamKey) {
    if (MsCliGetInstanceType() == MS_COMBAT && MsCliFindTeam(teamKey, 0))
        AgentViewGadgetSetEmblem(agent, teamKey);
    else
        AgentViewGadgetSetTint(agent, teamKey);
}

// A set bit closes a path and a clear one opens it, so each message sets all eight: 5 closes paths
// 0 and 2 and opens the others.
void GdCliOnPropPaths(u32 propKey, u32 closedBits) {
    constexpr u32 pathCount = 8;
    for (u32 path = 0; path < pathCount && MapContextExists(); ++path)
        MapSetPropPathEnabled(propKey, path, !(closedBits >> path & 1));
}

void GdCliOnPropSequence(u32 propKey, u32 sequence) {
    if (MapContextExists())
        MapPropPlaySequence(propKey, sequence, 0);
}

void GdCliOnPropColor(u32 propKey, u32 color) {
    // The lowest byte comes first: 0x302010 is passed as 0x10, 0x20, 0x30. The highest byte is
    // ignored.
    const ColorTransform adjustment = ConstColorGadgetAdjust(color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF);
    if (MapContextExists())
        MapPropSetColorAdjust(propKey, {adjustment.brightness, adjustment.contrast, adjustment.hue,
                                        adjustment.saturation, adjustment.lightness});
}
