#include "Engine/Model/MdlDebug.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlInstance.h"

#include <algorithm>

namespace {

// ---- Materials ----

// The picture itself, and under it levels in red, green and blue
HGrTexture MakeLevelTexture(const std::u16string& name) {
    constexpr GrColor white = 0xFFFFFFFF, colors[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF};
    ImgMipChain image = nullptr;
    ImgFormat format;
    ImgSize size;
    u32 levels;
    if (!GrImageLoadFile(name.c_str(), &image, nullptr, &format, &size, &levels)) {
        LogPrintf(LOG_ERROR, "MdlTex: can't load texture '%S'", FileNameForLog(name.c_str()));
        return GrTextureCreateSolidDefault(white);
    }
    const u32 count = GrImageMaxLevels(size);
    ImgMipChain tinted = GrImageAlloc(IMG_ARGB_8888, size, count, nullptr);
    GrImageBlt(tinted, nullptr, IMG_ARGB_8888, image, nullptr, format, size, 1, 0);
    for (u32 level = 1; level < count; ++level) {
        const size_t pixels = size_t(std::max(size.width >> level, 1u)) * std::max(size.height >> level, 1u);
        std::fill_n(reinterpret_cast<u32*>(tinted[level]), pixels, colors[std::min(level, 3u) - 1]);
    }
    HGrTexture texture = GrTextureCreate(tinted, IMG_ARGB_8888, size, count, 0);
    GrImageFree(tinted);
    GrImageFree(image);
    return texture;
}

// White without parts, green with 5, yellow with 10, red from 15 on
GrColor ColorOfCount(u32 parts) {
    const u32 step = 51 * (parts % 5);
    if (parts < 5)
        return 0xFF00FF00 | (255 - step) << 16 | (255 - step);
    return parts < 10 ? 0xFF00FF00 | step << 16 : parts < 15 ? 0xFFFF0000 | (255 - step) << 8 : 0xFFFF0000;
}

// ---- Overlays ----

struct Part {
    std::vector<Vec3> corners;                    // four for each square
    HandlePtr<HGrMaterial> material;
    GrColor color = 0xFFFFFFFF;

    void AddSquare(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
        corners.insert(corners.end(), {a, b, c, d});
    }
};
HandlePtr<HGrMaterial> Builtin(MdlBuiltinMaterial material) {
    return HandlePtr<HGrMaterial>(HandleDuplicate(MdlGetBuiltin(material)));
}

void AddShapes(const CModel& model, std::vector<Part>& parts) {
    ModelCollisionShapes shapes;
    if (const HandlePtr<HFile> file(ModelOpenCollision(model.definition->name.c_str())); file)
        ModelReadCollisionShapes(file.get(), shapes);
    const Plane* planes = shapes.planes.data();
    for (u32 i = 0; i < shapes.flags.size(); planes += shapes.planeCounts[i++]) {
        const u32 flags = shapes.flags[i];
        Part& part = parts.emplace_back();
        part.material = Builtin(MDL_BUILTIN_TRANSLUCENT_WHITE);
        part.color = 0x60000000 | (flags & 1 ? 0x00FF00 : flags & 2 ? 0x0000FF : flags == 12 ? 0xCF6060
                                   : flags & 4 ? 0xFFFF00 : 0x00FFFF);
        for (u32 k = 0; k < shapes.planeCounts[i]; ++k) {
            // A large square on the plane, cut by all others
            constexpr f32 large = 50'000;
            const Vec3 &n = planes[k].normal, foot = n * -planes[k].distance;
            const Vec3 u = Vec3Normalize(Vec3Cross(n, std::fabs(n.z) < 0.9f ? Vec3{0, 0, 1} : Vec3{1, 0, 0})) * large;
            const Vec3 v = Vec3Cross(n, u);
            std::vector<Vec3> polygon{foot - u - v, foot + u - v, foot + u + v, foot - u + v};
            for (u32 other = 0; other < shapes.planeCounts[i]; ++other) {
                if (other == k)
                    continue;
                auto side = [&](const Vec3& p) { return Vec3Dot(planes[other].normal, p) + planes[other].distance; };
                std::vector<Vec3> left;
                for (size_t at = 0; at < polygon.size(); ++at) {
                    const Vec3 &a = polygon[at], &b = polygon[(at + 1) % polygon.size()];
                    const f32 sa = side(a), sb = side(b);
                    if (sa <= 0)
                        left.push_back(a);
                    if ((sa < 0 && sb > 0) || (sa > 0 && sb < 0))
                        left.push_back(a + (b - a) * (sa / (sa - sb)));
                }
                polygon = std::move(left);
            }
            for (size_t at = 2; at < polygon.size(); ++at)
                part.AddSquare(polygon[0], polygon[at - 1], polygon[at], polygon[at]);
        }
    }
}

// Outlines as walls or as ribbons on the ground; those of the ground's own plane stand apart.
void AddOutlines(const CModel& model, bool asWalls, std::vector<Part>& parts) {
    enum : u8 { LONE = 1, END = 2 };
    ModelCollisionData data;
    if (const HandlePtr<HFile> file(ModelOpenCollision(model.definition->name.c_str())); file)
        ModelReadCollisionData(file.get(), data);
    Part found[3];
    for (size_t i = 0; i < data.points.size(); ++i) {
        const ModelCollisionPoint& p = data.points[i];
        const Vec3& a = p.position;
        if (p.flags & LONE) {
            if (!asWalls)
                found[2].AddSquare(a + Vec3{-20, -20, 0}, a + Vec3{20, -20, 0}, a + Vec3{20, 20, 0},
                                   a + Vec3{-20, 20, 0});
            continue;
        }
        if (p.flags & END || i + 1 == data.points.size())
            continue;
        const Vec3& b = data.points[i + 1].position;
        const bool isOther = p.link != 0;
        if (asWalls) {
            const Vec3 above{0, 0, isOther ? -25.f : -100.f}, below{0, 0, isOther ? 0.f : 100.f};
            found[isOther].AddSquare(a + above, a + below, b + below, b + above);
        } else {
            const Vec2 d = Vec2Normalize({b.x - a.x, b.y - a.y}) * (isOther ? 5.f : 10.f);
            const Vec3 across{-d.y, d.x, 0};
            found[isOther].AddSquare(a - across, a + across, b + across, b - across);
        }
    }
    constexpr MdlBuiltinMaterial walls[] = {MDL_BUILTIN_TRANSLUCENT_RED, MDL_BUILTIN_TRANSLUCENT_GREEN, MDL_BUILTIN_TRANSLUCENT_WHITE},
                                 ribbons[] = {MDL_BUILTIN_RED, MDL_BUILTIN_GREEN, MDL_BUILTIN_WHITE};
    for (u32 i = 0; i < 3; ++i)
        if (!found[i].corners.empty()) {
            found[i].material = Builtin((asWalls ? walls : ribbons)[i]);
            parts.push_back(std::move(found[i]));
        }
}

HGrModel MakeOverlay(const std::vector<Part>& parts) {
    std::vector<HandlePtr<HGrGeoset>> geosets;
    std::vector<HGrGeometry> geometries;
    std::vector<HGrMaterial> materials;
    std::vector<GrColor> colors;
    for (const Part& part : parts) {
        std::vector<u16> indices;
        for (u32 i = 0; i + 4 <= std::min<size_t>(part.corners.size(), 65'536); i += 4)
            for (u32 corner : {0, 1, 2, 0, 2, 3})
                indices.push_back(u16(i + corner));
        geosets.emplace_back(GrGeosetCreate(u32(std::min<size_t>(part.corners.size(), 65'536)), GR_FVF_POSITION,
                                            part.corners.data(), u32(indices.size()), indices.data(), 0));
        geometries.push_back(geosets.back().get());
        materials.push_back(part.material.get());
        colors.push_back(part.color);
    }
    return parts.empty()
               ? nullptr
               : GrModelCreate(u32(parts.size()), geometries.data(), materials.data(), nullptr, colors.data());
}

HGrModel MakeCylinder(const ModelFileVector& size, GrColor color) {
    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolidDefault(color));
    return GrModelCreateCylinder({0, 0}, {-size.top, -size.bottom}, size.radius, 30, material.get());
}

}  // namespace

void ModelSetMaterialMode(HModel handle, u32 mode) {
    CModel* model = MdlGet(handle);
    if (!model->IsLoaded() || mode > MODEL_MATERIALS_PART_COUNT)
        return;
    ModelGeometry& geometry = *model->geometry;
    if (mode == MODEL_MATERIALS_MIP_LEVELS && geometry.mipTextures.empty())
        for (const std::u16string& name : geometry.textureNames)
            geometry.mipTextures.emplace_back(MakeLevelTexture(MdlResolveName(geometry.name, name.c_str())));
    model->materialMode = mode;
    model->AcquireMainSet();
    if (mode == MODEL_MATERIALS_PART_COUNT) {
        model->flags |= MDL_INST_TINTED;          // the colours stay as they are
        const GrColor color = ColorOfCount(geometry.PartCount());
        model->ForEachSurface([&](u32 part, u32) { GrModelSetPartColor(model->renderModel.get(), part, color); });
    }
    model->ApplyMaterials();
    model->flags |= MDL_INST_DIRTY | (mode == MODEL_MATERIALS_PART_COUNT ? 0 : u32(MDL_INST_COLORS_DIRTY));
}

bool ModelSetDebugOverlay(HModel handle, u32 kind) {
    CModel* model = MdlGet(handle);
    model->overlayKind = kind;
    model->MakeDebugOverlay();
    return kind >= MODEL_OVERLAY_SHAPES && kind <= MODEL_OVERLAY_ORIGIN;
}

void CModel::MakeDebugOverlay() {
    constexpr GrColor grey = 0x80808080, yellow = 0xA8FFFF00;
    overlay.reset();
    MarkDirty();
    std::vector<Part> parts;
    switch (overlayKind) {
    case MODEL_OVERLAY_SHAPES: AddShapes(*this, parts); break;
    case MODEL_OVERLAY_WALLS: AddOutlines(*this, true, parts); break;
    case MODEL_OVERLAY_SHAPES_AND_WALLS:
        AddOutlines(*this, true, parts);
        AddShapes(*this, parts);
        break;
    case MODEL_OVERLAY_OUTLINES: AddOutlines(*this, false, parts); break;
    case MODEL_OVERLAY_SIZE: overlay.reset(MakeCylinder(definition->file->vectors[0], grey)); break;
    case MODEL_OVERLAY_SECOND_SIZE: overlay.reset(MakeCylinder(definition->file->vectors[1], grey)); break;
    case MODEL_OVERLAY_ORIGIN: overlay.reset(MakeCylinder({100, 1, 0}, yellow)); break;
    default: return;
    }
    if (!overlay)
        overlay.reset(MakeOverlay(parts));
    constexpr u32 debugId = 0xD0000000;
    if (overlay)
        GrModelSetDebugId(overlay.get(), FileNameToId(definition->name.c_str()) | debugId);
}
