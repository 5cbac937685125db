#pragma once
#include "Base/rtl/Types.h"

// The number of open districts of a map in a region, for each language. Asks the auth server at most twice a minute.

void DistrictCountsCreate();
void DistrictCountsDestroy();
void DistrictCountsClear();
void DistrictCountsExpire();                    // removes counts that haven't been used for five minutes

constexpr u32 UI_MSG_DISTRICT_COUNTS = 0x1000016C;          // a: DistrictCountsKey; counts have arrived, or failed to
struct DistrictCountsKey {
    u32 map;
    s32 region;
    auto operator<=>(const DistrictCountsKey&) const = default;
};
void DistrictCountsRequest(const DistrictCountsKey& key);
bool DistrictCountsAreFresh(const DistrictCountsKey& key);
u32  DistrictCountsGet(const DistrictCountsKey& key, u32 language);     // 0 until it is known
