#pragma once
#include "Engine/Graphics/DdiPackets.h"

// The packet queues of a device. Releases travel in queue 0, news about textures in 1, lights and drawing in 2.

// The packet's head is filled in; the caller writes the rest before the next call.
void* GrDevPacketAlloc(u32 deviceId, u32 queue, u32 size);

template <typename Packet>
Packet* GrDevPacketAlloc(u32 deviceId, u32 queue, DdiCode code, u32 extraBytes = 0) {
    auto* packet = static_cast<Packet*>(GrDevPacketAlloc(deviceId, queue, u32(sizeof(Packet)) + extraBytes));
    packet->code = code;
    return packet;
}

// Hands all queued packets to the back end. False when one of them failed.
bool GrDdiFlush(u32 deviceId);
// Flushes, then runs one packet by itself: for packets that carry an address, or whose result counts.
u32  GrDdiSend(u32 deviceId, const DdiPacket& packet);

// The entries of the back ends: run a buffer of packets for one device; the result is the last packet's.
u32  Dx8DdiExecute(u32 deviceId, u32 size, const void* packets);
u32  Dx9DdiExecute(u32 deviceId, u32 size, const void* packets);
