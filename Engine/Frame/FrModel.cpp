#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"

namespace {

struct Vertex {
    f32 x, y, z, u, v;
};
constexpr FvfWord VERTEX_FORMAT = GR_FVF_POSITION | GR_FVF_TEX0;

constexpr u32 TEXTURE_FLAGS = 48;           // one level, always at full detail
constexpr u32 PATTERN_LENGTH = 32;          // of an outline, in texels and UI units
constexpr u32 USES_MODEL_ALPHA = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;     // layer flags

struct NamedTexture {
    std::u16string name;
    HandlePtr<HGrTexture> texture;
    THashLink hashLink;
};
using NamedTextures = THash<NamedTexture, &NamedTexture::name, &NamedTexture::hashLink>;
NamedTextures& GetNamedTextures() {
    static NamedTextures textures;
    return textures;
}

HGrModel CreateModel(u32 vertexCount, const Vertex* vertices, u32 indexCount, const u16* indices,
                     HGrMaterial material) {
    HandlePtr<HGrGeoset> geoset(GrGeosetCreateCached(vertexCount, VERTEX_FORMAT, vertices, indexCount, indices));
    HGrGeometry geometry = geoset.get();
    HGrModel model = GrModelCreate(1, &geometry, &material, nullptr, nullptr);
    ASSERT(model);
    GrModelSetDebugId(model, HandleKey("frme"));
    GrModelSetLayer(model, GR_LAYER_UI);
    return model;
}

// Returns the texture from this file. Caches it only if the file isn't missing: the cache keeps textures forever, and a
// missing file is requested for as long as its texture exists.
HandlePtr<HGrTexture> GetTexture(const char16_t* name) {
    std::u16string key(name);
    if (NamedTexture* cached = GetNamedTextures().Find(key))
        return HandlePtr<HGrTexture>(HandleDuplicate(cached->texture.get()));
    HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(name, TEXTURE_FLAGS));
    if (!FileGetPriority(FileNameToId(name)))
        GetNamedTextures().Add(new NamedTexture{key, HandlePtr<HGrTexture>(HandleDuplicate(texture.get()))});
    return texture;
}

HandlePtr<HGrMaterial> CreateMaterial(HGrTexture texture, u32 stageOp, u32 textureFlags, u32 sortOrder) {
    HandlePtr<HGrMaterial> material(
        GrMaterialCreate(1, &texture, &stageOp, &textureFlags, nullptr, nullptr, FrMaterialFlags, sortOrder));
    ASSERT(material);
    return material;
}

HandlePtr<HGrMaterial> CreateNamedMaterial(const char16_t* name, u32 stageOp, u32 textureFlags) {
    textureFlags |= GR_LAYER_CLAMPED;
    if (!(textureFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA))
        textureFlags |= USES_MODEL_ALPHA;
    // Images that modulate what is below them are drawn later than others.
    constexpr u32 modulateSortOrder = 12;
    const u32 sortOrder = stageOp >= GR_BLEND_MODULATE ? modulateSortOrder : 0;
    return CreateMaterial(GetTexture(name).get(), stageOp, textureFlags, sortOrder);
}

// The four grid lines of a nine-slice on one axis: positions and texture coordinates.
struct Grid {
    f32 positions[4];
    f32 textureCoords[4];
};

// Used if a rectangle is narrower than its two borders together. The borders then share the rectangle, and each border
// shows its own end of the texture.
Grid CreateGridOfBorders(f32 begin, f32 end, f32 lowBorder, f32 highBorder, f32 texels) {
    const f32 split = begin + (end - begin) * lowBorder / (lowBorder + highBorder);
    const f32 halfTexel = 0.5f / texels;
    return {{begin, split, split, end},
            {halfTexel, std::abs(split - begin) / texels, 1 - std::abs(end - split) / texels, 1 - halfTexel}};
}

// The borders are measured from the two ends of the axis. If `end` < `begin`, the image is mirrored.
Grid CreateGrid(f32 begin, f32 end, f32 lowBorder, f32 highBorder, f32 texels) {
    const bool isMirrored = end < begin;
    const f32 direction = isMirrored ? -1.0f : 1.0f;
    const f32 lowLine = begin + direction * lowBorder, highLine = end - direction * highBorder;
    // Borders that fill the image exactly only count as fitting if the image is mirrored. This makes no visible
    // difference: the grid below and that of CreateGridOfBorders then differ by less than a texel.
    const bool bordersFit = isMirrored ? highLine <= lowLine : highLine > lowLine;
    const bool hasBorders = lowBorder + highBorder != 0;
    if (hasBorders && !bordersFit)
        return CreateGridOfBorders(begin, end, lowBorder, highBorder, texels);
    // The texture is used from the middle of its first texel to the middle of its last one.
    const f32 halfTexel = 0.5f / texels;
    const f32 scale = 1 - 2 * halfTexel;
    return {{begin, lowLine, highLine, end},
            {halfTexel, halfTexel + scale * lowBorder / texels, halfTexel + scale * (1 - highBorder / texels),
             1 - halfTexel}};
}

// A mesh of lines, with a texture that runs along each line
struct LineMesh {
    std::vector<Vertex> vertices;
    std::vector<u16> indices;

    // Adds a triangle without area, which the renderer draws as a line in wireframe mode.
    void AddLine(Vec2 from, Vec2 to, f32 textureRepeats) {
        const u16 first = u16(vertices.size()), last = first + 1;
        vertices.push_back({from.x, from.y, 0, 0, 0});
        vertices.push_back({to.x, to.y, 0, textureRepeats, 0});
        indices.insert(indices.end(), {first, last, last});
    }
};

}  // namespace

HGrModel FrModelCreateQuad(const FrameRect& r, Vec2 topLeft, Vec2 bottomRight, HGrMaterial material) {
    const Vertex vertices[] = {{r.left, r.bottom, 0, topLeft.x, bottomRight.y},
                               {r.right, r.bottom, 0, bottomRight.x, bottomRight.y},
                               {r.left, r.top, 0, topLeft.x, topLeft.y},
                               {r.right, r.top, 0, bottomRight.x, topLeft.y}};
    constexpr u16 indices[] = {0, 2, 1, 1, 2, 3};
    return CreateModel(4, vertices, 6, indices, material);
}

// The texture coordinates are half a texel inside the edges, so that neighbouring texels don't bleed in.
HGrModel FrModelCreateTextureQuad(const FrameRect& r, const char16_t* name, const ImgSize& size, Vec2 origin,
                                  FrameSize extent, u32 stageOp, u32 textureFlags) {
    f32 width = f32(size.width), height = f32(size.height), halfTexelX = 0.5f / width, halfTexelY = 0.5f / height;
    f32 left = origin.x / width + halfTexelX, right = (origin.x + extent.width) / width - halfTexelX;
    f32 top = origin.y / height + halfTexelY, bottom = (origin.y + extent.height) / height - halfTexelY;
    const Vertex vertices[] = {{r.left, r.bottom, 0, left, bottom},
                               {r.right, r.bottom, 0, right, bottom},
                               {r.right, r.top, 0, right, top},
                               {r.left, r.top, 0, left, top}};
    constexpr u16 indices[] = {0, 2, 1, 0, 3, 2};
    return CreateModel(4, vertices, 6, indices, CreateNamedMaterial(name, stageOp, textureFlags).get());
}

HGrModel FrModelCreateNineSlice(const FrameRect& r, const FrameRect& borders, const char16_t* name, const ImgSize& size,
                                u32 stageOp, u32 textureFlags) {
    Grid x = CreateGrid(r.left, r.right, borders.left, borders.right, f32(size.width));
    Grid y = CreateGrid(r.bottom, r.top, borders.bottom, borders.top, f32(size.height));
    Vertex vertices[16];
    for (u32 row = 0; row < 4; ++row)
        for (u32 column = 0; column < 4; ++column)     // texture rows start at the top
            vertices[row * 4 + column] = {x.positions[column], y.positions[row], 0, x.textureCoords[column],
                                          1 - y.textureCoords[row]};
    u16 indices[54];
    u16* nextIndex = indices;
    for (u32 row = 0; row < 3; ++row)
        for (u32 column = 0; column < 3; ++column) {
            u16 bottomLeft = u16(row * 4 + column), bottomRight = bottomLeft + 1;
            u16 topLeft = bottomLeft + 4, topRight = bottomLeft + 5;
            for (u16 index : {bottomLeft, topLeft, bottomRight, bottomRight, topLeft, topRight})
                *nextIndex++ = index;
        }
    return CreateModel(16, vertices, 54, indices, CreateNamedMaterial(name, stageOp, textureFlags).get());
}

// Creates a square texture whose rows all show the pattern. Texels are transparent where its bit is 0.
static HandlePtr<HGrTexture> CreatePatternTexture(GrColor color, u32 pattern) {
    std::vector<u32> texels(PATTERN_LENGTH * PATTERN_LENGTH);
    for (u32 i = 0; i < texels.size(); ++i) {
        const u32 column = i % PATTERN_LENGTH;
        const bool isVisible = pattern >> column & 1;
        texels[i] = isVisible ? color : 0;
    }
    const u8* levels[] = {reinterpret_cast<const u8*>(texels.data())};
    return HandlePtr<HGrTexture>(
        GrTextureCreate(levels, IMG_ARGB_8888, {PATTERN_LENGTH, PATTERN_LENGTH}, 1, TEXTURE_FLAGS));
}

// The pattern has a bit for each unit of an edge. It repeats every 32 units.
HGrModel FrModelCreateOutline(const FrameRect& r, GrColor color, u32 pattern) {
    constexpr u32 stageOp = GR_BLEND_BY_ALPHA;
    constexpr u32 wireframe = GR_LAYER_NEW_PASS;        // the flag has this meaning in materials with a single layer
    constexpr u32 repeatsOnlyHorizontally = 0x300;      // a layer flag, instead of GR_LAYER_CLAMPED
    constexpr u32 layerFlags = wireframe | repeatsOnlyHorizontally | USES_MODEL_ALPHA;
    const HandlePtr<HGrTexture> texture = CreatePatternTexture(color, pattern);
    const f32 repeatsX = r.Width() / PATTERN_LENGTH, repeatsY = r.Height() / PATTERN_LENGTH;
    LineMesh mesh;
    mesh.AddLine({r.left, r.bottom}, {r.right, r.bottom}, repeatsX);
    mesh.AddLine({r.left, r.top}, {r.right, r.top}, repeatsX);
    mesh.AddLine({r.left, r.bottom}, {r.left, r.top}, repeatsY);
    mesh.AddLine({r.right, r.bottom}, {r.right, r.top}, repeatsY);
    return CreateModel(u32(mesh.vertices.size()), mesh.vertices.data(), u32(mesh.indices.size()), mesh.indices.data(),
                       CreateMaterial(texture.get(), stageOp, layerFlags, 0).get());
}

void FrModelFreeTextures() { GetNamedTextures().DeleteAll(); }
