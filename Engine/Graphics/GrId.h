#pragma once
#include "Engine/Graphics/GrTypes.h"

// Renderer objects that a device back end may hold a copy of. Packets name them by type and id, never by address;
// the renderer remembers which devices hold which ids and tells them when an object goes or changes.

enum GrIdType : u32 {
    GR_ID_TEXTURE_SET,
    GR_ID_DEVICE,
    GR_ID_DYNAMIC,                    // dynasets, cloths and every other dynamic geometry
    GR_ID_SNAPSHOT,
    GR_ID_GEOSET,
    GR_ID_VERTEX_SET,
    GR_ID_MODEL,
    GR_ID_PERF_GRAPH,
    GR_ID_MATERIAL,
    GR_ID_PIXEL_PROGRAM,
    GR_ID_VERTEX_PROGRAM,
    GR_ID_TEXTURE,
    GR_ID_TYPES,
};

class CGrIdObject : public CRefObject {
public:
    u32 Id() const { return m_id; }
    u32 Type() const { return m_type; }

protected:
    CGrIdObject() = default;                      // registered later, once it is set up
    explicit CGrIdObject(GrIdType type) { Register(type); }
    ~CGrIdObject() override;

    void Register(GrIdType type);
    void Unregister();

private:
    u32 m_id = 0xFFFFFFFF;
    u32 m_type = GR_ID_TYPES;
};

// Both end the program when there is no such object: ids and handles come from the program itself.
CGrIdObject* GrIdDeref(GrIdType type, u32 id);
CGrIdObject* GrHandleDeref(GrIdType type, HandleRecord* handle);
template <typename Object>
Object* GrIdDeref(GrIdType type, u32 id) { return static_cast<Object*>(GrIdDeref(type, id)); }
bool GrIdIsValid(GrIdType type, u32 id);

void GrIdMarkDevice(u32 deviceId, GrIdType type, u32 id);         // the device holds a copy now
void GrIdInvalidate(GrIdType type, u32 id);                       // every copy is stale
void GrIdMarkUsed(u32 deviceId, u32 count, const u32* textureIds, u32 mask, f32 distance);
void GrIdSendUsed(u32 deviceId);
void GrIdClearUsed(u32 deviceId);
void GrIdFreeDevice(u32 deviceId);
void GrIdNotifyTextureRect(u32 textureId, const GrRectU& rect);
