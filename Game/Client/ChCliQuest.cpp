/*
 * Keeps the quest log, the current quest and the set of completed quests in CharCliContext. Server
 * messages change this state and then notify the windows, which read it back through the queries.
 * When the player selects or clears a quest, the change applies here at once and the request to
 * the server follows, so a late answer can contradict it; SelectQuest and CharCliQuestSetCurrent
 * settle that together. Details arrive separately from the names, and QUEST_HAS_DETAILS tells
 * whether they are present.
 */
#include "Game/Client/ChCliQuest.h"

#include "Base/rtl/Time.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/ClientPoint.h"
#include "Net/Conn/CharMsg.h"

namespace {

Quest* FindQuest(u32 id) { return CharCliContext::Get().quests.Find(id); }
u32& CurrentQuestId() { return CharCliContext::Get().currentQuest; }

// Windows may only pass quests that exist. The server may send others, which are logged and ignored.
Quest& GetQuest(u32 id) {
    Quest* quest = FindQuest(id);
    ASSERT(quest);
    return *quest;
}
Quest* FindOrLogError(const char* operation, u32 id) {
    Quest* quest = FindQuest(id);
    if (!quest)
        GameMsgRefuse(operation, id, "The quest isn't in the log");
    return quest;
}

void NotifyQuest(FrameEvent<QuestMsg> event, const Quest& quest) {
    NotifyWindows(event, QuestMsg{quest.id, quest.point, quest.map, quest.flags});
}

Quest& FindOrAddQuest(u32 id, u32 flags) {
    Quest* quest = FindQuest(id);
    // The flags only apply to a new entry. A quest that is already in the log keeps its own,
    // unless the caller overwrites them.
    return quest ? *quest : CharCliContext::Get().quests.Insert({.id = id, .flags = flags});
}

// Selects a quest for the player. The server's answer to the previous selection may still arrive: `deselectedMs` lets
// CharCliQuestSetCurrent ignore it.
void SelectQuest(u32 id) {
    // The time is set before the new quest's is cleared. If the player selects the current quest
    // again, both are the same entry, which then ends without a time, and the server's answer is
    // accepted.
    if (Quest* previous = FindQuest(CurrentQuestId()))
        previous->deselectedMs = TimeGetMs();
    if (Quest* quest = FindQuest(id))
        quest->deselectedMs.reset();
    CurrentQuestId() = id;
}

}  // namespace

void CharCliQuestAdd(u32 id, MapPoint point, u32 map, u32 flags, const char16_t* category, const char16_t* name,
                     const char16_t* giver, u32 giverMap) {
    Quest& quest = FindOrAddQuest(id, flags);
    quest.category = category;
    quest.name = name;
    quest.giver = giver;
    quest.point = ClientValidPointOrNone(point);
    quest.map = map;
    quest.giverMap = giverMap;
    // A new quest becomes the current one directly. No time is recorded for the previous quest,
    // because the player didn't deselect it.
    CurrentQuestId() = id;
    NotifyWindows(UI_MSG_QUEST_ADDED, QuestMsg{id, quest.point, map, flags});
}

void CharCliQuestAddUnplaced(u32 id, u32 flags, const char16_t* category, const char16_t* name, const char16_t* giver,
                             u32 giverMap) {
    if (flags & QUEST_HAS_DETAILS)
        return GameMsgRefuse(__func__, id, "A new quest can't have details yet");
    Quest& quest = FindOrAddQuest(id, flags);
    // Overwrites the flags of an existing entry too. As they can't contain QUEST_HAS_DETAILS, its
    // old details count as absent until they are sent again.
    quest.flags = flags;
    quest.category = category;
    quest.name = name;
    quest.giver = giver;
    quest.giverMap = giverMap;
    quest.point = {};
    quest.map = QUEST_NO_MAP;
    NotifyQuest(UI_MSG_QUEST_ADDED, quest);
}

void CharCliQuestRemove(u32 id) {
    CharCliContext::Get().quests.Remove(id);
    if (CurrentQuestId() == id) {
        CurrentQuestId() = 0;
        for (Quest& quest : CharCliContext::Get().quests)
            quest.deselectedMs.reset();             // the server may now select any of them
    }
    NotifyWindows(UI_MSG_QUEST_REMOVED, id);
}

void CharCliQuestComplete(u32 id) {
    // The number is used as an index into the set of completed quests, so it has to be within
    // range.
    if (id >= CHAR_MAX_NUMBER)
        return GameMsgRefuse(__func__, id, "Invalid quest number");
    // Set before the removal, so that a window that handles UI_MSG_QUEST_REMOVED already finds the
    // quest completed.
    CharCliContext::Get().completedQuests.Set(id);
    CharCliQuestRemove(id);
}

void CharCliQuestSetFlags(std::span<const u32> bits) {
    // The size is in bytes: three words are passed as 12.
    CharCliContext::Get().completedQuests.SetBytes(bits.data(), bits.size_bytes());
}

void CharCliQuestSetDetails(u32 id, const char16_t* description, const char16_t* objective) {
    if (Quest* quest = FindOrLogError(__func__, id)) {
        quest->flags |= QUEST_HAS_DETAILS;
        quest->description = description;
        quest->objective = objective;
        NotifyQuest(UI_MSG_QUEST_DETAILS, *quest);
    }
}

void CharCliQuestSetObjective(u32 id, const char16_t* objective) {
    Quest* quest = FindOrLogError(__func__, id);
    // Without details the new objective is dropped silently. Nothing is lost, because
    // CharCliQuestSetDetails brings an objective of its own.
    if (quest && quest->flags & QUEST_HAS_DETAILS) {
        quest->objective = objective;
        NotifyQuest(UI_MSG_QUEST_DETAILS, *quest);
    }
}

void CharCliQuestSetMarker(u32 id, MapPoint point, u32 map) {
    if (Quest* quest = FindOrLogError(__func__, id)) {
        quest->flags |= QUEST_HAS_MARKER;
        quest->point = ClientValidPointOrNone(point);
        quest->map = map;
        NotifyQuest(UI_MSG_QUEST_MARKER_MOVED, *quest);
    }
}

void CharCliQuestMove(u32 id, MapPoint point, u32 map) {
    if (Quest* quest = FindOrLogError(__func__, id)) {
        quest->point = ClientValidPointOrNone(point);
        quest->map = map;
        // The new place is stored for any quest, but only that of the current one is announced.
        if (id == CurrentQuestId())
            NotifyQuest(UI_MSG_QUEST_ACTIVE, *quest);
    }
}

void CharCliQuestSetCurrent(u32 id, MapPoint point, u32 map) {
    if (Quest* quest = FindOrLogError(__func__, id)) {
        quest->point = ClientValidPointOrNone(point);
        quest->map = map;
        // After the player switches from quest 5 to 8, a late message that selects 5 updates its
        // place but leaves 8 current. Once the timeout has passed, the server's choice counts
        // again.
        if (quest->deselectedMs && TimeGetMs() - *quest->deselectedMs < u32(1000 * ANSWER_TIMEOUT_SECONDS))
            return;
        CurrentQuestId() = id;
        NotifyQuest(UI_MSG_QUEST_UPDATED, *quest);
    }
}

u32 CharCliNextQuestId(u32& cursor) {
    const Quest* quest = CharCliContext::Get().quests.Next(cursor);
    return quest ? quest->id : QUEST_NONE;
}

QuestInfo CharCliGetQuestInfo(u32 id) {
    const Quest& quest = GetQuest(id);
    return {quest.category.c_str(), quest.name.c_str(), quest.flags};
}

bool CharCliGetQuestDetails(u32 id, QuestDetails& details) {
    const Quest& quest = GetQuest(id);
    // `details` stays unchanged if this returns false.
    if (!(quest.flags & QUEST_HAS_DETAILS))
        return false;
    details = {quest.description.c_str(), quest.objective.c_str(), quest.giver.c_str(), quest.giverMap};
    return true;
}

const TBitArray& CharCliGetQuestFlags() { return CharCliContext::Get().completedQuests; }

CurrentQuest CharCliGetCurrentQuest() {
    const Quest* quest = FindQuest(CurrentQuestId());
    // The stored number may have no quest: removal leaves 0, and clearing leaves QUEST_NONE. The
    // default result reports 0 for a number that isn't found.
    return quest ? CurrentQuest{quest->id, quest->point, quest->map} : CurrentQuest();
}

void CharCliSetCurrentQuest(u32 id) {
    const Quest& quest = GetQuest(id);
    SelectQuest(id);
    // If the place is known, the windows can show it without waiting. Otherwise the request below
    // says that it is missing, and a later message from the server can supply it.
    if (quest.point.IsSet())
        NotifyQuest(UI_MSG_QUEST_ACTIVE, quest);
    CharMsgSend22(id, !quest.point.IsSet());
}

void CharCliClearCurrentQuest() {
    // Comes before the notification, so that windows that react to it no longer find the old quest
    // as the current one.
    SelectQuest(QUEST_NONE);
    NotifyWindows(UI_MSG_QUEST_CLEARED);
    CharMsgSend20();
}

void CharCliSendQuestLogAction(u32 id) {
    // Called only for its assertion that the quest is in the log. The entry stays there until the
    // server's message removes it.
    GetQuest(id);
    CharMsgSend18(id);
}

void CharCliSendQuestChallengeAction(u32 id) {
    // Also only a check. The answer arrives through CharCliQuestSetDetails, which notifies the
    // windows.
    GetQuest(id);
    CharMsgSend19(id);
}
