#include "Base/rtl/Pool.h"

#include "Base/rtl/Mem.h"

void Pool::Grow(size_t elementSize, const char* tag) {
    ASSERT(elementSize >= sizeof(void*));
    // The first block has space for 256 bytes of elements. Each further block is twice as large, up to 32 KB or 512
    // elements, whichever is more.
    size_t minCount = std::max<size_t>(1, 256 / elementSize);
    size_t maxCount = std::max<size_t>(512, 32768 / elementSize);
    m_newestBlockCapacity = u32(std::clamp<size_t>(size_t(m_newestBlockCapacity) * 2, minCount, maxCount));

    Block* block = static_cast<Block*>(MemAlloc(sizeof(Block) + elementSize * m_newestBlockCapacity, 0, tag, 0));
    block->previous = m_blockList;
    m_blockList = block;
    char* elements = reinterpret_cast<char*>(block + 1);
    for (u32 i = 0; i < m_newestBlockCapacity; ++i)
        Free(elements + i * elementSize);
}

void Pool::Destroy() {
    while (m_blockList)
        MemFree(std::exchange(m_blockList, m_blockList->previous));
    m_freeList = nullptr;
    m_newestBlockCapacity = 0;
}
