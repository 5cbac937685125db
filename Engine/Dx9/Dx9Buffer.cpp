#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Mem.h"

#include <algorithm>

namespace {

constexpr u32 SHARED_SIZE = 0x40000;                          // bytes
constexpr u32 MIN_DEDICATED_SIZE = SHARED_SIZE * 2 / 3;       // larger ranges get their own buffer
constexpr u32 MAX_IDLE_FRAMES = 600;                          // unused buffers are destroyed after this time

bool IsFree(const DdiBuffer& buffer) { return !buffer.vertices && !buffer.indices; }

// Creates the Direct3D buffer. If there isn't enough video memory, frees some and tries again, then uses system memory.
bool CreateDeviceBuffer(DdiDeviceContext& context, DdiBuffer& buffer, bool isVertices) {
    IDirect3DDevice9& device = *context.device.Get();
    DWORD usage = D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY;
    if (context.usesSoftwareVertices)
        usage |= D3DUSAGE_SOFTWAREPROCESSING;
    const auto tryCreate = [&](D3DPOOL pool) {
        if (isVertices)
            return device.CreateVertexBuffer(buffer.size, usage, 0, pool, buffer.vertices.Out(), nullptr);
        return device.CreateIndexBuffer(buffer.size, usage, D3DFMT_INDEX16, pool, buffer.indices.Out(), nullptr);
    };
    const auto canRetry = [](HRESULT result) { return FAILED(result) && result != D3DERR_DRIVERINTERNALERROR; };

    HRESULT result = tryCreate(D3DPOOL_DEFAULT);
    if (canRetry(result)) {
        device.EvictManagedResources();
        result = tryCreate(D3DPOOL_DEFAULT);
    }
    if (canRetry(result))
        result = tryCreate(D3DPOOL_SYSTEMMEM);
    if (SUCCEEDED(result))
        return true;

    if (result == D3DERR_DRIVERINTERNALERROR)
        context.hasDriverFailed = true;
    if (result == E_OUTOFMEMORY)
        MemOutOfMemory();
    return false;
}

void DestroyBuffer(DdiBuffer& buffer) {
    u32 generation = buffer.generation + 1;
    buffer = {};
    buffer.generation = generation;
}

// Returns null on failure.
DdiBuffer* Dx9BufferCreate(DdiDeviceContext& context, bool isVertices, u32 size, bool isPerFrame) {
    auto& buffers = context.buffers.buffers;
    auto slot = std::find_if(buffers.begin(), buffers.end(), IsFree);
    if (slot == buffers.end())
        slot = buffers.emplace(slot);
    slot->size = size;
    slot->isPerFrame = isPerFrame;
    slot->isDedicated = size != SHARED_SIZE;      // any other size is that of a single large range
    slot->lastDrawFrame = context.frame;
    return CreateDeviceBuffer(context, *slot, isVertices) ? &*slot : nullptr;
}

// Returns the number of bytes to skip before the next range, because its offset must be a multiple of the stride.
u32 GetPadding(const DdiBuffer& buffer, u32 stride) {
    return (stride - buffer.nextOffset % stride) % stride;
}

// Returns a shared buffer that has space for a range of `size` bytes, or null.
DdiBuffer* FindSharedBuffer(Dx9Buffers& buffers, bool isVertices, u32 stride, u32 size, bool isPerFrame) {
    const auto hasSpace = [&](const DdiBuffer& buffer) {
        const bool hasSameType = isVertices ? bool(buffer.vertices) : bool(buffer.indices);
        return hasSameType && !buffer.isDedicated && buffer.isPerFrame == isPerFrame &&
               buffer.size - buffer.nextOffset >= size + GetPadding(buffer, stride);
    };
    // The buffer of the last allocation probably has space.
    const u32 currentBuffer = buffers.currentBuffer[isVertices][isPerFrame];
    if (currentBuffer < buffers.buffers.size() && hasSpace(buffers.buffers[currentBuffer]))
        return &buffers.buffers[currentBuffer];
    const auto found = std::find_if(buffers.buffers.begin(), buffers.buffers.end(), hasSpace);
    return found != buffers.buffers.end() ? &*found : nullptr;
}

// Allocates a range in a shared buffer, or in a buffer of its own if it is large.
DxBufferAlloc Dx9BufferAlloc(DdiDeviceContext& context, bool isVertices, u32 stride, u32 count, bool isPerFrame) {
    const u32 size = stride * count;
    ASSERT(size > 0);
    const bool isLarge = size >= MIN_DEDICATED_SIZE;
    DdiBuffer* buffer = nullptr;
    if (!isLarge)
        buffer = FindSharedBuffer(context.buffers, isVertices, stride, size, isPerFrame);
    if (!buffer)
        buffer = Dx9BufferCreate(context, isVertices, isLarge ? size : SHARED_SIZE, isPerFrame);
    if (!buffer)
        return {};

    const u32 index = u32(buffer - context.buffers.buffers.data());
    if (!buffer->isDedicated)
        context.buffers.currentBuffer[isVertices][isPerFrame] = index;
    const u32 padding = GetPadding(*buffer, stride), reservedSize = size + padding;
    DxBufferAlloc range = {index, buffer->generation, buffer->nextOffset + padding, reservedSize, stride, count};
    buffer->nextOffset += range.reserved;
    buffer->liveSize += range.reserved;
    if (isPerFrame)
        context.buffers.pendingFrees.push_back(range);
    return range;
}

void Dx9BufferFree(DdiDeviceContext& context, const DxBufferAlloc& range) {
    if (!Dx9BufferIsValid(context, range))
        return;
    DdiBuffer& buffer = context.buffers.buffers[range.buffer];
    buffer.liveSize -= range.reserved;
    if (buffer.isDedicated)
        DestroyBuffer(buffer);
}

// Empties a buffer. Its ranges become invalid, and are written again when they are next drawn.
void Discard(DdiBuffer& buffer) {
    ++buffer.generation;
    buffer.nextOffset = buffer.liveSize = 0;
    void* data;
    if (buffer.vertices && SUCCEEDED(buffer.vertices->Lock(0, 0, &data, D3DLOCK_DISCARD)))
        buffer.vertices->Unlock();
    if (buffer.indices && SUCCEEDED(buffer.indices->Lock(0, 0, &data, D3DLOCK_DISCARD)))
        buffer.indices->Unlock();
}

// Returns the buffer of a range, and marks it as used in this frame.
const DdiBuffer& Dx9BufferTouch(DdiDeviceContext& context, const DxBufferAlloc& range) {
    ASSERT(Dx9BufferIsValid(context, range));
    DdiBuffer& buffer = context.buffers.buffers[range.buffer];
    buffer.lastDrawFrame = context.frame;
    return buffer;
}

}  // namespace

DxBufferAlloc Dx9BufferAllocVertices(DdiDeviceContext& context, u32 stride, u32 count, bool isPerFrame) {
    return Dx9BufferAlloc(context, true, stride, count, isPerFrame);
}

DxBufferAlloc Dx9BufferAllocIndices(DdiDeviceContext& context, u32 count, bool isPerFrame) {
    return Dx9BufferAlloc(context, false, sizeof(u16), count, isPerFrame);
}

bool Dx9BufferIsValid(const DdiDeviceContext& context, const DxBufferAlloc& range) {
    return range && range.buffer < context.buffers.buffers.size() &&
           context.buffers.buffers[range.buffer].generation == range.generation;
}

void* Dx9BufferLock(DdiDeviceContext& context, const DxBufferAlloc& range) {
    ASSERT(Dx9BufferIsValid(context, range));
    DdiBuffer& buffer = context.buffers.buffers[range.buffer];
    // The first lock in a frame discards the content from the previous frame.
    const bool discards = buffer.isPerFrame && buffer.lastLockFrame != context.frame;
    DWORD flags = D3DLOCK_NOSYSLOCK | (discards ? D3DLOCK_DISCARD : D3DLOCK_NOOVERWRITE);
    if (context.adapter.compat & DX9_COMPAT_PLAIN_LOCKS)
        flags = 0;
    void* data = nullptr;
    u32 size = range.stride * range.count;
    HRESULT result = buffer.vertices ? buffer.vertices->Lock(range.offset, size, &data, flags)
                                     : buffer.indices->Lock(range.offset, size, &data, flags);
    if (FAILED(result)) {
        context.hasDriverFailed |= result == D3DERR_DRIVERINTERNALERROR;
        return nullptr;
    }
    buffer.lastLockFrame = context.frame;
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
        context.buffers.pendingFrees.push_back(range);
    range = {};
}

void Dx9BufferSetStream(DdiDeviceContext& context, const DxBufferAlloc& vertices) {
    const DdiBuffer& buffer = Dx9BufferTouch(context, vertices);
    Dx9Buffers& bound = context.buffers;
    if (bound.boundVertexBuffer == vertices.buffer && bound.boundStride == vertices.stride)
        return;
    Dx9DevCheck(context.device->SetStreamSource(0, buffer.vertices.Get(), 0, vertices.stride));
    bound.boundVertexBuffer = vertices.buffer;
    bound.boundStride = vertices.stride;
}

void Dx9BufferSetIndices(DdiDeviceContext& context, const DxBufferAlloc& indices) {
    const DdiBuffer& buffer = Dx9BufferTouch(context, indices);
    if (context.buffers.boundIndexBuffer == indices.buffer)
        return;
    Dx9DevCheck(context.device->SetIndices(buffer.indices.Get()));
    context.buffers.boundIndexBuffer = indices.buffer;
}

void Dx9BufferUnbind(DdiDeviceContext& context) {
    Dx9DevCheck(context.device->SetStreamSource(0, nullptr, 0, 0));
    Dx9DevCheck(context.device->SetIndices(nullptr));
    context.buffers.boundVertexBuffer = context.buffers.boundIndexBuffer = 0xFFFFFFFF;
}

// Frees the ranges that aren't needed any more, and destroys buffers that haven't been used for a while.
void Dx9BufferEndFrame(DdiDeviceContext& context) {
    for (const DxBufferAlloc& range : context.buffers.pendingFrees)
        Dx9BufferFree(context, range);
    context.buffers.pendingFrees.clear();
    for (DdiBuffer& buffer : context.buffers.buffers) {
        if (IsFree(buffer))
            continue;
        // A buffer can be nearly full although most of its ranges have been freed. Discard() makes all of its space
        // available again.
        const bool isMostlyFreed = buffer.nextOffset > buffer.size / 4 * 3 && buffer.liveSize < buffer.size / 4;
        if (context.frame - buffer.lastDrawFrame > MAX_IDLE_FRAMES)
            DestroyBuffer(buffer);
        else if (buffer.isPerFrame)
            buffer.nextOffset = buffer.liveSize = 0;          // the next lock discards the content
        else if (!buffer.isDedicated && isMostlyFreed)
            Discard(buffer);
    }
}

void Dx9BufferReleaseAll(DdiDeviceContext& context) {
    ASSERT(!context.isInBatch);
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
