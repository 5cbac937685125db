#pragma once
#include "Base/Archive/FcPort.h"
#include "Base/rtl/File.h"
#include "Host/HostClock.h"
#include "Host/HostThread.h"
#include "Practice/Key.h"
#include "Practice/Server.h"
#include "Tests/Host/TestFolder.h"

#include <csignal>
#include <fcntl.h>
#include <functional>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

// Runs the client as a separate process in a folder of its own.
class ClientProcess {
public:
    enum World {
        Nothing,                            // not installed
        Alone,                              // installed, but without running servers
        WithServers,
        ByScript,                           // started by ./play, as on a new machine
    };
    struct Setup {
        World world = WithServers;
        const Server* server = nullptr;     // created by the test
        std::string settings = {};          // additional lines for the install record
    };

    explicit ClientProcess(std::vector<std::string> arguments) : ClientProcess(std::move(arguments), Setup()) {}
    ClientProcess(std::vector<std::string> arguments, const Setup& setup) {
        const std::filesystem::path buildFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        if (setup.world == ByScript) {
            const std::filesystem::path project = folder.native;
            std::filesystem::create_directories(project / "build");
            std::filesystem::create_directories(project / "tools");
            for (const char* tool : {"setup", "build"})       // stubs: there is nothing to set up or build
                std::filesystem::create_symlink("/bin/true", project / "tools" / tool);
            for (const char* file : {"Tv", "PracticeServer", "Practice.dat", "Practice.key"})
                std::filesystem::copy_file(buildFolder / file, project / "build" / file);
            std::filesystem::copy_file(buildFolder.parent_path() / "play", project / "play");
            m_logName = "build/play/server.log";
            arguments.insert(arguments.begin(), project / "play");
            m_pid = Start(std::move(arguments), STDERR_FILENO, "output");
            return;
        }
        const std::string program = folder.native + "/Tv";
        std::filesystem::copy_file(buildFolder / "Tv", program);
        std::filesystem::copy_file(buildFolder / "Practice.dat", program + ".dat");
        if (setup.world != Nothing)
            folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nPath=\"" + PathToSetting(program) +
                                                 "\"\nUpdateKey=\"" + PracticePublicKey() + "\"\n" + setup.settings);
        if (setup.server) {
            const HandlePtr<HArchive> archive(
                FileOpenArchive(folder.Path(u"Tv.dat").c_str(), ExeFileLoad | ExeFileWrite));
            FileSetDefaultArchive(archive.get());
            FcStoreClientPort(setup.server->Port());
        } else if (setup.world != Nothing) {
            m_server =
                Start({buildFolder.string() + "/PracticeServer", "0", program + ".dat"}, STDOUT_FILENO, "server");
            WaitForServerLog("listening");
            if (setup.world == Alone)
                Kill(m_server);
        }
        arguments.insert(arguments.begin(), program);
        m_pid = Start(std::move(arguments), STDERR_FILENO, "output");
    }
    ~ClientProcess() {
        Kill(m_pid);
        Kill(m_server);
    }

    bool HasThread(const std::string& searchedName) const {
        std::string threadNames;
        for (const auto& thread : std::filesystem::directory_iterator("/proc/" + std::to_string(m_pid) + "/task")) {
            std::string name;
            std::getline(std::ifstream(thread.path() / "comm"), name);
            threadNames += name + " ";
        }
        return threadNames.find(searchedName) != std::string::npos;
    }
    void Signal(int signal) { kill(m_pid, signal); }

    // Waits for this text in the servers' log, at most a minute.
    bool WaitForServerLog(const std::string& text) const {
        for (u32 ms = 0; ms < 60'000; ++ms, HostSleep(1))
            if (folder.Read(m_logName).find(text) != std::string::npos)
                return true;
        return false;
    }

    // Returns the exit code, or -1 if the process was killed or is still running after a minute.
    int Wait() {
        int status = 0;
        for (u32 ms = 0; waitpid(m_pid, &status, WNOHANG) == 0; ++ms) {
            if (ms == 60'000)
                return -1;
            HostSleep(1);
        }
        m_pid = 0;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    const TestFolder folder;

private:
    static void Kill(pid_t& process) {
        if (!process)
            return;
        kill(-process, SIGKILL);
        waitpid(std::exchange(process, 0), nullptr, 0);
    }

    // Converts a path to the format of the settings.
    static std::string PathToSetting(const std::string& path) {
        std::string setting;
        for (char c : path)
            setting += c == '/' ? std::string("\\\\") : std::string(1, c);
        return setting;
    }

    pid_t Start(std::vector<std::string> arguments, int stream, const char* outputName) const {
        const pid_t process = fork();
        if (process) {
            setpgid(process, process);
            return process;
        }
        setpgid(0, 0);                          // its child processes join its group, which is killed as a whole
        prctl(PR_SET_PDEATHSIG, SIGTERM);       // ends it when the test ends, even if that was killed
        signal(SIGINT, SIG_DFL);                // shells let background processes ignore it
        dup2(open((folder.native + "/" + outputName).c_str(), O_CREAT | O_WRONLY, 0600), stream);
        std::vector<char*> argv;
        for (std::string& argument : arguments)
            argv.push_back(argument.data());
        argv.push_back(nullptr);
        execv(argv[0], argv.data());
        _exit(99);
    }

    pid_t m_pid = 0, m_server = 0;
    std::string m_logName = "server";
};
