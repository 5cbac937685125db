#include "Engine/Dx8/Dx8Shader.h"
#include "Engine/Dx9/DxTokens.h"
#include "Host/Direct3D/HostD3d.h"

#include <algorithm>
#include <bit>
#include <cstring>

using namespace DxToken;

namespace {

constexpr u32 INPUTS = 16;
constexpr u32 MOST_WORDS = 0x100000;

}  // namespace

Dx8Declaration::Dx8Declaration(const D3DVERTEXELEMENT9* list) {
    for (; list->Stream != D3DDECL_END.Stream; ++list)
        elements.push_back(*list);
}

Dx8VertexShader* Dx8VertexShader::Create(IDirect3DDevice8& device, const DWORD* code) {
    // Whether the device takes the code shows with any layout.
    constexpr D3DVERTEXELEMENT9 trial[] = {{0, 0, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 0}};
    auto* shader = new Dx8VertexShader(device);
    if (shader->Read(code) && shader->HandleFor(trial))
        return shader;
    shader->Release();
    return nullptr;
}

Dx8VertexShader::~Dx8VertexShader() {
    for (const Variant& variant : m_variants)
        if (variant.handle)
            m_device->DeleteVertexShader(variant.handle);
}

bool Dx8VertexShader::Read(const DWORD* code) {
    if (*code != VS_1_1)
        return false;
    const DWORD* end = code + HostD3dShaderWords(code, MOST_WORDS);
    if (end == code)
        return false;
    m_code.push_back(*code++);
    for (const DWORD* next; code + 1 < end; code = next) {
        if (*code & PARAMETER || DataWords(*code) + 1 >= u32(end - code))
            return false;
        next = code + 1 + DataWords(*code);
        const DWORD* parameters = next;
        for (; parameters == code + 1 && *next & PARAMETER; ++next)
            if ((*next & TYPE) == TYPE_CONSTANT && (*next & NUMBER) >= DX8_VERTEX_CONSTANTS)
                return false;
        if (*code != DCL)
            m_code.insert(m_code.end(), code, next);
        else if (next - parameters == 2 && (parameters[1] & NUMBER) < INPUTS)
            m_inputs.push_back({parameters[0] & 0x1F, parameters[0] >> 16 & 0xF, parameters[1] & NUMBER});
        else
            return false;
    }
    m_code.push_back(END);
    return true;
}

// Each element goes to the register that the code has declared for it; those that it doesn't read, to any other.
DWORD Dx8VertexShader::CreateVariant(std::span<const D3DVERTEXELEMENT9> elements) const {
    u32 taken = 0;
    for (const Input& input : m_inputs)
        taken |= 1u << input.number;
    std::vector<DWORD> declaration = {D3DVSD_STREAM(0)};
    for (const D3DVERTEXELEMENT9& element : elements) {
        const auto input = std::ranges::find_if(m_inputs, [&](const Input& each) {
            return each.usage == element.Usage && each.usageIndex == element.UsageIndex;
        });
        const u32 number = input != m_inputs.end() ? input->number : u32(std::countr_one(taken));
        if (number >= INPUTS)
            return 0;
        taken |= 1u << number;
        declaration.push_back(D3DVSD_REG(number, element.Type));
    }
    declaration.push_back(D3DVSD_END());
    DWORD handle = 0;
    return SUCCEEDED(m_device->CreateVertexShader(declaration.data(), m_code.data(), &handle, 0)) ? handle : 0;
}

DWORD Dx8VertexShader::HandleFor(std::span<const D3DVERTEXELEMENT9> elements) {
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
