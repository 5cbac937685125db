#include "Engine/Graphics/GrDevInt.h"

#include <cstring>

namespace {

u32 Execute(CGrDevice& device, u32 size, const void* packets) {
    return (device.driver == GR_DRIVER_DX8 ? Dx8DdiExecute : Dx9DdiExecute)(device.Id(), size, packets);
}

}  // namespace

void* GrDevPacketAlloc(u32 deviceId, u32 queue, u32 size) {
    auto* device = GrIdDeref<CGrDevice>(GR_ID_DEVICE, deviceId);
    ASSERT(queue < std::size(device->queues) && size >= sizeof(DdiPacket));
    // Services that run while a queue is read may not move it.
    if (int(queue) == device->flushing)
        queue = (queue + 1) % u32(std::size(device->queues));

    // Every packet begins on an 8-byte boundary, as the addresses inside want it.
    size = (size + 7) & ~7u;
    std::vector<u8>& bytes = device->queues[queue];
    size_t at = bytes.size();
    bytes.resize(at + size);
    auto* packet = reinterpret_cast<DdiPacket*>(&bytes[at]);
    packet->size = size;
    return packet;
}

bool GrDdiFlush(u32 deviceId) {
    auto* device = GrIdDeref<CGrDevice>(GR_ID_DEVICE, deviceId);
    GrTextureFlushDirty();
    GrIdSendUsed(deviceId);

    bool good = true;
    for (bool any = true; any;) {
        any = false;
        for (int queue = 0; queue < int(std::size(device->queues)); ++queue) {
            std::vector<u8>& bytes = device->queues[queue];
            if (bytes.empty())
                continue;
            any = true;
            device->flushing = queue;
            good = Execute(*device, u32(bytes.size()), bytes.data()) == DDI_OK && good;
            bytes.clear();
            device->flushing = -1;
        }
    }
    if (!good)
        device->failed = true;

    GrIdClearUsed(deviceId);
    GrLightReleaseSlots();
    return good;
}

u32 GrDdiSend(u32 deviceId, const DdiPacket& packet) {
    GrDdiFlush(deviceId);
    return Execute(*GrIdDeref<CGrDevice>(GR_ID_DEVICE, deviceId), packet.size, &packet);
}
