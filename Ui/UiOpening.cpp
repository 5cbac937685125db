/*
 * Paints the game window in one colour and puts a titled frame with a centred text and a tooltip
 * into it. UiGameProc is the entry: on creation it calls Open, which builds the child and attaches
 * WelcomeProc and TipProc. Each procedure then draws its own content when its frame reports that
 * layers are being built.
 */
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Text/Text.h"
#include "Ui/UiServices.h"
#include "Ui/UiSkin.h"

// What the window shows until there are screens to play in: its ground and a greeting. Weak, as they replace it by
// being there.

namespace {

// The top byte is the opacity, here full.
constexpr GrColor GROUND = 0xFF231511;
constexpr u32 CHILD_WELCOME = 0;

void DrawText(const FrameMsg& msg, const char16_t* text, const FrameContentMsg& content, u32 flags) {
    // `layers` has one bit for each layer being built; text is added only along with its own
    // layer.
    if (!(content.layers & 1u << FrameTextLayer))
        return;
    FrameTextParams params;
    params.text = text;
    params.rect = content.client;
    params.flags = flags;
    FrameAddText(msg.frame, params, FrameTextLayer);
}

constexpr char16_t TIP[] = u"The way into the world opens here.";

intptr_t TipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE: FrameAddProc(msg.frame, UiCtlTipProc); break;
    // Measures the same string that is drawn below, so the two must stay in step. Returns without
    // asking the default procedure.
    case FRAME_MSG_MEASURE:
        *a.Ref<FrameMeasureMsg>().size = FrameMeasureText(msg.frame, TIP, u32(-1), {0, 0, 400, 100}, 0, FrameOwnStyle, 0);
        return 0;
    case FRAME_MSG_CONTENT_BUILT: DrawText(msg, TIP, a.Ref<FrameContentMsg>(), 0); break;
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t WelcomeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT)
        DrawText(msg, u"Welcome to Tolvane.\n\nThe road into the world is still being built.",
                 a.Ref<FrameContentMsg>(), FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE);
    return FrameDefaultProc(msg, a, b);
}

void Open(HFrame game) {
    HFrame welcome = FrameCreate(game, 0, CHILD_WELCOME, WelcomeProc, {}, u"Welcome");
    FrameAddProc(welcome, UiCtlDlgProc, UI_DIALOG_TITLE);
    FrameSetTitle(welcome, TextEncodeIdArgs(TextIdPlain, {{TextStr1, u"Tolvane"}}));
    FrameSetTooltip(welcome, 0, TipProc, nullptr, 0);
    FrameSetTooltipPlacement(welcome, FRAME_TIP_BOTTOM, FRAME_TIP_TOP, {0, -8});
    FrameApplyForm(game, u"Opening");
}

}  // namespace

// Being weak, it gives way at link time to an ordinary definition of the same name, without a
// duplicate symbol error.
[[gnu::weak]] intptr_t UiGameProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE: Open(msg.frame); break;
    case FRAME_MSG_CONTENT_BUILT:
        // Bit 0 stands for layer 0, the layer that the quad is added to.
        if (a.Ref<FrameContentMsg>().layers & 1) {
            HandlePtr<HGrMaterial> ground(GrMaterialCreateSolidDefault(GROUND));
            FrameAddImageQuad(msg.frame, a.Ref<FrameContentMsg>().client, ground.get(), {1, 1}, {0, 0}, 0);
        }
        break;
    }
    return FrameDefaultProc(msg, a, b);
}
