#include "Ui/Controls/UiCtlPlace.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmCoreAction.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmView.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

ABSENT void GmApiApplyCameraPrefs() {}
ABSENT std::span<const GmListOrder> GmApiListOrder(u32) { return {}; }
ABSENT u32  GmApiMapCategory(u32) { return 0; }
ABSENT f32  GmApiReadingTime(const char16_t*) { return 4; }
ABSENT u32  GmApiUnlockTextId(u32, u32) { return 100'298; }
ABSENT bool GmApiCanFollowAgent(u32) { return false; }
ABSENT bool GmApiCanFollowPlayer(u32) { return false; }
ABSENT void GmCamSetRequest(u32, bool) {}
ABSENT bool GmCamGetRequest(u32) { return false; }
ABSENT CameraView GmCamGetView() { return {}; }
ABSENT Vec3 GmCamGetViewVector(bool) { return {0, 1, 0}; }
ABSENT void GmCamZoom(f32) {}
ABSENT GmCoreAction GmCoreActionDefault(u32) { return GM_ACTION_NONE; }
ABSENT void GmCoreActionPerform(GmCoreAction, u32, bool) {}
ABSENT void GmCoreActionCall(u32) {}
ABSENT intptr_t GmCoreActionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT bool GmStartMenuCanActivate(u32) { return true; }
ABSENT HFrame GmViewGetFrame() { return 0; }
ABSENT FrameSize GmViewGetLayoutSize() { return FrameGetScreenSize(); }
ABSENT HFrame GmViewGetWindow(u32) { return 0; }
