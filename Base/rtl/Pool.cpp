#include "Base/rtl/Pool.h"

#include "Base/rtl/Mem.h"

void Pool::Grow(size_t elementSize, const char* tag) {
    ASSERT(elementSize >= sizeof(void*));
    // From 256 bytes' worth of elements up to 32 KB, at least one and at most 512 when they are large.
    size_t least = std::max<size_t>(1, 256 / elementSize);
    size_t most = std::max<size_t>(512, 32768 / elementSize);
    m_blockCount = u32(std::clamp<size_t>(size_t(m_blockCount) * 2, least, most));

    Block* block = static_cast<Block*>(MemAlloc(sizeof(Block) + elementSize * m_blockCount, 0, tag, 0));
    block->previous = m_blockList;
    m_blockList = block;
    char* elements = reinterpret_cast<char*>(block + 1);
    for (u32 i = 0; i < m_blockCount; ++i)
        Free(elements + i * elementSize);
}

void Pool::Destroy() {
    while (m_blockList)
        MemFree(std::exchange(m_blockList, m_blockList->previous));
    m_freeList = nullptr;
    m_blockCount = 0;
}
