#include "Net/Conn/CiCommand.h"

#include <array>
#include <cstdlib>
#include <string_view>

namespace {

// A command's own arguments, from position 3 on: the slot and the encoding's first letter, f for a fraction.
struct Row {
    u32 command;
    const char* arguments;
};
constexpr Row Timed[] = {       // behind three that they share, of which the last two may be missing with all others
    {1, "16w"}, {10, "16h"}, {11, "16h"}, {12, "16h 17b"}, {13, "16b 17b 18h"}, {14, "16f 17b"},
    {15, "16w 17f 18b"}, {16, "16f 17b"}, {17, "16w 17f 18b"}, {18, "16f 17b"}, {19, "16w 17f 18b"},
    {20, "16h 17h 18h"}, {21, "16b 17w"}, {22, "16b 17b 18w"}, {23, "7h 8h 9b 10b"}, {24, "10b"}, {25, "11b 12b"},
    {26, "12b"}, {27, "16w"}, {28, ""}, {29, "14b 13b"}, {30, "14b 13b"}, {31, "14b 13b 15b"}, {32, "13b"},
    {33, "14b"}, {34, "16t 17b"}, {37, "16w 17b 18h"}, {40, "16w 17t"}, {41, "16w 17t 18t"}, {44, "16w 17b"},
    {50, "16w 17w"}, {51, "16w 17w"}, {52, "16w 17w 18w"}, {53, "16w 17w 18w"}, {54, "16w"}, {55, "16w 17w"},
    {56, "16w 17w"}, {57, "16w 17w 18b"}, {58, "16w 17w"}, {76, "16t 17t 18h"}, {82, "16h"}, {83, "16b"},
    {84, "16b 17b"}, {85, "16h"}, {86, "16b 17b 18b"}, {89, "16b"}, {90, "16b"},
};
constexpr Row Plain[] = {{8, "19b 20w 21w 22w"}, {9, "19b 20w 21w"}};

using Arguments = std::array<CiArgument, 9>;

Arguments Describe(const Row& row, bool timed) {
    Arguments list;
    auto at = list.begin();
    *at++ = {0, 0, CiEncoding::Byte};
    if (timed) {
        *at++ = {CiPositionOptional, CiPositionOptional, CiEncoding::Byte};
        *at++ = {1, 1, CiEncoding::Byte};
        *at++ = {2, 2, CiEncoding::Word};
    }
    u32 position = 3;
    for (const char* text = row.arguments; *text;) {
        char* end;
        const u32 slot = u32(std::strtoul(text, &end, 10));
        *at++ = {position++, slot, CiEncoding(std::string_view("bhwtf").find(*end))};
        text = end[1] ? end + 2 : end + 1;
    }
    *at = {CiPositionEnd, CiPositionEnd, CiEncoding::Byte};
    return list;
}

}  // namespace

const CiArgument* CiCommandGet(u32 command) {
    ASSERT(command < CiCommandCount);
    struct Table {
        Arguments arguments[CiCommandCount] = {};
        bool exists[CiCommandCount] = {};
    };
    static const Table table = [] {
        Table built;
        auto add = [&](const Row& row, bool timed) {
            built.arguments[row.command] = Describe(row, timed);
            built.exists[row.command] = true;
        };
        for (const Row& row : Timed)
            add(row, true);
        for (const Row& row : Plain)
            add(row, false);
        return built;
    }();
    return table.exists[command] ? table.arguments[command].data() : nullptr;
}
