#include "Tests/Stage/Screen.h"

StageScreen g_stageScreen;

u32  GrDevGetProfile(HGrDevice) { return g_stageScreen.profile; }
void GrDevSetProfile(HGrDevice, u32 profile) { g_stageScreen.profile = profile; }
u32  GrDevGetProfileSetting(HGrDevice, u32 profile, u32 setting) { return g_stageScreen.settings[profile][setting]; }
void GrDevSetProfileSetting(HGrDevice, u32 profile, u32 setting, u32 value) {
    g_stageScreen.settings[profile][setting] = value;
}
u32  GrDevGetSetting(HGrDevice, u32 setting) { return g_stageScreen.settings[g_stageScreen.profile][setting]; }
bool GrDevValidate(HGrDevice) { return g_stageScreen.profile != GR_PROFILE_FULL_SCREEN || g_stageScreen.hasFullScreen; }
u32  GrDevGetDriverKind() { return GR_DRIVER_DX9; }
bool GrDevEnumModes(HGrDevice, u32 index, u32* width, u32* height, u32* colorBits, u32* refreshRate) {
    constexpr u32 modes[][4] = {{1280, 1024, 32, 60}, {640, 480, 32, 60}, {1024, 768, 32, 75}, {1024, 768, 32, 60}};
    if (index >= std::size(modes))
        return false;
    *width = modes[index][0], *height = modes[index][1], *colorBits = modes[index][2], *refreshRate = modes[index][3];
    return true;
}
