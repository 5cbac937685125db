/*
 * Starts the practice servers as a child process and ends them with the object. The constructor
 * returns once the child has printed its port, so a test can connect at once.
 */
#pragma once
#include "Base/rtl/Types.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

// The practice servers in a separate process.
class ServerProcess {
public:
    ServerProcess() {
        int pipes[2];
        EXPECT_EQ(pipe(pipes), 0);
        const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        m_process = fork();
        if (m_process == 0) {
            // Ends the server if the test process dies without running the destructor.
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            dup2(pipes[1], 1);
            dup2(pipes[1], 2);
            execl((folder / "PracticeServer").c_str(), "PracticeServer", "0", nullptr);
            // Reached only if the server cannot be started. _exit skips the exit handlers copied
            // from the test process.
            _exit(1);
        }
        // With the parent's write end closed, a child that dies early causes an end of file;
        // fscanf then fails instead of waiting forever.
        close(pipes[1]);
        m_output = fdopen(pipes[0], "r");
        unsigned port = 0;
        EXPECT_EQ(fscanf(m_output, "listening on port %u", &port), 1);
        m_port = u16(port);
    }
    ~ServerProcess() {
        // The pipe stays open until the process is gone, so that its last output does not hit a
        // closed pipe.
        End();
        waitpid(m_process, nullptr, 0);
        fclose(m_output);
    }
    void End() const { kill(m_process, SIGTERM); }      // call it twice to exit without waiting for clients
    u16 Port() const { return m_port; }

private:
    pid_t m_process;
    FILE* m_output;
    u16 m_port;
};
