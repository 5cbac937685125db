#include "Engine/Frame/FrInternal.h"

#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace {

constexpr u32 SIZE = 32;                    // texels of an image, pixels on the screen
constexpr u32 SLOTS = 6;
constexpr u32 DEVICE_SHOWS_CURSOR = 0x40;   // capability bit
constexpr u32 TEXTURE_FLAGS = 68;           // of the images
constexpr u32 ATTACHED_CHILD_ID = u32(-2);  // of the root

struct Cursors {
    FrameCursorImage slots[SLOTS];
    u32 defaultSlot = 0;
    CFrame* frame = nullptr;                // whose image is shown
    FrameCursorImage* current = nullptr;
    bool hasStandIn = false;                // the device shows the normal pointer until that one's picture has come
    HandlePtr<HGrModel> model;              // the software pointer, when the device cannot show one
    s32 shown = 0;                          // hidden below 0
    HFrame attached = 0;
    Vec2 attachedOffset;
    Vec2 pointer;                           // fractions of the screen
    std::unordered_map<std::u16string, HandlePtr<HGrTexture>> named;
};
Cursors& State() {
    static Cursors cursors;
    return cursors;
}

// An arrow with its tip at the top-left corner: '#' black, '.' white.
constexpr const char* ARROW[] = {
    "#",           "##",           "#.#",          "#..#",        "#...#",       "#....#",      "#.....#",
    "#......#",    "#.......#",    "#........#",   "#.........#", "#......#####", "#...#..#",   "#..##..#",
    "#.#  #..#",   "##   #..#",    "#     #..#",   "      #..#",  "       #..#",  "       #..#", "        ##",
};

HGrTexture MakeArrow() {
    std::vector<u32> texels(SIZE * SIZE);
    for (u32 y = 0; y < std::size(ARROW); ++y)
        for (u32 x = 0; ARROW[y][x]; ++x)
            texels[y * SIZE + x] = ARROW[y][x] == '#' ? 0xFF000000 : ARROW[y][x] == '.' ? 0xFFFFFFFF : 0;
    const u8* levels[] = {reinterpret_cast<const u8*>(texels.data())};
    return GrTextureCreate(levels, IMG_ARGB_8888, {SIZE, SIZE}, 1, TEXTURE_FLAGS);
}

HGrTexture NamedTexture(const char16_t* name) {
    std::u16string key(name);
    for (char16_t& c : key)
        c = c >= 'a' && c <= 'z' ? c - 32 : c;
    HandlePtr<HGrTexture>& texture = State().named[key];
    if (!texture)
        texture.reset(GrTextureCreateFromFile(name, TEXTURE_FLAGS));
    return texture.get();
}

void SetImage(FrameCursorImage& image, HGrTexture texture, const FrameHotspot* hotspot) {
    if (image.texture)
        GrTextureBltFull(image.texture.get(), {0, 0}, texture, 0);
    else
        image.texture.reset(GrTextureDuplicateHandle(texture));
    image.pending = true;
    if (hotspot)
        image.hotspot = *hotspot;
}

HGrMaterial MaterialOf(FrameCursorImage& image) {
    if (!image.material) {
        constexpr u32 stageOp = GR_BLEND_BY_ALPHA, textureFlags = 0, sortOrder = 11;
        HGrTexture texture = image.texture.get();
        image.material.reset(
            GrMaterialCreate(1, &texture, &stageOp, &textureFlags, nullptr, nullptr, FrMaterialFlags, sortOrder));
    }
    return image.material.get();
}

// The centre of the hotspot's texel lies on the pointer.
void PlaceModel() {
    Cursors& state = State();
    if (!state.model)
        return;
    FrameSize screen = FrameGetScreenSize();
    f32 pixel = FrameGetPixelSize();
    FrameHotspot hotspot = state.current ? state.current->hotspot : FrameHotspot{};
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {0, 0, screen.width, screen.height}, 1);
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransTranslate(GR_TRANS_VIEW, {state.pointer.x * screen.width - pixel * (f32(hotspot.x) + 0.5f),
                                     state.pointer.y * screen.height - pixel * (f32(SIZE) - f32(hotspot.y) - 0.5f), 0});
    GrModelCaptureView(state.model.get());
}

void MakeModel() {
    Cursors& state = State();
    f32 side = f32(SIZE) * FrameGetPixelSize();
    FrameCursorImage& image = state.current ? *state.current : state.slots[0];
    state.model.reset(FrModelQuad({0, 0, side, side}, {0, 0}, {1, 1}, MaterialOf(image)));
    PlaceModel();
}

void Show(FrameCursorImage* image) {
    Cursors& state = State();
    if (image == state.current)
        return;
    state.current = image;
    if (state.model) {
        GrModelSetPartMaterial(state.model.get(), 0, MaterialOf(*image));
        PlaceModel();
    } else {
        image->pending = true;
    }
}

// Without a hotspot the frame's own image keeps the one that it has, at first that of the normal pointer.
void SetOwnImage(HFrame id, HGrTexture texture, const FrameHotspot* hotspot) {
    CFrame& frame = FrGet(id);
    const bool isNew = !frame.cursor;
    if (isNew) {
        frame.cursor = std::make_unique<FrameCursorImage>();
        frame.cursor->hotspot = State().slots[0].hotspot;
    }
    SetImage(*frame.cursor, texture, hotspot);
    if (isNew && State().frame == &frame)
        FrCursorChoose(&frame);
}

bool IsShown() { return State().shown >= 0; }

}  // namespace

void FrCursorCreated() {
    Cursors& state = State();
    if (state.slots[0].texture)
        return;
    HandlePtr<HGrTexture> arrow(MakeArrow());
    FrameHotspot tip;
    for (FrameCursorImage& slot : state.slots)
        SetImage(slot, arrow.get(), &tip);
    state.current = &state.slots[0];
    u32 caps = 0;
    GrDevQueryDriver(GR_DRIVER_CHOSEN, 0, 0, nullptr, &caps, nullptr);
    if (!(caps & DEVICE_SHOWS_CURSOR))
        MakeModel();
}

void FrCursorDestroyed(CFrame& frame) {
    Cursors& state = State();
    if (state.frame == &frame)
        FrCursorChoose(nullptr);
    frame.cursor.reset();
    if (frame.parent)
        return;
    // The root is the last frame to go.
    state = {};
}

void FrCursorChoose(CFrame* frame) {
    Cursors& state = State();
    Show(!frame ? &state.slots[state.defaultSlot] : frame->cursor ? frame->cursor.get() : &state.slots[0]);
    state.frame = frame;
}

void FrCursorSetDefault(u32 slot) {
    ASSERT(slot < SLOTS);
    State().defaultSlot = slot;
    if (!State().frame)
        FrCursorChoose(nullptr);
}

void FrCursorMoved(Vec2 pointer) {
    Cursors& state = State();
    state.pointer = pointer;
    PlaceModel();
    if (CFrame* attached = FrFind(state.attached)) {
        FrameSize screen = FrameGetScreenSize();
        FrameMoveTo(attached->id, pointer * Vec2{screen.width, screen.height} - state.attachedOffset);
    }
}

void FrCursorScreenChanged() {
    if (State().model)
        MakeModel();
}

void FrCursorUpdate() {
    Cursors& state = State();
    if (state.model || !IsShown() || !state.current || !state.current->pending)
        return;
    const bool isReady = GrTextureIsReady(state.current->texture.get());
    if (std::exchange(state.hasStandIn, !isReady) && !isReady)
        return;
    state.current->pending = !isReady;
    const FrameCursorImage& image = isReady ? *state.current : state.slots[0];
    GrDevSetCursor(nullptr, image.texture.get(), {image.hotspot.x, image.hotspot.y});
}

void FrCursorDraw() {
    if (HGrModel model = State().model.get(); model && IsShown())
        GrDevRenderModels(nullptr, 1, &model, 0);
}

bool FrCursorIsAttached(const CFrame& frame) { return State().attached == frame.id; }

void FrCursorDetach() {
    if (HFrame attached = std::exchange(State().attached, 0); FrFind(attached))
        FrameClose(attached);
}

void FrameSetCursorImage(u32 slot, const char16_t* imageName, FrameHotspot hotspot) {
    ASSERT(slot < SLOTS && imageName);
    SetImage(State().slots[slot], NamedTexture(imageName), &hotspot);
}

void FrameSetCursor(HFrame frame, u32 slot) {
    ASSERT(slot < SLOTS);
    const FrameCursorImage& source = State().slots[slot];
    SetOwnImage(frame, source.texture.get(), &source.hotspot);
}

void FrameSetCursorByName(HFrame frame, const char16_t* imageName, FrameHotspot hotspot) {
    ASSERT(imageName);
    SetOwnImage(frame, NamedTexture(imageName), &hotspot);
}

void FrameSetCursorName(HFrame frame, const char16_t* imageName) {
    ASSERT(imageName);
    FrameSetCursorModel(frame, NamedTexture(imageName));
}

void FrameSetCursorModel(HFrame frame, HGrTexture image) {
    ASSERT(image);
    SetOwnImage(frame, image, nullptr);
}

void FrameClearCursor(HFrame id) {
    CFrame& frame = FrGet(id);
    // The image may be the one that is shown.
    std::unique_ptr<FrameCursorImage> old = std::move(frame.cursor);
    if (State().frame == &frame)
        FrCursorChoose(&frame);
}

void FrameShowCursor(bool show) {
    Cursors& state = State();
    bool before = IsShown();
    state.shown += show ? 1 : -1;
    if (before == IsShown() || state.model)
        return;
    state.hasStandIn = false;
    if (!before && state.current)
        state.current->pending = true;
    else if (before)
        GrDevSetCursor(nullptr, nullptr, {0, 0});
}

HFrame FrameAttachToCursor(u32 style, FrameProc procedure, FrameArg param, FrameSize size, Vec2 offset) {
    Cursors& state = State();
    ASSERT(procedure && !FrFind(state.attached));
    HFrame id = FrameCreate(0, style | FRAME_STYLE_WINDOW, ATTACHED_CHILD_ID, procedure, param);
    if (!FrFind(id))
        return 0;
    state.attached = id;
    state.attachedOffset = offset;
    FrameSetMouseFlags(id, 0, ~0u);
    FrameSize screen = FrameGetScreenSize();
    FrPlaceLeftBottom(FrGet(id), state.pointer * Vec2{screen.width, screen.height} - offset, size);
    FrOrderInvalidate();
    return id;
}

void FrameDetachFromCursor() { FrCursorDetach(); }
