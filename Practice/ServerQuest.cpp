#include "Practice/ServerQuest.h"
#include "Engine/Text/TextFormat.h"
#include "Game/Const/ConstItem.h"
#include "Game/Const/ConstWorld.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/CharMsg.h"
#include "Practice/ArtItems.h"
#include "Practice/ArtMaps.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerLink.h"
#include "Ui/Game/Map/GmMapMarks.h"

#include <cstring>

namespace {

constexpr u32 MAP = SERVER_MEADOW, OPEN_MAPS[] = {MAP, 797, 798, SERVER_TOWN};
constexpr u32 QUEST = 1;
constexpr Vec2 GOAL = {-200, -2100}, WELL = {0, 180};
enum Text : u32 { CATEGORY = 98'810, NAME, PLACE, DESCRIPTION, TASKS, WELL_NAME, TASKS_DONE };

constexpr u32 NOTEBOOK_KIND = 25, NOTEBOOK_WRITTEN = 4, NOTEBOOK_NAME = 9690;
constexpr u32 NOTEBOOK_TEXTS = 98'840;            // each page's title and body, then the missing ones' title

std::u16string Coded(u32 text) {
    return {char16_t(WORD_BIT_MORE | (WORD_VALUE_BASE + text / WORD_VALUE_RANGE)),
            char16_t(WORD_VALUE_BASE + text % WORD_VALUE_RANGE)};
}

// The practice ground's surroundings, in bands of 16 rows: runs of cells that are unknown and explored in turn.
void SendExplored(ServerLink& link) {
    constexpr u32 band = 16, goesOn = 255, reach = 9;
    const MapRecord& map = ConstMissionGet(MAP);
    const WorldGrid tiles = ConstWorldGet(map.world).tiles;
    const u32 width = tiles.columns * MAP_TILE / MAP_CELL, height = tiles.rows * MAP_TILE / MAP_CELL;
    const Vec2 home = Vec2{f32(map.iconX), f32(map.iconY)} * (1.f / MAP_CELL);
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
    link.Send(139, width, height, bytes.size());
    for (size_t at = 0; at < bytes.size(); at += 256) {
        u32 words[64] = {};
        const size_t size = std::min(sizeof words, bytes.size() - at);
        std::memcpy(words, &bytes[at], size);
        link.Send(138, (size + 3) / 4, words);
    }
}

// The quest is done at the road's end, and leaves the log a little later.
void WatchRoad(ServerLink& link) {
    constexpr u32 everyMs = 500, shownMs = 8000;
    constexpr f32 near = 250;
    if (!link.visit.hasQuest)
        return;
    if (Vec2Length(ServerGetPlayerPlace(link.visit) - GOAL) > near)
        return link.Later(everyMs, [&link] { WatchRoad(link); });
    link.Send(84, QUEST, Coded(TASKS_DONE).c_str());
    link.Later(shownMs, [&link] { link.Send(74, QUEST); });
}

}  // namespace

void ServerQuestEnter(ServerLink& link) {
    SendExplored(link);
    for (u32 map : OPEN_MAPS)
        link.Send(154, map, 0);
    link.Send(141, 1, WELL.x, WELL.y, 0, 0, MARKER_ALWAYS | MARKER_ON_COMPASS, ART_MARKER_WELL,
              Coded(WELL_NAME).c_str());
    link.Send(73, QUEST, GOAL.x, GOAL.y, 0, MAP, 0, Coded(CATEGORY).c_str(), Coded(NAME).c_str(),
              Coded(PLACE).c_str(), MAP);
    link.visit.hasQuest = true;
    if (!link.visit.IsOutpost())
        WatchRoad(link);
}

bool ServerQuestAnswer(ServerLink& link, const u32* record) {
    switch (record[0]) {
    case CharMsgSend18.MsgCode:
        link.visit.hasQuest = false;
        link.Send(82, QUEST);
        return true;
    case CharMsgSend19.MsgCode: link.Send(76, QUEST, Coded(DESCRIPTION).c_str(), Coded(TASKS).c_str()); return true;
    case CharMsgSend22.MsgCode: link.Send(83, QUEST, GOAL.x, GOAL.y, 0, MAP); return true;
    default: return false;
    }
}

ServerItem ServerGetNotebook() {
    return {.name = NOTEBOOK_NAME, .info = {ITEM_MODEL_BOOK, ITEM_TYPE_BOOK, 0, 0, 0, ITEM_BOUND | ITEM_USABLE},
            .modifier = ItemClient::MODIFIER_BOOK_KIND << 20 | NOTEBOOK_KIND << 8,
            .pages = (1 << NOTEBOOK_WRITTEN) - 1};
}

void ServerOpenNotebook(ServerLink& link, u32 item) {
    for (u32 page = 0; page < ConstItemGetBook(NOTEBOOK_KIND).pages.size(); ++page) {
        const u32 title = NOTEBOOK_TEXTS + 2 * std::min(page, NOTEBOOK_WRITTEN);
        link.Send(315, NOTEBOOK_KIND, page, Coded(title).c_str(), u"",
                  page < NOTEBOOK_WRITTEN ? Coded(title + 1).c_str() : u"", u"");
    }
    link.Send(314, item, 0);
}
