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

class CDlgAuth : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TITLE = 343, LOG_IN = 344, CANCEL = 345 };
        constexpr u32 titleFont = 1;
        FrameSetFont(AddText(CHILD_TITLE, TextEncodeId(TITLE), 0, u"TxtTitle"), titleFont);

        char16_t account[GcAccountNameSize];
        GcGetAccountName(account, std::size(account));
        GcCharacterRecord played;
        GcGetCharacterByName(MsCliGetCharacterName(), &played);
        const bool isOwn = *played.name && !played.state;       // neither another account's nor deleted
        const ActLoginPrefill prefill = {account, isOwn ? played.name : PrGetString(PrStringSecurityCharacterName)};
        FrameCreate(frame,
                    ACT_LOGIN_NO_REMEMBER | ACT_LOGIN_FIXED_ACCOUNT | (isOwn ? u32(ACT_LOGIN_FIXED_CHARACTER) : 0),
                    CHILD_FIELDS, ActCtlLoginProc, &prefill, u"CtlLogin");
        AddButton(CHILD_LOG_IN, LOG_IN, CTL_BTN_DEFAULT | FRAME_STYLE_DISABLED, u"BtnLogin");
        AddButton(CHILD_CANCEL, CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        FrameApplyForm(frame, u"ActDlgAuth");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_FIELDS:
            if (notify.code == ACT_LOGIN_NOTIFY_COMPLETE)
                Enable(CHILD_LOG_IN, bool(notify.a));
            break;
        case CHILD_LOG_IN:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                LogIn();
            break;
        case CHILD_CANCEL:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                FrameNotifyParent(frame, ACT_RELOGIN_NOTIFY_CANCELLED);
            break;
        case CHILD_ERROR:
            if (notify.code == UI_ERROR_NOTIFY_CLOSED || notify.code == UI_ERROR_NOTIFY_AGREED)
                TryAgain();
            break;
        }
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventLogin) {
            OnResult(*static_cast<const GcLoginResult*>(event.data));
        } else if (event.code == GcEventSecondaryAuth) {
            GcCancelRequest(GcTypeLogin);         // there is no place for a second code here
            m_wantsWebsite = true;
        }
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_FIELDS, CHILD_LOG_IN, CHILD_CANCEL, CHILD_WAIT, CHILD_ERROR };

    void LogIn() {
        LoginCredentials credentials;
        Send(CHILD_FIELDS, ACT_LOGIN_GET, &credentials);
        WaitForServer(CHILD_WAIT, GcTypeLogin);
        m_hasNamedAccount = false;
        GcLoginPortal(credentials.account, credentials.password, nullptr, credentials.character);
    }

    void OnResult(const GcLoginResult& login) {
        // The player has already chosen one of them. Whoever asks again gets no other answer.
        if (login.result == GcResultPortalManyAccounts && !std::exchange(m_hasNamedAccount, true))
            return void(GcLoginPortal(nullptr, nullptr, nullptr, nullptr));
        Close(CHILD_WAIT);
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        if (login.result == GcResultOk) {
            MsCliResetInstance();
            FrameNotifyParent(frame, ACT_RELOGIN_NOTIFY_DONE);
            return;
        }
        const bool wantsWebsite = std::exchange(m_wantsWebsite, false);
        if (login.result == GcResultCancelled && !wantsWebsite)
            return TryAgain();
        ActLoginShowError(frame, CHILD_ERROR, login, wantsWebsite);
    }

    void TryAgain() {
        FrameEnable(frame, true);
        Send(CHILD_FIELDS, ACT_LOGIN_FOCUS);
    }

    bool m_wantsWebsite = false;
    bool m_hasNamedAccount = false;
};

}  // namespace

intptr_t ActFrReloginProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CDlgAuth>(CtlDefProc, msg, a, b, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW);
}
