#include "Base/rtl/Space.h"

#include "Base/rtl/Hash.h"
#include "Base/rtl/PriQ.h"

#include <mutex>

namespace {

constexpr size_t MAX_CACHED_SIZE = 65'536;    // larger blocks are returned to the heap immediately

// Describes a block, which is in use or free.
struct SpaceBlock {
    void*     data;
    size_t    size;
    CPriQNode freeLink;
    THashLink hashLink;

    ~SpaceBlock() { MemFree(data); }
};

bool IsLarger(const SpaceBlock& a, const SpaceBlock& b) { return a.size > b.size; }

class SpaceCache {
public:
    // All other threads have ended by now, so a block that is still in use was never freed.
    ~SpaceCache() {
        for (SpaceBlock& block : m_blocks)
            ASSERT(block.freeLink.IsQueued());
        m_blocks.DeleteAll();
    }

    void* Alloc(size_t size) {
        std::lock_guard guard(m_lock);
        if (m_free.IsEmpty() || size > MAX_CACHED_SIZE)
            return Add(new SpaceBlock{MemAlloc(size), size});

        // Use the largest free block. It is large enough for most requests.
        SpaceBlock* block = m_free.Pop();
        if (block->size >= size)
            return block->data;
        // Enlarge it. `m_blocks` finds blocks by their address, which may change, so the block has to be added again.
        m_blocks.Remove(block);
        if (!MemRealloc(block->data, size, MEM_FLAG_IN_PLACE)) {
            MemFree(block->data);
            block->data = MemAlloc(size);
        }
        block->size = size;
        return Add(block);
    }

    void Free(void* data) {
        std::lock_guard guard(m_lock);
        SpaceBlock* block = m_blocks.Find(data);
        ASSERT(block != nullptr);
        if (block->size <= MAX_CACHED_SIZE)
            m_free.Push(block);
        else
            delete block;
    }

private:
    void* Add(SpaceBlock* block) {
        m_blocks.Add(block);
        return block->data;
    }

    std::mutex                                                    m_lock;
    THash<SpaceBlock, &SpaceBlock::data, &SpaceBlock::hashLink>   m_blocks;
    TPriQ<SpaceBlock, &SpaceBlock::freeLink, IsLarger>            m_free;
};

SpaceCache& GetCache() {
    static SpaceCache cache;
    return cache;
}

}

void* SpaceAlloc(size_t size, bool zero) {
    ASSERT(size > 0);
    void* data = GetCache().Alloc(size);
    if (zero)
        MemZero(data, size);
    return data;
}

void SpaceFree(void* block) { GetCache().Free(block); }
