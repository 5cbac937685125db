#pragma once
#include "Base/rtl/Types.h"

// Memory of the process and of the machine.

size_t HostHeapSize(const void* block);               // usable size of a malloc block
void*  HostHeapExpand(void* block, size_t size);      // returns the block if `size` fits its usable size, else null
void*  HostPagesAlloc(size_t bytes);                  // zeroed pages, without using the heap
void   HostPagesFree(void* pages, size_t bytes);
// These two functions accept any address, and can be called in a HostFaultFilter.
bool   HostMemoryReadable(const void* address, u32 bytes);
bool   HostMemoryCopy(void* out, const void* address, u32 bytes);      // false if not all bytes can be read
struct HostMemoryInfo { u64 physical, physicalFree, page, pageFree, space, spaceFree; u32 load; };
void   HostMemoryGetInfo(HostMemoryInfo& out);        // bytes; load in percent
