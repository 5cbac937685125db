#include "Base/rtl/IdCache.h"

#include <bit>
#include <span>

// Returns the slot that contains the id, or the empty slot where it belongs. At least one slot is always empty.
u32* IdCache::FindSlot(u32 id) const {
    u32 mask = m_slots.Count() - 1;
    u32 slot = id & mask;
    while (m_slots[slot] != 0 && m_slots[slot] != id)
        slot = (slot + 1) & mask;
    return const_cast<u32*>(&m_slots[slot]);
}

void IdCache::Reserve(size_t idCount) {
    if (m_count != 0)
        return;
    size_t size = std::bit_ceil(std::max<size_t>(idCount * 2, 2));
    if (size != m_slots.Alloc())
        m_slots.Reallocate(size, 0);
    m_slots.Truncate(0);
    m_slots.SetCountZeroed(size);
}

bool IdCache::Insert(u32 id) {
    u32 oldCount = m_count;
    InsertMany(1, &id);
    return m_count != oldCount;
}

void IdCache::InsertMany(size_t newCount, const u32* ids) {
    // Keep more than a third of the slots empty. If that isn't possible, move the ids to a larger table.
    if ((m_count + newCount) * 3 >= size_t(m_slots.Count()) * 2) {
        TArray<u32> oldSlots = std::move(m_slots);
        const size_t oldCount = m_count;
        m_count = 0;
        Reserve(oldCount + newCount);
        for (u32 id : oldSlots)
            if (id != 0) {
                *FindSlot(id) = id;
                ++m_count;
            }
    }
    for (const u32 id : std::span(ids, newCount)) {
        ASSERT(id != 0);
        u32* slot = FindSlot(id);
        const bool isNew = *slot == 0;
        if (isNew)
            ++m_count;
        *slot = id;
    }
}

bool IdCache::Contains(u32 id) const { return m_count != 0 && *FindSlot(id) == id; }

void IdCache::Clear() {
    m_count = 0;
    MemZero(m_slots.Data(), m_slots.Count() * sizeof(u32));
}
