#include "Base/Archive/ArchiveSpace.h"

#include <algorithm>

void ArchiveSpace::InsertFreeExtent(const Extent& extent) {
    m_byOffset.Insert(extent);
    m_bySize.Insert(extent);
}

void ArchiveSpace::RemoveFreeExtent(const Extent& extent) {
    const bool wasFree = m_byOffset.Remove(extent) && m_bySize.Remove(extent);
    ASSERT(wasFree);
}

bool ArchiveSpace::Rebuild(u32 sectorSize, std::vector<Extent> used) {
    m_sectorSize = sectorSize;
    m_end = 0;
    m_byOffset.Clear();
    m_bySize.Clear();
    m_freed.clear();
    m_retired.clear();

    // The gaps between the extents in use are free.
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

// Returns the smallest free extent that is large enough. If several extents fit exactly, returns the one with the
// lowest offset. If none fits exactly, returns any one of the smallest.
ArchiveSpace::Extent ArchiveSpace::FindBestFit(u64 neededSize) const {
    // The search tree is ordered by size, then by offset. After an extent that is large enough, the search continues
    // with the extents before it. So each match is smaller than the previous match, or has the same size and a lower
    // offset.
    constexpr int searchAfter = 1, searchBefore = -1;
    Extent best = {0, 0};
    m_bySize.Find([&](const Extent& extent) {
        if (extent.size < neededSize)
            return searchAfter;
        const bool isExactFit = extent.size == neededSize;
        const bool isSmaller = !best.size || extent.size < best.size;
        // If the extent is as large as `best`, and neither fits exactly, it doesn't matter which one is used.
        if (isExactFit || isSmaller)
            best = extent;
        return searchBefore;
    });
    return best;
}

u64 ArchiveSpace::Allocate(u32 size) {
    const u64 neededSize = RoundUp(size);
    const Extent best = FindBestFit(neededSize);
    if (!best.size) {
        const u64 offset = m_end;
        m_end += neededSize;
        return offset;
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

ArchiveSpace::Extent ArchiveSpace::FindFreeExtentBefore(u64 offset) const {
    Extent best = {0, 0};
    m_byOffset.Find([&](const Extent& extent) {
        if (extent.offset > offset)
            return -1;                      // continue with lower offsets
        best = extent;
        return 1;                           // continue with higher offsets, which are closer
    });
    return best;
}

ArchiveSpace::Extent ArchiveSpace::FindFreeExtentAt(u64 offset) const {
    const Extent* extent = m_byOffset.Find([&](const Extent& other) { return CompareOffsets({offset, 0}, other); });
    return extent ? *extent : Extent{0, 0};
}

// Adds extents to the free space. Each is joined with the free extents directly before and after it.
void ArchiveSpace::AddFreeExtents(std::vector<Extent>& freed) {
    // If several extents have the same size, the order of insertion may decide which of them FindBestFit returns. Sort
    // the extents, so that the order in which they were freed doesn't matter.
    std::ranges::sort(freed, {}, &Extent::offset);
    for (Extent extent : freed) {
        const Extent before = FindFreeExtentBefore(extent.offset);
        if (before.size && before.End() == extent.offset) {
            RemoveFreeExtent(before);
            extent = {before.offset, before.size + extent.size};
        }
        const Extent after = FindFreeExtentAt(extent.End());
        if (after.size) {
            RemoveFreeExtent(after);
            extent.size += after.size;
        }
        if (extent.End() == m_end)
            m_end = extent.offset;          // the file ends earlier now
        else
            InsertFreeExtent(extent);
    }
}
