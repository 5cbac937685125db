#include "Base/rtl/File.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiPregame.h"
#include "Ui/UiPregameScene.h"

namespace {

constexpr f32 DOT = 32;

// A dot, or for the current step its name. Its child id is the step.
class CTab : public CCrPage {
public:
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const auto draw = [&](u32 file, ImgSize size, f32 left, f32 right, Vec2 origin, f32 texels) {
            FrameAddTextureQuad(frame, {left, 0, right, DOT}, FileIdToName(file), size, origin, {texels, DOT},
                                UI_ART_BLEND, UI_ART_TEXTURE, 0);
        };
        if (constexpr f32 end = 16; Step() == m_context->GetStep()) {
            draw(UI_FILE_STEP_BAR, {64, 32}, 0, end, {0, 0}, end);
            draw(UI_FILE_STEP_BAR, {64, 32}, end, content.width - end, {end, 0}, 64 - 2 * end);
            draw(UI_FILE_STEP_BAR, {64, 32}, content.width - end, content.width, {64 - end, 0}, end);
            return;
        }
        draw(UI_FILE_STEP_DOTS, {64, 64}, 0, DOT, {0, DOT}, DOT);
        if (Step() < m_context->GetStep())
            draw(UI_FILE_STEP_DOTS, {64, 64}, 0, DOT, {DOT, 0}, DOT);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const HFrame label = Child(CHILD_LABEL);
        *measure.size = {DOT + (FrameIsShown(label) ? FrameGetDesiredSize(label, measure.Available()).width : 0), DOT};
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        m_context->SetStep(Step());
    }

    void OnStep() {
        FrameShow(Child(CHILD_LABEL), Step() == m_context->GetStep());
        FrameUpdateSize(frame);
        FrameInvalidate(frame);
    }
    static constexpr UiMessage<CTab> MESSAGES[] = {{CR_NOTICE_STEP, &CTab::OnStep}};

private:
    static constexpr u32 CHILD_LABEL = 1;
    u32 Step() const { return FrameGetChildId(frame); }

    void Build() override {
        constexpr u32 labels[CR_STEPS] = {348, 349, 351, 346, 347, 350};
        constexpr u32 style = SIZES | FRAME_STYLE_FILL | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
        FrameSetFont(AddText(CHILD_LABEL, TextEncodeId(labels[Step()]), style), UI_FONT_LABEL);
        OnStep();
    }
};

class CState : public CCrPage {
public:
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        UiPlacer all(size.Size(), true), row(size.Size(), false);
        for (u32 step = 0; step < CR_STEPS; ++step)
            all.Place(Child(step), UiPlacer::ROW);
        row.AddGap(MARGINS_LEFT, (size.width - all.totalSize.width) / 2);
        for (u32 step = 0; step < CR_STEPS; ++step)
            row.Place(Child(step), UiPlacer::ROW);
    }

    // Once the camera has come to the stage, it stays there.
    intptr_t MoveCamera(FrameArg = {}, FrameArg = {}) {
        const u32 step = m_context->GetStep();
        m_hasSeenFigure |= step >= CR_STEP_APPEARANCE;
        return FrameSendMessage(m_context->pregame, UI_PREGAME_SET_CAMERA,
                                step == CR_STEP_APPEARANCE ? UiPregameScene::STAGE_NEAR
                                : step == CR_STEP_BODY     ? UiPregameScene::STAGE_WIDE
                                : m_hasSeenFigure          ? UiPregameScene::STAGE
                                                           : UiPregameScene::AROUND);
    }
    static constexpr UiMessage<CState> MESSAGES[] = {{CR_NOTICE_STEP, &CState::MoveCamera}};

private:
    bool m_hasSeenFigure = false;

    void Build() override {
        for (u32 step = 0; step < CR_STEPS; ++step)
            FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, step, UiCtlInstance<CTab>, m_context);
        MoveCamera();
    }
};

}  // namespace

intptr_t CrStateProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CState>(msg, a, b); }
