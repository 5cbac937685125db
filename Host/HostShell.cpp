#include "Host/HostShell.h"
#include "Host/HostError.h"
#include "Host/HostIcon.h"
#include "Host/HostInternal.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <mntent.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

std::string FindInPath(const char* name) {
    const char* folders = std::getenv("PATH");
    for (std::string_view remaining = folders ? folders : ""; !remaining.empty();) {
        const size_t end = std::min(remaining.find(':'), remaining.size());
        const std::string path = std::string(remaining.substr(0, end)) + "/" + name;
        if (path[0] == '/' && access(path.c_str(), X_OK) == 0)
            return path;
        remaining.remove_prefix(std::min(end + 1, remaining.size()));
    }
    return {};
}

// Opens an address or a file with the desktop's default program, without waiting for it.
bool OpenWithDesktop(const char* target) {
    HostWaitable* process = nullptr;
    if (const std::string opener = FindInPath("xdg-open"); !opener.empty()) {
        const char* const arguments[] = {"xdg-open", target, nullptr};
        process = HostProcessSpawn(opener.c_str(), arguments, {});
    } else if (const std::string gio = FindInPath("gio"); !gio.empty()) {
        const char* const arguments[] = {"gio", "open", target, nullptr};
        process = HostProcessSpawn(gio.c_str(), arguments, {});
    }
    if (!process)
        return HostErrorFail(HostErrorNotFound);
    HostWaitableClose(process);
    return true;
}

std::string GetDataFolder() {
    return HostHomeFolder("XDG_DATA_HOME", ".local/share");
}

// Returns true for an http or https address whose host is what it seems to be: without a user name, letters that look
// like others, or control characters, which browsers ignore.
bool IsWebAddress(std::string_view text) {
    const size_t hostBegin = text.starts_with("https://") ? 8 : text.starts_with("http://") ? 7 : text.size();
    const size_t hostEnd = std::min(text.find_first_of("/?#", hostBegin), text.size());
    const std::string_view host = text.substr(hostBegin, hostEnd - hostBegin);
    return !host.empty() && std::all_of(host.begin(), host.end(), [](char c) {
        return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || std::strchr(".:-_[]", c);
    }) && std::none_of(text.begin(), text.end(), [](char c) { return u8(c) < ' '; });
}

std::string EscapeEntryValue(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
        case '\\': escaped += R"(\\)"; break;
        case '\n': escaped += R"(\n)"; break;
        case '\r': escaped += R"(\r)"; break;
        default:   escaped += c;
        }
    }
    return escaped;
}

// Quotes an argument for the Exec line of a desktop entry. Within the quotes, some characters need a backslash. The
// desktop first undoes the escapes of the whole line, so the quoted argument is then escaped a second time.
std::string QuoteExecArgument(std::string_view word) {
    std::string quoted = "\"";
    for (const char c : word) {
        if (std::strchr("\"`$\\", c))
            quoted += '\\';
        else if (c == '%')
            quoted += '%';                            // a single one would begin a placeholder
        quoted += c;
    }
    return EscapeEntryValue(quoted + "\"");
}

bool WriteFile(const std::string& path, std::string_view content, mode_t mode) {
    HostMakeParentFolders(path, 0755);
    const HostFd fd = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
    return (fd >= 0 && write(fd, content.data(), content.size()) == ssize_t(content.size())) ||
           HostErrorFail(HostErrorFromErrno(errno));
}

std::string GetEntryPath() { return GetDataFolder() + "/applications/tolvane.desktop"; }
std::string GetIconPath() { return GetDataFolder() + "/icons/hicolor/64x64/apps/tolvane.png"; }

} // namespace

bool HostShellOpen(const char* address) {
    return IsWebAddress(address) ? OpenWithDesktop(address) : HostErrorFail(HostErrorBadName);
}

bool HostShellOpenFile(const char16_t* path) {
    const std::string native = HostPathToNative(path);
    const bool isOwnLog = native.starts_with(GetDataFolder() + "/Tolvane/") && native.ends_with(".log") &&
                          native.find("/../") == native.npos;
    return isOwnLog ? OpenWithDesktop(native.c_str()) : HostErrorFail(HostErrorAccessDenied);
}

bool HostLinkWrite(const char16_t* path, const char16_t* target, const char16_t* arguments) {
    const std::string file = HostPathToNative(path), targetText = HostTextToUtf8(target);
    if (file.empty())
        return false;
    std::string name = file.substr(file.rfind('/') + 1);
    name = name.substr(0, name.rfind('.'));
    std::string entry = "[Desktop Entry]\nName=" + EscapeEntryValue(name) + "\n";
    if (IsWebAddress(targetText)) {
        entry += "Type=Link\nURL=" + EscapeEntryValue(targetText);
    } else {
        entry += "Type=Application\nExec=" + QuoteExecArgument(HostPathToNative(target));
        if (arguments && *arguments)
            entry += " " + EscapeEntryValue(HostTextToUtf8(arguments));
    }
    return WriteFile(file, entry + "\n", 0755);
}

bool HostGameListAdd(const char16_t* program, const char16_t* title) {
    const std::string command = QuoteExecArgument(HostPathToNative(program));
    const std::string name = EscapeEntryValue(HostTextToUtf8(title));
    const std::string entry = "[Desktop Entry]\nType=Application\nName=" + name + "\nExec=" + command +
                              "\nIcon=tolvane\nCategories=Game;\nActions=Uninstall;\n\n"
                              "[Desktop Action Uninstall]\nName=Uninstall\nExec=" + command + " -uninstall\n";
    return WriteFile(GetIconPath(), HostPngMake(HostIconPixels(), HostIconSize, HostIconSize), 0644) &&
           WriteFile(GetEntryPath(), entry, 0644);
}

void HostGameListRemove() {
    unlink(GetEntryPath().c_str());
    unlink(GetIconPath().c_str());
}

// Each process with a window listens on a socket in the run folder. A request is a single packet with two
// zero-terminated strings: the first part of the window's class name, and the window's whole title. The answer is one
// byte: 1 for a match.
namespace {

constexpr char SOCKET_PREFIX[] = "window-";
constexpr int ANSWER_MS = 2000;

bool MakeSocketAddress(sockaddr_un& out, const std::string& path) {
    out = {};
    out.sun_family = AF_UNIX;
    if (path.size() >= sizeof out.sun_path)
        return false;
    std::memcpy(out.sun_path, path.c_str(), path.size() + 1);
    return true;
}

// Reads a request and answers it. Gives up if no request arrives in time, so that the next process can be served.
void AnswerRequest(int peer, HostWindowMatcher matcher) {
    pollfd readable = {peer, POLLIN, 0};
    if (poll(&readable, 1, ANSWER_MS) <= 0)
        return;
    char request[1024];
    const ssize_t size = recv(peer, request, sizeof request - 1, 0);
    if (size <= 0)
        return;
    request[size] = 0;
    const std::string classPrefix = request;
    const size_t titleBegin = std::min(classPrefix.size() + 1, size_t(size));
    const char isMatch = matcher(classPrefix.c_str(), HostTextFromUtf8(request + titleBegin).c_str());
    send(peer, &isMatch, 1, MSG_NOSIGNAL);
}

struct Listener {
    std::thread thread;
    std::string path;
    const HostFd socket = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0), stop = eventfd(0, EFD_CLOEXEC);

    void Run(HostWindowMatcher matcher) const {
        for (;;) {
            pollfd ready[] = {{stop, POLLIN, 0}, {socket, POLLIN, 0}};
            if (poll(ready, 2, -1) < 0)
                continue;
            if (ready[0].revents)
                return;
            const HostFd peer = accept4(socket, nullptr, nullptr, SOCK_CLOEXEC);
            if (peer >= 0)
                AnswerRequest(peer, matcher);
        }
    }
};

std::mutex g_listenerLock;
Listener* g_listener = nullptr;

// Asks the process that listens on this socket to raise the requested window. Returns true if it has that window.
bool RequestActivation(const std::string& path, const std::string& request) {
    sockaddr_un address;
    // If the other process is stopped, its queue fills up. `connect` must then fail instead of waiting.
    const HostFd fd = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0 || !MakeSocketAddress(address, path))
        return false;
    if (connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        if (errno == ECONNREFUSED)
            unlink(path.c_str());                     // left behind by a process that has crashed
        return false;
    }
    if (send(fd, request.data(), request.size(), MSG_NOSIGNAL) <= 0)
        return false;
    pollfd ready = {fd, POLLIN, 0};
    if (poll(&ready, 1, ANSWER_MS) <= 0)
        return false;
    char answer = 0;
    return recv(fd, &answer, 1, 0) == 1 && answer == 1;
}

// The caller must hold `g_listenerLock`.
void StopListening() {
    if (!g_listener)
        return;
    eventfd_write(g_listener->stop, 1);
    g_listener->thread.join();
    unlink(g_listener->path.c_str());
    delete g_listener;
    g_listener = nullptr;
}

} // namespace

void HostShellListen(HostWindowMatcher matcherOrNull) {
    std::lock_guard guard(g_listenerLock);
    StopListening();
    if (!matcherOrNull)
        return;
    const std::string folder = HostRunFolder();
    if (folder.empty())
        return;
    auto listener = std::make_unique<Listener>();
    listener->path = folder + "/" + SOCKET_PREFIX + std::to_string(getpid());
    unlink(listener->path.c_str());
    sockaddr_un address;
    if (!MakeSocketAddress(address, listener->path) ||
        bind(listener->socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener->socket, 8) != 0)
        return;
    g_listener = listener.release();
    g_listener->thread = std::thread([matcherOrNull, listener = g_listener] {
        HostFaultPrepareThread();
        listener->Run(matcherOrNull);
    });
}

bool HostWindowActivateOther(const char* classPrefix, const char16_t* title) {
    const std::string folder = HostRunFolder();
    if (folder.empty())
        return false;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
    if (!entries)
        return false;
    const std::string ownName = SOCKET_PREFIX + std::to_string(getpid());
    const std::string request = std::string(classPrefix) + '\0' + HostTextToUtf8(title) + '\0';
    while (const dirent* entry = readdir(entries.get())) {
        const std::string name = entry->d_name;
        if (name.starts_with(SOCKET_PREFIX) && name != ownName && RequestActivation(folder + "/" + name, request))
            return true;
    }
    return false;
}

namespace {

// Returns true for a local disk that isn't removable and may contain the user's files. The root folder is always
// listed, so it isn't included here.
bool IsFixedDisk(const mntent& mount) {
    static constexpr std::string_view types[] = {"ext2", "ext3", "ext4",  "xfs",     "btrfs", "f2fs",
                                                 "jfs",  "ntfs", "ntfs3", "fuseblk", "exfat", "vfat"};
    const std::string_view device = mount.mnt_fsname, folder = mount.mnt_dir;
    const bool isDiskType = std::find(std::begin(types), std::end(types), mount.mnt_type) != std::end(types);
    const bool isSystemFolder =
        folder == "/" || folder.starts_with("/boot") || folder.starts_with("/efi") || folder.starts_with("/etc");
    if (!isDiskType || !device.starts_with("/dev/") || isSystemFolder)
        return false;
    const std::string block = "/sys/class/block/" + std::string(device.substr(device.rfind('/') + 1));
    for (const char* suffix : {"/removable", "/../removable"}) {      // of a disk, or of a partition's disk
        if (FILE* file = std::fopen((block + suffix).c_str(), "re")) {
            const int removable = std::fgetc(file);
            std::fclose(file);
            return removable != '1';
        }
    }
    return true;
}

} // namespace

u32 HostShellPlaces(HostPlace* out, u32 capacity) {
    std::string homeFolder = HostHomeFolder("", "");  // no folder within it, but the home folder itself
    while (homeFolder.size() > 1 && homeFolder.back() == '/')
        homeFolder.pop_back();
    std::vector<std::string> folders = {homeFolder, "/"};
    if (FILE* mounts = setmntent("/proc/self/mounts", "re")) {
        mntent mount;
        char text[4096];
        while (getmntent_r(mounts, &mount, text, sizeof text)) {
            if (IsFixedDisk(mount) && std::find(folders.begin(), folders.end(), mount.mnt_dir) == folders.end())
                folders.push_back(mount.mnt_dir);
        }
        endmntent(mounts);
    }
    u32 count = 0;
    for (const std::string& folder : folders) {
        if (count == capacity)
            break;
        HostPlace& place = out[count++];
        HostTextCopy(place.path, u32(std::size(place.path)), HostPathFromNative(folder.c_str()));
        HostTextCopy(place.name, u32(std::size(place.name)),
                     HostTextFromUtf8(folder == "/" ? "/" : folder.c_str() + folder.rfind('/') + 1));
    }
    return count;
}
