#pragma once
#include "Engine/Graphics/GrTypes.h"

// Renderer objects of which a device back end may have a copy. Packets refer to them by type and id, never by address.
// The renderer remembers which devices have copies, and notifies these when an object is changed or destroyed.

enum GrIdType : u32 {
    GR_ID_TEXTURE_SET,
    GR_ID_DEVICE,
    GR_ID_DYNAMIC,                    // dynasets, cloths and all other dynamic geometry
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
    bool IsRegistered() const { return m_type != GR_ID_TYPES; }       // has an id

protected:
    CGrIdObject() = default;                      // the derived class must call Register()
    explicit CGrIdObject(GrIdType type) { Register(type); }
    ~CGrIdObject() override;

    void Register(GrIdType type);
    void Unregister();

private:
    u32 m_id = 0xFFFFFFFF;
    u32 m_type = GR_ID_TYPES;
};

// These end the program if the object doesn't exist, because ids and handles never come from outside.
CGrIdObject* GrIdDeref(GrIdType type, u32 id);
CGrIdObject* GrHandleDeref(GrIdType type, HandleRecord* handle);
template <typename Object>
Object* GrIdDeref(GrIdType type, u32 id) { return static_cast<Object*>(GrIdDeref(type, id)); }
bool GrIdIsValid(GrIdType type, u32 id);

void GrIdMarkDevice(u32 deviceId, GrIdType type, u32 id);         // the device has a copy now
void GrIdInvalidate(GrIdType type, u32 id);                       // the devices' copies are out of date
void GrIdMarkUsed(u32 deviceId, u32 count, const u32* textureIds, u32 mask, f32 distance);
void GrIdSendUsed(u32 deviceId);
void GrIdClearUsed(u32 deviceId);
void GrIdFreeDevice(u32 deviceId);
void GrIdNotifyTextureRect(u32 textureId, const GrRectU& rect);
