#include "Host/HostClock.h"
#include "Host/HostFault.h"
#include "Host/HostProcess.h"
#include "Host/HostSymbol.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <csignal>
#include <cstring>
#include <thread>

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

void WriteNowhere(void* address) { *static_cast<volatile int*>(address) = 1; }
__attribute__((no_sanitize("integer-divide-by-zero"))) void DivideByZero(void* zero) {
    volatile int one = 1;
    one = one / *static_cast<volatile int*>(zero);
}
void Abort(void*) { std::abort(); }
void Illegal(void*) { asm volatile("ud2"); }
void Breakpoint(void*) { asm volatile("int3"); }
[[gnu::noinline]] u64 Recurse(volatile char* above) {
    volatile char room[1000];
    room[0] = above[0];
    return room[0] ? Recurse(room) + 1 : 0;
}
void Overflow(void*) {
    volatile char one = 1;
    Recurse(&one);
}

HostFault g_seen;
s32 Leave(HostFault& fault) {
    g_seen = fault;
    return 1;
}
s32 StepOver(HostFault& fault) {
    fault.context.ip += 1;
    return -1;
}
s32 BecomeATask(HostFault&) { HostTaskReplace("TellTimeLimit", nullptr, 0); }
u32 TellTimeLimit(const void*, u32) { return alarm(0) ? 1 : 7; }
const HostTask TASKS[] = {{"TellTimeLimit", TellTimeLimit}, {}};
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

s32 FaultAgain(HostFault&) {
    std::fputs("filtering\n", stderr);
    WriteNowhere(reinterpret_cast<void*>(16));
    return 1;
}

} // namespace

TEST(HostFault, AGuardLearnsWhatHappened) {
    int zero = 0;
    const struct { void (*body)(void*); void* argument; u32 code; u64 address; } cases[] = {
        {WriteNowhere, reinterpret_cast<void*>(16), HostFaultAccess, 16},
        {DivideByZero, &zero, HostFaultInteger, 0},
        {Abort, nullptr, HostFaultAbort, 0},
        {Illegal, nullptr, HostFaultCode, 0},
        {Breakpoint, nullptr, HostFaultBreakpoint, 0},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(HostGuardedCall(c.body, c.argument, Leave));
        EXPECT_EQ(g_seen.code, c.code);
        EXPECT_EQ(g_seen.address, c.address);
        EXPECT_EQ(g_seen.write, c.address != 0);
    }
    EXPECT_TRUE(HostGuardedCall(Breakpoint, nullptr, StepOver));
}

TEST(HostFault, AnOverflowIsCaughtAgainAndAgain) {
    HostFaultSetFilter(nullptr);
    for (int i = 0; i < 3; ++i) {
        HostWaitable* thread = HostThreadCreate([](void*) -> u32 {
            for (int n = 0; n < 2; ++n) {
                if (HostGuardedCall(Overflow, nullptr,
                                    [](HostFault& fault) { return fault.code == HostFaultStack ? 1 : 0; }))
                    return 1;
            }
            return 0;
        }, nullptr, u"overflow");
        HostThreadStart(thread);
        HostWait(&thread, 1, HostForever);
        u32 code = 1;
        EXPECT_TRUE(HostThreadExitCode(thread, code));
        EXPECT_EQ(code, 0u);
        HostWaitableClose(thread);
    }
}

TEST(HostFault, TheInnermostGuardThatWantsItLeaves) {
    static int passed;
    passed = 0;
    bool inner = false;
    const bool outer = HostGuardedCall([](void* result) {
        *static_cast<bool*>(result) = HostGuardedCall(Abort, nullptr, [](HostFault&) -> s32 { ++passed; return 0; });
        *static_cast<bool*>(result) = true;
    }, &inner, Leave);
    EXPECT_FALSE(outer);
    EXPECT_FALSE(inner);
    EXPECT_EQ(passed, 1);
}

TEST(HostFaultDeathTest, ABrokenFilterStillEndsTheProcess) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer blocks every signal in a signal's handler";
#endif
    EXPECT_EXIT({ HostFaultSetFilter(FaultAgain); Abort(nullptr); }, testing::ExitedWithCode(1), "^filtering\n$");
    EXPECT_EXIT({ HostFaultSetFilter(Leave); Abort(nullptr); }, testing::KilledBySignal(SIGABRT), "");
}

TEST(HostFaultDeathTest, TheFiltersTimeLimitDoesNotReachIntoItsTask) {
    EXPECT_EXIT({ HostFaultSetFilter(BecomeATask); Abort(nullptr); }, testing::ExitedWithCode(7), "");
}

namespace {

[[gnu::noinline]] u32 WalkFromHere(HostFrame* frames, u32 room) {
    HostContext context;
    HostContextCapture(context);
    const u32 count = HostStackWalk(context, frames, room);
    asm volatile("" ::: "memory");
    return count;
}

} // namespace

TEST(HostFault, AStackHasNamesAndLines) {
    HostFrame frames[50];
    const int line = __LINE__ + 1;
    const u32 count = WalkFromHere(frames, 50);
    ASSERT_GE(count, 2u);
    u64 addresses[50];
    for (u32 i = 0; i < count; ++i)
        addresses[i] = frames[i].ip - 1;
    HostSymbol symbols[50];
    HostSymbolFind(addresses, count, symbols);
    EXPECT_STREQ(symbols[0].module, "Tests");
    EXPECT_STREQ(symbols[0].function, "(anonymous namespace)::WalkFromHere");
    EXPECT_STREQ(symbols[1].function, "HostFault_AStackHasNamesAndLines_Test::TestBody");
    EXPECT_STREQ(symbols[1].file, "Tests/Host/HostFaultTest.cpp");
    EXPECT_EQ(symbols[1].line, u32(line));
}

TEST(HostFault, AStackGoesOnThroughTheSystemsLibraries) {
    static HostFrame frames[50];
    static u32 count;
    int numbers[2] = {1, 2};
    std::qsort(numbers, 2, sizeof numbers[0], [](const void*, const void*) {
        count = WalkFromHere(frames, 50);
        return 0;
    });
    HostSymbol symbols[50];
    u64 addresses[50];
    for (u32 i = 0; i < count; ++i)
        addresses[i] = frames[i].ip - 1;
    HostSymbolFind(addresses, count, symbols);
    const auto depth = [&](const char* function) {
        return std::find_if(symbols, symbols + count,
                            [&](const HostSymbol& symbol) { return std::strcmp(symbol.function, function) == 0; }) -
               symbols;
    };
    const auto test = depth("HostFault_AStackGoesOnThroughTheSystemsLibraries_Test::TestBody");
    EXPECT_LT(depth("qsort_r"), test);
    EXPECT_LT(test, depth("main"));
    EXPECT_LT(depth("main"), count);
}

TEST(HostFault, AStoppedThreadStandsStill) {
    struct Counter { std::atomic<u32> value{0}; std::atomic<bool> stop{false}; } counter;
    HostWaitable* thread = HostThreadCreate([](void* argument) -> u32 {
        Counter& mine = *static_cast<Counter*>(argument);
        while (!mine.stop)
            ++mine.value;
        return 0;
    }, &counter, u"counter");
    HostThreadStart(thread);
    while (!counter.value) {}
    HostContext context = {};
    ASSERT_TRUE(HostThreadSuspend(thread, context));
    const u32 value = counter.value;
    HostSleep(20);
    EXPECT_EQ(counter.value, value);
    HostFrame frame;
    EXPECT_EQ(HostStackWalk(context, &frame, 1), 1u);
    HostThreadResume(thread);
    while (counter.value == value) {}
    counter.stop = true;
    HostWait(&thread, 1, HostForever);
    EXPECT_FALSE(HostThreadSuspend(thread, context));
    HostWaitableClose(thread);
}

namespace {

[[gnu::noinline]] void DumpFromDeepInside(const char16_t* path, int answer) {
    HostDumpWrite(path, nullptr);
    asm volatile("" :: "r"(answer) : "memory");
}

struct Signals { HostWaitable *isThere, *stop; };
[[gnu::noinline]] u32 WaitInThread(void* argument) {
    auto& signals = *static_cast<Signals*>(argument);
    HostEventSet(signals.isThere);
    const u32 woken = HostWait(&signals.stop, 1, HostForever);
    asm volatile("" ::: "memory");                    // no tail call: this function is to be seen on the stack
    return woken;
}

} // namespace

// The graphics driver has many such threads.
TEST(HostFault, ThreadsThatTakeNoSignalsAreWaitedForOnce) {
    constexpr u32 count = 20;
    const TestFolder folder;
    std::atomic<u32> deaf = 0;
    std::atomic<bool> ends = false;
    std::vector<std::thread> threads;
    for (u32 i = 0; i < count; ++i) {
        threads.emplace_back([&] {
            sigset_t all;
            sigfillset(&all);
            pthread_sigmask(SIG_SETMASK, &all, nullptr);
            ++deaf;
            ends.wait(false);
        });
    }
    while (deaf < count)
        HostSleep(1);
    const u32 beginMs = HostClockMs();
    EXPECT_TRUE(HostDumpWrite(folder.Path(u"Crash.dmp").c_str(), nullptr));
    EXPECT_LT(HostClockMs() - beginMs, 5'000u);
    ends = true;
    ends.notify_all();
    for (std::thread& thread : threads)
        thread.join();
}

TEST(HostFault, GdbReadsTheDumpOfEveryThread) {
    TestFolder folder;
    Signals signals = {HostEventCreate(true, false), HostEventCreate(true, false)};
    HostWaitable* thread = HostThreadCreate(WaitInThread, &signals, u"waiting");
    HostThreadStart(thread);
    HostWait(&signals.isThere, 1, HostForever);
    DumpFromDeepInside(folder.Path(u"Crash.dmp").c_str(), 42);
    HostEventSet(signals.stop);
    HostWait(&thread, 1, HostForever);
    for (HostWaitable* object : {thread, signals.isThere, signals.stop})
        HostWaitableClose(object);
    struct stat info;
    ASSERT_EQ(stat((folder.native + "/Crash.dmp").c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600u);

    if (!std::filesystem::exists("/usr/bin/gdb"))
        GTEST_SKIP() << "no gdb here";
    HostPipe* pipes[2];
    const std::u16string program = std::filesystem::read_symlink("/proc/self/exe").u16string();
    HostWaitable* gdb = HostProcessStart((u"/usr/bin/gdb -nx -batch -ex \"thread apply all bt\" \"" + program +
                                          u"\" \"" + std::filesystem::path(folder.native).u16string() + u"/Crash.dmp\"")
                                             .c_str(),
                                         pipes);
    ASSERT_NE(gdb, nullptr);
    std::string text;
    char part[4096];
    while (const u32 count = HostPipeRead(pipes[0], part, sizeof part))
        text.append(part, count);
    HostPipeClose(pipes[0]);
    HostPipeClose(pipes[1]);
    HostWaitableClose(gdb);
    EXPECT_NE(text.find("DumpFromDeepInside"), text.npos) << text;
    EXPECT_NE(text.find("GdbReadsTheDumpOfEveryThread_Test::TestBody"), text.npos) << text;
    EXPECT_NE(text.find("WaitInThread"), text.npos) << text;
}
