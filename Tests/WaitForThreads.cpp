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

// Returns true if the thread is asleep or has ended. The thread's state can't be used for this: it changes slightly
// before the thread stops running.
bool IsAsleep(int threadsFolder, int thread) {
    char firstCharacter = 0;                            // of "running", or of the number of the current system call
    const int file = openat(threadsFolder, (std::to_string(thread) + "/syscall").c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return true;                                    // the thread has ended
    [[maybe_unused]] const ssize_t count = read(file, &firstCharacter, 1);
    close(file);
    return firstCharacter != 'r';
}

// Returns false if the system holds back data of the socket to combine it with more. All other data has arrived,
// because both ends are on this machine.
bool HasNoUnsentData(int file) {
    int unsent = 0;
    return ioctl(file, SIOCOUTQNSD, &unsent) != 0 || !unsent;
}

}  // namespace

// The threads are checked one after another, so one that was asleep can be woken by one that is checked later. Then the
// later one is found running, or it has stopped in the meantime, which changes the number of stops.
void WaitForThreads() {
    const int thisThread = gettid();
    for (;; std::this_thread::yield()) {
        const long stopCount = CountStops();
        if (IsTrueForAll("/proc/self/task",
                         [=](int folder, int thread) { return thread == thisThread || IsAsleep(folder, thread); }) &&
            IsTrueForAll("/proc/self/fd", [](int, int file) { return HasNoUnsentData(file); }) &&
            stopCount == CountStops())
            return;
    }
}
