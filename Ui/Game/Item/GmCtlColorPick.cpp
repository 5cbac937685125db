#include "Ui/Game/Item/GmCtlColorPick.h"

#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Const/ConstColor.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiMesh.h"

namespace {

constexpr u32 SIDE = 32;
constexpr UiSheet ART = {ITEM_FILE_SWATCH, {4 * SIDE, SIDE}, {SIDE, SIDE}};
enum : u32 { CELL_FRAME = 0, CELL_FRAME_LIT = 2, CELL_COLOR = 3 };
constexpr u32 SWATCH_SET_COLOR = 75;                // a: ColorTransform, or null for none

// A radio button that grows while it is pointed at or chosen.
class CSwatch : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        HFrame mark = FrameCreate(frame, FRAME_STYLE_HIDDEN | FRAME_STYLE_FILL, CHILD_MARK, UiCtlAnimSelectionProc);
        FrameSetPriority(mark, 2);
        FrameSetMouseFlags(mark, 0, ~0u);
        RegisterMessages({FRAME_MSG_TICK});
    }

    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 closeEnough = 0.001f;
        const bool isChosen = CtlGetMsg(frame, CTL_BTN_IS_CHECKED) || CtlGetMsg(frame, CTL_BTN_IS_LIT);
        const bool isLit = isChosen || FrameIsMouseOver(frame) || FrameHasFocus(frame);
        FrameShow(Child(CHILD_MARK), isChosen);
        if (isLit != IsLit()) {
            m_scale.target = isLit ? 1 : RESTING_SCALE;
            FrameSetPriority(frame, isLit);
        }
        if (std::abs(m_scale.current - m_scale.target) > closeEnough) {
            m_scale.Step(tick.smoothed);
            FrameInvalidate(frame);
        }
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        const f32 x = content.width * (1 - m_scale.current) / 2, y = content.height * (1 - m_scale.current) / 2;
        const FrameRect square = {x, y, content.width - x, content.height - y};
        if (m_color && UiIsBuilding(content, 0))
            FrameAddImageQuad(frame, square, m_color.get(), {1, 1}, {0, 0}, 0);
        if (UiIsBuilding(content, 1))
            ART.Draw(frame, square, IsLit() ? CELL_FRAME_LIT : CELL_FRAME, 1);
    }

    intptr_t SetColor(FrameArg a, FrameArg) {
        m_color.reset();
        if (const auto* color = a.Ptr<const ColorTransform>()) {
            constexpr u32 fullSizeOnly = 0x30, changeable = 0x20;
            const HandlePtr<HGrTexture> art(GrTextureCreateFromFile(FileIdToName(ART.file), fullSizeOnly));
            const HandlePtr<HGrTexture> swatch(GrTextureCreateEmpty(IMG_DXT3, ART.cell, 0, changeable));
            GrTextureBlt(swatch.get(), {0, 0}, art.get(), {CELL_COLOR * SIDE, 0, (CELL_COLOR + 1) * SIDE, SIDE}, 0, 0);
            GrTextureAdjust(swatch.get(), color->brightness, color->contrast, color->hue, color->saturation,
                            color->lightness);
            m_color = UiMaterialFromTexture(swatch.get());
        }
        FrameInvalidate(frame);
        return 0;
    }
    intptr_t Nothing(FrameArg, FrameArg) { return 0; }
    static constexpr UiMessage<CSwatch> MESSAGES[] = {{SWATCH_SET_COLOR, &CSwatch::SetColor},
                                                      {FRAME_MSG_DRAW_PART, &CSwatch::Nothing},
                                                      {FRAME_MSG_GET_INSETS, &CSwatch::Nothing}};

private:
    static constexpr u32 CHILD_MARK = 0;
    static constexpr f32 RESTING_SCALE = 0.85f;
    bool IsLit() const { return m_scale.target == 1; }

    UiMaterial m_color;
    SmoothedValue<f32> m_scale = {0.075f, RESTING_SCALE, RESTING_SCALE};
};

intptr_t SwatchProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CSwatch>(CtlBtnProc, msg, a, b, CTL_BTN_RADIO | CTL_BTN_BACKGROUND | CTL_BTN_NO_LABEL);
}

class CColorPick : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_setUp = param.Ref<ColorPickCreateRecord>();
        for (u32 i = 0; i < m_setUp.count; ++i)
            FrameCreate(frame, 0, i, SwatchProc);
        const ColorPickSetRecord colors = {std::exchange(m_setUp.colors, nullptr), m_setUp.selected};
        SetColors(&colors);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        m_setUp.selected = notify.childId;
        FrameNotifyParent(frame, COLOR_PICK_NOTIFY_CHOSEN, notify.childId);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        if (size.width <= 0 || size.height <= 0 || !m_setUp.count)
            return;
        const u32 rows = std::max(m_setUp.rows, 1u), columns = (m_setUp.count + rows - 1) / rows;
        const f32 side = std::min(size.width / f32(columns), size.height);
        for (u32 i = 0; i < m_setUp.count; ++i)
            FrameSetRect(Child(i), {side * f32(i % columns), size.height - side * f32(i / columns + 1)}, {side, side});
    }

    intptr_t Get(FrameArg, FrameArg b) { return CtlAnswer(b, m_setUp.selected); }
    intptr_t Select(FrameArg a, FrameArg) {
        ASSERT(a.U32() < m_setUp.count);
        m_setUp.selected = a.U32();
        return Send(a.U32(), CTL_BTN_CLICK);
    }
    void SetColors(FrameArg a) {
        const auto& record = a.Ref<ColorPickSetRecord>();
        m_setUp.selected = record.selected;
        for (u32 i = 0; i < m_setUp.count; ++i) {
            const ColorTransform color = m_setUp.mode == COLOR_PICK_CAPE
                                             ? ConstColorTabardByteTransform(record.colors[i])
                                             : ConstItemColorTransform(record.colors[i], ITEM_IS_DYED, 0);
            Send(i, SWATCH_SET_COLOR, i == 0 && m_setUp.isFirstBlank ? nullptr : &color);
            Send(i, CTL_BTN_SET_CHECKED, i == record.selected);
        }
    }
    static constexpr UiMessage<CColorPick> MESSAGES[] = {{COLOR_PICK_GET, &CColorPick::Get},
                                                         {COLOR_PICK_SELECT, &CColorPick::Select},
                                                         {COLOR_PICK_SET_COLORS, &CColorPick::SetColors}};

private:
    ColorPickCreateRecord m_setUp = {};             // without its colours
};

}  // namespace

intptr_t GmCtlColorPickProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CColorPick>(msg, a, b);
}
