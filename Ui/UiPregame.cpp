#include "Ui/UiPregame.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrMat.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Pregame/ActFrLogin.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiServices.h"

namespace {

constexpr GrColor GROUND = 0xFF231511;

class CPregame : public CUiCtl {
public:
    void OnCreate(FrameArg param) override {
        ASSERT(!s_exists);
        s_exists = true;
        constexpr u32 fadeMs = 500;
        SndStopAll(fadeMs);
        FrameRegisterMessage(frame, UI_EVENT_CANCELLED);
        FrameRegisterMessage(frame, UI_EVENT_LEAVE_TO_LOGIN);
        if (param)
            OpenLogin();
        else
            OpenSelect();
        FrameSetPriority(FrameCreate(frame, 0, CHILD_STATUS, DnStatProc, {}, u"DnStat"), 1);
        FrameApplyForm(frame, u"UiPregame");
    }
    void OnDestroy() override { s_exists = false; }

    void OnEnable(bool enabled) override {
        for (HFrame child = FrameGetRelative(frame, FRAME_FIRST); child;
             child = FrameGetRelative(frame, FRAME_NEXT, child))
            FrameEnable(child, enabled);
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!(content.layers & 1))
            return;
        HandlePtr<HGrMaterial> ground(GrMaterialCreateSolidDefault(GROUND));
        FrameAddImageQuad(frame, content.client, ground.get(), {1, 1}, {0, 0}, 0);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LOGIN)
            OnLogin(notify);
        else if (notify.childId == CHILD_SELECT)
            OnSelect(notify);
    }

    intptr_t GetPage(FrameArg, FrameArg b) {
        const bool isClosing = Child(CHILD_LOGIN) && FrameIsDestroying(Child(CHILD_LOGIN));
        return CtlAnswer(b, Child(CHILD_SELECT)                ? UI_SCREEN_CHARACTERS
                            : Child(CHILD_LOGIN) && !isClosing ? UI_SCREEN_LOGIN
                                                               : UI_SCREEN_CHANGING);
    }
    intptr_t Submit(FrameArg a, FrameArg) {
        ASSERT(!Child(CHILD_SELECT));
        ActFrLoginSubmitPassword(Child(CHILD_LOGIN), a.Ptr<const char16_t>());
        return 0;
    }
    intptr_t OnLoggedIn(FrameArg, FrameArg) {
        if (HFrame select = Child(CHILD_SELECT))
            FrameDestroy(select);
        if (HFrame login = Child(CHILD_LOGIN)) {
            constexpr f32 fadeSeconds = 0.25f;
            FrameEnable(login, false);
            FrameAnimateAlpha(login, FRAME_FADE_DESTROY, 1, 0, fadeSeconds);
        }
        OpenSelect();
        return 0;
    }
    intptr_t Reload(FrameArg, FrameArg) {
        return Child(CHILD_SELECT) ? FrameSendMessage(Child(CHILD_SELECT), UI_SELECT_RELOAD) : 0;
    }
    intptr_t ShowPage(FrameArg a, FrameArg) {
        if (HFrame page = Child(CHILD_SELECT) ? Child(CHILD_SELECT) : Child(CHILD_LOGIN))
            FrameShow(page, bool(a));
        return 0;
    }
    intptr_t OnCancelled(FrameArg, FrameArg) {
        constexpr UiLeaveRequest stay = {};
        FrameBroadcastMessage(UI_EVENT_LEAVE_TO_LOGIN, &stay);
        return 0;
    }
    intptr_t OnLeave(FrameArg a, FrameArg) {
        if (a.Ref<const UiLeaveRequest>().leave)
            LogOut();
        return 0;
    }
    static constexpr UiMessage<CPregame> MESSAGES[] = {
        {UI_PREGAME_GET_PAGE, &CPregame::GetPage},       {UI_PREGAME_SUBMIT, &CPregame::Submit},
        {UI_PREGAME_LOGGED_IN, &CPregame::OnLoggedIn},   {UI_PREGAME_RELOAD, &CPregame::Reload},
        {UI_PREGAME_SHOW_PAGE, &CPregame::ShowPage},     {UI_EVENT_CANCELLED, &CPregame::OnCancelled},
        {UI_EVENT_LEAVE_TO_LOGIN, &CPregame::OnLeave},
    };

private:
    enum : u32 { CHILD_LOGIN, CHILD_SELECT, CHILD_CREATION, CHILD_STATUS };
    static inline bool s_exists = false;

    HFrame Child(u32 id) const { return FrameGetChild(frame, id); }

    void OpenLogin() {
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_LOGIN, ActFrLoginProc);
    }
    void OpenSelect() {
        FrameBroadcastMessage(UI_EVENT_CHARACTERS_SHOWN);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_SELECT, UiChSelectProc);
    }
    void LogOut() {
        FrameUnregisterHotkeys(frame);
        for (u32 page : {CHILD_SELECT, CHILD_LOGIN})
            if (Child(page))
                FrameDestroy(Child(page));
        GcResetAccount();
        OpenLogin();
        FrameBroadcastMessage(UI_EVENT_LOGIN_SHOWN);
    }

    void OnLogin(const FrameNotify& notify) {
        if (notify.code == ACT_FR_LOGIN_NOTIFY_DONE)
            FrameNotifyParent(frame, UI_PREGAME_NOTIFY_LOGIN, notify.a);
        else if (notify.code == ACT_FR_LOGIN_NOTIFY_CREATE)
            FrameNotifyParent(frame, UI_PREGAME_NOTIFY_CREATE_ACCOUNT, notify.a);
    }
    void OnSelect(const FrameNotify& notify) {
        switch (notify.code) {
        case UI_SELECT_NOTIFY_ACCOUNT: FrameNotifyParent(frame, UI_PREGAME_NOTIFY_ACCOUNT); break;
        case UI_SELECT_NOTIFY_LOG_OUT: LogOut(); break;
        case UI_SELECT_NOTIFY_STORE: FrameNotifyParent(frame, UI_PREGAME_NOTIFY_STORE, notify.a); break;
        case UI_SELECT_NOTIFY_PLAY: FrameNotifyParent(frame, UI_PREGAME_NOTIFY_PLAY, notify.a); break;
        case UI_SELECT_NOTIFY_ADDRESS: FrameNotifyParent(frame, UI_PREGAME_NOTIFY_ADDRESS, notify.a); break;
        }
    }
};

}  // namespace

intptr_t UiPregameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPregame>(msg, a, b); }
