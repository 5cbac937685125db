/*
 * Runs the login screen, from the login dialog to a finished login. The login dialog exists all
 * the time and is hidden while another dialog is open; the answers of all dialogs go through
 * OnChildNotify and OnDialogNotify to the handler of their step. After a successful login the
 * order is e-mail confirmation, licence, matrix card and FinishLogin, and a step that isn't needed
 * goes straight to the next. These steps share m_login, which OnLogin fills first, and a refusal
 * in one of them ends in LogOut. Separately, the territory decides whether the age rating is
 * shown.
 */
#include "Ui/Pregame/ActFrLogin.h"
#include "Base/Platform/OsLocale.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Text/Text.h"
#include "Game/Client/Lang.h"
#include "Game/Const/ConstEula.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Controls/UiCtlHideUi.h"
#include "Ui/Pregame/ActCtlChangeEmail.h"
#include "Ui/Pregame/ActDlgChooseAcct.h"
#include "Ui/Pregame/ActDlgEula.h"
#include "Ui/Pregame/ActDlgLogin.h"
#include "Ui/Pregame/ActDlgSecondaryAuth.h"
#include "Ui/Pregame/ActDlgValidationError.h"
#include "Ui/Pregame/ActMatrixCard.h"
#include "Ui/Pregame/ActMotd.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"
#include "Ui/UiRoot.h"
#include "Ui/UiSkin.h"

namespace {

// Draws the border around the image that shows the reason for the age rating.
intptr_t RatingBorderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 layer = 0;
    constexpr FrameRect insets = {9, 3, 9, 10};
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = insets;
        return 0;
    }
    // After drawing, the message still goes to FrameDefaultProc, unlike the request for the
    // insets, which is answered completely here.
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer)) {
        // The panel is larger than the frame.
        constexpr FrameRect overhang = {3, 12, 3, 5};
        const FrameRect& rect = a.Ref<FrameContentMsg>().frame;
        // The y axis points up, so the bottom is lowered and the top is raised. A frame from (10,
        // 20) to (100, 90) gets a panel from (7, 8) to (103, 95).
        const FrameRect panel = {rect.left - overhang.left, rect.bottom - overhang.bottom, rect.right + overhang.right,
                                 rect.top + overhang.top};
        FrameAddNineSlice(msg.frame, panel, FileIdToName(UI_FILE_PANEL), {128, 128}, UI_ART_BLEND, UI_ART_TEXTURE,
                          layer);
    }
    return FrameDefaultProc(msg, a, b);
}

class CFrLogin : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_OPTIONS = 1345 };
        HFrame hideButton = FrameCreate(frame, 0, CHILD_HIDE_UI, UiCtlHideUiProc, {}, u"HideUi");
        FrameAddProc(hideButton, UiCtlTipProc);
        FrameAddProc(hideButton, UiWindowFrameProc, UI_FRAME_PANEL);
        if (PrGetFlag(PrFlagAutoHideUi))
            FrameSendMessage(hideButton, CTL_BTN_SET_CHECKED, 1);
        ShowDialog(DIALOG_LOGIN);
        AddButton(CHILD_OPTIONS, TEXT_OPTIONS, 0, u"OptionsBtn");
        FrameCreate(frame, 0, CHILD_NEWS, ActMotdProc, {}, u"Motd");

        // Registered before the territory is read, so that a later GcEventHello isn't missed. As
        // long as m_territory is -1, the rating depends on the computer's region, and the event
        // then corrects it.
        FrameRegisterMessage(frame, FRAME_MSG_APP_EVENT);
        GcGetAuthHello(&m_territory);
        UpdateRating();
        // ShowDialog has already applied the form for the login dialog, but the options button and
        // the news were created after that.
        ApplyLayout();
        ShowLogin();
    }
    // Only acts when the width crosses the limit. Going from 900 to 800 switches the layout, while
    // going from 900 to 1000 returns early and doesn't apply the forms again.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 minWidthForNews = 864;
        const bool hasSpace = client.width >= minWidthForNews;
        if (hasSpace == m_hasSpaceForNews)
            return;
        // Has to be set before ApplyLayout, which chooses the forms by it.
        m_hasSpaceForNews = hasSpace;
        ApplyLayout();
        FrameShow(Child(CHILD_NEWS), hasSpace && FrameIsShown(GetDialog(DIALOG_LOGIN)));
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        constexpr f32 minHeightForLogo = 660;
        UiDrawBottomShadow(frame, content);
        if (!(content.layers & 1u << layer) || content.height < minHeightForLogo)
            return;
        const Logo& logo = GetLogo();
        // The top is measured from the upper edge of the screen. With a screen of 1024 by 768 and
        // the standard logo, left is (1024 - 512) / 2 = 256 and top is 768 - 18 = 750, so the
        // image reaches down to 622.
        const f32 left = (content.width - f32(logo.size.width)) / 2, top = content.height + logo.offset;
        FrameAddTextureQuad(frame, {left, top - f32(logo.size.height), left + f32(logo.size.width), top},
                            FileIdToName(logo.file), logo.size, {0, 0}, {f32(logo.size.width), f32(logo.size.height)},
                            UI_ART_BLEND, UI_ART_TEXTURE, layer);
    }
    void OnShow(bool shown) override {
        if (shown)
            ShowLogin();
    }
    // The choice of the logo depends on the language, so the screen has to be drawn again.
    void OnLanguageChanged(const FrameLanguageMsg&) override { FrameInvalidate(frame); }

    void OnEvent(const FrameAppEventMsg& event) override {
        switch (event.code) {
        case GcEventHello:
            m_territory = s32(GcEventHello.Read(event.data));
            UpdateRating();
            FrameSendMessage(GetDialog(DIALOG_LOGIN), ACT_DLG_LOGIN_TERRITORY_RECEIVED);
            break;
        case GcEventChatFilter: Send(CHILD_NEWS, ACT_MOTD_RELOAD); break;
        case GcEventLogin:
            // The login dialog gets this event next. If it then shows an error, the message is visible and keeps the
            // focus.
            if (GetDialog(DIALOG_CODE)) {
                Close(DIALOG_CODE);
                // This only makes the dialog visible. ShowLogin would also enable it and move the
                // focus, but that is left to the dialog's own handling of the event.
                SetLoginShown(true);
            }
            break;
        case GcEventMatrixAnswer: OnMatrixAnswer(GcEventMatrixAnswer.Read(event.data)); break;
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // Other notifications must not reach the dialog handlers, because several of them treat
        // any code that they don't expect as a refusal and log out.
        if (notify.code < FRAME_NOTIFY_USER)
            return;
        switch (notify.childId) {
        case CHILD_HIDE_UI:
            if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
                PrSetFlag(PrFlagAutoHideUi, notify.code == CTL_BTN_NOTIFY_CHECKED);
            return;
        case CHILD_OPTIONS:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                NotifyWindows(UI_MSG_OPTIONS);
            return;
        case BOX_MAIL_SENT: return CheckLicence();    // the login continues without a confirmed address
        case BOX_NAME_CHANGED: return ShowLogin();
        // The card stayed open behind the error box that OnMatrixAnswer created. It is closed only
        // now, after the player has answered the box.
        case BOX_WRONG_ANSWER:
            Close(DIALOG_MATRIX_CARD);
            return LogOut();
        default:
            if (notify.childId >= CHILD_DIALOGS)
                OnDialogNotify(notify.childId - CHILD_DIALOGS, notify.code, notify.a);
        }
    }

    void SubmitPassword(const char16_t* password) {
        FrameSendMessage(GetDialog(DIALOG_LOGIN), ACT_DLG_LOGIN_SUBMIT, password);
    }

private:
    // CHILD_DIALOGS has to stay last, because dialog n is the child CHILD_DIALOGS + n. For
    // example, DIALOG_CODE is 6, so its child id is 9 + 6 = 15.
    enum : u32 {
        CHILD_HIDE_UI, CHILD_RATING, CHILD_RATING_REASON, CHILD_NEWS, CHILD_OPTIONS, BOX_MAIL_SENT, BOX_WRONG_ANSWER,
        BOX_NAME_CHANGED, CHILD_RATING_TEXT, CHILD_DIALOGS,
    };
    // These values are indices into DIALOG_TYPES, so both have to keep the same order.
    enum : u32 {
        DIALOG_EULA, DIALOG_LOGIN, DIALOG_MATRIX_CARD, DIALOG_CHANGE_EMAIL, DIALOG_VALIDATION, DIALOG_CHOOSE_ACCOUNT,
        DIALOG_CODE, DIALOG_COUNT,
    };
    struct Logo {
        u32 file;
        ImgSize size;
        // From the screen's upper edge to the top of the image. Negative values move the image
        // down, and positive ones move it past the edge.
        f32 offset;
    };
    struct DialogType {
        const char16_t* name;                     // in the form
        FrameProc procedure;
        u32 title;
    };
    static constexpr DialogType DIALOG_TYPES[DIALOG_COUNT] = {
        {u"Eula", ActDlgEulaProc, 292},
        {u"Login", ActDlgLoginProc, 173},
        {u"MatrixCard", ActMatrixCardProc, 58760},
        {u"Rename", ActCtlChangeEmailProc, 311},
        {u"ValidationError", ActDlgValidationErrorProc, 333},
        {u"ChooseAccount", ActDlgChooseAcctProc, UI_TEXT_EMPTY},
        {nullptr, ActDlgSecondaryAuthProc, UI_TEXT_EMPTY},
    };

    HFrame GetDialog(u32 dialogId) const { return Child(CHILD_DIALOGS + dialogId); }

    // Opens a dialog. While it is open, the login dialog and the news are hidden.
    HFrame ShowDialog(u32 dialogId, FrameArg param = {}) {
        // Two open dialogs of one type would share a child id. That is why OnLogin closes the code
        // dialog before it opens a new one.
        ASSERT(dialogId < DIALOG_COUNT && !GetDialog(dialogId));
        if (dialogId != DIALOG_LOGIN)
            SetLoginShown(false);
        const DialogType& type = DIALOG_TYPES[dialogId];
        HFrame dialog = FrameCreate(frame, 0, CHILD_DIALOGS + dialogId, type.procedure, param, type.name);
        FrameAddProc(dialog, UiCtlDlgProc);
        FrameSetTitle(dialog, TextEncodeId(type.title));
        ApplyLayout();
        // A dialog can give the focus to one of its controls while it is created, as the code
        // dialog does with its edit box. The focus is moved only if it is still elsewhere.
        const bool hasFocus = FrameGetFocus() && FrameContains(dialog, FrameGetFocus());
        if (!hasFocus)
            FrameSetFocus(dialog);
        return dialog;
    }
    // Does nothing if the dialog isn't open, so callers needn't check. The login dialog stays
    // hidden: the caller has to show it or open the next dialog.
    void Close(u32 dialogId) {
        if (HFrame dialog = GetDialog(dialogId))
            FrameDestroy(dialog);
    }
    // The news follow the login dialog but also need enough width. OnCreate makes them after the
    // login dialog, so they may not exist yet.
    void SetLoginShown(bool isShown) {
        FrameShow(GetDialog(DIALOG_LOGIN), isShown);
        if (Child(CHILD_NEWS))
            FrameShow(Child(CHILD_NEWS), isShown && m_hasSpaceForNews);
    }
    void ShowLogin() {
        HFrame login = GetDialog(DIALOG_LOGIN);
        if (!login)
            return;                               // the screen is still being created
        SetLoginShown(true);
        FrameEnable(login, true);
        FrameSetFocus(login);
    }
    void ApplyLayout() {
        FrameApplyForm(frame, u"ActFrLogin");
        // Applied on top of the first form, so the order matters: where both place the same child,
        // the second one has to win.
        if (!m_hasSpaceForNews)
            FrameApplyForm(frame, u"ActFrLogin-Alone");
    }
    // Doesn't close any dialog. Callers close their own first, otherwise it would stay open
    // together with the login dialog.
    void LogOut() {
        UiApiLogOut();
        ShowLogin();
    }

    // Continues the login with the player's answer.
    void OnDialogNotify(u32 dialogId, u32 code, FrameArg value) {
        switch (dialogId) {
        case DIALOG_EULA:
            Close(dialogId);
            if (code != ACT_EULA_NOTIFY_ACCEPTED)
                return LogOut();
            // The version is a plain number inside the notification, so it can still be read
            // although the dialog is closed. Names need a copy, as in OnAccountChosen.
            GcSendAuthByte(value.U32());    // accepts this version of the licence
            return CheckMatrixCard();
        case DIALOG_LOGIN: return OnLogin(code, value);
        case DIALOG_MATRIX_CARD: return OnMatrixCard(code, value);
        case DIALOG_CHANGE_EMAIL: return OnEmailChanged(code, value);
        case DIALOG_VALIDATION: return OnValidation(code);
        case DIALOG_CHOOSE_ACCOUNT: return OnAccountChosen(code, value);
        // The code dialog only notifies when the player cancels, so the code isn't checked. The
        // login request is still waiting for an answer and has to be cancelled too.
        case DIALOG_CODE:
            Close(dialogId);
            GcCancelRequest(GcTypeLogin);
            return ShowLogin();
        }
    }
    void OnMatrixCard(u32 code, FrameArg value) {
        if (code != ACT_MATRIX_NOTIFY_ANSWER) {
            Close(DIALOG_MATRIX_CARD);
            return LogOut();
        }
        GcRequest50(value.Ptr<const char16_t>());     // sends the digits of the matrix card
        // The dialog stays open but disabled until OnMatrixAnswer, so the digits can't be sent
        // twice.
        FrameEnable(GetDialog(DIALOG_MATRIX_CARD), false);
    }
    void OnAccountChosen(u32 code, FrameArg value) {
        // This is a copy, because the dialog owns the name.
        const std::u16string account = code == ACT_CHOOSE_NOTIFY_CHOSEN ? value.Ptr<const char16_t>() : u"";
        Close(DIALOG_CHOOSE_ACCOUNT);
        ShowLogin();
        // The name is empty for every notification other than a choice, which therefore cancels
        // the login.
        if (account.empty())
            return GcCancelRequest(GcTypeLogin);
        // Sent after ShowLogin, because that enables the dialog as if a new login could start.
        FrameSendMessage(GetDialog(DIALOG_LOGIN), ACT_DLG_LOGIN_WAIT);
        GcPortalRequestToken(account.c_str());
    }

    // The login, step by step

    // Called when the login has succeeded, or when it needs another dialog first: to create an account, to select one,
    // or to enter a code.
    void OnLogin(u32 code, FrameArg value) {
        switch (code) {
        case ACT_DLG_LOGIN_NOTIFY_DONE:
            // Copied, because the later steps and the final notification need the result long
            // after this call.
            m_login = value.Ref<const GcLoginResult>();
            if (m_login.accountNameState == ACCOUNT_NOT_CONFIRMED ||
                m_login.accountNameState == ACCOUNT_NOT_CONFIRMED_2)
                ShowDialog(DIALOG_VALIDATION, &m_login);
            else
                CheckLicence();
            break;
        case ACT_DLG_LOGIN_NOTIFY_CREATE: {
            // Never -1, even if the server hasn't sent its territory yet.
            const s32 territory = GetEffectiveTerritory();
            FrameNotifyParent(frame, ACT_FR_LOGIN_NOTIFY_CREATE, territory);
            break;
        }
        case ACT_DLG_LOGIN_NOTIFY_CHOOSE: ShowDialog(DIALOG_CHOOSE_ACCOUNT); break;
        case ACT_DLG_LOGIN_NOTIFY_CODE:
            Close(DIALOG_CODE);                   // the login portal may ask more than once
            ShowDialog(DIALOG_CODE, value);
            break;
        }
    }

    // Continues after the player has decided what to do about an unconfirmed e-mail address.
    void OnValidation(u32 code) {
        // Closed before the choice is handled, since each case opens another dialog, goes on to
        // the next step or returns to the login dialog.
        Close(DIALOG_VALIDATION);
        switch (code) {
        case ACT_VALIDATION_NOTIFY_CHANGE: ShowDialog(DIALOG_CHANGE_EMAIL); break;
        case ACT_VALIDATION_NOTIFY_CONTINUE: CheckLicence(); break;
        case ACT_VALIDATION_NOTIFY_SENT: {
            constexpr u32 mailSentText = 338;
            // Only brings the login dialog back behind the message box; the account isn't logged
            // out. When the player closes the box, OnChildNotify continues with CheckLicence.
            ShowLogin();
            const char16_t* text = TextEncodeIdArgs(mailSentText, {{TextStr1, m_login.accountName}});
            UiMessageBoxCreate(frame, BOX_MAIL_SENT, text, true);
            break;
        }
        default: LogOut();
        }
    }

    // After a change of the e-mail address, the player has to log in with the new one.
    void OnEmailChanged(u32 code, FrameArg value) {
        constexpr u32 nameChangedText = 315;
        if (code != ACT_EMAIL_NOTIFY_CHANGED) {
            Close(DIALOG_CHANGE_EMAIL);
            return LogOut();
        }
        const GcAccountNameResult names = value.Ref<const GcAccountNameResult>();     // a copy: the dialog owns them
        Close(DIALOG_CHANGE_EMAIL);
        LogOut();
        FrameSendMessage(GetDialog(DIALOG_LOGIN), ACT_DLG_LOGIN_CLEAR);
        const char16_t* text =
            TextEncodeIdArgs(nameChangedText, {{TextStr1, names.oldName}, {TextStr2, names.newName}});
        // When this box is closed, OnChildNotify calls ShowLogin again, which returns the focus to
        // the login dialog.
        UiMessageBoxCreate(frame, BOX_NAME_CHANGED, text, true);
    }

    void CheckLicence() {
        const s32 region = GcGetLoginRegion();
        // The cast also rejects negative regions: -1 becomes 4294967295, which is beyond the
        // table. A region outside the table or with version 0 has no licence to accept, so the
        // step is skipped.
        const bool hasLicence = u32(region) < ConstEulaCount && ConstEulaGet(u32(region)).version;
        // Compares for a difference and not for a newer version, so an account that accepted
        // version 3 is asked again if the table has 4, and also if it has 2.
        if (hasLicence && ConstEulaGet(u32(region)).version != m_login.licence)
            ShowDialog(DIALOG_EULA, region);
        else
            CheckMatrixCard();
    }

    void CheckMatrixCard() {
        if (!m_login.hasMatrixCard)
            return FinishLogin();
        // The positions come from the server. A single one outside the card ends the login,
        // because the player couldn't answer for such a cell.
        if (std::ranges::all_of(m_login.matrixPositions, [](u32 position) { return position < ACT_MATRIX_CELLS; })) {
            // The dialog gets a pointer into m_login, which lives as long as this page and so
            // longer than the dialog.
            ShowDialog(DIALOG_MATRIX_CARD, &m_login.matrixPositions);
        } else {
            LogPrintf(LOG_ERROR, "The server asks for cells that aren't on the matrix card");
            LogOut();
        }
    }
    void OnMatrixAnswer(const GcPlainResult& answer) {
        HFrame card = GetDialog(DIALOG_MATRIX_CARD);
        // The player may have closed the card before the answer arrived, and then there is nothing
        // left to continue.
        if (!card)
            return;
        FrameEnable(card, true);
        // Any result except 0 is an error. The card stays open until the player has answered the
        // box, and then OnChildNotify closes it and logs out.
        if (answer.result)
            return UiErrorSetText(frame, BOX_WRONG_ANSWER, GcEventMatrixAnswer, answer);
        Close(DIALOG_MATRIX_CARD);
        FinishLogin();
    }

    void FinishLogin() {
        // Disabled first, so that the player can't start anything else here while the parent takes
        // over. The parent gets a pointer to m_login, which is valid only as long as this page
        // exists.
        FrameEnable(frame, false);
        FrameNotifyParent(frame, ACT_FR_LOGIN_NOTIFY_DONE, &m_login);
    }

    // Territory

    s32 GetEffectiveTerritory() const {
        if (m_territory != -1)
            return m_territory;
        // A guess until the server answers. Only Korea changes what this screen shows, so all
        // other regions count as America.
        return OsGetUserRegion() == REGION_KOREA ? REGION_KOREA : REGION_AMERICA;
    }

    // Shows the game's age rating, which Korean law requires on the first screen.
    void UpdateRating() {
        const bool isKorea = GetEffectiveTerritory() == REGION_KOREA;
        // The three rating children are created and destroyed together, so one of them stands for
        // all. The comparison makes repeated calls harmless: nothing happens unless the state has
        // to change.
        const bool isRatingShown = Child(CHILD_RATING) != 0;
        if (isKorea && !isRatingShown)
            ShowRating();
        else if (!isKorea && isRatingShown)
            HideRating();
    }
    void HideRating() {
        for (u32 id : {CHILD_RATING, CHILD_RATING_REASON, CHILD_RATING_TEXT})
            FrameDestroy(Child(id));
    }
    void ShowRating() {
        constexpr u32 ratingText = 73187, cellCount = 3, ratingCell = 2;
        // Three cells of 85 take up 255 of the texture's 256 columns. Cell 2 starts at column 170,
        // to the right of the 167 columns that CreateRatingReason shows.
        constexpr ImgSize cellSize = {85, 128};
        HandlePtr<HFrameImageList> ratings(
            FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, cellSize, RATING_TEXTURE_SIZE,
                                            FileIdToName(UI_FILE_RATING), cellCount));
        const CtlImageCell image = {ratings.get(), ratingCell};
        FrameCreate(frame, 0, CHILD_RATING, CtlImageListProc, &image, u"RatingKorea");
        CreateRatingReason(ratings.get());
        HFrame caption = AddText(CHILD_RATING_TEXT, TextEncodeId(ratingText), CTL_TEXT_CENTRE, u"RatingKoreaTxt");
        UiStyleText(caption, UI_FONT_LABEL, {}, FONT_OUTLINE);
        // The rating can also appear after OnCreate, when GcEventHello arrives, so the new
        // children need their places from the form here.
        ApplyLayout();
    }
    // Shows the reason for the rating. Its image is in the left part of the texture that also contains the rating.
    void CreateRatingReason(HFrameImageList ratings) {
        constexpr f32 width = 167, height = 128;
        // The material of every cell contains the whole texture, so the position of the cell doesn't matter.
        FrameSize cellExtent;
        Vec2 cellOrigin;
        HandlePtr<HGrMaterial> material(FrameImageListGetCell(ratings, 0, cellExtent, cellOrigin));
        // The extent is a fraction of the texture: 167 / 256 is about 0.65 of its width, and 1 is
        // its full height.
        const CtlImage image = {.material = material.get(), .extent = {width / f32(RATING_TEXTURE_SIZE.width), 1},
                                .width = width, .height = height};
        HFrame reason = FrameCreate(frame, 0, CHILD_RATING_REASON, CtlImgProc, &image, u"RatingKoreaReason");
        FrameAddProc(reason, RatingBorderProc);
    }

    static const Logo& GetLogo() {
        static constexpr Logo standard = {UI_FILE_LOGO, {512, 128}, -18};
        static constexpr Logo traditional = {UI_FILE_LOGO_CHT, {512, 256}, 0};
        static constexpr Logo simplified = {UI_FILE_LOGO_CHS, {512, 256}, 26};
        // Either the game's language or the computer's is enough. Traditional Chinese is tested
        // first, so it wins if one of them is traditional and the other simplified.
        const auto isLanguage = [](u32 language) {
            return TextGetLanguage() == language || OsGetUserLanguage() == language;
        };
        if (isLanguage(TextChineseTraditional))
            return traditional;
        return isLanguage(TextChineseSimplified) ? simplified : standard;
    }

    enum : u32 { ACCOUNT_NOT_CONFIRMED = 2, ACCOUNT_NOT_CONFIRMED_2 = 3 };
    static constexpr ImgSize RATING_TEXTURE_SIZE = {256, 128};

    s32 m_territory = -1;                         // of the auth server; -1 until it is received
    // Dialogs and the parent get pointers to this or to parts of it, so it mustn't be replaced
    // while they use it.
    GcLoginResult m_login = {};
    // Starts as true, so the first layout of a window narrower than the limit counts as a change
    // and switches the forms.
    bool m_hasSpaceForNews = true;                // next to the login dialog
};

}  // namespace

intptr_t ActFrLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CFrLogin>(msg, a, b); }

// Logs in with a password from outside the dialog, together with the name typed there. The screen
// has to be one that ActFrLoginProc runs, because the call goes to its CFrLogin object.
void ActFrLoginSubmitPassword(HFrame screen, const char16_t* password) {
    UiCall(screen, &CFrLogin::SubmitPassword, password);
}
