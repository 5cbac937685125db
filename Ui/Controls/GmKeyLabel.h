#pragma once
#include "Base/rtl/Types.h"

#include <optional>

// The small labels on skills and bags that show their keyboard keys.
constexpr u32 UI_FILE_KEY_LABELS = 143031;          // 128 x 128, cells of 24 x 24: 1 to 9, 0, F1 to F12
constexpr u32 UI_FILE_SKILL_KEY_LABELS = 143032;    // laid out as the labels above

// Returns the cell of a key's label. Only function keys and digits, including those of the number pad, have one.
constexpr std::optional<u32> GmKeyLabelCell(u32 key) {
    constexpr u32 f1 = 32, digit0 = 48, pad0 = 95;
    for (u32 zero : {digit0, pad0}) {
        if (key >= zero && key <= zero + 9)
            return (key - zero + 9) % 10;
    }
    return key >= f1 && key < f1 + 12 ? std::optional(key - f1 + 10) : std::nullopt;
}
