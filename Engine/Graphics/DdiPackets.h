#pragma once
#include "Base/rtl/Types.h"

// The renderer sends its commands to a device back end as packets, which follow each other in a buffer. Objects are
// identified by their type and id. Pointers refer to the renderer's memory and are valid until the packet has been
// executed.

enum DdiCode : u32 {
    DDI_CLEAR = 0,
    DDI_CLIP_PLANES = 1,
    DDI_DESTROY_WINDOW = 2,
    DDI_COPY_BACK_BUFFER = 3,
    DDI_CURSOR = 4,
    DDI_DESTROY = 5,
    DDI_CLEAR_CAPS = 6,
    DDI_DRIVER_INFO = 7,
    DDI_GET_WINDOW = 8,
    DDI_FOG = 9,
    DDI_HAZE = 10,
    DDI_INPUT_METHOD = 11,
    DDI_CREATE = 12,
    DDI_RESET = 13,
    DDI_PERF_OVERLAY = 14,
    DDI_PRESENT = 15,
    DDI_READ_BACK = 16,
    DDI_APPLY_SETTINGS = 17,
    DDI_RENDER_TARGET = 18,
    DDI_VIEWPORT = 20,
    DDI_BATCH = 21,                   // contains commands 22 to 25
    DDI_TEXTURE_SET = 22,
    DDI_DRAW_DYNASET = 23,
    DDI_DRAW_GEOSET = 24,
    DDI_MATERIAL = 25,
    DDI_QUERY_ADAPTER = 26,
    DDI_QUERY_MODE = 27,
    DDI_RELEASE = 28,
    DDI_LIGHT = 29,
    DDI_PERF_SAMPLE = 30,
    DDI_VALIDATE_MATERIAL = 32,
    DDI_TEXTURES_USED = 33,
    DDI_TEXTURE_CHANGED = 34,
};

enum DdiResult : u32 {
    DDI_OK = 0,
    DDI_SETTINGS_FAILED = 1,
    DDI_DEVICE_LOST = 2,              // the packet was skipped; only used inside a back end
    DDI_DRIVER_ERROR = 3,             // a reset was requested; only used inside a back end
    DDI_NO_DEVICE = 4,
    DDI_NO_DRIVER = 5,
    DDI_NO_MODE = 6,
    DDI_REFUSED = 7,
    DDI_NO_VIDEO_MEMORY = 8,
    DDI_FAILED = 9,
};

struct DdiPacket {
    u32 size;                         // to the start of the next packet
    u32 code;                         // DdiCode
};

enum : u32 { DDI_CLEAR_COLOR = 1, DDI_CLEAR_DEPTH = 2, DDI_CLEAR_STENCIL = 4 };
struct DdiClear : DdiPacket { u32 flags, color; };

struct DdiClipPlanes : DdiPacket { u32 applyNow, count; };        // followed by four floats for each plane
struct DdiCopyBackBuffer : DdiPacket { u32 textureId; };
struct DdiCursor : DdiPacket { u32 textureId, hotX, hotY; };      // texture id -1: no cursor
struct DdiClearCaps : DdiPacket { u32 mask; };
struct DdiDriverInfo : DdiPacket { u32 capacity; u32* driverFlag; char16_t* family; };
struct DdiGetWindow : DdiPacket { void** window; };
struct DdiFog : DdiPacket { u32 color; f32 start, end; u32 applyNow; };
struct DdiHaze : DdiPacket { f32 start, end; u32 applyNow; };
// Operations of the input method, with the meaning of the packet's `a` and `b`.
enum DdiInputOperation : u32 {
    DDI_INPUT_DISABLE = 0,
    DDI_INPUT_ENABLE = 1,             // a: 1 for plain text, which isn't composed
    DDI_INPUT_CLOSE_CANDIDATES = 2,   // a: index of the candidate list
    DDI_INPUT_SELECT_CANDIDATE = 3,   // a: index of the list, b: index of the candidate
    DDI_INPUT_SELECT_PAGE = 4,        // a: index of the list, b: of the page's first candidate
    DDI_INPUT_CANCEL = 5,             // discards the composition
    DDI_INPUT_COMPLETE = 6,
};
struct DdiInputMethod : DdiPacket { u32 operation, a, b; };
struct DdiCreate : DdiPacket { u32 adapter; };
struct DdiPerfOverlay : DdiPacket { u32 on; };
struct DdiPresent : DdiPacket { u32 skipPresent; };

// Receives the pixels of the render target, or null if they could not be read.
using DdiReadBackProc = void (*)(void* user, const void* pixels, u32 format, u32 width, u32 height, u32 pitch);
struct DdiReadBack : DdiPacket { DdiReadBackProc proc; void* user; };

// Flags for the settings that have changed since the back end applied them.
enum DdiChange : u32 {
    DDI_CHANGE_COLOR_DEPTH = 0x1,
    DDI_CHANGE_SETTING_1 = 0x4,
    DDI_CHANGE_LOCKABLE = 0x8,
    DDI_CHANGE_FRAME_LIMIT = 0x10,
    DDI_CHANGE_GAMMA = 0x20,
    DDI_CHANGE_PROFILE = 0x80,
    DDI_CHANGE_ANTIALIAS = 0x100,
    DDI_CHANGE_POSITION = 0x400,
    DDI_CHANGE_REFRESH = 0x800,
    DDI_CHANGE_SHADER_LEVEL = 0x1000,
    DDI_CHANGE_SIZE = 0x2000,
    DDI_CHANGE_ANISOTROPIC = 0x4000,
    DDI_CHANGE_TEXTURE_DETAIL = 0x8000,
    DDI_CHANGE_TITLE = 0x10000,
    DDI_CHANGE_TRILINEAR = 0x20000,
    DDI_CHANGE_VIEWPORT = 0x40000,
    DDI_CHANGE_BORDERLESS = 0x80000,  // only together with other changes
    DDI_CHANGE_ALL = 0xFFFFFFFF & ~DDI_CHANGE_BORDERLESS,
    DDI_CHANGE_DESKTOP = 0x2005,      // the bits to set when the desktop's display mode has changed
    DDI_CHANGE_DEVICE = 0x2B8D,       // any of these bits requires a new back buffer
};
struct DdiApplySettings : DdiPacket { u32 mask; };                // DdiChange
struct DdiRenderTarget : DdiPacket { u32 textureId, withDepth; };               // texture id -1: the back buffer
struct DdiViewport : DdiPacket { f32 left, bottom, right, top; u32 applyNow; }; // fractions, from the bottom left

// `size` is the size of this header alone. `total` also includes the commands that follow it.
struct DdiBatch : DdiPacket { u32 ambient, total; };
struct DdiMaterial : DdiPacket { u32 materialId, flags; };
struct DdiTextureSet : DdiPacket { u32 textureSetId; f32 distance; };

// A named shader constant that a model part overrides. The overrides of a part are sorted by constant.
struct DdiConstantOverride { u32 constantId; f32 value[4]; };

struct DdiDraw : DdiPacket {
    u32 modelId, transformIndex;
    u32 geometryId;                   // dynamic geometry, or the index set of a geoset
    u32 vertexSetId;                  // geosets only
    u32 snapshotId;
    u32 flags, color;
    u32 group;                        // consecutive draws of the same group may be reordered
    u32 lightMask;
    u32 overrideCount;
    const DdiConstantOverride* overrides;
};

struct DdiQueryAdapter : DdiPacket { u32 adapter, capacity; char16_t* name; u32* caps; u32* videoMemory; };
struct DdiQueryMode : DdiPacket { u32 adapter, mode; u32 *width, *height, *colorBits, *refreshRate; };
struct DdiRelease : DdiPacket { u32 type, id; };

struct DdiLight : DdiPacket {
    u32 slot;                         // 0 to 31
    u32 kind;                         // GrLightKind
    f32 diffuse[3], ambient[3];       // blue, green, red
    f32 vector[3];                    // direction or position in the world
    f32 rangeStart, rangeEnd;
};

struct DdiPerfSample : DdiPacket { u32 graphId; const f32* values; };
struct DdiValidateMaterial : DdiPacket { u32 materialId; };
struct DdiTexturesUsed : DdiPacket { u32 wordCount; };            // followed by one bit for each texture id
struct DdiTextureChanged : DdiPacket { u32 textureId, left, top, right, bottom; };
