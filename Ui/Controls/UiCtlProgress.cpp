#include "Ui/Controls/UiCtlProgress.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Const/ConstColor.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiPalette.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

enum : u32 { LAYER_FILL = 4, LAYER_SECOND, LAYER_EDGE, LAYER_GLOW = 9 };
constexpr u32 NO_TEAM = 8;
// For layers that are tinted later, by setting the constant colour of their model
constexpr u32 TINTED_LAYER = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA;

// The image at the end of the fill. Its first and last columns are stretched to the ends of the bar.
struct FillImage {
    u32 file = 0;                                 // 0: none
    u32 team = NO_TEAM;
    f32 width = 16;
    // Column `tipStart` is at the left end of an empty bar, and column `tipEnd` at the right end of a full one.
    f32 tipStart = 0, tipEnd = 0;
    u32 textureFlags = UI_ART_TEXTURE;
    bool operator==(const FillImage&) const = default;
};

// An image around the bar, drawn as nine slices: its corners keep their size.
struct BoxImage {
    u32 file;
    u32 textureSize;                              // width and height
    FrameRect border;                             // how far it extends beyond the bar
};

// Returns a value that rises smoothly from 0 to 1 while the remaining time falls from `duration` to 0.
f32 Ease(f32 remaining, f32 duration) {
    const f32 t = std::clamp(1 - remaining / duration, 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}
u32 ToByte(f32 fraction) { return u32(std::lround(std::clamp(fraction, 0.0f, 1.0f) * 255)); }
f32 GetFraction(u32 value, u32 maximum) { return maximum ? std::min(f32(value) / f32(maximum), 1.0f) : 0; }

// Returns the bar's material in the colour of a team. It is created when it is first needed.
HGrMaterial GetTeamMaterial(u32 team) {
    static HandlePtr<HGrMaterial> materials[NO_TEAM];
    HandlePtr<HGrMaterial>& material = materials[team];
    if (!material) {
        constexpr u32 fixedDetail = 0x10, singleLevel = 0x20, dynamic = 0x40;
        const HandlePtr<HGrTexture> texture(
            GrTextureCreateFromFile(FileIdToName(UI_FILE_BAR_TEAM), fixedDetail | singleLevel | dynamic));
        // Team 0 has no tint, so its bar gets the same one as the last team.
        const ColorTransform tint = ConstColorGetTeamTint(team ? team : NO_TEAM - 1);
        GrTextureAdjust(texture.get(), tint.brightness, tint.contrast, tint.hue, tint.saturation, tint.lightness);
        material = GrPlainMaterial(texture.get(), UI_ART_BLEND, UI_ART_TEXTURE, GR_MATERIAL_FLAT);
    }
    return material.get();
}

// The base of the bars. When the fill's image changes, the previous one fades out on the layer above. Each bar handles
// CTL_PROGRESS_DRAW with a function that returns a value. Otherwise, CtlProgressProc would draw a plain bar, too.
class CBar : public CUiCtl {
public:
    static constexpr UiBase BASE = {CtlProgressProc};
    static constexpr auto Messages() { return UiMessages{On<&CBar::UpdateOpacity>(FRAME_MSG_ALPHA)}; }

    void OnCreate(FrameArg) override { FrameSetCustomAlpha(frame, true); }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, FrameGetFontHeight(frame) + 2};
    }
    // Doesn't use FRAME_MSG_TICK, because the base control registers and unregisters that.
    void OnFrameUpdate(const FramePreDrawMsg& draw) override {
        if (!Animate(draw.smoothed))
            FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
    }

protected:
    explicit CBar(f32 fadeSeconds) : m_fadeSeconds(fadeSeconds) {}
    ~CBar() = default;

    void StartAnimation() { FrameRegisterMessage(frame, FRAME_MSG_PRE_DRAW); }
    // Returns false when the animation has ended.
    virtual bool Animate(f32 seconds) {
        if (m_fadeRemaining <= 0)
            return false;
        m_fadeRemaining = std::max(m_fadeRemaining - seconds, 0.0f);
        if (m_fadeRemaining == 0)
            RebuildFill();
        UpdateAnimatedModels();
        return true;
    }

    void Rebuild(u32 layer) { FrameInvalidateLayers(frame, 1u << layer); }
    void RebuildFill() { FrameInvalidateLayers(frame, 1u << LAYER_FILL | 1u << LAYER_SECOND); }

    // Changes the image of the fill. If there was another one, it fades out.
    void SetFillImage(const FillImage& image, bool canFade) {
        if (image == m_fillImage)
            return;
        m_previousImage = m_fillImage;
        m_fillImage = image;
        const bool shouldFade = canFade && m_previousImage.file && m_fillImage.file;
        m_fadeRemaining = shouldFade ? m_fadeSeconds : 0;
        if (m_fadeRemaining > 0)
            StartAnimation();
        RebuildFill();
    }

    void DrawFill(const CtlProgressDraw& draw) {
        if (draw.layers & 1u << LAYER_FILL)
            AddFill(draw.rect, m_fillImage, GetFraction(draw.value, draw.maximum), LAYER_FILL);
    }
    void DrawPreviousFill(const CtlProgressDraw& draw) {
        m_fadingModels.clear();
        if (m_fadeRemaining > 0)
            AddFill(draw.rect, m_previousImage, GetFraction(draw.value, draw.maximum), LAYER_SECOND, &m_fadingModels);
    }
    // If `model` isn't null, it receives a handle, which the caller closes.
    void DrawBox(const FrameRect& bar, const BoxImage& image, u32 layer, u32 blend = UI_ART_BLEND,
                 HGrModel* model = nullptr) {
        const FrameRect& border = image.border;
        const FrameRect box = {bar.left - border.left, bar.bottom - border.bottom, bar.right + border.right,
                               bar.top + border.top};
        FrameAddNineSlice(frame, box, FileIdToName(image.file), {image.textureSize, image.textureSize}, blend,
                          TINTED_LAYER, layer, model);
    }
    // Returns the width of the caption, or 0 if it isn't drawn. Without `always`, it is only drawn if the bar is
    // horizontal and tall enough.
    f32 DrawCaption(const CtlProgressDraw& draw, u32 layer, bool always) {
        constexpr f32 minHeightInLines = 0.85f, unlimited = 5000;
        const FrameRect& bar = draw.rect;
        const bool fits = !draw.isUpright && bar.Height() >= minHeightInLines * FrameGetFontHeight(frame);
        if (!draw.caption || !(always || fits))
            return 0;
        // A caption that is always drawn may be wider than the bar.
        const f32 overhang = always ? unlimited : 0;
        FrameRect bounds = {};
        FrameTextOut out;
        out.bounds = &bounds;
        FrameTextParams text;
        text.text = draw.caption;
        text.rect = {bar.left - overhang, bar.bottom + 1, bar.right + overhang, bar.top - 1};
        text.flags = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE;
        text.effects = FONT_BOLD;
        text.color = UI_COLOR_TEXT;
        text.out = &out;
        FrameAddText(frame, text, layer);
        return bounds.Width();
    }

    // Draws the image at the end of the fill. Its first column is stretched to the left end of the bar, and its last
    // column to the right end. The parts of the image that are outside the bar are cut off.
    void AddFill(const FrameRect& bar, const FillImage& image, f32 fraction, u32 layer,
                 std::vector<HandlePtr<HGrModel>>* models = nullptr) {
        if (!image.file || bar.Width() <= 0 || bar.Height() <= 0)
            return;
        const f32 fillEnd = std::round(bar.left + fraction * (bar.Width() - (image.tipEnd - image.tipStart)));
        const f32 imageLeft = fillEnd - image.tipStart, imageRight = imageLeft + image.width;
        const auto addPart = [&](f32 left, f32 right, f32 column, f32 columnCount) {
            HGrModel model = nullptr;
            AddStrip({std::max(left, bar.left), bar.bottom, std::min(right, bar.right), bar.top}, image, column,
                     columnCount, layer, models ? &model : nullptr);
            if (model)
                models->emplace_back(model);
        };
        const f32 cutLeft = std::max(bar.left - imageLeft, 0.0f), cutRight = std::max(imageRight - bar.right, 0.0f);
        addPart(bar.left, imageLeft, 0, 1);
        addPart(imageLeft, imageRight, cutLeft, image.width - cutLeft - cutRight);
        addPart(imageRight, bar.right, image.width - 1, 1);
    }

    // Draws arrows next to the caption. If `arrows` is positive, they are on its right and point to the right.
    // Otherwise, they are on its left and point to the left.
    void DrawArrows(const FrameRect& bar, s32 arrows, f32 captionWidth, u32 layer) {
        constexpr ImgSize textureSize = {32, 16};
        constexpr FrameSize texels = {10, 16};    // of an arrow; the one to the left is the first in the texture
        const bool pointsLeft = arrows < 0;
        const s32 count = std::abs(arrows);
        const f32 height = FrameGetFontHeight(frame), width = height * texels.width / texels.height;
        const f32 bottom = (bar.bottom + bar.top - height) / 2;
        f32 left = GetFirstArrowLeft(bar, arrows, width, captionWidth);
        for (s32 i = 0; i < count; ++i) {
            const bool isInsideBar = left >= bar.left && left + width <= bar.right;
            if (!isInsideBar)
                break;
            FrameAddTextureQuad(frame, {left, bottom, left + width, bottom + height}, FileIdToName(UI_FILE_BAR_MARKS),
                                textureSize, {pointsLeft ? 0 : texels.width, 0}, texels, UI_ART_BLEND, UI_ART_TEXTURE,
                                layer);
            left += pointsLeft ? -width : width;
        }
    }
    // Returns the left edge of the arrow next to the caption. It is nearer to the middle if the other arrows wouldn't
    // fit into the bar. `width` is that of an arrow.
    static f32 GetFirstArrowLeft(const FrameRect& bar, s32 arrows, f32 width, f32 captionWidth) {
        const f32 middle = (bar.left + bar.right) / 2;
        const f32 captionSpace = captionWidth > 0 ? captionWidth + 2 * width : 3 * width;
        const f32 arrowsWidth = width * f32(std::abs(arrows) + 1);
        if (arrows < 0) {
            const f32 right = std::max(middle - captionSpace / 2, bar.left + arrowsWidth);
            return right - width;
        }
        return std::min(middle + captionSpace / 2, bar.right - arrowsWidth);
    }

    // Called after parts of the bar are drawn, and when the opacity of the frame or a window around it has changed.
    void UpdateOpacity() {
        m_alpha = FrameApplyAlpha(frame);
        UpdateAnimatedModels();
    }
    // Sets the opacity or colour of the models that are fading.
    virtual void UpdateAnimatedModels() {
        for (const HandlePtr<HGrModel>& model : m_fadingModels)
            GrModelSetAlpha(model.get(), ToByte((1 - Ease(m_fadeRemaining, m_fadeSeconds)) * m_alpha));
    }

    f32 m_alpha = 1;

private:
    void AddStrip(const FrameRect& rect, const FillImage& image, f32 column, f32 columnCount, u32 layer,
                  HGrModel* model) {
        constexpr f32 height = 16;
        if (rect.left >= rect.right)
            return;
        if (image.team == NO_TEAM)
            FrameAddTextureQuad(frame, rect, FileIdToName(image.file), {u32(image.width), u32(height)}, {column, 0},
                                {columnCount, height}, UI_ART_BLEND, image.textureFlags, layer, model);
        else
            FrameAddImageQuad(frame, rect, GetTeamMaterial(image.team), {(columnCount - 1) / image.width, 1},
                              {(column + 0.5f) / image.width, 0}, layer, model);
    }

    const f32 m_fadeSeconds;
    f32       m_fadeRemaining = 0;
    FillImage m_fillImage, m_previousImage;
    std::vector<HandlePtr<HGrModel>> m_fadingModels;
};

// The bar for health, energy, experience and ranks.
class CStyleBar : public CBar {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CStyleBar::Draw>(CTL_PROGRESS_DRAW), On<&CStyleBar::OnValuesChanged>(CTL_PROGRESS_CHANGED),
            On<&CStyleBar::SetHovered>(UI_BAR_SET_HOVERED), On<&CStyleBar::SetSelected>(UI_BAR_SET_SELECTED),
            On<&CStyleBar::SetSecondValue>(UI_BAR_SET_SECOND), On<&CStyleBar::SetArrows>(UI_BAR_SET_ARROWS),
            On<&CStyleBar::SetStyle>(UI_BAR_SET_STYLE), On<&CStyleBar::SetTeam>(UI_BAR_SET_TEAM), CBar::Messages(),
        };
    }

    CStyleBar() : CBar(0.2f) {}

    void OnCreate(FrameArg param) override {
        constexpr f32 faintAlpha = 60 / 255.0f;
        CBar::OnCreate(param);
        if (FrameTestStyle(frame, UI_BAR_FAINT))
            FrameSetAlpha(frame, faintAlpha);
    }
    void OnGetInsets(FrameRect& insets) override {
        if (!FrameTestStyle(frame, UI_BAR_OPEN))
            insets = {2, 2, 2, 2};
    }

    // Draws the parts of the bar whose layers are being built.
    intptr_t Draw(const CtlProgressDraw& draw) {
        const auto isBuilding = [&](u32 layer) { return draw.layers >> layer & 1; };
        DrawFill(draw);
        if (isBuilding(LAYER_SECOND)) {
            DrawPreviousFill(draw);
            DrawSecondValue(draw);
        }
        if (isBuilding(LAYER_EDGE))
            DrawBox(draw.rect, FrameTestStyle(frame, UI_BAR_OPEN) ? OPEN_EDGE : EDGE, LAYER_EDGE);
        if (isBuilding(LAYER_TEXT))
            DrawCaptionAndArrows(draw);
        if (isBuilding(LAYER_GLOW) && m_glowMask)
            DrawGlow(draw.rect);
        UpdateOpacity();
        return 0;
    }
    void OnValuesChanged(u32 changes) {
        if (changes & (CTL_PROGRESS_VALUE | CTL_PROGRESS_MAXIMUM))
            RebuildFill();
        if (changes & CTL_PROGRESS_CAPTION)
            Rebuild(LAYER_TEXT);
    }
    void SetHovered(bool isHovered) { SetGlow(GLOW_HOVERED, isHovered); }
    void SetSelected(bool isSelected) { SetGlow(GLOW_SELECTED, isSelected); }
    void SetSecondValue(u32 value) { SetField(m_secondValue, value, LAYER_SECOND); }
    void SetArrows(s32 arrows) { SetField(m_arrows, arrows, LAYER_TEXT); }
    void SetStyle(u32 style) {
        ASSERT(style <= UI_BAR_NO_STYLE);
        m_style = style;
        UpdateFillImage();
    }
    void SetTeam(u32 team) {
        ASSERT(team <= NO_TEAM);
        m_team = team;
        UpdateFillImage();
    }

private:
    static constexpr u32 LAYER_TEXT = 8;
    enum : u32 { GLOW_HOVERED = 1, GLOW_SELECTED = 2 };
    static constexpr BoxImage EDGE = {.file = UI_FILE_BAR_BORDER, .textureSize = 16, .border = {2, 2, 2, 2}};
    static constexpr BoxImage OPEN_EDGE = {.file = UI_FILE_BAR_BORDER_OPEN, .textureSize = 32, .border = {7, 2, 7, 2}};

    void DrawSecondValue(const CtlProgressDraw& draw) {
        constexpr FillImage image = {UI_FILE_BAR_SECOND};
        if (m_secondValue < draw.maximum)
            AddFill(draw.rect, image, GetFraction(m_secondValue, draw.maximum), LAYER_SECOND);
    }
    void DrawCaptionAndArrows(const CtlProgressDraw& draw) {
        const f32 captionWidth = DrawCaption(draw, LAYER_TEXT, FrameTestStyle(frame, UI_BAR_CAPTION_ALWAYS));
        m_maxCaptionWidth = std::max(m_maxCaptionWidth, captionWidth);
        DrawArrows(draw.rect, m_arrows, m_maxCaptionWidth, LAYER_TEXT);
    }
    void DrawGlow(const FrameRect& bar) {
        static constexpr u32 files[] = {0, UI_FILE_BAR_LIT_0, UI_FILE_BAR_LIT_1, UI_FILE_BAR_LIT_BOTH};
        DrawBox(bar, {.file = files[m_glowMask], .textureSize = 16, .border = EDGE.border}, LAYER_GLOW);
    }

    void SetGlow(u32 glow, bool isOn) {
        const u32 otherGlows = m_glowMask & ~glow;
        SetField(m_glowMask, isOn ? otherGlows | glow : otherGlows, LAYER_GLOW);
    }

    // Rebuilds the layer if the value is new.
    template <typename T>
    void SetField(T& field, T value, u32 layer) {
        if (std::exchange(field, value) != value)
            Rebuild(layer);
    }

    // Selects the fill image for the bar's team or style. A bar that belongs to a team only has an image if its style
    // is UI_BAR_TEAM.
    void UpdateFillImage() {
        // Image 7 of the series isn't in this list, because it is for the second value.
        static constexpr u32 styleImages[UI_BAR_NO_STYLE] = {
            UI_FILE_BAR,     UI_FILE_BAR + 1, UI_FILE_BAR + 2, UI_FILE_BAR + 3,  UI_FILE_BAR + 4,
            UI_FILE_BAR + 5, UI_FILE_BAR + 6, UI_FILE_BAR + 8, UI_FILE_BAR_LAST,
        };
        FillImage image;                              // none
        if (m_team != NO_TEAM) {
            if (m_style == UI_BAR_TEAM)
                image = {.file = UI_FILE_BAR_TEAM, .team = m_team};
        } else if (m_style != UI_BAR_NO_STYLE) {
            image.file = styleImages[m_style];
        }
        SetFillImage(image, !FrameTestStyle(frame, UI_BAR_FAINT));
    }

    u32 m_style = UI_BAR_NO_STYLE, m_team = NO_TEAM, m_secondValue = ~0u, m_glowMask = 0;
    s32 m_arrows = 0;
    f32 m_maxCaptionWidth = 0;                    // so far, so that the arrows don't move with each caption
};

// The bar for skills in use and for loading.
class CSpriteBar : public CBar {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSpriteBar::Draw>(CTL_PROGRESS_DRAW), On<&CSpriteBar::OnValuesChanged>(CTL_PROGRESS_CHANGED),
            On<&CSpriteBar::PulseFailure>(UI_WIDE_BAR_PULSE_FAILURE),
            On<&CSpriteBar::PulseSuccess>(UI_WIDE_BAR_PULSE_SUCCESS), On<&CSpriteBar::SetStyle>(UI_WIDE_BAR_SET_STYLE),
            CBar::Messages(),
        };
    }

    CSpriteBar() : CBar(0.3f) {}

    void OnGetInsets(FrameRect& insets) override { insets = {4, 2, 4, 2}; }
    // Draws the parts of the bar whose layers are being built.
    intptr_t Draw(const CtlProgressDraw& draw) {
        constexpr u32 edgeLayer = 8;
        const auto isBuilding = [&](u32 layer) { return draw.layers >> layer & 1; };
        DrawFill(draw);
        if (isBuilding(LAYER_SECOND))
            DrawPreviousFill(draw);
        if (isBuilding(LAYER_TEXT))
            DrawCaption(draw, LAYER_TEXT, false);
        if (isBuilding(edgeLayer))
            DrawBox(draw.rect, GetBoxImage(UI_FILE_WIDE_BAR_BORDER), edgeLayer);
        if (isBuilding(LAYER_GLOW))
            DrawPulse(draw.rect);
        UpdateOpacity();
        return 0;
    }
    void OnValuesChanged(u32 changes) {
        if (changes & (CTL_PROGRESS_VALUE | CTL_PROGRESS_MAXIMUM))
            RebuildFill();
        if (changes & CTL_PROGRESS_CAPTION)
            Rebuild(LAYER_TEXT);
    }
    void PulseFailure() { StartPulse(UI_FILE_WIDE_BAR_PULSE_0); }
    void PulseSuccess() { StartPulse(UI_FILE_WIDE_BAR_PULSE_1); }
    void SetStyle(u32 style) {
        constexpr u32 noStyle = 4;
        ASSERT(style <= noStyle);
        FillImage image;                              // none
        if (style != noStyle)
            image = {.file = UI_FILE_WIDE_BAR + style, .width = 256, .tipStart = 180, .tipEnd = 186};
        SetFillImage(image, true);
    }

private:
    static constexpr u32 LAYER_TEXT = 6;
    static constexpr f32 RISE_SECONDS = 0.2f, FALL_SECONDS = 1;

    static BoxImage GetBoxImage(u32 file) { return {.file = file, .textureSize = 32, .border = {3, 2, 4, 3}}; }

    void DrawPulse(const FrameRect& bar) {
        HGrModel model = nullptr;
        if (m_pulseFile)
            DrawBox(bar, GetBoxImage(m_pulseFile), LAYER_GLOW, GR_BLEND_ADD_BY_ALPHA, &model);
        m_pulseModel.reset(model);
    }

    bool Animate(f32 seconds) override {
        const bool isFading = CBar::Animate(seconds);
        if (!m_pulseFile)
            return isFading;
        m_pulseTime += seconds;
        if (m_pulseTime >= RISE_SECONDS + FALL_SECONDS) {
            m_pulseFile = 0;
            Rebuild(LAYER_GLOW);
        }
        UpdateAnimatedModels();
        return true;
    }

    void StartPulse(u32 file) {
        m_pulseFile = file;
        m_pulseTime = 0;
        StartAnimation();
        Rebuild(LAYER_GLOW);
    }
    void UpdateAnimatedModels() override {
        CBar::UpdateAnimatedModels();
        f32 strength = 0;
        if (m_pulseTime < RISE_SECONDS)
            strength = Ease(RISE_SECONDS - m_pulseTime, RISE_SECONDS);
        else
            strength = Ease(m_pulseTime - RISE_SECONDS, FALL_SECONDS);
        if (m_pulseModel)
            GrModelSetAlpha(m_pulseModel.get(), ToByte(strength * m_alpha));
    }

    u32 m_pulseFile = 0;                          // 0: doesn't pulse
    f32 m_pulseTime = 0;
    HandlePtr<HGrModel> m_pulseModel;
};

// The bar for the remaining time of an effect.
class CThinBar : public CUiCtl {
public:
    static constexpr UiBase BASE = {CtlProgressProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CThinBar::Draw>(CTL_PROGRESS_DRAW), On<&CThinBar::OnValuesChanged>(CTL_PROGRESS_CHANGED),
            On<&CThinBar::Flash>(UI_THIN_BAR_FLASH), On<&CThinBar::SetColor>(UI_THIN_BAR_SET_COLOR),
        };
    }

    void OnCreate(FrameArg) override { m_flash.smoothTime = 0.5f; }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, 3 * FrameGetPixelSize()};
    }
    void OnFrameUpdate(const FramePreDrawMsg& draw) override {
        constexpr f32 invisible = 0.002f;
        m_flash.Step(draw.smoothed);
        if (m_flash.current < invisible) {
            m_flash.Set(0);
            FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
        }
        FrameInvalidate(frame);
    }

    // Draws a black bar with a coloured line inside. After a flash, the line's colour returns from white.
    intptr_t Draw(const CtlProgressDraw& draw) {
        constexpr u32 backgroundLayer = 0, lineLayer = 1;
        if (draw.layers & 1u << backgroundLayer)
            CtlFillRect(frame, draw.rect, UI_BLACK, backgroundLayer);
        if (!(draw.layers & 1u << lineLayer))
            return 0;
        const f32 pixel = FrameGetPixelSize();
        FrameRect line = {draw.rect.left + pixel, draw.rect.bottom + pixel, draw.rect.right - pixel,
                          draw.rect.top - pixel};
        line.right = line.left + std::round(GetFraction(draw.value, draw.maximum) * line.Width() / pixel) * pixel;
        if (line.right > line.left)
            CtlFillRect(frame, line, MixWithWhite(m_color, m_flash.current), lineLayer);
        return 0;
    }
    void OnValuesChanged() { FrameInvalidate(frame); }
    void Flash() {
        m_flash.current = 1;
        m_flash.velocity = 0;
        FrameRegisterMessage(frame, FRAME_MSG_PRE_DRAW);
    }
    void SetColor(u32 color) {
        if (std::exchange(m_color, color) != color)
            FrameInvalidate(frame);
    }

private:
    // Returns an opaque colour. If `whiteFraction` is 0, it is `color`.
    static GrColor MixWithWhite(GrColor color, f32 whiteFraction) {
        GrColor mixed = UI_BLACK;
        for (u32 shift : {0, 8, 16}) {
            const f32 channel = f32(color >> shift & 0xFF);
            mixed |= u32(std::lround(std::lerp(channel, 255.0f, whiteFraction))) << shift;
        }
        return mixed;
    }
    SmoothedValue<f32> m_flash;
    GrColor m_color = UI_WHITE;
};

// The bar for counters of a mission, in any colour.
class CDualBar : public CBar {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDualBar::Draw>(CTL_PROGRESS_DRAW), On<&CDualBar::OnValuesChanged>(CTL_PROGRESS_CHANGED),
            On<&CDualBar::SetBorder>(UI_DUAL_BAR_SET_BORDER), On<&CDualBar::SetFill>(UI_DUAL_BAR_SET_FILL),
            On<&CDualBar::SetArrows>(UI_DUAL_BAR_SET_MARKS), CBar::Messages(),
        };
    }

    CDualBar() : CBar(0) {}

    void OnGetInsets(FrameRect& insets) override { insets = {2, 2, 2, 2}; }
    // Draws the parts of the bar. Their colours are set by UpdateAnimatedModels, because they can change smoothly.
    intptr_t Draw(const CtlProgressDraw& draw) {
        const auto isBuilding = [&](u32 layer) { return draw.layers >> layer & 1; };
        const f32 fraction = GetFraction(draw.value, draw.maximum);
        if (isBuilding(LAYER_FILL)) {
            m_fill.models.clear();
            AddFill(draw.rect, TINTED_IMAGE, fraction, LAYER_FILL, &m_fill.models);
        }
        if (isBuilding(LAYER_SECOND))
            AddFill(draw.rect, OVERLAY_IMAGE, fraction, LAYER_SECOND);
        if (isBuilding(LAYER_ARROWS))
            DrawArrows(draw.rect, m_arrows, 0, LAYER_ARROWS);
        if (isBuilding(LAYER_BORDER))
            DrawBorder(draw.rect);
        UpdateOpacity();
        return 0;
    }
    void OnValuesChanged() { RebuildFill(); }
    void SetBorder(const GrColor& color) { StartColorChange(m_border, color); }
    void SetFill(const GrColor& color) { StartColorChange(m_fill, color); }
    void SetArrows(s32 arrows) {
        if (std::exchange(m_arrows, arrows) != arrows)
            Rebuild(LAYER_ARROWS);
    }

private:
    enum : u32 { LAYER_ARROWS = 6, LAYER_BORDER = 8 };
    static constexpr FillImage TINTED_IMAGE = {
        .file = UI_FILE_DUAL_BAR_TINTED, .tipStart = 6, .tipEnd = 5, .textureFlags = TINTED_LAYER | GR_LAYER_CLAMPED};
    static constexpr FillImage OVERLAY_IMAGE = {.file = UI_FILE_DUAL_BAR_OVERLAY, .tipStart = 6, .tipEnd = 5};
    struct ColoredPart {
        static constexpr f32 SECONDS = 0.5f;
        GrColor previousColor = UI_WHITE, newColor = UI_WHITE;
        f32 remaining = 0;
        std::vector<HandlePtr<HGrModel>> models;

        GrColor GetCurrentColor() const {
            GrColor color = 0;
            const f32 progress = Ease(remaining, SECONDS);
            for (u32 shift : {0, 8, 16, 24}) {
                const f32 previous = f32(previousColor >> shift & 255), next = f32(newColor >> shift & 255);
                color |= u32(std::lerp(previous, next, progress)) << shift;
            }
            return color;
        }
        void UpdateModels(f32 alpha) const {
            const GrColor color = GetCurrentColor();
            for (const HandlePtr<HGrModel>& model : models)
                GrModelSetColor(model.get(), (color & 0xFFFFFF) | u32(std::lround(f32(color >> 24) * alpha)) << 24);
        }
    };

    void DrawBorder(const FrameRect& bar) {
        constexpr BoxImage image = {.file = UI_FILE_DUAL_BAR_BORDER, .textureSize = 16, .border = {3, 3, 3, 3}};
        HGrModel model = nullptr;
        DrawBox(bar, image, LAYER_BORDER, UI_ART_BLEND, &model);
        m_border.models.clear();
        if (model)
            m_border.models.emplace_back(model);
    }
    void StartColorChange(ColoredPart& part, GrColor color) {
        if (color == part.newColor)
            return;
        part.previousColor = part.GetCurrentColor();
        part.newColor = color;
        part.remaining = ColoredPart::SECONDS;
        StartAnimation();
    }
    bool Animate(f32 seconds) override {
        for (ColoredPart* part : {&m_fill, &m_border})
            part->remaining = std::max(part->remaining - seconds, 0.0f);
        UpdateAnimatedModels();
        return m_fill.remaining > 0 || m_border.remaining > 0;
    }

    void UpdateAnimatedModels() override {
        m_fill.UpdateModels(m_alpha);
        m_border.UpdateModels(m_alpha);
    }

    ColoredPart m_fill, m_border;
    s32         m_arrows = 0;
};

}  // namespace

intptr_t UiCtlProgressStyleProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CStyleBar>(msg, a, b);
}
intptr_t UiCtlProgressSpriteProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CSpriteBar>(msg, a, b);
}
intptr_t UiCtlProgressThinProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CThinBar>(msg, a, b);
}
intptr_t UiCtlProgressDualProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDualBar>(msg, a, b);
}
