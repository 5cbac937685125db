#include "Engine/Frame/FrInternal.h"

#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace {

constexpr u32 IMAGE_SIZE = 32;              // texels and pixels
constexpr u32 SLOT_COUNT = 6;
constexpr u32 DEVICE_SHOWS_CURSOR = 0x40;   // capability bit
constexpr u32 TEXTURE_FLAGS = 68;           // of cursor images, which can be changed
constexpr u32 ATTACHED_CHILD_ID = u32(-2);  // of the attached frame, whose parent is the root

struct Cursors {
    FrameCursorImage slots[SLOT_COUNT];
    u32 defaultSlot = 0;
    CFrame* ownerFrame = nullptr;           // whose image is shown
    FrameCursorImage* currentImage = nullptr;
    bool showsPlaceholder = false;          // the device shows the normal pointer until `currentImage` is loaded
    HandlePtr<HGrModel> softwareCursor;     // if the device can't show one
    s32 showCount = 0;                      // the cursor is hidden if this is below 0
    HFrame attachedFrame = 0;
    Vec2 attachedOffset;
    Vec2 pointer;                           // fractions of the screen
    std::unordered_map<std::u16string, HandlePtr<HGrTexture>> namedTextures;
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

u32 GetArrowColor(char pixel) {
    switch (pixel) {
    case '#': return 0xFF000000;
    case '.': return 0xFFFFFFFF;
    default: return 0;
    }
}

HGrTexture CreateArrowTexture() {
    std::vector<u32> texels(IMAGE_SIZE * IMAGE_SIZE);
    for (u32 y = 0; y < std::size(ARROW); ++y)
        for (u32 x = 0; ARROW[y][x]; ++x)
            texels[y * IMAGE_SIZE + x] = GetArrowColor(ARROW[y][x]);
    const u8* levels[] = {reinterpret_cast<const u8*>(texels.data())};
    return GrTextureCreate(levels, IMG_ARGB_8888, {IMAGE_SIZE, IMAGE_SIZE}, 1, TEXTURE_FLAGS);
}

// Returns the texture with this name, ignoring case.
HGrTexture GetNamedTexture(const char16_t* name) {
    std::u16string key(name);
    for (char16_t& c : key)
        if (c >= 'a' && c <= 'z')
            c -= 'a' - 'A';
    HandlePtr<HGrTexture>& texture = State().namedTextures[key];
    if (!texture)
        texture.reset(GrTextureCreateFromFile(name, TEXTURE_FLAGS));
    return texture.get();
}

void SetImage(FrameCursorImage& image, HGrTexture texture, const FrameHotspot* hotspot) {
    if (image.texture)
        GrTextureBltFull(image.texture.get(), {0, 0}, texture, 0);
    else
        image.texture.reset(GrTextureDuplicateHandle(texture));
    image.isPending = true;
    if (hotspot)
        image.hotspot = *hotspot;
}

HGrMaterial GetMaterial(FrameCursorImage& image) {
    if (!image.material) {
        constexpr u32 stageOp = GR_BLEND_BY_ALPHA, textureFlags = 0, sortOrder = 11;
        HGrTexture texture = image.texture.get();
        image.material.reset(
            GrMaterialCreate(1, &texture, &stageOp, &textureFlags, nullptr, nullptr, FrMaterialFlags, sortOrder));
    }
    return image.material.get();
}

// Moves the software cursor so that the centre of the hotspot's texel is at the pointer.
void MoveSoftwareCursor() {
    Cursors& state = State();
    if (!state.softwareCursor)
        return;
    const FrameSize screen = FrameGetScreenSize();
    const f32 pixel = FrameGetPixelSize();
    const FrameHotspot hotspot = state.currentImage ? state.currentImage->hotspot : FrameHotspot{};
    // In pixels from the lower left corner of the image, whereas the hotspot is measured from the top left corner.
    const Vec2 texelCentre{f32(hotspot.x) + 0.5f, f32(IMAGE_SIZE) - f32(hotspot.y) - 0.5f};
    GrTransIdentity(GR_TRANS_PROJECTION);
    GrTransOrtho(GR_TRANS_PROJECTION, {0, 0, screen.width, screen.height}, 1);
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransTranslate(GR_TRANS_VIEW, {state.pointer.x * screen.width - pixel * texelCentre.x,
                                     state.pointer.y * screen.height - pixel * texelCentre.y, 0});
    GrModelCaptureView(state.softwareCursor.get());
}

void CreateSoftwareCursor() {
    Cursors& state = State();
    f32 side = f32(IMAGE_SIZE) * FrameGetPixelSize();
    FrameCursorImage& image = state.currentImage ? *state.currentImage : state.slots[0];
    state.softwareCursor.reset(FrModelCreateQuad({0, 0, side, side}, {0, 0}, {1, 1}, GetMaterial(image)));
    MoveSoftwareCursor();
}

void ShowImage(FrameCursorImage* image) {
    Cursors& state = State();
    if (image == state.currentImage)
        return;
    state.currentImage = image;
    if (state.softwareCursor) {
        GrModelSetPartMaterial(state.softwareCursor.get(), 0, GetMaterial(*image));
        MoveSoftwareCursor();
    } else {
        image->isPending = true;
    }
}

// Sets the image for the pointer over this frame. If no hotspot is given, the frame keeps its previous one. For the
// frame's first image, that is the hotspot of the normal pointer.
void SetFrameImage(HFrame id, HGrTexture texture, const FrameHotspot* hotspot) {
    CFrame& frame = FrGet(id);
    const bool isNew = !frame.cursor;
    if (isNew) {
        frame.cursor = std::make_unique<FrameCursorImage>();
        frame.cursor->hotspot = State().slots[0].hotspot;
    }
    SetImage(*frame.cursor, texture, hotspot);
    if (isNew && State().ownerFrame == &frame)
        FrCursorShowFor(&frame);
}

bool IsCursorShown() { return State().showCount >= 0; }

}  // namespace

void FrCursorInit() {
    Cursors& state = State();
    if (state.slots[0].texture)
        return;
    // All slots show the arrow until they get another image.
    HandlePtr<HGrTexture> arrow(CreateArrowTexture());
    FrameHotspot tip;
    for (FrameCursorImage& slot : state.slots)
        SetImage(slot, arrow.get(), &tip);
    state.currentImage = &state.slots[0];
    u32 caps = 0;
    GrDevQueryDriver(GR_DRIVER_CHOSEN, 0, 0, nullptr, &caps, nullptr);
    if (!(caps & DEVICE_SHOWS_CURSOR))
        CreateSoftwareCursor();
}

void FrCursorOnDestroyed(CFrame& frame) {
    Cursors& state = State();
    if (state.ownerFrame == &frame)
        FrCursorShowFor(nullptr);
    frame.cursor.reset();
    if (frame.parent)
        return;
    // The root is destroyed last.
    state = {};
}

// Shows the cursor for a pointer over this frame: the frame's own image or, if it has none, the image of slot 0. If the
// pointer isn't over a frame, shows the slot that FrCursorSetDefault has chosen.
void FrCursorShowFor(CFrame* frame) {
    Cursors& state = State();
    FrameCursorImage* image = &state.slots[0];
    if (!frame)
        image = &state.slots[state.defaultSlot];
    else if (frame->cursor)
        image = frame->cursor.get();
    ShowImage(image);
    state.ownerFrame = frame;
}

void FrCursorSetDefault(u32 slot) {
    ASSERT(slot < SLOT_COUNT);
    State().defaultSlot = slot;
    if (!State().ownerFrame)
        FrCursorShowFor(nullptr);
}

void FrCursorOnPointerMoved(Vec2 pointer) {
    Cursors& state = State();
    state.pointer = pointer;
    MoveSoftwareCursor();
    if (CFrame* attached = FrFind(state.attachedFrame)) {
        FrameSize screen = FrameGetScreenSize();
        FrameMoveTo(attached->id, pointer * Vec2{screen.width, screen.height} - state.attachedOffset);
    }
}

void FrCursorOnScreenChanged() {
    if (State().softwareCursor)
        CreateSoftwareCursor();
}

// Sends a new image to the device. While the image is loading, the device shows the normal pointer.
void FrCursorUpdate() {
    Cursors& state = State();
    if (state.softwareCursor || !IsCursorShown() || !state.currentImage || !state.currentImage->isPending)
        return;
    const bool isReady = GrTextureIsReady(state.currentImage->texture.get());
    if (!isReady && state.showsPlaceholder)
        return;                             // the image is still loading
    state.showsPlaceholder = !isReady;
    state.currentImage->isPending = !isReady;
    const FrameCursorImage& image = isReady ? *state.currentImage : state.slots[0];
    GrDevSetCursor(nullptr, image.texture.get(), {image.hotspot.x, image.hotspot.y});
}

void FrCursorDraw() {
    if (HGrModel model = State().softwareCursor.get(); model && IsCursorShown())
        GrDevRenderModels(nullptr, 1, &model, 0);
}

bool FrCursorIsAttached(const CFrame& frame) { return State().attachedFrame == frame.id; }

void FrCursorDetach() {
    if (HFrame attached = std::exchange(State().attachedFrame, 0); FrFind(attached))
        FrameClose(attached);
}

void FrameSetCursorImage(u32 slot, const char16_t* imageName, FrameHotspot hotspot) {
    ASSERT(slot < SLOT_COUNT && imageName);
    SetImage(State().slots[slot], GetNamedTexture(imageName), &hotspot);
}

void FrameSetCursor(HFrame frame, u32 slot) {
    ASSERT(slot < SLOT_COUNT);
    const FrameCursorImage& source = State().slots[slot];
    SetFrameImage(frame, source.texture.get(), &source.hotspot);
}

void FrameSetCursorByName(HFrame frame, const char16_t* imageName, FrameHotspot hotspot) {
    ASSERT(imageName);
    SetFrameImage(frame, GetNamedTexture(imageName), &hotspot);
}

void FrameSetCursorName(HFrame frame, const char16_t* imageName) {
    ASSERT(imageName);
    FrameSetCursorModel(frame, GetNamedTexture(imageName));
}

void FrameSetCursorModel(HFrame frame, HGrTexture image) {
    ASSERT(image);
    SetFrameImage(frame, image, nullptr);
}

void FrameClearCursor(HFrame id) {
    CFrame& frame = FrGet(id);
    // The image may still be shown, so destroy it only after another one has replaced it.
    std::unique_ptr<FrameCursorImage> old = std::move(frame.cursor);
    if (State().ownerFrame == &frame)
        FrCursorShowFor(&frame);
}

void FrameShowCursor(bool show) {
    Cursors& state = State();
    const bool wasShown = IsCursorShown();
    state.showCount += show ? 1 : -1;
    const bool isShown = IsCursorShown();
    if (isShown == wasShown || state.softwareCursor)
        return;
    state.showsPlaceholder = false;
    if (!isShown)
        GrDevSetCursor(nullptr, nullptr, {0, 0});
    else if (state.currentImage)
        state.currentImage->isPending = true;       // FrCursorUpdate sends the image to the device
}

HFrame FrameAttachToCursor(u32 style, FrameProc procedure, FrameArg param, FrameSize size, Vec2 offset) {
    Cursors& state = State();
    ASSERT(procedure && !FrFind(state.attachedFrame));
    HFrame id = FrameCreate(0, style | FRAME_STYLE_WINDOW, ATTACHED_CHILD_ID, procedure, param);
    if (!FrFind(id))
        return 0;
    state.attachedFrame = id;
    state.attachedOffset = offset;
    FrameSetMouseFlags(id, 0, ~0u);
    FrameSize screen = FrameGetScreenSize();
    FrPlaceFromBottomLeft(FrGet(id), state.pointer * Vec2{screen.width, screen.height} - offset, size);
    FrOrderInvalidate();
    return id;
}

void FrameDetachFromCursor() { FrCursorDetach(); }
