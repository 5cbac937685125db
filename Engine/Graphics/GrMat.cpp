#include "Engine/Graphics/GrMatInt.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrMatProgram.h"

#include <algorithm>

namespace {

constexpr u32 MAX_SORT_ORDER = 16;
constexpr u32 SORT_OPAQUE = 2, SORT_TRANSLUCENT = 11;

enum GrUserFlags : u32 {
    USER_NEEDS_READY = 0x2,                       // not drawn before all its textures are there
    USER_SORT_12 = 0x100000,
    USER_SORT_13 = 0x200000,
    USER_SORT_14 = 0x400000,
    USER_MIXED_ONLY = 0xE0000,                    // make sense only with blends of several kinds
};

bool IsAlphaTestable(u32 op) {
    return op == 1 || op == 2 || op == 4 || op == 5 || op == 7 || op == 8;
}

// Additive or multiplying passes can all be blended the same way.
template <typename Ops>
bool SharesOneBlend(const Ops& ops) {
    return (ops.front() == 3 || ops.front() == 13) &&
           std::all_of(ops.begin(), ops.end(), [&](u32 op) { return op == ops.front(); });
}

std::vector<GrRef<CIGrTexture>> TexturesOf(u32 count, const HGrTexture* handles) {
    std::vector<GrRef<CIGrTexture>> textures;
    for (u32 i = 0; i < count; ++i) {
        CIGrTexture* texture = HandleGet(handles[i], HandleKey("grtx"));
        ASSERT(texture);
        textures.push_back(texture);
    }
    return textures;
}

template <typename Definition>
GrRef<CIGrMaterialDef> ShareDefinition(Definition* fresh) {
    GrRef<Definition> shared = Definition::Share(fresh);
    shared->Prepare();
    return GrRef<CIGrMaterialDef>(shared.Get());
}

GrRef<CIGrMaterial> MakeMaterial(std::vector<GrRef<CIGrTexture>> textures, GrRef<CIGrMaterialDef> definition,
                                 u32 flags, u32 sortOrder) {
    return CIGrMaterial::Share(
        new CIGrMaterial(GrMaterialMakeTextureSet(std::move(textures)), std::move(definition), flags, sortOrder));
}

// Layers that are blended one onto the other; they are packed into passes for each device's number of stages.
class CIGrMaterialLayers final : public CIGrMaterialDef, public GrShared<CIGrMaterialLayers> {
public:
    CIGrMaterialLayers(u32 count, const u32* ops, const u32* layerFlags, const s32* texArrays, const s32* transforms,
                       u32 mappedFlags)
        : m_ops(ops, ops + count), m_flags(count), m_texArrays(count), m_transforms(count) {
        flags = mappedFlags & GR_MAT_FROM_USER;
        if (layerFlags) {
            GrStageValidateFlags(count, layerFlags);
            m_flags.assign(layerFlags, layerFlags + count);
        }
        if (texArrays)
            m_texArrays.assign(texArrays, texArrays + count);
        if (transforms)
            m_transforms.assign(transforms, transforms + count);
        for (u32 i = 0; i < count; ++i) {
            if (!IsAlphaTestable(m_ops[i]))
                m_flags[i] &= ~u32(GR_LAYER_ALPHA_TEST);
            if (m_texArrays[i] < 0)
                m_flags[i] |= GR_LAYER_CAMERA_SPACE;
            else
                m_flags[i] &= ~u32(GR_LAYER_PROJECTED);
            if (!(m_flags[i] & GR_LAYER_TRANSFORMED))
                m_transforms[i] = -1;
        }
        m_sharedFlags = flags;
    }

    size_t HashOf() const {
        size_t hash = GrHashArray(m_ops, m_sharedFlags);
        return GrHashArray(m_flags, GrHashArray(m_texArrays, GrHashArray(m_transforms, hash)));
    }
    bool Equals(const CIGrMaterialLayers& o) const {
        return m_sharedFlags == o.m_sharedFlags && m_ops == o.m_ops && m_flags == o.m_flags &&
               m_texArrays == o.m_texArrays && m_transforms == o.m_transforms;
    }

    void Prepare() {
        if (Type() != GR_ID_TYPES)
            return;
        Register(GR_ID_MATERIAL);
        bool allTested = true;
        for (u32 i = 0; i < m_ops.size(); ++i) {
            u32 layer = m_flags[i];
            CountSources(m_texArrays[i], m_transforms[i]);
            if (layer & GR_LAYER_BLEND_COLOR_BY_ALPHA)
                flags |= GR_MAT_NO_CONSTANT;
            else if (layer & (GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA))
                flags |= GR_MAT_CONSTANT;
            if (layer & (GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA))
                flags |= GR_MAT_LIT;
            if (layer & GR_LAYER_NEW_PASS)
                flags |= GR_MAT_EXTRA_PASSES;
            allTested = allTested && (layer & GR_LAYER_ALPHA_TEST);
        }
        u32 first = m_ops.front(), last = m_ops.back();
        if (first != 0)
            flags |= GR_MAT_NOT_REPLACING;
        if (first > 2 && last != 1 && last != 2 && !allTested) {
            flags |= GR_MAT_TRANSLUCENT;
            if (!SharesOneBlend(m_ops))
                flags |= GR_MAT_MIXED_BLENDS;
        }
    }

    bool GetPass(u32 pass, u32* counts, GrStageRecord* records, bool& last) override {
        GrStagePack(u32(m_ops.size()), m_ops.data(), m_flags.data(), pass, counts, records, last);
        GrMaterialCompleteRecords(counts[pass], records,
                                  {m_texArrays.data(), m_transforms.data(), nullptr, u32(m_ops.size())});
        return true;
    }

private:
    std::vector<u32> m_ops, m_flags;
    std::vector<s32> m_texArrays, m_transforms;
    u32 m_sharedFlags;
};

// Definitions that come with their passes laid out.
class CIGrMaterialRecords : public CIGrMaterialDef {
public:
    bool GetPass(u32 pass, u32* counts, GrStageRecord* records, bool& last) override {
        if (pass >= m_counts.size() || counts[pass] < m_counts[pass])
            return false;
        const GrStageRecord* from = m_records.data();
        for (u32 i = 0; i < pass; ++i)
            from += m_counts[i];
        std::copy(from, from + m_counts[pass], records);
        counts[pass] = m_counts[pass];
        last = pass + 1 == m_counts.size();
        return true;
    }

protected:
    size_t HashRecords() const { return GrHashArray(m_records, GrHashArray(m_counts, m_sharedFlags)); }
    bool SameRecords(const CIGrMaterialRecords& o) const {
        return m_sharedFlags == o.m_sharedFlags && m_counts == o.m_counts && m_records.size() == o.m_records.size() &&
               std::equal(m_records.begin(), m_records.end(), o.m_records.begin(),
                          [](const GrStageRecord& a, const GrStageRecord& b) {
                              return std::memcmp(&a, &b, sizeof(a)) == 0;
                          });
    }
    static bool IsEnd(const GrStageRecord& record) { return record.alphaOp == GR_OP_END_OF_PASS; }

    std::vector<GrStageRecord> m_records;         // each pass: its stages, then the terminator
    std::vector<u32> m_counts;                    // records of each pass
    u32 m_sharedFlags = 0;
};

class CIGrMaterialStages final : public CIGrMaterialRecords, public GrShared<CIGrMaterialStages> {
public:
    CIGrMaterialStages(const GrStageArrays& in, u32 mappedFlags) {
        constexpr u32 passedOn = GR_LAYER_DEPTH_EQUAL | GR_LAYER_NEW_PASS;
        m_sharedFlags = flags = mappedFlags & GR_MAT_FROM_USER;
        u32 stage = 0;
        s32 texture = 0;
        for (u32 pass = 0; pass < in.passCount; ++pass) {
            u32 carried = 0;
            for (u32 i = 0; i < in.stagesPerPass[pass]; ++i, ++stage) {
                ASSERT(stage < in.stageCount && in.colorOps[stage] <= GR_OP_BUMP && in.alphaOps[stage] <= GR_OP_BUMP);
                u32 f = (in.stageFlags ? in.stageFlags[stage] : 0) | carried;
                s32 texArray = in.texArrays ? in.texArrays[stage] : 0;
                if (texArray < 0)
                    f |= GR_LAYER_CAMERA_SPACE;
                else
                    f &= ~u32(GR_LAYER_PROJECTED);
                if (in.colorOps[stage] == GR_OP_BUMP || in.alphaOps[stage] == GR_OP_BUMP)
                    f |= GR_LAYER_BUMP;
                carried |= f & passedOn;
                bool transformed = (f & GR_LAYER_TRANSFORMED) && in.transforms;
                m_records.push_back({in.sourceMasks[stage], in.colorOps[stage], in.alphaOps[stage], f,
                                     in.textures[stage] ? texture++ : -1, texArray,
                                     transformed ? in.transforms[stage] : -1, -1, -1});
            }
            m_records.push_back({0x7FFFFFFF, PassBlend(in.passBlends[pass]), GR_OP_END_OF_PASS, carried, -1,
                                 GR_TEXARRAY_NONE, 0x7FFFFFFF, -1, -1});
            m_counts.push_back(in.stagesPerPass[pass] + 1);
        }
    }

    size_t HashOf() const { return HashRecords(); }
    bool Equals(const CIGrMaterialStages& other) const { return SameRecords(other); }

    void Prepare() {
        if (Type() != GR_ID_TYPES)
            return;
        Register(GR_ID_MATERIAL);
        constexpr u32 constants = GR_SOURCE_CONSTANT_COLOR | GR_SOURCE_CONSTANT_ALPHA;
        constexpr u32 vertices = GR_SOURCE_VERTEX_COLOR | GR_SOURCE_VERTEX_ALPHA;
        std::vector<u32> blends;
        u32 setsUsed = 0;
        for (const GrStageRecord& r : m_records) {
            if (IsEnd(r)) {
                blends.push_back(r.colorOp);
                continue;
            }
            CountSources(r.texArray, r.transform);
            if (r.texArray >= 0)
                setsUsed |= 1u << r.texArray;
            u32 sources = r.sourceMask | r.sourceMask >> GR_SOURCE_SECOND;
            if (sources & constants)
                flags |= GR_MAT_CONSTANT;
            if (sources & vertices)
                flags |= GR_MAT_LIT;
            if (r.flags & GR_LAYER_BUMP)
                flags |= GR_MAT_BUMP;
            if (r.flags & GR_LAYER_NEW_PASS)
                flags |= GR_MAT_EXTRA_PASSES;
        }
        ASSERT(setsUsed == (1u << texArrayCount) - 1);
        if (std::find(blends.begin(), blends.end(), 0) == blends.end())
            flags |= GR_MAT_NOT_REPLACING;
        if (IsTranslucent())
            flags |= GR_MAT_TRANSLUCENT | (SharesOneBlend(blends) ? 0u : u32(GR_MAT_MIXED_BLENDS));
    }

private:
    static u32 PassBlend(u32 blend) {
        constexpr u32 stageBlends[] = {1, 2, 4, 5, 7, 8};     // for the stage operations 17 to 22
        ASSERT(blend <= GR_OP_BUMP);
        return blend >= 17 && blend <= 22 ? stageBlends[blend - 17] : blend;
    }

    bool IsTranslucent() const {
        bool tested = false, translucent = false;
        for (const GrStageRecord& r : m_records) {
            if (!IsEnd(r)) {
                if (r.alphaOp != GR_OP_NO_ALPHA)
                    tested = r.flags & GR_LAYER_ALPHA_TEST;
                continue;
            }
            if (r.colorOp == 0)
                return false;
            bool covers = r.colorOp == 1 || r.colorOp == 2 || (r.colorOp >= 16 && r.colorOp <= 18);
            translucent = translucent || (!covers && !tested);
            tested = false;
        }
        return translucent;
    }
};

class CIGrMaterialPasses final : public CIGrMaterialRecords, public GrShared<CIGrMaterialPasses> {
public:
    CIGrMaterialPasses(const GrProgramArrays& in, u32 mappedFlags) {
        flags = mappedFlags | GR_MAT_PROGRAMS;
        u32 stage = 0;
        for (u32 pass = 0; pass < in.passCount; ++pass) {
            for (u32 i = 0; i < in.stagesPerPass[pass]; ++i, ++stage) {
                u32 f = in.stageFlags ? in.stageFlags[stage] : 0;
                s32 texArray = in.texArrays ? in.texArrays[stage] : 0;
                bool transformed = (f & GR_LAYER_TRANSFORMED) && in.transforms;
                if (texArray < 0)
                    f |= GR_LAYER_CAMERA_SPACE;
                m_records.push_back({GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA, 0, GR_OP_NO_ALPHA, f,
                                     s32(stage), texArray, transformed ? in.transforms[stage] : -1, -1, -1});
            }
            ASSERT(in.passBlends[pass] <= GR_OP_BUMP);
            s32 pixel = Keep(in.pixelPrograms[pass]), vertex = -1;
            if (in.vertexPrograms && in.vertexPrograms[pass])
                vertex = Keep(in.vertexPrograms[pass]);
            m_records.push_back({0x7FFFFFFF, in.passBlends[pass], GR_OP_END_OF_PASS, 0, -1, GR_TEXARRAY_NONE,
                                 0x7FFFFFFF, pixel, vertex});
            m_counts.push_back(in.stagesPerPass[pass] + 1);
        }
        if (in.vertexPrograms)
            flags |= GR_MAT_VERTEX_PROGRAMS;
        m_sharedFlags = flags;
    }

    size_t HashOf() const { return HashRecords(); }
    bool Equals(const CIGrMaterialPasses& other) const { return SameRecords(other); }

    void Prepare() {
        if (Type() != GR_ID_TYPES)
            return;
        Register(GR_ID_MATERIAL);
        std::vector<u32> blends;
        for (const GrStageRecord& r : m_records) {
            if (IsEnd(r)) {
                blends.push_back(r.colorOp);
                continue;
            }
            CountSources(r.texArray, r.transform);
            if (r.flags & GR_LAYER_BUMP)
                flags |= GR_MAT_BUMP;
        }
        if (blends.front() > 2) {
            flags |= GR_MAT_TRANSLUCENT;
            if (std::any_of(blends.begin(), blends.end(), [](u32 blend) { return blend != 3 && blend != 13; }))
                flags |= GR_MAT_MIXED_BLENDS;
        }
    }

private:
    s32 Keep(HGrMaterialProgram handle) {
        CIGrMaterialProgram* program = HandleGet(handle, HandleKey("grmp"));
        ASSERT(program);
        m_programs.push_back(program);
        return s32(program->Id());
    }

    std::vector<GrRef<CIGrMaterialProgram>> m_programs;
};

}  // namespace

CIGrTextureSet::CIGrTextureSet(std::vector<GrRef<CIGrTexture>> list) : textures(std::move(list)) {}

size_t CIGrTextureSet::HashOf() const {
    static_assert(sizeof(textures[0]) == sizeof(void*));
    return GrHashArray(textures, 0);
}

void CIGrTextureSet::RegisterOnce() {
    if (Type() == GR_ID_TYPES)
        Register(GR_ID_TEXTURE_SET);
}

const std::vector<u32>& CIGrTextureSet::GetIds() {
    if (!m_hasIds || m_generation != GrTextureGetGeneration()) {
        m_hasIds = true;
        m_generation = GrTextureGetGeneration();
        m_ids.clear();
        for (const auto& texture : textures)
            m_ids.push_back(texture->GetDataId());
    }
    return m_ids;
}

u32 CIGrTextureSet::GetCubeMask() const {
    u32 mask = 0;
    for (size_t i = 0; i < textures.size() && i < 32; ++i)
        mask |= textures[i]->GetKind() == GR_TEXTURE_CUBE ? 1u << i : 0;
    return mask;
}

bool CIGrTextureSet::IsReady() {
    m_isReady = m_isReady || std::all_of(textures.begin(), textures.end(), [](auto& t) { return t->IsReady(); });
    return m_isReady;
}

void CIGrMaterialDef::CountSources(s32 texArray, s32 transform) {
    if (texArray >= 0 && texArray != GR_TEXARRAY_NONE)
        texArrayCount = std::max(texArrayCount, u32(texArray) + 1);
    else if (texArray == GR_TEXARRAY_CAMERA_NORMAL || texArray == GR_TEXARRAY_CAMERA_REFLECTION)
        flags |= GR_MAT_CAMERA_VECTORS;
    if (transform >= 0)
        transformCount = std::max(transformCount, u32(transform) + 1);
}

CIGrMaterial::CIGrMaterial(GrRef<CIGrTextureSet> set, GrRef<CIGrMaterialDef> def, u32 flags, u32 order)
    : textureSet(std::move(set)), definition(std::move(def)), userFlags(flags), sortOrder(order),
      isResolved(!definition->IsFileBased()), m_created(definition.Get()) {
    ASSERT(sortOrder <= MAX_SORT_ORDER);
    if (!(definition->flags & GR_MAT_MIXED_BLENDS))
        userFlags &= ~u32(USER_MIXED_ONLY);

    // The order of a file's material stands in the file.
    if (definition->IsFileBased())
        return;
    bool translucent = definition->flags & GR_MAT_TRANSLUCENT;
    if (sortOrder == 0) {
        sortOrder = flags & USER_SORT_12   ? 12
                    : flags & USER_SORT_13 ? 13
                    : flags & USER_SORT_14 ? 14
                    : translucent          ? SORT_TRANSLUCENT
                                           : SORT_OPAQUE;
    }
    bool early = sortOrder <= 3, late = sortOrder >= 12 && sortOrder <= 14;
    if (translucent && early) {
        LogPrintfW(LOG_ERROR, u"Sort order %u not valid for translucent material", sortOrder);
        sortOrder = SORT_TRANSLUCENT;
    } else if (!translucent && !early && !late) {
        LogPrintfW(LOG_ERROR, u"Sort order %u not valid for opaque material", sortOrder);
        sortOrder = SORT_OPAQUE;
    }
}

size_t CIGrMaterial::HashOf() const {
    return reinterpret_cast<size_t>(textureSet.Get()) ^ reinterpret_cast<size_t>(m_created) ^ userFlags;
}

bool CIGrMaterial::Equals(const CIGrMaterial& o) const {
    // The order of a file-based material is known only once the file is read.
    return textureSet == o.textureSet && m_created == o.m_created && userFlags == o.userFlags &&
           (m_created->IsFileBased() || sortOrder == o.sortOrder);
}

void CIGrMaterial::Resolve() {
    if (!isResolved)
        GrMaterialResolveData(*this);
}

u32 GrMaterialMapFlags(u32 user, u32 sortOrder) {
    struct { u32 user, flag; } constexpr DIRECT[] = {
        {0x1, GR_MAT_ALPHA_TEST},      {0x8, GR_MAT_NO_COLOR},
        {0x10, GR_MAT_ALPHA_ONLY},     {0x20, GR_MAT_NO_DEPTH_TEST},
        {0x40, GR_MAT_NO_DEPTH_WRITE}, {0x400, GR_MAT_VERTEX_PROGRAMS | GR_MAT_DUAL_LIGHT},
        {0x800000, GR_MAT_CONSTANT},   {0x8000, GR_MAT_VERTEX_PROGRAMS | GR_MAT_FAR_PLANE},
        {0x1000000, GR_MAT_LIT},
    };
    u32 flags = user & 0x80 ? GR_MAT_NO_CULL : user & USER_SORT_13 ? GR_MAT_CULL_FRONT : GR_MAT_CULL_BACK;
    for (const auto& entry : DIRECT)
        flags |= user & entry.user ? entry.flag : 0;
    flags |= user & USER_SORT_12   ? u32(GR_MAT_STENCIL_UP)
             : user & USER_SORT_13 ? u32(GR_MAT_STENCIL_DOWN)
             : user & USER_SORT_14 ? u32(GR_MAT_STENCIL_TEST)
                                   : user & 0x10000;
    return flags | (sortOrder == 1 ? 0x2000 : 0);
}

GrRef<CIGrTextureSet> GrMaterialMakeTextureSet(std::vector<GrRef<CIGrTexture>> textures) {
    GrRef<CIGrTextureSet> set = CIGrTextureSet::Share(new CIGrTextureSet(std::move(textures)));
    set->RegisterOnce();
    return set;
}

HGrMaterial GrMaterialWrap(const GrRef<CIGrMaterial>& material) {
    ASSERT(PropIsInteractive());
    return HandleCreate(material.Get(), "HGrMaterial", HandleKey("grmt"));
}

GrRef<CIGrMaterial> GrMaterialCreateObject(std::vector<GrRef<CIGrTexture>> textures, const u32* ops,
                                           const u32* layerFlags, const s32* texArrays, const s32* transforms,
                                           u32 flags, u32 sortOrder) {
    ASSERT(!textures.empty() && ops && sortOrder <= MAX_SORT_ORDER);
    // An opaque layer hides everything below it.
    u32 bottom = 0;
    for (u32 i = u32(textures.size()); i-- > 0;) {
        ASSERT(ops[i] < 16);
        if (ops[i] == 0 && bottom == 0)
            bottom = i;
    }
    auto from = [bottom](auto* array) { return array ? array + bottom : nullptr; };
    textures.erase(textures.begin(), textures.begin() + bottom);
    GrRef<CIGrMaterialDef> definition =
        ShareDefinition(new CIGrMaterialLayers(u32(textures.size()), ops + bottom, from(layerFlags), from(texArrays),
                                               from(transforms), GrMaterialMapFlags(flags, sortOrder)));
    return MakeMaterial(std::move(textures), std::move(definition), flags, sortOrder);
}

HGrMaterial GrMaterialCreate(u32 layerCount, const HGrTexture* textures, const u32* ops, const u32* layerFlags,
                             const s32* texArrays, const s32* transforms, u32 flags, u32 sortOrder) {
    ASSERT(layerCount > 0 && textures);
    return GrMaterialWrap(GrMaterialCreateObject(TexturesOf(layerCount, textures), ops, layerFlags, texArrays,
                                                 transforms, flags, sortOrder));
}

HGrMaterial GrMaterialCreateFromStages(const GrStageArrays& stages, u32 flags, u32 sortOrder) {
    ASSERT(stages.passCount > 0 && stages.stageCount > 0);
    std::vector<GrRef<CIGrTexture>> textures;
    for (u32 i = 0; i < stages.stageCount; ++i) {
        if (stages.textures[i])
            textures.push_back(TexturesOf(1, &stages.textures[i])[0]);
    }
    GrRef<CIGrMaterialDef> definition =
        ShareDefinition(new CIGrMaterialStages(stages, GrMaterialMapFlags(flags, sortOrder)));
    return GrMaterialWrap(MakeMaterial(std::move(textures), std::move(definition), flags, sortOrder));
}

HGrMaterial GrMaterialCreateFromPrograms(const GrProgramArrays& programs, u32 flags, u32 sortOrder) {
    ASSERT(programs.passCount > 0 && programs.pixelPrograms && programs.passBlends);
    u32 stageCount = 0;
    for (u32 i = 0; i < programs.passCount; ++i)
        stageCount += programs.stagesPerPass[i];
    GrRef<CIGrMaterialDef> definition =
        ShareDefinition(new CIGrMaterialPasses(programs, GrMaterialMapFlags(flags, sortOrder)));
    return GrMaterialWrap(
        MakeMaterial(TexturesOf(stageCount, programs.textures), std::move(definition), flags, sortOrder));
}

bool GrMaterialIsReady(HGrMaterial material) {
    CIGrMaterial* object = HandleGet(material, HandleKey("grmt"));
    ASSERT(object);
    return GrMaterialIsReadyObject(object);
}

bool GrMaterialIsLoading(HGrMaterial material) {
    CIGrMaterial* object = HandleGet(material, HandleKey("grmt"));
    return !GrMaterialIsReadyObject(object) && (!object->definition->IsLoaded() || GrMaterialIsValid(object));
}

void GrMaterialCompleteRecords(u32 count, GrStageRecord* records, const GrLayerSources& layers) {
    for (u32 i = 0; i < count; ++i) {
        GrStageRecord& r = records[i];
        r.pixelProgram = r.vertexProgram = -1;
        r.sourceMask = 0;
        if (r.alphaOp == GR_OP_END_OF_PASS) {
            r.texArray = GR_TEXARRAY_NONE;
            r.transform = -1;
            continue;
        }

        bool textured = r.texture >= 0, first = i == 0;
        if (textured) {
            r.sourceMask = GR_SOURCE_TEXTURE_COLOR;
            if (first && (r.flags & GR_LAYER_VERTEX_COLOR))
                r.sourceMask |= GR_SOURCE_VERTEX_COLOR << GR_SOURCE_SECOND;
            else if (first && (r.flags & (GR_LAYER_CONSTANT_COLOR | GR_LAYER_BLEND_COLOR_BY_ALPHA)))
                r.sourceMask |= GR_SOURCE_CONSTANT_COLOR << GR_SOURCE_SECOND;
            else if (first)
                r.colorOp = 0;
        } else if (r.flags & GR_LAYER_VERTEX_COLOR) {
            r.sourceMask = GR_SOURCE_VERTEX_COLOR;
        } else if (r.flags & GR_LAYER_CONSTANT_COLOR) {
            r.sourceMask = GR_SOURCE_CONSTANT_COLOR;
        } else {
            r.colorOp = GR_OP_NO_ALPHA;
        }

        if (r.alphaOp != GR_OP_NO_ALPHA) {
            if (textured) {
                r.sourceMask |= GR_SOURCE_TEXTURE_ALPHA;
                if (first && (r.flags & GR_LAYER_VERTEX_ALPHA))
                    r.sourceMask |= GR_SOURCE_VERTEX_ALPHA << GR_SOURCE_SECOND;
                else if (first && (r.flags & GR_LAYER_CONSTANT_ALPHA))
                    r.sourceMask |= GR_SOURCE_CONSTANT_ALPHA << GR_SOURCE_SECOND;
                else if (first)
                    r.alphaOp = 0;
            } else if (r.flags & GR_LAYER_VERTEX_ALPHA) {
                r.sourceMask |= GR_SOURCE_VERTEX_ALPHA;
            } else if (r.flags & GR_LAYER_CONSTANT_ALPHA) {
                r.sourceMask |= GR_SOURCE_CONSTANT_ALPHA;
            } else {
                r.alphaOp = GR_OP_NO_ALPHA;
            }
        }

        r.texArray = GR_TEXARRAY_NONE;
        r.transform = -1;
        if (textured) {
            u32 layer = u32(r.texture);
            ASSERT(layer < layers.count);
            r.texArray = layers.texArrays[layer];
            r.transform = layers.transforms[layer];
            if (layers.textures)
                r.texture = layers.textures[layer];
        }
    }
}

void GrMaterialGetDrawInfo(CIGrMaterial* material, GrDrawInfo& out) {
    material->Resolve();
    out = {material->definition->Id(), material->definition->flags, material->textureSet->Id(), material->userFlags,
           material->sortOrder};
}

u32 GrMaterialGetTexArrayCount(CIGrMaterial* material) {
    material->Resolve();
    return material->definition->texArrayCount;
}

u32 GrMaterialGetTransformCount(CIGrMaterial* material) {
    material->Resolve();
    return material->definition->transformCount;
}

bool GrMaterialIsValid(CIGrMaterial* material) {
    material->Resolve();
    return material->isValid;
}

bool GrMaterialIsReadyObject(CIGrMaterial* material) {
    if (!material->definition->IsLoaded())
        return false;
    material->Resolve();
    return material->isValid && (!(material->userFlags & USER_NEEDS_READY) || material->textureSet->IsReady());
}

void GrMaterialMarkUsed(CIGrMaterial* material, u32 deviceId, u32 index, f32 distance) {
    material->Resolve();
    const std::vector<u32>& ids = material->textureSet->GetIds();
    GrIdMarkUsed(deviceId, u32(ids.size()), ids.data(), material->definition->GetConstant(index), distance);
}

// What the back ends ask

void GrTextureSetGetIds(u32 textureSetId, u32& count, const u32*& textureIds) {
    const std::vector<u32>& ids = GrIdDeref<CIGrTextureSet>(GR_ID_TEXTURE_SET, textureSetId)->GetIds();
    count = u32(ids.size());
    textureIds = ids.data();
}

bool GrMaterialGetPass(u32 materialId, u32 pass, u32* counts, GrStageRecord* records, u32& flags, bool& last) {
    auto* definition = GrIdDeref<CIGrMaterialDef>(GR_ID_MATERIAL, materialId);
    flags = definition->flags;
    last = false;
    if (definition->GetPass(pass, counts, records, last))
        return true;
    // A pass that draws the constant colour.
    counts[pass] = 2;
    records[0] = {16, 0, GR_OP_NO_ALPHA, 0, -1, -1, -1, -1, -1};
    records[1] = {0, 0, GR_OP_END_OF_PASS, 0, -1, -1, -1, -1, -1};
    return false;
}

bool GrMaterialIsFileBased(u32 materialId) {
    return GrIdDeref<CIGrMaterialDef>(GR_ID_MATERIAL, materialId)->IsFileBased();
}
