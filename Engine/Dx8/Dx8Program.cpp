/*
 * Turns stored shader programs into a form that can be patched or sent to the device. Both entry
 * points fetch a program by its id, strip its version and end tokens, and resolve each constant
 * name to a built-in value, a literal, a matrix row or a material constant. Vertex programs are
 * returned in this form, with the constants still in list order. Pixel programs are completed
 * here: literals become definitions inside the code, and the other constants are listed with their
 * registers for the caller to fill.
 */
#include "Engine/Dx8/Dx8Program.h"
#include "Engine/Dx9/Dx9Dev.h"
#include "Engine/Dx9/DxTokens.h"
#include "Engine/Graphics/GrMat.h"

#include <bit>
#include <cstring>

using namespace DxToken;

namespace {

constexpr struct { std::string_view name; u32 id; } VECTORS[] = {
    {"grLightAmbient",     DX9_LIGHT_AMBIENT},
    {"grLightDir0",        DX9_LIGHT_DIR_DIR},
    {"grLightDirDiffuse0", DX9_LIGHT_DIR_DIFFUSE},
    {"grFogColor",         DX9_HAZE_COLOR},
    {"grFogParams",        DX9_FOG_PARAMS},
    {"grCamera",           DX9_CAMERA_POSITION},
    {"grConstColor",       DX9_MODEL_COLOR},
};
constexpr struct { std::string_view name; f32 values[4]; } LITERALS[] = {
    {"grZhot", {0, 0.5f, 1, 2}},
    {"grHalf", {0.5f, 0.5f, 0.5f, 0.5f}},
    {"grOne",  {1, 1, 1, 1}},
};
// In a program, the number of a row follows the name: "grViewT2" is the last row of "grViewT".
constexpr struct { std::string_view name; u32 id, rowCount; } MATRICES[] = {
    {"grWorldViewProjT", DX9_WORLD_VIEW_PROJ, 4},
    {"grWorldT",         DX9_WORLD,           3},
    {"grViewT",          DX9_VIEW,            3},
    {"grWorldViewT",     DX9_WORLD_VIEW,      3},
    {"grViewProjT",      DX9_VIEW_PROJ,       4},
    {"grTexTrans0T",     DX9_TEX_TRANS,       4},
    {"grTexTrans1T",     DX9_TEX_TRANS + 1,   4},
    {"grTexTrans2T",     DX9_TEX_TRANS + 2,   4},
    {"grTexTrans3T",     DX9_TEX_TRANS + 3,   4},
};

// Finds the constant with this name. Names that aren't in the tables belong to the materials.
DxStoredProgram::Constant FindConstant(const char* name) {
    const std::string_view text = name;
    for (const auto& vector : VECTORS)
        if (text == vector.name)
            return {vector.id};
    for (const auto& [literalName, values] : LITERALS)
        if (text == literalName)
            return {DxStoredProgram::LITERAL, 1, 0, {values[0], values[1], values[2], values[3]}};
    for (const auto& matrix : MATRICES) {
        // The exact length keeps a name from matching a shorter one: "grWorldViewT1" has 13
        // characters, but "grWorldT" only accepts 9.
        const bool isSameMatrix = text.size() == matrix.name.size() + 1 && text.starts_with(matrix.name);
        if (!isSameMatrix)
            continue;
        // Anything but a digit gives a large unsigned number here, so it fails the range check
        // below. So does "grViewT3", as that matrix has 3 rows; both then count as material
        // constants.
        const u32 row = u32(text.back() - '0');
        if (row < matrix.rowCount)
            return {matrix.id, matrix.rowCount, row};
    }
    // The offset keeps the ids of material constants apart from the built-in ones.
    return {DX9_BUILT_IN_COUNT + GrMatConstGetId(name)};
}

// Reads a program without its version and end tokens.
DxStoredProgram ReadProgram(const GrProgramInfo& info, u32 version) {
    DxStoredProgram program;
    program.code.resize(info.size / sizeof(u32));
    ASSERT(!program.code.empty());
    std::memcpy(program.code.data(), info.tokens, program.code.size() * sizeof(u32));
    ASSERT(program.code[0] == version);
    program.code.erase(program.code.begin());
    // A program with nothing but a version token is empty by now, and back() needs an element.
    if (!program.code.empty() && program.code.back() == END)
        program.code.pop_back();
    for (const char* name : std::span(info.constantNames, info.constantCount))
        program.constants.push_back(FindConstant(name));
    return program;
}

}  // namespace

DxStoredProgram Dx8ProgramReadVertex(u32 programId) {
    GrProgramInfo info;
    GrMaterialGetVertexProgram(programId, info);
    return ReadProgram(info, VS_1_1);
}

// Creates a pixel shader from a stored program. The program's list of constant names has one entry for each register,
// in the order of the registers.
Dx9ProgramRef Dx8ProgramCreatePixel(DdiDeviceContext& context, u32 programId) {
    if (!(context.adapter.caps & DX_CAP_PIXEL_SHADERS))
        return nullptr;
    GrProgramInfo info;
    GrMaterialGetPixelProgram(programId, info);
    const DxStoredProgram stored = ReadProgram(info, PS_1_1);
    ASSERT(stored.constants.size() <= Dx9Constants::PIXEL_COUNT);

    auto program = std::make_shared<Dx9Program>();
    std::vector<u32> code = {PS_1_1};
    for (u16 registerNumber = 0; registerNumber < stored.constants.size(); ++registerNumber) {
        const DxStoredProgram::Constant& constant = stored.constants[registerNumber];
        // For the names "grOne" and "grFogColor", register 0 is defined in the code as (1, 1, 1,
        // 1), and register 1 is listed with DX9_HAZE_COLOR.
        if (constant.id != DxStoredProgram::LITERAL) {
            program->constants.push_back({constant.id, registerNumber, 1});
            continue;
        }
        // Definitions have to stand between the version token and the first instruction, so the
        // stored code is only appended after this loop. Each takes six tokens: the opcode, the
        // register and the raw bits of four floats.
        code.insert(code.end(), {DEF, PARAMETER | TYPE_CONSTANT | WRITE_MASK | registerNumber});
        for (f32 value : constant.values)
            code.push_back(std::bit_cast<u32>(value));
    }
    code.insert(code.end(), stored.code.begin(), stored.code.end());
    code.push_back(END);
    return SUCCEEDED(context.device->CreatePixelShader(code.data(), program->pixelShader.Out())) ? program : nullptr;
}
