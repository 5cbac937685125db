#include "Tests/WaitForThreads.h"
#include "Base/rtl/Types.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

// Returns whether the condition is true for each entry of a folder. The entries' names are numbers, such as thread ids.
template <typename F>
bool IsTrueForAll(const char* folder, F&& condition) {
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder), closedir);
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr)
        if (entry->d_name[0] != '.' && !condition(dirfd(entries.get()), std::atoi(entry->d_name)))
            return false;
    return true;
}

// Returns how often the other threads of the process have stopped running.
long CountStops() {
    rusage process, thisThread;
    getrusage(RUSAGE_SELF, &process);
    getrusage(RUSAGE_THREAD, &thisThread);
    return process.ru_nvcsw + process.ru_nivcsw - thisThread.ru_nvcsw - thisThread.ru_nivcsw;
}

// Reads the beginning of a file that describes a thread. Returns an empty string if the thread has ended.
std::string ReadThreadFile(int threadsFolder, int thread, const char* name) {
    char text[64];                                      // enough for the first three fields of "stat"
    const int file = openat(threadsFolder, (std::to_string(thread) + name).c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return "";
    const ssize_t size = read(file, text, sizeof text);
    close(file);
    return {text, size_t(std::max<ssize_t>(size, 0))};
}

// Returns true if the thread is asleep or has ended. That takes both files: the state in "stat" changes slightly before
// the thread stops running, and "syscall" doesn't show yet that another thread has just woken this one.
bool IsAsleep(int threadsFolder, int thread) {
    return !ReadThreadFile(threadsFolder, thread, "/syscall").starts_with("running") &&
           ReadThreadFile(threadsFolder, thread, "/stat").find(") R ") == std::string::npos;
}

// Returns true if all data that the process has sent to itself has arrived. The system can hold back data to combine it
// with more and, on a busy machine, deliver it after the sender has gone to sleep.
bool HasAllDataArrived() {
    constexpr u8 established = 1;
    struct Socket { u16 port, peerPort; tcp_info info; };
    std::vector<Socket> sockets;
    IsTrueForAll("/proc/self/fd", [&](int, int file) {
        sockaddr_in own, peer;
        socklen_t ownSize = sizeof own, peerSize = sizeof peer;
        tcp_info info = {};
        socklen_t infoSize = sizeof info;
        if (getsockopt(file, IPPROTO_TCP, TCP_INFO, &info, &infoSize) == 0 &&
            getsockname(file, reinterpret_cast<sockaddr*>(&own), &ownSize) == 0 &&
            getpeername(file, reinterpret_cast<sockaddr*>(&peer), &peerSize) == 0)
            sockets.push_back({own.sin_port, peer.sin_port, info});
        return true;
    });
    for (const Socket& from : sockets) {
        if (from.info.tcpi_notsent_bytes)
            return false;
        const u64 sentBytes = from.info.tcpi_bytes_sent - from.info.tcpi_bytes_retrans;
        for (const Socket& to : sockets)
            if (to.port == from.peerPort && to.peerPort == from.port && to.info.tcpi_state == established &&
                to.info.tcpi_bytes_received < sentBytes)
                return false;
    }
    return true;
}

}  // namespace

// The threads are checked one after another, so one that was asleep can be woken by one that is checked later. Then the
// later one is found running, or it has stopped in the meantime, which changes the number of stops.
void WaitForThreads() {
    const int thisThread = gettid();
    for (;; std::this_thread::yield()) {
        const long stopCount = CountStops();
        if (HasAllDataArrived() &&                      // before the next check: arriving data wakes a thread
            IsTrueForAll("/proc/self/task",
                         [=](int folder, int thread) { return thread == thisThread || IsAsleep(folder, thread); }) &&
            stopCount == CountStops())
            return;
    }
}
