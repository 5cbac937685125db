#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Base/rtl/Log.h"
#include "Engine/Dx9/DxTokens.h"
#include "Host/Direct3D/D3DTypes.h"

#include <algorithm>
#include <bit>

using namespace DxToken;

namespace {

// Write masks: the components of the result that an instruction sets.
enum Mask : u32 { X = 1, Y = 2, Z = 4, W = 8, XY = 3, ZW = 12, XYZ = 7, XYZW = 15 };
constexpr u32 IDENTITY = 0xE4, REVERSED = 0x27, W_FOR_Z = 0xF4;     // swizzles: two bits for each component

// A parameter that an instruction reads: a register with a swizzle and a sign.
struct Source {
    u32 token = 0;

    constexpr Source operator-() const { return {token ^ 0x1000000}; }
    constexpr Source Reversed() const { return {(token & ~0xFF0000u) | REVERSED << 16}; }
};
// A register without a swizzle, as the destination of an instruction.
struct Register {
    u32 token = 0;

    constexpr explicit operator bool() const { return token != 0; }
    constexpr operator Source() const { return Swizzle(IDENTITY); }
    constexpr Source Swizzle(u32 swizzle) const { return {token | swizzle << 16}; }
    constexpr Source AllX() const { return Swizzle(0x00); }
    constexpr Source AllY() const { return Swizzle(0x55); }
    constexpr Source AllZ() const { return Swizzle(0xAA); }
    constexpr Source AllW() const { return Swizzle(0xFF); }
    constexpr Source operator-() const { return -Source(*this); }
    constexpr Register Row(u32 row) const { return {token + row}; }
};
constexpr Register MakeRegister(u32 type, u32 number) { return {0x80000000 | type << 28 | number}; }
constexpr Register Temporary(u32 number) { return MakeRegister(0, number); }
constexpr Register Input(u32 number) { return MakeRegister(1, number); }
constexpr Register Constant(u32 number) { return MakeRegister(2, number); }
constexpr Register ADDRESS = MakeRegister(3, 0), OUT_POSITION = MakeRegister(4, 0), OUT_FOG = MakeRegister(4, 1);
constexpr Register OutColor(u32 number) { return MakeRegister(5, number); }
constexpr Register OutCoord(u32 number) { return MakeRegister(6, number); }

// The inputs, as they are declared in the generated shaders.
constexpr Register POSITION = Input(0), BLEND_INDEX = Input(1), NORMAL = Input(2), TANGENT = Input(3),
                   BINORMAL = Input(4), DIFFUSE = Input(5);
constexpr Register TexCoord(u32 set) { return Input(7 + set); }

// Literals get their registers at the end. Until then, their register numbers start here.
constexpr u32 FIRST_LITERAL = 512;
constexpr u32 COLOR_COUNT = 2;
constexpr u32 REGISTER_COUNT = 96;                // available on every device

class ShaderGenState {
public:
    ShaderGenState(const Dx9ShaderKey& key, u32 maxBones, std::vector<u32>& tokens,
                   std::vector<Dx9ConstantBinding>& bindings)
        : m_key(key), m_isSkinned(key.format & GR_FVF_BLEND_INDEX), m_maxBones(maxBones), m_tokens(tokens),
          m_bindings(bindings) {}

    // Writes the code of the whole shader. A stored program replaces the generated calculations. Returns false if there
    // aren't enough registers.
    bool Run(const DxStoredProgram* stored) {
        m_tokens.assign(1, VS_1_1);
        m_bindings.clear();
        if (m_isSkinned) {
            // Each bone takes three registers. The vertex contains the bone index in the first byte of a colour. This
            // is the blue component, which shaders read as index / 255 in z. Multiplied by 768, it is slightly more
            // than index * 3, and the address register rounds it down.
            Temp offset(*this);
            Emit(MUL, offset, X, BLEND_INDEX.AllZ(), Literal(768));
            Emit(MOV, ADDRESS, X, offset.AllX());
        }
        if (stored) {
            Link(*stored);
        } else {
            UnpackFrame();
            WritePosition();
            WriteColors();
            WriteCoords();
            WriteFog(OUT_FOG);
        }
        m_tokens.push_back(END);
        // Declarations and literals are inserted at the beginning of the code.
        bool fits = AssignLiteralRegisters();
        Declare();
        DefineLiterals();
        return fits;
    }

private:
    // A temporary register that is free again at the end of the block.
    struct Temp : Register {
        explicit Temp(ShaderGenState& generator) : Register(generator.AllocTemporary()), owner(generator) {}
        ~Temp() { owner.m_usedTemporaries &= ~(1u << (token & NUMBER)); }
        Temp(const Temp&) = delete;
        ShaderGenState& owner;
    };

    Register AllocTemporary() {
        u32 number = u32(std::countr_one(m_usedTemporaries));
        ASSERT(number < 32);
        m_usedTemporaries |= 1u << number;
        return Temporary(number);
    }

    void Emit(Opcode opcode, Register result, Mask mask, Source a, Source b = {}, Source c = {}) {
        m_tokens.push_back(opcode);
        m_tokens.push_back(result.token | u32(mask) << 16);
        for (Source source : {a, b, c})
            if (source.token)
                AddParameter(source.token);
    }
    void AddParameter(u32 token) {
        if ((token & NUMBER) >= FIRST_LITERAL)
            m_literalUses.push_back(u32(m_tokens.size()));
        if ((token & TYPE) == TYPE_INPUT)
            m_readInputs |= 1u << (token & NUMBER);
        m_tokens.push_back(token);
    }

    Source Literal(f32 value) {
        auto found = std::find(m_literals.begin(), m_literals.end(), value);
        if (found == m_literals.end())
            found = m_literals.insert(found, value);
        return {Constant(FIRST_LITERAL + u32(found - m_literals.begin())).token};
    }

    // Assigns a register to each group of four literals. Returns false if there aren't enough registers. Literals must
    // not overlap the bones.
    bool AssignLiteralRegisters() {
        for (u32 use : m_literalUses) {
            u32 index = (m_tokens[use] & NUMBER) - FIRST_LITERAL;
            m_tokens[use] = Constant(m_nextRegister + index / 4).Swizzle(index % 4 * 0x55).token;
        }
        u32 end = m_nextRegister + u32(m_literals.size() + 3) / 4;
        return m_nextRegister <= DX9_BONE_REGISTER && end <= (m_isSkinned ? DX9_BONE_REGISTER : REGISTER_COUNT);
    }
    void DefineLiterals() {
        std::vector<u32> definitions;
        m_literals.resize((m_literals.size() + 3) & ~size_t(3));
        for (size_t i = 0; i < m_literals.size(); i += 4) {
            definitions.insert(definitions.end(), {DEF, Constant(m_nextRegister + u32(i / 4)).token | XYZW << 16});
            for (u32 k = 0; k < 4; ++k)
                definitions.push_back(std::bit_cast<u32>(m_literals[i + k]));
        }
        m_tokens.insert(m_tokens.begin() + 1, definitions.begin(), definitions.end());
    }

    // Returns the first register of a constant, which is assigned when the constant is first used.
    Register UseConstant(u32 id, u32 count = 1) {
        if (!m_registers[id]) {
            u32 first = id == DX9_BONES ? DX9_BONE_REGISTER : m_nextRegister;
            if (id != DX9_BONES)
                m_nextRegister += count;
            m_bindings.push_back({id, u16(first), u16(count)});
            m_registers[id] = Constant(first);
        }
        return m_registers[id];
    }

    // Returns the first of the three registers with the matrix that transforms the vertex to the world.
    Register WorldMatrix() {
        return m_isSkinned ? Register{UseConstant(DX9_BONES, 3 * m_maxBones).token | RELATIVE}
                           : UseConstant(DX9_WORLD, 3);
    }

    // Declares all inputs that the vertices have, and all others that the code reads. The latter read as 0.
    void Declare() {
        std::vector<u32> declarations;
        auto declare = [&](bool isPresent, u32 usage, u32 usageIndex, Register input) {
            if (isPresent || m_readInputs >> (input.token & NUMBER) & 1)
                declarations.insert(declarations.end(),
                                    {DCL, PARAMETER | usage | usageIndex << 16, input.token | XYZW << 16});
        };
        FvfWord format = m_key.format;
        declare(true, D3DDECLUSAGE_POSITION, 0, POSITION);
        declare(m_isSkinned, D3DDECLUSAGE_BLENDINDICES, 0, BLEND_INDEX);
        declare(format & (GR_FVF_NORMAL | GR_FVF_PACKED_FRAME), D3DDECLUSAGE_NORMAL, 0, NORMAL);
        declare(format & (GR_FVF_TANGENT | GR_FVF_PACKED_FRAME), D3DDECLUSAGE_TANGENT, 0, TANGENT);
        declare(format & (GR_FVF_BINORMAL | GR_FVF_PACKED_FRAME), D3DDECLUSAGE_BINORMAL, 0, BINORMAL);
        declare(format & GR_FVF_DIFFUSE, D3DDECLUSAGE_COLOR, 0, DIFFUSE);
        for (u32 set = 0; set < GrFvfGetTexSetCount(format); ++set)
            declare(true, D3DDECLUSAGE_TEXCOORD, set, TexCoord(set));
        m_tokens.insert(m_tokens.begin() + 1, declarations.begin(), declarations.end());
    }

    // Converts the vectors of a packed tangent frame from the range 0 to 1 to the range -1 to 1.
    void UnpackFrame() {
        if (!(m_key.format & GR_FVF_PACKED_FRAME))
            return;
        for (auto [vector, input] : {std::pair(&m_tangent, TANGENT), {&m_binormal, BINORMAL}, {&m_normal, NORMAL}}) {
            *vector = AllocTemporary();
            Emit(MAD, *vector, XYZ, input, Literal(2), Literal(-1));
        }
    }

    void WritePosition() {
        const bool needsDepth = std::any_of(m_key.texWords, m_key.texWords + m_key.texWordCount,
                                            [](u32 texWord) { return (texWord & DX9_TEX_VECTOR) == DX9_TEX_DEPTH; });
        const bool isFarPlane = m_key.outputs & DX9_OUT_FAR_PLANE;
        // Shaders can't read their outputs, so a position that is needed again has to be in a temporary register.
        const bool isReadAgain = needsDepth || isFarPlane;
        m_clip = isReadAgain ? AllocTemporary() : OUT_POSITION;
        if (m_isSkinned)
            Emit(M4X4, m_clip, XYZW, WorldPosition(), UseConstant(DX9_VIEW_PROJ, 4));
        else
            Emit(M4X4, m_clip, XYZW, POSITION, UseConstant(DX9_WORLD_VIEW_PROJ, 4));
        // The depth is z / w. With w in place of z, it is 1: the vertex is on the far plane.
        if (isReadAgain)
            Emit(MOV, OUT_POSITION, XYZW, m_clip.Swizzle(isFarPlane ? W_FOR_Z : IDENTITY));
    }

    // Scales a vector to length 1. Its w becomes 1 / the previous length.
    void Normalize(Register vector) {
        Emit(DP3, vector, W, vector, vector);
        Emit(RSQ, vector, W, vector.AllW());
        Emit(MUL, vector, XYZ, vector, vector.AllW());
    }

    // The following functions return vectors that several outputs may need. The first call computes the vector, and
    // later calls return the same register.
    template <typename Compute>
    Register ComputeOnce(Register& cachedResult, Compute compute) {
        if (!cachedResult) {
            Register result = AllocTemporary();
            compute(result);
            cachedResult = result;
        }
        return cachedResult;
    }

    Register WorldPosition() {
        return ComputeOnce(m_worldPosition, [&](Register result) {
            Emit(M4X3, result, XYZ, POSITION, WorldMatrix());
            Emit(MOV, result, W, Literal(1));
        });
    }
    Register ViewPosition() {
        return ComputeOnce(m_viewPosition, [&](Register result) {
            if (m_isSkinned)
                Emit(M4X3, result, XYZ, WorldPosition(), UseConstant(DX9_VIEW, 3));
            else
                Emit(M4X3, result, XYZ, POSITION, UseConstant(DX9_WORLD_VIEW, 3));
            Emit(MOV, result, W, Literal(1));
        });
    }
    Register WorldNormal() {
        return ComputeOnce(m_worldNormal, [&](Register result) {
            Emit(M3X3, result, XYZ, m_normal, WorldMatrix());
            Normalize(result);
        });
    }
    Register ViewNormal() {
        return ComputeOnce(m_viewNormal, [&](Register result) {
            if (m_isSkinned)
                Emit(M3X3, result, XYZ, WorldNormal(), UseConstant(DX9_VIEW, 3));
            else
                Emit(M3X3, result, XYZ, m_normal, UseConstant(DX9_WORLD_VIEW, 3));
            Normalize(result);
        });
    }
    Register TangentNormal() {
        return ComputeOnce(m_tangentNormal, [&](Register result) {
            Emit(MOV, result, XY, Literal(0));
            Emit(MOV, result, ZW, Literal(1));
        });
    }
    Register CameraDirection() {                  // from the vertex to the camera, in the world
        return ComputeOnce(m_cameraDirection, [&](Register result) {
            Emit(ADD, result, XYZ, UseConstant(DX9_CAMERA_POSITION), -WorldPosition());
            Normalize(result);
        });
    }
    Register HalfVector() {                       // between the directions to the camera and to the light
        return ComputeOnce(m_halfVector, [&](Register result) {
            Emit(ADD, result, XYZ, CameraDirection(), -UseConstant(DX9_LIGHT_DIR_DIR));
            Normalize(result);
        });
    }

    // Transforms a vector from the world to the object. The transposed world matrix does this, because the matrix only
    // rotates and scales uniformly.
    void WorldToObject(Register result, Register vector) {
        Register world = WorldMatrix();
        Emit(MUL, result, XYZW, vector.AllX(), world);
        Emit(MAD, result, XYZW, vector.AllY(), world.Row(1), result);
        Emit(MAD, result, XYZW, vector.AllZ(), world.Row(2), result);
    }
    void WorldToTangent(Register result, Register worldVector, bool isNegated) {
        Temp object(*this);
        WorldToObject(object, worldVector);
        Source source = isNegated ? -object : Source(object);
        Emit(DP3, result, X, m_tangent, source);
        Emit(DP3, result, Y, m_binormal, source);
        Emit(DP3, result, Z, m_normal, source);
        Normalize(result);
    }

    // The vertex colours, which are the sum of all lights.

    void WriteColors() {
        const u32 outputs = m_key.outputs;
        const bool hasFirst = outputs & (DX9_OUT_COLOR | DX9_OUT_ALL_AND_SHADE);
        const bool hasSecond = outputs & (DX9_OUT_SECOND_COLOR | DX9_OUT_ALL_AND_SHADE);
        const bool hasNormal = m_key.format & (GR_FVF_NORMAL | GR_FVF_PACKED_FRAME);
        if (!hasFirst && !hasSecond)
            return;
        if (m_key.format & GR_FVF_DIFFUSE)
            WriteUnlitColors(DIFFUSE, hasFirst, hasSecond);
        else if (!hasNormal)
            WriteUnlitColors(Literal(1), hasFirst, hasSecond);
        else if (outputs & DX9_OUT_ALL_AND_SHADE)
            WriteAllAndShade();
        else
            WriteLitColors(hasFirst, hasSecond);
    }

    // Calculates how much the surface is turned towards the camera, if the material requires it (see LimitLight).
    void ComputeViewAngle() {
        if (!(m_key.outputs & DX9_OUT_VIEW_ANGLE))
            return;
        m_viewAngle = AllocTemporary();
        Emit(DP3, m_viewAngle, X, CameraDirection(), WorldNormal());
    }

    void WriteUnlitColors(Source color, bool hasFirst, bool hasSecond) {
        if (hasFirst)
            Emit(MOV, OutColor(0), XYZW, color);
        if (hasSecond)
            Emit(MOV, OutColor(1), XYZW, color);
    }

    // The second colour, if there is one, has the ambient light and all lights except the first directional light,
    // which is in the first colour. Without a second colour, the first one has everything.
    void WriteLitColors(bool hasFirst, bool hasSecond) {
        ComputeViewAngle();
        Temp firstColor(*this), secondColor(*this);
        Register otherLights = hasSecond ? secondColor : firstColor;
        if (hasFirst && hasSecond)
            Emit(MOV, firstColor, XYZW, Literal(0));
        Emit(MOV, otherLights, XYZW, UseConstant(DX9_LIGHT_AMBIENT));
        if (hasFirst && m_key.directionalLights > 0)
            AddDirectional(0, firstColor);
        for (u32 i = 1; i < m_key.directionalLights; ++i)
            AddDirectional(i, otherLights);
        for (u32 i = 0; i < m_key.pointLights; ++i)
            AddPoint(i, otherLights);
        if (hasFirst)
            WriteFirstColor(firstColor, secondColor, hasSecond);
        if (hasSecond) {
            WriteScaled(OutColor(1), XYZ, secondColor);
            Emit(MOV, OutColor(1), W, Literal(1));
        }
    }

    // The second colour has the ambient light and the point lights. The first one has the directional lights as well.
    void WriteAllAndShade() {
        Temp sum(*this);
        Emit(MOV, sum, XYZ, UseConstant(DX9_LIGHT_AMBIENT));
        Emit(MOV, sum, W, Literal(1));
        for (u32 i = 0; i < m_key.pointLights; ++i)
            AddPoint(i, sum);
        Emit(MOV, OutColor(1), XYZW, sum);
        for (u32 i = 0; i < m_key.directionalLights; ++i)
            AddDirectional(i, sum);
        Emit(MOV, OutColor(0), XYZW, sum);
    }

    // Writes a colour, or half of it if the material requires it.
    void WriteScaled(Register result, Mask mask, Source color) {
        if (m_key.outputs & DX9_OUT_HALVE)
            Emit(MUL, result, mask, color, Literal(0.5f));
        else
            Emit(MOV, result, mask, color);
    }

    // Writes the first vertex colour. If there is a second one, the pixel shader adds both. The alpha of the second one
    // is 1, and that of the first one stays 0, because directional lights have none.
    void WriteFirstColor(Register firstColor, Register secondColor, bool hasSecond) {
        if (!hasSecond) {
            WriteScaled(OutColor(0), XYZ, firstColor);
            Emit(MOV, OutColor(0), W, Literal(1));
            return;
        }
        // Negative lights only exist to darken other lights, so a single light is never negative.
        const bool isSingleLight = m_key.directionalLights + m_key.pointLights == 1;
        if (isSingleLight) {
            WriteScaled(OutColor(0), XYZW, firstColor);
            return;
        }
        // Negative lights can make the second colour negative. The device replaces it with 0, and the sum would be too
        // bright. To avoid this, add the negative part to the first colour.
        Temp color(*this);
        Emit(MIN, color, XYZW, secondColor, Literal(0));
        Emit(ADD, color, XYZW, firstColor, color);
        WriteScaled(OutColor(0), XYZW, color);
    }

    // Multiplies the light by the view angle if the material requires it. Otherwise, only removes negative light.
    void LimitLight(Register light, Mask mask, Source value) {
        if (m_viewAngle)
            Emit(MUL, light, mask, value, m_viewAngle.AllX());
        else
            Emit(MAX, light, mask, value, Literal(0));
    }

    void AddDirectional(u32 i, Register sum) {
        Temp light(*this);
        Emit(DP3, light, X, WorldNormal(), -UseConstant(DX9_LIGHT_DIR_DIR + i));
        if (m_key.outputs & DX9_OUT_WRAP) {
            Emit(MAD, light, X, light.AllX(), Literal(0.5f), Literal(0.5f));
            Emit(MUL, light, X, light.AllX(), light.AllX());
        }
        LimitLight(light, X, light.AllX());
        Emit(MAD, sum, XYZW, light.AllX(), UseConstant(DX9_LIGHT_DIR_DIFFUSE + i), sum);
    }

    // Adds the light of a point light: brightness / distance, or nothing beyond its range.
    void AddPoint(u32 i, Register sum) {
        const Register position = UseConstant(DX9_LIGHT_PT_POS + i), color = UseConstant(DX9_LIGHT_PT_DIFFUSE + i);
        const Source brightness = position.AllW(), range = color.AllW();
        Temp toLight(*this), light(*this), isInRange(*this);
        Emit(ADD, toLight, XYZW, position, -WorldPosition());
        Normalize(toLight);
        Emit(DP3, light, XYZW, WorldNormal(), toLight);
        LimitLight(light, XYZW, light);
        Emit(MUL, light, XYZW, light, toLight.AllW());        // toLight.w is 1 / distance
        Emit(RCP, toLight, W, toLight.AllW());                // now it is the distance
        Emit(MUL, light, XYZW, light, brightness);
        Emit(SLT, isInRange, X, toLight.AllW(), range);       // 1 or 0
        Emit(MUL, light, XYZW, light, isInRange.AllX());
        Emit(MAD, sum, XYZW, light, color, sum);
    }

    // Texture coordinates

    // Writes a texture coordinate for each stage. Some of them are passed to the pixel shader as colours, which are
    // counted separately.
    void WriteCoords() {
        u32 coordIndex = 0, colorIndex = 0;
        for (u32 stage = 0; stage < m_key.texWordCount; ++stage) {
            const u32 texWord = m_key.texWords[stage];
            if (texWord == DX9_TEX_NONE) {
                // Without a pixel shader, each stage reads the texture coordinate with the stage's own number. No
                // coordinates are passed as colours then, so `coordIndex` is the same as `stage`.
                Emit(MOV, OutCoord(stage), XY, Literal(0));
                ++coordIndex;
            } else if (!(texWord & DX9_TEX_TO_COLOR)) {
                WriteCoord(stage, texWord, OutCoord(coordIndex));
                ++coordIndex;
            } else if (colorIndex < COLOR_COUNT) {
                WriteCoord(stage, texWord, OutColor(colorIndex));
                ++colorIndex;
            }
        }
    }

    // result = 2 * (vector * normal) * normal - vector
    void Reflect(Register result, Source vector, Register normal) {
        Temp doubled(*this);
        Emit(DP3, doubled, XYZW, -vector, normal);
        Emit(ADD, doubled, XYZW, doubled, doubled);
        Emit(MAD, result, XYZ, -doubled, normal, -vector);
    }

    // Converts clip space to the coordinates of a texture that covers the screen.
    void MapToScreen(Register result, Source position) {
        Temp screen(*this);
        Emit(MOV, screen, XYZW, position);
        Emit(MAD, result, X, screen.AllX(), Literal(0.5f), Literal(0.5f));
        Emit(MAD, result, Y, -screen.AllY(), Literal(0.5f), Literal(0.5f));
    }

    // Multiplies a texture coordinate by the matrix of its stage.
    void TransformCoord(Register result, Source coord, u32 stage, bool isFlat, bool needsThird) {
        Register matrix = UseConstant(DX9_TEX_TRANS + stage, 3);
        Temp input(*this);
        Emit(MOV, input, isFlat ? XY : XYZ, coord);
        Emit(MOV, input, isFlat ? ZW : W, Literal(1));
        Emit(DP4, result, X, input, matrix);
        Emit(DP4, result, Y, input, matrix.Row(1));
        if (needsThird)
            Emit(DP4, result, ZW, input, matrix.Row(2));
    }

    // Returns the components of a coordinate that matter.
    static Mask GetCoordMask(u32 texWord) {
        if (texWord & DX9_TEX_PROJECTED)
            return XYZW;
        if (texWord & (DX9_TEX_SCREEN | DX9_TEX_TRANSFORM_2D))
            return XY;
        const u32 source = texWord & DX9_TEX_SOURCE, space = texWord & DX9_TEX_SPACE;
        const bool isDirection = source == DX9_TEX_HALF || source == DX9_TEX_LIGHT ||
                                 (source == DX9_TEX_EYE && space == DX9_TEX_TANGENT_SPACE);
        return isDirection || texWord & DX9_TEX_THREE ? XYZ : XY;
    }

    // Writes the coordinate that `texWord` describes: one of the vertex's texture coordinates, or a calculated vector.
    // The coordinate can also be reflected, mapped to the screen and transformed.
    void WriteCoord(u32 stage, u32 texWord, Register result) {
        const u32 source = texWord & DX9_TEX_SOURCE;
        const bool isColor = texWord & DX9_TEX_TO_COLOR;
        const bool isFromVertex = source < DX9_TEX_EYE;
        if (isFromVertex && source >= GrFvfGetTexSetCount(m_key.format)) {
            Emit(MOV, result, isColor ? XYZW : XY, Literal(0));
            return;
        }
        const Mask mask = GetCoordMask(texWord);
        Temp computed(*this);
        Source value = isFromVertex ? Source(TexCoord(source)) : GetVector(texWord & DX9_TEX_VECTOR, computed);
        if (texWord & DX9_TEX_REFLECTED) {
            Reflect(computed, value, GetNormal(texWord & DX9_TEX_SPACE));
            value = computed;
        }
        if (texWord & DX9_TEX_SCREEN) {
            MapToScreen(computed, value);
            value = computed;
        }
        if (texWord & (DX9_TEX_TRANSFORM_2D | DX9_TEX_TRANSFORM_3D)) {
            const bool needsThird = mask != XY;
            TransformCoord(computed, value, stage, texWord & DX9_TEX_TRANSFORM_2D, needsThird);
            value = computed;
        }
        if (!isColor) {
            Emit(MOV, result, mask, value);
            return;
        }
        // The components of colours are from 0 to 1, not from -1 to 1.
        if (texWord & DX9_TEX_REVERSED)
            value = value.Reversed();
        Emit(MAD, result, XYZW, value, Literal(0.5f), Literal(0.5f));
    }

    Register GetNormal(u32 space) {
        switch (space) {
            case DX9_TEX_TANGENT_SPACE: return TangentNormal();
            case DX9_TEX_VIEW_SPACE:    return ViewNormal();
            case DX9_TEX_WORLD_SPACE:   return WorldNormal();
            default:                    return m_normal;
        }
    }

    // Returns the vector that a texture coordinate is made from. It may be computed in the register `computed`.
    Source GetVector(u32 vector, Register computed) {
        const u32 source = vector & DX9_TEX_SOURCE, space = vector & DX9_TEX_SPACE;
        switch (vector) {
            case DX9_TEX_EYE | DX9_TEX_TANGENT_SPACE:
                WorldToTangent(computed, CameraDirection(), true);    // from the camera to the vertex
                return computed;
            case DX9_TEX_EYE | DX9_TEX_VIEW_SPACE:
                Emit(DP3, computed, W, ViewPosition(), ViewPosition());
                Emit(RSQ, computed, W, computed.AllW());
                Emit(MUL, computed, XYZ, -ViewPosition(), computed.AllW());
                return computed;
            case DX9_TEX_EYE | DX9_TEX_WORLD_SPACE:
                return CameraDirection();
            case DX9_TEX_HALF | DX9_TEX_TANGENT_SPACE:
                WorldToTangent(computed, HalfVector(), false);
                return computed;
            case DX9_TEX_HALF | DX9_TEX_VIEW_SPACE:
                Emit(M3X3, computed, XYZ, HalfVector(), UseConstant(DX9_VIEW, 3));
                return computed;
            case DX9_TEX_HALF | DX9_TEX_WORLD_SPACE:
                return HalfVector();
            case DX9_TEX_LIGHT: {
                Temp light(*this);
                Emit(MOV, light, XYZW, -UseConstant(DX9_LIGHT_DIR_DIR));
                WorldToObject(computed, light);
                return computed;
            }
            case DX9_TEX_LIGHT | DX9_TEX_TANGENT_SPACE: {
                Temp light(*this);
                Emit(MOV, light, XYZW, -UseConstant(DX9_LIGHT_DIR_DIR));
                WorldToTangent(computed, light, false);
                return computed;
            }
            case DX9_TEX_LIGHT | DX9_TEX_WORLD_SPACE:
                Emit(MOV, computed, XYZW, -UseConstant(DX9_LIGHT_DIR_DIR));
                return computed;
            case DX9_TEX_POSITION:
            case DX9_TEX_POSITION | DX9_TEX_TANGENT_SPACE:
                return POSITION;
            case DX9_TEX_POSITION | DX9_TEX_VIEW_SPACE:
                return ViewPosition();
            case DX9_TEX_POSITION | DX9_TEX_WORLD_SPACE:
                return WorldPosition();
            case DX9_TEX_NORMAL:
            case DX9_TEX_NORMAL | DX9_TEX_TANGENT_SPACE:
            case DX9_TEX_NORMAL | DX9_TEX_VIEW_SPACE:
            case DX9_TEX_NORMAL | DX9_TEX_WORLD_SPACE:
                return GetNormal(space);
            case DX9_TEX_DEPTH:
                Emit(RCP, computed, Y, m_clip.AllW());
                Emit(MUL, computed, X, m_clip.AllZ(), computed.AllY());
                return computed;
            default:
                LogPrintf(LOG_ERROR, "Unhandled vector / space combination %u, %u.", source, space >> 4);
                return Literal(0);
        }
    }

    // Writes the fog factor: 1 without fog, 0 where only fog is visible.
    void WriteFog(Register result) {
        if (m_key.fog == Dx9Fog::None)
            return;
        Temp temporary(*this);
        Register viewPosition = m_viewPosition;
        if (!viewPosition) {
            Register matrix = m_isSkinned ? UseConstant(DX9_VIEW, 3) : UseConstant(DX9_WORLD_VIEW, 3);
            Emit(DP4, temporary, Z, m_isSkinned ? WorldPosition() : POSITION, matrix.Row(2));
            viewPosition = temporary;
        }
        // The factor is (end - depth) / (end - start).
        // The constant has 1 / (end - start) in z and end / (end - start) in w.
        const Register fogParams = UseConstant(DX9_FOG_PARAMS);
        if (m_key.fog == Dx9Fog::Plain)
            Emit(MAD, result, XYZW, -viewPosition.AllZ(), fogParams.AllZ(), fogParams.AllW());
        else
            WriteFogAndHaze(result, viewPosition.AllZ(), fogParams);
    }

    // The haze is densest at the ground, and gets thinner above it. z points down, so the ground is at the larger z,
    // `end`. The result is the smaller of the fog factor and the haze factor, but never less than a limit that is 1 at
    // the camera and decreases with the depth.
    void WriteFogAndHaze(Register result, Source depth, Register fogParams) {
        Temp factors(*this);
        const Register hazeParams = UseConstant(DX9_HAZE_HEIGHT);
        // x: fog, as in WriteFog
        Emit(MAD, factors, X, -depth, fogParams.AllZ(), fogParams.AllW());
        // y: haze, (end - z) / (end - start)
        Emit(MAD, factors, Y, -WorldPosition().AllZ(), hazeParams.AllZ(), hazeParams.AllW());
        // z: limit, 1 - depth / (2 * (end - start))
        Emit(MOV, factors, W, Literal(1));
        Emit(MAD, factors, Z, -depth, hazeParams.AllY(), factors.AllW());
        Emit(MIN, factors, X, factors.AllX(), factors.AllY());
        Emit(MAX, result, XYZW, factors.AllX(), factors.AllZ());
    }

    // Stored programs

    // Returns the register for a constant of a stored program. Literals are defined in the code.
    Register AssignRegister(const DxStoredProgram::Constant& constant) {
        if (constant.id < DX9_BUILT_IN_COUNT)
            return UseConstant(constant.id, constant.rows).Row(constant.row);
        const Register newRegister = Constant(m_nextRegister);
        if (constant.id == DxStoredProgram::LITERAL) {
            m_tokens.insert(m_tokens.end(), {DEF, newRegister.token | WRITE_MASK});
            for (f32 value : constant.values)
                m_tokens.push_back(std::bit_cast<u32>(value));
        } else {
            m_bindings.push_back({constant.id, u16(m_nextRegister), 1});
        }
        ++m_nextRegister;
        return newRegister;
    }

    // Writes the code for a macro. Vectors from earlier macros can't be reused, because the program may have
    // overwritten their registers.
    void ExpandMacro(u32 macro, u32 temporaries, Register result) {
        m_usedTemporaries = temporaries;
        m_worldPosition = m_viewPosition = m_worldNormal = m_viewNormal = m_cameraDirection = {};
        switch (macro) {
            case DxStoredProgram::FOG:
                WriteFog(result);
                break;
            case DxStoredProgram::COORDINATES:
                UnpackFrame();
                WriteCoords();
                break;
            case DxStoredProgram::WORLD_POSITION:
                Emit(MOV, result, XYZW, WorldPosition());
                break;
            case DxStoredProgram::WORLD_NORMAL:
                UnpackFrame();
                Emit(MOV, result, XYZW, WorldNormal());
                break;
        }
    }

    // In stored programs, the numbers of two inputs are higher by 1 than in generated shaders.
    static u32 RenumberInput(u32 token) {
        constexpr u32 storedBlendIndex = 2, storedNormal = 3;
        const u32 number = token & NUMBER;
        return number == storedBlendIndex || number == storedNormal ? token - 1 : token;
    }

    // Copies the code of a stored program. Its constants get new registers, and its macros are expanded.
    void Link(const DxStoredProgram& program) {
        std::vector<Register> constants;
        for (const DxStoredProgram::Constant& constant : program.constants)
            constants.push_back(AssignRegister(constant));
        size_t position = 0;
        const auto readToken = [&] {
            ASSERT(position < program.code.size());
            return program.code[position++];
        };
        while (position < program.code.size()) {
            const u32 token = readToken();
            const bool isMacro = token >= DxStoredProgram::FOG && token <= DxStoredProgram::WORLD_NORMAL;
            if (isMacro) {
                const u32 temporaries = readToken();
                const bool hasResult = token != DxStoredProgram::COORDINATES;
                const u32 result = hasResult ? readToken() & ~WRITE_MASK : 0;
                ExpandMacro(token, temporaries, {result});
            } else if (token & PARAMETER) {
                AddParameter(RenumberParameter(token, constants));
            } else {
                // An instruction or a comment. Comments are left out with their text.
                ASSERT(token != DEF);
                position += CountDataTokens(token);
                if ((token & 0xFFFF) != COMMENT)
                    m_tokens.push_back(token);
            }
        }
    }

    // Converts a parameter of a stored program. `constants` has the new registers of its constants.
    static u32 RenumberParameter(u32 token, const std::vector<Register>& constants) {
        switch (token & TYPE) {
            case TYPE_CONSTANT: {
                const u32 number = token & NUMBER;
                ASSERT(number < constants.size());
                return (token & ~NUMBER) | (constants[number].token & NUMBER);
            }
            case TYPE_INPUT:
                return RenumberInput(token);
            default:
                return token;
        }
    }

    const Dx9ShaderKey& m_key;
    const bool m_isSkinned;
    const u32  m_maxBones;
    std::vector<u32>& m_tokens;
    std::vector<Dx9ConstantBinding>& m_bindings;

    // By Dx9Constant: the first register, or 0 if the constant isn't used.
    Register m_registers[DX9_BUILT_IN_COUNT];
    u32 m_nextRegister = 0;                       // the first free constant register
    std::vector<f32> m_literals;
    std::vector<u32> m_literalUses;               // indices in m_tokens
    u32 m_usedTemporaries = 0;                    // bit n: temporary n
    u32 m_readInputs = 0;                         // bit n: input n is read

    Register m_normal = NORMAL, m_tangent = TANGENT, m_binormal = BINORMAL;
    Register m_clip, m_viewAngle;
    Register m_worldPosition, m_viewPosition, m_worldNormal, m_viewNormal, m_tangentNormal, m_cameraDirection,
        m_halfVector;
};

}  // namespace

bool Dx9ShaderGenerate(const Dx9ShaderKey& key, u32 maxBones, std::vector<u32>& tokens,
                       std::vector<Dx9ConstantBinding>& bindings, const DxStoredProgram* stored) {
    ASSERT(key.texWordCount <= DX9_MAX_TEX_WORDS);
    return ShaderGenState(key, maxBones, tokens, bindings).Run(stored);
}
