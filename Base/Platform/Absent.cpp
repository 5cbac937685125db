#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Engine/Frame/Evt.h"
#include "Host/HostDialog.h"
#include "Host/HostFile.h"
#include "Host/HostInput.h"
#include "Host/HostSystem.h"

#include <cstdio>

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

ABSENT bool OsPatchReadFile(const char16_t* path, std::vector<u8>& out) {
    HostFile* file = HostFileOpen(path, HostFileRead | HostFileShareRead);
    HostFileInfo info = {};
    if (file && HostFileGetInfo(file, info)) {
        out.resize(info.size);
        out.resize(HostFileReadAt(file, 0, out.data(), u32(out.size())));
    }
    HostFileClose(file);
    return file != nullptr;
}
ABSENT void PathGetDir(char16_t* out, const char16_t* path, size_t n) {
    char16_t drive[OsPathPartMax], directory[OsPathPartMax];
    OsPathSplit(path, drive, directory, nullptr, nullptr);
    OsPathMake(out, u32(n), drive, directory, nullptr, nullptr);
}
ABSENT void PathGetProgramDir(char16_t* out, size_t n) {
    OsGetExePath(out, u32(n));
    PathGetDir(out, std::u16string(out).c_str(), n);
}
ABSENT void LogVPrintf(LogLevel, const char* format, FormatArgs arguments) {
    std::fprintf(stderr, "%s\n", StrVFormat(format, arguments).c_str());
}
ABSENT void LogVPrintfW(LogLevel, const char16_t* format, FormatArgs arguments) {
    std::fprintf(stderr, "%s\n", StrToUtf8(StrVFormatW(format, arguments).c_str()).c_str());
}
ABSENT bool HostKeyIsDown(u32) { return false; }
ABSENT bool HostUserName(char*, u32) { return false; }
ABSENT bool HostComputerName(char*, u32) { return false; }
ABSENT void HostRandomBytes(void*, u32) {}
ABSENT u32  HostMessageBox(const char16_t*, const char16_t*, bool, bool) { return 1; }
ABSENT void EdDeadlockReport(std::span<ExeThreadRecord* const>) {}
ABSENT void EvtRequestQuit() { ExeQuit(); }
ABSENT void ExeAddrLookupStop(u32) {}
ABSENT void ExeSocketStop() {}
