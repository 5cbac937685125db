#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>

namespace {

// Flags of a renderer material
enum : u32 {
    USER_WAIT_FOR_TEXTURES = 0x2,
    USER_NO_DEPTH = 0x60,
    USER_BOTH_SIDES = 0x80,
    USER_NO_FOG = 0x100,
    USER_BRIGHT = 0x2000,
    USER_DIM = 0x4000,
};
// ... and of a texture
enum : u32 { TEX_SINGLE_LEVEL = 0x20, TEX_DYNAMIC = 0x40, TEX_FULL_COLOR = 0x80 };

constexpr u32 MAX_LAYERS = 16;
constexpr u32 MAX_TEX_ARRAYS = 8;
constexpr u32 SORT_TRANSLUCENT = 11, SORT_LAST = 15;
constexpr MdlTicks IDLE_TIME = 1'000'000;

bool s_altMaterials;
s32  s_immediate;
MdlTicks s_clock;
TList<MdlMaterialSet, &MdlMaterialSet::idleLink> s_idle;        // the longest idle first

// ---- Textures and materials that every model can need ----

enum BuiltinTexture : u32 { TEX_NOTHING, TEX_DARK_RED, TEX_RED, TEX_GREEN, TEX_WHITE, TEX_CLEAR_RED, TEX_CLEAR_GREEN,
                            TEX_CLEAR_BLUE, TEX_FAINT, BUILTIN_TEXTURES };
constexpr GrColor BUILTIN_COLORS[BUILTIN_TEXTURES] = {
    0x00000000, 0xFF300000, 0xFFFF0000, 0xFF00FF00, 0xFFFFFFFF, 0x60FF0000, 0x6000FF00, 0x600000FF, 0x02FFFFFF,
};
struct BuiltinMaterial { BuiltinTexture texture; u32 op, layerFlags, userFlags; };
constexpr u32 LIT = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;
constexpr u32 TINTED = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA;
constexpr BuiltinMaterial BUILTIN_MATERIALS[MDL_BUILTIN_MATERIALS] = {
    {TEX_RED, 0, 0, USER_BOTH_SIDES},
    {TEX_GREEN, 0, 0, USER_BOTH_SIDES},
    {TEX_WHITE, 0, 0, USER_BOTH_SIDES},
    {TEX_WHITE, 0, GR_LAYER_NEW_PASS, USER_BOTH_SIDES},
    {TEX_WHITE, 0, GR_LAYER_NEW_PASS | LIT, USER_BOTH_SIDES},
    {TEX_CLEAR_RED, 7, 0, USER_BOTH_SIDES},
    {TEX_CLEAR_GREEN, 7, 0, USER_BOTH_SIDES},
    {TEX_CLEAR_BLUE, 7, 0, USER_BOTH_SIDES},
    {TEX_WHITE, 7, TINTED, 0},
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
        const BuiltinMaterial& m = BUILTIN_MATERIALS[i];
        HGrTexture texture = s_builtins->textures[m.texture].get();
        s_builtins->materials[i].reset(
            GrMaterialCreate(1, &texture, &m.op, &m.layerFlags, nullptr, nullptr, m.userFlags, 0));
    }
    return *s_builtins;
}

HGrTexture BuiltinTextureOf(BuiltinTexture texture) { return GetBuiltins().textures[texture].get(); }

// ---- One material ----

// The layers of a material, as GrMaterialCreate takes them.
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

    // Files can ask for what no renderer draws.
    bool IsValid() const {
        for (u32 i = 0; i < count; ++i) {
            constexpr u32 combines = GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
            if (texArrays[i] >= s32(MAX_TEX_ARRAYS) || (flags[i] & GR_LAYER_COLOR_ONLY && !(flags[i] & combines)))
                return false;
        }
        return count > 0;
    }

    HandlePtr<HGrMaterial> Create(u32 userFlags, u32 sortOrder) const {
        if (!IsValid())
            return nullptr;
        return HandlePtr<HGrMaterial>(
            GrMaterialCreate(count, textures, ops, flags, texArrays, transforms, userFlags, sortOrder));
    }
};

// Builds the materials of one set.
class Builder {
public:
    Builder(MdlMaterialSet& set, u32 effectTransform)
        : m_set(set), m_geometry(*set.geometry), m_effectTransform(effectTransform) {}

    void Run() {
        m_set.effects = MdlEffectsGet(m_geometry.flags & MDL_GEO_FROM_DISK);
        for (const MdlMaterial& material : m_geometry.materials)
            Keep(BuildPlain(material), {});
        for (const MdlProgram& program : m_geometry.programs) {
            MdlMaterialSet::Part part;
            HandlePtr<HGrMaterial> built = BuildProgram(program, part);
            Keep(std::move(built), std::move(part));
        }
        if (m_set.key == MDL_SET_TRANSLUCENT)
            m_set.resultFlags |= MDL_INST_COLORS_DIRTY;
    }

private:
    void Keep(HandlePtr<HGrMaterial> material, MdlMaterialSet::Part part) {
        if (!material)
            material.reset(HandleDuplicate(MdlGetBuiltin(MDL_BUILTIN_FALLBACK)));
        m_set.materials.push_back(std::move(material));
        m_set.parts.push_back(std::move(part));
    }

    HGrTexture StageTexture(u32 texture, u32 blitId) const {
        const u32 index = texture & MDL_TEXTURE_INDEX, slot = blitId & MDL_BLIT_SLOT;
        if (slot < MODEL_TEXTURE_SLOTS && m_set.textures[slot])
            return m_set.textures[slot].get();
        if (index < m_geometry.textures.size() && m_geometry.textures[index])
            return m_geometry.textures[index].get();
        return BuiltinTextureOf(TEX_DARK_RED);
    }

    Layers LayersOf(const MdlMaterial& material) const {
        Layers layers;
        for (u32 i = 0; i < std::min(material.stageCount, MDL_MAX_STAGES); ++i) {
            const MdlStage& s = m_geometry.stages[material.firstStage + i];
            const u32 flags = s.transform == MDL_NO_TRANSFORM ? s.flags & ~u32(GR_LAYER_TRANSFORMED) : s.flags;
            layers.Add(StageTexture(s.texture, s.blitId), s.op, flags, s.texArray, s32(s.transform));
        }
        return layers;
    }

    HandlePtr<HGrMaterial> BuildPlain(const MdlMaterial& material) {
        if (material.stageCount > MDL_MAX_STAGES || material.kind > 2)
            return nullptr;
        Layers layers = LayersOf(material);
        if (!layers.IsValid())
            return nullptr;
        switch (m_set.key) {
            case MDL_SET_PART_COUNT:
                return HandlePtr<HGrMaterial>(HandleDuplicate(MdlGetBuiltin(MDL_BUILTIN_TRANSLUCENT_WHITE)));
            case MDL_SET_MIP_LEVELS:  return BuildMipLevels(material, layers);
            case MDL_SET_TRANSLUCENT: return BuildTranslucent(material, layers);
            case MDL_SET_IMPOSTOR:    return BuildPicture(material, layers);
            case MDL_SET_PLAIN:       break;
            default:                  AddEffect(material, layers);
        }
        return BuildLayers(material, layers);
    }

    HandlePtr<HGrMaterial> BuildLayers(const MdlMaterial& material, Layers& layers) {
        u32 flags = m_set.buildFlags | material.flags;
        if (s_altMaterials) {
            constexpr u32 byLight = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
            for (u32 i = 0; i < layers.count; ++i)
                if ((layers.flags[i] & byLight) == byLight)
                    layers.flags[i] ^= GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
            flags |= USER_BRIGHT;
        }
        return layers.Create(flags, material.sortOrder);
    }

    // An effect that the file lacks leaves the material as it is.
    void AddEffect(const MdlMaterial& material, Layers& layers) {
        constexpr u32 added = 3;
        if (material.sortOrder == SORT_TRANSLUCENT || layers.ops[0] == added)
            return;
        for (u32 key : KnownEffects()) {
            const MdlEffect& effect = *MdlEffectFind(m_set.effects.get(), key);
            for (const MdlEffectStage& stage : effect.stages) {
                if (layers.count == MAX_LAYERS)
                    break;
                layers.Add(stage.texture ? stage.texture : BuiltinTextureOf(TEX_WHITE), stage.op, stage.flags,
                           stage.texArray, effect.flags & MDL_EFFECT_TRANSFORMS ? s32(m_effectTransform) : 0);
            }
            if (effect.flags & MDL_EFFECT_TINTS)
                m_set.resultFlags |= MDL_INST_TINTED;
            if (effect.flags & MDL_EFFECT_TRANSFORMS)
                m_set.resultFlags |= MDL_INST_EFFECT_TRANSFORM;
        }
    }

    // A file can say what several effects do together. Where it doesn't, each does what it does alone.
    std::vector<u32> KnownEffects() const {
        const auto isKnown = [&](u32 key) { return MdlEffectFind(m_set.effects.get(), key) != nullptr; };
        const u32 all = u32(m_set.key);
        if (isKnown(all))
            return {all};
        std::vector<u32> known;
        for (u32 rest = all; rest; rest >>= 8)
            if (isKnown(rest & 0xFF))
                known.push_back(rest & 0xFF);
        return known;
    }

    static bool IsModulated(u32 op) { return op == GR_BLEND_MODULATE || op == GR_BLEND_MODULATE_2X; }

    // For a model that fades: everything is blended by the alpha of its parts, as closely to the opaque look as the
    // device draws it.
    HandlePtr<HGrMaterial> BuildTranslucent(const MdlMaterial& material, Layers& layers) {
        const u32 first = layers.ops[0];
        const bool hasHoles = first == 1 || first == 2 || first == 7 || first == 8;
        const u32 order = material.sortOrder == SORT_TRANSLUCENT || hasHoles ? SORT_LAST : SORT_TRANSLUCENT;
        const u32 flags = m_set.buildFlags | material.flags;

        constexpr u32 underAlpha = 5, byLight = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
        const bool hasPrograms = material.kind != 0,
                   isModulated =
                       layers.count <= 4 && std::all_of(layers.ops + 1, layers.ops + layers.count, IsModulated),
                   isReflecting = layers.count == 2 && first == 0 && layers.ops[1] == underAlpha &&
                                  (layers.flags[1] & byLight) == byLight;
        if ((first == 0 || hasHoles) && (hasPrograms || isModulated || isReflecting))
            if (auto built = BuildOnePass(layers, flags, hasPrograms ? SORT_LAST : order))
                return built;

        constexpr u32 added = 3, addedByAlpha = 4;
        constexpr u32 combines = GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
        bool isGlow = true;
        for (u32 i = 0; i < layers.count; ++i)
            isGlow = isGlow && layers.ops[i] == added && !(layers.flags[i] & combines);
        if (isGlow) {
            for (u32 i = 0; i < layers.count; ++i) {
                layers.ops[i] = addedByAlpha;
                layers.flags[i] |= GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
            }
            return layers.Create(flags, order);
        }
        return BuildLayers(material, layers);
    }

    // All layers in one pass, blended by the model's alpha, and by the first texture's where that makes holes. What
    // the device draws in one pass anyway looks the same. Else light that lies on all layers comes last, and when it
    // lies on some of them only, the first one's has to do.
    HandlePtr<HGrMaterial> BuildOnePass(Layers layers, u32 flags, u32 order) const {
        u32 sets = 0;
        s32 highestSet = -1;
        for (u32 i = 0; i < layers.count; ++i) {
            layers.flags[i] &=
                ~u32(GR_LAYER_NEW_PASS | GR_LAYER_ALPHA_TEST | GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA);
            if (layers.texArrays[i] >= 0)
                sets |= 1u << layers.texArrays[i];
            highestSet = std::max(highestSet, layers.texArrays[i]);
        }
        if (sets != (1u << (highestSet + 1)) - 1)
            return nullptr;                       // texture sets with gaps: only whole layers can have them

        if (auto built = BuildPass(layers, 0, flags, order))
            return built;
        constexpr u32 light = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
        u32 times = (layers.flags[0] & light) == light;
        bool isOnAll = true;
        for (u32 i = 1; i < layers.count; ++i) {
            const u32 isLit = (layers.flags[i] & light) == light;
            if (IsModulated(layers.ops[i]))
                times += isLit;
            else
                isOnAll = isOnAll && isLit == times;
            layers.flags[i] &= ~light;
        }
        if (isOnAll)
            layers.flags[0] &= ~light;
        return BuildPass(layers, isOnAll ? times : 0, flags, order);
    }

    HandlePtr<HGrMaterial> BuildPass(const Layers& layers, u32 lights, u32 flags, u32 order) const {
        constexpr u32 room = 6, most = room + MAX_LAYERS;
        GrStageRecord records[most];
        u32 count = room;
        bool isWhole = false;
        GrStagePack(layers.count, layers.ops, layers.flags, 0, &count, records, isWhole);
        const u32 blend = records[count - 1].colorOp;
        if (!isWhole || blend != layers.ops[0])
            return nullptr;
        GrMaterialCompleteRecords(count, records, {layers.texArrays, layers.transforms, nullptr, layers.count});

        // In place of the terminator come the light and the alpha: the model's, or that times the texture's.
        constexpr u32 take = GR_BLEND_REPLACE, KEEP = 16, MODULATE = GR_BLEND_MODULATE, blended = GR_BLEND_BY_ALPHA,
                      complementSecond = 0x2000;
        for (--count; lights; --lights)
            records[count++] = {GR_SOURCE_VERTEX_COLOR, MODULATE, GR_OP_NO_ALPHA, 0, -1, 0, -1, -1, -1};
        const u32 complement = blend == 2 || blend == 8 ? complementSecond : 0;
        records[count++] = {GR_SOURCE_CONSTANT_ALPHA | complement, KEEP, blend ? MODULATE : take, 0, -1, 0, -1, -1, -1};

        u32 sources[most], colorOps[most], alphaOps[most], stageFlags[most];
        HGrTexture textures[most];
        s32 texArrays[most], transforms[most];
        for (u32 i = 0; i < count; ++i) {
            const GrStageRecord& r = records[i];
            sources[i] = r.sourceMask;
            colorOps[i] = r.colorOp;
            alphaOps[i] = r.alphaOp;
            stageFlags[i] = r.flags;
            textures[i] = r.texture < 0 ? nullptr : layers.textures[r.texture];
            texArrays[i] = r.texture < 0 ? s32(GR_TEXARRAY_CAMERA_POSITION) : r.texArray;        // that needs no set
            transforms[i] = r.transform;
        }
        const GrStageArrays stages{1,        &blended, &count,     count,     sources,   textures,
                                   colorOps, alphaOps, stageFlags, texArrays, transforms};
        HandlePtr<HGrMaterial> built(GrMaterialCreateFromStages(stages, flags, order));
        return GrDevValidateMaterial(nullptr, built.get()) ? std::move(built) : nullptr;
    }

    // Leaves alpha only where something is drawn. What one can see through comes last, and adds to the alpha of what
    // stands behind it. What only adds light covers nothing: alpha 0 would
    // keep it out of the picture altogether.
    HandlePtr<HGrMaterial> BuildPicture(const MdlMaterial& material, Layers& layers) {
        constexpr u32 alphaOnly = 0x10, blended = GR_BLEND_BY_ALPHA, addedCover = 11, whereClear = 2,
                      sortBeforeSolids = 1, sortAfterSolids = 14;
        const u32 flags = m_set.buildFlags | material.flags | alphaOnly;
        if (MdlIsGlow(m_geometry, material)) {
            layers = {};
            layers.Add(BuiltinTextureOf(TEX_FAINT), whereClear, 0, GR_TEXARRAY_CAMERA_POSITION, 0);
            return layers.Create(flags | USER_NO_DEPTH, sortBeforeSolids);
        }
        if (layers.ops[0] == 0) {
            layers.count = 1;
            layers.textures[0] = BuiltinTextureOf(TEX_WHITE);
            return layers.Create(flags, 0);
        }
        std::replace(layers.ops, layers.ops + layers.count, blended, addedCover);
        layers.Add(BuiltinTextureOf(TEX_NOTHING), 1, 0, GR_TEXARRAY_CAMERA_POSITION, 0);
        return layers.Create(flags, sortAfterSolids);
    }

    HandlePtr<HGrMaterial> BuildMipLevels(const MdlMaterial& material, Layers& layers) {
        constexpr u32 noTrilinear = 0x10000;
        for (u32 i = 0; i < layers.count; ++i) {
            const u32 index = m_geometry.stages[material.firstStage + i].texture & MDL_TEXTURE_INDEX;
            layers.textures[i] = index < m_geometry.mipTextures.size() ? m_geometry.mipTextures[index].get()
                                                                       : BuiltinTextureOf(TEX_DARK_RED);
            layers.flags[i] |= noTrilinear;
        }
        return layers.Create(material.flags, material.sortOrder);
    }

    HandlePtr<HGrMaterial> BuildProgram(const MdlProgram& program, MdlMaterialSet::Part& part) {
        if (m_set.key == MDL_SET_PART_COUNT)
            return HandlePtr<HGrMaterial>(HandleDuplicate(MdlGetBuiltin(MDL_BUILTIN_TRANSLUCENT_WHITE)));
        std::u16string name = m_geometry.programNames[program.name];
        u32 key = 0;
        if (m_set.key != MDL_SET_PLAIN && m_set.key != MDL_SET_MIP_LEVELS)
            for (u32 known : KnownEffects())
                if (!part.effect) {
                    key = known;
                    part.effect = MdlEffectFindMaterial(m_set.effects.get(), key, m_geometry.name, name.c_str());
                }

        std::vector<HGrTexture> textures;
        if (part.effect) {
            name = part.effect->program;
            for (const MdlEffectTexture& param : part.effect->textures)
                textures.push_back(param.source == MDL_EFFECT_TEXTURE
                                       ? MdlEffectGetTexture(m_set.effects.get(), param.index)
                                       : ProgramTexture(program, param.index));
            for (const MdlEffectConstant& param : part.effect->constants)
                if (param.source == MDL_EFFECT_MATERIAL_CONSTANT && param.index < program.constantCount)
                    part.constants.push_back(program.firstConstant + param.index);
            const MdlEffect* effect = MdlEffectFind(m_set.effects.get(), key);
            if (key > MDL_SET_IMPOSTOR && effect && effect->flags & MDL_EFFECT_TINTS)
                m_set.resultFlags |= MDL_INST_TINTED;
        } else {
            name = MdlResolveName(m_geometry.name, name.c_str());
            for (u32 i = 0; i < program.stageCount; ++i)
                textures.push_back(ProgramTexture(program, i));
            for (u32 i = 0; i < program.constantCount; ++i)
                part.constants.push_back(program.firstConstant + i);
        }

        std::vector<s32> transforms;
        for (u32 i = 0; i < program.paramCount; ++i)
            transforms.push_back(s32(m_geometry.params[program.firstParam + i].transform));
        const u32 flags = m_set.buildFlags | program.flags | (s_altMaterials ? 0u : u32(USER_DIM));
        return HandlePtr<HGrMaterial>(GrMaterialCreateFromFile(name.c_str(), u32(textures.size()), textures.data(),
                                                               u32(transforms.size()), transforms.data(), flags));
    }

    HGrTexture ProgramTexture(const MdlProgram& program, u32 index) const {
        if (index >= program.stageCount)
            return BuiltinTextureOf(TEX_DARK_RED);
        const MdlProgramStage& stage = m_geometry.programStages[program.firstStage + index];
        if (const u32 texture = stage.texture & MDL_TEXTURE_INDEX;
            m_set.key == MDL_SET_MIP_LEVELS && texture < m_geometry.mipTextures.size())
            return m_geometry.mipTextures[texture].get();
        return StageTexture(stage.texture, stage.blitId);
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
                                     ? GrTextureCubeCreateFromFile(name.c_str(), flags & ~u32(TEX_DYNAMIC))
                                     : GrTextureCreateFromFile(name.c_str(), flags));
}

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
        const u32 painted = createFlags & MODEL_BLIT_TEXTURES ? u32(TEX_FULL_COLOR) : 0;
        geometry.blitTextures[slot] = OpenTexture(geometry, texture, textureFlags | TEX_DYNAMIC | painted);
    }
    if (blitId & MDL_BLIT_PAIRED && index + 1 < geometry.textureNames.size() && !geometry.companions[slot])
        geometry.companions[slot] = OpenTexture(geometry, index + 1, 0);
    slots[slot].reset(GrTextureDuplicateHandle(geometry.blitTextures[slot].get()));
}

// ---- The sets ----

bool ShowsSame(const MdlBlitTextures& a, const MdlBlitTextures& b) {
    auto object = [](const HandlePtr<HGrTexture>& handle) { return handle ? handle->object : nullptr; };
    return std::equal(a.begin(), a.end(), b.begin(),
                      [&](const auto& x, const auto& y) { return object(x) == object(y); });
}

void Destroy(MdlMaterialSet* set) {
    ASSERT(set->refCount == 0);
    std::erase_if(set->geometry->materialSets, [&](const auto& other) { return other.get() == set; });
}

void Adopt(MdlMaterialSet* fresh, MdlMaterialSet*& set, u32& instanceFlags) {
    if (set)
        instanceFlags &= ~set->resultFlags;
    MdlMaterialSetRelease(set);
    set = fresh;
    instanceFlags |= set->resultFlags;
}

}  // namespace

bool MdlIsGlow(const ModelGeometry& geometry, const MdlMaterial& material) {
    const u32 op = material.stageCount ? geometry.stages[material.firstStage].op : 0;
    return op == GR_BLEND_ADD || op == GR_BLEND_ADD_BY_ALPHA;
}

void MdlLoadBlitTextures(ModelGeometry& geometry, u32 createFlags, MdlBlitTextures& slots) {
    for (const MdlMaterial& material : geometry.materials) {
        const u32 flags = material.subFlags & MDL_MAT_EMITTER ? u32(TEX_SINGLE_LEVEL) : 0;
        for (u32 i = 0; i < material.stageCount; ++i) {
            const MdlStage& stage = geometry.stages[material.firstStage + i];
            LoadStageTexture(geometry, stage.texture, stage.blitId, flags, createFlags, slots);
        }
    }
    for (const MdlProgramStage& stage : geometry.programStages)
        LoadStageTexture(geometry, stage.texture, stage.blitId, 0, createFlags, slots);
}

void MdlMaterialSetAcquire(ModelGeometry& geometry, s32 key, const MdlBlitTextures& slots, u32 effectTransform,
                           MdlMaterialSet*& set, u32& instanceFlags) {
    u32 buildFlags = 0;
    if (!(instanceFlags & MODEL_SHOW_AT_ONCE))
        buildFlags |= USER_WAIT_FOR_TEXTURES;
    if (instanceFlags & MODEL_PLAIN_LIGHT)
        buildFlags |= 0x1000;
    if (instanceFlags & MODEL_BLIT_TEXTURES)
        buildFlags |= USER_NO_FOG;
    if (instanceFlags & MODEL_COMPOSITE)
        buildFlags |= 0x800;

    const auto effects = MdlEffectsGet(geometry.flags & MDL_GEO_FROM_DISK);
    for (const auto& known : geometry.materialSets)
        if (known->key == key && known->buildFlags == buildFlags && known->isAlternative == s_altMaterials &&
            known->effects == effects && ShowsSame(known->textures, slots)) {
            known->idleLink.Unlink();
            ++known->refCount;
            Adopt(known.get(), set, instanceFlags);
            return;
        }

    auto fresh = std::make_unique<MdlMaterialSet>();
    fresh->geometry = &geometry;
    fresh->key = key;
    fresh->buildFlags = buildFlags;
    fresh->isAlternative = s_altMaterials;
    for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
        if (slots[slot])
            fresh->textures[slot].reset(HandleDuplicate(slots[slot].get()));
    Builder(*fresh, effectTransform).Run();
    geometry.materialSets.push_back(std::move(fresh));
    Adopt(geometry.materialSets.back().get(), set, instanceFlags);
}

void MdlMaterialSetRelease(MdlMaterialSet*& set) {
    MdlMaterialSet* released = std::exchange(set, nullptr);
    if (!released)
        return;
    ASSERT(released->refCount > 0);
    if (--released->refCount)
        return;
    released->releasedAt = s_clock;
    s_idle.AddTail(released);
}

void MdlMaterialCacheAge(MdlTicks ticks) {
    s_clock += ticks;
    while (!s_idle.IsEmpty() && s_clock - s_idle.Head()->releasedAt >= IDLE_TIME)
        Destroy(s_idle.Head());
}

void MdlMaterialCacheFlush() {
    while (!s_idle.IsEmpty())
        Destroy(s_idle.Head());
}

HGrMaterial MdlGetBuiltin(MdlBuiltinMaterial material) { return GetBuiltins().materials[material].get(); }
void MdlMaterialsReleaseBuiltins() { s_builtins.reset(); }
bool MdlAreMaterialsImmediate() { return s_immediate != 0; }

bool ModelSetAltMaterials(bool on) {
    const bool before = std::exchange(s_altMaterials, on);
    if (before != on)
        MdlMaterialCacheFlush();
    return before;
}
bool ModelGetAltMaterials() { return s_altMaterials; }
void ModelForceImmediateMaterials(bool on) { s_immediate += on ? 1 : -1; }

HGrTexture ModelCreateWhiteTexture(u32 textureFlags) {
    constexpr u8 BLOCK[8] = {0xFF, 0xFF, 0xFF, 0xFF, 0xAA, 0xAA, 0xAA, 0xAA};
    const u8* levels[] = {BLOCK, BLOCK, BLOCK};
    return GrTextureCreate(levels, IMG_DXT1, {4, 4}, std::size(levels), textureFlags);
}
