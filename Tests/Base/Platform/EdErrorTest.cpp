/*
 * Makes processes fail on purpose and checks the crash reports that they leave behind. Each task
 * function sets the data folder that it is given and then fails in its own way. RunAndReadLog
 * starts a task by name in a new process, checks its exit code and returns the text of its log,
 * which the test then searches. Only the first test does without a task and lets the test library
 * start the process.
 */
#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/Log.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <atomic>

#include <sys/resource.h>
#include <sys/stat.h>

namespace {

// Each failure runs in a new process, which writes its reports to the test's folder.
void UseFolder(const void* path) { ExeSetDataFolder(static_cast<const char16_t*>(path)); }

// This is the line of the EdAssertFailed call, counted from here, and the expected stack trace
// contains it. Adding or removing a line in between makes the number wrong. The function must not
// be inlined, or it would have no frame of its own in the trace.
constexpr int FAIL_LINE = __LINE__ + 3;
template <typename T>
[[gnu::noinline]] void FailDeepInside(T value) {
    EdAssertFailed("one\ntwo\r\nthree", "Foo.cpp", value);
}
// The note must come back as the last section of the report, and the 12 as the line number in
// \"Foo.cpp(12)\". The loop logs odd and even in turn, starting with odd, and the report's error
// section must end up with one line of each.
u32 FailAssertion(const void* path, u32) {
    UseFolder(path);
    EdErrorAddNote("Open files", "Tv.dat\r\nTv.tmp");
    LogReaderCreate(false);
    for (int i = 0; i < 10; ++i)
        LogPrintf(LOG_ERROR, i % 2 ? "even" : "odd");
    FailDeepInside(12);
    return 0;
}

// Two strings that are on the stack and in memory that the stack points to. One of them is a secret. The program file
// only has them reversed, so that it doesn't contain the strings that the test looks for.
std::string Reversed(std::string text) {
    std::ranges::reverse(text);
    return text;
}
const char SECRET[] = "mottob eht ta nevig reven", OTHER[] = "ti sdaer ydobyreve taht txet a";
std::string* s_secret;
// A secret that was pasted into an edit box, and one that arrives while the report is written.
const char PASTED[] = "draobpilc eht morf", LATE[] = "etal oot reven si ti";
// The wipe procedures are lambdas without captures, so whatever they work on must be static.
char16_t s_typed[64];
char     s_late[64];
std::atomic<bool> s_isLateSecretReady, s_isReporting;
// Holds the secret on its own stack from the start, but copies it to s_late only when the report
// is being written. The two flags fix this order: the failing thread waits for the first before it
// faults, and this thread waits for the second.
__attribute__((no_sanitize("address"))) u32 ReceiveLateSecret(ExeThreadRecord&) {
    char copy[64] = {};
    Reversed(LATE).copy(copy, sizeof copy);
    s_isLateSecretReady = true;
    while (!s_isReporting)
        HostSleep(1);
    // The procedure that wipes s_late has already done so when it sets s_isReporting, so the
    // secret arrives after its own wipe. The dump must not contain it even then.
    std::copy(copy, std::end(copy), s_late);
    // Keeps the thread and its stack alive while the report is written. Using copy afterwards
    // gives the compiler a reason to keep the array.
    HostSleep(60'000);
    return u32(copy[0]);
}
// The address sanitizer would move these strings away from the stack.
__attribute__((no_sanitize("address"))) u32 FailWithASecret(const void* path, u32) {
    UseFolder(path);
    // The secret exists three times: in two strings and in an array on the stack. Only the data of
    // the first is registered for wiping, but the test accepts no copy in the dump.
    std::string secret = Reversed(SECRET), other = Reversed(OTHER), copy = Reversed(SECRET);
    char onStack[64] = {}, otherOnStack[64] = {};
    secret.copy(onStack, sizeof onStack);
    other.copy(otherOnStack, sizeof otherOnStack);
    s_secret = &secret;
    EdErrorAddWipe([] { *reinterpret_cast<volatile int*>(16) = 1; });        // must not stop the others
    EdErrorAddWipe([] { EdErrorWipe(s_secret->data(), s_secret->size()); });
    char pasted[64] = {};
    Reversed(PASTED).copy(pasted, sizeof pasted);
    std::copy(pasted, std::end(pasted), s_typed);
    // The size is in bytes, 128 for 64 characters. The text is also on the stack as single bytes,
    // in pasted, and the dump is searched for that form.
    EdErrorAddWipe([] { EdErrorWipe(s_typed, sizeof s_typed); });
    EdErrorAddWipe([] { EdErrorWipe(s_late, sizeof s_late); s_isReporting = true; });
    HostWaitableClose(ExeThreadCreate(ReceiveLateSecret, nullptr, u"Late"));
    // A thread that is starting can hold a lock of the address sanitizer. The report would hang if it suspended the
    // thread at that moment.
    while (!s_isLateSecretReady)
        HostSleep(1);
    *reinterpret_cast<volatile int*>(16) = 1;
    // Comes after the fault. It uses the strings and arrays so that the compiler can't remove them
    // as unused.
    return u32(secret.size() + other.size() + copy.size() + size_t(onStack[0] + otherOnStack[0] + pasted[0]));
}

// Fails inside the callback that walks through the log, while the log is locked. One message has
// to be logged first, or there would be no entry to call back for.
u32 FailInsideTheLog(const void* path, u32) {
    UseFolder(path);
    LogReaderCreate(false);
    LogPrintf(LOG_ERROR, "shown");
    LogVisitHistory([](void*, LogLevel, const char16_t*) { FATAL("locked"); }, nullptr, 100);
    return 0;
}

u32 FailWithoutMemory(const void* path, u32) {
    UseFolder(path);
    // The first number in statm is the size of the process in pages. Times the page size of 4096
    // bytes, it becomes the new limit, so any growth of the address space fails from here on:
    // 10,000 pages give 40,960,000 bytes.
    rlim_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    const rlimit used = {pages * 4096, pages * 4096};
    setrlimit(RLIMIT_AS, &used);
    FATAL("no memory");
    return 0;
}

// The write to address 16 must appear in the report as 00000010. The program only gets there if it
// continues after the breakpoint.
u32 WriteToNowhere(const void* path, u32) {
    UseFolder(path);
    asm volatile("int3");                             // skipped without a report
    *reinterpret_cast<volatile int*>(16) = 1;
    return 0;
}

// Never returns by itself: each call copies the 1 from its caller's buffer, so the condition stays
// true until the stack is used up. The compiler can't foresee this because the memory is volatile.
// The addition after the call prevents it from turning the recursion into a loop.
[[gnu::noinline]] int Recurse(volatile char* previous) {
    volatile char buffer[500];
    buffer[0] = previous[0];
    return buffer[0] ? Recurse(buffer) + buffer[0] : 0;
}
u32 OverflowStack(const void* path, u32) {
    UseFolder(path);
    volatile char one = 1;
    return u32(Recurse(&one));
}

// Starts three threads that wait for the same event, reports them as a deadlock and then releases
// them. The result 7 shows the parent that the process went on after the report.
u32 ReportDeadlock(const void* path, u32) {
    UseFolder(path);
    static HostWaitable* stop = HostEventCreate(true, false);
    for (const char16_t* name : {u"First", u"Second", u"Third"})
        HostWaitableClose(
            ExeThreadCreate([](ExeThreadRecord&) { return HostWait(&stop, 1, HostForever); }, nullptr, name));
    // Gives the threads time to reach HostWait, which must be in each of their traces.
    HostSleep(50);
    ExeThreadEnum(EdDeadlockReport);
    HostEventSet(stop);
    return 7;
}

const HostTask TASKS[] = {{"FailAssertion", FailAssertion},
                          {"FailWithASecret", FailWithASecret},
                          {"FailInsideTheLog", FailInsideTheLog},
                          {"FailWithoutMemory", FailWithoutMemory},
                          {"WriteToNowhere", WriteToNowhere},
                          {"OverflowStack", OverflowStack},
                          {"ReportDeadlock", ReportDeadlock},
                          {}};
// Registers the tasks before main runs, so that a new process can find its task by name.
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

// Runs the task and returns the crash log that it has written.
std::string RunAndReadLog(const char* task, u32 result, const TestFolder& folder) {
    const std::u16string path = folder.Path();
    // The task receives plain bytes, so the size counts two for each character and includes the
    // terminating zero: 22 bytes for a path of 10 characters.
    EXPECT_EQ(HostTaskRun(task, path.c_str(), u32(path.size() + 1) * 2), result);
    return folder.Read("Quillmark.log");
}

size_t Count(const std::string& text, const std::string& part) {
    size_t count = 0;
    // The search continues one character after each match, so overlapping matches count, too.
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

} // namespace

TEST(EdErrorDeathTest, FailedAssertionExitsWithCodeOneAndPrintsLocation) {
    int frames = 3;
    ASSERT(frames == 3);
    EXPECT_EXIT(ASSERT(frames == 4), testing::ExitedWithCode(1), "EdErrorTest.cpp.*frames == 4");
}

TEST(EdError, FailedAssertionWritesPrivateReportAndDump) {
    TestFolder folder;
    const std::string log = RunAndReadLog("FailAssertion", HostTaskFailed, folder);
    // A single line feed in the message becomes a space, while a full line end stays. That is why
    // one and two share a line.
    EXPECT_TRUE(log.starts_with("*--> Crash <--*\r\nAssertion: one two\r\nthree\r\nFoo.cpp(12)\r\nApp: Tv\r\n")) << log;
    EXPECT_TRUE(log.ends_with(
        "*--> Error Logs <--*\r\n(2) odd\r\n(2) even\r\n\r\n*--> Open files <--*\r\nTv.dat\r\nTv.tmp\r\n"))
        << log;
    const std::string location = "(Tests/Base/Platform/EdErrorTest.cpp:" + std::to_string(FAIL_LINE) + ")\r\n";
    EXPECT_NE(log.find(" (anonymous namespace)::FailDeepInside<> " + location), log.npos) << log;
    EXPECT_NE(log.find(" (anonymous namespace)::FailAssertion (Tests/Base/Platform/EdErrorTest.cpp:"), log.npos) << log;
    for (const char* name : {"/Quillmark.log", "/Crash.dmp"}) {
        struct stat info = {};
        // Only the owner may read or write the two files. The mask removes the bits for the file
        // type.
        EXPECT_EQ(stat((folder.native + name).c_str(), &info), 0);
        EXPECT_EQ(info.st_mode & 0777, 0600u) << name;
    }
    const std::string bothLogs = RunAndReadLog("FailAssertion", HostTaskFailed, folder);
    EXPECT_EQ(Count(bothLogs, "*--> Crash <--*"), 2u) << "the second report must follow the first one";
}

TEST(EdError, ReportAndDumpContainNoSecrets) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the sanitizer blocks every signal in a fault's handler";
#endif
    TestFolder folder;
    const std::string log = RunAndReadLog("FailWithASecret", HostTaskFailed, folder);
    // The report shows the stack in rows of 16 characters, so at least one of these words is in a single row.
    const auto countWords = [&](auto... words) { return (Count(log, Reversed(words)) + ...); };
    EXPECT_EQ(countWords("reven", "nevig", "mottob"), 0u) << log;
    EXPECT_GE(countWords("txet", "ydob", "sdaer"), 1u) << log;
    for (const char* secret : {SECRET, PASTED, LATE})
        EXPECT_EQ(Count(folder.Read("Crash.dmp"), Reversed(secret)), 0u) << secret;
    // The harmless string must be found. Otherwise the zero counts above could simply mean that
    // the dump has no stack memory or that the search doesn't work.
    EXPECT_GE(Count(folder.Read("Crash.dmp"), Reversed(OTHER)), 1u);
}

TEST(EdError, FailureWhileLogIsLockedIsReported) {
    TestFolder folder;
    const std::string log = RunAndReadLog("FailInsideTheLog", HostTaskFailed, folder);
    EXPECT_NE(log.find("Assertion: locked\r\n"), log.npos);
    EXPECT_NE(log.find("The log is locked\r\n"), log.npos);
}

TEST(EdError, OutOfMemoryIsReported) {
    TestFolder folder;
    const std::string log = RunAndReadLog("FailWithoutMemory", HostTaskFailed, folder);
    EXPECT_TRUE(log.starts_with("*--> Crash <--*\r\nAssertion: no memory\r\n")) << log;
    EXPECT_NE(log.find("*--> Trace <--*\r\nPc:"), log.npos) << log;
}

TEST(EdError, ReportsFaultsButNotBreakpoints) {
    TestFolder folder;
    const std::string log = RunAndReadLog("WriteToNowhere", HostTaskFailed, folder);
    EXPECT_TRUE(log.starts_with(
        "*--> Crash <--*\r\nException: c0000005 \r\nMemory at address 00000010 could not be written\r\n"))
        << log;
    EXPECT_NE(log.find("WriteToNowhere (Tests/"), log.npos);
    EXPECT_EQ(Count(log, "*--> Crash <--*"), 1u);
}

TEST(EdError, ReportsStackOverflow) {
    TestFolder folder;
    const std::string log = RunAndReadLog("OverflowStack", HostTaskFailed, folder);
    EXPECT_NE(log.find("Exception: c00000fd \r\n"), log.npos) << log.substr(0, 200);
    // The recursion is far deeper than this, but the trace stops after about 100 frames.
    EXPECT_GE(Count(log, "Recurse (Tests/"), 99u);          // the last call may be one of a sanitizer
    EXPECT_LE(Count(log, "Recurse (Tests/"), 100u);
}

TEST(EdError, DeadlockReportListsThreadsAndProgramContinues) {
    TestFolder folder;
    const std::string log = RunAndReadLog("ReportDeadlock", 7, folder);
    EXPECT_TRUE(log.starts_with("*--> Crash <--*\r\nCheck Deadlock\r\nApp: ")) << log;
    for (const char* title : {"*--> FirstThread 0x", "*--> SecondThread 0x", "*--> ThirdThread 0x"})
        EXPECT_EQ(Count(log, title), 1u) << title;
    EXPECT_EQ(Count(log, " HostWait ("), 3u) << log;       // the source line may be in a header of the C library
    EXPECT_EQ(log.find("Error Logs"), log.npos);
}
