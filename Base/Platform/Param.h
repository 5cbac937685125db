#pragma once
#include "Base/rtl/Types.h"

// The program's own command-line options, parsed once at start and then read by number.

enum ParamFlag : u32 {
    ParamBmp = 1, ParamDiag = 3, ParamDsound = 4, ParamImage = 5, ParamDx8 = 6, ParamNoFqdn = 8, ParamFqdn = 9,
    ParamLodFull = 11, ParamMute = 14, ParamNoShaders = 17, ParamNoSound = 18, ParamNoUi = 19, ParamOldFov = 20,
    ParamPerf = 21, ParamOldAuth = 22, ParamMce = 24, ParamRepair = 25, ParamResetMap = 26, ParamSndAsio = 27,
    ParamSndFastBuf = 28, ParamSndWinMm = 29, ParamUninstall = 32, ParamUpdate = 33, ParamNewAuth = 34,
    ParamWindowed = 35, ParamExit = 36, ParamFlagCount = 37,
};
enum ParamString : u32 {
    ParamAuthSrv = 38, ParamCharacter = 39, ParamEmail = 40, ParamMap = 41, ParamPassword = 43, ParamPortalDll = 46,
    ParamPortal = 47, ParamStringFirst = 37, ParamStringEnd = 49,
};
enum ParamInt : u32 { ParamPort = 49, ParamFps = 51, ParamIntFirst = 49, ParamIntEnd = 53 };

void ParamInit();                               // parses the command line of the process, once
void ParamParse(const char16_t* text);          // parses another command line
bool ParamGetFlag(u32 index);
void ParamSetFlag(u32 index, bool on);
const char16_t* ParamGetString(u32 index);      // empty if not given
u32  ParamGetInt(u32 index);                    // 0 if not given
// Wipes the password from memory, including the copy in the process's command line. Call this once no other process has
// to be started with the password.
void ParamWipePassword();
