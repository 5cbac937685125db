#include "Ui/UiDevice.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Game/Const/ConstTxtEmb.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostWindow.h"
#include "Ui/Alert.h"

#include <algorithm>
#include <map>
#include <set>
#include <span>

namespace {

struct Mode {
    u32 width, height, depth;
    auto operator<=>(const Mode&) const = default;
};
using ModeTable = std::map<Mode, std::set<u32>>;  // and the refresh rates of each

constexpr u32 BOTH_PROFILES[] = {GR_PROFILE_FULL_SCREEN, GR_PROFILE_WINDOWED};
constexpr u32 USUAL_DEPTH = 24;
constexpr Mode SAFE_MODE = {800, 600, USUAL_DEPTH};

// Used instead of the player's screen size if this screen doesn't have it. It isn't stored as the player's choice.
Mode s_replacementMode;

ModeTable ListModes(HGrDevice device) {
    ModeTable modes;
    Mode mode;
    u32 refreshRate;
    for (u32 i = 0; GrDevEnumModes(device, i, &mode.width, &mode.height, &mode.depth, &refreshRate); ++i)
        modes[mode].insert(refreshRate);
    return modes;
}

void SetFullScreen(HGrDevice device, const Mode& mode, u32 refreshRate) {
    GrDevSetProfileSetting(device, GR_PROFILE_FULL_SCREEN, GR_SETTING_WIDTH, mode.width);
    GrDevSetProfileSetting(device, GR_PROFILE_FULL_SCREEN, GR_SETTING_HEIGHT, mode.height);
    GrDevSetProfileSetting(device, GR_PROFILE_FULL_SCREEN, GR_SETTING_REFRESH_RATE, refreshRate);
    GrDevSetProfileSetting(device, GR_PROFILE_FULL_SCREEN, GR_SETTING_COLOR_DEPTH, mode.depth);
}

// Selects the full-screen mode that the player has stored. It may come from another screen, so it is replaced if this
// screen doesn't have it.
void ApplyFullScreenMode(HGrDevice device, bool safeMode) {
    constexpr u32 defaultRefreshRate = 0;
    s_replacementMode = {};
    if (safeMode)
        return SetFullScreen(device, SAFE_MODE, defaultRefreshRate);

    const ModeTable modes = ListModes(device);
    const Mode storedMode = {u32(PrGetInt(PrIntScreenSizeX)), u32(PrGetInt(PrIntScreenSizeY)), USUAL_DEPTH};
    const auto foundMode = modes.find(storedMode);
    if (foundMode == modes.end()) {
        const AdapterSize defaultSize = HostD3dDefaultSize(nullptr);
        s_replacementMode = {defaultSize.width, defaultSize.height, USUAL_DEPTH};
        return SetFullScreen(device, s_replacementMode, defaultRefreshRate);
    }
    const u32 storedRefreshRate = u32(PrGetInt(PrIntRefresh));
    const bool hasRefreshRate = foundMode->second.contains(storedRefreshRate);
    SetFullScreen(device, storedMode, hasRefreshRate ? storedRefreshRate : defaultRefreshRate);
}

// Copies the player's settings to the device's profiles for full screen and windows.
void ApplySettings(HGrDevice device, bool safeMode) {
    ApplyFullScreenMode(device, safeMode);

    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_X, u32(PrGetInt(PrIntWindowPosX)));
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_Y, u32(PrGetInt(PrIntWindowPosY)));
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, u32(PrGetInt(PrIntWindowSizeX)));
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, u32(PrGetInt(PrIntWindowSizeY)));
    for (u32 profile : BOTH_PROFILES) {
        GrDevSetProfileSetting(device, profile, GR_SETTING_GAMMA, u32(PrGetInt(PrIntFullscreenGamma)));
        GrDevSetProfileSetting(device, profile, GR_SETTING_VERTICAL_SYNC, PrGetFlag(PrFlagVerticalSync));
        GrDevSetProfileSetting(device, profile, GR_SETTING_ANTIALIAS, u32(PrGetEnum(PrEnumMultiSample)));
        GrDevSetProfileSetting(device, profile, GR_SETTING_SHADER_LEVEL, u32(PrGetEnum(PrEnumShaderQuality)));
        GrDevSetProfileSetting(device, profile, GR_SETTING_ANISOTROPIC, u32(PrGetInt(PrIntTexFilterMode)));
    }
}

// Returns true if the device works with a profile.
bool TryProfile(HGrDevice device, u32 profile) {
    GrDevSetProfile(device, profile);
    return GrDevValidate(device);
}

// Tries the player's choice first, then a window, and finally smaller and smaller full-screen modes.
bool OpenWindow(HGrDevice device) {
    const bool wantsWindow = PrGetFlag(PrFlagWindowed) || ParamGetFlag(ParamWindowed);
    const bool startsFullScreen = ParamGetFlag(ParamMce) || !wantsWindow;         // -mce overrules the player's choice
    if (startsFullScreen && TryProfile(device, GR_PROFILE_FULL_SCREEN))
        return true;
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_BORDERLESS, PrGetFlag(PrFlagWindowedFullscreen));
    if (TryProfile(device, GR_PROFILE_WINDOWED))
        return true;

    // As a last resort, also turn antialiasing off.
    for (u32 profile : BOTH_PROFILES)
        GrDevSetProfileSetting(device, profile, GR_SETTING_ANTIALIAS, 0);
    constexpr Mode fallbacks[] = {{1024, 768, 32}, {1024, 768, 16}, {800, 600, 32}, {800, 600, 16}, {640, 480, 16}};
    for (const Mode& mode : fallbacks) {
        SetFullScreen(device, mode, 0);
        if (TryProfile(device, GR_PROFILE_FULL_SCREEN))
            return true;
    }
    return false;
}

struct CardRange {
    u32 vendor, firstCard, lastCard;
};
constexpr CardRange CARDS_WITH_PROBLEMS[] = {
    {0x10DE, 0x20, 0x20}, {0x10DE, 0x28, 0x2D}, {0x10DE, 0x2E, 0x2F}, {0x10DE, 0xA0, 0xA0}, {0x5333, 0x8A26, 0x8A26},
    {0x5333, 0x8D04, 0x8D04},
};
constexpr CardRange SLOW_CARDS[] = {
    {0x1002, 0x4337, 0x4337}, {0x1002, 0x4C59, 0x4C5A}, {0x1002, 0x4C57, 0x4C57}, {0x1002, 0x5159, 0x515A},
    {0x1002, 0x5144, 0x5144}, {0x1002, 0x5157, 0x5157}, {0x8086, 0x7800, 0x7800}, {0x8086, 0x7120, 0x712A},
    {0x8086, 0x1132, 0x1132}, {0x8086, 0x2562, 0x2562}, {0x8086, 0x3582, 0x3582}, {0x8086, 0x2572, 0x2572},
    {0x10DE, 0x100, 0x10F}, {0x10DE, 0x110, 0x11F}, {0x10DE, 0x150, 0x15F},
};

bool Contains(std::span<const CardRange> table, u32 vendor, u32 card) {
    return std::any_of(table.begin(), table.end(), [&](const CardRange& row) {
        return row.vendor == vendor && row.firstCard <= card && card <= row.lastCard;
    });
}

// Cards with known problems always need a warning. Slow and unknown cards only need it once.
bool NeedsWarning(u32 vendor, u32 card) {
    if (Contains(CARDS_WITH_PROBLEMS, vendor, card))
        return true;
    if (s32(card) == PrGetInt(PrIntLastDevice))
        return false;                             // the player was warned before
    PrSetInt(PrIntLastDevice, s32(card));
    constexpr u32 knownVendors[] = {0x1002, 0x10DE, 0x8086};
    return !std::ranges::count(knownVendors, vendor) || Contains(SLOW_CARDS, vendor, card);
}

}  // namespace

AdapterSize UiGetScreenMode() {
    const AdapterSize size = {GrDevGetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_WIDTH),
                              GrDevGetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_HEIGHT)};
    const bool isDefault = size == HostD3dDefaultSize(GrDevGetWindow(nullptr));     // of the window's monitor
    return isDefault ? HostD3dDefaultSize(nullptr) : size;
}

bool UiIsReplacedSize(const AdapterSize& size) {
    return s_replacementMode == Mode{size.width, size.height, USUAL_DEPTH};
}

HGrDevice UiCreateDevice(bool safeMode) {
    HGrDevice device = GrDevCreate(ParamGetFlag(ParamDx8) ? GR_DRIVER_DX8 : GR_DRIVER_CHOSEN, 0, nullptr);
    if (!device)
        return nullptr;
    ApplySettings(device, safeMode);
    GrDevSetTitle(device, "Tolvane");
    if (OpenWindow(device))
        return device;
    HandleClose(device);
    return nullptr;
}

// Changes the player's window to a borderless one that fills the screen, or back.
void UiSetBorderless(bool isBorderless) {
    const auto setWindowed = [](u32 setting, s32 value) {
        GrDevSetProfileSetting(nullptr, GR_PROFILE_WINDOWED, setting, u32(value));
    };
    // Read these now: whenever the window moves, its new position is stored.
    const s32 x = PrGetInt(PrIntWindowPosX), y = PrGetInt(PrIntWindowPosY);
    setWindowed(GR_SETTING_BORDERLESS, isBorderless);
    if (isBorderless)
        return;
    setWindowed(GR_SETTING_WIDTH, PrGetInt(PrIntWindowSizeX));
    setWindowed(GR_SETTING_HEIGHT, PrGetInt(PrIntWindowSizeY));
    // Restoring the border moves the window into the corner, so set the position afterwards.
    GrDevValidate(nullptr);
    setWindowed(GR_SETTING_X, x);
    setWindowed(GR_SETTING_Y, y);
}

bool UiCheckVideoCard(HGrDevice device) {
    if (!NeedsWarning(GrDevGetSetting(device, GR_SETTING_VENDOR_ID), GrDevGetSetting(device, GR_SETTING_DEVICE_ID)))
        return true;
    constexpr u32 unsupportedText = 57, continueText = 56, cardPage = 2;
    HostWindowShow(GrDevGetWindow(device), HostShow::Minimise);
    if (!AlertAsk(ConstTxtEmbGetText(unsupportedText), ConstTxtEmbGetText(continueText), cardPage))
        return false;
    HostWindowShow(GrDevGetWindow(device), HostShow::Restore);
    return GrDevValidate(device);
}
