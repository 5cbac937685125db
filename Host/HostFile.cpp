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
std::atomic<bool> HostFileReadsFail{false};
std::atomic<u64> HostFileFreeSpace{0};

struct HostFile {
    HostFd fd;
    std::string temporaryPath;    // removed when the file is closed; empty for other files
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

// Sets the error of a failed system call, and returns false. Distinguishes a missing file from a missing folder.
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

// Calls `visit` with the name of each entry of the folder. Skips names with a backslash: in the program's paths, a
// backslash separates folders, so such a file couldn't be opened.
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

// Returns the name of the entry that matches: one with the same name, otherwise the first in sorted order that differs
// only in letter case, otherwise the given name, for a file that will be created.
std::string FindMatchingName(const std::string& folder, const std::string& name) {
    struct stat status;
    if (name == "." || name == ".." || lstat((folder + name).c_str(), &status) == 0)
        return name;
    const std::u16string upperName = ToUpper(HostTextFromUtf8(name.c_str()));
    std::string found;
    ForEachName(folder.empty() ? "." : folder, [&](const char* entry) {
        if ((found.empty() || entry < found) && ToUpper(HostTextFromUtf8(entry)) == upperName)
            found = entry;
    });
    return found.empty() ? name : found;
}

const char16_t* SkipDrive(const char16_t* path) {
    const char16_t letter = path[0] | 0x20;
    return letter >= u'a' && letter <= u'z' && path[1] == u':' ? path + 2 : path;
}

// Converts backslashes to slashes and removes a drive letter. If the path is empty or begins with two separators, sets
// the error and returns an empty string.
std::string ToSlashes(const char16_t* path) {
    if (IsSeparator(path[0]) && IsSeparator(path[1])) {
        HostErrorSet(HostErrorBadNetworkPath);
        return {};
    }
    path = SkipDrive(path);
    if (!*path)
        HostErrorSet(HostErrorPathNotFound);
    std::string native = HostTextToUtf8(path);
    std::replace(native.begin(), native.end(), '\\', '/');
    return native;
}

void FillInfo(HostFileInfo& out, const struct stat& status, std::string_view name, bool isLink) {
    enum : u32 { folder = 1, hidden = 2, readOnly = 4, link = 8, special = 0x10 };
    out.size = S_ISREG(status.st_mode) ? u64(status.st_size) : 0;
    out.writeTime = HostFileTimeFromUnix(status.st_mtim);
    out.attributes = 0;
    if (S_ISDIR(status.st_mode))
        out.attributes |= folder;
    else if (!S_ISREG(status.st_mode))
        out.attributes |= special;
    if (name.size() > 1 && name[0] == '.' && name != "..")
        out.attributes |= hidden;
    if (!(status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)))
        out.attributes |= readOnly;
    if (isLink)
        out.attributes |= link;
}

bool GetInfo(const std::string& native, HostFileInfo& out) {
    struct stat linkStatus, status;
    if (lstat(native.c_str(), &linkStatus) != 0)
        return FailPath(errno, native);
    const bool isLink = S_ISLNK(linkStatus.st_mode);
    const bool isBrokenLink = isLink && stat(native.c_str(), &status) != 0;
    // For a broken link, return the information about the link itself.
    if (!isLink || isBrokenLink)
        status = linkStatus;
    FillInfo(out, status, std::string_view(native).substr(native.rfind('/') + 1), isLink);
    return true;
}

bool IsSameFile(const struct stat& a, const struct stat& b) {
    return a.st_ino == b.st_ino && a.st_dev == b.st_dev;
}

// Returns false if another process has locked the file. On file systems without locks, always succeeds.
bool TryLock(int fd, bool isShared) {
    return flock(fd, (isShared ? LOCK_SH : LOCK_EX) | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

std::string GetHomeFolder() {
    const char* home = std::getenv("HOME");
    if (home && home[0] == '/')
        return home;
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : "/";
}

const std::u16string& GetProgramPath() {
    static const std::u16string path = [] {
        char target[4096];
        const ssize_t length = readlink("/proc/self/exe", target, sizeof target - 1);
        return HostPathFromNative(std::string(target, size_t(std::max<ssize_t>(length, 0))).c_str());
    }();
    return path;
}
// Read the path at the start, because the program's file may be renamed later.
[[maybe_unused]] const std::u16string& s_programPath = GetProgramPath();

// Returns true if the name matches the mask. "*" matches any characters, and "?" a single one, or none before a dot or
// at the end.
bool MatchesMask(std::u16string_view mask, std::u16string_view name) {
    // matches[n]: the mask up to the current character matches the first n characters of the name. Trying every length
    // for each "*" in turn would take much longer if there are many.
    std::vector<bool> matches(name.size() + 1);
    matches[0] = true;
    for (const char16_t maskCharacter : mask) {
        const std::vector<bool> previous = matches;   // up to the character before
        for (size_t n = 0; n <= name.size(); ++n) {
            const bool isPartEnd = n == name.size() || name[n] == u'.';
            const bool matchedAllButLast = n > 0 && previous[n - 1];
            switch (maskCharacter) {
            case u'*': matches[n] = previous[n] || (n > 0 && matches[n - 1]); break;
            case u'?': matches[n] = matchedAllButLast || (previous[n] && isPartEnd); break;
            default:   matches[n] = matchedAllButLast && name[n - 1] == maskCharacter;
            }
        }
    }
    return matches[name.size()];
}

} // namespace

// Returns how many bytes follow the first one when the character is encoded in UTF-8.
static u32 CountFollowingBytes(u32 c) {
    if (c < 0x80)
        return 0;
    if (c < 0x800)
        return 1;
    return c < 0x10000 ? 2 : 3;
}

u32 HostTextEncodeUtf8(char* out, u32 c) {
    const u32 followingBytes = CountFollowingBytes(c);
    constexpr u32 firstBits[] = {0, 0xC0, 0xE0, 0xF0};
    out[0] = char(firstBits[followingBytes] | c >> 6 * followingBytes);
    for (u32 i = 1; i <= followingBytes; ++i)
        out[i] = char(0x80 | (c >> 6 * (followingBytes - i) & 0x3F));
    return followingBytes + 1;
}

std::string HostTextToUtf8(const char16_t* text) {
    std::string out;
    for (; *text; ++text) {
        u32 c = *text;
        const bool isSurrogatePair = (c & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00;
        if (isSurrogatePair) {
            ++text;
            c = 0x10000 + ((c & 0x3FF) << 10) + (*text & 0x3FF);
        }
        // HostTextFromUtf8 stores bytes that aren't valid UTF-8 as U+DC80 to U+DCFF. Restore such a byte.
        if (c >= 0xDC80 && c <= 0xDCFF) {
            out += char(c & 0xFF);
            continue;
        }
        if (c >= 0xD800 && c <= 0xDFFF)               // half of a surrogate pair
            c = 0xFFFD;
        char bytes[4];
        out.append(bytes, HostTextEncodeUtf8(bytes, c));
    }
    return out;
}

// Returns the first character and its length in bytes. A byte that doesn't begin a valid character is returned as
// U+DC80 to U+DCFF.
static u32 DecodeUtf8(const u8* bytes, u32& length) {
    // For each number of following bytes: how the first byte begins, and the lowest character that needs that many.
    static constexpr struct { u8 mask, lead; u32 minimum; } sequences[] = {
        {0x80, 0x00, 0}, {0xE0, 0xC0, 0x80}, {0xF0, 0xE0, 0x800}, {0xF8, 0xF0, 0x10000},
    };
    length = 1;
    const u32 invalidByte = 0xDC00 | bytes[0];

    u32 followingBytes = 0;
    while (followingBytes < 4 && (bytes[0] & sequences[followingBytes].mask) != sequences[followingBytes].lead)
        ++followingBytes;
    if (followingBytes == 4)
        return invalidByte;

    u32 c = bytes[0] & ~sequences[followingBytes].mask;
    for (u32 i = 1; i <= followingBytes; ++i) {
        const bool isFollowingByte = (bytes[i] & 0xC0) == 0x80;
        if (!isFollowingByte)
            return invalidByte;
        c = c << 6 | (bytes[i] & 0x3F);
    }
    const bool isSurrogate = (c & 0xFFFFF800) == 0xD800;
    if (c < sequences[followingBytes].minimum || c > 0x10FFFF || isSurrogate)
        return invalidByte;
    length = followingBytes + 1;
    return c;
}

std::u16string HostTextFromUtf8(const char* text) {
    std::u16string out;
    u32 length;
    for (const auto* current = reinterpret_cast<const u8*>(text); *current; current += length) {
        const u32 c = DecodeUtf8(current, length);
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

std::string HostPathToNative(const char16_t* path) {
    const std::string spelling = ToSlashes(path);
    struct stat status;
    if (spelling.empty() || lstat(spelling.c_str(), &status) == 0)
        return spelling;
    // The path doesn't exist as written. Look for each of its parts, ignoring case.
    std::string matched;
    for (size_t begin = 0; begin < spelling.size();) {
        const size_t end = std::min(spelling.find('/', begin), spelling.size());
        if (end > begin)
            matched += FindMatchingName(matched, spelling.substr(begin, end - begin));
        if (end < spelling.size())
            matched += '/';
        begin = end + 1;
    }
    return matched;
}

std::u16string HostPathFromNative(const char* path) {
    std::u16string text = HostTextFromUtf8(path);
    std::replace(text.begin(), text.end(), u'/', u'\\');
    return text;
}

bool HostMakeParentFolders(const std::string& path, u32 mode) {
    for (size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
        if (mkdir(path.substr(0, slash).c_str(), mode) != 0 && errno != EEXIST)
            return false;
    return true;
}

std::string HostHomeFolder(const char* variable, const char* standard) {
    // Prefer the variable with the prefix. It lets the user choose another folder for the game without affecting the
    // programs that the game opens.
    for (const std::string& name : {"TOLVANE_" + std::string(variable), std::string(variable)})
        if (const char* folder = std::getenv(name.c_str()); folder && folder[0] == '/')
            return folder;
    return GetHomeFolder() + "/" + standard;
}

static int GetOpenFlags(u32 mode) {
    // Without O_NONBLOCK, opening a pipe would wait for its other end. O_TRUNC isn't used, because the file mustn't be
    // changed before it is locked.
    int flags = O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
    if (!(mode & HostFileWrite))
        flags |= O_RDONLY;
    else if (mode & HostFileRead)
        flags |= O_RDWR;
    else
        flags |= O_WRONLY;
    if (mode & HostFileCreate)
        flags |= O_CREAT;
    return flags;
}

// Opens and locks the file. Returns null and sets the error if that fails. If another process removed or replaced the
// file before it was locked, returns null and sets `wasRemoved`: the caller has to try again.
static std::unique_ptr<HostFile> OpenAndLock(const std::string& native, u32 mode, bool& wasRemoved) {
    const int fd = open(native.c_str(), GetOpenFlags(mode), mode & HostFilePrivate ? 0600 : 0644);
    if (fd < 0) {
        FailPath(errno, native);
        return nullptr;
    }
    std::unique_ptr<HostFile> file(new HostFile{fd, {}});
    struct stat status = {};
    fstat(fd, &status);
    const bool forWriting = mode & HostFileWrite;
    const bool isReadOnly = forWriting && !(status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH));
    // The system would let anyone open a folder, and an administrator write to read-only files.
    if (S_ISDIR(status.st_mode) || isReadOnly) {
        HostErrorSet(HostErrorAccessDenied);
        return nullptr;
    }
    if (!TryLock(fd, !forWriting && (mode & HostFileShareRead))) {
        HostErrorSet(HostErrorSharing);
        return nullptr;
    }
    wasRemoved = fstat(fd, &status) == 0 && status.st_nlink == 0 && S_ISREG(status.st_mode);
    if (wasRemoved)
        return nullptr;
    return file;
}

// Removes the file's content. Returns false and sets errno if that fails.
static bool ClearFile(int fd) {
    struct stat status = {};
    fstat(fd, &status);
    return !status.st_size || ftruncate(fd, 0) == 0;
}

HostFile* HostFileOpen(const char16_t* path, u32 mode) {
    const std::string native = HostPathToNative(path);
    if (native.empty())
        return nullptr;
    std::unique_ptr<HostFile> file;
    bool wasRemoved;
    do {
        wasRemoved = false;
        file = OpenAndLock(native, mode, wasRemoved);
    } while (wasRemoved);
    if (!file)
        return nullptr;

    if ((mode & HostFileReplace) && !ClearFile(file->fd)) {
        FailErrno(errno);
        return nullptr;
    }
    if (mode & HostFileTemporary)
        file->temporaryPath = native;
    return file.release();
}

void HostFileClose(HostFile* file) {
    if (!file)
        return;
    const char* path = file->temporaryPath.c_str();
    struct stat openStatus, pathStatus;
    if (*path && fstat(file->fd, &openStatus) == 0 && lstat(path, &pathStatus) == 0 &&
        IsSameFile(openStatus, pathStatus))
        unlink(path);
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
        if (HostFileReadsFail) {                      // set by tests
            FailErrno(EIO);
            break;
        }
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
        if (HostFileDiskIsFull) {                     // set by tests
            HostErrorSet(HostErrorDiskFull);
            break;
        }
        const ssize_t count =
            pwrite(file->fd, static_cast<const char*>(data) + done, size - done, off_t(offset + done));
        if (count > 0) {
            done += u32(count);
        } else if (count == 0) {
            HostErrorSet(HostErrorDiskFull);
            break;
        } else if (errno != EINTR) {
            FailErrno(errno);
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
    const std::string native = HostPathToNative(path);
    return !native.empty() && GetInfo(native, out);
}

bool HostPathIsSame(const char16_t* a, const char16_t* b) {
    struct stat statusA, statusB;
    return stat(HostPathToNative(a).c_str(), &statusA) == 0 && stat(HostPathToNative(b).c_str(), &statusB) == 0 &&
           IsSameFile(statusA, statusB);
}

bool HostPathDelete(const char16_t* path) {
    const std::string native = HostPathToNative(path);
    struct stat status;
    if (native.empty())
        return false;
    if (lstat(native.c_str(), &status) != 0)
        return FailPath(errno, native);
    if (S_ISDIR(status.st_mode))
        return HostErrorFail(HostErrorAccessDenied);
    // Keep the file locked until its name is removed, so that no other process opens it in the meantime.
    const HostFd fd = S_ISREG(status.st_mode) ? open(native.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW) : -1;
    if (fd >= 0 && !TryLock(fd, false))
        return HostErrorFail(HostErrorSharing);
    return unlink(native.c_str()) == 0 || FailErrno(errno);
}

bool HostPathMove(const char16_t* from, const char16_t* to, bool replace) {
    const std::string source = HostPathToNative(from);
    if (source.empty())
        return false;
    std::string target = HostPathToNative(to);
    if (target.empty())
        return false;
    // HostPathToNative ignores letter case. So if only the case of the name changes, it has returned the source as the
    // target. Use the new spelling instead.
    if (target == source) {
        const std::string newSpelling = ToSlashes(to);
        target = target.substr(0, target.rfind('/') + 1) + newSpelling.substr(newSpelling.rfind('/') + 1);
    }
    if (replace || target == source)
        return rename(source.c_str(), target.c_str()) == 0 || FailPath(errno, source);
    if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL)
        return FailPath(errno, source);
    // This file system doesn't support RENAME_NOREPLACE. Add a hard link instead, which doesn't replace a file either.
    if (link(source.c_str(), target.c_str()) != 0)
        return FailErrno(errno);
    return unlink(source.c_str()) == 0 || FailErrno(errno);
}

bool HostPathMakeFolder(const char16_t* path) {
    const std::string native = HostPathToNative(path);
    return !native.empty() && (mkdir(native.c_str(), 0755) == 0 || FailPath(errno, native));
}

bool HostPathRemoveFolder(const char16_t* path) {
    const std::string native = HostPathToNative(path);
    return !native.empty() && (rmdir(native.c_str()) == 0 || FailPath(errno, native));
}

// If the file is a program, makes it executable for all users.
bool HostPathShare(const char16_t* path) {
    const std::string native = HostPathToNative(path);
    if (native.empty())
        return false;
    const HostFd fd = open(native.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (fd < 0)
        return FailPath(errno, native);
    char magic[4];
    const bool isProgram =
        pread(fd, magic, sizeof magic, 0) == sizeof magic && std::memcmp(magic, "\x7F" "ELF", 4) == 0;
    if (!isProgram)
        return true;
    return fchmod(fd, 0755) == 0 || FailErrno(errno);
}

u64 HostPathFreeSpace(const char16_t* path) {
    std::string native = HostPathToNative(path);
    struct statvfs status;
    // A folder that doesn't exist yet will be on the disk of its nearest existing parent.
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
    if (HostFileFreeSpace)                            // set by tests
        return HostFileFreeSpace;
    // Some file systems, such as those in memory, have no fixed size and report 0.
    return status.f_blocks ? u64(status.f_bavail) * status.f_frsize : ~0ull;
}

// Removes empty parts and resolves "." and "..". The path must be absolute.
static std::u16string NormalizePath(const std::u16string& absolute) {
    std::u16string normalized;
    for (size_t begin = 0; begin < absolute.size();) {
        const size_t end = std::min(absolute.find_first_of(u"\\/", begin), absolute.size());
        const std::u16string_view part(absolute.data() + begin, end - begin);
        if (part == u"..")
            normalized.resize(normalized.empty() ? 0 : normalized.rfind(u'\\'));
        else if (!part.empty() && part != u".")
            normalized.append(u"\\").append(part);
        begin = end + 1;
    }
    if (normalized.empty() || IsSeparator(absolute.back()))
        normalized += u'\\';
    return normalized;
}

u32 HostPathGetFull(const char16_t* path, const char16_t* baseOrNull, char16_t* out, u32 n) {
    HostTextCopy(out, n, {});
    if (!*path) {
        HostErrorSet(HostErrorBadName);
        return 0;
    }
    std::u16string absolute = SkipDrive(path);
    if (absolute.empty() || !IsSeparator(absolute[0])) {
        char16_t current[4096];
        if (!baseOrNull && !HostPathGetCurrent(current, u32(std::size(current))))
            return 0;
        absolute = std::u16string(SkipDrive(baseOrNull ? baseOrNull : current)) + u"\\" + absolute;
    }
    if (absolute.size() > 1 && IsSeparator(absolute[0]) && IsSeparator(absolute[1])) {
        HostErrorSet(HostErrorBadNetworkPath);
        return 0;
    }
    const std::u16string normalized = NormalizePath(absolute);
    HostTextCopy(out, n, normalized);
    return u32(normalized.size());
}

bool HostPathGetCurrent(char16_t* out, u32 n) {
    char folder[4096];
    if (!getcwd(folder, sizeof folder))
        return FailErrno(errno);
    const std::u16string text = HostPathFromNative(folder);
    return HostTextCopy(out, n, text) == text.size() || HostErrorFail(HostErrorBadName);
}

bool HostPathSetCurrent(const char16_t* path) {
    const std::string native = HostPathToNative(path);
    return !native.empty() && (chdir(native.c_str()) == 0 || FailPath(errno, native));
}

bool HostPathGetProgram(char16_t* out, u32 n) {
    const std::u16string& path = GetProgramPath();
    return (HostTextCopy(out, n, path) == path.size() && !path.empty()) || HostErrorFail(HostErrorBadName);
}

bool HostPathGetFolder(HostFolder folder, bool create, char16_t* out, u32 n) {
    HostTextCopy(out, n, {});
    std::string native;
    switch (folder) {
    case HostFolder::Temporary: {
        const char* variable = std::getenv("TMPDIR");
        native = variable && variable[0] == '/' ? variable : "/tmp";
        break;
    }
    case HostFolder::Documents: native = HostHomeFolder("XDG_DATA_HOME", ".local/share"); break;
    case HostFolder::Programs:  native = GetHomeFolder() + "/.local/opt"; break;
    case HostFolder::AppData:   native = HostHomeFolder("XDG_DATA_HOME", ".local/share") + "/Tolvane/shell"; break;
    case HostFolder::AllUsers:  return HostErrorFail(HostErrorPathNotFound);
    }
    while (native.size() > 1 && native.back() == '/')
        native.pop_back();
    if (create && !HostMakeParentFolders(native + "/", 0700))
        return FailErrno(errno);
    const std::u16string text = HostPathFromNative(native.c_str());
    return HostTextCopy(out, n, text) == text.size() || HostErrorFail(HostErrorBadName);
}

// Compares names without regard to letter case. If they differ only in case, compares their exact spelling.
static bool IsBefore(const HostFindEntry& a, const HostFindEntry& b) {
    const int order = ToUpper(a.name).compare(ToUpper(b.name));
    return order ? order < 0 : std::u16string_view(a.name) < b.name;
}

HostFind* HostFindOpen(const char16_t* pattern) {
    const std::u16string_view path = pattern;
    const size_t maskBegin = path.find_last_of(u"\\/:") + 1;
    std::u16string mask = ToUpper(path.substr(maskBegin));
    if (mask == u"*.*")                               // also matches names without a dot
        mask = u"*";
    const std::u16string folderPath(path.substr(0, maskBegin));
    // If there is nothing or only a drive letter before the mask, use the current folder.
    const bool hasFolderPath = *SkipDrive(folderPath.c_str());
    const std::string folder = hasFolderPath ? HostPathToNative(folderPath.c_str()) : "./";
    if (folder.empty())
        return nullptr;

    auto find = std::make_unique<HostFind>();
    const bool folderExists = ForEachName(folder, [&](const char* name) {
        const std::u16string wideName = HostTextFromUtf8(name);
        HostFindEntry entry;
        if (wideName.size() < std::size(entry.name) && MatchesMask(mask, ToUpper(wideName)) &&
            GetInfo(folder + name, entry.info)) {
            HostTextCopy(entry.name, u32(std::size(entry.name)), wideName);
            find->entries.push_back(entry);
        }
    });
    if (!folderExists) {
        HostErrorSet(errno == EACCES ? HostErrorAccessDenied : HostErrorPathNotFound);
        return nullptr;
    }
    if (find->entries.empty()) {
        HostErrorSet(HostErrorNotFound);
        return nullptr;
    }
    std::sort(find->entries.begin(), find->entries.end(), IsBefore);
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
