/*
 * Builds displays for developers: textures and colours that show a model's mipmap levels or its
 * number of parts, and an extra render model that shows its collision data, a size or the origin.
 * For collision data, the file is read, its shapes or outlines are turned into quads in a list of
 * OverlayPart, and MakeOverlay makes one geoset of each part. Cylinders don't use this list.
 * ModelSetDebugOverlay stores the kind of overlay in the model, and MakeDebugOverlay works from
 * this stored kind, so it must be set before.
 */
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

// Returns a copy of the texture that shows which mipmap level is drawn: the levels after the first are solid colours.
HGrTexture MakeLevelTexture(const std::u16string& name) {
    constexpr GrColor white = 0xFFFFFFFF, colors[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF};
    ImgMipChain image = nullptr;
    ImgFormat format;
    ImgSize size;
    u32 levels;
    // A texture that can't be loaded is replaced by a white one instead of null, so the caller
    // still gets one texture for each name.
    if (!GrImageLoadFile(name.c_str(), &image, nullptr, &format, &size, &levels)) {
        LogPrintf(LOG_ERROR, "MdlTex: can't load texture '%S'", FileNameForLog(name.c_str()));
        return GrTextureCreateSolidDefault(white);
    }
    const u32 count = GrImageMaxLevels(size);
    // The copy is ARGB_8888 whatever the format of the file, because the loop below writes each
    // pixel as one u32.
    ImgMipChain tinted = GrImageAlloc(IMG_ARGB_8888, size, count, nullptr);
    GrImageBlt(tinted, nullptr, IMG_ARGB_8888, image, nullptr, format, size, 1, 0);
    for (u32 level = 1; level < count; ++level) {
        // Small levels are at least one pixel wide and high. At 256x64, level 7 would be 2x0, and
        // becomes 2x1.
        const size_t pixels = size_t(std::max(size.width >> level, 1u)) * std::max(size.height >> level, 1u);
        // Level 1 is red, level 2 green, and level 3 and all smaller ones blue.
        std::fill_n(reinterpret_cast<u32*>(tinted[level]), pixels, colors[std::min(level, 3u) - 1]);
    }
    HGrTexture texture = GrTextureCreate(tinted, IMG_ARGB_8888, size, count, 0);
    GrImageFree(tinted);
    GrImageFree(image);
    return texture;
}

// Returns white for no parts, green for 5, yellow for 10, and red for 15 or more.
GrColor GetPartCountColor(u32 partCount) {
    // Each range of five counts is one fade in steps of 51, as 5 * 51 = 255. 3 parts give a step
    // of 153 and 0xFF66FF66, 7 give 102 and 0xFF66FF00, and 12 give 102 and 0xFFFF9900.
    const u32 step = 51 * (partCount % 5);
    if (partCount < 5)
        return 0xFF00FF00 | (255 - step) << 16 | (255 - step);
    if (partCount < 10)
        return 0xFF00FF00 | step << 16;
    return partCount < 15 ? 0xFFFF0000 | (255 - step) << 8 : 0xFFFF0000;
}

// ---- Overlays ----

struct OverlayPart {
    std::vector<Vec3> corners;                    // four for each quad
    HandlePtr<HGrMaterial> material;
    GrColor color = 0xFFFFFFFF;

    void AddQuad(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
        corners.insert(corners.end(), {a, b, c, d});
    }
    // The last corner is repeated, so the quad's second triangle (a, c, c) has no area and draws
    // nothing.
    void AddTriangle(const Vec3& a, const Vec3& b, const Vec3& c) { AddQuad(a, b, c, c); }
    void AddSquare(const Vec3& centre) {
        AddQuad(centre + Vec3{-20, -20, 0}, centre + Vec3{20, -20, 0}, centre + Vec3{20, 20, 0},
                centre + Vec3{-20, 20, 0});
    }
};
// The handle is duplicated because the HandlePtr owns what it holds, and the built-in material
// must outlive the overlay part.
HandlePtr<HGrMaterial> ShareBuiltin(MdlBuiltinMaterial material) {
    return HandlePtr<HGrMaterial>(HandleDuplicate(MdlGetBuiltin(material)));
}

// The order of the tests matters: a state flag hides what the shape blocks, and state 1 wins over
// state 2. The third test needs exactly these two flags. With one more flag, a shape that blocks
// the camera is yellow.
GrColor GetShapeColor(u32 flags) {
    if (flags & MODEL_SHAPE_ONLY_IN_STATE_1)
        return 0x6000FF00;
    if (flags & MODEL_SHAPE_ONLY_IN_STATE_2)
        return 0x600000FF;
    if (flags == (MODEL_SHAPE_BLOCKS_CAMERA | MODEL_SHAPE_BLOCKS_SOUND))
        return 0x60CF6060;
    return flags & MODEL_SHAPE_BLOCKS_CAMERA ? 0x60FFFF00 : 0x6000FFFF;
}

// Returns the part of a polygon that is behind the plane.
std::vector<Vec3> ClipPolygon(const std::vector<Vec3>& polygon, const Plane& plane) {
    // Walks along the edges from a to b, including the one from the last corner to the first. An
    // empty polygon stays empty, and one that is entirely in front of the plane becomes empty.
    std::vector<Vec3> clipped;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Vec3 &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
        const f32 distanceA = Vec3Dot(plane.normal, a) + plane.distance;
        const f32 distanceB = Vec3Dot(plane.normal, b) + plane.distance;
        if (distanceA <= 0)
            clipped.push_back(a);
        // Adds the point where the edge crosses the plane. With distances of 3 and -1, it is 3 /
        // (3 + 1) = 0.75 of the way from a to b. A corner on the plane has been added above if it
        // is a, so the tests exclude 0 to avoid adding it twice.
        if ((distanceA < 0 && distanceB > 0) || (distanceA > 0 && distanceB < 0))
            clipped.push_back(a + (b - a) * (distanceA / (distanceA - distanceB)));
    }
    return clipped;
}

// Returns a face of a convex shape. It is a large square on one of the shape's planes, clipped by all others.
std::vector<Vec3> MakeFace(std::span<const Plane> planes, u32 faceIndex) {
    // Half the side of the square. Parts of a face that are farther out than this are cut off.
    constexpr f32 large = 50'000;
    const Vec3& normal = planes[faceIndex].normal;
    // This point is on the plane only if the normal has length 1. The length of v below depends on
    // that, too.
    const Vec3 centre = normal * -planes[faceIndex].distance;
    const Vec3 other = std::fabs(normal.z) < 0.9f ? Vec3{0, 0, 1} : Vec3{1, 0, 0};      // not parallel to the normal
    const Vec3 u = Vec3Normalize(Vec3Cross(normal, other)) * large, v = Vec3Cross(normal, u);
    // The corners go around the square, because ClipPolygon and the triangles in AddShapes take
    // neighbours in the list as edges.
    std::vector<Vec3> polygon{centre - u - v, centre + u - v, centre + u + v, centre - u + v};
    for (u32 i = 0; i < planes.size(); ++i)
        if (i != faceIndex)
            polygon = ClipPolygon(polygon, planes[i]);
    return polygon;
}

// Shows the convex shapes of the model's collision data.
void AddShapes(const CModel& model, std::vector<OverlayPart>& parts) {
    // Stays empty if there is no collision file, and then no parts are added.
    ModelCollisionShapes shapes;
    if (const HandlePtr<HFile> file(ModelOpenCollision(model.definition->name.c_str())); file)
        ModelReadCollisionShapes(file.get(), shapes);
    std::span<const Plane> remainingPlanes = shapes.planes;
    for (u32 shape = 0; shape < shapes.flags.size(); ++shape) {
        // The planes of all shapes are stored one after another. With counts of 6 and 4, the first
        // shape has planes 0 to 5, and the second 6 to 9. The counts must not add up to more than
        // the number of planes.
        const std::span<const Plane> planes = remainingPlanes.first(shapes.planeCounts[shape]);
        remainingPlanes = remainingPlanes.subspan(planes.size());
        // Each shape needs a part of its own, because a part has only one colour.
        OverlayPart& part = parts.emplace_back();
        part.material = ShareBuiltin(MDL_BUILTIN_TRANSLUCENT_WHITE);
        part.color = GetShapeColor(shapes.flags[shape]);
        for (u32 i = 0; i < planes.size(); ++i) {
            const std::vector<Vec3> face = MakeFace(planes, i);
            // Splits the face into a fan around its first corner: 5 corners give 3 triangles. A
            // face that was clipped to fewer than 3 corners adds nothing.
            for (size_t corner = 2; corner < face.size(); ++corner)
                part.AddTriangle(face[0], face[corner - 1], face[corner]);
        }
    }
}

// Links between surfaces are drawn smaller than other outlines.
void AddWall(OverlayPart& part, const Vec3& start, const Vec3& end, bool isLink) {
    // Offsets in z: outlines reach from -100 to 100 around their points, and links only from -25
    // to 0.
    const Vec3 above{0, 0, isLink ? -25.f : -100.f}, below{0, 0, isLink ? 0.f : 100.f};
    part.AddQuad(start + above, start + below, end + below, end + above);
}
void AddRibbon(OverlayPart& part, const Vec3& start, const Vec3& end, bool isLink) {
    const Vec2 along = Vec2Normalize({end.x - start.x, end.y - start.y}) * (isLink ? 5.f : 10.f);
    // The direction turned by 90 degrees. It is added on both sides, so outlines are 20 wide and
    // links 10.
    const Vec3 across{-along.y, along.x, 0};
    part.AddQuad(start - across, start + across, end + across, end - across);
}

// Shows outlines as walls, or as ribbons on the ground. Their points form chains, in which each point is connected to
// the next one. There are also single points, which have no wall. Links, where characters can walk to another surface,
// have a colour of their own.
void AddOutlines(const CModel& model, bool asWalls, std::vector<OverlayPart>& parts) {
    constexpr u8 singlePoint = 1, chainEnd = 2;   // flags of points
    ModelCollisionData data;
    if (const HandlePtr<HFile> file(ModelOpenCollision(model.definition->name.c_str())); file)
        ModelReadCollisionData(file.get(), data);
    OverlayPart outlines, links, singlePoints;
    for (size_t i = 0; i < data.points.size(); ++i) {
        const ModelCollisionPoint& point = data.points[i];
        const Vec3& position = point.position;
        if (point.flags & singlePoint) {
            singlePoints.AddSquare(position);
            continue;
        }
        // The second test also protects the access to the next point below, if the data ends
        // without a chainEnd flag.
        const bool isLastOfChain = point.flags & chainEnd || i + 1 == data.points.size();
        if (isLastOfChain)
            continue;
        const Vec3& nextPosition = data.points[i + 1].position;
        // The link of a point applies to the segment that starts there, not to the one that ends
        // there.
        const bool isLink = point.link != 0;
        OverlayPart& part = isLink ? links : outlines;
        if (asWalls)
            AddWall(part, position, nextPosition, isLink);
        else
            AddRibbon(part, position, nextPosition, isLink);
    }
    const auto addPart = [&](OverlayPart& part, MdlBuiltinMaterial material) {
        // Without this, a model with no outlines would get empty parts, and MakeOverlay would not
        // return null.
        if (part.corners.empty())
            return;
        part.material = ShareBuiltin(material);
        parts.push_back(std::move(part));
    };
    if (asWalls) {
        addPart(outlines, MDL_BUILTIN_TRANSLUCENT_RED);
        addPart(links, MDL_BUILTIN_TRANSLUCENT_GREEN);
    } else {
        addPart(outlines, MDL_BUILTIN_RED);
        addPart(links, MDL_BUILTIN_GREEN);
        addPart(singlePoints, MDL_BUILTIN_WHITE);
    }
}

// Returns null if there are no parts.
HGrModel MakeOverlay(const std::vector<OverlayPart>& parts) {
    if (parts.empty())
        return nullptr;
    // Owns the geosets, while `geometries` has only their plain handles. It must therefore exist
    // until GrModelCreate has been called.
    std::vector<HandlePtr<HGrGeoset>> geosets;
    std::vector<HGrGeometry> geometries;
    std::vector<HGrMaterial> materials;
    std::vector<GrColor> colors;
    // Corners beyond this are not drawn. The limit is a multiple of 4, so it never splits a quad:
    // 65,536 corners are 16,384 quads, and the last index is 65,535.
    constexpr size_t maxCorners = 65'536;         // because of the 16-bit indices
    for (const OverlayPart& part : parts) {
        // Each quad has four corners and two triangles. AddTriangle adds quads, too, with two equal corners.
        const u32 cornerCount = u32(std::min(part.corners.size(), maxCorners));
        std::vector<u16> indices;
        for (u32 first = 0; first + 4 <= cornerCount; first += 4)
            for (u32 corner : {0, 1, 2, 0, 2, 3})
                indices.push_back(u16(first + corner));
        geosets.emplace_back(
            GrGeosetCreate(cornerCount, GR_FVF_POSITION, part.corners.data(), u32(indices.size()), indices.data(), 0));
        geometries.push_back(geosets.back().get());
        materials.push_back(part.material.get());
        colors.push_back(part.color);
    }
    return GrModelCreate(u32(parts.size()), geometries.data(), materials.data(), nullptr, colors.data());
}

HGrModel MakeCylinder(const ModelExtent& size, GrColor color) {
    const HandlePtr<HGrMaterial> material(GrMaterialCreateSolidDefault(color));
    // Top and bottom are negated to get z. The origin marker, with top 1 and bottom 0, is thus a
    // flat disc from -1 to 0.
    return GrModelCreateCylinder({0, 0}, {-size.top, -size.bottom}, size.radius, 30, material.get());
}

}  // namespace

void ModelSetMaterialMode(HModel handle, u32 mode) {
    CModel* model = MdlGet(handle);
    constexpr u32 lastMode = MODEL_MATERIALS_PART_COUNT;
    // In these cases nothing changes, and the previous mode stays.
    if (!model->IsLoaded() || mode > lastMode)
        return;
    ModelGeometry& geometry = *model->geometry;
    // The textures are made when this mode is first used, and then kept in the geometry, in the
    // order of textureNames.
    if (mode == MODEL_MATERIALS_MIP_LEVELS && geometry.mipTextures.empty())
        for (const std::u16string& name : geometry.textureNames)
            geometry.mipTextures.emplace_back(MakeLevelTexture(MdlResolveName(geometry.name, name.c_str())));
    model->materialMode = mode;
    model->AcquireMainSet();
    const bool isColoredByPartCount = mode == MODEL_MATERIALS_PART_COUNT;
    if (isColoredByPartCount) {
        model->flags |= MDL_INST_TINTED;          // keeps AnimateColors from changing the colours
        // The count is that of the whole geometry, so the surfaces all get the same colour: yellow
        // for a model with 10 parts.
        const GrColor color = GetPartCountColor(geometry.PartCount());
        model->ForEachSurface([&](u32 part, u32) { GrModelSetPartColor(model->renderModel.get(), part, color); });
    } else {
        model->flags |= MDL_INST_COLORS_DIRTY;
    }
    model->ApplyMaterials();
    model->flags |= MDL_INST_DIRTY;
}

bool ModelSetDebugOverlay(HModel handle, u32 overlay) {
    CModel* model = MdlGet(handle);
    // Stored even if there is no such overlay. MakeDebugOverlay then just removes the previous
    // one.
    model->overlayKind = overlay;
    model->MakeDebugOverlay();
    return overlay >= MODEL_OVERLAY_SHAPES && overlay <= MODEL_OVERLAY_ORIGIN;
}

void CModel::MakeDebugOverlay() {
    constexpr GrColor grey = 0x80808080, yellow = 0xA8FFFF00;
    constexpr ModelExtent originMarker{.radius = 100, .top = 1, .bottom = 0};
    // Must come first: for kinds without an overlay the function returns early, and the test after
    // the switch takes a non-null overlay for a new cylinder.
    overlay.reset();
    MarkDirty();
    // Shapes and outlines are collected in `parts`, and then become the overlay. Cylinders are models of their own.
    std::vector<OverlayPart> parts;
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
    case MODEL_OVERLAY_ORIGIN: overlay.reset(MakeCylinder(originMarker, yellow)); break;
    default: return;
    }
    // Still null unless a cylinder was made. It also stays null if the model has no collision data
    // to show.
    if (!overlay)
        overlay.reset(MakeOverlay(parts));
    constexpr u32 debugId = 0xD0000000;
    // Combines the id of the model's file with the debug bits: 0x1234 becomes 0xD0001234.
    if (overlay)
        GrModelSetDebugId(overlay.get(), FileNameToId(definition->name.c_str()) | debugId);
}
