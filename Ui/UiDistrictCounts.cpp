#include "Ui/UiDistrictCounts.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/Frame.h"
#include "Game/Client/Lang.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequests.h"

#include <map>
#include <optional>

namespace {

struct Entry {
    u32 counts[LANG_COUNT] = {};
    std::optional<u32> asked, answered;         // TimeGetMs; asked until the answer comes
    bool waitsForLogin = false;                 // or else it would be refused
};
bool IsWithin(u32 seconds, std::optional<u32> since) { return since && (TimeGetMs() - *since) / 1000 <= seconds; }

constexpr u32 PAUSE_SECONDS = 30;               // between two questions
std::map<DistrictCountsKey, Entry> s_entries;
std::optional<u32> s_loginAsked;                // TimeGetMs, until it has ended

void Ask(const DistrictCountsKey& key) { GcGetDistrictCounts(LangGetDistrictKind(key.map), key.map, u32(key.region)); }

void OnPosted(const EvtDispatchInfo&, const void* data) {
    constexpr u32 most = 999;
    const auto& posted = *static_cast<const EvtPosted*>(data);
    if (posted.code == GcEventLogin) {
        s_loginAsked.reset();
        for (auto& [key, entry] : s_entries) {
            if (!std::exchange(entry.waitsForLogin, false))
                continue;
            if (GcIsAuthLoggedIn())
                Ask(key);
            else
                entry.asked.reset();
        }
    }
    if (posted.code != GcEventDistrictCounts)
        return;
    const auto& answer = *static_cast<const GcDistrictCountsResult*>(posted.Data());
    const DistrictCountsKey key = {answer.map, s32(answer.key)};
    Entry& entry = s_entries[key];
    entry.asked.reset();
    if (answer.result == GcResultOk) {
        entry.answered = TimeGetMs();
        std::ranges::transform(answer.counts, entry.counts, [=](u32 count) { return std::min(count, most); });
    } else {
        LogPrintf(LOG_DEBUG, "Query outpost instances failed (Err = %d)", answer.result);
    }
    FrameBroadcastMessage(UI_MSG_DISTRICT_COUNTS, &key);
}

}  // namespace

void DistrictCountsCreate() { EvtSetHandler(EvtTypePosted, OnPosted, 0); }
void DistrictCountsClear() { s_entries.clear(); }

void DistrictCountsDestroy() {
    EvtRemoveHandler(EvtTypePosted, OnPosted);
    DistrictCountsClear();
}

void DistrictCountsExpire() {
    std::erase_if(s_entries, [](const auto& entry) { return !IsWithin(300, entry.second.answered); });
}

bool DistrictCountsAreFresh(const DistrictCountsKey& key) {
    const auto found = s_entries.find(key);
    return found != s_entries.end() && IsWithin(PAUSE_SECONDS, found->second.answered);
}

void DistrictCountsRequest(const DistrictCountsKey& key) {
    if (DistrictCountsAreFresh(key) || IsWithin(PAUSE_SECONDS, s_entries[key].asked))
        return;
    s_entries[key].asked = TimeGetMs();
    if (GcIsLoggedIn())
        return Ask(key);
    s_entries[key].waitsForLogin = true;
    if (!IsWithin(PAUSE_SECONDS, s_loginAsked)) {
        s_loginAsked = TimeGetMs();
        GcLoginPortal(nullptr, nullptr, nullptr, nullptr);
    }
}

u32 DistrictCountsGet(const DistrictCountsKey& key, u32 language) {
    const auto found = s_entries.find(key);
    return found != s_entries.end() && language < LANG_COUNT ? found->second.counts[language] : 0;
}
