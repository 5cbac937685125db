#include "Base/Archive/ArchiveSpace.h"

#include <algorithm>

void ArchiveSpace::Insert(const Extent& extent) {
    m_byOffset.Insert(extent);
    m_bySize.Insert(extent);
}

void ArchiveSpace::Remove(const Extent& extent) {
    ASSERT(m_byOffset.Remove(extent) && m_bySize.Remove(extent));
}

bool ArchiveSpace::Rebuild(u32 sectorSize, std::vector<Extent> used) {
    m_sectorSize = sectorSize;
    m_end = 0;
    m_byOffset.Clear();
    m_bySize.Clear();
    m_freed.clear();
    m_retired.clear();

    std::ranges::sort(used, {}, &Extent::offset);
    for (const Extent& extent : used) {
        if (extent.offset < m_end)
            return false;
        if (extent.offset > m_end)
            Insert({m_end, extent.offset - m_end});
        m_end = extent.offset + RoundUp(extent.size);
    }
    return true;
}

u64 ArchiveSpace::Allocate(u32 size) {
    const u64 need = RoundUp(size);

    // The smallest extent that is large enough; of several that fit exactly the first in the file.
    Extent best = {0, 0};
    m_bySize.Find([&](const Extent& extent) {
        if (extent.size < need)
            return 1;
        if (extent.size == need || !best.size || extent.size < best.size)
            best = extent;
        return -1;
    });
    if (!best.size) {
        m_end += need;
        return m_end - need;
    }
    Remove(best);
    if (best.size > need)
        Insert({best.offset + need, best.size - need});
    return best.offset;
}

void ArchiveSpace::BeginCommit() {
    ASSERT(m_retired.empty());
    m_retired.swap(m_freed);
}

void ArchiveSpace::EndCommit() {
    Merge(m_retired);
    m_retired.clear();
}

void ArchiveSpace::Merge(std::vector<Extent>& freed) {
    std::ranges::sort(freed, {}, &Extent::offset);
    for (Extent extent : freed) {
        // A free neighbour in front of it and one behind it are joined with it.
        Extent before = {0, 0}, after = {0, 0};
        m_byOffset.Find([&](const Extent& other) {
            if (other.offset > extent.offset)
                return -1;
            if (!before.size || other.offset > before.offset)
                before = other;
            return 1;
        });
        if (before.size && before.End() == extent.offset) {
            Remove(before);
            extent = {before.offset, before.size + extent.size};
        }
        m_byOffset.Find([&](const Extent& other) {
            if (other.offset == extent.End())
                after = other;
            return other.offset == extent.End() ? 0 : extent.End() < other.offset ? -1 : 1;
        });
        if (after.size) {
            Remove(after);
            extent.size += after.size;
        }
        if (extent.End() == m_end)
            m_end = extent.offset;
        else
            Insert(extent);
    }
}
