/*
 * Builds the pages of character creation that offer cards, and exports a frame procedure for each
 * at the end. A page puts a card control in child 0, adds its cards, selects one and then acts on
 * the control's notifications. The campaign, profession and sex pages share CCardPage, which
 * passes a picked card to ApplyCard and turns a double click into a request for the next page.
 * Their choices go to the context they share, whose notices make the pages rebuild or refresh
 * themselves. The type page doesn't use that context: it hands the chosen card's index to its
 * parent.
 */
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

// Each page with cards keeps the control at this id, so the ids of its other children start at 1.
constexpr u32 CHILD_CARDS = 0;

// Replaces the card control of a page. The old control has to go first because the new one takes
// the same child id. The new one starts without cards, so the caller must add them and select one
// again.
void CreateCards(HFrame page, const UiCardLayout& layout) {
    if (HFrame previous = FrameGetChild(page, CHILD_CARDS))
        FrameDestroy(previous);
    // The layout is passed by address, and callers give a temporary, so the pointer is valid only
    // until this function returns.
    HFrame cards = FrameCreate(page, FRAME_STYLE_FILL, CHILD_CARDS, UiCardSelectProc, &layout);
    FrameSetFont(cards, UI_FONT_BANNER);
    FrameSetPriority(cards, -1);
}

// The first page, on which the player chooses between the types of characters.
class CTypePage : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    // On this message, the cards are built again from fresh answers to MsCliCanCreatePvm and
    // MsCliCanCreatePvp.
    static constexpr auto Messages() { return UiMessages{On<&CTypePage::CreateTypeCards>(UI_MSG_ACCOUNT_CAMPAIGNS)}; }

    void OnCreate(FrameArg) override {
        constexpr u32 titleText = 379;
        AddButton(CHILD_BACK, UI_TEXT_BACK, CTL_BTN_CANCEL, u"Back");
        AddButton(CHILD_NEXT, UI_TEXT_NEXT, CTL_BTN_DEFAULT, u"Next");
        FrameCreate(frame, CENTRED, CHILD_TITLE, UiTitleTextProc, TextEncodeId(titleText), u"Title");
        // CreateTypeCards ends by applying the form, so the buttons and the title are created
        // before it.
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
        // The card's index comes in a, and whether the pointer is over it in b. Card 1, for
        // example, has the note FIRST_NOTE + 1 = 6.
        if (notify.Is(CHILD_CARDS, UI_CARDS_NOTIFY_HOVER)) {
            const bool isUnderPointer = bool(notify.b);
            return UiFadeTo(Child(FIRST_NOTE + notify.a.U32()), isUnderPointer, 0.5f);
        }
        const bool isBack = notify.Is(CHILD_BACK, CTL_BTN_NOTIFY_CLICK);
        const bool isNext = notify.Is(CHILD_NEXT, CTL_BTN_NOTIFY_CLICK);
        // A single click is reported as picked too, with b = 0. It only moves the selection, which
        // the control itself remembers.
        const bool isDoubleClick = notify.Is(CHILD_CARDS, UI_CARDS_NOTIFY_PICKED) && notify.b;
        if (isBack || isNext)
            UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        // Next carries the selected index, which is the type's position in the array of
        // CreateTypeCards: 0 for roleplaying, 1 for PvP.
        if (isBack)
            FrameNotifyParent(frame, CHAR_KIND_NOTIFY_BACK);
        else if (isNext || isDoubleClick)
            FrameNotifyParent(frame, CHAR_KIND_NOTIFY_NEXT, Send(CHILD_CARDS, UI_CARDS_GET_SELECTED));
    }

    // Creates a card for each type of character. A type that the account can't create is disabled. Keeps the selection
    // if possible.
    void CreateTypeCards() {
        enum : u32 { TEXT_ROLEPLAY = 380, TEXT_PVP = 382, TEXT_NO_ROLEPLAY = 384, TEXT_NO_PVP = 85988 };
        // Must be read before CreateCards destroys the old control. On the first call there is no
        // control yet, hence NONE.
        const s32 previous = Child(CHILD_CARDS) ? s32(Send(CHILD_CARDS, UI_CARDS_GET_SELECTED)) : NONE;
        CreateCards(frame, {.cardWidth = 0.6f, .cardHeight = 0.6f, .endDepth = -0.2f, .middleDepth = 0,
                            .captionDivisor = 1, .slots = 4});
        // The order of these entries fixes the card indexes, the ids of the notes and the number
        // that the parent receives.
        const Type types[] = {
            {MsCliCanCreatePvm(), UI_FILE_CARD_ROLEPLAY, TEXT_ROLEPLAY, TEXT_NO_ROLEPLAY, u"TxtPvmRestrict"},
            {MsCliCanCreatePvp(), UI_FILE_CARD_PVP, TEXT_PVP, TEXT_NO_PVP, u"TxtPvpRestrict"},
        };
        for (u32 i = 0; i < std::size(types); ++i)
            AddTypeCard(i, types[i]);
        Send(CHILD_CARDS, UI_CARDS_SELECT, ChooseType(types, previous));
        // Applied after every rebuild, because the card control and the notes are new frames.
        FrameApplyForm(frame, u"CharCreate-PvpPvm");
    }

private:
    // The notes take the ids from FIRST_NOTE up, here 5 and 6. Another fixed child must get an id
    // below them.
    enum : u32 { CHILD_TITLE = 1, CHILD_BACK = 3, CHILD_NEXT, FIRST_NOTE };
    static constexpr u32 CENTRED = CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
    static constexpr s32 NONE = -1;
    // Describes one card. The note and its name are used only if isAllowed is false.
    struct Type {
        bool isAllowed;                               // the account can create such characters
        u32 image, caption;
        u32 note;                                     // why it isn't allowed
        const char16_t* noteName;
    };

    // Adds the card and, if the type isn't allowed, a note that is visible while the pointer is over the card.
    void AddTypeCard(u32 index, const Type& type) {
        // The handle is kept in a local variable so that the raw pointer in the card stays valid
        // while the message is handled.
        const auto material = UiCardLoadMaterial(type.image, !type.isAllowed);
        const UiCard card = {
            .material = material.get(), .isEnabled = type.isAllowed, .caption = TextEncodeId(type.caption)};
        Send(CHILD_CARDS, UI_CARDS_ADD, &card);
        // Comes before the early return, so that a note from an earlier build disappears when its
        // type has become allowed.
        Close(FIRST_NOTE + index);
        if (type.isAllowed)
            return;
        HFrame note = AddText(FIRST_NOTE + index, TextEncodeId(type.note), CENTRED, type.noteName);
        FrameAddProc(note, UiCtlTipProc);
        // The note starts invisible. OnChildNotify fades it in and out as the pointer enters and
        // leaves the card.
        FrameSetAlpha(note, 0);
    }
    // Returns the previous selection if it is allowed, or else the first type that is.
    static s32 ChooseType(std::span<const Type> types, s32 previous) {
        // NONE has to be tested first: as a size_t, -1 would be an index far outside the array.
        if (previous != NONE && types[size_t(previous)].isAllowed)
            return previous;
        // If card 0 was selected but only card 1 is allowed now, this gives 1. If neither is
        // allowed, the result is NONE.
        const auto firstAllowed = std::ranges::find(types, true, &Type::isAllowed);
        return firstAllowed == types.end() ? NONE : s32(firstAllowed - types.begin());
    }
};

// A page with cards. ApplyCard is called when the player selects one.
class CCardPage : public CCrPage {
public:
    void OnShow(bool shown) override {
        if (shown)
            Send(CHILD_CARDS, UI_CARDS_REVEAL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_CARDS, UI_CARDS_NOTIFY_PICKED))
            return;
        // The choice reaches the context before the parent is told to go on, so whatever the
        // parent does next already builds on it.
        ApplyCard(notify.a.U32());
        const bool isDoubleClick = bool(notify.b);
        if (isDoubleClick)
            FrameNotifyParent(frame, CR_PAGE_NOTIFY_NEXT);
    }

protected:
    // Protected, so that outside code can't delete a page through a pointer to this class.
    ~CCardPage() = default;
    // The index counts the cards in the order in which they were added. Each page translates it:
    // the campaign page adds 1, the profession page looks it up in a list, and the sex page uses
    // it as it is.
    virtual void ApplyCard(u32 index) = 0;
};

// Advertises a campaign that the account doesn't have. Create parameter: its index.
class CAdvertisement : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_NOT_OWNED = 181, LINK_SHOP = 11 };
        // The parameter is the card's index from the notification in CCampaignPage, so it counts
        // from 0, unlike the campaign in the context.
        m_image = UI_FILES_CAMPAIGN_POSTER[param.U32()];
        // One button has both the default and the cancel role, so confirming and cancelling end in
        // the same notification.
        AddButton(CHILD_OK, UI_TEXT_OK, CTL_BTN_DEFAULT | CTL_BTN_CANCEL, u"Ok");
        UiStyleText(AddText(CHILD_TEXT, TextEncodeId(TEXT_NOT_OWNED), CTL_TEXT_CENTRE, u"ComingSoon"), UI_FONT_HEADING,
                    UI_WHITE);
        FrameSetFont(FrameCreate(frame, CTL_TEXT_CENTRE, CHILD_URL, UiCtlUrlProc, LINK_SHOP, u"Url"), UI_FONT_HEADING);
        FrameApplyForm(frame, u"CharCreate-AdVarnhold");
        HandleDialogKeys();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // Only the left 798 of the texture's 1024 columns are drawn, across the whole client area.
        if (UiIsBuilding(content, 0))
            FrameAddTextureQuad(frame, content.client, FileIdToName(m_image), {1024, 512}, {0, 0}, {798, 512},
                                UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The page destroys its own frame here, so nothing may use the page afterwards.
        if (notify.Is(CHILD_OK, CTL_BTN_NOTIFY_CLICK))
            FrameDestroy(frame);
    }

private:
    enum : u32 { CHILD_TEXT, CHILD_OK = 2, CHILD_URL };
    u32 m_image = 0;
};

// The page on which the player selects a campaign. Campaigns that the account lacks keep a
// disabled card, and a click on one opens an advertisement instead of changing the selection. The
// cards are rebuilt when the account's campaigns change.
class CCampaignPage : public CCardPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCampaignPage::OnCampaignsChanged>(UI_MSG_ACCOUNT_CAMPAIGNS),
        };
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_CARDS, UI_CARDS_NOTIFY_DISABLED))
            return CCardPage::OnChildNotify(notify);
        // The card's index is passed on as the create parameter. The dialog closes itself, so this
        // page doesn't handle its button.
        FrameCreate(frame, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, CHILD_ADVERTISEMENT, UiCtlInstance<CAdvertisement>,
                    notify.a, u"Advertisement");
        FrameApplyForm(frame, u"CharCreate-Chapter");
    }

    // The context counts from 1, so campaign 3 is passed on as card 2.
    void OnCampaignsChanged() { CreateCampaignCards(m_context->GetCampaign() - 1); }

private:
    // NONE is greater than any card index, so the range test in CreateCampaignCards rejects it.
    static constexpr u32 CHILD_ADVERTISEMENT = 1, NONE = ~0u;

    // With NONE, the page opens on the newest campaign that the account has, whatever the context
    // holds at that time.
    void Build() override { CreateCampaignCards(NONE); }
    void ApplyCard(u32 index) override { m_context->SetCampaign(index + 1); }

    // Campaigns are counted from 1, and cards from 0.
    bool IsOwned(u32 card) const {
        const u32 campaign = card + 1;
        // The shift is evaluated before the &, so this tests a single bit: card 2 is campaign 3,
        // whose bit is 1 << 3 = 8.
        return m_context->GetCampaignMask() & 1u << campaign;
    }
    // Takes the highest card whose bit is set: a mask of 6 has campaigns 1 and 2, which gives card
    // 1. The result is also 0 if no bit of a card is set.
    u32 FindNewestOwned() const {
        u32 newest = 0;
        for (u32 card = 0; card < CR_CAMPAIGN_COUNT; ++card)
            if (IsOwned(card))
                newest = card;
        return newest;
    }
    // Creates the cards. Keeps the selected campaign if the account has it, or selects the newest one that the account
    // has.
    void CreateCampaignCards(u32 selected) {
        CreateCards(frame, {.cardWidth = 0.5f, .cardHeight = 0.5f, .endDepth = 0, .middleDepth = 0.5f,
                            .captionDivisor = 1, .slots = 5});
        for (u32 i = 0; i < CR_CAMPAIGN_COUNT; ++i) {
            const auto material = UiCardLoadMaterial(UI_FILES_CAMPAIGN_CARD[i], !IsOwned(i));
            const UiCard card = {.material = material.get(), .isEnabled = IsOwned(i),
                                 .caption = TextEncodeId(ConstChapterGetText1(i + 1))};
            Send(CHILD_CARDS, UI_CARDS_ADD, &card);
        }
        // The range test has to come first. In IsOwned, NONE + 1 would wrap to campaign 0 and test
        // a bit that belongs to no card.
        const bool canKeepSelection = selected < CR_CAMPAIGN_COUNT && IsOwned(selected);
        if (canKeepSelection) {
            // The context already has this campaign. Applying it again would request the
            // profession from the server once more.
            Send(CHILD_CARDS, UI_CARDS_SELECT, selected);
            return;
        }
        const u32 newest = FindNewestOwned();
        Send(CHILD_CARDS, UI_CARDS_SELECT, newest);
        // The context must follow the new selection. SetCampaign also requests a profession that
        // the campaign allows and sends the notice that rebuilds the profession cards.
        ApplyCard(newest);
    }
};

// The page on which the player selects a profession. Only allowed professions get a card, so a
// card's index says nothing about its profession without m_professions. A click merely requests
// the profession; the texts change when CR_NOTICE_PROFESSION reports the server's answer.
class CProfessionPage : public CCardPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CProfessionPage::CreateProfessionCards>(CR_NOTICE_CAMPAIGN),
            On<&CProfessionPage::UpdateDescription>(CR_NOTICE_SEX, CR_NOTICE_PROFESSION),
        };
    }

    // Shows the profession's name separately in languages whose captions are hard to read on the cards.
    void OnLanguageChanged(const FrameLanguageMsg& changed) override {
        const u32 language = changed.language;
        FrameShow(Child(CHILD_NAME), language == TextKorean || language == TextChineseTraditional ||
                                         language == TextChineseSimplified || language == TextJapanese);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr f32 bottomMargin = 68;
        // The text may take up half the width and is then centred by its real size. In a page 800
        // wide it is measured against 400; if it needs 300, it starts at (800 - 300) / 2 = 250.
        const FrameSize text = FrameGetDesiredSize(Child(CHILD_DESCRIPTION), {size.width / 2, size.height});
        FrameSetRect(Child(CHILD_DESCRIPTION), {(size.width - text.width) / 2, bottomMargin}, text);
    }

    // Creates a card for each profession that the selected campaign has.
    void CreateProfessionCards() {
        const u32 slots = m_context->GetCampaign() == 1 ? 8 : 10;         // the first campaign has fewer professions
        CreateCards(frame, {.cardWidth = 0.33297f, .cardHeight = 1.3f, .endDepth = 0, .middleDepth = 0.98899f,
                            .captionDivisor = 1, .slots = slots});
        // Cleared together with the cards, since both must have the same order.
        m_professions.clear();
        // Starts at 1 because 0 means no profession, for which UpdateDescription shows an empty
        // name.
        for (u32 profession = 1; profession < PROFESSION_COUNT; ++profession)
            if (m_context->IsProfessionAllowed(profession))
                AddProfessionCard(profession);
        // If this campaign doesn't have the current profession, the context has just requested the first one.
        const u32 current = m_context->GetProfession();
        // GetProfession still returns the old profession until the server answers. The fallback
        // must be the same as in SetCampaign, or the selected card would differ from the requested
        // profession.
        const u32 selected = m_context->IsProfessionAllowed(current) ? current : 1;
        // Converts the profession to its card. If the list were 1, 2, 3, 7, profession 7 would be
        // card 3.
        Send(CHILD_CARDS, UI_CARDS_SELECT, std::ranges::find(m_professions, selected) - m_professions.begin());
        UpdateDescription();
    }
    // Shows the name and the description of the selected profession.
    void UpdateDescription() {
        // Indexed by profession, with entry 0 for none. The text ids don't follow the same order:
        // profession 2 has 428, but profession 7 has 426.
        constexpr u32 descriptions[PROFESSION_COUNT] = {1, 425, 428, 429, 430, 431, 432, 426, 427, 31546, 31547};
        const u32 profession = m_context->GetProfession();
        const char16_t* name = TextEncodeId(profession ? ConstCharGetProfessionName(profession) : u32(UI_TEXT_EMPTY));
        CtlTextSetText(Child(CHILD_NAME), name);
        // The encoded name is also an argument of the description, so both texts show the same
        // profession.
        CtlTextSetText(Child(CHILD_DESCRIPTION), TextEncodeIdArgs(descriptions[profession], {{TextEncoded1, name}}));
    }

private:
    enum : u32 { CHILD_DESCRIPTION = 1, CHILD_NAME };
    std::vector<u32> m_professions;               // by card

    void AddProfessionCard(u32 profession) {
        constexpr GrRect usedPartOfImage = {0, 0, 0.8984375f, 0.876953125f};
        // The array of images has no entry for profession 0, hence the - 1.
        const auto material = UiCardLoadMaterial(UI_FILES_PROFESSION_CARD[profession - 1]);
        const UiCard card = {.material = material.get(), .texture = usedPartOfImage,
                             .caption = TextEncodeId(ConstCharGetProfessionShortName(profession)),
                             .isCaptionVertical = true};
        Send(CHILD_CARDS, UI_CARDS_ADD, &card);
        // Must happen once for each added card, so that the position in the list equals the card's
        // index.
        m_professions.push_back(profession);
    }
    void Build() override {
        constexpr u32 centred = CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
        FrameAddProc(AddText(CHILD_DESCRIPTION, nullptr, centred), UiCtlTipProc);
        FrameSetFont(Child(CHILD_DESCRIPTION), UI_FONT_LABEL);
        FrameAddProc(AddText(CHILD_NAME, nullptr, centred, u"Name"), UiCtlTipProc);
        FrameSetFont(Child(CHILD_NAME), UI_FONT_HEADING);
        // Needs both text controls, because it ends with UpdateDescription, which fills them.
        CreateProfessionCards();
        FrameApplyForm(frame, u"CharCreate-Profession");
        // Called directly to set the first visibility of the name, which must exist by now.
        OnLanguageChanged({TextGetLanguage()});
    }
    // The context may postpone the request, so GetProfession can still return the old profession
    // after this call.
    void ApplyCard(u32 index) override { m_context->RequestProfession(m_professions[index]); }
};

// The page on which players choose between a male and a female character. Its two cards show the character that is
// being created.
class CSexPage : public CCardPage {
public:
    static constexpr auto Messages() {
        // CR_NOTICE_APPEARANCE isn't handled here. OnShow picks up such changes when the player
        // returns to this page.
        return UiMessages{
            On<&CSexPage::UpdateModels>(CR_NOTICE_CAMPAIGN, CR_NOTICE_PROFESSION),
        };
    }

    // The lights are held for as long as the page exists, since DrawPortrait binds them for each
    // picture.
    CSexPage() { UiCharModelAcquireLights(); }
    ~CSexPage() { UiCharModelReleaseLights(); }

    void OnShow(bool shown) override {
        if (shown)
            UpdateModels();                       // the appearances may have changed on a later page
        CCardPage::OnShow(shown);
    }
    void OnRender(f32 seconds) override {
        // The models aren't advanced either while the page is hidden, so their animations pause.
        if (!FrameIsVisible(frame))
            return;
        for (u32 sex = 0; sex < 2; ++sex) {
            m_cards[sex].model.Tick(seconds);
            // Without a new picture, the card keeps its last material, which at first is the plain
            // image from Build.
            if (HGrMaterial material = DrawPortrait(m_cards[sex]))
                Send(CHILD_CARDS, UI_CARDS_SET_MATERIAL, sex, material);
        }
    }

    // Refreshes both characters, not just the selected one, because each sex has its own
    // appearance. The items and the colour are the same for both.
    void UpdateModels() {
        for (u32 sex = 0; sex < 2; ++sex) {
            m_cards[sex].model.SetAppearance(m_context->GetAppearanceForSex(sex));
            m_cards[sex].model.SetDefaultItems(m_context->GetCampaign(), m_context->GetSlotColor(CR_HEAD));
        }
    }

private:
    // Everything that is needed to redraw one card. It lives as long as the page, because the
    // model's animation continues from one frame to the next.
    struct AnimatedCard {
        UiChModel  model;
        UiPortrait portrait{256, 512};
        HandlePtr<HGrModel> backdrop;
    };
    AnimatedCard m_cards[2];                      // by sex

    // Draws the character in front of the card's image. While its model is loading, only draws the image. Returns null
    // if the device can't do this.
    static HGrMaterial DrawPortrait(AnimatedCard& card) {
        constexpr f32 cameraDistance = 67.06707f, cameraHeight = 1.401402f, targetHeight = 0.700701f;
        constexpr f32 fieldOfView = 0.312607f;    // in radians; the lengths above are measured from the chest
        std::span<const HGrModel> characterModels;
        Vec3 chest;
        // A model without this location is left out completely, since the camera would have no
        // point to aim at. The span then stays empty.
        if (const auto chestLocation = card.model.FindLocation(MODEL_AT_MIDDLE)) {
            characterModels = card.model.Rendered();
            chest = chestLocation->position;
        }
        // The lights must be bound to the models before Draw renders them.
        UiCharModelBindLights(characterModels.data(), u32(characterModels.size()));
        // The camera moves with the chest and so keeps it at the same place in the picture. For a
        // chest at the origin, the eye is at (0, 67.07, 1.40) and looks at (0, 0, 0.70). The field
        // of view is about 18 degrees.
        const UiPortrait::Camera camera = {.eye = chest + Vec3{0, cameraDistance, cameraHeight},
                                           .target = chest + Vec3{0, 0, targetHeight}, .fieldOfView = fieldOfView};
        return card.portrait.Draw(characterModels, camera, card.backdrop.get());
    }

    void Build() override {
        enum : u32 { TEXT_FEMALE = 420, TEXT_MALE = 421 };
        // Sex 0 is male and 1 is female, although the text ids have the opposite order.
        constexpr u32 captions[] = {TEXT_MALE, TEXT_FEMALE};      // by sex
        CreateCards(frame, {.cardWidth = 0.4f, .cardHeight = 0.8f, .endDepth = -0.2f, .middleDepth = 0,
                            .captionDivisor = 1, .slots = 4});
        for (u32 sex = 0; sex < 2; ++sex) {
            // The backdrop is the same image as the card's first material, so the character
            // appears in front of a picture that is already there.
            m_cards[sex].backdrop = UiPortrait::CreateBackdrop(UI_FILES_SEX_CARD[sex]);
            const auto material = UiCardLoadMaterial(UI_FILES_SEX_CARD[sex]);
            const UiCard card = {.material = material.get(), .caption = TextEncodeId(captions[sex])};
            Send(CHILD_CARDS, UI_CARDS_ADD, &card);
        }
        Send(CHILD_CARDS, UI_CARDS_SELECT, m_context->GetSex());
        UpdateModels();
        // Comes last, when the cards and models that OnRender uses are set up.
        RegisterMessages({FRAME_MSG_DRAW});
    }
    // The cards were added in the order of the sexes, so the index is the sex.
    void ApplyCard(u32 index) override { m_context->SetSex(index); }
};

}  // namespace

// The page classes are local to this file. These procedures let other files create the pages
// without knowing the classes.
intptr_t CharCreateKindProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTypePage>(msg, a, b); }
intptr_t CrChapterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCampaignPage>(msg, a, b); }
intptr_t CrProfessionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CProfessionPage>(msg, a, b);
}
intptr_t CrSexProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSexPage>(msg, a, b); }
