#include "Host/Direct3D/Core.h"

Buffer::Buffer(Core& core, u32 bytes, D3DPOOL pool) : m_core(core), m_bytes(bytes), m_pool(pool), m_id(ResourceId()) {
    m_core.AddUser(pool);
}

Buffer::~Buffer() {
    if (m_name) {
        m_core.Use();
        for (const Array& array : m_arrays) {
            m_core.ForgetArray(array.name);
            gl.DeleteVertexArrays(1, &array.name);
        }
        gl.DeleteBuffers(1, &m_name);
    }
    m_core.RemoveUser(m_pool);
}

// The binding for copies leaves the vertex arrays untouched.
bool Buffer::Make() {
    m_core.Use();
    while (gl.GetError() != GL_NO_ERROR) {
    }
    gl.GenBuffers(1, &m_name);
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, m_name);
    gl.BufferData(GL_COPY_WRITE_BUFFER, GLsizeiptr(m_bytes), nullptr, GL_DYNAMIC_DRAW);
    return gl.GetError() != GL_OUT_OF_MEMORY;
}

HRESULT Buffer::Lock(u32 offset, u32 bytes, void** data, DWORD flags) {
    if (!offset && !bytes)
        bytes = m_bytes;
    if (!data || m_locked || !bytes || bytes > m_bytes || offset > m_bytes - bytes)
        return D3DERR_INVALIDCALL;
    GLbitfield access = GL_MAP_WRITE_BIT;
    if (flags & D3DLOCK_READONLY)
        access = GL_MAP_READ_BIT;
    else if (flags & D3DLOCK_DISCARD)
        access |= GL_MAP_INVALIDATE_BUFFER_BIT;
    else if (flags & D3DLOCK_NOOVERWRITE)
        access |= GL_MAP_UNSYNCHRONIZED_BIT;
    m_core.Use();
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, m_name);
    *data = gl.MapBufferRange(GL_COPY_WRITE_BUFFER, offset, GLsizeiptr(bytes), access);
    m_locked = *data;
    return m_locked ? D3D_OK : E_OUTOFMEMORY;
}

HRESULT Buffer::Unlock() {
    if (!m_locked)
        return D3DERR_INVALIDCALL;
    m_core.Use();
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, m_name);
    gl.UnmapBuffer(GL_COPY_WRITE_BUFFER);
    m_locked = false;
    return D3D_OK;
}

Buffer::Array& Buffer::ArrayFor(u32 layout, u32 stride) {
    for (Array& array : m_arrays) {
        if (array.layout == layout && array.stride == stride)
            return array;
    }
    Array& array = m_arrays.emplace_back(Array{layout, stride, 0, 0});
    gl.GenVertexArrays(1, &array.name);
    return array;
}

bool VertexLayout::Add(u32 location, u8 type, u32 offset) {
    static constexpr u32 sizes[] = {4, 8, 12, 16, 4, 4};
    if (type >= std::size(sizes) || elements.size() == VertexLocations || offset > 0xFFFF)
        return false;
    elements.push_back({u8(location), type, u16(offset)});
    size = std::max(size, offset + sizes[type]);
    return true;
}

bool VertexLayoutOfFormat(DWORD fvf, VertexLayout& out) {
    out = {};
    auto add = [&](u32 location, u8 type) { out.Add(location, type, out.size); };
    switch (fvf & 0xE) {
    case D3DFVF_XYZ:
        add(0, D3DDECLTYPE_FLOAT3);
        break;
    case D3DFVF_XYZRHW:
        add(0, D3DDECLTYPE_FLOAT4);
        out.transformed = true;
        break;
    case D3DFVF_XYZB1:
        add(0, D3DDECLTYPE_FLOAT3);
        if (fvf & D3DFVF_LASTBETA_D3DCOLOR)
            add(2, D3DDECLTYPE_D3DCOLOR);
        else if (fvf & D3DFVF_LASTBETA_UBYTE4)
            add(2, D3DDECLTYPE_UBYTE4);
        else
            add(1, D3DDECLTYPE_FLOAT1);
        break;
    default:
        return false;
    }
    if (fvf & D3DFVF_NORMAL)
        add(3, D3DDECLTYPE_FLOAT3);
    if (fvf & D3DFVF_DIFFUSE)
        add(5, D3DDECLTYPE_D3DCOLOR);
    if (fvf & D3DFVF_SPECULAR)
        add(6, D3DDECLTYPE_D3DCOLOR);
    u32 sets = (fvf & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT;
    for (u32 i = 0; i < sets && i < 8; ++i)
        add(7 + i, D3DDECLTYPE_FLOAT2);
    return sets <= 8;
}
