#include "Engine/Dx8/Dx8Program.h"
#include "Engine/Dx9/Dx9Dev.h"
#include "Engine/Dx9/DxTokens.h"
#include "Engine/Graphics/GrMat.h"

#include <bit>
#include <cstring>

using namespace DxToken;

namespace {

// Finds the constant with this name. The names of matrices end with the number of a row.
DxStoredProgram::Constant FindConstant(const char* name) {
    struct NamedConstant { std::string_view name; DxStoredProgram::Constant constant; };
    static constexpr u32 literal = DxStoredProgram::LITERAL;
    static constexpr NamedConstant vectors[] = {
        {"grLightAmbient", {DX9_LIGHT_AMBIENT}}, {"grLightDir0", {DX9_LIGHT_DIR_DIR}},
        {"grLightDirDiffuse0", {DX9_LIGHT_DIR_DIFFUSE}}, {"grFogColor", {DX9_HAZE_COLOR}},
        {"grFogParams", {DX9_FOG_PARAMS}}, {"grCamera", {DX9_CAMERA_POSITION}}, {"grConstColor", {DX9_MODEL_COLOR}},
        {"grZhot", {literal, 1, 0, {0, 0.5f, 1, 2}}}, {"grHalf", {literal, 1, 0, {0.5f, 0.5f, 0.5f, 0.5f}}},
        {"grOne", {literal, 1, 0, {1, 1, 1, 1}}}};
    static constexpr NamedConstant matrices[] = {
        {"grWorldViewProjT", {DX9_WORLD_VIEW_PROJ, 4}}, {"grWorldT", {DX9_WORLD, 3}}, {"grViewT", {DX9_VIEW, 3}},
        {"grWorldViewT", {DX9_WORLD_VIEW, 3}}, {"grViewProjT", {DX9_VIEW_PROJ, 4}},
        {"grTexTrans0T", {DX9_TEX_TRANS, 4}}, {"grTexTrans1T", {DX9_TEX_TRANS + 1, 4}},
        {"grTexTrans2T", {DX9_TEX_TRANS + 2, 4}}, {"grTexTrans3T", {DX9_TEX_TRANS + 3, 4}}};
    const std::string_view text = name;
    for (const NamedConstant& vector : vectors)
        if (text == vector.name)
            return vector.constant;
    for (const NamedConstant& matrix : matrices) {
        if (text.size() != matrix.name.size() + 1 || !text.starts_with(matrix.name))
            continue;
        DxStoredProgram::Constant constant = matrix.constant;
        constant.row = u32(text.back() - '0');
        if (constant.row < constant.rows)
            return constant;
    }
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

// Creates a stored pixel shader. Its list of constant names has one entry for each register, in the order of the
// registers.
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
        if (constant.id != DxStoredProgram::LITERAL) {
            program->constants.push_back({constant.id, registerNumber, 1});
            continue;
        }
        code.insert(code.end(), {DEF, PARAMETER | TYPE_CONSTANT | WRITE_MASK | registerNumber});
        for (f32 value : constant.values)
            code.push_back(std::bit_cast<u32>(value));
    }
    code.insert(code.end(), stored.code.begin(), stored.code.end());
    code.push_back(END);
    return SUCCEEDED(context.device->CreatePixelShader(code.data(), program->pixelShader.Out())) ? program : nullptr;
}
