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
    std::optional<u32> requestTime, answerTime;    // from TimeGetMs; requestTime is reset when the answer arrives
    bool isWaitingForLogin = false;                // the server would refuse the request before the login
};
bool IsWithin(u32 seconds, std::optional<u32> startTime) {
    return startTime && (TimeGetMs() - *startTime) / 1000 <= seconds;
}

constexpr u32 REQUEST_INTERVAL_SECONDS = 30;    // for requests about the same districts, and for logins
std::map<DistrictCountsKey, Entry> s_entries;
std::optional<u32> s_loginRequestTime;          // from TimeGetMs; reset when the login has ended

void SendRequest(const DistrictCountsKey& key) {
    GcGetDistrictCounts(LangGetDistrictKind(key.map), key.map, u32(key.region));
}

// Sends the requests that have waited for the login. If it failed, they can be sent again later.
void OnLoginEnded() {
    s_loginRequestTime.reset();
    for (auto& [key, entry] : s_entries) {
        if (!std::exchange(entry.isWaitingForLogin, false))
            continue;
        if (GcIsAuthLoggedIn())
            SendRequest(key);
        else
            entry.requestTime.reset();
    }
}

// Stores the counts, and notifies the lists that show them.
void OnCounts(const GcDistrictCountsResult& answer) {
    constexpr u32 maxCount = 999;
    const DistrictCountsKey key = {answer.map, s32(answer.key)};
    Entry& entry = s_entries[key];
    entry.requestTime.reset();
    if (answer.result == GcResultOk) {
        entry.answerTime = TimeGetMs();
        std::ranges::transform(answer.counts, entry.counts, [=](u32 count) { return std::min(count, maxCount); });
    } else {
        LogPrintf(LOG_DEBUG, "Query outpost instances failed (Err = %d)", answer.result);
    }
    NotifyWindows(UI_MSG_DISTRICT_COUNTS, key);
}

void OnServerEvent(const EvtDispatchInfo&, const void* data) {
    const auto& event = *static_cast<const EvtPosted*>(data);
    if (event.code == GcEventLogin)
        OnLoginEnded();
    else if (event.code == GcEventDistrictCounts)
        OnCounts(GcEventDistrictCounts.Read(event.Data()));
}

}  // namespace

void DistrictCountsCreate() { EvtSetHandler(EvtTypePosted, OnServerEvent, 0); }
void DistrictCountsClear() { s_entries.clear(); }

void DistrictCountsDestroy() {
    EvtRemoveHandler(EvtTypePosted, OnServerEvent);
    DistrictCountsClear();
}

void DistrictCountsExpire() {
    constexpr u32 maxAgeSeconds = 300;
    std::erase_if(s_entries, [](const auto& entry) { return !IsWithin(maxAgeSeconds, entry.second.answerTime); });
}

bool DistrictCountsAreFresh(const DistrictCountsKey& key) {
    const auto found = s_entries.find(key);
    return found != s_entries.end() && IsWithin(REQUEST_INTERVAL_SECONDS, found->second.answerTime);
}

// Does nothing if the counts are recent, or if a request for them is pending.
void DistrictCountsRequest(const DistrictCountsKey& key) {
    if (DistrictCountsAreFresh(key) || IsWithin(REQUEST_INTERVAL_SECONDS, s_entries[key].requestTime))
        return;
    s_entries[key].requestTime = TimeGetMs();
    if (GcIsLoggedIn())
        return SendRequest(key);
    s_entries[key].isWaitingForLogin = true;
    if (!IsWithin(REQUEST_INTERVAL_SECONDS, s_loginRequestTime)) {
        s_loginRequestTime = TimeGetMs();
        GcLoginPortal(nullptr, nullptr, nullptr, nullptr);        // logs in to the last game account again
    }
}

u32 DistrictCountsGet(const DistrictCountsKey& key, u32 language) {
    const auto found = s_entries.find(key);
    return found != s_entries.end() && language < LANG_COUNT ? found->second.counts[language] : 0;
}
