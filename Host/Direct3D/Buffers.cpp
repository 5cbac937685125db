/*
 * Keeps vertex and index data in OpenGL buffer objects, and works out where the elements of a
 * vertex lie in them. A buffer must be allocated before it can be locked, which maps a range of it
 * until the unlock. For draws, it caches a vertex array for each pair of layout and stride, which
 * Core::BindVertices fills in on first use. Layouts are built up element by element.
 */
#include "Host/Direct3D/Core.h"

Buffer::Buffer(Core& core, u32 bytes, D3DPOOL pool) : m_core(core), m_size(bytes), m_pool(pool), m_id(NewResourceId()) {
    m_core.AddUser(pool);
}

Buffer::~Buffer() {
    if (m_name) {
        m_core.UseContext();
        // OpenGL can give a deleted name to a new array. If Core still held the old name as bound,
        // BindVertices would skip binding the new one.
        for (const VertexArray& array : m_vertexArrays) {
            m_core.ClearVertexArrayBinding(array.name);
            gl.DeleteVertexArrays(1, &array.name);
        }
        gl.DeleteBuffers(1, &m_name);
    }
    m_core.RemoveUser(m_pool);
}

// To change a buffer, bind it to GL_COPY_WRITE_BUFFER. Binding it to another target could alter the current vertex
// array.
bool Buffer::Allocate() {
    m_core.UseContext();
    // An older error would otherwise be the one that GetError returns below.
    GlClearErrors();
    gl.GenBuffers(1, &m_name);
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, m_name);
    gl.BufferData(GL_COPY_WRITE_BUFFER, GLsizeiptr(m_size), nullptr, GL_DYNAMIC_DRAW);
    return gl.GetError() != GL_OUT_OF_MEMORY;
}

HRESULT Buffer::Lock(u32 offset, u32 bytes, void** data, DWORD flags) {
    if (!offset && !bytes)
        bytes = m_size;
    // The size is checked before the subtraction, which therefore can't wrap. In a buffer of 100
    // bytes, 30 bytes at offset 80 are refused, because 80 > 70.
    if (!data || m_isLocked || !bytes || bytes > m_size || offset > m_size - bytes)
        return D3DERR_INVALIDCALL;
    // Read-only wins over the other flags, since OpenGL can't combine reading with discarding.
    // Discarding gives up the whole buffer's content, not just the range. Without overwriting,
    // OpenGL doesn't wait for earlier draws, so the caller must leave their data alone.
    GLbitfield access = GL_MAP_WRITE_BIT;
    if (flags & D3DLOCK_READONLY)
        access = GL_MAP_READ_BIT;
    else if (flags & D3DLOCK_DISCARD)
        access |= GL_MAP_INVALIDATE_BUFFER_BIT;
    else if (flags & D3DLOCK_NOOVERWRITE)
        access |= GL_MAP_UNSYNCHRONIZED_BIT;
    m_core.UseContext();
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, m_name);
    *data = gl.MapBufferRange(GL_COPY_WRITE_BUFFER, offset, GLsizeiptr(bytes), access);
    m_isLocked = *data;
    return m_isLocked ? D3D_OK : E_OUTOFMEMORY;
}

HRESULT Buffer::Unlock() {
    if (!m_isLocked)
        return D3DERR_INVALIDCALL;
    m_core.UseContext();
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, m_name);
    gl.UnmapBuffer(GL_COPY_WRITE_BUFFER);
    m_isLocked = false;
    return D3D_OK;
}

Buffer::VertexArray& Buffer::GetVertexArray(u32 layoutId, u32 stride) {
    for (VertexArray& array : m_vertexArrays) {
        if (array.layoutId == layoutId && array.stride == stride)
            return array;
    }
    VertexArray& array = m_vertexArrays.emplace_back(VertexArray{layoutId, stride, 0, 0});
    gl.GenVertexArrays(1, &array.name);
    return array;
}

bool VertexLayout::Add(u32 location, u8 type, u32 offset) {
    static constexpr u32 sizes[] = {4, 8, 12, 16, 4, 4};     // index: D3DDECLTYPE_...
    // Elements store their offset in 16 bits.
    if (type >= std::size(sizes) || elements.size() == VertexLocationCount || offset > 0xFFFF)
        return false;
    elements.push_back({u8(location), type, u16(offset)});
    size = std::max(size, offset + sizes[type]);
    return true;
}

// Converts a vertex format to a layout. The format's bits say which elements a vertex has. The elements follow each
// other without gaps.
bool VertexLayoutFromFvf(DWORD fvf, VertexLayout& layout) {
    constexpr DWORD positionMask = 0xE, maxCoordinateSets = 8;
    layout = {};
    // Each element starts at the size reached so far. Position, normal, diffuse colour and one
    // coordinate set get the offsets 0, 12, 24 and 28, and the size becomes 36.
    auto add = [&](u32 location, u8 type) { layout.Add(location, type, layout.size); };
    switch (fvf & positionMask) {
    case D3DFVF_XYZ:
        add(LocationPosition, D3DDECLTYPE_FLOAT3);
        break;
    case D3DFVF_XYZRHW:
        add(LocationPosition, D3DDECLTYPE_FLOAT4);
        layout.isTransformed = true;
        break;
    case D3DFVF_XYZB1:
        // The position is followed by a single blend value, which is either the number of the vertex's world matrix or
        // a weight.
        add(LocationPosition, D3DDECLTYPE_FLOAT3);
        if (fvf & D3DFVF_LASTBETA_D3DCOLOR)
            add(LocationBlendIndices, D3DDECLTYPE_D3DCOLOR);
        else if (fvf & D3DFVF_LASTBETA_UBYTE4)
            add(LocationBlendIndices, D3DDECLTYPE_UBYTE4);
        else
            add(LocationBlendWeight, D3DDECLTYPE_FLOAT1);
        break;
    default:
        return false;
    }
    if (fvf & D3DFVF_NORMAL)
        add(LocationNormal, D3DDECLTYPE_FLOAT3);
    if (fvf & D3DFVF_DIFFUSE)
        add(LocationColor0, D3DDECLTYPE_D3DCOLOR);
    if (fvf & D3DFVF_SPECULAR)
        add(LocationColor1, D3DDECLTYPE_D3DCOLOR);
    const u32 setCount = (fvf & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT;
    // With more than eight sets, the first eight are still added, but the result is false.
    for (u32 i = 0; i < setCount && i < maxCoordinateSets; ++i)
        add(LocationCoordinate0 + i, D3DDECLTYPE_FLOAT2);
    return setCount <= maxCoordinateSets;
}
