#pragma once
#include "Host/Direct3D/D3DTypes.h"

#include <string>
#include <vector>

// Translates Direct3D's shaders to GLSL. Also generates GLSL for the fixed-function texture stages and vertex
// processing, which Direct3D uses while no shader is set. Nothing here calls OpenGL.
//
// Each text is a separate program for vertices or fragments. The two are connected by the locations of the values that
// pass between them. A vertex program writes only the outputs that its shader writes. The fragment program is generated
// for these outputs, and has constants in place of the missing ones.

enum ShaderRegister : u8 {
    RegisterTemporary = 0, RegisterInput = 1, RegisterConstant = 2,
    RegisterAddress = 3, RegisterTexture = 3,        // a0 in vertex shaders, t in pixel shaders
    RegisterRasterizer = 4,                          // 0 position, 1 fog, 2 point size
    RegisterColorOut = 5, RegisterCoordinateOut = 6,
    RegisterPixelOut = 8, RegisterDepthOut = 9, RegisterSampler = 10,
};

enum ShaderOpcode : u16 {
    OpNop = 0, OpMov = 1, OpAdd = 2, OpSub = 3, OpMad = 4, OpMul = 5, OpRcp = 6, OpRsq = 7, OpDp3 = 8, OpDp4 = 9,
    OpMin = 10, OpMax = 11, OpSlt = 12, OpSge = 13, OpExp = 14, OpLog = 15, OpLit = 16, OpDst = 17, OpLrp = 18,
    OpFrc = 19, OpM4x4 = 20, OpM4x3 = 21, OpM3x4 = 22, OpM3x3 = 23, OpM3x2 = 24, OpDcl = 31, OpPow = 32, OpCrs = 33,
    OpSgn = 34, OpAbs = 35, OpNrm = 36, OpSincos = 37, OpMova = 46,
    OpTexcoord = 64, OpTexkill = 65, OpTex = 66, OpTexbem = 67, OpTexbeml = 68, OpTexreg2ar = 69, OpTexreg2gb = 70,
    OpTexm3x2pad = 71, OpTexm3x2tex = 72, OpTexm3x3pad = 73, OpTexm3x3tex = 74, OpTexm3x3spec = 76,
    OpTexm3x3vspec = 77, OpExpp = 78, OpLogp = 79, OpCnd = 80, OpDef = 81, OpTexreg2rgb = 82, OpTexdp3tex = 83,
    OpTexdp3 = 85, OpTexm3x3 = 86, OpCmp = 88, OpBem = 89, OpDp2add = 90, OpPhase = 0xFFFD,
};

// Returns true for texture instructions, given any opcode of a pixel shader.
constexpr bool IsTextureInstruction(u16 opcode) {
    return opcode >= OpTexcoord && opcode <= OpTexm3x3 && opcode != OpCnd && opcode != OpDef;
}

// How a source is changed before it is used. See TextWriter::SourceText for the formulas.
enum ShaderModifier : u8 {
    ModifierNegate = 1, ModifierBias = 2, ModifierBiasNegate = 3, ModifierSign = 4, ModifierSignNegate = 5,
    ModifierComplement = 6, ModifierX2 = 7, ModifierX2Negate = 8, ModifierDz = 9, ModifierDw = 10, ModifierAbs = 11,
    ModifierAbsNegate = 12,
};

enum ShaderControl : u8 {
    ControlProjected = 1,            // divides the texture coordinates by w
    ControlBias = 2,                 // adds w to the level
};

struct ShaderParameter {
    u8  type = 0;                    // ShaderRegister
    u16 number = 0;
    // Destinations
    u8  mask = 0;                    // the components to write: x 1, y 2, z 4, w 8
    s8  shift = 0;                   // the result is multiplied by 2^shift
    bool saturate = false;           // the result is clamped to 0..1
    // Sources
    u8  swizzle = 0;                 // two bits for each component
    u8  modifier = 0;                // ShaderModifier, or 0
    bool isRelative = false;         // a component of a0 is added to the register's number
    u8  relativeComponent = 0;
};

struct ShaderInstruction {
    u16 opcode = 0;
    u8  control = 0;                 // of texld: ShaderControl, or 0
    u8  sourceCount = 0;
    ShaderParameter destination;
    ShaderParameter sources[3];
    f32 values[4] = {};              // the constant of a def instruction
};

struct ShaderInput { u16 number; u8 location; };     // `location`: see VertexLocation

struct ShaderCode {
    u32 version = 0;                 // 0x0101 to 0x0104, 0x0200
    bool isPixelShader = false;
    std::vector<ShaderInstruction> instructions;
    std::vector<ShaderInput> inputs; // of vertex shaders that declare them
    bool hasDeclarations = false;
    u8  declaredSamplers = 0;        // pixel shaders 2.0: a bit for each declared sampler
    u8  cubeSamplers = 0;            // pixel shaders 2.0: a bit for each sampler of a cube texture
};

// Reads a shader up to its end token. Returns false if anything in it isn't supported.
bool ShaderRead(const DWORD* code, bool isPixelShader, ShaderCode& shader);
// Returns how many registers a source operand covers. A matrix has one for each row.
u32  ShaderCountRows(u16 opcode, u32 sourceIndex);

// The location at which vertex programs read each vertex element: its input register in Direct3D 8.
enum : u32 {
    LocationPosition = 0, LocationBlendWeight = 1, LocationBlendIndices = 2, LocationNormal = 3, LocationTangent = 4,
    LocationColor0 = 5, LocationColor1 = 6, LocationCoordinate0 = 7, LocationBinormal = 15, VertexLocationCount = 16,
};
s32  VertexLocation(u32 usage, u32 usageIndex);      // of a D3DDECLUSAGE_...; -1 if there is none

// The values that pass from the vertex program to the fragment program, with a bit for each. In GLSL, they are T0 to
// T7, D0, D1 and Fog. Every vertex program writes D0 and Fog.
enum : u32 { LinkCoordinate0 = 1, LinkColor0 = 0x100, LinkColor1 = 0x200, LinkFog = 0x400, LinkAll = 0x7FF };
// The location of T0. D0, D1 and Fog have the locations 0 to 2.
constexpr u32 LinkLocationCoordinate0 = 3;

// Vertex programs have two uniform arrays: `vc` with the shader's constants, and `vs` with these values from Core.
enum : u32 {
    VertexSystemClip = 0,            // x, y: shift of the pixel centres; z: depth bias
    VertexSystemView = 1,            // x, y, 2 / width and 2 / height of the viewport
    VertexSystemCount = 2,
};
// Fragment programs also have two arrays: `pc` with the shader's constants, and `ps` with these values from Core.
enum : u32 {
    PixelSystemFog = 0,              // the colour; w: the least fraction of a pixel's own colour that remains, which is
                                     // 0 with fog and 1 without
    PixelSystemFactor = 1,           // the texture factor
    PixelSystemAlpha = 2,            // x: reference of the alpha test; y, z, w: 1 if less, equal, greater pass
    PixelSystemStages = 3,           // x: number of active texture stages
    PixelSystemBump = 4,             // each stage's matrix for bump mapping (00, 01, 10, 11)
    PixelSystemLuminance = 12,       // each stage's luminance for bump mapping (scale, offset)
    PixelSystemCount = 20,
};

struct VertexText {
    std::string text;
    u32 outputs = 0;                 // Link... bits
    u32 constantCount = 0;           // the number of constant registers that have to be sent
    bool isFixedFunction = false;    // the constants come from FixedVertices, not from a shader's constants
};
bool VertexTextMake(const ShaderCode& code, VertexText& vertexText);    // false: it can't be translated

// The parts that all vertex programs have in common.
extern const char* const VertexHeadText;
extern const char* const VertexTailText;
std::string VertexLinksText(u32 outputs);

// The constant registers of the vertex programs that are generated for fixed-function processing. Each matrix has a
// register for each column.
constexpr u32 FixedVertexWorldCount = 8, FixedVertexLightCount = 32;
enum : u32 {
    FixedVertexClip = 0,                                               // 4 for each world matrix: to clip space
    FixedVertexView = FixedVertexClip + FixedVertexWorldCount * 4,     // 3 for each world matrix: to camera space
    FixedVertexTextures = FixedVertexView + FixedVertexWorldCount * 3, // 4 for each texture matrix
    FixedVertexAmbient = FixedVertexTextures + 8 * 4,                  // ambient light; w: number of lights
    FixedVertexFog,                                                    // x: end, y: 1 / length
    // 4 for each light:
    //   position or direction; w: 1 for point lights, else 0
    //   diffuse colour; w: range
    //   ambient colour; w: constant attenuation
    //   x: linear attenuation, y: quadratic attenuation
    FixedVertexLight0,
    FixedVertexRegisterCount = FixedVertexLight0 + FixedVertexLightCount * 4,
};

// The source of a stage's texture coordinates. Values from 0 to 7 select one of the vertex's coordinate sets.
enum FixedVertexSource : u8 { FixedVertexNormal = 8, FixedVertexPosition, FixedVertexReflection };

// Everything that determines the vertex program that is generated when there is no vertex shader.
struct FixedVertexKey {
    struct Stage {
        u8 source = 0;    // FixedVertexSource
        u8 componentCount = 0;       // that the texture matrix calculates; 0: no matrix
        bool isProjected = false;    // the coordinates are divided by their last component
        bool operator==(const Stage&) const = default;
    };
    bool isTransformed = false;      // positions are already in pixels of the render target
    bool hasLighting = false, hasFog = false, normalisesNormals = false;
    bool usesPalette = false;        // each vertex selects a world matrix
    Stage stages[8];
    bool operator==(const FixedVertexKey&) const = default;
};
VertexText FixedVertexTextMake(const FixedVertexKey& key);

// Everything that a fragment program depends on. Values that can change at any time are uniforms instead: the fog, the
// values of the alpha test, and whether a texture is loaded. Building another program for them would interrupt the
// game.
struct FragmentKey {
    u32 shader = 0;                  // id of the pixel shader; 0: texture stages
    u32 stages[8] = {};              // see PackStage; 0 after the last one
    u16 missing = 0;                 // the Link... bits of inputs that the vertex program doesn't write
    u8  cubes = 0;                   // a bit for each texture unit that reads a cube texture
    u8  projected = 0;               // a bit for each stage whose coordinates are divided by w
    u32 alphaTest = 0;               // 1 only if enabled, because it prevents early depth tests
    bool operator==(const FragmentKey&) const = default;
};

// Packs a texture stage into 32 bits. An argument takes five bits, of which only the lowest two and the highest,
// D3DTA_COMPLEMENT, are used.
//   bits 0 to 4     colour operation
//   bits 5 to 14    its two arguments
//   bits 15 to 19   alpha operation
//   bits 20 to 29   its two arguments
u32 PackStage(u32 colorOp, u32 colorArg1, u32 colorArg2, u32 alphaOp, u32 alphaArg1, u32 alphaArg2);

// The inputs that a fragment program reads.
struct FragmentInputs {
    u32 links = 0;                   // Link... bits
    u32 units = 0;                   // a bit for each texture unit
    u32 constantCount = 0;
};
FragmentInputs GetPixelShaderInputs(const ShaderCode& code);
FragmentInputs GetStageInputs(const u32 (&stages)[8]);
// Returns the number of stages that run: all before the first one that is disabled or reads a missing texture.
// `textureMask` has a bit for each stage with a texture.
u32 CountActiveStages(const u32 (&stages)[8], u32 textureMask);

std::string PixelTextMake(const ShaderCode& code, const FragmentKey& key);
std::string StageTextMake(const FragmentKey& key);

// The parts that all fragment programs have in common: the declarations, and the end, which clamps the colour and
// applies the fog and the alpha test.
std::string FragmentHeadText(const FragmentKey& key, const FragmentInputs& inputs);
std::string FragmentTailText(const FragmentKey& key, const char* color, bool isClamped);
// Returns an expression that samples a texture.
std::string FragmentSampleText(const FragmentKey& key, u32 unit, const std::string& coordinate, const char* bias = "");

// GlslText formats text like printf. GlslFloat returns a number as a GLSL literal.
std::string GlslText(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string GlslFloat(f32 value);
