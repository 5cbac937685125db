#include "Host/HostFault.h"
#include "Host/HostInternal.h"
#include "Host/HostMemory.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <memory>

#include <elf.h>
#include <errno.h>
#include <fcntl.h>
#include <link.h>
#include <linux/futex.h>
#include <pthread.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/procfs.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

// Code that can run in a HostFaultFilter uses nothing but system calls, because the fault may have happened in a heap
// function.

namespace {

constexpr u64 PAGE = 4096;
constexpr size_t SIGNAL_STACK = 256 * 1024;
constexpr u32 FILTER_SECONDS = 30;

struct Guard {
    HostFaultFilter filter;
    Guard* outer;
    sigjmp_buf returnPoint;
};

thread_local Guard* t_guard = nullptr;
thread_local bool t_isInFilter = false;
thread_local u64 t_stackLimit = 0;                  // the lowest address of this thread's stack
thread_local u64 t_guardSize = 0;                   // how far below it an overflow can reach
std::atomic<HostFaultFilter> g_globalFilter = nullptr;

void ContextFromSystem(HostContext& out, const ucontext_t& context) {
    const greg_t* registers = context.uc_mcontext.gregs;
    out = {};
    out.ax = u64(registers[REG_RAX]);
    out.bx = u64(registers[REG_RBX]);
    out.cx = u64(registers[REG_RCX]);
    out.dx = u64(registers[REG_RDX]);
    out.si = u64(registers[REG_RSI]);
    out.di = u64(registers[REG_RDI]);
    out.ip = u64(registers[REG_RIP]);
    out.sp = u64(registers[REG_RSP]);
    out.bp = u64(registers[REG_RBP]);
    for (int i = 0; i < 8; ++i)
        out.r[i] = u64(registers[REG_R8 + i]);
    out.flags = u32(registers[REG_EFL]);
    const u64 segments = u64(registers[REG_CSGSFS]);
    out.cs = u16(segments);
    out.gs = u16(segments >> 16);
    out.fs = u16(segments >> 32);
    out.ss = u16(segments >> 48);
}

void ContextToSystem(ucontext_t& out, const HostContext& context) {
    greg_t* registers = out.uc_mcontext.gregs;
    registers[REG_RAX] = greg_t(context.ax);
    registers[REG_RBX] = greg_t(context.bx);
    registers[REG_RCX] = greg_t(context.cx);
    registers[REG_RDX] = greg_t(context.dx);
    registers[REG_RSI] = greg_t(context.si);
    registers[REG_RDI] = greg_t(context.di);
    registers[REG_RIP] = greg_t(context.ip);
    registers[REG_RSP] = greg_t(context.sp);
    registers[REG_RBP] = greg_t(context.bp);
    for (int i = 0; i < 8; ++i)
        registers[REG_R8 + i] = greg_t(context.r[i]);
    registers[REG_EFL] = context.flags;
}

// Converts a signal to a fault code, with the address that couldn't be accessed.
void DescribeFault(HostFault& fault, int signal, const siginfo_t& info, const ucontext_t& context) {
    constexpr greg_t isWrite = 2;                     // a bit of the processor's error code
    ContextFromSystem(fault.context, context);
    fault.address = 0;
    fault.write = false;
    switch (signal) {
    case SIGSEGV: {
        fault.address = u64(info.si_addr);
        fault.write = context.uc_mcontext.gregs[REG_ERR] & isWrite;
        const bool isInGuard = fault.address < t_stackLimit && fault.address + t_guardSize >= t_stackLimit;
        fault.code = isInGuard ? HostFaultStack : HostFaultAccess;
        break;
    }
    case SIGBUS:
        fault.address = u64(info.si_addr);
        fault.code = HostFaultBus;
        break;
    case SIGFPE:
        fault.code = info.si_code == FPE_INTDIV || info.si_code == FPE_INTOVF ? HostFaultInteger : HostFaultFloat;
        break;
    case SIGTRAP:
        --fault.context.ip;                           // the processor is already after the instruction
        fault.code = HostFaultBreakpoint;
        break;
    case SIGILL:
        fault.code = HostFaultCode;
        break;
    default:
        fault.code = HostFaultAbort;
    }
}

void OnTimeout(int) {
    _exit(1);
}

// Calls the filter. Ends the process if that takes longer than FILTER_SECONDS. The filter can cause a fault itself, so
// this function can be called again while it runs. The time limit of the outer call then still applies.
s32 RunFilter(HostFaultFilter filter, HostFault& fault) {
    const bool isNested = t_isInFilter;
    struct sigaction timeout = {}, previous;
    if (!isNested) {
        timeout.sa_handler = OnTimeout;
        sigaction(SIGALRM, &timeout, &previous);
        alarm(FILTER_SECONDS);
    }
    // A fault in the filter must only reach guards that the filter itself has set.
    Guard* guards = t_guard;
    t_guard = nullptr;
    t_isInFilter = true;
    const s32 result = filter(fault);
    t_isInFilter = isNested;
    t_guard = guards;
    if (!isNested) {
        alarm(0);
        sigaction(SIGALRM, &previous, nullptr);
    }
    return result;
}

// Runs the filters, the innermost guard's first, until one handles the fault. Returns true if the program should
// continue with the registers in `fault`. Doesn't return if a filter leaves its guarded call: HostGuardedCall then
// returns false.
bool RunFilters(HostFault& fault) {
    for (Guard* guard = t_guard; guard; guard = guard->outer) {
        const s32 result = RunFilter(guard->filter, fault);
        const bool shouldContinue = result < 0;
        const bool shouldLeaveCall = result > 0;
        if (shouldContinue)
            return true;
        if (shouldLeaveCall) {
            t_guard = guard->outer;
            siglongjmp(guard->returnPoint, 1);
        }
    }
    if (t_isInFilter)                                 // the filter itself has caused a fault
        _exit(1);
    const HostFaultFilter globalFilter = g_globalFilter;
    return globalFilter && RunFilter(globalFilter, fault) < 0;
}

void OnFault(int signal, siginfo_t* info, void* rawContext) {
    const int savedErrno = errno;
    ucontext_t& context = *static_cast<ucontext_t*>(rawContext);
    HostFault fault;
    DescribeFault(fault, signal, *info, context);
    const bool shouldContinue = RunFilters(fault);
    if (shouldContinue) {
        ContextToSystem(context, fault.context);
        errno = savedErrno;
        return;
    }
    // End the process by the signal's default action.
    struct sigaction defaultAction = {};
    defaultAction.sa_handler = SIG_DFL;
    sigaction(signal, &defaultAction, nullptr);
    raise(signal);
}

void InstallHandlers() {
    static const bool isInstalled = [] {
        struct sigaction action = {};
        action.sa_sigaction = OnFault;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
        for (const int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT})
            sigaction(signal, &action, nullptr);
        return true;
    }();
    static_cast<void>(isInstalled);
}

// The thread's signal stack. An inaccessible page below it stops overflows.
struct SignalStack {
    void* pages = MAP_FAILED;
    stack_t previous = {};

    ~SignalStack() {
        if (pages == MAP_FAILED)
            return;
        sigaltstack(&previous, nullptr);
        munmap(pages, SIGNAL_STACK + PAGE);
    }
};
thread_local SignalStack t_signalStack;

// Finds out where this thread's stack ends, so that DescribeFault can recognise overflows.
void FindStackLimit() {
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return;
    void* lowest = nullptr;
    size_t size = 0, guard = 0;
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_getguardsize(&attributes, &guard);
    pthread_attr_destroy(&attributes);
    // The main thread's stack has no guard pages; the system keeps 1 MiB below it free. As a safety margin, a fault in
    // the lowest 64 KiB of the stack itself also counts as an overflow.
    const bool isMainThread = getpid() == gettid();
    constexpr u64 freeBelowMainStack = 1024 * 1024, mainStackReserve = 64 * 1024;
    t_guardSize = isMainThread ? freeBelowMainStack : guard;
    t_stackLimit = u64(lowest) + (isMainThread ? mainStackReserve : 0);
}

} // namespace

std::atomic<bool> HostFaultIsReported = false;

// Gives this thread a stack of its own for signal handlers, because they couldn't run on a stack that has overflowed.
void HostFaultPrepareThread() {
    SignalStack& stack = t_signalStack;
    if (stack.pages != MAP_FAILED)                    // already prepared
        return;
    stack.pages = mmap(nullptr, SIGNAL_STACK + PAGE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (stack.pages == MAP_FAILED)
        return;
    mprotect(stack.pages, PAGE, PROT_NONE);
    stack_t newStack = {};
    newStack.ss_sp = static_cast<u8*>(stack.pages) + PAGE;
    newStack.ss_size = SIGNAL_STACK;
    sigaltstack(&newStack, &stack.previous);
    FindStackLimit();
}

void HostFaultSetFilter(HostFaultFilter filter) {
    g_globalFilter = filter;
    InstallHandlers();
}

bool HostGuardedCall(void (*body)(void*), void* argument, HostFaultFilter filter) {
    InstallHandlers();
    Guard guard;
    guard.filter = filter;
    guard.outer = t_guard;
    if (sigsetjmp(guard.returnPoint, 1) != 0)         // returns a second time if a filter has left the call
        return false;
    t_guard = &guard;
    body(argument);
    t_guard = guard.outer;
    return true;
}

[[gnu::noinline]] void HostContextCapture(HostContext& out) {
    ucontext_t context = {};
    getcontext(&context);
    ContextFromSystem(out, context);
    const u64* frame = static_cast<const u64*>(__builtin_frame_address(0));
    out.ip = u64(__builtin_return_address(0));
    out.bp = frame[0];
    out.sp = u64(frame + 2);
    out.flags = u32(__builtin_ia32_readeflags_u64());
    asm("mov %%cs, %0; mov %%ss, %1" : "=r"(out.cs), "=r"(out.ss));
}

// To suspend a thread, a real-time signal runs OnSuspend on it, which copies the thread's registers to its slot and
// sleeps until the slot's state changes. The state goes through these steps:
// - Free to Requested: by the requesting thread, before it sends the signal.
// - Requested to Suspended: by OnSuspend. Or to TimedOut, by the requesting thread, if it stops waiting first.
// - Suspended to Resumed: by the requesting thread.
// - Resumed or TimedOut to Free: by OnSuspend, before the thread continues.
namespace {

enum class SuspendState : u32 { Free, Requested, Suspended, Resumed, TimedOut };

struct SuspendSlot {
    std::atomic<u32> state = u32(SuspendState::Free);
    std::atomic<pid_t> threadId = 0;
    HostContext context;
    u64 threadBase;                                   // the fs register, the address of the thread's variables
};
SuspendSlot g_slots[128];

constexpr u32 SUSPEND_TIMEOUT_MS = 500;               // threads that take longer can't be suspended

int GetSuspendSignal() { return SIGRTMIN + 6; }

void FutexWait(std::atomic<u32>& futex, u32 value, const timespec* timeout) {
    syscall(SYS_futex, &futex, FUTEX_WAIT_PRIVATE, value, timeout, nullptr, 0);
}

void FutexWake(std::atomic<u32>& futex) {
    syscall(SYS_futex, &futex, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

u64 GetThreadBase() {
    u64 base = 0;
    asm("mov %%fs:0, %0" : "=r"(base));               // the first value there is its own address
    return base;
}

// Runs on the thread that is being suspended, and returns when it is resumed.
void OnSuspend(int, siginfo_t*, void* rawContext) {
    const int savedErrno = errno;
    const pid_t self = pid_t(syscall(SYS_gettid));
    for (SuspendSlot& slot : g_slots) {
        if (slot.threadId != self)
            continue;
        ContextFromSystem(slot.context, *static_cast<const ucontext_t*>(rawContext));
        slot.threadBase = GetThreadBase();
        u32 expected = u32(SuspendState::Requested);
        const bool isAwaited = slot.state.compare_exchange_strong(expected, u32(SuspendState::Suspended));
        if (isAwaited) {                              // otherwise the request has timed out
            FutexWake(slot.state);
            while (slot.state == u32(SuspendState::Suspended))
                FutexWait(slot.state, u32(SuspendState::Suspended), nullptr);
        }
        slot.threadId = 0;
        slot.state = u32(SuspendState::Free);
        break;
    }
    errno = savedErrno;
}

// Returns a slot that was free, or null if there is none.
SuspendSlot* TakeFreeSlot() {
    for (SuspendSlot& slot : g_slots) {
        u32 expected = u32(SuspendState::Free);
        if (slot.state.compare_exchange_strong(expected, u32(SuspendState::Requested)))
            return &slot;
    }
    return nullptr;
}

// Sends a thread the signal that suspends it. Returns null if the thread has ended or too many are suspended.
SuspendSlot* RequestSuspend(pid_t threadId) {
    SuspendSlot* slot = TakeFreeSlot();
    if (!slot)
        return nullptr;
    slot->threadId = threadId;
    struct sigaction action = {};
    action.sa_sigaction = OnSuspend;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
    sigaction(GetSuspendSignal(), &action, nullptr);
    if (syscall(SYS_tgkill, getpid(), threadId, GetSuspendSignal()) == 0)
        return slot;
    slot->threadId = 0;
    slot->state = u32(SuspendState::Free);
    return nullptr;
}

u64 NowMs() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return u64(now.tv_sec) * 1000 + u64(now.tv_nsec) / 1000000;
}

// Returns false if the thread hasn't stopped in time. If it gets the signal later, it frees the slot and continues.
bool WaitForSuspend(SuspendSlot& slot, u64 endMs) {
    while (slot.state == u32(SuspendState::Requested) && NowMs() < endMs) {
        const timespec step = {0, 5000000};
        FutexWait(slot.state, u32(SuspendState::Requested), &step);
    }
    u32 expected = u32(SuspendState::Requested);
    const bool hasTimedOut = slot.state.compare_exchange_strong(expected, u32(SuspendState::TimedOut));
    return !hasTimedOut;
}

void ResumeThread(SuspendSlot& slot) {
    slot.state = u32(SuspendState::Resumed);
    FutexWake(slot.state);
}

} // namespace

bool HostThreadSuspend(HostWaitable* thread, HostContext& out) {
    const s32 id = HostThreadNativeId(thread);
    SuspendSlot* slot = id ? RequestSuspend(id) : nullptr;
    if (!slot || !WaitForSuspend(*slot, NowMs() + SUSPEND_TIMEOUT_MS))
        return false;
    out = slot->context;
    return true;
}

void HostThreadResume(HostWaitable* thread) {
    const s32 id = HostThreadNativeId(thread);
    for (SuspendSlot& slot : g_slots) {
        if (id && slot.threadId == id && slot.state == u32(SuspendState::Suspended))
            ResumeThread(slot);
    }
}

u32 HostThreadGetId(HostWaitable* thread) {
    return u32(HostThreadNativeId(thread));
}

namespace {

// Converts a path to the system's format without using the heap. Doesn't correct the letter case.
void CopyNativePath(char (&out)[1024], const char16_t* path) {
    size_t length = 0;
    // Drive letters mean nothing: all files are in the same tree.
    if (path[0] && path[1] == u':')
        path += 2;
    for (; *path && length + 4 < sizeof out; ++path) {
        u32 c = *path == u'\\' ? u'/' : *path;
        const bool isSurrogatePair = c >= 0xD800 && c < 0xDC00 && path[1] >= 0xDC00 && path[1] < 0xE000;
        if (isSurrogatePair) {
            ++path;
            c = 0x10000 + ((c - 0xD800) << 10) + (*path - 0xDC00u);
        }
        if (c >= 0xDC80 && c <= 0xDCFF) {             // a byte that isn't UTF-8
            out[length++] = char(c - 0xDC00);
        } else {
            length += HostTextEncodeUtf8(out + length, c);
        }
    }
    out[length] = 0;
}

int OpenPrivate(const char16_t* path, int flags) {
    char native[1024];
    CopyNativePath(native, path);
    const int fd = open(native, O_WRONLY | O_CREAT | O_CLOEXEC | O_NOFOLLOW | flags, 0600);
    if (fd >= 0)
        fchmod(fd, 0600);                             // for a file that already existed
    return fd;
}

bool WriteAll(int fd, const void* data, size_t size) {
    for (size_t done = 0; done < size;) {
        const ssize_t count = write(fd, static_cast<const u8*>(data) + done, size - done);
        if (count < 0 && errno != EINTR)
            return false;
        done += count > 0 ? size_t(count) : 0;
    }
    return true;
}

} // namespace

bool HostReportAppend(const char16_t* path, const void* data, size_t size) {
    const HostFd fd = OpenPrivate(path, O_APPEND);
    return fd >= 0 && WriteAll(fd, data, size);
}

// The dump is an ELF core file. Its notes contain the threads, and the auxiliary vector with the program's address. Its
// memory ranges are the stacks, what the registers and the stack of the faulting thread point to, and the loader's list
// of libraries.
namespace {

constexpr u32 MAX_RANGES = 2000, MAX_DUMP_THREADS = 64;
constexpr u64 MAX_STACK = 1024 * 1024;
constexpr u64 CONTEXT_BYTES = 512;                    // stored on each side of an address

struct MemoryRange { u64 begin, end; };

struct DumpThread { pid_t id; HostContext context; u64 base; };

struct Dump {
    MemoryRange ranges[MAX_RANGES];
    u32 rangeCount;
    DumpThread threads[MAX_DUMP_THREADS];
    u32 threadCount;
    SuspendSlot* slots[MAX_DUMP_THREADS];             // null for the thread that writes the dump, which is the first
    u8  notes[64 * 1024];
    size_t noteSize;
    u8  text[64 * 1024];

    void AddRange(u64 begin, u64 end) {
        if (rangeCount < MAX_RANGES && begin < end && begin >= PAGE)
            ranges[rangeCount++] = {begin & ~(PAGE - 1), (end + PAGE - 1) & ~(PAGE - 1)};
    }

    // Adds a note: its header, the owner's name and the data. The name and the data are padded to multiples of 4 bytes,
    // but the header contains their real sizes.
    void AddNote(u32 type, const void* data, size_t size) {
        static constexpr char owner[8] = "CORE";
        const Elf64_Nhdr header = {sizeof "CORE", u32(size), type};
        const size_t totalSize = sizeof header + sizeof owner + (size + 3) / 4 * 4;
        if (noteSize + totalSize > sizeof notes)
            return;
        std::memcpy(notes + noteSize, &header, sizeof header);
        std::memcpy(notes + noteSize + sizeof header, owner, sizeof owner);
        std::memcpy(notes + noteSize + sizeof header + sizeof owner, data, size);
        noteSize += totalSize;
    }

    static user_regs_struct GetRegisters(const DumpThread& thread) {
        const HostContext& context = thread.context;
        user_regs_struct registers = {};
        registers.rax = context.ax;
        registers.rbx = context.bx;
        registers.rcx = context.cx;
        registers.rdx = context.dx;
        registers.rsi = context.si;
        registers.rdi = context.di;
        registers.rip = context.ip;
        registers.rsp = context.sp;
        registers.rbp = context.bp;
        registers.r8 = context.r[0];
        registers.r9 = context.r[1];
        registers.r10 = context.r[2];
        registers.r11 = context.r[3];
        registers.r12 = context.r[4];
        registers.r13 = context.r[5];
        registers.r14 = context.r[6];
        registers.r15 = context.r[7];
        registers.eflags = context.flags;
        registers.cs = context.cs;
        registers.ss = context.ss;
        registers.fs_base = thread.base;
        registers.orig_rax = ~0ull;                   // the thread isn't in a system call
        return registers;
    }

    void AddThreadNote(const DumpThread& thread, int signal) {
        elf_prstatus status = {};
        status.pr_pid = thread.id;
        status.pr_cursig = short(signal);
        status.pr_info.si_signo = signal;
        const user_regs_struct registers = GetRegisters(thread);
        static_assert(sizeof registers == sizeof status.pr_reg);
        std::memcpy(&status.pr_reg, &registers, sizeof registers);
        AddNote(NT_PRSTATUS, &status, sizeof status);
    }

    void AddFileNote(u32 type, const char* path) {
        const HostFd fd = open(path, O_RDONLY | O_CLOEXEC);
        const ssize_t size = fd >= 0 ? read(fd, text, sizeof text) : 0;
        if (size > 0)
            AddNote(type, text, size_t(size));
    }
};

// Returns the end of the stack's mapping, found by testing page after page.
u64 FindStackEnd(u64 sp) {
    u64 end = (sp | (PAGE - 1)) + 1;
    while (end - sp < MAX_STACK && HostMemoryReadable(reinterpret_cast<const void*>(end), 1))
        end += PAGE;
    return end;
}

// Returns the number at the beginning of a file name, or 0.
pid_t ParseId(const char* name) {
    pid_t id = 0;
    for (const char* digit = name; *digit >= '0' && *digit <= '9'; ++digit)
        id = id * 10 + (*digit - '0');
    return id;
}

// Adds a thread to the dump and asks it to suspend itself. Does nothing for the calling thread.
void AddOtherThread(Dump& dump, pid_t threadId) {
    const pid_t self = pid_t(syscall(SYS_gettid));
    if (!threadId || threadId == self || dump.threadCount == MAX_DUMP_THREADS)
        return;
    SuspendSlot* slot = RequestSuspend(threadId);
    if (!slot)
        return;
    dump.slots[dump.threadCount] = slot;
    dump.threads[dump.threadCount] = {threadId, {}, 0};
    ++dump.threadCount;
}

// Asks all other threads to suspend themselves. Their ids are the file names in /proc/self/task. readdir can't be used
// after a crash, because it needs the heap.
void RequestSuspends(Dump& dump) {
    struct FolderEntry { u64 inode, offset; u16 size; u8 type; char name[1]; };       // as the system returns it
    const HostFd folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0)
        return;
    while (true) {
        const long size = syscall(SYS_getdents64, int(folder), dump.text, sizeof dump.text);
        if (size <= 0)
            break;
        for (long offset = 0; offset < size;) {
            const FolderEntry* entry = reinterpret_cast<const FolderEntry*>(dump.text + offset);
            offset += entry->size;
            AddOtherThread(dump, ParseId(entry->name));
        }
    }
}

// Suspends the other threads and adds them to the dump, which so far only has the calling one.
void SuspendOtherThreads(Dump& dump) {
    RequestSuspends(dump);
    // Only wait after all threads have got the signal, so that they stop at about the same time. Some never stop: the
    // graphics driver's threads block signals. Remove those from the dump.
    const u64 endMs = NowMs() + SUSPEND_TIMEOUT_MS;
    u32 suspendedCount = 1;                           // the first thread is the calling one
    for (u32 i = 1; i < dump.threadCount; ++i) {
        SuspendSlot* slot = dump.slots[i];
        if (!WaitForSuspend(*slot, endMs))
            continue;
        dump.slots[suspendedCount] = slot;
        dump.threads[suspendedCount] = {dump.threads[i].id, slot->context, slot->threadBase};
        ++suspendedCount;
    }
    dump.threadCount = suspendedCount;
}

// Adds the loader's list of libraries, which the debugger follows to find them.
void AddLibraries(Dump& dump) {
    constexpr u32 maxNameLength = 256, maxTableEntries = 64;
    const r_debug* loader = &_r_debug;
    dump.AddRange(u64(loader), u64(loader + 1));
    // The debugger finds the list through the program's dynamic section.
    for (const ElfW(Dyn)* entry = _DYNAMIC; entry->d_tag != DT_NULL; ++entry)
        dump.AddRange(u64(entry), u64(entry + 1));
    for (const link_map* library = loader->r_map; library; library = library->l_next) {
        dump.AddRange(u64(library), u64(library + 1));
        dump.AddRange(u64(library->l_name), u64(library->l_name) + maxNameLength);
        dump.AddRange(u64(library->l_ld), u64(library->l_ld + maxTableEntries));
    }
}

// Sorts the ranges, and joins those that overlap or touch.
void MergeRanges(Dump& dump) {
    std::sort(dump.ranges, dump.ranges + dump.rangeCount,
              [](const MemoryRange& a, const MemoryRange& b) { return a.begin < b.begin; });
    u32 count = 0;
    for (u32 i = 0; i < dump.rangeCount; ++i) {
        if (count && dump.ranges[i].begin <= dump.ranges[count - 1].end)
            dump.ranges[count - 1].end = std::max(dump.ranges[count - 1].end, dump.ranges[i].end);
        else
            dump.ranges[count++] = dump.ranges[i];
    }
    dump.rangeCount = count;
}

// Writes a header for each memory range. The contents follow each other from `memoryOffset` on.
bool WriteRangeHeaders(int fd, const Dump& dump, u64 memoryOffset) {
    u64 offset = memoryOffset;
    for (u32 i = 0; i < dump.rangeCount; ++i) {
        Elf64_Phdr range = {};
        range.p_type = PT_LOAD;
        range.p_flags = PF_R | PF_W;
        range.p_offset = offset;
        range.p_vaddr = dump.ranges[i].begin;
        range.p_filesz = range.p_memsz = dump.ranges[i].end - dump.ranges[i].begin;
        range.p_align = PAGE;
        offset += range.p_filesz;
        if (!WriteAll(fd, &range, sizeof range))
            return false;
    }
    return true;
}

// Writes the contents of all memory ranges, which consist of whole pages (Dump::AddRange). Pages that can't be read
// remain holes, which read as zeros.
bool WriteMemory(int fd, const Dump& dump, u64 memoryOffset) {
    u64 memorySize = 0;
    for (u32 i = 0; i < dump.rangeCount; ++i)
        memorySize += dump.ranges[i].end - dump.ranges[i].begin;
    if (ftruncate(fd, off_t(memoryOffset + memorySize)) != 0)
        return false;

    u64 offset = memoryOffset;
    for (u32 i = 0; i < dump.rangeCount; ++i) {
        for (u64 page = dump.ranges[i].begin; page < dump.ranges[i].end; page += PAGE) {
            const ssize_t count = syscall(SYS_pwrite64, fd, page, PAGE, off_t(offset));
            if (count < 0 && errno != EFAULT)
                return false;
            offset += PAGE;
        }
    }
    return true;
}

// Writes the file: its header, the headers of the notes and of the memory ranges, the notes, and the memory.
bool WriteCore(int fd, const Dump& dump) {
    Elf64_Ehdr header = {};
    std::memcpy(header.e_ident, ELFMAG, SELFMAG);
    header.e_ident[EI_CLASS] = ELFCLASS64;
    header.e_ident[EI_DATA] = ELFDATA2LSB;
    header.e_ident[EI_VERSION] = EV_CURRENT;
    header.e_type = ET_CORE;
    header.e_machine = EM_X86_64;
    header.e_version = EV_CURRENT;
    header.e_phoff = sizeof header;
    header.e_ehsize = sizeof header;
    header.e_phentsize = sizeof(Elf64_Phdr);
    header.e_phnum = u16(dump.rangeCount + 1);

    const u64 notesOffset = sizeof header + header.e_phnum * sizeof(Elf64_Phdr);
    Elf64_Phdr notes = {};
    notes.p_type = PT_NOTE;
    notes.p_offset = notesOffset;
    notes.p_filesz = dump.noteSize;
    if (!WriteAll(fd, &header, sizeof header) || !WriteAll(fd, &notes, sizeof notes))
        return false;

    const u64 memoryOffset = (notesOffset + dump.noteSize + PAGE - 1) & ~(PAGE - 1);        // on a whole page
    return WriteRangeHeaders(fd, dump, memoryOffset) && WriteAll(fd, dump.notes, dump.noteSize) &&
           WriteMemory(fd, dump, memoryOffset);
}

// Resumes the other threads and frees the dump.
struct DumpDeleter {
    void operator()(Dump* dump) const {
        for (u32 i = 1; i < dump->threadCount; ++i)
            ResumeThread(*dump->slots[i]);
        munmap(dump, sizeof *dump);
    }
};
using DumpPointer = std::unique_ptr<Dump, DumpDeleter>;

// Returns an empty dump, or null if there isn't enough memory. Doesn't use the heap.
DumpPointer CreateDump() {
    void* pages = mmap(nullptr, sizeof(Dump), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return DumpPointer(pages == MAP_FAILED ? nullptr : static_cast<Dump*>(pages));
}

// Adds the memory around an address.
void AddTarget(Dump& dump, u64 address) {
    dump.AddRange(address - CONTEXT_BYTES, address + CONTEXT_BYTES);
}

// Adds the memory that values on the stack point to, if they are valid addresses outside the stack.
void AddStackTargets(Dump& dump, u64 sp) {
    constexpr u64 lowestAddress = 0x10000, endOfAddresses = 1ull << 47;     // of the program's memory
    const u64 stackEnd = FindStackEnd(sp);
    const u64 firstPage = sp & ~(PAGE - 1);
    for (u64 page = firstPage; page < stackEnd && dump.rangeCount < MAX_RANGES; page += PAGE) {
        u64 values[PAGE / sizeof(u64)];
        if (!HostMemoryCopy(values, reinterpret_cast<const void*>(page), PAGE))
            break;
        // On the first page, the stack begins at `sp`, rounded up to a whole value.
        const u64 firstValue = page == firstPage ? (sp - page + sizeof(u64) - 1) / sizeof(u64) : 0;
        for (u64 i = firstValue; i < std::size(values); ++i) {
            const u64 value = values[i];
            const bool canBeAddress = value >= lowestAddress && value < endOfAddresses;
            const bool pointsOutsideStack = value < sp || value >= stackEnd;
            if (canBeAddress && pointsOutsideStack && HostMemoryReadable(reinterpret_cast<const void*>(value), 1))
                AddTarget(dump, value);
        }
    }
}

// Suspends the other threads, and finds the memory that belongs in the dump.
void CollectMemory(Dump& dump, const HostContext& context) {
    dump.threads[0] = {pid_t(syscall(SYS_gettid)), context, GetThreadBase()};
    dump.threadCount = 1;
    SuspendOtherThreads(dump);
    for (u32 i = 0; i < dump.threadCount; ++i) {
        const u64 sp = dump.threads[i].context.sp;
        dump.AddRange(sp - 128, FindStackEnd(sp));    // functions may use 128 bytes below the pointer
        dump.AddRange(dump.threads[i].base, dump.threads[i].base + PAGE);
    }
    AddLibraries(dump);
    // Add the memory that the registers point to.
    for (const u64 value :
         {context.ax, context.bx, context.cx, context.dx, context.si, context.di, context.ip, context.bp})
        AddTarget(dump, value);
    for (const u64 value : context.r)
        AddTarget(dump, value);
    AddStackTargets(dump, context.sp);
    MergeRanges(dump);
}

// Compares memory with a secret. Its bits are stored inverted, so that the search doesn't find the list of secrets.
bool Matches(const HostSecret& secret, const u8* bytes) {
    for (u32 i = 0; i < secret.size; ++i) {
        if (bytes[i] != u8(~secret.turned[i]))
            return false;
    }
    return true;
}

// Reads a page and, if possible, the beginning of the next one. Returns the number of bytes read, or 0 if the page
// can't be read.
size_t ReadPage(u64 page, std::span<u8> bytes) {
    for (const size_t size : {bytes.size(), size_t(PAGE)}) {
        if (HostMemoryCopy(bytes.data(), reinterpret_cast<const void*>(page), u32(size)))
            return size;
    }
    return 0;
}

// Overwrites the secrets that begin on this page. They can reach into the next page.
void WipePage(u64 page, std::span<const HostSecret> secrets) {
    constexpr size_t maxSecretSize = sizeof(HostSecret::turned);
    u8 bytes[PAGE + maxSecretSize];
    const size_t size = ReadPage(page, bytes);
    if (!size)
        return;
    for (const HostSecret& secret : secrets) {
        for (size_t offset = 0; offset < PAGE && offset + secret.size <= size; ++offset) {
            if (!Matches(secret, bytes + offset))
                continue;
            std::memset(bytes + offset, 0, secret.size);
            // The page may be read-only. In that case, HostMemoryCopy fails instead of crashing.
            HostMemoryCopy(reinterpret_cast<void*>(page + offset), bytes + offset, u32(secret.size));
        }
    }
    explicit_bzero(bytes, sizeof bytes);
}

void WipeSecrets(const Dump& dump, std::span<const HostSecret> secrets) {
    for (u32 i = 0; i < dump.rangeCount; ++i)
        for (u64 page = dump.ranges[i].begin; page < dump.ranges[i].end; page += PAGE)
            WipePage(page, secrets);
}

} // namespace

// Adds the notes of the process and its threads.
static void AddNotes(Dump& dump, int signal) {
    dump.AddThreadNote(dump.threads[0], signal);      // gdb shows the first one
    elf_prpsinfo process = {};
    process.pr_pid = getpid();
    std::strncpy(process.pr_fname, program_invocation_short_name, sizeof process.pr_fname - 1);
    dump.AddNote(NT_PRPSINFO, &process, sizeof process);
    dump.AddFileNote(NT_AUXV, "/proc/self/auxv");
    for (u32 i = 1; i < dump.threadCount; ++i)
        dump.AddThreadNote(dump.threads[i], 0);
}

bool HostDumpWrite(const char16_t* path, const HostFault* fault, HostSecrets secrets) {
    DumpPointer dump = CreateDump();
    if (!dump)
        return false;
    const HostFd fd = OpenPrivate(path, O_TRUNC);
    if (fd < 0)
        return false;
    HostContext context;
    HostContextCapture(context);
    CollectMemory(*dump, fault ? fault->context : context);
    if (secrets)
        WipeSecrets(*dump, secrets());

    AddNotes(*dump, fault ? SIGSEGV : SIGABRT);
    const bool isWritten = WriteCore(fd, *dump);
    dump.reset();                                     // resume the other threads before closing the file
    return isWritten;
}

void HostDumpWipe(const HostContext& from, HostSecrets secrets) {
    HostFaultIsReported = true;
    const DumpPointer dump = CreateDump();
    if (dump)
        CollectMemory(*dump, from);
    const std::span<const HostSecret> found = secrets();
    if (dump)
        WipeSecrets(*dump, found);
}
