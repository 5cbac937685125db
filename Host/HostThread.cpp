#include "Host/HostInternal.h"
#include "Host/HostClock.h"
#include "Host/HostError.h"

#include <SDL.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <time.h>
#include <unistd.h>

namespace {

// An eventfd counts the sets; one read takes them all, so that setting a set event changes nothing.
void Signal(HostWaitable& object) {
    object.signals.fetch_add(1, std::memory_order_release);
    const u64 one = 1;
    [[maybe_unused]] ssize_t written = write(object.fd, &one, sizeof one);
}

bool Clear(HostWaitable& object) {
    u64 count;
    return read(object.fd, &count, sizeof count) == sizeof count;
}

struct Event final : HostWaitable {
    ~Event() override { close(fd); }
    void Close() override { delete this; }
};

struct Thread final : HostWaitable {
    ~Thread() override { close(fd); }

    // The thread and its handle let go in any order; the second of them frees the object. A handle that is closed
    // after the end also joins, so nothing of the thread is left then.
    void Close() override {
        const pthread_t closed = pthread;
        if (holdersGone.exchange(true, std::memory_order_acq_rel)) {
            pthread_join(closed, nullptr);
            delete this;
        } else {
            pthread_detach(closed);
        }
    }
    void End() {
        nativeId.store(0, std::memory_order_relaxed);
        ended.store(true, std::memory_order_release);
        if (holdersGone.exchange(true, std::memory_order_acq_rel))
            delete this;
        else
            Signal(*this);
    }

    HostThreadProc proc = nullptr;
    void* argument = nullptr;
    char name[16] = {};
    pthread_t pthread = {};
    u32 exitCode = 0;
    std::atomic<s32> nativeId{0};
    std::atomic<bool> started{false}, ended{false}, holdersGone{false};
};

constinit thread_local Thread* s_thread = nullptr;

void* RunThread(void* argument) {
    Thread* thread = s_thread = static_cast<Thread*>(argument);
    thread->nativeId.store(gettid(), std::memory_order_relaxed);
    pthread_setname_np(pthread_self(), thread->name);
    HostFaultPrepareThread();
    thread->started.wait(false, std::memory_order_acquire);

    // Also runs when HostThreadExit unwinds the procedure.
    struct Ending {
        Thread* thread;
        ~Ending() {
            SDL_TLSCleanup();       // what SDL keeps for each thread that has used it, such as the last error
            thread->End();
        }
    } ending{thread};
    thread->exitCode = thread->proc(thread->argument);
    return nullptr;
}

timespec TimeSpec(u64 ns) {
    return {time_t(ns / 1'000'000'000), long(ns % 1'000'000'000)};
}

} // namespace

HostWaitable* HostEventCreate(bool manualReset, bool set) {
    const int fd = eventfd(set ? 1 : 0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (fd < 0) {
        HostErrorSet(HostErrorFromErrno(errno));
        return nullptr;
    }
    auto* event = new Event;
    event->fd = fd;
    event->autoReset = !manualReset;
    return event;
}

void HostEventSet(HostWaitable* event) {
    Signal(*event);
}

void HostEventReset(HostWaitable* event) {
    Clear(*event);
}

u32 HostWait(HostWaitable* const* objects, u32 count, u32 ms) {
    pollfd few[8];
    std::unique_ptr<pollfd[]> many;
    pollfd* polled = few;
    if (count > std::size(few)) {
        many = std::make_unique<pollfd[]>(count);
        polled = many.get();
    }
    for (u32 i = 0; i < count; ++i)
        polled[i] = {objects[i]->fd, POLLIN, 0};

    const u64 end = HostClockCounter() + u64(ms) * 1'000'000;
    for (;;) {
        timespec left = {};
        const u64 now = ms && ms != HostForever ? HostClockCounter() : 0;
        if (now && now < end)
            left = TimeSpec(end - now);
        const int ready = ppoll(polled, count, ms == HostForever ? nullptr : &left, nullptr);
        if (ready < 0 && errno != EINTR) {
            HostErrorSet(HostErrorFromErrno(errno));
            return HostWaitFailed;
        }
        for (u32 i = 0; ready > 0 && i < count; ++i) {
            if (!polled[i].revents)
                continue;
            // An automatic event that reads as empty went to a faster waiter.
            if (objects[i]->autoReset && !Clear(*objects[i]))
                continue;
            objects[i]->signals.load(std::memory_order_acquire);
            return i;
        }
        if (ms != HostForever && ready >= 0 && (!ms || HostClockCounter() >= end))
            return HostTimedOut;
    }
}

void HostWaitableClose(HostWaitable* object) {
    if (object)
        object->Close();
}

HostWaitable* HostThreadCreate(HostThreadProc proc, void* argument, const char16_t* name) {
    const int fd = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (fd < 0) {
        HostErrorSet(HostErrorFromErrno(errno));
        return nullptr;
    }
    auto thread = std::make_unique<Thread>();
    thread->fd = fd;
    thread->proc = proc;
    thread->argument = argument;

    const std::string utf8 = HostTextToUtf8(name ? name : u"");
    size_t length = std::min(utf8.size(), sizeof thread->name - 1);
    while (length < utf8.size() && length && (utf8[length] & 0xC0) == 0x80)
        --length;
    utf8.copy(thread->name, length);

    if (const int error = pthread_create(&thread->pthread, nullptr, RunThread, thread.get())) {
        HostErrorSet(HostErrorFromErrno(error));
        return nullptr;
    }
    return thread.release();
}

void HostThreadStart(HostWaitable* thread) {
    auto& started = static_cast<Thread*>(thread)->started;
    started.store(true, std::memory_order_release);
    started.notify_one();
}

bool HostThreadExitCode(HostWaitable* object, u32& code) {
    const auto* thread = static_cast<Thread*>(object);
    if (!thread->ended.load(std::memory_order_acquire))
        return false;
    code = thread->exitCode;
    return true;
}

void HostThreadExit(u32 code) {
    if (s_thread)
        s_thread->exitCode = code;
    pthread_exit(nullptr);
}

u32 HostThreadId() {
    static constinit thread_local u32 id = 0;
    if (!id)
        id = u32(gettid());
    return id;
}

bool HostThreadIsMain() {
    return HostThreadId() == u32(getpid());
}

s32 HostThreadNativeId(HostWaitable* object) {
    const auto* thread = dynamic_cast<const Thread*>(object);
    return thread ? thread->nativeId.load(std::memory_order_relaxed) : 0;
}

void HostSleep(u32 ms) {
    if (!ms) {
        sched_yield();
        return;
    }
    const timespec end = TimeSpec(HostClockCounter() + u64(ms) * 1'000'000);
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
    }
}

static constinit std::atomic<bool> s_isInterrupted{false};

HostWaitable* HostInterrupt() {
    static HostWaitable* const interrupt = HostEventCreate(false, false);
    static constinit std::atomic<bool> taken{false};
    if (!interrupt || taken.exchange(true))
        return interrupt;
    struct sigaction action = {};
    action.sa_handler = [](int) {
        const int error = errno;
        s_isInterrupted = true;
        HostEventSet(interrupt);
        errno = error;
    };
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        // A second Ctrl+C ends the program at once. The others also come twice when a terminal or a session is closed.
        action.sa_flags = SA_RESTART | (signal == SIGINT ? int(SA_RESETHAND) : 0);
        struct sigaction before;
        sigaction(signal, nullptr, &before);
        if (before.sa_handler != SIG_IGN)           // a program in the background leaves Ctrl+C alone
            sigaction(signal, &action, nullptr);
    }
    return interrupt;
}

bool HostIsInterrupted() {
    return s_isInterrupted;
}
