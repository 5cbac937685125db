#include "Game/Client/ChCliQuest.h"

#include "Base/rtl/Time.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/ClientPoint.h"
#include "Net/Conn/CharMsg.h"

namespace {

Quest* Find(u32 id) { return CharCliContext::Get().quests.Find(id); }
u32& Current() { return CharCliContext::Get().currentQuest; }

// One that the player's windows or the server name must be there: the program's mistake, or the server's.
Quest& MustFind(u32 id) {
    Quest* quest = Find(id);
    ASSERT(quest);
    return *quest;
}
Quest* Reported(const char* operation, u32 id) {
    Quest* quest = Find(id);
    if (!quest)
        GameMsgRefuse(operation, id, "Not in the log");
    return quest;
}

void Tell(u32 event, const Quest& quest) {
    NotifyWindows(event, QuestMsg{quest.id, quest.point, quest.map, quest.flags});
}

Quest& FindOrAdd(u32 id, u32 flags) {
    Quest* quest = Find(id);
    return quest ? *quest : CharCliContext::Get().quests.Insert({.id = id, .flags = flags});
}

// The player's choice. An answer to his last one may still be on its way.
void Choose(u32 id) {
    if (Quest* last = Find(Current()))
        last->leftMs = TimeGetMs();
    if (Quest* quest = Find(id))
        quest->leftMs.reset();
    Current() = id;
}

}  // namespace

void CharCliQuestAdd(u32 id, MapPoint point, u32 map, u32 flags, const char16_t* category, const char16_t* name,
                     const char16_t* place, u32 value) {
    Quest& quest = FindOrAdd(id, flags);
    quest.category = category;
    quest.name = name;
    quest.place = place;
    quest.point = ClientValidPointOrNone(point);
    quest.map = map;
    quest.value = value;
    Current() = id;
    NotifyWindows(UI_MSG_QUEST_ADDED, QuestMsg{id, quest.point, map, flags});
}

void CharCliQuestAddUnplaced(u32 id, u32 flags, const char16_t* category, const char16_t* name, const char16_t* place,
                             u32 value) {
    if (flags & QUEST_HAS_DETAILS)
        return GameMsgRefuse(__func__, id, "Details that never came");
    Quest& quest = FindOrAdd(id, flags);
    quest.flags = flags;
    quest.category = category;
    quest.name = name;
    quest.place = place;
    quest.value = value;
    quest.point = {};
    quest.map = QUEST_NO_MAP;
    Tell(UI_MSG_QUEST_ADDED, quest);
}

void CharCliQuestRemove(u32 id) {
    CharCliContext::Get().quests.Remove(id);
    if (Current() == id) {
        Current() = 0;
        for (Quest& other : CharCliContext::Get().quests)
            other.leftMs.reset();                   // the server may name any of them as the next
    }
    NotifyWindows(UI_MSG_QUEST_REMOVED, id);
}

void CharCliQuestComplete(u32 id) {
    if (id >= CHAR_MAX_NUMBER)
        return GameMsgRefuse(__func__, id, "No quest has this number");
    CharCliContext::Get().questFlags.Set(id);
    CharCliQuestRemove(id);
}

void CharCliQuestSetFlags(std::span<const u32> words) {
    CharCliContext::Get().questFlags.SetBytes(words.data(), words.size_bytes());
}

void CharCliQuestSetDetails(u32 id, const char16_t* description, const char16_t* objective) {
    if (Quest* quest = Reported(__func__, id)) {
        quest->flags |= QUEST_HAS_DETAILS;
        quest->description = description;
        quest->objective = objective;
        Tell(UI_MSG_QUEST_DETAILS, *quest);
    }
}

void CharCliQuestSetObjective(u32 id, const char16_t* objective) {
    Quest* quest = Reported(__func__, id);
    if (quest && quest->flags & QUEST_HAS_DETAILS) {
        quest->objective = objective;
        Tell(UI_MSG_QUEST_DETAILS, *quest);
    }
}

void CharCliQuestSetMarker(u32 id, MapPoint point, u32 map) {
    if (Quest* quest = Reported(__func__, id)) {
        quest->flags |= QUEST_HAS_MARKER;
        quest->point = ClientValidPointOrNone(point);
        quest->map = map;
        Tell(UI_MSG_QUEST_MARKER_MOVED, *quest);
    }
}

void CharCliQuestMove(u32 id, MapPoint point, u32 map) {
    if (Quest* quest = Reported(__func__, id)) {
        quest->point = ClientValidPointOrNone(point);
        quest->map = map;
        if (id == Current())
            Tell(UI_MSG_QUEST_ACTIVE, *quest);
    }
}

void CharCliQuestSetCurrent(u32 id, MapPoint point, u32 map) {
    if (Quest* quest = Reported(__func__, id)) {
        quest->point = ClientValidPointOrNone(point);
        quest->map = map;
        if (quest->leftMs && TimeGetMs() - *quest->leftMs < u32(1000 * ANSWER_TIMEOUT_SECONDS))
            return;
        Current() = id;
        Tell(UI_MSG_QUEST_UPDATED, *quest);
    }
}

u32 CharCliNextQuestId(u32& cursor) {
    const Quest* quest = CharCliContext::Get().quests.Next(cursor);
    return quest ? quest->id : QUEST_NONE;
}

QuestInfo CharCliGetQuestInfo(u32 id) {
    const Quest& quest = MustFind(id);
    return {quest.category.c_str(), quest.name.c_str(), quest.flags};
}

bool CharCliGetQuestDetails(u32 id, QuestDetails& out) {
    const Quest& quest = MustFind(id);
    if (!(quest.flags & QUEST_HAS_DETAILS))
        return false;
    out = {quest.description.c_str(), quest.objective.c_str(), quest.place.c_str(), quest.value};
    return true;
}

const TBitArray& CharCliGetQuestFlags() { return CharCliContext::Get().questFlags; }

CurrentQuest CharCliGetCurrentQuest() {
    const Quest* quest = Find(Current());
    return quest ? CurrentQuest{quest->id, quest->point, quest->map} : CurrentQuest();
}

void CharCliSetCurrentQuest(u32 id) {
    const Quest& quest = MustFind(id);
    Choose(id);
    if (quest.point.IsSet())
        Tell(UI_MSG_QUEST_ACTIVE, quest);
    CharMsgSend22(id, !quest.point.IsSet());
}

void CharCliClearCurrentQuest() {
    Choose(QUEST_NONE);
    NotifyWindows(UI_MSG_QUEST_CLEARED);
    CharMsgSend20();
}

void CharCliSendQuestLogAction(u32 id) {
    MustFind(id);
    CharMsgSend18(id);
}

void CharCliSendQuestChallengeAction(u32 id) {
    MustFind(id);
    CharMsgSend19(id);
}
