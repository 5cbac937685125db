#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"

namespace {

struct Vertex {
    f32 x, y, z, u, v;
};
constexpr FvfWord FORMAT = GR_FVF_POSITION | GR_FVF_TEX0;

struct NamedTexture {
    std::u16string name;
    HandlePtr<HGrTexture> texture;
    THashLink hashLink;
};
using NamedTextures = THash<NamedTexture, &NamedTexture::name, &NamedTexture::hashLink>;
NamedTextures& Named() {
    static NamedTextures textures;
    return textures;
}

HGrModel MakeModel(u32 vertexCount, const Vertex* vertices, u32 indexCount, const u16* indices, HGrMaterial material) {
    HandlePtr<HGrGeoset> geoset(GrGeosetCreateCached(vertexCount, FORMAT, vertices, indexCount, indices));
    HGrGeometry geometry = geoset.get();
    HGrModel model = GrModelCreate(1, &geometry, &material, nullptr, nullptr);
    ASSERT(model);
    GrModelSetDebugId(model, HandleKey("frme"));
    GrModelSetLayer(model, GR_LAYER_UI);
    return model;
}

// One that is still to come isn't kept: once nobody shows it, it holds up no other.
HandlePtr<HGrTexture> FindTexture(const char16_t* name) {
    std::u16string key(name);
    if (NamedTexture* known = Named().Find(key))
        return HandlePtr<HGrTexture>(HandleDuplicate(known->texture.get()));
    constexpr u32 loadFlags = 48;
    HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(name, loadFlags));
    if (!FileGetPriority(FileNameToId(name)))
        Named().Add(new NamedTexture{key, HandlePtr<HGrTexture>(HandleDuplicate(texture.get()))});
    return texture;
}

HandlePtr<HGrMaterial> MakeMaterial(HGrTexture texture, u32 stageOp, u32 textureFlags, u32 sortOrder) {
    HandlePtr<HGrMaterial> material(
        GrMaterialCreate(1, &texture, &stageOp, &textureFlags, nullptr, nullptr, FrMaterialFlags, sortOrder));
    ASSERT(material);
    return material;
}

HandlePtr<HGrMaterial> NamedMaterial(const char16_t* name, u32 stageOp, u32 textureFlags) {
    constexpr u32 always = 0x180, clamped = 0x12, repeats = 0x100000;
    constexpr u32 firstLateOp = 13, lateOrder = 12;
    textureFlags |= always | (textureFlags & repeats ? 0 : clamped);
    return MakeMaterial(FindTexture(name).get(), stageOp, textureFlags, stageOp >= firstLateOp ? lateOrder : 0);
}

// The four lines of a nine-slice on one axis: places and texture coordinates.
struct Grid {
    f32 at[4];
    f32 texture[4];
};

// `low` is the border at the axis' origin. A rectangle that is narrower than both borders shares itself out between
// them, each showing its own end of the texture.
Grid MakeGrid(f32 begin, f32 end, f32 low, f32 high, f32 texels) {
    f32 half = 0.5f / texels, scale = 1 - 2 * half;
    if (end < begin) {
        low = -low;
        high = -high;
    }
    Grid grid{{begin, begin + low, end - high, end},
              {half, half + scale * std::abs(low) / texels, half + scale * (1 - std::abs(high) / texels), 1 - half}};
    if ((end >= begin) == (grid.at[2] > grid.at[1]) || low + high == 0)
        return grid;
    f32 split = begin + (end - begin) * low / (low + high);
    grid.at[1] = grid.at[2] = split;
    grid.texture[1] = std::abs(split - begin) / texels;
    grid.texture[2] = 1 - std::abs(end - split) / texels;
    return grid;
}

}  // namespace

HGrModel FrModelQuad(const FrameRect& r, Vec2 topLeft, Vec2 bottomRight, HGrMaterial material) {
    const Vertex vertices[] = {{r.left, r.bottom, 0, topLeft.x, bottomRight.y},
                               {r.right, r.bottom, 0, bottomRight.x, bottomRight.y},
                               {r.left, r.top, 0, topLeft.x, topLeft.y},
                               {r.right, r.top, 0, bottomRight.x, topLeft.y}};
    constexpr u16 indices[] = {0, 2, 1, 1, 2, 3};
    return MakeModel(4, vertices, 6, indices, material);
}

// Samples from half a texel inside the rectangle's edges, so that its neighbours don't bleed in.
HGrModel FrModelTexture(const FrameRect& r, const char16_t* name, const ImgSize& size, Vec2 origin, FrameSize extent,
                        u32 stageOp, u32 textureFlags) {
    f32 w = f32(size.width), h = f32(size.height), s = 0.5f / w, t = 0.5f / h;
    f32 left = origin.x / w + s, right = (origin.x + extent.width) / w - s;
    f32 top = origin.y / h + t, bottom = (origin.y + extent.height) / h - t;
    const Vertex vertices[] = {{r.left, r.bottom, 0, left, bottom},
                               {r.right, r.bottom, 0, right, bottom},
                               {r.right, r.top, 0, right, top},
                               {r.left, r.top, 0, left, top}};
    constexpr u16 indices[] = {0, 2, 1, 0, 3, 2};
    return MakeModel(4, vertices, 6, indices, NamedMaterial(name, stageOp, textureFlags).get());
}

HGrModel FrModelNineSlice(const FrameRect& r, const FrameRect& borders, const char16_t* name, const ImgSize& size,
                          u32 stageOp, u32 textureFlags) {
    Grid x = MakeGrid(r.left, r.right, borders.left, borders.right, f32(size.width));
    Grid y = MakeGrid(r.bottom, r.top, borders.bottom, borders.top, f32(size.height));
    Vertex vertices[16];
    for (u32 row = 0; row < 4; ++row)
        for (u32 column = 0; column < 4; ++column)     // a texture's rows count from the top
            vertices[row * 4 + column] = {x.at[column], y.at[row], 0, x.texture[column], 1 - y.texture[row]};
    u16 indices[54];
    u16* out = indices;
    for (u32 row = 0; row < 3; ++row)
        for (u32 column = 0; column < 3; ++column) {
            u16 a = u16(row * 4 + column), b = a + 1, c = a + 4, d = a + 5;
            for (u16 index : {a, c, b, b, c, d})
                *out++ = index;
        }
    return MakeModel(16, vertices, 54, indices, NamedMaterial(name, stageOp, textureFlags).get());
}

// Lines: each edge is a triangle without area, which the back end draws as one. The pattern repeats every 32 units.
HGrModel FrModelOutline(const FrameRect& r, GrColor color, u32 pattern) {
    constexpr u32 side = 32, createFlags = 48, stageOp = GR_BLEND_BY_ALPHA, textureFlags = 0x400312;
    std::vector<u32> texels(side * side);
    for (u32 i = 0; i < side * side; ++i)
        texels[i] = pattern >> i % side & 1 ? color : 0;
    const u8* levels[] = {reinterpret_cast<const u8*>(texels.data())};
    HandlePtr<HGrTexture> texture(GrTextureCreate(levels, IMG_ARGB_8888, {side, side}, 1, createFlags));
    f32 across = r.Width() / side, up = r.Height() / side;
    const Vertex vertices[] = {{r.left, r.bottom, 0, 0, 0},  {r.right, r.bottom, 0, across, 0},
                               {r.left, r.top, 0, 0, 0},     {r.right, r.top, 0, across, 0},
                               {r.left, r.bottom, 0, 0, 0},  {r.left, r.top, 0, up, 0},
                               {r.right, r.bottom, 0, 0, 0}, {r.right, r.top, 0, up, 0}};
    constexpr u16 indices[] = {0, 1, 1, 2, 3, 3, 4, 5, 5, 6, 7, 7};
    return MakeModel(8, vertices, 12, indices, MakeMaterial(texture.get(), stageOp, textureFlags, 0).get());
}

void FrModelFreeTextures() { Named().DeleteAll(); }
