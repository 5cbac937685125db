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
    // The back end may call functions that add packets while it reads a queue. That queue must not be reallocated.
    if (int(queue) == device->activeQueue)
        queue = (queue + 1) % u32(std::size(device->queues));

    // Packets contain pointers, so each packet is aligned to 8 bytes.
    size = (size + 7) & ~7u;
    std::vector<u8>& bytes = device->queues[queue];
    size_t offset = bytes.size();
    bytes.resize(offset + size);
    auto* packet = reinterpret_cast<DdiPacket*>(&bytes[offset]);
    packet->size = size;
    return packet;
}

bool GrDdiFlush(u32 deviceId) {
    auto* device = GrIdDeref<CGrDevice>(GR_ID_DEVICE, deviceId);
    GrTextureFlushDirty();
    GrIdSendUsed(deviceId);

    // Executing one queue may add packets to another.
    bool succeeded = true;
    for (bool hasPackets = true; hasPackets;) {
        hasPackets = false;
        for (int queue = 0; queue < int(std::size(device->queues)); ++queue) {
            std::vector<u8>& bytes = device->queues[queue];
            if (bytes.empty())
                continue;
            hasPackets = true;
            device->activeQueue = queue;
            succeeded = Execute(*device, u32(bytes.size()), bytes.data()) == DDI_OK && succeeded;
            bytes.clear();
            device->activeQueue = -1;
        }
    }
    if (!succeeded)
        device->hasFailed = true;

    GrIdClearUsed(deviceId);
    GrLightReleaseSlots();
    return succeeded;
}

u32 GrDdiSend(u32 deviceId, const DdiPacket& packet) {
    GrDdiFlush(deviceId);
    return Execute(*GrIdDeref<CGrDevice>(GR_ID_DEVICE, deviceId), packet.size, &packet);
}
