#include "Ui/Controls/UiCtlMarks.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlImg.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiMesh.h"

namespace {

HandlePtr<HFrameImageList> s_bullets;

class CAnimSelection : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        m_material = UiMaterialFromFile(UI_FILE_ANIM_SELECTION, UI_BLEND_ADD, UI_REPEAT);
        FrameSetTimer(frame, 0, PERIOD);
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        FrameSetTimer(frame, 0, PERIOD);
        m_offset = std::fmod(m_offset + timer.seconds * (IsFine() ? 0.2f : 0.5f), 1.f);
        FrameInvalidateLayers(frame, 1u << LAYER);
    }
    // Draws the texture around the edge of the frame, twice: once still, and once moving around it.
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!(content.layers & 1u << LAYER))
            return;
        const f32 borderWidth = IsFine() ? 0.052f : 0.13f;
        const Vec2 size = {content.width, content.height};
        const Vec2 corners[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}};
        UiMesh mesh;
        // The still texture, then the moving one.
        for (const Vec2 textureOffset : {Vec2{0, 0.5f}, Vec2{-m_offset, 0}}) {
            auto getVertex = [&](u32 corner, bool isInner) {
                const Vec2 position = isInner ? corners[corner] * (1 - 2 * borderWidth) + Vec2{borderWidth, borderWidth}
                                              : corners[corner];
                return UiVertex{position * size, textureOffset + Vec2{f32(corner) / 4, isInner ? 0.5f : 0}};
            };
            for (u32 side = 0; side < 4; ++side)
                mesh.AddQuad(getVertex(side, false), getVertex(side, true), getVertex(side + 1, true),
                             getVertex(side + 1, false));
        }
        mesh.Draw(frame, m_material.get(), LAYER);
    }

private:
    static constexpr u32 LAYER = 9;
    static constexpr f32 PERIOD = 1.f / 60;
    bool IsFine() const { return FrameTestStyle(frame, UI_ANIM_SELECTION_FINE); }

    UiMaterial m_material;
    f32 m_offset = 0;                             // of the moving part; 1 is a whole round
};

}  // namespace

// A bullet that shows whether something is done.
intptr_t UiCtlBulletProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE:
        a.Ref<FrameProcQuery>().baseProc = CtlImageListProc;
        a.Ref<FrameProcQuery>().baseParam = {};
        return 0;
    case FRAME_MSG_PROC_FIRST_USE:
        s_bullets.reset(FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, {13, 13}, {32, 16},
                                                        FileIdToName(UI_FILE_BULLETS), 2));
        return 0;
    case FRAME_MSG_PROC_RELEASE: s_bullets.reset(); return 0;
    case FRAME_MSG_CREATED: {
        const CtlImageCell done = {s_bullets.get(), 0};
        FrameSendMessage(msg.frame, CTL_IMAGE_LIST_SET, &done);
        break;
    }
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {0, 0, 2, 0}; return 0;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {10, 10}; return 0;
    case UI_BULLET_SET_DONE: return FrameSendMessage(msg.frame, CTL_IMAGE_LIST_SET_CELL, a ? 0 : 1);
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlAnimSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CAnimSelection>(msg, a, b);
}
