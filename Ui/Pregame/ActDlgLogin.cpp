/*
 * Runs the login page, from the typed account name to the loaded account settings. A click on the
 * login button and the parent's submit message both end in LogIn, which disables the page, checks
 * the name, opens the wait child and sends the request. The answer arrives in OnEvent and goes to
 * OnLoginResult, which closes the wait child and then notifies the parent, shows an error or lets
 * the player try again. As long as the wait child exists, a login is running, and OnShow and
 * OnFocus leave the input fields alone.
 */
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
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDlgLogin::OnFocus>(FRAME_MSG_FOCUS), On<&CDlgLogin::Submit>(ACT_DLG_LOGIN_SUBMIT),
            On<&CDlgLogin::Clear>(ACT_DLG_LOGIN_CLEAR), On<&CDlgLogin::WaitForLogin>(ACT_DLG_LOGIN_WAIT),
            On<&CDlgLogin::OnTerritoryReceived>(ACT_DLG_LOGIN_TERRITORY_RECEIVED),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_LOG_IN = 173, TEXT_CREATE = 174, TEXT_FORGOT = 177, TEXT_NETWORK_CHECK = 82770 };
        CreateFields();
        HFrame logIn = AddButton(CHILD_LOG_IN, TEXT_LOG_IN, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED, u"BtnLogin");
        FrameSetFont(logIn, UI_FONT_EMPHASIS);
        CreateLink(CHILD_CREATE, TEXT_CREATE, u"BtnCreate");
        CreateLink(CHILD_FORGOT, TEXT_FORGOT, u"BtnForgot");
        HFrame support = FrameCreate(frame, 0, CHILD_SUPPORT, UiCtlUrlProc, UI_LINK_SUPPORT, u"UrlSupport");
        FrameAddProc(support, UiArtIconProc);
        CreateLink(CHILD_NETWORK_CHECK, TEXT_NETWORK_CHECK, u"BtnNetDiag");
        CreateOperatorList();
        FrameApplyForm(frame, u"ActDlgLogin");
        // This sends the operator to both the fields and the drop-down list, so it has to come
        // after both were created.
        UpdateOperator(TextGetLanguage());
        UpdateLoginButton();
    }

    void OnEnable(bool enabled) override {
        Enable(CHILD_FIELDS, enabled);
        // The button isn't simply enabled with the page, because it also depends on whether the
        // fields are complete.
        UpdateLoginButton();
    }
    void OnShow(bool shown) override {
        // During a login, hiding the page must not clear the password, and showing it must not
        // move the focus.
        if (Child(CHILD_WAIT))
            return;
        SendToFields(shown ? ACT_LOGIN_FOCUS : ACT_LOGIN_CLEAR_PASSWORD);
        UpdateLoginButton();
    }
    void OnLanguageChanged(const FrameLanguageMsg& changed) override { UpdateOperator(changed.language); }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_FIELDS:
            if (notify.code == ACT_LOGIN_NOTIFY_CHANGED)
                Enable(CHILD_LOG_IN, bool(notify.a));
            break;
        case CHILD_OPERATOR:
            if (notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN) {
                // From now on, OnTerritoryReceived no longer replaces the selection.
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
            OnLoginResult(GcEventLogin.Read(event.data));
        else if (event.code == GcEventSecondaryAuth)
            FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_CODE, GcEventSecondaryAuth.Read(event.data));
    }

    // Logs in with a password that the parent supplies. The account and the character still come
    // from the fields, so the fields are read first and only then is the password replaced.
    void Submit(const char16_t* password) {
        LoginCredentials credentials;
        SendToFields(ACT_LOGIN_GET, &credentials);
        StrCopyW(credentials.password, password, std::size(credentials.password));
        LogIn(credentials);
    }
    void Clear() { SendToFields(ACT_LOGIN_CLEAR); }
    void OnTerritoryReceived() {
        if (!m_hasChosenOperator)
            UpdateOperator(TextGetLanguage());
    }
    // LogIn calls this for its own request. As a message, it lets the parent open the wait child
    // without sending a request from here.
    void WaitForLogin() { WaitForServer(CHILD_WAIT, GcTypeLogin); }
    void OnFocus(bool hasFocus) {
        if (hasFocus && !Child(CHILD_WAIT))
            SendToFields(ACT_LOGIN_FOCUS);
    }

private:
    enum : u32 {
        CHILD_FIELDS = 1, CHILD_LOG_IN, CHILD_CREATE, CHILD_OPERATOR, CHILD_OPERATOR_LABEL, CHILD_FORGOT,
        CHILD_SUPPORT = 8, CHILD_NETWORK_CHECK, CHILD_WAIT = 11, CHILD_ERROR,
    };

    // The preference flags as they were before the player changed any of them on this page. After the login, the flags
    // that have changed are kept, and the others are loaded from the account.
    using Flags = std::array<u32, PrFlagCount>;
    // Taken when the page is constructed. LogIn takes it again when the account changes, and
    // LoadSettings does so after each load.
    Flags m_flagsBeforeChanges = GetFlags();
    std::u16string m_accountName;                 // the initial one, or the one that was last used
    bool m_hasChosenOperator = false;

    intptr_t SendToFields(u32 message, FrameArg a = {}) { return Send(CHILD_FIELDS, message, a); }

    // Returns the value from the command line, or else the one of the last login, if the player wanted it remembered.
    static std::u16string GetInitialValue(PrString preference, ParamString option) {
        // An empty option counts as not given.
        if (const char16_t* value = ParamGetString(option); *value)
            return value;
        // The same flag decides in OnLoggedIn whether the two strings are stored or emptied.
        return PrGetFlag(PrFlagEmailAddress) ? PrGetString(preference) : u"";
    }

    void CreateFields() {
        constexpr s32 behindOtherControls = -1;
        m_accountName = GetInitialValue(PrStringEmail, ParamEmail);
        const std::u16string character = GetInitialValue(PrStringSecurityCharacterName, ParamCharacter);
        // The prefill only holds pointers. The one to `character` becomes invalid when this method
        // returns.
        const ActLoginPrefill prefill = {m_accountName.c_str(), character.c_str()};
        HFrame fields = FrameCreate(frame, 0, CHILD_FIELDS, ActCtlLoginProc, &prefill, u"CtlLogin");
        FrameSetPriority(fields, behindOtherControls);
    }
    void CreateLink(u32 id, u32 text, const char16_t* name) {
        FrameAddProc(FrameCreate(frame, 0, id, CtlTextBtnProc, TextEncodeId(text), name), UiArtIconProc);
    }
    void CreateOperatorList() {
        enum : u32 { TEXT_LABEL = 47364, TEXT_ONE = 47368, TEXT_NONE = 47369, TEXT_TWO = 47759 };
        constexpr s32 inFront = 1;
        constexpr f32 listWidth = 100;
        HFrame list = FrameCreate(frame, 0, CHILD_OPERATOR, UiDropListProc, {}, u"DrpTerritory");
        // The values of the items are ActOperator values, so OnChildNotify can pass the selected
        // one to the fields unchanged.
        CtlDropListAddItem(list, TextEncodeId(TEXT_NONE), ACT_OPERATOR_NONE);
        CtlDropListAddItem(list, TextEncodeId(TEXT_ONE), ACT_OPERATOR_ONE);
        CtlDropListAddItem(list, TextEncodeId(TEXT_TWO), ACT_OPERATOR_TWO);
        FrameSendMessage(list, CTL_DROP_LIST_SET_WIDTH, &listWidth);
        FrameSetPriority(list, inFront);
        HFrame label = AddText(CHILD_OPERATOR_LABEL, TextEncodeId(TEXT_LABEL), CTL_TEXT_MIDDLE, u"TxtTerritory");
        FrameSetPriority(label, inFront);
    }

    // Selects the operator whose accounts the player probably uses. Only players in China can select another one.
    void UpdateOperator(u32 language) {
        s32 serverTerritory;
        GcGetAuthHello(&serverTerritory);
        const s32 installedTerritory = InGetTerritory();
        const bool isSimplified = language == TextChineseSimplified;
        ActOperator current = ACT_OPERATOR_NONE;
        // The language is tested first, so Simplified Chinese selects ACT_OPERATOR_ONE whatever
        // territory the server reports.
        if (isSimplified || serverTerritory == REGION_CHINA_ONE)
            current = ACT_OPERATOR_ONE;
        else if (serverTerritory == REGION_CHINA_TWO)
            current = ACT_OPERATOR_TWO;
        // The list and the fields each hold the operator, so both are updated.
        CtlDropListSelectValue(Child(CHILD_OPERATOR), current);
        SendToFields(ACT_LOGIN_SET_OPERATOR, current);
        // This depends on the installed territory, not on the server's. With an English client
        // installed outside China and a server in REGION_CHINA_ONE, the fields get
        // ACT_OPERATOR_ONE while the list stays hidden.
        const bool hasChoice = isSimplified || RegionIsChina(installedTerritory);
        FrameShow(Child(CHILD_OPERATOR), hasChoice);
        FrameShow(Child(CHILD_OPERATOR_LABEL), hasChoice);
    }

    void UpdateLoginButton() {
        // The page's own state counts as well, so the button stays disabled during a login even
        // though the fields are complete.
        Enable(CHILD_LOG_IN, FrameIsEnabled(frame) && SendToFields(ACT_LOGIN_IS_COMPLETE));
    }

    void OnClick(u32 child) {
        constexpr u32 passwordHelpUrl = 11;
        switch (child) {
        case CHILD_LOG_IN: {
            // Has to exist until LogIn returns, because LogIn passes pointers to its strings on to
            // GcLoginPortal.
            LoginCredentials credentials;
            SendToFields(ACT_LOGIN_GET, &credentials);
            return LogIn(credentials);
        }
        case CHILD_CREATE: FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_CREATE); return;
        case CHILD_FORGOT: return UiApiOpenUrl(passwordHelpUrl);
        case CHILD_NETWORK_CHECK: return CheckNetwork();
        }
    }

    static void CheckNetwork() {
        constexpr u32 fadeMs = 100;
        SndStopAll(fadeMs);
        char16_t folder[OsPathMax], logPath[OsPathMax];
        InGetDocumentsFolder(folder, OsPathMax);
        // Creates the folder with its parents, so that it is there before the log's path inside it
        // is used.
        OsCreateDirectoryPath(folder, OsPathWithParents);
        PathJoin(logPath, folder, DiagGetLogName(), OsPathMax);
        DiagRunDialog(logPath);
    }

    static Flags GetFlags() {
        Flags flags;
        for (u32 flag = 0; flag < PrFlagCount; ++flag)
            flags[flag] = PrGetFlag(flag);
        return flags;
    }

    static bool IsChatFilterFlag(u32 flag) { return flag == PrFlagChatFilterHigh || flag == PrFlagChatFilterOff; }

    // Loads the settings that are stored for the account, except those that the player has just changed. This happens
    // before the next dialogs open, so that whatever the player changes there is stored for the account.
    void LoadSettings() {
        // The current flags have to be read before the account's state is reset and loaded,
        // because that replaces them. A flag that was 0 in m_flagsBeforeChanges and is 1 now is
        // set to 1 again below. A flag that is 0 in both keeps the account's value, even if that
        // is 1.
        const Flags currentFlags = GetFlags();
        std::vector<u8> preferences;
        GcGetStoredPreferences(preferences);
        PrResetAccountState();
        PrLoadAccountRecord(u32(preferences.size()), preferences.data());

        const auto hasChanged = [&](u32 flag) { return currentFlags[flag] != m_flagsBeforeChanges[flag]; };
        // The two flags of the chat filter are one setting with three values, so both are kept or neither.
        const bool hasFilterChanged = hasChanged(PrFlagChatFilterHigh) || hasChanged(PrFlagChatFilterOff);
        for (u32 flag = 0; flag < PrFlagCount; ++flag) {
            // For example, the player switches the filter from neither flag to
            // PrFlagChatFilterOff, and the account has PrFlagChatFilterHigh stored.
            // PrFlagChatFilterHigh itself hasn't changed, but it must be set back to 0 as well, or
            // else both flags would be set.
            const bool isKept = IsChatFilterFlag(flag) ? hasFilterChanged : hasChanged(flag);
            if (isKept)
                PrSetFlag(flag, currentFlags[flag]);
        }
        // The loaded flags are the new starting point, so a later login only keeps what was
        // changed after this one.
        m_flagsBeforeChanges = GetFlags();
    }

    // Checks the account's name before it sends the request.
    void LogIn(const LoginCredentials& credentials) {
        // The page is disabled even if the name turns out to be invalid. TryAgain enables it again
        // when the player closes the message.
        FrameEnable(frame, false);
        char16_t markedName[GcAccountNameSize];
        const bool isInvalid = GmNameValidateEmail(markedName, credentials.account, GcAccountNameSize,
                                                   GM_EMAIL_ANY_HOST | GM_EMAIL_BACKSLASH);
        if (isInvalid)
            return ShowInvalidName(markedName);
        // Opened before the request is sent, so that OnShow and OnFocus already see a running
        // login.
        WaitForLogin();
        // Has to be compared before m_accountName is overwritten below. If the last name was "a"
        // and now "b" is typed, the changes so far are dropped. If there was no name yet, they are
        // kept and go to the account that logs in now.
        const bool isOtherAccount = !m_accountName.empty() && m_accountName != credentials.account;
        if (isOtherAccount)
            m_flagsBeforeChanges = GetFlags();    // the changes so far were for the previous account
        m_accountName = credentials.account;
        FriendCliClear();
        // These are two separate values. The first comes only from the command line. The second is
        // what the field contains, although CreateFields may have filled that field from the same
        // option.
        const char16_t* startCharacter = ParamGetString(ParamCharacter);
        const char16_t* securityCharacter = credentials.character;
        GcLoginPortal(credentials.account, credentials.password, startCharacter, securityCharacter);
    }
    void ShowInvalidName(const char16_t* markedName) {
        constexpr u32 invalidNameText = 1276;
        constexpr bool isPlain = false, alignLeft = true;
        // Uses the same child as ActLoginShowError, so OnChildNotify handles the closing of both
        // in the same way.
        UiMessageBoxCreate(frame, CHILD_ERROR, TextEncodeIdArgs(invalidNameText, {{TextStr1, markedName}}), isPlain,
                           alignLeft);
    }

    void OnLoginResult(const GcLoginResult& login) {
        // The waiting ends for every result, before the result is handled. The page itself stays
        // disabled until TryAgain, which runs at once if the login was cancelled, or after an
        // error message was closed.
        Close(CHILD_WAIT);
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        LogPrintf(LOG_DEBUG, "OnAccountLogin err=%u", login.result);
        switch (login.result) {
        case GcResultOk: return OnLoggedIn(login);
        case GcResultCancelled: return TryAgain();
        case GcResultPortalManyAccounts: FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_CHOOSE); return;
        default: return ActLoginShowError(frame, CHILD_ERROR, login);
        }
    }
    void OnLoggedIn(const GcLoginResult& login) {
        const char16_t* securityCharacter = login.extraText;
        // Read before LoadSettings, which can replace this flag with the value stored for the
        // account. If nothing is to be remembered, both strings are emptied, which also removes
        // those of an earlier login.
        const bool isRemembered = PrGetFlag(PrFlagEmailAddress);
        PrSetString(PrStringEmail, isRemembered ? login.accountName : u"");
        PrSetString(PrStringSecurityCharacterName, isRemembered ? securityCharacter : u"");
        MsCliInvalidateCache();
        LoadSettings();
        FrameNotifyParent(frame, ACT_DLG_LOGIN_NOTIFY_DONE, &login);
    }

    void TryAgain() {
        // The page has to be enabled first, because OnEnable then enables the fields, one of which
        // is to get the focus. The account's name is kept, so the focus normally goes to the
        // emptied password.
        FrameEnable(frame, true);
        SendToFields(ACT_LOGIN_CLEAR_PASSWORD);
        SendToFields(ACT_LOGIN_FOCUS);
    }
};

}  // namespace

intptr_t ActDlgLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDlgLogin>(msg, a, b); }
