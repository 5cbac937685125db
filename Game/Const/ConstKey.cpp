#include "Game/Const/ConstKey.h"

#include "Base/Platform/OsInput.h"
#include "Engine/Text/Text.h"

#include <iterator>

namespace {

// The names of a range of keys: one text for all of them, a text for each, or one text with a number in it.
struct KeyTexts {
    u32  first, last;
    u32  text;
    enum { Shared, Consecutive, Numbered } kind;
    u32  firstNumber = 1;
};
constexpr KeyTexts KEY_TEXTS[] = {
    {0, 31, 1521, KeyTexts::Consecutive},
    {32, 43, 1553, KeyTexts::Numbered},             // function keys
    {44, 47, 1, KeyTexts::Shared},                  // normally named after the characters that they type
    {48, 57, 4, KeyTexts::Shared},
    {58, 64, 1, KeyTexts::Shared},
    {65, 94, 1554, KeyTexts::Consecutive},
    {95, 104, 1584, KeyTexts::Numbered, 0},         // digits of the keypad
    {105, 106, 1585, KeyTexts::Consecutive},
    {107, 111, 1587, KeyTexts::Numbered},           // extra buttons of the mouse
    {112, 115, 1588, KeyTexts::Consecutive},
    {116, 116, 1, KeyTexts::Shared},
};

struct CommandTexts { u32 code, name, longName; };
constexpr CommandTexts COMMAND_TEXTS[] = {
#include "Game/Const/Data/CommandNames.txt"
};
static_assert(std::size(COMMAND_TEXTS) == ConstKeyLastCommand - ConstKeyFirstCommand + 1);

// Commands that share a text with a number in it. The texts of commands for heroes also contain the hero's number.
constexpr struct { u32 first, last, firstNumber, hero; } NUMBERED_COMMANDS[] = {
    {129, 132, 1, 0}, {150, 157, 1, 0}, {164, 171, 1, 0}, {180, 181, 1, 0}, {198, 201, 9, 0},
    {229, 236, 1, 1}, {237, 244, 1, 2}, {245, 252, 1, 3}, {262, 269, 1, 4}, {270, 277, 1, 5}, {278, 285, 1, 6},
    {286, 293, 1, 7},
};

const CommandTexts& GetCommandTexts(u32 code) {
    ASSERT(code >= ConstKeyFirstCommand && code <= ConstKeyLastCommand);
    return COMMAND_TEXTS[code - ConstKeyFirstCommand];
}

const char16_t* EncodeCommand(u32 code, u32 text) {
    for (const auto& row : NUMBERED_COMMANDS) {
        if (code < row.first || code > row.last)
            continue;
        const u32 number = code - row.first + row.firstNumber;
        return row.hero ? TextEncodeIdArgs(text, {{TextNum1, number}, {TextNum2, row.hero}})
                        : TextEncodeIdArgs(text, {{TextNum1, number}});
    }
    return TextEncodeId(text);
}

const char16_t* EncodeKey(u32 key) {
    const KeyTexts* row = KEY_TEXTS;
    while (key > row->last)
        ++row;
    const u32 index = key - row->first;
    if (row->kind == KeyTexts::Numbered)
        return TextEncodeIdArgs(row->text, {{TextNum1, index + row->firstNumber}});
    return TextEncodeId(row->text + (row->kind == KeyTexts::Consecutive ? index : 0));
}

// Returns the character on the key in the user's keyboard layout, or 0 if there is none. The keypad's characters aren't
// used, because they would be confused with those of other keys.
char16_t GetKeyChar(u32 key) {
    constexpr u32 firstKeypadKey = 91, lastKeypadKey = 106;
    constexpr char16_t deleteChar = 127;
    if (key >= firstKeypadKey && key <= lastKeypadKey)
        return 0;
    // On some keyboards, such as French ones, digits need Shift. The keys are still named after them.
    if (key >= '0' && key <= '9' && OsInputKeyToChar('1') != u'1')
        return char16_t(key);
    const char16_t c = OsInputKeyToChar(key);
    return c > u' ' && c != deleteChar ? c : u'\0';
}

} // namespace

const char16_t* ConstKeyGetName(u32 code) {
    if (code >= ConstKeyCount)
        return EncodeCommand(code, GetCommandTexts(code).name);
    const char16_t text[] = {GetKeyChar(code), 0};
    return text[0] ? TextEncodePlain(text) : EncodeKey(code);
}

const char16_t* ConstKeyGetCommandName(u32 code) {
    return EncodeCommand(code, GetCommandTexts(code).longName);
}

const u32* ConstKeyGetDefaultBindings() {
    // For each key: a command, the key's own number if it has no command, or `none` if it does nothing.
    constexpr u32 none = 116;
    static constexpr u32 bindings[ConstKeyCount] = {
        137,  148,  208,  160,  147,  5,    6,    7,    8,    175,  158,  11,   12,   149,  195,  192,  174,  161,
        190,  19,   136,  128,  149,  23,   24,   25,   26,   27,   172,  162,  163,  173,  129,  130,  131,  132,
        178,  179,  180,  181,  184,  228,  141,  135,  none, none, none, none, 48,   164,  165,  166,  167,  168,
        169,  170,  171,  57,   none, none, none, none, none, none, none, 162,  194,  147,  163,  146,  160,  186,
        138,  139,  218,  143,  142,  140,  185,  189,  191,  145,  183,  172,  159,  182,  188,  173,  177,  253,
        144,  91,   92,   93,   94,   95,   96,   97,   98,   99,   100,  101,  102,  103,  104,  136,  106,  none,
        none, none, 110,  111,  none, 187,  none, 187,  none,
    };
    return bindings;
}
