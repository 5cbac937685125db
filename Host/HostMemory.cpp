#include "Host/HostMemory.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <malloc.h>
#include <sys/mman.h>
#include <sys/syscall.h>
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

namespace {

// Copies memory that may not be readable.
class Pipe {
public:
    Pipe() : m_isOpen(pipe2(m_ends, O_CLOEXEC | O_NONBLOCK) == 0) {}
    ~Pipe() {
        if (m_isOpen) {
            close(m_ends[0]);
            close(m_ends[1]);
        }
    }
    Pipe(const Pipe&) = delete;
    Pipe& operator=(const Pipe&) = delete;

    // Writes the memory into the pipe and reads it again. For an invalid address, the kernel returns an error, while a
    // normal access would crash. Uses syscall(), because sanitizers replace write() and read() with functions that
    // access the memory themselves.
    bool Copy(void* out, uintptr_t from, size_t bytes) const {
        return m_isOpen && syscall(SYS_write, m_ends[1], from, bytes) == ssize_t(bytes) &&
               syscall(SYS_read, m_ends[0], out, bytes) == ssize_t(bytes);
    }

private:
    int m_ends[2];
    bool m_isOpen;
};

constexpr uintptr_t PAGE_SIZE = 4096;

// Returns how many of the bytes are on the same page as the first.
size_t GetSizeOnPage(uintptr_t from, size_t bytes) {
    return std::min(bytes, size_t(PAGE_SIZE - from % PAGE_SIZE));
}

} // namespace

bool HostMemoryCopy(void* out, const void* address, u32 bytes) {
    const Pipe pipe;
    uintptr_t from = reinterpret_cast<uintptr_t>(address);
    for (size_t remaining = bytes; remaining;) {
        const size_t size = GetSizeOnPage(from, remaining);
        if (!pipe.Copy(out, from, size))
            return false;
        out = static_cast<u8*>(out) + size;
        from += size;
        remaining -= size;
    }
    return true;
}

bool HostMemoryReadable(const void* address, u32 bytes) {
    const Pipe pipe;
    uintptr_t from = reinterpret_cast<uintptr_t>(address);
    for (size_t remaining = bytes; remaining;) {
        u8 ignored;
        if (!pipe.Copy(&ignored, from, 1))
            return false;
        const size_t size = GetSizeOnPage(from, remaining);
        from += size;
        remaining -= size;
    }
    return true;
}

// Gets the total and free size of the physical memory and the swap space, in bytes.
static void ReadMemInfo(HostMemoryInfo& out, u64& swap, u64& swapFree) {
    const struct { const char* name; u64& value; } fields[] = {
        {"MemTotal:", out.physical}, {"MemAvailable:", out.physicalFree}, {"SwapTotal:", swap}, {"SwapFree:", swapFree},
    };
    FILE* file = std::fopen("/proc/meminfo", "re");
    if (!file)
        return;
    char line[128];
    while (std::fgets(line, sizeof line, file)) {
        for (const auto& field : fields) {
            unsigned long long kib;
            if (std::strncmp(line, field.name, std::strlen(field.name)) == 0 &&
                std::sscanf(line + std::strlen(field.name), "%llu", &kib) == 1)
                field.value = u64(kib) * 1024;
        }
    }
    std::fclose(file);
}

void HostMemoryGetInfo(HostMemoryInfo& out) {
    out = {};
    u64 swap = 0, swapFree = 0;
    ReadMemInfo(out, swap, swapFree);
    out.page = out.physical + swap;
    out.pageFree = out.physicalFree + swapFree;

    // A process has an address space of 47 bits. The first number in statm is the used part, in pages.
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
