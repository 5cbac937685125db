#include "Engine/Graphics/GrStage.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 NO_COMBINE = 24;
constexpr u32 MAX_GROUP_LENGTH = 32;              // one bit for each layer

// For each way of blending a layer (GrBlend):
// - whether several such layers can share a pass without an opaque layer below them
// - whether they can do so above an opaque layer
// - the texture stage operation with the same effect
constexpr bool CHAINS[16] = {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0};
constexpr bool REPEATS[16] = {0, 0, 0, 1, 1, 0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 0};
constexpr u32 STAGE_OPS[16] = {0, 18, 17, 3, 20, 19, 6, 22, 21, 10, 9, 12, NO_COMBINE, 13, 14, NO_COMBINE};

bool Chains(u32 op) { return op < 16 && CHAINS[op]; }
bool Repeats(u32 op) { return op < 16 && REPEATS[op]; }
bool IsOpaque(u32 op) { return op <= 2; }
bool NeedsAlpha(u32 op) { return op >= 16 || STAGE_OPS[op] >= 16 || op == 11; }

// Returns the operation that combines a layer's texture with its constant or vertex colour.
u32 GetColorCombine(u32 layerFlags) {
    if (layerFlags & GR_LAYER_ADD_COLOR)
        return 3;
    if (layerFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA)
        return 7;
    if (layerFlags & GR_LAYER_MODULATE_COLOR)
        return 13;
    return layerFlags & GR_LAYER_MODULATE_COLOR_2X ? 14 : NO_COMBINE;
}

// Divides the layers into groups that are blended in the same way, and the groups into texture stages. It writes only
// the records of one pass, but has to go through all passes before it.
class Packer {
public:
    Packer(u32 layerCount, const u32* ops, const u32* flags, u32 wantedPass, u32* counts, GrStageRecord* records)
        : m_layerCount(layerCount), m_ops(ops), m_flags(flags), m_wantedPass(wantedPass), m_counts(counts),
          m_records(records) {}

    // Returns true if the wanted pass is the last one.
    bool Run() {
        for (;;) {
            StartGroup();
            if (m_recordCount == 0)
                m_passOp = m_ops[m_groupStart];
            m_swappedOp = 0;
            while (m_textures | m_colorOnly | m_combines | m_firstStageCombines) {
                AddCombinedStage();
                AddTextureStage();
                AddColorStage();
                if (!IsPassComplete())
                    continue;
                bool isLast = ClosePass();
                if (isLast || m_pass > m_wantedPass)
                    return isLast;
            }
            m_groupStart += m_groupLength;
        }
    }

private:
    // A group consists of consecutive layers with the same way of blending. The first one may be opaque instead.
    void StartGroup() {
        u32 remaining = m_layerCount - m_groupStart;
        ASSERT(remaining > 0 && m_groupStart < m_layerCount);
        const u32* ops = m_ops + m_groupStart;
        u32 opaqueCount = IsOpaque(ops[0]) ? 1 : 0;
        m_textures = m_colorOnly = m_combines = m_firstStageCombines = 0;
        m_endsBeforeNewPass = false;
        bool hasFirstStageCombine = false;

        u32 layer = 0;
        for (; layer < std::min(remaining, MAX_GROUP_LENGTH); ++layer) {
            u32 flags = Flags(layer), combine = GetColorCombine(flags), bit = 1u << layer;
            if (layer > 0 && (flags & GR_LAYER_NEW_PASS)) {
                m_endsBeforeNewPass = true;
                break;
            }
            bool isSharedCombine = opaqueCount < remaining && combine == ops[opaqueCount] && Repeats(combine);
            bool needsFirstStage = combine != NO_COMBINE && !isSharedCombine;
            if (needsFirstStage && (hasFirstStageCombine || (layer > 0 && STAGE_OPS[ops[layer]] == NO_COMBINE)))
                break;
            if (layer > opaqueCount &&
                (ops[layer] != ops[opaqueCount] || !Repeats(ops[layer]) || (opaqueCount == 0 && !Chains(ops[layer]))))
                break;

            hasFirstStageCombine |= needsFirstStage;
            if (flags & GR_LAYER_COLOR_ONLY) {
                ASSERT(combine != NO_COMBINE);
                m_colorOnly |= bit;
            } else {
                m_textures |= bit;
                m_combines |= combine != NO_COMBINE ? bit : 0;
                m_firstStageCombines |= needsFirstStage ? bit : 0;
            }
        }
        m_groupLength = layer;
    }

    // Adds a record, and removes its texture or colour from what is left to do for the layer.
    void AddRecord(u32 colorOp, u32 alphaOp, u32 flags, u32 layer, bool hasTexture, bool hasCombine) {
        if (m_pass == m_wantedPass) {
            GrStageRecord& record = m_records[m_recordCount];
            record.colorOp = colorOp;
            record.alphaOp = alphaOp;
            record.flags =
                flags | (m_hasNewPass ? u32(GR_LAYER_NEW_PASS) : 0) | (m_hasDepthEqual ? u32(GR_LAYER_DEPTH_EQUAL) : 0);
            record.texture = hasTexture ? s32(m_groupStart + layer) : -1;
            record.pixelProgram = -1;
        }
        ++m_recordCount;
        m_hasDepthEqual |= (flags & GR_LAYER_DEPTH_EQUAL) != 0;
        m_hasNewPass |= (flags & GR_LAYER_NEW_PASS) != 0;
        u32 otherLayers = ~(1u << layer);
        (hasTexture ? m_textures : m_colorOnly) &= otherLayers;
        if (hasCombine) {
            m_combines &= otherLayers;
            m_firstStageCombines &= otherLayers;
        }
    }

    u32 AlphaFor(u32 colorOp, u32 blend) const { return NeedsAlpha(blend) ? colorOp : u32(GR_OP_NO_ALPHA); }
    u32 Flags(u32 layer) const { return m_flags[m_groupStart + layer]; }
    bool HasSpaceForTerminatorOnly() const { return m_recordCount + 1 == m_counts[m_pass]; }

    // The first stage of a pass can combine a texture with its colour.
    void AddCombinedStage() {
        if (m_recordCount != 0 || !(m_textures & m_combines))
            return;
        u32 candidates = m_textures & m_combines & ~m_firstStageCombines;
        if (m_firstStageCombines) {
            ASSERT(std::has_single_bit(m_firstStageCombines) && (m_firstStageCombines & m_textures));
            candidates = m_firstStageCombines;
        }
        if (!candidates)
            return;
        u32 layer = u32(std::countr_zero(candidates));
        if (layer > 0 && IsOpaque(m_ops[m_groupStart]) && ((m_textures | m_colorOnly) & 1)) {
            // This layer has to come before the opaque one. The next stage of this pass then blends the opaque layer
            // under it; in the next pass, it would cover this one.
            u32 op = STAGE_OPS[m_ops[m_groupStart + layer]];
            ASSERT(op != NO_COMBINE);
            if (m_counts[m_pass] < 3)
                return;
            m_swappedOp = op;
        }
        u32 combine = GetColorCombine(Flags(layer));
        bool needsAlpha = (m_swappedOp && NeedsAlpha(m_swappedOp)) || NeedsAlpha(m_passOp);
        AddRecord(combine, needsAlpha ? combine : u32(GR_OP_NO_ALPHA), Flags(layer), layer, true, true);
    }

    void AddTextureStage() {
        u32 candidates = (m_textures | m_colorOnly) & ~m_firstStageCombines;
        if (HasSpaceForTerminatorOnly() || !candidates)
            return;
        u32 layer = u32(std::countr_zero(candidates));
        u32 op = 0;
        if (m_recordCount > 0) {
            op = m_ops[m_groupStart + layer];
            if (m_recordCount == 1 && m_swappedOp) {
                ASSERT(IsOpaque(op));
                op = m_swappedOp;
            }
        }
        u32 alphaOp = m_recordCount == 0 ? AlphaFor(op, m_passOp) : u32(GR_OP_NO_ALPHA);
        AddRecord(op, alphaOp, Flags(layer), layer, m_textures >> layer & 1, false);
    }

    void AddColorStage() {
        u32 candidates = m_combines & ~m_firstStageCombines;
        if (HasSpaceForTerminatorOnly() || (m_textures & ~m_firstStageCombines) ||
            (m_swappedOp && m_recordCount == 1) || !candidates)
            return;
        u32 layer = u32(std::countr_zero(candidates));
        u32 combine = GetColorCombine(Flags(layer)), op = combine, alphaOp = GR_OP_NO_ALPHA;
        if (m_recordCount == 0) {
            ASSERT(combine != NO_COMBINE);
            op = 0;
            m_passOp = combine;
            alphaOp = AlphaFor(op, m_passOp);
        }
        AddRecord(op, alphaOp, Flags(layer), layer, false, true);
    }

    u32 PendingLayers() const { return m_textures | m_combines; }
    bool IsLastGroup() const { return m_groupStart + m_groupLength == m_layerCount; }

    bool IsPassComplete() const {
        const u32 pending = PendingLayers();
        if (HasSpaceForTerminatorOnly() || m_hasNewPass)
            return true;
        if (m_firstStageCombines && !(pending & ~m_firstStageCombines))
            return true;
        if (!IsOpaque(m_passOp) && !Chains(m_passOp))
            return true;
        return !pending && (m_passOp == 3 || m_passOp == 13 || IsLastGroup() || m_endsBeforeNewPass);
    }

    // Adds the terminator. Returns true if this was the last pass.
    bool ClosePass() {
        AddRecord(m_passOp, GR_OP_END_OF_PASS, 0, 0, false, false);
        ASSERT(m_recordCount <= m_counts[m_pass] && (m_pass == m_wantedPass || m_recordCount == m_counts[m_pass]));
        if (m_pass == m_wantedPass)
            m_counts[m_pass] = m_recordCount;
        bool isLast = !PendingLayers() && IsLastGroup();
        m_recordCount = 0;
        m_passOp = m_ops[m_groupStart + m_groupLength - 1];
        m_swappedOp = 0;
        m_hasNewPass = m_endsBeforeNewPass = false;
        ++m_pass;
        return isLast;
    }

    const u32      m_layerCount;
    const u32*     m_ops;
    const u32*     m_flags;
    const u32      m_wantedPass;
    u32*           m_counts;
    GrStageRecord* m_records;

    u32  m_pass = 0;
    u32  m_recordCount = 0;                       // of the current pass so far
    u32  m_groupStart = 0, m_groupLength = 0;     // in layers
    u32  m_passOp = 0;                            // how the pass is blended
    u32  m_swappedOp = 0;                         // blends an opaque layer under the previous stage; 0: none
    bool m_hasNewPass = false;                    // a record of this pass has the flag
    bool m_hasDepthEqual = false;                 // a record of any pass so far has the flag
    bool m_endsBeforeNewPass = false;             // the layer after the group starts a new pass
    // What is left to do, with one bit for each layer of the group.
    u32  m_textures = 0, m_colorOnly = 0;
    u32  m_combines = 0;                          // textures that have to be combined with a colour
    u32  m_firstStageCombines = 0;                // those that only the first stage of a pass can do
};

}  // namespace

void GrStageValidateFlags(u32 count, const u32* flags) {
    constexpr u32 combines = GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
    constexpr u32 sources =
        GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;
    auto hasAll = [](u32 value, u32 bits) { return (value & bits) == bits; };
    u32 usedFlags = 0;
    for (u32 i = 0; i < count; ++i) {
        u32 layerFlags = flags[i];
        ASSERT(!(layerFlags & GR_LAYER_COLOR_ONLY) || (layerFlags & combines));
        ASSERT(!(layerFlags & combines) == !(layerFlags & sources));
        ASSERT(!hasAll(layerFlags, GR_LAYER_CONSTANT_COLOR | GR_LAYER_VERTEX_COLOR));
        ASSERT(!hasAll(layerFlags, GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA));
        ASSERT(!(layerFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA) || !(layerFlags & combines));
        usedFlags |= layerFlags;
    }
    ASSERT(!(usedFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA) ||
           !(usedFlags & (GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA)));
}

void GrStagePack(u32 count, const u32* ops, const u32* flags, u32 pass, u32* counts, GrStageRecord* records,
                 bool& last) {
    last = Packer(count, ops, flags, pass, counts, records).Run();
}
