#include "Engine/Dx8/Dx8Shader.h"
#include "Engine/Dx9/DxTokens.h"
#include "Host/Direct3D/HostD3d.h"

#include <algorithm>
#include <bit>
#include <cstring>

using namespace DxToken;

namespace {

constexpr u32 MAX_INPUTS = 16;
constexpr u32 MAX_TOKENS = 0x100000;

// Returns the position after an instruction and its parameters. Returns null if the instruction is too long, or if it
// uses a constant that Direct3D 8 doesn't have.
const DWORD* FindInstructionEnd(const DWORD* instruction, const DWORD* codeEnd) {
    const u32 dataTokens = CountDataTokens(*instruction);
    if (*instruction & PARAMETER || dataTokens + 1 >= u32(codeEnd - instruction))
        return nullptr;
    const DWORD* end = instruction + 1 + dataTokens;
    if (dataTokens > 0)
        return end;
    // All other instructions end where the next token isn't a parameter. The last token of the code never is.
    for (; *end & PARAMETER; ++end) {
        const bool isConstant = (*end & TYPE) == TYPE_CONSTANT;
        if (isConstant && (*end & NUMBER) >= DX8_VERTEX_CONSTANTS)
            return nullptr;
    }
    return end;
}

}  // namespace

Dx8Declaration::Dx8Declaration(const D3DVERTEXELEMENT9* elementsUpToEnd) {
    for (const D3DVERTEXELEMENT9* element = elementsUpToEnd; element->Stream != D3DDECL_END.Stream; ++element)
        elements.push_back(*element);
}

Dx8VertexShader* Dx8VertexShader::Create(IDirect3DDevice8& device, const DWORD* code) {
    // Whether the device accepts the code doesn't depend on the layout, so test it with this one.
    constexpr D3DVERTEXELEMENT9 testLayout[] = {
        {0, 0, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 0}};
    auto* shader = new Dx8VertexShader(device);
    if (shader->Read(code) && shader->GetHandle(testLayout))
        return shader;
    shader->Release();
    return nullptr;
}

Dx8VertexShader::~Dx8VertexShader() {
    for (const Variant& variant : m_variants)
        if (variant.handle)
            m_device->DeleteVertexShader(variant.handle);
}

// Separates the declarations of inputs from the other code. Returns false if the code isn't valid.
bool Dx8VertexShader::Read(const DWORD* code) {
    if (*code != VS_1_1)
        return false;
    const DWORD* end = code + HostD3dShaderWords(code, MAX_TOKENS);
    if (end == code)
        return false;
    m_code.push_back(*code);
    const DWORD* instruction = code + 1;
    const DWORD* endToken = end - 1;
    while (instruction < endToken) {
        const DWORD* next = FindInstructionEnd(instruction, end);
        if (!next)
            return false;
        if (*instruction == DCL) {
            const DWORD* parameters = instruction + 1;
            if (next - parameters != 2)
                return false;
            const u32 usage = parameters[0], registerNumber = parameters[1] & NUMBER;
            if (registerNumber >= MAX_INPUTS)
                return false;
            constexpr u32 usageMask = 0x1F, usageIndexMask = 0xF;
            m_inputs.push_back({usage & usageMask, usage >> 16 & usageIndexMask, registerNumber});
        } else {
            m_code.insert(m_code.end(), instruction, next);
        }
        instruction = next;
    }
    m_code.push_back(END);
    return true;
}

// Creates the shader for a vertex layout. Returns its handle, or 0 if there are too many elements or the device rejects
// the shader. Each element goes to the register that the code declares for it. Elements that the code doesn't use get
// free registers: they can't be left out, because the offsets of the others depend on them.
DWORD Dx8VertexShader::CreateVariant(std::span<const D3DVERTEXELEMENT9> elements) const {
    u32 usedRegisters = 0;
    for (const Input& input : m_inputs)
        usedRegisters |= 1u << input.registerNumber;
    std::vector<DWORD> declaration = {D3DVSD_STREAM(0)};
    for (const D3DVERTEXELEMENT9& element : elements) {
        const auto input = std::ranges::find_if(m_inputs, [&](const Input& candidate) {
            return candidate.usage == element.Usage && candidate.usageIndex == element.UsageIndex;
        });
        const u32 firstFreeRegister = u32(std::countr_one(usedRegisters));
        const u32 registerNumber = input != m_inputs.end() ? input->registerNumber : firstFreeRegister;
        if (registerNumber >= MAX_INPUTS)
            return 0;
        usedRegisters |= 1u << registerNumber;
        declaration.push_back(D3DVSD_REG(registerNumber, element.Type));
    }
    declaration.push_back(D3DVSD_END());
    DWORD handle = 0;
    return SUCCEEDED(m_device->CreateVertexShader(declaration.data(), m_code.data(), &handle, 0)) ? handle : 0;
}

DWORD Dx8VertexShader::GetHandle(std::span<const D3DVERTEXELEMENT9> elements) {
    for (const Variant& variant : m_variants)
        if (variant.elements.size() == elements.size() &&
            std::memcmp(variant.elements.data(), elements.data(), elements.size_bytes()) == 0)
            return variant.handle;
    m_variants.push_back({{elements.begin(), elements.end()}, CreateVariant(elements)});
    return m_variants.back().handle;
}

Dx8PixelShader* Dx8PixelShader::Create(IDirect3DDevice8& device, const DWORD* code) {
    DWORD handle = 0;
    if (*code > PS_1_4 || FAILED(device.CreatePixelShader(code, &handle)))
        return nullptr;
    return new Dx8PixelShader(device, handle);
}
