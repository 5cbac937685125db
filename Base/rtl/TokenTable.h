#pragma once
#include "Base/rtl/Array.h"

// A fixed set of words, each with a number, such as chat commands or markup tags. The case of A to Z is ignored.
class TokenTable {
public:
    struct Token {
        const char16_t* name;    // must outlive the table
        s32             value;
    };
    static constexpr s32 NONE = -1;

    void Init(std::span<const Token> tokens);

    bool Find(const char16_t* word, s32* value) const;
    // Matches a word at the cursor and moves the cursor past it. The text may continue with other letters.
    bool MatchPrefix(const char16_t** cursor, s32* value) const;

private:
    struct Slot {
        const char16_t* name;
        s32             value;
        u32             hash;
        u32             length;
    };
    const Slot* FindSlot(const char16_t* text, bool isWholeWord) const;

    TBaseArray<Slot> m_slots;
    u32              m_keyLength = 0;    // length of the shortest word; only this many characters are hashed
};
