#include "Host/Direct3D/HostD3d.h"
#include "Host/Direct3D/ShaderText.h"

#include <cstring>

// A shader is a version word, instructions and an end word. An instruction word holds the opcode in its low half and,
// from version 2.0 on, the number of words that follow it in bits 24 to 27. Parameters have bit 31 set.

constexpr DWORD EndWord = 0x0000FFFF;
constexpr u16   Comment = 0xFFFE;

// Version 2.0 allows 256, and as many constants. Compiling takes more than linear time and memory: a small file could
// ask for all there is.
constexpr u32 MostInstructions = 512;

// What an instruction counts for: some stand for several.
static u32 Weight(u16 opcode) {
    switch (opcode) {
    case OpSincos: return 8;
    case OpM4x4: case OpM3x4: return 4;
    case OpM4x3: case OpM3x3: case OpNrm: case OpPow: return 3;
    case OpM3x2: case OpCrs: case OpLrp: return 2;
    }
    return 1;
}

enum : u8 { Vs1 = 1, Vs2 = 2, Ps1 = 4, Ps14 = 8, Ps2 = 16, Vs = Vs1 | Vs2, PsOld = Ps1 | Ps14, Ps = PsOld | Ps2 };

struct OpcodeRow {
    u16  opcode;
    u8   versions;
    bool writes;
    u8   sources;
};

static constexpr OpcodeRow OPCODES[] = {
    {OpNop, Vs | Ps, false, 0}, {OpMov, Vs | Ps, true, 1}, {OpAdd, Vs | Ps, true, 2}, {OpSub, Vs | Ps, true, 2},
    {OpMad, Vs | Ps, true, 3}, {OpMul, Vs | Ps, true, 2}, {OpRcp, Vs | Ps2, true, 1}, {OpRsq, Vs | Ps2, true, 1},
    {OpDp3, Vs | Ps, true, 2}, {OpDp4, Vs | Ps, true, 2}, {OpMin, Vs | Ps2, true, 2}, {OpMax, Vs | Ps2, true, 2},
    {OpSlt, Vs, true, 2}, {OpSge, Vs, true, 2}, {OpExp, Vs | Ps2, true, 1}, {OpLog, Vs | Ps2, true, 1},
    {OpLit, Vs, true, 1}, {OpDst, Vs, true, 2}, {OpLrp, Vs2 | Ps, true, 3}, {OpFrc, Vs | Ps2, true, 1},
    {OpM4x4, Vs | Ps2, true, 2}, {OpM4x3, Vs | Ps2, true, 2}, {OpM3x4, Vs | Ps2, true, 2}, {OpM3x3, Vs | Ps2, true, 2},
    {OpM3x2, Vs | Ps2, true, 2}, {OpDcl, Vs | Ps2, true, 0}, {OpPow, Vs2 | Ps2, true, 2}, {OpCrs, Vs2 | Ps2, true, 2},
    {OpSgn, Vs2, true, 1}, {OpAbs, Vs2 | Ps2, true, 1}, {OpNrm, Vs2 | Ps2, true, 1}, {OpSincos, Vs2 | Ps2, true, 1},
    {OpMova, Vs2, true, 1}, {OpExpp, Vs, true, 1}, {OpLogp, Vs, true, 1}, {OpDef, Vs | Ps, true, 0},
    {OpTexcoord, Ps1, true, 0}, {OpTexcoord, Ps14, true, 1}, {OpTexkill, Ps, true, 0}, {OpTex, Ps1, true, 0},
    {OpTex, Ps14, true, 1}, {OpTex, Ps2, true, 2}, {OpTexbem, Ps1, true, 1}, {OpTexbeml, Ps1, true, 1},
    {OpTexreg2ar, Ps1, true, 1}, {OpTexreg2gb, Ps1, true, 1}, {OpTexreg2rgb, Ps1, true, 1},
    {OpTexm3x2pad, Ps1, true, 1}, {OpTexm3x2tex, Ps1, true, 1}, {OpTexm3x3pad, Ps1, true, 1},
    {OpTexm3x3tex, Ps1, true, 1}, {OpTexm3x3spec, Ps1, true, 2}, {OpTexm3x3vspec, Ps1, true, 1},
    {OpTexm3x3, Ps1, true, 1}, {OpTexdp3, Ps1, true, 1}, {OpTexdp3tex, Ps1, true, 1}, {OpCnd, PsOld, true, 3},
    {OpCmp, Ps, true, 3}, {OpBem, Ps14, true, 2}, {OpDp2add, Ps2, true, 3}, {OpPhase, Ps14, false, 0},
};

static u8 VersionBit(DWORD word) {
    switch (word) {
    case 0xFFFE0100: case 0xFFFE0101: return Vs1;
    case 0xFFFE0200: return Vs2;
    case 0xFFFF0101: case 0xFFFF0102: case 0xFFFF0103: return Ps1;
    case 0xFFFF0104: return Ps14;
    case 0xFFFF0200: return Ps2;
    }
    return 0;
}

static const OpcodeRow* FindOpcode(u16 opcode, u8 version) {
    for (const OpcodeRow& row : OPCODES) {
        if (row.opcode == opcode && (row.versions & version))
            return &row;
    }
    return nullptr;
}

// The words after an instruction word. Looks at those that follow only to pass over an unknown instruction.
static u32 WordsAfter(const DWORD* at, const DWORD* end, u8 version) {
    u16 opcode = u16(*at);
    if (opcode == Comment)
        return *at >> 16 & 0x7FFF;
    if (version & (Vs2 | Ps2))
        return *at >> 24 & 0xF;
    if (opcode == OpDef)
        return 5;
    if (opcode == OpDcl)
        return 2;
    if (const OpcodeRow* row = FindOpcode(opcode, version))
        return row->writes + row->sources;
    u32 count = 0;
    while (at + 1 + count < end && at[1 + count] & 0x80000000)
        ++count;
    return count;
}

u32 HostD3dShaderWords(const DWORD* code, u32 words) {
    u8 version = words ? VersionBit(code[0]) : 0;
    if (!version)
        return 0;
    for (u32 i = 1; i < words;) {
        if (code[i] == EndWord)
            return i + 1;
        u32 after = WordsAfter(code + i, code + words, version);
        if (after >= words - i)
            return 0;
        i += 1 + after;
    }
    return 0;
}

namespace {

class Reader {
public:
    Reader(const DWORD* code, u8 version, ShaderCode& out) : m_at(code + 1), m_version(version), m_out(out) {}

    bool Read() {
        while (*m_at != EndWord) {
            m_next = m_at + 1 + WordsAfter(m_at, m_at + 64, m_version);
            if (u16(*m_at) != Comment && !Instruction())
                return false;
            m_at = m_next;
        }
        return true;
    }

private:
    bool Instruction() {
        const OpcodeRow* row = FindOpcode(u16(*m_at), m_version);
        bool predicated = (m_version & (Vs2 | Ps2)) && *m_at & 0x10000000;
        if (!row || predicated)
            return false;
        ShaderInstruction instruction;
        instruction.opcode = row->opcode;
        instruction.control = *m_at >> 16 & 3;
        instruction.sources = row->sources;
        ++m_at;
        if (row->opcode == OpDcl)
            return Declaration();
        if (row->writes && !Target(instruction))
            return false;
        if (row->opcode == OpDef) {
            if (m_next - m_at != 4 || instruction.to.type != RegisterConstant)
                return false;
            memcpy(instruction.values, m_at, sizeof instruction.values);
        } else {
            for (u32 i = 0; i < row->sources; ++i) {
                if (!Source(instruction, instruction.from[i], i))
                    return false;
            }
            // These two carry registers for the hardware's own use in version 2.0.
            bool spare = row->opcode == OpSgn || row->opcode == OpSincos;
            if (m_at != m_next && !spare)
                return false;
            if ((m_version & Ps1) && !TextureOrder(instruction))
                return false;
        }
        m_out.instructions.push_back(instruction);
        m_weight += Weight(instruction.opcode);
        return m_weight <= MostInstructions;
    }

    bool Declaration() {
        if (m_next - m_at != 2 || !(m_at[0] & m_at[1] & 0x80000000))
            return false;
        DWORD usage = m_at[0];
        ShaderParameter to = Parameter(m_at[1]);
        if (m_out.pixel) {
            if (to.type != RegisterSampler)
                return (to.type == RegisterInput && to.number < 2) || (to.type == RegisterTexture && to.number < 8);
            u32 kind = usage >> 27 & 0xF;
            if (to.number >= 8 || (kind != 2 && kind != 3))
                return false;
            m_out.samplers |= u8(1 << to.number);
            m_out.cubes = u8((m_out.cubes & ~(1 << to.number)) | (kind == 3) << to.number);
            return true;
        }
        s32 location = VertexLocation(usage & 0x1F, usage >> 16 & 0xF);
        if (to.type != RegisterInput || to.number >= 16 || location < 0)
            return false;
        m_out.declares = true;
        for (const ShaderInput& input : m_out.inputs) {
            if (input.number == to.number || input.location == location)
                return false;
        }
        m_out.inputs.push_back({to.number, u8(location)});
        return true;
    }

    static ShaderParameter Parameter(DWORD word) {
        ShaderParameter parameter;
        parameter.type = (word >> 28 & 7) | (word >> 8 & 0x18);
        parameter.number = word & 0x7FF;
        return parameter;
    }

    bool Target(ShaderInstruction& instruction) {
        if (m_at == m_next || !(*m_at & 0x80000000) || *m_at & 0x2000)
            return false;
        ShaderParameter& to = instruction.to = Parameter(*m_at);
        to.mask = *m_at >> 16 & 0xF;
        to.saturate = *m_at & 0x100000;
        to.shift = s8((*m_at >> 24 & 0xF) << 4) >> 4;
        ++m_at;
        if (!to.mask || to.shift < -3 || to.shift > 3)
            return false;
        if (instruction.opcode == OpDef)
            return to.type == RegisterConstant && to.number < Constants();
        if (m_out.pixel)
            return PixelTarget(instruction);
        switch (to.type) {
        case RegisterTemporary: return to.number < 32;
        case RegisterRasterizer: return to.number < 3;
        case RegisterColourOut: return to.number < 2;
        case RegisterCoordinateOut: return to.number < 8;
        case RegisterAddress:
            return to.number == 0 && (m_version == Vs1 ? instruction.opcode == OpMov && to.mask == 1
                                                       : instruction.opcode == OpMova);
        }
        return false;
    }

    bool PixelTarget(const ShaderInstruction& instruction) const {
        const ShaderParameter& to = instruction.to;
        bool texture = instruction.opcode >= OpTexcoord && instruction.opcode <= OpTexm3x3 &&
                       instruction.opcode != OpCnd && instruction.opcode != OpExpp && instruction.opcode != OpLogp;
        switch (m_version) {
        case Ps1:
            return texture ? to.type == RegisterTexture && to.number < 4
                           : (to.type == RegisterTemporary && to.number < 2) ||
                             (to.type == RegisterTexture && to.number < 4);
        case Ps14:
            return (to.type == RegisterTemporary && to.number < 6) ||
                   (instruction.opcode == OpTexkill && to.type == RegisterTexture && to.number < 6);
        default:
            return (to.type == RegisterTemporary && to.number < 32) || (to.type == RegisterPixelOut && !to.number) ||
                   (instruction.opcode == OpTexkill && to.type == RegisterTexture && to.number < 8);
        }
    }

    bool Source(const ShaderInstruction& instruction, ShaderParameter& from, u32 index) {
        if (m_at >= m_next || !(*m_at & 0x80000000))
            return false;
        DWORD word = *m_at++;
        from = Parameter(word);
        from.swizzle = u8(word >> 16);
        from.modifier = word >> 24 & 0xF;
        from.relative = word & 0x2000;
        if (from.modifier > 12)
            return false;
        if (from.relative) {
            if (m_out.pixel || from.type != RegisterConstant)
                return false;
            if (m_version == Vs2) {
                if (m_at >= m_next || Parameter(*m_at).type != RegisterAddress || Parameter(*m_at).number)
                    return false;
                from.relativeComponent = *m_at++ >> 16 & 3;
            }
        }
        // A matrix takes as many registers as it has rows.
        u32 last = from.number;
        if (index == 1) {
            switch (instruction.opcode) {
            case OpM4x4: case OpM3x4: last += 3; break;
            case OpM4x3: case OpM3x3: last += 2; break;
            case OpM3x2: last += 1; break;
            }
        }
        switch (from.type) {
        case RegisterTemporary:
            return last < (m_version == Ps1 ? 2u : m_version == Ps14 ? 6u : 32u);
        case RegisterInput:
            return m_out.pixel ? last < 2 : last < 16 && Declared(from.number, last);
        case RegisterConstant:
            return last < Constants();
        case RegisterTexture:
            return m_out.pixel && last < (m_version == Ps1 ? 4u : m_version == Ps14 ? 6u : 8u);
        case RegisterSampler:
            return m_version == Ps2 && instruction.opcode == OpTex && index == 1 && last < 8 &&
                   (m_out.samplers >> last & 1);
        }
        return false;
    }

    bool Declared(u32 first, u32 last) const {
        u32 found = 0;
        for (const ShaderInput& input : m_out.inputs)
            found += input.number >= first && input.number <= last;
        return !m_out.declares || found == last - first + 1;
    }

    u32 Constants() const { return !m_out.pixel ? 256 : m_version == Ps2 ? 32 : 8; }

    // The rows of a texture matrix come one by one on neighbouring stages, and an instruction closes them.
    bool TextureOrder(const ShaderInstruction& instruction) {
        u32 stage = instruction.to.number;
        u32 rows = 0;                                // that this instruction needs before it
        switch (instruction.opcode) {
        case OpTexm3x2pad:
            m_rows = 1;
            m_rowsWanted = 1;
            m_firstRow = stage;
            return true;
        case OpTexm3x3pad:
            if (m_rows != 1 || m_rowsWanted != 2) {
                m_rows = 0;
                m_rowsWanted = 2;
                m_firstRow = stage;
            }
            return stage == m_firstRow + m_rows++;
        case OpTexm3x2tex:
            rows = 1;
            break;
        case OpTexm3x3tex: case OpTexm3x3spec: case OpTexm3x3vspec: case OpTexm3x3:
            rows = 2;
            break;
        default:
            return true;
        }
        bool complete = m_rows == rows && m_rowsWanted == rows && stage == m_firstRow + rows;
        m_rows = 0;
        return complete;
    }

    const DWORD* m_at;
    const DWORD* m_next = nullptr;
    u8   m_version;
    u32  m_weight = 0;
    u32  m_rows = 0, m_rowsWanted = 0, m_firstRow = 0;
    ShaderCode& m_out;
};

} // namespace

bool ShaderRead(const DWORD* code, bool pixel, ShaderCode& out) {
    u8 version = code ? VersionBit(code[0]) : 0;
    if (!version || pixel != bool(version & Ps))
        return false;
    out = {};
    out.version = code[0] & 0xFFFF;
    out.pixel = pixel;
    return Reader(code, version, out).Read();
}

s32 VertexLocation(u32 usage, u32 usageIndex) {
    if (usage == D3DDECLUSAGE_TEXCOORD)
        return usageIndex < 8 ? s32(7 + usageIndex) : -1;
    if (usage == D3DDECLUSAGE_COLOR)
        return usageIndex < 2 ? s32(5 + usageIndex) : -1;
    if (usageIndex)
        return -1;
    switch (usage) {
    case D3DDECLUSAGE_POSITION: return 0;
    case D3DDECLUSAGE_BLENDWEIGHT: return 1;
    case D3DDECLUSAGE_BLENDINDICES: return 2;
    case D3DDECLUSAGE_NORMAL: return 3;
    case D3DDECLUSAGE_TANGENT: return 4;
    case D3DDECLUSAGE_BINORMAL: return 15;
    }
    return -1;
}
