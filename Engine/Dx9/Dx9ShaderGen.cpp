#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Base/rtl/Log.h"
#include "Engine/Dx9/DxTokens.h"

#include <algorithm>
#include <bit>

using namespace DxToken;

namespace {

// The write masks of results
enum Mask : u32 { X = 1, Y = 2, Z = 4, W = 8, XY = 3, ZW = 12, XYZ = 7, XYZW = 15 };
constexpr u32 IDENTITY = 0xE4, REVERSED = 0x27, W_FOR_Z = 0xF4;     // swizzles: two bits for each component

// A parameter of an instruction. The shader's bytecode has the same form for registers as for what is read from them.
struct Source {
    u32 token = 0;

    constexpr Source operator-() const { return {token ^ 0x1000000}; }
};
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
constexpr Register Make(u32 type, u32 number) { return {0x80000000 | type << 28 | number}; }
constexpr Register Temporary(u32 number) { return Make(0, number); }
constexpr Register Input(u32 number) { return Make(1, number); }
constexpr Register Constant(u32 number) { return Make(2, number); }
constexpr Register ADDRESS = Make(3, 0), OUT_POSITION = Make(4, 0), OUT_FOG = Make(4, 1);
constexpr Register OutColor(u32 number) { return Make(5, number); }
constexpr Register OutCoord(u32 number) { return Make(6, number); }

constexpr Register POSITION = Input(0), BLEND_INDEX = Input(1), NORMAL = Input(2), TANGENT = Input(3),
                   BINORMAL = Input(4), DIFFUSE = Input(5);

// Literals get their registers when all is written; until then their numbers start here.
constexpr u32 LITERAL = 512;
constexpr u32 COLORS = 2;
constexpr u32 REGISTERS = 96;                     // that every device has

class ShaderGenState {
public:
    ShaderGenState(const Dx9ShaderKey& key, u32 boneCount, std::vector<u32>& tokens,
                   std::vector<Dx9ConstantBinding>& bindings)
        : m_key(key), m_skinned(key.format & GR_FVF_BLEND_INDEX), m_boneCount(boneCount), m_tokens(tokens),
          m_bindings(bindings) {}

    bool Run(const DxStoredProgram* stored) {
        m_tokens.assign(1, VS_1_1);
        m_bindings.clear();
        if (m_skinned) {
            // The index comes as a colour, a 255th for each; a little more than three registers for each bone are
            // rounded down to three.
            Temp t(*this);
            Emit(MUL, t, X, BLEND_INDEX.AllZ(), Literal(768));
            Emit(MOV, ADDRESS, X, t.AllX());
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
        bool fits = PlaceLiterals();
        Declare();
        DefineLiterals();
        return fits;
    }

private:
    // A temporary register that is free again at the end of the block.
    struct Temp : Register {
        explicit Temp(ShaderGenState& generator) : Register(generator.Alloc()), owner(generator) {}
        ~Temp() { owner.m_used &= ~(1u << (token & NUMBER)); }
        Temp(const Temp&) = delete;
        ShaderGenState& owner;
    };

    Register Alloc() {
        u32 number = u32(std::countr_one(m_used));
        ASSERT(number < 32);
        m_used |= 1u << number;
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
        if ((token & NUMBER) >= LITERAL)
            m_literalUses.push_back(u32(m_tokens.size()));
        if ((token & TYPE) == TYPE_INPUT)
            m_inputs |= 1u << (token & NUMBER);
        m_tokens.push_back(token);
    }

    Source Literal(f32 value) {
        auto found = std::find(m_literals.begin(), m_literals.end(), value);
        if (found == m_literals.end())
            found = m_literals.insert(found, value);
        return {Constant(LITERAL + u32(found - m_literals.begin())).token};
    }

    // Four literals share a register. They may not lie over the bones.
    bool PlaceLiterals() {
        for (u32 use : m_literalUses) {
            u32 index = (m_tokens[use] & NUMBER) - LITERAL;
            m_tokens[use] = Constant(m_constants + index / 4).Swizzle(index % 4 * 0x55).token;
        }
        u32 end = m_constants + u32(m_literals.size() + 3) / 4;
        return m_constants <= DX9_BONE_REGISTER && end <= (m_skinned ? DX9_BONE_REGISTER : REGISTERS);
    }
    void DefineLiterals() {
        std::vector<u32> definitions;
        m_literals.resize((m_literals.size() + 3) & ~size_t(3));
        for (size_t i = 0; i < m_literals.size(); i += 4) {
            definitions.insert(definitions.end(), {DEF, Constant(m_constants + u32(i / 4)).token | XYZW << 16});
            for (u32 k = 0; k < 4; ++k)
                definitions.push_back(std::bit_cast<u32>(m_literals[i + k]));
        }
        m_tokens.insert(m_tokens.begin() + 1, definitions.begin(), definitions.end());
    }

    Register Use(u32 id, u32 count = 1) {
        if (!m_registers[id]) {
            u32 first = id == DX9_BONES ? DX9_BONE_REGISTER : m_constants;
            if (id != DX9_BONES)
                m_constants += count;
            m_bindings.push_back({id, u16(first), u16(count)});
            m_registers[id] = Constant(first);
        }
        return m_registers[id];
    }

    // The three rows that take a vertex to the world.
    Register World() {
        return m_skinned ? Register{Use(DX9_BONES, 3 * m_boneCount).token | RELATIVE} : Use(DX9_WORLD, 3);
    }

    // The inputs that the vertices have. Others that were read all the same read as zero.
    void Declare() {
        std::vector<u32> declarations;
        auto declare = [&](bool present, u32 usage, u32 index, u32 input) {
            if (present || m_inputs >> input & 1)
                declarations.insert(declarations.end(),
                                    {DCL, 0x80000000 | usage | index << 16, Input(input).token | XYZW << 16});
        };
        FvfWord format = m_key.format;
        declare(true, 0, 0, 0);
        declare(m_skinned, 2, 0, 1);
        declare(format & (GR_FVF_NORMAL | GR_FVF_PACKED_FRAME), 3, 0, 2);
        declare(format & (GR_FVF_TANGENT | GR_FVF_PACKED_FRAME), 6, 0, 3);
        declare(format & (GR_FVF_BINORMAL | GR_FVF_PACKED_FRAME), 7, 0, 4);
        declare(format & GR_FVF_DIFFUSE, 10, 0, 5);
        for (u32 set = 0; set < GrFvfGetTexSetCount(format); ++set)
            declare(true, 5, set, 7 + set);
        m_tokens.insert(m_tokens.begin() + 1, declarations.begin(), declarations.end());
    }

    void UnpackFrame() {
        if (!(m_key.format & GR_FVF_PACKED_FRAME))
            return;
        for (auto [vector, input] : {std::pair(&m_tangent, TANGENT), {&m_binormal, BINORMAL}, {&m_normal, NORMAL}}) {
            *vector = Alloc();
            Emit(MAD, *vector, XYZ, input, Literal(2), Literal(-1));
        }
    }

    void WritePosition() {
        bool needsDepth = std::any_of(m_key.words, m_key.words + m_key.wordCount,
                                      [](u32 word) { return (word & DX9_TEX_VECTOR) == DX9_TEX_DEPTH; });
        bool isFar = m_key.outputs & DX9_OUT_FAR_PLANE;
        m_clip = needsDepth || isFar ? Alloc() : OUT_POSITION;
        if (m_skinned)
            Emit(M4X4, m_clip, XYZW, WorldPosition(), Use(DX9_VIEW_PROJ, 4));
        else
            Emit(M4X4, m_clip, XYZW, POSITION, Use(DX9_WORLD_VIEW_PROJ, 4));
        if (needsDepth || isFar)
            Emit(MOV, OUT_POSITION, XYZW, m_clip.Swizzle(isFar ? W_FOR_Z : IDENTITY));
    }

    // Vectors that several outputs may need; each is computed once.

    void Normalize(Register r) {
        Emit(DP3, r, W, r, r);
        Emit(RSQ, r, W, r.AllW());
        Emit(MUL, r, XYZ, r, r.AllW());
    }

    template <typename Compute>
    Register Once(Register& cache, Compute compute) {
        if (!cache) {
            Register made = Alloc();
            compute(made);
            cache = made;
        }
        return cache;
    }

    Register WorldPosition() {
        return Once(m_worldPosition, [&](Register r) {
            Emit(M4X3, r, XYZ, POSITION, World());
            Emit(MOV, r, W, Literal(1));
        });
    }
    Register ViewPosition() {
        return Once(m_viewPosition, [&](Register r) {
            if (m_skinned)
                Emit(M4X3, r, XYZ, WorldPosition(), Use(DX9_VIEW, 3));
            else
                Emit(M4X3, r, XYZ, POSITION, Use(DX9_WORLD_VIEW, 3));
            Emit(MOV, r, W, Literal(1));
        });
    }
    Register WorldNormal() {
        return Once(m_worldNormal, [&](Register r) {
            Emit(M3X3, r, XYZ, m_normal, World());
            Normalize(r);
        });
    }
    Register ViewNormal() {
        return Once(m_viewNormal, [&](Register r) {
            if (m_skinned)
                Emit(M3X3, r, XYZ, WorldNormal(), Use(DX9_VIEW, 3));
            else
                Emit(M3X3, r, XYZ, m_normal, Use(DX9_WORLD_VIEW, 3));
            Normalize(r);
        });
    }
    Register TangentNormal() {
        return Once(m_tangentNormal, [&](Register r) {
            Emit(MOV, r, XY, Literal(0));
            Emit(MOV, r, ZW, Literal(1));
        });
    }
    Register WorldEye() {                         // from the vertex to the eye
        return Once(m_worldEye, [&](Register r) {
            Emit(ADD, r, XYZ, Use(DX9_CAMERA_POSITION), -WorldPosition());
            Normalize(r);
        });
    }
    Register WorldHalf() {                        // between eye and light
        return Once(m_worldHalf, [&](Register r) {
            Emit(ADD, r, XYZ, WorldEye(), -Use(DX9_LIGHT_DIR_DIR));
            Normalize(r);
        });
    }

    // The world matrix only turns and scales evenly, so its transpose leads back.
    void ToObject(Register result, Register vector) {
        Register world = World();
        Emit(MUL, result, XYZW, vector.AllX(), world);
        Emit(MAD, result, XYZW, vector.AllY(), world.Row(1), result);
        Emit(MAD, result, XYZW, vector.AllZ(), world.Row(2), result);
    }
    void ToTangent(Register result, Register worldVector, bool negate) {
        Temp object(*this);
        ToObject(object, worldVector);
        Source source = negate ? -object : Source(object);
        Emit(DP3, result, X, m_tangent, source);
        Emit(DP3, result, Y, m_binormal, source);
        Emit(DP3, result, Z, m_normal, source);
        Normalize(result);
    }

    // The diffuse light of the vertex.

    void WriteColors() {
        u32 outputs = m_key.outputs;
        bool first = outputs & (DX9_OUT_COLOR | DX9_OUT_ALL_AND_SHADE);
        bool second = outputs & (DX9_OUT_SECOND_COLOR | DX9_OUT_ALL_AND_SHADE);
        if (!first && !second)
            return;
        bool hasNormal = m_key.format & (GR_FVF_NORMAL | GR_FVF_PACKED_FRAME);
        if (m_key.format & GR_FVF_DIFFUSE || !hasNormal) {
            Source color = m_key.format & GR_FVF_DIFFUSE ? Source(DIFFUSE) : Literal(1);
            if (first)
                Emit(MOV, OutColor(0), XYZW, color);
            if (second)
                Emit(MOV, OutColor(1), XYZW, color);
            return;
        }
        if (outputs & DX9_OUT_ALL_AND_SHADE)
            return WriteAllAndShade();
        if (outputs & DX9_OUT_VIEW_ANGLE) {
            m_viewAngle = Alloc();
            Emit(DP3, m_viewAngle, X, WorldEye(), WorldNormal());
        }

        // The second colour, where there is one, takes the ambient and every light but the first.
        Temp sum(*this), rest(*this);
        Register base = second ? rest : sum;
        if (first && second)
            Emit(MOV, sum, XYZW, Literal(0));
        Emit(MOV, base, XYZW, Use(DX9_LIGHT_AMBIENT));
        for (u32 i = first ? 0 : 1; i < m_key.directionalLights; ++i)
            AddDirectional(i, i == 0 ? sum : base);
        for (u32 i = 0; i < m_key.pointLights; ++i)
            AddPoint(i, base);
        if (first)
            WriteFirstColor(sum, rest, second);
        if (second) {
            Scale(OutColor(1), XYZ, rest);
            Emit(MOV, OutColor(1), W, Literal(1));
        }
    }

    void WriteAllAndShade() {
        Temp sum(*this);
        Emit(MOV, sum, XYZ, Use(DX9_LIGHT_AMBIENT));
        Emit(MOV, sum, W, Literal(1));
        for (u32 i = 0; i < m_key.pointLights; ++i)
            AddPoint(i, sum);
        Emit(MOV, OutColor(1), XYZW, sum);
        for (u32 i = 0; i < m_key.directionalLights; ++i)
            AddDirectional(i, sum);
        Emit(MOV, OutColor(0), XYZW, sum);
    }

    void Scale(Register result, Mask mask, Source color) {
        if (m_key.outputs & DX9_OUT_HALVE)
            Emit(MUL, result, mask, color, Literal(0.5f));
        else
            Emit(MOV, result, mask, color);
    }

    void WriteFirstColor(Register sum, Register rest, bool second) {
        if (!second) {
            Scale(OutColor(0), XYZ, sum);
            Emit(MOV, OutColor(0), W, Literal(1));
        } else if (m_key.directionalLights + m_key.pointLights == 1) {
            Scale(OutColor(0), XYZW, sum);
        } else {
            // Lights that take light away must not end at the second colour's black.
            Temp below(*this);
            Emit(MIN, below, XYZW, rest, Literal(0));
            Emit(ADD, below, XYZW, sum, below);
            Scale(OutColor(0), XYZW, below);
        }
    }

    void LimitLight(Register light, Mask mask, Source value) {
        if (m_viewAngle)
            Emit(MUL, light, mask, value, m_viewAngle.AllX());
        else
            Emit(MAX, light, mask, value, Literal(0));
    }

    void AddDirectional(u32 i, Register sum) {
        Temp light(*this);
        Emit(DP3, light, X, WorldNormal(), -Use(DX9_LIGHT_DIR_DIR + i));
        if (m_key.outputs & DX9_OUT_WRAP) {
            Emit(MAD, light, X, light.AllX(), Literal(0.5f), Literal(0.5f));
            Emit(MUL, light, X, light.AllX(), light.AllX());
        }
        LimitLight(light, X, light.AllX());
        Emit(MAD, sum, XYZW, light.AllX(), Use(DX9_LIGHT_DIR_DIFFUSE + i), sum);
    }

    void AddPoint(u32 i, Register sum) {
        Register position = Use(DX9_LIGHT_PT_POS + i), color = Use(DX9_LIGHT_PT_DIFFUSE + i);
        Temp way(*this), light(*this), inside(*this);
        Emit(ADD, way, XYZW, position, -WorldPosition());
        Normalize(way);
        Emit(DP3, light, XYZW, WorldNormal(), way);
        LimitLight(light, XYZW, light);
        Emit(MUL, light, XYZW, light, way.AllW());            // fades with the distance, ...
        Emit(RCP, way, W, way.AllW());
        Emit(MUL, light, XYZW, light, position.AllW());
        Emit(SLT, inside, X, way.AllW(), color.AllW());       // and ends at the range
        Emit(MUL, light, XYZW, light, inside.AllX());
        Emit(MAD, sum, XYZW, light, color, sum);
    }

    // Texture coordinates

    void WriteCoords() {
        u32 coord = 0, color = 0;
        for (u32 i = 0; i < m_key.wordCount; ++i) {
            u32 word = m_key.words[i];
            if (word == DX9_TEX_NONE) {
                Emit(MOV, OutCoord(i), XY, Literal(0));
                ++coord;
            } else {
                bool toColor = word & DX9_TEX_TO_COLOR;
                if (!toColor || color < COLORS)
                    WriteCoord(i, word, toColor ? OutColor(color++) : OutCoord(coord++));
            }
        }
    }

    void WriteCoord(u32 stage, u32 word, Register result) {
        u32 source = word & DX9_TEX_SOURCE;
        bool toColor = word & DX9_TEX_TO_COLOR;
        if (source < 8 && source >= GrFvfGetTexSetCount(m_key.format)) {
            Emit(MOV, result, toColor ? XYZW : XY, Literal(0));
            return;
        }
        Temp made(*this);
        bool three = word & DX9_TEX_THREE;
        Source value = source < 8 ? Source(Input(7 + source)) : Vector(word & DX9_TEX_VECTOR, made, three);

        if (word & DX9_TEX_REFLECTED) {
            Register normal = Normal(word & DX9_TEX_SPACE);
            Temp twice(*this);
            Emit(DP3, twice, XYZW, -value, normal);
            Emit(ADD, twice, XYZW, twice, twice);
            Emit(MAD, made, XYZ, -twice, normal, -value);
            value = made;
        }
        if (word & DX9_TEX_SCREEN) {
            Temp screen(*this);
            Emit(MOV, screen, XYZW, value);
            Emit(MAD, made, X, screen.AllX(), Literal(0.5f), Literal(0.5f));
            Emit(MAD, made, Y, -screen.AllY(), Literal(0.5f), Literal(0.5f));
            value = made;
            three = false;
        }
        if (word & (DX9_TEX_TRANSFORM_2D | DX9_TEX_TRANSFORM_3D)) {
            Register matrix = Use(DX9_TEX_TRANS + stage, 3);
            Temp in(*this);
            bool flat = word & DX9_TEX_TRANSFORM_2D;
            Emit(MOV, in, flat ? XY : XYZ, value);
            Emit(MOV, in, flat ? ZW : W, Literal(1));
            three = three && !flat;
            Emit(DP4, made, X, in, matrix);
            Emit(DP4, made, Y, in, matrix.Row(1));
            if (three || word & DX9_TEX_PROJECTED)
                Emit(DP4, made, ZW, in, matrix.Row(2));
            value = made;
        }
        if (toColor) {
            Source swizzled = word & DX9_TEX_REVERSED ? Source{(value.token & ~0xFF0000u) | REVERSED << 16} : value;
            Emit(MAD, result, XYZW, swizzled, Literal(0.5f), Literal(0.5f));
        } else {
            Emit(MOV, result, word & DX9_TEX_PROJECTED ? XYZW : three ? XYZ : XY, value);
        }
    }

    Register Normal(u32 space) {
        switch (space) {
            case DX9_TEX_TANGENT_SPACE: return TangentNormal();
            case DX9_TEX_VIEW_SPACE:    return ViewNormal();
            case DX9_TEX_WORLD_SPACE:   return WorldNormal();
            default:                    return m_normal;
        }
    }

    Source Vector(u32 vector, Register made, bool& three) {
        u32 source = vector & DX9_TEX_SOURCE, space = vector & DX9_TEX_SPACE;
        three = three || source == DX9_TEX_HALF || source == DX9_TEX_LIGHT ||
                (source == DX9_TEX_EYE && space == DX9_TEX_TANGENT_SPACE);
        switch (vector) {
            case DX9_TEX_EYE | DX9_TEX_TANGENT_SPACE:
                ToTangent(made, WorldEye(), true);            // from the eye
                return made;
            case DX9_TEX_EYE | DX9_TEX_VIEW_SPACE:
                Emit(DP3, made, W, ViewPosition(), ViewPosition());
                Emit(RSQ, made, W, made.AllW());
                Emit(MUL, made, XYZ, -ViewPosition(), made.AllW());
                return made;
            case DX9_TEX_EYE | DX9_TEX_WORLD_SPACE:
                return WorldEye();
            case DX9_TEX_HALF | DX9_TEX_TANGENT_SPACE:
                ToTangent(made, WorldHalf(), false);
                return made;
            case DX9_TEX_HALF | DX9_TEX_VIEW_SPACE:
                Emit(M3X3, made, XYZ, WorldHalf(), Use(DX9_VIEW, 3));
                return made;
            case DX9_TEX_HALF | DX9_TEX_WORLD_SPACE:
                return WorldHalf();
            case DX9_TEX_LIGHT: {
                Temp light(*this);
                Emit(MOV, light, XYZW, -Use(DX9_LIGHT_DIR_DIR));
                ToObject(made, light);
                return made;
            }
            case DX9_TEX_LIGHT | DX9_TEX_TANGENT_SPACE: {
                Temp light(*this);
                Emit(MOV, light, XYZW, -Use(DX9_LIGHT_DIR_DIR));
                ToTangent(made, light, false);
                return made;
            }
            case DX9_TEX_LIGHT | DX9_TEX_WORLD_SPACE:
                Emit(MOV, made, XYZW, -Use(DX9_LIGHT_DIR_DIR));
                return made;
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
                return Normal(space);
            case DX9_TEX_DEPTH:
                Emit(RCP, made, Y, m_clip.AllW());
                Emit(MUL, made, X, m_clip.AllZ(), made.AllY());
                return made;
            default:
                LogPrintf(LOG_ERROR, "Unhandled vector / space combination %u, %u.", source, space >> 4);
                return Literal(0);
        }
    }

    void WriteFog(Register result) {
        if (m_key.fog == Dx9Fog::None)
            return;
        Temp t(*this);
        Register view = m_viewPosition;
        if (!view) {
            Register matrix = m_skinned ? Use(DX9_VIEW, 3) : Use(DX9_WORLD_VIEW, 3);
            Emit(DP4, t, Z, m_skinned ? WorldPosition() : POSITION, matrix.Row(2));
            view = t;
        }
        Register params = Use(DX9_HAZE_PARAMS);
        if (m_key.fog == Dx9Fog::Plain) {
            Emit(MAD, result, XYZW, -view.AllZ(), params.AllZ(), params.AllW());
            return;
        }
        // Haze lies over the ground and thins out with height, but never hides more than fog does.
        Temp haze(*this);
        Register height = Use(DX9_HAZE_HEIGHT);
        Emit(MAD, haze, X, -view.AllZ(), params.AllZ(), params.AllW());
        Emit(MAD, haze, Y, -WorldPosition().AllZ(), height.AllZ(), height.AllW());
        Emit(MOV, haze, W, Literal(1));
        Emit(MAD, haze, Z, -view.AllZ(), height.AllY(), haze.AllW());
        Emit(MIN, haze, X, haze.AllX(), haze.AllY());
        Emit(MAX, result, XYZW, haze.AllX(), haze.AllZ());
    }

    // Stored programs

    Register Place(const DxStoredProgram::Constant& constant) {
        if (constant.id < DX9_CONSTANTS)
            return Use(constant.id, constant.rows).Row(constant.row);
        const Register place = Constant(m_constants);
        if (constant.id == DxStoredProgram::LITERAL) {
            m_tokens.insert(m_tokens.end(), {DEF, place.token | WRITE_MASK});
            for (f32 value : constant.values)
                m_tokens.push_back(std::bit_cast<u32>(value));
        } else {
            m_bindings.push_back({constant.id, u16(m_constants), 1});
        }
        ++m_constants;
        return place;
    }

    // Nothing outlives a macro: the program may write to any temporary.
    void Expand(u32 macro, u32 temporaries, Register result) {
        m_used = temporaries;
        m_worldPosition = m_viewPosition = m_worldNormal = m_viewNormal = m_worldEye = {};
        if (macro == DxStoredProgram::COORDINATES || macro == DxStoredProgram::WORLD_NORMAL)
            UnpackFrame();
        if (macro == DxStoredProgram::FOG)
            WriteFog(result);
        else if (macro == DxStoredProgram::COORDINATES)
            WriteCoords();
        else
            Emit(MOV, result, XYZW, macro == DxStoredProgram::WORLD_POSITION ? WorldPosition() : WorldNormal());
    }

    void Link(const DxStoredProgram& program) {
        constexpr u32 storedBlendIndex = 2, storedNormal = 3;         // one more than here
        std::vector<Register> constants;
        for (const DxStoredProgram::Constant& constant : program.constants)
            constants.push_back(Place(constant));
        size_t at = 0;
        const auto next = [&] {
            ASSERT(at < program.code.size());
            return program.code[at++];
        };
        while (at < program.code.size()) {
            const u32 token = next(), number = token & NUMBER;
            if (token >= DxStoredProgram::FOG && token <= DxStoredProgram::WORLD_NORMAL) {
                const u32 temporaries = next();
                Expand(token, temporaries, {token == DxStoredProgram::COORDINATES ? 0 : next() & ~WRITE_MASK});
            } else if (!(token & PARAMETER)) {
                ASSERT(token != DEF);
                at += DataWords(token);
                if ((token & 0xFFFF) != COMMENT)
                    m_tokens.push_back(token);
            } else if ((token & TYPE) == TYPE_CONSTANT) {
                ASSERT(number < constants.size());
                AddParameter((token & ~NUMBER) | (constants[number].token & NUMBER));
            } else {
                const bool isInput = (token & TYPE) == TYPE_INPUT;
                AddParameter(token - (isInput && (number == storedBlendIndex || number == storedNormal)));
            }
        }
    }

    const Dx9ShaderKey& m_key;
    const bool m_skinned;
    const u32  m_boneCount;
    std::vector<u32>& m_tokens;
    std::vector<Dx9ConstantBinding>& m_bindings;

    Register m_registers[DX9_CONSTANTS];
    u32 m_constants = 0;                          // registers given away
    std::vector<f32> m_literals;
    std::vector<u32> m_literalUses;               // places in the tokens
    u32 m_used = 0;                               // bit n: temporary n
    u32 m_inputs = 0;                             // bit n: input n is read

    Register m_normal = NORMAL, m_tangent = TANGENT, m_binormal = BINORMAL;
    Register m_clip, m_viewAngle;
    Register m_worldPosition, m_viewPosition, m_worldNormal, m_viewNormal, m_tangentNormal, m_worldEye, m_worldHalf;
};

}  // namespace

bool Dx9ShaderGenerate(const Dx9ShaderKey& key, u32 boneCount, std::vector<u32>& tokens,
                       std::vector<Dx9ConstantBinding>& bindings, const DxStoredProgram* stored) {
    ASSERT(key.wordCount <= DX9_TEX_WORDS);
    return ShaderGenState(key, boneCount, tokens, bindings).Run(stored);
}
