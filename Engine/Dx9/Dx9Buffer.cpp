#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Mem.h"

#include <algorithm>

namespace {

constexpr u32 SHARED_SIZE = 0x40000;
constexpr u32 DEDICATED_FROM = SHARED_SIZE * 2 / 3;           // larger ranges get a buffer of their own
constexpr u32 IDLE_FRAMES = 600;                              // after which a buffer goes

bool IsFree(const DdiBuffer& buffer) { return !buffer.vertices && !buffer.indices; }

// The third attempt asks for system memory.
bool MakeBuffer(DdiDeviceContext& context, DdiBuffer& buffer, bool isVertices) {
    IDirect3DDevice9& device = *context.device.Get();
    DWORD usage = D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY | (context.softwareVertices ? D3DUSAGE_SOFTWAREPROCESSING : 0);
    HRESULT result = E_FAIL;
    for (u32 attempt = 0; attempt < 3; ++attempt) {
        D3DPOOL pool = attempt < 2 ? D3DPOOL_DEFAULT : D3DPOOL_SYSTEMMEM;
        result = isVertices ? device.CreateVertexBuffer(buffer.size, usage, 0, pool, buffer.vertices.Out(), nullptr)
                            : device.CreateIndexBuffer(buffer.size, usage, D3DFMT_INDEX16, pool, buffer.indices.Out(),
                                                       nullptr);
        if (SUCCEEDED(result))
            return true;
        if (result == D3DERR_DRIVERINTERNALERROR)
            break;
        if (attempt == 0)
            device.EvictManagedResources();
    }
    if (result == D3DERR_DRIVERINTERNALERROR)
        context.resetRequested = true;
    if (result == E_OUTOFMEMORY)
        MemOutOfMemory();
    return false;
}

void DestroyBuffer(DdiBuffer& buffer) {
    u32 generation = buffer.generation + 1;
    buffer = {};
    buffer.generation = generation;
}

// Null when none can be made.
DdiBuffer* Dx9BufferCreate(DdiDeviceContext& context, bool isVertices, u32 size, bool perFrame) {
    auto& buffers = context.buffers.buffers;
    auto slot = std::find_if(buffers.begin(), buffers.end(), IsFree);
    if (slot == buffers.end())
        slot = buffers.emplace(slot);
    slot->size = size;
    slot->isPerFrame = perFrame;
    slot->isDedicated = size != SHARED_SIZE;
    slot->lastDraw = context.frame;
    return MakeBuffer(context, *slot, isVertices) ? &*slot : nullptr;
}

DxBufferAlloc Dx9BufferAlloc(DdiDeviceContext& context, bool isVertices, u32 stride, u32 count, bool perFrame) {
    auto& buffers = context.buffers.buffers;
    u32& latest = context.buffers.latest[isVertices][perFrame];
    u32 size = stride * count;
    ASSERT(size > 0);
    auto padding = [&](const DdiBuffer& buffer) { return (stride - buffer.fill % stride) % stride; };
    auto hasRoom = [&](const DdiBuffer& buffer) {
        bool isKind = isVertices ? bool(buffer.vertices) : bool(buffer.indices);
        return isKind && !buffer.isDedicated && buffer.isPerFrame == perFrame &&
               buffer.size - buffer.fill >= size + padding(buffer);
    };
    DdiBuffer* buffer = nullptr;
    if (size < DEDICATED_FROM) {
        auto found = latest < buffers.size() && hasRoom(buffers[latest])
                         ? buffers.begin() + latest
                         : std::find_if(buffers.begin(), buffers.end(), hasRoom);
        if (found != buffers.end())
            buffer = &*found;
    }
    if (!buffer)
        buffer = Dx9BufferCreate(context, isVertices, size < DEDICATED_FROM ? SHARED_SIZE : size, perFrame);
    if (!buffer)
        return {};
    u32 index = u32(buffer - buffers.data()), left = padding(*buffer);
    if (!buffer->isDedicated)
        latest = index;
    DxBufferAlloc range = {index, buffer->generation, buffer->fill + left, size + left, stride, count};
    buffer->fill += range.reserved;
    buffer->live += range.reserved;
    if (perFrame)
        context.buffers.freed.push_back(range);
    return range;
}

void Dx9BufferFree(DdiDeviceContext& context, const DxBufferAlloc& range) {
    if (!Dx9BufferIsValid(context, range))
        return;
    DdiBuffer& buffer = context.buffers.buffers[range.buffer];
    buffer.live -= range.reserved;
    if (buffer.isDedicated)
        DestroyBuffer(buffer);
}

// The ranges that were in it are written again when they are next needed.
void Discard(DdiBuffer& buffer) {
    ++buffer.generation;
    buffer.fill = buffer.live = 0;
    void* data;
    if (buffer.vertices && SUCCEEDED(buffer.vertices->Lock(0, 0, &data, D3DLOCK_DISCARD)))
        buffer.vertices->Unlock();
    if (buffer.indices && SUCCEEDED(buffer.indices->Lock(0, 0, &data, D3DLOCK_DISCARD)))
        buffer.indices->Unlock();
}

const DdiBuffer& Dx9BufferTouch(DdiDeviceContext& context, const DxBufferAlloc& range) {
    ASSERT(Dx9BufferIsValid(context, range));
    DdiBuffer& buffer = context.buffers.buffers[range.buffer];
    buffer.lastDraw = context.frame;
    return buffer;
}

}  // namespace

DxBufferAlloc Dx9BufferAllocVertices(DdiDeviceContext& context, u32 stride, u32 count, bool perFrame) {
    return Dx9BufferAlloc(context, true, stride, count, perFrame);
}

DxBufferAlloc Dx9BufferAllocIndices(DdiDeviceContext& context, u32 count, bool perFrame) {
    return Dx9BufferAlloc(context, false, sizeof(u16), count, perFrame);
}

bool Dx9BufferIsValid(const DdiDeviceContext& context, const DxBufferAlloc& range) {
    return range && range.buffer < context.buffers.buffers.size() &&
           context.buffers.buffers[range.buffer].generation == range.generation;
}

void* Dx9BufferLock(DdiDeviceContext& context, const DxBufferAlloc& range) {
    ASSERT(Dx9BufferIsValid(context, range));
    DdiBuffer& buffer = context.buffers.buffers[range.buffer];
    DWORD flags = D3DLOCK_NOSYSLOCK |
                  (buffer.isPerFrame && buffer.lastLock != context.frame ? D3DLOCK_DISCARD : D3DLOCK_NOOVERWRITE);
    if (context.adapter.compat & DX9_COMPAT_PLAIN_LOCKS)
        flags = 0;
    void* data = nullptr;
    u32 size = range.stride * range.count;
    HRESULT result = buffer.vertices ? buffer.vertices->Lock(range.offset, size, &data, flags)
                                     : buffer.indices->Lock(range.offset, size, &data, flags);
    if (FAILED(result)) {
        context.resetRequested |= result == D3DERR_DRIVERINTERNALERROR;
        return nullptr;
    }
    buffer.lastLock = context.frame;
    return data;
}

void Dx9BufferUnlock(DdiDeviceContext& context, const DxBufferAlloc& range) {
    const DdiBuffer& buffer = context.buffers.buffers[range.buffer];
    if (buffer.vertices)
        buffer.vertices->Unlock();
    else
        buffer.indices->Unlock();
}

void Dx9BufferFreeLater(DdiDeviceContext& context, DxBufferAlloc& range) {
    if (range)
        context.buffers.freed.push_back(range);
    range = {};
}

void Dx9BufferSetStream(DdiDeviceContext& context, const DxBufferAlloc& vertices) {
    const DdiBuffer& buffer = Dx9BufferTouch(context, vertices);
    Dx9Buffers& bound = context.buffers;
    if (bound.stream == vertices.buffer && bound.stride == vertices.stride)
        return;
    Dx9DevCheck(context.device->SetStreamSource(0, buffer.vertices.Get(), 0, vertices.stride));
    bound.stream = vertices.buffer;
    bound.stride = vertices.stride;
}

void Dx9BufferSetIndices(DdiDeviceContext& context, const DxBufferAlloc& indices) {
    const DdiBuffer& buffer = Dx9BufferTouch(context, indices);
    if (context.buffers.index == indices.buffer)
        return;
    Dx9DevCheck(context.device->SetIndices(buffer.indices.Get()));
    context.buffers.index = indices.buffer;
}

void Dx9BufferUnbind(DdiDeviceContext& context) {
    Dx9DevCheck(context.device->SetStreamSource(0, nullptr, 0, 0));
    Dx9DevCheck(context.device->SetIndices(nullptr));
    context.buffers.stream = context.buffers.index = 0xFFFFFFFF;
}

void Dx9BufferEndFrame(DdiDeviceContext& context) {
    for (const DxBufferAlloc& range : context.buffers.freed)
        Dx9BufferFree(context, range);
    context.buffers.freed.clear();
    for (DdiBuffer& buffer : context.buffers.buffers) {
        if (IsFree(buffer))
            continue;
        if (context.frame - buffer.lastDraw > IDLE_FRAMES)
            DestroyBuffer(buffer);
        else if (buffer.isPerFrame)
            buffer.fill = buffer.live = 0;
        else if (!buffer.isDedicated && buffer.fill > buffer.size / 4 * 3 && buffer.live < buffer.size / 4)
            Discard(buffer);
    }
}

void Dx9BufferReleaseAll(DdiDeviceContext& context) {
    ASSERT(!context.inBatch);
    context.buffers = {};
}

void Dx9BufferReleaseIndexSet(DdiDeviceContext& context, u32 id) {
    auto& sets = context.buffers.indexSets;
    if (id < sets.size()) {
        Dx9BufferFreeLater(context, sets[id].range);
        sets[id] = {};
    }
}

void Dx9BufferReleaseVertexSet(DdiDeviceContext& context, u32 id) {
    auto& sets = context.buffers.vertexSets;
    if (id < sets.size()) {
        Dx9BufferFreeLater(context, sets[id].range);
        sets[id] = {};
    }
}
