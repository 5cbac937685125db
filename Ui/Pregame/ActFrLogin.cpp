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

constexpr u32 TEXT_NOTHING = 1;

// The frame around the reason of the rating.
intptr_t RatingBorderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = {9, 3, 9, 10};
        return 0;
    }
    if (msg.message == FRAME_MSG_CONTENT_BUILT && a.Ref<FrameContentMsg>().layers & 1) {
        const FrameRect& inner = a.Ref<FrameContentMsg>().frame;
        FrameAddNineSlice(msg.frame, {inner.left - 3, inner.bottom - 12, inner.right + 3, inner.top + 5},
                          FileIdToName(UI_FILE_PANEL), {128, 128}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

class CFrLogin : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { OPTIONS = 1345 };
        HFrame hide = FrameCreate(frame, 0, CHILD_HIDE_UI, UiCtlHideUiProc, {}, u"HideUi");
        FrameAddProc(hide, UiCtlTipProc);
        FrameAddProc(hide, UiWindowFrameProc, UI_FRAME_2);
        if (PrGetFlag(PrFlagAutoHideUi))
            FrameSendMessage(hide, CTL_BTN_SET_CHECKED, 1);
        ShowDialog(DIALOG_LOGIN);
        AddButton(CHILD_OPTIONS, OPTIONS, 0, u"OptionsBtn");
        FrameCreate(frame, 0, CHILD_NEWS, ActMotdProc, {}, u"Motd");

        FrameRegisterMessage(frame, FRAME_MSG_APP_EVENT);
        GcGetAuthHello(&m_territory);
        UpdateRating();
        Place();
        ShowLogin();
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 loginAndNews = 864;
        const bool hasRoom = client.width >= loginAndNews;
        if (std::exchange(m_hasNewsRoom, hasRoom) == hasRoom)
            return;
        Place();
        FrameShow(Child(CHILD_NEWS), hasRoom && FrameIsShown(Dialog(DIALOG_LOGIN)));
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        constexpr f32 loginAndLogo = 660;
        UiDrawBottomShadow(frame, content);
        if (!(content.layers & 1u << layer) || content.height < loginAndLogo)
            return;
        const Logo& logo = GetLogo();
        const f32 left = (content.width - f32(logo.size.width)) / 2, top = content.height + logo.offset;
        FrameAddTextureQuad(frame, {left, top - f32(logo.size.height), left + f32(logo.size.width), top},
                            FileIdToName(logo.file), logo.size, {0, 0}, {f32(logo.size.width), f32(logo.size.height)},
                            UI_ART_BLEND, UI_ART_TEXTURE, layer);
    }
    void OnShow(bool shown) override {
        if (shown)
            ShowLogin();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { FrameInvalidate(frame); }

    void OnEvent(const FrameAppEventMsg& event) override {
        switch (event.code) {
        case GcEventHello:
            m_territory = *static_cast<const s32*>(event.data);
            UpdateRating();
            FrameSendMessage(Dialog(DIALOG_LOGIN), ACT_DLG_LOGIN_GREETED);
            break;
        case GcEventChatFilter: Send(CHILD_NEWS, ACT_MOTD_RELOAD); break;
        case GcEventMatrixAnswer: OnMatrixAnswer(*static_cast<const u32*>(event.data)); break;
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code < FRAME_NOTIFY_USER)
            return;
        const u32 kind = notify.childId - CHILD_DIALOGS;
        switch (notify.childId) {
        case CHILD_HIDE_UI:
            if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
                PrSetFlag(PrFlagAutoHideUi, notify.code == CTL_BTN_NOTIFY_CHECKED);
            return;
        case CHILD_OPTIONS:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                FrameBroadcastMessage(UI_MSG_OPTIONS);
            return;
        case CHILD_MAIL_SENT: return Continue();
        case CHILD_NAME_CHANGED: return ShowLogin();
        case CHILD_WRONG_ANSWER:
            Close(DIALOG_MATRIX_CARD);
            return Abandon();
        default:
            if (kind < DIALOG_COUNT)
                OnDialog(kind, notify.code, notify.a);
        }
    }

    intptr_t SubmitPassword(FrameArg a, FrameArg) {
        return FrameSendMessage(Dialog(DIALOG_LOGIN), ACT_DLG_LOGIN_SUBMIT, a);
    }
    static constexpr u32 SUBMIT_PASSWORD = 64;
    static constexpr UiMessage<CFrLogin> MESSAGES[] = {{SUBMIT_PASSWORD, &CFrLogin::SubmitPassword}};

private:
    enum : u32 {
        CHILD_HIDE_UI, CHILD_RATING, CHILD_RATING_REASON, CHILD_NEWS, CHILD_OPTIONS, CHILD_MAIL_SENT,
        CHILD_WRONG_ANSWER, CHILD_NAME_CHANGED, CHILD_RATING_TEXT, CHILD_DIALOGS,
    };
    enum : u32 {
        DIALOG_EULA, DIALOG_LOGIN, DIALOG_MATRIX_CARD, DIALOG_CHANGE_EMAIL, DIALOG_VALIDATION, DIALOG_CHOOSE_ACCOUNT,
        DIALOG_CODE, DIALOG_COUNT,
    };
    struct Logo {
        u32 file;
        ImgSize size;
        f32 offset;
    };

    HFrame Dialog(u32 kind) const { return Child(CHILD_DIALOGS + kind); }

    // Dialogs. While another one is open, the login dialog and the news are hidden.
    HFrame ShowDialog(u32 kind, FrameArg param = {}) {
        static constexpr struct { const char16_t* name; FrameProc procedure; u32 title; } dialogs[DIALOG_COUNT] = {
            {u"Eula", ActDlgEulaProc, 292},
            {u"Login", ActDlgLoginProc, 173},
            {u"MatrixCard", ActMatrixCardProc, 58760},
            {u"Rename", ActCtlChangeEmailProc, 311},
            {u"ValidationError", ActDlgValidationErrorProc, 333},
            {u"ChooseAccount", ActDlgChooseAcctProc, TEXT_NOTHING},
            {nullptr, ActDlgSecondaryAuthProc, TEXT_NOTHING},
        };
        ASSERT(kind < DIALOG_COUNT && !Dialog(kind));
        if (kind != DIALOG_LOGIN) {
            FrameShow(Dialog(DIALOG_LOGIN), false);
            FrameShow(Child(CHILD_NEWS), false);
        }
        HFrame dialog = FrameCreate(frame, 0, CHILD_DIALOGS + kind, dialogs[kind].procedure, param, dialogs[kind].name);
        FrameAddProc(dialog, UiCtlDlgProc);
        FrameSetTitle(dialog, TextEncodeId(dialogs[kind].title));
        Place();
        if (!FrameGetFocus() || !FrameContains(dialog, FrameGetFocus()))
            FrameSetFocus(dialog);
        return dialog;
    }
    void Close(u32 kind) {
        if (HFrame dialog = Dialog(kind))
            FrameDestroy(dialog);
    }
    void ShowLogin() {
        HFrame login = Dialog(DIALOG_LOGIN);
        if (!login)
            return;                               // still being made
        FrameShow(login, true);
        FrameEnable(login, true);
        FrameSetFocus(login);
        if (Child(CHILD_NEWS))
            FrameShow(Child(CHILD_NEWS), m_hasNewsRoom);
    }
    void Place() {
        FrameApplyForm(frame, u"ActFrLogin");
        if (!m_hasNewsRoom)
            FrameApplyForm(frame, u"ActFrLogin-Alone");
    }
    void Abandon() {
        UiApiLogOut();
        ShowLogin();
    }

    void OnDialog(u32 kind, u32 code, FrameArg value) {
        switch (kind) {
        case DIALOG_EULA:
            Close(kind);
            if (code != ACT_EULA_NOTIFY_ACCEPTED)
                return Abandon();
            GcSendAuthByte(value.U32());
            return CheckMatrixCard();
        case DIALOG_LOGIN: return OnLogin(code, value);
        case DIALOG_MATRIX_CARD:
            if (code == ACT_MATRIX_NOTIFY_ANSWER) {
                GcRequest50(value.Ptr<const char16_t>());
                FrameEnable(Dialog(kind), false);
                return;
            }
            Close(kind);
            return Abandon();
        case DIALOG_CHANGE_EMAIL: return OnEmailChanged(code, value);
        case DIALOG_VALIDATION: return OnValidation(code);
        case DIALOG_CHOOSE_ACCOUNT: {
            const std::u16string account = code == ACT_CHOOSE_NOTIFY_CHOSEN ? value.Ptr<const char16_t>() : u"";
            Close(kind);
            ShowLogin();
            if (account.empty())
                return GcCancelRequest(GcTypeLogin);
            FrameSendMessage(Dialog(DIALOG_LOGIN), ACT_DLG_LOGIN_WAIT);
            GcPortalRequestToken(account.c_str());
            return;
        }
        case DIALOG_CODE:
            Close(kind);
            GcCancelRequest(GcTypeLogin);
            return ShowLogin();
        }
    }

    // The login, step by step

    void OnLogin(u32 code, FrameArg value) {
        switch (code) {
        case ACT_DLG_LOGIN_NOTIFY_DONE:
            m_login = value.Ref<const GcLoginResult>();
            Close(DIALOG_CODE);
            if (m_login.accountNameState == ACCOUNT_NOT_CONFIRMED ||
                m_login.accountNameState == ACCOUNT_NOT_CONFIRMED_2)
                ShowDialog(DIALOG_VALIDATION, &m_login);
            else
                Continue();
            break;
        case ACT_DLG_LOGIN_NOTIFY_CREATE: {
            const s32 territory = EffectiveTerritory();
            FrameNotifyParent(frame, ACT_FR_LOGIN_NOTIFY_CREATE, territory);
            break;
        }
        case ACT_DLG_LOGIN_NOTIFY_CHOOSE:
            Close(DIALOG_CODE);
            ShowDialog(DIALOG_CHOOSE_ACCOUNT);
            break;
        case ACT_DLG_LOGIN_NOTIFY_CODE:
            Close(DIALOG_CODE);                   // the portal may ask more than once
            ShowDialog(DIALOG_CODE, value);
            break;
        }
    }

    void OnValidation(u32 code) {
        Close(DIALOG_VALIDATION);
        switch (code) {
        case ACT_VALIDATION_NOTIFY_CHANGE: ShowDialog(DIALOG_CHANGE_EMAIL); break;
        case ACT_VALIDATION_NOTIFY_CONTINUE: Continue(); break;
        case ACT_VALIDATION_NOTIFY_SENT: {
            constexpr u32 mailIsSent = 338;
            ShowLogin();
            UiMessageBoxCreate(frame, CHILD_MAIL_SENT, TextEncodeIdArgs(mailIsSent, {{TextStr1, m_login.accountName}}),
                               true);
            break;
        }
        default: Abandon();
        }
    }

    void OnEmailChanged(u32 code, FrameArg value) {
        constexpr u32 isChanged = 315;
        const GcAccountNameResult changed = code == ACT_EMAIL_NOTIFY_CHANGED ? value.Ref<const GcAccountNameResult>()
                                                                             : GcAccountNameResult{};
        Close(DIALOG_CHANGE_EMAIL);
        Abandon();
        if (code != ACT_EMAIL_NOTIFY_CHANGED)
            return;
        FrameSendMessage(Dialog(DIALOG_LOGIN), ACT_DLG_LOGIN_CLEAR);
        UiMessageBoxCreate(frame, CHILD_NAME_CHANGED,
                           TextEncodeIdArgs(isChanged, {{TextStr1, changed.oldName}, {TextStr2, changed.newName}}),
                           true);
    }

    void Continue() {
        const s32 region = GcGetLoginRegion();
        const bool hasLicence = u32(region) < ConstEulaCount && ConstEulaGet(u32(region)).version;
        if (hasLicence && ConstEulaGet(u32(region)).version != m_login.licence)
            ShowDialog(DIALOG_EULA, region);
        else
            CheckMatrixCard();
    }

    void CheckMatrixCard() {
        if (!m_login.hasMatrixCard)
            return Finish();
        if (std::ranges::all_of(m_login.matrixPositions, [](u32 position) { return position < ACT_MATRIX_CELLS; })) {
            ShowDialog(DIALOG_MATRIX_CARD, &m_login.matrixPositions);
        } else {
            LogPrintf(LOG_ERROR, "The server asks for cells that no matrix card has");
            Abandon();
        }
    }
    void OnMatrixAnswer(u32 result) {
        HFrame card = Dialog(DIALOG_MATRIX_CARD);
        if (!card)
            return;
        FrameEnable(card, true);
        if (result)
            return UiErrorSetText(frame, CHILD_WRONG_ANSWER, GcEventMatrixAnswer, &result);
        Close(DIALOG_MATRIX_CARD);
        Finish();
    }

    void Finish() {
        FrameEnable(frame, false);
        FrameNotifyParent(frame, ACT_FR_LOGIN_NOTIFY_DONE, &m_login);
    }

    // Territory

    s32 EffectiveTerritory() const {
        return m_territory != -1                   ? m_territory
               : OsGetUserRegion() == REGION_KOREA ? REGION_KOREA
                                                   : REGION_AMERICA;
    }

    // The law of Korea wants the game's rating on the first screen.
    void UpdateRating() {
        const bool isKorea = EffectiveTerritory() == REGION_KOREA;
        if (isKorea == (Child(CHILD_RATING) != 0))
            return;
        if (!isKorea) {
            for (u32 id : {CHILD_RATING, CHILD_RATING_REASON, CHILD_RATING_TEXT})
                FrameDestroy(Child(id));
            return;
        }
        constexpr u32 rating = 73187, cells = 3, ratingCell = 2;
        constexpr ImgSize texture = {256, 128}, cell = {85, 128};
        constexpr f32 reasonWidth = 167, reasonHeight = 128;
        HandlePtr<HFrameImageList> ratings(FrameImageListCreateFromTexture(
            IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, cell, texture, FileIdToName(UI_FILE_RATING), cells));
        const CtlImageCell image = {ratings.get(), ratingCell};
        FrameCreate(frame, 0, CHILD_RATING, CtlImageListProc, &image, u"RatingKorea");
        FrameSize extent;
        Vec2 origin;
        HandlePtr<HGrMaterial> material(FrameImageListGetCell(ratings.get(), 0, extent, origin));
        const CtlImage reason = {
            material.get(), {reasonWidth / f32(texture.width), 1}, {0, 0}, reasonWidth, reasonHeight};
        FrameAddProc(FrameCreate(frame, 0, CHILD_RATING_REASON, CtlImgProc, &reason, u"RatingKoreaReason"),
                     RatingBorderProc);
        HFrame text = AddText(CHILD_RATING_TEXT, TextEncodeId(rating), CTL_TEXT_CENTRE, u"RatingKoreaTxt");
        constexpr u32 font = 7;
        UiStyleText(text, font, {}, FONT_OUTLINE);
        Place();
    }

    static const Logo& GetLogo() {
        static constexpr Logo usual = {UI_FILE_LOGO, {512, 128}, -18}, traditional = {UI_FILE_LOGO_CHT, {512, 256}, 0},
                              simplified = {UI_FILE_LOGO_CHS, {512, 256}, 26};
        auto isUsed = [](u32 language) { return TextGetLanguage() == language || OsGetUserLanguage() == language; };
        return isUsed(TextChineseTraditional) ? traditional : isUsed(TextChineseSimplified) ? simplified : usual;
    }

    enum : u32 { ACCOUNT_NOT_CONFIRMED = 2, ACCOUNT_NOT_CONFIRMED_2 = 3 };

    s32 m_territory = -1;                         // of the auth server, -1 until it has told
    GcLoginResult m_login = {};
    bool m_hasNewsRoom = true;                    // beside the login
};

}  // namespace

intptr_t ActFrLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CFrLogin>(msg, a, b); }

void ActFrLoginSubmitPassword(HFrame screen, const char16_t* password) {
    FrameSendMessage(screen, CFrLogin::SUBMIT_PASSWORD, password);
}
