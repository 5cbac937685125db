#include "Game/Client/CharSummary.h"
#include "Base/rtl/Log.h"

// The format of a summary, little-endian:
//
//     u16 version, u16 map, u32 marker, u32 appearance, 4 x u32 instance
//     u32 bits: 0-3 campaign, 4-8 level, 9 PvP, 10-13 secondary profession, 14 helm is displayed
//     u8 item count, 4 unused bytes, and for each item: u16 id, u16 colour, u8 dye

namespace {

constexpr u32 VERSION = 6;
constexpr size_t COUNT_OFFSET = 32, HEADER_SIZE = 37, ITEM_SIZE = 5;

// The fields that share a number, as described above.
u32 PackFields(const CharSummary& summary) {
    const bool isHelmVisible = summary.stateBit;
    return (summary.campaign & 0xF) | (summary.level & 0x1F) << 4 | u32(summary.isPvp) << 9 |
           (summary.secondary & 0xF) << 10 | u32(isHelmVisible) << 14;
}
void UnpackFields(u32 packed, CharSummary& summary) {
    const bool isHelmVisible = packed >> 14 & 1;
    summary.campaign = packed & 0xF;
    summary.level = packed >> 4 & 0x1F;
    summary.isPvp = packed >> 9 & 1;
    summary.secondary = packed >> 10 & 0xF;
    summary.stateBit = isHelmVisible;
}

}  // namespace

bool CharSummaryDecode(std::span<const u8> bytes, CharSummary& summary) {
    size_t offset = 0;
    const auto read = [&](u32 size) {
        u32 value = 0;
        for (u32 i = 0; i < size; ++i)
            value |= u32(bytes[offset++]) << 8 * i;
        return value;
    };
    if (bytes.size() < 2)
        return false;
    const u32 version = read(2);
    if (version != VERSION) {
        LogPrintf(LOG_DEBUG, "A character summary has the unsupported version %u", version);
        return false;
    }
    if (bytes.size() < HEADER_SIZE)
        return false;
    const u32 itemCount = bytes[COUNT_OFFSET];
    if (itemCount > CharSummary::MAX_ITEMS || bytes.size() < HEADER_SIZE + itemCount * ITEM_SIZE)
        return false;

    summary.map = read(2);
    summary.marker = read(4);
    summary.appearance = read(4);
    for (u32& value : summary.instance)
        value = read(4);
    const u32 packedFields = read(4);
    UnpackFields(packedFields, summary);
    offset = HEADER_SIZE;                           // skips the item count, which was read before, and unused bytes
    summary.items.resize(itemCount);
    for (CharSummary::Item& item : summary.items)
        item = {read(2), read(2), read(1)};
    return true;
}

std::vector<u8> CharSummaryEncode(const CharSummary& summary) {
    ASSERT(summary.items.size() <= CharSummary::MAX_ITEMS);
    std::vector<u8> bytes;
    const auto write = [&](u32 value, u32 size) {
        for (u32 i = 0; i < size; ++i)
            bytes.push_back(u8(value >> 8 * i));
    };
    write(VERSION, 2);
    write(summary.map, 2);
    write(summary.marker, 4);
    write(summary.appearance, 4);
    for (u32 value : summary.instance)
        write(value, 4);
    write(PackFields(summary), 4);
    write(u32(summary.items.size()), 1);
    write(0, 4);                                    // unused
    for (const CharSummary::Item& item : summary.items) {
        write(item.id, 2);
        write(item.color, 2);
        write(item.dye, 1);
    }
    return bytes;
}
