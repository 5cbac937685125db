#include "Host/HostFault.h"
#include "Host/HostInternal.h"
#include "Host/HostMemory.h"

#include <csetjmp>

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

// Everything below that a fault filter can reach uses system calls only: the fault may have come from inside the heap.

namespace {

constexpr size_t SIGNAL_STACK = 256 * 1024;
constexpr u32 FILTER_SECONDS = 30;

struct Guard {
    HostFaultFilter filter;
    Guard* outer;
    sigjmp_buf leave;
};

thread_local Guard* t_guard = nullptr;
thread_local bool t_filtering = false;
thread_local u64 t_stackLow = 0, t_stackGuard = 0;  // where this thread's stack ends, and how far an overflow may reach
std::atomic<HostFaultFilter> g_filter = nullptr;

void ContextFrom(HostContext& out, const ucontext_t& from) {
    const greg_t* r = from.uc_mcontext.gregs;
    out = {};
    out.ax = u64(r[REG_RAX]);
    out.bx = u64(r[REG_RBX]);
    out.cx = u64(r[REG_RCX]);
    out.dx = u64(r[REG_RDX]);
    out.si = u64(r[REG_RSI]);
    out.di = u64(r[REG_RDI]);
    out.ip = u64(r[REG_RIP]);
    out.sp = u64(r[REG_RSP]);
    out.bp = u64(r[REG_RBP]);
    for (int i = 0; i < 8; ++i)
        out.r[i] = u64(r[REG_R8 + i]);
    out.flags = u32(r[REG_EFL]);
    const u64 segments = u64(r[REG_CSGSFS]);
    out.cs = u16(segments);
    out.gs = u16(segments >> 16);
    out.fs = u16(segments >> 32);
    out.ss = u16(segments >> 48);
}

void ContextTo(ucontext_t& out, const HostContext& from) {
    greg_t* r = out.uc_mcontext.gregs;
    r[REG_RAX] = greg_t(from.ax);
    r[REG_RBX] = greg_t(from.bx);
    r[REG_RCX] = greg_t(from.cx);
    r[REG_RDX] = greg_t(from.dx);
    r[REG_RSI] = greg_t(from.si);
    r[REG_RDI] = greg_t(from.di);
    r[REG_RIP] = greg_t(from.ip);
    r[REG_RSP] = greg_t(from.sp);
    r[REG_RBP] = greg_t(from.bp);
    for (int i = 0; i < 8; ++i)
        r[REG_R8 + i] = greg_t(from.r[i]);
    r[REG_EFL] = from.flags;
}

void Describe(HostFault& fault, int signal, const siginfo_t& info, const ucontext_t& context) {
    ContextFrom(fault.context, context);
    fault.address = 0;
    fault.write = false;
    switch (signal) {
    case SIGSEGV:
        fault.address = u64(info.si_addr);
        fault.write = context.uc_mcontext.gregs[REG_ERR] & 2;
        fault.code =
            fault.address < t_stackLow && fault.address + t_stackGuard >= t_stackLow ? HostFaultStack : HostFaultAccess;
        break;
    case SIGBUS:
        fault.address = u64(info.si_addr);
        fault.code = HostFaultBus;
        break;
    case SIGFPE:
        fault.code = info.si_code == FPE_INTDIV || info.si_code == FPE_INTOVF ? HostFaultInteger : HostFaultFloat;
        break;
    case SIGTRAP:
        --fault.context.ip;                           // the processor has stepped behind the instruction
        fault.code = HostFaultBreakpoint;
        break;
    case SIGILL:
        fault.code = HostFaultCode;
        break;
    default:
        fault.code = HostFaultAbort;
    }
}

void OnTimeUp(int) {
    _exit(1);
}

s32 RunFilter(HostFaultFilter filter, HostFault& fault) {
    const bool nested = t_filtering;
    struct sigaction limit = {}, before;
    if (!nested) {
        limit.sa_handler = OnTimeUp;
        sigaction(SIGALRM, &limit, &before);
        alarm(FILTER_SECONDS);
    }
    // Only guards that the filter itself sets may catch a fault in it.
    Guard* guards = t_guard;
    t_guard = nullptr;
    t_filtering = true;
    const s32 answer = filter(fault);
    t_filtering = nested;
    t_guard = guards;
    if (!nested) {
        alarm(0);
        sigaction(SIGALRM, &before, nullptr);
    }
    return answer;
}

void OnFault(int signal, siginfo_t* info, void* raw) {
    const int error = errno;
    ucontext_t& context = *static_cast<ucontext_t*>(raw);
    HostFault fault;
    Describe(fault, signal, *info, context);

    for (Guard* guard = t_guard; guard; guard = guard->outer) {
        const s32 answer = RunFilter(guard->filter, fault);
        if (answer < 0) {
            ContextTo(context, fault.context);
            errno = error;
            return;
        }
        if (answer > 0) {
            t_guard = guard->outer;
            siglongjmp(guard->leave, 1);
        }
    }
    if (t_filtering)
        _exit(1);
    const HostFaultFilter last = g_filter;
    if (last && RunFilter(last, fault) < 0) {
        ContextTo(context, fault.context);
        errno = error;
        return;
    }
    struct sigaction standard = {};
    standard.sa_handler = SIG_DFL;
    sigaction(signal, &standard, nullptr);
    raise(signal);
}

void CatchFaults() {
    static const bool caught = [] {
        struct sigaction action = {};
        action.sa_sigaction = OnFault;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
        for (const int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT})
            sigaction(signal, &action, nullptr);
        return true;
    }();
    static_cast<void>(caught);
}

// The thread's signal stack, with a page in front that stops an overflow of its own.
struct SignalStack {
    void* pages = MAP_FAILED;
    stack_t before = {};

    ~SignalStack() {
        if (pages == MAP_FAILED)
            return;
        sigaltstack(&before, nullptr);
        munmap(pages, SIGNAL_STACK + 4096);
    }
};
thread_local SignalStack t_signalStack;

} // namespace

std::atomic<bool> HostFaultIsReported = false;

void HostFaultPrepareThread() {
    SignalStack& stack = t_signalStack;
    if (stack.pages != MAP_FAILED)
        return;
    stack.pages = mmap(nullptr, SIGNAL_STACK + 4096, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (stack.pages == MAP_FAILED)
        return;
    mprotect(stack.pages, 4096, PROT_NONE);
    stack_t mine = {};
    mine.ss_sp = static_cast<u8*>(stack.pages) + 4096;
    mine.ss_size = SIGNAL_STACK;
    sigaltstack(&mine, &stack.before);

    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return;
    void* low = nullptr;
    size_t size = 0, guard = 0;
    pthread_attr_getstack(&attributes, &low, &size);
    pthread_attr_getguardsize(&attributes, &guard);
    pthread_attr_destroy(&attributes);
    // The main thread's stack has no guard pages; the system keeps 1 MiB below it free.
    t_stackGuard = getpid() == gettid() ? 1024 * 1024 : guard;
    t_stackLow = u64(low) + (getpid() == gettid() ? 64 * 1024 : 0);
}

void HostFaultSetFilter(HostFaultFilter filter) {
    g_filter = filter;
    CatchFaults();
}

bool HostGuardedCall(void (*body)(void*), void* argument, HostFaultFilter filter) {
    CatchFaults();
    Guard guard;
    guard.filter = filter;
    guard.outer = t_guard;
    const bool filtering = t_filtering;
    if (sigsetjmp(guard.leave, 1) != 0) {
        t_filtering = filtering;
        return false;
    }
    t_guard = &guard;
    body(argument);
    t_guard = guard.outer;
    return true;
}

[[gnu::noinline]] void HostContextCapture(HostContext& out) {
    ucontext_t context = {};
    getcontext(&context);
    ContextFrom(out, context);
    const u64* frame = static_cast<const u64*>(__builtin_frame_address(0));
    out.ip = u64(__builtin_return_address(0));
    out.bp = frame[0];
    out.sp = u64(frame + 2);
    out.flags = u32(__builtin_ia32_readeflags_u64());
    asm("mov %%cs, %0; mov %%ss, %1" : "=r"(out.cs), "=r"(out.ss));
}

// Stopping other threads: a real-time signal runs Park on the thread, which copies its registers into its slot and
// sleeps there until the slot is let go.
namespace {

enum class Parked : u32 { Free, Asked, Here, LetGo, GivenUp };

struct Slot {
    std::atomic<u32> state = u32(Parked::Free);
    std::atomic<pid_t> thread = 0;
    HostContext context;
    u64 threadBase;                                   // fs, where the thread's own variables are
};
Slot g_slots[128];

constexpr u32 PARK_MS = 500;                          // a thread that takes longer can't be stopped

int ParkSignal() { return SIGRTMIN + 6; }

void FutexWait(std::atomic<u32>& word, u32 value, const timespec* limit) {
    syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, value, limit, nullptr, 0);
}

void FutexWake(std::atomic<u32>& word) {
    syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

u64 ThreadBase() {
    u64 base = 0;
    asm("mov %%fs:0, %0" : "=r"(base));               // the first word there points to itself
    return base;
}

void OnPark(int, siginfo_t*, void* raw) {
    const int error = errno;
    const pid_t self = pid_t(syscall(SYS_gettid));
    for (Slot& slot : g_slots) {
        if (slot.thread != self)
            continue;
        u32 state = u32(Parked::Asked);
        ContextFrom(slot.context, *static_cast<const ucontext_t*>(raw));
        slot.threadBase = ThreadBase();
        if (slot.state.compare_exchange_strong(state, u32(Parked::Here))) {
            FutexWake(slot.state);
            while (slot.state == u32(Parked::Here))
                FutexWait(slot.state, u32(Parked::Here), nullptr);
        }
        slot.thread = 0;
        slot.state = u32(Parked::Free);
        break;
    }
    errno = error;
}

Slot* AskToPark(pid_t thread) {
    for (Slot& slot : g_slots) {
        u32 state = u32(Parked::Free);
        if (!slot.state.compare_exchange_strong(state, u32(Parked::Asked)))
            continue;
        slot.thread = thread;
        struct sigaction action = {};
        action.sa_sigaction = OnPark;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
        sigaction(ParkSignal(), &action, nullptr);
        if (syscall(SYS_tgkill, getpid(), thread, ParkSignal()) == 0)
            return &slot;
        slot.thread = 0;
        slot.state = u32(Parked::Free);
        return nullptr;
    }
    return nullptr;
}

u64 NowMs() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return u64(now.tv_sec) * 1000 + u64(now.tv_nsec) / 1000000;
}

// Waits until the thread stands still. When it doesn't in time, it only frees the slot if it comes later.
bool AwaitParked(Slot& slot, u64 endMs) {
    while (slot.state == u32(Parked::Asked) && NowMs() < endMs) {
        const timespec step = {0, 5000000};
        FutexWait(slot.state, u32(Parked::Asked), &step);
    }
    u32 state = u32(Parked::Asked);
    return !slot.state.compare_exchange_strong(state, u32(Parked::GivenUp));
}

void LetGo(Slot& slot) {
    slot.state = u32(Parked::LetGo);
    FutexWake(slot.state);
}

} // namespace

bool HostThreadSuspend(HostWaitable* thread, HostContext& out) {
    const s32 id = HostThreadNativeId(thread);
    Slot* slot = id ? AskToPark(id) : nullptr;
    if (!slot || !AwaitParked(*slot, NowMs() + PARK_MS))
        return false;
    out = slot->context;
    return true;
}

void HostThreadResume(HostWaitable* thread) {
    const s32 id = HostThreadNativeId(thread);
    for (Slot& slot : g_slots) {
        if (id && slot.thread == id && slot.state == u32(Parked::Here))
            LetGo(slot);
    }
}

u32 HostThreadGetId(HostWaitable* thread) {
    return u32(HostThreadNativeId(thread));
}

namespace {

// A path as the system takes it, without the heap and so without matching letter case.
void PlainPath(char (&out)[1024], const char16_t* path) {
    size_t n = 0;
    if (path[0] && path[1] == u':')
        path += 2;
    for (; *path && n + 4 < sizeof out; ++path) {
        u32 c = *path == u'\\' ? u'/' : *path;
        if (c >= 0xD800 && c < 0xDC00 && path[1] >= 0xDC00 && path[1] < 0xE000)
            c = 0x10000 + ((c - 0xD800) << 10) + (*++path - 0xDC00u);
        if (c >= 0xDC80 && c <= 0xDCFF) {             // a byte that is not UTF-8
            out[n++] = char(c - 0xDC00);
        } else {
            n += HostTextPut(out + n, c);
        }
    }
    out[n] = 0;
}

int OpenPrivate(const char16_t* path, int flags) {
    char native[1024];
    PlainPath(native, path);
    const int fd = open(native, O_WRONLY | O_CREAT | O_CLOEXEC | O_NOFOLLOW | flags, 0600);
    if (fd >= 0)
        fchmod(fd, 0600);                             // also a file that was there before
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

// The dump: an ELF core with notes (threads, the auxiliary vector that tells where the program lies) and pieces of
// memory (stacks, what the faulting registers and stack point to, and the loader's list of libraries).
namespace {

constexpr u64 PAGE = 4096;
constexpr u32 MAX_PIECES = 2000, MAX_DUMP_THREADS = 64;
constexpr u64 MAX_STACK = 1024 * 1024;
constexpr u64 AROUND = 512;                           // bytes kept on each side of an address

struct Piece { u64 from, to; };

struct DumpThread { pid_t id; HostContext context; u64 base; };

struct Dump {
    Piece pieces[MAX_PIECES];
    u32 pieceCount;
    DumpThread threads[MAX_DUMP_THREADS];
    u32 threadCount;
    Slot* slots[MAX_DUMP_THREADS];
    u8  notes[64 * 1024];
    size_t noteSize;
    u8  text[64 * 1024];

    void AddPiece(u64 from, u64 to) {
        if (pieceCount < MAX_PIECES && from < to && from >= PAGE)
            pieces[pieceCount++] = {from & ~(PAGE - 1), (to + PAGE - 1) & ~(PAGE - 1)};
    }

    void AddNote(u32 type, const void* data, size_t size) {
        static constexpr char owner[8] = "CORE";
        const Elf64_Nhdr head = {5, u32(size), type};
        const size_t whole = sizeof head + 8 + (size + 3) / 4 * 4;
        if (noteSize + whole > sizeof notes)
            return;
        std::memcpy(notes + noteSize, &head, sizeof head);
        std::memcpy(notes + noteSize + sizeof head, owner, 8);
        std::memcpy(notes + noteSize + sizeof head + 8, data, size);
        noteSize += whole;
    }

    void AddThreadNote(const DumpThread& thread, int signal) {
        elf_prstatus status = {};
        status.pr_pid = thread.id;
        status.pr_cursig = short(signal);
        status.pr_info.si_signo = signal;
        user_regs_struct r = {};
        const HostContext& c = thread.context;
        r.rax = c.ax, r.rbx = c.bx, r.rcx = c.cx, r.rdx = c.dx, r.rsi = c.si, r.rdi = c.di, r.rip = c.ip;
        r.rsp = c.sp, r.rbp = c.bp, r.r8 = c.r[0], r.r9 = c.r[1], r.r10 = c.r[2], r.r11 = c.r[3], r.r12 = c.r[4];
        r.r13 = c.r[5], r.r14 = c.r[6], r.r15 = c.r[7], r.eflags = c.flags, r.cs = c.cs, r.ss = c.ss;
        r.fs_base = thread.base, r.orig_rax = ~0ull;
        static_assert(sizeof r == sizeof status.pr_reg);
        std::memcpy(&status.pr_reg, &r, sizeof r);
        AddNote(NT_PRSTATUS, &status, sizeof status);
    }

    void AddFileNote(u32 type, const char* path) {
        const HostFd fd = open(path, O_RDONLY | O_CLOEXEC);
        const ssize_t size = fd >= 0 ? read(fd, text, sizeof text) : 0;
        if (size > 0)
            AddNote(type, text, size_t(size));
    }
};

// The stack from its pointer up to the end of its mapping, found by asking page after page.
u64 StackEnd(u64 sp) {
    u64 end = (sp | (PAGE - 1)) + 1;
    while (end - sp < MAX_STACK && HostMemoryReadable(reinterpret_cast<const void*>(end), 1))
        end += PAGE;
    return end;
}

void StopOthers(Dump& dump) {
    const HostFd folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const pid_t self = pid_t(syscall(SYS_gettid));
    struct Entry { u64 inode, offset; u16 size; u8 type; char name[1]; };
    for (long size; folder >= 0 && (size = syscall(SYS_getdents64, int(folder), dump.text, sizeof dump.text)) > 0;) {
        for (long at = 0; at < size;) {
            const Entry* entry = reinterpret_cast<const Entry*>(dump.text + at);
            at += entry->size;
            pid_t id = 0;
            for (const char* digit = entry->name; *digit >= '0' && *digit <= '9'; ++digit)
                id = id * 10 + (*digit - '0');
            if (!id || id == self || dump.threadCount == MAX_DUMP_THREADS)
                continue;
            if (Slot* slot = AskToPark(id)) {
                dump.slots[dump.threadCount] = slot;
                dump.threads[dump.threadCount++] = {id, {}, 0};
            }
        }
    }
    // All were asked before the first is waited for, so they stand still at about the same moment. Some never do: the
    // graphics driver's own take no signals.
    const u64 endMs = NowMs() + PARK_MS;
    u32 kept = 0;
    for (u32 i = 0; i < dump.threadCount; ++i) {
        if (dump.slots[i] && !AwaitParked(*dump.slots[i], endMs))
            continue;
        if (dump.slots[i]) {
            dump.threads[i].context = dump.slots[i]->context;
            dump.threads[i].base = dump.slots[i]->threadBase;
        }
        dump.slots[kept] = dump.slots[i];
        dump.threads[kept++] = dump.threads[i];
    }
    dump.threadCount = kept;
}

void AddLibraries(Dump& dump) {
    const r_debug* loader = &_r_debug;
    dump.AddPiece(u64(loader), u64(loader + 1));
    for (const ElfW(Dyn)* entry = _DYNAMIC; entry->d_tag != DT_NULL; ++entry)
        dump.AddPiece(u64(entry), u64(entry + 1));
    for (const link_map* map = loader->r_map; map; map = map->l_next) {
        dump.AddPiece(u64(map), u64(map + 1));
        dump.AddPiece(u64(map->l_name), u64(map->l_name) + 256);
        dump.AddPiece(u64(map->l_ld), u64(map->l_ld) + 64 * sizeof *map->l_ld);
    }
}

void MergePieces(Dump& dump) {
    std::sort(dump.pieces, dump.pieces + dump.pieceCount,
              [](const Piece& a, const Piece& b) { return a.from < b.from; });
    u32 kept = 0;
    for (u32 i = 0; i < dump.pieceCount; ++i) {
        if (kept && dump.pieces[i].from <= dump.pieces[kept - 1].to)
            dump.pieces[kept - 1].to = std::max(dump.pieces[kept - 1].to, dump.pieces[i].to);
        else
            dump.pieces[kept++] = dump.pieces[i];
    }
    dump.pieceCount = kept;
}

bool WriteCore(int fd, Dump& dump) {
    Elf64_Ehdr head = {};
    std::memcpy(head.e_ident, ELFMAG, SELFMAG);
    head.e_ident[EI_CLASS] = ELFCLASS64;
    head.e_ident[EI_DATA] = ELFDATA2LSB;
    head.e_ident[EI_VERSION] = EV_CURRENT;
    head.e_type = ET_CORE;
    head.e_machine = EM_X86_64;
    head.e_version = EV_CURRENT;
    head.e_phoff = sizeof head;
    head.e_ehsize = sizeof head;
    head.e_phentsize = sizeof(Elf64_Phdr);
    head.e_phnum = u16(dump.pieceCount + 1);

    const u64 notesAt = sizeof head + head.e_phnum * sizeof(Elf64_Phdr);
    Elf64_Phdr notes = {};
    notes.p_type = PT_NOTE;
    notes.p_offset = notesAt;
    notes.p_filesz = dump.noteSize;
    if (!WriteAll(fd, &head, sizeof head) || !WriteAll(fd, &notes, sizeof notes))
        return false;

    const u64 memoryAt = (notesAt + dump.noteSize + PAGE - 1) & ~(PAGE - 1);
    u64 at = memoryAt;
    for (u32 i = 0; i < dump.pieceCount; ++i) {
        Elf64_Phdr piece = {};
        piece.p_type = PT_LOAD;
        piece.p_flags = PF_R | PF_W;
        piece.p_offset = at;
        piece.p_vaddr = dump.pieces[i].from;
        piece.p_filesz = piece.p_memsz = dump.pieces[i].to - dump.pieces[i].from;
        piece.p_align = PAGE;
        at += piece.p_filesz;
        if (!WriteAll(fd, &piece, sizeof piece))
            return false;
    }
    if (!WriteAll(fd, dump.notes, dump.noteSize) || ftruncate(fd, off_t(at)) != 0)
        return false;
    // A page that cannot be read stays a hole of zeros.
    at = memoryAt;
    for (u32 i = 0; i < dump.pieceCount; ++i) {
        for (u64 page = dump.pieces[i].from; page < dump.pieces[i].to; page += PAGE, at += PAGE) {
            const ssize_t count = syscall(SYS_pwrite64, fd, page, PAGE, off_t(at));
            if (count < 0 && errno != EFAULT)
                return false;
        }
    }
    return true;
}

Dump* NewDump() {
    void* pages = mmap(nullptr, sizeof(Dump), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return pages == MAP_FAILED ? nullptr : static_cast<Dump*>(pages);
}

// The other threads go on.
void FreeDump(Dump* dump) {
    for (u32 i = 1; dump && i < dump->threadCount; ++i)
        LetGo(*dump->slots[i]);
    if (dump)
        munmap(dump, sizeof *dump);
}

// Stops the other threads, and finds the memory that belongs into the dump.
void Gather(Dump& dump, const HostContext& context) {
    dump.threads[0] = {pid_t(syscall(SYS_gettid)), context, ThreadBase()};
    dump.threadCount = 1;
    StopOthers(dump);
    for (u32 i = 0; i < dump.threadCount; ++i) {
        const u64 sp = dump.threads[i].context.sp;
        dump.AddPiece(sp - 128, StackEnd(sp));        // with the red zone below the pointer
        dump.AddPiece(dump.threads[i].base, dump.threads[i].base + PAGE);
    }
    AddLibraries(dump);
    for (const u64 value :
         {context.ax, context.bx, context.cx, context.dx, context.si, context.di, context.ip, context.bp})
        dump.AddPiece(value - AROUND, value + AROUND);
    for (const u64 value : context.r)
        dump.AddPiece(value - AROUND, value + AROUND);
    const u64 stackEnd = StackEnd(context.sp);
    for (u64 page = context.sp & ~(PAGE - 1); page < stackEnd && dump.pieceCount < MAX_PIECES; page += PAGE) {
        u64 words[PAGE / 8];
        if (!HostMemoryRead(words, reinterpret_cast<const void*>(page), PAGE))
            break;
        for (u64 at = page < context.sp ? (context.sp - page + 7) / 8 : 0; at < PAGE / 8; ++at) {
            const u64 value = words[at];
            if (value >= 0x10000 && value < 1ull << 47 && (value < context.sp || value >= stackEnd) &&
                HostMemoryReadable(reinterpret_cast<const void*>(value), 1))
                dump.AddPiece(value - AROUND, value + AROUND);
        }
    }
    MergePieces(dump);
}

// The secrets that begin in this page. The system reads and writes, and refuses where there is nothing.
void ForgetIn(u64 page, std::span<const HostSecret> secrets) {
    u8 bytes[PAGE + sizeof(HostSecret::turned)];
    size_t size = sizeof bytes;
    if (!HostMemoryRead(bytes, reinterpret_cast<const void*>(page), u32(size)) &&
        !HostMemoryRead(bytes, reinterpret_cast<const void*>(page), u32(size = PAGE)))
        return;
    for (const HostSecret& secret : secrets) {
        for (size_t at = 0; at < PAGE && at + secret.size <= size; ++at) {
            size_t same = 0;
            while (same < secret.size && bytes[at + same] == u8(~secret.turned[same]))
                ++same;
            if (same < secret.size)
                continue;
            std::memset(bytes + at, 0, secret.size);
            HostMemoryRead(reinterpret_cast<void*>(page + at), bytes + at, u32(secret.size));
        }
    }
    explicit_bzero(bytes, sizeof bytes);
}

void Forget(const Dump& dump, std::span<const HostSecret> secrets) {
    for (u32 i = 0; i < dump.pieceCount; ++i)
        for (u64 page = dump.pieces[i].from; page < dump.pieces[i].to; page += PAGE)
            ForgetIn(page, secrets);
}

} // namespace

bool HostDumpWrite(const char16_t* path, const HostFault* fault, HostSecrets secrets) {
    Dump* pages = NewDump();
    const HostFd fd = pages ? OpenPrivate(path, O_TRUNC) : -1;
    if (fd < 0) {
        FreeDump(pages);
        return false;
    }
    Dump& dump = *pages;
    HostContext context;
    HostContextCapture(context);
    Gather(dump, fault ? fault->context : context);
    if (secrets)
        Forget(dump, secrets());

    dump.AddThreadNote(dump.threads[0], fault ? SIGSEGV : SIGABRT);      // the first one is what gdb shows
    elf_prpsinfo process = {};
    process.pr_pid = getpid();
    std::strncpy(process.pr_fname, program_invocation_short_name, sizeof process.pr_fname - 1);
    dump.AddNote(NT_PRPSINFO, &process, sizeof process);
    dump.AddFileNote(NT_AUXV, "/proc/self/auxv");
    for (u32 i = 1; i < dump.threadCount; ++i)
        dump.AddThreadNote(dump.threads[i], 0);
    const bool written = WriteCore(fd, dump);
    FreeDump(pages);
    return written;
}

void HostDumpWipe(const HostContext& from, HostSecrets secrets) {
    HostFaultIsReported = true;
    Dump* dump = NewDump();
    if (dump)
        Gather(*dump, from);
    const std::span<const HostSecret> found = secrets();
    if (dump)
        Forget(*dump, found);
    FreeDump(dump);
}
