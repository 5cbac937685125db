#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <string_view>

// The format of encoded strings, as sent by servers and stored in records. A string is a list of items that ends with
// 0; a nested string ends with 1.
//
//     item       3, characters, 1              literal characters
//                number [key] parameters       a string from the string files; preceded by 2 unless it comes first
//     parameter  0x100 + kind, followed by
//                1 to 6, 13 to 15   a number
//                7 to 9             characters, 1
//                10 to 12           items, 1
//     number     base 0x7F00, most significant digit first; a word is 0x100 + digit, with bit 15 if another one follows
//     key        a number of at least two words, so its first word can't be a parameter; decrypts the text
//
// Characters are 10 (line feed) and above. In parameters, [, \ and ] are escaped with a backslash, since they would
// otherwise be tags of the grammar rules.
constexpr char16_t TERM_FINAL = 0;
constexpr char16_t TERM_NESTED = 1;
constexpr char16_t CONCAT_ENCODED = 2;
constexpr char16_t CONCAT_LITERAL = 3;
constexpr char16_t STRING_CHAR_FIRST = 10;
constexpr char16_t WORD_VALUE_BASE = 0x100;
constexpr char16_t WORD_VALUE_RANGE = 0x7F00;
constexpr char16_t WORD_BIT_MORE = 0x8000;

// Reads an encoded string part by part and validates it. After a Nested part, Next() returns the parts of the nested
// string, up to EndNested.
class TextReader {
public:
    enum Part { Malformed, End, EndNested, Literal, Text, EndText, Number, String, Nested };

    explicit TextReader(const char16_t* encoded) : m_position(encoded) {}
    Part Next();

    std::u16string_view Words() const { return {m_partStart, m_position}; }    // all words of the last part

    u32 id = 0;                         // Text
    u64 key = 0;                        // 0: none
    u32 kind = 0;                       // Number, String, Nested
    u32 number = 0;
    std::u16string_view characters;     // Literal, String
    u32 depth = 0;                      // nesting depth

private:
    Part NextItem();
    Part ReadText();
    Part NextParameter();
    bool ReadNumber(u64& value);
    bool ReadCharacters();

    const char16_t* m_partStart = nullptr;
    const char16_t* m_position;
    bool            m_isInText = false;
};

std::string TextFormatWords(std::u16string_view words);         // hexadecimal, for the log
