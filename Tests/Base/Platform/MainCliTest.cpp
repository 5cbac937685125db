#include "Base/Platform/MainCli.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Host/HostClock.h"
#include "Host/HostThread.h"
#include "Tests/Host/TestFolder.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The client itself, started from a folder of its own.
class Client {
public:
    explicit Client(std::vector<std::string> arguments) {
        const std::filesystem::path built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        for (const char* name : {"Tv", "Tv.dat"})
            std::filesystem::copy_file(built / name, folder.native + "/" + name);
        m_pid = fork();
        if (m_pid)
            return;
        const int output = open((folder.native + "/output").c_str(), O_CREAT | O_WRONLY, 0600);
        dup2(output, STDERR_FILENO);
        std::string program = folder.native + "/Tv";
        std::vector<char*> argv = {program.data()};
        for (std::string& argument : arguments)
            argv.push_back(argument.data());
        argv.push_back(nullptr);
        execv(program.c_str(), argv.data());
        _exit(99);
    }
    ~Client() {
        if (m_pid) {
            kill(m_pid, SIGKILL);
            waitpid(m_pid, nullptr, 0);
        }
    }

    bool IsAsleep() const {
        std::string tasks;
        for (const auto& task : std::filesystem::directory_iterator("/proc/" + std::to_string(m_pid) + "/task")) {
            std::string name, line;
            std::getline(std::ifstream(task.path() / "comm"), name);
            tasks += name + " ";
        }
        return tasks.find("W9xWorker") != std::string::npos;
    }
    void Signal(int signal) { kill(m_pid, signal); }

    // Its exit code, -1 when a signal or this test ended it.
    int Wait() {
        int status = 0;
        for (u32 ms = 0; waitpid(m_pid, &status, WNOHANG) == 0; ++ms) {
            if (ms == 10'000)
                return -1;
            HostSleep(1);
        }
        m_pid = 0;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    const TestFolder folder;

private:
    pid_t m_pid;
};

} // namespace

TEST(MainCli, TheOptionExitEndsAtOnceWhateverStandsBehindIt) {
    struct { std::vector<std::string> arguments; const char* message; } cases[] = {
        {{"-exit"}, ""},
        {{"-exit", "-bogus"}, "Command line: Invalid argument: bogus"},
        {{"-exit", "@missing"}, "Command line: Invalid file: missing"},
        {{"-exit", std::string(100'000, '-'), std::string(50'000, 'x')}, "Command line: Too many arguments"},
        {{"-exit", "-fps", "\xFF\xFE%s%n", "\"-noui\""}, "invalid value"},
    };
    for (const auto& c : cases) {
        Client client(c.arguments);
        EXPECT_EQ(client.Wait(), 0) << c.message;
        const std::string output = client.folder.Read("output");
        EXPECT_NE(output.find(c.message), std::string::npos) << output;
        EXPECT_EQ(output.empty(), !*c.message) << output;
        EXPECT_FALSE(client.folder.Has("Tolvane"));
    }
}

TEST(MainCli, ASignalEndsItInOrderAlsoDuringTheStart) {
    for (const int signal : {SIGINT, SIGTERM}) {
        Client client({"-noui", "-nosound"});
        for (u32 ms = 0; ms < 5000 && !client.IsAsleep(); ++ms)
            HostSleep(1);
        if (signal == SIGTERM)
            HostSleep(50);
        const u64 start = HostClockCounter();
        client.Signal(signal);
        EXPECT_EQ(client.Wait(), 0) << client.folder.Read("output");
        EXPECT_LT(HostClockCounter() - start, 3'000'000'000u);
        const std::string output = client.folder.Read("output");        // there may be no server to talk to
        EXPECT_TRUE(output.empty() || output == "Retrying auth server connection\n") << output;
    }
}

TEST(MainCli, TheStartRecordTakesOptionsCutToTheirFields) {
    PrLoad();
    ParamParse(u"-email ann@b.c -password s3cret -character \"Somebody With A Very Long Name\"");
    MainCliStartRecord record;
    MainCliFillStartRecord(record);
    EXPECT_EQ(std::u16string(record.email), u"ann@b.c");
    EXPECT_EQ(std::u16string(record.password), u"s3cret");
    EXPECT_EQ(std::u16string(record.character), u"Somebody With A Ver");
    ParamParse(u"");
}
