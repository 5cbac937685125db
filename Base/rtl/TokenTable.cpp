#include "Base/rtl/TokenTable.h"

#include "Base/rtl/Str.h"

#include <bit>

void TokenTable::Init(std::span<const Token> tokens) {
    ASSERT(!tokens.empty());
    // Only hash as many characters as the shortest name has, so that names are also found at the start of longer
    // strings.
    m_keyLength = ~0u;
    for (const Token& token : tokens)
        m_keyLength = std::min(m_keyLength, u32(StrLenW(token.name)));
    ASSERT(m_keyLength > 0);

    m_slots.Destroy();
    size_t slotCount = std::bit_ceil(tokens.size() * 2);
    m_slots.Reallocate(slotCount, slotCount);
    std::fill(m_slots.begin(), m_slots.end(), Slot{});
    for (const Token& token : tokens) {
        u32 hash = StrHashIW(token.name, m_keyLength);
        u32 slot = hash;
        while (m_slots[slot & (slotCount - 1)].name)
            ++slot;
        m_slots[slot & (slotCount - 1)] = {token.name, token.value, hash, u32(StrLenW(token.name))};
    }
}

// Words with the same beginning have the same hash. If several match, the one that was inserted first is found.
const TokenTable::Slot* TokenTable::FindSlot(const char16_t* text, bool isWholeWord) const {
    if (m_slots.IsEmpty())
        return nullptr;
    u32 mask = m_slots.Count() - 1;
    u32 hash = StrHashIW(text, m_keyLength);
    for (u32 i = hash; m_slots[i & mask].name; ++i) {
        const Slot& slot = m_slots[i & mask];
        if (slot.hash == hash && StrCompareNIW(slot.name, text, isWholeWord ? STR_ALL : slot.length) == 0)
            return &slot;
    }
    return nullptr;
}

bool TokenTable::Find(const char16_t* word, s32* value) const {
    const Slot* slot = FindSlot(word, true);
    *value = slot ? slot->value : NONE;
    return slot;
}

bool TokenTable::MatchPrefix(const char16_t** cursor, s32* value) const {
    const Slot* slot = FindSlot(*cursor, false);
    *value = slot ? slot->value : NONE;
    if (slot)
        *cursor += slot->length;
    return slot;
}
