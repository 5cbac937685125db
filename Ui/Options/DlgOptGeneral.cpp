/*
 * Builds an options page whose check boxes and sliders come from two constant tables. The same
 * table rows create the controls, show the stored preferences and store what the player changes.
 * The lists for the text language, the voice language and the chat filter have their own code.
 * Notifications from the controls arrive in one handler, which writes to the preferences directly
 * or passes a list choice on. The language lists are selected again from the stored state, so a
 * refused choice goes back to the entry that is really in force.
 */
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

// Shares the voices list with the language numbers, so it must differ from each of them.
constexpr u32 SAME_AS_TEXT = 0xFFFF;              // the voices speak the language of the text

// Ties a check box to a preference flag. `isInverted` serves texts that say "disable" while the
// flag means "enabled": with PrFlagClickWalks set, box 8 is empty, and checking it clears the
// flag.
struct CheckBox {
    u32 id;
    const char16_t* name;
    u32 text;
    PrFlag flag;
    bool isInverted = false;                      // checked while the flag is clear

    bool IsChecked() const {
        const bool isFlagSet = PrGetFlag(flag) != 0;
        return isInverted ? !isFlagSet : isFlagSet;
    }
    // Must mirror IsChecked. If only one of the two respected `isInverted`, the box would show the
    // opposite of the choice when the page is next opened.
    void SetChecked(bool isChecked) const { PrSetFlag(flag, isInverted ? !isChecked : isChecked); }
};
// The boxes are created in the order of the rows; the ids, 7 to 26, only identify them in
// notifications. A new row needs an id that no other child of the page uses, labels included.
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

// The label takes the id before the slider's, so a row uses up two ids: slider 28 has its label at
// 27. That is why the ids here go up in twos.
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
        enum : u32 { TEXT_HEADER = 38702, TEXT_TEXTS = 1377, TEXT_VOICES = 56290 };
        FrameSetFont(AddText(0, TextEncodeId(TEXT_HEADER), 0, u"HeaderText"), UI_FONT_HEADING);
        CreateLabel(CHILD_TEXTS, TEXT_TEXTS, u"LanguagesText");
        FrameCreate(frame, 0, CHILD_TEXTS, UiDropListProc, {}, u"LanguagesDropList");
        CreateLabel(CHILD_VOICES, TEXT_VOICES, u"LanguagesAudioText");
        FrameCreate(frame, 0, CHILD_VOICES, UiDropListProc, {}, u"LanguagesAudioDropList");
        CreateChatFilter();
        CreateCheckBoxes();
        CreateSliders();
        // Needs both language lists to exist already, because it looks them up by their ids.
        FillLists();
        FrameApplyForm(frame, u"Options-General");
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { ShowLanguages(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN)
            OnListChosen(notify);
        const bool isChecked = notify.code == CTL_BTN_NOTIFY_CHECKED;
        // The code has to be tested as well as the id, since a box may send other notifications,
        // and those must not be taken for "unchecked".
        const bool isCheckBoxChanged = isChecked || notify.code == CTL_BTN_NOTIFY_UNCHECKED;
        for (const CheckBox& check : CHECK_BOXES)
            if (check.id == notify.childId && isCheckBoxChanged)
                check.SetChecked(isChecked);
        for (const Slider& slider : SLIDERS) {
            // The preference is written when the slider reports that it is done, not for each step
            // of a movement. The camera preferences are then applied whichever slider it was.
            if (notify.Is(slider.id, CTL_SLIDER_NOTIFY_DONE)) {
                PrSetInt(slider.preference, notify.a.S32());
                GmApiApplyCameraPrefs();
            }
        }
    }

private:
    // The gaps are for the labels: 1, 3 and 5 here, and 27, 29 and 31 for the sliders. The heading
    // has id 0.
    enum : u32 { CHILD_TEXTS = 2, CHILD_VOICES = 4, CHILD_FILTER = 6, CHILD_REFUSED = 33 };

    // The id of a control's label is one less than that of the control.
    void CreateLabel(u32 controlId, u32 text, const char16_t* name) {
        AddText(controlId - 1, TextEncodeId(text), CTL_TEXT_MIDDLE, name);
    }
    void CreateChatFilter() {
        enum : u32 { TEXT_FILTER = 1378, TEXT_FILTER_OFF = 1379 };        // followed by strings for the other levels
        constexpr u32 levelCount = 3;
        CreateLabel(CHILD_FILTER, TEXT_FILTER, u"FilterText");
        HFrame filter = FrameCreate(frame, 0, CHILD_FILTER, UiDropListProc, {}, u"FilterDropList");
        // The levels are added from 0 without gaps, so an entry's index equals its level.
        // Selecting by index and storing the notified number both rely on this.
        for (u32 level = 0; level < levelCount; ++level)
            CtlDropListAddItem(filter, TextEncodeId(TEXT_FILTER_OFF + level), level);
        // A stored level beyond the list selects the last entry: 5 becomes 2.
        FrameSendMessage(filter, CTL_DROP_LIST_SELECT, std::min(PrGetChatFilterLevel(), levelCount - 1));
        // With a Chinese login region the list still shows the level, but the player can't change
        // it.
        FrameEnable(filter, !RegionIsChina(GcGetLoginRegion()));
    }
    void CreateCheckBoxes() {
        for (const CheckBox& check : CHECK_BOXES) {
            // Outside Korea box 10 doesn't exist, so its flag is never changed from this page.
            if (check.flag == PrFlagKoreanRating && GcGetLoginRegion() != REGION_KOREA)
                continue;
            HFrame checkBox =
                FrameCreate(frame, CTL_BTN_CHECK, check.id, UiCtlBtnProc, TextEncodeId(check.text), check.name);
            FrameSendMessage(checkBox, CTL_BTN_SET_CHECKED, check.IsChecked());
        }
    }
    void CreateSliders() {
        for (const Slider& slider : SLIDERS) {
            CreateLabel(slider.id, slider.text, slider.labelName);
            HFrame sliderFrame = FrameCreate(frame, 0, slider.id, UiSliderProc, {}, slider.name);
            // The range goes first, so that the stored position is set within the slider's own
            // limits, such as 50 to 100 for slider 30.
            FrameSendMessage(sliderFrame, CTL_SLIDER_SET_RANGE, &slider.range);
            FrameSendMessage(sliderFrame, CTL_SLIDER_SET_POS, PrGetInt(slider.preference));
        }
    }

    void OnListChosen(const FrameNotify& notify) {
        switch (notify.childId) {
        // For languages the entry's value is read, not its index. Languages that aren't allowed
        // are left out, so the two can differ: without language 1, language 2 is the second entry
        // of this list.
        case CHILD_TEXTS: return SelectTextLanguage(u32(CtlDropListGetValue(Child(CHILD_TEXTS))));
        case CHILD_VOICES: return SelectVoiceLanguage(u32(CtlDropListGetValue(Child(CHILD_VOICES))));
        case CHILD_FILTER:
            PrSetChatFilterLevel(notify.a.U32());
            NotifyWindows(UI_MSG_CHAT_FILTER_CHANGED, notify.a.U32());
            break;
        }
    }
    void FillLists() {
        constexpr u32 sameAsText = 56291;
        CtlDropListAddItem(Child(CHILD_VOICES), TextEncodeId(sameAsText), SAME_AS_TEXT);
        AddLanguages(Child(CHILD_TEXTS), UI_LANGUAGE_TEXT);
        AddLanguages(Child(CHILD_VOICES), UI_LANGUAGE_AUDIO);
        // Comes last, because an entry can only be selected once it has been added.
        ShowLanguages();
    }
    static void AddLanguages(HFrame list, u32 kind) {
        for (u32 language = 0; language < LANG_COUNT; ++language)
            if (UiLanguageIsAllowed(language, kind))
                CtlDropListAddItem(list, LangGetNameToChoose(language), language);
    }
    // Selects the current languages in the lists.
    void ShowLanguages() {
        CtlDropListSelectValue(Child(CHILD_TEXTS), UiLanguageGetChosen(UI_LANGUAGE_TEXT));
        // The flag takes precedence over the stored voice language. Even if both languages are
        // equal, the list names the language itself when the flag is clear.
        u32 voices = SAME_AS_TEXT;
        if (!PrGetFlag(PrFlagLanguageAudioMatchText))
            voices = UiLanguageGetChosen(UI_LANGUAGE_AUDIO);
        CtlDropListSelectValue(Child(CHILD_VOICES), voices);
    }

    void SelectTextLanguage(u32 language) {
        // Choosing the current language again must not set it anew.
        if (language == UiLanguageGetChosen(UI_LANGUAGE_TEXT))
            return;
        if (!UiLanguageTrySet(language, UI_LANGUAGE_TEXT))
            return ShowRefusal(language, UI_LANGUAGE_TEXT);
        // Reached only after the text language was accepted, so a refusal leaves the voices alone
        // too.
        if (PrGetFlag(PrFlagLanguageAudioMatchText))
            UiLanguageTrySet(language, UI_LANGUAGE_AUDIO);
    }
    // `selected` is a language or SAME_AS_TEXT. If the language isn't available, nothing changes.
    void SelectVoiceLanguage(u32 selected) {
        // Kept so that a refusal can restore the flag.
        const bool didMatchText = PrGetFlag(PrFlagLanguageAudioMatchText);
        const bool shouldMatchText = selected == SAME_AS_TEXT;
        if (didMatchText && shouldMatchText)
            return;
        // Written before the language is set, because ShowLanguages reads this flag to decide
        // which voices entry to select.
        PrSetFlag(PrFlagLanguageAudioMatchText, shouldMatchText);
        const u32 language = shouldMatchText ? UiLanguageGetChosen(UI_LANGUAGE_TEXT) : selected;
        // If the voices already speak the language, only the flag changes. With text and voices
        // both at 2 and the flag set, choosing 2 clears the flag and sets no language.
        const bool isCurrent = language == UiLanguageGetChosen(UI_LANGUAGE_AUDIO);
        const bool isRefused = !isCurrent && !UiLanguageTrySet(language, UI_LANGUAGE_AUDIO);
        if (isRefused) {
            PrSetFlag(PrFlagLanguageAudioMatchText, didMatchText);    // before ShowRefusal selects the old entry again
            ShowRefusal(language, UI_LANGUAGE_AUDIO);
        }
    }
    // Says why the language isn't available, and selects the current one again.
    void ShowRefusal(u32 language, u32 kind) {
        enum : u32 { TEXT_NOT_HERE = 1382, TEXT_NOT_IN_STORE = 40930 };
        UiLanguageReason reason;
        // Called for the reason, not for the answer: the caller already knows that the language
        // was refused.
        UiLanguageIsAllowed(language, kind, &reason);
        // The list still shows the refused entry, so it is corrected even when no message follows.
        ShowLanguages();
        u32 text = 0;
        if (reason == UiLanguageReason::NotHere)
            text = TEXT_NOT_HERE;
        else if (reason == UiLanguageReason::NotInStore)
            text = TEXT_NOT_IN_STORE;
        // Any other reason leaves `text` at 0, and then no box appears.
        if (text)
            UiMessageBoxCreate(frame, CHILD_REFUSED,
                               TextEncodeIdArgs(text, {{TextEncoded1, LangGetName(language)}}));
    }
};

}  // namespace

intptr_t DlgOptGeneralProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<COptGeneral>(msg, a, b);
}
