#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsCmd.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"
#include "Host/HostProcess.h"

// Where a new file is written before it takes the old one's place.
static constexpr char16_t UNFINISHED[] = u".tmp";

static HostNamedLock* s_lock = nullptr;         // held from an installation until the process ends

static HostNamedLock* TakeLock() {
    HostLockState state;
    HostNamedLock* lock = HostNamedLockOpen("QM-Mutex-OsPatch", state);
    if (lock)
        HostNamedLockWait(lock, HostForever);
    else
        LogPrintf(LOG_ERROR, "OsPatch: no lock between processes [%u]", HostErrorGet());
    return lock;
}

void OsPatchOnStart() {
    HostNamedLock* lock = TakeLock();
    char16_t path[OsPathMax];
    OsGetExePath(path, OsPathMax);
    PathSetExt(path, path, UNFINISHED, OsPathMax);
    HostPathDelete(path);
    HostNamedLockClose(lock);
}

void OsPatchInstall(const char16_t* target, bool imageOption) {
    if (!s_lock)
        s_lock = TakeLock();
    char16_t program[OsPathMax];
    if (target && OsPathIsFile(target))
        StrCopyW(program, target, OsPathMax);
    else
        OsGetExePath(program, OsPathMax);
    if (!OsPatchLaunch(program, imageOption))
        FATAL(StrFormat("Unable to execute patch file '%S'", program).c_str());
}

bool OsPatchLaunch(const char16_t* program, bool imageOption) {
    ASSERT(program);
    std::u16string line = u"\"" + std::u16string(program) + u"\"";
    if (const char16_t* options = OsCmdGetOptions(); *options)
        line += u" " + std::u16string(options);
    if (ParamGetFlag(ParamUninstall))
        line += u" -uninstall-";                // the player has chosen to have the program after all
    if (imageOption)
        line += u" -image";
    HostWaitable* process = HostProcessStart(line.c_str(), nullptr);
    if (!process)
        LogPrintf(LOG_ERROR, "CreateProcess(%S) failed [%u]", program, HostErrorGet());
    HostWaitableClose(process);
    return process != nullptr;
}

bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size) {
    ASSERT(path && (data || !size));
    char16_t beside[OsPathMax];
    PathSetExt(beside, path, UNFINISHED, OsPathMax);
    HostFile* file = HostFileOpen(beside, HostFileWrite | HostFileCreate | HostFileReplace);
    const bool written = file && HostFileWriteAt(file, 0, data, size) == size && HostFileFlush(file);
    const u32 error = HostErrorGet();
    HostFileClose(file);
    if (written) {
        OsFileAllowEveryone(beside);
        if (HostPathMove(beside, path, true))
            return true;
    }
    LogPrintf(LOG_ERROR, "OsPatch: write failed [%u]", written ? HostErrorGet() : error);
    if (file)
        HostPathDelete(beside);
    return false;
}
