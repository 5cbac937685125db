#include "Practice/ServerQuest.h"
#include "Game/Client/CharProperty.h"
#include "Game/Const/ConstItem.h"
#include "Game/Const/ConstWorld.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/CharMsg.h"
#include "Practice/ArtItems.h"
#include "Practice/ArtMaps.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"
#include "Ui/Game/Map/GmMapMarks.h"

#include <cstring>

namespace {

constexpr u32 MAP = SERVER_MEADOW;
constexpr u32 OPEN_MAPS[] = {SERVER_LANDING, MAP, 797, 798, SERVER_TOWN, 802, 803, 804, 805, 806, 807};
constexpr Vec2 WELL = {0, 180};
enum Text : u32 { CATEGORY = 100'810, ROAD_NAME, WELL_NAME = 100'816, WISP_NAME };

// The carter's is in the log from the beginning and is done at the road's end. The other one begins and ends with the
// warden.
struct Quest {
    u32  id;
    Vec2 goal;
    u32  name;                                          // its text, followed by these
    enum : u32 { PLACE = 1, DESCRIPTION, TASKS, TASKS_DONE };
    u32  experience, gold;
};
constexpr Quest QUESTS[] = {{1, {-200, -2100}, ROAD_NAME, 250, 100}, {2, {150, 520}, WISP_NAME, 500, 200}};
constexpr const Quest &ROAD = QUESTS[0], &WISP = QUESTS[1];

// What the warden says, and the answers to it
enum Talk : u32 {
    GREETING = 100'902, OFFER = 100'822, REMINDER, THANKS, ASK, ACCEPT, REFUSE, TAKE_REWARD, LEAVE,
};
constexpr u32 ENDS_TALK = 128;                          // an answer that the client doesn't send

constexpr u32 NOTEBOOK_KIND = 25, NOTEBOOK_WRITTEN = 4, NOTEBOOK_NAME = 100'980;
constexpr u32 NOTEBOOK_TEXTS = 100'840;            // each page's title and body, then the missing ones' title
constexpr u32 ALBUM_KIND = 0, ALBUM_NAME = 100'977, ALBUM_TEXTS = 100'850;

// The practice ground's surroundings, in bands of 16 rows: runs of cells that are unknown and explored in turn.
void SendExplored(ServerLink& link) {
    constexpr u32 band = 16, goesOn = 255;
    const bool isOverSea = link.visit.map == SERVER_LANDING;
    const f32 reach = isOverSea ? 7 : 9;                // as far as there are pictures
    const MapRecord& map = ConstMissionGet(isOverSea ? SERVER_LANDING : MAP);
    const WorldGrid tiles = ConstWorldGet(map.world).tiles;
    const u32 width = tiles.columns * MAP_TILE / MAP_CELL, height = tiles.rows * MAP_TILE / MAP_CELL;
    const Vec2 home = Vec2{f32(map.first.left), f32(map.first.top)} * (1.f / MAP_CELL) + Vec2{1, 1};
    std::vector<u8> bytes;
    for (u32 top = 0; top < height; top += band) {
        std::vector<u8> runs;
        bool isExplored = false;
        for (u32 cell = 0, begin = 0; cell < band * width; ++cell) {
            if (isExplored == (Vec2Length(Vec2{f32(cell % width), f32(top + cell / width)} - home) < reach) &&
                !(isExplored && cell + 1 == band * width))
                continue;
            runs.insert(runs.end(), (cell - begin) / goesOn, goesOn);
            runs.push_back(u8((cell - begin) % goesOn));
            begin = cell, isExplored = !isExplored;
        }
        bytes.insert(bytes.end(), {u8(runs.size()), u8(runs.size() >> 8)});
        bytes.insert(bytes.end(), runs.begin(), runs.end());
    }
    link.Send(MSG_EXPLORED_SIZE, width, height, bytes.size());
    for (size_t at = 0; at < bytes.size(); at += 256) {
        u32 words[64] = {};
        const size_t size = std::min(sizeof words, bytes.size() - at);
        std::memcpy(words, &bytes[at], size);
        link.Send(MSG_EXPLORED_CELLS, (size + 3) / 4, words);
    }
}

// The maps whose goals are reached, the first and the second one, in both modes; and those that one may travel to.
void SendMaps(ServerLink& link) {
    constexpr u32 goals = 2;
    u32 sets[5][MAP_COUNT / 32 + 1] = {};
    for (u32 i = 0; i < 4; ++i)
        sets[i][SERVER_CAMP / 32] = (link.world.Build().missionObjectives[i / goals] >> i % goals & 1) << SERVER_CAMP % 32;
    for (u32 map : OPEN_MAPS)
        sets[4][map / 32] |= 1u << map % 32;
    std::vector<MsgArg> words = {149};
    for (const auto& set : sets)
        words.insert(words.end(), {std::size(set), MsgToArg(set)});
    link.SendArgs(words);
}

ServerQuestStates& Errands(ServerLink& link) { return link.world.questStates[link.world.player.name]; }
bool Is(ServerLink& link, const Quest& quest, ServerQuestState state) {
    const auto found = Errands(link).find(quest.id);
    return found != Errands(link).end() && found->second == state;
}
const Quest* Find(u32 id) {
    const auto found = std::ranges::find(QUESTS, id, &Quest::id);
    return found != std::end(QUESTS) ? found : nullptr;
}

// The warden has a sign over her head while she has a quest to give, or its reward.
void TellSign(ServerLink& link) {
    constexpr u32 sign = 0;
    const bool isShown = !Errands(link).contains(WISP.id) || Is(link, WISP, ServerQuestState::Done);
    link.Send(MSG_PROPERTY, isShown ? PROPERTY_SHOW_MARKER : PROPERTY_HIDE_MARKER, SERVER_WARDEN, sign);
}
void Note(ServerLink& link, const Quest& quest, ServerQuestState state) {
    Errands(link)[quest.id] = state;
    TellSign(link);
}

void SendQuest(ServerLink& link, const Quest& quest) {
    link.Send(MSG_QUEST, quest.id, quest.goal.x, quest.goal.y, 0, MAP, 0, ServerCoded(CATEGORY).c_str(),
              ServerCoded(quest.name).c_str(), ServerCoded(quest.name + Quest::PLACE).c_str(), MAP);
}
void SendDetails(ServerLink& link, const Quest& quest) {
    const u32 tasks = Is(link, quest, ServerQuestState::Done) ? Quest::TASKS_DONE : Quest::TASKS;
    link.Send(MSG_QUEST_TEXTS, quest.id, ServerCoded(quest.name + Quest::DESCRIPTION).c_str(),
              ServerCoded(quest.name + tasks).c_str());
}
void Finish(ServerLink& link, const Quest& quest) {
    Note(link, quest, ServerQuestState::Done);
    link.Send(MSG_QUEST_OBJECTIVE, quest.id, ServerCoded(quest.name + Quest::TASKS_DONE).c_str());
}
void Reward(ServerLink& link, const Quest& quest) {
    constexpr u32 skillPoints = 0;
    Note(link, quest, ServerQuestState::Rewarded);
    link.Send(MSG_QUEST_REWARDS, quest.experience, skillPoints, quest.gold);
    link.Send(MSG_QUEST_COMPLETE, quest.id);
    ServerGainExperience(link, quest.experience);
    ServerGainGold(link, quest.gold);
}

void WatchRoad(ServerLink& link) {
    constexpr u32 everyMs = 250;
    constexpr f32 near = 250;
    if (!Is(link, ROAD, ServerQuestState::Taken))
        return;
    if (Vec2Length(ServerGetPlayerPosition(link.visit) - ROAD.goal) > near)
        return link.Schedule(everyMs, [&link] { WatchRoad(link); });
    Finish(link, ROAD);
    Reward(link, ROAD);                                 // at once: whoever runs on would be past it
}

// The warden

struct Answer { u32 icon, text, answer; };
enum Icon : u32 { QUEST = 1, REWARD = 2, YES = 16, NO = 15 };
void Say(ServerLink& link, const std::u16string& text, std::initializer_list<Answer> answers) {
    link.Send(MSG_SPEECH, text.c_str());
    link.Send(MSG_SPEAKER, SERVER_WARDEN);
    for (const Answer& answer : answers)
        link.Send(MSG_DIALOG_ANSWER, answer.icon, ServerCoded(answer.text).c_str(), answer.answer, ~0u);
}
void EndTalk(ServerLink& link) { link.Send(MSG_SPEAKER, SERVER_WARDEN); }           // without a text
void Greet(ServerLink& link) {
    if (Is(link, WISP, ServerQuestState::Done))
        Say(link, ServerCoded(THANKS), {{REWARD, TAKE_REWARD, TAKE_REWARD}});
    else if (Is(link, WISP, ServerQuestState::Taken))
        Say(link, ServerCoded(REMINDER), {{NO, LEAVE, ENDS_TALK}});
    else if (Is(link, WISP, ServerQuestState::Rewarded))
        Say(link, ServerCoded(GREETING), {{NO, LEAVE, ENDS_TALK}});
    else
        Say(link, ServerCoded(GREETING), {{QUEST, ASK, ASK}, {NO, LEAVE, ENDS_TALK}});
}
bool Answered(ServerLink& link, u32 answer) {
    const bool canTake = !Errands(link).contains(WISP.id);
    if (answer == ASK && canTake) {
        Say(link, ServerCoded(OFFER), {{YES, ACCEPT, ACCEPT}, {NO, REFUSE, ENDS_TALK}});
    } else if (answer == ACCEPT && canTake) {
        Note(link, WISP, ServerQuestState::Taken);
        SendQuest(link, WISP);
        EndTalk(link);
    } else if (answer == TAKE_REWARD && Is(link, WISP, ServerQuestState::Done)) {
        Reward(link, WISP);
        EndTalk(link);
    } else {
        return false;
    }
    return true;
}

}  // namespace

void ServerQuestOnMapEntered(ServerLink& link) {
    SendExplored(link);
    SendMaps(link);
    link.Send(MSG_MARKER, 1, WELL.x, WELL.y, 0, 0, MARKER_ALWAYS | MARKER_ON_COMPASS, ART_MARKER_WELL,
              ServerCoded(WELL_NAME).c_str());
    Errands(link).try_emplace(ROAD.id, ServerQuestState::Taken);
    for (const Quest& quest : QUESTS) {
        if (Errands(link).contains(quest.id) && !Is(link, quest, ServerQuestState::Rewarded))
            SendQuest(link, quest);
    }
    TellSign(link);
    if (!link.visit.IsOutpost())
        WatchRoad(link);
}

void ServerQuestOnFoeKilled(ServerLink& link) {
    if (Is(link, WISP, ServerQuestState::Taken))
        Finish(link, WISP);
}

bool ServerQuestHandleMessage(ServerLink& link, const u32* record) {
    const Quest* quest = Find(record[1]);
    switch (record[0]) {
    case REQUEST_ABANDON_QUEST:
        if (quest && Errands(link).erase(quest->id)) {
            link.Send(MSG_QUEST_REMOVED, quest->id);
            TellSign(link);
        }
        return true;
    case REQUEST_QUEST_TEXTS:
        if (quest)
            SendDetails(link, *quest);
        return true;
    case REQUEST_SET_CURRENT_QUEST:
        if (quest)
            link.Send(MSG_QUEST_CURRENT, quest->id, quest->goal.x, quest->goal.y, 0, MAP);
        return true;
    case REQUEST_TALK:
        if (record[1] == SERVER_WARDEN)
            ServerApproach(link, SERVER_WARDEN, [&link] { Greet(link); });
        return record[1] == SERVER_WARDEN;
    case REQUEST_ANSWER: return Answered(link, record[1]);
    default: return false;
    }
}

ServerItem ServerGetNotebook() {
    return {.name = NOTEBOOK_NAME, .info = {ITEM_MODEL_BOOK, ITEM_TYPE_BOOK, 0, 0, 0, ITEM_BOUND | ITEM_USABLE},
            .modifier = ItemClient::MODIFIER_BOOK_KIND << 20 | NOTEBOOK_KIND << 8,
            .pages = (1 << NOTEBOOK_WRITTEN) - 1};
}

ServerItem ServerGetAlbum() {
    return {.name = ALBUM_NAME, .info = {ITEM_MODEL_ALBUM, ITEM_TYPE_BOOK, 0, 0, 25, ITEM_BOUND | ITEM_USABLE},
            .modifier = ItemClient::MODIFIER_BOOK_KIND << 20 | ALBUM_KIND << 8};
}

void ServerOpenBook(ServerLink& link, u32 id, const ServerItem& book) {
    const u32 kind = book.modifier >> 8 & 0xFF;
    for (u32 page = 0; page < ConstItemGetBook(kind).pages.size(); ++page) {
        const bool isAlbum = kind == ALBUM_KIND, isWritten = isAlbum || page < NOTEBOOK_WRITTEN;
        const u32 title = (isAlbum ? ALBUM_TEXTS : NOTEBOOK_TEXTS) + 2 * (isWritten ? page : NOTEBOOK_WRITTEN);
        link.Send(MSG_BOOK_PAGE, kind, page, ServerCoded(title).c_str(), u"",
                  isWritten ? ServerCoded(title + 1).c_str() : u"", u"");
    }
    link.Send(MSG_BOOK_OPENED, id, 0);
}
