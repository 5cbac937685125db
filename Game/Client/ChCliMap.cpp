#include "Game/Client/ChCliMap.h"

#include "Base/rtl/File.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/ClientPoint.h"

namespace {

// The map of explored cells comes in bands of 16 rows: u16 size, then as many bytes with the lengths of runs that are
// not explored and explored by turns. A byte of 255 means that the run's length goes on in the next one.
void DecodeCellMap(CharCliContext& context) {
    constexpr u32 rowsOfBand = 16, goesOn = 255;
    context.cellMapSize = std::exchange(context.cellMapNewSize, {});
    const auto [width, height] = context.cellMapSize;
    context.cellMap.Clear();
    context.cellMap.SetCountZeroed(size_t(width) * height / 32);

    const std::vector<u8> bytes = std::exchange(context.cellMapBytes, {});
    const size_t cellsOfBand = size_t(width) * rowsOfBand;
    size_t at = 0;
    for (u32 band = 0; band < height / rowsOfBand && at + 2 <= bytes.size(); ++band) {
        const size_t end = std::min(at + 2 + bytes[at] + bytes[at + 1] * 256u, bytes.size());
        size_t cell = 0;
        bool isExplored = false;
        for (at += 2; at < end; isExplored = !isExplored) {
            size_t run = 0;
            while (at < end && bytes[at] == goesOn)
                run += bytes[at++];
            if (at < end)
                run += bytes[at++];
            const size_t runEnd = std::min(cell + run, cellsOfBand);
            for (; cell < runEnd; ++cell) {
                const size_t bit = band * cellsOfBand + cell;
                context.cellMap[bit / 32] |= u32(isExplored) << bit % 32;
            }
        }
        at = end;
    }
    NotifyWindows(UI_MSG_EXPLORED_CHANGED);
}

MarkerEntry* FindMarker(u32 number) {
    auto& markers = CharCliContext::Get().markers;
    const auto found = markers.find(number);
    return found == markers.end() ? nullptr : &found->second;
}

MapMarker Shown(const MarkerEntry& entry) {
    MapMarker marker = entry.marker;
    marker.text = entry.text.c_str();
    return marker;
}

void SetWords(TBitArray& set, std::span<const u32> words) { set.SetBytes(words.data(), words.size_bytes()); }

u32 GetState(u32 first, u32 id) {
    const auto& sets = CharCliContext::Get().idSets;
    return 2 * sets[first].Get(id) + sets[first + 1].Get(id);
}

}  // namespace

void CharCliCellMapBegin(u32 width, u32 height, u32 size) {
    constexpr u64 mostCells = 67'108'864;
    constexpr u32 mostBytes = mostCells / 8 * 2;
    if (width % 32 || u64(width) * height > mostCells || size > mostBytes)
        return GameMsgRefuse(__func__, width, "Impossible size");
    CharCliContext& context = CharCliContext::Get();
    context.cellMapNewSize = {width, height};
    context.cellMapBytes.assign(size, 0);
    context.cellMapReceived = 0;
    if (size == 0)
        DecodeCellMap(context);
}

void CharCliCellMapSlice(std::span<const u32> words) {
    CharCliContext& context = CharCliContext::Get();
    const size_t left = context.cellMapBytes.size() - context.cellMapReceived;
    if (left == 0)
        return GameMsgRefuse(__func__, u32(words.size()), "More than was announced");
    const size_t size = std::min(words.size_bytes(), left);
    std::memcpy(&context.cellMapBytes[context.cellMapReceived], words.data(), size);
    context.cellMapReceived += u32(size);
    if (size == left) {
        context.cellMapReceived = 0;
        DecodeCellMap(context);
    }
}

// The cell and those around it.
void CharCliCellMapMark(u32 x, u32 y) {
    CharCliContext& context = CharCliContext::Get();
    const auto [width, height] = context.cellMapSize;
    if (width == 0)
        return;                                     // it is still to come
    if (x >= width || y >= height)
        return GameMsgRefuse(__func__, x, "Outside the map");
    for (u32 row = y ? y - 1 : 0; row < std::min(y + 2, height); ++row) {
        for (u32 column = x ? x - 1 : 0; column < std::min(x + 2, width); ++column) {
            const size_t bit = size_t(row) * width + column;
            context.cellMap[bit / 32] |= 1u << bit % 32;
        }
    }
    NotifyWindows(UI_MSG_EXPLORED_CHANGED);
}

void CharCliOnMsg149(std::span<const u32> a, std::span<const u32> b, std::span<const u32> c, std::span<const u32> d,
                     std::span<const u32> e) {
    u32 set = 0;
    for (std::span<const u32> words : {a, b, c, d, e})
        SetWords(CharCliContext::Get().idSets[set++], words);
    NotifyWindows(UI_MSG_MAP_SETS_CHANGED);
}

void CharCliOnMsg150(u32 map, u32 flags) {
    constexpr u32 first = 0x1, second = 0x2, hardMode = 0x4;
    TBitArray* sets = &CharCliContext::Get().idSets[flags & hardMode ? 2 : 0];
    sets[0].Set(map, flags & first);
    sets[1].Set(map, flags & second);
    NotifyWindows(UI_MSG_MAP_SETS_CHANGED);
}

void CharCliOnMsg154(u32 map, u32 isNews) {
    CharCliContext::Get().idSets[4].Set(map);
    NotifyWindows(UI_MSG_MAP_UNLOCKED, MapUnlockedMsg{map, isNews != 0});
}

void CharCliOnMsg251(std::span<const u32> words) { SetWords(CharCliContext::Get().flagSet, words); }

void CharCliOnMsg252(u32 map, u32 a, u32 c) {
    CharCliContext::Get().flagSet.Set(map);
    const Reward reward{4, a, 0, c};
    NotifyWindows(UI_MSG_VANQUISH_COMPLETE, CompletionMsg{.rewards = {&reward, 1}});
}

void CharCliOnMsg253(u32 first, u32 second) {
    CharCliContext::Get().pair = {first, second};
    NotifyWindows(UI_MSG_PROGRESS, PairMsg{first, second});
}

void CharCliOnMsg141(u32 number, MapPoint point, u32 tint, u32 flags, u32 iconFile, const char16_t* text) {
    if (number == 0 || number >= CHAR_MAX_NUMBER)
        return GameMsgRefuse(__func__, number, "No marker has this number");
    if (!ClientIsValidPoint(point))
        return GameMsgRefuse(__func__, number, "No place");
    CharCliContext::Get().markers[number] = {{number, point, tint, flags, FileIsId(iconFile) ? iconFile : 0}, text};
    NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
}

void CharCliOnMsg143(u32 number) {
    if (CharCliContext::Get().markers.erase(number))
        NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
}

void CharCliOnMsg144(u32 number, u32 tint) {
    if (MarkerEntry* entry = FindMarker(number)) {
        entry->marker.tint = tint;
        NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
    }
}

void CharCliOnMsg145(u32 number, u32 iconFile) {
    if (MarkerEntry* entry = FindMarker(number)) {
        entry->marker.iconFile = FileIsId(iconFile) ? iconFile : 0;
        NotifyWindows(UI_MSG_MAP_MARKER_CHANGED, number);
    }
}

void CharCliOnMsg103(MapPoint flag) {
    CharCliContext& context = CharCliContext::Get();
    const MapPoint shown = CharCliGetMapPosition();
    context.partyFlag = ClientValidPointOrNone(flag);
    context.pendingPartyFlag.OnAnswer();
    if (CharCliGetMapPosition() != shown)
        NotifyWindows(UI_MSG_PARTY_FLAG_SET, CharCliGetMapPosition());
}

void CharCliOnMsg113(u32 agent) {
    std::vector<u32>& watched = CharCliContext::Get().watched;
    const auto place = std::ranges::lower_bound(watched, agent);
    if (place != watched.end() && *place == agent)
        return;
    watched.insert(place, agent);
    NotifyWindows(UI_MSG_AGENT_WATCHED, agent);
}

void CharCliOnMsg148(u32 agent, u32 value) {
    CharCliContext::Get().keyedValues[agent] = value;
    NotifyWindows(UI_MSG_AGENT_VALUE, AgentValueMsg{agent, value});
}

void CharCliOnMsg186(const char16_t* text, u32 flags) {
    constexpr size_t mostLines = 1'000;
    std::vector<BlurbEntry>& blurb = CharCliContext::Get().blurb;
    if (flags & BLURB_FIRST)
        blurb.clear();
    if (blurb.size() >= mostLines)
        return GameMsgRefuse(__func__, flags, "Too many lines");
    blurb.push_back({text, flags});
    NotifyWindows(UI_MSG_BLURB_LINE, BlurbMsg{text, flags});
}

void CharCliOnMsg187() {
    CharCliContext::Get().blurb.clear();
    NotifyWindows(UI_MSG_BLURB_CLEARED);
}

void CharCliOnMsg188(u32 objective, u32 flags, const char16_t* text) {
    auto& objectives = CharCliContext::Get().objectives;
    if (objectives.Find(objective))
        return;
    objectives.Insert({objective, text, flags});
    NotifyWindows(UI_MSG_OBJECTIVE_ADDED, ObjectiveMsg{objective, text, flags});
}

void CharCliOnMsg189(u32 objective) {
    if (ObjectiveEntry* entry = CharCliContext::Get().objectives.Find(objective)) {
        entry->flags |= OBJECTIVE_DONE;
        NotifyWindows(UI_MSG_OBJECTIVE_DONE, objective);
    }
}

void CharCliOnMsg190(u32 objective, const char16_t* text) {
    if (ObjectiveEntry* entry = CharCliContext::Get().objectives.Find(objective)) {
        entry->text = text;
        NotifyWindows(UI_MSG_OBJECTIVE_TEXT, objective);
    }
}

void CharCliOnMsg112(u32 word) {
    CharCliContext::Get().words[0] = word;
    NotifyWindows(UI_MSG_PARTY_MODES, word);
}
void CharCliOnMsg124(u32 word) { CharCliContext::Get().words[1] = word; }
void CharCliOnMsg125(u32 word) { CharCliContext::Get().words[2] = word; }

void CharCliDialogOpen(const char16_t* text, u32 a, u32 b, u32 c, u32 d, u32 e, u32 f) {
    CharCliContext& context = CharCliContext::Get();
    if (context.dialog)
        return GameMsgRefuse(__func__, a, "It is open already");
    context.dialogText = text;
    context.dialog = {context.dialogText.c_str(), {a, b, c, d, e, f}};
    NotifyWindows(UI_MSG_DIALOG_OPENED, *context.dialog);
}

void CharCliDialogSetText(const char16_t* text) {
    CharCliContext& context = CharCliContext::Get();
    if (!context.dialog)
        return GameMsgRefuse(__func__, 0, "It is not open");
    context.dialogText = text;
    context.dialog->text = context.dialogText.c_str();
    NotifyWindows(UI_MSG_DIALOG_TEXT, *context.dialog);
}

void CharCliDialogSetValues(u32 a, u32 b, u32 c, u32 d, u32 e, u32 f) {
    CharCliContext& context = CharCliContext::Get();
    if (!context.dialog)
        return GameMsgRefuse(__func__, a, "It is not open");
    context.dialog = {context.dialog->text, {a, b, c, d, e, f}};
    NotifyWindows(UI_MSG_DIALOG_VALUES, *context.dialog);
}

CellMapSize CharCliGetCellMapSize() { return CharCliContext::Get().cellMapSize; }
const TArray<u32>& CharCliGetCellMap() { return CharCliContext::Get().cellMap; }

const TBitArray& CharCliGetIdSet(u32 set) {
    ASSERT(set >= 1 && set <= 5);
    return CharCliContext::Get().idSets[set - 1];
}
const TBitArray& CharCliGetFlagSet() { return CharCliContext::Get().flagSet; }
u32 CharCliGetIdStateA(u32 map) { return GetState(0, map); }
u32 CharCliGetIdStateB(u32 map) { return GetState(2, map); }

bool CharCliNextMarker(u32& cursor, MapMarker& out) {
    const auto& markers = CharCliContext::Get().markers;
    const auto next = markers.lower_bound(cursor);
    if (next == markers.end())
        return false;
    out = Shown(next->second);
    cursor = next->first + 1;
    return true;
}

bool CharCliGetMarker(u32 number, MapMarker& out) {
    const MarkerEntry* entry = FindMarker(number);
    out = entry ? Shown(*entry) : MapMarker();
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

bool CharCliNextNamedValue(u32& cursor, BlurbLine& out) {
    const std::vector<BlurbEntry>& blurb = CharCliContext::Get().blurb;
    out = {};
    if (cursor >= blurb.size())
        return false;
    const BlurbEntry& entry = blurb[cursor++];
    out = {entry.text.c_str(), entry.flags};
    return true;
}

u32 CharCliNextWatchedAgent(u32& cursor) {
    const std::vector<u32>& watched = CharCliContext::Get().watched;
    return cursor < watched.size() ? watched[cursor++] : 0;
}

u32 CharCliGetKeyedValue(u32 agent) {
    const auto& values = CharCliContext::Get().keyedValues;
    const auto found = values.find(agent);
    return found == values.end() ? 0 : found->second;
}

const NpcDialog* CharCliGetOpenDialog() {
    const auto& dialog = CharCliContext::Get().dialog;
    return dialog ? &*dialog : nullptr;
}

u32 CharCliGetServerWord1() { return CharCliContext::Get().words[0]; }
u32 CharCliGetServerWord2() { return CharCliContext::Get().words[1]; }
PairValue CharCliGetPairValue() { return CharCliContext::Get().pair; }
