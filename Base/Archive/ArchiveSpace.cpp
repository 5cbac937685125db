#include "Base/Archive/ArchiveSpace.h"

#include <algorithm>

void ArchiveSpace::InsertFreeExtent(const Extent& extent) {
    m_byOffset.Insert(extent);
    m_bySize.Insert(extent);
}

void ArchiveSpace::RemoveFreeExtent(const Extent& extent) {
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
            InsertFreeExtent({m_end, extent.offset - m_end});
        m_end = extent.offset + RoundUp(extent.size);
    }
    return true;
}

u64 ArchiveSpace::Allocate(u32 size) {
    const u64 neededSize = RoundUp(size);

    // Find the smallest extent that is large enough. If several fit exactly, use the first one in the file.
    Extent best = {0, 0};
    m_bySize.Find([&](const Extent& extent) {
        if (extent.size < neededSize)
            return 1;
        if (extent.size == neededSize || !best.size || extent.size < best.size)
            best = extent;
        return -1;
    });
    if (!best.size) {
        m_end += neededSize;
        return m_end - neededSize;
    }
    RemoveFreeExtent(best);
    if (best.size > neededSize)
        InsertFreeExtent({best.offset + neededSize, best.size - neededSize});
    return best.offset;
}

void ArchiveSpace::BeginCommit() {
    ASSERT(m_retired.empty());
    m_retired.swap(m_freed);
}

void ArchiveSpace::EndCommit() {
    AddFreeExtents(m_retired);
    m_retired.clear();
}

void ArchiveSpace::AddFreeExtents(std::vector<Extent>& freed) {
    std::ranges::sort(freed, {}, &Extent::offset);
    for (Extent extent : freed) {
        // Join the extent with the free extents directly before and after it.
        Extent before = {0, 0}, after = {0, 0};
        m_byOffset.Find([&](const Extent& other) {
            if (other.offset > extent.offset)
                return -1;
            if (!before.size || other.offset > before.offset)
                before = other;
            return 1;
        });
        if (before.size && before.End() == extent.offset) {
            RemoveFreeExtent(before);
            extent = {before.offset, before.size + extent.size};
        }
        m_byOffset.Find([&](const Extent& other) {
            if (other.offset == extent.End()) {
                after = other;
                return 0;
            }
            return other.offset > extent.End() ? -1 : 1;
        });
        if (after.size) {
            RemoveFreeExtent(after);
            extent.size += after.size;
        }
        if (extent.End() == m_end)
            m_end = extent.offset;
        else
            InsertFreeExtent(extent);
    }
}
