#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrServices.h"
#include "Host/Direct3D/Direct3D9.h"

#include <vector>

struct DdiDeviceContext;

// Vertices and indices on the device: many small ranges in a few large buffers. What stays the same from frame to frame
// is written once; the rest goes into buffers that are filled anew in each frame.

// A range in a buffer. When the buffer lost its content, it belongs to an older generation of it.
struct DxBufferAlloc {
    u32 buffer = 0xFFFFFFFF;                      // -1: no range
    u32 generation = 0;
    u32 offset = 0;                               // bytes, a multiple of the stride
    u32 reserved = 0;                             // bytes, with those left out before it
    u32 stride = 0, count = 0;

    explicit operator bool() const { return buffer != 0xFFFFFFFF; }
    u32 First() const { return offset / stride; }
};

struct DdiBuffer {
    DxRef<IDirect3DVertexBuffer9> vertices;       // one of the two; none in a free slot
    DxRef<IDirect3DIndexBuffer9> indices;
    u32  generation = 0;
    u32  size = 0;
    u32  fill = 0;                                // bytes given away from the start on
    u32  live = 0;                                // bytes of the ranges that are still in use
    u32  lastDraw = 0, lastLock = 0;              // frames
    bool isPerFrame = false;
    bool isDedicated = false;                     // holds a single range
};

struct Dx9Buffers {
    struct IndexSet {
        DxBufferAlloc range;
        u32  vertexCount = 0;
        bool isChecked = false, isUsable = false;
    };
    struct VertexSet {
        DxBufferAlloc range;
        FvfWord format = 0, source = 0;
        u32  matrixCount = 0;                     // that its vertices name
    };

    std::vector<DdiBuffer> buffers;
    std::vector<DxBufferAlloc> freed;             // at the end of the frame
    std::vector<IndexSet>  indexSets;             // by geoset id
    std::vector<VertexSet> vertexSets;
    u32 latest[2][2] = {};                        // by kind and per-frame flag: the buffer that last had room
    u32 stream = 0xFFFFFFFF, stride = 0;          // the buffers that are bound to the device
    u32 index = 0xFFFFFFFF;
};

// What a draw command draws. Without a vertex range it is left out.
struct Dx9Geometry {
    DxBufferAlloc vertices, indices;
    FvfWord format = 0;
    u32     vertexCount = 0;
    bool    isInWorld = false;                    // the vertices are world positions already
};
void Dx9BufferOutputGeoset(DdiDeviceContext& context, u32 materialFlags, const DdiDraw& draw, Dx9Geometry& out);
void Dx9BufferOutputDynaset(DdiDeviceContext& context, const DdiDraw& draw, Dx9Geometry& out);

void Dx9BufferSetStream(DdiDeviceContext& context, const DxBufferAlloc& vertices);
void Dx9BufferSetIndices(DdiDeviceContext& context, const DxBufferAlloc& indices);
void Dx9BufferUnbind(DdiDeviceContext& context);

void Dx9BufferEndFrame(DdiDeviceContext& context);
void Dx9BufferReleaseAll(DdiDeviceContext& context);
void Dx9BufferReleaseIndexSet(DdiDeviceContext& context, u32 id);
void Dx9BufferReleaseVertexSet(DdiDeviceContext& context, u32 id);

// The ranges themselves. `perFrame`: written in each frame, and gone at its end.
DxBufferAlloc Dx9BufferAllocVertices(DdiDeviceContext& context, u32 stride, u32 count, bool perFrame);
DxBufferAlloc Dx9BufferAllocIndices(DdiDeviceContext& context, u32 count, bool perFrame);
bool  Dx9BufferIsValid(const DdiDeviceContext& context, const DxBufferAlloc& range);
void* Dx9BufferLock(DdiDeviceContext& context, const DxBufferAlloc& range);       // null: failed
void  Dx9BufferUnlock(DdiDeviceContext& context, const DxBufferAlloc& range);
void  Dx9BufferFreeLater(DdiDeviceContext& context, DxBufferAlloc& range);
