#include "Host/HostInternal.h"
#include "Host/HostClock.h"
#include "Host/HostError.h"

#include <SDL.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <optional>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <time.h>
#include <unistd.h>

namespace {

// An eventfd counts how often it was set, but a single read resets the count. So setting an event twice has the same
// effect as setting it once.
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

    // The object is deleted once the thread has ended and its handle has been closed, in either order. If Close comes
    // last, it also joins the thread to free its resources.
    void Close() override {
        const pthread_t handle = pthread;
        if (wasReleased.exchange(true, std::memory_order_acq_rel)) {
            pthread_join(handle, nullptr);
            delete this;
        } else {
            pthread_detach(handle);
        }
    }
    void End() {
        nativeId.store(0, std::memory_order_relaxed);
        hasEnded.store(true, std::memory_order_release);
        if (wasReleased.exchange(true, std::memory_order_acq_rel))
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
    std::atomic<bool> mayRun{false}, hasEnded{false};
    std::atomic<bool> wasReleased{false};           // by the thread or its handle; the other one deletes the object
};

constinit thread_local Thread* s_thread = nullptr;

void* RunThread(void* argument) {
    Thread* thread = s_thread = static_cast<Thread*>(argument);
    thread->nativeId.store(gettid(), std::memory_order_relaxed);
    pthread_setname_np(pthread_self(), thread->name);
    HostFaultPrepareThread();
    thread->mayRun.wait(false, std::memory_order_acquire);

    // The destructor also runs when HostThreadExit unwinds the thread's stack.
    struct Ending {
        Thread* thread;
        ~Ending() {
            SDL_TLSCleanup();       // frees what SDL stores for each thread, such as the last error
            thread->End();
        }
    } ending{thread};
    thread->exitCode = thread->proc(thread->argument);
    return nullptr;
}

timespec TimeSpec(u64 ns) {
    return {time_t(ns / 1'000'000'000), long(ns % 1'000'000'000)};
}

// Returns the time until `end`, or 0 if that has passed. `end` is a value of HostClockCounter.
timespec GetRemainingTime(u64 end) {
    const u64 now = HostClockCounter();
    return now < end ? TimeSpec(end - now) : timespec{};
}

// Returns the index of the first object that is signalled, and resets it if it is an auto-reset event. Returns nothing
// if other threads have taken all of these events.
std::optional<u32> TakeSignalled(HostWaitable* const* objects, const pollfd* polled, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        if (!polled[i].revents)
            continue;
        const bool wasTaken = objects[i]->autoReset && !Clear(*objects[i]);
        if (wasTaken)
            continue;
        // Makes everything visible that the other thread wrote before it set the signal.
        objects[i]->signals.load(std::memory_order_acquire);
        return i;
    }
    return std::nullopt;
}

} // namespace

HostWaitable* HostEventCreate(bool isManualReset, bool isSet) {
    const int fd = eventfd(isSet ? 1 : 0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (fd < 0) {
        HostErrorSet(HostErrorFromErrno(errno));
        return nullptr;
    }
    auto* event = new Event;
    event->fd = fd;
    event->autoReset = !isManualReset;
    return event;
}

void HostEventSet(HostWaitable* event) {
    Signal(*event);
}

void HostEventReset(HostWaitable* event) {
    Clear(*event);
}

u32 HostWait(HostWaitable* const* objects, u32 count, u32 ms) {
    pollfd smallList[8];
    std::unique_ptr<pollfd[]> largeList;
    pollfd* polled = smallList;
    if (count > std::size(smallList)) {
        largeList = std::make_unique<pollfd[]>(count);
        polled = largeList.get();
    }
    for (u32 i = 0; i < count; ++i)
        polled[i] = {objects[i]->fd, POLLIN, 0};

    const bool isEndless = ms == HostForever;
    const bool isQuery = ms == 0;                   // only checks the objects, without waiting
    const u64 end = HostClockCounter() + u64(ms) * 1'000'000;
    for (;;) {
        const timespec remaining = isEndless || isQuery ? timespec{} : GetRemainingTime(end);
        const int readyCount = ppoll(polled, count, isEndless ? nullptr : &remaining, nullptr);
        if (readyCount < 0) {
            if (errno == EINTR)
                continue;
            HostErrorSet(HostErrorFromErrno(errno));
            return HostWaitFailed;
        }
        if (readyCount > 0)
            if (const std::optional<u32> index = TakeSignalled(objects, polled, count))
                return *index;
        if (isQuery || (!isEndless && HostClockCounter() >= end))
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
    // If the name has to be cut off, don't cut through a character. A character's bytes after the first begin with the
    // bits 10.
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
    auto& mayRun = static_cast<Thread*>(thread)->mayRun;
    mayRun.store(true, std::memory_order_release);
    mayRun.notify_one();
}

bool HostThreadExitCode(HostWaitable* object, u32& code) {
    const auto* thread = static_cast<Thread*>(object);
    if (!thread->hasEnded.load(std::memory_order_acquire))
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
    static constinit std::atomic<bool> isInstalled{false};
    if (!interrupt || isInstalled.exchange(true))
        return interrupt;
    struct sigaction action = {};
    action.sa_handler = [](int) {
        const int error = errno;
        s_isInterrupted = true;
        HostEventSet(interrupt);
        errno = error;
    };
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        // A second Ctrl+C ends the program immediately. The other signals may be sent twice when a terminal or a
        // session is closed.
        action.sa_flags = SA_RESTART | (signal == SIGINT ? int(SA_RESETHAND) : 0);
        struct sigaction previous;
        sigaction(signal, nullptr, &previous);
        if (previous.sa_handler != SIG_IGN)         // background programs have to ignore Ctrl+C
            sigaction(signal, &action, nullptr);
    }
    return interrupt;
}

bool HostIsInterrupted() {
    return s_isInterrupted;
}
