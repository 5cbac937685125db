#pragma once
#include "Host/HostClock.h"
#include "Host/HostThread.h"
#include "Tests/Host/TestFolder.h"

#include <csignal>
#include <fcntl.h>
#include <functional>
#include <sys/wait.h>
#include <unistd.h>

// The client itself, started from a folder of its own. `prepare` may change the folder before.
class ClientProcess {
public:
    explicit ClientProcess(std::vector<std::string> arguments,
                           const std::function<void(const TestFolder& folder)>& prepare = [](const auto&) {}) {
        const std::filesystem::path built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::filesystem::copy_file(built / "Tv", folder.native + "/Tv");
        std::filesystem::copy_file(built / "Practice.dat", folder.native + "/Tv.dat");
        prepare(folder);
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
    ~ClientProcess() {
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
