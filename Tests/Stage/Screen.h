#pragma once
#include "Engine/Graphics/GrDev.h"

// The settings of the stage's graphics device. It can show 1024 x 768 and 1280 x 1024 in full screen.
struct StageScreen {
    u32  profile = GR_PROFILE_WINDOWED;
    u32  settings[GR_PROFILE_NONE][GR_SETTINGS] = {};
    bool hasFullScreen = true;                      // otherwise such a mode doesn't work
};
extern StageScreen g_stageScreen;
