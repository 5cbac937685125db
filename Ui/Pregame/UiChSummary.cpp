#include "Ui/Pregame/UiChSummary.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstMission.h"

#include <algorithm>

// A summary can also be short: only the appearance, or a single 0.
std::optional<CharSummary> UiChSummaryDecode(std::span<const u8> bytes) {
    constexpr size_t appearanceOnlySize = 8;
    CharSummary summary;
    if (bytes.size() == appearanceOnlySize)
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
    return std::ranges::any_of(summary.instance, [](u32 value) { return value != 0; });
}

// Updates the summary that is stored for a character. Returns true if it has to be sent to the server.
bool UiChSummaryUpdate(CharSummary& stored, const CharSummary& current, bool updatesLocation) {
    CharSummary updated = current;
    const bool canReturnToMap = current.map >= MAP_COUNT || !(ConstMissionGet(current.map).flags & MAP_NEVER_RETURN);
    if (!updatesLocation || !canReturnToMap) {
        updated.map = stored.map;
        updated.marker = stored.marker;
        updated.instance = stored.instance;
    }
    // PvP characters of the first campaign are stored without a campaign.
    if (updated.isPvp && updated.campaign == 1)
        updated.campaign = 0;
    // If only the helm's visibility (`stateBit`) has changed, that isn't worth a request.
    CharSummary withStoredVisibility = updated;
    withStoredVisibility.stateBit = stored.stateBit;
    if (withStoredVisibility == stored)
        return false;
    stored = std::move(updated);
    return true;
}
