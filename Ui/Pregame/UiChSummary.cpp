#include "Ui/Pregame/UiChSummary.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstMission.h"

#include <algorithm>

std::optional<CharSummary> UiChSummaryDecode(std::span<const u8> bytes) {
    constexpr size_t onlyAppearance = 8;
    CharSummary summary;
    if (bytes.size() == onlyAppearance)
        summary.appearance = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | u32(bytes[3]) << 24;
    else if (!(bytes.size() == 1 && bytes[0] == 0) && !CharSummaryDecode(bytes, summary))
        return {};
    return summary;
}

std::optional<CharSummary> UiChSummaryDecode(const GcCharacterRecord& character) {
    return UiChSummaryDecode({character.data, std::min(character.size, GcCharacterDataSize)});
}

u32 UiChSummaryGetProfession(const CharSummary& summary) {
    return CharCliUnpackAppearance(CHAR_PROFESSION, summary.appearance);
}

bool UiChSummaryHasLocation(const CharSummary& summary) {
    return std::ranges::any_of(summary.instance, [](u32 word) { return word != 0; });
}

bool UiChSummaryUpdate(CharSummary& stored, const CharSummary& now, bool takeLocation) {
    CharSummary next = now;
    if (!takeLocation || (now.map < MAP_COUNT && ConstMissionGet(now.map).flags & MAP_NEVER_RETURN)) {
        next.map = stored.map;
        next.marker = stored.marker;
        next.instance = stored.instance;
    }
    if (next.isPvp && next.campaign == 1)
        next.campaign = 0;
    next.stateBit = stored.stateBit;              // alone it is not worth a request
    if (next == stored)
        return false;
    next.stateBit = now.stateBit;
    stored = std::move(next);
    return true;
}
