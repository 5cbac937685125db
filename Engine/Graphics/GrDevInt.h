#pragma once
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrDebugView.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrInternal.h"

#include <array>
#include <string>
#include <vector>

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
    u32     pendingChanges = DDI_CHANGE_ALL;      // DdiChange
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
