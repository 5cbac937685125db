#include "Host/HostFile.h"
#include "Host/HostError.h"
#include "Host/HostInternal.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <locale.h>
#include <memory>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/uio.h>
#include <unistd.h>
#include <vector>
#include <wctype.h>

std::atomic<bool> HostFileDiskIsFull{false};
std::atomic<u64> HostFileFreeSpace{0};

struct HostFile {
    HostFd fd;
    std::string temporary;      // removed when the file is closed
};

struct HostFind {
    std::vector<HostFindEntry> entries;
    size_t next = 0;
};

namespace {

bool IsSeparator(char16_t c) {
    return c == u'\\' || c == u'/';
}

bool FailErrno(int error) {
    return HostErrorFail(HostErrorFromErrno(error));
}

// Tells a missing file from a missing folder on the way to it.
bool FailPath(int error, const std::string& native) {
    if (error == ENOENT) {
        const size_t slash = native.rfind('/');
        const std::string folder = slash == std::string::npos ? "." : native.substr(0, std::max<size_t>(slash, 1));
        struct stat status;
        if (stat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
            return HostErrorFail(HostErrorPathNotFound);
    }
    return FailErrno(error);
}

char16_t ToUpper(char16_t c) {
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (c < 0x80 || !unicode)
        return c >= u'a' && c <= u'z' ? char16_t(c - 0x20) : c;
    const wint_t upper = towupper_l(c, unicode);
    return upper < 0x10000 ? char16_t(upper) : c;
}

std::u16string ToUpper(std::u16string_view text) {
    std::u16string upper(text);
    std::transform(upper.begin(), upper.end(), upper.begin(), [](char16_t c) { return ToUpper(c); });
    return upper;
}

template <typename Visit>
bool ForEachName(const std::string& folder, Visit visit) {
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(folder.c_str()), closedir);
    if (!listing)
        return false;
    while (const dirent* entry = readdir(listing.get())) {
        const char* name = entry->d_name;
        if (std::strcmp(name, ".") != 0 && std::strcmp(name, "..") != 0 && !std::strchr(name, '\\'))
            visit(name);
    }
    return true;
}

// The folder's entry of this name; when there is none, the first in sorted order that differs only in letter case;
// else the name itself, for a file to be created.
std::string MatchName(const std::string& folder, const std::string& name) {
    struct stat status;
    if (name == "." || name == ".." || lstat((folder + name).c_str(), &status) == 0)
        return name;
    const std::u16string wanted = ToUpper(HostTextFromUtf8(name.c_str()));
    std::string found;
    ForEachName(folder.empty() ? "." : folder, [&](const char* entry) {
        if ((found.empty() || entry < found) && ToUpper(HostTextFromUtf8(entry)) == wanted)
            found = entry;
    });
    return found.empty() ? name : found;
}

// Slashes for backslashes, without a drive letter. Empty with the error set when the path names nothing.
std::string ToSlashes(const char16_t* path) {
    if (IsSeparator(path[0]) && IsSeparator(path[1])) {
        HostErrorSet(HostErrorBadNetworkPath);
        return {};
    }
    const char16_t letter = path[0] | 0x20;
    if (letter >= u'a' && letter <= u'z' && path[1] == u':')
        path += 2;
    if (!*path)
        HostErrorSet(HostErrorPathNotFound);
    std::string native = HostTextToUtf8(path);
    std::replace(native.begin(), native.end(), '\\', '/');
    return native;
}

void FillInfo(HostFileInfo& out, const struct stat& status, std::string_view name, bool isLink) {
    out.size = S_ISREG(status.st_mode) ? u64(status.st_size) : 0;
    out.writeTime = HostFileTimeFromUnix(status.st_mtim);
    out.attributes = S_ISDIR(status.st_mode) ? 1 : S_ISREG(status.st_mode) ? 0 : 0x10;
    if (name.size() > 1 && name[0] == '.' && name != "..")
        out.attributes |= 2;
    if (!(status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)))
        out.attributes |= 4;
    if (isLink)
        out.attributes |= 8;
}

bool GetInfo(const std::string& native, HostFileInfo& out) {
    struct stat own, status;
    if (lstat(native.c_str(), &own) != 0)
        return FailPath(errno, native);
    // A link that leads nowhere is described by itself.
    const bool isLink = S_ISLNK(own.st_mode);
    if (!isLink || stat(native.c_str(), &status) != 0)
        status = own;
    FillInfo(out, status, std::string_view(native).substr(native.rfind('/') + 1), isLink);
    return true;
}

// File systems without locks grant every one.
bool Lock(int fd, bool shared) {
    return flock(fd, (shared ? LOCK_SH : LOCK_EX) | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

std::string HomeFolder() {
    const char* home = std::getenv("HOME");
    if (home && home[0] == '/')
        return home;
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : "/";
}

const std::u16string& ProgramPath() {
    static const std::u16string path = [] {
        char target[4096];
        const ssize_t length = readlink("/proc/self/exe", target, sizeof target - 1);
        return HostPathFromNative(std::string(target, size_t(std::max<ssize_t>(length, 0))).c_str());
    }();
    return path;
}
// Asked now, because the file may be renamed later.
[[maybe_unused]] const std::u16string& s_programPath = ProgramPath();

// "*" stands for any run, "?" for one character or none before a dot or at the end.
bool Matches(std::u16string_view mask, std::u16string_view name) {
    if (mask == u"*.*")
        return true;
    // reached[j]: the mask up to here can stand for the first j characters of the name.
    std::vector<bool> reached(name.size() + 1);
    reached[0] = true;
    for (const char16_t m : mask) {
        std::vector<bool> next(name.size() + 1);
        for (size_t j = 0; j <= name.size(); ++j) {
            const bool atPartEnd = j == name.size() || name[j] == u'.';
            if (m == u'*')
                next[j] = reached[j] || (j && next[j - 1]);
            else if (m == u'?')
                next[j] = (reached[j] && atPartEnd) || (j && reached[j - 1]);
            else
                next[j] = j && reached[j - 1] && name[j - 1] == m;
        }
        reached.swap(next);
    }
    return reached[name.size()];
}

} // namespace

u32 HostTextPut(char* out, u32 c) {
    const u32 more = c < 0x80 ? 0 : c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    constexpr u32 firstBits[] = {0, 0xC0, 0xE0, 0xF0};
    out[0] = char(firstBits[more] | c >> 6 * more);
    for (u32 i = 1; i <= more; ++i)
        out[i] = char(0x80 | (c >> 6 * (more - i) & 0x3F));
    return more + 1;
}

std::string HostTextToUtf8(const char16_t* text) {
    std::string out;
    for (; *text; ++text) {
        u32 c = *text;
        if ((c & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00)
            c = 0x10000 + ((c & 0x3FF) << 10) + (*++text & 0x3FF);
        if (c >= 0xDC80 && c <= 0xDCFF) {
            out += char(c & 0xFF);
            continue;
        }
        if (c >= 0xD800 && c <= 0xDFFF)
            c = 0xFFFD;
        char bytes[4];
        out.append(bytes, HostTextPut(bytes, c));
    }
    return out;
}

// The character at this place and its length; a byte that begins no valid character stands for itself.
static u32 DecodeUtf8(const u8* at, u32& length) {
    static constexpr struct { u8 mask, lead; u32 smallest; } forms[] = {
        {0x80, 0x00, 0}, {0xE0, 0xC0, 0x80}, {0xF0, 0xE0, 0x800}, {0xF8, 0xF0, 0x10000},
    };
    for (u32 more = 0; more < 4; ++more) {
        if ((at[0] & forms[more].mask) != forms[more].lead)
            continue;
        u32 c = at[0] & ~forms[more].mask;
        u32 have = 0;
        while (have < more && (at[have + 1] & 0xC0) == 0x80)
            c = c << 6 | (at[++have] & 0x3F);
        if (have < more || c < forms[more].smallest || c > 0x10FFFF || (c & 0xFFFFF800) == 0xD800)
            break;
        length = more + 1;
        return c;
    }
    length = 1;
    return 0xDC00 | at[0];
}

std::u16string HostTextFromUtf8(const char* text) {
    std::u16string out;
    u32 length;
    for (const auto* at = reinterpret_cast<const u8*>(text); *at; at += length) {
        const u32 c = DecodeUtf8(at, length);
        if (c < 0x10000)
            out += char16_t(c);
        else
            out += {char16_t(0xD800 | (c - 0x10000) >> 10), char16_t(0xDC00 | (c & 0x3FF))};
    }
    return out;
}

u32 HostTextCopy(char16_t* out, u32 n, std::u16string_view text) {
    if (!n)
        return 0;
    const u32 count = u32(std::min<size_t>(text.size(), n - 1));
    std::copy_n(text.data(), count, out);
    out[count] = 0;
    return count;
}

std::string HostPathNative(const char16_t* path) {
    const std::string wanted = ToSlashes(path);
    struct stat status;
    if (wanted.empty() || lstat(wanted.c_str(), &status) == 0)
        return wanted;
    std::string matched;
    for (size_t at = 0; at < wanted.size();) {
        const size_t end = std::min(wanted.find('/', at), wanted.size());
        if (end > at)
            matched += MatchName(matched, wanted.substr(at, end - at));
        if (end < wanted.size())
            matched += '/';
        at = end + 1;
    }
    return matched;
}

std::u16string HostPathFromNative(const char* path) {
    std::u16string text = HostTextFromUtf8(path);
    std::replace(text.begin(), text.end(), u'/', u'\\');
    return text;
}

bool HostMakeFoldersOf(const std::string& path, u32 mode) {
    for (size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
        if (mkdir(path.substr(0, slash).c_str(), mode) != 0 && errno != EEXIST)
            return false;
    return true;
}

std::string HostHomeFolder(const char* variable, const char* standard) {
    // The first one moves only the game's own, and nothing of the programs that it opens.
    for (const std::string& name : {"TOLVANE_" + std::string(variable), std::string(variable)})
        if (const char* folder = std::getenv(name.c_str()); folder && folder[0] == '/')
            return folder;
    return HomeFolder() + "/" + standard;
}

HostFile* HostFileOpen(const char16_t* path, u32 mode) {
    const std::string native = HostPathNative(path);
    if (native.empty())
        return nullptr;
    const bool write = mode & HostFileWrite;
    // Without O_NONBLOCK a pipe would wait here for its other end. What is in the file stays until the lock is held.
    int flags = O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
    flags |= !write ? O_RDONLY : mode & HostFileRead ? O_RDWR : O_WRONLY;
    if (mode & HostFileCreate)
        flags |= O_CREAT;

    for (;;) {
        const int fd = open(native.c_str(), flags, mode & HostFilePrivate ? 0600 : 0644);
        if (fd < 0) {
            FailPath(errno, native);
            return nullptr;
        }
        std::unique_ptr<HostFile> file(new HostFile{fd, {}});
        struct stat status = {};
        fstat(fd, &status);
        const bool readOnly = write && !(status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH));
        if (S_ISDIR(status.st_mode) || readOnly) {      // the administrator, too, respects a read-only file
            HostErrorSet(HostErrorAccessDenied);
            return nullptr;
        }
        if (!Lock(fd, !write && (mode & HostFileShareRead))) {
            HostErrorSet(HostErrorSharing);
            return nullptr;
        }
        // Somebody may have removed or replaced the file before the lock was held.
        if (fstat(fd, &status) == 0 && status.st_nlink == 0 && S_ISREG(status.st_mode))
            continue;
        if ((mode & HostFileReplace) && status.st_size && ftruncate(fd, 0) != 0) {
            FailErrno(errno);
            return nullptr;
        }
        if (mode & HostFileTemporary)
            file->temporary = native;
        return file.release();
    }
}

void HostFileClose(HostFile* file) {
    if (!file)
        return;
    struct stat own, named;
    if (!file->temporary.empty() && fstat(file->fd, &own) == 0 && lstat(file->temporary.c_str(), &named) == 0 &&
        own.st_ino == named.st_ino && own.st_dev == named.st_dev)
        unlink(file->temporary.c_str());
    delete file;
}

bool HostFileGetInfo(HostFile* file, HostFileInfo& out) {
    struct stat status;
    if (fstat(file->fd, &status) != 0)
        return FailErrno(errno);
    FillInfo(out, status, {}, false);
    return true;
}

u32 HostFileReadAt(HostFile* file, u64 offset, void* data, u32 size) {
    u32 done = 0;
    HostErrorSet(HostErrorNone);
    while (done < size) {
        const ssize_t count = pread(file->fd, static_cast<char*>(data) + done, size - done, off_t(offset + done));
        if (count == 0)
            break;
        if (count > 0) {
            done += u32(count);
        } else if (errno != EINTR) {
            FailErrno(errno);
            break;
        }
    }
    return done;
}

bool HostFileReadCached(HostFile* file, u64 offset, void* data, u32 size) {
    const iovec part = {data, size};
    return preadv2(file->fd, &part, 1, off_t(offset), RWF_NOWAIT) == ssize_t(size);
}

u32 HostFileWriteAt(HostFile* file, u64 offset, const void* data, u32 size) {
    u32 done = 0;
    HostErrorSet(HostErrorNone);
    while (done < size) {
        if (HostFileDiskIsFull) {
            HostErrorSet(HostErrorDiskFull);
            break;
        }
        const ssize_t count =
            pwrite(file->fd, static_cast<const char*>(data) + done, size - done, off_t(offset + done));
        if (count > 0) {
            done += u32(count);
        } else if (count == 0 || errno != EINTR) {
            FailErrno(count == 0 ? ENOSPC : errno);
            break;
        }
    }
    return done;
}

bool HostFileSetSize(HostFile* file, u64 size) {
    return ftruncate(file->fd, off_t(size)) == 0 || FailErrno(errno);
}

bool HostFileFlush(HostFile* file) {
    return fdatasync(file->fd) == 0 || errno == EINVAL || FailErrno(errno);
}

bool HostPathGetInfo(const char16_t* path, HostFileInfo& out) {
    const std::string native = HostPathNative(path);
    return !native.empty() && GetInfo(native, out);
}

bool HostPathIsSame(const char16_t* a, const char16_t* b) {
    struct stat one, other;
    return stat(HostPathNative(a).c_str(), &one) == 0 && stat(HostPathNative(b).c_str(), &other) == 0 &&
           one.st_ino == other.st_ino && one.st_dev == other.st_dev;
}

bool HostPathDelete(const char16_t* path) {
    const std::string native = HostPathNative(path);
    struct stat status;
    if (native.empty())
        return false;
    if (lstat(native.c_str(), &status) != 0)
        return FailPath(errno, native);
    if (S_ISDIR(status.st_mode))
        return HostErrorFail(HostErrorAccessDenied);
    // The lock is held until the name is gone, so that nobody opens the file meanwhile.
    const HostFd fd = S_ISREG(status.st_mode) ? open(native.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW) : -1;
    const bool free = fd < 0 || Lock(fd, false);
    const bool gone = free && (unlink(native.c_str()) == 0 || FailErrno(errno));
    return free ? gone : HostErrorFail(HostErrorSharing);
}

bool HostPathMove(const char16_t* from, const char16_t* to, bool replace) {
    const std::string source = HostPathNative(from);
    std::string target = source.empty() ? source : HostPathNative(to);
    if (target.empty())
        return false;
    // A new spelling of the same name is no other file.
    if (target == source) {
        const std::string wanted = ToSlashes(to);
        target = target.substr(0, target.rfind('/') + 1) + wanted.substr(wanted.rfind('/') + 1);
    }
    if (replace || target == source)
        return rename(source.c_str(), target.c_str()) == 0 || FailPath(errno, source);
    if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL)
        return FailPath(errno, source);
    // A file system that can't refuse by itself; a second name can't replace anything either.
    if (link(source.c_str(), target.c_str()) != 0)
        return FailErrno(errno);
    return unlink(source.c_str()) == 0 || FailErrno(errno);
}

bool HostPathMakeFolder(const char16_t* path) {
    const std::string native = HostPathNative(path);
    return !native.empty() && (mkdir(native.c_str(), 0755) == 0 || FailPath(errno, native));
}

bool HostPathRemoveFolder(const char16_t* path) {
    const std::string native = HostPathNative(path);
    return !native.empty() && (rmdir(native.c_str()) == 0 || FailPath(errno, native));
}

bool HostPathShare(const char16_t* path) {
    const std::string native = HostPathNative(path);
    if (native.empty())
        return false;
    const HostFd fd = open(native.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (fd < 0)
        return FailPath(errno, native);
    char magic[4];
    const bool program = pread(fd, magic, sizeof magic, 0) == sizeof magic && std::memcmp(magic, "\x7F" "ELF", 4) == 0;
    return !program || fchmod(fd, 0755) == 0 || FailErrno(errno);
}

u64 HostPathFreeSpace(const char16_t* path) {
    std::string native = HostPathNative(path);
    struct statvfs status;
    // A folder that is yet to be made lies on the disk of the nearest one that is there.
    while (!native.empty() && statvfs(native.c_str(), &status) != 0) {
        const size_t slash = native.rfind('/');
        if (errno != ENOENT || native == "/" || slash == std::string::npos) {
            FailErrno(errno);
            return 0;
        }
        native.resize(std::max<size_t>(slash, 1));
    }
    if (native.empty())
        return 0;
    if (HostFileFreeSpace)
        return HostFileFreeSpace;
    // Some file systems have no size of their own, such as one in memory, and tell nothing.
    return status.f_blocks ? u64(status.f_bavail) * status.f_frsize : ~0ull;
}

u32 HostPathGetFull(const char16_t* path, const char16_t* baseOrNull, char16_t* out, u32 n) {
    HostTextCopy(out, n, {});
    std::u16string whole = path;
    const auto dropDrive = [&] {
        const char16_t letter = whole.empty() ? u'\0' : whole[0] | 0x20;
        if (letter >= u'a' && letter <= u'z' && whole.size() > 1 && whole[1] == u':')
            whole.erase(0, 2);
    };
    dropDrive();
    if (!*path) {
        HostErrorSet(HostErrorBadName);
        return 0;
    }
    if (whole.empty() || !IsSeparator(whole[0])) {
        char16_t current[4096];
        if (!baseOrNull && !HostPathGetCurrent(current, u32(std::size(current))))
            return 0;
        whole = std::u16string(baseOrNull ? baseOrNull : current) + u"\\" + whole;
        dropDrive();
    }
    if (whole.size() > 1 && IsSeparator(whole[0]) && IsSeparator(whole[1])) {
        HostErrorSet(HostErrorBadNetworkPath);
        return 0;
    }
    std::u16string full;
    for (size_t at = 0; at < whole.size();) {
        const size_t end = std::min(whole.find_first_of(u"\\/", at), whole.size());
        const std::u16string_view part(whole.data() + at, end - at);
        if (part == u"..")
            full.resize(full.empty() ? 0 : full.rfind(u'\\'));
        else if (!part.empty() && part != u".")
            (full += u'\\') += part;
        at = end + 1;
    }
    if (full.empty() || (IsSeparator(whole.back())))
        full += u'\\';
    HostTextCopy(out, n, full);
    return u32(full.size());
}

bool HostPathGetCurrent(char16_t* out, u32 n) {
    char folder[4096];
    if (!getcwd(folder, sizeof folder))
        return FailErrno(errno);
    const std::u16string text = HostPathFromNative(folder);
    return HostTextCopy(out, n, text) == text.size() || HostErrorFail(HostErrorBadName);
}

bool HostPathSetCurrent(const char16_t* path) {
    const std::string native = HostPathNative(path);
    return !native.empty() && (chdir(native.c_str()) == 0 || FailPath(errno, native));
}

bool HostPathGetProgram(char16_t* out, u32 n) {
    const std::u16string& path = ProgramPath();
    return (HostTextCopy(out, n, path) == path.size() && !path.empty()) || HostErrorFail(HostErrorBadName);
}

bool HostPathGetFolder(HostFolder folder, bool create, char16_t* out, u32 n) {
    HostTextCopy(out, n, {});
    std::string native;
    switch (folder) {
    case HostFolder::Temporary: {
        const char* given = std::getenv("TMPDIR");
        native = given && given[0] == '/' ? given : "/tmp";
        break;
    }
    case HostFolder::Documents: native = HostHomeFolder("XDG_DATA_HOME", ".local/share"); break;
    case HostFolder::Programs:  native = HomeFolder() + "/.local/opt"; break;
    case HostFolder::AppData:   native = HostHomeFolder("XDG_DATA_HOME", ".local/share") + "/Tolvane/shell"; break;
    case HostFolder::AllUsers:  return HostErrorFail(HostErrorPathNotFound);
    }
    while (native.size() > 1 && native.back() == '/')
        native.pop_back();
    if (create && !HostMakeFoldersOf(native + "/", 0700))
        return FailErrno(errno);
    const std::u16string text = HostPathFromNative(native.c_str());
    return HostTextCopy(out, n, text) == text.size() || HostErrorFail(HostErrorBadName);
}

HostFind* HostFindOpen(const char16_t* pattern) {
    const std::u16string_view whole = pattern;
    const size_t split = whole.find_last_of(u"\\/:") + 1;
    const std::u16string mask = ToUpper(whole.substr(split));
    std::string folder = split ? HostPathNative(std::u16string(whole.substr(0, split)).c_str()) : "./";
    // Only a drive letter was there.
    if (folder.empty() && HostErrorGet() != HostErrorBadNetworkPath)
        folder = "./";
    if (folder.empty())
        return nullptr;

    auto find = std::make_unique<HostFind>();
    const bool listed = ForEachName(folder, [&](const char* name) {
        const std::u16string wide = HostTextFromUtf8(name);
        HostFindEntry entry;
        if (wide.size() < std::size(entry.name) && Matches(mask, ToUpper(wide)) && GetInfo(folder + name, entry.info)) {
            HostTextCopy(entry.name, u32(std::size(entry.name)), wide);
            find->entries.push_back(entry);
        }
    });
    if (!listed) {
        HostErrorSet(errno == EACCES ? HostErrorAccessDenied : HostErrorPathNotFound);
        return nullptr;
    }
    if (find->entries.empty()) {
        HostErrorSet(HostErrorNotFound);
        return nullptr;
    }
    std::sort(find->entries.begin(), find->entries.end(), [](const HostFindEntry& a, const HostFindEntry& b) {
        const int order = ToUpper(a.name).compare(ToUpper(b.name));
        return order ? order < 0 : std::u16string_view(a.name) < b.name;
    });
    return find.release();
}

bool HostFindNext(HostFind* find, HostFindEntry& out) {
    if (find->next == find->entries.size())
        return HostErrorFail(HostErrorNotFound);
    out = find->entries[find->next++];
    return true;
}

void HostFindClose(HostFind* find) {
    delete find;
}
