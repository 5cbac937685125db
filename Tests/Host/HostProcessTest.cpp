/*
 * Checks how child processes are started and ended, how tasks run in processes of their own, how
 * the command line is hidden, and how named locks pass between processes. HostTaskRun finds a
 * function of TASKS by its name, hands it some bytes and returns its result. Tasks share no memory
 * with the test, so HoldLock and its test coordinate through two named locks.
 */
#include "Host/HostClock.h"
#include "Host/HostError.h"
#include "Host/HostInternal.h"
#include "Host/HostProcess.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <thread>

namespace {

u32 SumBytes(const void* data, u32 size) {
    u32 sum = 0;
    for (u32 i = 0; i < size; ++i)
        sum += static_cast<const u8*>(data)[i];
    return sum;
}
// Ends without a result, which the caller must see as HostTaskFailed.
u32 Crash(const void*, u32) { std::abort(); }
u32 CheckCommandLine(const void*, u32) {
    // Writes to the error output because that is what EXPECT_EXIT compares with its pattern.
    std::fputs(HostCommandLine() ? "has a command line\n" : "has no command line\n", stderr);
    return 3;
}
// Acquires the lock "test", and returns the result once the caller has released the lock "holder may exit".
u32 HoldLock(const void* data, u32) {
    const bool closesLock = *static_cast<const u8*>(data);
    HostLockState state;
    HostNamedLock* lock = HostNamedLockOpen("test", state);
    // Opening may already acquire a free lock, but OpenHeldLock can own it for a moment while it
    // polls. Only waiting makes sure that this process gets it.
    const u32 result = u32(HostNamedLockWait(lock, HostForever));
    HostNamedLockWait(HostNamedLockOpen("holder may exit", state), HostForever);
    if (closesLock)
        HostNamedLockClose(lock);
    return result;
}
// Waits until another process holds the lock "test", and opens it.
HostNamedLock* OpenHeldLock() {
    // If opening the lock acquires it, the holder hasn't got it yet. Closing it and sleeping lets
    // the holder go first.
    while (true) {
        HostLockState state;
        HostNamedLock* lock = HostNamedLockOpen("test", state);
        if (state == HostLockState::Busy)
            return lock;
        HostNamedLockClose(lock);
        HostSleep(5);
    }
}
const HostTask TASKS[] = {
    {"SumBytes", SumBytes}, {"Crash", Crash}, {"CheckCommandLine", CheckCommandLine}, {"HoldLock", HoldLock}, {}};
// Tasks must be registered by a static initialiser: their process runs nothing else before the task.
[[maybe_unused]] const bool g_hasRegisteredTasks = (HostTestTasks(TASKS), true);

// Reads until the other end is closed, and then closes the pipe. Callers must not close it again.
std::string ReadAll(HostPipe* pipe) {
    std::string text;
    char buffer[64];
    while (const u32 count = HostPipeRead(pipe, buffer, sizeof buffer))
        text.append(buffer, count);
    HostPipeClose(pipe);
    return text;
}

} // namespace

TEST(HostProcess, PassesArgumentsUnchanged) {
    TestFolder folder;
    // HostProcessStart makes the script executable.
    folder.Write("show", "#!/bin/sh\nfor argument; do echo \"[$argument]\"; done\necho oops >&2\nexit 7\n");
    HostPipe* pipes[2];
    // The path is quoted because it may contain spaces. No shell takes part, so $HOME;x must
    // arrive literally, and the empty quotes remain an argument.
    HostWaitable* process =
        HostProcessStart((u"\"" + folder.Path(u"show") + u"\" plain \"two words\" \"\" $HOME;x").c_str(), pipes);
    ASSERT_NE(process, nullptr);
    // Reading one pipe after the other works because the script writes only a few bytes to the
    // second. A full pipe would block it.
    EXPECT_EQ(ReadAll(pipes[0]), "[plain]\n[two words]\n[]\n[$HOME;x]\n");
    EXPECT_EQ(ReadAll(pipes[1]), "oops\n");
    EXPECT_EQ(HostWait(&process, 1, 5000), 0u);
    u32 code = 0;
    EXPECT_TRUE(HostProcessExitCode(process, code));
    EXPECT_EQ(code, 7u);
    HostWaitableClose(process);

    // Clears the error, so that the one checked below must come from this call.
    HostErrorSet(HostErrorNone);
    EXPECT_EQ(HostProcessStart(folder.Path(u"none").c_str(), nullptr), nullptr);
    EXPECT_EQ(HostErrorGet(), HostErrorNotFound);
}

TEST(HostProcess, ChildrenDoNotInheritPrivateVariables) {
    // This value exists before the program changes it, so it is the one that children must get.
    // The program itself sees its own changes.
    setenv("SET_BY_THE_PLAYER", "kept", 1);
    HostProcessSetVariable("SET_BY_THE_PLAYER", "changed");
    HostProcessSetVariable("SET_BY_THE_PROGRAM", "private");
    EXPECT_STREQ(std::getenv("SET_BY_THE_PROGRAM"), "private");
    HostPipe* pipes[2];
    // Windows separators are accepted in the path of a system program. env prints the variables
    // that it has received.
    HostWaitable* process = HostProcessStart(u"\\usr\\bin\\env", pipes);
    ASSERT_NE(process, nullptr);
    const std::string variables = ReadAll(pipes[0]);
    EXPECT_NE(variables.find("SET_BY_THE_PLAYER=kept\n"), variables.npos);
    EXPECT_EQ(variables.find("SET_BY_THE_PROGRAM"), variables.npos);
    HostPipeClose(pipes[1]);
    HostWaitableClose(process);
}

TEST(HostProcess, ChildrenInheritNoOpenFiles) {
    // A descriptor made by dup stays open in child processes unless it is closed for them
    // explicitly.
    const HostFd inherited = dup(STDIN_FILENO);       // such as a lock of the script that started the program
    HostPipe* pipes[2];
    HostWaitable* process = HostProcessStart(u"\\bin\\ls /proc/self/fd", pipes);
    ASSERT_NE(process, nullptr);
    EXPECT_EQ(ReadAll(pipes[0]), "0\n1\n2\n3\n");      // 3 is the folder that ls reads
    HostPipeClose(pipes[1]);
    HostWaitableClose(process);
}

TEST(HostProcess, TerminatedProcessHasTheGivenExitCode) {
    HostWaitable* process = HostProcessStart(u"\\bin\\sleep 60", nullptr);
    ASSERT_NE(process, nullptr);
    u32 code = 0;
    EXPECT_FALSE(HostProcessExitCode(process, code));
    // sleep would return 0 after a minute, so 42 can only come from this call.
    HostProcessTerminate(process, 42);
    EXPECT_EQ(HostWait(&process, 1, 5000), 0u);
    EXPECT_TRUE(HostProcessExitCode(process, code));
    EXPECT_EQ(code, 42u);
    HostWaitableClose(process);
}

TEST(HostProcess, MapsDiagnosticCommandsToSystemTools) {
    TestFolder folder;
    // A fake tool that prints its arguments, which shows how the command was translated: tracert
    // becomes tracepath, and -d becomes -n.
    folder.Write("tracepath", "#!/bin/sh\necho \"$*\"\n");
    std::filesystem::permissions(folder.native + "/tracepath", std::filesystem::perms::owner_all);
    HostTestTools(folder.native.c_str());
    const struct { const char16_t* command; const char* output; } cases[] = {
        {u"tracert -d 10.0.0.1", "-n 10.0.0.1\n"},
        {u"tracert \"10.0.0.1;ls\"", nullptr},        // not an address
        {u"netstat -n", nullptr},                     // not in the folder
    };
    for (const auto& c : cases) {
        HostPipe* pipes[2];
        HostWaitable* process = HostProcessStart(c.command, pipes);
        ASSERT_EQ(process != nullptr, c.output != nullptr);
        // Without a process, the pipes were not set and must not be read.
        if (!process)
            continue;
        EXPECT_EQ(ReadAll(pipes[0]), c.output);
        HostPipeClose(pipes[1]);
        HostWaitableClose(process);
    }
    HostTestTools(nullptr);
}

TEST(HostProcess, TasksRunInASeparateProcess) {
    const u8 data[] = {200, 100, 50};
    // The sum is 350, more than the 8 bits of an exit status can hold, so the result has to be
    // returned in another way.
    EXPECT_EQ(HostTaskRun("SumBytes", data, sizeof data), 350u);
    EXPECT_EQ(HostTaskRun("SumBytes", nullptr, 0), 0u);
    EXPECT_EQ(HostTaskRun("Crash", nullptr, 0), HostTaskFailed);
    EXPECT_EQ(HostTaskRun("Unknown", nullptr, 0), HostTaskFailed);
}

TEST(HostProcessDeathTest, TaskCanReplaceTheProcess) {
    // EXPECT_EXIT runs this in a child process, so the test program itself isn't replaced.
    EXPECT_EXIT(HostTaskReplace("CheckCommandLine", nullptr, 0), testing::ExitedWithCode(3), "has a command line");
}

TEST(HostProcess, HidesAndWipesArguments) {
    const auto readProcessList = [] {
        std::ifstream file("/proc/self/cmdline", std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    const std::string originalList = readProcessList();
    // Takes a copy, because wiping shortens the command line for the whole process.
    const std::u16string commandLine = HostCommandLine();
    HostCommandLineHide();
    const size_t programLength = originalList.find('\0');
    // The system separates arguments by zeros. From the end of the program name on, nothing but
    // zeros may remain.
    EXPECT_EQ(readProcessList().find_first_not_of('\0', programLength), std::string::npos);
    EXPECT_EQ(readProcessList().substr(0, programLength), originalList.substr(0, programLength));
    EXPECT_EQ(HostCommandLine(), commandLine);
    EXPECT_EQ(commandLine[0], u'"');
    HostCommandLineWipe();
    // Only the quoted program name is left: of "app" -x, the closing quote is at index 4, so 5
    // characters stay.
    EXPECT_EQ(HostCommandLine(), commandLine.substr(0, commandLine.find(u'"', 1) + 1));
}

// Without a session folder, locks must not be in the temporary folder, where another user can create a folder first.
TEST(HostProcess, OtherUsersCannotBlockLocks) {
    const TestFolder folder;
    setenv("XDG_RUNTIME_DIR", (folder.native + "/missing").c_str(), 1);
    setenv("XDG_CACHE_HOME", (folder.native + "/cache").c_str(), 1);
    const std::string foreignFolder = folder.native + "/tolvane-" + std::to_string(geteuid());
    std::filesystem::create_directory(foreignFolder);
    // Everybody may write to this folder, as if another user had prepared it. The lock must be
    // acquired nevertheless.
    std::filesystem::permissions(foreignFolder, std::filesystem::perms::all);
    HostLockState state;
    HostNamedLock* lock = HostNamedLockOpen("test", state);
    EXPECT_EQ(state, HostLockState::Owned);
    HostNamedLockClose(lock);
    unsetenv("XDG_CACHE_HOME");
}

TEST(HostProcess, NamedLockIsReleasedWhenItsHolderExits) {
    TestFolder folder;
    // The holder first closes the lock itself, and in the second round exits while still holding
    // it.
    for (const u8 closesLock : {1, 0}) {
        HostLockState state;
        // Must be acquired before the holder starts, or the holder could exit before the test sees
        // the lock as busy.
        HostNamedLock* exitLock = HostNamedLockOpen("holder may exit", state);
        // HostTaskRun returns only after the task has ended, so it needs its own thread.
        std::thread holder([&] { EXPECT_EQ(HostTaskRun("HoldLock", &closesLock, 1), u32(HostLockState::Owned)); });
        HostNamedLock* lock = OpenHeldLock();
        EXPECT_EQ(HostNamedLockWait(lock, 20), HostLockState::Busy);
        // Lets the holder continue, after which the wait below must succeed in both rounds.
        HostNamedLockClose(exitLock);
        EXPECT_EQ(HostNamedLockWait(lock, HostForever), HostLockState::Owned);
        holder.join();
        HostNamedLockClose(lock);
    }
}
