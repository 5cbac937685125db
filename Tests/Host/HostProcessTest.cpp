#include "Host/HostClock.h"
#include "Host/HostError.h"
#include "Host/HostInternal.h"
#include "Host/HostProcess.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <csignal>
#include <thread>

namespace {

u32 AddUp(const void* data, u32 size) {
    u32 sum = 0;
    for (u32 i = 0; i < size; ++i)
        sum += static_cast<const u8*>(data)[i];
    return sum;
}
u32 Crash(const void*, u32) { std::abort(); }
u32 TellCommandLine(const void*, u32) {
    std::fprintf(stderr, "still %s\n", HostCommandLine() ? "known" : "lost");
    return 3;
}
u32 HoldLock(const void* data, u32) {
    const bool giveBack = *static_cast<const u8*>(data);
    HostLockState state;
    HostNamedLock* lock = HostNamedLockOpen("test", state);
    const u32 answer = u32(HostNamedLockWait(lock, HostForever));
    HostNamedLockWait(HostNamedLockOpen("holder may end", state), HostForever);
    if (giveBack)
        HostNamedLockClose(lock);
    return answer;
}
// Once another process has it.
HostNamedLock* OpenHeldLock() {
    while (true) {
        HostLockState state;
        HostNamedLock* lock = HostNamedLockOpen("test", state);
        if (state == HostLockState::Busy)
            return lock;
        HostNamedLockClose(lock);
        HostSleep(5);
    }
}
const HostTask TASKS[] = {{"AddUp", AddUp}, {"Crash", Crash}, {"Tell", TellCommandLine}, {"HoldLock", HoldLock}, {}};
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

std::string ReadAll(HostPipe* pipe) {
    std::string text;
    char part[64];
    while (const u32 count = HostPipeRead(pipe, part, sizeof part))
        text.append(part, count);
    HostPipeClose(pipe);
    return text;
}

} // namespace

TEST(HostProcess, ArgumentsReachTheProgramAsTheyStand) {
    TestFolder folder;
    folder.Write("show", "#!/bin/sh\nfor word; do echo \"[$word]\"; done\necho oops >&2\nexit 7\n");    // not runnable yet
    HostPipe* pipes[2];
    HostWaitable* process =
        HostProcessStart((u"\"" + folder.Path(u"show") + u"\" plain \"two words\" \"\" $HOME;x").c_str(), pipes);
    ASSERT_NE(process, nullptr);
    EXPECT_EQ(ReadAll(pipes[0]), "[plain]\n[two words]\n[]\n[$HOME;x]\n");
    EXPECT_EQ(ReadAll(pipes[1]), "oops\n");
    EXPECT_EQ(HostWait(&process, 1, 5000), 0u);
    u32 code = 0;
    EXPECT_TRUE(HostProcessExitCode(process, code));
    EXPECT_EQ(code, 7u);
    HostWaitableClose(process);

    HostErrorSet(HostErrorNone);
    EXPECT_EQ(HostProcessStart(folder.Path(u"none").c_str(), nullptr), nullptr);
    EXPECT_EQ(HostErrorGet(), HostErrorNotFound);
}

TEST(HostProcess, ItsOwnSettingsReachNoOtherProgram) {
    setenv("CHOSEN_BY_THE_PLAYER", "kept", 1);
    HostProcessSetOwn("CHOSEN_BY_THE_PLAYER", "changed");
    HostProcessSetOwn("CHOSEN_BY_THE_PROGRAM", "own");
    EXPECT_STREQ(std::getenv("CHOSEN_BY_THE_PROGRAM"), "own");
    HostPipe* pipes[2];
    HostWaitable* process = HostProcessStart(u"\\usr\\bin\\env", pipes);
    ASSERT_NE(process, nullptr);
    const std::string all = ReadAll(pipes[0]);
    EXPECT_NE(all.find("CHOSEN_BY_THE_PLAYER=kept\n"), all.npos);
    EXPECT_EQ(all.find("CHOSEN_BY_THE_PROGRAM"), all.npos);
    HostPipeClose(pipes[1]);
    HostWaitableClose(process);
}

TEST(HostProcess, OtherProgramsGetNoOpenFileOfItsOwn) {
    const HostFd inherited = dup(STDIN_FILENO);       // such as a lock of the script that started it
    HostPipe* pipes[2];
    HostWaitable* process = HostProcessStart(u"\\bin\\ls /proc/self/fd", pipes);
    ASSERT_NE(process, nullptr);
    EXPECT_EQ(ReadAll(pipes[0]), "0\n1\n2\n3\n");      // the last is the list itself
    HostPipeClose(pipes[1]);
    HostWaitableClose(process);
}

TEST(HostProcess, ATerminatedProcessReportsTheGivenCode) {
    HostWaitable* process = HostProcessStart(u"\\bin\\sleep 60", nullptr);
    ASSERT_NE(process, nullptr);
    u32 code = 0;
    EXPECT_FALSE(HostProcessExitCode(process, code));
    HostProcessTerminate(process, 42);
    EXPECT_EQ(HostWait(&process, 1, 5000), 0u);
    EXPECT_TRUE(HostProcessExitCode(process, code));
    EXPECT_EQ(code, 42u);
    HostWaitableClose(process);
}

TEST(HostProcess, DiagnosticCommandsRunTheSystemsTools) {
    TestFolder folder;
    folder.Write("tracepath", "#!/bin/sh\necho \"$*\"\n");
    std::filesystem::permissions(folder.native + "/tracepath", std::filesystem::perms::owner_all);
    HostTestTools(folder.native.c_str());
    const struct { const char16_t* command; const char* output; } cases[] = {
        {u"tracert -d 10.0.0.1", "-n 10.0.0.1\n"},
        {u"tracert \"10.0.0.1;ls\"", nullptr},        // no address
        {u"netstat -n", nullptr},                     // no such tool here
    };
    for (const auto& c : cases) {
        HostPipe* pipes[2];
        HostWaitable* process = HostProcessStart(c.command, pipes);
        ASSERT_EQ(process != nullptr, c.output != nullptr);
        if (!process)
            continue;
        EXPECT_EQ(ReadAll(pipes[0]), c.output);
        HostPipeClose(pipes[1]);
        HostWaitableClose(process);
    }
    HostTestTools(nullptr);
}

TEST(HostProcess, TasksRunInAProcessOfTheirOwn) {
    const u8 data[] = {200, 100, 50};
    EXPECT_EQ(HostTaskRun("AddUp", data, sizeof data), 350u);
    EXPECT_EQ(HostTaskRun("AddUp", nullptr, 0), 0u);
    EXPECT_EQ(HostTaskRun("Crash", nullptr, 0), HostTaskFailed);
    EXPECT_EQ(HostTaskRun("Unknown", nullptr, 0), HostTaskFailed);
}

TEST(HostProcessDeathTest, AProcessBecomesItsTask) {
    EXPECT_EXIT(HostTaskReplace("Tell", nullptr, 0), testing::ExitedWithCode(3), "still known");
}

TEST(HostProcess, HiddenArgumentsLeaveTheProcessListOnly) {
    const auto listed = [] {
        std::ifstream file("/proc/self/cmdline", std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    const std::string before = listed();
    const std::u16string line = HostCommandLine();
    HostCommandLineHide();
    const size_t program = before.find('\0');
    EXPECT_EQ(listed().find_first_not_of('\0', program), std::string::npos);
    EXPECT_EQ(listed().substr(0, program), before.substr(0, program));
    EXPECT_EQ(HostCommandLine(), line);
    EXPECT_EQ(line[0], u'"');
    HostCommandLineWipe();
    EXPECT_EQ(HostCommandLine(), line.substr(0, line.find(u'"', 1) + 1));
}

// Without a folder of the session's own.
TEST(HostProcess, NoOtherUserCanKeepALock) {
    const TestFolder folder;
    setenv("XDG_RUNTIME_DIR", (folder.native + "/another session").c_str(), 1);
    setenv("XDG_CACHE_HOME", (folder.native + "/cache").c_str(), 1);
    const std::string taken = folder.native + "/tolvane-" + std::to_string(geteuid());      // in the temporary folder
    std::filesystem::create_directory(taken);
    std::filesystem::permissions(taken, std::filesystem::perms::all);
    HostLockState state;
    HostNamedLock* lock = HostNamedLockOpen("test", state);
    EXPECT_EQ(state, HostLockState::Owned);
    HostNamedLockClose(lock);
    unsetenv("XDG_CACHE_HOME");
}

TEST(HostProcess, ANamedLockIsFreeOnceItsHolderHasEnded) {
    TestFolder folder;
    for (const u8 giveBack : {1, 0}) {
        HostLockState state;
        HostNamedLock* mayEnd = HostNamedLockOpen("holder may end", state);
        std::thread holder([&] { EXPECT_EQ(HostTaskRun("HoldLock", &giveBack, 1), u32(HostLockState::Owned)); });
        HostNamedLock* lock = OpenHeldLock();
        EXPECT_EQ(HostNamedLockWait(lock, 20), HostLockState::Busy);
        HostNamedLockClose(mayEnd);
        EXPECT_EQ(HostNamedLockWait(lock, HostForever), HostLockState::Owned);
        holder.join();
        HostNamedLockClose(lock);
    }
}
