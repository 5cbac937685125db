#include "Base/Platform/Pr.h"
#include "Engine/AgentView/AtBase.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvDraw.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrTrans.h"
#include "Game/Client/ChCliPlayer.h"

#include <algorithm>
#include <map>

using namespace IAgentView;

namespace {

constexpr u32 OUTLINED = 0x10;                          // a font effect
constexpr FrameSize ANY_SIZE = {1e6f, 1e6f};

// ---- Rising text ----

// Text that rises and then destroys itself. If it would overlap others, it is moved aside, alternately to the left and
// to the right.
class AtRising : public AtBase {
public:
    AtRising(HFrame frame, u32 agent) : AtBase(frame, agent) {
        FrameShow(frame, false);
        FrameEnable(frame, false);
    }
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

    TLink link;

protected:
    void Start(f32 margin);                             // `margin` is added if it has to be moved aside
    virtual bool Tick(f32 seconds) = 0;                 // false when it is over

private:
    f32 AvoidOthers();
};

TList<AtRising, &AtRising::link> s_rising;
bool s_movesLeft;
std::map<u32, HandlePtr<HGrMaterial>> s_digits;         // by file
HandlePtr<HFrameImageList> s_skillIcons;

// Moves the box sideways until it overlaps no other text. Returns the distance, which is negative if it moved left.
f32 AtRising::AvoidOthers() {
    constexpr f32 tolerance = 0.01f;                    // a moved box touches the other one, apart from rounding errors
    f32 totalShift = 0;
    bool hasMoved;
    do {
        hasMoved = false;
        for (const AtRising& other : s_rising) {
            const f32 commonWidth = std::min(box.right, other.box.right) - std::max(box.left, other.box.left);
            const f32 commonHeight = std::min(box.top, other.box.top) - std::max(box.bottom, other.box.bottom);
            const bool overlaps = commonWidth > tolerance && commonHeight > 0;
            if (!overlaps)
                continue;
            const f32 shift = s_movesLeft ? other.box.left - box.right : other.box.right - box.left;
            box.left += shift;
            box.right += shift;
            totalShift += shift;
            hasMoved = true;
        }
    } while (hasMoved);
    return totalShift;
}

// If the text overlaps others, moves it aside and leaves a gap of `margin`. The text appears with the next frame.
void AtRising::Start(f32 margin) {
    for (AtRising& other : s_rising)
        other.Update();                                 // its agent and the camera may have moved
    s_movesLeft = !s_movesLeft;                         // alternate the side to which overlapping text is moved
    const bool isOnScreen = Update();
    const f32 shift = isOnScreen ? AvoidOthers() : 0;
    if (shift != 0)
        m_offset.x += shift + (s_movesLeft ? -margin : margin);
    FrameShow(m_frame, false);
    FrameRegisterMessage(m_frame, FRAME_MSG_PRE_DRAW);
    s_rising.AddTail(this);
}

intptr_t AtRising::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg) {
    if (msg.message == FRAME_MSG_HIT_CLIENT) {
        *a.Ref<FrameHitTestMsg>().result = FRAME_HIT_NOTHING;
    } else if (msg.message == FRAME_MSG_MEASURE) {
        *a.Ref<FrameMeasureMsg>().size = Measure();
    } else if (msg.message == FRAME_MSG_PRE_DRAW) {
        if (!Tick(a.Ref<FramePreDrawMsg>().smoothed))
            FrameDestroy(m_frame);
        else if (Update())
            Place();
    }
    return 0;
}

HFrame CreateLine(HFrame parent, u32 style, const char16_t* text, GrColor color, u32 font) {
    const HFrame line = FrameCreate(parent, style | CTL_TEXT_SINGLE_LINE | CTL_TEXT_CENTRE, 2, CtlTextProc);
    FrameSetFont(line, font);
    CtlTextSetColor(line, color);
    FrameSendMessage(line, CTL_TEXT_SET_EFFECTS, OUTLINED);
    CtlTextSetText(line, text);
    return line;
}

class AtFloat final : public AtRising {
public:
    AtFloat(const FrameMsg& msg, const AtFloatRecord& record)
        : AtRising(msg.frame, record.agent), m_style(record.isFast ? FAST : SLOW),
          m_text(CreateLine(m_frame, FRAME_STYLE_FILL, record.text, record.color, record.font)) {
        m_offset.y = START_HEIGHT;
        Start(4);
    }

private:
    struct Style { f32 speed, fadeInEnd, fadeOutStart; };   // the last two are fractions of the way up
    static constexpr Style FAST = {40, 0.05f, 0.5f}, SLOW = {25, 0.25f, 0.75f};
    static constexpr f32 START_HEIGHT = -15, RISE_HEIGHT = 50;

    FrameSize Measure() override {
        const FrameSize text = FrameGetDesiredSize(m_text, ANY_SIZE);
        return {text.width + 3, text.height + 3};
    }
    bool Tick(f32 seconds) override {
        m_offset.y += m_style.speed * seconds;
        const f32 progress = (m_offset.y - START_HEIGHT) / RISE_HEIGHT;
        const f32 fadeIn = progress / m_style.fadeInEnd, fadeOut = (1 - progress) / (1 - m_style.fadeOutStart);
        FrameSetAlpha(m_frame, std::clamp(std::min(fadeIn, fadeOut), 0.0f, 1.0f));
        return progress <= 1;
    }

    const Style m_style;
    const HFrame m_text;
};

// ---- Rising models, which also change their size ----

// Interpolates from p1 to p2 with a Catmull-Rom spline. p0 and p3 are the points before and after them.
f32 CatmullRom(f32 p0, f32 p1, f32 p2, f32 p3, f32 fraction) {
    const f32 slope = (p2 - p0) / 2;
    const f32 cubic = (p3 + 3 * p1 - p0 - 3 * p2) / 2;
    return p1 + fraction * (slope + fraction * (p0 + 2 * p2 - (p3 + 5 * p1) / 2 + fraction * cubic));
}

// A value that changes over time.
struct Curve {
    std::vector<Vec2> keys;                             // seconds and value
    bool isSmooth;

    // Interpolates between the keys, linearly or with a spline. Before and after them, the value doesn't change.
    f32 At(f32 time) const {
        const size_t next = size_t(std::ranges::lower_bound(keys, time, {}, &Vec2::x) - keys.begin());
        if (next == 0)
            return keys.front().y;
        if (next == keys.size())
            return keys.back().y;
        const Vec2 &from = keys[next - 1], &to = keys[next];
        const f32 fraction = (time - from.x) / (to.x - from.x);
        if (!isSmooth)
            return std::lerp(from.y, to.y, fraction);
        const Vec2& before = keys[next > 1 ? next - 2 : 0];
        const Vec2& after = keys[std::min(next + 1, keys.size() - 1)];
        return CatmullRom(before.y, from.y, to.y, after.y, fraction);
    }
};
struct Motion { Curve scale, alpha, rise; };
constexpr f32 MOTION_SECONDS = 1.25f;
const Motion GAIN = {
    {{{0, 0.757401f}}, true},
    {{{0, 0.001f}, {0.200865f, 0.37137f}, {0.424039f, 1}, {0.837391f, 1}, {1.080876f, 0.37137f}, {1.25f, 0}}, true},
    {{{0, 42.102146f}, {1.25f, 150}}, false},
};
const Motion LOSS = {
    {{{0, 0.757401f}, {0.07879f, 1.230104f}, {0.248886f, 0.88414f}}, true},
    {{{0, 1}, {1.12f, 1}, {1.25f, 0}}, true},
    {{{0, 42.102146f}, {1.25f, 150}}, true},
};
const Motion WORD = {
    {{{0, 0.432134f}, {0.218691f, 0.757401f}}, false},
    {{{0, 1}, {1.12f, 1}, {1.25f, 0}}, false},
    {{{0, 22.102146f}}, false},
};

class AtModelFloat : public AtRising {
public:
    AtModelFloat(HFrame frame, u32 agent, const Motion& motion) : AtRising(frame, agent), m_motion(motion) {
        m_anchor = Anchor::Chest;
    }
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        constexpr u32 unclippedLayer = 3;               // the model can be larger than its box
        const HGrModel model = m_model.get();
        if (msg.message == FRAME_MSG_CONTENT_BUILT && model && a.Ref<FrameContentMsg>().layers & 1 << unclippedLayer)
            FrameAddModels(m_frame, 1, &model, unclippedLayer);
        return AtRising::OnMessage(msg, a, b);
    }

protected:
    // Shows the model, whose origin is its lower left corner.
    void Show(HandlePtr<HGrModel> model, FrameSize size) {
        constexpr f32 margin = 10;                      // to other text
        m_model = std::move(model);
        m_size = size;
        m_baseScale = GetScale();
        m_startHeight = m_offset.y;
        Tick(0);
        Start(margin);
        FrameInvalidate(m_frame);
    }
    FrameSize Measure() override { return {m_size.width * m_baseScale, m_size.height * m_baseScale}; }

private:
    // Returns the size that the player has chosen, a little smaller for distant characters.
    f32 GetScale() const {
        constexpr f32 minScale = 0.5f;
        const f32 preferredScale = 0.7f + 0.008f * f32(PrGetInt(PrIntFloaterScale));
        const f32 distanceScale = 1.1f - CameraDistanceSq() * 1e-7f;
        return std::max(std::min(1 / FrameGetFontScale(), 1.0f) * preferredScale * distanceScale, minScale);
    }
    bool Tick(f32 seconds) override {
        m_time += seconds;
        const f32 modelScale = m_motion.scale.At(m_time) * m_baseScale;
        m_offset.y = m_startHeight + m_motion.rise.At(m_time) * m_baseScale;
        FrameSetAlpha(m_frame, std::clamp(m_motion.alpha.At(m_time), 0.0f, 1.0f));
        // The frame keeps its size while the model grows and shrinks. Shift the model so that its centre stays in the
        // middle of the frame, which is `m_baseScale / modelScale` times as wide as the model. The shift is in the
        // units of `m_size`, because it is scaled, too.
        const f32 shift = m_size.width * (m_baseScale / modelScale - 1) / 2;
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransScaleTranslate(GR_TRANS_WORLD, {modelScale, modelScale, 1}, {});
        GrTransTranslate(GR_TRANS_WORLD, {shift, 0, 0});
        GrModelSetTransform(m_model.get(), 0);
        return m_time <= MOTION_SECONDS;
    }

    const Motion& m_motion;
    HandlePtr<HGrModel> m_model;
    FrameSize m_size;                                   // of the model, before it is scaled
    f32 m_baseScale = 1;                                // of the frame; the model's own scale changes over time
    f32 m_startHeight = 0, m_time = 0;
};

class AtModelNumber final : public AtModelFloat {
public:
    AtModelNumber(const FrameMsg& msg, const AtModelNumberRecord& record);
    ~AtModelNumber() override {
        if (m_icons)
            FrameImageListFreeCell(m_icons.get(), m_cell);
    }

private:
    void Place() override {
        AtBase::Place();
        if (!m_caption)
            return;
        const FrameSize size = FrameGetDesiredSize(m_caption, ANY_SIZE);
        FrameSetRect(m_caption, {(box.Width() - size.width) / 2, box.Height() - size.height}, size);
    }
    FrameSize Measure() override {
        const FrameSize number = AtModelFloat::Measure();
        return {std::max(number.width, m_caption ? FrameGetDesiredSize(m_caption, ANY_SIZE).width : 0), number.height};
    }

    static constexpr f32 SQUARE_SIZE = 32;              // of the digits and the icon
    void BuildModel(const AtModelNumberRecord& record, HGrMaterial digitsMaterial);
    HandlePtr<HGrGeoset> AddIcon(u32 skill, f32 left, HandlePtr<HGrMaterial>& material);

    HandlePtr<HFrameImageList> m_icons;
    u32 m_cell = 0;
    HFrame m_caption = 0;
};

// Creates a row of squares of the same size. Each shows the part of the texture that begins at its entry in
// `textureCorners` and has the size `extent`.
HandlePtr<HGrGeoset> MakeSquares(f32 left, f32 step, f32 size, std::span<const Vec2> textureCorners, FrameSize extent) {
    std::vector<GrTexturedVertex> vertices;
    for (const Vec2& textureCorner : textureCorners) {
        for (Vec2 corner : {Vec2{0, 0}, Vec2{1, 0}, Vec2{0, 1}, Vec2{1, 1}})
            vertices.push_back({{left + corner.x * size, corner.y * size, 0},
                                textureCorner + Vec2{corner.x * extent.width, (1 - corner.y) * extent.height}});
        left += step;
    }
    return GrPlainSquares(vertices);
}

u32 GetDigitsFile(const AtModelNumberRecord& record, bool isDealt) {
    if (record.kind == AT_FLOAT_OTHER)
        return AV_FILE_DIGITS_OTHER;
    if (record.kind != AT_FLOAT_HEALTH)
        return AV_FILE_DIGITS_ENERGY;
    if (record.value > 0)
        return AV_FILE_DIGITS_HEALED;
    return isDealt ? AV_FILE_DIGITS_DEALT : AV_FILE_DIGITS_TAKEN;
}

// The texture of the digits has 4 x 4 cells.
constexpr f32 DIGIT_CELL = 0.25f;

// Returns the corners of the cells that show a number with its sign. Only the last five digits are shown.
std::vector<Vec2> GetDigitCells(s32 value) {
    constexpr u32 minus = 10, plus = 11, maxDigits = 5;
    std::vector<Vec2> cells;
    const auto prepend = [&](u32 cell) {
        cells.insert(cells.begin(), Vec2{f32(cell % 4), f32(cell / 4)} * DIGIT_CELL);
    };
    u32 remaining = u32(std::abs(s64(value)));
    do {
        prepend(remaining % 10);
        remaining /= 10;
    } while (remaining && cells.size() < maxDigits);
    if (value)
        prepend(value < 0 ? minus : plus);
    return cells;
}

// Creates a square with the icon of a skill, and sets `material` to its material.
HandlePtr<HGrGeoset> AtModelNumber::AddIcon(u32 skill, f32 left, HandlePtr<HGrMaterial>& material) {
    if (!s_skillIcons)
        s_skillIcons.reset(AtGetParts().createSkillIcons());
    m_icons.reset(HandleDuplicate(s_skillIcons.get()));
    m_cell = FrameImageListAllocCell(m_icons.get());
    AtGetParts().drawSkillIcon(m_icons.get(), m_cell, skill);
    FrameSize extent;
    Vec2 origin;
    material.reset(FrameImageListGetCell(m_icons.get(), m_cell, extent, origin));
    const std::span<const Vec2> singleSquare = {&origin, 1};
    return MakeSquares(left, 0, SQUARE_SIZE, singleSquare, extent);
}

// Returns the material for a texture file with digits. All numbers that use the file share the material.
HGrMaterial GetDigitsMaterial(u32 file) {
    constexpr u32 sortOrder = 11;
    HandlePtr<HGrMaterial>& digits = s_digits[file];
    if (!digits)
        digits = MaterialFromFile(file, LAYER_FADED, GR_MATERIAL_FLAT, sortOrder);
    return digits.get();
}

AtModelNumber::AtModelNumber(const FrameMsg& msg, const AtModelNumberRecord& record)
    : AtModelFloat(msg.frame, record.agent, record.value > 0 ? GAIN : LOSS) {
    constexpr GrColor dealtColor = 0xFFFFFF00, takenColor = 0xFFFF8080;
    constexpr f32 startHeight = -20;                    // relative to the chest
    // True if the player or an ally has caused the change.
    const bool isDealt = AgentViewIsLive(record.source) && AgentViewGetAllegiance(record.source) != CHAR_RELATION_ENEMY;
    const HGrMaterial digitsMaterial = GetDigitsMaterial(GetDigitsFile(record, isDealt));
    if (record.skill && record.iconMode == AT_ICON_CAPTION)
        m_caption = CreateLine(m_frame, 0, record.caption, isDealt ? dealtColor : takenColor, record.captionFont);
    m_offset.y = startHeight;
    BuildModel(record, digitsMaterial);
}

// Creates the model of the number, with the skill's icon on its right if the record requests that, and shows it.
void AtModelNumber::BuildModel(const AtModelNumberRecord& record, HGrMaterial digitsMaterial) {
    constexpr f32 step = 16, height = 52, iconGap = 10;
    const std::vector<Vec2> cells = GetDigitCells(record.value);
    // The squares of the digits overlap, because they are wider than the digits.
    const HandlePtr<HGrGeoset> digits =
        MakeSquares((step - SQUARE_SIZE) / 2, step, SQUARE_SIZE, cells, {DIGIT_CELL, DIGIT_CELL});
    f32 width = step * f32(cells.size());

    HandlePtr<HGrMaterial> iconMaterial;
    HandlePtr<HGrGeoset> icon;
    if (record.skill && record.iconMode == AT_ICON_BESIDE) {
        icon = AddIcon(record.skill, width + iconGap, iconMaterial);
        width += iconGap + SQUARE_SIZE;
    }
    const HGrGeometry geometries[] = {digits.get(), icon.get()};
    const HGrMaterial materials[] = {digitsMaterial, iconMaterial.get()};
    const u32 partCount = iconMaterial ? 2 : 1;
    Show(HandlePtr<HGrModel>(GrModelCreate(partCount, geometries, materials, nullptr, nullptr)), {width, height});
}

class AtModelText final : public AtModelFloat {
public:
    AtModelText(const FrameMsg& msg, const AtModelTextRecord& record)
        : AtModelFloat(msg.frame, record.agent, WORD), m_color(record.color) {
        FrameSetFont(m_frame, record.font);
    }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        const bool hasModel = link.IsLinked();          // if so, it is rising, and its text can't change any more
        if (msg.message == FRAME_MSG_CREATE)
            FrameTextSetKeyed(m_frame, a.Ref<FrameArg>().Ptr<const AtModelTextRecord>()->text, 0);
        else if (msg.message == FRAME_MSG_TEXT && !hasModel)
            Build(a.Ref<FrameTextMsg>().text ? a.Ref<FrameTextMsg>().text : u"");
        else if (msg.message == FRAME_MSG_TIMER)
            FrameDestroy(m_frame);
        else
            AtModelFloat::OnMessage(msg, a, b);
        return 0;
    }

private:
    // Creates the model of the text, and shows it.
    void Build(std::u16string_view text) {
        constexpr u32 shaded = 0x40;                    // a font effect
        const FrameSize size = FrameMeasureText(m_frame, text.data(), u32(text.size()), {0, 0, 1e4f, 1e4f},
                                                FRAME_TEXT_SINGLE_LINE, FrameOwnStyle, shaded);
        std::vector<HGrModel> lines;
        FrameLayoutText(m_frame, {.text = text.data(), .count = u32(text.size()),
                                  .rect = {0, 0, size.width + 1, size.height}, .flags = FRAME_TEXT_SINGLE_LINE,
                                  .effects = shaded, .color = m_color, .models = &lines});
        std::vector<HandlePtr<HGrModel>> models(lines.begin(), lines.end());
        if (!models.empty())
            Show(std::move(models[0]), size);
        else
            FrameSetTimer(m_frame, 0, 0);               // destroys it later: its creator may not have the frame yet
    }

    const GrColor m_color;
};

}  // namespace

void AtFloatShutdown() {
    s_digits.clear();
    s_skillIcons.reset();
    s_movesLeft = false;
}

intptr_t AtFloatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return AtProc<AtFloat, AtFloatRecord>(msg, a, b); }
intptr_t AtModelNumberProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return AtProc<AtModelNumber, AtModelNumberRecord>(msg, a, b);
}
intptr_t AtModelTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return AtProc<AtModelText, AtModelTextRecord>(msg, a, b);
}
