#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstTxtEmb.h"
#include "Ui/Alert.h"
#include "Ui/DlgTimeout.h"
#include "Ui/Options/DlgGraphics.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiCtl.h"
#include "Ui/UiDevice.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <algorithm>

// The page with the window or screen mode and the image quality. If a new mode doesn't work, the previous one is
// restored. The same happens if the player doesn't confirm it in time, because the screen may show nothing.

namespace {

struct Mode {
    u32  profile;
    bool isBorderless;                            // a window as large as the screen
    u32  width, height;
    std::vector<u32> rates;
};
struct Choice { s32 mode = 0, rate = 0, samples = 0; };           // indices in the lists

class COptGr : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&COptGr::FillScales>(FRAME_MSG_SCREEN_SIZE), On<&COptGr::OnPreference>(PrMessageFlag),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_HEADER = 1349, TEXT_RESOLUTION, TEXT_REFRESH = 1353, TEXT_SAMPLES = 1364, TEXT_SCALE = 1395,
        };
        FrameSetFont(AddText(CHILD_HEADER, TextEncodeId(TEXT_HEADER), 0, u"TxtHeader"), UI_FONT_HEADING);
        CreateList(CHILD_MODE, u"DropResolution", TEXT_RESOLUTION, u"TxtResolution");
        CreateList(CHILD_RATE, u"DropRefresh", TEXT_REFRESH, u"TxtRefresh");
        CreateList(CHILD_SAMPLES, u"DropMultiSample", TEXT_SAMPLES, u"TxtMultiSample");
        CreateList(CHILD_SCALE, u"DropScale", TEXT_SCALE, u"TxtScale");
        CreateQualitySlider();
        FrameCreate(frame, 0, CHILD_ADVANCED, DlgGraphicsProc, {}, u"Advanced");

        FillSamples();
        FillScales();
        FillModes();
        m_confirmed = GetCurrent();
        Show(m_confirmed);
        ShowQuality();
        FrameApplyForm(frame, u"Options-Graphics");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_MODE, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            FillRates(notify.a.S32(), 0);
            ApplyShown();
        } else if (notify.Is(CHILD_RATE, CTL_DROP_LIST_NOTIFY_CHOSEN) ||
                   notify.Is(CHILD_SAMPLES, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            ApplyShown();
        } else if (notify.Is(CHILD_SCALE, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            const s32 scale = s32(CtlDropListGetValue(Child(CHILD_SCALE)));
            PrSetEnum(PrEnumUiScale, scale);
            FrameSetTextSize(scale);
        } else if (notify.Is(CHILD_QUALITY, CTL_SLIDER_NOTIFY_MOVE)) {
            DlgGraphicsSetLevel(notify.a.U32());
            Send(CHILD_ADVANCED, DLG_GRAPHICS_REFRESH);
        } else if (notify.Is(CHILD_ADVANCED, DLG_GRAPHICS_NOTIFY_CHANGED)) {
            ShowQuality();
        } else if (notify.childId == CHILD_CONFIRM) {
            OnConfirmNotify(notify.code);
        }
    }

    // The player can also change the mode with Alt+Enter, or with the buttons in the corner of the game's window.
    void OnPreference(const PrChange& changed) {
        const u32 flag = changed.index;
        if (m_isApplying || (flag != PrFlagWindowed && flag != PrFlagWindowedFullscreen))
            return;
        const Choice current = GetCurrent();
        Show(current);
        if (!Child(CHILD_CONFIRM))
            m_confirmed = current;
    }

private:
    enum : u32 {
        CHILD_CONFIRM, CHILD_FAILED, CHILD_ADVANCED, CHILD_HEADER, CHILD_MODE = 5, CHILD_RATE = 7, CHILD_SAMPLES = 9,
        CHILD_QUALITY_LABEL, CHILD_QUALITY_LOW, CHILD_QUALITY_HIGH, CHILD_QUALITY, CHILD_SCALE = 15,
    };

    s32 GetSelectedIndex(u32 list) const { return s32(Send(list, CTL_DROP_LIST_GET_SELECTED)); }

    // The id of a list's label is one less than that of the list.
    void CreateList(u32 id, const char16_t* name, u32 label, const char16_t* labelName) {
        AddText(id - 1, TextEncodeId(label), CTL_TEXT_MIDDLE, labelName);
        FrameCreate(frame, 0, id, UiDropListProc, {}, name);
    }
    void CreateQualitySlider() {
        enum : u32 { TEXT_QUALITY = 1357, TEXT_LOW, TEXT_HIGH };
        constexpr CtlRange levels = {0, 3};
        AddText(CHILD_QUALITY_LABEL, TextEncodeId(TEXT_QUALITY), CTL_TEXT_MIDDLE, u"TxtQualityLabel");
        AddText(CHILD_QUALITY_LOW, TextEncodeId(TEXT_LOW), CTL_TEXT_MIDDLE, u"TxtQualityLow");
        AddText(CHILD_QUALITY_HIGH, TextEncodeId(TEXT_HIGH), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, u"TxtQualityHigh");
        HFrame slider = FrameCreate(frame, 0, CHILD_QUALITY, UiSliderProc, {}, u"SliderQuality");
        FrameSendMessage(slider, CTL_SLIDER_SET_RANGE, &levels);
    }

    void FillSamples() {
        constexpr struct { u32 level, capability, text; } options[] = {
            {0, 0, 1360},
            {1, DX_CAP_ANTIALIAS_2, 1361},
            {2, DX_CAP_ANTIALIAS_3, 1362},
            {3, DX_CAP_ANTIALIAS_4, 1363},
            {4, DX_CAP_ANTIALIAS_8, 100268},
        };
        for (const auto& option : options)
            if (!option.capability || GrDevGetSetting(nullptr, GR_SETTING_CAPS) & option.capability)
                CtlDropListAddItem(Child(CHILD_SAMPLES), TextEncodeId(option.text), option.level);
    }

    void FillScales() {
        constexpr struct { s32 scale; u32 text; } options[] = {{-1, 1397}, {0, 1396}, {1, 1398}, {2, 1399}};
        constexpr u32 smallWidth = 800, smallHeight = 600;
        HFrame list = Child(CHILD_SCALE);
        FrameSendMessage(list, CTL_DROP_LIST_CLEAR);
        for (const auto& option : options)
            CtlDropListAddItem(list, TextEncodeId(option.text), option.scale);
        CtlDropListSelectValue(list, FrameGetTextSize());
        FrameEnable(list, GrDevGetSetting(nullptr, GR_SETTING_WIDTH) > smallWidth &&
                              GrDevGetSetting(nullptr, GR_SETTING_HEIGHT) > smallHeight);
    }

    // Returns the full-screen modes by size, each with its refresh rates.
    static std::vector<Mode> ListScreenModes() {
        constexpr u32 minBits = 24, minWidth = 800, minHeight = 600;
        std::vector<Mode> modes;
        u32 width, height, bits, rate;
        for (u32 i = 0; GrDevEnumModes(nullptr, i, &width, &height, &bits, &rate); ++i) {
            if (bits < minBits || width < minWidth || height < minHeight)
                continue;
            auto mode =
                std::ranges::find_if(modes, [&](const Mode& m) { return m.width == width && m.height == height; });
            if (mode == modes.end())
                mode = modes.insert(mode, {GR_PROFILE_FULL_SCREEN, false, width, height, {}});
            if (std::ranges::find(mode->rates, rate) == mode->rates.end())
                mode->rates.push_back(rate);
        }
        std::ranges::sort(modes, {}, [](const Mode& m) { return std::pair(m.width, m.height); });
        return modes;
    }

    // Lists the two window modes, then the full-screen modes. The first refresh rate of a full-screen mode is always 0,
    // the default rate.
    void FillModes() {
        enum : u32 { TEXT_WINDOW = 1351, TEXT_SIZE = 1352, TEXT_BORDERLESS = 100267 };
        m_modes = {{.profile = GR_PROFILE_WINDOWED, .isBorderless = false},
                   {.profile = GR_PROFILE_WINDOWED, .isBorderless = true}};
        CtlDropListAddItem(Child(CHILD_MODE), TextEncodeId(TEXT_WINDOW), 0);
        CtlDropListAddItem(Child(CHILD_MODE), TextEncodeId(TEXT_BORDERLESS), 1);
        for (Mode& mode : ListScreenModes()) {
            constexpr u32 defaultRate = 0;
            std::ranges::sort(mode.rates);
            if (mode.rates.front() != defaultRate)
                mode.rates.insert(mode.rates.begin(), defaultRate);
            const std::u16string size = StrFormatW(u"%ux%u", mode.width, mode.height);
            CtlDropListAddItem(Child(CHILD_MODE), TextEncodeIdArgs(TEXT_SIZE, {{TextStr1, size.c_str()}}),
                               s32(m_modes.size()));
            m_modes.push_back(std::move(mode));
        }
    }

    // Lists the refresh rates of a mode. Only full-screen modes have any.
    void FillRates(s32 modeIndex, s32 rateIndex) {
        enum : u32 { TEXT_RATE = 1354, TEXT_DEFAULT_RATE = 1355 };
        HFrame list = Child(CHILD_RATE);
        FrameSendMessage(list, CTL_DROP_LIST_CLEAR);
        const std::vector<u32>& rates = m_modes[size_t(modeIndex)].rates;
        if (rates.empty()) {
            CtlDropListAddItem(list, TextEncodeId(TEXT_DEFAULT_RATE), 0);
            rateIndex = 0;
        }
        for (u32 rate : rates) {
            const char16_t* text = TextEncodeId(TEXT_DEFAULT_RATE);
            if (rate)
                text = TextEncodeIdArgs(TEXT_RATE, {{TextNum1, rate}});
            CtlDropListAddItem(list, text, rate);
        }
        FrameEnable(list, !rates.empty());
        FrameSendMessage(list, CTL_DROP_LIST_SELECT, rateIndex);
    }

    // These functions return a current setting of the device as an index in its list, or 0 if it isn't listed.
    s32 FindCurrentMode() const {
        const u32 profile = GrDevGetProfile(nullptr);
        const bool isBorderless = GrDevGetSetting(nullptr, GR_SETTING_BORDERLESS);
        for (size_t i = 0; i < m_modes.size(); ++i) {
            const Mode& mode = m_modes[i];
            if (mode.profile != profile)
                continue;
            bool isCurrent = false;
            if (profile == GR_PROFILE_WINDOWED)
                isCurrent = mode.isBorderless == isBorderless;
            else
                isCurrent = AdapterSize{mode.width, mode.height} == UiGetScreenMode();
            if (isCurrent)
                return s32(i);
        }
        return 0;
    }
    s32 FindCurrentRate(s32 modeIndex) const {
        const std::vector<u32>& rates = m_modes[size_t(modeIndex)].rates;
        const auto found = std::ranges::find(rates, GrDevGetSetting(nullptr, GR_SETTING_REFRESH_RATE));
        return found == rates.end() ? 0 : s32(found - rates.begin());
    }
    s32 FindCurrentSamples() const {
        const u32 samples = GrDevGetSetting(nullptr, GR_SETTING_ANTIALIAS);
        const s32 count = s32(Send(CHILD_SAMPLES, CTL_DROP_LIST_GET_COUNT));
        for (s32 i = 0; i < count; ++i)
            if (CtlDropListGetValue(Child(CHILD_SAMPLES), i) == samples)
                return i;
        return 0;
    }

    Choice GetCurrent() const {
        const s32 mode = FindCurrentMode();
        return {.mode = mode, .rate = FindCurrentRate(mode), .samples = FindCurrentSamples()};
    }
    Choice GetShown() const {
        return {.mode = GetSelectedIndex(CHILD_MODE), .rate = std::max(GetSelectedIndex(CHILD_RATE), 0),
                .samples = GetSelectedIndex(CHILD_SAMPLES)};
    }
    void Show(const Choice& choice) {
        Send(CHILD_MODE, CTL_DROP_LIST_SELECT, choice.mode);
        FillRates(choice.mode, choice.rate);
        Send(CHILD_SAMPLES, CTL_DROP_LIST_SELECT, choice.samples);
    }
    void ShowQuality() { Send(CHILD_QUALITY, CTL_SLIDER_SET_POS, DlgGraphicsGetLevel()); }

    // Returns true if the setting was different.
    static bool SetIfDifferent(u32 profile, u32 setting, u32 value) {
        if (GrDevGetProfileSetting(nullptr, profile, setting) == value)
            return false;
        GrDevSetProfileSetting(nullptr, profile, setting, value);
        return true;
    }

    // Applies the size and refresh rate of a full-screen mode. Returns true if one of them has changed.
    static bool ApplyScreenMode(const Mode& mode, u32 rate) {
        const bool hasNewWidth = SetIfDifferent(GR_PROFILE_FULL_SCREEN, GR_SETTING_WIDTH, mode.width);
        const bool hasNewHeight = SetIfDifferent(GR_PROFILE_FULL_SCREEN, GR_SETTING_HEIGHT, mode.height);
        const bool hasNewRate = SetIfDifferent(GR_PROFILE_FULL_SCREEN, GR_SETTING_REFRESH_RATE, rate);
        PrSetInt(PrIntRefresh, s32(rate));
        return hasNewWidth || hasNewHeight || hasNewRate;
    }

    static void ApplySamples(u32 samples) {
        if (GrDevGetSetting(nullptr, GR_SETTING_ANTIALIAS) == samples)
            return;
        SetIfDifferent(GR_PROFILE_WINDOWED, GR_SETTING_ANTIALIAS, samples);
        // In full-screen mode, a lockable back buffer (one that the program can read) can't be antialiased.
        if (!GrDevGetProfileSetting(nullptr, GR_PROFILE_FULL_SCREEN, GR_SETTING_LOCKABLE))
            SetIfDifferent(GR_PROFILE_FULL_SCREEN, GR_SETTING_ANTIALIAS, samples);
        PrSetEnum(PrEnumMultiSample, s32(samples));
    }

    struct Result {
        bool works;                               // the device accepts the settings
        bool needsConfirmation;                   // the screen may show nothing
    };
    // Applies the settings that differ from the current ones.
    Result Apply(const Choice& choice) {
        m_isApplying = true;                      // OnPreference must ignore these changes
        const Mode& mode = m_modes[size_t(choice.mode)];
        const bool isFullScreen = mode.profile == GR_PROFILE_FULL_SCREEN;
        Result result = {};
        if (isFullScreen)
            result.needsConfirmation = ApplyScreenMode(mode, mode.rates[size_t(choice.rate)]);
        if (mode.profile != GrDevGetProfile(nullptr)) {
            GrDevSetProfile(nullptr, mode.profile);
            PrSetFlag(PrFlagWindowed, !isFullScreen);
            if (isFullScreen)
                result.needsConfirmation = true;
        }
        if (!isFullScreen)
            ApplyBorder(mode.isBorderless);
        ApplySamples(u32(CtlDropListGetValue(Child(CHILD_SAMPLES), choice.samples)));
        result.works = GrDevValidate(nullptr);
        m_isApplying = false;
        return result;
    }
    // Removing the border of the window or restoring it is harmless, and doesn't have to be confirmed.
    static void ApplyBorder(bool isBorderless) {
        if (bool(GrDevGetSetting(nullptr, GR_SETTING_BORDERLESS)) == isBorderless)
            return;
        UiSetBorderless(isBorderless);
        PrSetFlag(PrFlagWindowedFullscreen, isBorderless);
    }

    // Applies the settings that the page shows. If they don't work, restores the previous ones.
    void ApplyShown() {
        const Result result = Apply(GetShown());
        // If the question about an earlier change is still open, it is asked again for both changes. A window is always
        // visible, so it needs no confirmation.
        const bool isFullScreen = GrDevGetProfile(nullptr) == GR_PROFILE_FULL_SCREEN;
        const bool isStillUnconfirmed = Child(CHILD_CONFIRM) && isFullScreen;
        Close(CHILD_CONFIRM);
        if (!result.works)
            RevertFailed();
        else if (result.needsConfirmation || isStillUnconfirmed)
            AskToConfirm();
        else
            m_confirmed = GetShown();
    }
    void RevertFailed() {
        constexpr u32 modeFailedText = 1356;
        if (Revert())
            UiAsk(frame, CHILD_FAILED, TextEncodeId(modeFailedText), UI_ASK_OK);
    }
    void OnConfirmNotify(u32 code) {
        // If the question is destroyed together with this page, the player hasn't answered it. ApplyShown also destroys
        // the question, but not the page.
        const bool isPageClosed = code == FRAME_NOTIFY_DESTROYING && FrameIsDestroying(frame);
        if (code == DLG_MSG_NOTIFY_YES)
            m_confirmed = GetShown();
        else if (code == DLG_MSG_NOTIFY_NO || isPageClosed)
            Revert();
    }
    // Restores the previous mode unless the player confirms the new one in time.
    void AskToConfirm() {
        enum : u32 { TEXT_REVERT = 30, TEXT_QUESTION = 1373, TEXT_KEEP = 1374 };
        constexpr u32 timeoutSeconds = 15;
        HFrame box = FrameCreate(frame, FRAME_STYLE_WINDOW, CHILD_CONFIRM, DlgTimeoutProc, TextEncodeId(TEXT_QUESTION));
        FrameAddProc(box, UiCtlDlgProc);
        FrameSendMessage(box, DLG_MSG_LABEL_NO, TextEncodeId(TEXT_REVERT));
        FrameSendMessage(box, DLG_MSG_LABEL_YES, TextEncodeId(TEXT_KEEP));
        DlgTimeoutStart(box, timeoutSeconds);
    }
    // Restores the last confirmed mode. Returns false if no mode works any more; the program then exits.
    bool Revert() {
        constexpr u32 revertFailedText = 60, helpPage = 1;
        Show(m_confirmed);
        const bool works = Apply(m_confirmed).works;
        if (!works) {
            AlertShow(ConstTxtEmbGetText(revertFailedText), helpPage);
            EvtRequestQuit();
        }
        return works;
    }

    std::vector<Mode> m_modes;
    bool   m_isApplying = false;
    Choice m_confirmed;                           // the last choice that worked and that the player has confirmed
};

}  // namespace

intptr_t DlgOptGrProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COptGr>(msg, a, b); }
