#pragma once
#include "Engine/Graphics/DdiPackets.h"
#include "Engine/Graphics/GrBounds.h"
#include "Engine/Graphics/GrTypes.h"

struct HostWindow;

// The renderer's main interface: devices, their settings, and drawing. If a device is null, the current one is used.
//
// Textures (GrTex.h) are combined into materials (GrMat.h). Materials and geometry (GrGeo.h, GrDyn.h, GrCloth.h) make
// models (GrModel.h). Matrix stacks (GrTrans.h) place the models and the camera, and lights (GrLight.h) illuminate
// them. In each frame, GrDevRenderModels gets a list of models. It leaves out those that aren't visible, sorts the
// others and writes packets (DdiPackets.h) for a back end (Engine/Dx9). The back end requests the data of the objects
// in them through GrServices.h.
//
// Objects with a handle are shared if they are equal. They belong to the thread that created the device, and are
// destroyed with their last handle. World units are those of the map, and up is -z. In view space, x points right, y up
// and z away from the camera. Angles are in radians, and colours are 0xAARRGGBB.

enum GrSetting : u32 {
    GR_SETTING_COLOR_DEPTH = 0,
    GR_SETTING_LOCKABLE = 2,
    GR_SETTING_FRAME_LIMIT = 3,       // frames per second; 0: unlimited
    GR_SETTING_GAMMA = 4,             // fixed point, 16.16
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
    GR_SETTING_EFFECT_QUALITY = 20,
    GR_SETTING_SCENE_QUALITY = 21,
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
u32  GrDevGetCurrentId();             // -1 if there is none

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
// Despite its name, this requests a device reset, which defragments the video memory. Useful after loading a new map.
void GrDevEndFrame(HGrDevice device);
// Returns the number of device resets. After a reset, everything in render targets must be drawn again.
u32  GrDevGetFrameCount(HGrDevice device);

void GrDevSetRenderTarget(HGrDevice device, HGrTexture texture, bool withDepth);      // null: the back buffer
// Fractions of the render target's size, from its bottom-left corner.
struct GrViewport { f32 left, bottom, right, top; };
void GrDevSetViewport(HGrDevice device, const GrViewport& viewport);
void GrDevClear(HGrDevice device, u32 flags, GrColor color);                          // DDI_CLEAR_...
void GrDevSetClipPlanes(HGrDevice device, u32 count, const GrPlane* planes);          // hides the negative side
void GrDevSetFog(HGrDevice device, GrColor color, f32 start, f32 end);
void GrDevSetHaze(HGrDevice device, f32 start, f32 end);  // fog by height
void GrDevPushFog(HGrDevice device);
void GrDevPopFog(HGrDevice device);
void GrDevSetConstant(HGrDevice device, u32 constantId, const f32 (&value)[4]);

// Sorts and draws the parts of the models. `pass` has no effect: it tells readers of the code what the list is for.
void GrDevRenderModels(HGrDevice device, u32 count, const HGrModel* models, u32 pass);
// Returns false if anything has failed since the last call.
bool GrDevEndScene(HGrDevice device);
void GrDevCopyBackBuffer(HGrDevice device, HGrTexture texture);
bool GrDevSaveScreenshot(HGrDevice device, ImgFormat format, const ImgSize& size, u8* const* levels);
bool GrDevValidateMaterial(HGrDevice device, HGrMaterial material);
void GrDevMarkTexturesUsed(HGrDevice device, u32 count, const HGrTexture* textures);
u32  GrDevGetDebugMode(HGrDevice device);
void GrDevSetDebugMode(HGrDevice device, u32 mode);
