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
constexpr u32 MAPS_TO_TRAVEL_TO[] = {SERVER_LANDING, MAP, 797, 798, SERVER_TOWN, 802, 803, 804, 805, 806, 807};
constexpr Vec2 WELL = {0, 180};
enum Text : u32 { CATEGORY = 100'810, ROAD_NAME, WELL_NAME = 100'816, WISP_NAME };

// The player has the carter's quest from the start, and completes it at the road's end. The warden gives the other
// quest and its reward.
struct Quest {
    u32  id;
    Vec2 markerPosition;
    u32  name;                                          // number of a text; adding these gives the other texts
    enum : u32 { PLACE = 1, DESCRIPTION, OBJECTIVES, OBJECTIVES_DONE };
    u32  experience, gold;
};
constexpr Quest QUESTS[] = {{1, {-200, -2100}, ROAD_NAME, 250, 100}, {2, {150, 520}, WISP_NAME, 500, 200}};
constexpr const Quest &ROAD = QUESTS[0], &WISP = QUESTS[1];

// The texts of the talk with the warden. The code of an answer is the number of its text.
enum Talk : u32 {
    GREETING = 100'902, OFFER = 100'822, REMINDER, THANKS, ASK_ABOUT_WISP, ACCEPT, REFUSE, TAKE_REWARD, LEAVE,
};
constexpr u32 ENDS_TALK = 128;                          // the client ends the talk without sending this answer

constexpr u32 NOTEBOOK_TYPE = 25, NOTEBOOK_WRITTEN_PAGES = 4, NOTEBOOK_NAME = 100'980;
constexpr u32 NOTEBOOK_TEXTS = 100'840;            // title and body of each written page, then the empty pages' title
constexpr u32 ALBUM_TYPE = 0, ALBUM_NAME = 100'977, ALBUM_TEXTS = 100'850;

// Returns the lengths of runs of cells, alternating between unexplored and explored ones. Unexplored cells at the end
// need no run.
std::vector<u8> EncodeExplored(const std::vector<bool>& cells) {
    constexpr u32 maxRunByte = 255;                     // after this value, the run continues in the next byte
    std::vector<u8> runs;
    bool isExplored = false;
    for (u32 cell = 0, runStart = 0; cell < cells.size(); ++cell) {
        const bool isLastCell = cell + 1 == cells.size();
        const bool endsRun = cells[cell] != isExplored || (isExplored && isLastCell);
        if (!endsRun)
            continue;
        const u32 runLength = cell - runStart;
        runs.insert(runs.end(), runLength / maxRunByte, maxRunByte);
        runs.push_back(u8(runLength % maxRunByte));
        runStart = cell;
        isExplored = !isExplored;
    }
    return runs;
}

// Sends the explored area around the point where players arrive. The map is divided into bands of 16 rows, which are
// encoded one by one.
void SendExplored(ServerLink& link) {
    constexpr u32 bandRows = 16;
    const bool isOverSea = link.visit.map == SERVER_LANDING;
    const f32 radius = isOverSea ? 7 : 9;               // as far as the map has images
    const MapRecord& map = ConstMissionGet(isOverSea ? SERVER_LANDING : MAP);
    const WorldGrid tiles = ConstWorldGet(map.world).tiles;
    const u32 width = tiles.columns * MAP_TILE / MAP_CELL, height = tiles.rows * MAP_TILE / MAP_CELL;
    const Vec2 arrival = Vec2{f32(map.first.left), f32(map.first.top)} * (1.f / MAP_CELL) + Vec2{1, 1};
    std::vector<u8> bytes;
    for (u32 top = 0; top < height; top += bandRows) {
        std::vector<bool> cells;
        for (u32 cell = 0; cell < bandRows * width; ++cell)
            cells.push_back(Vec2Length(Vec2{f32(cell % width), f32(top + cell / width)} - arrival) < radius);
        const std::vector<u8> runs = EncodeExplored(cells);
        bytes.insert(bytes.end(), {u8(runs.size()), u8(runs.size() >> 8)});
        bytes.insert(bytes.end(), runs.begin(), runs.end());
    }
    link.Send(MSG_EXPLORED_SIZE, width, height, bytes.size());
    for (size_t offset = 0; offset < bytes.size(); offset += 256) {
        u32 words[64] = {};
        const size_t size = std::min(sizeof words, bytes.size() - offset);
        std::memcpy(words, &bytes[offset], size);
        link.Send(MSG_EXPLORED_CELLS, (size + 3) / 4, words);
    }
}

// Sends five sets of maps: those whose main and bonus objectives are completed, in normal and in hard mode, and those
// that the player may travel to.
void SendMaps(ServerLink& link) {
    constexpr u32 objectiveCount = 2;
    u32 sets[5][MAP_COUNT / 32 + 1] = {};
    for (u32 i = 0; i < 4; ++i) {
        const u32 completed = link.world.Build().missionObjectives[i / objectiveCount];
        sets[i][SERVER_CAMP / 32] = (completed >> i % objectiveCount & 1) << SERVER_CAMP % 32;
    }
    for (u32 map : MAPS_TO_TRAVEL_TO)
        sets[4][map / 32] |= 1u << map % 32;
    std::vector<MsgArg> args = {MSG_MAP_SETS};
    for (const auto& set : sets)
        args.insert(args.end(), {std::size(set), MsgToArg(set)});
    link.SendArgs(args);
}

ServerQuestStates& GetQuestStates(ServerLink& link) { return link.world.questStates[link.world.player.name]; }
bool HasState(ServerLink& link, const Quest& quest, ServerQuestState state) {
    const auto found = GetQuestStates(link).find(quest.id);
    return found != GetQuestStates(link).end() && found->second == state;
}
const Quest* FindQuest(u32 id) {
    const auto found = std::ranges::find(QUESTS, id, &Quest::id);
    return found != std::end(QUESTS) ? found : nullptr;
}

// Shows a marker above the warden while she has a quest or a reward for the player.
void UpdateWardenMarker(ServerLink& link) {
    constexpr u32 marker = 0;
    const bool isShown = !GetQuestStates(link).contains(WISP.id) || HasState(link, WISP, ServerQuestState::Done);
    link.Send(MSG_PROPERTY, isShown ? PROPERTY_SHOW_MARKER : PROPERTY_HIDE_MARKER, SERVER_WARDEN, marker);
}
void SetState(ServerLink& link, const Quest& quest, ServerQuestState state) {
    GetQuestStates(link)[quest.id] = state;
    UpdateWardenMarker(link);
}

void SendQuest(ServerLink& link, const Quest& quest) {
    const Vec2 marker = quest.markerPosition;
    link.Send(MSG_QUEST, quest.id, marker.x, marker.y, 0, MAP, 0, ServerCoded(CATEGORY).c_str(),
              ServerCoded(quest.name).c_str(), ServerCoded(quest.name + Quest::PLACE).c_str(), MAP);
}
void SendDetails(ServerLink& link, const Quest& quest) {
    const u32 objectives = HasState(link, quest, ServerQuestState::Done) ? Quest::OBJECTIVES_DONE : Quest::OBJECTIVES;
    link.Send(MSG_QUEST_TEXTS, quest.id, ServerCoded(quest.name + Quest::DESCRIPTION).c_str(),
              ServerCoded(quest.name + objectives).c_str());
}
void CompleteObjectives(ServerLink& link, const Quest& quest) {
    SetState(link, quest, ServerQuestState::Done);
    link.Send(MSG_QUEST_OBJECTIVE, quest.id, ServerCoded(quest.name + Quest::OBJECTIVES_DONE).c_str());
}
void GiveReward(ServerLink& link, const Quest& quest) {
    constexpr u32 skillPoints = 0;
    SetState(link, quest, ServerQuestState::Rewarded);
    link.Send(MSG_QUEST_REWARDS, quest.experience, skillPoints, quest.gold);
    link.Send(MSG_QUEST_COMPLETE, quest.id);
    ServerGainExperience(link, quest.experience);
    ServerGainGold(link, quest.gold);
}

// Completes the carter's quest when the player has reached the road's end.
void CheckRoadEnd(ServerLink& link) {
    constexpr u32 intervalMs = 250;
    constexpr f32 maxDistance = 250;
    if (!HasState(link, ROAD, ServerQuestState::Taken))
        return;
    if (Vec2Length(ServerGetPlayerPosition(link.visit) - ROAD.markerPosition) > maxDistance)
        return link.Schedule(intervalMs, [&link] { CheckRoadEnd(link); });
    CompleteObjectives(link, ROAD);
    GiveReward(link, ROAD);                             // without a talk, because the player may run on
}

// The warden

struct Answer { u32 icon, text, code; };
enum Icon : u32 { QUEST = 1, REWARD = 2, YES = 16, NO = 15 };
void Say(ServerLink& link, const std::u16string& text, std::initializer_list<Answer> answers) {
    link.Send(MSG_SPEECH, text.c_str());
    link.Send(MSG_SPEAKER, SERVER_WARDEN);
    for (const Answer& answer : answers)
        link.Send(MSG_DIALOG_ANSWER, answer.icon, ServerCoded(answer.text).c_str(), answer.code, ~0u);
}
// The client ends the talk when it receives a speaker without a speech.
void EndTalk(ServerLink& link) { link.Send(MSG_SPEAKER, SERVER_WARDEN); }
void Greet(ServerLink& link) {
    if (HasState(link, WISP, ServerQuestState::Done))
        Say(link, ServerCoded(THANKS), {{REWARD, TAKE_REWARD, TAKE_REWARD}});
    else if (HasState(link, WISP, ServerQuestState::Taken))
        Say(link, ServerCoded(REMINDER), {{NO, LEAVE, ENDS_TALK}});
    else if (HasState(link, WISP, ServerQuestState::Rewarded))
        Say(link, ServerCoded(GREETING), {{NO, LEAVE, ENDS_TALK}});
    else
        Say(link, ServerCoded(GREETING), {{QUEST, ASK_ABOUT_WISP, ASK_ABOUT_WISP}, {NO, LEAVE, ENDS_TALK}});
}
// Returns false if the answer isn't for the warden.
bool OnAnswer(ServerLink& link, u32 answer) {
    const bool canAccept = !GetQuestStates(link).contains(WISP.id);
    if (answer == ASK_ABOUT_WISP && canAccept) {
        Say(link, ServerCoded(OFFER), {{YES, ACCEPT, ACCEPT}, {NO, REFUSE, ENDS_TALK}});
    } else if (answer == ACCEPT && canAccept) {
        SetState(link, WISP, ServerQuestState::Taken);
        SendQuest(link, WISP);
        EndTalk(link);
    } else if (answer == TAKE_REWARD && HasState(link, WISP, ServerQuestState::Done)) {
        GiveReward(link, WISP);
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
    GetQuestStates(link).try_emplace(ROAD.id, ServerQuestState::Taken);
    for (const Quest& quest : QUESTS) {
        if (GetQuestStates(link).contains(quest.id) && !HasState(link, quest, ServerQuestState::Rewarded))
            SendQuest(link, quest);
    }
    UpdateWardenMarker(link);
    if (!link.visit.IsOutpost())
        CheckRoadEnd(link);
}

void ServerQuestOnFoeKilled(ServerLink& link) {
    if (HasState(link, WISP, ServerQuestState::Taken))
        CompleteObjectives(link, WISP);
}

bool ServerQuestHandleMessage(ServerLink& link, const u32* record) {
    const Quest* quest = FindQuest(record[1]);
    switch (record[0]) {
    case REQUEST_ABANDON_QUEST:
        if (quest && GetQuestStates(link).erase(quest->id)) {
            link.Send(MSG_QUEST_REMOVED, quest->id);
            UpdateWardenMarker(link);
        }
        return true;
    case REQUEST_QUEST_TEXTS:
        if (quest)
            SendDetails(link, *quest);
        return true;
    case REQUEST_SET_CURRENT_QUEST:
        if (quest)
            link.Send(MSG_QUEST_CURRENT, quest->id, quest->markerPosition.x, quest->markerPosition.y, 0, MAP);
        return true;
    case REQUEST_TALK:
        if (record[1] == SERVER_WARDEN)
            ServerApproach(link, SERVER_WARDEN, [&link] { Greet(link); });
        return record[1] == SERVER_WARDEN;
    case REQUEST_ANSWER: return OnAnswer(link, record[1]);
    default: return false;
    }
}

ServerItem ServerGetNotebook() {
    return {.name = NOTEBOOK_NAME, .info = {ITEM_MODEL_BOOK, ITEM_TYPE_BOOK, 0, 0, 0, ITEM_BOUND | ITEM_USABLE},
            .modifier = ItemClient::MODIFIER_BOOK_KIND << 20 | NOTEBOOK_TYPE << 8,
            .pages = (1 << NOTEBOOK_WRITTEN_PAGES) - 1};
}

ServerItem ServerGetAlbum() {
    return {.name = ALBUM_NAME, .info = {ITEM_MODEL_ALBUM, ITEM_TYPE_BOOK, 0, 0, 25, ITEM_BOUND | ITEM_USABLE},
            .modifier = ItemClient::MODIFIER_BOOK_KIND << 20 | ALBUM_TYPE << 8};
}

void ServerOpenBook(ServerLink& link, u32 id, const ServerItem& book) {
    const u32 type = book.modifier >> 8 & 0xFF;
    const bool isAlbum = type == ALBUM_TYPE;
    const u32 firstTitle = isAlbum ? ALBUM_TEXTS : NOTEBOOK_TEXTS;
    for (u32 page = 0; page < ConstItemGetBook(type).pages.size(); ++page) {
        const bool isWritten = isAlbum || page < NOTEBOOK_WRITTEN_PAGES;
        const u32 title = firstTitle + 2 * (isWritten ? page : NOTEBOOK_WRITTEN_PAGES);
        link.Send(MSG_BOOK_PAGE, type, page, ServerCoded(title).c_str(), u"",
                  isWritten ? ServerCoded(title + 1).c_str() : u"", u"");
    }
    link.Send(MSG_BOOK_OPENED, id, 0);
}
