/*
 * Implements the static text control. Each message goes to the caption first; when that reports a
 * decoded string, the text is updated and the parent notified before the message is handled as
 * usual. Setters of the text, its colour and its effects store the value and then invalidate the
 * text layer and the size, so the text is drawn later from the stored state. CtlTextAlignment
 * translates style bits for both measuring and drawing, so the two agree.
 */
#include "Engine/Controls/CtlText.h"

#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrModel.h"

// Bits without a row are ignored. CTL_TEXT_LEFT and CTL_TEXT_TOP have none because they are the
// default: CTL_TEXT_LEFT | CTL_TEXT_MIDDLE gives just FRAME_TEXT_MIDDLE.
u32 CtlTextAlignment(u32 style) {
    static constexpr struct { u32 style, flag; } table[] = {
        {CTL_TEXT_CENTRE, FRAME_TEXT_CENTRE}, {CTL_TEXT_RIGHT, FRAME_TEXT_RIGHT}, {CTL_TEXT_MIDDLE, FRAME_TEXT_MIDDLE},
        {CTL_TEXT_BOTTOM, FRAME_TEXT_BOTTOM}, {CTL_TEXT_SINGLE_LINE, FRAME_TEXT_SINGLE_LINE},
    };
    u32 flags = 0;
    for (const auto& row : table)
        flags |= style & row.style ? row.flag : 0;
    return flags;
}

namespace {

class CtlText {
public:
    explicit CtlText(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (m_caption.OnMessage(msg, a)) {
            UpdateText();
            FrameNotifyParent(m_frame, CTL_TEXT_NOTIFY_DECODED);
        }
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            FrameSetMouseFlags(m_frame, 0, ~0u);
            m_caption.Set(m_frame, a.Ref<FrameArg>().Ptr<char16_t>());
            break;
        // Draw chooses the colour by the enabled state. The size does not depend on it, so
        // redrawing the layer is enough.
        case FRAME_MSG_ENABLE: FrameInvalidateLayers(m_frame, 1u << FrameTextLayer); break;
        case FRAME_MSG_FONT: UpdateText(); break;
        case FRAME_MSG_MEASURE: Measure(msg.style, a.Ref<FrameMeasureMsg>()); return 0;
        case FRAME_MSG_CONTENT_BUILT: Draw(msg.style, a.Ref<FrameContentMsg>()); break;
        case CTL_TEXT_GET_ALIAS:
        case CTL_TEXT_GET: CtlAnswerText(a, m_caption.Text()); return 0;
        case CTL_TEXT_SET_MODEL_COLOR:
            ASSERT(msg.style & CTL_TEXT_MODEL_COLOR);
            // Kept as well as applied, because Draw replaces the models and has to tint the new
            // ones.
            m_modelColor = a.Ref<GrColor>();
            TintModels();
            return 0;
        case CTL_TEXT_SET_COLOR: m_color = a ? a.Ref<GrColor>() : 0; UpdateText(); return 0;
        case CTL_TEXT_SET_EFFECTS: m_effects = a.U32(); UpdateText(); return 0;
        case CTL_TEXT_SET: m_caption.Set(m_frame, a.Ptr<char16_t>()); UpdateText(); return 0;
        case CTL_TEXT_SET_LITERAL: m_caption.SetLiteral(a.Ptr<char16_t>()); UpdateText(); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void UpdateText() {
        FrameInvalidateLayers(m_frame, 1u << FrameTextLayer);
        FrameUpdateSize(m_frame);
    }

    void Measure(u32 style, const FrameMeasureMsg& measure) {
        *measure.size = FrameMeasureText(m_frame, m_caption.Text().c_str(), ~0u, {0, 0, measure.width, measure.height},
                                         CtlTextAlignment(style), FrameOwnStyle, m_effects);
    }

    void Draw(u32 style, const FrameContentMsg& content) {
        // When only other layers are rebuilt, the text and its models from the last build stay in
        // use.
        if (!(content.layers & 1u << FrameTextLayer))
            return;
        constexpr GrColor grey = 0xFFA0A0A0;
        FrameTextParams params;
        params.text = m_caption.Text().c_str();
        params.rect = content.client;
        params.flags = CtlTextAlignment(style);
        params.effects = m_effects;
        // Grey overrides even a colour set by CTL_TEXT_SET_COLOR while the control is disabled;
        // m_color itself is kept for when it is enabled again.
        params.color = FrameIsEnabled(m_frame) ? m_color : grey;
        std::vector<HGrModel> models;
        params.models = &models;
        FrameAddText(m_frame, params, FrameTextLayer);
        // FrameAddText has filled `models` with the handles for the new text, which now take the
        // place of those from the previous build.
        m_models.clear();
        for (HGrModel model : models)
            m_models.emplace_back(model);
        TintModels();
    }

    void TintModels() {
        constexpr GrColor white = 0xFFFFFFFF;
        for (const HandlePtr<HGrModel>& model : m_models) {
            if (m_modelColor != white)
                GrModelSetColor(model.get(), m_modelColor);
        }
    }

    HFrame     m_frame;
    CtlCaption m_caption;
    GrColor    m_color = 0;                     // 0: the colour of the text style
    GrColor    m_modelColor = 0xFFFFFFFF;
    u32        m_effects = 0;
    std::vector<HandlePtr<HGrModel>> m_models;
};

} // namespace

intptr_t CtlTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlText>::Proc(msg, a, b); }
