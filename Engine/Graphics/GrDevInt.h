#pragma once
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrDebugView.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrInternal.h"

#include <string>
#include <vector>

// Settings that have changed since the back end applied them. The back end has its own names for these flags:
// Dx9Changes in Engine/Dx9/Dx9Dev.h.
enum GrChange : u32 {
    GR_CHANGE_COLOR_DEPTH = 0x1,
    GR_CHANGE_SETTING_1 = 0x4,
    GR_CHANGE_LOCKABLE = 0x8,
    GR_CHANGE_FRAME_LIMIT = 0x10,
    GR_CHANGE_GAMMA = 0x20,
    GR_CHANGE_ANTIALIAS = 0x100,
    GR_CHANGE_POSITION = 0x400,
    GR_CHANGE_REFRESH = 0x800,
    GR_CHANGE_SHADER_LEVEL = 0x1000,
    GR_CHANGE_SIZE = 0x2000,
    GR_CHANGE_ANISOTROPIC = 0x4000,
    GR_CHANGE_TEXTURE_DETAIL = 0x8000,
    GR_CHANGE_TITLE = 0x10000,
    GR_CHANGE_TRILINEAR = 0x20000,
    GR_CHANGE_VIEWPORT = 0x40000,
    GR_CHANGE_BORDERLESS = 0x80000,               // only together with other changes
    GR_CHANGE_ALL = 0xFFFFFFFF & ~GR_CHANGE_BORDERLESS,
};

struct GrFogPair {
    GrColor color = 0;
    f32 fogStart = 0, fogEnd = 0;
    f32 hazeStart = 0, hazeEnd = 0;
};

class CGrDevice final : public CGrIdObject {
public:
    CGrDevice(u32 driver, HostWindow* parent);
    ~CGrDevice() override;

    struct Setting {
        u32  value = 0;
        bool isSet = false;
    };

    const u32   driver;
    HostWindow* const parent;
    std::string title;
    bool        hasTitle = false;

    Setting settings[GR_PROFILE_NONE][GR_SETTINGS];
    u32     profile = GR_PROFILE_NONE;
    u32     pendingChanges = GR_CHANGE_ALL;       // GrChange
    bool    isCreated = false;                    // the back end has the device
    bool    isInitialised = false;                // settings have been applied once
    bool    skipPresent = false;
    u32     resetCount = 0;

    std::vector<u8> queues[3];
    int     activeQueue = -1;                     // the queue that is being executed, or -1
    bool    hasFailed = false;                    // a packet has failed since the last GrDevEndScene

    HandlePtr<HGrTexture> target;                 // null: the back buffer
    GrFogPair  fog;
    std::vector<GrFogPair> savedFog;
    std::vector<std::array<f32, 4>> constants;    // by constant id
    u32 debugMode = 0;
    GrRef<CIGrDebugView> debugView;
};

// Null returns the current device, which must exist.
CGrDevice* GrDevGet(HGrDevice device);
