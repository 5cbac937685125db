#include "Ui/Controls/UiCtlProgress.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrPlain.h"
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

enum : u32 { LAYER_FILL = 4, LAYER_SECOND, LAYER_EDGE, LAYER_LIT = 9 };
constexpr u32 NO_TEAM = 8;

// A picture that stands at the end of the fill. Its first and last columns go on to the ends of the bar.
struct Sprite {
    u32 file = 0, team = NO_TEAM;                 // 0: none
    f32 width = 16, tipStart = 0, tipEnd = 0;     // columns; the fill ends at the first and is full at the second
    u32 stage = UI_ART_TEXTURE;
    bool operator==(const Sprite&) const = default;
};

// From 0 to 1, softly at both ends, while the time that is left falls from the duration to 0.
f32 Ease(f32 left, f32 duration) {
    const f32 t = std::clamp(1 - left / duration, 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}
u32 ToByte(f32 part) { return u32(std::lround(std::clamp(part, 0.0f, 1.0f) * 255)); }
f32 Part(u32 value, u32 maximum) { return maximum ? std::min(f32(value) / f32(maximum), 1.0f) : 0; }

HGrMaterial GetTeamMaterial(u32 team) {
    static HandlePtr<HGrMaterial> materials[NO_TEAM];
    HandlePtr<HGrMaterial>& material = materials[team];
    if (!material) {
        constexpr u32 op = UI_ART_BLEND, stage = UI_ART_TEXTURE, ownCopy = 0x70;
        const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(UI_FILE_BAR_TEAM), ownCopy));
        const ColorTransform tint = ConstColorGetTeamTint(team ? team : NO_TEAM - 1);
        GrTextureAdjust(texture.get(), tint.brightness, tint.contrast, tint.hue, tint.saturation, tint.lightness);
        material = GrPlainMaterial(texture.get(), op, stage, GR_MATERIAL_FLAT);
    }
    return material.get();
}

// A bar whose fill has a style: while it changes, the old one fades on the layer above.
class CBar : public CUiCtl {
public:
    void OnCreate(FrameArg) override { FrameSetCustomAlpha(frame, true); }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, FrameGetFontHeight(frame) + 2};
    }
    // Not by the tick, which the control below switches on and off.
    void OnFrameUpdate(const FramePreDrawMsg& draw) override {
        if (!Animate(draw.smoothed))
            FrameUnregisterMessage(frame, FRAME_MSG_PRE_DRAW);
    }

protected:
    explicit CBar(f32 fadeSeconds) : m_fadeSeconds(fadeSeconds) {}
    ~CBar() = default;

    void StartAnimation() { FrameRegisterMessage(frame, FRAME_MSG_PRE_DRAW); }
    // False when nothing moves any more.
    virtual bool Animate(f32 seconds) {
        if (m_fadeLeft <= 0)
            return false;
        m_fadeLeft = std::max(m_fadeLeft - seconds, 0.0f);
        if (m_fadeLeft == 0)
            RebuildFill();
        ShowMoving();
        return true;
    }

    void Rebuild(u32 layer) { FrameInvalidateLayers(frame, 1u << layer); }
    void RebuildFill() { FrameInvalidateLayers(frame, 1u << LAYER_FILL | 1u << LAYER_SECOND); }

    void SetSprite(const Sprite& sprite, bool fades) {
        if (sprite == m_sprite)
            return;
        m_before = std::exchange(m_sprite, sprite);
        m_fadeLeft = fades && m_before.file && m_sprite.file ? m_fadeSeconds : 0;
        if (m_fadeLeft > 0)
            StartAnimation();
        RebuildFill();
    }

    void DrawFill(const CtlProgressDraw& draw) {
        if (draw.layers & 1u << LAYER_FILL)
            AddFill(draw.rect, m_sprite, Part(draw.value, draw.maximum), LAYER_FILL);
    }
    void DrawFading(const CtlProgressDraw& draw) {
        m_fading.clear();
        if (m_fadeLeft > 0)
            AddFill(draw.rect, m_before, Part(draw.value, draw.maximum), LAYER_SECOND, &m_fading);
    }
    void DrawBox(const FrameRect& bar, const FrameRect& around, u32 file, u32 size, u32 layer, u32 op = UI_ART_BLEND,
                 HGrModel* model = nullptr) {
        constexpr u32 textureFlags = 26;
        FrameAddNineSlice(frame,
                          {bar.left - around.left, bar.bottom - around.bottom, bar.right + around.right,
                           bar.top + around.top},
                          FileIdToName(file), {size, size}, op, textureFlags, layer, model);
    }
    // Answers how wide it is; 0: there is no room for it.
    f32 DrawCaption(const CtlProgressDraw& draw, u32 layer, bool always) {
        constexpr f32 leastHeight = 0.85f, beyond = 5000;
        const FrameRect& bar = draw.rect;
        const bool hasRoom = !draw.isUpright && bar.Height() >= leastHeight * FrameGetFontHeight(frame);
        if (!draw.caption || !(always || hasRoom))
            return 0;
        const f32 aside = always ? beyond : 0;
        FrameRect bounds = {};
        FrameTextOut out;
        out.bounds = &bounds;
        FrameTextParams text;
        text.text = draw.caption;
        text.rect = {bar.left - aside, bar.bottom + 1, bar.right + aside, bar.top - 1};
        text.flags = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE;
        text.effects = 1;
        text.color = UI_COLOR_TEXT;
        text.out = &out;
        FrameAddText(frame, text, layer);
        return bounds.Width();
    }

    void AddFill(const FrameRect& bar, const Sprite& sprite, f32 part, u32 layer,
                 std::vector<HandlePtr<HGrModel>>* models = nullptr) {
        if (!sprite.file || bar.Width() <= 0 || bar.Height() <= 0)
            return;
        const f32 edge = std::round(bar.left + part * (bar.Width() - (sprite.tipEnd - sprite.tipStart)));
        const f32 start = edge - sprite.tipStart, end = start + sprite.width;
        const auto Add = [&](f32 left, f32 right, f32 column, f32 columns) {
            HGrModel model = nullptr;
            AddStrip({std::max(left, bar.left), bar.bottom, std::min(right, bar.right), bar.top}, sprite, column,
                     columns, layer, models ? &model : nullptr);
            if (model)
                models->emplace_back(model);
        };
        Add(bar.left, start, 0, 1);
        const f32 cutLeft = std::max(bar.left - start, 0.0f), cutRight = std::max(end - bar.right, 0.0f);
        Add(start, end, cutLeft, sprite.width - cutLeft - cutRight);
        Add(end, bar.right, sprite.width - 1, 1);
    }

    // Arrows from beside the caption outward.
    void DrawMarks(const FrameRect& bar, s32 marks, f32 captionWidth, u32 layer) {
        const f32 height = FrameGetFontHeight(frame), width = height * 10 / 16,
                  bottom = (bar.bottom + bar.top - height) / 2;
        const f32 gap = captionWidth > 0 ? captionWidth + 2 * width : 3 * width;
        const s32 count = std::abs(marks), way = marks < 0 ? -1 : 1;
        const f32 middle = (bar.left + bar.right) / 2, room = width * f32(count + 1);
        f32 left = way < 0 ? std::max(middle - gap / 2, bar.left + room) - width
                           : std::min(middle + gap / 2, bar.right - room);
        for (s32 i = 0; i < count && left >= bar.left && left + width <= bar.right; ++i, left += f32(way) * width)
            FrameAddTextureQuad(frame, {left, bottom, left + width, bottom + height}, FileIdToName(UI_FILE_BAR_MARKS),
                                {32, 16}, {way < 0 ? 0.0f : 10.0f, 0}, {10, 16}, UI_ART_BLEND, UI_ART_TEXTURE, layer);
    }

    // After a build and whenever the opacity has changed, that of the windows around too.
    intptr_t ShowModels(FrameArg = {}, FrameArg = {}) {
        m_alpha = FrameApplyAlpha(frame);
        ShowMoving();
        return 0;
    }
    // The models that have a share of it, or a colour of their own.
    virtual void ShowMoving() {
        for (const HandlePtr<HGrModel>& model : m_fading)
            GrModelSetAlpha(model.get(), ToByte((1 - Ease(m_fadeLeft, m_fadeSeconds)) * m_alpha));
    }

    f32 m_alpha = 1;

private:
    void AddStrip(const FrameRect& rect, const Sprite& sprite, f32 column, f32 columns, u32 layer, HGrModel* model) {
        constexpr f32 height = 16;
        if (rect.left >= rect.right)
            return;
        if (sprite.team == NO_TEAM)
            FrameAddTextureQuad(frame, rect, FileIdToName(sprite.file), {u32(sprite.width), u32(height)}, {column, 0},
                                {columns, height}, UI_ART_BLEND, sprite.stage, layer, model);
        else
            FrameAddImageQuad(frame, rect, GetTeamMaterial(sprite.team), {(columns - 1) / sprite.width, 1},
                              {(column + 0.5f) / sprite.width, 0}, layer, model);
    }

    const f32 m_fadeSeconds;
    f32       m_fadeLeft = 0;
    Sprite    m_sprite, m_before;
    std::vector<HandlePtr<HGrModel>> m_fading;
};

class CStyleBar : public CBar {
public:
    CStyleBar() : CBar(0.2f) {}

    void OnCreate(FrameArg param) override {
        constexpr f32 faint = 60 / 255.0f;
        CBar::OnCreate(param);
        if (FrameTestStyle(frame, UI_BAR_FAINT))
            FrameSetAlpha(frame, faint);
    }
    void OnGetInsets(FrameRect& insets) override {
        if (!FrameTestStyle(frame, UI_BAR_OPEN))
            insets = {2, 2, 2, 2};
    }

    intptr_t Draw(FrameArg a, FrameArg) {
        const auto& draw = a.Ref<const CtlProgressDraw>();
        const auto Wants = [&](u32 layer) { return draw.layers >> layer & 1; };
        const bool isOpen = FrameTestStyle(frame, UI_BAR_OPEN);
        DrawFill(draw);
        if (Wants(LAYER_SECOND)) {
            constexpr Sprite second = {UI_FILE_BAR + 7};
            DrawFading(draw);
            if (m_second < draw.maximum)
                AddFill(draw.rect, second, Part(m_second, draw.maximum), LAYER_SECOND);
        }
        if (Wants(LAYER_EDGE) && isOpen)
            DrawBox(draw.rect, {7, 2, 7, 2}, UI_FILE_BAR_BORDER_OPEN, 32, LAYER_EDGE);
        else if (Wants(LAYER_EDGE))
            DrawBox(draw.rect, AROUND, UI_FILE_BAR_BORDER, 16, LAYER_EDGE);
        if (Wants(LAYER_TEXT)) {
            m_captionWidth =
                std::max(m_captionWidth, DrawCaption(draw, LAYER_TEXT, FrameTestStyle(frame, UI_BAR_CAPTION_ALWAYS)));
            DrawMarks(draw.rect, m_marks, m_captionWidth, LAYER_TEXT);
        }
        if (Wants(LAYER_LIT) && m_lit)
            DrawBox(draw.rect, AROUND, UI_FILE_BAR_LIT_0 + m_lit - 1, 16, LAYER_LIT);
        return ShowModels();
    }
    intptr_t Changed(FrameArg a, FrameArg) {
        if (a.U32() & (CTL_PROGRESS_VALUE | CTL_PROGRESS_MAXIMUM))
            RebuildFill();
        if (a.U32() & CTL_PROGRESS_CAPTION)
            Rebuild(LAYER_TEXT);
        return 0;
    }
    intptr_t SetLit0(FrameArg a, FrameArg) { return Set(m_lit, bool(a) ? m_lit | 1 : m_lit & ~1u, LAYER_LIT); }
    intptr_t SetLit1(FrameArg a, FrameArg) { return Set(m_lit, bool(a) ? m_lit | 2 : m_lit & ~2u, LAYER_LIT); }
    intptr_t SetSecond(FrameArg a, FrameArg) { return Set(m_second, a.U32(), LAYER_SECOND); }
    intptr_t SetMarks(FrameArg a, FrameArg) { return Set(m_marks, a.S32(), LAYER_TEXT); }
    intptr_t SetStyle(FrameArg a, FrameArg) {
        ASSERT(a.U32() <= UI_BAR_NO_STYLE);
        m_style = a.U32();
        return ShowStyle();
    }
    intptr_t SetTeam(FrameArg a, FrameArg) {
        ASSERT(a.U32() <= NO_TEAM);
        m_team = a.U32();
        return ShowStyle();
    }

    static constexpr UiMessage<CStyleBar> MESSAGES[] = {
        {CTL_PROGRESS_DRAW, &CStyleBar::Draw},        {CTL_PROGRESS_CHANGED, &CStyleBar::Changed},
        {UI_BAR_SET_LIT_0, &CStyleBar::SetLit0},      {UI_BAR_SET_LIT_1, &CStyleBar::SetLit1},
        {UI_BAR_SET_SECOND, &CStyleBar::SetSecond},   {UI_BAR_SET_MARKS, &CStyleBar::SetMarks},
        {UI_BAR_SET_STYLE, &CStyleBar::SetStyle},     {UI_BAR_SET_TEAM, &CStyleBar::SetTeam},
        {FRAME_MSG_ALPHA, &CStyleBar::ShowModels},
    };

private:
    static constexpr u32 LAYER_TEXT = 8;
    static constexpr FrameRect AROUND = {2, 2, 2, 2};

    template <typename T>
    intptr_t Set(T& field, T value, u32 layer) {
        if (std::exchange(field, value) != value)
            Rebuild(layer);
        return 0;
    }

    intptr_t ShowStyle() {
        Sprite sprite;
        if (m_team != NO_TEAM)
            sprite = m_style == UI_BAR_TEAM ? Sprite{UI_FILE_BAR_TEAM, m_team} : Sprite{};
        else if (m_style < 7)                     // the one behind them is the second value's
            sprite.file = UI_FILE_BAR + m_style;
        else if (m_style < UI_BAR_NO_STYLE)
            sprite.file = m_style == 7 ? UI_FILE_BAR + 8 : u32(UI_FILE_BAR_LAST);
        SetSprite(sprite, !FrameTestStyle(frame, UI_BAR_FAINT));
        return 0;
    }

    u32 m_style = UI_BAR_NO_STYLE, m_team = NO_TEAM, m_second = ~0u, m_lit = 0;
    s32 m_marks = 0;
    f32 m_captionWidth = 0;                       // the widest so far, so that the arrows stay where they are
};

class CSpriteBar : public CBar {
public:
    CSpriteBar() : CBar(0.3f) {}

    void OnGetInsets(FrameRect& insets) override { insets = {4, 2, 4, 2}; }
    intptr_t Draw(FrameArg a, FrameArg) {
        constexpr u32 edgeLayer = 8, add = 4;
        constexpr FrameRect around = {3, 2, 4, 3};
        const auto& draw = a.Ref<const CtlProgressDraw>();
        const auto Wants = [&](u32 layer) { return draw.layers >> layer & 1; };
        DrawFill(draw);
        if (Wants(LAYER_SECOND))
            DrawFading(draw);
        if (Wants(LAYER_TEXT))
            DrawCaption(draw, LAYER_TEXT, false);
        if (Wants(edgeLayer))
            DrawBox(draw.rect, around, UI_FILE_WIDE_BAR_BORDER, 32, edgeLayer);
        if (Wants(LAYER_LIT)) {
            HGrModel model = nullptr;
            if (m_pulse != NO_PULSE)
                DrawBox(draw.rect, around, m_pulse ? UI_FILE_WIDE_BAR_PULSE_1 : UI_FILE_WIDE_BAR_PULSE_0, 32, LAYER_LIT,
                        add, &model);
            m_pulseModel.reset(model);
        }
        return ShowModels();
    }
    intptr_t Changed(FrameArg a, FrameArg) {
        if (a.U32() & (CTL_PROGRESS_VALUE | CTL_PROGRESS_MAXIMUM))
            RebuildFill();
        if (a.U32() & CTL_PROGRESS_CAPTION)
            Rebuild(LAYER_TEXT);
        return 0;
    }
    intptr_t Pulse0(FrameArg, FrameArg) { return StartPulse(0); }
    intptr_t Pulse1(FrameArg, FrameArg) { return StartPulse(1); }
    intptr_t SetStyle(FrameArg a, FrameArg) {
        constexpr u32 none = 4;
        ASSERT(a.U32() <= none);
        SetSprite(a.U32() == none ? Sprite{} : Sprite{UI_FILE_WIDE_BAR + a.U32(), NO_TEAM, 256, 180, 186}, true);
        return 0;
    }

    static constexpr UiMessage<CSpriteBar> MESSAGES[] = {
        {CTL_PROGRESS_DRAW, &CSpriteBar::Draw},       {CTL_PROGRESS_CHANGED, &CSpriteBar::Changed},
        {UI_WIDE_BAR_PULSE_0, &CSpriteBar::Pulse0},   {UI_WIDE_BAR_PULSE_1, &CSpriteBar::Pulse1},
        {UI_WIDE_BAR_SET_STYLE, &CSpriteBar::SetStyle}, {FRAME_MSG_ALPHA, &CSpriteBar::ShowModels},
    };

private:
    static constexpr u32 LAYER_TEXT = 6, NO_PULSE = 2;
    static constexpr f32 RISE = 0.2f, FALL = 1;

    bool Animate(f32 seconds) override {
        const bool fades = CBar::Animate(seconds);
        if (m_pulse == NO_PULSE)
            return fades;
        m_pulseTime += seconds;
        if (m_pulseTime >= RISE + FALL) {
            m_pulse = NO_PULSE;
            Rebuild(LAYER_LIT);
        }
        ShowMoving();
        return true;
    }

    intptr_t StartPulse(u32 kind) {
        m_pulse = kind;
        m_pulseTime = 0;
        StartAnimation();
        Rebuild(LAYER_LIT);
        return 0;
    }
    void ShowMoving() override {
        CBar::ShowMoving();
        const f32 level = m_pulseTime < RISE ? Ease(RISE - m_pulseTime, RISE) : Ease(m_pulseTime - RISE, FALL);
        if (m_pulseModel)
            GrModelSetAlpha(m_pulseModel.get(), ToByte(level * m_alpha));
    }

    u32 m_pulse = NO_PULSE;
    f32 m_pulseTime = 0;
    HandlePtr<HGrModel> m_pulseModel;
};

class CThinBar : public CUiCtl {
public:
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

    intptr_t Draw(FrameArg a, FrameArg) {
        const auto& draw = a.Ref<const CtlProgressDraw>();
        const f32 pixel = FrameGetPixelSize();
        FrameRect inner = {draw.rect.left + pixel, draw.rect.bottom + pixel, draw.rect.right - pixel,
                           draw.rect.top - pixel};
        if (draw.layers & 1)
            CtlFillRect(frame, draw.rect, UI_BLACK, 0);
        inner.right = inner.left + std::round(Part(draw.value, draw.maximum) * inner.Width() / pixel) * pixel;
        GrColor color = UI_BLACK;
        for (u32 shift : {0, 8, 16}) {
            const f32 channel = f32(m_color >> shift & 0xFF);
            color |= u32(std::lround(std::lerp(channel, 255.0f, m_flash.current))) << shift;
        }
        if (draw.layers & 2 && inner.right > inner.left)
            CtlFillRect(frame, inner, color, 1);
        return 0;
    }
    intptr_t Changed(FrameArg, FrameArg) {
        FrameInvalidate(frame);
        return 0;
    }
    intptr_t Flash(FrameArg, FrameArg) {
        m_flash.current = 1;
        m_flash.velocity = 0;
        FrameRegisterMessage(frame, FRAME_MSG_PRE_DRAW);
        return 0;
    }
    intptr_t SetColor(FrameArg a, FrameArg) {
        if (std::exchange(m_color, a.U32()) != a.U32())
            FrameInvalidate(frame);
        return 0;
    }

    static constexpr UiMessage<CThinBar> MESSAGES[] = {
        {CTL_PROGRESS_DRAW, &CThinBar::Draw},
        {CTL_PROGRESS_CHANGED, &CThinBar::Changed},
        {UI_THIN_BAR_FLASH, &CThinBar::Flash},
        {UI_THIN_BAR_SET_COLOR, &CThinBar::SetColor},
    };

private:
    SmoothedValue<f32> m_flash;
    GrColor m_color = UI_WHITE;
};

class CDualBar : public CBar {
public:
    CDualBar() : CBar(0) {}

    void OnGetInsets(FrameRect& insets) override { insets = {2, 2, 2, 2}; }
    intptr_t Draw(FrameArg a, FrameArg) {
        const auto& draw = a.Ref<const CtlProgressDraw>();
        const f32 part = Part(draw.value, draw.maximum);
        if (draw.layers & 1u << LAYER_FILL) {
            m_fill.models.clear();
            constexpr u32 takesColor = 410;
            AddFill(draw.rect, {UI_FILE_DUAL_BAR_TINTED, NO_TEAM, 16, 6, 5, takesColor}, part, LAYER_FILL,
                    &m_fill.models);
        }
        if (draw.layers & 1u << LAYER_SECOND)
            AddFill(draw.rect, {UI_FILE_DUAL_BAR_OVERLAY, NO_TEAM, 16, 6, 5}, part, LAYER_SECOND);
        if (draw.layers & 1u << LAYER_MARKS)
            DrawMarks(draw.rect, m_marks, 0, LAYER_MARKS);
        if (draw.layers & 1u << LAYER_BORDER) {
            HGrModel model = nullptr;
            DrawBox(draw.rect, {3, 3, 3, 3}, UI_FILE_DUAL_BAR_BORDER, 16, LAYER_BORDER, UI_ART_BLEND, &model);
            m_border.models.clear();
            if (model)
                m_border.models.emplace_back(model);
        }
        return ShowModels();
    }
    intptr_t Changed(FrameArg, FrameArg) { return RebuildFill(), 0; }
    intptr_t SetBorder(FrameArg a, FrameArg) { return Start(m_border, a.Ref<const GrColor>()); }
    intptr_t SetFill(FrameArg a, FrameArg) { return Start(m_fill, a.Ref<const GrColor>()); }
    intptr_t SetMarks(FrameArg a, FrameArg) {
        if (std::exchange(m_marks, a.S32()) != a.S32())
            Rebuild(LAYER_MARKS);
        return 0;
    }
    static constexpr UiMessage<CDualBar> MESSAGES[] = {
        {CTL_PROGRESS_DRAW, &CDualBar::Draw},           {CTL_PROGRESS_CHANGED, &CDualBar::Changed},
        {UI_DUAL_BAR_SET_BORDER, &CDualBar::SetBorder}, {UI_DUAL_BAR_SET_FILL, &CDualBar::SetFill},
        {UI_DUAL_BAR_SET_MARKS, &CDualBar::SetMarks},
        {FRAME_MSG_ALPHA, &CDualBar::ShowModels},
    };

private:
    enum : u32 { LAYER_MARKS = 6, LAYER_BORDER = 8 };
    struct Tinted {
        static constexpr f32 SECONDS = 0.5f;
        GrColor from = UI_WHITE, to = UI_WHITE;
        f32 left = 0;
        std::vector<HandlePtr<HGrModel>> models;

        GrColor Color() const {
            GrColor color = 0;
            for (u32 shift : {0, 8, 16, 24})
                color |= u32(std::lerp(f32(from >> shift & 255), f32(to >> shift & 255), Ease(left, SECONDS))) << shift;
            return color;
        }
        void Show(f32 alpha) const {
            const GrColor color = Color();
            for (const HandlePtr<HGrModel>& model : models)
                GrModelSetColor(model.get(), (color & 0xFFFFFF) | u32(std::lround(f32(color >> 24) * alpha)) << 24);
        }
    };

    intptr_t Start(Tinted& part, GrColor color) {
        if (color == part.to)
            return 0;
        part.from = part.Color();
        part.to = color;
        part.left = Tinted::SECONDS;
        StartAnimation();
        return 0;
    }
    bool Animate(f32 seconds) override {
        for (Tinted* part : {&m_fill, &m_border})
            part->left = std::max(part->left - seconds, 0.0f);
        ShowMoving();
        return m_fill.left > 0 || m_border.left > 0;
    }

    void ShowMoving() override {
        m_fill.Show(m_alpha);
        m_border.Show(m_alpha);
    }

    Tinted m_fill, m_border;
    s32    m_marks = 0;
};

template <typename Bar>
intptr_t Instance(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<Bar>(CtlProgressProc, msg, a, b);
}

}  // namespace

intptr_t UiCtlProgressStyleProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return Instance<CStyleBar>(msg, a, b); }
intptr_t UiCtlProgressSpriteProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return Instance<CSpriteBar>(msg, a, b);
}
intptr_t UiCtlProgressThinProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return Instance<CThinBar>(msg, a, b); }
intptr_t UiCtlProgressDualProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return Instance<CDualBar>(msg, a, b); }
