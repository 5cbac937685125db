#pragma once
#include "Base/Archive/ArchiveFormat.h"
#include "Base/rtl/BTree.h"

#include <vector>

// Allocates space in the archive file. Freed space isn't used again until a commit has written tables that no longer
// refer to it, so the last committed state always stays intact.
class ArchiveSpace {
public:
    struct Extent {
        u64 offset;
        u64 size;
        u64 End() const { return offset + size; }
    };

    // Resets everything: these extents are in use, the gaps between them are free. Returns false if extents overlap.
    bool Rebuild(u32 sectorSize, std::vector<Extent> used);

    u64  Allocate(u32 size);
    void Free(u64 offset, u32 size) { m_freed.push_back({offset, RoundUp(size)}); }

    // Space that was freed before a commit began can be used again when the commit ends.
    void BeginCommit();
    void EndCommit();

    u64 End() const { return m_end; }       // end of the last sector in use
    u64 RoundUp(u64 size) const { return (size + m_sectorSize - 1) & ~u64(m_sectorSize - 1); }

private:
    static int CompareOffsets(const Extent& a, const Extent& b) {
        return (a.offset > b.offset) - (a.offset < b.offset);
    }
    static int CompareSizes(const Extent& a, const Extent& b) {
        if (a.size != b.size)
            return a.size > b.size ? 1 : -1;
        return CompareOffsets(a, b);
    }

    void InsertFreeExtent(const Extent& extent);
    void RemoveFreeExtent(const Extent& extent);
    // The Find functions return an extent of size 0 if there is none.
    Extent FindBestFit(u64 neededSize) const;
    Extent FindFreeExtentBefore(u64 offset) const;
    Extent FindFreeExtentAt(u64 offset) const;
    void AddFreeExtents(std::vector<Extent>& freed);

    u32 m_sectorSize = ArchiveSectorSize;
    u64 m_end = 0;
    TBTree<Extent, CompareOffsets> m_byOffset;
    TBTree<Extent, CompareSizes> m_bySize;
    std::vector<Extent> m_freed;            // since the last commit began; not reusable yet
    std::vector<Extent> m_retired;          // freed before the current commit began; reusable when it ends
};
