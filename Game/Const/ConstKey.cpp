#include "Game/Const/ConstKey.h"

#include "Base/Platform/OsInput.h"
#include "Engine/Text/Text.h"

#include <array>
#include <iterator>

namespace {

// The names of a range of keys: one string for all of them, a string for each, or one string with a number in it.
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

// Commands that share a string with a number in it. The strings of commands for heroes also contain the hero's number.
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
    const bool isDigit = key >= '0' && key <= '9';
    if (isDigit && OsInputKeyToChar('1') != u'1')       // only for digits, because it may query a distant X server
        return char16_t(key);
    const char16_t c = OsInputKeyToChar(key);
    return c > u' ' && c != deleteChar ? c : u'\0';
}

// The keys that have a command by default.
constexpr struct { u32 key, command; } DEFAULT_COMMANDS[] = {
    {0, 137},       // Alt: show names of allies
    {1, 148},       // Ctrl: show names of foes
    {2, 208},       // Shift: select without acting
    {3, 160},       // apostrophe: select yourself
    {4, 147},       // backslash: select the nearest foe
    {9, 175},       // Esc: cancel
    {10, 158},      // [: select the previous foe
    {13, 149},      // ]: select the next foe
    {14, 195},      // ;: select the nearest item
    {15, 192},      // /: write a chat command
    {16, 174},      // Print Screen: take a screenshot
    {17, 161},      // `: open or close the chat line
    {18, 190},      // Backspace: reply to the last whisper
    {20, 136},      // Enter: write to the chat
    {21, 128},      // Space: interact with the target
    {22, 149},      // Tab: select the next foe
    {28, 172},      // Down: walk backwards
    {29, 162},      // Left: turn left
    {30, 163},      // Right: turn right
    {31, 173},      // Up: walk forward
    {32, 129},      // F1: weapon set 1
    {33, 130},      // F2: weapon set 2
    {34, 131},      // F3: weapon set 3
    {35, 132},      // F4: weapon set 4
    {36, 178},      // F5: backpack
    {37, 179},      // F6: belt pouch
    {38, 180},      // F7: bag 1
    {39, 181},      // F8: bag 2
    {40, 184},      // F9: all bags
    {41, 228},      // F10: help
    {42, 141},      // F11: options
    {43, 135},      // F12: log out
    {'1', 164},     // use skill 1
    {'2', 165},     // use skill 2
    {'3', 166},     // use skill 3
    {'4', 167},     // use skill 4
    {'5', 168},     // use skill 5
    {'6', 169},     // use skill 6
    {'7', 170},     // use skill 7
    {'8', 171},     // use skill 8
    {'A', 162},     // turn left
    {'B', 194},     // observe a match
    {'C', 147},     // select the nearest foe
    {'D', 163},     // turn right
    {'E', 146},     // strafe right
    {'F', 160},     // select yourself
    {'G', 186},     // guild
    {'H', 138},     // character
    {'I', 139},     // inventory
    {'J', 218},     // PvP equipment
    {'K', 143},     // skills and attributes
    {'L', 142},     // quest log
    {'M', 140},     // world map
    {'N', 185},     // friends
    {'O', 189},     // scores
    {'P', 191},     // party
    {'Q', 145},     // strafe left
    {'R', 183},     // auto-run
    {'S', 172},     // walk backwards
    {'T', 159},     // select the called target
    {'U', 182},     // area map
    {'V', 188},     // select the nearest ally
    {'W', 173},     // walk forward
    {'X', 177},     // turn around
    {'Y', 253},     // minions
    {'Z', 144},     // look behind you
    {105, 136},     // Keypad Enter: write to the chat
    {113, 187},     // Kanji: read in English
    {115, 187},     // Right Ctrl: read in English
};

// Returns what is bound to each key: a command, the key's own number if it has no command, or `none` if it does
// nothing.
constexpr std::array<u32, ConstKeyCount> MakeDefaultBindings() {
    constexpr u32 none = 116;
    constexpr u32 unusedKeys[] = {44, 45, 46, 47, 58, 59, 60, 61, 62, 63, 64, 107, 108, 109, 112, 114};
    std::array<u32, ConstKeyCount> bindings = {};
    for (u32 key = 0; key < ConstKeyCount; ++key)
        bindings[key] = key;
    for (u32 key : unusedKeys)
        bindings[key] = none;
    for (const auto& row : DEFAULT_COMMANDS)
        bindings[row.key] = row.command;
    return bindings;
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
    static constexpr std::array<u32, ConstKeyCount> bindings = MakeDefaultBindings();
    return bindings.data();
}
