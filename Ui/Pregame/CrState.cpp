/*
 * Shows the steps of character creation as a centred row of tabs and points the scene's camera to
 * suit the current step. The current step is kept in the shared CrContext, not in the tabs, so a
 * click just calls SetStep there. When CR_NOTICE_STEP arrives, the tabs compare their own step
 * with the context's to choose their label, size and drawing, and the row chooses a camera mode.
 * Both classes also run their handler once from Build, to start in the right state.
 */
#include "Base/rtl/File.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiPregame.h"
#include "Ui/UiPregameScene.h"

namespace {

constexpr f32 DOT_SIZE = 32;

// The tab of a step. The current step's tab shows its name, and the others a dot. The child id is the step.
class CStepTab : public CCrPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CStepTab::OnStep>(CR_NOTICE_STEP)}; }

    // With step 2 current, tabs 0 and 1 get a filled dot, tab 2 the bar, and tab 3 an empty ring.
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, LAYER))
            return;
        if (GetStep() == m_context->GetStep())
            DrawBar(content.width);
        else
            DrawDot(GetStep() < m_context->GetStep());
    }
    // A hidden label adds nothing, so a dot's tab stays 32 by 32. A label 100 wide makes the tab
    // 132 wide, and the extra 32 leaves room for the two 16-wide ends of the bar.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const HFrame label = Child(CHILD_LABEL);
        f32 width = DOT_SIZE;
        if (FrameIsShown(label))
            width += FrameGetDesiredSize(label, measure.Available()).width;
        *measure.size = {width, DOT_SIZE};
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        m_context->SetStep(GetStep());
    }

    void OnStep() {
        // The label has to be shown or hidden before the size is updated, because OnMeasure reads
        // its visibility. The redraw is requested separately, since a tab can change from ring to
        // filled dot while its size stays the same.
        FrameShow(Child(CHILD_LABEL), GetStep() == m_context->GetStep());
        FrameUpdateSize(frame);
        FrameInvalidate(frame);
    }

private:
    static constexpr u32 CHILD_LABEL = 1, LAYER = 0;
    u32 GetStep() const { return FrameGetChildId(frame); }

    // Draws the background of the current step's name. Only the middle of the texture is stretched.
    void DrawBar(f32 width) const {
        // For a tab 132 wide, the ends cover 0 to 16 and 116 to 132 at their natural size, and the
        // 32 texels between them are stretched over 100.
        constexpr f32 endWidth = 16;
        constexpr ImgSize textureSize = {64, 32};
        constexpr f32 textureWidth = f32(textureSize.width);
        const auto drawPart = [&](f32 left, f32 right, f32 firstTexel, f32 texelCount) {
            FrameAddTextureQuad(frame, {left, 0, right, DOT_SIZE}, FileIdToName(UI_FILE_STEP_BAR), textureSize,
                                {firstTexel, 0}, {texelCount, DOT_SIZE}, UI_ART_BLEND, UI_ART_TEXTURE, LAYER);
        };
        drawPart(0, endWidth, 0, endWidth);
        drawPart(endWidth, width - endWidth, endWidth, textureWidth - 2 * endWidth);
        drawPart(width - endWidth, width, textureWidth - endWidth, endWidth);
    }
    // Draws a ring and, for an earlier step, the filling inside it.
    void DrawDot(bool isFilled) const {
        constexpr ImgSize textureSize = {64, 64};
        constexpr Vec2 ring = {0, DOT_SIZE}, filling = {DOT_SIZE, 0};        // positions in the texture
        const auto drawPart = [&](Vec2 texel) {
            FrameAddTextureQuad(frame, {0, 0, DOT_SIZE, DOT_SIZE}, FileIdToName(UI_FILE_STEP_DOTS), textureSize, texel,
                                {DOT_SIZE, DOT_SIZE}, UI_ART_BLEND, UI_ART_TEXTURE, LAYER);
        };
        // Both parts cover the same square and are blended, so the filling has to come after the
        // ring to lie on top of it.
        drawPart(ring);
        if (isFilled)
            drawPart(filling);
    }

    void Build() override {
        // Indexed by step, so the order has to follow the step constants, not the text ids.
        constexpr u32 labels[CR_STEP_COUNT] = {348, 349, 351, 346, 347, 350};
        constexpr u32 style = FRAME_STYLE_FILL | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
        FrameSetFont(AddText(CHILD_LABEL, TextEncodeId(labels[GetStep()]), style), UI_FONT_LABEL);
        OnStep();
    }
};

class CStepTabs : public CCrPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CStepTabs::MoveCamera>(CR_NOTICE_STEP)}; }

    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        // The row can't be centred until its total width is known, so the tabs are placed twice:
        // first to add up their widths, then for their real positions. Tabs 400 wide in a row of
        // 800 start at 200.
        UiPlacer measured(size.Size(), true), row(size.Size(), false);
        for (u32 step = 0; step < CR_STEP_COUNT; ++step)
            measured.Place(Child(step), UiPlacer::ROW);
        row.AddGap(MARGINS_LEFT, (size.width - measured.totalSize.width) / 2);
        for (u32 step = 0; step < CR_STEP_COUNT; ++step)
            row.Place(Child(step), UiPlacer::ROW);
    }

    // At first, the camera circles the platform. Once it has moved to the character, it stays there.
    void MoveCamera() {
        const u32 step = m_context->GetStep();
        // The flag is never cleared, so going back from the appearance step to an earlier one
        // gives STAGE, not AROUND. The comparison relies on the order of the step constants: a
        // jump past the appearance step sets the flag too.
        m_isCameraAtCharacter |= step >= CR_STEP_APPEARANCE;
        UiPregameScene::Mode mode = UiPregameScene::AROUND;
        if (step == CR_STEP_APPEARANCE)
            mode = UiPregameScene::STAGE_NEAR;
        else if (step == CR_STEP_BODY)
            mode = UiPregameScene::STAGE_WIDE;
        else if (m_isCameraAtCharacter)
            mode = UiPregameScene::STAGE;
        FrameSendMessage(m_context->pregame, UI_PREGAME_SET_CAMERA, mode);
    }

private:
    bool m_isCameraAtCharacter = false;

    void Build() override {
        // The id is what the tab reads back as its step and what OnLayoutChildren looks it up by.
        // A tab's width changes with its label, so the parent has to lay out the row again.
        for (u32 step = 0; step < CR_STEP_COUNT; ++step)
            FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, step, UiCtlInstance<CStepTab>, m_context);
        MoveCamera();
    }
};

}  // namespace

intptr_t CrStateProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStepTabs>(msg, a, b); }
