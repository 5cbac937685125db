/*
 * Translates the host's locale into the client's own small numbers, with a fixed fallback for each
 * value that isn't listed.
 */
#include "Base/Platform/OsLocale.h"
#include "Host/HostClock.h"

#include <string_view>

using std::string_view;

u32 OsGetUserLanguage() {
    static const struct { string_view language; u32 id; } table[] = {
        {"ko", 1}, {"fr", 2}, {"de", 3}, {"it", 4}, {"es", 5}, {"ca", 5}, {"eu", 5}, {"gl", 5}, {"ja", 8}, {"pl", 9},
        {"ru", 10},
    };
    constexpr u32 traditionalChinese = 6, simplifiedChinese = 7;
    const HostLocale& locale = HostLocaleGet();
    // Chinese can't be a row of the table, because its number also depends on the script.
    if (string_view(locale.language) == "zh")
        return locale.isTraditional ? traditionalChinese : simplifiedChinese;
    for (const auto& row : table) {
        if (row.language == locale.language)
            return row.id;
    }
    return 0;
}

s32 OsGetUserRegion() {
    const string_view territory = HostLocaleGet().territory;
    if (territory == "US" || territory == "CA")
        return 0;
    return territory == "KR" ? 1 : -1;
}

u32 OsGetCodePageId() {
    // The order is fixed, since the result is the position plus 1: 949 at index 1 gives 2.
    constexpr u32 codePages[] = {1252, 949, 950, 936, 932, 1250, 1251};
    for (u32 i = 0; i < std::size(codePages); ++i) {
        if (codePages[i] == HostLocaleGet().codePage)
            return i + 1;
    }
    return 0;
}
