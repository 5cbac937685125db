#pragma once
#include "Base/rtl/Array.h"

// A set of nonzero ids that is fast to fill, query and clear.
class IdCache {
public:
    u32 Count() const { return m_count; }
    u32 SlotCount() const { return m_slots.Count(); }

    // Makes space for this many ids if the set is empty. Otherwise does nothing.
    void Reserve(size_t idCount);
    void InsertMany(size_t count, const u32* ids);
    bool Insert(u32 id);    // returns true if the id is new
    bool Contains(u32 id) const;
    void Clear();           // keeps the memory

private:
    u32* FindSlot(u32 id) const;

    u32         m_count = 0;
    TArray<u32> m_slots;    // their number is a power of two; 0 is an empty slot
};
