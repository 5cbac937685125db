#include "Base/rtl/IdCache.h"

#include <bit>

// The slot that holds the id or would take it. The table is never full.
u32* IdCache::Probe(u32 id) const {
    u32 mask = m_slots.Count() - 1;
    u32 slot = id & mask;
    while (m_slots[slot] != 0 && m_slots[slot] != id)
        slot = (slot + 1) & mask;
    return const_cast<u32*>(&m_slots[slot]);
}

void IdCache::Reserve(size_t ids) {
    if (m_count != 0)
        return;
    size_t size = std::bit_ceil(std::max<size_t>(ids * 2, 2));
    if (size != m_slots.Alloc())
        m_slots.Reallocate(size, 0);
    m_slots.Truncate(0);
    m_slots.SetCountZeroed(size);
}

bool IdCache::Insert(u32 id) {
    u32 before = m_count;
    InsertMany(1, &id);
    return m_count != before;
}

void IdCache::InsertMany(size_t count, const u32* ids) {
    if ((m_count + count) * 3 >= size_t(m_slots.Count()) * 2) {
        // The present ids go into the new table first.
        TArray<u32> old = std::move(m_slots);
        m_count = 0;
        size_t present = size_t(std::count_if(old.begin(), old.end(), [](u32 id) { return id != 0; }));
        Reserve(present + count);
        for (u32 id : old)
            if (id != 0) {
                *Probe(id) = id;
                ++m_count;
            }
    }
    for (; count > 0; --count, ++ids) {
        ASSERT(*ids != 0);
        u32* slot = Probe(*ids);
        m_count += *slot == 0;
        *slot = *ids;
    }
}

bool IdCache::Contains(u32 id) const { return m_count != 0 && *Probe(id) == id; }

void IdCache::Clear() {
    m_count = 0;
    MemZero(m_slots.Data(), m_slots.Count() * sizeof(u32));
}
