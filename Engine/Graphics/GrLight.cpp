#include "Engine/Graphics/GrLightInt.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrTrans.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace {

constexpr u32 SLOT_COUNT = 32;

// The device's slots for lights: the light in each of them, and the order in which they were last used, oldest first.
struct SlotTable {
    std::array<const CGrLight*, SLOT_COUNT> lights{};
    std::array<u32, SLOT_COUNT> order;

    SlotTable() { std::iota(order.begin(), order.end(), 0u); }

    void MarkUsed(u32 slot) {
        auto position = std::find(order.begin(), order.end(), slot);
        std::rotate(position, position + 1, order.end());
    }
    void Release(u32 slot) {
        lights[slot] = nullptr;
        auto position = std::find(order.begin(), order.end(), slot);
        std::rotate(order.begin(), position, position + 1);   // reused first
    }
};
SlotTable s_slots;

CGrLightZone* s_default;                          // destroyed with its last light or handle
CGrLightZone* s_current;
u32 s_maxSelectedLights;

void SetColor(f32 (&channels)[3], GrColor color, f32 intensity) {
    for (u32 i = 0; i < 3; ++i)
        channels[i] = f32(color >> (8 * i) & 0xFF) * intensity / 255;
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

void SendLight(const CGrLight& light, u32 deviceId) {
    constexpr u32 drawingQueue = 2;               // see GrDdi.h
    auto* packet = GrDevPacketAlloc<DdiLight>(deviceId, drawingQueue, DDI_LIGHT);
    packet->slot = light.slot;
    packet->kind = light.kind;
    std::copy(light.diffuse, light.diffuse + 3, packet->diffuse);
    std::copy(light.ambient, light.ambient + 3, packet->ambient);
    packet->vector[0] = light.vector.x;
    packet->vector[1] = light.vector.y;
    packet->vector[2] = light.vector.z;
    packet->rangeStart = light.rangeStart;
    packet->rangeEnd = light.rangeEnd;
}

// Returns the device slot of a light. If the light has none yet, sends it to the device. The bits of `batchMask` are
// the slots that the batch uses; if it uses all of them, returns SLOT_COUNT.
u32 AcquireSlot(CGrLight& light, u32 deviceId, u32 batchMask) {
    u32 slot = light.slot;
    if (s_slots.lights[slot] == &light) {
        s_slots.MarkUsed(slot);
        return slot;
    }
    // Use the light's previous slot if it is free, or else the least recently used one that the batch doesn't need.
    if (s_slots.lights[slot] || (batchMask >> slot & 1)) {
        auto free = std::find_if(s_slots.order.begin(), s_slots.order.end(),
                                 [&](u32 candidate) { return !(batchMask >> candidate & 1); });
        if (free == s_slots.order.end())
            return SLOT_COUNT;
        slot = *free;
    }
    s_slots.lights[slot] = &light;
    s_slots.MarkUsed(slot);
    light.slot = slot;
    SendLight(light, deviceId);
    return slot;
}

// Returns the brightness of a point light at a position. It is only for comparing lights.
f32 GetBrightnessAt(const CGrLight* light, const Vec3& position) {
    return light->steadyBrightness * std::min(light->rangeEnd, 1e9f) / (1 + Vec3Length(light->vector - position));
}

// Returns the zone's lights that reach the bounds, but not more than a device supports for a model. The result is valid
// until the next call.
const std::vector<CGrLight*>& FindLights(CGrLightZone& zone, const GrBounds& bounds, const Vec3& eye,
                                         bool withPointLights) {
    constexpr size_t maxPointLights = 8;
    static std::vector<CGrLight*> selected, pointLights;        // keep their capacity
    selected.clear();
    pointLights.clear();
    const auto collect = [&](const std::vector<CGrLight*>& lights) {
        for (CGrLight* light : lights) {
            if (light->kind == GR_LIGHT_POINT && !withPointLights)
                break;                            // directional lights come first
            if (light->Reaches(bounds))
                (light->kind == GR_LIGHT_POINT ? pointLights : selected).push_back(light);
        }
    };
    const Vec3& centre = bounds.centre;
    const f32 radius = bounds.radius;
    collect(zone.lights);
    if (zone.partition && withPointLights)
        collect(zone.FindPointLights({centre.x - radius, centre.y - radius, centre.x + radius, centre.y + radius}));
    if (pointLights.size() > maxPointLights) {
        // Large models such as terrain may have many lights. Choose the brightest on the side of the camera.
        const Vec3 toEye = eye - centre;
        const Vec3 nearest = centre + toEye * std::min(radius / std::max(Vec3Length(toEye), 1.0f), 1.0f);
        std::ranges::nth_element(pointLights, pointLights.begin() + maxPointLights, std::greater(),
                                 [&](const CGrLight* light) { return GetBrightnessAt(light, nearest); });
        pointLights.resize(maxPointLights);
    }
    selected.insert(selected.end(), pointLights.begin(), pointLights.end());
    return selected;
}

// Puts the zone's lights for a model into slots of the device, and adds these slots to both masks. Returns false if
// there aren't enough slots.
bool SelectInZone(CGrLightZone& zone, u32 deviceId, const GrBounds& bounds, const Vec3& eye, bool withPointLights,
                  u32& lightMask, u32& batchMask) {
    const std::vector<CGrLight*>& selected = FindLights(zone, bounds, eye, withPointLights);
    for (CGrLight* light : selected) {
        const u32 slot = AcquireSlot(*light, deviceId, batchMask);
        if (slot == SLOT_COUNT)
            return false;
        lightMask |= 1u << slot;
        batchMask |= 1u << slot;
    }
    s_maxSelectedLights = std::max(s_maxSelectedLights, u32(selected.size()));
    return true;
}

}  // namespace

CGrLightZone::~CGrLightZone() {
    if (s_current == this)
        s_current = s_default == this ? nullptr : s_default;
    if (s_default == this)
        s_default = nullptr;
}

// Divides the point lights between the new partition and the list of the others.
void CGrLightZone::SetPartition(const Rect& newBounds, u32 newCellFactor) {
    std::vector<CGrLight*> allLights = lights;
    if (partition) {
        const std::vector<CGrLight*>& pointLights = FindPointLights(bounds);
        allLights.insert(allLights.end(), pointLights.begin(), pointLights.end());
    } else {
        partition = std::make_unique<IPartition::CPartition>();
    }
    partition->Init(newBounds, newCellFactor);    // removes all lights from the partition
    bounds = newBounds;
    cellFactor = newCellFactor;
    for (CGrLight* light : allLights)
        if (light->kind == GR_LIGHT_POINT)
            light->UpdateInZone();
}

const std::vector<CGrLight*>& CGrLightZone::FindPointLights(const Rect& square) {
    static std::vector<CGrLight*> found;          // keeps its capacity
    found.clear();
    partition->QueryCells(partition->GetCellRange(square));
    partition->GatherObjects(found);
    return found;
}

CGrLight::CGrLight(CGrLightZone& lightZone, u32 lightKind) : zone(lightZone), kind(lightKind) {
    ASSERT(kind <= GR_LIGHT_POINT);
    UpdateInZone();
}

CGrLight::~CGrLight() {
    enabled = false;
    UpdateInZone();
    ReleaseSlot();                                // another light may be created at this address
}

void CGrLight::UpdateInZone() {
    std::erase(zone.lights, this);
    if (!PlaceInPartition() && enabled)
        zone.lights.insert(kind == GR_LIGHT_DIRECTIONAL ? zone.lights.begin() : zone.lights.end(), this);
}

// Adds the light to the partition if its whole range is inside, so that models outside never need a light of the
// partition. Returns true if it was added.
bool CGrLight::PlaceInPartition() {
    if (!zone.partition || kind != GR_LIGHT_POINT)
        return false;
    const Rect litArea = {vector.x - rangeEnd, vector.y - rangeEnd, vector.x + rangeEnd, vector.y + rangeEnd};
    const Rect& bounds = zone.bounds;
    const bool isInside = litArea.left >= bounds.left && litArea.top >= bounds.top && litArea.right <= bounds.right &&
                          litArea.bottom <= bounds.bottom;
    if (enabled && isInside) {
        zone.partition->Update(*this, litArea);   // sets `range`: the cells in which the light is now
        const bool isInAnyCell = !range.IsEmpty();
        return isInAnyCell;
    }
    zone.partition->Remove(*this);
    return false;
}

void CGrLight::SetDiffuse(GrColor color, f32 intensity) {
    SetColor(diffuse, color, intensity);
    const f32 brightness = std::max({diffuse[0], diffuse[1], diffuse[2]});
    // Flickering changes the colour all the time, but shouldn't change which lights are the brightest. So the steady
    // brightness follows only large changes.
    if (steadyBrightness < brightness)
        steadyBrightness = 1.25f * brightness;    // a flickering light will rarely exceed this
    steadyBrightness = std::min(steadyBrightness, 3 * brightness);
    ReleaseSlot();
}

void CGrLight::ReleaseSlot() {
    if (s_slots.lights[slot] == this)
        s_slots.Release(slot);
}

bool CGrLight::Reaches(const GrBounds& bounds) const {
    if (rangeStart == UNLIMITED)
        return true;
    Vec3 range{rangeEnd, rangeEnd, rangeEnd};
    return GrBoundsOverlapBox(bounds, vector - range, vector + range);
}

static HGrLight CreateLight(CGrLightZone* zone, u32 kind, GrColor color, f32 intensity) {
    ASSERT(PropIsInteractive());
    auto* light = new CGrLight(*zone, kind);
    light->zoneReference = zone;
    light->SetDiffuse(color, intensity);
    return HandleCreate(light, "HGrLight", HandleKey("grlt"));
}

HGrLight GrLightCreateInZone(HGrLightZone zone, u32 kind, GrColor color, f32 intensity) {
    return CreateLight(Get(zone), kind, color, intensity);
}

HGrLight GrLightCreate(u32 kind, GrColor color, f32 intensity) {
    if (!s_default)
        s_default = new CGrLightZone(0);
    if (!s_current)
        s_current = s_default;
    return CreateLight(s_default, kind, color, intensity);
}

static void SetEnabled(CGrLight* light, bool isEnabled) {
    if (light->enabled == isEnabled)
        return;
    light->enabled = isEnabled;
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
    std::vector<CGrLight*> lights = zone->lights;
    if (zone->partition) {
        clone->SetPartition(zone->bounds, zone->cellFactor);
        const std::vector<CGrLight*>& pointLights = zone->FindPointLights(zone->bounds);
        lights.insert(lights.end(), pointLights.begin(), pointLights.end());
    }
    for (const CGrLight* source : lights) {
        auto* light = clone->copiedLights.emplace_back(std::make_unique<CGrLight>(*clone, source->kind)).get();
        std::copy(source->diffuse, source->diffuse + 3, light->diffuse);
        std::copy(source->ambient, source->ambient + 3, light->ambient);
        light->steadyBrightness = source->steadyBrightness;
        light->vector = source->vector;
        light->rangeStart = source->rangeStart;
        light->rangeEnd = source->rangeEnd;
        light->UpdateInZone();
    }
    return clone;
}

bool GrLightSelectForModel(u32 deviceId, CGrLightZone* zone, CGrLightZone* extra, const GrBounds& bounds,
                           const Vec3& eye, bool withPointLights, u32& lightMask, u32& batchMask) {
    lightMask = 0;
    if (!zone)
        zone = s_current;
    for (CGrLightZone* selectedZone : {extra, zone}) {
        if (selectedZone && !SelectInZone(*selectedZone, deviceId, bounds, eye, withPointLights, lightMask, batchMask))
            return false;
    }
    // The default zone also affects the models in other zones.
    if (!zone || !s_default || zone == s_default || (zone->flags & GR_ZONE_EXCLUSIVE))
        return true;
    return SelectInZone(*s_default, deviceId, bounds, eye, withPointLights, lightMask, batchMask);
}

void GrLightReleaseSlots() {
    s_slots.lights.fill(nullptr);
}

void GrLightEndFrameStats() {
    GrPerfAdd(GR_PERF_LIGHTS, s_maxSelectedLights);
    s_maxSelectedLights = 0;
}

u32 GrLightGetBatchWord() {
    return 0;
}
