/*
 * Lets one instance for each product run by means of a named lock, which the check keeps in
 * s_instanceLock on success and closes again when another instance holds it.
 */
#include "Base/Platform/OsInstance.h"
#include "Base/Platform/ExeTime.h"
#include "Base/rtl/Log.h"
#include "Host/HostProcess.h"
#include "Host/HostShell.h"

#include <utility>

// The names of all the program's window classes begin with this.
static constexpr char WINDOW_CLASS[] = "Quillmark";

static HostNamedLock* s_instanceLock = nullptr;

OsInstance OsSingleInstanceCheck(const char16_t* product) {
    ASSERT(product);
    const std::string name = "QM-Mutex-Window-" + StrToUtf8(product);
    HostLockState state;
    HostNamedLock* lock = HostNamedLockOpen(name.c_str(), state);
    if (!lock) {
        LogPrintf(LOG_ERROR,
                  "Cannot tell whether another copy is running: neither XDG_RUNTIME_DIR nor ~/.cache is usable");
        return OsInstance::OtherWithoutWindow;
    }
    constexpr u32 timeoutMs = 60'000, stepMs = 250;
    const u32 startMs = ExeTimeGetMs();
    // Looks for the window again in each pass, because an instance that is still starting may show
    // it later. 60,000 ms in steps of 250 ms make about 240 passes at most.
    while (state == HostLockState::Busy && ExeTimeGetMs() - startMs < timeoutMs) {
        if (HostWindowActivateOther(WINDOW_CLASS, product)) {
            HostNamedLockClose(lock);
            return OsInstance::Other;
        }
        state = HostNamedLockWait(lock, stepMs);        // the other instance may be about to exit
    }
    // The last wait may have obtained the lock just as the time ran out.
    if (state != HostLockState::Busy) {
        s_instanceLock = lock;
        return OsInstance::Only;
    }
    HostNamedLockClose(lock);
    return OsInstance::OtherWithoutWindow;
}

void OsSingleInstanceRelease() {
    HostNamedLockClose(std::exchange(s_instanceLock, nullptr));
}
