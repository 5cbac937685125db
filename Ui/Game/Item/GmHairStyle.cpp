#include "Base/rtl/Random.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstChar.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmStylist.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiPage.h"

namespace {

// Account features that pay for a change of appearance. FEATURE_NEW_BODY pays for any change, and
// FEATURE_NEW_APPEARANCE for any that keeps the character's sex.
constexpr u32 FEATURE_NEW_APPEARANCE = 101, FEATURE_NEW_BODY = 102;

u32 GetField(u32 appearance, u32 field) { return CharCliUnpackAppearance(field, appearance); }
// Returns the appearance with another value in one field.
u32 WithField(u32 appearance, u32 field, u32 value) {
    return (appearance ^ CharCliPackAppearance(field, GetField(appearance, field))) |
           CharCliPackAppearance(field, value);
}

constexpr u32 BODY_SIZE_COUNT = 16;
// Converts between a stored size, which is a signed 4-bit number, and the slider's position from 0 to 15. The same
// calculation works in both directions.
u32 ToggleSizeOrigin(u32 size) { return (size + BODY_SIZE_COUNT / 2) % BODY_SIZE_COUNT; }

constexpr struct Picker {
    u32 field, label;
    const char16_t *name, *labelName;
    u32 maxOptions;                                 // the field can't store more
} PICKERS[] = {
    {CHAR_HAIR_STYLE, 84434, u"HairStylePicker", u"StyleLabel", 64},
    {CHAR_HAIR_COLOR, 84435, u"HairColorPicker", u"ColorLabel", 32},
    {CHAR_FACE, 84436, u"FacePicker", u"FaceLabel", 32},
    {CHAR_SKIN_COLOR, 84437, u"SkinColorPicker", u"SkinColorLabel", 32},
};

// Returns the number of faces of all campaigns together.
u32 CountFaces(u32 profession, u32 sex) {
    constexpr u32 campaigns = 3;                    // each has faces of its own
    u32 count = 0;
    for (u32 campaign = 0; campaign < campaigns; ++campaign)
        count += ConstCharGetAppearanceCount(CHAR_FACE, campaign, profession, sex);
    return count;
}
// Returns how many options there are for the character's profession and sex.
u32 CountOptions(u32 appearance, const Picker& picker) {
    const u32 profession = GetField(appearance, CHAR_PROFESSION);
    const u32 sex = GetField(appearance, CHAR_SEX);
    if (!profession || profession >= PROFESSION_COUNT)
        return 0;
    u32 count = 0;
    switch (picker.field) {
    case CHAR_HAIR_STYLE: count = ConstCharGetHairStyleTotal(profession, sex); break;
    case CHAR_HAIR_COLOR: count = ConstCharGetHairColorTotal(profession); break;
    case CHAR_SKIN_COLOR: count = ConstCharGetSkinColorTotal(profession); break;
    case CHAR_FACE: count = CountFaces(profession, sex); break;
    }
    return std::min(picker.maxOptions, count);
}

// Returns a mask with a bit for each hairstyle.
constexpr u64 HairStyles(std::initializer_list<u32> styles) {
    u64 mask = 0;
    for (u32 style : styles)
        mask |= u64(1) << style;
    return mask;
}

// Hairstyles with too little hair to show its colour, and the one that is shown instead.
struct BaldStyles {
    u32 profession, sex;
    u64 styles;                                     // a mask
    u32 replacement;

    bool Contain(u32 appearance) const {
        const bool isSameBody =
            profession == GetField(appearance, CHAR_PROFESSION) && sex == GetField(appearance, CHAR_SEX);
        return isSameBody && styles >> GetField(appearance, CHAR_HAIR_STYLE) & 1;
    }
};
constexpr BaldStyles BALD_STYLES[] = {
    {1, 0, HairStyles({0, 1, 21}), 3},
    {1, 1, HairStyles({20}), 10},
    {2, 0, HairStyles({17, 20}), 4},
    {2, 1, HairStyles({22}), 2},
    {3, 0, HairStyles({0, 4, 5, 6, 7, 8, 17, 18, 19}), 3},
    {3, 1, HairStyles({4}), 3},
    {4, 0, HairStyles({19}), 15},
    {8, 0, HairStyles({2}), 3},
    {9, 0, HairStyles({3}), 2},
    {10, 0, HairStyles({1}), 0},
    {10, 1, HairStyles({6}), 3},
};

// Returns the appearance with another hairstyle if the current one has too little hair to show its colour.
u32 WithVisibleHair(u32 appearance) {
    for (const BaldStyles& baldStyles : BALD_STYLES)
        if (baldStyles.Contain(appearance))
            return WithField(appearance, CHAR_HAIR_STYLE, baldStyles.replacement);
    return appearance;
}

class CHairStyle : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CHairStyle::ShowAvailableUses>(UI_MSG_ACCOUNT_FEATURE_CHANGED),
            On<&CHairStyle::OnEquipmentChanged>(UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textApply = 87740, textRandom = 34, textOtherSex = 84439, textShowHelm = 84440;
        m_original = StylistGetOwnAppearance();
        m_appearance = m_original;
        m_selectedOptions = m_original;
        FrameCreate(frame, CTL_BTN_CHECK, CHILD_SEX, UiCtlBtnProc, TextEncodeId(textOtherSex), u"CheckboxGender");
        FrameCreate(frame, CTL_BTN_CHECK, CHILD_HELM, UiCtlBtnProc, TextEncodeId(textShowHelm), u"CheckboxHelm");
        AddButton(CHILD_APPLY, textApply, 0, u"Apply");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, 0, u"Cancel");
        const HFrame randomButton = AddButton(CHILD_RANDOM, textRandom, 0, u"Random");
        FrameSetDoubleClicks(randomButton, FRAME_DOUBLE_CLICKS_ACCEPT);
        StylistCreatePreview(frame, CHILD_PREVIEW, DOLL_VIEW_PORTRAIT);
        FrameCreate(frame, 0, CHILD_INFO, CtlTextMlProc, {}, u"InfoText");
        FrameCreate(frame, 0, CHILD_COST, CtlTextMlProc, {}, u"CostText");
        AddPickers();
        AddSizeSlider();
        FrameApplyForm(frame, u"GmView-Hair");
        FillPickers();
        SetAppearance(m_appearance);
        ShowAvailableUses();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const bool isPicker = notify.childId >= CHILD_PICKERS && notify.childId < CHILD_PICKERS + std::size(PICKERS);
        const bool isSliderMoved = notify.code == CTL_SLIDER_NOTIFY_MOVE || notify.code == CTL_SLIDER_NOTIFY_DONE;
        if (isPicker) {
            if (notify.code == STYLIST_OPTIONS_NOTIFY_CLICK)
                SelectOption(PICKERS[notify.childId - CHILD_PICKERS].field, notify.a.U32());
        } else if (notify.childId == CHILD_SIZE && isSliderMoved) {
            SelectOption(CHAR_SIZE, ToggleSizeOrigin(notify.a.U32()), SHOW_AT_ONCE);
        } else if (notify.Is(CHILD_QUESTION, DLG_MSG_NOTIFY_YES)) {
            CharCliSendRequest90(m_appearance);     // changes the appearance
            ItemPlaySound(VENDOR_SOUND_BOUGHT);
            FrameDestroy(frame);
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            OnClick(notify.childId);
        }
    }

    // Creating a character takes time, so each picker gets one doll per frame, beginning with the selected option.
    void OnFrameUpdate(const FramePreDrawMsg&) override {
        bool isDone = true;
        for (u32 i = 0; i < std::size(PICKERS); ++i) {
            const u32 count = CountOptions(m_pickerAppearance, PICKERS[i]);
            const u32 selected = GetField(m_pickerAppearance, PICKERS[i].field);
            if (m_dollsPerPicker < count) {
                const u32 nextOption = (selected + m_dollsPerPicker) % count;
                ShowOption(i, nextOption);
            }
            if (m_dollsPerPicker + 1 < count)
                isDone = false;
        }
        ++m_dollsPerPicker;
        if (isDone)
            FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
    }

    void OnEquipmentChanged() { SetAppearance(m_appearance); }
    void ShowAvailableUses() {
        constexpr u32 textUsesLeft = 87540, textNoUses = 87739;
        const u32 appearanceUses = AcctCliGetFeatureAvailable(FEATURE_NEW_APPEARANCE);
        const u32 bodyUses = AcctCliGetFeatureAvailable(FEATURE_NEW_BODY);
        const u32 text = appearanceUses || bodyUses ? textUsesLeft : textNoUses;
        CtlTextMlSetText(Child(CHILD_INFO),
                         TextEncodeIdArgs(text, {{TextNum1, appearanceUses}, {TextNum2, bodyUses}}));
        ShowCost();
    }

private:
    enum : u32 {
        CHILD_APPLY, CHILD_CANCEL, CHILD_RANDOM = 3, CHILD_PREVIEW, CHILD_LABELS, CHILD_SIZE_LABEL = 9, CHILD_INFO,
        CHILD_COST, CHILD_SEX, CHILD_HELM, CHILD_PICKERS, CHILD_SIZE = 18, CHILD_QUESTION,
    };

    // Adds a label and a list of options for each feature that the player can choose.
    void AddPickers() {
        for (u32 i = 0; i < std::size(PICKERS); ++i) {
            AddText(CHILD_LABELS + i, TextEncodeId(PICKERS[i].label), 0, PICKERS[i].labelName);
            FrameCreate(frame, 0, CHILD_PICKERS + i, GmStylistOptionsProc, DOLL_VIEW_NONE, PICKERS[i].name);
            Send(CHILD_PICKERS + i, STYLIST_OPTIONS_SCROLL_TO_SELECTED);
        }
    }
    void AddSizeSlider() {
        constexpr u32 textSize = 84438;
        constexpr CtlRange sizes = {0, BODY_SIZE_COUNT - 1};
        AddText(CHILD_SIZE_LABEL, TextEncodeId(textSize), CTL_TEXT_MIDDLE, u"ScaleLabel");
        FrameCreate(frame, 0, CHILD_SIZE, UiSliderProc, {}, u"SizeSlider");
        Send(CHILD_SIZE, CTL_SLIDER_SET_RANGE, &sizes);
        Send(CHILD_SIZE, CTL_SLIDER_SET_POS, ToggleSizeOrigin(GetField(m_original, CHAR_SIZE)));
    }

    // Returns the account feature that pays for the selected change.
    u32 GetPayingFeature() const {
        const bool changesSex = GetField(m_appearance, CHAR_SEX) != GetField(m_original, CHAR_SEX);
        const bool hasOnlyNewBody =
            !AcctCliGetFeatureAvailable(FEATURE_NEW_APPEARANCE) && AcctCliGetFeatureAvailable(FEATURE_NEW_BODY);
        return changesSex || hasOnlyNewBody ? FEATURE_NEW_BODY : FEATURE_NEW_APPEARANCE;
    }

    void OnClick(u32 child) {
        switch (child) {
        case CHILD_CANCEL: return FrameDestroy(frame);
        case CHILD_HELM: return SetAppearance(m_appearance);        // dresses the doll again, with or without the helm
        case CHILD_SEX: return ChangeSex();
        case CHILD_RANDOM: return SelectRandomOptions();
        case CHILD_APPLY: return AskToApply();
        }
    }
    // Asks the player to confirm the change, or explains that the account can't pay for it.
    void AskToApply() {
        enum : u32 { TEXT_NO_USE_LEFT = 87741, ASK_NEW_APPEARANCE = 87543, ASK_NEW_BODY = 87544 };
        const u32 feature = GetPayingFeature();
        if (!AcctCliGetFeatureAvailable(feature))
            UiAsk(frame, CHILD_QUESTION, TextEncodeId(TEXT_NO_USE_LEFT), UI_ASK_OK | FRAME_STYLE_MODAL);
        else
            Ask(CHILD_QUESTION, TextEncodeId(feature == FEATURE_NEW_APPEARANCE ? ASK_NEW_APPEARANCE : ASK_NEW_BODY));
    }

    // Switches the character to the sex that the checkbox selects. This sex may have fewer options: if it lacks the
    // selected one, its last option is used.
    void ChangeSex() {
        const bool isOtherSex = Send(CHILD_SEX, CTL_BTN_IS_CHECKED);
        m_appearance = WithField(m_selectedOptions, CHAR_SEX, GetField(m_original, CHAR_SEX) ^ u32(isOtherSex));
        for (const Picker& picker : PICKERS) {
            const u32 count = CountOptions(m_appearance, picker);
            if (!count)
                continue;
            const u32 option = std::min(GetField(m_appearance, picker.field), count - 1);
            m_appearance = WithField(m_appearance, picker.field, option);
        }
        FillPickers();
        SetAppearance(m_appearance);
    }
    void SelectRandomOptions() {
        for (const Picker& picker : PICKERS) {
            if (const u32 count = CountOptions(m_appearance, picker))
                m_appearance = WithField(m_appearance, picker.field, RandomRange(0, count));
        }
        m_selectedOptions = m_appearance;
        SetAppearance(m_appearance);
    }

    // Sets the number of options. OnFrameUpdate creates their dolls.
    void FillPickers() {
        for (u32 i = 0; i < std::size(PICKERS); ++i)
            Send(CHILD_PICKERS + i, STYLIST_OPTIONS_SET_COUNT, CountOptions(m_appearance, PICKERS[i]));
        m_pickerAppearance = m_appearance;
        m_dollsPerPicker = 0;
        RegisterMessages({FRAME_MSG_PRE_DRAW});
    }

    // Shows the character as it was when the window was opened, with only the sex and this option changed.
    void ShowOption(u32 picker, u32 option) const {
        constexpr DollFocus portrait = {DOLL_VIEW_PORTRAIT, true};
        const HFrame tile = HFrame(Send(CHILD_PICKERS + picker, STYLIST_OPTIONS_GET_TILE, option));
        const u32 field = PICKERS[picker].field;
        const u32 originalWithSex = WithField(m_original, CHAR_SEX, GetField(m_appearance, CHAR_SEX));
        u32 appearance = WithField(originalWithSex, field, option);
        if (field == CHAR_HAIR_COLOR)
            appearance = WithVisibleHair(appearance);
        FrameSendMessage(tile, DOLL_SET_APPEARANCE, appearance);
        FrameSendMessage(tile, DOLL_FOCUS, &portrait);
        StylistFadeIn(tile);
    }

    // The doll fades in after a change, except while the player drags the slider for the size.
    enum Transition { FADE_IN, SHOW_AT_ONCE };

    void SelectOption(u32 field, u32 value, Transition transition = FADE_IN) {
        m_selectedOptions = WithField(m_selectedOptions, field, value);
        SetAppearance(WithField(m_appearance, field, value), transition);
    }
    // Shows the new appearance and its cost. Without a change, there is nothing to apply or to pay.
    void SetAppearance(u32 appearance, Transition transition = FADE_IN) {
        m_appearance = appearance;
        for (u32 i = 0; i < std::size(PICKERS); ++i)
            Send(CHILD_PICKERS + i, STYLIST_OPTIONS_SELECT, GetField(appearance, PICKERS[i].field));
        StylistDressDoll(Child(CHILD_PREVIEW), GetShownSlots(), STYLIST_TOWN);
        Send(CHILD_PREVIEW, DOLL_SET_APPEARANCE, appearance);
        if (transition == FADE_IN)
            StylistFadeIn(Child(CHILD_PREVIEW));
        ShowCost();
        FrameShow(Child(CHILD_COST), appearance != m_original);
        Enable(CHILD_APPLY, appearance != m_original);
    }
    // The doll only wears something on its head if the player has ticked the checkbox for headgear.
    u32 GetShownSlots() const {
        constexpr u32 allSlots = ~0u;
        constexpr u32 headSlots = 1u << EQUIP_HEAD | 1u << EQUIP_COSTUME_HEAD;
        return Send(CHILD_HELM, CTL_BTN_IS_CHECKED) ? allSlots : ~headSlots;
    }
    void ShowCost() {
        constexpr u32 textCostsNewAppearance = 87541, textCostsNewBody = 87542;
        const bool costsAppearance = GetPayingFeature() == FEATURE_NEW_APPEARANCE;
        CtlTextMlSetText(Child(CHILD_COST), TextEncodeId(costsAppearance ? textCostsNewAppearance : textCostsNewBody));
    }

    u32 m_original = 0;                             // the character's appearance when the window was opened
    u32 m_appearance = 0;                           // the new appearance
    u32 m_selectedOptions = 0;                      // the same, but with options that the new sex doesn't have
    u32 m_pickerAppearance = 0;                     // the new appearance when the pickers were filled
    u32 m_dollsPerPicker = 0;                       // created so far; pickers with fewer options are already complete
};

}  // namespace

intptr_t GmHairStyleProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHairStyle>(msg, a, b); }
