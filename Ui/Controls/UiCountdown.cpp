/*
 * Turns the negative clock into the encoded countdown text; -61.5 is floored to -62 and gives 01
 * and 02.
 */
#include "Ui/Controls/UiCountdown.h"
#include "Base/rtl/Str.h"

const char16_t* UiCountdown::GetText() const {
    constexpr u32 minutesAndSeconds = 1130;
    const u32 seconds = u32(std::abs(std::floor(m_clock)));
    return TextEncodeIdArgs(minutesAndSeconds, {{TextStr1, StrFormatW(u"%02u", seconds / 60).c_str()},
                                                {TextStr2, StrFormatW(u"%02u", seconds % 60).c_str()}});
}
