#include "Base/rtl/Array.h"

void* ArrayRealloc(void* block, size_t bytes) {
    if (bytes == 0)
        return nullptr;
    if (block && MemRealloc(block, bytes, MEM_FLAG_IN_PLACE))
        return block;
    return MemAlloc(bytes);
}

// Small arrays double their capacity, and large ones grow by `chunk` elements. That step also grows with the array.
size_t ArrayCalcGrowth(size_t required, size_t alloc, u32& chunk) {
    if (alloc == 0)
        return required;
    const size_t doubled = 2 * alloc;
    const bool isSmall = required < chunk;
    if (isSmall)
        return std::max(doubled, required);

    // Large arrays grow in steps, unless so many elements are added that even twice the capacity isn't enough.
    if (required >= doubled)
        return required;
    const bool needsSeveralSteps = required >= alloc + chunk;
    if (needsSeveralSteps)
        return (required + chunk - 1) / chunk * chunk;      // rounded up to a multiple of the step
    const bool isStepTooSmall = required >= size_t(chunk) * 16;
    if (isStepTooSmall)
        chunk *= 2;
    return alloc + chunk;
}

void TBitArray::Set(u32 bit, bool value) { SetBits(bit, 1, value); }

void TBitArray::SetBytes(const void* source, size_t size) {
    size_t wordCount = (size + 3) / 4;
    m_words.Clear();
    m_words.SetCountZeroed(wordCount);
    MemCopy(m_words.Data(), source, size);
    RemoveTrailingZeroWords();
}

void TBitArray::OrWith(const TBitArray& other) {
    m_words.SetCountZeroed(other.m_words.Count());
    for (u32 i = 0; i < other.m_words.Count(); ++i)
        m_words[i] |= other.m_words[i];
}

// Searches for a set bit in the words after they have been inverted with `invertMask`.
s32 TBitArray::Find(u32 startWord, u32 firstMask, u32 invertMask) const {
    u32 mask = firstMask;
    for (u32 i = startWord; i < m_words.Count(); ++i) {
        if (const u32 bits = (m_words[i] ^ invertMask) & mask)
            return s32(i * 32 + u32(std::countr_zero(bits)));
        mask = ~0u;                                         // `firstMask` is only for the first word
    }
    return -1;
}

void TBitArray::SetBits(u32 position, u32 width, u32 value) {
    ASSERT(width >= 1 && width <= 32);
    ASSERT(width == 32 || value >> width == 0);
    u32 first = position / 32;
    u32 last = u32((u64(position) + width - 1) / 32);
    m_words.SetCountZeroed(size_t(last) + 1);               // keeps the words after the field, if there are any

    // Shifted to its position, the field may extend into the next word.
    u32 shift = position % 32;
    u64 mask = (~u64(0) >> (64 - width)) << shift;
    u64 field = u64(value) << shift;
    m_words[first] = (m_words[first] & ~u32(mask)) | u32(field);
    if (last != first)
        m_words[last] = (m_words[last] & ~u32(mask >> 32)) | u32(field >> 32);
    RemoveTrailingZeroWords();
}

u32 TBitArray::GetBits(u32 position, u32 width) const {
    ASSERT(width >= 1 && width <= 32);
    auto getWord = [&](size_t i) -> u64 { return i < m_words.Count() ? m_words[i] : 0; };
    u64 bits = (getWord(position / 32) | getWord(size_t(position / 32) + 1) << 32) >> (position % 32);
    return u32(bits & (~u64(0) >> (64 - width)));
}

void TBitArray::RemoveTrailingZeroWords() {
    while (!m_words.IsEmpty() && m_words.Last() == 0)
        m_words.Truncate(m_words.Count() - 1);
}
