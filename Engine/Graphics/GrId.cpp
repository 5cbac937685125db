/*
 * Gives renderer objects their ids from one table for each type, and keeps a bit set for each
 * device and type of the ids that the device has copies of. GrIdMarkDevice sets such a bit; when
 * an object changes or goes away, GrIdInvalidate clears it and queues a release packet for that
 * device. Register and Unregister connect an object to its table, where the lookup functions find
 * it. Each device record also collects textures in use: GrIdMarkUsed adds them, GrIdSendUsed sends
 * the whole set, and GrIdClearUsed empties it.
 */
#include "Engine/Graphics/GrId.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrDdi.h"

#include <array>
#include <cstring>
#include <vector>

namespace {

constexpr u32 RELEASE_QUEUE = 0, TEXTURE_QUEUE = 1;           // see GrDdi.h

using BitSet = std::vector<u32>;

// The objects of which a device has copies, and the textures that are used in the current frame.
struct DeviceRecord {
    // Indexed by type. Bit n of a set stands for the object with id n.
    std::array<BitSet, GR_ID_TYPES> copies;
    BitSet usedTextures;
};

struct IdTable {
    std::vector<CGrIdObject*> objects{nullptr};   // id 0 is never used
    std::vector<u32> freeIds;                     // the last one is reused first
};

// Created on first use and never destroyed, because static destructors may release objects.
struct State {
    IdTable tables[GR_ID_TYPES];
    std::vector<DeviceRecord> devices;
    // This never goes back to false, even when the last copy is released, so true only means that
    // the devices must be searched.
    bool hasCopies[GR_ID_TYPES] = {};             // some device has had a copy of this type
};

State& GetState() {
    static State* state = new State;
    return *state;
}

// Creates the records up to this device if needed. That can move all records, so the reference
// must not be kept across a call with a higher id.
DeviceRecord& GetDeviceRecord(u32 deviceId) {
    auto& devices = GetState().devices;
    if (devices.size() <= deviceId)
        devices.resize(deviceId + 1);
    return devices[deviceId];
}

// Ids beyond the end of the set count as absent, so a set only has to grow when a bit is added. Id
// 70, for example, is bit 6 of word 2.
bool Has(const BitSet& set, u32 id) {
    return id / 32 < set.size() && (set[id / 32] >> (id % 32) & 1);
}

void Add(BitSet& set, u32 id) {
    if (set.size() <= id / 32)
        set.resize(id / 32 + 1);
    set[id / 32] |= 1u << (id % 32);
}

void Remove(BitSet& set, u32 id) {
    if (id / 32 < set.size())
        set[id / 32] &= ~(1u << (id % 32));
}

}  // namespace

void CGrIdObject::Register(GrIdType type) {
    ASSERT(type < GR_ID_TYPES);
    ASSERT(m_id == 0xFFFFFFFF && m_type == GR_ID_TYPES);
    IdTable& table = GetState().tables[type];
    if (table.freeIds.empty()) {
        // The table starts with the null entry of id 0, so the first object of a type gets id 1.
        m_id = u32(table.objects.size());
        table.objects.push_back(this);
    } else {
        m_id = table.freeIds.back();
        table.freeIds.pop_back();
        table.objects[m_id] = this;
    }
    m_type = type;
}

void CGrIdObject::Unregister() {
    ASSERT(m_id != 0xFFFFFFFF && m_type < GR_ID_TYPES);
    // This must come first. It needs the type and id that are reset below, and the device bits
    // must be gone before the id is reused, or a new object would seem to have copies already.
    GrIdInvalidate(GrIdType(m_type), m_id);
    IdTable& table = GetState().tables[m_type];
    ASSERT(m_id < table.objects.size() && table.objects[m_id] == this);
    table.objects[m_id] = nullptr;
    table.freeIds.push_back(m_id);
    m_id = 0xFFFFFFFF;
    m_type = GR_ID_TYPES;
}

CGrIdObject::~CGrIdObject() {
    // Objects that never registered, or have already unregistered, have no id to give back.
    if (m_type != GR_ID_TYPES)
        Unregister();
}

CGrIdObject* GrIdDeref(GrIdType type, u32 id) {
    ASSERT(type < GR_ID_TYPES);
    const IdTable& table = GetState().tables[type];
    ASSERT(id < table.objects.size());
    CGrIdObject* object = table.objects[id];
    // Id 0 and the ids of unregistered objects pass the range check but have a null entry.
    if (!object) {
        LogPrintf(LOG_ERROR, "Dereferenced id object of type %u is null.\n", type);
        FATAL("object != null");
    }
    return object;
}

// Returns 0 for types without handles.
static u32 GetHandleTag(GrIdType type) {
    switch (type) {
    case GR_ID_DEVICE: return HandleKey("grdv");
    case GR_ID_DYNAMIC:
    case GR_ID_GEOSET: return HandleKey("grgm");
    case GR_ID_MODEL: return HandleKey("grmd");
    case GR_ID_PERF_GRAPH: return HandleKey("grpg");
    case GR_ID_PIXEL_PROGRAM:
    case GR_ID_VERTEX_PROGRAM: return HandleKey("grmp");
    default: return 0;
    }
}

CGrIdObject* GrHandleDeref(GrIdType type, HandleRecord* handle) {
    ASSERT(type < GR_ID_TYPES);
    auto* object = static_cast<CGrIdObject*>(HandleGetObject(handle, GetHandleTag(type)));
    ASSERT(object);
    // Geosets and dynamic geometry have the same handle tag, as do pixel and vertex programs, so
    // only the object's own type tells them apart.
    if (object->Type() != type) {
        LogPrintf(LOG_ERROR, "Unexpected type on id object.  Expected %u, got %u.\n", type, object->Type());
        FATAL("object->Type() == type");
    }
    return object;
}

bool GrIdIsValid(GrIdType type, u32 id) {
    const IdTable& table = GetState().tables[type];
    return id < table.objects.size() && table.objects[id];
}

void GrIdMarkDevice(u32 deviceId, GrIdType type, u32 id) {
    ASSERT(type < GR_ID_TYPES);
    Add(GetDeviceRecord(deviceId).copies[type], id);
    GetState().hasCopies[type] = true;
}

void GrIdInvalidate(GrIdType type, u32 id) {
    ASSERT(type < GR_ID_TYPES);
    // This comes before the early return, because a texture can be marked as used without any
    // device having a copy.
    if (type == GR_ID_TEXTURE)
        for (auto& device : GetState().devices)
            Remove(device.usedTextures, id);
    if (!GetState().hasCopies[type])
        return;
    for (u32 device = 1; device < GetState().devices.size(); ++device) {      // no device has the id 0
        BitSet& copies = GetState().devices[device].copies[type];
        if (!Has(copies, id))
            continue;
        // With the bit cleared, another call sends nothing to this device until GrIdMarkDevice
        // sets it again.
        Remove(copies, id);
        auto* packet = GrDevPacketAlloc<DdiRelease>(device, RELEASE_QUEUE, DDI_RELEASE);
        packet->type = type;
        packet->id = id;
    }
}

// `mask` selects the textures of a set. Sets with more textures than a mask has bits are always used completely.
void GrIdMarkUsed(u32 deviceId, u32 count, const u32* textureIds, u32 mask, f32 distance) {
    ASSERT(distance >= 0);
    BitSet& usedTextures = GetDeviceRecord(deviceId).usedTextures;
    for (u32 i = 0; i < count; ++i) {
        // From 32 textures on, the mask is ignored, which also keeps the shift below the width of
        // the mask.
        bool selected = count > 31 || (mask >> i & 1);
        // 0xFFFFFFFF stands for no texture. Adding it would make the set grow to 2^27 words.
        if (selected && textureIds[i] != 0xFFFFFFFF)
            Add(usedTextures, textureIds[i]);
    }
}

void GrIdSendUsed(u32 deviceId) {
    // Only a set without words is skipped. GrIdClearUsed keeps the length, so after it a packet of
    // zeros is still sent.
    if (deviceId >= GetState().devices.size() || GetState().devices[deviceId].usedTextures.empty())
        return;
    const BitSet& usedTextures = GetState().devices[deviceId].usedTextures;
    u32 bytes = u32(usedTextures.size() * sizeof(u32));
    // The words follow directly after the packet structure. If the highest id ever added is 70,
    // there are 3 words, or 12 bytes.
    auto* packet = GrDevPacketAlloc<DdiTexturesUsed>(deviceId, TEXTURE_QUEUE, DDI_TEXTURES_USED, bytes);
    packet->wordCount = u32(usedTextures.size());
    std::memcpy(packet + 1, usedTextures.data(), bytes);
}

void GrIdClearUsed(u32 deviceId) {
    if (deviceId < GetState().devices.size()) {
        BitSet& usedTextures = GetState().devices[deviceId].usedTextures;
        std::fill(usedTextures.begin(), usedTextures.end(), 0);
    }
}

void GrIdFreeDevice(u32 deviceId) {
    // The record stays in the list, but empty, because device ids are indices into it.
    // Invalidating an object then no longer sends packets to this device.
    if (deviceId < GetState().devices.size())
        GetState().devices[deviceId] = {};
}

void GrIdNotifyTextureRect(u32 textureId, const GrRectU& rect) {
    for (u32 device = 1; device < GetState().devices.size(); ++device) {      // no device has the id 0
        // Unlike in GrIdInvalidate, the copy stays marked, because the device is only told which
        // part of it has changed.
        if (!Has(GetState().devices[device].copies[GR_ID_TEXTURE], textureId))
            continue;
        auto* packet = GrDevPacketAlloc<DdiTextureChanged>(device, TEXTURE_QUEUE, DDI_TEXTURE_CHANGED);
        packet->textureId = textureId;
        packet->left = rect.left;
        packet->top = rect.top;
        packet->right = rect.right;
        packet->bottom = rect.bottom;
    }
}
