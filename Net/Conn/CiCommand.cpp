#include "Net/Conn/CiCommand.h"

#include <array>
#include <cstdlib>
#include <string_view>

namespace {

// Lists the arguments of a command, except those that all commands in the same table have. The positions of the listed
// arguments begin at 3. Each entry is the slot where the argument is stored, and a letter for its encoding (see
// ToEncoding). For example, "16w 17b" stores the argument at position 3, a Word, in slot 16, and the one at position 4,
// a Byte, in slot 17.
struct Row {
    u32 command;
    const char* arguments;
};
// All of these commands begin with the same three arguments. All arguments except the first one are optional.
constexpr Row TIMED_COMMANDS[] = {
    {1, "16w"}, {10, "16h"}, {11, "16h"}, {12, "16h 17b"}, {13, "16b 17b 18h"}, {14, "16f 17b"},
    {15, "16w 17f 18b"}, {16, "16f 17b"}, {17, "16w 17f 18b"}, {18, "16f 17b"}, {19, "16w 17f 18b"},
    {20, "16h 17h 18h"}, {21, "16b 17w"}, {22, "16b 17b 18w"}, {23, "7h 8h 9b 10b"}, {24, "10b"}, {25, "11b 12b"},
    {26, "12b"}, {27, "16w"}, {28, ""}, {29, "14b 13b"}, {30, "14b 13b"}, {31, "14b 13b 15b"}, {32, "13b"},
    {33, "14b"}, {34, "16t 17b"}, {37, "16w 17b 18h"}, {40, "16w 17t"}, {41, "16w 17t 18t"}, {44, "16w 17b"},
    {50, "16w 17w"}, {51, "16w 17w"}, {52, "16w 17w 18w"}, {53, "16w 17w 18w"}, {54, "16w"}, {55, "16w 17w"},
    {56, "16w 17w"}, {57, "16w 17w 18b"}, {58, "16w 17w"}, {76, "16t 17t 18h"}, {82, "16h"}, {83, "16b"},
    {84, "16b 17b"}, {85, "16h"}, {86, "16b 17b 18b"}, {89, "16b"}, {90, "16b"},
};
constexpr Row PLAIN_COMMANDS[] = {{8, "19b 20w 21w 22w"}, {9, "19b 20w 21w"}};

using Arguments = std::array<CiArgument, 9>;

CiEncoding ToEncoding(char letter) {
    constexpr std::string_view letters = "bhwtf";       // Byte, Half, Word, Text, Number
    return CiEncoding(letters.find(letter));
}

// Converts a row to the list that CiCommandGet returns. TIMED_COMMANDS all have the same arguments at positions 0 to 2,
// and those of the row follow. For example, {12, "16h 17b"} becomes:
//   position   slot   encoding
//   0          0      Byte
//   CiPositionOptional            only a marker
//   1          1      Byte
//   2          2      Word
//   3          16     Half
//   4          17     Byte
//   CiPositionEnd                 only a marker
// PLAIN_COMMANDS only have the argument at position 0 and those of the row, without a marker for optional arguments.
Arguments ParseRow(const Row& row, bool isTimed) {
    Arguments arguments;
    u32 count = 0;
    const auto add = [&](u32 position, u32 slot, CiEncoding encoding) {
        arguments[count] = {.position = position, .slot = slot, .encoding = encoding};
        ++count;
    };
    const auto addMarker = [&](u32 marker) { add(marker, marker, CiEncoding::Byte); };      // only the position matters

    add(0, 0, CiEncoding::Byte);
    if (isTimed) {
        addMarker(CiPositionOptional);
        add(1, 1, CiEncoding::Byte);
        add(2, 2, CiEncoding::Word);
    }
    u32 position = 3;
    for (const char* text = row.arguments; *text; ++position) {
        char* letter;                                   // follows the slot's number
        const u32 slot = u32(std::strtoul(text, &letter, 10));
        add(position, slot, ToEncoding(*letter));
        text = letter + 1;
        if (*text == ' ')
            ++text;
    }
    addMarker(CiPositionEnd);
    return arguments;
}

}  // namespace

const CiArgument* CiCommandGet(u32 command) {
    ASSERT(command < CiCommandCount);
    struct Table {
        Arguments arguments[CiCommandCount] = {};
        bool exists[CiCommandCount] = {};
    };
    static const Table table = [] {
        Table newTable;
        auto addRow = [&](const Row& row, bool isTimed) {
            newTable.arguments[row.command] = ParseRow(row, isTimed);
            newTable.exists[row.command] = true;
        };
        for (const Row& row : TIMED_COMMANDS)
            addRow(row, true);
        for (const Row& row : PLAIN_COMMANDS)
            addRow(row, false);
        return newTable;
    }();
    return table.exists[command] ? table.arguments[command].data() : nullptr;
}
