#include "Ui/UiGame.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Text/Text.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/PyCli.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcRequest.h"
#include "Ui/DlgNetCancel.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiError.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiPregame.h"
#include "Ui/UiReconnect.h"
#include "Ui/UiServices.h"
#include "Ui/UiSkin.h"

namespace {

class CGame : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        ASSERT(!s_exists);
        s_exists = true;
        FriendListStart();
        MsCliStart();
        for (const auto& event : MESSAGES)
            FrameRegisterMessage(frame, event.message);
        ShowPregame(true);
        FrameBroadcastMessage(UI_EVENT_LOGIN_SHOWN);
    }
    void OnDestroy() override {
        MsCliStop();
        FriendListStop();
        s_exists = false;
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_ACCOUNT_CREATION:
        case CHILD_ACCOUNT: return OnAccountScreen(notify);
        case CHILD_PREGAME: return OnPregame(notify);
        case CHILD_CONNECTING:
        case CHILD_TRAVELLING: return OnWaiting(notify);
        case CHILD_LOST:
        case CHILD_RETURN: return OnReconnect(notify);
        case CHILD_TRAVEL_ERROR:
            if (notify.code == UI_ERROR_NOTIFY_CLOSED) {
                ReturnToPregame();
                FrameBroadcastMessage(UI_EVENT_CANCELLED);
            } else if (notify.code == UI_ERROR_NOTIFY_AGREED) {
                Wait(CHILD_TRAVELLING);
                MsCliRetry();
            }
            return;
        }
    }

    intptr_t GetScreenKind(FrameArg a, FrameArg) {
        HFrame pregame = Child(CHILD_PREGAME);
        a.Ref<u32>() = Child(CHILD_ACCOUNT) ? u32(UI_SCREEN_ACCOUNT)
                     : pregame && !FrameIsDestroying(pregame) ? u32(FrameSendMessage(pregame, UI_PREGAME_GET_PAGE))
                                                              : u32(UI_SCREEN_NONE);
        return 0;
    }
    intptr_t Resume(FrameArg, FrameArg) {
        MsCliResume();
        return 0;
    }
    intptr_t ShowText(FrameArg a, FrameArg) {
        constexpr u32 ok = 23;
        if (a)
            FrameSendMessage(CreateQuestion(CHILD_TEXT, DLG_MSG_HAS_OK | DLG_MSG_ICON_2, a), DLG_MSG_LABEL_OK,
                             TextEncodeId(ok));
        return 0;
    }
    intptr_t AskRetry(FrameArg a, FrameArg) {
        constexpr u32 yes = 25, no = 26;
        if (!a)
            return 0;
        HFrame box = CreateQuestion(CHILD_RETRY, DLG_MSG_HAS_YES | DLG_MSG_HAS_NO | DLG_MSG_ICON_2, a);
        FrameSendMessage(box, DLG_MSG_LABEL_NO, TextEncodeId(no));
        FrameSendMessage(box, DLG_MSG_LABEL_YES, TextEncodeId(yes));
        return 0;
    }

    intptr_t OnLeftGame(FrameArg a, FrameArg) {
        const u32 reason = a.U32();
        constexpr u32 connectionLost = 47342;
        if (reason == GcResultLinkLost && AskReconnect(CHILD_LOST, connectionLost))
            return 0;
        ReturnToPregame();
        if (reason != GcResultOk && reason != GcResultCancelled)
            UiErrorSetText(frame, CHILD_ERROR, GcEventGameServerClosed, &reason);
        return 0;
    }
    intptr_t OnJourneyEnded(FrameArg a, FrameArg) {
        const auto& journey = a.Ref<const JourneyMsg>();
        Close(CHILD_TRAVELLING);
        if (journey.result == GcResultOk)
            return 0;
        Close(CHILD_CONNECTING);
        constexpr u32 serverFull = 187, interrupted = 47343;
        if ((journey.result == GcResultNoGameServer || journey.result == serverFull)
            && AskReconnect(CHILD_LOST, interrupted))
            return 0;
        MsCliDropRequest();
        if (journey.result == GcResultCancelled) {
            ReturnToPregame();
        } else {
            GcEnterMapResult shown = {};
            shown.result = journey.result;
            if (journey.address)
                shown.address = *journey.address;
            UiErrorSetText(frame, CHILD_TRAVEL_ERROR, GcEventEnterMap, &shown);
        }
        return 0;
    }

    static constexpr UiMessage<CGame> MESSAGES[] = {
        {UI_EVENT_GET_SCREEN_KIND, &CGame::GetScreenKind}, {UI_EVENT_RESUME, &CGame::Resume},
        {UI_EVENT_SHOW_TEXT, &CGame::ShowText},            {UI_EVENT_ASK_RETRY, &CGame::AskRetry},
        {UI_MSG_LEFT_GAME, &CGame::OnLeftGame},          {UI_MSG_JOURNEY_ENDED, &CGame::OnJourneyEnded},
    };

private:
    enum : u32 {
        CHILD_LOADING, CHILD_ACCOUNT_CREATION, CHILD_ACCOUNT, CHILD_CHARACTER_CREATION, CHILD_STORE, CHILD_PREGAME,
        CHILD_VIEW, CHILD_NOTICE, CHILD_CONNECTING, CHILD_LOST, CHILD_RETURN, CHILD_TEXT, CHILD_RETRY, CHILD_TRAVELLING,
        CHILD_ACCOUNT_ERROR, CHILD_CONNECT_ERROR, CHILD_TRAVEL_ERROR, CHILD_ERROR,
    };
    static inline bool s_exists = false;

    HFrame Child(u32 id) const { return FrameGetChild(frame, id); }
    void Close(u32 id) {
        if (HFrame child = Child(id))
            FrameDestroy(child);
    }
    void EnableScreens(bool enable) {
        for (u32 screen : {CHILD_CHARACTER_CREATION, CHILD_PREGAME, CHILD_VIEW})
            if (Child(screen))
                FrameEnable(Child(screen), enable);
    }
    HFrame CreateQuestion(u32 id, u32 style, FrameArg text) {
        Close(id);
        HFrame box = FrameCreate(frame, style, id, UiDlgFrameProc, text);
        FrameAddProc(box, UiCtlDlgProc);
        return box;
    }

    // The screens before the game

    void ShowPregame(bool withLogin) {
        FrameDestroyChildren(frame);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_PREGAME, UiPregameProc, withLogin ? u"" : nullptr);
    }
    void ReturnToPregame() {
        constexpr u32 offline = 0;
        FriendSetStatus(offline);
        GcResetAccount();
        ShowPregame(true);
    }

    void OnPregame(const FrameNotify& notify) {
        constexpr u32 createInChina = 26;
        switch (notify.code) {
        case UI_PREGAME_NOTIFY_CREATE_ACCOUNT: {
            const u32 territory = notify.a.U32();
            if ((territory == 5 || territory == 6) && TextGetLanguage() == TextChineseSimplified)
                UiApiOpenUrl(createInChina);
            else
                FrameCreate(frame, FRAME_STYLE_FILL, CHILD_ACCOUNT_CREATION, ActCreateProc, territory);
            break;
        }
        case UI_PREGAME_NOTIFY_ACCOUNT: FrameCreate(frame, FRAME_STYLE_FILL, CHILD_ACCOUNT, ActEditProc); break;
        case UI_PREGAME_NOTIFY_LOGIN: OnLogin(notify.a.Ref<const GcLoginResult>()); break;
        case UI_PREGAME_NOTIFY_ADDRESS: MsCliSetAccount(notify.a.Ptr<const char16_t>()); break;
        case UI_PREGAME_NOTIFY_CREATE_CHARACTER:
            Wait(CHILD_CONNECTING);
            MsCliPlayCharacter(notify.a.S32());
            break;
        }
    }
    void OnAccountScreen(const FrameNotify& notify) {
        enum : u32 { DONE = 6, STORE_PAGE = 7 };
        constexpr u32 store = 48;
        if (notify.code == DONE && Child(CHILD_PREGAME))
            FrameSendMessage(Child(CHILD_PREGAME), UI_PREGAME_SHOW_PAGE, 1);
        else if (notify.code == STORE_PAGE && notify.childId == CHILD_ACCOUNT)
            UiApiOpenUrl(store);
    }

    void OnLogin(const GcLoginResult& login) {
        PrResetAccountState();
        std::vector<u8> preferences;
        GcGetStoredPreferences(preferences);
        PrLoadAccountRecord(u32(preferences.size()), preferences.data());
        MsCliSetAccount(login.accountName);
        FrameSendMessage(Child(CHILD_PREGAME), UI_PREGAME_LOGGED_IN);
        if (const s32 region = GcGetLoginRegion(); region != -1) {
            InSetTerritory(u32(region));
            PrSetInt(PrIntTerritory, region);
        }
        CheckLanguage();
    }

    // The account may belong to a place that doesn't have the chosen language.
    void CheckLanguage() {
        constexpr u32 notHere = 1382;
        UiLanguageReason reason;
        const u32 language = UiLanguageGetChosen(UI_LANGUAGE_TEXT);
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &reason))
            return;
        UiLanguageResetDefaults();
        if (reason == UiLanguageReason::NotHere)
            UiMessageBoxCreate(frame, CHILD_ERROR, TextEncodeId(notHere));
    }

    // Waiting for a server

    void Wait(u32 id) {
        Close(id);
        FrameCreate(frame, 0, id, DlgNetCancelProc);
        EnableScreens(false);
    }
    void OnWaiting(const FrameNotify& notify) {
        if (notify.code == FRAME_NOTIFY_DESTROYING)
            return EnableScreens(true);
        if (notify.code != DLG_MSG_NOTIFY_CANCEL)
            return;
        GcCancelRequestsMatching(GcRequestMap);
        Close(notify.childId);
        if (notify.childId == CHILD_TRAVELLING)
            FrameBroadcastMessage(UI_EVENT_CANCELLED);
    }

    bool AskReconnect(u32 id, u32 text) {
        if (!MsCliIsJoinedCharacter())
            return false;
        const UiReconnectQuestion question = {true, TextEncodeId(text)};
        FrameCreate(frame, FRAME_STYLE_WINDOW, id, UiReconnectProc, &question, u"DlgReconnect");
        return true;
    }
    void OnReconnect(const FrameNotify& notify) {
        constexpr u32 isGone = 47358;
        if (notify.code != UI_RECONNECT_NOTIFY_YES && notify.code != UI_RECONNECT_NOTIFY_NO)
            return;
        Close(notify.childId);
        if (notify.code == UI_RECONNECT_NOTIFY_YES && MsCliRejoin())
            return;
        MsCliDropRequest();
        if (notify.childId == CHILD_LOST)
            ReturnToPregame();
        if (notify.code == UI_RECONNECT_NOTIFY_YES)
            UiMessageBoxCreate(frame, CHILD_ERROR, TextEncodeId(isGone));
    }
};

}  // namespace

intptr_t UiGameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGame>(msg, a, b); }
