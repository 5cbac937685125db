/*
 * Turns the bits of a vertex format into a Direct3D declaration of one tightly packed stream and
 * sets it on the device. Each format's declaration is created on first use and kept in the
 * context.
 */
#include "Engine/Dx9/Dx9Dev.h"

#include <vector>

namespace {

struct Element { FvfWord bit; u16 size; u8 type, usage; };
// The order is the memory layout, because offsets are the running sum of the sizes. A position, a
// diffuse colour and one texture set lie at 0, 12 and 16. GR_FVF_PACKED_FRAME has three rows, so
// its one bit adds 12 bytes.
constexpr Element ELEMENTS[] = {
    {GR_FVF_POSITION, 12, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION},
    {GR_FVF_BLEND_INDEX, 4, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_BLENDINDICES},
    {GR_FVF_NORMAL, 12, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL},
    {GR_FVF_DIFFUSE, 4, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR},
    {GR_FVF_TANGENT, 12, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_TANGENT},
    {GR_FVF_BINORMAL, 12, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_BINORMAL},
    {GR_FVF_PACKED_FRAME, 4, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_NORMAL},
    {GR_FVF_PACKED_FRAME, 4, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_TANGENT},
    {GR_FVF_PACKED_FRAME, 4, D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_BINORMAL},
};

DxRef<IDirect3DVertexDeclaration9> CreateDeclaration(IDirect3DDevice9& device, FvfWord format) {
    std::vector<D3DVERTEXELEMENT9> elements;
    u16 offset = 0;
    auto addElement = [&](const Element& element, u8 usageIndex) {
        elements.push_back({0, offset, element.type, D3DDECLMETHOD_DEFAULT, element.usage, usageIndex});
        offset = u16(offset + element.size);
    };
    for (const Element& element : ELEMENTS)
        if (format & element.bit)
            addElement(element, 0);
    for (u32 set = 0; set < GrFvfGetTexSetCount(format); ++set)
        addElement({0, 8, D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}, u8(set));
    elements.push_back(D3DDECL_END);

    DxRef<IDirect3DVertexDeclaration9> declaration;
    Dx9DevCheck(device.CreateVertexDeclaration(elements.data(), declaration.Out()));
    return declaration;
}

}  // namespace

void Dx9FvfSet(DdiDeviceContext& context, FvfWord format) {
    // For a new format, this inserts an empty entry. The reference makes the assignment below fill
    // the map itself.
    DxRef<IDirect3DVertexDeclaration9>& declaration = context.declarations[format];
    if (!declaration)
        declaration = CreateDeclaration(*context.device.Get(), format);
    Dx9DevCheck(context.device->SetVertexDeclaration(declaration.Get()));
}
