#include "Ui/Controls/UiCtlMarks.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlImg.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiMesh.h"

namespace {

enum : u32 { BULLET_DONE, BULLET_OPEN, BULLET_COUNT };                // cells of the image list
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
        if (!UiIsBuilding(content, LAYER))
            return;
        // The lower half of the texture is for the still border, the upper half for the moving one.
        const Vec2 stillOffset = {0, 0.5f}, movingOffset = {-m_offset, 0};
        const Vec2 size = {content.width, content.height};
        UiMesh mesh;
        AddBorder(mesh, size, stillOffset);
        AddBorder(mesh, size, movingOffset);
        mesh.Draw(frame, m_material.get(), LAYER);
    }

private:
    static constexpr u32 LAYER = 9;
    static constexpr f32 PERIOD = 1.f / 60;
    bool IsFine() const { return FrameTestStyle(frame, UI_ANIM_SELECTION_FINE); }

    // Adds the four sides of a border. The texture runs once around the frame, and half of its height is stretched over
    // the width of the border.
    void AddBorder(UiMesh& mesh, Vec2 size, Vec2 textureOffset) const {
        constexpr Vec2 corners[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}};      // the first one ends the last side
        const f32 borderWidth = IsFine() ? 0.052f : 0.13f;                        // relative to the frame
        UiVertex outer[std::size(corners)], inner[std::size(corners)];
        for (u32 i = 0; i < std::size(corners); ++i) {
            const Vec2 innerCorner = corners[i] * (1 - 2 * borderWidth) + Vec2{borderWidth, borderWidth};
            const f32 textureU = f32(i) / 4;
            outer[i] = {corners[i] * size, textureOffset + Vec2{textureU, 0}};
            inner[i] = {innerCorner * size, textureOffset + Vec2{textureU, 0.5f}};
        }
        for (u32 side = 0; side < 4; ++side)
            mesh.AddQuad(outer[side], inner[side], inner[side + 1], outer[side + 1]);
    }

    UiMaterial m_material;
    f32 m_offset = 0;                             // of the moving part; 1 is a whole round
};

void LoadBullets() {
    constexpr ImgSize cellSize = {13, 13}, textureSize = {32, 16};
    s_bullets.reset(FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, cellSize, textureSize,
                                                    FileIdToName(UI_FILE_BULLETS), BULLET_COUNT));
}
}  // namespace

// A bullet that shows whether something is done.
intptr_t UiCtlBulletProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr FrameSize bulletSize = {10, 10};
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE:
        a.Ref<FrameProcQuery>().baseProc = CtlImageListProc;
        a.Ref<FrameProcQuery>().baseParam = {};
        return 0;
    case FRAME_MSG_PROC_FIRST_USE: LoadBullets(); return 0;
    case FRAME_MSG_PROC_RELEASE: s_bullets.reset(); return 0;
    case FRAME_MSG_CREATED: {
        const CtlImageCell bullet = {s_bullets.get(), BULLET_DONE};
        FrameSendMessage(msg.frame, CTL_IMAGE_LIST_SET, &bullet);
        break;
    }
    case FRAME_MSG_GET_INSETS: b.Ref<FrameRect>() = {0, 0, 2, 0}; return 0;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = bulletSize; return 0;
    case UI_BULLET_SET_DONE: {
        const bool isDone = bool(a);
        return FrameSendMessage(msg.frame, CTL_IMAGE_LIST_SET_CELL, isDone ? BULLET_DONE : BULLET_OPEN);
    }
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlAnimSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CAnimSelection>(msg, a, b);
}
