#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsCmd.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"
#include "Host/HostProcess.h"

// The extension of a new program file until it replaces the old one.
static constexpr char16_t TEMPORARY_EXTENSION[] = u".tmp";

static HostNamedLock* s_lock = nullptr;         // held from OsPatchInstall until the process ends

// Waits until no other process is installing the program. Returns null if the lock can't be opened.
static HostNamedLock* AcquireLock() {
    HostLockState state;
    HostNamedLock* lock = HostNamedLockOpen("QM-Mutex-OsPatch", state);
    if (lock)
        HostNamedLockWait(lock, HostForever);
    else
        LogPrintf(LOG_ERROR, "OsPatch: cannot open the lock between processes [%u]", HostErrorGet());
    return lock;
}

void OsPatchOnStart() {
    HostNamedLock* lock = AcquireLock();
    char16_t path[OsPathMax];
    OsGetExePath(path, OsPathMax);
    PathSetExt(path, path, TEMPORARY_EXTENSION, OsPathMax);
    HostPathDelete(path);
    HostNamedLockClose(lock);
}

// Starts a program whose file has already been installed. This process keeps the lock, for which the new one waits in
// OsPatchOnStart.
void OsPatchInstall(const char16_t* target, bool imageOption) {
    if (!s_lock)
        s_lock = AcquireLock();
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
    std::u16string commandLine = u"\"" + std::u16string(program) + u"\"";
    if (const char16_t* options = OsCmdGetOptions(); *options)
        commandLine += u" " + std::u16string(options);
    if (ParamGetFlag(ParamUninstall))
        commandLine += u" -uninstall-";         // the player has decided against uninstalling
    if (imageOption)
        commandLine += u" -image";              // the program then only downloads all content
    HostWaitable* process = HostProcessStart(commandLine.c_str(), nullptr);
    if (!process)
        LogPrintf(LOG_ERROR, "CreateProcess(%S) failed [%u]", program, HostErrorGet());
    HostWaitableClose(process);
    return process != nullptr;
}

bool OsPatchWriteFile(const char16_t* path, const void* data, u32 size) {
    ASSERT(path && (data || !size));
    char16_t temporaryPath[OsPathMax];
    PathSetExt(temporaryPath, path, TEMPORARY_EXTENSION, OsPathMax);
    HostFile* file = HostFileOpen(temporaryPath, HostFileWrite | HostFileCreate | HostFileReplace);
    const bool isWritten = file && HostFileWriteAt(file, 0, data, size) == size && HostFileFlush(file);
    const u32 writeError = HostErrorGet();
    HostFileClose(file);
    if (isWritten) {
        OsFileAllowEveryone(temporaryPath);
        if (HostPathMove(temporaryPath, path, true))
            return true;
    }
    LogPrintf(LOG_ERROR, "OsPatch: write failed [%u]", isWritten ? HostErrorGet() : writeError);
    if (file)
        HostPathDelete(temporaryPath);
    return false;
}
