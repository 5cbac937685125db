#include "Game/Client/ChCliMap.h"

#include "Base/rtl/File.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/ClientPoint.h"

namespace {

// Takes the length of the next run of cells from the front of `data`. Lengths of 255 or more take several bytes.
size_t TakeRunLength(std::span<const u8>& data) {
    constexpr u8 continued = 255;
    size_t length = 0;
    u8 value = continued;
    while (value == continued && !data.empty()) {
        value = data.front();
        data = data.subspan(1);
        length += value;
    }
    return length;
}

void MarkExplored(TArray<u32>& cellMap, size_t firstCell, size_t count) {
    for (size_t cell = firstCell; cell < firstCell + count; ++cell)
        cellMap[cell / 32] |= 1u << cell % 32;
}

// Marks the explored cells of a band. `bandData` contains the lengths of runs of cells, see below.
void DecodeBand(TArray<u32>& cellMap, size_t firstCell, size_t cellCount, std::span<const u8> bandData) {
    size_t cell = 0;                                // in this band
    bool isExplored = false;
    while (!bandData.empty()) {
        const size_t runLength = std::min(TakeRunLength(bandData), cellCount - cell);
        if (isExplored)
            MarkExplored(cellMap, firstCell + cell, runLength);
        cell += runLength;
        isExplored = !isExplored;
    }
}

// Replaces the map of explored cells when a new one is complete. It is compressed in bands of 16 rows:
//   u16 size of the following data
//   u8  lengths of runs of cells, which are unexplored and explored in turn; after 255, the next byte is added
void DecodeCellMap(CharCliContext& context) {
    constexpr u32 rowsPerBand = 16, sizeBytes = 2;
    context.cellMapSize = std::exchange(context.newCellMapSize, {});
    const auto [width, height] = context.cellMapSize;
    context.cellMap.Clear();
    context.cellMap.SetCountZeroed(size_t(width) * height / 32);

    const std::vector<u8> bytes = std::exchange(context.newCellMapData, {});
    std::span<const u8> remaining = bytes;
    const size_t cellsPerBand = size_t(width) * rowsPerBand;
    for (u32 band = 0; band < height / rowsPerBand && remaining.size() >= sizeBytes; ++band) {
        const size_t announcedSize = remaining[0] + remaining[1] * 256u;
        remaining = remaining.subspan(sizeBytes);
        const size_t bandSize = std::min(announcedSize, remaining.size());
        DecodeBand(context.cellMap, band * cellsPerBand, cellsPerBand, remaining.first(bandSize));
        remaining = remaining.subspan(bandSize);
    }
    NotifyWindows(UI_MSG_EXPLORED_CHANGED);
}

MarkerEntry* FindMarker(u32 number) {
    auto& markers = CharCliContext::Get().markers;
    const auto found = markers.find(number);
    return found == markers.end() ? nullptr : &found->second;
}

MapMarker GetMapMarker(const MarkerEntry& entry) {
    MapMarker marker = entry.marker;
    marker.text = entry.text.c_str();
    return marker;
}

void SetBits(TBitArray& set, std::span<const u32> bits) { set.SetBytes(bits.data(), bits.size_bytes()); }

// Returns 2 if the mission is completed, plus 1 for its bonus. `missionSet` is the index of the set for missions, and
// the next set is for bonuses.
u32 GetCompletion(u32 missionSet, u32 map) {
    const auto& sets = CharCliContext::Get().mapSets;
    return 2 * sets[missionSet].Get(map) + sets[missionSet + 1].Get(map);
}

}  // namespace

void CharCliCellMapBegin(u32 width, u32 height, u32 size) {
    constexpr u64 maxCells = 67'108'864;
    constexpr u32 maxBytes = 2 * (maxCells / 8);            // twice the uncompressed size
    if (width % 32 || u64(width) * height > maxCells || size > maxBytes)
        return GameMsgRefuse(__func__, width, "Invalid map size");
    CharCliContext& context = CharCliContext::Get();
    context.newCellMapSize = {width, height};
    context.newCellMapData.assign(size, 0);
    context.newCellMapReceived = 0;
    if (size == 0)
        DecodeCellMap(context);
}

void CharCliCellMapSlice(std::span<const u32> data) {
    CharCliContext& context = CharCliContext::Get();
    const size_t remaining = context.newCellMapData.size() - context.newCellMapReceived;
    if (remaining == 0)
        return GameMsgRefuse(__func__, u32(data.size()), "More data than announced");
    const size_t size = std::min(data.size_bytes(), remaining);
    std::memcpy(&context.newCellMapData[context.newCellMapReceived], data.data(), size);
    context.newCellMapReceived += u32(size);
    if (size == remaining) {
        context.newCellMapReceived = 0;
        DecodeCellMap(context);
    }
}

// Marks the cell and its neighbours as explored.
void CharCliCellMapMark(u32 x, u32 y) {
    CharCliContext& context = CharCliContext::Get();
    const auto [width, height] = context.cellMapSize;
    if (width == 0)
        return;                                     // the map is still loading
    if (x >= width || y >= height)
        return GameMsgRefuse(__func__, x, "The cell is outside the map");
    const u32 firstRow = y ? y - 1 : 0, endRow = std::min(y + 2, height);
    const u32 firstColumn = x ? x - 1 : 0, endColumn = std::min(x + 2, width);
    for (u32 row = firstRow; row < endRow; ++row)
        MarkExplored(context.cellMap, size_t(row) * width + firstColumn, endColumn - firstColumn);
    NotifyWindows(UI_MSG_EXPLORED_CHANGED);
}

// Receives all sets of maps, see ChCliMap.h.
void CharCliOnMsg149(std::span<const u32> set1, std::span<const u32> set2, std::span<const u32> set3,
                     std::span<const u32> set4, std::span<const u32> set5) {
    u32 set = 0;
    for (std::span<const u32> bits : {set1, set2, set3, set4, set5})
        SetBits(CharCliContext::Get().mapSets[set++], bits);
    NotifyWindows(UI_MSG_MAP_SETS_CHANGED);
}

// Receives how far a mission is completed.
void CharCliOnMsg150(u32 map, u32 flags) {
    constexpr u32 mission = 0x1, bonus = 0x2, hardMode = 0x4;
    TBitArray* sets = &CharCliContext::Get().mapSets[flags & hardMode ? 2 : 0];
    sets[0].Set(map, flags & mission);
    sets[1].Set(map, flags & bonus);
    NotifyWindows(UI_MSG_MAP_SETS_CHANGED);
}

// Called when a map becomes available to the character.
void CharCliOnMsg154(u32 map, u32 isNews) {
    CharCliContext::Get().mapSets[4].Set(map);
    NotifyWindows(UI_MSG_MAP_UNLOCKED, MapUnlockedMsg{map, isNews != 0});
}

// Receives the maps on which the character has defeated all enemies.
void CharCliOnMsg251(std::span<const u32> bits) { SetBits(CharCliContext::Get().vanquishedMaps, bits); }

// Called when the character has defeated all enemies on a map.
void CharCliOnMsg252(u32 map, u32 experience, u32 skillPoints) {
    CharCliContext::Get().vanquishedMaps.Set(map);
    const Reward reward{REWARD_NO_RANK, experience, 0, skillPoints};
    NotifyWindows(UI_MSG_VANQUISH_COMPLETE, CompletionMsg{.rewards = {&reward, 1}});
}

// Receives how many enemies on this map remain, and how many are defeated.
void CharCliOnMsg253(u32 remaining, u32 defeated) {
    CharCliContext::Get().enemyCounts = {remaining, defeated};
    NotifyWindows(UI_MSG_PROGRESS, EnemyCountsMsg{remaining, defeated});
}

// Sets a marker on the map.
void CharCliOnMsg141(u32 number, MapPoint point, u32 tint, u32 flags, u32 iconFile, const char16_t* text) {
    if (number == 0 || number >= CHAR_MAX_NUMBER)
        return GameMsgRefuse(__func__, number, "Invalid marker number");
    if (!ClientIsValidPoint(point))
        return GameMsgRefuse(__func__, number, "The point can't be on a map");
    CharCliContext::Get().markers[number] = {{number, point, tint, flags, FileIsId(iconFile) ? iconFile : 0}, text};
    NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
}

// Removes a marker from the map.
void CharCliOnMsg143(u32 number) {
    if (CharCliContext::Get().markers.erase(number))
        NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
}

// Changes a marker's colour.
void CharCliOnMsg144(u32 number, u32 tint) {
    if (MarkerEntry* entry = FindMarker(number)) {
        entry->marker.tint = tint;
        NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
    }
}

// Changes a marker's icon.
void CharCliOnMsg145(u32 number, u32 iconFile) {
    if (MarkerEntry* entry = FindMarker(number)) {
        entry->marker.iconFile = FileIsId(iconFile) ? iconFile : 0;
        NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
    }
}

// Receives the position of the flag of the whole party.
void CharCliOnMsg103(MapPoint flag) {
    CharCliContext& context = CharCliContext::Get();
    const MapPoint oldFlag = CharCliGetMapPosition();
    context.partyFlag = ClientValidPointOrNone(flag);
    context.pendingPartyFlag.OnAnswer();
    if (CharCliGetMapPosition() != oldFlag)
        NotifyWindows(UI_MSG_PARTY_FLAG_SET, CharCliGetMapPosition());
}

// Receives an agent that can be hired here.
void CharCliOnMsg113(u32 agent) {
    std::vector<u32>& watched = CharCliContext::Get().watchedAgents;
    const auto position = std::ranges::lower_bound(watched, agent);
    if (position != watched.end() && *position == agent)
        return;
    watched.insert(position, agent);
    NotifyWindows(UI_MSG_AGENT_WATCHED, agent);
}

// Receives a value of an agent.
void CharCliOnMsg148(u32 agent, u32 value) {
    CharCliContext::Get().agentValues[agent] = value;
    NotifyWindows(UI_MSG_AGENT_VALUE, AgentValueMsg{agent, value});
}

// Receives a line of a short message to the player, such as a summary of what has just happened.
void CharCliOnMsg186(const char16_t* text, u32 flags) {
    constexpr size_t maxLines = 1'000;
    std::vector<BlurbEntry>& blurb = CharCliContext::Get().blurb;
    if (flags & BLURB_FIRST)
        blurb.clear();
    if (blurb.size() >= maxLines)
        return GameMsgRefuse(__func__, flags, "Too many lines");
    blurb.push_back({text, flags});
    NotifyWindows(UI_MSG_BLURB_LINE, BlurbMsg{text, flags});
}

// Removes the short message.
void CharCliOnMsg187() {
    CharCliContext::Get().blurb.clear();
    NotifyWindows(UI_MSG_BLURB_CLEARED);
}

// Adds an objective.
void CharCliOnMsg188(u32 objective, u32 flags, const char16_t* text) {
    auto& objectives = CharCliContext::Get().objectives;
    if (objectives.Find(objective))
        return;
    objectives.Insert({objective, text, flags});
    NotifyWindows(UI_MSG_OBJECTIVE_ADDED, ObjectiveMsg{objective, text, flags});
}

// Called when an objective was completed.
void CharCliOnMsg189(u32 objective) {
    if (ObjectiveEntry* entry = CharCliContext::Get().objectives.Find(objective)) {
        entry->flags |= OBJECTIVE_DONE;
        NotifyWindows(UI_MSG_OBJECTIVE_DONE, objective);
    }
}

// Called when the text of an objective has changed.
void CharCliOnMsg190(u32 objective, const char16_t* text) {
    if (ObjectiveEntry* entry = CharCliContext::Get().objectives.Find(objective)) {
        entry->text = text;
        NotifyWindows(UI_MSG_OBJECTIVE_TEXT, objective);
    }
}

// Receives whether the party's mode can be changed.
void CharCliOnMsg112(u32 value) {
    CharCliContext::Get().serverValues[0] = value;
    NotifyWindows(UI_MSG_PARTY_MODES, value);
}
// Receives a value that the client only stores. Its meaning is unknown.
void CharCliOnMsg124(u32 value) { CharCliContext::Get().serverValues[1] = value; }
// Receives another value that the client only stores. Its meaning is unknown, too.
void CharCliOnMsg125(u32 value) { CharCliContext::Get().serverValues[2] = value; }

void CharCliDialogOpen(const char16_t* text, u32 value0, u32 value1, u32 value2, u32 value3, u32 value4, u32 value5) {
    CharCliContext& context = CharCliContext::Get();
    if (context.dialog)
        return GameMsgRefuse(__func__, value0, "The record is open already");
    context.dialogText = text;
    context.dialog = {context.dialogText.c_str(), {value0, value1, value2, value3, value4, value5}};
    NotifyWindows(UI_MSG_ACCOUNT_RECORD_OPENED, *context.dialog);
}

void CharCliDialogSetText(const char16_t* text) {
    CharCliContext& context = CharCliContext::Get();
    if (!context.dialog)
        return GameMsgRefuse(__func__, 0, "The record isn't open");
    context.dialogText = text;
    context.dialog->text = context.dialogText.c_str();
    NotifyWindows(UI_MSG_ACCOUNT_RECORD_NAME, *context.dialog);
}

void CharCliDialogSetValues(u32 value0, u32 value1, u32 value2, u32 value3, u32 value4, u32 value5) {
    CharCliContext& context = CharCliContext::Get();
    if (!context.dialog)
        return GameMsgRefuse(__func__, value0, "The record isn't open");
    context.dialog = {context.dialog->text, {value0, value1, value2, value3, value4, value5}};
    NotifyWindows(UI_MSG_ACCOUNT_RECORD_VALUES, *context.dialog);
}

CellMapSize CharCliGetCellMapSize() { return CharCliContext::Get().cellMapSize; }
const TArray<u32>& CharCliGetCellMap() { return CharCliContext::Get().cellMap; }

const TBitArray& CharCliGetIdSet(u32 set) {
    ASSERT(set >= 1 && set <= 5);
    return CharCliContext::Get().mapSets[set - 1];
}
const TBitArray& CharCliGetFlagSet() { return CharCliContext::Get().vanquishedMaps; }
u32 CharCliGetIdStateA(u32 map) { return GetCompletion(0, map); }
u32 CharCliGetIdStateB(u32 map) { return GetCompletion(2, map); }

bool CharCliNextMarker(u32& cursor, MapMarker& marker) {
    const auto& markers = CharCliContext::Get().markers;
    const auto next = markers.lower_bound(cursor);
    if (next == markers.end())
        return false;
    marker = GetMapMarker(next->second);
    cursor = next->first + 1;
    return true;
}

bool CharCliGetMarker(u32 number, MapMarker& marker) {
    const MarkerEntry* entry = FindMarker(number);
    marker = entry ? GetMapMarker(*entry) : MapMarker();
    return entry;
}

MapPoint CharCliGetMapPosition() {
    const CharCliContext& context = CharCliContext::Get();
    return context.pendingPartyFlag.ValueOr(context.partyFlag);
}

u32 CharCliNextTitledEntry(u32& cursor) {
    const ObjectiveEntry* entry = CharCliContext::Get().objectives.Next(cursor);
    return entry ? entry->id : OBJECTIVE_NONE;
}

Objective CharCliGetTitledEntry(u32 objective) {
    const ObjectiveEntry* entry = CharCliContext::Get().objectives.Find(objective);
    ASSERT(entry);
    return {entry->text.c_str(), entry->flags};
}

bool CharCliNextNamedValue(u32& cursor, BlurbLine& line) {
    const std::vector<BlurbEntry>& blurb = CharCliContext::Get().blurb;
    line = {};
    if (cursor >= blurb.size())
        return false;
    const BlurbEntry& entry = blurb[cursor++];
    line = {entry.text.c_str(), entry.flags};
    return true;
}

u32 CharCliNextWatchedAgent(u32& cursor) {
    const std::vector<u32>& watched = CharCliContext::Get().watchedAgents;
    return cursor < watched.size() ? watched[cursor++] : 0;
}

u32 CharCliGetKeyedValue(u32 agent) {
    const auto& values = CharCliContext::Get().agentValues;
    const auto found = values.find(agent);
    return found == values.end() ? 0 : found->second;
}

const AccountRecord* CharCliGetOpenDialog() {
    const auto& dialog = CharCliContext::Get().dialog;
    return dialog ? &*dialog : nullptr;
}

u32 CharCliGetServerWord1() { return CharCliContext::Get().serverValues[0]; }
u32 CharCliGetServerWord2() { return CharCliContext::Get().serverValues[1]; }
EnemyCounts CharCliGetPairValue() { return CharCliContext::Get().enemyCounts; }
