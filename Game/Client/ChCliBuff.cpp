/*
 * Records which buffs affect an agent and which ones it maintains on others, and notifies the
 * windows when one is added, renewed or removed. Adding a buff creates the agent's record if there
 * is none, while the other functions look it up and leave the state alone if it is missing. The
 * two lists are independent, so a maintained buff needs a separate call for its source and its
 * target.
 */
#include "Game/Client/ChCliBuff.h"

#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"

// Uses `find`, because `operator[]` would create an empty record for an unknown agent and the
// callers could no longer report it.
static AgentBuffs* FindBuffs(u32 agent) {
    auto& buffs = CharCliContext::Get().buffs;
    const auto found = buffs.find(agent);
    return found == buffs.end() ? nullptr : &found->second;
}

void BuffSourceAdd(u32 target, u32 agent, u32 skill, u32 value, u32 id) {
    auto& sourceBuffs = CharCliContext::Get().buffs[agent].sourceBuffs;
    // A duplicate id leaves the existing buff as it is and sends no notification.
    if (sourceBuffs.Find(id))
        return LogPrintf(LOG_ERROR, "BuffSourceAdd (agent %d, skill %d): BuffId exists on agent already", agent, skill);
    NotifyWindows(UI_MSG_UPKEEP_ADDED, SourceBuffMsg{agent, &sourceBuffs.Insert({skill, value, id, target})});
}

void BuffSourceRemove(u32 agent, u32 id) {
    AgentBuffs* buffs = FindBuffs(agent);
    if (!buffs)
        return LogPrintf(LOG_ERROR, "BuffSourceRemove (agent %d, buffId %d): No BuffState exists for agent", agent, id);
    if (!buffs->sourceBuffs.Remove(id))
        return LogPrintf(LOG_ERROR, "BuffSourceRemove (agent %d, buffId %d): BuffId is not on agent", agent, id);
    NotifyWindows(UI_MSG_UPKEEP_REMOVED, AgentValueMsg{agent, id});
}

static void AddTargetBuff(u32 agent, const TargetBuff& buff) {
    auto& targetBuffs = CharCliContext::Get().buffs[agent].targetBuffs;
    if (targetBuffs.Find(buff.id))
        return LogPrintf(LOG_ERROR, "BuffTargetAdd (agent %d, skill %d, buffId %d): BuffId exists on agent already",
                         agent, buff.skill, buff.id);
    NotifyWindows(UI_MSG_BUFF_ADDED, TargetBuffMsg{agent, &targetBuffs.Insert(buff)});
}

void BuffTargetAdd(u32 agent, u32 source, u32 skill, u32 value, u32 id) {
    AddTargetBuff(agent, {skill, value, id, source, 0, 0});
}
// Source 0 marks a buff as timed. Maintained buffs come through BuffTargetAdd instead, with a
// duration and start of 0.
void CharCliOnMsg66(u32 agent, u32 skill, u32 value, u32 id, f32 seconds) {
    AddTargetBuff(agent, {skill, value, id, 0, seconds, TimeGetMs()});
}

void BuffTargetExtendTimed(u32 agent, u32 value, u32 id, f32 seconds) {
    AgentBuffs* buffs = FindBuffs(agent);
    if (!buffs)
        return LogPrintf(LOG_ERROR, "BuffTargetExtendTimed (agent %d, buffId %d): No BuffState exists for agent", agent,
                         id);
    TargetBuff* buff = buffs->targetBuffs.Find(id);
    if (!buff)
        return LogPrintf(LOG_ERROR, "BuffTargetExtendTimed (agent %d, buffId %d): BuffId not found for agent", agent,
                         id);
    if (buff->source)
        return GameMsgRefuse(__func__, id, "An agent maintains this buff, so it has no duration");
    // The new duration counts from now and isn't added to the remaining time: a buff of 10 seconds
    // that is renewed after 4 seconds with 10 ends 14 seconds after its first start.
    buff->value = value;
    buff->seconds = seconds;
    buff->startMs = TimeGetMs();
    NotifyWindows(UI_MSG_BUFF_RENEWED, BuffRenewedMsg{agent, id, value, seconds});
}

void BuffTargetRemove(u32 agent, u32 id) {
    AgentBuffs* buffs = FindBuffs(agent);
    if (!buffs)
        return LogPrintf(LOG_ERROR, "BuffTargetRemove (agent %d, buffId %d): No BuffState exists for agent", agent, id);
    if (!buffs->targetBuffs.Remove(id))
        return LogPrintf(LOG_ERROR, "BuffTargetRemove (agent %d, buffId %d): BuffId is not on agent", agent, id);
    NotifyWindows(UI_MSG_BUFF_REMOVED, id);
}

// Drops both lists at once without notifying the windows, and does nothing for an agent without a
// record. Pointers from the two functions below are invalid afterwards.
void CharCliBuffRemoveAgent(u32 agent) { CharCliContext::Get().buffs.erase(agent); }

const TargetBuff* CharCliBuffNextTarget(u32 agent, u32& cursor) {
    AgentBuffs* buffs = FindBuffs(agent);
    return buffs ? buffs->targetBuffs.Next(cursor) : nullptr;
}
const SourceBuff* CharCliBuffNextSource(u32 agent, u32& cursor) {
    AgentBuffs* buffs = FindBuffs(agent);
    return buffs ? buffs->sourceBuffs.Next(cursor) : nullptr;
}
