#include "Engine/Model/MdlImpostor.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlImpostorInt.h"
#include "Engine/Model/MdlSeq.h"
#include "Engine/Model/MdlTrack.h"

#include <array>
#include <map>
#include <numbers>

namespace {

constexpr u32 SHEET_COUNT = 14, SHEET_SIZE = 256, SIDES = 8, SMALL_SIZE = 32, LARGE_SIZE = 64;
constexpr MdlTicks FADE_TIME = 150'000, BALANCE_INTERVAL = 50'000;
constexpr f32 CAMERA_HEIGHT = 205.4f, TARGET_HEIGHT = 76,
              HORIZONTAL_FRACTION = 0.9659258f;   // of the distance: the camera looks down by 15 degrees
constexpr f32 INSET = 0.006f;                     // in texture coordinates; leaves out pixels of neighbouring images
constexpr u32 IMAGE_SEQUENCE = 0x8985FC36;        // the sequence that images show
constexpr u32 ALPHA_EFFECT = MDL_SET_IMPOSTOR;    // writes what a model covers to the alpha channel
constexpr u32 DEBUG_ID = 0xC0000000;

// For each side, the horizontal part of the unit vector from the model to the camera. Its length is
// HORIZONTAL_FRACTION, because the camera is above the model.
constexpr Vec2 SIDE_DIRECTIONS[SIDES] = {
    {0.8923990f, -0.3696440f}, {0.3696440f, -0.8923990f}, {-0.3696440f, -0.8923990f}, {-0.8923990f, -0.3696440f},
    {-0.8923990f, 0.3696440f}, {-0.3696440f, 0.8923990f}, {0.3696440f, 0.8923990f},   {0.8923990f, 0.3696440f},
};

// An image of a model, seen from one side.
struct SideImage {
    HandlePtr<HGrTexture>  cell;                  // the part of a texture sheet with the image; null: no image
    HandlePtr<HGrMaterial> material;
    HandlePtr<HGrMaterial> missingMaterial;       // wasn't loaded yet when the image was drawn
    GrRectU  rect{};                              // of the cell, in pixels
    u32      daylightVersion = 0;                 // s_daylightVersion when the image was drawn
    MdlTicks requestedAt = -1;
    u32      requestCount = 0;                    // in the frame at `requestedAt`

    u32 GetPriority() const { return requestedAt == MdlClock() ? requestCount : 0; }
};

std::vector<HandlePtr<HGrTextureSheet>> s_sheets;
HandlePtr<HGrMaterial> s_plainMaterial;           // for quads without an image
u32      s_deviceResetCount;
MdlTicks s_balancedAt;
bool     s_lacksSpace;                            // there was no space for an image

struct Daylight {                                 // the sum of all directional lights
    Vec3 sun, ambient, direction;
    bool operator==(const Daylight&) const = default;
};
Daylight s_daylight;
u32  s_daylightVersion;                           // increases whenever s_daylight changes
bool s_hasRedrawn;                                // an image has been drawn again in this frame

Daylight GetCurrentDaylight() {
    Daylight sum;
    const CGrLightZone* zone = GrLightZoneGetCurrent();
    if (!zone)
        return sum;
    for (const CGrLight* light : zone->lights) {
        if (light->kind != GR_LIGHT_DIRECTIONAL)
            continue;
        const Vec3 diffuse = {light->diffuse[0], light->diffuse[1], light->diffuse[2]};
        const f32 brightness = Vec3Length(diffuse);
        sum.sun += diffuse;
        sum.ambient += {light->ambient[0], light->ambient[1], light->ambient[2]};
        sum.direction += light->vector * brightness;            // brighter lights count more
    }
    return sum;
}

// Divides the circle into eight sectors, and returns the number of the one that contains the direction. The sides of a
// model are numbered in the same way: a camera that looks in this direction sees the side with this number.
//
//             +y
//           1 | 2
//         0   |   3
//     -x -----+----- +x
//         7   |   4
//           6 | 5
//             -y
u32 GetSector(const Vec2& direction) {
    const Vec2 d = direction.x == 0 && direction.y == 0 ? Vec2{0, 1} : direction;
    const bool isMostlyX = std::fabs(d.x) > std::fabs(d.y);
    if (d.x < 0 && d.y > 0)
        return isMostlyX ? 0 : 1;
    if (d.x < 0)
        return isMostlyX ? 7 : 6;
    if (d.y > 0)
        return isMostlyX ? 3 : 2;
    return isMostlyX ? 4 : 5;
}

ImgSize GetImageSize(const ModelExtent& modelSize) {
    const f32 height = std::fabs(modelSize.top - modelSize.bottom);
    if (modelSize.radius <= 45 && height <= 90)
        return {SMALL_SIZE, SMALL_SIZE};
    if (height < modelSize.radius / 2)
        return {LARGE_SIZE, SMALL_SIZE};
    return {modelSize.radius < height / 4 ? SMALL_SIZE : LARGE_SIZE, LARGE_SIZE};
}

// Prepares the device for drawing to an image's cell, and restores the device at the end of the scope.
class CellTargetScope {
public:
    explicit CellTargetScope(const SideImage& image) : m_debugMode(GrDevGetDebugMode(nullptr)) {
        constexpr f32 sheetSize = SHEET_SIZE, noFog = 0;
        constexpr u32 normalView = 0, performanceOverlay = 1;   // all other modes replace the materials
        if (m_debugMode != performanceOverlay)
            GrDevSetDebugMode(nullptr, normalView);
        GrDevPushFog(nullptr);
        GrDevSetFog(nullptr, 0, noFog, noFog);
        GrDevSetHaze(nullptr, noFog, noFog);
        GrDevSetRenderTarget(nullptr, image.cell.get(), true);
        GrDevSetViewport(nullptr, {f32(image.rect.left) / sheetSize, f32(image.rect.top) / sheetSize,
                                   f32(image.rect.right) / sheetSize, f32(image.rect.bottom) / sheetSize});
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
    }
    ~CellTargetScope() {
        GrDevSetRenderTarget(nullptr, nullptr, true);
        GrDevSetViewport(nullptr, {0, 0, 1, 1});
        GrDevPopFog(nullptr);
        GrDevSetDebugMode(nullptr, m_debugMode);
    }
    CellTargetScope(const CellTargetScope&) = delete;
    CellTargetScope& operator=(const CellTargetScope&) = delete;

private:
    const u32 m_debugMode;
};

// Returns the corners of the box around a model. z grows downwards.
std::array<Vec3, 8> GetBoxCorners(const ModelExtent& size) {
    std::array<Vec3, 8> corners;
    u32 count = 0;
    for (f32 z : {-size.bottom, -size.top})
        for (f32 y : {-size.radius, size.radius})
            for (f32 x : {-size.radius, size.radius})
                corners[count++] = {x, y, z};
    return corners;
}

// Returns a handle to a material of the model that is still loading, or null.
HandlePtr<HGrMaterial> FindLoadingMaterial(const CModel& model) {
    for (const auto& material : model.CurrentSet()->materials)
        if (GrMaterialIsLoading(material.get()))
            return HandlePtr<HGrMaterial>(HandleDuplicate(material.get()));
    return nullptr;
}

bool HasSpace(const ImgSize& size) {
    return std::ranges::any_of(s_sheets, [&](const auto& sheet) { return GrTextureSheetCanFit(sheet.get(), size); });
}

}  // namespace

// The images of all models with the same appearance: they use the same file and textures, and face the same way.
class ImpostorImages {
public:
    struct Key {
        ModelGeometry*   geometry;
        ModelDefinition* definition;
        u32  facing;                              // the sector in which the model faces
        bool hasPlainLight;
        std::array<u32, MODEL_TEXTURE_SLOTS> textureIds;
        u32  repertoireId;                        // IMAGE_SEQUENCE may arrive later
        auto operator<=>(const Key&) const = default;
    };
    static Key MakeKey(const CModel& model, u32 facing) {
        Key key{model.geometry.Get(), model.definition.Get(), facing, (model.flags & MODEL_PLAIN_LIGHT) != 0, {},
                model.repertoire->id};
        for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
            if (model.overrides[slot])
                key.textureIds[slot] = GrTextureGetDataId(model.overrides[slot].get());
        return key;
    }

    ImpostorImages(const Key& key, const CModel& firstModel)
        : m_key(key), m_position(firstModel.position), m_forward{firstModel.forward.x, firstModel.forward.y, 0},
          m_imageSize(GetImageSize(GetModelSize())) {
        for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
            if (firstModel.overrides[slot])
                m_textures[slot].reset(GrTextureDuplicateHandle(firstModel.overrides[slot].get()));
        m_forward = m_forward.x == 0 && m_forward.y == 0 ? Vec3{0, 1, 0} : Vec3Normalize(m_forward);
    }

    static std::map<Key, std::unique_ptr<ImpostorImages>>& GetAll() {
        static std::map<Key, std::unique_ptr<ImpostorImages>> all;
        return all;
    }
    // Releases images that aren't needed in this frame, to make room for images that are.
    static void Balance();
    struct PrioritizedSide;
    static bool CreateByReplacing(const PrioritizedSide& requested, std::vector<PrioritizedSide>& candidates);
    static std::vector<PrioritizedSide> ListByPriority();
    static bool ReleaseLowest(std::vector<PrioritizedSide>& candidates, u32 priority);
    static void ReleaseAll();                     // visible images are then drawn again

    const ModelExtent& GetModelSize() const { return m_key.definition->file->vectors[0]; }
    f32  GetHorizontalDistance() const { return m_key.definition->file->impostorDistance * HORIZONTAL_FRACTION; }
    bool CanShow(u32 side) const { return m_sides[side].cell || HasSpace(m_imageSize); }
    const SideImage& GetSide(u32 side) const { return m_sides[side]; }
    void Request(u32 side) {
        SideImage& image = m_sides[side];
        image.requestCount = image.GetPriority() + 1;
        image.requestedAt = MdlClock();
    }
    bool Create(u32 side);                        // returns false if there is no space for the image
    void Update(u32 side);
    void Release(u32 side);

    std::vector<MdlImpostor*> users;

private:
    friend class MdlImpostor;
    void CalculateView();
    HandlePtr<HGrMaterial> MakeMaterial(HGrTexture cell) const;
    HandlePtr<HModel> CreateModel() const;
    void Draw(SideImage& image, const Vec2& direction);
    void DrawToCell(SideImage& image, HModel model, const std::vector<HGrModel>& list) const;

    const Key m_key;
    MdlBlitTextures m_textures;
    const Vec3 m_position;
    Vec3      m_forward;
    ImgSize   m_imageSize;
    GrRect    m_viewRect{};                       // the area that the camera has to see, ...
    f32       m_viewDepth = 0;                    // ... at this distance; 0: not calculated yet
    SideImage m_sides[SIDES];
};

// Calculates how much the camera has to see so that the whole model is in the image. Heights are negative, because z
// grows downwards.
void ImpostorImages::CalculateView() {
    const GrTransScope view(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, {GetHorizontalDistance(), 0, -CAMERA_HEIGHT}, {0, 0, -TARGET_HEIGHT}, {0, 0, -1});
    std::array<Vec3, 8> corners = GetBoxCorners(GetModelSize());
    GrTransTransformPoints(GR_TRANS_VIEW, false, u32(corners.size()), corners.data());

    // Project the corners to a plane at the distance of the farthest one.
    for (const Vec3& corner : corners)
        m_viewDepth = std::max(m_viewDepth, corner.z);
    constexpr f32 infinity = std::numeric_limits<f32>::infinity();
    m_viewRect = {infinity, infinity, -infinity, -infinity};
    for (const Vec3& corner : corners) {
        const f32 factor = m_viewDepth / std::max(corner.z, 1.0f), x = corner.x * factor, y = corner.y * factor;
        m_viewRect = {std::min(m_viewRect.x0, x), std::min(m_viewRect.y0, y), std::max(m_viewRect.x1, x),
                      std::max(m_viewRect.y1, y)};
    }
}

// Draws the image of a side to a free cell of a texture sheet. Returns false if no sheet has space for it.
bool ImpostorImages::Create(u32 side) {
    SideImage& image = m_sides[side];
    for (const auto& sheet : s_sheets) {
        image.cell.reset(GrTextureSheetAlloc(sheet.get(), m_imageSize, image.rect));
        if (image.cell)
            break;
    }
    if (!image.cell)
        return false;
    if (m_viewDepth == 0)
        CalculateView();
    image.material = MakeMaterial(image.cell.get());
    Draw(image, SIDE_DIRECTIONS[side]);
    return true;
}

// Draws the image again if the daylight has changed, or if a missing material has been loaded. To save time, only one
// image is drawn again in each frame.
void ImpostorImages::Update(u32 side) {
    SideImage& image = m_sides[side];
    const bool hasNewMaterial = image.missingMaterial && !GrMaterialIsLoading(image.missingMaterial.get());
    const bool isOutdated = hasNewMaterial || image.daylightVersion != s_daylightVersion;
    if (!isOutdated || s_hasRedrawn)
        return;
    s_hasRedrawn = true;
    Draw(image, SIDE_DIRECTIONS[side]);
}

// Returns a material that shows the image. If pixels have a colour but no alpha, they are a glow, which a second layer
// adds to the background.
HandlePtr<HGrMaterial> ImpostorImages::MakeMaterial(HGrTexture cell) const {
    constexpr u32 addWhereTransparent = 12, modulate = GR_LAYER_MODULATE_COLOR | GR_LAYER_TRANSFORMED;
    const ModelGeometry& geometry = *m_key.geometry;
    const bool hasGlow = std::ranges::any_of(geometry.materials, [&](const auto& m) { return MdlIsGlow(geometry, m); });
    const HGrTexture textures[] = {cell, cell};
    constexpr u32 ops[] = {GR_BLEND_BY_ALPHA, addWhereTransparent},
                  flags[] = {modulate | GR_LAYER_CONSTANT_ALPHA, modulate | GR_LAYER_CONSTANT_COLOR};
    return HandlePtr<HGrMaterial>(GrMaterialCreate(hasGlow ? 2 : 1, textures, ops, flags, nullptr, nullptr, 0, 0));
}

// Returns a temporary model that looks like the models for which these images are drawn.
HandlePtr<HModel> ImpostorImages::CreateModel() const {
    constexpr u32 flags = MODEL_NO_IMPOSTOR | MODEL_SILENT | MODEL_FULL_DETAIL | MODEL_SHOW_AT_ONCE;
    CModel* model = new CModel({m_key.geometry, m_key.definition}, m_position,
                               flags | (m_key.hasPlainLight ? u32(MODEL_PLAIN_LIGHT) : 0));
    HandlePtr<HModel> handle(MdlWrap(model));
    for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
        if (m_textures[slot])
            model->overrides[slot].reset(HandleDuplicate(m_textures[slot].get()));
    model->Build();
    ModelSetPositionForward(handle.get(), m_position, m_forward);
    ModelPlaySequenceById(handle.get(), IMAGE_SEQUENCE, MODEL_SEQ_NO_BLEND);
    return handle;
}

// Draws the image again, with a temporary model. `direction` is one of SIDE_DIRECTIONS. These vectors have the length
// HORIZONTAL_FRACTION, so the camera has the same horizontal distance as in CalculateView.
void ImpostorImages::Draw(SideImage& image, const Vec2& direction) {
    image.daylightVersion = s_daylightVersion;
    const f32 distance = m_key.definition->file->impostorDistance;
    const Vec3 camera = m_position + Vec3{distance * direction.x, distance * direction.y, -CAMERA_HEIGHT};
    const Vec3 target = m_position - Vec3{0, 0, TARGET_HEIGHT};
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransFrustum(GR_TRANS_PROJECTION, m_viewRect, m_viewDepth);
    GrTransLookAt(GR_TRANS_VIEW, camera, target, {0, 0, -1});
    ModelPushView();
    ModelViewChanged(camera, Vec3Normalize(target - camera));

    const HandlePtr<HModel> model = CreateModel();
    std::vector<HGrModel> list;
    ModelRender(model.get(), &list, 0, 0);
    GrModelsCaptureView(u32(list.size()), list.data());
    DrawToCell(image, model.get(), list);
    ModelPopView();
}

// Draws the colours of the model, and then its alpha: the model's own materials don't write their coverage to the alpha
// channel, so a second pass with ALPHA_EFFECT does.
void ImpostorImages::DrawToCell(SideImage& image, HModel model, const std::vector<HGrModel>& list) const {
    const CellTargetScope target(image);
    const bool hasShaders = GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_PIXEL_SHADERS;
    const bool hasOnlyPrograms = m_key.geometry->materials.empty();
    bool needsColorPass = true, needsAlphaPass = true;
    if (hasOnlyPrograms) {
        // With ALPHA_EFFECT, programs draw both the colours and the alpha, so one pass is enough. This needs shaders:
        // without them, only the colours are drawn.
        needsColorPass = !hasShaders;
        needsAlphaPass = hasShaders;
    }
    if (needsColorPass)
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
    if (needsAlphaPass) {
        GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);  // because surfaces behind glass also need their alpha
        ModelAddEffect(model, ALPHA_EFFECT);
        image.missingMaterial = FindLoadingMaterial(*MdlGet(model));
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
    }
}

void ImpostorImages::Release(u32 side) {
    for (MdlImpostor* user : users)
        if (user->m_shownSide == s32(side)) {
            GrModelSetMaterial(user->m_quad.get(), s_plainMaterial.get());
            user->m_shownSide = -1;
        }
    m_sides[side] = {};
}

// A side of a model, which may have an image, and how often the image is needed in this frame.
struct ImpostorImages::PrioritizedSide {
    ImpostorImages* images;
    u32 side, priority;

    bool HasImage() const { return images->m_sides[side].cell != nullptr; }
};

// Returns the sides of all models, the highest priority first.
std::vector<ImpostorImages::PrioritizedSide> ImpostorImages::ListByPriority() {
    std::vector<PrioritizedSide> list;
    for (const auto& [key, images] : GetAll())
        for (u32 side = 0; side < SIDES; ++side)
            list.push_back({images.get(), side, images->m_sides[side].GetPriority()});
    std::ranges::stable_sort(list, std::greater(), &PrioritizedSide::priority);
    return list;
}

// Removes sides from the end of `candidates` until one of them has an image, and releases that image. Returns false if
// no image has a lower priority than `priority`.
bool ImpostorImages::ReleaseLowest(std::vector<PrioritizedSide>& candidates, u32 priority) {
    while (!candidates.empty() && candidates.back().priority < priority) {
        const PrioritizedSide lowest = candidates.back();
        candidates.pop_back();
        if (lowest.HasImage()) {
            lowest.images->Release(lowest.side);
            return true;
        }
    }
    return false;
}

// Creates an image. Until there is space for it, releases images with a lower priority. Returns false if there are no
// such images left.
bool ImpostorImages::CreateByReplacing(const PrioritizedSide& requested, std::vector<PrioritizedSide>& candidates) {
    while (!requested.images->Create(requested.side))
        if (!ReleaseLowest(candidates, requested.priority))
            return false;
    return true;
}

// If there was no space for an image, releases images with a lower priority, and creates the missing ones.
void ImpostorImages::Balance() {
    if (!s_lacksSpace)
        return;
    s_lacksSpace = false;
    const std::vector<PrioritizedSide> sides = ListByPriority();
    std::vector<PrioritizedSide> candidates = sides;            // for being released
    for (const PrioritizedSide& requested : sides) {
        if (requested.priority == 0)
            return;                               // neither this image nor the following ones are needed
        if (!requested.HasImage() && !CreateByReplacing(requested, candidates))
            return;
    }
}

void ImpostorImages::ReleaseAll() {
    for (const auto& [key, images] : GetAll())
        for (u32 side = 0; side < SIDES; ++side)
            images->Release(side);
}

// ---- The impostor of one model ----

MdlImpostor::MdlImpostor(const CModel& model) { OnModelMoved(model); }
MdlImpostor::~MdlImpostor() { Leave(); }

// Selects the images for the model's current appearance.
void MdlImpostor::Join(const CModel& model, u32 facing) {
    const ImpostorImages::Key key = ImpostorImages::MakeKey(model, facing);
    if (m_images && m_images->m_key == key)
        return;
    auto& images = ImpostorImages::GetAll()[key];
    if (!images)
        images = std::make_unique<ImpostorImages>(key, model);
    Leave();
    m_images = images.get();
    m_images->users.push_back(this);
}

// Stops using the images. They are released if no other model uses them.
void MdlImpostor::Leave() {
    if (!m_images)
        return;
    if (m_shownSide >= 0)
        GrModelSetMaterial(m_quad.get(), s_plainMaterial.get());
    m_shownSide = -1;
    std::erase(m_images->users, this);
    if (m_images->users.empty()) {
        const ImpostorImages::Key key = m_images->m_key;        // a copy, because `m_images` is destroyed
        ImpostorImages::GetAll().erase(key);
    }
    m_images = nullptr;
}

// Returns the rotation of the quad around the y axis, for a tilted model. `tilt` is the squared sine of the model's
// angle, with the sign of the sine: 0 if the model is upright, and 1 or -1 if it lies on its side. The quad is rotated
// by 2 * atan(tilt), which is exact in these cases, and close to the model's angle in between. If the model is upside
// down, the quad is rotated by 180 degrees minus 2 * atan(tilt).
static MdlRotation MakeTiltRotation(f32 tilt, bool isUpsideDown) {
    const f32 y = isUpsideDown ? -1 : tilt, w = isUpsideDown ? tilt : -1, length = std::hypot(y, w);
    return {0, y / length, 0, w / length};
}

// Images show upright models. If the model is tilted, its quad is rotated instead, by an angle that depends on the
// direction of the camera.
void MdlImpostor::OnModelMoved(const CModel& model) {
    const Vec3 &forward = model.forward, &up = model.up;
    Join(model, GetSector({forward.x, forward.y}));
    const auto square = [](f32 value) { return value * std::fabs(value); };       // keeps the sign
    const f32 tiltToSide = square(up.x * forward.y - up.y * forward.x);
    const f32 tiltForward = square(up.x * forward.x + up.y * forward.y);
    const bool isUpsideDown = up.z > 0;
    m_tiltAcross = MakeTiltRotation(tiltToSide, isUpsideDown);
    m_tiltAlong = MakeTiltRotation(tiltForward, isUpsideDown);
}

// Creates the quad that shows the images. It is as large as the area that they show.
void MdlImpostor::MakeQuad(const CModel& model) {
    const ModelExtent& size = m_images->GetModelSize();
    const GrRect& view = m_images->m_viewRect;
    // The size of the view is measured at `m_viewDepth`, but the quad stands at the model's own distance. The model's
    // middle is at the centre of the quad.
    const f32 factor = m_images->GetHorizontalDistance() / m_images->m_viewDepth;
    const f32 middle = -(size.top + size.bottom) / 2, halfHeight = factor * (view.y1 - view.y0) / 2;
    const f32 x0 = factor * view.x0, x1 = factor * view.x1, z0 = middle - halfHeight, z1 = middle + halfHeight;
    // The front of the quad faces the camera, which sees the quad's x axis from right to left. Texture coordinates run
    // from left to right, and upwards.
    const std::vector<GrTexturedVertex> corners = {
        {{x0, 0, z0}, {1, 1}}, {{x0, 0, z1}, {1, 0}}, {{x1, 0, z0}, {0, 1}}, {{x1, 0, z1}, {0, 0}}};
    m_quad = GrPlainModel(GrPlainSquares(corners).get(), s_plainMaterial.get(), GR_LAYER_PROPS);
    GrModelSetDebugId(m_quad.get(), FileNameToId(model.definition->name.c_str()) | DEBUG_ID);
}

// Shows an image's cell of the texture sheet on a quad.
static void ShowImage(HGrModel quad, const SideImage& image) {
    GrModelSetMaterial(quad, image.material.get());
    constexpr f32 sheetSize = SHEET_SIZE;
    const f32 x0 = f32(image.rect.left) / sheetSize + INSET, x1 = f32(image.rect.right) / sheetSize - INSET;
    const f32 y0 = f32(image.rect.top) / sheetSize + INSET, y1 = f32(image.rect.bottom) / sheetSize - INSET;
    const GrTransScope texture(GR_TRANS_TEXTURE);
    // Texture coordinates run upwards, and the pixels of the sheet downwards.
    GrTransTranslate(GR_TRANS_TEXTURE, {x0, 1 - y0, 0});
    GrTransScaleVec(GR_TRANS_TEXTURE, {x1 - x0, y0 - y1, 1});
    GrModelSetTexTransform(quad, 0);
}

// Shows the image of a side on the quad. If necessary, the image is created or drawn again.
bool MdlImpostor::ShowSide(const CModel& model, u32 side) {
    if (!m_images->GetSide(side).cell && !m_images->Create(side))
        return false;
    m_images->Update(side);
    if (!m_quad)
        MakeQuad(model);
    if (m_shownSide != s32(side)) {
        m_shownSide = s32(side);
        ShowImage(m_quad.get(), m_images->GetSide(side));
    }
    return true;
}

// Returns the angle by which the quad is rotated in its plane, because the model is tilted. Blends the rotations for a
// camera that looks along the x axis and for one that looks along the y axis. Their weights are the squares of the
// direction's components, whose sum is 1.
f32 MdlImpostor::GetTilt(const Vec2& direction) const {
    MdlRotation across = m_tiltAcross;
    if (direction.y > 0)
        across.y = -across.y;                     // seen from the other side
    const MdlRotation tilt = MdlMix(m_tiltAlong, across, direction.y * direction.y);
    return -2 * std::atan2(tilt.y, tilt.w);
}

// Turns the quad to the camera. `direction` is the horizontal direction from the camera to the model.
void MdlImpostor::PlaceQuad(const CModel& model, const Vec2& direction) {
    const GrMatrix34& billboard = MdlCurrentView().billboard;
    GrTransIdentity(GR_TRANS_WORLD);
    GrTransTranslate(GR_TRANS_WORLD, model.position);
    GrTransMultiply(GR_TRANS_WORLD, billboard.m[0], billboard.m[1], billboard.m[2]);
    GrTransRotate(GR_TRANS_WORLD, {0, 1, 0}, GetTilt(direction));
    if (model.scale != 1)
        GrTransScale(GR_TRANS_WORLD, model.scale);
    GrModelSetTransform(m_quad.get(), 0);
}

// Lets the image fade in while `isFadingIn` is set, and out otherwise. When the model is drawn for the first time, it
// doesn't fade.
void MdlImpostor::UpdateFadeTime(bool isFadingIn, bool keepsDetail) {
    if (m_fadeTime < 0)
        m_fadeTime = isFadingIn ? FADE_TIME : 0;
    if (keepsDetail)
        return;
    const MdlTicks elapsed = MdlClock() - m_updatedAt;
    m_updatedAt = MdlClock();
    m_fadeTime = std::clamp(m_fadeTime + (isFadingIn ? elapsed : -elapsed), MdlTicks(0), FADE_TIME);
}

// While the image and the model fade into each other, divides the model's alpha between them.
void MdlImpostor::DivideAlpha(CModel& model) {
    const u32 quadAlpha = u32(model.targetAlpha * m_fadeTime / FADE_TIME);
    if (m_quadAlpha != quadAlpha) {
        constexpr u32 allChannels = 0x01010101;
        m_quadAlpha = quadAlpha;
        GrModelSetPartColor(m_quad.get(), 0, quadAlpha * allChannels);
    }
    const u32 modelAlpha = model.targetAlpha - quadAlpha;
    const bool isModelDrawn = m_fadeTime < FADE_TIME;
    if (isModelDrawn && model.alpha != modelAlpha)
        model.SetAlpha(modelAlpha);
}

// Draws the image. Returns true if the model itself needn't be drawn, because it isn't blended with the image.
bool MdlImpostor::DrawQuad(CModel& model, const Vec2& direction, std::vector<HGrModel>& list, bool drawsOnlyImpostor) {
    list.push_back(m_quad.get());
    PlaceQuad(model, direction);
    if (drawsOnlyImpostor)
        return true;
    DivideAlpha(model);
    return m_fadeTime == FADE_TIME;
}

// Decides whether the image, the model or a blend of both is drawn. Returns true if the model itself needn't be drawn.
bool MdlImpostor::Draw(CModel& model, std::vector<HGrModel>* list, u32 drawFlags) {
    const bool keepsDetail = drawFlags & MODEL_DRAW_KEEP_DETAIL;
    const bool drawsOnlyImpostor = drawFlags & MODEL_DRAW_IMPOSTOR_ONLY;
    Join(model, m_images->m_key.facing);          // the model's textures may have changed
    const Vec3 fromCamera = model.position - MdlCurrentView().camera;
    const Vec2 direction = Vec2Normalize({fromCamera.x, fromCamera.y});
    const u32 side = GetSector(direction);
    const bool isFar = Vec3LengthSq(fromCamera) >= model.impostorDistanceSq;
    const bool canShow = m_images->CanShow(side);
    if (isFar && !canShow)
        s_lacksSpace = true;                      // ImpostorImages::Balance will make room
    UpdateFadeTime(isFar && canShow, keepsDetail);
    if (drawsOnlyImpostor && !isFar)
        return false;
    const bool needsImage = isFar || m_fadeTime != 0;           // also while the image fades out
    if (needsImage && !keepsDetail)
        m_images->Request(side);

    const bool isImageVisible = canShow && m_fadeTime != 0, isOffScreen = !list;
    if (isImageVisible && isOffScreen)
        return true;                              // neither the image nor the model is drawn
    if (isImageVisible && ShowSide(model, side))
        return DrawQuad(model, direction, *list, drawsOnlyImpostor);
    model.RestoreAlpha();                         // only the model is drawn
    return false;
}

// ---- The system ----

static u32 GetDeviceResetCount() { return GrDevGetFrameCount(nullptr); }      // despite its name, this counts resets

// If the device can't write an alpha channel to textures, there are no impostors.
void ImpostorSystemInit() {
    ASSERT(s_sheets.empty());
    if (!(GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_ALPHA_TARGETS))
        return;
    std::vector<HGrTexture> textures;
    std::vector<HandlePtr<HGrTexture>> ownedTextures;
    for (u32 i = 0; i < SHEET_COUNT; ++i) {
        s_sheets.emplace_back(GrTextureSheetCreate({SHEET_SIZE, SHEET_SIZE}));
        ownedTextures.emplace_back(GrTextureSheetGetTexture(s_sheets.back().get()));
        textures.push_back(ownedTextures.back().get());
    }
    GrDevMarkTexturesUsed(nullptr, SHEET_COUNT, textures.data());
    const HandlePtr<HGrTexture> white(GrTextureCreateSolid(0xFFFFFFFF, 0));
    s_plainMaterial = GrPlainMaterial(white.get(), 0, GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA, 0);
    s_deviceResetCount = GetDeviceResetCount();
}

void ImpostorSystemShutdown() {
    ImpostorImages::ReleaseAll();
    s_sheets.clear();
    s_plainMaterial.reset();
}

bool ImpostorsAvailable() { return !s_sheets.empty(); }

// If the device has been reset, the textures have lost their contents, and the images have to be drawn again.
static void CheckDeviceReset() {
    const u32 resetCount = GetDeviceResetCount();
    if (s_deviceResetCount == resetCount)
        return;
    s_deviceResetCount = resetCount;
    if (GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_ALPHA_TARGETS)
        ImpostorImages::ReleaseAll();
    else
        ImpostorSystemShutdown();
}

// Keeps the previous daylight until all visible images show it. Otherwise, some images would never be updated while the
// light changes in every frame.
static void UpdateDaylight() {
    if (!s_hasRedrawn) {
        const Daylight daylight = GetCurrentDaylight();
        if (daylight != s_daylight)
            ++s_daylightVersion;
        s_daylight = daylight;
    }
    s_hasRedrawn = false;
}

void ImpostorTick() {
    if (s_sheets.empty())
        return;
    CheckDeviceReset();
    UpdateDaylight();
    if (MdlClock() - s_balancedAt > BALANCE_INTERVAL) {
        s_balancedAt = MdlClock();
        ImpostorImages::Balance();
    }
}
