#pragma once
#include <unistd.h>

// A file descriptor that is closed automatically. Negative numbers mean none.
struct HostFd {
    HostFd(int number) : number(number) {}
    HostFd(const HostFd&) = delete;
    HostFd& operator=(const HostFd&) = delete;
    ~HostFd() {
        if (number >= 0)
            close(number);
    }
    operator int() const { return number; }

    const int number;
};
