/*
 * Adds up the sizes passed to either packet entry point until TakePacketBytes returns the sum and
 * sets it back to zero.
 */
#include "Bench/Engine/Frame/BackEnd.h"

#include "Engine/Graphics/DdiPackets.h"

#include <utility>

static u64 s_packetBytes;

u32 Dx9DdiExecute(u32, u32 size, const void*) {
    s_packetBytes += size;
    return DDI_OK;
}

u32 Dx8DdiExecute(u32 deviceId, u32 size, const void* packets) { return Dx9DdiExecute(deviceId, size, packets); }

void StageReleaseDrawnObjects() {}

u64 TakePacketBytes() { return std::exchange(s_packetBytes, 0); }
