#include "Ui/UiDistrictCounts.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/Frame.h"
#include "Game/Client/Lang.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequests.h"

#include <map>
#include <optional>

namespace {

struct Entry {
    u32 counts[LANG_COUNT] = {};
    bool isPending = false;
    std::optional<u32> answered;                // TimeGetMs

    bool IsYoungerThan(u32 seconds) const { return answered && (TimeGetMs() - *answered) / 1000 <= seconds; }
};
std::map<DistrictCountsKey, Entry> s_entries;

void OnPosted(const EvtDispatchInfo&, const void* data) {
    constexpr u32 most = 999;
    const auto& posted = *static_cast<const EvtPosted*>(data);
    if (posted.code != GcEventDistrictCounts)
        return;
    const auto& answer = *static_cast<const GcDistrictCountsResult*>(posted.Data());
    const DistrictCountsKey key = {answer.map, s32(answer.key)};
    Entry& entry = s_entries[key];
    entry.isPending = false;
    entry.answered = TimeGetMs();
    if (answer.result == GcResultOk)
        std::ranges::transform(answer.counts, entry.counts, [=](u32 count) { return std::min(count, most); });
    else
        LogPrintf(LOG_DEBUG, "Query outpost instances failed (Err = %d)", answer.result);
    FrameBroadcastMessage(UI_EVENT_DISTRICT_COUNTS, &key);
}

}  // namespace

void DistrictCountsCreate() { EvtSetHandler(EvtTypePosted, OnPosted, 0); }
void DistrictCountsClear() { s_entries.clear(); }

void DistrictCountsDestroy() {
    EvtRemoveHandler(EvtTypePosted, OnPosted);
    DistrictCountsClear();
}

void DistrictCountsExpire() {
    std::erase_if(s_entries, [](const auto& entry) { return !entry.second.IsYoungerThan(300); });
}

bool DistrictCountsAreFresh(const DistrictCountsKey& key) {
    const auto found = s_entries.find(key);
    return found != s_entries.end() && found->second.IsYoungerThan(30);
}

void DistrictCountsRequest(const DistrictCountsKey& key) {
    if (DistrictCountsAreFresh(key) || std::exchange(s_entries[key].isPending, true))
        return;
    if (!GcIsLoggedIn())
        GcLoginPortal(nullptr, nullptr, nullptr, nullptr);
    GcGetDistrictCounts(LangGetDistrictKind(key.map), key.map, u32(key.region));
}

u32 DistrictCountsGet(const DistrictCountsKey& key, u32 language) {
    const auto found = s_entries.find(key);
    return found != s_entries.end() && language < LANG_COUNT ? found->second.counts[language] : 0;
}
