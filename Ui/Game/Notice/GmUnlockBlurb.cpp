/*
 * Builds a notice with a picture, a title, a name and a description for one unlock event, then
 * leaves its timing to CGmNotice. OnCreate makes the text children and picks a method by event,
 * which fills them through SetTexts and adds the picture. The notice appears once its turn in the
 * queue has come and m_seconds is above 0, whichever happens last. Only then is the chat line
 * posted that SetTexts prepared.
 */
#include "Ui/Game/Notice/GmUnlockBlurb.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Text/Text.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstHero.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiMapImage.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Notice/GmNotice.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"
#include "Ui/UiSkin.h"

namespace {

class CUnlockBlurb final : public CGmNotice {
public:
    static constexpr UiBase BASE = {UiCtlTipProc, FRAME_STYLE_WINDOW};

    void OnCreate(FrameArg param) override {
        const HFrame title = AddMouselessText(TITLE, SIZES | CTL_TEXT_SINGLE_LINE);
        const HFrame name = AddMouselessText(NAME, SIZES | CTL_TEXT_SINGLE_LINE);
        AddMouselessText(DESCRIPTION, SIZES);
        FrameSetFont(title, UI_FONT_BANNER);
        FrameSetFont(name, UI_FONT_HEADING);
        CtlTextMlSetColor(name, UI_COLOR_LABEL);
        // The notice stays transparent while it waits in the queue. CGmNotice::Show animates the
        // alpha from 0 to 1.
        FrameSetAlpha(frame, 0);

        // The event decides which type `data` is read as, so the two must come from the same
        // message.
        const auto& [event, data] = param.Ref<const GmUnlock>();
        switch (event) {
        case UI_MSG_HERO_UNLOCKED: return ShowHero(UI_MSG_HERO_UNLOCKED.Read(data));
        case UI_MSG_UPGRADE_UNLOCKED: return ShowUpgrade(UI_MSG_UPGRADE_UNLOCKED.Read(data));
        case UI_MSG_MAP_UNLOCKED: return ShowMap(UI_MSG_MAP_UNLOCKED.Read(data).map);
        case UI_MSG_SKILL_UNLOCKED: return ShowSkill(UI_MSG_SKILL_UNLOCKED.Read(data));
        }
        FATAL("Unexpected event for an unlock notice");
    }

    // The reading time can only be worked out once the description's text is there. An estimate of
    // 4 seconds is raised to 6, while 9 stays 9. Later notifications change nothing, because
    // m_seconds is no longer 0 and Show runs only once.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(DESCRIPTION, CTL_TEXT_ML_NOTIFY_SHOWN))
            SetReadingTime(notify.frame, MIN_SECONDS);
    }

    // Only called for a hero, whose model doesn't fade with its frame.
    void OnTimeTick(const FrameTickMsg&) override {
        const f32 alpha = FrameGetAlpha(frame);
        Send(IMAGE, DOLL_SET_ALPHA, &alpha);
    }

    // A double-click removes the notice at once, without the fade that the timer would start.
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft && mouse.doubleClick && mouse.inside)
            FrameDestroy(frame);
    }

private:
    enum : u32 { IMAGE, TITLE = 4, NAME, DESCRIPTION };
    struct Wording { u32 title, chatLine; };
    static constexpr f32 MIN_SECONDS = 6, IMAGE_HEIGHT = 64, MIN_TEXT_WIDTH = 200;
    static constexpr u32 SYSTEM_CHANNEL = 10;

    // The texts ignore the mouse so that a double-click on them is left to the notice itself.
    HFrame AddMouselessText(u32 id, u32 style) const {
        return UiIgnoreMouse(FrameCreate(frame, style, id, CtlTextMlProc));
    }

    // Shows the hero's name, description and portrait. The hero's appearance is encoded in two integers.
    void ShowHero(const HeroUnlockedMsg& unlocked) {
        constexpr Wording wording = {.title = 55785, .chatLine = 55786};
        // An id outside the table falls back to record 0 instead of reading past the end.
        const HeroRecord& hero = ConstHeroGet(unlocked.hero < HERO_COUNT ? unlocked.hero : 0);
        SetTexts(wording, TextEncodeId(hero.name), TextEncodeId(hero.description));
        HFrame doll = FrameCreate(frame, DOLL_GLOW | DOLL_SAME_HEIGHT | DOLL_GLOW_APART, IMAGE, GmDollProc);
        FrameAddProc(doll, UiWindowFrameProc, UI_FRAME_OVERLAY);
        const auto [appearance1, appearance2] = unlocked.appearance;
        const HandlePtr<HComposite> composite(CompositeCreate(appearance1, appearance2, {}, nullptr, nullptr));
        const DollGlow glow = {.color = UI_WHITE, .isImmediate = true};
        const DollMouse mouse = {.canRotate = false, .showsCursor = false, .zoomPreset = DOLL_VIEW_NONE};
        const DollFocus focus = {.preset = DOLL_VIEW_PORTRAIT, .isImmediate = true};
        Send(IMAGE, DOLL_SET_COMPOSITE, composite.get());
        Send(IMAGE, DOLL_SET_GLOW, &glow);
        Send(IMAGE, DOLL_SET_MOUSE, &mouse);
        Send(IMAGE, DOLL_FOCUS, &focus);
        OnTimeTick({});                             // hides the doll until the notice fades in
        // Ticks are requested only here, after the doll exists, because OnTimeTick sends a doll
        // message to IMAGE. The other kinds of notice have a different control under that id.
        RegisterMessages({FRAME_MSG_TICK});
    }

    void ShowUpgrade(const UpgradeUnlockedMsg& upgrade) {
        SetTexts({.title = 1154, .chatLine = 1157}, upgrade.name, upgrade.description);
        // Set this before the image is described below. Arrange uses the same value, so the
        // picture and its space are both 52 by 64.
        m_imageWidth = 52;
        const HandlePtr<HGrTexture> texture(CompositeLoadUiTexture(upgrade.imageFile));
        // If the texture couldn't be loaded, the material is null too. The image child is still
        // created and keeps its space.
        const UiMaterial material = texture ? UiMaterialFromTexture(texture.get()) : nullptr;
        const CtlImage image = {.material = material.get(), .width = m_imageWidth, .height = IMAGE_HEIGHT};
        FrameCreate(frame, 0, IMAGE, CtlImgProc, &image);
    }

    void ShowMap(u32 id) {
        // The checked id is used for both the texts and the picture, so that they always show the
        // same map.
        id = id < MAP_COUNT ? id : 0;
        const MapRecord& map = ConstMissionGet(id);
        SetTexts({.title = 1155, .chatLine = 1158}, TextEncodeId(map.name), TextEncodeId(map.description));
        FrameCreate(frame, UI_MAP_IMAGE_NO_CAPTION, IMAGE, UiMapImageProc, id);
    }

    void ShowSkill(u32 skill) {
        skill = skill < SKILL_COUNT ? skill : 0;
        SetTexts({.title = 1156, .chatLine = 1159}, TextEncodeId(ConstSkillGet(skill).name),
                 GmSkGetDescription(skill));
        // The control must exist before it can be told which skill to show.
        FrameCreate(frame, 0, IMAGE, GmCtlSkImageProc);
        Send(IMAGE, SK_IMAGE_SET_SKILL, skill);
    }

    // Fills the three texts and prepares the chat line. With a description, m_seconds stays 0
    // until OnChildNotify reports the text. Without one, there is nothing to time, so m_seconds
    // becomes 6 right away and OnTurn can show the notice immediately.
    void SetTexts(Wording wording, const char16_t* name, const char16_t* description) {
        m_chatLine = TextEncodeIdArgs(wording.chatLine, {{TextEncoded1, name}});
        CtlTextMlSetText(Child(TITLE), TextEncodeId(wording.title));
        CtlTextMlSetText(Child(NAME), name);
        if (description && *description)
            CtlTextMlSetText(Child(DESCRIPTION), description);
        else
            m_seconds = MIN_SECONDS;
    }

    // The text is a column next to the image. The description is as wide as the wider one of the lines above it.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 imageGap = 8, titleGap = 2;
        placer.Place(Child(IMAGE), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                     {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, m_imageWidth, IMAGE_HEIGHT});
        placer.AddGap(MARGINS_LEFT, imageGap);
        // Measure the text separately. Its size is added to that of `placer` at the end.
        UiPlacer texts = placer;
        // The copy keeps the space that is left beside the image, but counts its size from zero,
        // so that it holds the size of the text column alone.
        texts.totalSize = {};
        const f32 titleWidth = texts.Place(Child(TITLE), UiPlacer::STACK).width;
        texts.AddGap(MARGINS_TOP, titleGap);
        const f32 nameWidth = texts.Place(Child(NAME), UiPlacer::STACK).width;
        texts.AddGap(MARGINS_TOP, FontHeight());
        // A title of 150 and a name of 240 give 240. With a name of 120, the minimum of 200
        // applies.
        const f32 descriptionWidth = std::max({titleWidth, nameWidth, MIN_TEXT_WIDTH});
        texts.Place(Child(DESCRIPTION), UiPlacer::STACK, {MARGINS_WIDTH_EXACT, descriptionWidth});
        // The column is beside the image, so the widths add up, but only the larger height counts:
        // 64 for the image and 90 for the texts give 90.
        placer.totalSize.width += texts.totalSize.width;
        placer.totalSize.height = std::max(placer.totalSize.height, texts.totalSize.height);
    }

    // CGmNotice::Show calls this once at most. A notice that is destroyed while it still waits
    // posts nothing.
    void OnShown() override { CommCliPostText(SYSTEM_CHANNEL, m_chatLine.c_str()); }

    // An encoded string, copied here because it is needed long after SetTexts has returned.
    std::u16string m_chatLine;
    // Pictures are square, 64 by 64, unless ShowUpgrade makes them narrower.
    f32 m_imageWidth = IMAGE_HEIGHT;
};

}  // namespace

intptr_t GmUnlockBlurbProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CUnlockBlurb>(msg, a, b);
}
