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
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const auto drawPart = [&](u32 file, ImgSize size, f32 left, f32 right, Vec2 origin, f32 texelWidth) {
            FrameAddTextureQuad(frame, {left, 0, right, DOT_SIZE}, FileIdToName(file), size, origin,
                                {texelWidth, DOT_SIZE}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
        };
        if (GetStep() == m_context->GetStep()) {  // a bar behind the name, with a stretched middle
            constexpr f32 endWidth = 16;
            drawPart(UI_FILE_STEP_BAR, {64, 32}, 0, endWidth, {0, 0}, endWidth);
            drawPart(UI_FILE_STEP_BAR, {64, 32}, endWidth, content.width - endWidth, {endWidth, 0}, 64 - 2 * endWidth);
            drawPart(UI_FILE_STEP_BAR, {64, 32}, content.width - endWidth, content.width, {64 - endWidth, 0}, endWidth);
            return;
        }
        drawPart(UI_FILE_STEP_DOTS, {64, 64}, 0, DOT_SIZE, {0, DOT_SIZE}, DOT_SIZE);
        if (GetStep() < m_context->GetStep())     // an earlier step: fill the dot
            drawPart(UI_FILE_STEP_DOTS, {64, 64}, 0, DOT_SIZE, {DOT_SIZE, 0}, DOT_SIZE);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const HFrame label = Child(CHILD_LABEL);
        *measure.size = {DOT_SIZE + (FrameIsShown(label) ? FrameGetDesiredSize(label, measure.Available()).width : 0),
                         DOT_SIZE};
    }
    void OnMouseDown(const FrameMouseMsg&) override {
        UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        m_context->SetStep(GetStep());
    }

    void OnStep() {
        FrameShow(Child(CHILD_LABEL), GetStep() == m_context->GetStep());
        FrameUpdateSize(frame);
        FrameInvalidate(frame);
    }
    static constexpr UiMessage<CStepTab> MESSAGES[] = {{CR_NOTICE_STEP, &CStepTab::OnStep}};

private:
    static constexpr u32 CHILD_LABEL = 1;
    u32 GetStep() const { return FrameGetChildId(frame); }

    void Build() override {
        constexpr u32 labels[CR_STEP_COUNT] = {348, 349, 351, 346, 347, 350};
        constexpr u32 style = SIZES | FRAME_STYLE_FILL | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
        FrameSetFont(AddText(CHILD_LABEL, TextEncodeId(labels[GetStep()]), style), UI_FONT_LABEL);
        OnStep();
    }
};

class CStepTabs : public CCrPage {
public:
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        UiPlacer measured(size.Size(), true), row(size.Size(), false);
        for (u32 step = 0; step < CR_STEP_COUNT; ++step)
            measured.Place(Child(step), UiPlacer::ROW);
        row.AddGap(MARGINS_LEFT, (size.width - measured.totalSize.width) / 2);
        for (u32 step = 0; step < CR_STEP_COUNT; ++step)
            row.Place(Child(step), UiPlacer::ROW);
    }

    // At first, the camera circles the platform. Once it has moved to the character, it stays there.
    intptr_t MoveCamera(FrameArg = {}, FrameArg = {}) {
        const u32 step = m_context->GetStep();
        m_isCameraAtCharacter |= step >= CR_STEP_APPEARANCE;
        UiPregameScene::Mode mode = UiPregameScene::AROUND;
        if (step == CR_STEP_APPEARANCE)
            mode = UiPregameScene::STAGE_NEAR;
        else if (step == CR_STEP_BODY)
            mode = UiPregameScene::STAGE_WIDE;
        else if (m_isCameraAtCharacter)
            mode = UiPregameScene::STAGE;
        return FrameSendMessage(m_context->pregame, UI_PREGAME_SET_CAMERA, mode);
    }
    static constexpr UiMessage<CStepTabs> MESSAGES[] = {{CR_NOTICE_STEP, &CStepTabs::MoveCamera}};

private:
    bool m_isCameraAtCharacter = false;

    void Build() override {
        for (u32 step = 0; step < CR_STEP_COUNT; ++step)
            FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, step, UiCtlInstance<CStepTab>, m_context);
        MoveCamera();
    }
};

}  // namespace

intptr_t CrStateProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStepTabs>(msg, a, b); }
