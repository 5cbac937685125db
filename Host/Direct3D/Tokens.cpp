#include "Host/Direct3D/HostD3d.h"
#include "Host/Direct3D/ShaderText.h"

#include <cstring>

// A shader consists of 32-bit tokens: the version, the instructions and END_TOKEN. The low half of an instruction's
// first token is the opcode. Since version 2.0, bits 24 to 27 are the number of tokens that follow. The tokens of
// parameters have bit 31 set.

constexpr DWORD END_TOKEN = 0x0000FFFF;
constexpr u16   COMMENT = 0xFFFE;                    // opcode
constexpr DWORD PREDICATED = 0x10000000;             // flags of instructions
constexpr DWORD PARAMETER = 0x80000000, SATURATE = 0x100000, RELATIVE = 0x2000;     // flags of parameters

// The highest total weight (GetWeight) that a shader may have: the 256 instructions that version 2.0 allows, and 256
// definitions of constants. Without a limit, a small file could use up all memory, because the time and memory that
// compiling takes grow faster than the shader.
constexpr u32 MAX_WEIGHT = 512;

// Returns the number of instructions that an opcode counts as. Some do the work of several.
static u32 GetWeight(u16 opcode) {
    switch (opcode) {
    case OpSincos: return 8;
    case OpM4x4: case OpM3x4: return 4;
    case OpM4x3: case OpM3x3: case OpNrm: case OpPow: return 3;
    case OpM3x2: case OpCrs: case OpLrp: return 2;
    }
    return 1;
}

// Shader versions: vertex shaders 1.x and 2.0, pixel shaders 1.1 to 1.3, 1.4 and 2.0
enum : u8 { Vs1 = 1, Vs2 = 2, Ps1 = 4, Ps14 = 8, Ps2 = 16, Vs = Vs1 | Vs2, PsOld = Ps1 | Ps14, Ps = PsOld | Ps2 };

struct OpcodeRow {
    u16  opcode;
    u8   versions;
    bool hasDestination;
    u8   sourceCount;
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

static u8 GetVersionBit(DWORD versionToken) {
    switch (versionToken) {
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

// Returns the number of tokens that follow an instruction's first one. Reads them only if the instruction is unknown.
static u32 CountFollowingTokens(const DWORD* instruction, const DWORD* end, u8 version) {
    u16 opcode = u16(*instruction);
    if (opcode == COMMENT)
        return *instruction >> 16 & 0x7FFF;
    if (version & (Vs2 | Ps2))
        return *instruction >> 24 & 0xF;
    if (opcode == OpDef)
        return 5;
    if (opcode == OpDcl)
        return 2;
    if (const OpcodeRow* row = FindOpcode(opcode, version))
        return row->hasDestination + row->sourceCount;
    u32 count = 0;
    while (instruction + 1 + count < end && instruction[1 + count] & PARAMETER)
        ++count;
    return count;
}

// Returns the shader's length with its end token, or 0 if the version is unknown or there is no end token.
u32 HostD3dShaderWords(const DWORD* code, u32 words) {
    u8 version = words ? GetVersionBit(code[0]) : 0;
    if (!version)
        return 0;
    for (u32 i = 1; i < words;) {
        if (code[i] == END_TOKEN)
            return i + 1;
        u32 followingCount = CountFollowingTokens(code + i, code + words, version);
        if (followingCount >= words - i)
            return 0;
        i += 1 + followingCount;
    }
    return 0;
}

namespace {

class ShaderReader {
public:
    ShaderReader(const DWORD* code, u8 version, ShaderCode& shader)
        : m_token(code + 1), m_version(version), m_shader(shader) {}

    bool Read() {
        while (*m_token != END_TOKEN) {
            m_nextInstruction = m_token + 1 + CountFollowingTokens(m_token, m_token + 64, m_version);
            if (u16(*m_token) != COMMENT && !ReadInstruction())
                return false;
            m_token = m_nextInstruction;
        }
        return true;
    }

private:
    // The functions named Read... start at m_token and move it past what they have read. They return false if anything
    // isn't supported.

    bool ReadInstruction() {
        const OpcodeRow* row = FindOpcode(u16(*m_token), m_version);
        bool isPredicated = (m_version & (Vs2 | Ps2)) && *m_token & PREDICATED;
        if (!row || isPredicated)
            return false;
        ShaderInstruction instruction;
        instruction.opcode = row->opcode;
        instruction.control = *m_token >> 16 & 3;
        instruction.sourceCount = row->sourceCount;
        ++m_token;
        if (row->opcode == OpDcl)
            return ReadDeclaration();
        if (row->hasDestination && !ReadDestination(instruction))
            return false;
        const bool isRead = row->opcode == OpDef ? ReadValues(instruction) : ReadSources(instruction);
        if (!isRead)
            return false;
        if ((m_version & Ps1) && !CheckMatrixRow(instruction))
            return false;
        m_shader.instructions.push_back(instruction);
        m_weight += GetWeight(instruction.opcode);
        return m_weight <= MAX_WEIGHT;
    }

    // Reads the four numbers of a def instruction, which defines a constant.
    bool ReadValues(ShaderInstruction& instruction) {
        if (m_nextInstruction - m_token != 4 || instruction.destination.type != RegisterConstant)
            return false;
        memcpy(instruction.values, m_token, sizeof instruction.values);
        m_token = m_nextInstruction;
        return true;
    }

    bool ReadSources(ShaderInstruction& instruction) {
        for (u32 i = 0; i < instruction.sourceCount; ++i) {
            if (!ReadSource(instruction, i))
                return false;
        }
        // In version 2.0, sgn and sincos have additional sources, which only graphics cards need.
        const bool hasUnusedSources = instruction.opcode == OpSgn || instruction.opcode == OpSincos;
        return m_token == m_nextInstruction || hasUnusedSources;
    }

    bool ReadDeclaration() {
        if (m_nextInstruction - m_token != 2 || !(m_token[0] & m_token[1] & PARAMETER))
            return false;
        DWORD usage = m_token[0];
        ShaderParameter declared = DecodeRegister(m_token[1]);
        return m_shader.isPixelShader ? DeclarePixelInput(usage, declared) : DeclareVertexInput(usage, declared);
    }

    bool DeclarePixelInput(DWORD usage, const ShaderParameter& declared) {
        if (declared.type == RegisterInput)
            return declared.number < 2;
        if (declared.type == RegisterTexture)
            return declared.number < 8;
        if (declared.type != RegisterSampler || declared.number >= 8)
            return false;
        constexpr u32 texture2D = 2, cubeTexture = 3;
        const u32 textureType = usage >> 27 & 0xF;
        if (textureType != texture2D && textureType != cubeTexture)
            return false;
        const u32 bit = 1u << declared.number;
        m_shader.declaredSamplers |= u8(bit);
        m_shader.cubeSamplers = u8((m_shader.cubeSamplers & ~bit) | (textureType == cubeTexture ? bit : 0));
        return true;
    }

    bool DeclareVertexInput(DWORD usage, const ShaderParameter& declared) {
        s32 location = VertexLocation(usage & 0x1F, usage >> 16 & 0xF);
        if (declared.type != RegisterInput || declared.number >= 16 || location < 0)
            return false;
        m_shader.hasDeclarations = true;
        for (const ShaderInput& input : m_shader.inputs) {
            if (input.number == declared.number || input.location == location)
                return false;
        }
        m_shader.inputs.push_back({declared.number, u8(location)});
        return true;
    }

    static ShaderParameter DecodeRegister(DWORD token) {
        ShaderParameter parameter;
        parameter.type = (token >> 28 & 7) | (token >> 8 & 0x18);
        parameter.number = token & 0x7FF;
        return parameter;
    }

    bool ReadDestination(ShaderInstruction& instruction) {
        if (m_token == m_nextInstruction || !(*m_token & PARAMETER) || *m_token & RELATIVE)
            return false;
        ShaderParameter& destination = instruction.destination;
        destination = DecodeRegister(*m_token);
        destination.mask = *m_token >> 16 & 0xF;
        destination.saturate = *m_token & SATURATE;
        destination.shift = s8((*m_token >> 24 & 0xF) << 4) >> 4;        // a signed number of four bits
        ++m_token;
        if (!destination.mask || destination.shift < -3 || destination.shift > 3)
            return false;
        if (instruction.opcode == OpDef)
            return destination.type == RegisterConstant && destination.number < ConstantCount();
        return m_shader.isPixelShader ? IsPixelDestinationValid(instruction) : IsVertexDestinationValid(instruction);
    }

    bool IsVertexDestinationValid(const ShaderInstruction& instruction) const {
        const ShaderParameter& destination = instruction.destination;
        switch (destination.type) {
        case RegisterTemporary: return destination.number < TemporaryCount();
        case RegisterRasterizer: return destination.number < 3;
        case RegisterColorOut: return destination.number < 2;
        case RegisterCoordinateOut: return destination.number < 8;
        case RegisterAddress:
            if (destination.number)
                return false;
            if (m_version == Vs1)
                return instruction.opcode == OpMov && destination.mask == 1;
            return instruction.opcode == OpMova;
        }
        return false;
    }

    bool IsPixelDestinationValid(const ShaderInstruction& instruction) const {
        const ShaderParameter& destination = instruction.destination;
        const u16 opcode = instruction.opcode;
        switch (destination.type) {
        case RegisterTemporary:
            return destination.number < TemporaryCount() && !(m_version == Ps1 && IsTextureInstruction(opcode));
        case RegisterTexture:
            return destination.number < TextureRegisterCount() && (m_version == Ps1 || opcode == OpTexkill);
        case RegisterPixelOut:
            return m_version == Ps2 && !destination.number;
        }
        return false;
    }

    bool ReadSource(ShaderInstruction& instruction, u32 index) {
        if (m_token >= m_nextInstruction || !(*m_token & PARAMETER))
            return false;
        const DWORD token = *m_token;
        ++m_token;
        ShaderParameter& source = instruction.sources[index];
        source = DecodeRegister(token);
        source.swizzle = u8(token >> 16);
        source.modifier = token >> 24 & 0xF;
        source.isRelative = token & RELATIVE;
        if (source.modifier > ModifierAbsNegate)
            return false;
        if (source.isRelative && !ReadRelativeAddress(source))
            return false;
        return IsSourceValid(instruction, index);
    }

    // In version 2.0, another token says which component of a0 is added to the register's number. Before that, it is
    // always x.
    bool ReadRelativeAddress(ShaderParameter& source) {
        if (m_shader.isPixelShader || source.type != RegisterConstant)
            return false;
        if (m_version != Vs2)
            return true;
        if (m_token >= m_nextInstruction)
            return false;
        const DWORD token = *m_token;
        ++m_token;
        source.relativeComponent = token >> 16 & 3;
        const ShaderParameter address = DecodeRegister(token);
        return address.type == RegisterAddress && address.number == 0;
    }

    bool IsSourceValid(const ShaderInstruction& instruction, u32 index) const {
        const ShaderParameter& source = instruction.sources[index];
        u32 lastNumber = source.number + ShaderCountRows(instruction.opcode, index) - 1;
        switch (source.type) {
        case RegisterTemporary:
            return lastNumber < TemporaryCount();
        case RegisterInput:
            if (m_shader.isPixelShader)
                return lastNumber < 2;
            return lastNumber < 16 && AreInputsDeclared(source.number, lastNumber);
        case RegisterConstant:
            return lastNumber < ConstantCount();
        case RegisterTexture:
            return m_shader.isPixelShader && lastNumber < TextureRegisterCount();
        case RegisterSampler:
            return m_version == Ps2 && instruction.opcode == OpTex && index == 1 && lastNumber < 8 &&
                   (m_shader.declaredSamplers >> lastNumber & 1);
        }
        return false;
    }

    // Vertex shaders declare either all inputs that they read, or none.
    bool AreInputsDeclared(u32 firstNumber, u32 lastNumber) const {
        u32 declaredCount = 0;
        for (const ShaderInput& input : m_shader.inputs)
            declaredCount += input.number >= firstNumber && input.number <= lastNumber;
        return !m_shader.hasDeclarations || declaredCount == lastNumber - firstNumber + 1;
    }

    u32 TemporaryCount() const {
        switch (m_version) {
        case Ps1: return 2;
        case Ps14: return 6;
        }
        return 32;
    }
    u32 TextureRegisterCount() const {
        switch (m_version) {
        case Ps1: return 4;
        case Ps14: return 6;
        }
        return 8;
    }
    u32 ConstantCount() const {
        if (!m_shader.isPixelShader)
            return 256;
        return m_version == Ps2 ? 32 : 8;
    }

    // Old pixel shaders use one instruction for each row of a texture matrix, on consecutive stages. All but the last
    // are named "pad"; the last one also uses the matrix. Returns false if a row is missing or on the wrong stage.
    bool CheckMatrixRow(const ShaderInstruction& instruction) {
        const u32 stage = instruction.destination.number;
        switch (instruction.opcode) {
        case OpTexm3x2pad:
            return BeginMatrix(stage, 1);
        case OpTexm3x3pad: {
            const bool isSecondRow = m_padCount == 1 && m_neededPads == 2;
            if (!isSecondRow)
                return BeginMatrix(stage, 2);
            m_padCount = 2;
            return stage == m_firstStage + 1;
        }
        case OpTexm3x2tex:
            return EndMatrix(stage, 1);
        case OpTexm3x3tex: case OpTexm3x3spec: case OpTexm3x3vspec: case OpTexm3x3:
            return EndMatrix(stage, 2);
        }
        return true;                                         // not a row of a matrix
    }

    // Returns false if the previous matrix isn't complete.
    bool BeginMatrix(u32 stage, u32 neededPads) {
        if (m_padCount)
            return false;
        m_padCount = 1;
        m_neededPads = neededPads;
        m_firstStage = stage;
        return true;
    }

    // Returns true if the last row comes after exactly as many "pad" instructions as this matrix needs.
    bool EndMatrix(u32 stage, u32 neededPads) {
        const bool isComplete = m_padCount == neededPads && m_neededPads == neededPads;
        m_padCount = 0;
        return isComplete && stage == m_firstStage + neededPads;
    }

    const DWORD* m_token;
    const DWORD* m_nextInstruction = nullptr;
    u8   m_version;
    u32  m_weight = 0;                       // sum of GetWeight so far
    u32  m_padCount = 0;                     // "pad" instructions of the current matrix so far
    u32  m_neededPads = 0;                   // "pad" instructions that the current matrix needs
    u32  m_firstStage = 0;
    ShaderCode& m_shader;
};

} // namespace

bool ShaderRead(const DWORD* code, bool isPixelShader, ShaderCode& shader) {
    u8 version = code ? GetVersionBit(code[0]) : 0;
    if (!version || isPixelShader != bool(version & Ps))
        return false;
    shader = {};
    shader.version = code[0] & 0xFFFF;
    shader.isPixelShader = isPixelShader;
    return ShaderReader(code, version, shader).Read();
}

u32 ShaderCountRows(u16 opcode, u32 sourceIndex) {
    if (sourceIndex != 1)
        return 1;
    switch (opcode) {
    case OpM4x4: case OpM3x4: return 4;
    case OpM4x3: case OpM3x3: return 3;
    case OpM3x2: return 2;
    }
    return 1;
}

s32 VertexLocation(u32 usage, u32 usageIndex) {
    if (usage == D3DDECLUSAGE_TEXCOORD)
        return usageIndex < 8 ? s32(LocationCoordinate0 + usageIndex) : -1;
    if (usage == D3DDECLUSAGE_COLOR)
        return usageIndex < 2 ? s32(LocationColor0 + usageIndex) : -1;
    if (usageIndex)
        return -1;
    switch (usage) {
    case D3DDECLUSAGE_POSITION: return LocationPosition;
    case D3DDECLUSAGE_BLENDWEIGHT: return LocationBlendWeight;
    case D3DDECLUSAGE_BLENDINDICES: return LocationBlendIndices;
    case D3DDECLUSAGE_NORMAL: return LocationNormal;
    case D3DDECLUSAGE_TANGENT: return LocationTangent;
    case D3DDECLUSAGE_BINORMAL: return LocationBinormal;
    }
    return -1;
}
