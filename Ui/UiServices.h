#pragma once
#include "Engine/Frame/Frame.h"
#include "Host/HostWindow.h"

// What the shell asks of modules that are still being built. Each line moves to its module's own header with the
// module.

// Sound
enum SndChannel : u32 { SND_BACKGROUND, SND_EFFECT, SND_UI, SND_MUSIC, SND_DIALOG };
void SndSetWindow(HostWindow* window);
void SndSetChannelVolume(u32 channel, f32 volume);
void SndSetQualityLevel(u32 level);
void SndSetHardwareAccel(bool on);
void SndSetEaxEnabled(bool on);
void SndSetGlobalFocus(bool on);
void SndPlay(const char16_t* file, u32 flags);
void SndUpdate();

// The world
void ModelInitImpostors();
void ModelShutdownImpostors();
void AgentViewSetShadowPref(u32 level);
void AgentViewSetCamera(f32 fieldOfView, f32 rotationSpeed);
void AgentViewHideAll(bool hide);
bool PostProcManagerInit();
void PostProcManagerShutdown();

// The servers
s32  MisCliGetRegion();                                         // of the district the player is in; -1: none
s32  MisCliGetDistrictLanguage();
enum : u32 { MIS_STATE_TRAVELLED = 0x8 };
u32  MisCliGetState();
void MisCliSendLanguage(u32 kind, u32 language);                // nothing without a game connection
void DnTick(f32 seconds);                                       // downloads in the background
void DnRequestTextFile(u32 fileId);

// Other windows
intptr_t UiGameProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // the screens of a run
// Asks whether the address may be opened, and opens it then.
void UiAskOpenUrl(HFrame root, const char* address, bool isWiki);
intptr_t UiOptionsProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Before there is a device, or when it failed: a window of its own, with a link to the page of that number.
void AlertShow(const char* message, u32 urlId);
bool AlertAsk(const char* message, const char* caption, u32 urlId);
