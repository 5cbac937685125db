#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

// The number of open districts of a map in a region, for each language. The auth server gets at most two requests a
// minute for each map and region.

void DistrictCountsCreate();
void DistrictCountsDestroy();
void DistrictCountsClear();
void DistrictCountsExpire();                    // removes counts that are older than five minutes

struct DistrictCountsKey {
    u32 map;
    s32 region;
    auto operator<=>(const DistrictCountsKey&) const = default;
};
constexpr FrameEvent<DistrictCountsKey> UI_MSG_DISTRICT_COUNTS = 0x1000016C;    // the request was answered or failed
void DistrictCountsRequest(const DistrictCountsKey& key);
bool DistrictCountsAreFresh(const DistrictCountsKey& key);
u32  DistrictCountsGet(const DistrictCountsKey& key, u32 language);     // 0 until the counts have arrived
