#include "Ui/Controls/UiCardSelect.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Controls/CtlCaption.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiApi.h"
#include "Ui/UiPage.h"

#include <deque>

namespace {

constexpr f32 CAMERA_DISTANCE = 1.3032253f;       // from depth 0, where 2 units fill a field of view of 75 degrees
constexpr f32 FACE_FRACTION = 0.875f;             // of a card's size; the remainder is the gap to its neighbours

enum : u32 { LAYER_CLAMP_U = 0x80, LAYER_CLAMP_V = 0x100, LAYER_TRANSFORMED = 0x800 };
constexpr u32 TWO_SIDED_NO_FOG = 0x180;

constexpr Vec3 TOWARDS_CAMERA = {0, 0, -1};

HandlePtr<HGrMaterial> LoadMaterial(u32 file, u32 op, u32 layerFlags, u32 sortOrder) {
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), 0));
    return GrPlainMaterial(texture.get(), op, layerFlags, TWO_SIDED_NO_FOG, sortOrder);
}

// The corners of a rectangle. The first one is repeated, so that the sides form a closed loop.
constexpr Vec2 CORNERS[] = {{-1, 1}, {1, 1}, {1, -1}, {-1, -1}, {-1, 1}};
// One of the outlines of a band around a card. CreateBand connects each outline to the next one, which is further
// inside.
struct Loop {
    f32 inset, depth;
    f32 textureV;
    f32 tilt = 0;                                 // of the surface: 1 faces outwards, -1 inwards
};
// The texture runs once around the card.
Vec2 GetGlowUv(u32 corner, const Loop& loop) { return {f32(corner) / 4, loop.textureV}; }
// The texture shows a whole picture frame, upside down. `half` is half the width of the card that it was made for.
Vec2 GetMouldingUv(u32 corner, const Loop& loop) {
    constexpr f32 half = 0.18036f;
    return Vec2{0.4958f, 0.5115f} + Vec2{2.05f, 2.08f} * CORNERS[corner] * (half - loop.inset);
}
// Creates a band. `half` is half the size of the rectangle, and `getUv` returns the texture coordinates for a corner.
HandlePtr<HGrGeoset> CreateBand(Vec2 half, std::initializer_list<Loop> loops, Vec2 (*getUv)(u32, const Loop&)) {
    constexpr u16 count = std::size(CORNERS);
    std::vector<GrLitVertex> vertices;
    std::vector<u16> indices;
    for (const Loop& loop : loops)
        for (u32 i = 0; i < count; ++i) {
            const u16 vertex = u16(vertices.size());
            // Two triangles connect each side of this loop to the same side of the previous one.
            if (vertex >= count && i > 0) {
                const u16 previous = vertex - 1, outer = vertex - count, previousOuter = outer - 1;
                indices.insert(indices.end(), {previousOuter, outer, previous, previous, outer, vertex});
            }
            vertices.push_back(
                {{CORNERS[i].x * (half.x - loop.inset), CORNERS[i].y * (half.y - loop.inset), loop.depth},
                 Vec3Normalize(Vec3{CORNERS[i].x, CORNERS[i].y, 0} * loop.tilt + TOWARDS_CAMERA), getUv(i, loop)});
        }
    return GrPlainGeoset(vertices, indices);
}

// Creates the reflection on the moulding. Texture coordinates are the surface's normal, so the texture is brightest in
// the centre, where a surface faces the camera.
HandlePtr<HGrTexture> CreateShineTexture() {
    constexpr u32 side = 32, maxValue = 200, fixedDetail = 0x10;
    u32 pixels[side * side];
    for (u32 i = 0; i < std::size(pixels); ++i) {
        const auto toNormal = [](u32 texel) { return (f32(texel) / side - 0.5f) * 2; };
        const f32 brightness = std::max(1 - std::hypot(toNormal(i % side), toNormal(i / side)), 0.f);
        pixels[i] = 0xFF000000 | 0x010101 * u32(maxValue * brightness * brightness);
    }
    const u8* level = reinterpret_cast<const u8*>(pixels);
    return HandlePtr<HGrTexture>(GrTextureCreate(&level, IMG_ARGB_8888, {side, side}, 1, fixedDetail));
}

struct Card {
    CtlCaption caption;
    bool isEnabled, isVertical;
    bool isRevealed = false, isVisible = false, isHighlighted = false;
    SmoothedValue<f32> reveal{0.2f, 0, 1}, scale{0.1f, 1, 1};
    HandlePtr<HGrModel> face, moulding;
    std::vector<HandlePtr<HGrModel>> captionModels;
    Vec3 captionOffset;
};

class CCardSelect : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_layout = param.Ref<const UiCardLayout>();
        ASSERT(m_layout.slots >= 2);
        m_half = Vec2{m_layout.width, m_layout.height} * (FACE_FRACTION / 2);
        CreateBorders();
        CreatePath(1);
        for (u32 key : {EvtKeyDown, EvtKeyLeft, EvtKeyRight, EvtKeyUp})
            FrameRegisterHotkey(frame, key, FRAME_HOTKEY_ANY);
        RegisterMessages({FRAME_MSG_DRAW});
    }

    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        if (size.width <= 0 || size.height <= 0)
            return;
        CreatePath(size.width / size.height);
        m_captionScale =
            2 * m_viewTangent * (CAMERA_DISTANCE + m_layout.middleDepth) / size.width * m_layout.captionDivisor;
        for (Card& card : m_cards)
            BuildCaption(card);
    }

    // Animates the cards, and updates which of them are highlighted.
    void OnRender(f32 seconds) override {
        // The first frames can be slow, because images are still loading, so the animation skips them.
        if (!FrameIsVisible(frame))
            return;
        if (m_skippedFrames < FRAMES_TO_SKIP)
            ++m_skippedFrames;
        else
            m_revealClock += seconds;
        Scroll(seconds);
        m_glowOffset = std::fmod(m_glowOffset + seconds / 2, 1.f);

        const s32 indexUnderMouse = FrameIsMouseOver(frame) ? HitTest(m_mouse) : -1;
        bool hasPlayedTurn = false;                   // one sound is enough if several cards begin to turn in a frame
        for (u32 i = 0; IsAlive() && i < m_cards.size(); ++i) {
            Card& card = m_cards[i];
            if (Reveal(i, seconds) && !hasPlayedTurn) {
                hasPlayedTurn = true;
                UiPlaySound(FileIdToName(UI_SOUND_CARD_TURN), false);
            }
            card.isVisible = IsOnPath(i) && card.reveal.current > 0;
            if (s32(i) == m_selected)
                card.scale.target = 1.2f;
            else
                card.scale.target = card.isHighlighted ? 1.1f : 1;
            card.scale.Step(seconds);
            if (IsOnPath(i))
                PlaceCard(i);
            UpdateHighlight(i, indexUnderMouse == s32(i));
        }
    }

    // Draws the cards with a camera of their own, in front of everything that has been drawn before.
    void OnCustomRender(const FrameSelfDrawMsg&) override {
        std::vector<HGrModel> models;
        for (u32 i = 0; i < m_cards.size(); ++i) {
            const Card& card = m_cards[i];
            if (!card.isVisible)
                continue;
            models.insert(models.end(), {card.face.get(), card.moulding.get()});
            for (const auto& line : card.captionModels)
                models.push_back(line.get());
            if (s32(i) == m_selected)
                models.insert(models.end(), {m_glow[0].get(), m_glow[1].get()});
        }
        if (models.empty())
            return;
        constexpr f32 far = 100;
        const Vec2 half = Vec2{m_viewTangent, m_viewTangent / m_aspect} * far;
        const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
        GrTransTranslate(GR_TRANS_VIEW, {0, 0, CAMERA_DISTANCE});
        GrTransFrustum(GR_TRANS_PROJECTION, {-half.x, -half.y, half.x, half.y}, far);
        GrModelsCaptureView(u32(models.size()), models.data());
        GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);
        GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
    }

    void OnMouseMove(const FrameMouseMsg& mouse) override { m_mouse = mouse.Point(); }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        // The first click may have moved the cards. A double click applies to the card that was clicked first.
        if (!mouse.doubleClick)
            m_clicked = HitTest(mouse.Point());
        const s32 index = m_clicked;
        if (index >= 0 && m_cards[index].isEnabled)
            Pick(index, mouse.doubleClick);
        else if (index >= 0)
            FrameNotifyParent(frame, UI_CARDS_NOTIFY_DISABLED, index);
    }
    void OnKeyDown(const FrameKeyMsg& key) override {
        if (key.code == EvtKeyRight || key.code == EvtKeyUp)
            PickNext(1);
        else if (key.code == EvtKeyLeft || key.code == EvtKeyDown)
            PickNext(-1);
    }
    intptr_t UpdateCaptions(const FrameMsg& msg, FrameArg a) {
        for (Card& card : m_cards)
            if (card.caption.OnMessage(msg, a))
                BuildCaption(card);
        return 0;
    }
    intptr_t OnText(FrameArg a, FrameArg) { return UpdateCaptions({frame, FRAME_MSG_TEXT}, a); }
    intptr_t OnLanguage(FrameArg a, FrameArg) { return UpdateCaptions({frame, FRAME_MSG_LANGUAGE}, a); }

    // Creates the models of a card: its face with the image, and the moulding around it.
    void Add(FrameArg param) {
        const auto& added = param.Ref<const UiCard>();
        const auto [left, top, right, bottom] = added.texture;
        constexpr f32 depth = -0.005f;
        const std::vector<GrLitVertex> corners = {{{-m_half.x, -m_half.y, depth}, TOWARDS_CAMERA, {left, bottom}},
                                                  {{-m_half.x, m_half.y, depth}, TOWARDS_CAMERA, {left, top}},
                                                  {{m_half.x, -m_half.y, depth}, TOWARDS_CAMERA, {right, bottom}},
                                                  {{m_half.x, m_half.y, depth}, TOWARDS_CAMERA, {right, top}}};
        Card& card = m_cards.emplace_back(CtlCaption(u32(m_cards.size())), added.isEnabled, added.isCaptionVertical);
        card.face = GrPlainModel(GrPlainSquares(corners).get(), added.material);
        card.moulding.reset(GrModelClone(m_moulding.get()));
        card.caption.Set(frame, added.caption);
    }
    void Clear() {
        m_cards.clear();
        m_selected = m_clicked = -1;
    }
    void Disable(FrameArg index) {
        GetCard(index).isEnabled = false;
        BuildCaption(GetCard(index));
        if (index.S32() == m_selected)
            PickNext(1);
    }
    void Enable(FrameArg index) {
        GetCard(index).isEnabled = true;
        BuildCaption(GetCard(index));
    }
    intptr_t GetSelected(FrameArg, FrameArg b) { return CtlAnswer(b, m_selected); }
    intptr_t IsInView(FrameArg index, FrameArg b) { return CtlAnswer(b, IsOnPath(index.U32())); }
    void RevealAgain() {
        m_skippedFrames = 0;
        m_revealClock = 0;
        for (Card& card : m_cards) {
            card.reveal.current = 0;
            card.isRevealed = card.isVisible = false;
        }
    }
    // Selects a card, and scrolls it into view if necessary.
    void Select(FrameArg index) {
        m_selected = index.S32();
        ASSERT(m_selected >= -1 && m_selected < s32(m_cards.size()));
        if (m_selected >= 0)
            ScrollIntoView(u32(m_selected));
    }
    void SetMaterial(FrameArg index, FrameArg material) {
        GrModelSetMaterial(GetCard(index).face.get(), material.Ptr<std::remove_pointer_t<HGrMaterial>>());
    }
    void SetCaption(FrameArg index, FrameArg coded) {
        GetCard(index).caption.Set(frame, coded.Ptr<const char16_t>());
    }
    static constexpr UiMessage<CCardSelect> MESSAGES[] = {
        {FRAME_MSG_TEXT, &CCardSelect::OnText},             {FRAME_MSG_LANGUAGE, &CCardSelect::OnLanguage},
        {UI_CARDS_ADD, &CCardSelect::Add},                  {UI_CARDS_CLEAR, &CCardSelect::Clear},
        {UI_CARDS_DISABLE, &CCardSelect::Disable},          {UI_CARDS_ENABLE, &CCardSelect::Enable},
        {UI_CARDS_GET_SELECTED, &CCardSelect::GetSelected}, {UI_CARDS_IS_IN_VIEW, &CCardSelect::IsInView},
        {UI_CARDS_REVEAL, &CCardSelect::RevealAgain},       {UI_CARDS_SELECT, &CCardSelect::Select},
        {UI_CARDS_SET_MATERIAL, &CCardSelect::SetMaterial}, {UI_CARDS_SET_CAPTION, &CCardSelect::SetCaption},
    };

private:
    static constexpr u32 FRAMES_TO_SKIP = 2;
    UiCardLayout m_layout;
    Vec2 m_half;                                  // of a card's face
    std::deque<Card> m_cards;
    s32  m_selected = -1, m_clicked = -1;
    HandlePtr<HGrModel> m_moulding, m_glow[2];
    f32  m_glowOffset = 0;

    std::vector<Vec3> m_path;
    f32  m_aspect = 1, m_viewTangent = 0;         // of half the field of view
    f32  m_captionScale = 0;                      // from UI units to the scene; 0 before the first layout
    Vec2 m_mouse;
    SmoothedValue<f32> m_scroll{0.5f};
    u32  m_skippedFrames = 0;
    f32  m_revealClock = 0;

    Card& GetCard(FrameArg index) {
        ASSERT(index.U32() < m_cards.size());
        return m_cards[index.U32()];
    }

    // Creates the moulding that all cards have, and the two glows around the selected card.
    void CreateBorders() {
        const auto moulding = CreateBand(m_half, {{-0.018f, 0, 0, 1}, {-0.011f, -0.012f, 0, 0.3f},
                                                  {0, -0.012f, 0, -0.3f}, {0.006f, -0.006f, 0, -1}}, GetMouldingUv);
        const HandlePtr<HGrTexture> wood(GrTextureCreateFromFile(FileIdToName(UI_FILE_CARD_FRAME), 0)),
            shine = CreateShineTexture();
        const HGrTexture textures[] = {wood.get(), shine.get()};
        constexpr u32 clamped = LAYER_CLAMP_U | LAYER_CLAMP_V;
        constexpr u32 blends[] = {GR_BLEND_REPLACE, GR_BLEND_ADD};
        constexpr u32 borderFlags[] = {clamped, clamped | LAYER_TRANSFORMED};
        constexpr s32 texArrays[] = {0, GR_TEXARRAY_CAMERA_NORMAL};
        const HandlePtr<HGrMaterial> material(
            GrMaterialCreate(2, textures, blends, borderFlags, texArrays, nullptr, TWO_SIDED_NO_FOG, 1));
        m_moulding = GrPlainModel(moulding.get(), material.get());
        // The first glow doesn't move, the second one moves around the card.
        constexpr f32 width = 0.0234375f, depth = -0.015f;
        constexpr u32 sortOrder = 15;
        for (u32 i = 0; i < 2; ++i) {
            const f32 textureV = i ? 0 : 0.5f;
            const u32 layerFlags = LAYER_CLAMP_V | i * LAYER_TRANSFORMED;
            m_glow[i] = GrPlainModel(
                CreateBand(m_half, {{0, depth, textureV}, {width, depth, textureV + 0.5f}}, GetGlowUv).get(),
                LoadMaterial(UI_FILE_ANIM_SELECTION, GR_BLEND_ADD, layerFlags, sortOrder).get());
        }
    }

    // The curve

    // Creates the curve that the cards are on: half an ellipse, from left to right. A card at either end is just
    // outside the view. The view is 2 units wide, or wider if the cards wouldn't fit into its height.
    void CreatePath(f32 aspect) {
        constexpr f32 minViewWidth = 2, minViewHeight = 1.2f;     // the height is relative to that of a card
        const f32 viewWidth = std::max(minViewWidth, aspect * minViewHeight * m_layout.height);
        m_aspect = aspect;
        m_viewTangent = viewWidth / 2 / CAMERA_DISTANCE;

        const f32 radiusX = (m_layout.width + viewWidth) / 2;
        const f32 radiusZ = (m_layout.middleDepth - m_layout.endDepth) * radiusX;
        const u32 steps = std::max(m_layout.slots - 2, 1u);
        m_path.clear();
        for (u32 i = 0; i <= steps; ++i) {
            const f32 angle = PI * f32(i) / f32(steps);
            m_path.push_back({-radiusX * std::cos(angle), 0, m_layout.endDepth + radiusZ * std::sin(angle)});
        }
    }

    // Returns where the card is on the path: 0 is its left end and 1 its right end.
    f32 GetPathPosition(u32 index) const {
        return 0.5f + (f32(index) - f32(m_cards.size() - 1) / 2) / f32(m_layout.slots - 1) + m_scroll.current;
    }
    bool IsOnPath(u32 index) const { return GetPathPosition(index) >= 0 && GetPathPosition(index) <= 1; }

    // If the card will be close to an end of the path after the current scrolling, scrolls further, until it is the
    // second card from that end.
    void ScrollIntoView(u32 index) {
        const f32 remainingScroll = m_scroll.target - m_scroll.current, slots = f32(m_layout.slots);
        const f32 position = GetPathPosition(index) + remainingScroll;
        if (position >= 0.1f && position <= 0.9f)
            return;
        u32 firstOnPath = 0;
        while (firstOnPath + 1 < m_cards.size() && GetPathPosition(firstOnPath) + remainingScroll < 0)
            ++firstOnPath;
        // Slots are counted from the first card on the path. While the cards scroll, there are usually `slots - 1`.
        const f32 secondSlot = 1, lastButOneSlot = slots - 3;
        const f32 slot = position < 0.5f ? secondSlot : lastButOneSlot;
        const f32 newPosition = GetPathPosition(firstOnPath) + remainingScroll + slot / (slots - 1);
        m_scroll.target += newPosition - position;
    }

    // Finds the point at `t`, from 0 to 1, of a Catmull-Rom spline through the points of the path.
    void EvaluatePath(f32 t, Vec3& position, Vec3& tangent) const {
        const s32 last = s32(m_path.size()) - 1, segment = std::min(s32(t * f32(last)), last - 1);
        const f32 u = t * f32(last) - f32(segment);
        const Vec3 p0 = m_path[std::max(segment - 1, 0)], p1 = m_path[segment], p2 = m_path[segment + 1];
        const Vec3 p3 = m_path[std::min(segment + 2, last)];
        const Vec3 a = p2 - p0, b = p0 * 2 - p1 * 5 + p2 * 4 - p3, c = p1 * 3 - p0 - p2 * 3 + p3;
        position = p1 + (a * u + b * (u * u) + c * (u * u * u)) * 0.5f;
        tangent = a + b * (2 * u) + c * (3 * u * u);
        tangent = Vec3Length(tangent) < 1e-4f ? Vec3{1, 0, 0} : Vec3Normalize(tangent);
    }

    // The cards scroll while the pointer is near the left or right edge: the nearer it is, the faster.
    void Scroll(f32 seconds) {
        constexpr f32 edgeStart = 0.75f;
        const f32 slots = f32(m_layout.slots), count = f32(m_cards.size());
        m_scroll.Step(seconds);
        const f32 edgeFraction = (std::abs(m_mouse.x) - edgeStart) / (1 - edgeStart);
        const bool isScrolling = std::abs(m_scroll.current - m_scroll.target) >= 0.001f;      // to a selected card
        if (edgeFraction > 0 && FrameIsMouseOver(frame) && !isScrolling) {
            const f32 speed = edgeFraction * edgeFraction * 8 / slots;
            m_scroll.Set(m_scroll.current - std::copysign(speed * seconds, m_mouse.x));
        }
        // Stop when the first or the last card is well inside the view. If all cards fit, they don't scroll.
        f32 maxOffset = 0;
        if (count > slots - 2)
            maxOffset = ((count - 1) / 2 - (slots / 2 - 2)) / (slots - 1);
        m_scroll.current = std::clamp(m_scroll.current, -maxOffset, maxOffset);
        m_scroll.target = std::clamp(m_scroll.target, -maxOffset, maxOffset);
    }

    // The cards

    // The cards begin to turn into view one after another. Returns true when this one begins.
    bool Reveal(u32 index, f32 seconds) {
        constexpr f32 lastStartTime = 0.5f;
        Card& card = m_cards[index];
        const f32 startTime = index ? lastStartTime * f32(index) / f32(m_cards.size() - 1) : 0;
        if (m_revealClock <= startTime)
            return false;
        card.reveal.Step(seconds);
        return !std::exchange(card.isRevealed, true);
    }

    // The card under the pointer and the selected one are highlighted.
    void UpdateHighlight(u32 index, bool isUnderMouse) {
        Card& card = m_cards[index];
        const bool isHighlighted = isUnderMouse || s32(index) == m_selected;
        if (card.isHighlighted == isHighlighted)
            return;
        card.isHighlighted = isHighlighted;
        if (m_skippedFrames == FRAMES_TO_SKIP)
            UiPlaySound(FileIdToName(UI_SOUND_CARD_HOVER), false);
        FrameNotifyParent(frame, UI_CARDS_NOTIFY_HOVER, index, isUnderMouse);
    }

    // Moves the models of a card to its position on the curve, and turns the card so that its width follows the curve.
    void PlaceCard(u32 index) {
        Card& card = m_cards[index];
        Vec3 position, tangent;
        EvaluatePath(GetPathPosition(index), position, tangent);
        const GrTransScope world(GR_TRANS_WORLD), texture(GR_TRANS_TEXTURE);
        GrTransMultiply(GR_TRANS_WORLD, {tangent.x, 0, -tangent.z, position.x}, {0, 1, 0, position.y},
                        {tangent.z, 0, tangent.x, position.z});
        GrTransRotate(GR_TRANS_WORLD, {1, 0, 0}, (card.reveal.current - 1) * PI / 2);
        GrTransScale(GR_TRANS_WORLD, card.scale.current);
        GrModelSetTransform(card.face.get(), 0);
        GrModelSetTransform(card.moulding.get(), 0);
        // Texture coordinates are from 0 to 1, but the normals that they are made of are from -1 to 1.
        GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0.5f, 0});
        GrTransScaleVec(GR_TRANS_TEXTURE, {0.5f, -0.5f, 1});
        GrModelSetTexTransform(card.moulding.get(), 0);
        if (s32(index) == m_selected) {
            GrTransIdentity(GR_TRANS_TEXTURE);
            GrTransTranslate(GR_TRANS_TEXTURE, {-m_glowOffset, 0, 0});
            for (const auto& glow : m_glow) {
                GrModelSetTransform(glow.get(), 0);
                GrModelSetTexTransform(glow.get(), 0);
            }
        }
        if (!card.captionModels.empty()) {
            GrTransScaleVec(GR_TRANS_WORLD, {m_captionScale, m_captionScale, 1});
            if (card.isVertical && !HasStackedCaption(card))
                GrTransMultiply(GR_TRANS_WORLD, {0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0});
            GrTransTranslate(GR_TRANS_WORLD, card.captionOffset);
            for (const auto& line : card.captionModels)
                GrModelSetTransform(line.get(), 0);
        }
    }

    // In Simplified Chinese, vertical captions aren't rotated. Their characters are stacked, one per line.
    static bool HasStackedCaption(const Card& card) {
        return card.isVertical && TextGetLanguage() == TextChineseSimplified;
    }

    // The caption is inside the card's face: at the bottom or, if it is vertical, on the left side from top to bottom.
    void BuildCaption(Card& card) {
        card.captionModels.clear();
        std::u16string text = card.caption.Text();
        if (!m_captionScale || text.empty())
            return;
        const bool isStacked = HasStackedCaption(card), isRotated = card.isVertical && !isStacked;
        if (isStacked)                            // one character in each line
            for (size_t i = text.size() - 1; i > 0; --i)
                text.insert(i, 1, u'\n');
        // The text uses this part of the face. A rotated line runs along the height of the face.
        constexpr f32 usedPart = 0.9375f;
        const Vec2 halfFace = isRotated ? Vec2{m_half.y, m_half.x} : m_half;
        const Vec2 half = halfFace * (usedPart / m_captionScale);
        std::vector<HGrModel> lines;
        FrameLayoutText(frame, {.text = text.c_str(), .rect = {0, 0, 2 * half.x, 2 * half.y},
                                .flags = FRAME_TEXT_BOTTOM | (isRotated ? 0 : u32(FRAME_TEXT_CENTRE)),
                                .color = card.isEnabled ? UI_WHITE : UI_COLOR_GREY, .models = &lines});
        for (HGrModel line : lines)
            if (line)
                card.captionModels.emplace_back(line);
        card.captionOffset = {-half.x, -half.y, -0.02f};
    }

    // Returns the card at a point of the window, or -1.
    s32 HitTest(Vec2 point) const {
        const Vec3 direction = Vec3Normalize({point.x * m_viewTangent, point.y * m_viewTangent / m_aspect, 1});
        for (u32 i = 0; i < m_cards.size(); ++i) {
            f32 distance = INFINITY;
            if (m_cards[i].isVisible &&
                GrModelIntersectRay(m_cards[i].face.get(), {0, 0, -CAMERA_DISTANCE}, direction, 0.01f, distance))
                return s32(i);
        }
        return -1;
    }

    void Pick(s32 index, bool isDoubleClick) {
        UiPlaySound(FileIdToName(UI_SOUND_PICK), false);
        Select(index);
        FrameNotifyParent(frame, UI_CARDS_NOTIFY_PICKED, index, isDoubleClick);
    }
    // Picks the next enabled card in this direction. After the last card, the first one is next. Without a selection,
    // begins with the first or the last card.
    void PickNext(s32 step) {
        const s32 count = s32(m_cards.size());
        s32 index = m_selected < 0 && step < 0 ? 0 : m_selected;
        for (s32 tries = 0; tries < count; ++tries) {
            index = (index + step + count) % count;
            if (m_cards[index].isEnabled)
                return Pick(index, false);
        }
    }
};

}  // namespace

intptr_t UiCardSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        *a.Ref<FrameProcQuery>().style |= FRAME_STYLE_VIEW;
    return UiCtlInstance<CCardSelect>(msg, a, b);
}

HandlePtr<HGrMaterial> UiCardCreateMaterial(HGrTexture texture) {
    return GrPlainMaterial(texture, GR_BLEND_REPLACE, LAYER_CLAMP_U | LAYER_CLAMP_V, TWO_SIDED_NO_FOG);
}

HandlePtr<HGrMaterial> UiCardLoadMaterial(u32 file, bool isGrey) {
    constexpr u32 dynamic = 0x40;
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), isGrey ? dynamic : 0));
    if (isGrey)
        GrTextureAdjust(texture.get(), 0, 1, 0, 0.3f, 0.8f);
    return UiCardCreateMaterial(texture.get());
}
