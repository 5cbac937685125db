#include "Engine/Text/TextFormat.h"

#include "Base/rtl/Str.h"
#include "Engine/Text/Text.h"

TextReader::Part TextReader::Next() {
    m_partStart = m_position;
    if (!m_isInText)
        return NextItem();
    if (*m_position > CONCAT_LITERAL)
        return NextParameter();
    m_isInText = false;
    return EndText;
}

// Reads the start of an item or the end of the string. An item is literal text, or a string from the string files.
TextReader::Part TextReader::NextItem() {
    switch (*m_position) {
    case TERM_FINAL:
        return depth == 0 ? End : Malformed;
    case TERM_NESTED:
        if (depth == 0)
            return Malformed;
        ++m_position;
        --depth;
        m_isInText = true;
        return EndNested;
    case CONCAT_LITERAL:
        ++m_position;
        return ReadCharacters() ? Literal : Malformed;
    case CONCAT_ENCODED:                // separates a string from the previous item
        ++m_position;
        return ReadText();
    }
    return ReadText();
}

// Reads the id of a string, and its key if it is encrypted. The parameters follow.
TextReader::Part TextReader::ReadText() {
    u64 value;
    if (!ReadNumber(value))
        return Malformed;
    id = u32(value);
    key = 0;
    // This bit is always set in the first word of a key, and never in that of a parameter.
    const bool hasKey = *m_position & WORD_BIT_MORE;
    if (hasKey && !ReadNumber(key))
        return Malformed;
    m_isInText = true;
    return Text;
}

TextReader::Part TextReader::NextParameter() {
    kind = u32(*m_position++ - WORD_VALUE_BASE);
    if (kind >= TextStr1 && kind <= TextStr3)
        return ReadCharacters() ? String : Malformed;
    if (kind >= TextEncoded1 && kind <= TextEncoded3) {
        ++depth;
        m_isInText = false;
        return Nested;
    }
    u64 value;
    if (kind < TextNum1 || kind > TextPlayer3 || !ReadNumber(value))
        return Malformed;
    number = u32(value);
    return Number;
}

bool TextReader::ReadNumber(u64& value) {
    value = 0;
    for (;;) {
        const u32 digit = u32(*m_position & ~WORD_BIT_MORE);
        if (digit < WORD_VALUE_BASE)
            return false;
        value += digit - WORD_VALUE_BASE;
        if (!(*m_position++ & WORD_BIT_MORE))
            return true;
        value *= WORD_VALUE_RANGE;
    }
}

bool TextReader::ReadCharacters() {
    const char16_t* first = m_position;
    while (*m_position >= STRING_CHAR_FIRST)
        ++m_position;
    characters = {first, m_position};
    return *m_position++ == TERM_NESTED;
}

std::string TextFormatWords(std::u16string_view words) {
    std::string text;
    for (char16_t word : words)
        text += StrFormat("%04x ", u32(word));
    return text;
}
