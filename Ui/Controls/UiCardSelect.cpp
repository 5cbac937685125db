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
// An outline of a band around a card. CreateBand connects each outline to the next one, which is further inside.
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
// Returns the triangles of a band. Two of them connect each side of a loop to the same side of the loop outside it. The
// sides are between successive CORNERS.
std::vector<u16> ConnectLoops(u32 loopCount) {
    constexpr u32 cornerCount = std::size(CORNERS);
    std::vector<u16> indices;
    for (u32 loop = 1; loop < loopCount; ++loop) {
        for (u32 corner = 1; corner < cornerCount; ++corner) {
            const u16 innerEnd = u16(loop * cornerCount + corner), innerStart = innerEnd - 1;
            const u16 outerEnd = innerEnd - cornerCount, outerStart = outerEnd - 1;
            indices.insert(indices.end(), {outerStart, outerEnd, innerStart, innerStart, outerEnd, innerEnd});
        }
    }
    return indices;
}

// Creates a band: strips between successive rectangular loops, from the outermost to the innermost one. `half` is half
// the size of a rectangle without an inset, and `getUv` returns the texture coordinates for a corner.
HandlePtr<HGrGeoset> CreateBand(Vec2 half, std::initializer_list<Loop> loops, Vec2 (*getUv)(u32, const Loop&)) {
    std::vector<GrLitVertex> vertices;
    for (const Loop& loop : loops) {
        for (u32 i = 0; i < std::size(CORNERS); ++i) {
            const Vec2 corner = CORNERS[i];
            const Vec3 position = {corner.x * (half.x - loop.inset), corner.y * (half.y - loop.inset), loop.depth};
            const Vec3 normal = Vec3Normalize(Vec3{corner.x, corner.y, 0} * loop.tilt + TOWARDS_CAMERA);
            vertices.push_back({position, normal, getUv(i, loop)});
        }
    }
    return GrPlainGeoset(vertices, ConnectLoops(u32(loops.size())));
}

// Creates the reflection on the moulding. Texture coordinates are the surface's normal, so the texture is brightest in
// the centre, where a surface faces the camera.
HandlePtr<HGrTexture> CreateShineTexture() {
    constexpr u32 side = 32, maxValue = 200, fixedDetail = 0x10;
    u32 pixels[side * side];
    const auto toNormal = [](u32 texel) { return (f32(texel) / side - 0.5f) * 2; };       // from -1 to 1
    for (u32 i = 0; i < std::size(pixels); ++i) {
        const f32 tilt = std::hypot(toNormal(i % side), toNormal(i / side));
        const f32 brightness = std::max(1 - tilt, 0.f);
        const u32 grey = u32(maxValue * brightness * brightness);
        pixels[i] = 0xFF000000 | 0x010101 * grey;
    }
    const u8* level = reinterpret_cast<const u8*>(pixels);
    return HandlePtr<HGrTexture>(GrTextureCreate(&level, IMG_ARGB_8888, {side, side}, 1, fixedDetail));
}

// Creates the material of the moulding: wood with a reflection on it.
HandlePtr<HGrMaterial> CreateMouldingMaterial() {
    const HandlePtr<HGrTexture> wood(GrTextureCreateFromFile(FileIdToName(UI_FILE_CARD_FRAME), 0));
    const HandlePtr<HGrTexture> shine = CreateShineTexture();
    const HGrTexture textures[] = {wood.get(), shine.get()};
    constexpr u32 clamped = LAYER_CLAMP_U | LAYER_CLAMP_V;
    constexpr u32 blends[] = {GR_BLEND_REPLACE, GR_BLEND_ADD};
    constexpr u32 layerFlags[] = {clamped, clamped | LAYER_TRANSFORMED};
    constexpr s32 texArrays[] = {0, GR_TEXARRAY_CAMERA_NORMAL};
    constexpr u32 sortOrder = 1;
    return HandlePtr<HGrMaterial>(GrMaterialCreate(std::size(textures), textures, blends, layerFlags, texArrays,
                                                   nullptr, TWO_SIDED_NO_FOG, sortOrder));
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
    static constexpr UiBase BASE = {.style = FRAME_STYLE_VIEW};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCardSelect::OnText>(FRAME_MSG_TEXT), On<&CCardSelect::OnLanguage>(FRAME_MSG_LANGUAGE),
            On<&CCardSelect::Add>(UI_CARDS_ADD), On<&CCardSelect::Clear>(UI_CARDS_CLEAR),
            On<&CCardSelect::Disable>(UI_CARDS_DISABLE), On<&CCardSelect::Enable>(UI_CARDS_ENABLE),
            On<&CCardSelect::GetSelected>(UI_CARDS_GET_SELECTED), On<&CCardSelect::IsInView>(UI_CARDS_IS_IN_VIEW),
            On<&CCardSelect::RevealAgain>(UI_CARDS_REVEAL), On<&CCardSelect::Select>(UI_CARDS_SELECT),
            On<&CCardSelect::SetMaterial>(UI_CARDS_SET_MATERIAL), On<&CCardSelect::SetCaption>(UI_CARDS_SET_CAPTION),
        };
    }

    void OnCreate(FrameArg param) override {
        m_layout = param.Ref<const UiCardLayout>();
        ASSERT(m_layout.slots >= 2);
        m_half = Vec2{m_layout.cardWidth, m_layout.cardHeight} * (FACE_FRACTION / 2);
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
        if (!FrameIsVisible(frame))
            return;
        // The first frames can be slow, because images are still loading, so the animation skips them.
        if (m_skippedFrames < FRAMES_TO_SKIP)
            ++m_skippedFrames;
        else
            m_revealClock += seconds;
        Scroll(seconds);
        m_glowOffset = std::fmod(m_glowOffset + seconds / 2, 1.f);

        const s32 indexUnderMouse = FrameIsMouseOver(frame) ? HitTest(m_mouse) : -1;
        bool hasPlayedTurn = false;                   // one sound is enough if several cards begin to turn in a frame
        // The parent may destroy this frame when it is notified about a highlight.
        for (u32 i = 0; IsAlive() && i < m_cards.size(); ++i) {
            const bool beginsToTurn = Reveal(i, seconds);
            if (beginsToTurn && !hasPlayedTurn) {
                hasPlayedTurn = true;
                UiPlaySound(FileIdToName(UI_SOUND_CARD_TURN), false);
            }
            UpdateCard(i, seconds);
            UpdateHighlight(i, indexUnderMouse == s32(i));
        }
    }

    // Draws the cards with a camera of their own, in front of everything that has been drawn before.
    void OnCustomRender(const FrameSelfDrawMsg&) override {
        const std::vector<HGrModel> models = CollectVisibleModels();
        if (models.empty())
            return;
        constexpr f32 farDistance = 100;
        const Vec2 halfFarPlane = Vec2{m_viewTangent, m_viewTangent / m_aspect} * farDistance;
        const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
        GrTransTranslate(GR_TRANS_VIEW, {0, 0, CAMERA_DISTANCE});
        GrTransFrustum(GR_TRANS_PROJECTION, {-halfFarPlane.x, -halfFarPlane.y, halfFarPlane.x, halfFarPlane.y},
                       farDistance);
        GrModelsCaptureView(u32(models.size()), models.data());
        GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);      // so that nothing behind the cards hides them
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
    void UpdateCaptions(const FrameMsg& msg, FrameArg a) {
        for (Card& card : m_cards)
            if (card.caption.OnMessage(msg, a))
                BuildCaption(card);
    }
    void OnText(FrameArg a) { UpdateCaptions({frame, FRAME_MSG_TEXT}, a); }
    void OnLanguage(FrameArg a) { UpdateCaptions({frame, FRAME_MSG_LANGUAGE}, a); }

    // Creates the models of a card: its face with the image, and the moulding around it.
    void Add(const UiCard& description) {
        const auto [left, top, right, bottom] = description.texture;
        constexpr f32 depth = -0.005f;                // just behind the moulding's inner edge
        const std::vector<GrLitVertex> corners = {{{-m_half.x, -m_half.y, depth}, TOWARDS_CAMERA, {left, bottom}},
                                                  {{-m_half.x, m_half.y, depth}, TOWARDS_CAMERA, {left, top}},
                                                  {{m_half.x, -m_half.y, depth}, TOWARDS_CAMERA, {right, bottom}},
                                                  {{m_half.x, m_half.y, depth}, TOWARDS_CAMERA, {right, top}}};
        const u32 index = u32(m_cards.size());
        Card& card = m_cards.emplace_back(Card{.caption = CtlCaption(index), .isEnabled = description.isEnabled,
                                               .isVertical = description.isCaptionVertical});
        card.face = GrPlainModel(GrPlainSquares(corners).get(), description.material);
        card.moulding.reset(GrModelClone(m_moulding.get()));
        card.caption.Set(frame, description.caption);
    }
    void Clear() {
        m_cards.clear();
        m_selected = m_clicked = -1;
    }
    void Disable(u32 index) {
        GetCard(index).isEnabled = false;
        BuildCaption(GetCard(index));
        if (s32(index) == m_selected)
            PickNext(1);
    }
    void Enable(u32 index) {
        GetCard(index).isEnabled = true;
        BuildCaption(GetCard(index));
    }
    intptr_t GetSelected(FrameArg, FrameArg b) { return CtlAnswer(b, m_selected); }
    intptr_t IsInView(u32 index, FrameArg b) { return CtlAnswer(b, IsOnPath(index)); }
    void RevealAgain() {
        m_skippedFrames = 0;
        m_revealClock = 0;
        for (Card& card : m_cards) {
            card.reveal.current = 0;
            card.isRevealed = card.isVisible = false;
        }
    }
    // Selects a card, and scrolls it into view if necessary.
    void Select(s32 index) {
        m_selected = index;
        ASSERT(m_selected >= -1 && m_selected < s32(m_cards.size()));
        if (m_selected >= 0)
            ScrollIntoView(u32(m_selected));
    }
    void SetMaterial(u32 index, HGrMaterial material) { GrModelSetMaterial(GetCard(index).face.get(), material); }
    void SetCaption(u32 index, const char16_t* encoded) { GetCard(index).caption.Set(frame, encoded); }

private:
    static constexpr u32 FRAMES_TO_SKIP = 2;
    UiCardLayout m_layout;
    Vec2 m_half;                                  // of a card's face
    std::deque<Card> m_cards;
    s32  m_selected = -1, m_clicked = -1;
    HandlePtr<HGrModel> m_moulding, m_glow[2];        // the still and the moving glow of the selected card
    f32  m_glowOffset = 0;

    std::vector<Vec3> m_path;
    f32  m_aspect = 1, m_viewTangent = 0;         // of half the field of view
    f32  m_captionScale = 0;                      // from UI units to the scene; 0 before the first layout
    Vec2 m_mouse;
    SmoothedValue<f32> m_scroll{0.5f};
    u32  m_skippedFrames = 0;
    f32  m_revealClock = 0;

    Card& GetCard(u32 index) {
        ASSERT(index < m_cards.size());
        return m_cards[index];
    }

    void CreateBorders() {
        m_moulding = CreateMoulding();
        m_glow[0] = CreateGlow(0.5f, LAYER_CLAMP_V);
        m_glow[1] = CreateGlow(0, LAYER_CLAMP_V | LAYER_TRANSFORMED);
    }
    HandlePtr<HGrModel> CreateMoulding() const {
        const auto band = CreateBand(m_half, {{.inset = -0.018f, .depth = 0, .textureV = 0, .tilt = 1},
                                              {.inset = -0.011f, .depth = -0.012f, .textureV = 0, .tilt = 0.3f},
                                              {.inset = 0, .depth = -0.012f, .textureV = 0, .tilt = -0.3f},
                                              {.inset = 0.006f, .depth = -0.006f, .textureV = 0, .tilt = -1}},
                                     GetMouldingUv);
        return GrPlainModel(band.get(), CreateMouldingMaterial().get());
    }
    // Creates a glow that begins at the edge of a card. It uses half of the texture, from `textureV` down.
    HandlePtr<HGrModel> CreateGlow(f32 textureV, u32 layerFlags) const {
        constexpr f32 width = 0.0234375f, depth = -0.015f;
        constexpr u32 sortOrder = 15;
        const Loop outer = {.inset = 0, .depth = depth, .textureV = textureV};
        const Loop inner = {.inset = width, .depth = depth, .textureV = textureV + 0.5f};
        return GrPlainModel(CreateBand(m_half, {outer, inner}, GetGlowUv).get(),
                            LoadMaterial(UI_FILE_ANIM_SELECTION, GR_BLEND_ADD, layerFlags, sortOrder).get());
    }

    // The curve

    // Returns the width of the view in the scene. `aspect` is its width divided by its height. It is wider than usual
    // if the cards would otherwise be too tall for it.
    f32 GetViewWidth(f32 aspect) const {
        constexpr f32 usualWidth = 2, minHeightInCards = 1.2f;
        return std::max(usualWidth, aspect * minHeightInCards * m_layout.cardHeight);
    }

    // Creates the curve that the cards are on: half an ellipse, from left to right. A card at either end is just
    // outside the view.
    void CreatePath(f32 aspect) {
        const f32 viewWidth = GetViewWidth(aspect);
        m_aspect = aspect;
        m_viewTangent = viewWidth / 2 / CAMERA_DISTANCE;

        // The wider the curve is, the deeper it is, so that it keeps its shape.
        const f32 depthPerRadius = m_layout.middleDepth - m_layout.endDepth;
        const f32 radiusX = (m_layout.cardWidth + viewWidth) / 2;
        const f32 radiusZ = depthPerRadius * radiusX;
        // The path is a spline through `slots - 1` points, at least 2. Cards can be anywhere on it.
        const u32 segmentCount = std::max(m_layout.slots - 2, 1u);
        m_path.clear();
        for (u32 i = 0; i <= segmentCount; ++i) {
            const f32 angle = PI * f32(i) / f32(segmentCount);
            m_path.push_back({-radiusX * std::cos(angle), 0, m_layout.endDepth + radiusZ * std::sin(angle)});
        }
    }

    // Returns where the card is on the path: 0 is its left end and 1 its right end. Without scrolling, the cards are
    // centred. The distance between neighbours is 1 / (slots - 1).
    f32 GetPathPosition(u32 index) const {
        return 0.5f + (f32(index) - f32(m_cards.size() - 1) / 2) / f32(m_layout.slots - 1) + m_scroll.current;
    }
    bool IsOnPath(u32 index) const {
        const f32 position = GetPathPosition(index);
        return position >= 0 && position <= 1;
    }
    f32 GetPositionAfterScroll(u32 index) const {
        const f32 remainingScroll = m_scroll.target - m_scroll.current;
        return GetPathPosition(index) + remainingScroll;
    }
    u32 FindFirstCardAfterScroll() const {
        u32 index = 0;
        while (index + 1 < m_cards.size() && GetPositionAfterScroll(index) < 0)
            ++index;
        return index;
    }

    // Returns the position that a slot will have when the cards stop scrolling. Slot 0 has the first card that will
    // then be on the path, slot 1 the next one, and so on.
    f32 GetSlotPosition(f32 slot) const {
        return GetPositionAfterScroll(FindFirstCardAfterScroll()) + slot / f32(m_layout.slots - 1);
    }

    // If the card would be close to an end of the path when the scrolling stops, scrolls further, until the card is the
    // second one from that end.
    void ScrollIntoView(u32 index) {
        constexpr f32 leftLimit = 0.1f, rightLimit = 0.9f;
        const f32 position = GetPositionAfterScroll(index);
        if (position >= leftLimit && position <= rightLimit)
            return;
        // `slots` cards only fit on the path if the first one is exactly at its left end. Usually, there is one fewer.
        const f32 cardsOnPath = f32(m_layout.slots) - 1;
        const f32 secondSlot = 1, lastButOneSlot = cardsOnPath - 2;
        const f32 newPosition = GetSlotPosition(position < 0.5f ? secondSlot : lastButOneSlot);
        m_scroll.target += newPosition - position;
    }

    // Finds the point at `t`, from 0 to 1, of a Catmull-Rom spline through the points of the path.
    void EvaluatePath(f32 t, Vec3& position, Vec3& tangent) const {
        const s32 last = s32(m_path.size()) - 1;
        const s32 segment = std::min(s32(t * f32(last)), last - 1);
        const f32 u = t * f32(last) - f32(segment);       // within the segment, from 0 to 1
        const Vec3 p0 = m_path[std::max(segment - 1, 0)];
        const Vec3 p1 = m_path[segment], p2 = m_path[segment + 1];        // the segment's ends
        const Vec3 p3 = m_path[std::min(segment + 2, last)];
        // The coefficients of u, u^2 and u^3
        const Vec3 a = p2 - p0;
        const Vec3 b = p0 * 2 - p1 * 5 + p2 * 4 - p3;
        const Vec3 c = p1 * 3 - p0 - p2 * 3 + p3;
        position = p1 + (a * u + b * (u * u) + c * (u * u * u)) * 0.5f;
        tangent = a + b * (2 * u) + c * (3 * u * u);
        tangent = Vec3Length(tangent) < 1e-4f ? Vec3{1, 0, 0} : Vec3Normalize(tangent);
    }

    void Scroll(f32 seconds) {
        m_scroll.Step(seconds);
        ScrollAtEdge(seconds);
        const f32 maxScroll = GetMaxScroll();
        m_scroll.current = std::clamp(m_scroll.current, -maxScroll, maxScroll);
        m_scroll.target = std::clamp(m_scroll.target, -maxScroll, maxScroll);
    }
    // The cards scroll while the pointer is near the left or right edge: the nearer it is, the faster.
    void ScrollAtEdge(f32 seconds) {
        constexpr f32 edgeStart = 0.75f;              // the edge of the window is at 1, and its middle at 0
        constexpr f32 maxSpeed = 8;                   // roughly in cards per second
        const f32 edgeFraction = (std::abs(m_mouse.x) - edgeStart) / (1 - edgeStart);
        if (edgeFraction <= 0 || !FrameIsMouseOver(frame))
            return;
        const bool isScrollingToSelection = std::abs(m_scroll.current - m_scroll.target) >= 0.001f;
        if (isScrollingToSelection)
            return;
        const f32 speed = edgeFraction * edgeFraction * maxSpeed / f32(m_layout.slots);
        m_scroll.Set(m_scroll.current - std::copysign(speed * seconds, m_mouse.x));
    }
    // Returns how far the cards can scroll to either side: until the first or the last one is well inside the view. If
    // all cards fit, they don't scroll.
    f32 GetMaxScroll() const {
        const f32 slots = f32(m_layout.slots), count = f32(m_cards.size());
        if (count <= slots - 2)
            return 0;
        // Distances of the last card from the middle of the path, in slots: without scrolling, and where it stops.
        const f32 unscrolledDistance = (count - 1) / 2;
        const f32 finalDistance = slots / 2 - 2;
        return (unscrolledDistance - finalDistance) / (slots - 1);
    }

    // The cards

    // Rotates a card into view. The cards start one after another. Returns true when this one starts.
    bool Reveal(u32 index, f32 seconds) {
        constexpr f32 lastStartTime = 0.5f;
        Card& card = m_cards[index];
        const f32 startTime = index ? lastStartTime * f32(index) / f32(m_cards.size() - 1) : 0;
        if (m_revealClock <= startTime)
            return false;
        card.reveal.Step(seconds);
        return !std::exchange(card.isRevealed, true);
    }

    // Updates a card's visibility, size and position.
    void UpdateCard(u32 index, f32 seconds) {
        constexpr f32 selectedScale = 1.2f, highlightedScale = 1.1f;
        Card& card = m_cards[index];
        const bool isOnPath = IsOnPath(index);
        card.isVisible = isOnPath && card.reveal.current > 0;
        if (s32(index) == m_selected)
            card.scale.target = selectedScale;
        else
            card.scale.target = card.isHighlighted ? highlightedScale : 1;
        card.scale.Step(seconds);
        if (isOnPath)
            PlaceCard(index);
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

    std::vector<HGrModel> CollectVisibleModels() const {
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
        return models;
    }

    // Moves the models of a card to its position on the curve, and turns the card so that its width follows the curve.
    void PlaceCard(u32 index) {
        Card& card = m_cards[index];
        Vec3 position, tangent;
        EvaluatePath(GetPathPosition(index), position, tangent);
        const GrTransScope world(GR_TRANS_WORLD), texture(GR_TRANS_TEXTURE);
        // The columns are the directions of the card's x, y and z axes in the scene, and its position.
        GrTransMultiply(GR_TRANS_WORLD, {tangent.x, 0, -tangent.z, position.x}, {0, 1, 0, position.y},
                        {tangent.z, 0, tangent.x, position.z});
        // A hidden card is edge-on to the camera. It turns towards the camera while it is revealed.
        GrTransRotate(GR_TRANS_WORLD, {1, 0, 0}, (card.reveal.current - 1) * PI / 2);
        GrTransScale(GR_TRANS_WORLD, card.scale.current);
        GrModelSetTransform(card.face.get(), 0);
        GrModelSetTransform(card.moulding.get(), 0);
        // Texture coordinates range from 0 to 1, but the normals that they are derived from range from -1 to 1.
        GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0.5f, 0});
        GrTransScaleVec(GR_TRANS_TEXTURE, {0.5f, -0.5f, 1});
        GrModelSetTexTransform(card.moulding.get(), 0);
        if (s32(index) == m_selected)
            PlaceGlows();
        PlaceCaption(card);
    }
    // Moves the glows to the selected card, whose transform must be the current one.
    void PlaceGlows() const {
        GrTransIdentity(GR_TRANS_TEXTURE);
        GrTransTranslate(GR_TRANS_TEXTURE, {-m_glowOffset, 0, 0});
        for (const auto& glow : m_glow) {
            GrModelSetTransform(glow.get(), 0);
            GrModelSetTexTransform(glow.get(), 0);
        }
    }
    // Moves the caption to its card, whose transform must be the current one.
    void PlaceCaption(const Card& card) const {
        if (card.captionModels.empty())
            return;
        GrTransScaleVec(GR_TRANS_WORLD, {m_captionScale, m_captionScale, 1});
        if (HasRotatedCaption(card))                  // by 90 degrees, so that its lines run from top to bottom
            GrTransMultiply(GR_TRANS_WORLD, {0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0});
        GrTransTranslate(GR_TRANS_WORLD, card.captionOffset);
        for (const auto& line : card.captionModels)
            GrModelSetTransform(line.get(), 0);
    }

    // In Simplified Chinese, vertical captions aren't rotated. Their characters are stacked, one per line.
    static bool HasStackedCaption(const Card& card) {
        return card.isVertical && TextGetLanguage() == TextChineseSimplified;
    }
    static bool HasRotatedCaption(const Card& card) { return card.isVertical && !HasStackedCaption(card); }
    static void PutCharactersOnLines(std::u16string& text) {
        for (size_t i = text.size() - 1; i > 0; --i)
            text.insert(i, 1, u'\n');
    }

    // Returns half the size of the part of the face that the text uses, in UI units. A rotated line runs along the
    // height of the face.
    Vec2 GetHalfTextArea(const Card& card) const {
        constexpr f32 usedPart = 0.9375f;
        const Vec2 halfFace = HasRotatedCaption(card) ? Vec2{m_half.y, m_half.x} : m_half;
        return halfFace * (usedPart / m_captionScale);
    }

    // The caption is inside the card's face. It is centred at the bottom, even if its characters are stacked. A rotated
    // caption runs down the left side.
    void BuildCaption(Card& card) {
        card.captionModels.clear();
        std::u16string text = card.caption.Text();
        if (!m_captionScale || text.empty())
            return;
        if (HasStackedCaption(card))
            PutCharactersOnLines(text);
        u32 flags = FRAME_TEXT_BOTTOM;
        if (!HasRotatedCaption(card))
            flags |= FRAME_TEXT_CENTRE;
        const Vec2 halfArea = GetHalfTextArea(card);
        std::vector<HGrModel> lines;
        FrameLayoutText(frame, {.text = text.c_str(), .rect = {0, 0, 2 * halfArea.x, 2 * halfArea.y}, .flags = flags,
                                .color = card.isEnabled ? UI_WHITE : UI_COLOR_GREY, .models = &lines});
        for (HGrModel line : lines)
            if (line)
                card.captionModels.emplace_back(line);
        card.captionOffset = {-halfArea.x, -halfArea.y, -0.02f};
    }

    // Returns the card at a point of the window, or -1.
    s32 HitTest(Vec2 point) const {
        constexpr Vec3 camera = {0, 0, -CAMERA_DISTANCE};
        constexpr f32 raySpread = 0.01f;              // the ray gets wider with the distance
        const Vec3 direction = Vec3Normalize({point.x * m_viewTangent, point.y * m_viewTangent / m_aspect, 1});
        for (u32 i = 0; i < m_cards.size(); ++i) {
            const Card& card = m_cards[i];
            f32 distance = INFINITY;
            if (card.isVisible && GrModelIntersectRay(card.face.get(), camera, direction, raySpread, distance))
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
    return UiCtlInstance<CCardSelect>(msg, a, b);
}

HandlePtr<HGrMaterial> UiCardCreateMaterial(HGrTexture texture) {
    return GrPlainMaterial(texture, GR_BLEND_REPLACE, LAYER_CLAMP_U | LAYER_CLAMP_V, TWO_SIDED_NO_FOG);
}

HandlePtr<HGrMaterial> UiCardLoadMaterial(u32 file, bool isGrey) {
    constexpr u32 dynamic = 0x40;                     // the texture can be adjusted
    const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), isGrey ? dynamic : 0));
    if (isGrey)
        GrTextureAdjust(texture.get(), 0, 1, 0, 0.3f, 0.8f);
    return UiCardCreateMaterial(texture.get());
}
