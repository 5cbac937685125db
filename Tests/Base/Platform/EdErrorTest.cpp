#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeIo.h"
#include "Base/rtl/Log.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <sys/resource.h>
#include <sys/stat.h>

namespace {

// Each failure runs in a process of its own, whose data folder is the test's.
void UseFolder(const void* path) { ExeSetDataFolder(static_cast<const char16_t*>(path)); }

constexpr int FAIL_LINE = __LINE__ + 3;
template <typename T>
[[gnu::noinline]] void FailDeepInside(T value) {
    EdAssertFailed("one\ntwo\r\nthree", "Foo.cpp", value);
}
u32 FailAssertion(const void* path, u32) {
    UseFolder(path);
    EdErrorAddNote("Open files", "Tv.dat\r\nTv.tmp");
    LogReaderCreate(false);
    for (int i = 0; i < 10; ++i)
        LogPrintf(LOG_ERROR, i % 2 ? "even" : "odd");
    FailDeepInside(12);
    return 0;
}

// Two texts that lie on the stack and that it points to; one is a secret. The program itself holds them backwards.
std::string Reversed(std::string text) {
    std::ranges::reverse(text);
    return text;
}
const char SECRET[] = "mottob eht ta nevig reven", OTHER[] = "ti sdaer ydobyreve taht txet a";
std::string* s_secret;
// One that is typed and was pasted, and one that comes in while the report is written.
const char PASTED[] = "draobpilc eht morf", LATE[] = "etal oot reven si ti";
char16_t s_typed[64];
char     s_late[64];
std::atomic<bool> s_isReporting;
__attribute__((no_sanitize("address"))) u32 ReceiveLate(ExeThreadRecord&) {
    char copy[64] = {};
    while (!s_isReporting)
        HostSleep(1);
    Reversed(LATE).copy(copy, sizeof copy);
    std::copy(copy, std::end(copy), s_late);
    HostSleep(60'000);
    return u32(copy[0]);
}
// The address sanitizer would keep these texts elsewhere.
__attribute__((no_sanitize("address"))) u32 FailWithASecret(const void* path, u32) {
    UseFolder(path);
    std::string secret = Reversed(SECRET), other = Reversed(OTHER), copy = Reversed(SECRET);
    char near[64] = {}, otherNear[64] = {};
    secret.copy(near, sizeof near);
    other.copy(otherNear, sizeof otherNear);
    s_secret = &secret;
    EdErrorAddWipe([] { *reinterpret_cast<volatile int*>(16) = 1; });        // one that fails keeps none of the others
    EdErrorAddWipe([] { EdErrorWipe(s_secret->data(), s_secret->size()); });
    char pasted[64] = {};
    Reversed(PASTED).copy(pasted, sizeof pasted);
    std::copy(pasted, std::end(pasted), s_typed);
    EdErrorAddWipe([] { EdErrorWipe(s_typed, sizeof s_typed); });
    EdErrorAddWipe([] { EdErrorWipe(s_late, sizeof s_late); s_isReporting = true; });
    HostWaitableClose(ExeThreadCreate(ReceiveLate, nullptr, u"Late"));
    *reinterpret_cast<volatile int*>(16) = 1;
    return u32(secret.size() + other.size() + copy.size() + size_t(near[0] + otherNear[0] + pasted[0]));
}

u32 FailInsideTheLog(const void* path, u32) {
    UseFolder(path);
    LogReaderCreate(false);
    LogPrintf(LOG_ERROR, "shown");
    LogVisitHistory([](void*, LogLevel, const char16_t*) { FATAL("locked"); }, nullptr, 100);
    return 0;
}

u32 FailWithoutMemory(const void* path, u32) {
    UseFolder(path);
    rlim_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    const rlimit used = {pages * 4096, pages * 4096};
    setrlimit(RLIMIT_AS, &used);
    FATAL("no memory");
    return 0;
}

u32 WriteToNowhere(const void* path, u32) {
    UseFolder(path);
    asm volatile("int3");                             // steps over it
    *reinterpret_cast<volatile int*>(16) = 1;
    return 0;
}

[[gnu::noinline]] int Recurse(volatile char* above) {
    volatile char room[500];
    room[0] = above[0];
    return room[0] ? Recurse(room) + room[0] : 0;
}
u32 OverflowStack(const void* path, u32) {
    UseFolder(path);
    volatile char one = 1;
    return u32(Recurse(&one));
}

u32 ReportDeadlock(const void* path, u32) {
    UseFolder(path);
    static HostWaitable* stop = HostEventCreate(true, false);
    for (const char16_t* name : {u"First", u"Second", u"Third"})
        HostWaitableClose(
            ExeThreadCreate([](ExeThreadRecord&) { return HostWait(&stop, 1, HostForever); }, nullptr, name));
    HostSleep(50);
    ExeThreadEnum(EdDeadlockReport);
    HostEventSet(stop);
    return 7;
}

const HostTask TASKS[] = {{"FailAssertion", FailAssertion}, {"FailWithASecret", FailWithASecret}, {"FailInsideTheLog", FailInsideTheLog},
                          {"FailWithoutMemory", FailWithoutMemory},
                          {"WriteToNowhere", WriteToNowhere}, {"OverflowStack", OverflowStack},
                          {"ReportDeadlock", ReportDeadlock}, {}};
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

// The crash log that the task leaves.
std::string LogOf(const char* task, u32 result, const TestFolder& folder) {
    const std::u16string path = folder.Path();
    EXPECT_EQ(HostTaskRun(task, path.c_str(), u32(path.size() + 1) * 2), result);
    return folder.Read("Quillmark.log");
}

size_t Count(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

} // namespace

TEST(EdErrorDeathTest, FailedAssertionEndsWithCodeOneAndSaysWhere) {
    int frames = 3;
    ASSERT(frames == 3);
    EXPECT_EXIT(ASSERT(frames == 4), testing::ExitedWithCode(1), "EdErrorTest.cpp.*frames == 4");
}

TEST(EdError, AnAssertionLeavesItsReportAndDumpToTheOwner) {
    TestFolder folder;
    const std::string log = LogOf("FailAssertion", HostTaskFailed, folder);
    EXPECT_TRUE(log.starts_with("*--> Crash <--*\r\nAssertion: one two\r\nthree\r\nFoo.cpp(12)\r\nApp: Tv\r\n")) << log;
    EXPECT_TRUE(log.ends_with(
        "*--> Error Logs <--*\r\n(2) odd\r\n(2) even\r\n\r\n*--> Open files <--*\r\nTv.dat\r\nTv.tmp\r\n"))
        << log;
    EXPECT_NE(log.find(" (anonymous namespace)::FailDeepInside<> (Tests/Base/Platform/EdErrorTest.cpp:" + std::to_string(FAIL_LINE) + ")\r\n"), log.npos) << log;
    EXPECT_NE(log.find(" (anonymous namespace)::FailAssertion (Tests/Base/Platform/EdErrorTest.cpp:"), log.npos) << log;
    for (const char* name : {"/Quillmark.log", "/Crash.dmp"}) {
        struct stat info = {};
        EXPECT_EQ(stat((folder.native + name).c_str(), &info), 0);
        EXPECT_EQ(info.st_mode & 0777, 0600u) << name;
    }
    EXPECT_EQ(Count(LogOf("FailAssertion", HostTaskFailed, folder), "*--> Crash <--*"), 2u);     // one behind the other
}

TEST(EdError, ReportAndDumpHoldNoSecrets) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the sanitizer blocks every signal in a fault's handler";
#endif
    TestFolder folder;
    const std::string log = LogOf("FailWithASecret", HostTaskFailed, folder);
    // The report shows the stack in rows of 16 characters. Of these words at least one stands in one row.
    const auto shows = [&](auto... words) { return (Count(log, Reversed(words)) + ...); };
    EXPECT_EQ(shows("reven", "nevig", "mottob"), 0u) << log;
    EXPECT_GE(shows("txet", "ydob", "sdaer"), 1u) << log;
    for (const char* secret : {SECRET, PASTED, LATE})
        EXPECT_EQ(Count(folder.Read("Crash.dmp"), Reversed(secret)), 0u) << secret;
    EXPECT_GE(Count(folder.Read("Crash.dmp"), Reversed(OTHER)), 1u);
}

TEST(EdError, AFailureInsideTheLogStillEnds) {
    TestFolder folder;
    const std::string log = LogOf("FailInsideTheLog", HostTaskFailed, folder);
    EXPECT_NE(log.find("Assertion: locked\r\n"), log.npos);
    EXPECT_NE(log.find("The log is locked\r\n"), log.npos);
}

TEST(EdError, LackOfMemoryIsReported) {
    TestFolder folder;
    const std::string log = LogOf("FailWithoutMemory", HostTaskFailed, folder);
    EXPECT_TRUE(log.starts_with("*--> Crash <--*\r\nAssertion: no memory\r\n")) << log;
    EXPECT_NE(log.find("*--> Trace <--*\r\nPc:"), log.npos) << log;
}

TEST(EdError, AFaultIsReportedAndABreakpointIsNot) {
    TestFolder folder;
    const std::string log = LogOf("WriteToNowhere", HostTaskFailed, folder);
    EXPECT_TRUE(log.starts_with(
        "*--> Crash <--*\r\nException: c0000005 \r\nMemory at address 00000010 could not be written\r\n"))
        << log;
    EXPECT_NE(log.find("WriteToNowhere (Tests/"), log.npos);
    EXPECT_EQ(Count(log, "*--> Crash <--*"), 1u);
}

TEST(EdError, AStackOverflowIsReported) {
    TestFolder folder;
    const std::string log = LogOf("OverflowStack", HostTaskFailed, folder);
    EXPECT_NE(log.find("Exception: c00000fd \r\n"), log.npos) << log.substr(0, 200);
    EXPECT_GE(Count(log, "Recurse (Tests/"), 99u);          // the last call may be a sanitizer's
    EXPECT_LE(Count(log, "Recurse (Tests/"), 100u);
}

TEST(EdError, ADeadlockReportShowsEveryNamedThreadAndGoesOn) {
    TestFolder folder;
    const std::string log = LogOf("ReportDeadlock", 7, folder);
    EXPECT_TRUE(log.starts_with("*--> Crash <--*\r\nCheck Deadlock\r\nApp: ")) << log;
    for (const char* title : {"*--> FirstThread 0x", "*--> SecondThread 0x", "*--> ThirdThread 0x"})
        EXPECT_EQ(Count(log, title), 1u) << title;
    EXPECT_EQ(Count(log, " HostWait ("), 3u) << log;       // its line may lie in a header of the C library
    EXPECT_EQ(log.find("Error Logs"), log.npos);
}
