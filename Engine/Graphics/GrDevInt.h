#pragma once
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrDebugView.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrInternal.h"

#include <string>
#include <vector>

// Which settings changed since the back end last heard of them.
enum GrChange : u32 {
    GR_CHANGE_WINDOW_ONLY = 0x80000,              // never pending by itself
    GR_CHANGE_TITLE = 0x10000,
    GR_CHANGE_VIEWPORT = 0x40000,
    GR_CHANGE_ALL = 0xFFFFFFFF & ~GR_CHANGE_WINDOW_ONLY,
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
    u32     pending = GR_CHANGE_ALL;              // GrChange bits and those of the settings
    bool    created = false;                      // the back end knows the device
    bool    initialised = false;                  // settings were applied once
    bool    skipPresent = false;
    u32     resetCount = 0;

    std::vector<u8> queues[3];
    int     flushing = -1;                        // the queue that the back end is reading
    bool    failed = false;                       // a packet failed since GrDevEndScene last asked

    HandlePtr<HGrTexture> target;                 // null: the back buffer
    GrFogPair  fog;
    std::vector<GrFogPair> savedFog;
    std::vector<std::array<f32, 4>> constants;    // by constant id
    u32 debugMode = 0;
    GrRef<CIGrDebugView> debugView;
};

// Null: the current device. Without one the program ends.
CGrDevice* GrDevGet(HGrDevice device);
