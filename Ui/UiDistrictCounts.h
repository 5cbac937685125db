#pragma once
#include "Base/rtl/Types.h"

// How many districts of a map are open in a region, for each language. The auth server is asked at most twice a minute.

void DistrictCountsCreate();
void DistrictCountsDestroy();
void DistrictCountsClear();
void DistrictCountsExpire();                    // forgets what nobody has asked for in five minutes

constexpr u32 UI_MSG_DISTRICT_COUNTS = 0x1000016C;          // a: DistrictCountsKey; the server has answered, or failed
struct DistrictCountsKey {
    u32 map;
    s32 region;
    auto operator<=>(const DistrictCountsKey&) const = default;
};
void DistrictCountsRequest(const DistrictCountsKey& key);
bool DistrictCountsAreFresh(const DistrictCountsKey& key);
u32  DistrictCountsGet(const DistrictCountsKey& key, u32 language);     // 0 while it isn't known
