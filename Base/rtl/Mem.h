#pragma once
#include "Base/rtl/Types.h"

#include <cstring>

// The heap used by the whole program. Allocations never fail: if memory runs out, the program reports the caller and
// the size, and exits.

enum : u32 {
    MEM_FLAG_IN_PLACE = 1,    // don't move the block when resizing it; return null if that is impossible
    MEM_FLAG_ZERO = 2,        // fill a new block with zeros
};

// The largest block. A larger request is a bug, not a lack of memory.
inline constexpr size_t MEM_SIZE_MAX = 0x7FFFFFFE;

void* MemAlloc(size_t size, u32 flags = 0, const char* file = __builtin_FILE(), int line = __builtin_LINE());
// Allocates a new block if `block` is null. When a block grows, the new bytes are not cleared.
void* MemRealloc(void* block, size_t size, u32 flags = 0, const char* file = __builtin_FILE(),
                 int line = __builtin_LINE());
void* MemDup(const void* source, size_t size, u32 flags = 0, const char* file = __builtin_FILE(),
             int line = __builtin_LINE());
void MemFree(void* block);
size_t MemSize(const void* block);    // usable size, which may be larger than requested

[[noreturn]] void MemOutOfMemory(const char* file = __builtin_FILE(), int line = __builtin_LINE());

// Call this before an abnormal exit, which doesn't free all memory, so that the rest isn't reported as leaked.
void MemDisableLeakReport();

struct MemStatus {
    u32 physicalMb, physicalFreeMb;
    u32 pageFileMb, pageFileFreeMb;
    u32 addressSpaceMb, addressSpaceFreeMb;
    u32 loadPercent;
};
void MemGetStatus(MemStatus* status);

// The ranges may overlap.
inline size_t MemCopy(void* target, const void* source, size_t size) {
    if (size)
        std::memmove(target, source, size);
    return size;
}
inline void* MemMove(void* target, const void* source, size_t size) {
    return size ? std::memmove(target, source, size) : target;
}
inline void MemFill(void* target, u8 value, size_t size) {
    if (size)
        std::memset(target, value, size);
}
inline void MemZero(void* target, size_t size) { MemFill(target, 0, size); }

// Returns -1, 0 or 1. Bytes are compared as unsigned.
inline int MemCompare(const void* a, const void* b, size_t size) {
    int order = size ? std::memcmp(a, b, size) : 0;
    return (order > 0) - (order < 0);
}

// The layer below the heap functions. It can be replaced, for example by one that keeps a list of its blocks. Then the
// program lists all blocks that are still allocated when it exits ("MemLeak.log") or runs out of memory ("MemErr.log").
class ExeHeap {
public:
    // ExeHeapWalk calls this for each allocated block. It has to ignore the result: false only means that the player
    // wants to see no more message boxes.
    using BlockProc = bool (*)(void* context, const void* block, size_t size, const char* file, int line);

    virtual void* ExeHeapAlloc(size_t size, u32 flags, const char* file, int line) = 0;
    virtual void* ExeHeapRealloc(void* block, size_t size, u32 flags, const char* file, int line) = 0;
    virtual void ExeHeapFree(void* block) = 0;
    virtual size_t ExeHeapSize(const void* block) = 0;
    virtual void ExeHeapWalk(BlockProc callback, void* context) = 0;

protected:
    ~ExeHeap() = default;
};
ExeHeap& MemSetHeap(ExeHeap& heap);    // returns the previous heap, which still owns its blocks
