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

// Features of the account that pay for a change. The second pays for any, the first not for another sex.
constexpr u32 FEATURE_NEW_LOOK = 101, FEATURE_NEW_BODY = 102;

u32 Get(u32 word, u32 field) { return CharCliUnpackAppearance(field, word); }
u32 With(u32 word, u32 field, u32 value) {
    return (word ^ CharCliPackAppearance(field, Get(word, field))) | CharCliPackAppearance(field, value);
}

// The size is stored from -8 to 7; the slider has 0 to 15.
constexpr u32 SIZES_OF_BODY = 16;
u32 ToggleSizeOrigin(u32 size) { return (size + SIZES_OF_BODY / 2) % SIZES_OF_BODY; }

constexpr struct Picker {
    u32 field, label;
    const char16_t *name, *labelName;
    u32 most;                                       // options that its field has room for
} PICKERS[] = {
    {CHAR_HAIR_STYLE, 84434, u"HairStylePicker", u"StyleLabel", 64},
    {CHAR_HAIR_COLOR, 84435, u"HairColorPicker", u"ColorLabel", 32},
    {CHAR_FACE, 84436, u"FacePicker", u"FaceLabel", 32},
    {CHAR_SKIN_COLOR, 84437, u"SkinColorPicker", u"SkinColorLabel", 32},
};

u32 OptionsOfCampaigns(u32 word, u32 field) {
    constexpr u32 campaigns = 3;
    u32 count = 0;
    for (u32 campaign = 0; campaign < campaigns; ++campaign)
        count += ConstCharGetAppearanceCount(field, campaign, Get(word, CHAR_PROFESSION), Get(word, CHAR_SEX));
    return count;
}
u32 Options(u32 word, const Picker& picker) {
    const u32 profession = Get(word, CHAR_PROFESSION);
    if (!profession || profession >= PROFESSION_COUNT)
        return 0;
    return std::min(picker.most, picker.field == CHAR_HAIR_STYLE
                                     ? ConstCharGetHairStyleTotal(profession, Get(word, CHAR_SEX))
                                 : picker.field == CHAR_HAIR_COLOR ? ConstCharGetHairColorTotal(profession)
                                 : picker.field == CHAR_SKIN_COLOR ? ConstCharGetSkinColorTotal(profession)
                                                                   : OptionsOfCampaigns(word, CHAR_FACE));
}

// Some styles have too little hair to show a colour.
u32 WithVisibleHair(u32 word) {
    constexpr struct { u32 profession, sex; u64 styles; u32 instead; } rows[] = {
        {4, 0, 1 << 19, 15}, {3, 0, 1 << 0 | 0x1F << 4 | 7 << 17, 3}, {3, 1, 1 << 4, 3}, {1, 0, 3 | 1 << 21, 3},
        {1, 1, 1 << 20, 10}, {2, 0, 1 << 17 | 1 << 20, 4},            {2, 1, 1 << 22, 2}, {10, 0, 1 << 1, 0},
        {10, 1, 1 << 6, 3},  {8, 0, 1 << 2, 3},                       {9, 0, 1 << 3, 2},
    };
    for (const auto& row : rows) {
        if (row.profession == Get(word, CHAR_PROFESSION) && row.sex == Get(word, CHAR_SEX) &&
            row.styles >> Get(word, CHAR_HAIR_STYLE) & 1)
            return With(word, CHAR_HAIR_STYLE, row.instead);
    }
    return word;
}

class CHairStyle : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 apply = 87740, random = 34, size = 84438, otherSex = 84439, showHelm = 84440;
        constexpr CtlRange sizes = {0, SIZES_OF_BODY - 1};
        m_own = m_word = m_chosen = StylistOwnAppearance();
        FrameCreate(frame, CTL_BTN_CHECK, CHILD_SEX, UiCtlBtnProc, TextEncodeId(otherSex), u"CheckboxGender");
        FrameCreate(frame, CTL_BTN_CHECK, CHILD_HELM, UiCtlBtnProc, TextEncodeId(showHelm), u"CheckboxHelm");
        AddButton(CHILD_APPLY, apply, 0, u"Apply");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, 0, u"Cancel");
        FrameSetDoubleClicks(AddButton(CHILD_RANDOM, random, 0, u"Random"), FRAME_DOUBLE_CLICKS_ACCEPT);
        StylistCreatePreview(frame, CHILD_PREVIEW, DOLL_VIEW_PORTRAIT);
        FrameCreate(frame, 0, CHILD_INFO, CtlTextMlProc, {}, u"InfoText");
        FrameCreate(frame, 0, CHILD_COST, CtlTextMlProc, {}, u"CostText");
        for (u32 i = 0; i < std::size(PICKERS); ++i) {
            AddText(CHILD_LABELS + i, TextEncodeId(PICKERS[i].label), 0, PICKERS[i].labelName);
            FrameCreate(frame, 0, CHILD_PICKERS + i, GmStylistOptionsProc, DOLL_VIEW_NONE, PICKERS[i].name);
            Send(CHILD_PICKERS + i, STYLIST_OPTIONS_SCROLL_TO_SELECTED);
        }
        AddText(CHILD_SIZE_LABEL, TextEncodeId(size), CTL_TEXT_MIDDLE, u"ScaleLabel");
        FrameCreate(frame, 0, CHILD_SIZE, UiSliderProc, {}, u"SizeSlider");
        Send(CHILD_SIZE, CTL_SLIDER_SET_RANGE, &sizes);
        Send(CHILD_SIZE, CTL_SLIDER_SET_POS, ToggleSizeOrigin(Get(m_own, CHAR_SIZE)));
        FrameApplyForm(frame, u"GmView-Hair");
        FillPickers();
        Change(m_word);
        ShowUses();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (const u32 picker = notify.childId - CHILD_PICKERS; picker < std::size(PICKERS)) {
            if (notify.code == STYLIST_OPTIONS_NOTIFY_CLICK)
                Choose(PICKERS[picker].field, notify.a.U32());
        } else if (notify.childId == CHILD_SIZE && notify.code >= CTL_SLIDER_NOTIFY_MOVE) {
            Choose(CHAR_SIZE, ToggleSizeOrigin(notify.a.U32()), false);
        } else if (notify.childId == CHILD_QUESTION && notify.code == DLG_MSG_NOTIFY_YES) {
            CharCliSendRequest90(m_word);
            ItemPlaySound(VENDOR_SOUND_BOUGHT);
            FrameDestroy(frame);
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            OnClick(notify.childId);
        }
    }

    // A figure takes time to make, so each row gets one in a frame, from the chosen option on.
    void OnFrameUpdate(const FramePreDrawMsg&) override {
        bool isDone = true;
        for (u32 i = 0; i < std::size(PICKERS); ++i) {
            const u32 count = Options(m_filledFor, PICKERS[i]);
            if (m_shownOptions < count)
                ShowOption(i, (Get(m_filledFor, PICKERS[i].field) + m_shownOptions) % count);
            isDone &= m_shownOptions + 1 >= count;
        }
        ++m_shownOptions;
        if (isDone)
            FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
    }

    void OnEquipment() { Change(m_word); }
    void ShowUses() {
        constexpr u32 usesLeft = 87540, noUses = 87739;
        const u32 looks = AcctCliGetFeatureAvailable(FEATURE_NEW_LOOK),
                  bodies = AcctCliGetFeatureAvailable(FEATURE_NEW_BODY);
        CtlTextMlSetText(Child(CHILD_INFO), TextEncodeIdArgs(looks || bodies ? usesLeft : noUses,
                                                             {{TextNum1, looks}, {TextNum2, bodies}}));
        ShowCost();
    }
    static constexpr UiMessage<CHairStyle> MESSAGES[] = {{UI_MSG_ACCOUNT_FEATURE_CHANGED, &CHairStyle::ShowUses},
                                                         {UI_MSG_ITEM_EQUIPPED, &CHairStyle::OnEquipment},
                                                         {UI_MSG_ITEM_UNEQUIPPED, &CHairStyle::OnEquipment}};

private:
    enum : u32 {
        CHILD_APPLY, CHILD_CANCEL, CHILD_RANDOM = 3, CHILD_PREVIEW, CHILD_LABELS, CHILD_SIZE_LABEL = 9, CHILD_INFO,
        CHILD_COST, CHILD_SEX, CHILD_HELM, CHILD_PICKERS, CHILD_SIZE = 18, CHILD_QUESTION,
    };

    u32 PayingFeature() const {
        const bool isOtherSex = Get(m_word, CHAR_SEX) != Get(m_own, CHAR_SEX);
        const bool hasOnlyBodies =
            !AcctCliGetFeatureAvailable(FEATURE_NEW_LOOK) && AcctCliGetFeatureAvailable(FEATURE_NEW_BODY);
        return isOtherSex || hasOnlyBodies ? FEATURE_NEW_BODY : FEATURE_NEW_LOOK;
    }

    void OnClick(u32 child) {
        constexpr u32 reallyLook = 87543, reallyBody = 87544, noUseLeft = 87741;
        switch (child) {
        case CHILD_CANCEL: return FrameDestroy(frame);
        case CHILD_HELM: return Change(m_word);
        case CHILD_SEX:
            m_word = With(m_chosen, CHAR_SEX, Get(m_own, CHAR_SEX) ^ u32(Send(CHILD_SEX, CTL_BTN_IS_CHECKED)));
            for (const Picker& picker : PICKERS) {
                if (const u32 count = Options(m_word, picker))
                    m_word = With(m_word, picker.field, std::min(Get(m_word, picker.field), count - 1));
            }
            FillPickers();
            return Change(m_word);
        case CHILD_RANDOM:
            for (const Picker& picker : PICKERS) {
                if (const u32 count = Options(m_word, picker))
                    m_word = With(m_word, picker.field, RandomRange(0, count));
            }
            m_chosen = m_word;
            return Change(m_word);
        case CHILD_APPLY:
            if (!AcctCliGetFeatureAvailable(PayingFeature()))
                UiAsk(frame, CHILD_QUESTION, TextEncodeId(noUseLeft), UI_ASK_OK | FRAME_STYLE_MODAL);
            else
                Ask(CHILD_QUESTION, TextEncodeId(PayingFeature() == FEATURE_NEW_LOOK ? reallyLook : reallyBody));
        }
    }

    void FillPickers() {
        for (u32 i = 0; i < std::size(PICKERS); ++i)
            Send(CHILD_PICKERS + i, STYLIST_OPTIONS_SET_COUNT, Options(m_word, PICKERS[i]));
        m_filledFor = m_word;
        m_shownOptions = 0;
        RegisterMessages({FRAME_MSG_PRE_DRAW});
    }

    // The character as it is now, but for one thing.
    void ShowOption(u32 picker, u32 option) const {
        constexpr DollFocus portrait = {DOLL_VIEW_PORTRAIT, true};
        const HFrame tile = HFrame(Send(CHILD_PICKERS + picker, STYLIST_OPTIONS_GET_TILE, option));
        const u32 field = PICKERS[picker].field,
                  word = With(With(m_own, CHAR_SEX, Get(m_word, CHAR_SEX)), field, option);
        FrameSendMessage(tile, DOLL_SET_APPEARANCE, field == CHAR_HAIR_COLOR ? WithVisibleHair(word) : word);
        FrameSendMessage(tile, DOLL_FOCUS, &portrait);
        StylistFadeIn(tile);
    }

    void Choose(u32 field, u32 value, bool fades = true) {
        m_chosen = With(m_chosen, field, value);
        Change(With(m_word, field, value), fades);
    }
    void Change(u32 word, bool fades = true) {
        m_word = word;
        for (u32 i = 0; i < std::size(PICKERS); ++i)
            Send(CHILD_PICKERS + i, STYLIST_OPTIONS_SELECT, Get(word, PICKERS[i].field));
        constexpr u32 onHead = 1u << EQUIP_HEAD | 1u << EQUIP_COSTUME_HEAD;
        StylistDressDoll(Child(CHILD_PREVIEW), Send(CHILD_HELM, CTL_BTN_IS_CHECKED) ? ~0u : ~onHead, STYLIST_TOWN);
        Send(CHILD_PREVIEW, DOLL_SET_APPEARANCE, word);
        if (fades)
            StylistFadeIn(Child(CHILD_PREVIEW));
        ShowCost();
        FrameShow(Child(CHILD_COST), word != m_own);
        Enable(CHILD_APPLY, word != m_own);
    }
    void ShowCost() {
        constexpr u32 costsLook = 87541, costsBody = 87542;
        CtlTextMlSetText(Child(CHILD_COST), TextEncodeId(PayingFeature() == FEATURE_NEW_LOOK ? costsLook : costsBody));
    }

    u32 m_own = 0, m_word = 0;    // appearances: as it is, and as it will be
    u32 m_chosen = 0;    // the same with what only the other sex has
    u32 m_filledFor = 0, m_shownOptions = 0;        // of the rows: the choice when they were made, and figures in each
};

}  // namespace

intptr_t GmHairStyleProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHairStyle>(msg, a, b); }
