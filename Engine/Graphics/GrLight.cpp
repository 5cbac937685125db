#include "Engine/Graphics/GrLightInt.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrTrans.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace {

constexpr u32 SLOTS = 32;

// The lights that a device knows, by slot, and the slots from the least to the most recently used one.
struct SlotTable {
    std::array<const CGrLight*, SLOTS> owners{};
    std::array<u32, SLOTS> order;

    SlotTable() { std::iota(order.begin(), order.end(), 0u); }

    void Touch(u32 slot) {
        auto at = std::find(order.begin(), order.end(), slot);
        std::rotate(at, at + 1, order.end());
    }
    void Release(u32 slot) {
        owners[slot] = nullptr;
        auto at = std::find(order.begin(), order.end(), slot);
        std::rotate(order.begin(), at, at + 1);   // reused first
    }
};
SlotTable s_slots;

CGrLightZone* s_default;                          // lives as long as its lights and handles
CGrLightZone* s_current;
u32 s_largestSelection;

void SetColor(f32 (&out)[3], GrColor color, f32 intensity) {
    for (u32 i = 0; i < 3; ++i)
        out[i] = f32(color >> (8 * i) & 0xFF) * intensity / 255;
}

CGrLight* Get(HGrLight handle) {
    CGrLight* light = HandleGet(handle, HandleKey("grlt"));
    ASSERT(light);
    return light;
}

CGrLightZone* Get(HGrLightZone handle) {
    CGrLightZone* zone = HandleGet(handle, HandleKey("grlz"));
    ASSERT(zone);
    return zone;
}

// The device slot of a light, or SLOTS when the batch holds them all.
u32 AcquireSlot(CGrLight& light, u32 deviceId, u32 batchMask) {
    if (s_slots.owners[light.slot] == &light) {
        s_slots.Touch(light.slot);
        return light.slot;
    }
    u32 slot = light.slot;
    if (s_slots.owners[slot] || (batchMask >> slot & 1)) {
        auto free = std::find_if(s_slots.order.begin(), s_slots.order.end(),
                                 [&](u32 candidate) { return !(batchMask >> candidate & 1); });
        if (free == s_slots.order.end())
            return SLOTS;
        slot = *free;
    }
    s_slots.owners[slot] = &light;
    s_slots.Touch(slot);
    light.slot = slot;

    auto* packet = GrDevPacketAlloc<DdiLight>(deviceId, 2, DDI_LIGHT);
    packet->slot = slot;
    packet->kind = light.kind;
    std::copy(light.diffuse, light.diffuse + 3, packet->diffuse);
    std::copy(light.ambient, light.ambient + 3, packet->ambient);
    packet->vector[0] = light.vector.x;
    packet->vector[1] = light.vector.y;
    packet->vector[2] = light.vector.z;
    packet->rangeStart = light.rangeStart;
    packet->rangeEnd = light.rangeEnd;
    return slot;
}

// How bright a lamp is at the point, beside others
f32 BrightnessAt(const CGrLight* lamp, const Vec3& point) {
    return lamp->steady * std::min(lamp->rangeEnd, 1e9f) / (1 + Vec3Length(lamp->vector - point));
}

bool SelectInZone(CGrLightZone& zone, u32 deviceId, const GrBounds& bounds, const Vec3& eye, bool pointLights,
                  u32& lightMask, u32& batchMask) {
    constexpr size_t mostLamps = 8;               // that a device can let shine on one model
    static std::vector<CGrLight*> reaching, lamps;              // keep their room
    reaching.clear();
    lamps.clear();
    const auto select = [&](const std::vector<CGrLight*>& lights) {
        for (CGrLight* light : lights) {
            if (light->kind == GR_LIGHT_POINT && !pointLights)
                break;                            // directional lights come first
            if (light->Reaches(bounds))
                (light->kind == GR_LIGHT_POINT ? lamps : reaching).push_back(light);
        }
    };
    const Vec3& c = bounds.centre;
    const f32 r = bounds.radius;
    select(zone.lights);
    if (zone.partition && pointLights)
        select(zone.FindLamps({c.x - r, c.y - r, c.x + r, c.y + r}));
    if (lamps.size() > mostLamps) {
        // A piece of ground has room for many: what lies before the eye counts.
        const Vec3 way = eye - c, nearest = c + way * std::min(r / std::max(Vec3Length(way), 1.0f), 1.0f);
        std::ranges::nth_element(lamps, lamps.begin() + mostLamps, std::greater(),
                                 [&](const CGrLight* lamp) { return BrightnessAt(lamp, nearest); });
        lamps.resize(mostLamps);
    }
    reaching.insert(reaching.end(), lamps.begin(), lamps.end());
    for (CGrLight* light : reaching) {
        const u32 slot = AcquireSlot(*light, deviceId, batchMask);
        if (slot == SLOTS)
            return false;
        lightMask |= 1u << slot;
        batchMask |= 1u << slot;
    }
    s_largestSelection = std::max(s_largestSelection, u32(reaching.size()));
    return true;
}

}  // namespace

CGrLightZone::~CGrLightZone() {
    if (s_current == this)
        s_current = s_default == this ? nullptr : s_default;
    if (s_default == this)
        s_default = nullptr;
}

void CGrLightZone::SetPartition(const Rect& area, u32 factor) {
    std::vector<CGrLight*> all = lights;
    if (partition) {
        const std::vector<CGrLight*>& lamps = FindLamps(bounds);
        all.insert(all.end(), lamps.begin(), lamps.end());
    } else {
        partition = std::make_unique<IPartition::CPartition>();
    }
    partition->Init(area, factor);                // the lamps leave it
    bounds = area;
    cellFactor = factor;
    for (CGrLight* light : all)
        if (light->kind == GR_LIGHT_POINT)
            light->UpdateInZone();
}

const std::vector<CGrLight*>& CGrLightZone::FindLamps(const Rect& square) {
    static std::vector<CGrLight*> found;          // keeps its room
    found.clear();
    partition->QueryCells(partition->GetCellRange(square));
    partition->GatherObjects(found);
    return found;
}

CGrLight::CGrLight(CGrLightZone& in, u32 lightKind) : zone(in), kind(lightKind) {
    ASSERT(kind <= GR_LIGHT_POINT);
    UpdateInZone();
}

CGrLight::~CGrLight() {
    enabled = false;
    UpdateInZone();
    ReleaseSlot();                                // another light may come to lie at this address
}

void CGrLight::UpdateInZone() {
    std::erase(zone.lights, this);
    if (!PlaceInPartition() && enabled)
        zone.lights.insert(kind == GR_LIGHT_DIRECTIONAL ? zone.lights.begin() : zone.lights.end(), this);
}

// Only lamps whose whole reach lies in it: what stands beside the partition then needs none of them.
bool CGrLight::PlaceInPartition() {
    if (!zone.partition || kind != GR_LIGHT_POINT)
        return false;
    const Rect reach = {vector.x - rangeEnd, vector.y - rangeEnd, vector.x + rangeEnd, vector.y + rangeEnd};
    const Rect& all = zone.bounds;
    if (enabled && reach.left >= all.left && reach.top >= all.top && reach.right <= all.right &&
        reach.bottom <= all.bottom) {
        zone.partition->Update(*this, reach);
        return !range.IsEmpty();
    }
    zone.partition->Remove(*this);
    return false;
}

void CGrLight::SetDiffuse(GrColor color, f32 intensity) {
    SetColor(diffuse, color, intensity);
    const f32 now = std::max({diffuse[0], diffuse[1], diffuse[2]});
    if (steady < now)
        steady = 1.25f * now;                     // so that it is seldom surpassed
    steady = std::min(steady, 3 * now);
    ReleaseSlot();
}

void CGrLight::ReleaseSlot() {
    if (s_slots.owners[slot] == this)
        s_slots.Release(slot);
}

bool CGrLight::Reaches(const GrBounds& bounds) const {
    if (rangeStart == EVERYWHERE)
        return true;
    Vec3 range{rangeEnd, rangeEnd, rangeEnd};
    return GrBoundsOverlapBox(bounds, vector - range, vector + range);
}

static HGrLight Create(CGrLightZone* zone, u32 kind, GrColor color, f32 intensity) {
    ASSERT(PropIsInteractive());
    auto* light = new CGrLight(*zone, kind);
    light->keepsZone = zone;
    light->SetDiffuse(color, intensity);
    return HandleCreate(light, "HGrLight", HandleKey("grlt"));
}

HGrLight GrLightCreateInZone(HGrLightZone zone, u32 kind, GrColor color, f32 intensity) {
    return Create(Get(zone), kind, color, intensity);
}

HGrLight GrLightCreate(u32 kind, GrColor color, f32 intensity) {
    if (!s_default)
        s_default = new CGrLightZone(0);
    if (!s_current)
        s_current = s_default;
    return Create(s_default, kind, color, intensity);
}

static void SetEnabled(CGrLight* light, bool on) {
    if (light->enabled == on)
        return;
    light->enabled = on;
    light->UpdateInZone();
    light->ReleaseSlot();
}

void GrLightEnable(HGrLight light) {
    SetEnabled(Get(light), true);
}

void GrLightDisable(HGrLight light) {
    SetEnabled(Get(light), false);
}

void GrLightSetDiffuse(HGrLight handle, GrColor color, f32 intensity) {
    Get(handle)->SetDiffuse(color, intensity);
}

void GrLightSetAmbient(HGrLight handle, GrColor color, f32 intensity) {
    CGrLight* light = Get(handle);
    SetColor(light->ambient, color, intensity);
    light->ReleaseSlot();
}

void GrLightSetRange(HGrLight handle, f32 start, f32 end) {
    CGrLight* light = Get(handle);
    ASSERT(light->kind == GR_LIGHT_POINT);
    if (light->rangeStart == start && light->rangeEnd == end)
        return;
    light->rangeStart = start;
    light->rangeEnd = end;
    light->ReleaseSlot();
    light->UpdateInZone();
}

void GrLightSetDirection(HGrLight handle, const Vec3& direction, bool throughWorld) {
    CGrLight* light = Get(handle);
    ASSERT(light->kind == GR_LIGHT_DIRECTIONAL);
    Vec3 world = throughWorld ? GrTransGetMatrix(GR_TRANS_WORLD).TransformVector(direction) : direction;
    light->vector = Vec3NormalizeFast(world);
    light->ReleaseSlot();
}

void GrLightSetPosition(HGrLight handle, const Vec3& position, bool throughWorld) {
    CGrLight* light = Get(handle);
    ASSERT(light->kind == GR_LIGHT_POINT);
    Vec3 world = throughWorld ? GrTransGetMatrix(GR_TRANS_WORLD).TransformPoint(position) : position;
    if (light->vector == world)
        return;
    light->vector = world;
    light->ReleaseSlot();
    light->UpdateInZone();
}

HGrLightZone GrLightZoneCreate(u32 flags) {
    ASSERT(PropIsInteractive());
    return HandleCreate(new CGrLightZone(flags), "HGrLightZone", HandleKey("grlz"));
}

void GrLightZoneSetCurrent(HGrLightZone zone) {
    s_current = Get(zone);
}

void GrLightZoneResetCurrent() {
    s_current = s_default;
}

CGrLightZone* GrLightZoneGetCurrent() {
    return s_current;
}

void GrLightZoneSetPartition(HGrLightZone handle, const Rect& bounds, u32 cellFactor) {
    if (CGrLightZone* zone = handle ? Get(handle) : s_default)
        zone->SetPartition(bounds, cellFactor);
}

CGrLightZone* GrLightZoneClone(CGrLightZone* zone) {
    auto* clone = new CGrLightZone(zone->flags);
    std::vector<CGrLight*> all = zone->lights;
    if (zone->partition) {
        clone->SetPartition(zone->bounds, zone->cellFactor);
        const std::vector<CGrLight*>& lamps = zone->FindLamps(zone->bounds);
        all.insert(all.end(), lamps.begin(), lamps.end());
    }
    for (const CGrLight* from : all) {
        auto* light = clone->own.emplace_back(std::make_unique<CGrLight>(*clone, from->kind)).get();
        std::copy(from->diffuse, from->diffuse + 3, light->diffuse);
        std::copy(from->ambient, from->ambient + 3, light->ambient);
        light->steady = from->steady;
        light->vector = from->vector;
        light->rangeStart = from->rangeStart;
        light->rangeEnd = from->rangeEnd;
        light->UpdateInZone();
    }
    return clone;
}

bool GrLightSelectForModel(u32 deviceId, CGrLightZone* zone, CGrLightZone* extra, const GrBounds& bounds,
                           const Vec3& eye, bool pointLights, u32& lightMask, u32& batchMask) {
    lightMask = 0;
    if (!zone)
        zone = s_current;
    for (CGrLightZone* from : {extra, zone}) {
        if (from && !SelectInZone(*from, deviceId, bounds, eye, pointLights, lightMask, batchMask))
            return false;
    }
    if (!zone || !s_default || zone == s_default || (zone->flags & GR_ZONE_EXCLUSIVE))
        return true;
    return SelectInZone(*s_default, deviceId, bounds, eye, pointLights, lightMask, batchMask);
}

void GrLightReleaseSlots() {
    s_slots.owners.fill(nullptr);
}

void GrLightEndFrameStats() {
    GrPerfAdd(GR_PERF_LIGHTS, s_largestSelection);
    s_largestSelection = 0;
}

u32 GrLightGetBatchWord() {
    return 0;
}
