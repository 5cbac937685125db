#include "Base/Platform/OsInstance.h"
#include "Base/rtl/Log.h"
#include "Host/HostProcess.h"
#include "Host/HostShell.h"

// The start of every window class of the program.
static constexpr char WINDOW_CLASS[] = "Quillmark";

[[gnu::used]] static HostNamedLock* s_ownLock = nullptr;      // held until the process ends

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
    constexpr u32 patienceMs = 60'000, stepMs = 250;
    for (u32 waited = 0; state == HostLockState::Busy && waited < patienceMs; waited += stepMs) {
        if (HostWindowActivateOther(WINDOW_CLASS, product)) {
            HostNamedLockClose(lock);
            return OsInstance::Other;
        }
        state = HostNamedLockWait(lock, stepMs);        // the other one may be on its way out
    }
    if (state != HostLockState::Busy) {
        s_ownLock = lock;
        return OsInstance::Only;
    }
    HostNamedLockClose(lock);
    return OsInstance::OtherWithoutWindow;
}
