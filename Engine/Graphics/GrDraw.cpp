#include "Engine/Graphics/GrDevInt.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Image/ImgBlt.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr u32 DRAWING_QUEUE = 2;                  // see GrDdi.h

// Makes a packet that is sent immediately. Queued ones are made by GrDevPacketAlloc.
template <typename Packet>
Packet MakePacket(DdiCode code) {
    Packet packet{};
    packet.size = sizeof(Packet);
    packet.code = code;
    return packet;
}

struct Draw {
    CGrModel*  model;
    u32        part;
    GrDrawInfo info{};
    f32        depth = 1;                         // 1 near, 0 far
    f32        distance = 0;                      // from the camera, in the direction of the view

    enum Phase : u32 { OPAQUE, TRANSLUCENT, WITHOUT_DEPTH_TEST };         // in the order of drawing
    Phase GetPhase() const {
        if (info.definitionFlags & GR_MAT_NO_DEPTH_TEST)
            return WITHOUT_DEPTH_TEST;
        return info.definitionFlags & GR_MAT_TRANSLUCENT ? TRANSLUCENT : OPAQUE;
    }
};

bool IsDrawnBefore(const Draw& a, const Draw& b) {
    if (a.info.sortOrder != b.info.sortOrder)
        return a.info.sortOrder < b.info.sortOrder;
    if (a.GetPhase() != b.GetPhase())
        return a.GetPhase() < b.GetPhase();
    switch (a.GetPhase()) {
        case Draw::OPAQUE:                        // near ones (depth 1) first, because they hide others
            return a.model->layer != b.model->layer ? a.model->layer < b.model->layer : a.depth > b.depth;
        case Draw::TRANSLUCENT:                   // far ones (depth 0) first, because others are blended over them
            return a.depth < b.depth;
        default:
            return false;                         // keep the order of the list
    }
}

// Returns true if one of the material's textures is the current render target. A texture can't be drawn into itself.
bool ShowsRenderTarget(const CGrDevice& device, const GrDrawInfo& info) {
    if (!device.target)
        return false;
    u32 count;
    const u32* ids;
    GrTextureSetGetIds(info.textureSetId, count, ids);
    return std::find(ids, ids + count, GrTextureGetDataId(device.target.get())) != ids + count;
}

// Returns false if a part with these bounds is outside the view or hidden. Otherwise, sets its depth and its distance.
bool FindInView(const GrBounds& bounds, const CGrSnapshot& view, Draw& draw) {
    if (!GrBoundsVisible(bounds, view.planes, view.far, u32(view.occluders.size()), view.occluders.data(), draw.depth))
        return false;
    const GrPlane& plane = view.planes[4];        // through the camera
    draw.distance =
        std::max(0.0f, -(plane.a * bounds.centre.x + plane.b * bounds.centre.y + plane.c * bounds.centre.z + plane.d));
    return true;
}

bool CanBeDrawn(const CGrModel::Part& part) {
    if (!part.enabled || !part.geometry || part.geometry->IsEmpty())
        return false;
    // GrMaterialIsValid also reads the material's file immediately, if it exists. If the file were read in the
    // background, the part would appear a few frames after its model.
    return GrMaterialIsValid(part.material.Get()) && GrMaterialIsReadyObject(part.material.Get());
}

// Adds the parts of a model that are visible and whose material is ready.
void CollectDraws(CGrDevice& device, CGrModel* model, std::vector<Draw>& draws) {
    constexpr GrBounds noBounds{};
    for (u32 i = 0; i < model->parts.size(); ++i) {
        const CGrModel::Part& part = model->parts[i];
        if (!CanBeDrawn(part))
            continue;

        Draw draw{.model = model, .part = i};
        const GrBounds& bounds = model->GetPartBounds(i);
        const CGrSnapshot* view = model->snapshot.Get();
        // Parts without bounds are always drawn.
        const bool hasBounds = std::memcmp(&bounds, &noBounds, sizeof(bounds)) != 0;
        if (view && hasBounds && !FindInView(bounds, *view, draw))
            continue;
        GrMaterialGetDrawInfo(part.material.Get(), draw.info);
        if (ShowsRenderTarget(device, draw.info))
            continue;
        if (device.debugView)
            device.debugView->SelectMaterial(draw.info);
        GrMaterialMarkUsed(part.material.Get(), device.Id(),
                           device.settings[device.profile][GR_SETTING_SHADER_LEVEL].value, draw.distance);
        draws.push_back(draw);
    }
}

// Collects draw commands and queues them as one packet. The lights that they need are queued immediately, so the device
// receives these first.
class BatchWriter {
public:
    explicit BatchWriter(CGrDevice& device) : m_device(device) {}
    ~BatchWriter() { Close(); }

    // Adds the draw command of a part. Commands that select a material and textures come before it if these have
    // changed.
    void Add(const Draw& draw) {
        const u32 lights = SelectLights(draw.model);          // comes first, because it may begin a new batch
        const bool isNewBatch = s_bytes.empty();
        if (isNewBatch) {
            auto& head = Append<DdiBatch>(DDI_BATCH);
            head.ambient = GrLightGetBatchWord();
        }

        if (isNewBatch || m_info.definitionId != draw.info.definitionId ||
            m_info.definitionFlags != draw.info.definitionFlags) {
            auto& command = Append<DdiMaterial>(DDI_MATERIAL);
            command.materialId = draw.info.definitionId;
            command.flags = draw.info.definitionFlags;
        }
        if (isNewBatch || m_info.textureSetId != draw.info.textureSetId || m_distance != draw.distance) {
            auto& command = Append<DdiTextureSet>(DDI_TEXTURE_SET);
            command.textureSetId = draw.info.textureSetId;
            command.distance = draw.distance;
        }
        UpdateGroup(draw);
        m_info = draw.info;
        m_distance = draw.distance;
        AddDrawCommand(draw, lights);
    }

    // Queues the batch as a packet.
    void Close() {
        if (!s_bytes.empty()) {
            reinterpret_cast<DdiBatch*>(s_bytes.data())->total = u32(s_bytes.size());
            void* packet = GrDevPacketAlloc(m_device.Id(), DRAWING_QUEUE, u32(s_bytes.size()));
            std::memcpy(packet, s_bytes.data(), s_bytes.size());
        }
        s_bytes.clear();
        m_lightSlots = 0;
        m_litModel = nullptr;
    }

private:
    template <typename Command>
    Command& Append(DdiCode code) {
        static_assert(sizeof(Command) % 8 == 0);
        size_t offset = s_bytes.size();
        s_bytes.resize(offset + sizeof(Command));
        auto* command = reinterpret_cast<Command*>(&s_bytes[offset]);
        command->size = sizeof(Command);
        command->code = code;
        return *command;
    }

    void AddDrawCommand(const Draw& draw, u32 lights) {
        const CGrModel::Part& part = draw.model->parts[draw.part];
        const bool isGeoset = part.geometry->Type() == GR_ID_GEOSET;
        auto& command = Append<DdiDraw>(isGeoset ? DDI_DRAW_GEOSET : DDI_DRAW_DYNASET);
        command.modelId = draw.model->Id();
        command.transformIndex = part.transformIndex;
        command.geometryId = part.geometry->Id();
        if (isGeoset) {
            const auto& geoset = static_cast<const CGrGeoset&>(*part.geometry);
            command.vertexSetId = geoset.vertexSet->Id();
            GrPerfAdd(GR_PERF_TRIANGLES, geoset.indexCount / 3);
        }
        command.snapshotId = (draw.model->snapshot ? *draw.model->snapshot.Get() : GrTransNoView()).Id();
        command.flags = draw.info.userFlags;
        command.color = part.color;
        command.group = m_group;
        command.lightMask = lights;
        command.overrideCount = u32(part.overrides.size());
        command.overrides = part.overrides.empty() ? nullptr : part.overrides.data();
    }

    // Returns the mask of the device's lights that affect the model. If the batch has no free slots for them, a new one
    // begins.
    u32 SelectLights(CGrModel* model) {
        if (model == m_litModel)
            return m_lights;
        const Vec3& eye = (model->snapshot ? *model->snapshot : GrTransNoView()).eye;
        const auto select = [&] {
            m_lights = 0;
            return GrLightSelectForModel(m_device.Id(), model->lightZone.Get(), nullptr, model->GetBounds(), eye, true,
                                         m_lights, m_lightSlots);
        };
        if (!select() && !s_bytes.empty()) {
            // This batch has used all lights of the device. The next one can use them again.
            Close();
            select();
        }
        m_litModel = model;
        return m_lights;
    }

    // Gives consecutive draws the same group if the back end may reorder them. Only opaque parts with the same sort
    // order qualify, because the depth test makes their order irrelevant.
    void UpdateGroup(const Draw& draw) {
        bool canReorder = draw.GetPhase() == Draw::OPAQUE && !(draw.info.definitionFlags & GR_MAT_NO_DEPTH_WRITE);
        if (!canReorder || !m_couldReorder || m_info.sortOrder != draw.info.sortOrder)
            ++m_group;
        m_couldReorder = canReorder;
    }

    CGrDevice&  m_device;
    static inline std::vector<u8> s_bytes;        // keeps its capacity from frame to frame
    GrDrawInfo  m_info{};                         // of the previous draw
    f32         m_distance = 0;
    u32         m_group = 0;
    bool        m_couldReorder = false;
    CGrModel*   m_litModel = nullptr;             // the model that `m_lights` belongs to
    u32         m_lights = 0;
    u32         m_lightSlots = 0;                 // all that this batch uses
};

void SendFog(CGrDevice& device) {
    auto* fog = GrDevPacketAlloc<DdiFog>(device.Id(), DRAWING_QUEUE, DDI_FOG);
    fog->color = device.fog.color;
    fog->start = device.fog.fogStart;
    fog->end = device.fog.fogEnd;
    fog->applyNow = 1;
}

void SendHaze(CGrDevice& device) {
    auto* haze = GrDevPacketAlloc<DdiHaze>(device.Id(), DRAWING_QUEUE, DDI_HAZE);
    haze->start = device.fog.hazeStart;
    haze->end = device.fog.hazeEnd;
    haze->applyNow = 1;
}

struct Screenshot {
    ImgFormat  format;
    ImgSize    size;
    u8* const* levels;
    bool       isTaken = false;
};

void StoreScreenshot(void* user, const void* pixels, u32 format, u32 width, u32 height, u32 pitch) {
    auto& screenshot = *static_cast<Screenshot*>(user);
    if (!pixels || width != screenshot.size.width || height != screenshot.size.height)
        return;
    auto* source = const_cast<u8*>(static_cast<const u8*>(pixels));
    ImgBltConvert(screenshot.levels, nullptr, screenshot.format, nullptr, &source, nullptr, ImgFormat(format), &pitch,
                  screenshot.size, 1, 0, nullptr);
    screenshot.isTaken = true;
}

}  // namespace

void GrDevSetRenderTarget(HGrDevice handle, HGrTexture texture, bool withDepth) {
    CGrDevice* device = GrDevGet(handle);
    GrDdiFlush(device->Id());
    // The device executes queued releases before queued drawing commands. So the previous target must exist until the
    // device has the new one.
    HandlePtr<HGrTexture> newTarget(texture ? HandleDuplicate(texture) : nullptr);
    const HandlePtr<HGrTexture> previousTarget = std::exchange(device->target, std::move(newTarget));
    auto* packet = GrDevPacketAlloc<DdiRenderTarget>(device->Id(), DRAWING_QUEUE, DDI_RENDER_TARGET);
    packet->textureId = texture ? GrTextureGetDataId(texture) : 0xFFFFFFFF;
    packet->withDepth = withDepth;
    GrDdiFlush(device->Id());
}

void GrDevSetViewport(HGrDevice handle, const GrViewport& viewport) {
    CGrDevice* device = GrDevGet(handle);
    auto* packet = GrDevPacketAlloc<DdiViewport>(device->Id(), DRAWING_QUEUE, DDI_VIEWPORT);
    packet->left = viewport.left;
    packet->bottom = viewport.bottom;
    packet->right = viewport.right;
    packet->top = viewport.top;
    packet->applyNow = device->isInitialised;
    if (!device->isInitialised)
        device->pendingChanges |= DDI_CHANGE_VIEWPORT;
}

void GrDevClear(HGrDevice handle, u32 flags, GrColor color) {
    CGrDevice* device = GrDevGet(handle);
    if (device->debugView)
        GrDebugViewAdjustClear(*device->debugView, flags, color);
    auto* packet = GrDevPacketAlloc<DdiClear>(device->Id(), DRAWING_QUEUE, DDI_CLEAR);
    packet->flags = flags;
    packet->color = color;
}

void GrDevSetClipPlanes(HGrDevice handle, u32 count, const GrPlane* planes) {
    u32 bytes = count * u32(sizeof(GrPlane));
    auto* packet = GrDevPacketAlloc<DdiClipPlanes>(GrDevGet(handle)->Id(), DRAWING_QUEUE, DDI_CLIP_PLANES, bytes);
    packet->applyNow = 1;
    packet->count = count;
    if (count)
        std::memcpy(packet + 1, planes, bytes);
}

void GrDevSetFog(HGrDevice handle, GrColor color, f32 start, f32 end) {
    CGrDevice* device = GrDevGet(handle);
    device->fog.color = color;
    device->fog.fogStart = start;
    device->fog.fogEnd = end;
    SendFog(*device);
}

void GrDevSetHaze(HGrDevice handle, f32 start, f32 end) {
    CGrDevice* device = GrDevGet(handle);
    device->fog.hazeStart = start;
    device->fog.hazeEnd = end;
    SendHaze(*device);
}

void GrDevPushFog(HGrDevice handle) {
    CGrDevice* device = GrDevGet(handle);
    device->savedFog.push_back(device->fog);
}

void GrDevPopFog(HGrDevice handle) {
    CGrDevice* device = GrDevGet(handle);
    ASSERT(!device->savedFog.empty());
    device->fog = device->savedFog.back();
    device->savedFog.pop_back();
    SendFog(*device);
    SendHaze(*device);
}

void GrDevSetConstant(HGrDevice handle, u32 constantId, const f32 (&value)[4]) {
    auto& constants = GrDevGet(handle)->constants;
    if (constants.size() <= constantId)
        constants.resize(constantId + 1);
    std::copy(value, value + 4, constants[constantId].begin());
}

void GrDevRenderModels(HGrDevice handle, u32 count, const HGrModel* models, u32 pass) {
    CGrDevice* device = GrDevGet(handle);
    static std::vector<Draw> draws;               // keeps its capacity from frame to frame
    draws.clear();
    for (u32 i = 0; i < count; ++i)
        CollectDraws(*device, GrModelGet(models[i]), draws);
    if (!std::is_sorted(draws.begin(), draws.end(), IsDrawnBefore))       // avoids allocations in std::stable_sort
        std::stable_sort(draws.begin(), draws.end(), IsDrawnBefore);
    {
        BatchWriter batch(*device);
        for (const Draw& draw : draws)
            batch.Add(draw);
    }
    // Packets refer to matrices, constants and vertices that the caller may change afterwards.
    GrDdiFlush(device->Id());
}

bool GrDevEndScene(HGrDevice handle) {
    CGrDevice* device = GrDevGet(handle);
    GrDdiFlush(device->Id());
    const bool succeeded = !device->hasFailed;
    device->hasFailed = false;
    return succeeded;
}

void GrDevCopyBackBuffer(HGrDevice handle, HGrTexture texture) {
    auto packet = MakePacket<DdiCopyBackBuffer>(DDI_COPY_BACK_BUFFER);
    packet.textureId = GrTextureGetDataId(texture);
    CGrDevice* device = GrDevGet(handle);
    if (GrDdiSend(device->Id(), packet) != DDI_OK)
        device->hasFailed = true;
}

bool GrDevSaveScreenshot(HGrDevice handle, ImgFormat format, const ImgSize& size, u8* const* levels) {
    Screenshot screenshot{format, size, levels};
    auto packet = MakePacket<DdiReadBack>(DDI_READ_BACK);
    packet.proc = StoreScreenshot;
    packet.user = &screenshot;
    return GrDdiSend(GrDevGet(handle)->Id(), packet) == DDI_OK && screenshot.isTaken;
}

bool GrDevValidateMaterial(HGrDevice handle, HGrMaterial material) {
    CIGrMaterial* object = HandleGet(material, HandleKey("grmt"));
    ASSERT(object);
    GrDrawInfo info;
    GrMaterialGetDrawInfo(object, info);
    auto packet = MakePacket<DdiValidateMaterial>(DDI_VALIDATE_MATERIAL);
    packet.materialId = info.definitionId;
    return GrDdiSend(GrDevGet(handle)->Id(), packet) == DDI_OK;
}

void GrDevMarkTexturesUsed(HGrDevice handle, u32 count, const HGrTexture* textures) {
    std::vector<u32> ids;
    for (u32 i = 0; i < count; ++i)
        ids.push_back(GrTextureGetDataId(textures[i]));
    GrIdMarkUsed(GrDevGet(handle)->Id(), count, ids.data(), 0xFFFFFFFF, 0);
}

u32 GrDevGetDebugMode(HGrDevice handle) {
    return GrDevGet(handle)->debugMode;
}

void GrDevSetDebugMode(HGrDevice handle, u32 mode) {
    CGrDevice* device = GrDevGet(handle);
    ASSERT(mode <= 5);
    if (device->debugMode == mode)
        return;
    device->debugMode = mode;
    device->debugView = GrDebugViewCreate(mode);
}
