#include "Ui/Pregame/ActDlgLogin.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GmName.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/Diag.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequest.h"
#include "Ui/Controls/UiCtlUrl.h"
#include "Ui/Pregame/ActCtlLogin.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"

#include <array>

namespace {


class CDlgLogin : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { LOG_IN = 173, CREATE = 174, FORGOT = 177, TERRITORY = 47364, NETWORK_CHECK = 82770 };
        m_account = Remembered(PrStringEmail, ParamEmail);
        const std::u16string character = Remembered(PrStringSecurityCharacterName, ParamCharacter);
        const ActLoginPrefill prefill = {m_account.c_str(), character.c_str()};
        FrameSetPriority(FrameCreate(frame, 0, CHILD_FIELDS, ActCtlLoginProc, &prefill, u"CtlLogin"), -1);

        HFrame logIn = AddButton(CHILD_LOG_IN, LOG_IN, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED, u"BtnLogin");
        constexpr u32 buttonFont = 1;
        FrameSetFont(logIn, buttonFont);
        CreateLink(CHILD_CREATE, CREATE, u"BtnCreate");
        CreateLink(CHILD_FORGOT, FORGOT, u"BtnForgot");
        FrameAddProc(FrameCreate(frame, 0, CHILD_SUPPORT, UiCtlUrlProc, UI_LINK_SUPPORT, u"UrlSupport"), UiArtIconProc);
        CreateLink(CHILD_NETWORK_CHECK, NETWORK_CHECK, u"BtnNetDiag");

        HFrame operators = FrameCreate(frame, 0, CHILD_OPERATOR, UiDropListProc, {}, u"DrpTerritory");
        for (const auto& [text, value] : {std::pair{47369, ACT_OPERATOR_NONE}, {47368, ACT_OPERATOR_ONE},
                                          {47759, ACT_OPERATOR_TWO}})
            CtlDropListAddItem(operators, TextEncodeId(u32(text)), value);
        constexpr f32 listWidth = 100;
        FrameSendMessage(operators, CTL_DROP_LIST_SET_WIDTH, &listWidth);
        FrameSetPriority(operators, 1);
        FrameSetPriority(AddText(CHILD_OPERATOR_LABEL, TextEncodeId(TERRITORY), CTL_TEXT_MIDDLE, u"TxtTerritory"), 1);

        FrameApplyForm(frame, u"ActDlgLogin");
        ShowOperator(TextGetLanguage());
        UpdateButton();
    }

    void OnEnable(bool enabled) override {
        Enable(CHILD_FIELDS, enabled);
        UpdateButton();
    }
    void OnShow(bool shown) override {
        if (Child(CHILD_WAIT))
            return;
        SendToFields(shown ? ACT_LOGIN_FOCUS : ACT_LOGIN_CLEAR_PASSWORD);
        UpdateButton();
    }
    void OnLanguageChanged(const FrameLanguageMsg& changed) override { ShowOperator(changed.language); }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_FIELDS:
            if (notify.code == ACT_LOGIN_NOTIFY_COMPLETE)
                Enable(CHILD_LOG_IN, bool(notify.a));
            break;
        case CHILD_OPERATOR:
            if (notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN) {
                m_hasChosenOperator = true;
                SendToFields(ACT_LOGIN_SET_OPERATOR, CtlDropListGetValue(Child(CHILD_OPERATOR)));
            }
            break;
        case CHILD_ERROR:
            if (notify.code == UI_ERROR_NOTIFY_CLOSED || notify.code == UI_ERROR_NOTIFY_AGREED)
                TryAgain();
            break;
        default:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                OnClick(notify.childId);
        }
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventLogin)
            OnResult(*static_cast<const GcLoginResult*>(event.data));
        else if (event.code == GcEventSecondaryAuth)
            FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_CODE, *static_cast<const u32*>(event.data));
    }

    void Submit(FrameArg a) {
        LoginCredentials credentials;
        SendToFields(ACT_LOGIN_GET, &credentials);
        StrCopyW(credentials.password, a.Ptr<const char16_t>(), std::size(credentials.password));
        LogIn(credentials);
    }
    intptr_t Clear(FrameArg, FrameArg) { return SendToFields(ACT_LOGIN_CLEAR); }
    void OnGreeted() {
        if (!m_hasChosenOperator)
            ShowOperator(TextGetLanguage());
    }
    void Wait() {
        WaitForServer(CHILD_WAIT, GcTypeLogin);
    }
    intptr_t OnFocus(FrameArg a, FrameArg) { return a && !Child(CHILD_WAIT) ? SendToFields(ACT_LOGIN_FOCUS) : 0; }
    static constexpr UiMessage<CDlgLogin> MESSAGES[] = {{FRAME_MSG_FOCUS, &CDlgLogin::OnFocus},
                                                        {ACT_DLG_LOGIN_SUBMIT, &CDlgLogin::Submit},
                                                        {ACT_DLG_LOGIN_CLEAR, &CDlgLogin::Clear},
                                                        {ACT_DLG_LOGIN_WAIT, &CDlgLogin::Wait},
                                                        {ACT_DLG_LOGIN_GREETED, &CDlgLogin::OnGreeted}};

private:
    enum : u32 {
        CHILD_FIELDS = 1, CHILD_LOG_IN, CHILD_CREATE, CHILD_OPERATOR, CHILD_OPERATOR_LABEL, CHILD_FORGOT, CHILD_SUPPORT
        = 8, CHILD_NETWORK_CHECK, CHILD_WAIT = 11, CHILD_ERROR,
    };

    // What is chosen in the options before the login is for whoever then logs in, but not for who comes in another's
    // place.
    using Flags = std::array<u32, PrFlagCount>;
    Flags m_flagsBefore = GetFlags();
    std::u16string m_account;                     // that stood there, or was tried last
    bool m_hasChosenOperator = false;

    intptr_t SendToFields(u32 message, FrameArg a = {}) { return Send(CHILD_FIELDS, message, a); }

    // What the command line gives, or the last login that wanted to be remembered.
    static std::u16string Remembered(PrString preference, ParamString option) {
        if (const char16_t* given = ParamGetString(option); *given)
            return given;
        return PrGetFlag(PrFlagEmailAddress) ? PrGetString(preference) : u"";
    }

    void CreateLink(u32 id, u32 text, const char16_t* name) {
        FrameAddProc(FrameCreate(frame, 0, id, CtlTextBtnProc, TextEncodeId(text), name), UiArtIconProc);
    }

    // In China two operators have accounts of their own.
    void ShowOperator(u32 language) {
        s32 territory;
        GcGetAuthHello(&territory);
        const bool isSimplified = language == TextChineseSimplified;
        const ActOperator current = isSimplified || territory == REGION_CHINA_ONE ? ACT_OPERATOR_ONE
                                  : territory == REGION_CHINA_TWO ? ACT_OPERATOR_TWO : ACT_OPERATOR_NONE;
        CtlDropListSelectValue(Child(CHILD_OPERATOR), current);
        SendToFields(ACT_LOGIN_SET_OPERATOR, current);
        const s32 installed = InGetTerritory();
        const bool hasChoice = isSimplified || RegionIsChina(installed);
        FrameShow(Child(CHILD_OPERATOR), hasChoice);
        FrameShow(Child(CHILD_OPERATOR_LABEL), hasChoice);
    }

    void UpdateButton() {
        Enable(CHILD_LOG_IN, FrameIsEnabled(frame) && SendToFields(ACT_LOGIN_IS_COMPLETE));
    }

    void OnClick(u32 child) {
        constexpr u32 passwordHelp = 11;
        switch (child) {
        case CHILD_LOG_IN: {
            LoginCredentials credentials;
            SendToFields(ACT_LOGIN_GET, &credentials);
            return LogIn(credentials);
        }
        case CHILD_CREATE: FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_CREATE); return;
        case CHILD_FORGOT: return UiApiOpenUrl(passwordHelp);
        case CHILD_NETWORK_CHECK: return CheckNetwork();
        }
    }

    static void CheckNetwork() {
        constexpr u32 fadeMs = 100;
        SndStopAll(fadeMs);
        char16_t folder[OsPathMax], log[OsPathMax];
        InGetDocumentsFolder(folder, OsPathMax);
        OsCreateDirectoryPath(folder, OsPathWithParents);
        PathJoin(log, folder, DiagGetLogName(), OsPathMax);
        DiagRunDialog(log);
    }

    static Flags GetFlags() {
        Flags flags;
        for (u32 flag = 0; flag < PrFlagCount; ++flag)
            flags[flag] = PrGetFlag(flag);
        return flags;
    }

    // Before anything is asked: what the player changes meanwhile is stored with the account.
    void LoadSettings() {
        const Flags chosen = GetFlags();
        std::vector<u8> preferences;
        GcGetStoredPreferences(preferences);
        PrResetAccountState();
        PrLoadAccountRecord(u32(preferences.size()), preferences.data());
        const auto isChosen = [&](u32 flag) { return chosen[flag] != m_flagsBefore[flag]; };
        const bool hasFilter =
            isChosen(PrFlagChatFilterHigh) || isChosen(PrFlagChatFilterOff);    // one choice of three
        for (u32 flag = 0; flag < PrFlagCount; ++flag)
            if (isChosen(flag) || (hasFilter && (flag == PrFlagChatFilterHigh || flag == PrFlagChatFilterOff)))
                PrSetFlag(flag, chosen[flag]);
        m_flagsBefore = GetFlags();
    }

    void LogIn(const LoginCredentials& credentials) {
        FrameEnable(frame, false);
        char16_t marked[GcAccountNameSize];
        if (GmNameValidateEmail(marked, credentials.account, GcAccountNameSize,
                                GM_EMAIL_ANY_HOST | GM_EMAIL_BACKSLASH)) {
            constexpr u32 noAccountName = 1276;
            UiMessageBoxCreate(frame, CHILD_ERROR, TextEncodeIdArgs(noAccountName, {{TextStr1, marked}}), false, true);
            return;
        }
        Wait();
        if (!m_account.empty() && m_account != credentials.account)
            m_flagsBefore = GetFlags();
        m_account = credentials.account;
        FriendCliClear();
        GcLoginPortal(credentials.account, credentials.password, ParamGetString(ParamCharacter), credentials.character);
    }

    void OnResult(const GcLoginResult& login) {
        Close(CHILD_WAIT);
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        LogPrintf(LOG_DEBUG, "OnAccountLogin err=%u", login.result);
        switch (login.result) {
        case GcResultOk: {
            const bool remember = PrGetFlag(PrFlagEmailAddress);
            PrSetString(PrStringEmail, remember ? login.accountName : u"");
            PrSetString(PrStringSecurityCharacterName, remember ? login.extraText : u"");
            MsCliInvalidateCache();
            LoadSettings();
            FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_DONE, &login);
            return;
        }
        case GcResultCancelled: return TryAgain();
        case GcResultPortalManyAccounts: FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_CHOOSE); return;
        default: return ActLoginShowError(frame, CHILD_ERROR, login);
        }
    }

    void TryAgain() {
        FrameEnable(frame, true);
        SendToFields(ACT_LOGIN_CLEAR_PASSWORD);
        SendToFields(ACT_LOGIN_FOCUS);
    }
};

}  // namespace

intptr_t ActDlgLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CDlgLogin>(msg, a, b); }
