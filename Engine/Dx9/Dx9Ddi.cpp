/*
 * Takes runs of packets from the renderer and passes each to the code that carries it out for its
 * device. Execute steps through the memory, Dx9DdiDispatch handles creation, queries and
 * destruction, and Run splits the rest into packets that need a Direct3D device and those that
 * don't. Both drivers share s_state, which has no lock and relies on a single thread sending
 * packets. A device must be created before other packets can name it.
 */
#include "Engine/Dx9/Dx9Dev.h"
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrId.h"

#include <thread>

// The entry points of the back end, which execute the renderer's packets.

namespace {

struct {
    // A slot is null if its device was destroyed or never created. Slots in the middle are kept,
    // because removing one would change the ids of the devices after it.
    std::vector<std::unique_ptr<DdiDeviceContext>> contexts;  // by device id
    std::thread::id owner;                        // the only thread that may send packets while there are devices
} s_state;

// Removes empty slots at the end. When no device is left, another thread may take over.
void TrimContexts() {
    auto& contexts = s_state.contexts;
    // If device 0 is destroyed while device 1 exists, both slots stay. Destroying device 1 then
    // removes both and gives up the ownership.
    while (!contexts.empty() && !contexts.back())
        contexts.pop_back();
    if (contexts.empty())
        s_state.owner = {};
}

void DdiReleaseObject(DdiDeviceContext& context, const DdiRelease& packet) {
    switch (packet.type) {
        // A geoset stands only for its indices here. Vertices are released by the id of their
        // vertex set.
        case GR_ID_GEOSET:     return Dx9BufferReleaseIndexSet(context, packet.id);
        case GR_ID_VERTEX_SET: return Dx9BufferReleaseVertexSet(context, packet.id);
        case GR_ID_PERF_GRAPH:
            if (context.perfHud)
                Dx9PerfHudRelease(*context.perfHud, packet.id);
            return;
        case GR_ID_MATERIAL:   return Dx9ReleaseMaterialShader(context, packet.id);
        case GR_ID_TEXTURE:    return Dx9TexRelease(context, packet.id);
        case GR_ID_VERTEX_PROGRAM: return Dx9ShaderCacheReleaseProgram(context, packet.id);
        default:               FATAL("Released an object that the device can't have a copy of");
    }
}

u32 CreateContext(u32 driver, u32 deviceId, const DdiCreate& packet) {
    // Skipped ids get null slots: creating device 2 first makes three slots.
    if (s_state.contexts.size() <= deviceId)
        s_state.contexts.resize(deviceId + 1);
    s_state.contexts[deviceId] = std::make_unique<DdiDeviceContext>(driver, deviceId);
    // The context stays in its slot even if this fails, so the thread remains the owner until
    // DDI_DESTROY.
    return Dx9DevInit(*s_state.contexts[deviceId], packet.adapter);
}

u32 DestroyContext(u32 deviceId) {
    Dx9DevDestroy(*s_state.contexts[deviceId]);
    // The slot must be null before TrimContexts runs, or it would not be removed.
    s_state.contexts[deviceId] = nullptr;
    TrimContexts();
    return DDI_OK;
}

template <typename Packet>
const Packet& As(const DdiPacket& packet) {
    // Only the size is checked, so the caller must choose the type that belongs to the packet's
    // code. A longer packet is accepted.
    ASSERT(packet.size >= sizeof(Packet));
    return static_cast<const Packet&>(packet);
}

// Executes packets that may also arrive before the Direct3D device exists.
u32 RunWithoutDevice(DdiDeviceContext& context, const DdiPacket& packet) {
    switch (packet.code) {
        case DDI_DESTROY_WINDOW: Dx9DevDestroyWindow(context); break;
        case DDI_CURSOR:         return Dx9DevSetCursor(context, As<DdiCursor>(packet));
        case DDI_CLEAR_CAPS:     Dx9DevClearCaps(context, As<DdiClearCaps>(packet).mask); break;
        case DDI_DRIVER_INFO:    Dx9DevGetDriverInfo(context, As<DdiDriverInfo>(packet)); break;
        // Packets are read-only, so the answer is written through a pointer that the sender put in
        // the packet.
        case DDI_GET_WINDOW:     *As<DdiGetWindow>(packet).window = context.window.handle; break;
        case DDI_CLIP_PLANES:    Dx9DevSetClipPlanes(context, As<DdiClipPlanes>(packet)); break;
        case DDI_FOG:            Dx9DevSetFog(context, As<DdiFog>(packet)); break;
        case DDI_HAZE:           Dx9DevSetHaze(context, As<DdiHaze>(packet)); break;
        case DDI_INPUT_METHOD:   Dx9DevInputMethod(context, As<DdiInputMethod>(packet)); break;
        case DDI_APPLY_SETTINGS:
            return Dx9DevApplySettings(context, As<DdiApplySettings>(packet).mask) ? DDI_OK : DDI_SETTINGS_FAILED;
        case DDI_VIEWPORT:       Dx9DevSetViewport(context, As<DdiViewport>(packet)); break;
        case DDI_RELEASE:        DdiReleaseObject(context, As<DdiRelease>(packet)); break;
        case DDI_LIGHT:          Dx9LightSet(context, As<DdiLight>(packet)); break;
        case DDI_PERF_SAMPLE:
            if (context.perfHud)
                Dx9PerfHudSample(context, As<DdiPerfSample>(packet));
            break;
        case DDI_TEXTURES_USED:
            // Without a usable device the packet is dropped, which still counts as success.
            if (context.device && !context.isLost)
                Dx9TexMarkUsedSet(context, As<DdiTexturesUsed>(packet));
            break;
        case DDI_TEXTURE_CHANGED: Dx9TexUpdate(context, As<DdiTextureChanged>(packet)); break;
        case DDI_VALIDATE_MATERIAL:
            if (!context.device)
                return DDI_NO_DEVICE;
            // Execute turns this result into DDI_OK, whereas DDI_NO_DEVICE is passed on to the
            // caller if the packet is the last one.
            if (context.isLost)
                return DDI_DEVICE_LOST;
            return Dx9ValidateMaterial(context, As<DdiValidateMaterial>(packet).materialId);
        // Execute steps over the commands inside a batch, so these codes only get here if they
        // were sent on their own.
        case DDI_TEXTURE_SET:
        case DDI_DRAW_DYNASET:
        case DDI_DRAW_GEOSET:
            FATAL("Encountered draw command outside of draw batch");
        default:
            return DDI_FAILED;
    }
    return DDI_OK;
}

// Must list the same codes as the switch in Run. A code that is only listed here would do nothing
// and return DDI_OK, and one that is only in Run would end up in RunWithoutDevice and fail.
bool NeedsDevice(u32 packetCode) {
    switch (packetCode) {
        case DDI_CLEAR:
        case DDI_COPY_BACK_BUFFER:
        case DDI_RESET:
        case DDI_PERF_OVERLAY:
        case DDI_PRESENT:
        case DDI_READ_BACK:
        case DDI_RENDER_TARGET:
        case DDI_BATCH:
            return true;
        default:
            return false;
    }
}

u32 Run(DdiDeviceContext& context, const DdiPacket& packet) {
    if (!NeedsDevice(packet.code))
        return RunWithoutDevice(context, packet);
    // This only ensures that the device exists. It may still be lost, which the calls below have
    // to deal with.
    ASSERT(context.device);
    switch (packet.code) {
        case DDI_CLEAR:            return Dx9DevClear(context, As<DdiClear>(packet));
        case DDI_COPY_BACK_BUFFER: return Dx9DevCopyBackBuffer(context, As<DdiCopyBackBuffer>(packet).textureId);
        case DDI_PERF_OVERLAY:     return Dx9DevSetPerfOverlay(context, As<DdiPerfOverlay>(packet).on);
        case DDI_READ_BACK:        return Dx9DevReadBack(context, As<DdiReadBack>(packet));
        case DDI_BATCH:            return Dx9DrawBatch(context, As<DdiBatch>(packet));
        case DDI_RENDER_TARGET: {
            auto& target = As<DdiRenderTarget>(packet);
            return Dx9DevSetRenderTarget(context, target.textureId, target.withDepth);
        }
        case DDI_RESET:            Dx9DevResetPacket(context); break;
        case DDI_PRESENT:          Dx9DevPresent(context, As<DdiPresent>(packet).skipPresent); break;
    }
    return DDI_OK;
}

// Executes one packet.
u32 Dx9DdiDispatch(u32 driver, u32 deviceId, const DdiPacket& packet) {
    // These packets come before the check of the context: creation makes it, and the queries don't
    // use one.
    switch (packet.code) {
        case DDI_CREATE:     return CreateContext(driver, deviceId, As<DdiCreate>(packet));
        case DDI_QUERY_MODE: return Dx9EnumQueryMode(driver, As<DdiQueryMode>(packet));
        case DDI_QUERY_ADAPTER: {
            u32 result = Dx9EnumQueryAdapter(driver, As<DdiQueryAdapter>(packet));
            TrimContexts();                       // if there is no device, another thread may create the first one
            return result;
        }
    }
    ASSERT(deviceId < s_state.contexts.size() && s_state.contexts[deviceId]);
    return packet.code == DDI_DESTROY ? DestroyContext(deviceId) : Run(*s_state.contexts[deviceId], packet);
}

// Executes packets that follow each other in memory. Returns the result of the last one.
u32 Execute(u32 driver, u32 deviceId, u32 size, const void* packets) {
    // A default id stands for no thread, so the first caller becomes the owner.
    if (s_state.owner == std::thread::id())
        s_state.owner = std::this_thread::get_id();
    ASSERT(s_state.owner == std::this_thread::get_id());

    // A failed packet doesn't stop the ones after it, and their results replace its error. With a
    // size of 0 the result is DDI_OK.
    u32 result = DDI_OK;
    const u8* position = static_cast<const u8*>(packets);
    while (size > 0) {
        auto& packet = *reinterpret_cast<const DdiPacket*>(position);
        ASSERT(size >= sizeof(DdiPacket));
        // The draw commands of a batch follow its packet and are executed with it.
        const u32 packetSize = packet.code == DDI_BATCH ? static_cast<const DdiBatch&>(packet).total : packet.size;
        // The lower limit guarantees that the loop advances, and the upper one keeps the unsigned
        // size from wrapping around below zero.
        ASSERT(packetSize >= sizeof(DdiPacket) && packetSize <= size);
        result = Dx9DdiDispatch(driver, deviceId, packet);
        // Don't report these errors: the renderer can't do anything about them. A lost device is restored when
        // something is next drawn.
        if (result == DDI_DEVICE_LOST || result == DDI_DRIVER_ERROR)
            result = DDI_OK;
        position += packetSize;
        size -= packetSize;
    }
    return result;
}

}  // namespace

// Device ids and the owning thread are common to both entry points. The driver only matters for
// creating a device and for queries, as Run doesn't receive it.
u32 Dx8DdiExecute(u32 deviceId, u32 size, const void* packets) {
    return Execute(GR_DRIVER_DX8, deviceId, size, packets);
}

u32 Dx9DdiExecute(u32 deviceId, u32 size, const void* packets) {
    return Execute(GR_DRIVER_DX9, deviceId, size, packets);
}
