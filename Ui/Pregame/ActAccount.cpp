/*
 * Runs a window that creates an account page by page, another that shows what can be changed about
 * an existing one, and a dialog about the style of skill descriptions. The creation window keeps
 * its pages alive as children and shows one at a time; what a page reports about its completeness
 * decides whether the player can go on. The server's answer arrives as an application event, and
 * only a success makes the window send the address. The edit window picks its layout once, from
 * its style and the account's kind, and leaves the changes to web pages.
 */
#include "Ui/Pregame/ActAccount.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/DlgMsg.h"
#include "Game/Const/ConstSkill.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Pregame/ActCtlLogin.h"
#include "Ui/Pregame/ActPage.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiSkin.h"

namespace {

HFrame AddRadioButton(HFrame parent, u32 id, u32 text, const char16_t* name) {
    return FrameCreate(parent, CTL_BTN_RADIO, id, UiCtlBtnProc, TextEncodeId(text), name);
}

class CWelcomePage : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_HEADER = 160, TEXT_CREATE = 162 };
        ActAddBanner(frame, 0);
        FrameSetFont(AddText(0, TextEncodeId(TEXT_HEADER), 0, u"Header"), UI_FONT_HEADING);
        AddRadioButton(frame, CHILD_CREATE, TEXT_CREATE, u"BtnCreate");
        FrameApplyForm(frame, u"ActCreate-CreateLogin");
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // Centres an image 512 wide, 14 units from the edge at content.height. With content 1024
        // wide and 600 high, it spans 256 to 768 across and 522 to 586 in height.
        const f32 left = content.width / 2 - 256, top = content.height - 14;
        if (UiIsBuilding(content, 2))
            UiDrawImage(frame, {left, top - 64, left + 512, top}, ACT_FILE_WELCOME, {512, 64}, 2);
    }
    // This page has nothing to fill in, so choosing its one radio button completes it. Until then
    // Next stays disabled.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CREATE, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, ACT_PAGE_NOTIFY_COMPLETE);
    }

private:
    static constexpr u32 CHILD_CREATE = 3;
};

// ShowPage derives the buttons from the current page and its completeness flag, so code that
// changes either has to end in a call to ShowPage.
class CCreateAccount : public CActWindow {
public:
    static constexpr UiBase BASE = {CtlDefProc, FRAME_STYLE_FILL};
    void OnCreate(FrameArg) override {
        constexpr u32 createText = 447;
        FrameCreate(frame, 0, PAGE_WELCOME, UiCtlInstance<CWelcomePage>, {}, u"Login");
        FrameCreate(frame, FRAME_STYLE_HIDDEN, PAGE_ADDRESS, ActCrAddressProc, {}, u"Address");
        FrameCreate(frame, FRAME_STYLE_HIDDEN, PAGE_EMAIL, ActCrEmailProc, {}, u"Email");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        AddButton(CHILD_CREATE, createText, CTL_BTN_DEFAULT, u"BtnCreate");
        AddButton(CHILD_NEXT, UI_TEXT_NEXT, CTL_BTN_DEFAULT, u"BtnNext");
        AddButton(CHILD_BACK, UI_TEXT_BACK, CTL_BTN_CANCEL, u"BtnPrev");
        ShowPage(PAGE_WELCOME);
        FrameApplyForm(frame, u"ActCreate-Base");
        HandleDialogKeys();
    }
    // EnableChildren gets one value for the children together, so ShowPage has to follow and
    // disable Next and Create again where the page is incomplete. Without it, the player could go
    // past an unfinished page after an error.
    void OnEnable(bool enabled) override {
        EnableChildren(enabled);
        if (enabled)
            ShowPage(m_page);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // A user code other than ACT_PAGE_NOTIFY_COMPLETE marks the page as incomplete, so a page
        // can also take its completion back. Ids from PAGE_COUNT up belong to buttons and dialogs
        // and must not reach m_isComplete, which has only three entries.
        if (notify.childId < PAGE_COUNT && notify.code >= FRAME_NOTIFY_USER) {
            m_isComplete[notify.childId] = notify.code == ACT_PAGE_NOTIFY_COMPLETE;
            return ShowPage(m_page);
        }
        if (notify.childId == CHILD_ERROR && notify.code >= FRAME_NOTIFY_USER)
            return FrameEnable(frame, true);
        if (notify.Is(CHILD_SUCCESS, UI_ERROR_NOTIFY_CLOSED))
            return Finish();
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        switch (notify.childId) {
        // No range check is needed, because ShowPage hides Next on the last page and Back on the
        // first, which keeps m_page between 0 and 2.
        case CHILD_NEXT: return ShowPage(m_page + 1);
        case CHILD_BACK: return ShowPage(m_page - 1);
        case CHILD_CREATE: return CreateAccount();
        case CHILD_CANCEL: return Finish();
        }
    }

    // Handles the answer to CreateAccount. The address is sent separately, once the account exists.
    void OnEvent(const FrameAppEventMsg& event) override {
        constexpr u32 successText = 298;
        if (event.code != GcEventAccountCreated)
            return;
        // The wait dialog goes first, as each outcome below takes over from it: a cancelled
        // request just enables the window, while an error or a success opens a message whose
        // notification OnChildNotify handles.
        Close(CHILD_WAIT);
        const u32 result = GcEventAccountCreated.Read(event.data).result;
        if (result == GcResultCancelled)
            return FrameEnable(frame, true);
        if (result != GcResultOk)
            return UiErrorSetText(frame, CHILD_ERROR, event);
        UiMessageBoxCreate(frame, CHILD_SUCCESS, TextEncodeId(successText), true);
        GcDetails details = {};
        // The address page is hidden by now but still exists, so it can be asked for what the
        // player entered. This has to happen before Finish, which leaves the window.
        Send(PAGE_ADDRESS, ACT_PAGE_GET, &details);
        GcSetAccountDetails(details);
    }

private:
    // The pages must stay first and in the order in which the player sees them: they index
    // m_isComplete and titleTexts, and Next and Back step by one. New children go after
    // PAGE_COUNT.
    enum : u32 {
        PAGE_WELCOME, PAGE_ADDRESS, PAGE_EMAIL, PAGE_COUNT,
        CHILD_CANCEL, CHILD_CREATE, CHILD_NEXT, CHILD_BACK, CHILD_TITLE, CHILD_WAIT, CHILD_ERROR, CHILD_SUCCESS,
    };
    u32  m_page = PAGE_WELCOME;
    bool m_isComplete[PAGE_COUNT] = {};

    void Finish() {
        Leave();
        GcResetAccount();
    }

    // Shows one page and sets up the buttons to match: Cancel and Next on page 0, Back and Next on
    // page 1, Back and Create on page 2, with the titles 78, 75 and 76. Next and Create both
    // follow the completeness of the page, though only one of them is visible.
    void ShowPage(u32 page) {
        constexpr u32 titleTexts[PAGE_COUNT] = {78, 75, 76};
        m_page = page;
        for (u32 id = 0; id < PAGE_COUNT; ++id)
            FrameShow(Child(id), id == page);
        FrameShow(Child(CHILD_CANCEL), page == PAGE_WELCOME);
        FrameShow(Child(CHILD_BACK), page != PAGE_WELCOME);
        FrameShow(Child(CHILD_NEXT), page != PAGE_EMAIL);
        FrameShow(Child(CHILD_CREATE), page == PAGE_EMAIL);
        for (u32 id : {CHILD_NEXT, CHILD_CREATE})
            Enable(id, m_isComplete[page]);
        SetTitle(CHILD_TITLE, titleTexts[page]);
    }
    void CreateAccount() {
        WaitForServer(CHILD_WAIT);
        LoginCredentials credentials;
        Send(PAGE_EMAIL, ACT_PAGE_GET, &credentials);
        GcCreateAccount(credentials.account, credentials.password);
    }
};

// Accounts can only be changed on the website, so this window mostly leads there.
class CEditAccount : public CActWindow {
public:
    static constexpr UiBase BASE = {CtlDefProc, FRAME_STYLE_FILL};
    // Cancel and the dialog keys are set up for every layout; then exactly one of the Show methods
    // builds the rest and applies the form. The reset style is tested first, so it wins over the
    // kind of account.
    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_CHANGE = 149,
            TEXT_CHANGE_KELDER = 150,
            TEXT_CHANGE_KELDER_2 = 151,
            TEXT_CHANGE_VENTARO = 153
        };
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        HandleDialogKeys();
        if (FrameTestStyle(frame, ACT_EDIT_PASSWORD_RESET))
            return ShowReset();
        // Players with an account from the operator Kelder or Ventaro can change their password and address, but not
        // the account's name.
        switch (GcGetAccountKind()) {
        case ACT_ACCOUNT_KELDER:
        case ACT_ACCOUNT_KELDER_3: return ShowChoices(TEXT_CHANGE_KELDER, u"ActEdit-TypeKelder");
        case ACT_ACCOUNT_VENTARO: return ShowChoices(TEXT_CHANGE_VENTARO, u"ActEdit-TypeVentaro");
        case ACT_ACCOUNT_KELDER_2: return ShowChoices(TEXT_CHANGE_KELDER_2, u"ActEdit-TypeKelder");
        case ACT_ACCOUNT_BILLED_BY_TIME:
        case ACT_ACCOUNT_BILLED_BY_TIME_2: return ShowContent();
        default: return ShowChoices(TEXT_CHANGE, u"ActEdit-TypeDefault", CAN_CHANGE_NAME);
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        enum : u32 { URL_SUPPORT = 17, URL_VENTARO = 34 };
        constexpr u32 ventaroLink = 1;                // in the explanation
        if (notify.Is(CHILD_EXPLANATION, CTL_TEXT_ML_NOTIFY_CLICK) && notify.a.U32() == ventaroLink)
            return UiApiOpenUrl(URL_VENTARO);
        if (notify.Is(CHILD_CONTENT, ACT_CONTENT_NOTIFY_STORE)) {
            FrameNotifyParent(frame, ACT_NOTIFY_STORE);
            return;
        }
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        switch (notify.childId) {
        case CHILD_NAME:
        case CHILD_PASSWORD:
        // Next was created disabled, so the player has to make a choice first. Which one it was is
        // not stored.
        case CHILD_ADDRESS: return Enable(CHILD_NEXT, true);
        case CHILD_NEXT: return UiApiOpenUrl(URL_SUPPORT);        // the same page, whatever the player wants to change
        case CHILD_CANCEL: return Leave();
        }
    }

private:
    enum : u32 {
        CHILD_CANCEL, CHILD_NEXT, CHILD_TITLE, CHILD_PANEL, CHILD_NAME, CHILD_PASSWORD, CHILD_ADDRESS,
        CHILD_EXPLANATION, CHILD_CONTENT,
    };
    static constexpr bool CAN_CHANGE_NAME = true;

    // The panel shows a question or a notice, and is behind the other controls.
    void AddPanel(u32 text, u32 banner, const char16_t* name) {
        HFrame panel = FrameCreate(frame, 0, CHILD_PANEL, FrameDefaultProc, {}, name);
        ActAddBanner(panel, banner);
        FrameSetPriority(panel, -1);
        FrameSetFont(FrameCreate(panel, 0, 1, CtlTextProc, TextEncodeId(text), u"Title"), UI_FONT_HEADING);
        FrameApplyForm(panel, u"ActEditWeb");
    }
    void ShowChoices(u32 titleText, const char16_t* form, bool canChangeName = false) {
        enum : u32 { TEXT_QUESTION = 136, TEXT_NAME, TEXT_ADDRESS, TEXT_PASSWORD = 140, TEXT_EXPLANATION = 41047 };
        AddPanel(TEXT_QUESTION, ACT_BANNER_MUTED, u"TypeExplainText");
        if (canChangeName)
            AddRadioButton(frame, CHILD_NAME, TEXT_NAME, u"TypeAccountNameBtn");
        AddRadioButton(frame, CHILD_PASSWORD, TEXT_PASSWORD, u"TypePasswordBtn");
        AddRadioButton(frame, CHILD_ADDRESS, TEXT_ADDRESS, u"TypeAddressBtn");
        FrameCreate(frame, 0, CHILD_EXPLANATION, CtlTextMlProc, TextEncodeId(TEXT_EXPLANATION), u"VentaroExplain");
        AddButton(CHILD_NEXT, UI_TEXT_NEXT, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED, u"BtnNext");
        SetTitle(CHILD_TITLE, titleText);
        FrameApplyForm(frame, form);
    }
    void ShowReset() {
        enum : u32 { TEXT_SEND = 31, TEXT_TITLE = 339, TEXT_NOTICE = 97913 };
        AddPanel(TEXT_NOTICE, ACT_BANNER_MUTED | ACT_BANNER_SECOND, u"PasswordReset");
        AddButton(CHILD_NEXT, TEXT_SEND, FRAME_STYLE_DISABLED, u"BtnReset");
        SetTitle(CHILD_TITLE, TEXT_TITLE);
        FrameApplyForm(frame, u"ActEdit-Base");
    }
    void ShowContent() {
        constexpr u32 titleText = 47370;
        FrameCreate(frame, 0, CHILD_CONTENT, ActEdContentProc, {}, u"Content");
        SetTitle(CHILD_TITLE, titleText);
        FrameApplyForm(frame, u"ActEdit-Base");
    }
};

// Offers concise or full skill descriptions, with a sample of each.
class CSkillTextChoice : public CUiPage {
public:
    static constexpr UiBase BASE = {.style = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW};
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_TAKE_CONCISE = 81865, TEXT_TAKE_FULL, TEXT_INTRODUCTION, TEXT_CONCISE, TEXT_FULL };
        FrameCreate(frame, SIZES, CHILD_INTRODUCTION, CtlTextMlProc, TextEncodeId(TEXT_INTRODUCTION));
        AddButton(CHILD_CONCISE, TEXT_TAKE_CONCISE);
        AddSample(CHILD_CONCISE_SAMPLE, TEXT_CONCISE, true);
        AddButton(CHILD_FULL, TEXT_TAKE_FULL);
        AddSample(CHILD_FULL_SAMPLE, TEXT_FULL, false);
        FrameAddProc(frame, UiCtlDlgProc);
    }
    // The test relies on the two buttons having the ids 0 and 1, below those of the texts. Both
    // flags are set before Finish, whose code is FRAME_NOTIFY_USER for concise and
    // FRAME_NOTIFY_USER + 1 for full descriptions. Clearing PrFlagOffersConciseSkillText records
    // that the question has been answered.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId > CHILD_FULL || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        PrSetFlag(PrFlagConciseSkillText, notify.childId == CHILD_CONCISE);
        PrSetFlag(PrFlagOffersConciseSkillText, false);
        Finish(FRAME_NOTIFY_USER + notify.childId);
    }

private:
    enum : u32 { CHILD_CONCISE, CHILD_FULL, CHILD_INTRODUCTION, CHILD_CONCISE_SAMPLE, CHILD_FULL_SAMPLE };

    // Shows the description of a skill.
    void AddSample(u32 id, u32 text, bool isConcise) {
        // Both samples use the same skill, so the player compares two wordings of one description;
        // isConcise alone picks which.
        constexpr u32 skill = 345;
        const char16_t* name = TextEncodeId(ConstSkillGet(skill).name);
        const char16_t* description = GmSkGetDescriptionRange(skill, isConcise);
        FrameCreate(frame, SIZES, id, CtlTextMlProc,
                    TextEncodeIdArgs(text, {{TextEncoded1, name}, {TextEncoded2, description}}));
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 preferredWidth = 400;
        // The dialog has this width, and the height that its text then needs.
        if (placer.isMeasuring)
            placer.remaining.right = preferredWidth;
        placer.Place(Child(CHILD_INTRODUCTION), UiPlacer::STACK_WIDE);
        PlaceVersion(placer, CHILD_FULL_SAMPLE, CHILD_FULL);
        PlaceVersion(placer, CHILD_CONCISE_SAMPLE, CHILD_CONCISE);
    }
    // Places a sample and then its button, with a gap of two font heights before the sample and
    // one between the two. At a font height of 12 that is 24 and 12, which keeps each pair closer
    // together than the two versions.
    void PlaceVersion(UiPlacer& placer, u32 sample, u32 button) const {
        placer.AddGap(MARGINS_TOP, 2 * FontHeight());
        placer.Place(Child(sample), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(button), UiPlacer::STACK_CENTRED);
    }
};

}  // namespace

intptr_t ActCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCreateAccount>(msg, a, b); }
intptr_t ActEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CEditAccount>(msg, a, b); }
intptr_t ActDlgConciseSkillTextOfferProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CSkillTextChoice>(msg, a, b);
}
