#pragma once
#include "Base/rtl/Types.h"

#include <array>
#include <span>
#include <vector>

// The data that the auth server stores for each character, so that the character can be displayed before the client
// connects to a game server.
struct CharSummary {
    static constexpr u32 MAX_ITEMS = 5;
    static constexpr u32 FIRST_MARKER = 0x6E657762;
    struct Item {
        u32 id = 0, color = 0, dye = 0;           // as passed to CompositePlayerSetItem
        bool operator==(const Item&) const = default;
    };

    u32 appearance = 0;
    u32 campaign = 1;                             // 0: none
    u32 level = 0;
    u32 secondary = 0;                            // secondary profession
    bool isPvp = false;
    bool stateBit = false;                        // whether the helm is displayed
    std::vector<Item> items;

    // Where the character returns to
    u32 map = 0;
    u32 marker = FIRST_MARKER;
    std::array<u32, 4> instance = {};             // zeros: none

    bool operator==(const CharSummary&) const = default;
};

// Returns false and leaves `summary` unchanged if the data is invalid.
bool CharSummaryDecode(std::span<const u8> bytes, CharSummary& summary);
std::vector<u8> CharSummaryEncode(const CharSummary& summary);              // at most 64 bytes
