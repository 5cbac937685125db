/*
 * Provides two kinds of tooltips that share a label and its measuring: one shows a fixed text, the
 * other asks an object for its text. UiTipSetText and UiTipSetObject attach them to a frame, and
 * the data passed there arrives as the create parameter of the tip's procedure. An object's tip
 * also registers for the game events that the object names, and fetches the text again when one of
 * them invalidates it.
 */
#include "Ui/Controls/UiTip.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrTip.h"
#include "Ui/UiSkin.h"

namespace {

constexpr u32 CHILD_LABEL = 0;

void CreateLabel(HFrame tip, const char16_t* text) {
    ASSERT(text);
    HFrame label = FrameCreate(tip, FRAME_STYLE_FILL | FRAME_STYLE_RESIZE_PARENT, CHILD_LABEL, CtlTextMlProc);
    FrameSetMouseFlags(label, 0, ~0u);
    CtlTextMlSetText(label, text);
}

void MeasureTip(const FrameMsg& msg, const FrameMeasureMsg& measure) {
    // The narrow style wins if both are set. The limit never exceeds the offered width: a wide tip
    // that is offered 500 gets min(600, 500) = 500.
    const f32 maxWidth = msg.style & UI_TIP_NARROW ? 200 : msg.style & UI_TIP_WIDE ? 600 : 400;
    *measure.size =
        FrameGetDesiredSize(FrameGetChild(msg.frame, CHILD_LABEL), {std::min(maxWidth, measure.width), measure.height});
}

class ObjectTip {
public:
    explicit ObjectTip(const FrameMsg&) {}
    static void OnClassMessage(const FrameMsg& msg, FrameArg a) {
        if (msg.message == FRAME_MSG_QUERY_BASE)
            UiTipInstallProc(a);
    }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE: Create(msg.frame, a.Ref<FrameArg>().Ref<const UiTipSource>()); break;
        case FRAME_MSG_MEASURE: MeasureTip(msg, a.Ref<FrameMeasureMsg>()); break;
        default:
            // Messages below FRAME_MSG_GAME_EVENT are never passed to the object. The check for
            // null covers messages that arrive before Create has finished.
            if (m_object && msg.message >= FRAME_MSG_GAME_EVENT && m_object->IsInvalidatedBy(msg, a, b))
                CtlTextMlSetText(FrameGetChild(msg.frame, CHILD_LABEL), m_object->GetText());
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void Create(HFrame frame, const UiTipSource& source) {
        ASSERT(source.factory);
        std::unique_ptr<UiTipObject> object = source.factory(source);
        CreateLabel(frame, object->GetText());
        std::vector<u32> events;
        object->CollectEvents(events);
        for (u32 event : events)
            FrameRegisterMessage(frame, event);
        // Stored last, so OnMessage leaves the object alone until the label exists and the events
        // are registered.
        m_object = std::move(object);
    }

    std::unique_ptr<UiTipObject> m_object;
};

}  // namespace

void UiTipInstallProc(FrameArg query) { query.Ref<FrameProcQuery>().baseProc = UiCtlTipProc; }

intptr_t UiTipTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: UiTipInstallProc(a); return 0;
    case FRAME_MSG_CREATE: CreateLabel(msg.frame, a.Ref<FrameArg>().Ptr<const char16_t>()); break;
    case FRAME_MSG_MEASURE: MeasureTip(msg, a.Ref<FrameMeasureMsg>()); break;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiTipObjectProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<ObjectTip>::Proc(msg, a, b);
}

void UiTipSetText(HFrame frame, const char16_t* encoded, u32 style) {
    FrameSetTooltip(frame, style, UiTipTextProc, encoded, StrBytesW(encoded));
}

// The source needs a factory, which runs when the tip's frame is created. No style is passed, so
// MeasureTip applies its default limit of 400.
void UiTipSetObject(HFrame frame, const UiTipSource& source) {
    FrameSetTooltip(frame, 0, UiTipObjectProc, &source, sizeof source);
}
