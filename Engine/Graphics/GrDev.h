#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrBounds.h"
#include "Engine/Graphics/GrTypes.h"

struct HostWindow;

// The renderer's front door: devices, their settings, and drawing into them. A null device is the current one.
//
// Pixels (GrTex.h) and ways to combine them make materials (GrMat.h); materials and geometry (GrGeo.h, GrDyn.h,
// GrCloth.h) make models (GrModel.h). Stacks of matrices (GrTrans.h) place models and the view, lamps and suns
// (GrLight.h) light them. Each frame a list of models goes to GrDevRenderModels, which leaves out what can't be seen,
// sorts the rest and writes packets (DdiPackets.h) for a back end (Engine/Dx9); that one asks back for what they name
// (GrServices.h).
//
// Whatever has a handle is shared where it is equal, belongs to the thread that made the device, and goes with its
// last handle. World units are those of the map, up is -z; in the view x leads right, y up and z away from the eye.
// Angles are radians, colours 0xAARRGGBB.

enum GrSetting : u32 {
    GR_SETTING_COLOR_DEPTH = 0,
    GR_SETTING_LOCKABLE = 2,
    GR_SETTING_FRAME_LIMIT = 3,       // frames a second, 0 none
    GR_SETTING_GAMMA = 4,             // 16.16
    GR_SETTING_ANTIALIAS = 5,         // level 0 to 4
    GR_SETTING_X = 6,
    GR_SETTING_Y = 7,
    GR_SETTING_REFRESH_RATE = 8,
    GR_SETTING_SHADER_LEVEL = 9,      // 0 to 3
    GR_SETTING_WIDTH = 10,
    GR_SETTING_HEIGHT = 11,
    GR_SETTING_ANISOTROPIC = 12,
    GR_SETTING_TEXTURE_DETAIL = 13,
    GR_SETTING_TRILINEAR = 14,
    GR_SETTING_VERTICAL_SYNC = 15,
    GR_SETTING_BORDERLESS = 16,
    GR_SETTING_DEVICE_ID = 17,        // this one and those below are written by the back end
    GR_SETTING_VENDOR_ID = 18,
    GR_SETTING_CAPS = 19,
    GR_SETTING_QUALITY_A = 20,
    GR_SETTING_QUALITY_B = 21,
    GR_SETTING_VIDEO_MEMORY = 24,
    GR_SETTINGS,
};

enum GrProfile : u32 { GR_PROFILE_FULL_SCREEN, GR_PROFILE_HIDDEN, GR_PROFILE_WINDOWED, GR_PROFILE_NONE };
enum GrDriver : u32 { GR_DRIVER_CHOSEN = 0, GR_DRIVER_DX8 = 2, GR_DRIVER_DX9 = 3 };

bool GrDevQueryDriver(u32 driver, u32 adapter, u32 capacity, char16_t* name, u32* caps, u32* videoMemory);
bool GrDevEnumModes(HGrDevice device, u32 index, u32* width, u32* height, u32* colorBits, u32* refreshRate);
u32  GrDevGetDriverKind();

HGrDevice GrDevCreate(u32 driver, u32 adapter, HostWindow* parent);
void GrDevSetDefault(HGrDevice device);
bool GrDevExists();
u32  GrDevGetCurrentId();             // -1 without one

u32  GrDevGetSetting(HGrDevice device, u32 setting);
u32  GrDevGetProfile(HGrDevice device);
void GrDevSetProfile(HGrDevice device, u32 profile);
u32  GrDevGetProfileSetting(HGrDevice device, u32 profile, u32 setting);
void GrDevSetProfileSetting(HGrDevice device, u32 profile, u32 setting, u32 value);
void GrDevSetTitle(HGrDevice device, const char* title);
HostWindow* GrDevGetWindow(HGrDevice device);
bool GrDevValidate(HGrDevice device); // applies changed settings
void GrDevQueueNoShaders(HGrDevice device);
void GrDevSetCursor(HGrDevice device, HGrTexture texture, const GrPointU& hotSpot);
void GrDevInputMethod(HGrDevice device, u32 operation, u32 a, u32 b);

// Presents what was drawn and begins the next frame.
void GrDevBeginFrame(HGrDevice device);
// Asks for a device reset, which defragments the video memory; worth it after a new map was loaded.
void GrDevEndFrame(HGrDevice device);
// Counts device resets: whoever keeps pictures in render targets makes them again when it changes.
u32  GrDevGetFrameCount(HGrDevice device);

void GrDevSetRenderTarget(HGrDevice device, HGrTexture texture, bool withDepth);      // null: the back buffer
// Fractions of the target, measured from its bottom-left corner.
struct GrViewport { f32 left, bottom, right, top; };
void GrDevSetViewport(HGrDevice device, const GrViewport& viewport);
void GrDevClear(HGrDevice device, u32 flags, GrColor color);                          // DDI_CLEAR_...
void GrDevSetClipPlanes(HGrDevice device, u32 count, const GrPlane* planes);          // the positive side stays
void GrDevSetFog(HGrDevice device, GrColor color, f32 start, f32 end);
void GrDevSetHaze(HGrDevice device, f32 start, f32 end);
void GrDevPushFog(HGrDevice device);
void GrDevPopFog(HGrDevice device);
void GrDevSetConstant(HGrDevice device, u32 constantId, const f32 (&value)[4]);

// Draws every model of the list, sorted; `pass` only names what the list is for.
void GrDevRenderModels(HGrDevice device, u32 count, const HGrModel* models, u32 pass);
// False when anything since the last call failed.
bool GrDevEndScene(HGrDevice device);
void GrDevCopyBackBuffer(HGrDevice device, HGrTexture texture);
bool GrDevSaveScreenshot(HGrDevice device, ImgFormat format, const ImgSize& size, u8* const* levels);
bool GrDevValidateMaterial(HGrDevice device, HGrMaterial material);
void GrDevMarkTexturesUsed(HGrDevice device, u32 count, const HGrTexture* textures);
u32  GrDevGetDebugMode(HGrDevice device);
void GrDevSetDebugMode(HGrDevice device, u32 mode);
