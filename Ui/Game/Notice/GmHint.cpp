/*
 * Shows a tip as a notice: a text, with an image or one of the player's skills beside it.
 * OnCreate() chooses the parts, OnLayout() chooses the side for the picture from the position on
 * the screen, and Arrange() places the picture first and gives the text the remaining width. Once
 * the text reports that it is shown, the reading time is set from it.
 */
#include "Ui/Game/Notice/GmHint.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliSkill.h"
#include "Ui/Game/Notice/GmNotice.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmSkBar.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiSkin.h"

namespace {

class CHint final : public CGmNotice {
public:
    static constexpr UiBase BASE = {UiCtlHintProc, FRAME_STYLE_WINDOW};

    // Some hints are about a slot of the skill bar. They show the skill in it instead of an image.
    void OnCreate(FrameArg param) override {
        const auto& hint = param.Ref<const HintMsg>();
        m_seconds = f32(hint.durationMs) / 1000;
        m_kind = hint.kind;
        FrameSetFont(frame, UI_FONT_LABEL);
        FrameSetAlpha(frame, 0);
        // Kind 6 is slot 0 and kind 13 is slot 7. For these kinds the image file is ignored, even
        // if the slot turns out to be empty.
        if (m_kind >= FIRST_SLOT_KIND && m_kind <= LAST_SLOT_KIND)
            AddSkill(m_kind - FIRST_SLOT_KIND);
        else if (hint.imageFile)
            AddImage(hint.imageFile);
        if (hint.text && *hint.text)
            UiIgnoreMouse(FrameCreate(frame, SIZES, TEXT, CtlTextMlProc, hint.text));
        else if (m_seconds == 0)
            m_seconds = 1;                        // there is no text to derive it from, and other notices are waiting
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(TEXT, CTL_TEXT_ML_NOTIFY_SHOWN))
            SetReadingTime(notify.frame);
    }

    // The image is on the side that is nearer to the edge of the screen.
    void OnLayout(const FramePlacedMsg& placed) override {
        // On a screen 1000 wide, a centre at 300 puts the image on the left, and one at 700 or
        // exactly 500 on the right.
        const f32 centre = FrameMapPoint(frame, {placed.width / 2, 0}, 0).x;
        const u32 side = centre < FrameGetScreenSize().width / 2 ? MARGINS_LEFT : MARGINS_RIGHT;
        // Without this check, each layout would request another one.
        if (side == m_side)
            return;
        m_side = side;
        FrameInvalidateLayout(frame);
    }

private:
    enum : u32 { TEXT, IMAGE, SKILL };
    static constexpr u32 FIRST_SLOT_KIND = 6, LAST_SLOT_KIND = 13;    // hints about a slot of the skill bar
    static constexpr f32 IMAGE_SIZE = 96, SKILL_SIZE = 64;

    void AddSkill(u32 slot) {
        const u32 agent = CharCliGetOwnAgentId();
        // Without an agent or with an empty slot, this is 0 and the hint shows only its text.
        const u32 skill = agent ? CharCliGetSkillbarSlot(agent, slot).skill : 0;
        if (!skill)
            return;
        FrameSetMouseFlags(FrameCreate(frame, 0, SKILL, GmCtlSkImageProc), 0, ~0u);
        Send(SKILL, SK_IMAGE_SET_SKILL, skill);
    }

    void AddImage(u32 file) {
        // Held in a variable because `image` only borrows the pointer, which has to stay valid
        // while the child is created.
        const UiMaterial material = UiMaterialFromFile(file);
        const CtlImage image = {.material = material.get(), .width = IMAGE_SIZE, .height = IMAGE_SIZE};
        FrameCreate(frame, 0, IMAGE, CtlImgProc, &image);
    }

    void Arrange(UiPlacer& placer) override {
        // OnCreate() adds at most one of the two, so the text makes room for a single picture.
        for (const auto& [id, size] : {std::pair{IMAGE, IMAGE_SIZE}, std::pair{SKILL, SKILL_SIZE}}) {
            if (!Child(id))
                continue;
            placer.Place(Child(id), m_side | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                         {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, size, size});
            placer.AddGap(m_side, 4);
        }
        placer.Place(Child(TEXT), MARGINS_FULL_WIDTH | MARGINS_TOP | MARGINS_TAKE_WIDTH);
    }

    // Sent here and not in OnCreate(), because a hint may have to wait before it becomes visible.
    void OnShown() override { NotifyWindows(UI_MSG_FLASH_CONTROL, m_kind); }

    u32 m_kind = 0;
    u32 m_side = MARGINS_LEFT;
};

}  // namespace

intptr_t GmHintProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHint>(msg, a, b); }
