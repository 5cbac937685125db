#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Model/MdlApi.h"
#include "Host/HostDialog.h"
#include "Ui/UiServices.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

ABSENT void SndSetWindow(HostWindow*) {}
ABSENT void SndSetChannelVolume(u32, f32) {}
ABSENT void SndSetQualityLevel(u32) {}
ABSENT void SndSetHardwareAccel(bool) {}
ABSENT void SndSetEaxEnabled(bool) {}
ABSENT void SndSetGlobalFocus(bool) {}
ABSENT void SndPlay(const char16_t*, u32) {}
ABSENT void SndUpdate() {}

ABSENT void ModelInitImpostors() {}
ABSENT void ModelShutdownImpostors() {}
ABSENT void ModelSetImpostorDistance(HModel, f32) {}
ABSENT void AgentViewSetShadowPref(u32) {}
ABSENT void AgentViewSetCamera(f32, f32) {}
ABSENT void AgentViewHideAll(bool) {}
ABSENT bool PostProcManagerInit() { return false; }
ABSENT void PostProcManagerShutdown() {}

ABSENT s32  MisCliGetRegion() { return -1; }
ABSENT s32  MisCliGetDistrictLanguage() { return 0; }
ABSENT u32  MisCliGetState() { return 0; }
ABSENT void MisCliSendLanguage(u32, u32) {}
ABSENT void DnTick(f32) {}
ABSENT void DnRequestTextFile(u32) {}

ABSENT intptr_t UiOptionsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT void UiAskOpenUrl(HFrame, const char*, bool) {}

ABSENT void OsUrlFormat(u32, u32 n, char* out) { StrCopy(out, "", n); }
ABSENT bool OsShellOpen(const char*) { return false; }
