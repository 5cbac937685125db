#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <optional>

namespace {

// Flags of renderer materials that GrMaterialFlag doesn't have.
enum : u32 {
    MATERIAL_ALPHA_ONLY = 0x10,                   // doesn't write colours
    MATERIAL_NO_DEPTH = 0x60,                     // neither tests nor writes the depth
    MATERIAL_COMPOSITE = 0x800,
    MATERIAL_PLAIN_LIGHT = 0x1000,
    MATERIAL_BRIGHT = 0x2000,
    MATERIAL_DIM = 0x4000,                        // halves the light, which the programs of materials double
};
// Blend modes that GrBlend doesn't have.
enum : u32 {
    BLEND_CUT_OUT = 1,                            // drawn where the alpha is at least 50%
    BLEND_CUT_OUT_INVERTED = 2,                   // drawn everywhere else
    BLEND_ADD_TO_DIMMED = 5,                      // added to the background, which is multiplied by the alpha
    BLEND_BY_INVERTED_ALPHA = 8,
    BLEND_PREMULTIPLIED = 11,                     // colours are multiplied by the alpha already
};
constexpr u32 LAYER_COMBINES = GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
constexpr u32 LAYER_LIT = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;      // vertex colours contain the light
constexpr u32 LAYER_TINTED = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA;

constexpr u32 MAX_LAYERS = 16;
constexpr u32 MAX_TEX_ARRAYS = 8;
constexpr u32 SORT_TRANSLUCENT = 11, SORT_LAST = 15;
constexpr MdlTicks MAX_IDLE_TIME = 1'000'000;

bool s_altMaterials;
s32  s_immediateCount;                            // calls of ModelForceImmediateMaterials that are still in effect
MdlTicks s_clock;
TList<MdlMaterialSet, &MdlMaterialSet::idleLink> s_idleSets;    // in the order in which they became idle

// Returns whether a texture with this blend mode doesn't cover everything behind it.
bool HasHoles(u32 op) {
    return op == BLEND_CUT_OUT || op == BLEND_CUT_OUT_INVERTED || op == GR_BLEND_BY_ALPHA ||
           op == BLEND_BY_INVERTED_ALPHA;
}

bool IsLit(u32 layerFlags) { return (layerFlags & LAYER_LIT) == LAYER_LIT; }

// ---- Built-in textures and materials ----

enum BuiltinTexture : u32 {
    TEX_TRANSPARENT, TEX_DARK_RED, TEX_RED, TEX_GREEN, TEX_WHITE, TEX_TRANSLUCENT_RED, TEX_TRANSLUCENT_GREEN,
    TEX_TRANSLUCENT_BLUE, TEX_ALMOST_TRANSPARENT, BUILTIN_TEXTURES,
};
constexpr GrColor BUILTIN_COLORS[BUILTIN_TEXTURES] = {
    0x00000000, 0xFF300000, 0xFFFF0000, 0xFF00FF00, 0xFFFFFFFF, 0x60FF0000, 0x6000FF00, 0x600000FF, 0x02FFFFFF,
};
struct BuiltinMaterial { BuiltinTexture texture; u32 op, layerFlags, flags; };
constexpr BuiltinMaterial BUILTIN_MATERIALS[MDL_BUILTIN_MATERIALS] = {
    {TEX_RED, 0, 0, GR_MATERIAL_TWO_SIDED},
    {TEX_GREEN, 0, 0, GR_MATERIAL_TWO_SIDED},
    {TEX_WHITE, 0, 0, GR_MATERIAL_TWO_SIDED},
    {TEX_WHITE, 0, GR_LAYER_NEW_PASS, GR_MATERIAL_TWO_SIDED},
    {TEX_WHITE, 0, GR_LAYER_NEW_PASS | LAYER_LIT | GR_LAYER_VERTEX_ALPHA, GR_MATERIAL_TWO_SIDED},
    {TEX_TRANSLUCENT_RED, GR_BLEND_BY_ALPHA, 0, GR_MATERIAL_TWO_SIDED},
    {TEX_TRANSLUCENT_GREEN, GR_BLEND_BY_ALPHA, 0, GR_MATERIAL_TWO_SIDED},
    {TEX_TRANSLUCENT_BLUE, GR_BLEND_BY_ALPHA, 0, GR_MATERIAL_TWO_SIDED},
    {TEX_WHITE, GR_BLEND_BY_ALPHA, LAYER_TINTED, 0},
};

struct Builtins {
    HandlePtr<HGrTexture>  textures[BUILTIN_TEXTURES];
    HandlePtr<HGrMaterial> materials[MDL_BUILTIN_MATERIALS];
};
std::unique_ptr<Builtins> s_builtins;

Builtins& GetBuiltins() {
    if (s_builtins)
        return *s_builtins;
    s_builtins = std::make_unique<Builtins>();
    for (u32 i = 0; i < BUILTIN_TEXTURES; ++i)
        s_builtins->textures[i].reset(GrTextureCreateSolidDefault(BUILTIN_COLORS[i]));
    for (u32 i = 0; i < MDL_BUILTIN_MATERIALS; ++i) {
        const BuiltinMaterial& material = BUILTIN_MATERIALS[i];
        HGrTexture texture = s_builtins->textures[material.texture].get();
        s_builtins->materials[i].reset(
            GrMaterialCreate(1, &texture, &material.op, &material.layerFlags, nullptr, nullptr, material.flags, 0));
    }
    return *s_builtins;
}

HGrTexture GetBuiltinTexture(BuiltinTexture texture) { return GetBuiltins().textures[texture].get(); }
HandlePtr<HGrMaterial> ShareBuiltinMaterial(MdlBuiltinMaterial material) {
    return HandlePtr<HGrMaterial>(HandleDuplicate(MdlGetBuiltin(material)));
}

// ---- Building materials ----

// The layers of a material, in the form that GrMaterialCreate expects.
struct Layers {
    u32 count = 0;
    HGrTexture textures[MAX_LAYERS];
    u32 ops[MAX_LAYERS], flags[MAX_LAYERS];
    s32 texArrays[MAX_LAYERS], transforms[MAX_LAYERS];

    void Add(HGrTexture texture, u32 op, u32 layerFlags, s32 texArray, s32 transform) {
        ASSERT(count < MAX_LAYERS);
        textures[count] = texture;
        ops[count] = op;
        flags[count] = layerFlags;
        texArrays[count] = texArray;
        transforms[count] = transform;
        ++count;
    }

    // Returns false if the renderer can't draw the layers. Corrupt files may contain such layers.
    bool IsValid() const {
        for (u32 i = 0; i < count; ++i)
            if (texArrays[i] >= s32(MAX_TEX_ARRAYS) || (flags[i] & GR_LAYER_COLOR_ONLY && !(flags[i] & LAYER_COMBINES)))
                return false;
        return count > 0;
    }

    // Returns true if all layers only add their texture to the background.
    bool IsGlow() const {
        for (u32 i = 0; i < count; ++i)
            if (ops[i] != GR_BLEND_ADD || flags[i] & LAYER_COMBINES)
                return false;
        return true;
    }

    // Returns whether the numbers of the used texture coordinate sets have gaps.
    bool HasTexSetGaps() const {
        u32 usedSets = 0;                         // one bit for each
        s32 highestSet = -1;
        for (u32 i = 0; i < count; ++i) {
            if (flags[i] & GR_LAYER_COLOR_ONLY)
                continue;                         // has no texture
            if (texArrays[i] >= 0)
                usedSets |= 1u << texArrays[i];
            highestSet = std::max(highestSet, texArrays[i]);
        }
        return usedSets != (1u << (highestSet + 1)) - 1;
    }

    HandlePtr<HGrMaterial> CreateMaterial(u32 materialFlags, u32 sortOrder) const {
        if (!IsValid())
            return nullptr;
        return HandlePtr<HGrMaterial>(
            GrMaterialCreate(count, textures, ops, flags, texArrays, transforms, materialFlags, sortOrder));
    }
};

// The texture stages of a pass that draws all layers of a material.
struct PassStages {
    static constexpr u32 MAX_FOR_LAYERS = 6, MAX_COUNT = MAX_FOR_LAYERS + MAX_LAYERS;
    u32 count = 0;
    GrStageRecord records[MAX_COUNT];

    // Adds a stage without a texture.
    void Add(u32 sourceMask, u32 colorOp, u32 alphaOp) {
        ASSERT(count < MAX_COUNT);
        records[count++] = {.sourceMask = sourceMask, .colorOp = colorOp, .alphaOp = alphaOp, .flags = 0,
                            .texture = -1, .texArray = 0, .transform = -1, .pixelProgram = -1, .vertexProgram = -1};
    }
};

// Builds the materials of a set. If a material can't be built, the fallback material replaces it.
class MaterialSetBuilder {
public:
    MaterialSetBuilder(MdlMaterialSet& set, u32 effectTransform)
        : m_set(set), m_geometry(*set.geometry), m_effectTransform(effectTransform) {}

    void Run() {
        m_set.effects = MdlEffectsGet(m_geometry.flags & MDL_GEO_FROM_DISK);
        for (const MdlMaterial& material : m_geometry.materials)
            AddMaterial(BuildMaterial(material), {});
        for (const MdlProgram& program : m_geometry.programs) {
            MdlMaterialSet::Part part;
            HandlePtr<HGrMaterial> material = BuildProgram(program, part);
            AddMaterial(std::move(material), std::move(part));
        }
        if (m_set.key == MDL_SET_TRANSLUCENT)     // its materials are blended by the alpha of the parts' colours
            m_set.resultFlags |= MDL_INST_COLORS_DIRTY;
    }

private:
    void AddMaterial(HandlePtr<HGrMaterial> material, MdlMaterialSet::Part part) {
        if (!material)
            material = ShareBuiltinMaterial(MDL_BUILTIN_FALLBACK);
        m_set.materials.push_back(std::move(material));
        m_set.parts.push_back(std::move(part));
    }

    // Returns the texture of the slot, if it has one, or else the file's own texture.
    HGrTexture GetStageTexture(u32 texture, u32 blitId) const {
        const u32 index = texture & MDL_TEXTURE_INDEX, slot = blitId & MDL_BLIT_SLOT;
        if (slot < MODEL_TEXTURE_SLOTS && m_set.textures[slot])
            return m_set.textures[slot].get();
        if (index < m_geometry.textures.size() && m_geometry.textures[index])
            return m_geometry.textures[index].get();
        return GetBuiltinTexture(TEX_DARK_RED);
    }

    Layers MakeLayers(const MdlMaterial& material) const {
        Layers layers;
        for (u32 i = 0; i < std::min(material.stageCount, MDL_MAX_STAGES); ++i) {
            const MdlStage& stage = m_geometry.stages[material.firstStage + i];
            const u32 flags =
                stage.transform == MDL_NO_TRANSFORM ? stage.flags & ~u32(GR_LAYER_TRANSFORMED) : stage.flags;
            layers.Add(GetStageTexture(stage.texture, stage.blitId), stage.op, flags, stage.texArray,
                       s32(stage.transform));
        }
        return layers;
    }

    // Builds a material without a program. Returns null if it can't be built. The same applies to the other functions
    // that build materials.
    HandlePtr<HGrMaterial> BuildMaterial(const MdlMaterial& material) {
        constexpr u32 lastKind = 2;
        if (material.stageCount > MDL_MAX_STAGES || material.kind > lastKind)
            return nullptr;
        Layers layers = MakeLayers(material);
        if (!layers.IsValid())
            return nullptr;
        switch (m_set.key) {
            case MDL_SET_PART_COUNT:  return ShareBuiltinMaterial(MDL_BUILTIN_TRANSLUCENT_WHITE);
            case MDL_SET_MIP_LEVELS:  return BuildMipLevels(material, layers);
            case MDL_SET_TRANSLUCENT: return BuildTranslucent(material, layers);
            case MDL_SET_IMPOSTOR:    return BuildImpostorAlpha(material, layers);
            case MDL_SET_PLAIN:       break;
            default:                  AddEffects(material, layers);
        }
        return BuildLayers(material, layers);
    }

    HandlePtr<HGrMaterial> BuildLayers(const MdlMaterial& material, Layers& layers) {
        u32 flags = m_set.buildFlags | material.flags;
        if (s_altMaterials) {
            for (u32 i = 0; i < layers.count; ++i)
                if (IsLit(layers.flags[i]))
                    layers.flags[i] ^= GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
            flags |= MATERIAL_BRIGHT;
        }
        return layers.CreateMaterial(flags, material.sortOrder);
    }

    // Adds the layers of the effects that are shown on the model. Translucent materials and those that only add light
    // stay as they are.
    void AddEffects(const MdlMaterial& material, Layers& layers) {
        if (material.sortOrder == SORT_TRANSLUCENT || layers.ops[0] == GR_BLEND_ADD)
            return;
        for (u32 key : GetEffectKeys()) {
            const MdlEffect& effect = *MdlEffectFind(m_set.effects.get(), key);
            for (const MdlEffectStage& stage : effect.stages) {
                if (layers.count == MAX_LAYERS)
                    break;
                layers.Add(stage.texture ? stage.texture : GetBuiltinTexture(TEX_WHITE), stage.op, stage.flags,
                           stage.texArray, effect.flags & MDL_EFFECT_TRANSFORMS ? s32(m_effectTransform) : 0);
            }
            if (effect.flags & MDL_EFFECT_TINTS)
                m_set.resultFlags |= MDL_INST_TINTED;
            if (effect.flags & MDL_EFFECT_TRANSFORMS)
                m_set.resultFlags |= MDL_INST_EFFECT_TRANSFORM;
        }
    }

    // Returns the keys under which the effects file lists this set's effects. The key of the set contains the id of one
    // effect in each byte. If the file has an entry for exactly this combination, returns only that key. Otherwise,
    // returns the id of each effect that the file has.
    std::vector<u32> GetEffectKeys() const {
        const auto hasEffect = [&](u32 key) { return MdlEffectFind(m_set.effects.get(), key) != nullptr; };
        const u32 combinedKey = u32(m_set.key);
        if (hasEffect(combinedKey))
            return {combinedKey};
        std::vector<u32> keys;
        for (u32 remaining = combinedKey; remaining; remaining >>= 8)
            if (hasEffect(remaining & 0xFF))
                keys.push_back(remaining & 0xFF);
        return keys;
    }

    static bool IsModulated(u32 op) { return op == GR_BLEND_MODULATE || op == GR_BLEND_MODULATE_2X; }

    // Returns whether BuildOnePass should be tried. BuildOnePass itself finds out whether the device can do it.
    static bool MayFitInOnePass(const MdlMaterial& material, const Layers& layers) {
        const u32 firstOp = layers.ops[0];
        if (firstOp != GR_BLEND_REPLACE && !HasHoles(firstOp))
            return false;                         // other layers need the image behind them
        const bool isShaderMaterial = material.kind != MDL_MATERIAL_PLAIN;
        if (isShaderMaterial)
            return true;
        // A few textures that are multiplied with each other
        constexpr u32 maxModulatedLayers = 4;
        if (layers.count <= maxModulatedLayers && std::all_of(layers.ops + 1, layers.ops + layers.count, IsModulated))
            return true;
        // An opaque texture with a lit reflection
        return layers.count == 2 && firstOp == GR_BLEND_REPLACE && layers.ops[1] == BLEND_ADD_TO_DIMMED &&
               IsLit(layers.flags[1]);
    }

    // Returns a material for a model that fades. It is blended by the alpha of the model's parts, and looks as similar
    // to the opaque material as the device allows.
    HandlePtr<HGrMaterial> BuildTranslucent(const MdlMaterial& material, Layers& layers) {
        // Materials with holes are drawn last, so that the rest of the model is visible behind them.
        const bool isDrawnLast = material.sortOrder == SORT_TRANSLUCENT || HasHoles(layers.ops[0]);
        const u32 sortOrder = isDrawnLast ? SORT_LAST : SORT_TRANSLUCENT;
        const u32 flags = m_set.buildFlags | material.flags;
        if (MayFitInOnePass(material, layers)) {
            const bool isShaderMaterial = material.kind != MDL_MATERIAL_PLAIN;
            const u32 onePassSortOrder = isShaderMaterial ? SORT_LAST : sortOrder;
            if (auto built = BuildOnePass(layers, flags, onePassSortOrder))
                return built;
        }
        if (layers.IsGlow())
            return BuildFadingGlow(layers, flags, sortOrder);
        return BuildLayers(material, layers);     // can't fade: it looks as usual until the model disappears
    }

    // Materials that only add light are dimmed by the model's alpha.
    static HandlePtr<HGrMaterial> BuildFadingGlow(Layers& layers, u32 flags, u32 sortOrder) {
        for (u32 i = 0; i < layers.count; ++i) {
            layers.ops[i] = GR_BLEND_ADD_BY_ALPHA;
            layers.flags[i] |= GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
        }
        return layers.CreateMaterial(flags, sortOrder);
    }

    // Combines all layers in one pass. It is blended by the model's alpha. If the first texture has holes, its alpha is
    // used as well.
    HandlePtr<HGrMaterial> BuildOnePass(Layers layers, u32 flags, u32 sortOrder) const {
        if (layers.HasTexSetGaps())
            return nullptr;                       // GrMaterialCreateFromStages doesn't support them
        for (u32 i = 0; i < layers.count; ++i)
            layers.flags[i] &=
                ~u32(GR_LAYER_NEW_PASS | GR_LAYER_ALPHA_TEST | GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA);
        if (auto built = BuildPass(layers, 0, flags, sortOrder))
            return built;
        return BuildWithCommonLight(layers, flags, sortOrder);
    }

    // Returns how many times the combined layers are multiplied by the light, or nothing if this number isn't the same
    // for all of them. For example, a lit texture with an unlit reflection has no common number: the texture is lit
    // once, and the reflection isn't.
    static std::optional<u32> GetCommonLightCount(const Layers& layers) {
        u32 lightCount = IsLit(layers.flags[0]) ? 1 : 0;        // of the layers up to the current one
        for (u32 i = 1; i < layers.count; ++i) {
            const u32 layerLightCount = IsLit(layers.flags[i]) ? 1 : 0;
            if (IsModulated(layers.ops[i]))       // the previous layers are multiplied by this one, and by its light
                lightCount += layerLightCount;
            else if (layerLightCount != lightCount)    // this layer is added to the others, or blended with them
                return std::nullopt;
        }
        return lightCount;
    }

    // Called if the layers and their light don't fit in one pass. If all layers are lit in the same way, applies the
    // light to the result instead. Otherwise, only lights the first layer.
    static HandlePtr<HGrMaterial> BuildWithCommonLight(Layers layers, u32 flags, u32 sortOrder) {
        const std::optional<u32> commonLightCount = GetCommonLightCount(layers);
        for (u32 i = commonLightCount ? 0 : 1; i < layers.count; ++i)
            layers.flags[i] &= ~LAYER_LIT;
        if (!layers.IsValid())
            return nullptr;                       // without its light, a layer that has no texture is empty
        return BuildPass(layers, commonLightCount.value_or(0), flags, sortOrder);
    }

    // Converts the layers to the stages of a single pass, without the record that ends the pass. Returns false if they
    // need more than one pass. Also returns false if the pass isn't blended like the first layer, because it then can't
    // replace the opaque material.
    static bool PackLayers(Layers layers, PassStages& stages) {
        // GrStagePack can't add layers to a pass that is blended by alpha. CreateFromStages sets this blend mode in any
        // case, so use the cut-out with the same alpha here.
        if (layers.ops[0] == GR_BLEND_BY_ALPHA)
            layers.ops[0] = BLEND_CUT_OUT;
        else if (layers.ops[0] == BLEND_BY_INVERTED_ALPHA)
            layers.ops[0] = BLEND_CUT_OUT_INVERTED;
        u32 recordCount = PassStages::MAX_FOR_LAYERS;           // GrStagePack replaces the maximum with the result
        bool hasAllLayers = false;
        GrStagePack(layers.count, layers.ops, layers.flags, 0, &recordCount, stages.records, hasAllLayers);
        const GrStageRecord& passEnd = stages.records[recordCount - 1];
        const u32 passBlend = passEnd.colorOp;
        if (!hasAllLayers || passBlend != layers.ops[0])
            return false;
        GrMaterialCompleteRecords(recordCount, stages.records,
                                  {layers.texArrays, layers.transforms, nullptr, layers.count});
        stages.count = recordCount - 1;
        return true;
    }

    // Combines the layers, and then multiplies the result by the light `lightCount` times. Returns null if the device
    // needs more than one pass for this.
    static HandlePtr<HGrMaterial> BuildPass(const Layers& layers, u32 lightCount, u32 flags, u32 sortOrder) {
        PassStages stages;
        if (!PackLayers(layers, stages))
            return nullptr;
        AddLightAndAlpha(stages, lightCount, layers.ops[0]);
        return CreateFromStages(stages, layers, flags, sortOrder);
    }

    // `blend` is the blend mode of the opaque material.
    static void AddLightAndAlpha(PassStages& stages, u32 lightCount, u32 blend) {
        for (u32 i = 0; i < lightCount; ++i)
            stages.Add(GR_SOURCE_VERTEX_COLOR, GR_BLEND_MODULATE, GR_OP_NONE);
        // The alpha is the model's, multiplied by the texture's if the texture has holes.
        constexpr u32 keepColor = 16, invertTextureAlpha = 0x2000;
        const bool isInverted = blend == BLEND_CUT_OUT_INVERTED || blend == BLEND_BY_INVERTED_ALPHA;
        const bool hasHoles = blend != GR_BLEND_REPLACE;
        stages.Add(GR_SOURCE_CONSTANT_ALPHA | (isInverted ? invertTextureAlpha : 0), keepColor,
                   hasHoles ? GR_BLEND_MODULATE : GR_BLEND_REPLACE);
    }

    // Returns null if the device doesn't support this combination of stages. The renderer expects an array for each
    // field of the records.
    static HandlePtr<HGrMaterial> CreateFromStages(const PassStages& stages, const Layers& layers, u32 flags,
                                                   u32 sortOrder) {
        constexpr u32 maxCount = PassStages::MAX_COUNT;
        u32 sources[maxCount], colorOps[maxCount], alphaOps[maxCount], stageFlags[maxCount];
        HGrTexture textures[maxCount];
        s32 texArrays[maxCount], transforms[maxCount];
        for (u32 i = 0; i < stages.count; ++i) {
            const GrStageRecord& record = stages.records[i];
            const bool hasTexture = record.texture >= 0;
            sources[i] = record.sourceMask;
            colorOps[i] = record.colorOp;
            alphaOps[i] = record.alphaOp;
            stageFlags[i] = record.flags;
            textures[i] = hasTexture ? layers.textures[record.texture] : nullptr;
            texArrays[i] = hasTexture ? record.texArray : s32(GR_TEXARRAY_CAMERA_POSITION);     // which needs no set
            transforms[i] = record.transform;
        }
        constexpr u32 passBlend = GR_BLEND_BY_ALPHA;
        const GrStageArrays arrays{.passCount = 1, .passBlends = &passBlend, .stagesPerPass = &stages.count,
                                   .stageCount = stages.count, .sourceMasks = sources, .textures = textures,
                                   .colorOps = colorOps, .alphaOps = alphaOps, .stageFlags = stageFlags,
                                   .texArrays = texArrays, .transforms = transforms};
        HandlePtr<HGrMaterial> built(GrMaterialCreateFromStages(arrays, flags, sortOrder));
        return GrDevValidateMaterial(nullptr, built.get()) ? std::move(built) : nullptr;
    }

    // Returns a material that writes the model's coverage to the alpha channel of its impostor's image.
    HandlePtr<HGrMaterial> BuildImpostorAlpha(const MdlMaterial& material, Layers& layers) {
        const u32 flags = m_set.buildFlags | material.flags | MATERIAL_ALPHA_ONLY;
        if (MdlIsGlow(m_geometry, material))
            return BuildGlowAlpha(flags);
        if (layers.ops[0] == GR_BLEND_REPLACE)
            return BuildSolidAlpha(layers, flags);
        return BuildTranslucentAlpha(layers, flags);
    }

    // A glow covers nothing, but gets a minimal alpha, because pixels with alpha 0 are not drawn at all.
    static HandlePtr<HGrMaterial> BuildGlowAlpha(u32 flags) {
        constexpr u32 sortBeforeSolids = 1;
        Layers layers;
        layers.Add(GetBuiltinTexture(TEX_ALMOST_TRANSPARENT), BLEND_CUT_OUT_INVERTED, 0, GR_TEXARRAY_CAMERA_POSITION,
                   0);
        return layers.CreateMaterial(flags | MATERIAL_NO_DEPTH, sortBeforeSolids);
    }

    // A solid surface covers everything behind it, whatever its texture looks like.
    static HandlePtr<HGrMaterial> BuildSolidAlpha(Layers& layers, u32 flags) {
        layers.count = 1;
        layers.textures[0] = GetBuiltinTexture(TEX_WHITE);
        return layers.CreateMaterial(flags, 0);
    }

    // Translucent surfaces are drawn last, and add to the alpha of what is behind them.
    static HandlePtr<HGrMaterial> BuildTranslucentAlpha(Layers& layers, u32 flags) {
        constexpr u32 sortAfterSolids = 14;
        std::replace(layers.ops, layers.ops + layers.count, u32(GR_BLEND_BY_ALPHA), u32(BLEND_PREMULTIPLIED));
        // Add an invisible layer, whose blend mode makes the renderer treat the material as opaque.
        layers.Add(GetBuiltinTexture(TEX_TRANSPARENT), BLEND_CUT_OUT, 0, GR_TEXARRAY_CAMERA_POSITION, 0);
        return layers.CreateMaterial(flags, sortAfterSolids);
    }

    HandlePtr<HGrMaterial> BuildMipLevels(const MdlMaterial& material, Layers& layers) {
        constexpr u32 noTrilinear = 0x10000;
        for (u32 i = 0; i < layers.count; ++i) {
            const u32 index = m_geometry.stages[material.firstStage + i].texture & MDL_TEXTURE_INDEX;
            layers.textures[i] = index < m_geometry.mipTextures.size() ? m_geometry.mipTextures[index].get()
                                                                       : GetBuiltinTexture(TEX_DARK_RED);
            layers.flags[i] |= noTrilinear;
        }
        return layers.CreateMaterial(material.flags, material.sortOrder);
    }

    // Returns the material for a program, or the one that replaces it while an effect is active. `part` receives what
    // has to be animated.
    HandlePtr<HGrMaterial> BuildProgram(const MdlProgram& program, MdlMaterialSet::Part& part) {
        if (m_set.key == MDL_SET_PART_COUNT)
            return ShareBuiltinMaterial(MDL_BUILTIN_TRANSLUCENT_WHITE);
        std::vector<HGrTexture> textures;
        std::u16string name;
        if (UseReplacement(program, part, textures))
            name = part.replacement->program;
        else
            name = UseOwnProgram(program, part, textures);

        std::vector<s32> transforms;
        for (u32 i = 0; i < program.paramCount; ++i)
            transforms.push_back(s32(m_geometry.params[program.firstParam + i].transform));
        // Without MATERIAL_DIM, the light is twice as bright.
        const u32 flags = m_set.buildFlags | program.flags | (s_altMaterials ? 0u : u32(MATERIAL_DIM));
        return HandlePtr<HGrMaterial>(GrMaterialCreateFromFile(name.c_str(), u32(textures.size()), textures.data(),
                                                               u32(transforms.size()), transforms.data(), flags));
    }

    // Returns the name of the program's file. Adds the program's textures to `textures`, and its constants to `part`.
    std::u16string UseOwnProgram(const MdlProgram& program, MdlMaterialSet::Part& part,
                                 std::vector<HGrTexture>& textures) const {
        for (u32 i = 0; i < program.stageCount; ++i)
            textures.push_back(GetProgramTexture(program, i));
        for (u32 i = 0; i < program.constantCount; ++i)
            part.constants.push_back(program.firstConstant + i);
        return MdlResolveName(m_geometry.name, m_geometry.programNames[program.name].c_str());
    }

    // A material that replaces a program while an effect is active.
    struct Replacement { u32 effectKey = 0; const MdlEffectMaterial* material = nullptr; };

    // Finds the first of the set's effects that replaces this program. If there is none, `material` is null.
    Replacement FindReplacement(const MdlProgram& program) const {
        if (m_set.key == MDL_SET_PLAIN || m_set.key == MDL_SET_MIP_LEVELS)
            return {};
        const std::u16string& programName = m_geometry.programNames[program.name];
        for (u32 key : GetEffectKeys())
            if (const MdlEffectMaterial* material =
                    MdlEffectFindMaterial(m_set.effects.get(), key, m_geometry.name, programName.c_str()))
                return {key, material};
        return {};
    }

    // Returns false for MDL_SET_TRANSLUCENT and MDL_SET_IMPOSTOR, which aren't effects but can be in the effects file.
    static bool IsVisibleEffect(u32 key) { return key > MDL_SET_IMPOSTOR; }

    // If one of the set's effects replaces a program, `part` and `textures` receive what the new material needs.
    // Returns false if there is no such effect.
    bool UseReplacement(const MdlProgram& program, MdlMaterialSet::Part& part, std::vector<HGrTexture>& textures) {
        const auto [effectKey, replacement] = FindReplacement(program);
        if (!replacement)
            return false;
        part.replacement = replacement;
        for (const MdlEffectTexture& texture : replacement->textures)
            textures.push_back(texture.source == MDL_EFFECT_TEXTURE
                                   ? MdlEffectGetTexture(m_set.effects.get(), texture.index)
                                   : GetProgramTexture(program, texture.index));
        for (const MdlEffectConstant& constant : replacement->constants)
            if (constant.source == MDL_EFFECT_MATERIAL_CONSTANT && constant.index < program.constantCount)
                part.constants.push_back(program.firstConstant + constant.index);
        const MdlEffect* effect = MdlEffectFind(m_set.effects.get(), effectKey);
        if (IsVisibleEffect(effectKey) && effect && effect->flags & MDL_EFFECT_TINTS)
            m_set.resultFlags |= MDL_INST_TINTED;
        return true;
    }

    HGrTexture GetProgramTexture(const MdlProgram& program, u32 stageIndex) const {
        if (stageIndex >= program.stageCount)
            return GetBuiltinTexture(TEX_DARK_RED);
        const MdlProgramStage& stage = m_geometry.programStages[program.firstStage + stageIndex];
        const u32 textureIndex = stage.texture & MDL_TEXTURE_INDEX;
        if (m_set.key == MDL_SET_MIP_LEVELS && textureIndex < m_geometry.mipTextures.size())
            return m_geometry.mipTextures[textureIndex].get();
        return GetStageTexture(stage.texture, stage.blitId);
    }

    MdlMaterialSet& m_set;
    ModelGeometry&  m_geometry;
    const u32       m_effectTransform;
};

// ---- The textures of a file ----

HandlePtr<HGrTexture> OpenTexture(const ModelGeometry& geometry, u32 texture, u32 flags) {
    const std::u16string name =
        MdlResolveName(geometry.name, geometry.textureNames[texture & MDL_TEXTURE_INDEX].c_str());
    return HandlePtr<HGrTexture>(texture & MDL_TEXTURE_CUBE
                                     ? GrTextureCubeCreateFromFile(name.c_str(), flags & ~u32(GR_TEX_DYNAMIC))
                                     : GrTextureCreateFromFile(name.c_str(), flags));
}

// Opens the texture of a stage. A texture that belongs to a slot is only opened if the slot has no override.
void LoadStageTexture(ModelGeometry& geometry, u32 texture, u32 blitId, u32 textureFlags, u32 createFlags,
                      MdlBlitTextures& slots) {
    const u32 index = texture & MDL_TEXTURE_INDEX, slot = blitId & MDL_BLIT_SLOT;
    if (index >= geometry.textureNames.size())
        return;
    if (slot >= MODEL_TEXTURE_SLOTS) {
        geometry.textures.resize(geometry.textureNames.size());
        if (!geometry.textures[index])
            geometry.textures[index] = OpenTexture(geometry, texture, textureFlags);
        return;
    }
    if (slots[slot] || createFlags & MODEL_NO_OWN_TEXTURES)
        return;
    if (!geometry.blitTextures[slot]) {
        const u32 blitFlags = createFlags & MODEL_BLIT_TEXTURES ? u32(GR_TEX_AVOID_DXT1) : 0;
        geometry.blitTextures[slot] = OpenTexture(geometry, texture, textureFlags | GR_TEX_DYNAMIC | blitFlags);
    }
    if (blitId & MDL_BLIT_PAIRED && index + 1 < geometry.textureNames.size() && !geometry.companions[slot])
        geometry.companions[slot] = OpenTexture(geometry, index + 1, 0);
    slots[slot].reset(GrTextureDuplicateHandle(geometry.blitTextures[slot].get()));
}

// ---- Material sets ----

bool AreSameTextures(const MdlBlitTextures& a, const MdlBlitTextures& b) {
    const auto getObject = [](const HandlePtr<HGrTexture>& handle) { return handle ? handle->object : nullptr; };
    return std::equal(a.begin(), a.end(), b.begin(),
                      [&](const auto& x, const auto& y) { return getObject(x) == getObject(y); });
}

void DestroySet(MdlMaterialSet* set) {
    ASSERT(set->refCount == 0);
    std::erase_if(set->geometry->materialSets, [&](const auto& other) { return other.get() == set; });
}

// Replaces the material set of an instance, and the instance flags that depend on it.
void ReplaceSet(MdlMaterialSet*& set, MdlMaterialSet* newSet, u32& instanceFlags) {
    if (set)
        instanceFlags &= ~set->resultFlags;
    MdlMaterialSetRelease(set);
    set = newSet;
    instanceFlags |= set->resultFlags;
}

}  // namespace

bool MdlIsGlow(const ModelGeometry& geometry, const MdlMaterial& material) {
    const u32 op = material.stageCount ? geometry.stages[material.firstStage].op : 0;
    return op == GR_BLEND_ADD || op == GR_BLEND_ADD_BY_ALPHA;
}

// "Blit" refers to the textures in the model's slots. The model's owner can replace them, or paint on them.
void MdlLoadBlitTextures(ModelGeometry& geometry, u32 createFlags, MdlBlitTextures& slots) {
    for (const MdlMaterial& material : geometry.materials) {
        const u32 textureFlags = material.subFlags & MDL_MAT_EMITTER ? u32(GR_TEX_SINGLE_LEVEL) : 0;
        for (u32 i = 0; i < material.stageCount; ++i) {
            const MdlStage& stage = geometry.stages[material.firstStage + i];
            LoadStageTexture(geometry, stage.texture, stage.blitId, textureFlags, createFlags, slots);
        }
    }
    for (const MdlProgramStage& stage : geometry.programStages)
        LoadStageTexture(geometry, stage.texture, stage.blitId, 0, createFlags, slots);
}

void MdlMaterialSetAcquire(ModelGeometry& geometry, s32 key, const MdlBlitTextures& slots, u32 effectTransform,
                           MdlMaterialSet*& set, u32& instanceFlags) {
    u32 buildFlags = 0;
    if (!(instanceFlags & MODEL_SHOW_AT_ONCE))
        buildFlags |= GR_MATERIAL_NEEDS_TEXTURES;
    if (instanceFlags & MODEL_PLAIN_LIGHT)
        buildFlags |= MATERIAL_PLAIN_LIGHT;
    if (instanceFlags & MODEL_BLIT_TEXTURES)
        buildFlags |= GR_MATERIAL_NO_FOG;
    if (instanceFlags & MODEL_COMPOSITE)
        buildFlags |= MATERIAL_COMPOSITE;

    const auto effects = MdlEffectsGet(geometry.flags & MDL_GEO_FROM_DISK);
    for (const auto& existing : geometry.materialSets)
        if (existing->key == key && existing->buildFlags == buildFlags && existing->isAlternative == s_altMaterials &&
            existing->effects == effects && AreSameTextures(existing->textures, slots)) {
            existing->idleLink.Unlink();
            ++existing->refCount;
            ReplaceSet(set, existing.get(), instanceFlags);
            return;
        }

    auto newSet = std::make_unique<MdlMaterialSet>();
    newSet->geometry = &geometry;
    newSet->key = key;
    newSet->buildFlags = buildFlags;
    newSet->isAlternative = s_altMaterials;
    for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
        if (slots[slot])
            newSet->textures[slot].reset(HandleDuplicate(slots[slot].get()));
    MaterialSetBuilder(*newSet, effectTransform).Run();
    geometry.materialSets.push_back(std::move(newSet));
    ReplaceSet(set, geometry.materialSets.back().get(), instanceFlags);
}

void MdlMaterialSetRelease(MdlMaterialSet*& set) {
    MdlMaterialSet* released = std::exchange(set, nullptr);
    if (!released)
        return;
    ASSERT(released->refCount > 0);
    if (--released->refCount)
        return;
    released->releasedAt = s_clock;
    s_idleSets.AddTail(released);
}

void MdlMaterialCacheAge(MdlTicks ticks) {
    s_clock += ticks;
    while (!s_idleSets.IsEmpty() && s_clock - s_idleSets.Head()->releasedAt >= MAX_IDLE_TIME)
        DestroySet(s_idleSets.Head());
}

void MdlMaterialCacheFlush() {
    while (!s_idleSets.IsEmpty())
        DestroySet(s_idleSets.Head());
}

HGrMaterial MdlGetBuiltin(MdlBuiltinMaterial material) { return GetBuiltins().materials[material].get(); }
void MdlMaterialsReleaseBuiltins() { s_builtins.reset(); }
bool MdlAreMaterialsImmediate() { return s_immediateCount != 0; }

bool ModelSetAltMaterials(bool isEnabled) {
    const bool wasEnabled = std::exchange(s_altMaterials, isEnabled);
    if (wasEnabled != isEnabled)
        MdlMaterialCacheFlush();
    return wasEnabled;
}
bool ModelGetAltMaterials() { return s_altMaterials; }
void ModelForceImmediateMaterials(bool isForced) { s_immediateCount += isForced ? 1 : -1; }

HGrTexture ModelCreateWhiteTexture(u32 textureFlags) {
    constexpr u8 whiteBlock[8] = {0xFF, 0xFF, 0xFF, 0xFF, 0xAA, 0xAA, 0xAA, 0xAA};
    const u8* levels[] = {whiteBlock, whiteBlock, whiteBlock};
    return GrTextureCreate(levels, IMG_DXT1, {4, 4}, std::size(levels), textureFlags);
}
