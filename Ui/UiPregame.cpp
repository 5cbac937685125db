#include "Ui/UiPregame.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Pregame/ActFrLogin.h"
#include "Ui/UiApi.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiPregameScene.h"
#include "Ui/UiServices.h"

#include <optional>

namespace {

class CPregame : public CUiCtl {
public:
    void OnCreate(FrameArg param) override {
        ASSERT(!s_exists);
        s_exists = true;
        constexpr u32 fadeMs = 500;
        SndStopAll(fadeMs);
        m_scene.emplace(frame);
        FrameSetHideWithUi(frame, false);
        FrameRegisterMessage(frame, FRAME_MSG_DRAW);
        FrameSetMouseFlags(frame, FRAME_MOUSE_MIDDLE | FRAME_MOUSE_RIGHT | FRAME_MOUSE_WHEEL, 0);
        FrameRegisterMessage(frame, UI_EVENT_CANCELLED);
        FrameRegisterMessage(frame, UI_EVENT_LEAVE_TO_LOGIN);
        if (param)
            OpenLogin();
        else
            OpenSelect();
        FrameSetPriority(FrameCreate(frame, 0, CHILD_STATUS, DnStatProc, {}, u"DnStat"), 1);
        FrameApplyForm(frame, u"UiPregame");
        SndPlay(FileIdToName(UI_FILE_SCENE_SOUND), SND_EFFECT | SND_NO_HANDLE);
        PlayMusic();
    }
    void OnDestroy() override {
        m_scene.reset();
        s_exists = false;
    }

    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_MUSIC)
            PlayMusic();
    }

    void OnEnable(bool enabled) override {
        for (HFrame child = FrameGetRelative(frame, FRAME_FIRST); child;
             child = FrameGetRelative(frame, FRAME_NEXT, child))
            FrameEnable(child, enabled);
    }

    void OnRender(f32 seconds) override { m_scene->Update(seconds); }
    void OnCustomRender(const FrameSelfDrawMsg& draw) override { m_scene->Draw(draw.seconds); }
    void OnLayoutChildren(const FrameClientSizeMsg&) override { m_scene->Frame(); }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (UiApiGetScreenKind() != UI_SCREEN_STORE && mouse.held == 1u << mouse.button)
            FrameCaptureMouseButton(mouse.button);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LOGIN)
            OnLogin(notify);
        else if (notify.childId == CHILD_SELECT)
            OnSelect(notify);
    }

    // The right button turns, the middle one moves the camera to and fro.
    intptr_t OnMouseRelative(FrameArg a, FrameArg) {
        constexpr f32 perUnit = -0.75f;
        const auto& mouse = a.Ref<const FrameMouseMsg>();
        if (mouse.held & 1u << EvtButtonRight)
            m_scene->Turn(mouse.x, mouse.y);
        else if (mouse.held & 1u << EvtButtonMiddle)
            m_scene->Zoom(mouse.y * perUnit);
        return 0;
    }
    intptr_t OnMouseWheel(FrameArg a, FrameArg) {
        constexpr f32 perStep = -0.114583336f;
        if (UiApiGetScreenKind() != UI_SCREEN_STORE)
            m_scene->Zoom(f32(s32(a.Ref<const FrameMouseMsg>().button)) * perStep);
        return 0;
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
        {FRAME_MSG_MOUSE_RELATIVE, &CPregame::OnMouseRelative}, {FRAME_MSG_MOUSE_WHEEL, &CPregame::OnMouseWheel},
        {UI_PREGAME_GET_PAGE, &CPregame::GetPage},       {UI_PREGAME_SUBMIT, &CPregame::Submit},
        {UI_PREGAME_LOGGED_IN, &CPregame::OnLoggedIn},   {UI_PREGAME_RELOAD, &CPregame::Reload},
        {UI_PREGAME_SHOW_PAGE, &CPregame::ShowPage},     {UI_EVENT_CANCELLED, &CPregame::OnCancelled},
        {UI_EVENT_LEAVE_TO_LOGIN, &CPregame::OnLeave},
    };

private:
    enum : u32 { CHILD_LOGIN, CHILD_SELECT, CHILD_CREATION, CHILD_STATUS };
    static constexpr u32 TIMER_MUSIC = 2;
    static inline bool s_exists = false;
    std::optional<UiPregameScene> m_scene;

    HFrame Child(u32 id) const { return FrameGetChild(frame, id); }

    // It may still have to be fetched.
    void PlayMusic() {
        constexpr f32 retrySeconds = 1;
        if (FileArchiveHasName(nullptr, FileIdToName(UI_FILE_SCENE_MUSIC)))
            SndPlay(FileIdToName(UI_FILE_SCENE_MUSIC), SND_MUSIC | SND_NO_HANDLE);
        else
            FrameSetTimer(frame, TIMER_MUSIC, retrySeconds);
    }
    void OpenLogin() {
        m_scene->SetMode(UiPregameScene::AROUND);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_LOGIN, ActFrLoginProc);
    }
    void OpenSelect() {
        m_scene->SetMode(UiPregameScene::STAGE);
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

intptr_t UiPregameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        *a.Ref<FrameProcQuery>().style |= FRAME_STYLE_VIEW;
        return 0;
    }
    return UiCtlInstance<CPregame>(msg, a, b);
}
