/*
 * Shows the graphics options and applies each change at once. Two tables connect the controls with
 * functions that set and read an option, so one loop can handle all drop lists and another all
 * check boxes. A notification leads through ApplyChange to a setter, which passes the value on and
 * stores it as a preference; then all controls are refreshed from the stored values and the parent
 * is told. The functions at the end use the same setters and preferences to apply a preset or to
 * find the closest one, without needing the page.
 */
#include "Ui/Options/DlgGraphics.h"
#include "Base/Platform/Pr.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Map/Map.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

#include <algorithm>

namespace {

// Writes to both profiles, so that an option stays the same when the player switches between full
// screen and a window.
void SetDeviceSetting(u32 setting, u32 value) {
    for (u32 profile : {GR_PROFILE_FULL_SCREEN, GR_PROFILE_WINDOWED})
        GrDevSetProfileSetting(nullptr, profile, setting, value);
}

// Each of these functions applies a setting and stores it.
void SetTerrain(s32 value) {
    MapSetDetailSetting(MAP_DETAIL_TERRAIN, u32(value));
    // Takes no value itself, so the new detail setting must be in place before this call.
    MapApplyTerrainPrefs();
    PrSetEnum(PrEnumTerrainQuality, value);
}
void SetReflections(s32 value) {
    MapSetDetailSetting(MAP_DETAIL_REFLECTIONS, u32(value));
    PrSetEnum(PrEnumReflections, value);
}
void SetTextures(s32 value) {
    SetDeviceSetting(GR_SETTING_TEXTURE_DETAIL, u32(value));
    PrSetInt(PrIntTextureLod, value);
}
void SetShadows(s32 value) {
    AgentViewSetShadowPref(u32(value));
    PrSetEnum(PrEnumShadowQuality, value);
}
void SetShaders(s32 value) {
    SetDeviceSetting(GR_SETTING_SHADER_LEVEL, u32(value));
    PrSetEnum(PrEnumShaderQuality, value);
}
void SetFiltering(bool isEnabled) {
    SetDeviceSetting(GR_SETTING_ANISOTROPIC, isEnabled);
    PrSetInt(PrIntTexFilterMode, isEnabled);
}
void SetPostProcess(bool isEnabled) {
    // The manager is started or shut down only if the stored flag changes, so applying the same
    // value twice doesn't start it twice. The flag must be stored after this comparison, which
    // needs the old value.
    if (isEnabled != (PrGetFlag(PrFlagPostProcess) != 0)) {
        if (isEnabled)
            PostProcManagerInit();
        else
            PostProcManagerShutdown();
    }
    PrSetFlag(PrFlagPostProcess, isEnabled);
}
void SetVerticalSync(bool isEnabled) {
    SetDeviceSetting(GR_SETTING_VERTICAL_SYNC, isEnabled);
    PrSetFlag(PrFlagVerticalSync, isEnabled);
}
// Only the preference is stored here. Nothing is passed to the device or the map.
void SetPlayerResolution(bool isEnabled) { PrSetFlag(PrFlagPlayerResolution, isEnabled); }
void SetNoLod(bool isEnabled) {
    MapSetDetailSetting(MAP_DETAIL_NO_LOD, isEnabled);
    PrSetFlag(PrFlagNoLod, isEnabled);
}

struct ListItem { u32 text; s32 value; };
// The value is what gets applied and stored, not the position in the list. In TEXTURES the values
// run down from 2 to 0, because a lower level of detail number means finer textures: the lowest
// preset uses 1 and the others 0.
constexpr ListItem TERRAIN[] = {{1389, 1}, {1390, 2}, {1391, 3}},
                   REFLECTIONS[] = {{1384, 0}, {1385, 1}, {1386, 2}, {1387, 3}},
                   TEXTURES[] = {{1407, 2}, {1408, 1}, {1409, 0}},
                   SHADOWS[] = {{1401, 0}, {1402, 1}, {1403, 2}, {1404, 3}, {100274, 4}},
                   SHADERS[] = {{44169, 1}, {44170, 2}, {44171, 3}};
// Describes a drop list and its label. The getters are lambdas without captures, so they convert
// to plain function pointers.
struct DropList {
    u32 id;
    const char16_t *labelName, *name;
    u32 label;
    std::span<const ListItem> items;
    void (*set)(s32 value);
    s32 (*get)();
};
// The ids are even to leave room for the labels: list 2 has label 1, list 4 has label 3. The
// terrain quality is limited to the values that its list has, so a stored 0 is shown as 1.
const DropList DROP_LISTS[] = {
    {2, u"TxtTerrainQlty", u"CboTerrainQlty", 1388, TERRAIN, SetTerrain,
     [] { return std::clamp(PrGetEnum(PrEnumTerrainQuality), 1, 3); }},
    {4, u"TxtReflectQlty", u"CboReflectQlty", 1383, REFLECTIONS, SetReflections,
     [] { return PrGetEnum(PrEnumReflections); }},
    {6, u"TxtTextureQlty", u"CboTextureQlty", 1406, TEXTURES, SetTextures, [] { return PrGetInt(PrIntTextureLod); }},
    {8, u"TxtShadowQlty", u"CboShadowQlty", 1400, SHADOWS, SetShadows, [] { return PrGetEnum(PrEnumShadowQuality); }},
    {10, u"TxtShaderQlty", u"CboShaderQlty", 44168, SHADERS, SetShaders,
     [] { return PrGetEnum(PrEnumShaderQuality); }},
};

struct CheckBox {
    u32 id;
    const char16_t* name;
    u32 text;
    void (*set)(bool isEnabled);
    bool (*get)();
};
constexpr u32 POST_PROCESS = 14;
constexpr u32 TEXT_DETAIL = 1366;                 // the page's header, and the label of the box for full detail
// Post-processing is shown as off without Direct3D 9, even if the stored flag is on. The
// preference itself is kept.
const CheckBox CHECK_BOXES[] = {
    {13, u"ChkForceFiltering", 73189, SetFiltering, [] { return PrGetInt(PrIntTexFilterMode) != 0; }},
    {POST_PROCESS, u"ChkPostProcess", 1365, SetPostProcess,
     [] { return GrDevGetDriverKind() == GR_DRIVER_DX9 && PrGetFlag(PrFlagPostProcess) != 0; }},
    {15, u"ChkVsync", 1369, SetVerticalSync, [] { return PrGetFlag(PrFlagVerticalSync) != 0; }},
    {16, u"ChkPlayerResolution", 94122, SetPlayerResolution, [] { return PrGetFlag(PrFlagPlayerResolution) != 0; }},
    {17, u"ChkNoLod", TEXT_DETAIL, SetNoLod, [] { return PrGetFlag(PrFlagNoLod) != 0; }},
};

// Gamma from 0.5 to 3.5. The device stores it as a fixed-point number (16.16).
constexpr f32 MIN_GAMMA = 0.5f, GAMMA_RANGE = 3, GAMMA_STEPS = 1000, GAMMA_ONE = 65536;
// A gamma of 0 counts as not set and is treated as 1. For 65536 the result is (1 - 0.5) / 3 * 1000
// = 166.7, cut to 166. Values outside the range end up at 0 or 1000.
s32 GammaToSlider(u32 gamma) {
    const f32 value = gamma ? f32(gamma) / GAMMA_ONE : 1;
    return std::clamp(s32((value - MIN_GAMMA) / GAMMA_RANGE * GAMMA_STEPS), 0, s32(GAMMA_STEPS));
}
// Position 0 gives 0.5, stored as 32768, and position 1000 gives 3.5, stored as 229376.
u32 SliderToGamma(s32 slider) { return u32((f32(slider) * GAMMA_RANGE * 0.001f + MIN_GAMMA) * GAMMA_ONE); }

class CDlgGraphics : public CUiPage {
public:
    // DlgGraphicsSetLevel changes options without touching the controls. This message makes an
    // open page show the new values.
    static constexpr auto Messages() { return UiMessages{On<&CDlgGraphics::Refresh>(DLG_GRAPHICS_REFRESH)}; }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_DETECT = 1367, TEXT_INTERFACE = 1370, TEXT_DIRECT3D_8, TEXT_DIRECT3D_9 };
        FrameSetFont(AddText(0, TextEncodeId(TEXT_DETAIL), 0, u"TxtHeader"), UI_FONT_HEADING);
        CreateDropLists();
        CreateGammaSlider();
        for (const CheckBox& check : CHECK_BOXES)
            FrameCreate(frame, CTL_BTN_CHECK, check.id, UiCtlBtnProc, TextEncodeId(check.text), check.name);
        const bool isDirect3D9 = GrDevGetDriverKind() == GR_DRIVER_DX9;
        // The box is disabled without Direct3D 9, which matches its getter.
        Enable(POST_PROCESS, isDirect3D9);
        AddButton(CHILD_DETECT, TEXT_DETECT, 0, u"BtnAutoDetect");
        const char16_t* interfaceName = TextEncodeId(isDirect3D9 ? TEXT_DIRECT3D_9 : TEXT_DIRECT3D_8);
        AddText(CHILD_INTERFACE, TextEncodeIdArgs(TEXT_INTERFACE, {{TextEncoded1, interfaceName}}), CTL_TEXT_MIDDLE,
                u"TxtInterface");
        // Comes after all controls, list entries and the slider's range have been set up, since it
        // selects values in them.
        Refresh();
        FrameApplyForm(frame, u"DlgGraphics");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // Stops for notifications that changed nothing, and for gamma, which isn't part of a
        // preset.
        if (!ApplyChange(notify))
            return;
        // Updates all controls rather than the one that was used, because the detect button
        // changes many options at once.
        Refresh();
        FrameNotifyParent(frame, DLG_GRAPHICS_NOTIFY_CHANGED);
    }

    void Refresh() {
        for (const DropList& list : DROP_LISTS)
            CtlDropListSelectValue(Child(list.id), list.get());
        for (const CheckBox& check : CHECK_BOXES)
            Send(check.id, CTL_BTN_SET_CHECKED, check.get());
        // Reading one profile is enough, as SetGamma writes the same value to both.
        Send(CHILD_GAMMA, CTL_SLIDER_SET_POS,
             GammaToSlider(GrDevGetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_GAMMA)));
    }

private:
    enum : u32 { CHILD_GAMMA = 12, CHILD_INTERFACE = 18, CHILD_DETECT };

    // The id of a control's label is one less than that of the control.
    void CreateLabel(u32 controlId, u32 text, const char16_t* name) {
        HFrame label = AddText(controlId - 1, TextEncodeId(text), CTL_TEXT_MIDDLE, name);
        CtlTextSetColor(label, UI_COLOR_LABEL);
    }
    void CreateDropLists() {
        for (const DropList& list : DROP_LISTS) {
            CreateLabel(list.id, list.label, list.labelName);
            HFrame listFrame = FrameCreate(frame, 0, list.id, UiDropListProc, {}, list.name);
            for (const ListItem& item : list.items)
                CtlDropListAddItem(listFrame, TextEncodeId(item.text), item.value);
        }
    }
    void CreateGammaSlider() {
        constexpr u32 textGamma = 1368;
        constexpr CtlRange range = {0, s32(GAMMA_STEPS)};
        CreateLabel(CHILD_GAMMA, textGamma, u"TxtGamma");
        HFrame slider = FrameCreate(frame, 0, CHILD_GAMMA, UiSliderProc, {}, u"SliderGamma");
        FrameSendMessage(slider, CTL_SLIDER_SET_RANGE, &range);
    }

    // Applies the setting that the player has changed. Returns true if it may affect the quality level.
    bool ApplyChange(const FrameNotify& notify) {
        // The control ids are unique across both tables, so at most one entry matches.
        for (const DropList& list : DROP_LISTS) {
            if (notify.Is(list.id, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
                list.set(s32(CtlDropListGetValue(Child(list.id))));
                return true;
            }
        }
        // A check box has one code for each new state. Any other code skips the table.
        const bool isChecked = notify.code == CTL_BTN_NOTIFY_CHECKED;
        if (isChecked || notify.code == CTL_BTN_NOTIFY_UNCHECKED) {
            for (const CheckBox& check : CHECK_BOXES) {
                if (check.id == notify.childId) {
                    check.set(isChecked);
                    return true;
                }
            }
        }
        if (notify.Is(CHILD_GAMMA, CTL_SLIDER_NOTIFY_MOVE)) {
            SetGamma(notify.a.S32());
            // Moving the slider therefore doesn't make Refresh set its position again while the
            // player drags it.
            return false;
        }
        if (notify.Is(CHILD_DETECT, CTL_BTN_NOTIFY_CLICK)) {
            ApplyDetectedSettings();
            return true;
        }
        return false;
    }
    static void SetGamma(s32 slider) {
        SetDeviceSetting(GR_SETTING_GAMMA, SliderToGamma(slider));
        // Stores the same fixed-point number that the device gets. Its maximum of 229376 fits into
        // an s32.
        PrSetInt(PrIntFullscreenGamma, s32(SliderToGamma(slider)));
    }
    // Sets the options that suit this computer. The shader quality isn't among them.
    static void ApplyDetectedSettings() {
        // Positions are whole numbers, so this is the nearest one below: it gives 0.998, stored as
        // 65404.
        constexpr s32 gammaOnePosition = 166;    // the slider's position for a gamma of 1
        constexpr bool useRunningDevice = true;
        PrDeviceDefaults best;
        PrComputeDeviceDefaults(useRunningDevice, &best);
        SetTerrain(best.terrainQuality);
        SetReflections(best.reflections);
        SetTextures(best.textureLod);
        SetShadows(best.shadowQuality);
        SetFiltering(best.extraEffects);              // anisotropic filtering counts as an extra effect
        // Without Direct3D 9 the manager isn't started, and the stored preference stays as it was.
        if (GrDevGetDriverKind() == GR_DRIVER_DX9)
            SetPostProcess(best.postProcess);
        // From here on the values are fixed and don't depend on the detected hardware.
        SetVerticalSync(true);
        SetPlayerResolution(false);
        SetNoLod(false);
        SetGamma(gammaOnePosition);
    }
};

}  // namespace

intptr_t DlgGraphicsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDlgGraphics>(msg, a, b); }

// Sets all options that affect the image quality to a preset, from 0 (lowest) to 3 (highest).
void DlgGraphicsSetLevel(u32 level) {
    // The row index is the level, and the columns follow the order of the members. Vertical sync,
    // gamma and the box for full detail aren't included, so a preset leaves them unchanged.
    static constexpr struct {
        s32 terrain, reflections, shaders, shadows, textures;
        bool filtering, postProcess, playerResolution;
    } levels[] = {
        {1, 0, 1, 1, 1, false, false, false},
        {2, 1, 2, 2, 0, false, false, false},
        {3, 2, 3, 3, 0, false, true, false},
        {3, 3, 3, 4, 0, true, true, true},
    };
    // The level is used as an index right after this, so it must be 0 to 3.
    ASSERT(level < std::size(levels));
    const auto& settings = levels[level];
    SetTerrain(settings.terrain);
    SetReflections(settings.reflections);
    SetShaders(settings.shaders);
    SetShadows(settings.shadows);
    SetTextures(settings.textures);
    SetFiltering(settings.filtering);
    SetPostProcess(settings.postProcess);
    SetPlayerResolution(settings.playerResolution);
}

// Returns the preset that is closest to the current options.
u32 DlgGraphicsGetLevel() {
    // Reflections of 3 and shadows of 4 occur only in the highest preset, so together they
    // identify it.
    if (PrGetEnum(PrEnumReflections) == 3 && PrGetEnum(PrEnumShadowQuality) == 4)
        return 3;
    // The terrain quality of the lower presets is 1, 2 and 3, which gives level 0, 1 and 2. The
    // limit must come before the subtraction, or a stored 0 would wrap around to a huge unsigned
    // number.
    const u32 level = u32(std::clamp(PrGetEnum(PrEnumTerrainQuality), 1, 3)) - 1;
    // Post-processing is on only in levels 2 and 3, so it raises the result to at least 2. Terrain
    // quality 1 with post-processing gives 2 instead of 0.
    return PrGetFlag(PrFlagPostProcess) ? std::max(level, 2u) : level;
}
