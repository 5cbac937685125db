#include "Engine/Graphics/GrStage.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 NO_COMBINE = 24;
constexpr u32 MAX_GROUP = 32;                     // one bit for each layer

// For each way of blending a layer: may it join an opaque base, may several follow one another, and the texture
// stage operation that does the same inside a pass.
constexpr bool CHAINS[16] = {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0};
constexpr bool REPEATS[16] = {0, 0, 0, 1, 1, 0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 0};
constexpr u32 STAGE_OPS[16] = {0, 18, 17, 3, 20, 19, 6, 22, 21, 10, 9, 12, NO_COMBINE, 13, 14, NO_COMBINE};

bool Chains(u32 op) { return op < 16 && CHAINS[op]; }
bool Repeats(u32 op) { return op < 16 && REPEATS[op]; }
bool IsBase(u32 op) { return op <= 2; }
bool NeedsAlpha(u32 op) { return op >= 16 || STAGE_OPS[op] >= 16 || op == 11; }

// The operation that combines a layer with its constant or vertex colour.
u32 ColorCombine(u32 flags) {
    if (flags & GR_LAYER_ADD_COLOR)
        return 3;
    if (flags & GR_LAYER_BLEND_COLOR_BY_ALPHA)
        return 7;
    if (flags & GR_LAYER_MODULATE_COLOR)
        return 13;
    return flags & GR_LAYER_MODULATE_COLOR_2X ? 14 : NO_COMBINE;
}

class Packer {
public:
    Packer(u32 count, const u32* ops, const u32* flags, u32 wanted, u32* counts, GrStageRecord* records)
        : m_count(count), m_ops(ops), m_flags(flags), m_wanted(wanted), m_counts(counts), m_records(records) {}

    // True when the wanted pass is the last one.
    bool Run() {
        for (;;) {
            GatherGroup();
            if (m_emitted == 0)
                m_passOp = m_ops[m_group];
            m_swapOp = 0;
            while (m_textures | m_colorOnly | m_combines | m_own) {
                CombinedStage();
                TextureStage();
                ColorStage();
                if (!PassIsFull())
                    continue;
                bool last = ClosePass();
                if (last || m_pass > m_wanted)
                    return last;
            }
            m_group += m_length;
        }
    }

private:
    // A run of layers that share one way of blending, after an opaque base if there is one.
    void GatherGroup() {
        u32 left = m_count - m_group;
        ASSERT(left > 0 && m_group < m_count);
        const u32* ops = m_ops + m_group;
        u32 base = IsBase(ops[0]) ? 1 : 0;
        m_textures = m_colorOnly = m_combines = m_own = 0;
        m_stop = false;
        bool hasOwn = false;                      // a layer so far needs a colour stage of its own

        u32 k = 0;
        for (; k < std::min(left, MAX_GROUP); ++k) {
            u32 flags = m_flags[m_group + k], combine = ColorCombine(flags);
            if (k > 0 && (flags & GR_LAYER_NEW_PASS)) {
                m_stop = true;
                break;
            }
            bool own = combine != NO_COMBINE && !(base < left && combine == ops[base] && Repeats(combine));
            if (own && (hasOwn || (k > 0 && STAGE_OPS[ops[k]] == NO_COMBINE)))
                break;
            if (k > base && (ops[k] != ops[base] || !Repeats(ops[k]) || (!base && !Chains(ops[k]))))
                break;

            hasOwn |= own;
            if (flags & GR_LAYER_COLOR_ONLY) {
                ASSERT(combine != NO_COMBINE);
                m_colorOnly |= 1u << k;
            } else {
                m_textures |= 1u << k;
                m_combines |= combine != NO_COMBINE ? 1u << k : 0;
                m_own |= own ? 1u << k : 0;
            }
        }
        m_length = k;
    }

    void Emit(u32 colorOp, u32 alphaOp, u32 flags, u32 layer, bool hasTexture, bool clearsColor) {
        if (m_pass == m_wanted) {
            GrStageRecord& record = m_records[m_emitted];
            record.colorOp = colorOp;
            record.alphaOp = alphaOp;
            record.flags =
                flags | (m_newPass ? u32(GR_LAYER_NEW_PASS) : 0) | (m_depthEqual ? u32(GR_LAYER_DEPTH_EQUAL) : 0);
            record.texture = hasTexture ? s32(m_group + layer) : -1;
            record.pixelProgram = -1;
        }
        ++m_emitted;
        m_depthEqual |= (flags & GR_LAYER_DEPTH_EQUAL) != 0;
        m_newPass |= (flags & GR_LAYER_NEW_PASS) != 0;
        u32 done = ~(1u << layer);
        (hasTexture ? m_textures : m_colorOnly) &= done;
        if (clearsColor) {
            m_combines &= done;
            m_own &= done;
        }
    }

    u32 AlphaFor(u32 colorOp, u32 blend) const { return NeedsAlpha(blend) ? colorOp : u32(GR_OP_NO_ALPHA); }
    u32 Flags(u32 layer) const { return m_flags[m_group + layer]; }
    bool IsRoomForEndOnly() const { return m_emitted + 1 == m_counts[m_pass]; }

    // The first stage can take a texture together with its colour.
    void CombinedStage() {
        if (m_emitted != 0 || !(m_textures & m_combines))
            return;
        u32 candidates = m_textures & m_combines & ~m_own;
        if (m_own) {
            ASSERT(std::has_single_bit(m_own) && (m_own & m_textures));
            candidates = m_own;
        }
        if (!candidates)
            return;
        u32 layer = u32(std::countr_zero(candidates));
        if (layer > 0 && IsBase(m_ops[m_group]) && ((m_textures | m_colorOnly) & 1)) {
            // The overlay goes first and the base is blended under it, in the same pass: in the next one it would lie
            // above.
            u32 swapped = STAGE_OPS[m_ops[m_group + layer]];
            ASSERT(swapped != NO_COMBINE);
            if (m_counts[m_pass] < 3)
                return;
            m_swapOp = swapped;
        }
        u32 combine = ColorCombine(Flags(layer));
        bool alpha = (m_swapOp && NeedsAlpha(m_swapOp)) || NeedsAlpha(m_passOp);
        Emit(combine, alpha ? combine : u32(GR_OP_NO_ALPHA), Flags(layer), layer, true, true);
    }

    void TextureStage() {
        u32 candidates = (m_textures | m_colorOnly) & ~m_own;
        if (IsRoomForEndOnly() || !candidates)
            return;
        u32 layer = u32(std::countr_zero(candidates));
        u32 op = 0;
        if (m_emitted > 0) {
            op = m_ops[m_group + layer];
            if (m_emitted == 1 && m_swapOp) {
                ASSERT(IsBase(op));
                op = m_swapOp;
            }
        }
        u32 alpha = m_emitted == 0 ? AlphaFor(op, m_passOp) : u32(GR_OP_NO_ALPHA);
        Emit(op, alpha, Flags(layer), layer, m_textures >> layer & 1, false);
    }

    void ColorStage() {
        u32 candidates = m_combines & ~m_own;
        if (IsRoomForEndOnly() || (m_textures & ~m_own) || (m_swapOp && m_emitted == 1) || !candidates)
            return;
        u32 layer = u32(std::countr_zero(candidates));
        u32 combine = ColorCombine(Flags(layer)), op = combine, alpha = GR_OP_NO_ALPHA;
        if (m_emitted == 0) {
            ASSERT(combine != NO_COMBINE);
            op = 0;
            m_passOp = combine;
            alpha = AlphaFor(op, m_passOp);
        }
        Emit(op, alpha, Flags(layer), layer, false, true);
    }

    u32 Pending() const { return m_textures | m_combines; }
    bool IsLastGroup() const { return m_group + m_length == m_count; }

    bool PassIsFull() const {
        u32 pending = Pending();
        return IsRoomForEndOnly() || (m_own && !(pending & ~m_own)) || !(IsBase(m_passOp) || Chains(m_passOp)) ||
               (!pending && (m_passOp == 3 || m_passOp == 13 || IsLastGroup() || m_stop)) || m_newPass;
    }

    bool ClosePass() {
        Emit(m_passOp, GR_OP_END_OF_PASS, 0, 0, false, false);
        ASSERT(m_emitted <= m_counts[m_pass] && (m_pass == m_wanted || m_emitted == m_counts[m_pass]));
        if (m_pass == m_wanted)
            m_counts[m_pass] = m_emitted;
        bool last = !Pending() && IsLastGroup();
        m_emitted = 0;
        m_passOp = m_ops[m_group + m_length - 1];
        m_swapOp = 0;
        m_newPass = m_stop = false;
        ++m_pass;
        return last;
    }

    const u32      m_count;
    const u32*     m_ops;
    const u32*     m_flags;
    const u32      m_wanted;
    u32*           m_counts;
    GrStageRecord* m_records;

    u32  m_pass = 0;
    u32  m_emitted = 0;                           // records of the pass so far
    u32  m_group = 0, m_length = 0;               // first layer and length of the group
    u32  m_passOp = 0;                            // how the pass is blended
    u32  m_swapOp = 0;
    bool m_newPass = false;                       // a record of this pass carried the flag
    bool m_depthEqual = false;                    // a record so far carried the flag
    bool m_stop = false;                          // the group ends at a layer that wants a pass of its own
    // What is left to do, a bit for each layer of the group.
    u32  m_textures = 0, m_colorOnly = 0, m_combines = 0;
    u32  m_own = 0;                               // colour combines that need a stage of their own
};

}  // namespace

void GrStageValidateFlags(u32 count, const u32* flags) {
    constexpr u32 combines = GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
    constexpr u32 sources =
        GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA;
    auto both = [](u32 value, u32 bits) { return (value & bits) == bits; };
    u32 all = 0;
    for (u32 i = 0; i < count; ++i) {
        u32 f = flags[i];
        ASSERT(!(f & GR_LAYER_COLOR_ONLY) || (f & combines));
        ASSERT(!(f & combines) == !(f & sources));
        ASSERT(!both(f, GR_LAYER_CONSTANT_COLOR | GR_LAYER_VERTEX_COLOR));
        ASSERT(!both(f, GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA));
        ASSERT(!(f & GR_LAYER_BLEND_COLOR_BY_ALPHA) || !(f & combines));
        all |= f;
    }
    ASSERT(!(all & GR_LAYER_BLEND_COLOR_BY_ALPHA) || !(all & (GR_LAYER_CONSTANT_COLOR | GR_LAYER_CONSTANT_ALPHA)));
}

void GrStagePack(u32 count, const u32* ops, const u32* flags, u32 pass, u32* counts, GrStageRecord* records,
                 bool& last) {
    last = Packer(count, ops, flags, pass, counts, records).Run();
}
