/*
 * Both directions share one template, which reserves room for the terminator and writes it.
 */
#include "Base/Platform/OsStr.h"
#include "Host/HostClock.h"

#include <algorithm>

template <typename Out, typename In>
static u32 Convert(u32 (*convert)(Out*, u32, const In*), Out* out, const In* text, u32 n) {
    ASSERT(text && n != ~0u);
    if (n == 0)
        return convert(nullptr, 0, text);
    ASSERT(out);
    // If the converter returns 12 for n = 10, the length is capped at 9, so the terminator stays
    // inside the buffer.
    const u32 length = std::min(convert(out, n - 1, text), n - 1);
    out[length] = 0;
    return length;
}

u32 OsStrToAnsi(char* out, const char16_t* text, u32 n) {
    return Convert(HostAnsiFromWide, out, text, n);
}

u32 OsStrToWide(char16_t* out, const char* text, u32 n) {
    return Convert(HostAnsiToWide, out, text, n);
}
