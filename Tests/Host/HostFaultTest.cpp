/*
 * Causes real faults in the test process and checks how guards, filters, stack walks and dumps
 * deal with them. HostGuardedCall runs a function and asks its filter about a fault: 1 leaves the
 * call, which then returns false, 0 passes the fault to the next guard, and -1 continues at the
 * address in the context. Faults that no guard catches end the process, so those tests run in a
 * child process. The later tests walk stacks, suspend threads and let gdb read a dump; they need
 * the frames of certain functions, which are therefore kept from being inlined.
 */
#include "Host/HostClock.h"
#include "Host/HostFault.h"
#include "Host/HostProcess.h"
#include "Host/HostSymbol.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <thread>
#include <vector>

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Volatile, because the compiler could otherwise drop a write that nobody reads.
void WriteTo(void* address) { *static_cast<volatile int*>(address) = 1; }
// The attribute turns off the sanitizer's own check, which would report the division before the
// processor faults. The volatile reads keep the compiler from working out the result in advance.
__attribute__((no_sanitize("integer-divide-by-zero"))) void DivideByZero(void* zero) {
    volatile int one = 1;
    one = one / *static_cast<volatile int*>(zero);
}
void Abort(void*) { std::abort(); }
void RunIllegalInstruction(void*) { asm volatile("ud2"); }
void RunBreakpoint(void*) { asm volatile("int3"); }
// Calls itself until the stack overflows.
[[gnu::noinline]] u64 Recurse(volatile char* previousBuffer) {
    // Each call takes at least 1000 bytes of stack, so the end is reached quickly.
    volatile char buffer[1000];
    buffer[0] = previousBuffer[0];
    // The addition after the call prevents a tail call, which would turn the recursion into a loop
    // that uses no more stack.
    return buffer[0] ? Recurse(buffer) + 1 : 0;
}
void OverflowStack(void*) {
    // Must not be 0, as the value is handed from buffer to buffer and 0 ends the recursion.
    volatile char one = 1;
    Recurse(&one);
}

// A copy, so that the tests can look at the fault after the filter has returned.
HostFault g_lastFault;
s32 RecordAndLeave(HostFault& fault) {
    g_lastFault = fault;
    return 1;
}
// The breakpoint instruction is one byte long, so adding 1 to its address continues right behind
// it.
s32 SkipBreakpoint(HostFault& fault) {
    fault.context.ip += 1;
    return -1;
}
// Faults while it handles a fault, so the return isn't reached. The printed line shows how often
// the filter was entered.
s32 FaultAgain(HostFault&) {
    std::fputs("filtering\n", stderr);
    WriteTo(reinterpret_cast<void*>(16));
    return 1;
}

enum : u32 { HAS_TIME_LIMIT = 2, HAS_NO_TIME_LIMIT = 7 };     // exit codes; 1 if the filter fails
// alarm(0) cancels a pending alarm and returns its remaining seconds, or 0 if there was none.
u32 CheckTimeLimit(const void*, u32) { return alarm(0) ? HAS_TIME_LIMIT : HAS_NO_TIME_LIMIT; }
s32 ReplaceWithTask(HostFault&) { HostTaskReplace("CheckTimeLimit", nullptr, 0); }
// The empty entry ends the list.
const HostTask TASKS[] = {{"CheckTimeLimit", CheckTimeLimit}, {}};
// The initializer registers the tasks before main starts. The comma expression only gives the
// variable a value.
[[maybe_unused]] const bool g_hasRegisteredTasks = (HostTestTasks(TASKS), true);

} // namespace

TEST(HostFault, GuardedCallReportsFaults) {
    int zero = 0;
    // Only the write to address 16 has an address to report. The other faults must report 0 and no
    // write.
    const struct { void (*body)(void*); void* argument; u32 code; u64 address; } cases[] = {
        {WriteTo, reinterpret_cast<void*>(16), HostFaultAccess, 16},
        {DivideByZero, &zero, HostFaultInteger, 0},
        {Abort, nullptr, HostFaultAbort, 0},
        {RunIllegalInstruction, nullptr, HostFaultCode, 0},
        {RunBreakpoint, nullptr, HostFaultBreakpoint, 0},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(HostGuardedCall(c.body, c.argument, RecordAndLeave));
        EXPECT_EQ(g_lastFault.code, c.code);
        EXPECT_EQ(g_lastFault.address, c.address);
        EXPECT_EQ(g_lastFault.write, c.address != 0);
    }
    // The filter resumes behind the breakpoint, so the function returns normally and the call
    // counts as successful.
    EXPECT_TRUE(HostGuardedCall(RunBreakpoint, nullptr, SkipBreakpoint));
}

TEST(HostFault, CatchesRepeatedStackOverflows) {
    // Removes the filter of the process, so that only the guards decide.
    HostFaultSetFilter(nullptr);
    for (int i = 0; i < 3; ++i) {
        HostWaitable* thread = HostThreadCreate([](void*) -> u32 {
            // The second overflow in the same thread shows that the first one left the thread able
            // to detect another. The outer loop repeats this with new threads.
            for (int n = 0; n < 2; ++n) {
                // A different fault isn't accepted here, and a call that succeeds makes the exit
                // code 1. So 0 means that both overflows were caught.
                if (HostGuardedCall(OverflowStack, nullptr,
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

TEST(HostFault, FaultsPassToTheNextGuard) {
    // Static, because the filter is a plain function and can't capture it. It is set to 0 again
    // below in case the test is repeated in one process.
    static int passCount;
    passCount = 0;
    bool hasInnerReturned = false;
    // The inner filter returns 0, so the fault goes on to RecordAndLeave, which leaves the outer
    // call. The line after the inner call is skipped, and hasInnerReturned stays false.
    const bool hasOuterReturned = HostGuardedCall([](void* result) {
        HostGuardedCall(Abort, nullptr, [](HostFault&) -> s32 { ++passCount; return 0; });
        *static_cast<bool*>(result) = true;
    }, &hasInnerReturned, RecordAndLeave);
    EXPECT_FALSE(hasOuterReturned);
    EXPECT_FALSE(hasInnerReturned);
    EXPECT_EQ(passCount, 1);
}

TEST(HostFaultDeathTest, ProcessEndsEvenIfTheFilterFails) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer blocks all signals in signal handlers";
#endif
    // The pattern allows "filtering" just once, so the second fault must end the process without
    // calling the filter again.
    EXPECT_EXIT({ HostFaultSetFilter(FaultAgain); Abort(nullptr); }, testing::ExitedWithCode(1), "^filtering\n$");
    // There is no guarded call to leave, so the process ends by the signal although the filter
    // returns 1.
    EXPECT_EXIT({ HostFaultSetFilter(RecordAndLeave); Abort(nullptr); }, testing::KilledBySignal(SIGABRT), "");
}

TEST(HostFaultDeathTest, TaskStartedByFaultFilterHasNoTimeLimit) {
    // The fault calls the filter, which starts CheckTimeLimit in place of this program. An alarm
    // that is still pending there would give exit code 2 instead of 7.
    EXPECT_EXIT(
        {
            HostFaultSetFilter(ReplaceWithTask);
            Abort(nullptr);
        },
        testing::ExitedWithCode(HAS_NO_TIME_LIMIT), "");
}

namespace {

// The context is captured here, so frame 0 is this function and frame 1 its caller.
[[gnu::noinline]] u32 WalkFromHere(HostFrame* frames, u32 capacity) {
    HostContext context;
    HostContextCapture(context);
    const u32 count = HostStackWalk(context, frames, capacity);
    asm volatile("" ::: "memory");                    // prevents a tail call, which would remove this function's frame
    return count;
}

} // namespace

TEST(HostFault, StackHasFunctionNamesAndLines) {
    HostFrame frames[50];
    // Must stay directly above the call, because it stands for the number of the next line.
    const int line = __LINE__ + 1;
    const u32 count = WalkFromHere(frames, 50);
    ASSERT_GE(count, 2u);
    u64 addresses[50];
    // A return address points behind the call, which may already belong to the next line. One byte
    // less lies within the call.
    for (u32 i = 0; i < count; ++i)
        addresses[i] = frames[i].ip - 1;
    HostSymbol symbols[50];
    HostSymbolFind(addresses, count, symbols);
    EXPECT_STREQ(symbols[0].module, "Tests");
    EXPECT_STREQ(symbols[0].function, "(anonymous namespace)::WalkFromHere");
    EXPECT_STREQ(symbols[1].function, "HostFault_StackHasFunctionNamesAndLines_Test::TestBody");
    EXPECT_STREQ(symbols[1].file, "Tests/Host/HostFaultTest.cpp");
    EXPECT_EQ(symbols[1].line, u32(line));
}

TEST(HostFault, StackContinuesThroughSystemLibraries) {
    static HostFrame frames[50];
    static u32 count;
    int numbers[2] = {1, 2};
    // Two elements are enough to make qsort call the comparison, which then walks back through the
    // C library. It can't capture anything, so the results are static.
    std::qsort(numbers, 2, sizeof numbers[0], [](const void*, const void*) {
        count = WalkFromHere(frames, 50);
        return 0;
    });
    HostSymbol symbols[50];
    u64 addresses[50];
    for (u32 i = 0; i < count; ++i)
        addresses[i] = frames[i].ip - 1;
    HostSymbolFind(addresses, count, symbols);
    // Returns count if the function isn't found, so the comparisons below also fail when a name is
    // missing.
    const auto findDepth = [&](const char* function) {
        return std::find_if(symbols, symbols + count,
                            [&](const HostSymbol& symbol) { return std::strcmp(symbol.function, function) == 0; }) -
               symbols;
    };
    const auto testDepth = findDepth("HostFault_StackContinuesThroughSystemLibraries_Test::TestBody");
    EXPECT_LT(findDepth("qsort_r"), testDepth);
    EXPECT_LT(testDepth, findDepth("main"));
    EXPECT_LT(findDepth("main"), count);
}

TEST(HostFault, SuspendedThreadsDoNotRun) {
    struct Counter { std::atomic<u32> value{0}; std::atomic<bool> shouldStop{false}; } counter;
    HostWaitable* thread = HostThreadCreate([](void* argument) -> u32 {
        Counter& counter = *static_cast<Counter*>(argument);
        while (!counter.shouldStop)
            ++counter.value;
        return 0;
    }, &counter, u"counter");
    HostThreadStart(thread);
    // Makes sure that the thread is counting before it is suspended. Otherwise an unchanged value
    // would prove nothing.
    while (!counter.value) {}
    HostContext context = {};
    ASSERT_TRUE(HostThreadSuspend(thread, context));
    // Read after the suspension, since the thread counts on until then.
    const u32 value = counter.value;
    HostSleep(20);
    EXPECT_EQ(counter.value, value);
    HostFrame frame;
    EXPECT_EQ(HostStackWalk(context, &frame, 1), 1u);
    HostThreadResume(thread);
    // Ends only if the thread really runs again.
    while (counter.value == value) {}
    counter.shouldStop = true;
    HostWait(&thread, 1, HostForever);
    // A thread that has ended can't be suspended, even though its handle is still open.
    EXPECT_FALSE(HostThreadSuspend(thread, context));
    HostWaitableClose(thread);
}

namespace {

[[gnu::noinline]] void WriteDumpFromHere(const char16_t* path, int number) {
    HostDumpWrite(path, nullptr);
    asm volatile("" ::"r"(number) : "memory");    // keeps this function's frame and its argument
}

// The thread sets isWaiting when it is about to wait, and the test sets stop to let it end.
struct Events { HostWaitable *isWaiting, *stop; };
[[gnu::noinline]] u32 WaitInThread(void* argument) {
    auto& events = *static_cast<Events*>(argument);
    HostEventSet(events.isWaiting);
    const u32 result = HostWait(&events.stop, 1, HostForever);
    asm volatile("" ::: "memory");                    // keeps this function's frame
    return result;
}

} // namespace

// The graphics driver has many threads that block all signals, so they can't be suspended.
TEST(HostFault, DumpWaitsOnlyOnceForThreadsThatBlockSignals) {
    constexpr u32 count = 20;
    const TestFolder folder;
    std::atomic<u32> readyCount = 0;
    std::atomic<bool> shouldStop = false;
    std::vector<std::thread> threads;
    for (u32 i = 0; i < count; ++i) {
        threads.emplace_back([&] {
            sigset_t allSignals;
            sigfillset(&allSignals);
            pthread_sigmask(SIG_SETMASK, &allSignals, nullptr);
            // Counted after the signals are blocked, so the dump doesn't start while a thread
            // could still be suspended.
            ++readyCount;
            shouldStop.wait(false);
        });
    }
    while (readyCount < count)
        HostSleep(1);
    const u32 startMs = HostClockMs();
    EXPECT_TRUE(HostDumpWrite(folder.Path(u"Crash.dmp").c_str(), nullptr));
    // For 20 threads the limit leaves 250 ms each, so a longer wait repeated for every thread
    // would exceed it.
    EXPECT_LT(HostClockMs() - startMs, 5'000u);
    // Set before the threads are woken, because a thread that still finds false goes on waiting.
    shouldStop = true;
    shouldStop.notify_all();
    for (std::thread& thread : threads)
        thread.join();
}

TEST(HostFault, GdbCanReadTheStacksOfAllThreads) {
    TestFolder folder;
    Events events = {HostEventCreate(true, false), HostEventCreate(true, false)};
    HostWaitable* thread = HostThreadCreate(WaitInThread, &events, u"waiting");
    HostThreadStart(thread);
    // From here on the thread is inside WaitInThread, so the dump must show that function.
    HostWait(&events.isWaiting, 1, HostForever);
    WriteDumpFromHere(folder.Path(u"Crash.dmp").c_str(), 42);
    HostEventSet(events.stop);
    HostWait(&thread, 1, HostForever);
    for (HostWaitable* object : {thread, events.isWaiting, events.stop})
        HostWaitableClose(object);
    struct stat info;
    ASSERT_EQ(stat((folder.native + "/Crash.dmp").c_str(), &info), 0);
    // A dump contains memory of the process, so only its owner may read it.
    EXPECT_EQ(info.st_mode & 0777, 0600u);

    // Comes after the checks of the file, so those also run where gdb is missing.
    if (!std::filesystem::exists("/usr/bin/gdb"))
        GTEST_SKIP() << "gdb isn't installed";
    HostPipe* pipes[2];
    // gdb needs the program next to the dump to find the names of functions.
    const std::u16string program = std::filesystem::read_symlink("/proc/self/exe").u16string();
    const std::u16string dump = std::filesystem::path(folder.native).u16string() + u"/Crash.dmp";
    const std::u16string command =
        u"/usr/bin/gdb -nx -batch -ex \"thread apply all bt\" \"" + program + u"\" \"" + dump + u"\"";
    HostWaitable* gdb = HostProcessStart(command.c_str(), pipes);
    ASSERT_NE(gdb, nullptr);
    std::string output;
    char buffer[4096];
    // Reads until the pipe reports 0 bytes, so that the whole output is there before it is
    // searched.
    while (const u32 count = HostPipeRead(pipes[0], buffer, sizeof buffer))
        output.append(buffer, count);
    HostPipeClose(pipes[0]);
    HostPipeClose(pipes[1]);
    HostWaitableClose(gdb);
    EXPECT_NE(output.find("WriteDumpFromHere"), output.npos) << output;
    EXPECT_NE(output.find("GdbCanReadTheStacksOfAllThreads_Test::TestBody"), output.npos) << output;
    EXPECT_NE(output.find("WaitInThread"), output.npos) << output;
}
