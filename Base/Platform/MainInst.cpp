#include "Base/Patcher/DnDialog.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/MainCli.h"
#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/Param.h"
#include "Host/HostFile.h"

static bool s_isInstalledCopy = false;

bool MainInstIsInstalledCopy() {
    return s_isInstalledCopy;
}

// If this isn't the installed copy, asks the user whether to run, replace or uninstall the installed one, and does so.
// Returns true if this program should continue.
bool MainInstCheckLocation(bool imageOption) {
    char16_t installed[OsPathMax], running[OsPathMax];
    if (!InGetInstallPath(installed, OsPathMax))
        return true;

    const bool uninstall = ParamGetFlag(ParamUninstall);
    OsGetExePath(running, OsPathMax);
    const bool isAtInstallPath = HostPathIsSame(running, installed);
    // An archive next to the program also means that it is installed.
    const bool isInstalled = isAtInstallPath || OsPathIsFile(DnFindArchive().c_str());
    if (!uninstall && isInstalled) {
        if (!isAtInstallPath && !OsPathIsFile(installed))
            InSetInstallPath(running);                  // the folder was moved
        s_isInstalledCopy = true;
        return true;
    }
    switch (DnChoiceDialog(installed, uninstall)) {
    case DnChoice::Run:
        if (!OsPathIsFile(installed))
            return true;                                // the installed program is gone, so this one continues
        OsPatchInstall(installed, imageOption);         // starts the installed program
        return false;
    case DnChoice::Reinstall:
        s_isInstalledCopy = false;                      // the patcher installs this program
        return true;
    case DnChoice::Uninstall:
        if (DnCheckSingleInstance())                    // the archive of a running game can't be deleted
            InUninstall();
        return false;
    case DnChoice::Closed:
        return false;
    }
    FATAL("The install-location dialog returned an unknown choice");
}
