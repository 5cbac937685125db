#include "Host/HostShell.h"
#include "Host/HostError.h"
#include "Host/HostIcon.h"
#include "Host/HostInternal.h"

#include <thread>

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
    for (std::string_view left = folders ? folders : ""; !left.empty();) {
        const size_t end = std::min(left.find(':'), left.size());
        const std::string path = std::string(left.substr(0, end)) + "/" + name;
        if (path[0] == '/' && access(path.c_str(), X_OK) == 0)
            return path;
        left.remove_prefix(std::min(end + 1, left.size()));
    }
    return {};
}

// One argument for the desktop's opener, which goes on by itself.
bool Open(const char* what) {
    HostWaitable* process = nullptr;
    if (const std::string opener = FindInPath("xdg-open"); !opener.empty()) {
        const char* const arguments[] = {"xdg-open", what, nullptr};
        process = HostProcessSpawn(opener.c_str(), arguments, {});
    } else if (const std::string gio = FindInPath("gio"); !gio.empty()) {
        const char* const arguments[] = {"gio", "open", what, nullptr};
        process = HostProcessSpawn(gio.c_str(), arguments, {});
    }
    if (!process)
        return HostErrorFail(HostErrorNotFound);
    HostWaitableClose(process);
    return true;
}

std::string DataFolder() {
    return HostHomeFolder("XDG_DATA_HOME", ".local/share");
}

// A page whose host stands there as the browser will read it: no user's name, no letters that look like others, and
// nothing that the browser leaves out.
bool IsAddress(std::string_view text) {
    const size_t start = text.starts_with("https://") ? 8 : text.starts_with("http://") ? 7 : text.size();
    const std::string_view host = text.substr(start, std::min(text.find_first_of("/?#", start), text.size()) - start);
    return !host.empty() && std::all_of(host.begin(), host.end(), [](char c) {
        return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || std::strchr(".:-_[]", c);
    }) && std::none_of(text.begin(), text.end(), [](char c) { return u8(c) < ' '; });
}

// A word of an entry's Exec line. It is unquoted twice, as a value and as a command, and % has a meaning of its own.
std::string ExecWord(std::string_view word) {
    std::string quoted = "\"";
    for (const char c : word) {
        if (c == '"' || c == '`' || c == '$')
            quoted += "\\\\";
        if (c == '\\')
            quoted += "\\\\\\";
        if (c == '%')
            quoted += '%';
        quoted += c;
    }
    return quoted + "\"";
}

std::string EntryText(std::string_view text) {
    std::string escaped;
    for (const char c : text)
        escaped += c == '\\' ? "\\\\" : c == '\n' ? "\\n" : c == '\r' ? "\\r" : std::string(1, c);
    return escaped;
}

bool WriteFile(const std::string& path, std::string_view content, mode_t mode) {
    HostMakeFoldersOf(path, 0755);
    const HostFd fd = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
    return (fd >= 0 && write(fd, content.data(), content.size()) == ssize_t(content.size())) ||
           HostErrorFail(HostErrorFromErrno(errno));
}

std::string EntryPath() { return DataFolder() + "/applications/tolvane.desktop"; }
std::string IconPath() { return DataFolder() + "/icons/hicolor/64x64/apps/tolvane.png"; }

} // namespace

bool HostShellOpen(const char* address) {
    return IsAddress(address) ? Open(address) : HostErrorFail(HostErrorBadName);
}

bool HostShellOpenFile(const char16_t* path) {
    const std::string native = HostPathNative(path);
    const bool own = native.starts_with(DataFolder() + "/Tolvane/") && native.ends_with(".log") &&
                     native.find("/../") == native.npos;
    return own ? Open(native.c_str()) : HostErrorFail(HostErrorAccessDenied);
}

bool HostLinkWrite(const char16_t* path, const char16_t* target, const char16_t* arguments) {
    const std::string file = HostPathNative(path), to = HostTextToUtf8(target);
    if (file.empty())
        return false;
    std::string name = file.substr(file.rfind('/') + 1);
    name = name.substr(0, name.rfind('.'));
    std::string entry = "[Desktop Entry]\nName=" + EntryText(name) + "\n";
    if (IsAddress(to))
        entry += "Type=Link\nURL=" + EntryText(to) + "\n";
    else
        entry += "Type=Application\nExec=" + ExecWord(HostPathNative(target)) +
                 (arguments && *arguments ? " " + EntryText(HostTextToUtf8(arguments)) : "") + "\n";
    return WriteFile(file, entry, 0755);
}

bool HostGameListAdd(const char16_t* program, const char16_t* title) {
    const std::string run = ExecWord(HostPathNative(program));
    const std::string entry = "[Desktop Entry]\nType=Application\nName=" + EntryText(HostTextToUtf8(title)) + "\nExec=" + run +
                              "\nIcon=tolvane\nCategories=Game;\nActions=Uninstall;\n\n"
                              "[Desktop Action Uninstall]\nName=Uninstall\nExec=" + run + " -uninstall\n";
    return WriteFile(IconPath(), HostPngMake(HostIconPixels(), HostIconSize, HostIconSize), 0644) &&
           WriteFile(EntryPath(), entry, 0644);
}

void HostGameListRemove() {
    unlink(EntryPath().c_str());
    unlink(IconPath().c_str());
}

// Each process with a window listens on a socket of the run folder. A request is the class prefix and the title, each
// ended by a zero; the answer is one byte, 1 for a match.
namespace {

constexpr char SOCKET_PREFIX[] = "window-";
constexpr int ANSWER_MS = 2000;

bool SocketAddress(sockaddr_un& out, const std::string& path) {
    out = {};
    out.sun_family = AF_UNIX;
    if (path.size() >= sizeof out.sun_path)
        return false;
    std::memcpy(out.sun_path, path.c_str(), path.size() + 1);
    return true;
}

struct Listener {
    std::thread thread;
    std::string path;
    const HostFd socket = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0), stop = eventfd(0, EFD_CLOEXEC);

    void Run(HostWindowMatcher answer) const {
        for (;;) {
            pollfd ready[] = {{stop, POLLIN, 0}, {socket, POLLIN, 0}};
            if (poll(ready, 2, -1) < 0)
                continue;
            if (ready[0].revents)
                return;
            const HostFd peer = accept4(socket, nullptr, nullptr, SOCK_CLOEXEC);
            if (peer < 0)
                continue;
            // A request is one packet. One that never comes must not keep the next one waiting.
            char request[1024];
            pollfd asked = {peer, POLLIN, 0};
            const ssize_t size = poll(&asked, 1, ANSWER_MS) > 0 ? recv(peer, request, sizeof request - 1, 0) : 0;
            if (size > 0) {
                request[size] = 0;
                const std::string prefix = request;
                const size_t title = std::min(prefix.size() + 1, size_t(size));
                const char matches = answer(prefix.c_str(), HostTextFromUtf8(request + title).c_str());
                send(peer, &matches, 1, MSG_NOSIGNAL);
            }
        }
    }
};

std::mutex g_listenerLock;
Listener* g_listener = nullptr;

bool Ask(const std::string& path, const std::string& request) {
    sockaddr_un address;
    const HostFd fd = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    char answer = 0;
    if (fd >= 0 && SocketAddress(address, path)) {
        if (connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
            if (errno == ECONNREFUSED)
                unlink(path.c_str());                 // its process ended without tidying up
        } else if (send(fd, request.data(), request.size(), MSG_NOSIGNAL) > 0) {
            pollfd ready = {fd, POLLIN, 0};
            if (poll(&ready, 1, ANSWER_MS) <= 0 || recv(fd, &answer, 1, 0) != 1)
                answer = 0;
        }
    }
    return answer == 1;
}

} // namespace

void HostShellListen(HostWindowMatcher answer) {
    std::lock_guard guard(g_listenerLock);
    if (g_listener) {
        eventfd_write(g_listener->stop, 1);
        g_listener->thread.join();
        unlink(g_listener->path.c_str());
        delete std::exchange(g_listener, nullptr);
    }
    const std::string folder = answer ? HostRunFolder() : std::string();
    if (folder.empty())
        return;
    auto listener = std::make_unique<Listener>();
    listener->path = folder + "/" + SOCKET_PREFIX + std::to_string(getpid());
    unlink(listener->path.c_str());
    sockaddr_un address;
    if (!SocketAddress(address, listener->path) ||
        bind(listener->socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener->socket, 8) != 0)
        return;
    g_listener = listener.release();
    g_listener->thread = std::thread([answer, mine = g_listener] {
        HostFaultPrepareThread();
        mine->Run(answer);
    });
}

bool HostWindowActivateOther(const char* classPrefix, const char16_t* title) {
    const std::string folder = HostRunFolder(), own = SOCKET_PREFIX + std::to_string(getpid());
    const std::string request = std::string(classPrefix) + '\0' + HostTextToUtf8(title) + '\0';
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(folder.empty() ? nullptr : opendir(folder.c_str()), closedir);
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) {
        const std::string name = entry->d_name;
        if (name.starts_with(SOCKET_PREFIX) && name != own && Ask(folder + "/" + name, request))
            return true;
    }
    return false;
}

namespace {

// A disk that stays in the machine: a local file system on a device that the kernel does not call removable.
bool IsFixedDisk(const mntent& mount) {
    static constexpr std::string_view types[] = {"ext2", "ext3", "ext4",  "xfs",     "btrfs", "f2fs",
                                                 "jfs",  "ntfs", "ntfs3", "fuseblk", "exfat", "vfat"};
    const std::string_view device = mount.mnt_fsname, folder = mount.mnt_dir;
    if (std::find(std::begin(types), std::end(types), mount.mnt_type) == std::end(types) ||
        !device.starts_with("/dev/") || folder == "/" || folder.starts_with("/boot") || folder.starts_with("/efi") ||
        folder.starts_with("/etc"))
        return false;
    const std::string block = "/sys/class/block/" + std::string(device.substr(device.rfind('/') + 1));
    for (const char* place : {"/removable", "/../removable"}) {       // of a disk, or of a partition's disk
        if (FILE* file = std::fopen((block + place).c_str(), "re")) {
            const int removable = std::fgetc(file);
            std::fclose(file);
            return removable != '1';
        }
    }
    return true;
}

} // namespace

u32 HostShellPlaces(HostPlace* out, u32 room) {
    std::vector<std::string> folders = {HostHomeFolder("", ""), "/"};
    while (folders[0].size() > 1 && folders[0].back() == '/')
        folders[0].pop_back();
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
        if (count == room)
            break;
        HostPlace& place = out[count++];
        HostTextCopy(place.path, u32(std::size(place.path)), HostPathFromNative(folder.c_str()));
        HostTextCopy(place.name, u32(std::size(place.name)),
                     HostTextFromUtf8(folder == "/" ? "/" : folder.c_str() + folder.rfind('/') + 1));
    }
    return count;
}
