#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CtFilter.h"
#include "Game/Client/Lang.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiPage.h"

// The page with the languages and the behaviour of the game. Each change takes effect immediately.

namespace {

constexpr u32 SAME_AS_TEXT = 0xFFFF;              // the voices speak the language of the texts

struct CheckBox {
    u32 id;
    const char16_t* name;
    u32 text;
    PrFlag flag;
    bool isInverted = false;                      // checked while the flag is clear
};
constexpr CheckBox CHECK_BOXES[] = {
    {10, u"CheckShowKoreanRatings", 73953, PrFlagKoreanRating},
    {8, u"CheckMouseDisableWalk", 1393, PrFlagClickWalks, true},
    {9, u"CheckMouseInvertVertical", 1394, PrFlagInvertMouse},
    {24, u"CheckWalkDoubleTap", 1415, PrFlagDoubleTapWalks},
    {7, u"CheckMouseDisableAction", 1392, PrFlagClickActs, true},
    {20, u"CheckTargetEnableAutoForCombat", 73529, PrFlagAutoTargetFoes},
    {21, u"CheckTargetEnableAutoForNonCombat", 73530, PrFlagAutoTargetOthers},
    {22, u"CheckTargetHighlight", 1405, PrFlagNearNames},
    {25, u"CheckWindowDisableClose", 55111, PrFlagKeepOnEscape},
    {15, u"CheckSkillHotkeyDisableTip", 55110, PrFlagNoSkillBarTips},
    {11, u"CheckSkillDescriptionUseConciseText", 76863, PrFlagConciseSkillText},
    {12, u"CheckIgnoreNonFriendWhispers", 100269, PrFlagIgnoreStrangers},
    {13, u"CheckChatTimestamps", 100271, PrFlagChatTimeStamps},
    {16, u"CheckInventoryCollapseBags", 100286, PrFlagJoinBags},
    {17, u"CheckInventoryShowRarity", 100287, PrFlagShowRarity},
    {18, u"CheckNameplatesShowOther", 1476, PrFlagNamesOfOthers},
    {19, u"CheckNameplatesShowTargets", 1478, PrFlagNamesOfTargets},
    {23, u"CheckTargetTagDistanceFadeEnable", 78225, PrFlagNamesDontFade, true},
    {14, u"CheckSkillEffectDisableTip", 55297, PrFlagNoEffectTips},
    {26, u"CheckFloaterSkillShowText", 56289, PrFlagSkillNamesFloat},
};

struct Slider {
    u32 id;
    const char16_t *labelName, *name;
    u32 text;
    CtlRange range;
    u32 preference;
};
constexpr Slider SLIDERS[] = {
    {28, u"FloaterScaleLabel", u"FloaterScaleSlider", 31686, {0, 100}, PrIntFloaterScale},
    {30, u"CameraFovLabel", u"CameraFovSlider", 100272, {50, 100}, PrIntCameraFov},
    {32, u"CameraRotateLabel", u"CameraRotateSlider", 100273, {25, 175}, PrIntCameraRotationSpeed},
};

class COptGeneral : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_HEADER = 38702, TEXT_TEXTS = 1377, TEXT_VOICES = 56290, TEXT_FILTER = 1378, TEXT_FILTER_OFF = 1379,
        };
        constexpr u32 headerFont = 8, levelCount = 3;
        FrameSetFont(AddText(0, TextEncodeId(TEXT_HEADER), 0, u"HeaderText"), headerFont);
        // The id of a control's label is one less than that of the control.
        AddText(CHILD_TEXTS - 1, TextEncodeId(TEXT_TEXTS), CTL_TEXT_MIDDLE, u"LanguagesText");
        FrameCreate(frame, 0, CHILD_TEXTS, UiDropListProc, {}, u"LanguagesDropList");
        AddText(CHILD_VOICES - 1, TextEncodeId(TEXT_VOICES), CTL_TEXT_MIDDLE, u"LanguagesAudioText");
        FrameCreate(frame, 0, CHILD_VOICES, UiDropListProc, {}, u"LanguagesAudioDropList");
        AddText(CHILD_FILTER - 1, TextEncodeId(TEXT_FILTER), CTL_TEXT_MIDDLE, u"FilterText");
        HFrame filter = FrameCreate(frame, 0, CHILD_FILTER, UiDropListProc, {}, u"FilterDropList");
        for (u32 level = 0; level < levelCount; ++level)
            CtlDropListAddItem(filter, TextEncodeId(TEXT_FILTER_OFF + level), level);
        FrameSendMessage(filter, CTL_DROP_LIST_SELECT, std::min(PrGetChatFilterLevel(), levelCount - 1));
        const s32 region = GcGetLoginRegion();
        FrameEnable(filter, !RegionIsChina(region));

        for (const CheckBox& check : CHECK_BOXES) {
            if (check.flag == PrFlagKoreanRating && region != REGION_KOREA)
                continue;
            HFrame checkBox =
                FrameCreate(frame, CTL_BTN_CHECK, check.id, UiCtlBtnProc, TextEncodeId(check.text), check.name);
            FrameSendMessage(checkBox, CTL_BTN_SET_CHECKED, (PrGetFlag(check.flag) != 0) != check.isInverted);
        }
        for (const Slider& slider : SLIDERS) {
            AddText(slider.id - 1, TextEncodeId(slider.text), CTL_TEXT_MIDDLE, slider.labelName);
            HFrame sliderFrame = FrameCreate(frame, 0, slider.id, UiSliderProc, {}, slider.name);
            FrameSendMessage(sliderFrame, CTL_SLIDER_SET_RANGE, &slider.range);
            FrameSendMessage(sliderFrame, CTL_SLIDER_SET_POS, PrGetInt(slider.preference));
        }
        FillLists();
        FrameApplyForm(frame, u"Options-General");
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { ShowLanguages(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN) {
            switch (notify.childId) {
            case CHILD_TEXTS: return SelectTextLanguage(u32(CtlDropListGetValue(Child(CHILD_TEXTS))));
            case CHILD_VOICES: return SelectVoiceLanguage(u32(CtlDropListGetValue(Child(CHILD_VOICES))));
            case CHILD_FILTER: {
                PrSetChatFilterLevel(notify.a.U32());
                FrameBroadcastMessage(UI_MSG_CHAT_FILTER_CHANGED, notify.a);
                return;
            }
            }
        }
        for (const CheckBox& check : CHECK_BOXES)
            if (check.id == notify.childId &&
                (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED))
                PrSetFlag(check.flag, (notify.code == CTL_BTN_NOTIFY_CHECKED) != check.isInverted);
        for (const Slider& slider : SLIDERS)
            if (slider.id == notify.childId && notify.code == CTL_SLIDER_NOTIFY_DONE) {
                PrSetInt(slider.preference, notify.a.S32());
                GmApiApplyCameraPrefs();
            }
    }

private:
    enum : u32 { CHILD_TEXTS = 2, CHILD_VOICES = 4, CHILD_FILTER = 6, CHILD_REFUSED = 33 };

    void FillLists() {
        constexpr u32 sameAsText = 56291;
        for (u32 kind : {UI_LANGUAGE_TEXT, UI_LANGUAGE_AUDIO}) {
            HFrame list = Child(kind == UI_LANGUAGE_TEXT ? CHILD_TEXTS : CHILD_VOICES);
            if (kind == UI_LANGUAGE_AUDIO)
                CtlDropListAddItem(list, TextEncodeId(sameAsText), SAME_AS_TEXT);
            for (u32 language = 0; language < LANG_COUNT; ++language)
                if (UiLanguageIsAllowed(language, kind))
                    CtlDropListAddItem(list, LangGetNameToChoose(language), language);
        }
        ShowLanguages();
    }
    void ShowLanguages() {
        CtlDropListSelectValue(Child(CHILD_TEXTS), UiLanguageGetChosen(UI_LANGUAGE_TEXT));
        CtlDropListSelectValue(Child(CHILD_VOICES), PrGetFlag(PrFlagLanguageAudioMatchText)
                                                        ? SAME_AS_TEXT : UiLanguageGetChosen(UI_LANGUAGE_AUDIO));
    }

    void SelectTextLanguage(u32 language) {
        if (language == UiLanguageGetChosen(UI_LANGUAGE_TEXT))
            return;
        if (!UiLanguageTrySet(language, UI_LANGUAGE_TEXT))
            return ShowRefusal(language, UI_LANGUAGE_TEXT);
        if (PrGetFlag(PrFlagLanguageAudioMatchText))
            UiLanguageTrySet(language, UI_LANGUAGE_AUDIO);
    }
    // `selected` is a language or SAME_AS_TEXT. If the language isn't available, nothing changes.
    void SelectVoiceLanguage(u32 selected) {
        const bool didMatchText = PrGetFlag(PrFlagLanguageAudioMatchText), matchesText = selected == SAME_AS_TEXT;
        if (didMatchText && matchesText)
            return;
        PrSetFlag(PrFlagLanguageAudioMatchText, matchesText);
        const u32 language = matchesText ? UiLanguageGetChosen(UI_LANGUAGE_TEXT) : selected;
        if (language == UiLanguageGetChosen(UI_LANGUAGE_AUDIO) || UiLanguageTrySet(language, UI_LANGUAGE_AUDIO))
            return;
        PrSetFlag(PrFlagLanguageAudioMatchText, didMatchText);
        ShowRefusal(language, UI_LANGUAGE_AUDIO);
    }
    void ShowRefusal(u32 language, u32 kind) {
        enum : u32 { TEXT_NOT_HERE = 1382, TEXT_NOT_IN_STORE = 40930 };
        UiLanguageReason reason;
        UiLanguageIsAllowed(language, kind, &reason);
        ShowLanguages();
        if (reason == UiLanguageReason::NotHere || reason == UiLanguageReason::NotInStore)
            UiMessageBoxCreate(frame, CHILD_REFUSED,
                               TextEncodeIdArgs(reason == UiLanguageReason::NotHere ? TEXT_NOT_HERE : TEXT_NOT_IN_STORE,
                                                {{TextCoded1, LangGetName(language)}}));
    }
};

}  // namespace

intptr_t DlgOptGeneralProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<COptGeneral>(msg, a, b);
}
