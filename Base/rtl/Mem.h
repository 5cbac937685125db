#pragma once
#include "Base/rtl/Types.h"

#include <cstring>

// The heap that all of the program uses. An allocation never fails: when memory runs out, the program
// reports who asked for how much and ends.

enum : u32 {
    MEM_FLAG_IN_PLACE = 1,    // a resize may not move the block; it returns null when it would have to
    MEM_FLAG_ZERO = 2,        // a new block is filled with zeros
};

// The largest block; a larger request is a mistake of the caller, not a lack of memory.
inline constexpr size_t MEM_SIZE_MAX = 0x7FFFFFFE;

void* MemAlloc(size_t size, u32 flags = 0, const char* file = __builtin_FILE(), int line = __builtin_LINE());
// A null block is allocated anew. The bytes that a block grows by are not cleared.
void* MemRealloc(void* block, size_t size, u32 flags = 0, const char* file = __builtin_FILE(),
                 int line = __builtin_LINE());
void* MemDup(const void* source, size_t size, u32 flags = 0, const char* file = __builtin_FILE(),
             int line = __builtin_LINE());
void MemFree(void* block);
size_t MemSize(const void* block);    // what the block can hold, which may be more than was asked for

[[noreturn]] void MemOutOfMemory(const char* file = __builtin_FILE(), int line = __builtin_LINE());

// For the paths that end the program abnormally: what is still allocated then is no leak.
void MemDisableLeakReport();

struct MemStatus {
    u32 physicalMb, physicalFreeMb;
    u32 pageFileMb, pageFileFreeMb;
    u32 addressSpaceMb, addressSpaceFreeMb;
    u32 loadPercent;
};
void MemGetStatus(MemStatus* out);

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

// -1, 0 or 1; bytes compare unsigned.
inline int MemCompare(const void* a, const void* b, size_t size) {
    int order = size ? std::memcmp(a, b, size) : 0;
    return (order > 0) - (order < 0);
}

// What the heap is built on. Another layer can take its place, for instance one that records its blocks: then
// the program lists what is still allocated when it ends ("MemLeak.log") or runs out of memory ("MemErr.log").
class ExeHeap {
public:
    // Called with each live block; returns whether the walk's user still wants to be asked about more.
    using BlockProc = bool (*)(void* context, const void* block, size_t size, const char* file, int line);

    virtual void* ExeHeapAlloc(size_t size, u32 flags, const char* file, int line) = 0;
    virtual void* ExeHeapRealloc(void* block, size_t size, u32 flags, const char* file, int line) = 0;
    virtual void ExeHeapFree(void* block) = 0;
    virtual size_t ExeHeapSize(const void* block) = 0;
    virtual void ExeHeapWalk(BlockProc proc, void* context) = 0;

protected:
    ~ExeHeap() = default;
};
ExeHeap& MemSetHeap(ExeHeap& heap);    // the one before; it still owns what it has given out
