#include "Game/Client/CharSummary.h"
#include "Base/rtl/Log.h"

// Little-endian:
//
//     u16 version, u16 map, u32 marker, u32 appearance, 4 x u32 instance
//     u32 bits: 0-3 campaign, 4-8 level, 9 PvP, 10-13 secondary profession, 14 state
//     u8 count, 4 unused bytes, and for each item: u16 id, u16 colour, u8 dye

namespace {

constexpr u32 VERSION = 6;
constexpr size_t COUNT_OFFSET = 32, HEAD_SIZE = 37, ITEM_SIZE = 5;

}  // namespace

bool CharSummaryDecode(std::span<const u8> bytes, CharSummary& out) {
    size_t at = 0;
    const auto take = [&](u32 size) {
        u32 value = 0;
        for (u32 i = 0; i < size; ++i)
            value |= u32(bytes[at++]) << 8 * i;
        return value;
    };
    if (bytes.size() < 2)
        return false;
    if (const u32 version = take(2); version != VERSION) {
        LogPrintf(LOG_DEBUG, "A character summary of version %u cannot be read", version);
        return false;
    }
    if (bytes.size() < HEAD_SIZE)
        return false;
    const u32 count = bytes[COUNT_OFFSET];
    if (count > CharSummary::MAX_ITEMS || bytes.size() < HEAD_SIZE + count * ITEM_SIZE)
        return false;

    out.map = take(2);
    out.marker = take(4);
    out.appearance = take(4);
    for (u32& word : out.instance)
        word = take(4);
    const u32 bits = take(4);
    out.campaign = bits & 0xF;
    out.level = bits >> 4 & 0x1F;
    out.isPvp = bits >> 9 & 1;
    out.secondary = bits >> 10 & 0xF;
    out.stateBit = bits >> 14 & 1;
    at = HEAD_SIZE;
    out.items.resize(count);
    for (CharSummary::Item& item : out.items)
        item = {take(2), take(2), take(1)};
    return true;
}

std::vector<u8> CharSummaryEncode(const CharSummary& summary) {
    ASSERT(summary.items.size() <= CharSummary::MAX_ITEMS);
    std::vector<u8> bytes;
    const auto put = [&](u32 value, u32 size) {
        for (u32 i = 0; i < size; ++i)
            bytes.push_back(u8(value >> 8 * i));
    };
    put(VERSION, 2);
    put(summary.map, 2);
    put(summary.marker, 4);
    put(summary.appearance, 4);
    for (u32 word : summary.instance)
        put(word, 4);
    put((summary.campaign & 0xF) | (summary.level & 0x1F) << 4 | u32(summary.isPvp) << 9 |
            (summary.secondary & 0xF) << 10 | u32(summary.stateBit) << 14, 4);
    put(u32(summary.items.size()), 1);
    put(0, 4);
    for (const CharSummary::Item& item : summary.items) {
        put(item.id, 2);
        put(item.color, 2);
        put(item.dye, 1);
    }
    return bytes;
}
