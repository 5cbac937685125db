#include "Base/rtl/File.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliEvent.h"
#include "Game/Const/ConstChapter.h"
#include "Ui/Controls/UiCardSelect.h"
#include "Ui/Controls/UiCtlUrl.h"
#include "Ui/Pregame/CharCreate.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiChModel.h"
#include "Ui/Pregame/UiPortrait.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCharModel.h"
#include "Ui/UiCtl.h"
#include "Ui/UiSkin.h"

// The pages on which the player selects a card: the character's type, campaign, profession and sex.

namespace {

constexpr u32 CHILD_CARDS = 0;

void CreateCards(HFrame page, const UiCardLayout& layout) {
    if (HFrame previous = FrameGetChild(page, CHILD_CARDS))
        FrameDestroy(previous);
    HFrame cards = FrameCreate(page, FRAME_STYLE_FILL, CHILD_CARDS, UiCardSelectProc, &layout);
    FrameSetFont(cards, UI_FONT_BANNER);
    FrameSetPriority(cards, -1);
}

class CTypePage : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 titleText = 379;
        AddButton(CHILD_BACK, UI_TEXT_BACK, CTL_BTN_CANCEL, u"Back");
        AddButton(CHILD_NEXT, UI_TEXT_NEXT, CTL_BTN_DEFAULT, u"Next");
        FrameCreate(frame, CENTRED, CHILD_TITLE, UiTitleTextProc, TextEncodeId(titleText), u"Title");
        CreateTypeCards();
        HandleDialogKeys();
    }
    void OnContentBuilt(const FrameContentMsg& content) override { UiDrawBottomShadow(frame, content); }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnShow(bool shown) override {
        if (shown)
            Send(CHILD_CARDS, UI_CARDS_REVEAL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_CARDS && notify.code == UI_CARDS_NOTIFY_HOVER)
            return UiFadeTo(Child(FIRST_NOTE + notify.a.U32()), bool(notify.b), 0.5f);
        const bool isButtonClick = (notify.childId == CHILD_BACK || notify.childId == CHILD_NEXT) &&
                                   notify.code == CTL_BTN_NOTIFY_CLICK;
        const bool isDoubleClick =
            notify.childId == CHILD_CARDS && notify.code == UI_CARDS_NOTIFY_PICKED && notify.b;
        if (!isButtonClick && !isDoubleClick)
            return;
        if (isButtonClick)
            UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        if (notify.childId == CHILD_BACK)
            FrameNotifyParent(frame, CHAR_KIND_NOTIFY_BACK);
        else
            FrameNotifyParent(frame, CHAR_KIND_NOTIFY_NEXT, Send(CHILD_CARDS, UI_CARDS_GET_SELECTED));
    }

private:
    enum : u32 { CHILD_TITLE = 1, CHILD_BACK = 3, CHILD_NEXT, FIRST_NOTE };
    static constexpr u32 CENTRED = CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;

    // Creates a card for each type of character. A type that the account can't create is disabled, and has a note that
    // explains why. Keeps the selection if possible.
    void CreateTypeCards() {
        enum : u32 { TEXT_ROLEPLAY = 380, TEXT_PVP = 382, TEXT_NO_ROLEPLAY = 384, TEXT_NO_PVP = 85988 };
        const s32 selected = Child(CHILD_CARDS) ? s32(Send(CHILD_CARDS, UI_CARDS_GET_SELECTED)) : -1;
        CreateCards(frame, {.width = 0.6f, .height = 0.6f, .endDepth = -0.2f, .middleDepth = 0, .captionDivisor = 1,
                            .slots = 4});
        const struct { bool isAllowed; u32 image, caption, note; const char16_t* noteName; } types[] = {
            {MsCliCanCreatePvm(), UI_FILE_CARD_ROLEPLAY, TEXT_ROLEPLAY, TEXT_NO_ROLEPLAY, u"TxtPvmRestrict"},
            {MsCliCanCreatePvp(), UI_FILE_CARD_PVP, TEXT_PVP, TEXT_NO_PVP, u"TxtPvpRestrict"},
        };
        for (u32 i = 0; const auto& type : types) {
            const auto material = UiCardLoadMaterial(type.image, !type.isAllowed);
            const UiCard card = {
                .material = material.get(), .isEnabled = type.isAllowed, .caption = TextEncodeId(type.caption)};
            Send(CHILD_CARDS, UI_CARDS_ADD, &card);
            Close(FIRST_NOTE + i);
            if (!type.isAllowed) {
                HFrame note = AddText(FIRST_NOTE + i, TextEncodeId(type.note), CENTRED, type.noteName);
                FrameAddProc(note, UiCtlTipProc);
                FrameSetAlpha(note, 0);
            }
            ++i;
        }
        s32 newSelection = -1;
        if (selected >= 0 && types[selected].isAllowed)
            newSelection = selected;
        else if (types[0].isAllowed)
            newSelection = 0;
        else if (types[1].isAllowed)
            newSelection = 1;
        Send(CHILD_CARDS, UI_CARDS_SELECT, newSelection);
        FrameApplyForm(frame, u"CharCreate-PvpPvm");
    }

public:
    static constexpr UiMessage<CTypePage> MESSAGES[] = {{UI_MSG_ACCOUNT_CAMPAIGNS, &CTypePage::CreateTypeCards}};
};

// A page with cards. ApplyCard is called when the player selects one.
class CCardPage : public CCrPage {
public:
    void OnShow(bool shown) override {
        if (shown)
            Send(CHILD_CARDS, UI_CARDS_REVEAL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_CARDS || notify.code != UI_CARDS_NOTIFY_PICKED)
            return;
        ApplyCard(notify.a.U32());
        if (notify.b)
            FrameNotifyParent(frame, CR_PAGE_NOTIFY_NEXT);
    }

protected:
    ~CCardPage() = default;
    virtual void ApplyCard(u32 index) = 0;
};

// Advertises a campaign that the account doesn't have. Create parameter: its index.
class CAdvertisement : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_NOT_OWNED = 181, LINK_SHOP = 11 };
        m_image = UI_FILES_CAMPAIGN_POSTER[param.U32()];
        AddButton(CHILD_OK, UI_TEXT_OK, CTL_BTN_DEFAULT | CTL_BTN_CANCEL, u"Ok");
        UiStyleText(AddText(CHILD_TEXT, TextEncodeId(TEXT_NOT_OWNED), CTL_TEXT_CENTRE, u"ComingSoon"), UI_FONT_HEADING,
                    UI_WHITE);
        FrameSetFont(FrameCreate(frame, CTL_TEXT_CENTRE, CHILD_URL, UiCtlUrlProc, LINK_SHOP, u"Url"), UI_FONT_HEADING);
        FrameApplyForm(frame, u"CharCreate-AdVarnhold");
        HandleDialogKeys();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            FrameAddTextureQuad(frame, content.client, FileIdToName(m_image), {1024, 512}, {0, 0}, {798, 512},
                                UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_OK && notify.code == CTL_BTN_NOTIFY_CLICK)
            FrameDestroy(frame);
    }

private:
    enum : u32 { CHILD_TEXT, CHILD_OK = 2, CHILD_URL };
    u32 m_image = 0;
};

class CCampaignPage : public CCardPage {
public:
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_CARDS || notify.code != UI_CARDS_NOTIFY_DISABLED)
            return CCardPage::OnChildNotify(notify);
        FrameCreate(frame, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, CHILD_ADVERTISEMENT, UiDialog<CAdvertisement>,
                    notify.a, u"Advertisement");
        FrameApplyForm(frame, u"CharCreate-Chapter");
    }

    void OnCampaignsChanged() { CreateCampaignCards(m_context->GetCampaign() - 1); }
    static constexpr UiMessage<CCampaignPage> MESSAGES[] = {
        {UI_MSG_ACCOUNT_CAMPAIGNS, &CCampaignPage::OnCampaignsChanged}};

private:
    static constexpr u32 CHILD_ADVERTISEMENT = 1, NONE = ~0u;

    void Build() override { CreateCampaignCards(NONE); }
    void ApplyCard(u32 index) override { m_context->SetCampaign(index + 1); }

    // Creates the cards. Keeps the selected campaign if the account has it, or selects the newest one that the account
    // has.
    void CreateCampaignCards(u32 selected) {
        CreateCards(frame, {.width = 0.5f, .height = 0.5f, .endDepth = 0, .middleDepth = 0.5f, .captionDivisor = 1,
                            .slots = 5});
        u32 newest = 0;
        bool isSelectedOwned = false;
        for (u32 i = 0; i < CR_CAMPAIGN_COUNT; ++i) {
            const bool isOwned = m_context->GetCampaignMask() & 2u << i;
            const auto material = UiCardLoadMaterial(UI_FILES_CAMPAIGN_CARD[i], !isOwned);
            const UiCard card = {.material = material.get(), .isEnabled = isOwned,
                                 .caption = TextEncodeId(ConstChapterGetText1(i + 1))};
            Send(CHILD_CARDS, UI_CARDS_ADD, &card);
            newest = isOwned ? i : newest;
            isSelectedOwned |= isOwned && i == selected;
        }
        Send(CHILD_CARDS, UI_CARDS_SELECT, isSelectedOwned ? selected : newest);
        if (!isSelectedOwned)
            ApplyCard(newest);
    }
};

class CProfessionPage : public CCardPage {
public:
    // Shows the profession's name separately in languages whose captions are hard to read on the cards.
    void OnLanguageChanged(const FrameLanguageMsg& changed) override {
        const u32 language = changed.language;
        FrameShow(Child(CHILD_NAME), language == TextKorean || language == TextChineseTraditional ||
                                         language == TextChineseSimplified || language == TextJapanese);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr f32 bottomMargin = 68;
        const FrameSize text = FrameGetDesiredSize(Child(CHILD_DESCRIPTION), {size.width / 2, size.height});
        FrameSetRect(Child(CHILD_DESCRIPTION), {(size.width - text.width) / 2, bottomMargin}, text);
    }

    // Creates a card for each profession that the selected campaign has.
    intptr_t CreateProfessionCards(FrameArg = {}, FrameArg = {}) {
        CreateCards(frame, {.width = 0.33297f, .height = 1.3f, .endDepth = 0, .middleDepth = 0.98899f,
                            .captionDivisor = 1, .slots = m_context->GetCampaign() == 1 ? 8u : 10u});
        m_professions.clear();
        // If this campaign doesn't have the current profession, the context has just requested the first one.
        const u32 selected =
            m_context->IsProfessionAllowed(m_context->GetProfession()) ? m_context->GetProfession() : 1;
        for (u32 profession = 1; profession < PROFESSION_COUNT; ++profession) {
            if (!m_context->IsProfessionAllowed(profession))
                continue;
            const auto material = UiCardLoadMaterial(UI_FILES_PROFESSION_CARD[profession - 1]);
            const UiCard card = {material.get(), true, {0, 0, 0.8984375f, 0.876953125f},
                                 TextEncodeId(ConstCharGetProfessionShortName(profession)), true};
            Send(CHILD_CARDS, UI_CARDS_ADD, &card);
            m_professions.push_back(profession);
        }
        Send(CHILD_CARDS, UI_CARDS_SELECT, std::ranges::find(m_professions, selected) - m_professions.begin());
        return UpdateDescription();
    }
    // Shows the name and the description of the selected profession.
    intptr_t UpdateDescription(FrameArg = {}, FrameArg = {}) {
        constexpr u32 descriptions[PROFESSION_COUNT] = {1, 425, 428, 429, 430, 431, 432, 426, 427, 31546, 31547};
        const u32 profession = m_context->GetProfession();
        const char16_t* name = TextEncodeId(profession ? ConstCharGetProfessionName(profession) : u32(UI_TEXT_EMPTY));
        CtlTextSetText(Child(CHILD_NAME), name);
        CtlTextSetText(Child(CHILD_DESCRIPTION), TextEncodeIdArgs(descriptions[profession], {{TextCoded1, name}}));
        return 0;
    }
    static constexpr UiMessage<CProfessionPage> MESSAGES[] = {
        {CR_NOTICE_CAMPAIGN, &CProfessionPage::CreateProfessionCards},
        {CR_NOTICE_SEX, &CProfessionPage::UpdateDescription},
        {CR_NOTICE_PROFESSION, &CProfessionPage::UpdateDescription}};

private:
    enum : u32 { CHILD_DESCRIPTION = 1, CHILD_NAME };
    std::vector<u32> m_professions;               // by card

    void Build() override {
        constexpr u32 centred = CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
        FrameAddProc(AddText(CHILD_DESCRIPTION, nullptr, centred | FRAME_STYLE_RELAYOUT_PARENT), UiCtlTipProc);
        FrameSetFont(Child(CHILD_DESCRIPTION), UI_FONT_LABEL);
        FrameAddProc(AddText(CHILD_NAME, nullptr, centred, u"Name"), UiCtlTipProc);
        FrameSetFont(Child(CHILD_NAME), UI_FONT_HEADING);
        CreateProfessionCards();
        FrameApplyForm(frame, u"CharCreate-Profession");
        OnLanguageChanged({TextGetLanguage()});
    }
    void ApplyCard(u32 index) override { m_context->RequestProfession(m_professions[index]); }
};

class CSexPage : public CCardPage {
public:
    CSexPage() { UiCharModelAcquireLights(); }
    ~CSexPage() { UiCharModelReleaseLights(); }

    void OnShow(bool shown) override {
        if (shown)
            UpdateModels();                       // the appearances may have changed on a later page
        CCardPage::OnShow(shown);
    }
    // Draws both characters, and uses the results as the images of the cards.
    void OnRender(f32 seconds) override {
        if (!FrameIsVisible(frame))
            return;
        for (u32 sex = 0; sex < 2; ++sex) {
            AnimatedCard& card = m_cards[sex];
            card.model.Tick(seconds);
            const auto chestLocation = card.model.FindLocation(MODEL_AT_MIDDLE);
            const auto renderedModels = chestLocation ? std::span(card.model.Rendered()) : std::span<const HGrModel>();
            UiCharModelBindLights(renderedModels.data(), u32(renderedModels.size()));
            const Vec3 chestPosition = chestLocation ? chestLocation->position : Vec3{};
            const UiPortrait::Camera camera = {chestPosition + Vec3{0, 67.06707f, 1.401402f},
                                               chestPosition + Vec3{0, 0, 0.700701f}, 0.312607f};
            if (HGrMaterial material = card.portrait.Draw(renderedModels, camera, card.backdrop.get()))
                Send(CHILD_CARDS, UI_CARDS_SET_MATERIAL, sex, material);
        }
    }

    void UpdateModels() {
        for (u32 sex = 0; sex < 2; ++sex) {
            m_cards[sex].model.SetAppearance(m_context->GetAppearanceForSex(sex));
            m_cards[sex].model.SetDefaultItems(m_context->GetCampaign(), m_context->GetSlotColor(CR_HEAD));
        }
    }
    static constexpr UiMessage<CSexPage> MESSAGES[] = {{CR_NOTICE_CAMPAIGN, &CSexPage::UpdateModels},
                                                       {CR_NOTICE_PROFESSION, &CSexPage::UpdateModels}};

private:
    struct AnimatedCard {
        UiChModel  model;
        UiPortrait portrait{256, 512};
        HandlePtr<HGrModel> backdrop;
    } m_cards[2];

    void Build() override {
        constexpr u32 captions[] = {421, 420};
        CreateCards(frame, {.width = 0.4f, .height = 0.8f, .endDepth = -0.2f, .middleDepth = 0, .captionDivisor = 1,
                            .slots = 4});
        for (u32 sex = 0; sex < 2; ++sex) {
            m_cards[sex].backdrop = UiPortrait::CreateBackdrop(UI_FILES_SEX_CARD[sex]);
            const auto material = UiCardLoadMaterial(UI_FILES_SEX_CARD[sex]);
            const UiCard card = {.material = material.get(), .caption = TextEncodeId(captions[sex])};
            Send(CHILD_CARDS, UI_CARDS_ADD, &card);
        }
        Send(CHILD_CARDS, UI_CARDS_SELECT, m_context->GetSex());
        UpdateModels();
        RegisterMessages({FRAME_MSG_DRAW});
    }
    void ApplyCard(u32 index) override { m_context->SetSex(index); }
};

}  // namespace

intptr_t CharCreateKindProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CTypePage>(msg, a, b); }
intptr_t CrChapterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCampaignPage>(msg, a, b); }
intptr_t CrProfessionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CProfessionPage>(msg, a, b);
}
intptr_t CrSexProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSexPage>(msg, a, b); }
