#include "Ui/Pregame/ActDlgAuth.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Text/Text.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequest.h"
#include "Ui/Pregame/ActCtlLogin.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"

namespace {

// Asks the player to log in again, because the server no longer considers the player logged in.
class CDlgRelogin : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlDefProc, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW};

    // The player only enters the password again. The character's name is needed, too, if it isn't known from the
    // account.
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_TITLE = 343, TEXT_LOG_IN = 344, TEXT_CANCEL = 345 };
        FrameSetFont(AddText(CHILD_TITLE, TextEncodeId(TEXT_TITLE), 0, u"TxtTitle"), UI_FONT_EMPHASIS);
        CreateFields();
        AddButton(CHILD_LOG_IN, TEXT_LOG_IN, CTL_BTN_DEFAULT | FRAME_STYLE_DISABLED, u"BtnLogin");
        AddButton(CHILD_CANCEL, TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        FrameApplyForm(frame, u"ActDlgAuth");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_FIELDS, ACT_LOGIN_NOTIFY_CHANGED))
            Enable(CHILD_LOG_IN, bool(notify.a));
        else if (notify.Is(CHILD_LOG_IN, CTL_BTN_NOTIFY_CLICK))
            LogIn();
        else if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, ACT_RELOGIN_NOTIFY_CANCELLED);
        else if (notify.Is(CHILD_ERROR, UI_ERROR_NOTIFY_CLOSED) || notify.Is(CHILD_ERROR, UI_ERROR_NOTIFY_AGREED))
            TryAgain();
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventLogin) {
            OnResult(GcEventLogin.Read(event.data));
        } else if (event.code == GcEventSecondaryAuth) {
            // The login portal requires a code. This dialog can't ask for one, so it refers the player to the website.
            GcCancelRequest(GcTypeLogin);
            m_needsWebsite = true;
        }
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_FIELDS, CHILD_LOG_IN, CHILD_CANCEL, CHILD_WAIT, CHILD_ERROR };

    void CreateFields() {
        char16_t account[GcAccountNameSize];
        GcGetAccountName(account, std::size(account));
        GcCharacterRecord character;
        GcGetCharacterByName(MsCliGetCharacterName(), &character);
        const bool exists = *character.name != 0;     // in this account
        const bool isDeleted = character.state != 0;

        ActLoginPrefill prefill = {.account = account, .character = PrGetString(PrStringSecurityCharacterName)};
        u32 style = ACT_LOGIN_NO_REMEMBER | ACT_LOGIN_FIXED_ACCOUNT;
        if (exists && !isDeleted) {
            prefill.character = character.name;
            style |= ACT_LOGIN_FIXED_CHARACTER;
        }
        FrameCreate(frame, style, CHILD_FIELDS, ActCtlLoginProc, &prefill, u"CtlLogin");
    }
    void LogIn() {
        LoginCredentials credentials;
        Send(CHILD_FIELDS, ACT_LOGIN_GET, &credentials);
        WaitForServer(CHILD_WAIT, GcTypeLogin);
        m_hasRepeatedAccount = false;
        GcLoginPortal(credentials.account, credentials.password, nullptr, credentials.character);
    }

    void OnResult(const GcLoginResult& login) {
        // The login portal asks which game account to use, although the player has already selected one. Request the
        // same account once more. If the portal asks again, give up.
        if (login.result == GcResultPortalManyAccounts && !m_hasRepeatedAccount) {
            m_hasRepeatedAccount = true;
            GcLoginPortal(nullptr, nullptr, nullptr, nullptr);
            return;
        }
        Close(CHILD_WAIT);
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        if (login.result == GcResultOk) {
            MsCliResetInstance();
            FrameNotifyParent(frame, ACT_RELOGIN_NOTIFY_DONE);
            return;
        }
        // If the login portal requires a code, it wasn't the player who cancelled the login, but OnEvent.
        const bool needsWebsite = m_needsWebsite;
        m_needsWebsite = false;                   // for the next attempt
        const bool hasPlayerCancelled = login.result == GcResultCancelled && !needsWebsite;
        if (hasPlayerCancelled)
            return TryAgain();
        ActLoginShowError(frame, CHILD_ERROR, login, needsWebsite);
    }

    void TryAgain() {
        FrameEnable(frame, true);
        Send(CHILD_FIELDS, ACT_LOGIN_CLEAR_PASSWORD);
        Send(CHILD_FIELDS, ACT_LOGIN_FOCUS);
    }

    bool m_needsWebsite = false;                  // this login was cancelled, because it requires a code
    bool m_hasRepeatedAccount = false;
};

}  // namespace

intptr_t ActFrReloginProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDlgRelogin>(msg, a, b); }
