#include "Host/HostSystem.h"
#include "Host/HostInternal.h"

#include <cstdio>
#include <memory>

#include <cpuid.h>
#include <errno.h>
#include <pwd.h>
#include <sys/random.h>
#include <sys/utsname.h>
#include <unistd.h>
#include <x86intrin.h>

// The login server and the program's own checks expect a Windows version, so this always returns the same one. `word`
// has all three numbers: the build in the upper 16 bits, then the minor and the major version.
const HostSystem& HostSystemGet() {
    static const HostSystem system = [] {
        constexpr u32 major = 6, minor = 0, build = 6002;
        constexpr u32 word = build << 16 | minor << 8 | major;
        HostSystem result = {.major = major, .minor = minor, .build = build, .word = word, .text = {}};
        utsname name = {};
        uname(&name);
        HostTextCopy(result.text, u32(std::size(result.text)),
                     HostTextFromUtf8((std::string(name.sysname) + " " + name.release).c_str()));
        return result;
    }();
    return system;
}

u32 HostCpuCount() {
    const long count = sysconf(_SC_NPROCESSORS_ONLN);
    return count > 0 ? u32(count) : 1;
}

bool HostCpuId(u32 leaf, u32 out[4]) {
    return __get_cpuid_count(leaf, 0, &out[0], &out[1], &out[2], &out[3]) != 0;
}

u64 HostCpuCycles() {
    return __rdtsc();
}

s32 HostInternetProbe() {
    return access("/proc/net/route", R_OK) == 0 ? 0 : -1;
}

s32 HostDvdProbe() {
    constexpr s32 noDrive = -1, onlyOtherDrives = 0, dvdDrive = 1;
    std::unique_ptr<FILE, int (*)(FILE*)> info(std::fopen("/proc/sys/dev/cdrom/info", "re"), std::fclose);
    if (!info)
        return noDrive;
    char line[512];
    while (std::fgets(line, sizeof line, info.get())) {
        const std::string_view text = line;
        if (!text.starts_with("Can read DVD:"))       // followed by 1 or 0 for each drive
            continue;
        if (text.find('1') != text.npos)
            return dvdDrive;
        if (text.find('0') != text.npos)
            return onlyOtherDrives;
    }
    return noDrive;
}

bool HostUserName(char* out, u32 n) {
    char buffer[4096];
    passwd entry = {}, *found = nullptr;
    if (getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found) != 0 || !found)
        return false;
    std::snprintf(out, n, "%s", found->pw_name);
    return true;
}

bool HostComputerName(char* out, u32 n) {
    char name[256] = {};
    if (gethostname(name, sizeof name - 1) != 0)
        return false;
    std::snprintf(out, n, "%s", name);
    return true;
}

void HostRandomBytes(void* out, u32 size) {
    for (u32 done = 0; done < size;) {
        const ssize_t count = getrandom(static_cast<u8*>(out) + done, size - done, 0);
        if (count < 0 && errno != EINTR)
            FATAL("Can't get random numbers from the system");
        done += count > 0 ? u32(count) : 0;
    }
}
