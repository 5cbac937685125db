#pragma once
#include "Base/rtl/Array.h"

// A set of nonzero ids in one table, for sets that are filled, asked and cleared again and again.
class IdCache {
public:
    u32 Count() const { return m_count; }
    u32 SlotCount() const { return m_slots.Count(); }

    // Sizes an empty set for that many ids; a set in use stays as it is.
    void Reserve(size_t ids);
    void InsertMany(size_t count, const u32* ids);
    bool Insert(u32 id);    // whether it is new
    bool Contains(u32 id) const;
    void Clear();           // keeps the memory

private:
    u32* Probe(u32 id) const;

    u32         m_count = 0;
    TArray<u32> m_slots;    // a power of two of them; 0 is an empty one
};
