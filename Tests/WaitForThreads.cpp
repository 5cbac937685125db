#include "Tests/WaitForThreads.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <thread>

namespace {

template <typename F>
bool EachEntry(const char* folder, F&& isSo) {
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder), closedir);
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr)
        if (entry->d_name[0] != '.' && !isSo(dirfd(entries.get()), std::atoi(entry->d_name)))
            return false;
    return true;
}

// How often the other threads have stopped running.
long Stops() {
    rusage all, own;
    getrusage(RUSAGE_SELF, &all);
    getrusage(RUSAGE_THREAD, &own);
    return all.ru_nvcsw + all.ru_nivcsw - own.ru_nvcsw - own.ru_nivcsw;
}

// Unlike its state, which is set a little before, this tells whether it has stopped running indeed.
bool Sleeps(int folder, int thread) {
    char first = 0;                                     // of "running", or of the number of the call in which it waits
    const int file = openat(folder, (std::to_string(thread) + "/syscall").c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return true;                                    // it has ended
    [[maybe_unused]] const ssize_t count = read(file, &first, 1);
    close(file);
    return first != 'r';
}

// What was sent on this machine has arrived, but for what the system holds back to send it together with more.
bool HasSentAll(int file) {
    int unsent = 0;
    return ioctl(file, SIOCOUTQNSD, &unsent) != 0 || !unsent;
}

}  // namespace

// They are looked at one after another. Whoever was woken by one that was still to be looked at is seen to run, or has
// stopped again since.
void WaitForThreads() {
    const int own = gettid();
    for (;; std::this_thread::yield()) {
        const long stops = Stops();
        if (EachEntry("/proc/self/task", [=](int folder, int id) { return id == own || Sleeps(folder, id); }) &&
            EachEntry("/proc/self/fd", [](int, int file) { return HasSentAll(file); }) && stops == Stops())
            return;
    }
}
