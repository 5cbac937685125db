/*
 * Splits, joins and converts paths, and finds, writes, creates and removes files and folders
 * through the Host layer. Both kinds of slash count as separators, and a drive is either a letter
 * with a colon or a network share. A path that is too long for the caller's buffer comes back
 * empty where CopyPath writes it. Creating and removing folders both start from the full path that
 * GetFolderPath makes, and the search for files calls itself for subfolders. Nothing is kept
 * between calls except the system's own current folder and last error.
 */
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

// Bits of HostFileInfo::attributes. Links are told apart from real folders so that neither the
// deep search nor the removal of folders goes through them.
static constexpr u32 ATTRIBUTE_FOLDER = 1, ATTRIBUTE_HIDDEN = 2, ATTRIBUTE_LINK = 8;

static bool IsSeparator(char16_t c) {
    return c == u'\\' || c == u'/';
}

// Returns the index of the next separator, or the length of the text if there is none.
static size_t FindSeparator(u16string_view text, size_t from) {
    return std::min(text.find_first_of(u"\\/", from), text.size());
}

// Returns the length of a drive letter with its colon, or of \\server\share.
static size_t GetDriveLength(u16string_view path) {
    if (path.size() >= 2 && IsSeparator(path[0]) && IsSeparator(path[1])) {
        // For "\\server\share\a", the server ends at 8 and the result is 14, the index of the
        // separator before "a". Without a share, the whole text counts as the drive.
        const size_t server = FindSeparator(path, 2);
        return server < path.size() ? FindSeparator(path, server + 1) : server;
    }
    return path.size() >= 2 && path[1] == u':' ? 2 : 0;
}

// Unlike CopyPath, this cuts a part that is too long. A buffer must hold OsPathPartMax units, and
// null means that the caller doesn't want this part.
static void CopyPart(char16_t* out, u16string_view part) {
    if (!out)
        return;
    const size_t length = std::min<size_t>(part.size(), OsPathPartMax - 1);
    std::copy_n(part.data(), length, out);
    out[length] = 0;
}

// Copies the whole path or, if it doesn't fit, nothing: a truncated path would name another file.
static bool CopyPath(char16_t* out, u32 n, u16string_view path) {
    // The comparison is strict to leave room for the terminator: a buffer of 260 units takes a
    // path of up to 259.
    const bool fits = path.size() < n;
    const size_t length = fits ? path.size() : 0;
    std::copy_n(path.data(), length, out);
    out[length] = 0;
    // An empty path counts as a failure, so callers can pass one to clear the buffer and return
    // false in one step.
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

// Returns the length with the added separator, or 0 if the fallback was written. The buffer holds
// a path in both cases, so 0 doesn't mean that it is empty.
u32 OsGetTempDir(char16_t* out, u32 n) {
    ASSERT(out && n);
    // The separator and the terminator must both fit: with n = 10, the folder may have up to 8
    // units.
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

// The result is built in a local buffer first, so `out` may be the same buffer as `path`. If the
// full path is too long or can't be found, `out` becomes empty and the result is false.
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

// Splits "C:\Game\Data\a.tar.gz" into "C:", "\Game\Data\", "a.tar" and ".gz". The separators stay
// with the directory and the dot with the extension, so the parts can be joined again without
// loss. The outputs must not overlap the path, which is still being read while they are written.
void OsPathSplit(const char16_t* path, char16_t* drive, char16_t* directory, char16_t* name, char16_t* extension) {
    ASSERT(path && path != drive && path != directory && path != name && path != extension);
    const u16string_view fullPath = path;
    const size_t driveEnd = GetDriveLength(fullPath);
    const u16string_view pathInDrive = fullPath.substr(driveEnd);
    const size_t nameStart = pathInDrive.find_last_of(u"\\/") + 1;      // 0 without a separator: npos + 1 is 0
    size_t extensionStart = pathInDrive.rfind(u'.');
    // A dot before the name belongs to a folder: "\v1.2\readme" has no extension.
    if (extensionStart == u16string_view::npos || extensionStart < nameStart)
        extensionStart = pathInDrive.size();
    CopyPart(drive, fullPath.substr(0, driveEnd));
    CopyPart(directory, pathInDrive.substr(0, nameStart));
    CopyPart(name, pathInDrive.substr(nameStart, extensionStart - nameStart));
    CopyPart(extension, pathInDrive.substr(extensionStart));
}

// Crash reports use this function, so it must not use the heap.
void OsPathMake(char16_t* out, u32 n, const char16_t* drive, const char16_t* directory, const char16_t* name,
                const char16_t* extension) {
    if (n == 0)
        return;
    ASSERT(out && out != drive && out != directory && out != name && out != extension);
    StrCopyW(out, drive ? drive : u"", n);
    // The drive must not end with a separator. None is inserted after it either, so the directory
    // has to bring its own: "C:" and "Game" give "C:Game\".
    ASSERT(!*out || !IsSeparator(out[StrLenW(out) - 1]));
    if (directory && *directory) {
        StrAppendW(out, directory, n);
        if (!IsSeparator(out[StrLenW(out) - 1]))
            StrAppendW(out, u"\\", n);
    }
    // Skips one separator at the start of the name by adding 0 or 1 to the pointer, because the
    // directory already ends with one.
    if (name)
        StrAppendW(out, name + IsSeparator(*name), n);
    if (extension && *extension) {
        // The extension may come with or without its dot.
        if (*extension != u'.')
            StrAppendW(out, u".", n);
        StrAppendW(out, extension, n);
    }
    std::replace(out, out + StrLenW(out), u'/', u'\\');
}

// Returns the length of the longest path that both begin with. Compares whole components, including the separators
// after them: for "C:\Game\Data\Sounds" and "C:\Game\Docs\Readme.txt", the result is 8, the length of "C:\Game\".
static size_t GetSharedLength(u16string_view source, u16string_view target) {
    size_t sharedLength = 0;
    for (;;) {
        // At this point, sharedLength is 0 or the index just after a separator that both paths
        // have at the same place. The two separators may be different kinds of slash, as only
        // their positions are compared.
        const size_t sourceEnd = FindSeparator(source, sharedLength), targetEnd = FindSeparator(target, sharedLength);
        // A last component without a separator after it isn't counted, even if it is equal:
        // "C:\Game" and "C:\Game\a.txt" share only "C:\", which is 3 units.
        if (sourceEnd == source.size() || targetEnd == target.size())
            return sharedLength;                // no further separator
        if (sourceEnd != targetEnd)
            return sharedLength;                // the next components have different lengths
        const size_t length = sourceEnd - sharedLength;
        if (StrCompareNIW(source.data() + sharedLength, target.data() + sharedLength, length) != 0)
            return sharedLength;
        sharedLength = sourceEnd + 1;
    }
}

bool OsPathMakeRelative(char16_t* out, u32 fromFlags, const char16_t* from, u32, const char16_t* to, u32 n) {
    ASSERT(out && from && to && n);
    char16_t fromFolder[OsPathMax];
    if (fromFlags & OsPathFromIsFolder)
        StrCopyW(fromFolder, from, OsPathMax);
    else
        PathGetDir(fromFolder, from, OsPathMax);

    const u16string_view source = fromFolder, target = to;
    const size_t sharedLength = GetSharedLength(source, target);
    // Nothing in common means different drives, for example, and no relative path leads from one
    // to the other.
    if (!sharedLength)
        return CopyPath(out, n, {});

    // Go up from the source to the shared path, then down to the target, such as "..\..\Docs\Readme.txt".
    u16string path;
    // Adds one ".." for each component of the source below the shared path. In
    // "C:\Game\Data\Sounds" with a shared length of 8, the position goes from 8 to 13 to 20, past
    // the size of 19, which makes two steps up.
    for (size_t position = sharedLength; position < source.size(); position = FindSeparator(source, position) + 1)
        path += path.empty() ? u".." : u"\\..";
    // The target is in the source folder itself or below it, so the result begins with a dot, such
    // as ".\Readme.txt".
    if (path.empty())
        path = u".";
    if (sharedLength < target.size()) {
        const size_t lastSharedSeparator = sharedLength - 1;
        // Starts at the last shared separator instead of after it, because this separator joins
        // the two halves.
        path += target.substr(lastSharedSeparator);
    }
    return CopyPath(out, n, path);
}

// "\Game" and "C:a" don't count as relative here, although the system completes them with the
// current drive or folder. An empty path does.
bool OsPathIsRelative(const char16_t* path) {
    ASSERT(path);
    return !*path || (!IsSeparator(path[0]) && path[1] != u':');
}

// Returns a pointer into `path`, which is at the terminator if the path ends with a separator. The
// drive is skipped first, or else the share in "\\server\share" would be taken for a file name. If
// no separator follows the drive, npos + 1 is 0 and the name starts right there.
const char16_t* OsPathFindFileName(const char16_t* path) {
    ASSERT(path);
    const u16string_view fullPath = path;
    const size_t driveLength = GetDriveLength(fullPath);
    return path + driveLength + (fullPath.substr(driveLength).find_last_of(u"\\/:") + 1);
}

// Returns a pointer to the dot or, without an extension, to the terminator, so the result is never
// null. The search begins at the name and ignores dots in folders.
const char16_t* OsPathFindExtension(const char16_t* path) {
    const char16_t* name = OsPathFindFileName(path);
    const char16_t* dot = StrFindCharRevW(name, u'.');
    return dot ? dot : name + StrLenW(name);
}

// Also false if the system can't give any information about the path.
bool OsPathIsFile(const char16_t* path) {
    ASSERT(path);
    HostFileInfo info;
    return HostPathGetInfo(path, info) && !(info.attributes & ATTRIBUTE_FOLDER);
}

bool OsDeleteFile(const char16_t* path) {
    ASSERT(path);
    return HostPathDelete(path);
}

// Writes a file beside the old one and then moves it into place, so that a failed write leaves the
// old contents as they were.
bool OsWriteFile(const char16_t* path, const void* data, u32 size, bool flush) {
    ASSERT(path && (data || !size));
    const u16string temporaryPath = u16string(path) + u".new";
    HostFile* file =
        HostFileOpen(temporaryPath.c_str(), HostFileWrite | HostFileCreate | HostFileReplace | HostFilePrivate);
    // A partial write counts as a failure. The flush comes before the move, so that the new
    // contents are on their way to the disk before they replace the old ones.
    const bool isWritten = file && HostFileWriteAt(file, 0, data, size) == size && (!flush || HostFileFlush(file));
    HostFileClose(file);
    if (isWritten && HostPathMove(temporaryPath.c_str(), path, true))
        return true;
    // Only a file that this call has opened is deleted.
    if (file)
        HostPathDelete(temporaryPath.c_str());
    return false;
}

// Calls `visit` for each entry of a folder that matches the pattern. Skips hidden entries unless `flags` contains
// PathFindHidden.
template <typename Visit>
static void ForEachMatch(const u16string& pattern, u32 flags, Visit visit) {
    HostFind* find = HostFindOpen(pattern.c_str());
    if (!find) {
        const u32 error = HostErrorGet();
        // A pattern without matches is a normal result and isn't logged.
        if (error != HostErrorNotFound && error != HostErrorPathNotFound)
            LogPrintfW(LOG_ERROR, u"PathFindFiles(%s) failed %#x", pattern.c_str(), error);
        HostErrorSet(error);                    // for the caller, since logging may have changed it
        return;
    }
    HostFindEntry entry;
    while (HostFindNext(find, entry)) {
        // This applies to folders as well, so the deep search doesn't enter hidden ones without
        // the flag.
        if ((flags & PathFindHidden) || !(entry.info.attributes & ATTRIBUTE_HIDDEN))
            visit(entry);
    }
    HostFindClose(find);
}

// Adds an entry of the folder to the list, unless `flags` excludes files or folders, or its path is too long.
static void AddMatch(std::vector<PathFindEntry>& out, const u16string& folder, const HostFindEntry& match, u32 flags) {
    PathFindEntry entry = {};
    // The kinds are also bits of `flags`, which is why the same value can be tested against them.
    entry.kind = match.info.attributes & ATTRIBUTE_FOLDER ? PathFindFolder : PathFindFile;
    if (!(flags & entry.kind))
        return;
    if (!CopyPath(entry.path, OsPathMax, folder + match.name))
        return;
    if (match.info.attributes & ATTRIBUTE_HIDDEN)
        entry.kind |= PathFindHidden;
    entry.size = match.info.size;
    entry.writeTime = match.info.writeTime;
    out.push_back(entry);
}

// Appends to `out` without clearing it, which the calls for subfolders rely on. The matches of a
// folder come before those from its subfolders.
void PathFindFiles(std::vector<PathFindEntry>& out, const char16_t* pattern, u32 flags) {
    ASSERT(pattern);
    const u16string_view patternText = pattern;
    const size_t nameStart = size_t(OsPathFindFileName(pattern) - pattern);
    const u16string folder(patternText.substr(0, nameStart));
    ForEachMatch(pattern, flags, [&](const HostFindEntry& match) { AddMatch(out, folder, match, flags); });
    // A "**" in the pattern is passed on with it, so deeper calls search their subfolders as well.
    const bool isDeep = (flags & PathFindDeep) || patternText.find(u"**") != u16string_view::npos;
    if (!isDeep)
        return;

    // Search the subfolders, too. Links aren't followed, because they may lead to a parent folder.
    const u16string namePattern(patternText.substr(nameStart));
    // This second pass uses "*", because the names of subfolders needn't match the pattern:
    // "C:\Game\*.txt" continues with "C:\Game\Data\*.txt". Subfolders are entered even if `flags`
    // keeps folders out of the list.
    ForEachMatch(folder + u"*", flags, [&](const HostFindEntry& match) {
        const bool isFolder = match.info.attributes & ATTRIBUTE_FOLDER, isLink = match.info.attributes & ATTRIBUTE_LINK;
        if (!isFolder || isLink)
            return;
        const u16string patternInSubfolder = folder + match.name + u"\\" + namePattern;
        // The search of this folder is still open during the call, so one stays open for each
        // level.
        PathFindFiles(out, patternInSubfolder.c_str(), flags);
    });
}

// Returns the full path of the folder, without a separator at its end.
static u16string GetFolderPath(const char16_t* path, u32 flags) {
    char16_t full[OsPathMax];
    if (!OsPathGetFull(full, path, OsPathMax))
        return {};
    u16string folder = full;
    if (flags & OsPathNamesFile)
        folder.resize(size_t(OsPathFindFileName(full) - full));     // without the name of the file
    // Keeps a path that consists of a single separator, since that is the root.
    while (folder.size() > 1 && IsSeparator(folder.back()))
        folder.pop_back();
    return folder;
}

// Creates a folder and, with `withParents`, its missing parents first. If the folder can't be created, removes the
// parents again. Returns the number of created folders.
static u32 CreateFolders(const u16string& folder, bool withParents, u32& error) {
    // Holds the new folders from the outermost to the innermost.
    std::vector<u16string> created;
    const auto create = [&](size_t length) {
        const u16string path = folder.substr(0, length);
        const bool isCreated = HostPathMakeFolder(path.c_str());
        if (isCreated)
            created.push_back(path);
        return isCreated;
    };
    if (withParents) {
        // For "C:\Game\Data", this tries "C:" and "C:\Game", which end at 2 and 7. Starting at 1
        // skips a separator at the beginning.
        for (size_t end = FindSeparator(folder, 1); end < folder.size(); end = FindSeparator(folder, end + 1))
            create(end);                // fails for those that exist already
    }
    // Only the last folder decides about success. If "Game" and "Data" are both new, the result is
    // 2.
    if (create(folder.size())) {
        error = HostErrorNone;
        return u32(created.size());
    }
    // Must be read before the folders are removed, as those calls may change it.
    error = HostErrorGet();
    // Goes from the innermost folder outwards, because a folder must be empty to be removed.
    for (; !created.empty(); created.pop_back())
        HostPathRemoveFolder(created.back().c_str());
    return 0;
}

// Returns the result of OsCreateDirectoryPath for a folder that the system couldn't create, maybe because it exists.
static u32 GetCreateResult(const u16string& folder, u32 flags, u32 error) {
    HostFileInfo info;
    const bool exists = error == HostErrorAlreadyExists && HostPathGetInfo(folder.c_str(), info);
    const bool isFolder = exists && (info.attributes & ATTRIBUTE_FOLDER);
    // A folder that exists already is a success unless the caller asks to be told. This comes
    // before the choice between system errors and own results, so it holds for both.
    if (isFolder && !(flags & OsPathReportExisting))
        return OsPathOk;
    if (flags & OsPathSystemErrors)
        return error;
    if (isFolder)
        return OsPathExists;
    if (exists)
        return OsPathBlockedByFile;
    return error == HostErrorAccessDenied ? OsPathDenied : OsPathFailed;
}

// Returns OsPathOk for an existing folder too, and `created` is then 0. With the same path and
// flags, the count can serve as `levels` for OsRemoveDirectoryPath, to remove just the folders
// that were added.
u32 OsCreateDirectoryPath(const char16_t* path, u32 flags, u32* created) {
    ASSERT(path);
    if (created)
        *created = 0;
    const u16string folder = GetFolderPath(path, flags);
    if (folder.empty())
        return flags & OsPathSystemErrors ? HostErrorGet() : u32(OsPathFailed);
    u32 error;
    const u32 createdCount = CreateFolders(folder, flags & OsPathWithParents, error);
    if (created)
        *created = createdCount;
    return createdCount ? u32(OsPathOk) : GetCreateResult(folder, flags, error);
}

// Removes the folder and then its parents, up to `levels` in all, and stops at the first that
// can't be removed. With 2 levels, "C:\Game\Data" goes first, then "C:\Game" if nothing else is in
// it.
void OsRemoveDirectoryPath(const char16_t* path, u32 flags, u32 levels) {
    ASSERT(path);
    u16string folder = GetFolderPath(path, flags);
    // Without the flag, one folder at most is removed, and 0 levels still remove none.
    if (!(flags & OsPathWithParents))
        levels = std::min(levels, 1u);
    for (; levels && folder.size() > 1; --levels) {
        HostFileInfo info;
        if (!HostPathGetInfo(folder.c_str(), info))
            return;
        const bool isRealFolder = (info.attributes & ATTRIBUTE_FOLDER) && !(info.attributes & ATTRIBUTE_LINK);
        if (!isRealFolder)
            return;
        const bool isRemoved = HostPathRemoveFolder(folder.c_str());        // fails if the folder isn't empty
        if (!isRemoved)
            return;
        folder.resize(folder.find_last_of(u'\\'));
    }
}

// OsPatchWriteFile calls this before it moves the new file into place, so the program file already
// has these rights when it appears.
void OsFileAllowEveryone(const char16_t* path) {
    ASSERT(path);
    HostPathShare(path);
}
