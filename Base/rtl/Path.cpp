#include "Base/rtl/Path.h"

#include "Base/Platform/OsPath.h"
#include "Base/rtl/Str.h"

namespace {

struct Parts {
    char16_t drive[OsPathPartMax], directory[OsPathPartMax], name[OsPathPartMax], extension[OsPathPartMax];

    explicit Parts(const char16_t* path) {
        ASSERT(path != nullptr);
        OsPathSplit(path, drive, directory, name, extension);
    }
};

void Make(char16_t* out, size_t n, const char16_t* drive, const char16_t* directory, const char16_t* name,
          const char16_t* extension) {
    ASSERT(out != nullptr && n > 0);
    // An empty part would be written as its separator.
    auto part = [](const char16_t* text) { return text && *text ? text : nullptr; };
    OsPathMake(out, u32(n), part(drive), part(directory), part(name), part(extension));
}

}

void PathGetProgramDir(char16_t* out, size_t n) {
    ASSERT(out != nullptr && n > 0);
    OsGetExePath(out, u32(n));
    PathGetDir(out, out, n);
}

void PathJoin(char16_t* out, const char16_t* dir, const char16_t* name, size_t n) {
    ASSERT(dir != nullptr && name != nullptr);
    char16_t copy[OsPathMax];
    if (out == dir || out == name) {
        StrCopyW(copy, out, std::size(copy));
        if (out == dir)
            dir = copy;
        if (out == name)
            name = copy;
    }
    Make(out, n, nullptr, dir, name, nullptr);
}

void PathGetDir(char16_t* out, const char16_t* path, size_t n) {
    Parts parts(path);
    Make(out, n, parts.drive, parts.directory, nullptr, nullptr);
}

void PathRemoveExt(char16_t* out, const char16_t* path, size_t n) {
    Parts parts(path);
    Make(out, n, parts.drive, parts.directory, parts.name, nullptr);
}

void PathSetExt(char16_t* out, const char16_t* path, const char16_t* ext, size_t n) {
    ASSERT(ext != nullptr && out != ext);
    Parts parts(path);
    Make(out, n, parts.drive, parts.directory, parts.name, ext);
}

void PathAddDefaultExt(char16_t* out, const char16_t* path, const char16_t* ext, size_t n) {
    ASSERT(ext != nullptr && out != ext);
    Parts parts(path);
    Make(out, n, parts.drive, parts.directory, parts.name, *parts.extension ? parts.extension : ext);
}

void PathGetName(char16_t* out, const char16_t* path, size_t n) {
    Parts parts(path);
    Make(out, n, nullptr, nullptr, parts.name, parts.extension);
}
