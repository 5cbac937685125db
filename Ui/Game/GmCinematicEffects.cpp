/*
 * Runs the overlay shown during a cinematic: black bars, a coloured veil, captions, a title, the
 * vote count and the button for skipping. Messages drive the page; each handler creates, changes
 * or closes child frames, and a child's presence is the state that the other handlers test. Begin
 * adds the button, the hidden vote text and the bars, and End takes them away and fades the veil
 * out. Priorities set the stacking: the veil at -1, the bars at 1, and the texts and the button in
 * the bars at 2.
 */
#include "Ui/Game/GmCinematicEffects.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/CiCli.h"
#include "Game/Client/MsCli.h"
#include "Ui/Game/GmLabel.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

f32 GmCinematicBarHeight(FrameSize screen) {
    constexpr f32 filmAspect = 1.85f;
    // Both bars together take the height that a 1.85:1 picture leaves free, but at least an eighth
    // and at most half of the screen, and each bar gets half of that. At 1280 x 1024, the picture
    // needs about 692, so 332 is left and a bar is 166 high. At 1920 x 1080, only 42 would be
    // left, so the minimum of 135 applies and a bar is 67.5 high.
    return std::clamp(screen.height - screen.width / filmAspect, screen.height / 8, screen.height / 2) / 2;
}

namespace {

constexpr u32 KEY_BARS = 'B';                   // with Control and Shift, for developers

// Fills an image control with one colour. The texture and the material are local handles, so the
// message must be sent before they go out of scope.
void SetSolidColor(HFrame image, GrColor color, u32 blend = UI_BLEND_OVER) {
    const HandlePtr<HGrTexture> texture(GrTextureCreateSolidDefault(color));
    const UiMaterial material = UiMaterialFromTexture(texture.get(), UiBlend(blend));
    const CtlImage solidImage = {material.get(), {1, 1}, {}, 1, 1};
    FrameSendMessage(image, CTL_IMG_SET, &solidImage);
}

class CEffects : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CEffects::Begin>(UI_MSG_CINEMATIC_BEGAN), On<&CEffects::End>(UI_MSG_CINEMATIC_ENDED),
            On<&CEffects::ForbidSkip>(UI_MSG_CINEMATIC_NO_SKIP), On<&CEffects::ShowVotes>(UI_MSG_CINEMATIC_VOTES),
            On<&CEffects::ShowCaption>(UI_MSG_CINEMATIC_CAPTION), On<&CEffects::ShowTitle>(UI_MSG_CINEMATIC_TITLE),
            On<&CEffects::FadeIn>(UI_MSG_CINEMATIC_FADE_IN), On<&CEffects::FadeTo>(UI_MSG_CINEMATIC_FADE),
            On<&CEffects::RegisterKey>(UI_MSG_INSTANCE_FLAGS),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        RegisterKey();
        // With this style, the veil is there from the start and stays until FadeIn removes it.
        if (FrameTestStyle(frame, CINEMATIC_BEGINS_BLACK))
            FadeTo({.seconds = 0});             // to black
    }
    void OnKeyDown(const FrameKeyMsg& key) override {
        // SetBars creates and closes the bars as a pair, so looking for the lower one is enough to
        // toggle both. The flag is tested again here because it can change after the key was
        // registered.
        if (key.code == KEY_BARS && MsCliHasMapFlag4())
            SetBars(!Child(CHILD_LOWER_BAR));
    }
    // ShowCaption starts this timer, so the caption is what has expired.
    void OnTimer(const FrameTimerMsg&) override { Close(CHILD_CAPTION); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_SKIP, CTL_BTN_NOTIFY_CLICK))
            return;
        // Disabled before the request goes out, so that one click sends one request.
        FrameEnable(notify.frame, false);
        CiCliRequestSkip();
    }

    // The votes are in the upper bar. The caption and the button for skipping are in the lower one.
    void OnLayoutChildren(const FrameClientSizeMsg& screen) override {
        // The y axis starts at the bottom: the lower bar is at 0, and the upper one at the screen
        // height less its own.
        const f32 width = screen.width, barHeight = GmCinematicBarHeight(screen.Size());
        // Centres a child in the strip that begins at `bottom`, and does nothing if the child is
        // absent. In a strip 1000 wide and 60 high, a child of 200 x 20 is placed at x = 400 and
        // 20 above `bottom`.
        const auto placeInCentre = [&](u32 id, f32 maxWidth, f32 bottom) {
            if (const HFrame child = Child(id)) {
                const FrameSize size = FrameGetDesiredSize(child, {maxWidth, barHeight});
                FrameSetRect(child, {(width - size.width) / 2, bottom + (barHeight - size.height) / 2}, size);
            }
        };
        if (Child(CHILD_LOWER_BAR)) {
            FrameSetRect(Child(CHILD_LOWER_BAR), {}, {width, barHeight});
            FrameSetRect(Child(CHILD_UPPER_BAR), {0, screen.height - barHeight}, {width, barHeight});
        }
        if (const HFrame skip = Child(CHILD_SKIP)) {
            const FrameSize size = FrameGetDesiredSize(skip, {width, barHeight});
            FrameSetRect(skip, {width - size.width, 0}, size);
        }
        // The strips are computed even if there are no bars, so these texts keep their places when
        // the bars are switched off.
        placeInCentre(CHILD_VOTES, width, screen.height - barHeight);
        placeInCentre(CHILD_CAPTION, 0.8f * width, 0);
    }

    void Begin(bool hasScript) {
        constexpr u32 skipText = 755, waitTitleText = 47340, waitSubtitleText = 47341;
        constexpr f32 maxSeconds = 5000;            // End closes the label earlier
        FrameSetPriority(AddButton(CHILD_SKIP, skipText, CTL_BTN_CANCEL), 2);
        // Hidden until ShowVotes receives a count above zero.
        FrameSetPriority(AddText(CHILD_VOTES, nullptr, FRAME_STYLE_HIDDEN), 2);
        SetBars(true);
        if (!hasScript) {                       // the cinematic started before this player arrived
            // Without a script, a black veil hides the world behind the waiting text. With one,
            // the veil is left as it is.
            FadeTo({.seconds = 0});
            GmLabelShow(frame, CHILD_WAITING, {.title = TextEncodeId(waitTitleText),
                                               .subtitle = TextEncodeId(waitSubtitleText),
                                               .isSubtitleBig = false,
                                               .seconds = maxSeconds,
                                               .color = UI_WHITE});
        }
    }
    void End() {
        // The title isn't closed here. It ends after the duration that ShowTitle gave it.
        for (u32 child : {CHILD_SKIP, CHILD_VOTES, CHILD_CAPTION, CHILD_WAITING})
            Close(child);
        SetBars(false);
        FadeIn({.seconds = 0.5f});
    }
    void ForbidSkip() {
        // The button stays visible but can't be clicked. The message may also come when there is
        // no button.
        if (Child(CHILD_SKIP))
            Enable(CHILD_SKIP, false);
    }
    void ShowVotes(const CinematicVotesMsg& state) {
        constexpr u32 votesText = 756;
        const auto [votes, players] = state;
        if (const HFrame text = Child(CHILD_VOTES)) {
            CtlTextSetText(text, TextEncodeIdArgs(votesText, {{TextNum1, votes}, {TextNum2, players}}));
            // The count also serves as the visibility: with 0 votes the text is hidden, with 1 or
            // more it is shown.
            FrameShow(text, votes);
        }
    }
    void ShowCaption(const CinematicCaptionMsg& caption) {
        constexpr u32 font = 11, shadow = 16;
        // Captions share one child id, so the old one has to go before the new one is created.
        Close(CHILD_CAPTION);
        const HFrame text = FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_CAPTION, CtlTextMlProc, caption.text);
        FrameSetPriority(text, 2);
        FrameSetFont(text, font);
        FrameSendMessage(text, CTL_TEXT_ML_SET_EFFECTS, shadow);
        // Milliseconds become seconds: 2500 gives 2.5. OnTimer then closes the caption.
        FrameSetTimer(frame, 0, f32(caption.ms) / 1000);
    }
    void ShowTitle(const CinematicTitleMsg& title) {
        GmLabelShow(frame, CHILD_TITLE, {.title = title.title,
                                         .subtitle = title.subtitle,
                                         .isSubtitleBig = false,
                                         .seconds = f32(title.ms) / 1000,
                                         .color = UI_WHITE});
    }
    void FadeIn(const CinematicFadeMsg& fade) {
        // The veil is destroyed once it is transparent, so a later FadeTo creates a new one.
        // Without a veil, there is nothing to fade.
        if (Child(CHILD_VEIL))
            FrameAnimateAlpha(Child(CHILD_VEIL), FRAME_FADE_DESTROY, 1, 0, fade.seconds);
    }
    // Covers the world with a colour, immediately or gradually.
    void FadeTo(const CinematicFadeMsg& fade) {
        HFrame veil = Child(CHILD_VEIL);
        if (!veil) {
            veil = FrameCreate(frame, FRAME_STYLE_FILL, CHILD_VEIL, CtlImgProc);
            // A new veil starts transparent, so that a gradual fade begins with the world fully
            // visible.
            FrameSetAlpha(veil, 0);
            FrameSetPriority(veil, -1);
        }
        // An existing veil takes the new colour and blend mode at once. Only the opacity is
        // animated.
        SetSolidColor(veil, fade.color, fade.stageOperation);
        if (fade.seconds > 0)                   // continues from the current opacity
            FrameAnimateAlpha(veil, 0, 0, 1, fade.seconds);
        else                                    // also ends a fade that is still running
            FrameAnimateAlpha(veil, FRAME_FADE_FROM_START, 1, 1, 0);
    }
    void RegisterKey() {
        // Called on creation and again when the instance flags arrive. Removing the hotkey first
        // prevents a second registration, and drops the key if the flag is no longer set.
        FrameUnregisterHotkeys(frame);
        if (MsCliHasMapFlag4())
            FrameRegisterHotkey(frame, KEY_BARS, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_CONTROL | FRAME_HOTKEY_SHIFT);
    }

private:
    enum : u32 {
        CHILD_SKIP,
        CHILD_LOWER_BAR,
        CHILD_UPPER_BAR,
        CHILD_VEIL,
        CHILD_TITLE,
        CHILD_VOTES,
        CHILD_CAPTION,
        CHILD_WAITING,
    };

    // Closes the bars in both cases, so a repeated call with `on` replaces them instead of adding
    // a second pair.
    void SetBars(bool on) {
        for (u32 id : {CHILD_LOWER_BAR, CHILD_UPPER_BAR}) {
            Close(id);
            if (!on)
                continue;
            const HFrame bar = FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, id, CtlImgProc);
            FrameSetPriority(bar, 1);
            SetSolidColor(bar, UI_BLACK);
        }
    }
};

}  // namespace

intptr_t GmCinematicEffectsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CEffects>(msg, a, b);
}
