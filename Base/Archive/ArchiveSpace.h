#pragma once
#include "Base/Archive/ArchiveFormat.h"
#include "Base/rtl/BTree.h"

#include <vector>

// Keeps track of the sectors in use. Freed sectors stay untouched until the first commit that no longer needs them is
// complete.
class ArchiveSpace {
public:
    struct Extent {
        u64 offset;
        u64 size;
        u64 End() const { return offset + size; }
    };

    // Starts over with these extents in use and everything between them free. Returns false if they overlap.
    bool Rebuild(u32 sectorSize, std::vector<Extent> used);

    u64  Allocate(u32 size);
    void Free(u64 offset, u32 size) { m_freed.push_back({offset, RoundUp(size)}); }

    // Space that was freed before a commit began can be used again when the commit ends.
    void BeginCommit();
    void EndCommit();

    u64 End() const { return m_end; }       // end of the last sector in use
    u64 RoundUp(u64 size) const { return (size + m_sectorSize - 1) & ~u64(m_sectorSize - 1); }

private:
    static int ByOffset(const Extent& a, const Extent& b) { return (a.offset > b.offset) - (a.offset < b.offset); }
    static int BySize(const Extent& a, const Extent& b) {
        return a.size != b.size ? (a.size > b.size ? 1 : -1) : ByOffset(a, b);
    }

    void Insert(const Extent& extent);
    void Remove(const Extent& extent);
    void Merge(std::vector<Extent>& freed);

    u32 m_sectorSize = ArchiveSectorSize;
    u64 m_end = 0;
    TBTree<Extent, ByOffset> m_byOffset;
    TBTree<Extent, BySize> m_bySize;
    std::vector<Extent> m_freed;            // since the last commit began
    std::vector<Extent> m_retired;          // freed by the commit in progress
};
