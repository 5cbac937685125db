/*
 * Manages devices and their settings, and turns requests into packets for the Direct3D 8 or 9 back
 * end. Setters store a value for one profile and collect flags in `pendingChanges`. GrDevValidate
 * sends these flags in one packet, and the functions ending in ById give a back end the values by
 * device id. A null handle stands for `s_current`, so GrDevSetDefault must come before calls
 * without a handle. GrDevBeginFrame presents the queued drawing before it updates textures,
 * materials and statistics.
 */
#include "Engine/Graphics/GrDevInt.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Graphics/GrTransInt.h"

#include <cstring>

namespace {

constexpr u32 CAP_REFERENCE_DEVICE = 0x40000, CAP_VERTEX_SHADERS = 0x800000;
constexpr u32 CAPS_SHADERS = 0xC08000;            // all versions of pixel and vertex shaders

CGrDevice* s_current;                             // without a reference: its handle keeps it alive
u32        s_deviceCount;
u32        s_driver;                              // 0 until it has been chosen
HGrPerfGraph s_frameTimes;
u32        s_previousFrameMs;

// Returns the flags (DdiChange) for a setting that has changed.
u32 GetChangeFlags(u32 setting) {
    switch (setting) {
        case GR_SETTING_COLOR_DEPTH:    return DDI_CHANGE_COLOR_DEPTH;
        case 1:                         return DDI_CHANGE_SETTING_1;    // has no use, but still causes a reset
        case GR_SETTING_LOCKABLE:       return DDI_CHANGE_LOCKABLE;
        case GR_SETTING_FRAME_LIMIT:    return DDI_CHANGE_FRAME_LIMIT;
        case GR_SETTING_GAMMA:          return DDI_CHANGE_GAMMA;
        case GR_SETTING_ANTIALIAS:      return DDI_CHANGE_ANTIALIAS;
        case GR_SETTING_X:
        case GR_SETTING_Y:              return DDI_CHANGE_POSITION;
        case GR_SETTING_REFRESH_RATE:
        case GR_SETTING_VERTICAL_SYNC:  return DDI_CHANGE_REFRESH;
        case GR_SETTING_SHADER_LEVEL:   return DDI_CHANGE_SHADER_LEVEL;
        case GR_SETTING_WIDTH:
        case GR_SETTING_HEIGHT:         return DDI_CHANGE_SIZE;
        case GR_SETTING_ANISOTROPIC:    return DDI_CHANGE_ANISOTROPIC;
        case GR_SETTING_TEXTURE_DETAIL: return DDI_CHANGE_TEXTURE_DETAIL;
        case GR_SETTING_TRILINEAR:      return DDI_CHANGE_TRILINEAR;
        // Position and size are marked too, so one packet asks for all three.
        case GR_SETTING_BORDERLESS:     return DDI_CHANGE_BORDERLESS | DDI_CHANGE_POSITION | DDI_CHANGE_SIZE;
        // Includes the settings that the back end writes itself, so storing them never requests
        // another DDI_APPLY_SETTINGS.
        default:                        return 0;
    }
}

constexpr u32 DRAWING_QUEUE = 2;                  // see GrDdi.h

// Makes a zeroed packet for immediate execution, so fields that the caller leaves out are 0 or
// null. It may point to the caller's local variables, because it is executed before the sending
// call returns.
template <typename Packet>
Packet MakePacket(DdiCode code) {
    Packet packet{};
    packet.size = sizeof(Packet);
    packet.code = code;
    return packet;
}

// Unlike GrDevGet, this has no fallback to the current device.
CGrDevice* ById(u32 deviceId) {
    return GrIdDeref<CGrDevice>(GR_ID_DEVICE, deviceId);
}

// Returns the device. If it isn't initialised, this applies its settings first, because the back end determines some of
// them.
CGrDevice* GetInitialised(HGrDevice handle) {
    CGrDevice* device = GrDevGet(handle);
    // The result isn't needed here: even if the back end rejects the settings, GrDevValidate has
    // replaced GR_PROFILE_NONE, so `profile` is a valid index into `settings`.
    if (!device->isInitialised)
        GrDevValidate(handle);
    return device;
}

void ChooseDriver() {
    // Use Direct3D 9 if it has a real device with shaders.
    u32 caps = 0;
    // The driver must be named here. GR_DRIVER_CHOSEN would lead back through GrDevGetDriverKind
    // to this function without end, as `s_driver` is still 0.
    bool found = GrDevQueryDriver(GR_DRIVER_DX9, 0, 0, nullptr, &caps, nullptr);
    bool isSuitable = found && !(caps & CAP_REFERENCE_DEVICE) && (caps & CAP_VERTEX_SHADERS);
    s_driver = isSuitable ? GR_DRIVER_DX9 : GR_DRIVER_DX8;
}

void AddFrameTime() {
    if (!s_frameTimes) {
        static const char16_t* const SERIES[] = {u"Frame"};
        static constexpr GrColor colors[] = {0xFF40FF40};
        s_frameTimes = GrPerfGraphCreate(u"Frame time (ms)", 1, SERIES, colors, {0, 100});
    }
    u32 now = ExeTimeGetMs();
    // The unsigned difference stays right when the clock wraps: from 0xFFFFFFF0 to 0x10 it is 32
    // ms.
    f32 elapsed = f32(now - s_previousFrameMs);
    s_previousFrameMs = now;
    GrPerfGraphAddSample(s_frameTimes, &elapsed);
}

}  // namespace

CGrDevice::CGrDevice(u32 driverKind, HostWindow* parentWindow) : driver(driverKind), parent(parentWindow) {
    Register(GR_ID_DEVICE);
    ++s_deviceCount;
}

// The back end's device goes first, because sending a packet looks this object up by its id, which
// is freed afterwards.
CGrDevice::~CGrDevice() {
    if (isCreated) {
        GrDdiFlush(Id());
        GrDdiSend(Id(), MakePacket<DdiPacket>(DDI_DESTROY));
    }
    GrIdFreeDevice(Id());
    // `s_current` holds no reference, so it would dangle if it weren't cleared.
    if (s_current == this)
        s_current = nullptr;
    if (--s_deviceCount == 0)
        FntColorAgeTables(true);
}

CGrDevice* GrDevGet(HGrDevice device) {
    CGrDevice* object = device ? HandleGet(device, HandleKey("grdv")) : s_current;
    ASSERT(object);
    return object;
}

bool GrDevQueryDriver(u32 driver, u32 adapter, u32 capacity, char16_t* name, u32* caps, u32* videoMemory) {
    // All outputs are cleared first, so they are defined even if the driver is unknown or the
    // query fails.
    if (name && capacity > 0)
        name[0] = 0;
    if (caps)
        *caps = 0;
    if (videoMemory)
        *videoMemory = 0;
    if (driver == GR_DRIVER_CHOSEN)
        driver = GrDevGetDriverKind();
    if (driver != GR_DRIVER_DX8 && driver != GR_DRIVER_DX9)
        return false;
    auto packet = MakePacket<DdiQueryAdapter>(DDI_QUERY_ADAPTER);
    packet.adapter = adapter;
    packet.capacity = capacity;
    packet.name = name;
    packet.caps = caps;
    packet.videoMemory = videoMemory;
    // Calls the back end directly with id 0, because this must work before a device exists.
    // GrDdiSend would need one to flush its queues.
    return (driver == GR_DRIVER_DX8 ? Dx8DdiExecute : Dx9DdiExecute)(0, packet.size, &packet) == DDI_OK;
}

u32 GrDevGetDriverKind() {
    // The current device's driver takes precedence over the stored choice. That choice is made at
    // most once, as both possible results differ from 0.
    if (s_current)
        return s_current->driver;
    if (s_driver == GR_DRIVER_CHOSEN)
        ChooseDriver();
    return s_driver;
}

// Needs a device, unlike GrDevQueryDriver, and executes its queued packets first.
bool GrDevEnumModes(HGrDevice device, u32 index, u32* width, u32* height, u32* colorBits, u32* refreshRate) {
    auto packet = MakePacket<DdiQueryMode>(DDI_QUERY_MODE);
    packet.mode = index;
    packet.width = width;
    packet.height = height;
    packet.colorBits = colorBits;
    packet.refreshRate = refreshRate;
    return GrDdiSend(GrDevGet(device)->Id(), packet) == DDI_OK;
}

// The new device doesn't become the current one, and its settings wait for GrDevValidate.
HGrDevice GrDevCreate(u32 driver, u32 adapter, HostWindow* parent) {
    ASSERT(PropIsInteractive());
    if (driver == GR_DRIVER_CHOSEN)
        driver = GrDevGetDriverKind();
    HGrDevice handle = HandleCreate(new CGrDevice(driver, parent), "HGrDevice", HandleKey("grdv"));
    auto packet = MakePacket<DdiCreate>(DDI_CREATE);
    packet.adapter = adapter;
    CGrDevice* device = GrDevGet(handle);
    // Set before the packet is sent, so the destructor sends DDI_DESTROY even if creation fails.
    device->isCreated = true;
    if (GrDdiSend(device->Id(), packet) == DDI_OK)
        return handle;
    HandleClose(handle);
    return nullptr;
}

void GrDevSetDefault(HGrDevice device) {
    // Null keeps the current device, so this can't be used to deselect it.
    s_current = GrDevGet(device);
}

bool GrDevExists() {
    return s_current != nullptr;
}

u32 GrDevGetCurrentId() {
    return s_current ? s_current->Id() : 0xFFFFFFFF;
}

u32 GrDevGetSetting(HGrDevice handle, u32 setting) {
    ASSERT(setting < GR_SETTINGS);
    CGrDevice* device = GetInitialised(handle);
    return device->settings[device->profile][setting].value;
}

u32 GrDevGetProfile(HGrDevice device) {
    return GetInitialised(device)->profile;
}

void GrDevSetProfile(HGrDevice device, u32 profile) {
    GrDevSetProfileById(GrDevGet(device)->Id(), profile, true);
}

// Reads the stored value without applying anything. It is 0 if the setting has never been set.
u32 GrDevGetProfileSetting(HGrDevice device, u32 profile, u32 setting) {
    ASSERT(profile < GR_PROFILE_NONE && setting < GR_SETTINGS);
    return GrDevGet(device)->settings[profile][setting].value;
}

void GrDevSetProfileSetting(HGrDevice device, u32 profile, u32 setting, u32 value) {
    GrDevSetProfileSettingById(GrDevGet(device)->Id(), profile, setting, value, true);
}

void GrDevSetTitle(HGrDevice handle, const char* title) {
    CGrDevice* device = GrDevGet(handle);
    device->title = title;
    // Tells an empty title from one that was never set, which is reported as "Untitled".
    device->hasTitle = true;
    device->pendingChanges |= DDI_CHANGE_TITLE;
}

HostWindow* GrDevGetWindow(HGrDevice device) {
    void* window = nullptr;
    auto packet = MakePacket<DdiGetWindow>(DDI_GET_WINDOW);
    packet.window = &window;
    GrDdiSend(GrDevGet(device)->Id(), packet);
    return static_cast<HostWindow*>(window);
}

// Applies the settings that have changed. Returns false if the back end rejects them.
bool GrDevValidate(HGrDevice handle) {
    CGrDevice* device = GrDevGet(handle);
    if (device->profile == GR_PROFILE_NONE)
        device->profile = GR_PROFILE_WINDOWED;
    // Drawing that is already queued is executed under the old settings.
    GrDdiFlush(device->Id());
    // A new device starts with DDI_CHANGE_ALL, so its first validation gets past this test.
    if (device->pendingChanges == 0)
        return device->isInitialised;

    auto packet = MakePacket<DdiApplySettings>(DDI_APPLY_SETTINGS);
    packet.mask = device->pendingChanges;
    // On failure the flags remain, so the next call tries the same changes again.
    if (GrDdiSend(device->Id(), packet) != DDI_OK)
        return false;
    // Cleared after the send, so flags that are added while the back end applies the settings are
    // dropped as well.
    device->pendingChanges = 0;
    device->isInitialised = true;
    return true;
}

void GrDevQueueNoShaders(HGrDevice device) {
    // Shares the queue with drawing, so it takes effect after the draws queued before it.
    auto* packet = GrDevPacketAlloc<DdiClearCaps>(GrDevGet(device)->Id(), DRAWING_QUEUE, DDI_CLEAR_CAPS);
    packet->mask = CAPS_SHADERS;
}

void GrDevSetCursor(HGrDevice device, HGrTexture texture, const GrPointU& hotSpot) {
    auto packet = MakePacket<DdiCursor>(DDI_CURSOR);
    packet.textureId = 0xFFFFFFFF;
    if (texture) {
        GrTextureFlushOps(texture);               // the back end copies the pixels immediately
        packet.textureId = GrTextureGetDataId(texture);
    }
    packet.hotX = hotSpot.x;
    packet.hotY = hotSpot.y;
    GrDdiSend(GrDevGet(device)->Id(), packet);
}

void GrDevInputMethod(HGrDevice device, u32 operation, u32 a, u32 b) {
    auto packet = MakePacket<DdiInputMethod>(DDI_INPUT_METHOD);
    packet.operation = operation;
    packet.a = a;
    packet.b = b;
    GrDdiSend(GrDevGet(device)->Id(), packet);
}

void GrDevBeginFrame(HGrDevice handle) {
    CGrDevice* device = GrDevGet(handle);
    // Without applied settings there is nothing to present, but the updates below still run.
    if (device->isInitialised) {
        AddFrameTime();
        auto* packet = GrDevPacketAlloc<DdiPresent>(device->Id(), DRAWING_QUEUE, DDI_PRESENT);
        packet->skipPresent = device->skipPresent;
        // Must be cleared before the flush. If the device is reset during the flush,
        // GrDevNotifyResetById sets it again for the next frame, and clearing it later would lose
        // that.
        device->skipPresent = false;
        GrDdiFlush(device->Id());
    }

    GrLightEndFrameStats();
    GrTextureBeginFrame();
    GrMaterialPollFiles();
    GrTextureUpdate();
    GrTextureCubeFilesUpdate();
    GrPerfEndFrame();
    FntColorAgeTables(false);
    GrTransClearOccluders();
}

void GrDevEndFrame(HGrDevice device) {
    GrDdiSend(GrDevGet(device)->Id(), MakePacket<DdiPacket>(DDI_RESET));
}

u32 GrDevGetFrameCount(HGrDevice device) {
    return GrDevGet(device)->resetCount;
}

// Functions for the back ends (GrServices.h)

const GrRow* GrDevGetConstantsById(u32 deviceId, u32& count) {
    CGrDevice* device = ById(deviceId);
    // The count is the highest id set plus one: setting only constant 5 gives 6, and 0 to 4 are
    // zeros. The pointer is valid until GrDevSetConstant enlarges the vector.
    count = u32(device->constants.size());
    return reinterpret_cast<const GrRow*>(device->constants.data());
}

bool GrDevGetSettingById(u32 deviceId, u32 setting, u32& value) {
    CGrDevice* device = ById(deviceId);
    ASSERT(device->profile < GR_PROFILE_NONE && setting < GR_SETTINGS);
    const CGrDevice::Setting& entry = device->settings[device->profile][setting];
    // If the setting was never set, `value` keeps what the caller put there, so a default can be
    // passed in.
    if (entry.isSet)
        value = entry.value;
    return entry.isSet;
}

bool GrDevGetProfileById(u32 deviceId, u32& profile) {
    CGrDevice* device = ById(deviceId);
    if (device->profile >= GR_PROFILE_NONE)
        return false;
    profile = device->profile;
    return true;
}

HostWindow* GrDevGetWindowById(u32 deviceId) {
    // This is the window given to GrDevCreate, whereas GrDevGetWindow asks the back end for one.
    return ById(deviceId)->parent;
}

const char* GrDevGetTitleById(u32 deviceId) {
    CGrDevice* device = ById(deviceId);
    // The pointer is valid until the title changes or the device is destroyed.
    return device->hasTitle ? device->title.c_str() : "Untitled";
}

void GrDevSetProfileSettingById(u32 deviceId, u32 profile, u32 setting, u32 value, bool apply) {
    CGrDevice* device = ById(deviceId);
    ASSERT(profile < GR_PROFILE_NONE && setting < GR_SETTINGS);
    device->settings[profile][setting] = {value, true};
    // Changes to another profile are only stored. For example, a new full-screen width set while
    // windowed is marked when GrDevSetProfileById switches profiles, as that marks everything.
    if (apply && profile == device->profile)
        device->pendingChanges |= GetChangeFlags(setting);
}

// Returns the previous profile, so the caller can restore it. If `mark` is false, the switch
// requests no changes.
u32 GrDevSetProfileById(u32 deviceId, u32 profile, bool mark) {
    CGrDevice* device = ById(deviceId);
    u32 previousProfile = device->profile;
    device->profile = profile;
    if (profile != previousProfile && mark)
        device->pendingChanges |= DDI_CHANGE_ALL;
    return previousProfile;
}

void GrDevNotifyResetById(u32 deviceId) {
    CGrDevice* device = ById(deviceId);
    // The next GrDevBeginFrame passes this on in its DDI_PRESENT packet.
    device->skipPresent = true;
    ++device->resetCount;
}
