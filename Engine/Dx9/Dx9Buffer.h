#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrServices.h"
#include "Host/Direct3D/Direct3D9.h"

#include <vector>

struct DdiDeviceContext;

// Vertices and indices on the device. Many small ranges share a few large buffers. Geometry that doesn't change is
// written once. Everything else is written to per-frame buffers, which are refilled in each frame.

// A range in a buffer. It is only valid while its generation is that of the buffer, which changes when the buffer
// discards its content.
struct DxBufferAlloc {
    u32 buffer = 0xFFFFFFFF;                      // index, -1 for an empty range
    u32 generation = 0;
    u32 offset = 0;                               // in bytes, a multiple of the stride
    u32 reserved = 0;                             // bytes including the padding before the offset
    u32 stride = 0, count = 0;                    // size and number of the vertices or indices

    explicit operator bool() const { return buffer != 0xFFFFFFFF; }
    u32 FirstElement() const { return offset / stride; }
};

struct DdiBuffer {
    DxRef<IDirect3DVertexBuffer9> vertices;       // either vertices or indices is set; neither in a free slot
    DxRef<IDirect3DIndexBuffer9> indices;
    u32  generation = 0;
    u32  size = 0;                                // in bytes, like the next two
    u32  nextOffset = 0;                          // where the next range will start
    u32  liveSize = 0;                            // total size of the ranges that are still in use
    u32  lastDrawFrame = 0, lastLockFrame = 0;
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
        FvfWord format = 0, sourceFormat = 0;     // on the device, and as the renderer has them
        u32  matrixCount = 0;                     // the highest matrix index of its vertices plus 1; 0 until counted
    };

    std::vector<DdiBuffer> buffers;
    std::vector<DxBufferAlloc> pendingFrees;      // freed at the end of the frame
    std::vector<IndexSet>  indexSets;             // by geoset id
    std::vector<VertexSet> vertexSets;
    u32 currentBuffer[2][2] = {};                 // the last allocation's, by [isVertices][isPerFrame]
    u32 boundVertexBuffer = 0xFFFFFFFF, boundStride = 0;
    u32 boundIndexBuffer = 0xFFFFFFFF;
};

// The geometry of a draw command. If the vertex range is empty, the command is skipped.
struct Dx9Geometry {
    DxBufferAlloc vertices, indices;
    FvfWord format = 0;
    u32     vertexCount = 0;
    bool    hasWorldPositions = false;            // the vertices are already transformed to the world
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

// Allocates a range. Per-frame ranges are freed at the end of the frame. The range is empty if there is no memory.
DxBufferAlloc Dx9BufferAllocVertices(DdiDeviceContext& context, u32 stride, u32 count, bool isPerFrame);
DxBufferAlloc Dx9BufferAllocIndices(DdiDeviceContext& context, u32 count, bool isPerFrame);
bool  Dx9BufferIsValid(const DdiDeviceContext& context, const DxBufferAlloc& range);
void* Dx9BufferLock(DdiDeviceContext& context, const DxBufferAlloc& range);       // returns null on failure
void  Dx9BufferUnlock(DdiDeviceContext& context, const DxBufferAlloc& range);
void  Dx9BufferFreeLater(DdiDeviceContext& context, DxBufferAlloc& range);        // at the end of the frame
