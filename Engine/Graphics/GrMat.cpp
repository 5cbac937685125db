#include "Engine/Graphics/GrMatInt.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrMatProgram.h"

#include <algorithm>
#include <span>

namespace {

constexpr u32 MAX_SORT_ORDER = 16;
constexpr u32 SORT_OPAQUE = 2, SORT_TRANSLUCENT = 11;

// The flags with which a material is created, in addition to GrMaterialFlag.
enum GrUserFlags : u32 {
    USER_ALPHA_TEST = 0x1,
    USER_NO_COLOR = 0x8,
    USER_ALPHA_ONLY = 0x10,
    USER_NO_DEPTH_TEST = 0x20,
    USER_DUAL_LIGHT = 0x400,
    USER_FAR_PLANE = 0x8000,
    USER_NOT_SHARED = 0x10000,
    USER_CONSTANT = 0x800000,
    USER_LIT = 0x1000000,
    USER_STENCIL_UP = 0x100000,                   // these three also select sort order 12, 13 or 14
    USER_STENCIL_DOWN = 0x200000,
    USER_STENCIL_TEST = 0x400000,
    USER_MIXED_ONLY = 0xE0000,                    // ignored unless the layers are blended in different ways
};

bool IsAlphaTestable(u32 op) {
    return op == 1 || op == 2 || op == 4 || op == 5 || op == 7 || op == 8;
}

// Returns true if all layers or passes are added, or all are multiplied. Then their order doesn't matter.
template <typename Ops>
bool SharesOneBlend(const Ops& ops) {
    return (ops.front() == GR_BLEND_ADD || ops.front() == GR_BLEND_MODULATE) &&
           std::all_of(ops.begin(), ops.end(), [&](u32 op) { return op == ops.front(); });
}

std::vector<GrRef<CIGrTexture>> GetTextures(u32 count, const HGrTexture* handles) {
    std::vector<GrRef<CIGrTexture>> textures;
    for (u32 i = 0; i < count; ++i) {
        CIGrTexture* texture = HandleGet(handles[i], HandleKey("grtx"));
        ASSERT(texture);
        textures.push_back(texture);
    }
    return textures;
}

// Returns the existing definition that equals the new one, or the new one if there is none.
template <typename Definition>
GrRef<CIGrMaterialDef> ShareDefinition(Definition* newDefinition) {
    GrRef<Definition> shared = Definition::Share(newDefinition);
    shared->RegisterOnce();
    return GrRef<CIGrMaterialDef>(shared.Get());
}

GrRef<CIGrMaterial> MakeMaterial(std::vector<GrRef<CIGrTexture>> textures, GrRef<CIGrMaterialDef> definition,
                                 u32 flags, u32 sortOrder) {
    return CIGrMaterial::Share(
        new CIGrMaterial(GrMaterialMakeTextureSet(std::move(textures)), std::move(definition), flags, sortOrder));
}

// A material of layers that are blended with each other. GrStagePack distributes them over passes, depending on the
// device's number of texture stages.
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
        // Remove flags that have no effect, so that materials with the same appearance share a definition.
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
    bool Equals(const CIGrMaterialLayers& other) const {
        return m_sharedFlags == other.m_sharedFlags && m_ops == other.m_ops && m_flags == other.m_flags &&
               m_texArrays == other.m_texArrays && m_transforms == other.m_transforms;
    }

    // Called after Share(). Registers a new definition, and adds the flags that depend on its layers.
    void RegisterOnce() {
        if (IsRegistered())
            return;
        Register(GR_ID_MATERIAL);
        bool areAllAlphaTested = true;
        for (u32 i = 0; i < m_ops.size(); ++i) {
            u32 layerFlags = m_flags[i];
            CountSources(m_texArrays[i], m_transforms[i]);
            if (layerFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA)
                flags |= GR_MAT_NO_CONSTANT;
            else if (layerFlags & (GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA))
                flags |= GR_MAT_CONSTANT;
            if (layerFlags & (GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA))
                flags |= GR_MAT_LIT;
            if (layerFlags & GR_LAYER_NEW_PASS)
                flags |= GR_MAT_EXTRA_PASSES;
            areAllAlphaTested = areAllAlphaTested && (layerFlags & GR_LAYER_ALPHA_TEST);
        }
        u32 first = m_ops.front(), last = m_ops.back();
        if (first != GR_BLEND_REPLACE)
            flags |= GR_MAT_NOT_REPLACING;
        // An opaque layer hides the image behind the material, whether other layers are blended over it or it is the
        // last one.
        const bool isOpaque = GrIsOpaqueBlend(first) || GrIsOpaqueBlend(last) || areAllAlphaTested;
        if (!isOpaque) {
            flags |= GR_MAT_TRANSLUCENT;
            if (!SharesOneBlend(m_ops))
                flags |= GR_MAT_ORDER_MATTERS;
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
    u32 m_sharedFlags;                            // before RegisterOnce(); for comparisons
};

// A material whose passes are already divided into texture stages.
class CIGrMaterialRecords : public CIGrMaterialDef {
public:
    // Copies the records of one pass. Returns false if they exceed the capacity in `counts`.
    bool GetPass(u32 pass, u32* counts, GrStageRecord* records, bool& last) override {
        if (pass >= m_counts.size() || counts[pass] < m_counts[pass])
            return false;
        const GrStageRecord* source = m_records.data();
        for (u32 i = 0; i < pass; ++i)
            source += m_counts[i];
        std::copy(source, source + m_counts[pass], records);
        counts[pass] = m_counts[pass];
        last = pass + 1 == m_counts.size();
        return true;
    }

protected:
    size_t HashRecords() const { return GrHashArray(m_records, GrHashArray(m_counts, m_sharedFlags)); }
    bool HasSameRecords(const CIGrMaterialRecords& other) const {
        return m_sharedFlags == other.m_sharedFlags && m_counts == other.m_counts &&
               m_records.size() == other.m_records.size() &&
               std::equal(m_records.begin(), m_records.end(), other.m_records.begin(),
                          [](const GrStageRecord& a, const GrStageRecord& b) {
                              return std::memcmp(&a, &b, sizeof(a)) == 0;
                          });
    }
    static bool IsTerminator(const GrStageRecord& record) { return record.alphaOp == GR_OP_END_OF_PASS; }
    static u32  GetPassBlend(const GrStageRecord& terminator) { return terminator.colorOp; }
    static GrStageRecord MakeTerminator(u32 blend, u32 flags, s32 pixelProgram, s32 vertexProgram) {
        constexpr s32 unused = 0x7FFFFFFF;
        return {.sourceMask = u32(unused), .colorOp = blend, .alphaOp = GR_OP_END_OF_PASS, .flags = flags,
                .texture = -1, .texArray = GR_TEXARRAY_NONE, .transform = unused, .pixelProgram = pixelProgram,
                .vertexProgram = vertexProgram};
    }

    std::vector<GrStageRecord> m_records;         // each pass: its stages, then the terminator
    std::vector<u32> m_counts;                    // records of each pass
    u32 m_sharedFlags = 0;                        // before RegisterOnce(); for comparisons
};

// A material whose passes and texture stages were given when it was created.
class CIGrMaterialStages final : public CIGrMaterialRecords, public GrShared<CIGrMaterialStages> {
public:
    // Creates a record for each stage, and a terminator for each pass.
    CIGrMaterialStages(const GrStageArrays& arrays, u32 mappedFlags) {
        constexpr u32 inheritable = GR_LAYER_DEPTH_EQUAL | GR_LAYER_NEW_PASS;     // by the later stages of a pass
        m_sharedFlags = flags = mappedFlags & GR_MAT_FROM_USER;
        u32 stage = 0;
        s32 textureCount = 0;                     // so far
        for (u32 pass = 0; pass < arrays.passCount; ++pass) {
            u32 inheritedFlags = 0;
            for (u32 i = 0; i < arrays.stagesPerPass[pass]; ++i, ++stage) {
                ASSERT(stage < arrays.stageCount);
                const u32 stageFlags = GetStageFlags(arrays, stage, inheritedFlags);
                inheritedFlags |= stageFlags & inheritable;
                s32 textureIndex = -1;
                if (arrays.textures[stage])
                    textureIndex = textureCount++;
                m_records.push_back(MakeStage(arrays, stage, stageFlags, textureIndex));
            }
            m_records.push_back(MakeTerminator(ConvertPassBlend(arrays.passBlends[pass]), inheritedFlags, -1, -1));
            m_counts.push_back(arrays.stagesPerPass[pass] + 1);
        }
    }

    size_t HashOf() const { return HashRecords(); }
    bool Equals(const CIGrMaterialStages& other) const { return HasSameRecords(other); }

    // Called after Share(). Registers a new definition, and adds the flags that depend on its records.
    void RegisterOnce() {
        if (IsRegistered())
            return;
        Register(GR_ID_MATERIAL);
        constexpr u32 constants = GR_SOURCE_CONSTANT_COLOR | GR_SOURCE_CONSTANT_ALPHA;
        constexpr u32 vertices = GR_SOURCE_VERTEX_COLOR | GR_SOURCE_VERTEX_ALPHA;
        std::vector<u32> blends;
        u32 usedTexArrays = 0;
        for (const GrStageRecord& record : m_records) {
            if (IsTerminator(record)) {
                blends.push_back(GetPassBlend(record));
                continue;
            }
            CountSources(record.texArray, record.transform);
            if (record.texArray >= 0)
                usedTexArrays |= 1u << record.texArray;
            const u32 firstArgument = record.sourceMask, secondArgument = record.sourceMask >> GR_SOURCE_SECOND;
            const u32 sources = firstArgument | secondArgument;
            if (sources & constants)
                flags |= GR_MAT_CONSTANT;
            if (sources & vertices)
                flags |= GR_MAT_LIT;
            if (record.flags & GR_LAYER_BUMP)
                flags |= GR_MAT_BUMP;
            if (record.flags & GR_LAYER_NEW_PASS)
                flags |= GR_MAT_EXTRA_PASSES;
        }
        // The texture coordinate sets must be numbered without gaps.
        ASSERT(usedTexArrays == (1u << texArrayCount) - 1);
        if (std::find(blends.begin(), blends.end(), GR_BLEND_REPLACE) == blends.end())
            flags |= GR_MAT_NOT_REPLACING;
        if (IsTranslucent())
            flags |= GR_MAT_TRANSLUCENT | (SharesOneBlend(blends) ? 0u : u32(GR_MAT_ORDER_MATTERS));
    }

private:
    static s32 GetTexArray(const GrStageArrays& arrays, u32 stage) {
        return arrays.texArrays ? arrays.texArrays[stage] : 0;
    }

    // Returns the flags of a stage, including those that it inherits from earlier stages of its pass.
    static u32 GetStageFlags(const GrStageArrays& arrays, u32 stage, u32 inheritedFlags) {
        u32 stageFlags = inheritedFlags;
        if (arrays.stageFlags)
            stageFlags |= arrays.stageFlags[stage];
        if (GetTexArray(arrays, stage) < 0)
            stageFlags |= GR_LAYER_CAMERA_SPACE;
        else
            stageFlags &= ~u32(GR_LAYER_PROJECTED);
        if (arrays.colorOps[stage] == GR_OP_BUMP || arrays.alphaOps[stage] == GR_OP_BUMP)
            stageFlags |= GR_LAYER_BUMP;
        return stageFlags;
    }

    static GrStageRecord MakeStage(const GrStageArrays& arrays, u32 stage, u32 stageFlags, s32 textureIndex) {
        const u32 colorOp = arrays.colorOps[stage], alphaOp = arrays.alphaOps[stage];
        ASSERT(colorOp <= GR_OP_BUMP && alphaOp <= GR_OP_BUMP);
        const bool isTransformed = (stageFlags & GR_LAYER_TRANSFORMED) && arrays.transforms;
        return {.sourceMask = arrays.sourceMasks[stage],
                .colorOp = colorOp,
                .alphaOp = alphaOp,
                .flags = stageFlags,
                .texture = textureIndex,
                .texArray = GetTexArray(arrays, stage),
                .transform = isTransformed ? arrays.transforms[stage] : -1,
                .pixelProgram = -1,
                .vertexProgram = -1};
    }

    // Stage operations 17 to 22 correspond to these ways of blending.
    static u32 ConvertPassBlend(u32 op) {
        constexpr u32 blends[] = {1, 2, 4, 5, 7, 8};
        ASSERT(op <= GR_OP_BUMP);
        return op >= 17 && op <= 22 ? blends[op - 17] : op;
    }

    // Returns whether a pass with these stages has an alpha test. The last stage with alpha decides.
    static bool IsAlphaTested(std::span<const GrStageRecord> stages) {
        for (size_t i = stages.size(); i-- > 0;)
            if (stages[i].alphaOp != GR_OP_NONE)
                return stages[i].flags & GR_LAYER_ALPHA_TEST;
        return false;
    }

    // A material is translucent if no pass replaces the image, and at least one is blended without an alpha test.
    bool IsTranslucent() const {
        const std::span<const GrStageRecord> records = m_records;
        bool isTranslucent = false;
        size_t passStart = 0;
        for (size_t i = 0; i < records.size(); ++i) {
            if (!IsTerminator(records[i]))
                continue;
            const std::span<const GrStageRecord> stages = records.subspan(passStart, i - passStart);
            passStart = i + 1;
            const u32 blend = GetPassBlend(records[i]);
            if (blend == GR_BLEND_REPLACE)
                return false;
            // GR_OP_NONE isn't a way of blending. No device draws such a pass, so it can't be translucent.
            const bool isOpaque = GrIsOpaqueBlend(blend) || blend == GR_OP_NONE;
            if (!isOpaque && !IsAlphaTested(stages))
                isTranslucent = true;
        }
        return isTranslucent;
    }
};

// A material whose passes are drawn by programs.
class CIGrMaterialPasses final : public CIGrMaterialRecords, public GrShared<CIGrMaterialPasses> {
public:
    // Creates a record for each stage, and a terminator with the programs for each pass.
    CIGrMaterialPasses(const GrProgramArrays& arrays, u32 mappedFlags) {
        flags = mappedFlags | GR_MAT_PROGRAMS;
        u32 stage = 0;
        for (u32 pass = 0; pass < arrays.passCount; ++pass) {
            for (u32 i = 0; i < arrays.stagesPerPass[pass]; ++i, ++stage)
                m_records.push_back(MakeStage(arrays, stage));
            ASSERT(arrays.passBlends[pass] <= GR_OP_BUMP);
            s32 pixelProgram = AddProgram(arrays.pixelPrograms[pass]), vertexProgram = -1;
            if (arrays.vertexPrograms && arrays.vertexPrograms[pass])
                vertexProgram = AddProgram(arrays.vertexPrograms[pass]);
            m_records.push_back(MakeTerminator(arrays.passBlends[pass], 0, pixelProgram, vertexProgram));
            m_counts.push_back(arrays.stagesPerPass[pass] + 1);
        }
        if (arrays.vertexPrograms)
            flags |= GR_MAT_VERTEX_PROGRAMS;
        m_sharedFlags = flags;
    }

    size_t HashOf() const { return HashRecords(); }
    bool Equals(const CIGrMaterialPasses& other) const { return HasSameRecords(other); }

    // Called after Share(). Registers a new definition, and adds the flags that depend on its records.
    void RegisterOnce() {
        if (IsRegistered())
            return;
        Register(GR_ID_MATERIAL);
        std::vector<u32> blends;
        for (const GrStageRecord& record : m_records) {
            if (IsTerminator(record)) {
                blends.push_back(GetPassBlend(record));
                continue;
            }
            CountSources(record.texArray, record.transform);
            if (record.flags & GR_LAYER_BUMP)
                flags |= GR_MAT_BUMP;
        }
        if (!GrIsOpaqueBlend(blends.front())) {
            flags |= GR_MAT_TRANSLUCENT;
            // Unlike SharesOneBlend, this ignores the order even if some passes are added and others are multiplied.
            const auto isOrderRelevant = [](u32 blend) { return blend != GR_BLEND_ADD && blend != GR_BLEND_MODULATE; };
            if (std::any_of(blends.begin(), blends.end(), isOrderRelevant))
                flags |= GR_MAT_ORDER_MATTERS;
        }
    }

private:
    static GrStageRecord MakeStage(const GrProgramArrays& arrays, u32 stage) {
        u32 stageFlags = arrays.stageFlags ? arrays.stageFlags[stage] : 0;
        const s32 texArray = arrays.texArrays ? arrays.texArrays[stage] : 0;
        const bool isTransformed = (stageFlags & GR_LAYER_TRANSFORMED) && arrays.transforms;
        if (texArray < 0)
            stageFlags |= GR_LAYER_CAMERA_SPACE;
        // The pixel program replaces the operations and their sources, so those values have no effect.
        return {.sourceMask = GR_SOURCE_TEXTURE_COLOR | GR_SOURCE_TEXTURE_ALPHA,
                .colorOp = 0,
                .alphaOp = GR_OP_NONE,
                .flags = stageFlags,
                .texture = s32(stage),
                .texArray = texArray,
                .transform = isTransformed ? arrays.transforms[stage] : -1,
                .pixelProgram = -1,
                .vertexProgram = -1};
    }

    // Keeps a reference to the program and returns its id.
    s32 AddProgram(HGrMaterialProgram handle) {
        CIGrMaterialProgram* program = HandleGet(handle, HandleKey("grmp"));
        ASSERT(program);
        m_programs.push_back(program);
        return s32(program->Id());
    }

    std::vector<GrRef<CIGrMaterialProgram>> m_programs;
};

}  // namespace

CIGrTextureSet::CIGrTextureSet(std::vector<GrRef<CIGrTexture>> textureList) : textures(std::move(textureList)) {}

size_t CIGrTextureSet::HashOf() const {
    static_assert(sizeof(textures[0]) == sizeof(void*));
    return GrHashArray(textures, 0);
}

void CIGrTextureSet::RegisterOnce() {
    if (!IsRegistered())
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
      isResolved(!definition->IsFileBased()), m_originalDefinition(definition.Get()) {
    ASSERT(sortOrder <= MAX_SORT_ORDER);

    // The sort order of a file-based material is in its file.
    if (definition->IsFileBased())
        return;
    bool isTranslucent = definition->flags & GR_MAT_TRANSLUCENT;
    if (sortOrder == 0) {
        if (flags & USER_STENCIL_UP)
            sortOrder = 12;
        else if (flags & USER_STENCIL_DOWN)
            sortOrder = 13;
        else if (flags & USER_STENCIL_TEST)
            sortOrder = 14;
        else
            sortOrder = isTranslucent ? SORT_TRANSLUCENT : SORT_OPAQUE;
    }
    // Orders up to 3 are for opaque materials, 12 to 14 for both, and the others for translucent ones.
    bool isEarly = sortOrder <= 3, isLate = sortOrder >= 12 && sortOrder <= 14;
    if (isTranslucent && isEarly) {
        LogPrintfW(LOG_ERROR, u"Sort order %u not valid for translucent material", sortOrder);
        sortOrder = SORT_TRANSLUCENT;
    } else if (!isTranslucent && !isEarly && !isLate) {
        LogPrintfW(LOG_ERROR, u"Sort order %u not valid for opaque material", sortOrder);
        sortOrder = SORT_OPAQUE;
    }
}

size_t CIGrMaterial::HashOf() const {
    return reinterpret_cast<size_t>(textureSet.Get()) ^ reinterpret_cast<size_t>(m_originalDefinition) ^ userFlags;
}

bool CIGrMaterial::Equals(const CIGrMaterial& other) const {
    // The sort order of a file-based material is unknown until the file has been read.
    return textureSet == other.textureSet && m_originalDefinition == other.m_originalDefinition &&
           userFlags == other.userFlags && (m_originalDefinition->IsFileBased() || sortOrder == other.sortOrder);
}

void CIGrMaterial::Resolve() {
    if (!isResolved)
        GrMaterialResolveData(*this);
}

// Converts the flags with which a material is created to GrMaterialFlags.
u32 GrMaterialMapFlags(u32 user, u32 sortOrder) {
    struct { u32 user, flag; } constexpr map[] = {
        {USER_ALPHA_TEST,            GR_MAT_ALPHA_TEST},
        {USER_NO_COLOR,              GR_MAT_NO_COLOR},
        {USER_ALPHA_ONLY,            GR_MAT_ALPHA_ONLY},
        {USER_NO_DEPTH_TEST,         GR_MAT_NO_DEPTH_TEST},
        {GR_MATERIAL_NO_DEPTH_WRITE, GR_MAT_NO_DEPTH_WRITE},
        {USER_DUAL_LIGHT,            GR_MAT_VERTEX_PROGRAMS | GR_MAT_DUAL_LIGHT},
        {USER_FAR_PLANE,             GR_MAT_VERTEX_PROGRAMS | GR_MAT_FAR_PLANE},
        {USER_CONSTANT,              GR_MAT_CONSTANT},
        {USER_LIT,                   GR_MAT_LIT},
    };
    // No back end reads these two flags. They only prevent materials that differ in them from sharing a definition.
    constexpr u32 isFirst = 0x2000, isNotShared = 0x10000;
    u32 flags = 0;
    for (const auto& entry : map)
        flags |= user & entry.user ? entry.flag : 0;

    if (user & GR_MATERIAL_TWO_SIDED)
        flags |= GR_MAT_NO_CULL;
    else
        flags |= user & USER_STENCIL_DOWN ? GR_MAT_CULL_FRONT : GR_MAT_CULL_BACK;

    // If several of these flags are set, only the first one has an effect.
    if (user & USER_STENCIL_UP)
        flags |= GR_MAT_STENCIL_UP;
    else if (user & USER_STENCIL_DOWN)
        flags |= GR_MAT_STENCIL_DOWN;
    else if (user & USER_STENCIL_TEST)
        flags |= GR_MAT_STENCIL_TEST;
    else if (user & USER_NOT_SHARED)
        flags |= isNotShared;
    if (sortOrder == 1)
        flags |= isFirst;
    return flags;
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
    // Skip the layers that are hidden by an opaque one.
    u32 firstVisible = 0;
    for (u32 i = 0; i < textures.size(); ++i) {
        ASSERT(ops[i] < 16);
        if (ops[i] == GR_BLEND_REPLACE)
            firstVisible = i;
    }
    auto skipHidden = [firstVisible](auto* array) { return array ? array + firstVisible : nullptr; };
    textures.erase(textures.begin(), textures.begin() + firstVisible);
    GrRef<CIGrMaterialDef> definition = ShareDefinition(
        new CIGrMaterialLayers(u32(textures.size()), ops + firstVisible, skipHidden(layerFlags), skipHidden(texArrays),
                               skipHidden(transforms), GrMaterialMapFlags(flags, sortOrder)));
    return MakeMaterial(std::move(textures), std::move(definition), flags, sortOrder);
}

HGrMaterial GrMaterialCreate(u32 layerCount, const HGrTexture* textures, const u32* ops, const u32* layerFlags,
                             const s32* texArrays, const s32* transforms, u32 flags, u32 sortOrder) {
    ASSERT(layerCount > 0 && textures);
    return GrMaterialWrap(GrMaterialCreateObject(GetTextures(layerCount, textures), ops, layerFlags, texArrays,
                                                 transforms, flags, sortOrder));
}

HGrMaterial GrMaterialCreateFromStages(const GrStageArrays& stages, u32 flags, u32 sortOrder) {
    ASSERT(stages.passCount > 0 && stages.stageCount > 0);
    std::vector<GrRef<CIGrTexture>> textures;
    for (u32 i = 0; i < stages.stageCount; ++i) {
        if (stages.textures[i])
            textures.push_back(GetTextures(1, &stages.textures[i])[0]);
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
        MakeMaterial(GetTextures(stageCount, programs.textures), std::move(definition), flags, sortOrder));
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

// Selects the colours that a stage combines. The first stage can combine a texture with a colour; if there is none, it
// uses the texture as it is. Later stages combine their texture or colour with the result of the previous stage.
static void SetColorSources(GrStageRecord& record, bool isFirst) {
    const u32 flags = record.flags;
    if (record.texture >= 0) {
        record.sourceMask = GR_SOURCE_TEXTURE_COLOR;
        if (!isFirst)
            return;
        if (flags & GR_LAYER_VERTEX_COLOR)
            record.sourceMask |= GR_SOURCE_VERTEX_COLOR << GR_SOURCE_SECOND;
        else if (flags & (GR_LAYER_CONSTANT_COLOR | GR_LAYER_BLEND_COLOR_BY_ALPHA))
            record.sourceMask |= GR_SOURCE_CONSTANT_COLOR << GR_SOURCE_SECOND;
        else
            record.colorOp = GR_BLEND_REPLACE;
    } else if (flags & GR_LAYER_VERTEX_COLOR) {
        record.sourceMask = GR_SOURCE_VERTEX_COLOR;
    } else if (flags & GR_LAYER_CONSTANT_COLOR) {
        record.sourceMask = GR_SOURCE_CONSTANT_COLOR;
    } else {
        record.colorOp = GR_OP_NONE;              // nothing to combine
    }
}

// Selects the alpha values that a stage combines, like SetColorSources.
static void AddAlphaSources(GrStageRecord& record, bool isFirst) {
    const u32 flags = record.flags;
    if (record.alphaOp == GR_OP_NONE)
        return;
    if (record.texture >= 0) {
        record.sourceMask |= GR_SOURCE_TEXTURE_ALPHA;
        if (!isFirst)
            return;
        if (flags & GR_LAYER_VERTEX_ALPHA)
            record.sourceMask |= GR_SOURCE_VERTEX_ALPHA << GR_SOURCE_SECOND;
        else if (flags & GR_LAYER_CONSTANT_ALPHA)
            record.sourceMask |= GR_SOURCE_CONSTANT_ALPHA << GR_SOURCE_SECOND;
        else
            record.alphaOp = GR_BLEND_REPLACE;
    } else if (flags & GR_LAYER_VERTEX_ALPHA) {
        record.sourceMask |= GR_SOURCE_VERTEX_ALPHA;
    } else if (flags & GR_LAYER_CONSTANT_ALPHA) {
        record.sourceMask |= GR_SOURCE_CONSTANT_ALPHA;
    } else {
        record.alphaOp = GR_OP_NONE;
    }
}

void GrMaterialCompleteRecords(u32 count, GrStageRecord* records, const GrLayerSources& layers) {
    for (u32 i = 0; i < count; ++i) {
        GrStageRecord& record = records[i];
        record.pixelProgram = record.vertexProgram = -1;
        record.sourceMask = 0;
        record.texArray = GR_TEXARRAY_NONE;
        record.transform = -1;
        if (record.alphaOp == GR_OP_END_OF_PASS)
            continue;
        SetColorSources(record, i == 0);
        AddAlphaSources(record, i == 0);
        if (record.texture >= 0) {
            // GrStagePack has stored the index of the layer in `record.texture`. It is also the index of the texture,
            // unless there is a list that assigns textures to layers.
            u32 layer = u32(record.texture);
            ASSERT(layer < layers.count);
            record.texArray = layers.texArrays[layer];
            record.transform = layers.transforms[layer];
            if (layers.textures)
                record.texture = layers.textures[layer];
        }
    }
}

void GrMaterialGetDrawInfo(CIGrMaterial* material, GrDrawInfo& info) {
    material->Resolve();
    const CIGrMaterialDef& definition = *material->definition;
    const u32 ignoredFlags = definition.flags & GR_MAT_ORDER_MATTERS ? 0 : USER_MIXED_ONLY;
    info = {definition.Id(), definition.flags, material->textureSet->Id(), material->userFlags & ~ignoredFlags,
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
    return material->isValid &&
           (!(material->userFlags & GR_MATERIAL_NEEDS_TEXTURES) || material->textureSet->IsReady());
}

void GrMaterialMarkUsed(CIGrMaterial* material, u32 deviceId, u32 shaderLevel, f32 distance) {
    material->Resolve();
    const std::vector<u32>& ids = material->textureSet->GetIds();
    GrIdMarkUsed(deviceId, u32(ids.size()), ids.data(), material->definition->GetConstant(shaderLevel), distance);
}

// Functions for the back ends (GrServices.h)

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
    // Back ends don't draw the material if the result is false. But in case one doesn't check it, the records are a
    // valid pass, which draws the vertex colour.
    counts[pass] = 2;
    const GrStageRecord stage = {.sourceMask = GR_SOURCE_VERTEX_COLOR, .colorOp = GR_BLEND_REPLACE,
                                 .alphaOp = GR_OP_NONE, .flags = 0, .texture = -1, .texArray = -1, .transform = -1,
                                 .pixelProgram = -1, .vertexProgram = -1};
    GrStageRecord terminator = stage;
    terminator.sourceMask = 0;
    terminator.alphaOp = GR_OP_END_OF_PASS;
    records[0] = stage;
    records[1] = terminator;
    return false;
}

bool GrMaterialIsFileBased(u32 materialId) {
    return GrIdDeref<CIGrMaterialDef>(GR_ID_MATERIAL, materialId)->IsFileBased();
}
