/*
 * Keeps the attribute ranks, attribute points and professions of agents, combining what the server
 * sends with changes the player has made but the server hasn't confirmed yet. Raising or lowering
 * a rank takes effect here at once, joins a queue of pending changes and is sent to the server.
 * New values from the server replace the stored ones, and the queue is applied on top again.
 * Confirmations must arrive in the order of the queue, and each takes one change off it. The
 * sorted list of visible attributes follows the professions and ranks, and windows are notified as
 * the state changes.
 */
#include "Game/Client/ChCliAttrib.h"

#include "Base/rtl/Log.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/CharMsg.h"

namespace {

AgentAttributes* FindAttributes(u32 agent) { return CharCliContext::Get().attributes.Find(agent); }
// For callers that require the agent to have attributes. Handlers of server messages use
// FindAttributes or FindOrLogError instead, because a message may name an agent without them.
AgentAttributes& GetAttributes(u32 agent) {
    AgentAttributes* attributes = FindAttributes(agent);
    ASSERT(attributes);
    return *attributes;
}
AgentAttributes* FindOrLogError(const char* operation, u32 agent) {
    AgentAttributes* attributes = FindAttributes(agent);
    if (!attributes)
        GameMsgRefuse(operation, agent, "The agent has no attributes");
    return attributes;
}

// Returns a copy, and a default record for an unknown agent, so that queries don't add an entry to
// the map.
Professions GetProfessions(u32 agent) {
    const auto& professions = CharCliContext::Get().professions;
    const auto found = professions.find(agent);
    return found == professions.end() ? Professions() : found->second;
}

void NotifyFreePoints(const AgentAttributes& attributes) {
    NotifyWindows(UI_MSG_ATTRIBUTE_FREE_POINTS, AgentValueMsg{attributes.agent, u32(attributes.freePoints)});
}
void NotifyAttribute(const AgentAttributes& attributes, const AttributeEntry& entry) {
    NotifyWindows(UI_MSG_ATTRIBUTE_CHANGED, AttributeMsg{attributes.agent, &entry});
}

// Some attributes are only available if their profession is the primary one.
bool IsAttributeOfProfessions(u32 attribute, const Professions& professions) {
    const u32 profession = ConstAttribGetProfession(attribute);
    return profession == professions.primary ||
           (profession == professions.secondary && !ConstAttribGetPrimaryOnly(attribute));
}

void UpdateCosts(u32 agent, AttributeEntry& entry) {
    // The rank can pass CHAR_MAX_RANK for a moment, when pending raises are applied on top of a
    // server value that already contains them. The lookups below need a rank in range.
    const u32 rank = u32(std::clamp<s32>(entry.rank, 0, CHAR_MAX_RANK));
    entry.refund = CharDataGetRankCost(rank);
    entry.cost = CharDataGetNextRankCost(rank);
    const u32 profession = ConstAttribGetProfession(entry.attribute);
    // Without this check, a profession of 0 would match a secondary profession of 0, and the
    // attribute would get a cost. The refund stays set in any case, so ranks of another profession
    // can be lowered but not raised.
    const bool hasProfession = profession != 0 && profession != ATTRIBUTE_NO_PROFESSION;
    if (!hasProfession || !IsAttributeOfProfessions(entry.attribute, GetProfessions(agent)))
        entry.cost = CHAR_NO_COST;
}

// These functions apply a change that the player has made. Ranks and points can't fall below 0: if they would, `change`
// is reduced, so that UndoChange restores the right value.
void ApplyRankChange(AttributeEntry& entry, AttributeChange& change) {
    // With rank 0 and a change of -1, the change becomes 0. The effective rank moves by the same
    // reduced amount.
    change.rankChange = std::max(change.rankChange, -entry.rank);
    entry.rank += change.rankChange;
    entry.effectiveRank += change.rankChange;
}
// Spending is negative: with 5 free points, a change of -3 leaves 2, and undoing it gives 2 - (-3)
// = 5. With only 2 points left, the change would be reduced to -2.
void ApplyPointChange(AgentAttributes& attributes, AttributeChange& change) {
    change.pointChange = std::max(change.pointChange, -attributes.freePoints);
    attributes.freePoints += change.pointChange;
}

// Sets the ranks from the server, and applies the player's pending changes to them.
AttributeEntry& SetEntry(AgentAttributes& attributes, u32 attribute, s32 rank, s32 effectiveRank) {
    AttributeEntry& entry = attributes.entries[attribute];
    entry = {attribute, rank, effectiveRank, 0, 0};
    // The server's value may already contain the first pending change. If the player raises rank 4
    // twice, the entry shows 6. When the server then sends 5, both changes are added again, giving
    // 7, until CharCliAttribConfirm undoes the first and 6 is back.
    for (AttributeChange& change : attributes.pendingChanges) {
        if (change.attribute == attribute)
            ApplyRankChange(entry, change);
    }
    UpdateCosts(attributes.agent, entry);
    return entry;
}

// The caller must have taken the change out of pendingChanges already. Its id becomes reusable
// here, and two pending changes must not share one. Costs aren't updated, so a caller that keeps
// the entry has to call UpdateCosts.
void UndoChange(AgentAttributes& attributes, const AttributeChange& change) {
    AttributeEntry& entry = attributes.entries[change.attribute];
    entry.rank = std::max(0, entry.rank - change.rankChange);
    entry.effectiveRank = std::max(0, entry.effectiveRank - change.rankChange);
    attributes.freePoints = std::max(0, attributes.freePoints - change.pointChange);
    attributes.reusableIds.push_back(change.id);
    NotifyFreePoints(attributes);
}

// Keeps the list sorted and without duplicates, which the binary searches in it rely on.
void AddListed(AgentAttributes& attributes, u32 attribute) {
    const auto position = std::ranges::lower_bound(attributes.listed, attribute);
    if (position == attributes.listed.end() || *position != attribute)
        attributes.listed.insert(position, attribute);
}

// Returns one bit for each campaign whose professions the agent can have. The player's character is limited to the
// campaigns that the account owns. Which professions other agents have is up to the server.
u32 GetCampaignMask(u32 agent, const Professions& professions) {
    if (agent != CharCliGetOwnAgentId())
        return ~0u;
    return professions.isPvp ? MsCliGetPvpCampaignMask() : MsCliGetChapterMask();
}

bool IsProfessionAvailable(u32 profession, u32 campaignMask) {
    // The range is checked first, so that only real professions are looked up. The shift comes
    // before the &: a profession of chapter 2 needs bit 2 of the mask, which has the value 4.
    return profession > 0 && profession < PROFESSION_COUNT &&
           campaignMask >> ConstCharGetProfessionChapter(profession) & 1;
}

// Returns the attributes of the agent's professions in ascending order.
std::vector<u32> GetProfessionAttributes(u32 agent) {
    const Professions professions = GetProfessions(agent);
    const u32 campaignMask = GetCampaignMask(agent, professions);
    std::vector<u32> professionAttributes;
    // Counting upwards gives the ascending order that RemoveOtherAttributes needs for its binary
    // search.
    for (u32 attribute = 0; attribute < ATTRIBUTE_COUNT; ++attribute) {
        if (IsProfessionAvailable(ConstAttribGetProfession(attribute), campaignMask) &&
            IsAttributeOfProfessions(attribute, professions))
            professionAttributes.push_back(attribute);
    }
    return professionAttributes;
}

// Removes attributes of other professions from the list, unless they have ranks.
void RemoveOtherAttributes(AgentAttributes& attributes, const std::vector<u32>& professionAttributes) {
    // Runs backwards, because erasing an element moves the ones after it, and those have been
    // visited already.
    for (size_t i = attributes.listed.size(); i-- > 0;) {
        const u32 attribute = attributes.listed[i];
        const AttributeEntry& entry = attributes.entries[attribute];
        // An effective rank alone is enough to keep the attribute in the list, even if its own
        // rank is 0.
        const bool hasRanks = entry.rank || entry.effectiveRank;
        if (hasRanks || std::ranges::binary_search(professionAttributes, attribute))
            continue;
        // Only the place in the list is removed. The entry stays in the map, where
        // CharCliAttribGetEntry still finds it.
        attributes.listed.erase(attributes.listed.begin() + ptrdiff_t(i));
        NotifyWindows(UI_MSG_ATTRIBUTE_REMOVED, AgentValueMsg{attributes.agent, attribute});
    }
}

// Adds the attributes that aren't in the list yet.
void AddMissingAttributes(AgentAttributes& attributes, const std::vector<u32>& professionAttributes) {
    for (u32 attribute : professionAttributes) {
        if (std::ranges::binary_search(attributes.listed, attribute))
            continue;
        AddListed(attributes, attribute);
        // An entry that was left in the map is reset to rank 0 here, but pending changes for the
        // attribute still count.
        NotifyAttribute(attributes, SetEntry(attributes, attribute, 0, 0));
    }
}

// The list has all attributes of the agent's professions. Others are only in it while they have ranks.
void UpdateListedAttributes(u32 agent) {
    AgentAttributes* attributes = FindAttributes(agent);
    if (!attributes)
        return;
    const std::vector<u32> professionAttributes = GetProfessionAttributes(agent);
    RemoveOtherAttributes(*attributes, professionAttributes);
    AddMissingAttributes(*attributes, professionAttributes);
    // A change of profession also affects attributes that stay in the list: one that no longer
    // belongs to the agent's professions gets CHAR_NO_COST.
    for (u32 attribute : attributes->listed)
        UpdateCosts(agent, attributes->entries[attribute]);
}

// The rank is unsigned, so a negative number from the server would arrive as a huge one and is
// refused too.
bool CheckAttribute(const char* operation, u32 attribute, u32 rank) {
    if (attribute < ATTRIBUTE_COUNT && rank <= CHAR_MAX_RANK)
        return true;
    GameMsgRefuse(operation, attribute, "Invalid attribute or rank");
    return false;
}

// Returns an id for a change: a reusable one, if possible.
u32 TakeChangeId(AgentAttributes& attributes) {
    if (attributes.reusableIds.empty())
        return attributes.nextId++;
    const u32 id = attributes.reusableIds.back();
    attributes.reusableIds.pop_back();
    return id;
}

// Applies the player's change before the server has confirmed it. Returns the change's id, which the server repeats in
// its answer.
u32 AddPendingChange(AgentAttributes& attributes, AttributeEntry& entry, s32 rankChange, s32 pointChange) {
    const u32 id = TakeChangeId(attributes);
    // The change is stored only after both functions below have had the chance to reduce it.
    // Otherwise UndoChange would take back more than was applied.
    AttributeChange change{id, entry.attribute, rankChange, pointChange};
    ApplyRankChange(entry, change);
    ApplyPointChange(attributes, change);
    attributes.pendingChanges.push_back(change);
    UpdateCosts(attributes.agent, entry);
    NotifyFreePoints(attributes);
    NotifyAttribute(attributes, entry);
    return id;
}

}  // namespace

void CharCliAttribCreate(u32 agent, u32 freePoints, u32 totalPoints) {
    if (FindAttributes(agent))
        return GameMsgRefuse(__func__, agent, "The agent already has attributes");
    CharCliContext::Get().attributes.Insert(
        {.agent = agent, .freePoints = s32(freePoints), .totalPoints = totalPoints});
}

// Called when the server has carried out a change that the player has made.
void CharCliAttribConfirm(u32 agent, u32 changeId) {
    AgentAttributes* attributes = FindAttributes(agent);
    if (!attributes)
        return;
    // Changes are confirmed strictly from the front of the queue. A confirmation with any other id
    // is refused and leaves the queue as it is.
    if (attributes->pendingChanges.empty() || attributes->pendingChanges.front().id != changeId)
        return GameMsgRefuse(__func__, changeId, "This isn't the next pending change");
    // A copy, because erasing the front element would invalidate a reference to it.
    const AttributeChange change = attributes->pendingChanges.front();
    attributes->pendingChanges.erase(attributes->pendingChanges.begin());
    // The change is now counted twice: the server has already sent the new values, and SetEntry and
    // CharCliAttribSetFreePoints have applied the pending change on top of them. So undo it once.
    UndoChange(*attributes, change);
    AttributeEntry& entry = attributes->entries[change.attribute];
    UpdateCosts(agent, entry);
    NotifyAttribute(*attributes, entry);
}

void CharCliAttribSetFreePoints(u32 agent, u32 points) {
    if (AgentAttributes* attributes = FindOrLogError(__func__, agent)) {
        attributes->freePoints = s32(points);
        // The changes are taken by reference, since ApplyPointChange may reduce them, and
        // UndoChange must later see the reduced value.
        for (AttributeChange& change : attributes->pendingChanges)
            ApplyPointChange(*attributes, change);
        NotifyWindows(UI_MSG_ATTRIBUTE_FREE_POINTS, AgentValueMsg{agent, points});
    }
}

void CharCliAttribSetTotalPoints(u32 agent, u32 points) {
    if (AgentAttributes* attributes = FindOrLogError(__func__, agent)) {
        attributes->totalPoints = points;
        NotifyWindows(UI_MSG_ATTRIBUTE_TOTAL_POINTS, AgentValueMsg{agent, points});
    }
}

static void UndoPendingChanges(AgentAttributes& attributes) {
    // Empties the queue before the first UndoChange, which makes ids reusable and notifies
    // windows.
    const std::vector<AttributeChange> pendingChanges = std::exchange(attributes.pendingChanges, {});
    for (const AttributeChange& change : pendingChanges)
        UndoChange(attributes, change);
}

// `columns` has the ids of all attributes, then all ranks, and then all effective ranks.
void CharCliAttribSetAll(u32 agent, std::span<const u32> columns) {
    AgentAttributes* attributes = FindOrLogError(__func__, agent);
    if (!attributes)
        return;
    UndoPendingChanges(*attributes);                // they have also changed the free points, which are kept
    attributes->entries.clear();
    // Kept to tell the windows at the end which attributes have disappeared. The list is rebuilt
    // from nothing.
    const std::vector<u32> previouslyListed = std::exchange(attributes->listed, {});
    // With 6 values, count is 2: the ids are at 0 and 1, the ranks at 2 and 3, the effective ranks
    // at 4 and 5. Values left over by the division are ignored.
    const size_t count = columns.size() / 3;
    for (size_t i = 0; i < count; ++i) {
        const u32 attribute = columns[i], rank = columns[count + i], effectiveRank = columns[2 * count + i];
        if (!CheckAttribute(__func__, attribute, rank))
            continue;
        AddListed(*attributes, attribute);
        // The queue is empty by now, so SetEntry stores the server's ranks unchanged.
        NotifyAttribute(*attributes, SetEntry(*attributes, attribute, s32(rank), s32(effectiveRank)));
    }
    UpdateListedAttributes(agent);
    for (u32 attribute : previouslyListed)
        if (!std::ranges::binary_search(attributes->listed, attribute))
            NotifyWindows(UI_MSG_ATTRIBUTE_REMOVED, AgentValueMsg{agent, attribute});
}

void CharCliAttribSet(u32 agent, u32 attribute, u32 rank, u32 effectiveRank) {
    AgentAttributes* attributes = FindOrLogError(__func__, agent);
    if (!attributes || !CheckAttribute(__func__, attribute, rank))
        return;
    AddListed(*attributes, attribute);
    NotifyAttribute(*attributes, SetEntry(*attributes, attribute, s32(rank), s32(effectiveRank)));
    // If the rank of another profession's attribute has fallen to 0, this takes it out of the list
    // again.
    UpdateListedAttributes(agent);
}

void CharCliProfessionSet(u32 agent, u32 primary, u32 secondary, u32 isPvp) {
    if (primary >= PROFESSION_COUNT || secondary >= PROFESSION_COUNT)
        return GameMsgRefuse(__func__, agent, "Unknown profession");
    // Creates the record if the agent has none. An existing one keeps its secondaryBits, which
    // arrive separately.
    Professions& professions = CharCliContext::Get().professions[agent];
    professions.primary = primary;
    professions.secondary = secondary;
    professions.isPvp = isPvp;
    NotifyWindows(UI_MSG_AGENT_PROFESSION_RECORD, ProfessionMsg{agent, primary, secondary});
    // Must follow the assignments above, because it reads the stored professions. It does nothing
    // for an agent without attributes.
    UpdateListedAttributes(agent);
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

bool CharCliAttribHasAgent(u32 agent) { return FindAttributes(agent); }

// Begin with cursor 0. It is an index into the sorted list, so changes to the list during the
// enumeration can skip or repeat attributes. At the end it returns null and leaves the cursor as
// it is.
const AttributeEntry* CharCliAttribNextListed(u32 agent, u32& cursor) {
    AgentAttributes& attributes = GetAttributes(agent);
    return cursor < attributes.listed.size() ? &attributes.entries[attributes.listed[cursor++]] : nullptr;
}

const AttributeEntry& CharCliAttribGetEntry(u32 agent, u32 attribute) {
    ASSERT(attribute < ATTRIBUTE_COUNT);
    AgentAttributes& attributes = GetAttributes(agent);
    const auto found = attributes.entries.find(attribute);
    // An entry created here has rank 0 plus any pending changes, and isn't added to the list.
    return found == attributes.entries.end() ? SetEntry(attributes, attribute, 0, 0) : found->second;
}

u32 CharCliAttribGetFreePoints(u32 agent) { return u32(GetAttributes(agent).freePoints); }
u32 CharCliAttribGetTotalPoints(u32 agent) { return GetAttributes(agent).totalPoints; }

bool CharCliAttribRaise(u32 agent, u32 attribute) {
    CharCliAttribGetEntry(agent, attribute);                // creates the entry if necessary
    AgentAttributes& attributes = GetAttributes(agent);
    AttributeEntry& entry = attributes.entries[attribute];
    // CHAR_NO_COST is ruled out before the cost is converted to a signed number for the comparison
    // with the free points.
    if (entry.cost == 0 || entry.cost == CHAR_NO_COST || s32(entry.cost) > attributes.freePoints)
        return false;
    // The cost is passed by value, as AddPendingChange replaces entry.cost with that of the next
    // rank.
    const u32 changeId = AddPendingChange(attributes, entry, 1, -s32(entry.cost));
    CharMsgSend15(agent, changeId, attribute);
    return true;
}

bool CharCliAttribLower(u32 agent, u32 attribute) {
    CharCliAttribGetEntry(agent, attribute);                // creates the entry if necessary
    AgentAttributes& attributes = GetAttributes(agent);
    AttributeEntry& entry = attributes.entries[attribute];
    if (entry.rank == 0)
        return false;
    // Gives back the cost of the current rank, as it was before the change.
    const u32 changeId = AddPendingChange(attributes, entry, -1, s32(entry.refund));
    CharMsgSend14(agent, changeId, attribute);
    return true;
}

// Adds no pending changes and leaves the stored ranks alone. They change when the server sends new
// values.
void CharCliAttribApplyAll(u32 agent, std::span<const u32> attributes, std::span<const u32> ranks) {
    CharMsgSend16(agent, attributes, ranks);
}

u32 CharCliGetPrimaryProfession(u32 agent) { return GetProfessions(agent).primary; }
u32 CharCliGetSecondaryProfession(u32 agent) { return GetProfessions(agent).secondary; }
u32 CharCliGetProfessionBits(u32 agent) { return GetProfessions(agent).secondaryBits; }
