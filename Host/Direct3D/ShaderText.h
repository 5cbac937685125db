#pragma once
#include "Host/Direct3D/D3DTypes.h"

#include <string>
#include <vector>

// From Direct3D's shader tokens, texture stages and fixed-function vertices to the text of OpenGL programs. Nothing in
// here calls OpenGL.
//
// Every text is a program of its own: vertex and fragment programs are built apart and meet by the locations of what
// passes between them. A vertex program writes only the outputs that its source writes; a fragment program is made for
// a set of missing ones, which read as constants.

enum ShaderRegister : u8 {
    RegisterTemporary = 0, RegisterInput = 1, RegisterConstant = 2,
    RegisterAddress = 3, RegisterTexture = 3,        // a0 in vertex shaders, t in pixel shaders
    RegisterRasterizer = 4,                          // 0 position, 1 fog, 2 point size
    RegisterColourOut = 5, RegisterCoordinateOut = 6,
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

struct ShaderParameter {
    u8  type = 0;
    u16 number = 0;
    u8  mask = 0;                    // of a destination: x 1, y 2, z 4, w 8
    s8  shift = 0;                   // result times 2^shift
    bool saturate = false;
    u8  swizzle = 0;                 // of a source: two bits for each component
    u8  modifier = 0;
    bool relative = false;           // plus a component of a0
    u8  relativeComponent = 0;
};

struct ShaderInstruction {
    u16 opcode = 0;
    u8  control = 0;                 // texld: 1 divides by w, 2 adds w to the level
    u8  sources = 0;
    ShaderParameter to;
    ShaderParameter from[3];
    f32 values[4] = {};              // def
};

struct ShaderInput { u16 number; u8 location; };                     // of a vertex shader

struct ShaderCode {
    u32 version = 0;                 // 0x0101 to 0x0104, 0x0200
    bool pixel = false;
    std::vector<ShaderInstruction> instructions;
    std::vector<ShaderInput> inputs; // vertex shaders with declarations
    bool declares = false;
    u8  samplers = 0, cubes = 0;     // pixel shaders 2.0: a bit for each declared sampler, and for each that is a cube
};

// False for anything that the translation doesn't know. Reads up to the end token.
bool ShaderRead(const DWORD* code, bool pixel, ShaderCode& out);

// Where a vertex element is read: the input registers of Direct3D 8.
constexpr u32 VertexLocations = 16;
s32  VertexLocation(u32 usage, u32 usageIndex);      // -1 for an element that has none

// What passes from the vertex to the fragment program: a bit for each. Every vertex program writes the first colour
// and the fog.
enum : u32 { LinkCoordinate0 = 1, LinkColour0 = 0x100, LinkColour1 = 0x200, LinkFog = 0x400, LinkAll = 0x7FF };

// Uniforms of a vertex program: vc, the constants, and vs, the system's values
enum : u32 { VertexSystemClip = 0,   // x, y: shift to the pixel centre, z: depth bias
             VertexSystemView = 1,   // x, y, 2 / width, 2 / height of the viewport
             VertexSystemCount = 2 };
// and of a fragment program: pc and ps
enum : u32 { PixelSystemFog = 0,     // the colour; w: 1 while there is no fog
             PixelSystemFactor = 1,
             PixelSystemAlpha = 2,   // alpha test: the reference, 0 to 255, then whether less, equal and more pass
             PixelSystemStages = 3,  // x: the number of texture stages that run
             PixelSystemBump = 4,    // 8 matrices (00, 01, 10, 11)
             PixelSystemLuminance = 12,  // 8 pairs (scale, offset)
             PixelSystemCount = 20 };

struct VertexText {
    std::string text;
    u32 writes = 0;                  // the Link bits
    u32 constants = 0;               // registers to send, from 0
    bool fixed = false;              // from FixedVertices, not from the shader constants
};
bool VertexTextMake(const ShaderCode& code, VertexText& out);        // false: an input that no vertex has

// The parts that all vertex programs share
extern const char* const VertexHead;
extern const char* const VertexTail;
std::string VertexLinks(u32 writes);

// Vertices without a shader, as Direct3D's fixed functions treat them. Their registers, matrices as columns:
constexpr u32 FixedVertexWorlds = 8, FixedVertexLights = 32;
enum : u32 { FixedVertexClip = 0,                                        // for each world: to the clip position, 4
             FixedVertexView = FixedVertexClip + FixedVertexWorlds * 4,  // for each world: to what the eye sees, 3
             FixedVertexTextures = FixedVertexView + FixedVertexWorlds * 3,
             FixedVertexAmbient = FixedVertexTextures + 8 * 4,           // w: number of lights
             FixedVertexFog,                                             // x: end, y: 1 / length
             // 4 for each light: place and whether it is a point, diffuse and range, ambient, attenuation
             FixedVertexLight0,
             FixedVertexCount = FixedVertexLight0 + FixedVertexLights * 4 };

// Where a stage's coordinates come from; below these: a set of the vertex
enum FixedVertexSource : u8 { FixedVertexNormal = 8, FixedVertexPosition, FixedVertexReflection };

struct FixedVertexKey {
    struct Stage {
        u8 source = 0;
        u8 count = 0;                // components that the stage's matrix gives; 0: it isn't used
        bool projected = false;      // the third is divided by
        bool operator==(const Stage&) const = default;
    };
    bool transformed = false;        // positions are pixels of the target already
    bool lighting = false, fog = false, normalise = false;
    bool palette = false;            // each vertex names its world
    Stage stages[8];
    bool operator==(const FixedVertexKey&) const = default;
};
VertexText FixedVertexTextMake(const FixedVertexKey& key);

// All that a fragment program depends on. What may change from draw to draw (fog, the alpha test's numbers, a texture
// that hasn't arrived yet) is left to uniforms: it would cost a new program in the middle of play.
struct FragmentKey {
    u32 shader = 0;                  // number of the pixel shader's code; 0: texture stages
    u32 stages[8] = {};              // their operations and arguments, see StageWord; 0 ends them
    u16 missing = 0;                 // the Link bits that the vertex program doesn't write but this one reads
    u8  cubes = 0;                   // a bit for each unit: it reads a cube texture
    u8  projected = 0;               // a bit for each stage
    u32 alphaTest = 0;               // 1: there is one, which costs the early depth test
    bool operator==(const FragmentKey&) const = default;
};

// A stage in one word: bits 0-4 colour operation, 5-9 and 10-14 its arguments, 15-19 alpha operation, 20-24 and 25-29
// its arguments. An argument keeps its two low bits and the complement flag.
u32 StageWord(u32 colourOp, u32 colourArg1, u32 colourArg2, u32 alphaOp, u32 alphaArg1, u32 alphaArg2);

// What a fragment program reads
struct FragmentUse {
    u32 links = 0;                   // Link bits
    u32 units = 0;                   // a bit for each texture unit
    u32 constants = 0;
};
FragmentUse PixelUse(const ShaderCode& code);
FragmentUse StageUse(const u32 (&stages)[8]);
// The stages that run: up to a disabled one, or one that wants a texture and has none. textures: a bit for each stage
u32 StagesActive(const u32 (&stages)[8], u32 textures);

std::string PixelTextMake(const ShaderCode& code, const FragmentKey& key);
std::string StageTextMake(const FragmentKey& key);

// Shared by both: the head with its inputs, and what follows the colour: clamp, fog, alpha test
std::string FragmentHead(const FragmentKey& key, const FragmentUse& use);
std::string FragmentTail(const FragmentKey& key, const char* colour, bool clamp);
std::string FragmentSample(const FragmentKey& key, u32 unit, const std::string& at, const char* bias = "");

std::string TextOf(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string TextOfFloat(f32 value);
