#pragma once
#include "Engine/Graphics/DdiPackets.h"

// Each device has three packet queues, which are executed in this order: 0 for releases, 1 for changed or used
// textures, 2 for lights and drawing.

// Adds a packet to a queue and sets its size. The caller fills in the rest before the next call.
void* GrDevPacketAlloc(u32 deviceId, u32 queue, u32 size);

template <typename Packet>
Packet* GrDevPacketAlloc(u32 deviceId, u32 queue, DdiCode code, u32 extraBytes = 0) {
    auto* packet = static_cast<Packet*>(GrDevPacketAlloc(deviceId, queue, u32(sizeof(Packet)) + extraBytes));
    packet->code = code;
    return packet;
}

// Executes all queued packets. Returns false if any of them failed.
bool GrDdiFlush(u32 deviceId);
// Executes all queued packets and then this one. For packets that contain pointers, or whose result matters.
u32  GrDdiSend(u32 deviceId, const DdiPacket& packet);

// The entry points of the back ends. They execute a buffer of packets for a device and return the result of the last
// one.
u32  Dx8DdiExecute(u32 deviceId, u32 size, const void* packets);
u32  Dx9DdiExecute(u32 deviceId, u32 size, const void* packets);
