#include "Game/Client/ChCliAttrib.h"

#include "Base/rtl/Log.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/CharMsg.h"

namespace {

AgentAttributes* Find(u32 agent) { return CharCliContext::Get().attributes.Find(agent); }
AgentAttributes& MustFind(u32 agent) {
    AgentAttributes* found = Find(agent);
    ASSERT(found);
    return *found;
}
AgentAttributes* Reported(const char* operation, u32 agent) {
    AgentAttributes* found = Find(agent);
    if (!found)
        GameMsgRefuse(operation, agent, "It has no attributes");
    return found;
}

Professions ProfessionsOf(u32 agent) {
    const auto& all = CharCliContext::Get().professions;
    const auto found = all.find(agent);
    return found == all.end() ? Professions() : found->second;
}

void TellFreePoints(const AgentAttributes& of) {
    NotifyWindows(UI_MSG_ATTRIBUTE_FREE_POINTS, AgentValueMsg{of.agent, u32(of.freePoints)});
}
void TellEntry(const AgentAttributes& of, const AttributeEntry& entry) {
    NotifyWindows(UI_MSG_ATTRIBUTE_CHANGED, AttributeMsg{of.agent, &entry});
}

void UpdateCosts(u32 agent, AttributeEntry& entry) {
    const u32 rank = u32(std::clamp<s32>(entry.rank, 0, CHAR_MAX_RANK));
    entry.refund = CharDataGetRankCost(rank);
    entry.cost = CharDataGetNextRankCost(rank);
    const u32 profession = ConstAttribGetProfession(entry.attribute);
    const Professions own = ProfessionsOf(agent);
    const bool isPrimary = profession == own.primary, isSecondary = profession == own.secondary;
    if (profession == 0 || profession == ATTRIBUTE_NO_PROFESSION || !(isPrimary || isSecondary) ||
        (!isPrimary && ConstAttribGetPrimaryOnly(entry.attribute)))
        entry.cost = CHAR_NO_COST;
}

// Ranks and points never fall below 0; what is too much is taken off the change.
void AddRanks(AttributeEntry& entry, AttributeChange& change) {
    change.ranks = std::max(change.ranks, -entry.rank);
    entry.rank += change.ranks;
    entry.effectiveRank += change.ranks;
}
void AddPoints(AgentAttributes& to, AttributeChange& change) {
    change.points = std::max(change.points, -to.freePoints);
    to.freePoints += change.points;
}

AttributeEntry& SetEntry(AgentAttributes& of, u32 attribute, s32 rank, s32 effectiveRank) {
    AttributeEntry& entry = of.entries[attribute];
    entry = {attribute, rank, effectiveRank, 0, 0};
    for (AttributeChange& change : of.pending) {
        if (change.attribute == attribute)
            AddRanks(entry, change);
    }
    UpdateCosts(of.agent, entry);
    return entry;
}

void Withdraw(AgentAttributes& of, const AttributeChange& change) {
    AttributeEntry& entry = of.entries[change.attribute];
    entry.rank = std::max(0, entry.rank - change.ranks);
    entry.effectiveRank = std::max(0, entry.effectiveRank - change.ranks);
    of.freePoints = std::max(0, of.freePoints - change.points);
    of.freeIds.push_back(change.id);
    TellFreePoints(of);
}

void AddListed(AgentAttributes& to, u32 attribute) {
    const auto place = std::ranges::lower_bound(to.listed, attribute);
    if (place == to.listed.end() || *place != attribute)
        to.listed.insert(place, attribute);
}

// Lists the attributes of the agent's professions; others only while they have ranks.
void RefreshList(u32 agent) {
    AgentAttributes* of = Find(agent);
    if (!of)
        return;
    const Professions own = ProfessionsOf(agent);
    u32 chapters = ~0u;
    if (agent == CharCliGetOwnAgentId())
        chapters = own.isPvp ? MsCliGetPvpCampaignMask() : MsCliGetChapterMask();
    const auto isOpen = [&](u32 profession) {
        return profession > 0 && profession < PROFESSION_COUNT &&
               chapters >> ConstCharGetProfessionChapter(profession) & 1;
    };
    const auto belongs = [&](u32 attribute) {
        const u32 profession = ConstAttribGetProfession(attribute);
        return isOpen(profession) &&
               (profession == own.primary || (profession == own.secondary && !ConstAttribGetPrimaryOnly(attribute)));
    };
    for (size_t i = of->listed.size(); i-- > 0;) {
        const u32 attribute = of->listed[i];
        const AttributeEntry& entry = of->entries[attribute];
        if (belongs(attribute) || entry.rank || entry.effectiveRank)
            continue;
        of->listed.erase(of->listed.begin() + ptrdiff_t(i));
        NotifyWindows(UI_MSG_ATTRIBUTE_REMOVED, AgentValueMsg{agent, attribute});
    }
    for (u32 attribute = 0; attribute < ATTRIBUTE_COUNT; ++attribute) {
        if (!belongs(attribute) || std::ranges::binary_search(of->listed, attribute))
            continue;
        AddListed(*of, attribute);
        TellEntry(*of, SetEntry(*of, attribute, 0, 0));
    }
    for (u32 attribute : of->listed)
        UpdateCosts(agent, of->entries[attribute]);
}

bool IsAttribute(const char* operation, u32 attribute, u32 rank) {
    if (attribute < ATTRIBUTE_COUNT && rank <= CHAR_MAX_RANK)
        return true;
    GameMsgRefuse(operation, attribute, "Impossible attribute or rank");
    return false;
}

// Shows the player's change at once. The server is told its id and names it when it has confirmed it.
u32 Change(AgentAttributes& of, AttributeEntry& entry, s32 ranks, s32 points) {
    u32 id = of.nextId;
    if (of.freeIds.empty()) {
        ++of.nextId;
    } else {
        id = of.freeIds.back();
        of.freeIds.pop_back();
    }
    AttributeChange change{id, entry.attribute, ranks, points};
    AddRanks(entry, change);
    AddPoints(of, change);
    of.pending.push_back(change);
    UpdateCosts(of.agent, entry);
    TellFreePoints(of);
    TellEntry(of, entry);
    return id;
}

}  // namespace

void CharCliAttribCreate(u32 agent, u32 freePoints, u32 totalPoints) {
    if (Find(agent))
        return GameMsgRefuse(__func__, agent, "It has attributes already");
    CharCliContext::Get().attributes.Insert(
        {.agent = agent, .freePoints = s32(freePoints), .totalPoints = totalPoints});
}

void CharCliAttribConfirm(u32 agent, u32 changeId) {
    AgentAttributes* of = Find(agent);
    if (!of)
        return;
    if (of->pending.empty() || of->pending.front().id != changeId)
        return GameMsgRefuse(__func__, changeId, "Not the next change");
    const AttributeChange change = of->pending.front();
    of->pending.erase(of->pending.begin());
    Withdraw(*of, change);                  // the server's own word for it comes beside this
    AttributeEntry& entry = of->entries[change.attribute];
    UpdateCosts(agent, entry);
    TellEntry(*of, entry);
}

void CharCliAttribSetFreePoints(u32 agent, u32 points) {
    if (AgentAttributes* of = Reported(__func__, agent)) {
        of->freePoints = s32(points);
        for (AttributeChange& change : of->pending)
            AddPoints(*of, change);
        NotifyWindows(UI_MSG_ATTRIBUTE_FREE_POINTS, AgentValueMsg{agent, points});
    }
}

void CharCliAttribSetTotalPoints(u32 agent, u32 points) {
    if (AgentAttributes* of = Reported(__func__, agent)) {
        of->totalPoints = points;
        NotifyWindows(UI_MSG_ATTRIBUTE_TOTAL_POINTS, AgentValueMsg{agent, points});
    }
}

// Ids, ranks and effective ranks, as many of each.
void CharCliAttribSetAll(u32 agent, std::span<const u32> columns) {
    AgentAttributes* of = Reported(__func__, agent);
    if (!of)
        return;
    for (const AttributeChange& change : std::exchange(of->pending, {}))
        Withdraw(*of, change);
    of->entries.clear();
    const auto before = std::exchange(of->listed, {});
    const size_t count = columns.size() / 3;
    for (size_t i = 0; i < count; ++i) {
        const u32 attribute = columns[i], rank = columns[count + i];
        if (!IsAttribute(__func__, attribute, rank))
            continue;
        AddListed(*of, attribute);
        TellEntry(*of, SetEntry(*of, attribute, s32(rank), s32(columns[2 * count + i])));
    }
    RefreshList(agent);
    for (u32 attribute : before)
        if (!std::ranges::binary_search(of->listed, attribute))
            NotifyWindows(UI_MSG_ATTRIBUTE_REMOVED, AgentValueMsg{agent, attribute});
}

void CharCliAttribSet(u32 agent, u32 attribute, u32 rank, u32 effectiveRank) {
    AgentAttributes* of = Reported(__func__, agent);
    if (!of || !IsAttribute(__func__, attribute, rank))
        return;
    AddListed(*of, attribute);
    TellEntry(*of, SetEntry(*of, attribute, s32(rank), s32(effectiveRank)));
    RefreshList(agent);
}

void CharCliProfessionSet(u32 agent, u32 primary, u32 secondary, u32 isPvp) {
    if (primary >= PROFESSION_COUNT || secondary >= PROFESSION_COUNT)
        return GameMsgRefuse(__func__, agent, "Unknown profession");
    Professions& of = CharCliContext::Get().professions[agent];
    of.primary = primary;
    of.secondary = secondary;
    of.isPvp = isPvp;
    NotifyWindows(UI_MSG_AGENT_PROFESSION_RECORD, ProfessionMsg{agent, primary, secondary});
    RefreshList(agent);
}

void CharCliProfessionSetSecondaryBits(u32 agent, u32 bits) {
    auto& professions = CharCliContext::Get().professions;
    const auto found = professions.find(agent);
    if (found == professions.end())
        return LogPrintf(LOG_ERROR,
                         "OnProfessionSecondaryBits (agent %d, secondaryBits %d): Agent not found in sort array", agent,
                         bits);
    found->second.secondaryBits = bits;
    NotifyWindows(UI_MSG_PROFESSIONS_CHANGED, AgentValueMsg{agent, bits});
}

void CharCliAttribRemove(u32 agent) { CharCliContext::Get().attributes.Remove(agent); }
void CharCliProfessionRemove(u32 agent) { CharCliContext::Get().professions.erase(agent); }

bool CharCliAttribHasAgent(u32 agent) { return Find(agent); }

const AttributeEntry* CharCliAttribNextListed(u32 agent, u32& cursor) {
    AgentAttributes& of = MustFind(agent);
    return cursor < of.listed.size() ? &of.entries[of.listed[cursor++]] : nullptr;
}

const AttributeEntry& CharCliAttribGetEntry(u32 agent, u32 attribute) {
    ASSERT(attribute < ATTRIBUTE_COUNT);
    AgentAttributes& of = MustFind(agent);
    const auto found = of.entries.find(attribute);
    return found == of.entries.end() ? SetEntry(of, attribute, 0, 0) : found->second;
}

u32 CharCliAttribGetFreePoints(u32 agent) { return u32(MustFind(agent).freePoints); }
u32 CharCliAttribGetTotalPoints(u32 agent) { return MustFind(agent).totalPoints; }

bool CharCliAttribRaise(u32 agent, u32 attribute) {
    CharCliAttribGetEntry(agent, attribute);
    AgentAttributes& of = MustFind(agent);
    AttributeEntry& entry = of.entries[attribute];
    if (entry.cost == 0 || entry.cost == CHAR_NO_COST || s32(entry.cost) > of.freePoints)
        return false;
    CharMsgSend15(agent, Change(of, entry, 1, -s32(entry.cost)), attribute);
    return true;
}

bool CharCliAttribLower(u32 agent, u32 attribute) {
    CharCliAttribGetEntry(agent, attribute);
    AgentAttributes& of = MustFind(agent);
    AttributeEntry& entry = of.entries[attribute];
    if (entry.rank == 0)
        return false;
    CharMsgSend14(agent, Change(of, entry, -1, s32(entry.refund)), attribute);
    return true;
}

void CharCliAttribApplyAll(u32 agent, std::span<const u32> attributes, std::span<const u32> ranks) {
    CharMsgSend16(agent, attributes, ranks);
}

u32 CharCliGetPrimaryProfession(u32 agent) { return ProfessionsOf(agent).primary; }
u32 CharCliGetSecondaryProfession(u32 agent) { return ProfessionsOf(agent).secondary; }
u32 CharCliGetProfessionBits(u32 agent) { return ProfessionsOf(agent).secondaryBits; }
