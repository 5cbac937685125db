#include "Ui/UiArt.h"
#include "Base/rtl/File.h"
#include "Ui/UiContentFiles.h"

#include <cmath>

void UiArtDrawHighlight(HFrame frame, const FrameRect& rect, u32 layer, bool hover, bool selected, HGrModel* model) {
    if (!hover && !selected)
        return;
    constexpr f32 margin = 2;
    constexpr FrameRect borders = {16, 16, 16, 16};
    u32 file = UI_FILE_HIGHLIGHT_SELECTED;
    if (hover)
        file = selected ? UI_FILE_HIGHLIGHT_BOTH : UI_FILE_HIGHLIGHT_HOVER;
    // Round the right and the upper edge down to whole pixels. Otherwise, they can end a fraction of a pixel outside
    // the frame, and the border there is cut off.
    const auto roundDown = [](f32 edge) {
        const f32 pixel = FrameGetPixelSize();
        return std::floor(edge / pixel + 0.01f) * pixel;
    };
    const FrameRect outerRect = {rect.left - margin, rect.bottom - margin, roundDown(rect.right + margin),
                                 roundDown(rect.top + margin)};
    FrameAddNineSliceEx(frame, outerRect, borders, FileIdToName(file), {32, 32}, UI_ART_BLEND, UI_ART_TEXTURE, layer,
                        model);
}

void UiArtDrawBanner(HFrame frame, const char16_t* image, u32 layer) {
    FrameAddTextureQuad(frame, {0, 0, 256, 64}, image, {256, 64}, {0, 0}, {256, 64}, UI_ART_BLEND, UI_ART_TEXTURE,
                        layer);
}

intptr_t UiArtIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && a.Ref<FrameContentMsg>().layers & 1) {
        const FrameRect& client = a.Ref<FrameContentMsg>().client;
        constexpr u32 textureFlags = 4;
        FrameAddTextureQuad(msg.frame, {client.left - 16, client.top - 12, client.left, client.top + 4},
                            FileIdToName(UI_FILE_ICON), {16, 16}, {0, 0}, {16, 16}, UI_ART_BLEND, textureFlags, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

// Draws a panel behind the frame, and keeps the content away from its border.
intptr_t UiArtPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CONTENT_BUILT: {
        constexpr u32 layer = 0;
        const auto& content = a.Ref<FrameContentMsg>();
        if (content.layers & 1u << layer)
            FrameAddNineSlice(msg.frame, content.frame, FileIdToName(UI_FILE_PANEL), {128, 128}, UI_ART_BLEND,
                              UI_ART_TEXTURE, layer);
        break;
    }
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {8, 14, 16, 10}; return 0;
    case FRAME_MSG_HIT_FRAME: return 0;           // the border has no parts that can be clicked or dragged
    }
    return FrameDefaultProc(msg, a, b);
}
