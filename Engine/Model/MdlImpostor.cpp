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

#include <map>
#include <numbers>

namespace {

constexpr u32 SHEETS = 14, SHEET_SIZE = 256, SIDES = 8, SMALL = 32, LARGE = 64;
constexpr MdlTicks IMPOSTOR_FADE = 150'000, REBALANCE = 50'000;
constexpr f32 EYE_HEIGHT = 205.4f, TARGET_HEIGHT = 76,
              LEVEL_PART = 0.9659258f;            // the camera looks down by 15 degrees
constexpr f32 INSET = 0.006f;                     // keeps the neighbours' pixels out
constexpr u32 STANDS = 0x8985FC36;                // the sequence for pictures
constexpr u32 PICTURE_EFFECT = 2, DEBUG_ID = 0xC0000000;

// From the model to the camera, for each side
constexpr Vec2 SIDE_DIRECTIONS[SIDES] = {
    {0.8923990f, -0.3696440f}, {0.3696440f, -0.8923990f}, {-0.3696440f, -0.8923990f}, {-0.8923990f, -0.3696440f},
    {-0.8923990f, 0.3696440f}, {-0.3696440f, 0.8923990f}, {0.3696440f, 0.8923990f},   {0.8923990f, 0.3696440f},
};

struct Side {
    HandlePtr<HGrTexture>  cell;                  // null: no picture
    HandlePtr<HGrMaterial> material;
    HandlePtr<HGrMaterial> awaited;               // that it had to be drawn without
    GrRectU  rect{};
    u32 daylight = 0;                        // s_daylights when it was drawn
    MdlTicks requestedAt = -1;
    u32      requests = 0;                        // in that frame

    u32 Priority(MdlTicks now) const { return requestedAt == now ? requests : 0; }
};

std::vector<HandlePtr<HGrTextureSheet>> s_sheets;
HandlePtr<HGrMaterial> s_plain;                   // of quads that show no picture
u32      s_resets;
MdlTicks s_balancedAt;
bool     s_lacksRoom;                             // for a picture that was wanted

struct Daylight {                                 // all that shines everywhere
    Vec3 sun, ambient, direction;
    bool operator==(const Daylight&) const = default;
};
Daylight s_daylight;
u32 s_daylights;                             // how often it has changed
bool s_hasRedrawn;                            // a picture, in this frame

Daylight CurrentDaylight() {
    Daylight sum;
    if (const CGrLightZone* zone = GrLightZoneGetCurrent())
        for (const CGrLight* light : zone->lights)
            if (light->kind == GR_LIGHT_DIRECTIONAL) {
                const Vec3 diffuse = {light->diffuse[0], light->diffuse[1], light->diffuse[2]};
                sum.sun += diffuse;
                sum.ambient += {light->ambient[0], light->ambient[1], light->ambient[2]};
                sum.direction += light->vector * Vec3Length(diffuse);
            }
    return sum;
}

// Which side of a model a camera sees that looks this way, counting from the world's axes
u32 SideSeenBy(const Vec2& direction) {
    const Vec2 d = direction.x == 0 && direction.y == 0 ? Vec2{0, 1} : direction;
    const bool isAcross = std::fabs(d.x) > std::fabs(d.y);
    if (d.x < 0)
        return d.y > 0 ? (isAcross ? 0 : 1) : isAcross ? 7 : 6;
    return d.y > 0 ? (isAcross ? 3 : 2) : isAcross ? 4 : 5;
}

ImgSize PictureSize(const ModelFileVector& size) {
    const f32 height = std::fabs(size.top - size.bottom);
    if (size.radius <= 45 && height <= 90)
        return {SMALL, SMALL};
    if (height < size.radius / 2)
        return {LARGE, SMALL};
    return {size.radius < height / 4 ? SMALL : LARGE, LARGE};
}

bool HasRoom(const ImgSize& size) {
    return std::ranges::any_of(s_sheets, [&](const auto& sheet) { return GrTextureSheetCanFit(sheet.get(), size); });
}

}  // namespace

// The pictures of all models that look alike: the same file with the same textures, turned the same way.
class ImpostorImages {
public:
    using Key = std::tuple<ModelGeometry*, ModelDefinition*, u32, bool, std::array<u32, MODEL_TEXTURE_SLOTS>, u32>;
    static Key KeyOf(const CModel& model, u32 facing) {
        Key key{model.geometry.Get(), model.definition.Get(), facing, (model.flags & MODEL_PLAIN_LIGHT) != 0, {},
                model.repertoire->id};            // how it stands may come late
        for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
            if (model.overrides[slot])
                std::get<4>(key)[slot] = GrTextureGetDataId(model.overrides[slot].get());
        return key;
    }

    ImpostorImages(const Key& key, const CModel& first)
        : m_key(key), m_position(first.position), m_forward{first.forward.x, first.forward.y, 0},
          m_size(PictureSize(Size())) {
        for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
            if (first.overrides[slot])
                m_textures[slot].reset(GrTextureDuplicateHandle(first.overrides[slot].get()));
        m_forward = m_forward.x == 0 && m_forward.y == 0 ? Vec3{0, 1, 0} : Vec3Normalize(m_forward);
    }

    static std::map<Key, std::unique_ptr<ImpostorImages>>& All() {
        static std::map<Key, std::unique_ptr<ImpostorImages>> all;
        return all;
    }
    static void Balance();
    static void ReleaseAll();

    const ModelFileVector& Size() const { return std::get<ModelDefinition*>(m_key)->file->vectors[0]; }
    f32  Distance() const { return std::get<ModelDefinition*>(m_key)->file->impostorDistance * LEVEL_PART; }
    bool CanShow(u32 side) const { return m_sides[side].cell || HasRoom(m_size); }
    const Side& At(u32 side) const { return m_sides[side]; }
    void Request(u32 side) {
        Side& s = m_sides[side];
        s.requests = s.Priority(MdlClock()) + 1;
        s.requestedAt = MdlClock();
    }
    bool Draw(u32 side);
    void Redraw(u32 side);
    void Release(u32 side);

    std::vector<MdlImpostor*> users;

private:
    friend class MdlImpostor;
    void Measure();                               // for the first picture
    HandlePtr<HGrMaterial> MakeMaterial(HGrTexture cell) const;
    void DrawInto(Side& side, const Vec2& direction);

    const Key m_key;
    MdlBlitTextures m_textures;
    const Vec3 m_position;
    Vec3    m_forward;
    ImgSize m_size;
    GrRect  m_farRect{};                          // what the camera has to see, ...
    f32     m_farDepth = 0;                       // ... at this distance
    Side    m_sides[SIDES];
};

void ImpostorImages::Measure() {
    const ModelFileVector& size = Size();
    const GrTransScope view(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, {Distance(), 0, -EYE_HEIGHT}, {0, 0, -TARGET_HEIGHT}, {0, 0, -1});
    Vec3 corners[8];
    for (u32 i = 0; i < 8; ++i)
        corners[i] = {i & 1 ? size.radius : -size.radius, i & 2 ? size.radius : -size.radius,
                      i & 4 ? -size.top : -size.bottom};
    GrTransTransformPoints(GR_TRANS_VIEW, false, 8, corners);

    for (const Vec3& corner : corners)
        m_farDepth = std::max(m_farDepth, corner.z);
    constexpr f32 farAway = std::numeric_limits<f32>::infinity();
    m_farRect = {farAway, farAway, -farAway, -farAway};
    for (const Vec3& corner : corners) {
        const f32 factor = m_farDepth / std::max(corner.z, 1.0f), x = corner.x * factor, y = corner.y * factor;
        m_farRect = {std::min(m_farRect.x0, x), std::min(m_farRect.y0, y), std::max(m_farRect.x1, x),
                     std::max(m_farRect.y1, y)};
    }
}

bool ImpostorImages::Draw(u32 number) {
    Side& side = m_sides[number];
    for (const auto& sheet : s_sheets)
        if (side.cell.reset(GrTextureSheetAlloc(sheet.get(), m_size, side.rect)); side.cell)
            break;
    if (!side.cell)
        return false;
    if (m_farDepth == 0)
        Measure();
    side.material = MakeMaterial(side.cell.get());
    DrawInto(side, SIDE_DIRECTIONS[number]);
    return true;
}

// One in a frame, and each in its turn, however fast the light changes.
void ImpostorImages::Redraw(u32 number) {
    Side& side = m_sides[number];
    const bool hasCome = side.awaited && !GrMaterialIsLoading(side.awaited.get());
    if ((hasCome || side.daylight != s_daylights) && !std::exchange(s_hasRedrawn, true))
        DrawInto(side, SIDE_DIRECTIONS[number]);
}

// Where a picture has no alpha its colours are a glow, which is added.
HandlePtr<HGrMaterial> ImpostorImages::MakeMaterial(HGrTexture cell) const {
    constexpr u32 addedWithoutAlpha = 12, modulated = GR_LAYER_MODULATE_COLOR | GR_LAYER_TRANSFORMED;
    const ModelGeometry& geometry = *std::get<ModelGeometry*>(m_key);
    const bool glows = std::ranges::any_of(geometry.materials, [&](const auto& m) { return MdlIsGlow(geometry, m); });
    const HGrTexture textures[] = {cell, cell};
    constexpr u32 ops[] = {GR_BLEND_BY_ALPHA, addedWithoutAlpha},
                  flags[] = {modulated | GR_LAYER_CONSTANT_ALPHA, modulated | GR_LAYER_CONSTANT_COLOR};
    return HandlePtr<HGrMaterial>(GrMaterialCreate(glows ? 2 : 1, textures, ops, flags, nullptr, nullptr, 0, 0));
}

void ImpostorImages::DrawInto(Side& side, const Vec2& direction) {
    side.daylight = s_daylights;
    const auto& [geometry, definition, facing, isPlain, textures, repertoire] = m_key;
    const f32 distance = definition->file->impostorDistance;
    const Vec3 eye = m_position + Vec3{distance * direction.x, distance * direction.y, -EYE_HEIGHT};
    const Vec3 target = m_position - Vec3{0, 0, TARGET_HEIGHT};
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    GrTransFrustum(GR_TRANS_PROJECTION, m_farRect, m_farDepth);
    GrTransLookAt(GR_TRANS_VIEW, eye, target, {0, 0, -1});
    ModelPushView();
    ModelViewChanged(eye, Vec3Normalize(target - eye));

    constexpr u32 flags = MODEL_NO_IMPOSTOR | MODEL_SILENT | MODEL_FULL_DETAIL | MODEL_SHOW_AT_ONCE;
    CModel* model = new CModel({geometry, definition}, m_position, flags | (isPlain ? u32(MODEL_PLAIN_LIGHT) : 0));
    const HandlePtr<HModel> handle(MdlWrap(model));
    for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
        if (m_textures[slot])
            model->overrides[slot].reset(HandleDuplicate(m_textures[slot].get()));
    model->Build();
    ModelSetPositionForward(handle.get(), m_position, m_forward);
    ModelPlaySequenceById(handle.get(), STANDS, MODEL_SEQ_NO_BLEND);
    std::vector<HGrModel> list;
    ModelRender(handle.get(), &list, 0, 0);
    GrModelsCaptureView(u32(list.size()), list.data());

    constexpr f32 SIZE = SHEET_SIZE, noFog = 0;
    const u32 debugMode = GrDevGetDebugMode(nullptr);
    if (debugMode != 1)
        GrDevSetDebugMode(nullptr, 0);
    GrDevPushFog(nullptr);
    GrDevSetFog(nullptr, 0, noFog, noFog);
    GrDevSetHaze(nullptr, noFog, noFog);
    GrDevSetRenderTarget(nullptr, side.cell.get(), true);
    GrDevSetViewport(nullptr, {f32(side.rect.left) / SIZE, f32(side.rect.top) / SIZE, f32(side.rect.right) / SIZE,
                               f32(side.rect.bottom) / SIZE});
    GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
    // Materials don't leave in alpha what they cover: that is drawn on its own.
    const bool hasShaders = GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_PIXEL_SHADERS;
    const bool isOnlyPrograms = geometry->materials.empty();
    if (!isOnlyPrograms || !hasShaders)
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
    if (!isOnlyPrograms || hasShaders) {
        GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);         // what stands behind glass is drawn again, too
        ModelAddEffect(handle.get(), PICTURE_EFFECT);
        const auto& looks = model->CurrentSet()->materials;
        const auto late = std::ranges::find_if(looks, GrMaterialIsLoading, &HandlePtr<HGrMaterial>::get);
        side.awaited.reset(late == looks.end() ? nullptr : HandleDuplicate(late->get()));
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
    }
    GrDevSetRenderTarget(nullptr, nullptr, true);
    GrDevSetViewport(nullptr, {0, 0, 1, 1});
    GrDevPopFog(nullptr);
    GrDevSetDebugMode(nullptr, debugMode);
    ModelPopView();
}

void ImpostorImages::Release(u32 number) {
    for (MdlImpostor* user : users)
        if (user->m_shownSide == s32(number)) {
            GrModelSetMaterial(user->m_quad.get(), s_plain.get());
            user->m_shownSide = -1;
        }
    m_sides[number] = {};
}

// Pictures that nobody looks at make room for those that found none.
void ImpostorImages::Balance() {
    if (!std::exchange(s_lacksRoom, false))
        return;
    struct Entry { ImpostorImages* pictures; u32 side, priority; };
    std::vector<Entry> entries;
    for (const auto& [key, pictures] : All())
        for (u32 side = 0; side < SIDES; ++side)
            entries.push_back({pictures.get(), side, pictures->m_sides[side].Priority(MdlClock())});
    std::ranges::stable_sort(entries, std::greater(), &Entry::priority);
    size_t last = entries.size();
    for (const Entry& wanted : entries) {
        while (wanted.priority && !wanted.pictures->m_sides[wanted.side].cell && !wanted.pictures->Draw(wanted.side)) {
            do {
                if (entries[--last].priority >= wanted.priority)
                    return;
            } while (!entries[last].pictures->m_sides[entries[last].side].cell);
            entries[last].pictures->Release(entries[last].side);
        }
    }
}

// Those that are seen are drawn again.
void ImpostorImages::ReleaseAll() {
    for (const auto& [key, pictures] : All())
        for (u32 side = 0; side < SIDES; ++side)
            pictures->Release(side);
}

// ---- One model ----

MdlImpostor::MdlImpostor(const CModel& model) { OnModelMoved(model); }
MdlImpostor::~MdlImpostor() { Leave(); }

void MdlImpostor::Join(const CModel& model, u32 facing) {
    const ImpostorImages::Key key = ImpostorImages::KeyOf(model, facing);
    if (m_images && m_images->m_key == key)
        return;
    auto& pictures = ImpostorImages::All()[key];
    if (!pictures)
        pictures = std::make_unique<ImpostorImages>(key, model);
    Leave();
    m_images = pictures.get();
    m_images->users.push_back(this);
}

void MdlImpostor::Leave() {
    if (!m_images)
        return;
    if (m_shownSide >= 0)
        GrModelSetMaterial(m_quad.get(), s_plain.get());
    m_shownSide = -1;
    std::erase(m_images->users, this);
    if (m_images->users.empty()) {
        const ImpostorImages::Key key = m_images->m_key;
        ImpostorImages::All().erase(key);
    }
    m_images = nullptr;
}

// A model that leans needs its picture turned: by how much depends on where one looks from.
void MdlImpostor::OnModelMoved(const CModel& model) {
    const Vec3 &f = model.forward, &up = model.up;
    Join(model, SideSeenBy({f.x, f.y}));
    auto squared = [](f32 value) { return value * std::fabs(value); };
    const f32 across = squared(up.x * f.y - up.y * f.x), along = squared(up.x * f.x + up.y * f.y);
    auto tilt = [&](f32 lean) {
        const f32 y = up.z > 0 ? -1 : lean, w = up.z > 0 ? lean : -1, length = std::hypot(y, w);
        return MdlRotation{0, y / length, 0, w / length};
    };
    m_tiltAcross = tilt(across);
    m_tiltAlong = tilt(along);
}

void MdlImpostor::MakeQuad(const CModel& model) {
    const ModelFileVector& size = m_images->Size();
    const GrRect& far = m_images->m_farRect;
    const f32 factor = m_images->Distance() / m_images->m_farDepth;
    const f32 middle = -(size.top + size.bottom) / 2, half = factor * (far.y1 - far.y0) / 2;
    const f32 x0 = factor * far.x0, x1 = factor * far.x1, z0 = middle - half, z1 = middle + half;
    const std::vector<GrTexturedVertex> corners = {
        {{x0, 0, z0}, {1, 1}}, {{x0, 0, z1}, {1, 0}}, {{x1, 0, z0}, {0, 1}}, {{x1, 0, z1}, {0, 0}}};
    m_quad = GrPlainModel(GrPlainSquares(corners).get(), s_plain.get(), GR_LAYER_PROPS);
    GrModelSetDebugId(m_quad.get(), FileNameToId(model.definition->name.c_str()) | DEBUG_ID);
}

bool MdlImpostor::ShowSide(const CModel& model, u32 number) {
    if (!m_images->At(number).cell && !m_images->Draw(number))
        return false;
    m_images->Redraw(number);
    if (!m_quad)
        MakeQuad(model);
    if (std::exchange(m_shownSide, s32(number)) == s32(number))
        return true;
    const Side& side = m_images->At(number);
    GrModelSetMaterial(m_quad.get(), side.material.get());
    constexpr f32 size = SHEET_SIZE;
    const f32 x0 = f32(side.rect.left) / size + INSET, x1 = f32(side.rect.right) / size - INSET;
    const f32 y0 = f32(side.rect.top) / size + INSET, y1 = f32(side.rect.bottom) / size - INSET;
    const GrTransScope texture(GR_TRANS_TEXTURE);
    GrTransTranslate(GR_TRANS_TEXTURE, {x0, 1 - y0, 0});
    GrTransScaleVec(GR_TRANS_TEXTURE, {x1 - x0, y0 - y1, 1});
    GrModelSetTexTransform(m_quad.get(), 0);
    return true;
}

void MdlImpostor::PlaceQuad(const CModel& model, const Vec2& direction) {
    const GrMatrix34& m = MdlCurrentView().billboard;
    const Vec3& p = model.position;
    GrTransIdentity(GR_TRANS_WORLD);
    GrTransTranslate(GR_TRANS_WORLD, p);
    GrTransMultiply(GR_TRANS_WORLD, m.m[0], m.m[1], m.m[2]);
    MdlRotation across = m_tiltAcross;
    if (direction.y > 0)
        across.y = -across.y;
    const MdlRotation tilt = MdlMix(m_tiltAlong, across, direction.y * direction.y);
    GrTransRotate(GR_TRANS_WORLD, {0, 1, 0}, -2 * std::atan2(tilt.y, tilt.w));
    if (model.scale != 1)
        GrTransScale(GR_TRANS_WORLD, model.scale);
    GrModelSetTransform(m_quad.get(), 0);
}

bool MdlImpostor::Draw(CModel& model, std::vector<HGrModel>* list, u32 drawFlags) {
    Join(model, std::get<2>(m_images->m_key));    // its textures may be others
    const Vec3 away = model.position - MdlCurrentView().camera;
    const Vec2 direction = Vec2Normalize({away.x, away.y});
    const u32 side = SideSeenBy(direction);
    const bool isFar = Vec3LengthSq(away) >= model.impostorDistanceSq, canShow = m_images->CanShow(side);
    const bool isWanted = isFar && canShow;
    if (m_weight < 0)
        m_weight = isWanted ? IMPOSTOR_FADE : 0;
    if (!(drawFlags & MODEL_DRAW_KEEP_DETAIL)) {
        const MdlTicks now = MdlClock(), passed = now - std::exchange(m_updatedAt, now);
        m_weight = std::clamp(m_weight + (isWanted ? passed : -passed), MdlTicks(0), IMPOSTOR_FADE);
    }
    if (drawFlags & MODEL_DRAW_IMPOSTOR_ONLY && !isFar)
        return false;
    if (!(drawFlags & MODEL_DRAW_KEEP_DETAIL) && (isFar || m_weight))
        m_images->Request(side);
    if (canShow && m_weight && !list)
        return true;
    s_lacksRoom |= isFar && !canShow;
    if (!canShow || m_weight == 0 || !ShowSide(model, side)) {
        model.RestoreAlpha();
        return false;
    }
    list->push_back(m_quad.get());
    PlaceQuad(model, direction);
    if (drawFlags & MODEL_DRAW_IMPOSTOR_ONLY)
        return true;
    const u32 alpha = u32(model.targetAlpha * m_weight / IMPOSTOR_FADE);
    if (std::exchange(m_quadAlpha, alpha) != alpha)
        GrModelSetPartColor(m_quad.get(), 0, alpha * 0x01010101);
    if (m_weight == IMPOSTOR_FADE)
        return true;
    if (model.alpha != model.targetAlpha - alpha)
        model.SetAlpha(model.targetAlpha - alpha);
    return false;
}

// ---- The system ----

void ImpostorSystemInit() {
    ASSERT(s_sheets.empty());
    if (!(GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_ALPHA_TARGETS))
        return;
    std::vector<HGrTexture> textures;
    std::vector<HandlePtr<HGrTexture>> owned;
    for (u32 i = 0; i < SHEETS; ++i) {
        s_sheets.emplace_back(GrTextureSheetCreate({SHEET_SIZE, SHEET_SIZE}));
        owned.emplace_back(GrTextureSheetGetTexture(s_sheets.back().get()));
        textures.push_back(owned.back().get());
    }
    GrDevMarkTexturesUsed(nullptr, SHEETS, textures.data());
    const HandlePtr<HGrTexture> white(GrTextureCreateSolid(0xFFFFFFFF, 0));
    s_plain = GrPlainMaterial(white.get(), 0, GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA, 0);
    s_resets = GrDevGetFrameCount(nullptr);
}

void ImpostorSystemShutdown() {
    ImpostorImages::ReleaseAll();
    s_sheets.clear();
    s_plain.reset();
}

bool ImpostorsAvailable() { return !s_sheets.empty(); }

void ImpostorTick() {
    if (s_sheets.empty())
        return;
    if (const u32 resets = GrDevGetFrameCount(nullptr); std::exchange(s_resets, resets) != resets) {
        if (GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_ALPHA_TARGETS)
            ImpostorImages::ReleaseAll();
        else
            ImpostorSystemShutdown();
    }
    if (!std::exchange(s_hasRedrawn, false)) {    // all pictures that are seen have the last one
        const Daylight now = CurrentDaylight();
        s_daylights += now != std::exchange(s_daylight, now);
    }
    if (MdlClock() - s_balancedAt > REBALANCE) {
        s_balancedAt = MdlClock();
        ImpostorImages::Balance();
    }
}
