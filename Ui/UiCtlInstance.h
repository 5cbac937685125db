#pragma once
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <functional>
#include <span>

// A window or page is an object that exists as long as its frame.
//
//     enum : u32 { DOOR_MSG_OPEN = FRAME_MSG_USER + 2 };           // a: the angle
//
//     class CDoor : public CUiPage {
//     public:
//         static constexpr UiBase BASE = UI_DIALOG;                // only if the window extends a procedure
//         static constexpr auto Messages() {
//             return UiMessages{
//                 On<&CDoor::Open>(DOOR_MSG_OPEN),
//                 On<&CDoor::OnWeather>(UI_MSG_WEATHER),
//                 On<&CDoor::Paint>(UI_MSG_DAWN, UI_MSG_DUSK),
//             };
//         }
//
//         void OnCreate(FrameArg) override { AddButton(ACCEPT, UI_TEXT_OK); }
//         void OnChildNotify(const FrameNotify& notify) override {
//             if (notify.Is(ACCEPT, CTL_BTN_NOTIFY_CLICK))
//                 FrameClose(frame);
//         }
//         void Open(u32 angle);
//         void OnWeather(const WeatherMsg& weather);
//         void Paint();
//
//     private:
//         enum : u32 { ACCEPT };
//         void Arrange(UiPlacer& placer) override { placer.Place(Child(ACCEPT), UiPlacer::STACK); }
//     };
//     intptr_t DoorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDoor>(msg, a, b); }
//
// Messages() lists what the window reacts to: events (Engine/Frame/FrEvent.h), for which the frame is registered after
// OnCreate, and messages that are sent to the window. A derived class that has a list of its own adds that of its base
// class: CDoor::Messages(). If a message is in the list, the virtual function for it isn't called. Put the class in an
// unnamed namespace: clang then warns about handlers that are missing from the list.
//
// Give each message a number that the procedure in BASE doesn't handle and the window's parent doesn't send. For
// example, a list sends FRAME_MSG_USER to a row that is deselected, and FRAME_MSG_USER + 1 to one that is selected.
//
// The handler of an event takes the event's data, or nothing, and the compiler checks this. The handler of another
// message takes up to two arguments of the types that the sender passes: a number, a pointer, or a reference to a
// record. If it returns a value, the message is consumed. Otherwise, the procedure in BASE gets it, too. All handlers
// run before that procedure.

class CUiCtl;

// An entry in a list of messages. The function `On` makes these entries.
struct UiMessage {
    u32  number;
    bool hasResult;
    intptr_t (*handle)(CUiCtl& object, FrameArg a, FrameArg b);
};

// A list of messages. The constructor joins several lists into one.
template <size_t Count>
struct UiMessages {
    template <size_t... Counts>
    constexpr UiMessages(const UiMessages<Counts>&... lists) {
        [[maybe_unused]] UiMessage* next = entries;
        ((next = std::copy(std::begin(lists.entries), std::end(lists.entries), next)), ...);
    }
    constexpr operator std::span<const UiMessage>() const { return entries; }

    UiMessage entries[Count] = {};
};
template <size_t... Counts>
UiMessages(const UiMessages<Counts>&...) -> UiMessages<(Counts + ...)>;

// The procedure that a window extends. `style` is added to the frame's style.
struct UiBase {
    FrameProc procedure = nullptr;
    u32 style = 0;
};

class CUiCtl {
public:
    static constexpr UiBase BASE = {};
    static constexpr std::span<const UiMessage> Messages() { return {}; }

    HFrame frame = 0;

    virtual void OnCreate(FrameArg param) {}
    virtual void OnDestroy() {}
    virtual void OnShow(bool shown) {}
    virtual void OnEnable(bool enabled) {}
    virtual void OnQueryClose(u32& refuse) {}
    virtual void OnChildNotify(const FrameNotify&) {}
    // FRAME_MSG_NOTIFY_SELF: a notification that this frame sends. A non-zero answer stops it.
    virtual void OnNotifyPreRoute(const FrameNotify&, intptr_t& answer) {}

    virtual void OnMeasure(const FrameMeasureMsg&) {}
    virtual void OnLayout(const FramePlacedMsg&) {}               // FRAME_MSG_PLACED
    virtual void OnLayoutChildren(const FrameClientSizeMsg&) {}   // FRAME_MSG_CLIENT_SIZE
    virtual void OnGetInsets(FrameRect& insets) {}
    virtual void OnContentBuilt(const FrameContentMsg&) {}
    virtual void OnDrawPart(const FrameDrawPartMsg&) {}           // a part of a control, or sent by FrameDrawPart
    virtual void OnCustomRender(const FrameSelfDrawMsg&) {}       // FRAME_MSG_SELF_DRAW, with FRAME_STYLE_VIEW

    virtual void OnMouseDown(const FrameMouseMsg&) {}             // other buttons than the left: FrameSetMouseFlags
    virtual void OnMouseUp(const FrameMouseMsg&) {}
    virtual void OnMouseMove(const FrameMouseMsg&) {}
    virtual void OnMouseOver(bool over) {}
    virtual void OnKeyDown(const FrameKeyMsg&) {}                 // with the focus, or after FrameRegisterHotkey
    // Despite its name, this handles FRAME_MSG_CHAR: a typed character. The frame only gets it while it has the focus,
    // or after FrameCaptureKeys.
    virtual void OnHotkey(const FrameKeyMsg&) {}
    virtual void OnTimer(const FrameTimerMsg&) {}                 // once, after FrameSetTimer
    virtual void OnTextReady(const FrameTextMsg&) {}              // after FrameTextSetKeyed

    virtual void OnKeyMapChanged() {}
    virtual void OnLanguageChanged(const FrameLanguageMsg&) {}

    // These require that the frame is registered for the message, with CUiPage::RegisterMessages or
    // FrameRegisterMessage:
    virtual void OnFrameUpdate(const FramePreDrawMsg&) {}         // FRAME_MSG_PRE_DRAW, before each frame is drawn
    virtual void OnTimeTick(const FrameTickMsg&) {}               // FRAME_MSG_TICK
    virtual void OnRender(f32 seconds) {}                         // FRAME_MSG_DRAW
    virtual void OnEvent(const FrameAppEventMsg&) {}              // FRAME_MSG_APP_EVENT, answers from servers

    // Calls the handler for a message of the frame, if there is one.
    void HandleMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

protected:
    ~CUiCtl() = default;
};

// Calls a handler with the arguments of a message. `Arguments` are the types that it takes.
template <auto Handler, typename T, typename... Arguments>
intptr_t UiCallHandler(CUiCtl& object, FrameArg a, FrameArg b) {
    const auto call = [&]<size_t... Index>(std::index_sequence<Index...>) {
        const FrameArg arguments[] = {a, b};
        return (static_cast<T&>(object).*Handler)(arguments[Index].As<Arguments>()...);
    };
    constexpr std::index_sequence_for<Arguments...> indices;
    if constexpr (std::is_void_v<decltype(call(indices))>) {
        call(indices);
        return 0;
    } else {
        return intptr_t(call(indices));
    }
}

// Makes the entry for a message. `T`, `Result` and `Parameters` are those of the handler.
template <auto Handler, typename T, typename Result, typename... Parameters>
struct UiHandler {
    static constexpr UiMessage Make(u32 message) {
        static_assert(sizeof...(Parameters) <= 2, "A message has only two arguments.");
        return {message, !std::is_void_v<Result>, UiCallHandler<Handler, T, Parameters...>};
    }
    template <typename Data>
    static constexpr UiMessage Make(FrameEvent<Data> event) {
        using Argument = typename FrameEvent<Data>::Argument;
        constexpr bool takesNothing = sizeof...(Parameters) == 0;
        constexpr bool takesData = std::is_invocable_v<decltype(Handler), T&, Argument>;
        static_assert(std::is_void_v<Result>, "The handler of an event must return void.");
        static_assert(takesNothing || takesData, "The handler of an event must take the event's data, or nothing.");
        if constexpr (takesData)
            return {event, false, UiCallHandler<Handler, T, Argument>};
        else if constexpr (takesNothing)
            return {event, false, UiCallHandler<Handler, T>};
        else
            return {};                            // the assertion above has failed
    }
};
// These are never called: their return type is the UiHandler for a handler.
template <auto Handler, typename T, typename Result, typename... Parameters>
UiHandler<Handler, T, Result, Parameters...> UiGetHandler(Result (T::*)(Parameters...));
template <auto Handler, typename T, typename Result, typename... Parameters>
UiHandler<Handler, T, Result, Parameters...> UiGetHandler(Result (T::*)(Parameters...) const);

template <auto Handler, typename Message>
constexpr UiMessages<1> UiMakeMessages(const Message& message) {
    UiMessages<1> list;
    list.entries[0] = decltype(UiGetHandler<Handler>(Handler))::Make(message);
    return list;
}
template <auto Handler, typename Message, size_t Count>
constexpr UiMessages<Count> UiMakeMessages(const Message (&messages)[Count]) {
    UiMessages<Count> list;
    for (size_t i = 0; i < Count; ++i)
        list.entries[i] = UiMakeMessages<Handler>(messages[i]).entries[0];
    return list;
}

// Makes a list of messages that have the same handler. An array, such as PT_MEMBERSHIP_EVENTS, adds all its messages.
template <auto Handler, typename... Messages>
constexpr auto On(const Messages&... messages) { return UiMessages{UiMakeMessages<Handler>(messages)...}; }

constexpr bool UiHasDuplicate(std::span<const UiMessage> messages) {
    for (const UiMessage& message : messages)
        for (const UiMessage& other : messages)
            if (&message != &other && message.number == other.number)
                return true;
    return false;
}
// Returns the entry for the message, or null.
const UiMessage* UiFindMessage(std::span<const UiMessage> messages, u32 number);
// Registers the frame for those messages in the list that are broadcast: events, and some messages of the engine.
void UiRegisterMessages(HFrame frame, std::span<const UiMessage> messages);

constexpr u32 UI_MSG_CALL = 0x2FFFFFFF;           // a: a function that gets the frame's object

// Calls a function of the object that belongs to a frame. With it, a window can change the parts that it has created:
//     UiCall(Child(CHILD_COSTS + i), &CCost::SetCost, costs[i]);
// Does nothing if there is no such frame, or if it belongs to another class.
template <typename T, typename... Parameters>
void UiCall(HFrame frame, void (T::*function)(Parameters...), std::type_identity_t<Parameters>... arguments) {
    const std::function<void(CUiCtl&)> call = [&](CUiCtl& object) {
        if (T* target = dynamic_cast<T*>(&object))
            (target->*function)(arguments...);
    };
    if (frame)
        FrameSendMessage(frame, UI_MSG_CALL, &call);
}

// Passes a message of the frame to the handler of its object. A handler in Messages() that returns a result replaces
// the default procedure. All other handlers, including the virtual functions, run before the default procedure.
template <typename T>
intptr_t UiHandleFrameMessage(CtlObject<T>& state, const FrameMsg& msg, FrameArg a, FrameArg b) {
    static constexpr auto messages = T::Messages();
    static_assert(!UiHasDuplicate(messages), "Messages() has two handlers for the same message.");
    const UiMessage* message = UiFindMessage(messages, msg.message);
    if (message && message->hasResult)
        return message->handle(state.object, a, b);
    if (message)
        message->handle(state.object, a, b);
    else
        state.object.HandleMessage(msg, a, b);
    if (state.isDestroyed && msg.message != FRAME_MSG_DESTROY)
        return 0;                                 // the handler has destroyed the frame
    if (msg.message == FRAME_MSG_CREATE) {
        if constexpr (!std::is_same_v<decltype(&T::OnKeyMapChanged), decltype(&CUiCtl::OnKeyMapChanged)>)
            FrameRegisterMessage(msg.frame, FRAME_MSG_KEY_MAP);
        if constexpr (!std::is_same_v<decltype(&T::OnLanguageChanged), decltype(&CUiCtl::OnLanguageChanged)>)
            FrameRegisterMessage(msg.frame, FRAME_MSG_LANGUAGE);
        UiRegisterMessages(msg.frame, messages);
    }
    return FrameDefaultProc(msg, a, b);
}

// The procedure of a window that is an object of class T. The object is created with the frame, and gets its messages.
template <typename T>
intptr_t UiCtlInstance(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        if (T::BASE.procedure)                    // otherwise, the caller may have chosen one
            a.Ref<FrameProcQuery>().baseProc = T::BASE.procedure;
        *a.Ref<FrameProcQuery>().style |= T::BASE.style;
    }
    if (msg.message == FRAME_MSG_CREATE) {
        CtlObject<T>::Make(msg);
        CtlObject<T>::Get(msg).object.frame = msg.frame;
    }
    if (!msg.instance || !*msg.instance)
        return 0;                                 // a message to the procedure itself, such as FRAME_MSG_QUERY_BASE
    return CtlObject<T>::Call(msg, [&](CtlObject<T>& state) { return UiHandleFrameMessage(state, msg, a, b); });
}
