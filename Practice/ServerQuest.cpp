#include "Practice/ServerQuest.h"
#include "Game/Client/CharProperty.h"
#include "Game/Const/ConstItem.h"
#include "Game/Const/ConstWorld.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ArtItems.h"
#include "Practice/ArtMaps.h"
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
    u32  name;                                          // number of a string; adding these gives the other strings
    enum : u32 { PLACE = 1, DESCRIPTION, OBJECTIVES, OBJECTIVES_DONE };
    u32  experience, gold;
};
constexpr Quest QUESTS[] = {{1, {-200, -2100}, ROAD_NAME, 250, 100}, {2, {150, 520}, WISP_NAME, 500, 200}};
constexpr const Quest &ROAD = QUESTS[0], &WISP = QUESTS[1];

// The strings of the talk with the warden. The code of an answer is the number of its string.
enum Talk : u32 {
    GREETING = 100'902, OFFER = 100'822, REMINDER, THANKS, ASK_ABOUT_WISP, ACCEPT, REFUSE, TAKE_REWARD, LEAVE,
};
constexpr u32 ENDS_TALK = 128;                          // the client ends the talk without sending this answer

constexpr u32 NOTEBOOK_TYPE = 25, NOTEBOOK_WRITTEN_PAGES = 4, NOTEBOOK_NAME = 100'980;
constexpr u32 NOTEBOOK_TEXTS = 100'840;            // title and body of each written page, then the empty pages' title
constexpr u32 ALBUM_TYPE = 0, ALBUM_NAME = 100'977, ALBUM_TEXTS = 100'850;

// Adds the length of a run of cells. After a byte of 255, the length continues in the next byte.
void AddRun(std::vector<u8>& runs, u32 length) {
    constexpr u32 maxByte = 255;
    runs.insert(runs.end(), length / maxByte, maxByte);
    runs.push_back(u8(length % maxByte));
}

// Returns the lengths of runs of cells, alternating between unexplored and explored ones. Unexplored cells at the end
// need no run.
std::vector<u8> EncodeExplored(const std::vector<bool>& cells) {
    std::vector<u8> runs;
    const u32 lastCell = u32(cells.size()) - 1;
    u32 runStart = 0;
    bool isRunExplored = false;
    for (u32 cell = 0; cell <= lastCell; ++cell) {
        if (cells[cell] == isRunExplored)
            continue;
        AddRun(runs, cell - runStart);
        runStart = cell;
        isRunExplored = !isRunExplored;
    }
    // The last run ends one cell early. That does no harm, because the last cell is at the map's edge.
    if (isRunExplored && runStart < lastCell)
        AddRun(runs, lastCell - runStart);
    return runs;
}

// The explored area is encoded in bands of this many rows.
constexpr u32 BAND_ROWS = 16;

// Returns the length of the encoded band, followed by its runs. All cells within `radius` of `center` are explored. All
// measures are in cells.
std::vector<u8> EncodeBand(u32 top, u32 width, Vec2 center, f32 radius) {
    std::vector<bool> cells;
    for (u32 row = top; row < top + BAND_ROWS; ++row)
        for (u32 column = 0; column < width; ++column) {
            const Vec2 cell = {f32(column), f32(row)};
            cells.push_back(Vec2Length(cell - center) < radius);
        }
    const std::vector<u8> runs = EncodeExplored(cells);
    std::vector<u8> band = {u8(runs.size()), u8(runs.size() >> 8)};
    band.insert(band.end(), runs.begin(), runs.end());
    return band;
}

// Sends the encoded bands in as many messages as necessary.
void SendExploredCells(ServerLink& link, std::span<const u8> bytes) {
    u32 words[64];                                      // the most that fits into a message
    while (!bytes.empty()) {
        const size_t size = std::min(sizeof words, bytes.size());
        const size_t wordCount = (size + 3) / 4;        // the last word may be incomplete
        std::ranges::fill(words, 0);
        std::memcpy(words, bytes.data(), size);
        link.Send(MSG_EXPLORED_CELLS, wordCount, words);
        bytes = bytes.subspan(size);
    }
}

// Sends the explored area around the point where players arrive.
void SendExplored(ServerLink& link) {
    const bool isOverSea = link.visit.map == SERVER_LANDING;
    const f32 radius = isOverSea ? 7 : 9;               // as far as the map has images
    const MapRecord& map = ConstMissionGet(isOverSea ? SERVER_LANDING : MAP);
    const WorldGrid tiles = ConstWorldGet(map.world).tiles;
    const u32 width = tiles.columns * MAP_TILE / MAP_CELL, height = tiles.rows * MAP_TILE / MAP_CELL;
    // Players arrive about one cell from the corner of the map's area on the continent.
    const Vec2 corner = Vec2{f32(map.first.left), f32(map.first.top)} * (1.f / MAP_CELL);
    const Vec2 arrival = corner + Vec2{1, 1};
    std::vector<u8> bytes;
    for (u32 top = 0; top < height; top += BAND_ROWS) {
        const std::vector<u8> band = EncodeBand(top, width, arrival, radius);
        bytes.insert(bytes.end(), band.begin(), band.end());
    }
    link.Send(MSG_EXPLORED_SIZE, width, height, bytes.size());
    SendExploredCells(link, bytes);
}

using MapSet = std::array<u32, MAP_COUNT / 32 + 1>;     // one bit for each map
void AddMap(MapSet& set, u32 map) { set[map / 32] |= 1u << map % 32; }

// Sends sets of maps: those whose main and bonus objectives are completed, in normal and in hard mode, and those that
// the player may travel to. Only one map has objectives.
void SendMaps(ServerLink& link) {
    constexpr u32 mainObjective = 0x1, bonusObjective = 0x2;
    MapSet mainDone[2] = {}, bonusDone[2] = {}, reachable = {};
    for (const bool isHardMode : {false, true}) {
        const u32 completed = link.world.Build().missionObjectives[isHardMode];
        if (completed & mainObjective)
            AddMap(mainDone[isHardMode], SERVER_CAMP);
        if (completed & bonusObjective)
            AddMap(bonusDone[isHardMode], SERVER_CAMP);
    }
    for (u32 map : MAPS_TO_TRAVEL_TO)
        AddMap(reachable, map);
    std::vector<MsgArg> args = {MSG_MAP_SETS};
    for (const MapSet* set : {&mainDone[0], &bonusDone[0], &mainDone[1], &bonusDone[1], &reachable})
        args.insert(args.end(), {set->size(), MsgToArg(set->data())});
    link.SendArgs(args);
}

ServerQuestStates& GetQuestStates(ServerLink& link) { return link.world.questStates[link.world.player.name]; }
bool HasState(ServerLink& link, const Quest& quest, ServerQuestState state) {
    const auto found = GetQuestStates(link).find(quest.id);
    return found != GetQuestStates(link).end() && found->second == state;
}
// Returns true if the player has accepted the quest, but not received its reward yet.
bool HasQuest(ServerLink& link, const Quest& quest) {
    return GetQuestStates(link).contains(quest.id) && !HasState(link, quest, ServerQuestState::Rewarded);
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

// Returns true if the player is on the map to which the quests lead. Other maps have a road that ends at the same
// position.
bool IsOnQuestMap(const ServerLink& link) { return link.visit.map == MAP; }
// Returns where the compass shows the quest. It has no position on other maps: none of their exits leads to MAP.
MapPoint GetMarkerPosition(const ServerLink& link, const Quest& quest) {
    return IsOnQuestMap(link) ? MapPoint{quest.markerPosition.x, quest.markerPosition.y} : MapPoint();
}

void SendQuest(ServerLink& link, const Quest& quest) {
    const MapPoint marker = GetMarkerPosition(link, quest);
    link.Send(MSG_QUEST, quest.id, marker.x, marker.y, 0, MAP, 0, ServerEncoded(CATEGORY).c_str(),
              ServerEncoded(quest.name).c_str(), ServerEncoded(quest.name + Quest::PLACE).c_str(), MAP);
}
void SendDetails(ServerLink& link, const Quest& quest) {
    const u32 objectives = HasState(link, quest, ServerQuestState::Done) ? Quest::OBJECTIVES_DONE : Quest::OBJECTIVES;
    link.Send(MSG_QUEST_TEXTS, quest.id, ServerEncoded(quest.name + Quest::DESCRIPTION).c_str(),
              ServerEncoded(quest.name + objectives).c_str());
}
void CompleteObjectives(ServerLink& link, const Quest& quest) {
    SetState(link, quest, ServerQuestState::Done);
    link.Send(MSG_QUEST_OBJECTIVE, quest.id, ServerEncoded(quest.name + Quest::OBJECTIVES_DONE).c_str());
}
void SetCurrentQuest(ServerLink& link, const Quest& quest) {
    const MapPoint marker = GetMarkerPosition(link, quest);
    link.Send(MSG_CURRENT_QUEST, quest.id, marker.x, marker.y, 0, MAP);
}

// Gives the reward. Then the compass shows the way to the other quest's goal, if the player has that quest.
void GiveReward(ServerLink& link, const Quest& quest) {
    constexpr u32 skillPoints = 0;
    SetState(link, quest, ServerQuestState::Rewarded);
    link.Send(MSG_QUEST_REWARDS, quest.experience, skillPoints, quest.gold);
    link.Send(MSG_QUEST_COMPLETE, quest.id);
    ServerGainExperience(link, quest.experience);
    ServerGainGold(link, quest.gold);
    for (const Quest& other : QUESTS) {
        if (HasQuest(link, other))
            SetCurrentQuest(link, other);
    }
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

struct Answer { u32 icon, text, code; };                // most answers have the number of their string as code
enum Icon : u32 { QUEST = 1, REWARD = 2, YES = 16, NO = 15 };
void Say(ServerLink& link, const std::u16string& text, std::initializer_list<Answer> answers) {
    link.Send(MSG_SPEECH, text.c_str());
    link.Send(MSG_SPEAKER, SERVER_WARDEN);
    for (const Answer& answer : answers)
        link.Send(MSG_DIALOG_ANSWER, answer.icon, ServerEncoded(answer.text).c_str(), answer.code, ~0u);
}
// The client ends the talk when it receives a speaker without a speech.
void EndTalk(ServerLink& link) { link.Send(MSG_SPEAKER, SERVER_WARDEN); }
// Starts the talk with the warden. What she says depends on the state of her quest.
void Greet(ServerLink& link) {
    if (HasState(link, WISP, ServerQuestState::Done))
        Say(link, ServerEncoded(THANKS), {{REWARD, TAKE_REWARD, TAKE_REWARD}});
    else if (HasState(link, WISP, ServerQuestState::Taken))
        Say(link, ServerEncoded(REMINDER), {{NO, LEAVE, ENDS_TALK}});
    else if (HasState(link, WISP, ServerQuestState::Rewarded))
        Say(link, ServerEncoded(GREETING), {{NO, LEAVE, ENDS_TALK}});
    else
        Say(link, ServerEncoded(GREETING), {{QUEST, ASK_ABOUT_WISP, ASK_ABOUT_WISP}, {NO, LEAVE, ENDS_TALK}});
}
// Returns false if the answer isn't for the warden.
bool OnAnswer(ServerLink& link, u32 answer) {
    const bool canAccept = !GetQuestStates(link).contains(WISP.id);
    if (answer == ASK_ABOUT_WISP && canAccept) {
        Say(link, ServerEncoded(OFFER),
            {{.icon = YES, .text = ACCEPT, .code = ACCEPT}, {.icon = NO, .text = REFUSE, .code = ENDS_TALK}});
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

// Sends everything about maps and quests. Every character has the carter's quest, ROAD, from the start.
void ServerQuestOnMapEntered(ServerLink& link) {
    constexpr u32 markerId = 1, plane = 0, tint = 0;
    SendExplored(link);
    SendMaps(link);
    link.Send(MSG_MARKER, markerId, WELL.x, WELL.y, plane, tint, MARKER_ALWAYS | MARKER_ON_COMPASS, ART_MARKER_WELL,
              ServerEncoded(WELL_NAME).c_str());
    GetQuestStates(link).try_emplace(ROAD.id, ServerQuestState::Taken);
    for (const Quest& quest : QUESTS) {
        if (HasQuest(link, quest))
            SendQuest(link, quest);
    }
    UpdateWardenMarker(link);
    if (IsOnQuestMap(link))
        CheckRoadEnd(link);
}

// All foes are wisps. Those in missions count, too, because the warden also offers her quest there.
void ServerQuestOnFoeKilled(ServerLink& link) {
    if (HasState(link, WISP, ServerQuestState::Taken))
        CompleteObjectives(link, WISP);
}

// Handles requests about quests and the talk with the warden. Returns false if the message is for another module.
bool ServerQuestHandleMessage(ServerLink& link, const u32* record) {
    const Quest* quest = FindQuest(record[1]);          // only used for requests that begin with a quest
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
            SetCurrentQuest(link, *quest);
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

// Sends the pages of the book and opens it. The strings of a book alternate between the title and the body of a page.
// The empty pages of the notebook share one title, which follows the strings of the written pages.
void ServerOpenBook(ServerLink& link, u32 id, const ServerItem& book) {
    const u32 type = ItemClient::ModifierWord(book.modifier).firstValue;
    const bool isAlbum = type == ALBUM_TYPE;
    const u32 firstText = isAlbum ? ALBUM_TEXTS : NOTEBOOK_TEXTS;
    const u32 pageCount = u32(ConstItemGetBook(type).pages.size());
    const u32 writtenPages = isAlbum ? pageCount : NOTEBOOK_WRITTEN_PAGES;
    for (u32 page = 0; page < pageCount; ++page) {
        const u32 title = firstText + 2 * std::min(page, writtenPages);
        std::u16string body;
        if (page < writtenPages)
            body = ServerEncoded(title + 1);
        link.Send(MSG_BOOK_PAGE, type, page, ServerEncoded(title).c_str(), u"", body.c_str(), u"");
    }
    link.Send(MSG_BOOK_OPENED, id, 0);
}
