#include "Base/rtl/Mem.h"

#include "Base/Platform/EdError.h"
#include "Base/rtl/Log.h"
#include "Host/HostDialog.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"
#include "Host/HostMemory.h"
#include "Host/HostThread.h"

#include <atomic>
#include <cstdlib>
#include <new>

namespace {

// Uses the heap of the C library. It has no list of its blocks, so ExeHeapWalk finds none.
class ExeHeapCliRelease final : public ExeHeap {
public:
    void* ExeHeapAlloc(size_t size, u32 flags, const char* file, int line) override {
        ASSERT(size <= MEM_SIZE_MAX);
        void* block = flags & MEM_FLAG_ZERO ? std::calloc(size, 1) : std::malloc(size);
        if (!block)
            MemOutOfMemory(file, line);
        return block;
    }

    void* ExeHeapRealloc(void* block, size_t size, u32 flags, const char* file, int line) override {
        if (!block)
            return ExeHeapAlloc(size, flags, file, line);
        ASSERT(size > 0 && size <= MEM_SIZE_MAX);
        if (flags & MEM_FLAG_IN_PLACE)
            return HostHeapExpand(block, size);
        void* moved = std::realloc(block, size);
        if (!moved)
            MemOutOfMemory(file, line);
        return moved;
    }

    void ExeHeapFree(void* block) override { std::free(block); }
    size_t ExeHeapSize(const void* block) override { return HostHeapSize(block); }
    void ExeHeapWalk(BlockProc, void*) override {}
};

constinit ExeHeapCliRelease s_releaseHeap;
constinit ExeHeap* s_heap = &s_releaseHeap;
constinit std::atomic<bool> s_outOfMemory = false;
constinit std::atomic<bool> s_leakReportDisabled = false;

// Writes a line for each allocated block to a file, which is only created if there is a block.
struct BlockReport {
    const char16_t* reportName;
    bool            showBlocks;    // also show each block in a message box, until the player cancels one
    bool            wasOpened = false;
    HostFile*       file = nullptr;
    u64             offset = 0;

    ~BlockReport() {
        if (file)
            HostFileClose(file);
    }

    void Run() { s_heap->ExeHeapWalk(WriteBlock, this); }

    // Returns whether to show further message boxes. The file gets all blocks in any case (see ExeHeap::BlockProc).
    static bool WriteBlock(void* context, const void* block, size_t size, const char* sourceFile, int line) {
        BlockReport& report = *static_cast<BlockReport*>(context);
        report.Open();
        const char* fileName = StrFindCharRev(sourceFile, '/');
        char text[512];
        u32 length = StrPrintf(text, std::size(text), "offset %p size %u %s:%d\r\n", block, size,
                               fileName ? fileName + 1 : sourceFile, line);
        if (report.file)
            report.offset += HostFileWriteAt(report.file, report.offset, text, length);
        if (report.showBlocks) {
            constexpr bool isError = true, withCancel = true;
            constexpr u32 okButton = 1;
            const u32 answer = HostMessageBox(StrFromUtf8(text).c_str(), u"Memory error", isError, withCancel);
            report.showBlocks = answer == okButton;
        }
        return report.showBlocks;
    }

    void Open() {
        if (wasOpened)
            return;
        wasOpened = true;
        if (showBlocks)
            EdLowerTopmostWindow();
        file = HostFileOpen(reportName, HostFileWrite | HostFileCreate | HostFileReplace | HostFileShareRead);
        if (!file)
            LogPrintf(LOG_ERROR, "Unable to create file '%S' (%u)", reportName, HostErrorGet());
    }
};

// Created first, so that it is destroyed last: after all other static objects have freed their memory.
struct LeakReport {
    ~LeakReport() {
        if (!s_leakReportDisabled)
            BlockReport{u"MemLeak.log", true}.Run();
    }
};
__attribute__((init_priority(101))) LeakReport s_leakReport;

}

void* MemAlloc(size_t size, u32 flags, const char* file, int line) {
    return s_heap->ExeHeapAlloc(size, flags, file, line);
}

void* MemRealloc(void* block, size_t size, u32 flags, const char* file, int line) {
    return s_heap->ExeHeapRealloc(block, size, flags, file, line);
}

void* MemDup(const void* source, size_t size, u32 flags, const char* file, int line) {
    void* block = MemAlloc(size, flags, file, line);
    MemCopy(block, source, size);
    return block;
}

void MemFree(void* block) {
    if (block)
        s_heap->ExeHeapFree(block);
}

size_t MemSize(const void* block) { return s_heap->ExeHeapSize(block); }

void MemOutOfMemory(const char* file, int line) {
    // If another thread is already writing the report, only end this thread.
    if (s_outOfMemory.exchange(true))
        HostThreadExit(1);
    BlockReport{u"MemErr.log", false}.Run();
    EdAssertFailed("Out of memory", file, line);
}

void MemDisableLeakReport() { s_leakReportDisabled = true; }

ExeHeap& MemSetHeap(ExeHeap& heap) { return *std::exchange(s_heap, &heap); }

void MemGetStatus(MemStatus* status) {
    HostMemoryInfo info;
    HostMemoryGetInfo(info);
    auto toMegabytes = [](u64 bytes) { return u32(std::min<u64>(bytes >> 20, ~0u)); };
    *status = {toMegabytes(info.physical), toMegabytes(info.physicalFree), toMegabytes(info.page),
               toMegabytes(info.pageFree), toMegabytes(info.space),       toMegabytes(info.spaceFree),
               info.load};
}

// `new` and the standard containers use the same heap as MemAlloc. Sanitizers have their own operators. Those of the
// address sanitizer also detect mismatched deletes.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
void* operator new(size_t size) { return MemAlloc(size, 0, "new", 0); }
void* operator new[](size_t size) { return MemAlloc(size, 0, "new", 0); }
void operator delete(void* block) noexcept { MemFree(block); }
void operator delete[](void* block) noexcept { MemFree(block); }
void operator delete(void* block, size_t) noexcept { MemFree(block); }
void operator delete[](void* block, size_t) noexcept { MemFree(block); }
#endif
