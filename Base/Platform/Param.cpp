/*
 * Turns a command line into option values that the rest of the program reads by number. ParamParse
 * hands the table of definitions to a command parser, then copies each result into one of three
 * static arrays, chosen by the range its id falls in. The getters only index these arrays, so
 * ParamInit or ParamParse has to run first; before that every value is off, empty or 0.
 */
#include "Base/Platform/Param.h"
#include "Base/Platform/Cmd.h"
#include "Base/Platform/EdError.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Host/HostProcess.h"

#include <cstring>

// Counted in char16_t units, including the terminating null.
static constexpr u32 STRING_CAPACITY = 260;

static const CmdDefinition s_definitions[] = {
    {CmdString, u"authsrv", ParamAuthSrv},
    {CmdSwitch, u"bmp", ParamBmp},
    {CmdString, u"character", ParamCharacter},
    {CmdSwitch, u"diag", ParamDiag},
    {CmdSwitch, u"dsound", ParamDsound},
    {CmdSwitch, u"dx8", ParamDx8},
    {CmdString, u"email", ParamEmail},
    {CmdSwitch, u"exit", ParamExit},
    {CmdUnsigned, u"fps", ParamFps},
    {CmdSwitch, u"fqdn", ParamFqdn},
    {CmdSwitch, u"lodfull", ParamLodFull},
    {CmdSwitch, u"image", ParamImage},
    {CmdString, u"map", ParamMap},
    {CmdSwitch, u"mce", ParamMce},
    {CmdSwitch, u"mute", ParamMute},
    {CmdSwitch, u"newauth", ParamNewAuth},
    {CmdSwitch, u"oldauth", ParamOldAuth},
    {CmdSwitch, u"oldfov", ParamOldFov},
    {CmdString, u"password", ParamPassword},
    {CmdSwitch, u"perf", ParamPerf},
    {CmdUnsigned, u"port", ParamPort},
    {CmdString, u"portal", ParamPortal},
    {CmdString, u"portaldll", ParamPortalDll},
    {CmdSwitch, u"repair", ParamRepair},
    {CmdSwitch, u"resetmap", ParamResetMap},
    {CmdSwitch, u"nofqdn", ParamNoFqdn},
    {CmdSwitch, u"noshaders", ParamNoShaders},
    {CmdSwitch, u"nosound", ParamNoSound},
    {CmdSwitch, u"noui", ParamNoUi},
    {CmdSwitch, u"sndasio", ParamSndAsio},
    {CmdSwitch, u"sndfastbuf", ParamSndFastBuf},
    {CmdSwitch, u"sndwinmm", ParamSndWinMm},
    {CmdSwitch, u"uninstall", ParamUninstall},
    {CmdSwitch, u"update", ParamUpdate},
    {CmdSwitch, u"windowed", ParamWindowed},
};

// The values of the parameters. Those that no command-line option sets are always off, empty or 0.
static bool s_flags[ParamFlagCount];
// Ids share one number space, so each array subtracts the first id of its range: ParamPassword (43
// - 37) is row 6.
static char16_t s_strings[ParamStringEnd - ParamStringFirst][STRING_CAPACITY];
static u32 s_ints[ParamIntEnd - ParamIntFirst];

// Later calls return at once, so they can't undo ParamSetFlag or bring back a wiped password.
void ParamInit() {
    static constinit bool s_isParsed = false;
    if (s_isParsed)
        return;
    s_isParsed = true;
    // Registered before parsing, so the wipe is already in place when the password is first
    // stored.
    EdErrorAddWipe(ParamWipePassword);
    ParamParse(nullptr);
}

void ParamParse(const char16_t* text) {
    const HandlePtr<HCmdParser> parser(CmdParserCreate(s_definitions, u32(std::size(s_definitions))));
    // After an error, the remaining options are ignored. A surplus argument isn't logged, because it may be part of a
    // password.
    CmdProcs procs;
    procs.error = [](const char16_t* message, CmdError error, const char16_t*, const char16_t*, void*) {
        LogPrintfW(LOG_ERROR, u"Command line: %s",
                   error == CmdError::TooManyArguments ? u"Too many arguments" : message);
    };
    CmdParse(parser.get(), procs, text);
    // Every option in the table is overwritten, even one missing from this text, so a second parse
    // replaces the earlier values instead of adding to them.
    for (const CmdDefinition& definition : s_definitions) {
        const u32 id = definition.id;
        // The ranges are contiguous and tested in ascending order: 0 to 36 are flags, 37 to 48
        // strings, and the rest numbers. ParamFps (51) ends up in s_ints[2].
        if (id < ParamFlagCount)
            s_flags[id] = CmdGetSwitch(parser.get(), id);
        else if (id < ParamStringEnd)
            StrCopyW(s_strings[id - ParamStringFirst], CmdGetString(parser.get(), id), STRING_CAPACITY);
        else
            s_ints[id - ParamIntFirst] = CmdGetUnsigned(parser.get(), id);
    }
}

bool ParamGetFlag(u32 index) {
    ASSERT(index < ParamFlagCount);
    return s_flags[index];
}

// The change lasts until the next ParamParse, if the flag is in the table.
void ParamSetFlag(u32 index, bool on) {
    ASSERT(index < ParamFlagCount);
    s_flags[index] = on;
}

// The pointer refers to the static buffer, so a later parse or wipe changes the text behind it.
const char16_t* ParamGetString(u32 index) {
    ASSERT(index >= ParamStringFirst && index < ParamStringEnd);
    return s_strings[index - ParamStringFirst];
}

u32 ParamGetInt(u32 index) {
    ASSERT(index >= ParamIntFirst && index < ParamIntEnd);
    return s_ints[index - ParamIntFirst];
}

void ParamWipePassword() {
    // Covers the whole row, not just the current text.
    EdErrorWipe(s_strings[ParamPassword - ParamStringFirst], sizeof s_strings[0]);
    HostCommandLineWipe();
}
