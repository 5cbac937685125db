/*
 * Returns the host's command line, whole or past its first word.
 */
#include "Base/Platform/OsCmd.h"
#include "Base/rtl/Str.h"
#include "Host/HostProcess.h"

const char16_t* OsCmdGetCommandLine() {
    return HostCommandLine();
}

const char16_t* OsCmdGetOptions() {
    const char16_t* text = HostCommandLine();
    char16_t program;
    // Called only to move `text` past the path.
    StrTokenW(&text, &program, 1, OsCmdSeparators);
    while (*text == u' ')
        ++text;
    return text;
}
