#include "Host/HostMemory.h"

#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

size_t HostHeapSize(const void* block) {
    return malloc_usable_size(const_cast<void*>(block));
}

void* HostHeapExpand(void* block, size_t size) {
    return size <= malloc_usable_size(block) ? block : nullptr;
}

void* HostPagesAlloc(size_t bytes) {
    void* pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return pages == MAP_FAILED ? nullptr : pages;
}

void HostPagesFree(void* pages, size_t bytes) {
    if (pages)
        munmap(pages, bytes);
}

// The kernel copies a byte of each page into a pipe and refuses what it can't read, where a load would fault.
bool HostMemoryReadable(const void* address, u32 bytes) {
    if (!bytes)
        return true;
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0)
        return false;
    constexpr uintptr_t pageSize = 4096;
    const uintptr_t first = reinterpret_cast<uintptr_t>(address);
    const uintptr_t last = first + bytes - 1;
    bool readable = last >= first;
    for (uintptr_t at = first; readable && at <= last;) {
        char taken;
        readable = write(ends[1], reinterpret_cast<const void*>(at), 1) == 1 && read(ends[0], &taken, 1) == 1;
        const uintptr_t next = (at | (pageSize - 1)) + 1;
        if (next <= at)
            break;
        at = next;
    }
    close(ends[0]);
    close(ends[1]);
    return readable;
}

void HostMemoryGetInfo(HostMemoryInfo& out) {
    out = {};
    u64 swap = 0, swapFree = 0;
    const struct { const char* name; u64& value; } wanted[] = {
        {"MemTotal:", out.physical}, {"MemAvailable:", out.physicalFree}, {"SwapTotal:", swap}, {"SwapFree:", swapFree},
    };
    if (FILE* file = std::fopen("/proc/meminfo", "re")) {
        char line[128];
        while (std::fgets(line, sizeof line, file)) {
            for (const auto& field : wanted) {
                unsigned long long kib;
                if (std::strncmp(line, field.name, std::strlen(field.name)) == 0 &&
                    std::sscanf(line + std::strlen(field.name), "%llu", &kib) == 1)
                    field.value = u64(kib) * 1024;
            }
        }
        std::fclose(file);
    }
    out.page = out.physical + swap;
    out.pageFree = out.physicalFree + swapFree;

    // A process addresses 47 bits; the first number of statm is what it uses of them, in pages.
    out.space = out.spaceFree = u64(1) << 47;
    if (FILE* file = std::fopen("/proc/self/statm", "re")) {
        unsigned long long pages;
        if (std::fscanf(file, "%llu", &pages) == 1)
            out.spaceFree -= u64(pages) * u64(sysconf(_SC_PAGESIZE));
        std::fclose(file);
    }
    if (out.physical)
        out.load = u32(100 * (out.physical - out.physicalFree) / out.physical);
}
