#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <string_view>

// The words of a coded string, as servers send them and stored records keep them. A string is a list of items, ended
// by 0; a string inside another one is ended by 1.
//
//     item       3, characters, 1              these characters as they are
//                number [key] parameters       a text of the string files; 2 stands before each but the first
//     parameter  0x100 + kind, then for the kinds
//                1 to 6, 13 to 15   a number
//                7 to 9             characters, 1
//                10 to 12           items, 1
//     number     base 0x7F00, most significant digit first; a word is 0x100 + digit, with bit 15 when another follows
//     key        a number of at least two words, so that its first word cannot be a parameter; opens an enciphered text
//
// Characters are 10 (line feed) and above. Those of a parameter have a backslash before [, \ and ], which would else
// be read as the marks of the language rules.
constexpr char16_t TERM_FINAL = 0;
constexpr char16_t TERM_NESTED = 1;
constexpr char16_t CONCAT_CODED = 2;
constexpr char16_t CONCAT_LITERAL = 3;
constexpr char16_t STRING_CHAR_FIRST = 10;
constexpr char16_t WORD_VALUE_BASE = 0x100;
constexpr char16_t WORD_VALUE_RANGE = 0x7F00;
constexpr char16_t WORD_BIT_MORE = 0x8000;

// Reads a coded string part by part, checking it on the way. The parts of a nested string follow its parameter.
class TextReader {
public:
    enum Part { Malformed, End, EndNested, Literal, Text, EndText, Number, String, Nested };

    explicit TextReader(const char16_t* coded) : m_at(coded) {}
    Part Next();

    std::u16string_view Words() const { return {m_start, m_at}; }     // of the last part, whole

    u32 id = 0;                         // Text
    u64 key = 0;                        // 0: none
    u32 kind = 0;                       // Number, String, Nested
    u32 number = 0;
    std::u16string_view characters;     // Literal, String
    u32 depth = 0;                      // nested strings around here

private:
    Part NextItem();
    Part NextParameter();
    bool ReadNumber(u64& value);
    bool ReadCharacters();

    const char16_t* m_start = nullptr;
    const char16_t* m_at;
    bool            m_isInText = false;
};

std::string TextFormatWords(std::u16string_view words);         // hexadecimal, for the log
