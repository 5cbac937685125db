#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/HostDialog.h"
#include "Ui/UiServices.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

ABSENT void OsUrlFormat(u32, u32 n, char* out) { StrCopy(out, "", n); }
ABSENT bool OsShellOpen(const char*) { return false; }
