#include "Base/Platform/OsPath.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"

#include <algorithm>
#include <string>
#include <string_view>

using std::u16string;
using std::u16string_view;

static constexpr u32 ATTRIBUTE_FOLDER = 1, ATTRIBUTE_HIDDEN = 2, ATTRIBUTE_LINK = 8;

static bool IsSeparator(char16_t c) {
    return c == u'\\' || c == u'/';
}

static size_t FindSeparator(u16string_view text, size_t from) {
    return std::min(text.find_first_of(u"\\/", from), text.size());
}

// A drive letter with its colon, or \\server\share.
static size_t DriveLength(u16string_view path) {
    if (path.size() >= 2 && IsSeparator(path[0]) && IsSeparator(path[1])) {
        const size_t server = FindSeparator(path, 2);
        return server < path.size() ? FindSeparator(path, server + 1) : server;
    }
    return path.size() >= 2 && path[1] == u':' ? 2 : 0;
}

static void CopyPart(char16_t* out, u16string_view part) {
    if (!out)
        return;
    const size_t length = std::min<size_t>(part.size(), OsPathPartMax - 1);
    std::copy_n(part.data(), length, out);
    out[length] = 0;
}

// Whole or not at all: a cut path would name another file.
static bool CopyPath(char16_t* out, u32 n, u16string_view path) {
    const bool fits = path.size() < n;
    const size_t length = fits ? path.size() : 0;
    std::copy_n(path.data(), length, out);
    out[length] = 0;
    return fits && length;
}

void OsGetExePath(char16_t* out, u32 n) {
    ASSERT(out && n);
    if (!HostPathGetProgram(out, n)) {
        LogPrintf(LOG_ERROR, "GetModuleName() failed %#x", HostErrorGet());
        out[0] = 0;
    }
}

void GetDir(char16_t* out, u32 n) {
    ASSERT(out && n);
    if (!HostPathGetCurrent(out, n)) {
        LogPrintf(LOG_ERROR, "GetDir() failed %#x", HostErrorGet());
        out[0] = 0;
    }
}

u32 OsGetTempDir(char16_t* out, u32 n) {
    ASSERT(out && n);
    if (HostPathGetFolder(HostFolder::Temporary, false, out, n) && StrLenW(out) + 1 < n) {
        StrAppendW(out, u"\\", n);
        return u32(StrLenW(out));
    }
    StrCopyW(out, u"C:\\temp\\", n);
    return 0;
}

void GetPersonalDir(char16_t* out, u32 n) {
    ASSERT(out && n);
    if (!HostPathGetFolder(HostFolder::Documents, true, out, n)) {
        LogPrintf(LOG_ERROR, "GetPersonalDir() failed %#x", HostErrorGet());
        out[0] = 0;
    }
}

bool OsSetCurrentDir(const char16_t* path) {
    ASSERT(path);
    return HostPathSetCurrent(path);
}

void OsSetCurrentDirToProgramDir() {
    char16_t folder[OsPathMax];
    PathGetProgramDir(folder, OsPathMax);
    OsSetCurrentDir(folder);
}

bool OsPathGetFull(char16_t* out, const char16_t* path, u32 n) {
    return OsPathGetFullFrom(out, path, n, nullptr);
}

bool OsPathGetFullFrom(char16_t* out, const char16_t* path, u32 n, const char16_t* baseFolder) {
    ASSERT(out && path && n);
    char16_t full[OsPathMax];
    const u32 length = HostPathGetFull(path, baseFolder, full, OsPathMax);
    return CopyPath(out, n, length < OsPathMax ? u16string_view(full, length) : u16string_view());
}

std::u16string OsPathForDisplay(const char16_t* path) {
    std::u16string text = path;
    std::ranges::replace(text, u'\\', u'/');
    return text;
}

void OsPathSplit(const char16_t* path, char16_t* drive, char16_t* directory, char16_t* name, char16_t* extension) {
    ASSERT(path && path != drive && path != directory && path != name && path != extension);
    const u16string_view whole = path;
    const size_t driveEnd = DriveLength(whole);
    const u16string_view rest = whole.substr(driveEnd);
    const size_t file = rest.find_last_of(u"\\/") + 1;
    const size_t dot =
        std::min(rest.find(u'.', file) == u16string_view::npos ? rest.size() : rest.rfind(u'.'), rest.size());
    CopyPart(drive, whole.substr(0, driveEnd));
    CopyPart(directory, rest.substr(0, file));
    CopyPart(name, rest.substr(file, dot - file));
    CopyPart(extension, rest.substr(dot));
}

// Without the heap: a crash report asks for its folder.
void OsPathMake(char16_t* out, u32 n, const char16_t* drive, const char16_t* directory, const char16_t* name,
                const char16_t* extension) {
    if (n == 0)
        return;
    ASSERT(out && out != drive && out != directory && out != name && out != extension);
    StrCopyW(out, drive ? drive : u"", n);
    ASSERT(!*out || !IsSeparator(out[StrLenW(out) - 1]));
    if (directory && *directory) {
        StrAppendW(out, directory, n);
        if (!IsSeparator(out[StrLenW(out) - 1]))
            StrAppendW(out, u"\\", n);
    }
    if (name)
        StrAppendW(out, name + IsSeparator(*name), n);
    if (extension && *extension) {
        if (*extension != u'.')
            StrAppendW(out, u".", n);
        StrAppendW(out, extension, n);
    }
    std::replace(out, out + StrLenW(out), u'/', u'\\');
}

bool OsPathMakeRelative(char16_t* out, u32 fromFlags, const char16_t* from, u32, const char16_t* to, u32 n) {
    ASSERT(out && from && to && n);
    char16_t fromFolder[OsPathMax];
    if (fromFlags & OsPathFromIsFolder)
        StrCopyW(fromFolder, from, OsPathMax);
    else
        PathGetDir(fromFolder, from, OsPathMax);

    // Components are equal only together with the separator behind them.
    const u16string_view start = fromFolder, target = to;
    size_t shared = 0;
    for (;;) {
        const size_t end = FindSeparator(start, shared);
        if (end == start.size() || end != FindSeparator(target, shared) || end == target.size() ||
            StrCompareNIW(fromFolder + shared, to + shared, end - shared) != 0)
            break;
        shared = end + 1;
    }
    if (!shared)
        return CopyPath(out, n, {});

    u16string path;
    for (size_t at = shared; at < start.size(); at = FindSeparator(start, at) + 1)
        path += path.empty() ? u".." : u"\\..";
    if (path.empty())
        path = u".";
    if (shared < target.size())
        path += target.substr(shared - 1);
    return CopyPath(out, n, path);
}

bool OsPathIsRelative(const char16_t* path) {
    ASSERT(path);
    return !*path || (!IsSeparator(path[0]) && path[1] != u':');
}

const char16_t* OsPathFindFileName(const char16_t* path) {
    ASSERT(path);
    const u16string_view whole = path;
    const size_t drive = DriveLength(whole);
    return path + drive + (whole.substr(drive).find_last_of(u"\\/:") + 1);
}

const char16_t* OsPathFindExtension(const char16_t* path) {
    const char16_t* name = OsPathFindFileName(path);
    const char16_t* dot = StrFindCharRevW(name, u'.');
    return dot ? dot : name + StrLenW(name);
}

bool OsPathIsFile(const char16_t* path) {
    ASSERT(path);
    HostFileInfo info;
    return HostPathGetInfo(path, info) && !(info.attributes & ATTRIBUTE_FOLDER);
}

bool OsDeleteFile(const char16_t* path) {
    ASSERT(path);
    return HostPathDelete(path);
}

bool OsWriteFile(const char16_t* path, const void* data, u32 size, bool flushes) {
    ASSERT(path && (data || !size));
    const u16string beside = u16string(path) + u".new";
    HostFile* file = HostFileOpen(beside.c_str(), HostFileWrite | HostFileCreate | HostFileReplace | HostFilePrivate);
    const bool isWritten = file && HostFileWriteAt(file, 0, data, size) == size && (!flushes || HostFileFlush(file));
    HostFileClose(file);
    if (isWritten && HostPathMove(beside.c_str(), path, true))
        return true;
    if (file)
        HostPathDelete(beside.c_str());
    return false;
}

template <typename Visit>
static void ForEachMatch(const u16string& pattern, u32 flags, Visit visit) {
    HostFind* find = HostFindOpen(pattern.c_str());
    if (!find) {
        const u32 error = HostErrorGet();
        if (error != HostErrorNotFound && error != HostErrorPathNotFound)
            LogPrintfW(LOG_ERROR, u"PathFindFiles(%s) failed %#x", pattern.c_str(), error);
        HostErrorSet(error);
        return;
    }
    HostFindEntry entry;
    while (HostFindNext(find, entry)) {
        if ((flags & PathFindHidden) || !(entry.info.attributes & ATTRIBUTE_HIDDEN))
            visit(entry);
    }
    HostFindClose(find);
}

void PathFindFiles(std::vector<PathFindEntry>& out, const char16_t* pattern, u32 flags) {
    ASSERT(pattern);
    const u16string_view whole = pattern;
    const size_t nameAt = size_t(OsPathFindFileName(pattern) - pattern);
    const u16string folder(whole.substr(0, nameAt));
    ForEachMatch(pattern, flags, [&](const HostFindEntry& found) {
        PathFindEntry entry = {};
        entry.kind = found.info.attributes & ATTRIBUTE_FOLDER ? PathFindFolder : PathFindFile;
        if (!(flags & entry.kind) || !CopyPath(entry.path, OsPathMax, folder + found.name))
            return;
        if (found.info.attributes & ATTRIBUTE_HIDDEN)
            entry.kind |= PathFindHidden;
        entry.size = found.info.size;
        entry.writeTime = found.info.writeTime;
        out.push_back(entry);
    });
    if (!(flags & PathFindDeep) && whole.find(u"**") == u16string_view::npos)
        return;
    // A link may lead back up, so none is followed.
    ForEachMatch(folder + u"*", flags, [&](const HostFindEntry& found) {
        if ((found.info.attributes & (ATTRIBUTE_FOLDER | ATTRIBUTE_LINK)) == ATTRIBUTE_FOLDER)
            PathFindFiles(out, (folder + found.name + u"\\" + u16string(whole.substr(nameAt))).c_str(), flags);
    });
}

// The full path without a separator at its end, as a folder.
static u16string FolderOf(const char16_t* path, u32 flags) {
    char16_t full[OsPathMax];
    if (!OsPathGetFull(full, path, OsPathMax))
        return {};
    if (flags & OsPathNamesFile)
        *const_cast<char16_t*>(OsPathFindFileName(full)) = 0;
    u16string folder = full;
    while (folder.size() > 1 && IsSeparator(folder.back()))
        folder.pop_back();
    return folder;
}

u32 OsCreateDirectoryPath(const char16_t* path, u32 flags, u32* created) {
    ASSERT(path);
    u32 count = 0;
    const u16string folder = FolderOf(path, flags);
    if (created)
        *created = 0;
    if (folder.empty())
        return flags & OsPathSystemErrors ? HostErrorGet() : u32(OsPathFailed);

    bool done = false;
    std::vector<u16string> made;
    for (size_t end = flags & OsPathWithParents ? 0 : folder.size() - 1; end < folder.size();) {
        end = FindSeparator(folder, end + 1);
        done = HostPathMakeFolder(folder.substr(0, end).c_str());
        if (done)
            made.push_back(folder.substr(0, end));
    }
    const u32 error = HostErrorGet();
    for (; !done && !made.empty(); made.pop_back())
        HostPathRemoveFolder(made.back().c_str());
    count = u32(made.size());
    if (created)
        *created = count;
    if (done)
        return OsPathOk;

    HostFileInfo info;
    const bool isThere = error == HostErrorAlreadyExists && HostPathGetInfo(folder.c_str(), info);
    const bool isFolder = isThere && (info.attributes & ATTRIBUTE_FOLDER);
    if (flags & OsPathSystemErrors)
        return isFolder && !(flags & OsPathReportExisting) ? u32(HostErrorNone) : error;
    if (isThere)
        return !isFolder ? OsPathBlockedByFile : flags & OsPathReportExisting ? OsPathExists : OsPathOk;
    return error == HostErrorAccessDenied ? OsPathDenied : OsPathFailed;
}

void OsRemoveDirectoryPath(const char16_t* path, u32 flags, u32 levels) {
    ASSERT(path);
    u16string folder = FolderOf(path, flags);
    if (!(flags & OsPathWithParents))
        levels = std::min(levels, 1u);
    for (; levels && folder.size() > 1; --levels) {
        HostFileInfo info;
        if (!HostPathGetInfo(folder.c_str(), info) ||
            (info.attributes & (ATTRIBUTE_FOLDER | ATTRIBUTE_LINK)) != ATTRIBUTE_FOLDER ||
            !HostPathRemoveFolder(folder.c_str()))
            return;
        folder.resize(folder.find_last_of(u'\\'));
    }
}

void OsFileAllowEveryone(const char16_t* path) {
    ASSERT(path);
    HostPathShare(path);
}
