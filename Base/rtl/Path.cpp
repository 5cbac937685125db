/*
 * Takes paths apart and builds new ones through the OsPath functions. Functions that extract or
 * change a part split the path into a PathParts, then give MakePath the parts to keep and null for
 * the others. The split copies the text before the buffer is written, so the buffer may be the
 * path itself. PathJoin splits nothing and has to make its own copy.
 */
#include "Base/rtl/Path.h"

#include "Base/Platform/OsPath.h"
#include "Base/rtl/Str.h"

namespace {

struct PathParts {
    char16_t drive[OsPathPartMax], directory[OsPathPartMax], name[OsPathPartMax], extension[OsPathPartMax];

    explicit PathParts(const char16_t* path) {
        ASSERT(path != nullptr);
        OsPathSplit(path, drive, directory, name, extension);
    }
};

void MakePath(char16_t* buffer, size_t capacity, const char16_t* drive, const char16_t* directory, const char16_t* name,
              const char16_t* extension) {
    ASSERT(buffer != nullptr && capacity > 0);
    // OsPathMake would add a separator for an empty part.
    auto nullIfEmpty = [](const char16_t* text) { return text && *text ? text : nullptr; };
    OsPathMake(buffer, u32(capacity), nullIfEmpty(drive), nullIfEmpty(directory), nullIfEmpty(name),
               nullIfEmpty(extension));
}

}

void PathGetProgramDir(char16_t* buffer, size_t capacity) {
    ASSERT(buffer != nullptr && capacity > 0);
    OsGetExePath(buffer, u32(capacity));
    PathGetDir(buffer, buffer, capacity);
}

void PathJoin(char16_t* buffer, const char16_t* dir, const char16_t* name, size_t capacity) {
    ASSERT(dir != nullptr && name != nullptr);
    char16_t copy[OsPathMax];
    // The inputs are read while the buffer is being written, so one that shares its address is
    // copied first. If both do, one copy serves for both.
    if (buffer == dir || buffer == name) {
        StrCopyW(copy, buffer, std::size(copy));
        if (buffer == dir)
            dir = copy;
        if (buffer == name)
            name = copy;
    }
    MakePath(buffer, capacity, nullptr, dir, name, nullptr);
}

void PathGetDir(char16_t* buffer, const char16_t* path, size_t capacity) {
    PathParts parts(path);
    MakePath(buffer, capacity, parts.drive, parts.directory, nullptr, nullptr);
}

void PathRemoveExt(char16_t* buffer, const char16_t* path, size_t capacity) {
    PathParts parts(path);
    MakePath(buffer, capacity, parts.drive, parts.directory, parts.name, nullptr);
}

void PathSetExt(char16_t* buffer, const char16_t* path, const char16_t* ext, size_t capacity) {
    // Unlike the path, the extension isn't copied, so it must not be the buffer. An empty one
    // removes the extension, as PathRemoveExt does.
    ASSERT(ext != nullptr && buffer != ext);
    PathParts parts(path);
    MakePath(buffer, capacity, parts.drive, parts.directory, parts.name, ext);
}

void PathAddDefaultExt(char16_t* buffer, const char16_t* path, const char16_t* ext, size_t capacity) {
    ASSERT(ext != nullptr && buffer != ext);
    PathParts parts(path);
    // With "dat" as the default, "a.txt" keeps its extension, and only a name like "a" receives
    // the new one.
    MakePath(buffer, capacity, parts.drive, parts.directory, parts.name, *parts.extension ? parts.extension : ext);
}

void PathGetName(char16_t* buffer, const char16_t* path, size_t capacity) {
    PathParts parts(path);
    MakePath(buffer, capacity, nullptr, nullptr, parts.name, parts.extension);
}
