#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrMat.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 NO_STAGE_OP = 24;
constexpr u32 MAX_GROUP_LENGTH = 32;              // one bit for each layer

// For each way of blending a layer (GrBlend):
// - whether several such layers can share a pass without an opaque layer below them
// - whether they can do so above an opaque layer
// - the texture stage operation with the same effect
constexpr bool SHARES_PASS[16] = {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0};
constexpr bool SHARES_PASS_ABOVE_OPAQUE[16] = {0, 0, 0, 1, 1, 0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 0};
constexpr u32 STAGE_OPS[16] = {0, 18, 17, 3, 20, 19, 6, 22, 21, 10, 9, 12, NO_STAGE_OP, 13, 14, NO_STAGE_OP};

bool CanSharePass(u32 blend) { return blend < 16 && SHARES_PASS[blend]; }
bool CanSharePassAboveOpaque(u32 blend) { return blend < 16 && SHARES_PASS_ABOVE_OPAQUE[blend]; }

// Returns true if the blending uses the alpha of the layer or pass.
bool NeedsAlpha(u32 blend) {
    constexpr u32 premultiplied = 11;
    return blend >= 16 || STAGE_OPS[blend] >= 16 || blend == premultiplied;
}

// Returns the operation that combines a layer's texture with its constant or vertex colour, or NO_STAGE_OP.
u32 GetColorCombine(u32 layerFlags) {
    if (layerFlags & GR_LAYER_ADD_COLOR)
        return GR_BLEND_ADD;
    if (layerFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA)
        return GR_BLEND_BY_ALPHA;
    if (layerFlags & GR_LAYER_MODULATE_COLOR)
        return GR_BLEND_MODULATE;
    return layerFlags & GR_LAYER_MODULATE_COLOR_2X ? u32(GR_BLEND_MODULATE_2X) : NO_STAGE_OP;
}

// Divides the layers into groups that are blended in the same way, and the groups into texture stages. It writes only
// the records of one pass, but has to go through all passes before it.
//
// Example: layer 0 is opaque, layer 1 is multiplied with it, and layer 2 is blended over both by its alpha. The groups
// are {0, 1} and {2}. With three texture stages, a single pass draws all layers. With two, layer 2 gets a pass of its
// own, and it is this pass that is blended by alpha.
class Packer {
public:
    Packer(u32 layerCount, const u32* ops, const u32* flags, u32 wantedPass, u32* counts, GrStageRecord* records)
        : m_layerCount(layerCount), m_ops(ops), m_flags(flags), m_wantedPass(wantedPass), m_counts(counts),
          m_records(records) {}

    // Adds stages, group by group, and closes each pass when it is complete. Returns true if the wanted pass is the
    // last one. The loop always ends, because the last pass is closed when the last group has no more pending work.
    bool Run() {
        for (;;) {
            StartGroup();
            if (m_recordCount == 0)
                m_passOp = m_ops[m_groupStart];
            m_opaqueLayerOp = 0;
            while (HasPendingWork()) {
                // Each of these functions adds at most one stage.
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
    // Within a group, layers are counted from its start.
    u32 Flags(u32 layer) const { return m_flags[m_groupStart + layer]; }
    u32 Blend(u32 layer) const { return m_ops[m_groupStart + layer]; }

    // Returns true if only the first stage of a pass can draw this layer. That stage can combine the layer's texture
    // with a colour. All other stages need their operation for blending. But if the group is blended by the same
    // operation that combines the texture with the colour, the colour can have a stage of its own.
    // `firstBlended` is the layer that defines how the group is blended: layer 1 if layer 0 is opaque, or else layer 0.
    bool NeedsFirstStage(u32 layer, u32 firstBlended) const {
        const u32 combine = GetColorCombine(Flags(layer));
        if (combine == NO_STAGE_OP)
            return false;
        const bool hasBlendedLayer = m_groupStart + firstBlended < m_layerCount;
        const bool isBlendedLikeGroup =
            hasBlendedLayer && combine == Blend(firstBlended) && CanSharePassAboveOpaque(combine);
        return !isBlendedLikeGroup;
    }

    // Returns true if the layer can belong to the same group as all layers from the group's start to this one: they are
    // blended in the same way, and at most one of them needs the first stage of a pass. `isFirstStageTaken` is true if
    // a layer before this one needs it.
    bool CanJoinGroup(u32 layer, u32 firstBlended, bool isFirstStageTaken) const {
        const u32 blend = Blend(layer);
        if (NeedsFirstStage(layer, firstBlended)) {
            if (isFirstStageTaken)
                return false;
            // The layer changes places with those below it, which needs a stage operation (see MoveOpaqueLayerUp).
            if (layer > 0 && STAGE_OPS[blend] == NO_STAGE_OP)
                return false;
        }
        if (layer <= firstBlended)
            return true;
        if (blend != Blend(firstBlended))
            return false;
        const bool hasOpaqueLayer = firstBlended > 0;
        return hasOpaqueLayer ? CanSharePassAboveOpaque(blend) : CanSharePass(blend);
    }

    // Begins the next group: as many consecutive layers with the same way of blending as possible. The first one may be
    // opaque instead. Example: an opaque texture and two textures that are multiplied with it.
    void StartGroup() {
        const u32 remaining = m_layerCount - m_groupStart;
        ASSERT(remaining > 0 && m_groupStart < m_layerCount);
        const u32 firstBlended = GrIsOpaqueBlend(Blend(0)) ? 1 : 0;
        m_textures = m_colorOnly = m_combines = m_firstStageCombines = 0;
        m_endsBeforeNewPass = false;
        bool isFirstStageTaken = false;

        u32 layer = 0;
        for (; layer < std::min(remaining, MAX_GROUP_LENGTH); ++layer) {
            if (layer > 0 && (Flags(layer) & GR_LAYER_NEW_PASS)) {
                m_endsBeforeNewPass = true;
                break;
            }
            if (!CanJoinGroup(layer, firstBlended, isFirstStageTaken))
                break;
            const bool needsFirstStage = NeedsFirstStage(layer, firstBlended);
            isFirstStageTaken = isFirstStageTaken || needsFirstStage;
            AddPendingWork(layer, needsFirstStage);
        }
        m_groupLength = layer;
    }

    void AddPendingWork(u32 layer, bool needsFirstStage) {
        const bool hasCombine = GetColorCombine(Flags(layer)) != NO_STAGE_OP;
        const u32 bit = 1u << layer;
        if (Flags(layer) & GR_LAYER_COLOR_ONLY) {
            ASSERT(hasCombine);
            m_colorOnly |= bit;
            return;
        }
        m_textures |= bit;
        if (hasCombine)
            m_combines |= bit;
        if (needsFirstStage)
            m_firstStageCombines |= bit;
    }
    bool HasPendingWork() const { return m_textures | m_colorOnly | m_combines | m_firstStageCombines; }

    // Adds a record for a layer, and removes what the record handles (RecordContent) from the layer's pending work.
    void AddRecord(u32 colorOp, u32 alphaOp, u32 flags, u32 layer, u32 content) {
        if (m_pass == m_wantedPass) {
            GrStageRecord& record = m_records[m_recordCount];
            record.colorOp = colorOp;
            record.alphaOp = alphaOp;
            record.flags = flags;
            if (m_hasNewPass)
                record.flags |= GR_LAYER_NEW_PASS;
            if (m_hasDepthEqual)
                record.flags |= GR_LAYER_DEPTH_EQUAL;
            record.texture = content & TEXTURE ? s32(m_groupStart + layer) : -1;
            record.pixelProgram = -1;
        }
        ++m_recordCount;
        m_hasDepthEqual |= (flags & GR_LAYER_DEPTH_EQUAL) != 0;
        m_hasNewPass |= (flags & GR_LAYER_NEW_PASS) != 0;
        const u32 otherLayers = ~(1u << layer);
        if (content & TEXTURE)
            m_textures &= otherLayers;
        if (content & COLOR_ONLY)
            m_colorOnly &= otherLayers;
        if (content & COMBINE) {
            m_combines &= otherLayers;
            m_firstStageCombines &= otherLayers;
        }
    }

    u32 GetAlphaOp(u32 colorOp, u32 blend) const { return NeedsAlpha(blend) ? colorOp : u32(GR_OP_NONE); }
    bool HasSpaceForTerminatorOnly() const { return m_recordCount + 1 == m_counts[m_pass]; }
    // Returns true if the next stage is the second one of the pass and has to draw the opaque layer, which has given up
    // the first stage (see MoveOpaqueLayerUp).
    bool IsOpaqueLayerNext() const { return m_opaqueLayerOp && m_recordCount == 1; }

    // Returns the layer that gets the first stage of a pass: the one that needs it, or else the lowest one with a
    // texture and a colour.
    u32 ChooseFirstLayer() const {
        if (!m_firstStageCombines)
            return u32(std::countr_zero(m_textures & m_combines));
        ASSERT(std::has_single_bit(m_firstStageCombines) && (m_firstStageCombines & m_textures));
        return u32(std::countr_zero(m_firstStageCombines));
    }

    // Lets the opaque layer of the group change places with a layer above it, which takes the first stage. The opaque
    // layer then has to follow in the second stage of the same pass, which blends it under the other layer. In a later
    // pass, it would cover that layer. Returns false if the pass has no space for both.
    bool MoveOpaqueLayerUp(u32 firstLayer) {
        constexpr u32 neededRecords = 3;          // both stages and the terminator
        const u32 op = STAGE_OPS[Blend(firstLayer)];
        ASSERT(op != NO_STAGE_OP);
        if (m_counts[m_pass] < neededRecords)
            return false;
        m_opaqueLayerOp = op;
        return true;
    }

    // Returns true if the alpha of the first stage is needed later: by a second stage that draws the opaque layer (see
    // MoveOpaqueLayerUp), or for blending the pass.
    bool IsFirstAlphaNeeded() const {
        const bool isNeededByOpaqueLayer = m_opaqueLayerOp && NeedsAlpha(m_opaqueLayerOp);
        return isNeededByOpaqueLayer || NeedsAlpha(m_passOp);
    }

    // The first stage of a pass can combine a texture with its colour.
    void AddCombinedStage() {
        if (m_recordCount != 0 || !(m_textures & m_combines))
            return;
        const u32 layer = ChooseFirstLayer();
        const bool isBottomLayerPending = (m_textures | m_colorOnly) & 1;
        const bool isAboveOpaqueLayer = layer > 0 && GrIsOpaqueBlend(Blend(0)) && isBottomLayerPending;
        if (isAboveOpaqueLayer && !MoveOpaqueLayerUp(layer))
            return;
        const u32 combine = GetColorCombine(Flags(layer));
        const u32 alphaOp = IsFirstAlphaNeeded() ? combine : u32(GR_OP_NONE);
        AddRecord(combine, alphaOp, Flags(layer), layer, TEXTURE | COMBINE);
    }

    // Adds the texture or colour of the next layer, blended with the stages below it.
    void AddTextureStage() {
        u32 candidates = (m_textures | m_colorOnly) & ~m_firstStageCombines;
        if (HasSpaceForTerminatorOnly() || !candidates)
            return;
        u32 layer = u32(std::countr_zero(candidates));
        const u32 blend = Blend(layer);
        u32 op = blend, alphaOp = GR_OP_NONE;
        if (m_recordCount == 0) {
            op = GR_BLEND_REPLACE;                // there is nothing below the first stage
            alphaOp = GetAlphaOp(op, m_passOp);
        } else if (IsOpaqueLayerNext()) {
            ASSERT(GrIsOpaqueBlend(blend));
            op = m_opaqueLayerOp;
        }
        const bool hasTexture = m_textures >> layer & 1;
        AddRecord(op, alphaOp, Flags(layer), layer, hasTexture ? TEXTURE : COLOR_ONLY);
    }

    // When all textures have a stage, adds a stage for a colour that still has to be combined with them.
    void AddColorStage() {
        u32 candidates = m_combines & ~m_firstStageCombines;
        if (HasSpaceForTerminatorOnly() || !candidates)
            return;
        const bool hasPendingTexture = m_textures & ~m_firstStageCombines;
        if (hasPendingTexture || IsOpaqueLayerNext())
            return;
        u32 layer = u32(std::countr_zero(candidates));
        const u32 combine = GetColorCombine(Flags(layer));
        if (m_recordCount == 0) {
            // There is no earlier stage to combine the colour with. Begin a new pass with it, and let the blending of
            // the pass do the combination.
            ASSERT(combine != NO_STAGE_OP);
            m_passOp = combine;
            AddRecord(GR_BLEND_REPLACE, GetAlphaOp(GR_BLEND_REPLACE, m_passOp), Flags(layer), layer, COMBINE);
        } else {
            AddRecord(combine, GR_OP_NONE, Flags(layer), layer, COMBINE);
        }
    }

    u32 GetPendingLayers() const { return m_textures | m_combines; }
    bool IsLastGroup() const { return m_groupStart + m_groupLength == m_layerCount; }

    bool IsPassComplete() const {
        const u32 pending = GetPendingLayers();
        if (HasSpaceForTerminatorOnly())
            return true;
        // A layer with GR_LAYER_NEW_PASS not only begins a pass, but also ends it.
        if (m_hasNewPass)
            return true;
        // If all pending work needs the first stage of a pass, it has to wait for the next pass.
        if (m_firstStageCombines && !(pending & ~m_firstStageCombines))
            return true;
        // Nothing can follow in a pass that is blended in this way.
        if (!GrIsOpaqueBlend(m_passOp) && !CanSharePass(m_passOp))
            return true;
        // The next group can only join this pass if the pass is opaque.
        return !pending && (!GrIsOpaqueBlend(m_passOp) || IsLastGroup() || m_endsBeforeNewPass);
    }

    // Adds the terminator. Returns true if this was the last pass.
    bool ClosePass() {
        AddRecord(m_passOp, GR_OP_END_OF_PASS, 0, 0, NOTHING);
        // On devices with a single texture stage, another layer may have taken the stage that a bottom layer without a
        // texture needs. Its colour is then still pending. Drop it: these devices draw the material without it.
        m_colorOnly &= ~1u;
        ASSERT(m_recordCount <= m_counts[m_pass] && (m_pass == m_wantedPass || m_recordCount == m_counts[m_pass]));
        if (m_pass == m_wantedPass)
            m_counts[m_pass] = m_recordCount;
        bool isLast = !GetPendingLayers() && IsLastGroup();
        m_recordCount = 0;
        m_passOp = m_ops[m_groupStart + m_groupLength - 1];       // for the remaining layers of the group
        m_opaqueLayerOp = 0;
        m_hasNewPass = m_endsBeforeNewPass = false;
        ++m_pass;
        return isLast;
    }

    // Flags for the parts of a layer's pending work that a record completes.
    enum RecordContent : u32 { NOTHING = 0, TEXTURE = 1, COMBINE = 2, COLOR_ONLY = 4 };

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
    u32  m_opaqueLayerOp = 0;                     // blends an opaque layer under the previous stage; 0: none
    bool m_hasNewPass = false;                    // a record of this pass has the flag
    bool m_hasDepthEqual = false;                 // a record of any pass so far has the flag
    bool m_endsBeforeNewPass = false;             // the layer after the group starts a new pass
    // Pending work, with one bit for each layer of the group.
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
        const u32 layerFlags = flags[i];
        const bool hasCombine = layerFlags & combines, hasSource = layerFlags & sources;
        const bool isColorOnly = layerFlags & GR_LAYER_COLOR_ONLY;
        ASSERT(hasCombine || !isColorOnly);
        // A layer that combines its texture with a colour needs a source for the colour. Any other layer must not have
        // one.
        ASSERT(hasCombine == hasSource);
        ASSERT(!hasAll(layerFlags, GR_LAYER_CONSTANT_COLOR | GR_LAYER_VERTEX_COLOR));
        ASSERT(!hasAll(layerFlags, GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA));
        ASSERT(!hasCombine || !(layerFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA));
        usedFlags |= layerFlags;
    }
    ASSERT(!(usedFlags & GR_LAYER_BLEND_COLOR_BY_ALPHA) ||
           !(usedFlags & (GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA)));
}

void GrStagePack(u32 count, const u32* ops, const u32* flags, u32 pass, u32* counts, GrStageRecord* records,
                 bool& last) {
    last = Packer(count, ops, flags, pass, counts, records).Run();
}
