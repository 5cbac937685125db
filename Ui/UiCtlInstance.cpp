#include "Ui/UiCtlInstance.h"

void CUiCtl::HandleMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_PRE_DRAW: return OnFrameUpdate(a.Ref<FramePreDrawMsg>());
    case FRAME_MSG_TICK: return OnTimeTick(a.Ref<FrameTickMsg>());
    case FRAME_MSG_DRAW_PART: return OnDrawPart(a.Ref<FrameDrawPartMsg>());
    case FRAME_MSG_CHAR: return OnHotkey(a.Ref<FrameKeyMsg>());
    case FRAME_MSG_QUERY_CLOSE: return OnQueryClose(b.Ref<u32>());
    case FRAME_MSG_CONTENT_BUILT: return OnContentBuilt(a.Ref<FrameContentMsg>());
    case FRAME_MSG_CREATE: return OnCreate(a.Ref<FrameArg>());
    case FRAME_MSG_DESTROY: return OnDestroy();
    case FRAME_MSG_ENABLE: return OnEnable(bool(a));
    case FRAME_MSG_GET_INSETS: return OnGetInsets(b.Ref<FrameRect>());
    case FRAME_MSG_KEY_DOWN: return OnKeyDown(a.Ref<FrameKeyMsg>());
    case FRAME_MSG_KEY_MAP: return OnKeyMapChanged();
    case FRAME_MSG_LANGUAGE: return OnLanguageChanged(a.Ref<FrameLanguageMsg>());
    case FRAME_MSG_MOUSE_DOWN: return OnMouseDown(a.Ref<FrameMouseMsg>());
    case FRAME_MSG_MOUSE_OVER: return OnMouseOver(bool(a));
    case FRAME_MSG_MOUSE_MOVE: return OnMouseMove(a.Ref<FrameMouseMsg>());
    case FRAME_MSG_MOUSE_UP: return OnMouseUp(a.Ref<FrameMouseMsg>());
    case FRAME_MSG_APP_EVENT: return OnEvent(a.Ref<FrameAppEventMsg>());
    case FRAME_MSG_CHILD_NOTIFY: return OnChildNotify(a.Ref<FrameNotify>());
    case FRAME_MSG_NOTIFY_SELF: return OnNotifyPreRoute(a.Ref<FrameNotify>(), b.Ref<intptr_t>());
    case FRAME_MSG_PLACED: return OnLayout(a.Ref<FramePlacedMsg>());
    case FRAME_MSG_DRAW: return OnRender(a.Ref<f32>());
    case FRAME_MSG_SELF_DRAW: return OnCustomRender(a.Ref<FrameSelfDrawMsg>());
    case FRAME_MSG_SHOW: return OnShow(bool(a));
    case FRAME_MSG_CLIENT_SIZE: return OnLayoutChildren(a.Ref<FrameClientSizeMsg>());
    case FRAME_MSG_MEASURE: return OnMeasure(a.Ref<FrameMeasureMsg>());
    case FRAME_MSG_TEXT: return OnTextReady(a.Ref<FrameTextMsg>());
    case FRAME_MSG_TIMER: return OnTimer(a.Ref<FrameTimerMsg>());
    case UI_MSG_CALL: return a.Ref<const std::function<void(CUiCtl&)>>()(*this);
    default: return;
    }
}

const UiMessage* UiFindMessage(std::span<const UiMessage> messages, u32 number) {
    for (const UiMessage& message : messages)
        if (message.number == number)
            return &message;
    return nullptr;
}

void UiRegisterMessages(HFrame frame, std::span<const UiMessage> messages) {
    for (const UiMessage& message : messages) {
        const bool isFromEngine = message.number >= FRAME_MSG_PRE_DRAW && message.number < FRAME_MSG_USER;
        if (isFromEngine || message.number >= FRAME_MSG_GAME_EVENT)
            FrameRegisterMessage(frame, message.number);
    }
}
