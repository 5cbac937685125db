#include "Engine/Graphics/GrDebugView.h"
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMatInt.h"

#include <vector>

namespace {

// Flags in GrDrawInfo::userFlags
constexpr u32 DRAW_TWO_SIDED = GR_MATERIAL_TWO_SIDED, DRAW_EFFECTS = 0xE0000;
constexpr u32 ONE_SIDED_MATERIAL = 0x100, TWO_SIDED_MATERIAL = 0x180;
constexpr GrColor BACKGROUND = 0x00000080;

struct Layer {
    GrColor color;
    u32     op, flags;
};

class View final : public CIGrDebugView {
public:
    View(bool clears, bool byType) : m_byType(byType) { clearsColor = clears; }

    // Adds two materials: one for one-sided surfaces, and one for two-sided surfaces. If `twoSidedColor` isn't 0, it
    // replaces the first layer's colour in the second material.
    void AddMaterials(std::vector<Layer> layers, GrColor twoSidedColor = 0) {
        for (u32 flags : {ONE_SIDED_MATERIAL, TWO_SIDED_MATERIAL}) {
            if (flags == TWO_SIDED_MATERIAL && twoSidedColor)
                layers.front().color = twoSidedColor;
            std::vector<GrRef<CIGrTexture>> textures;
            std::vector<HandlePtr<HGrTexture>> handles;       // closed when the material refers to the textures
            std::vector<u32> ops, layerFlags;
            std::vector<s32> texArrays;
            for (const Layer& layer : layers) {
                handles.emplace_back(GrTextureCreateSolid(layer.color, 0));
                textures.push_back(HandleGet(handles.back().get(), HandleKey("grtx")));
                ops.push_back(layer.op);
                layerFlags.push_back(layer.flags);
                texArrays.push_back(GR_TEXARRAY_CAMERA_POSITION);
            }
            Record record;
            record.material = GrMaterialCreateObject(std::move(textures), ops.data(), layerFlags.data(),
                                                     texArrays.data(), nullptr, flags, 0);
            GrMaterialGetDrawInfo(record.material.Get(), record.info);
            m_records.push_back(std::move(record));
        }
    }

    // Replaces the material of a draw, but keeps its sort order.
    void SelectMaterial(GrDrawInfo& info) const override {
        enum Type : u32 { OPAQUE, TRANSLUCENT, EFFECT };      // in the order in which GrDebugViewCreate adds them
        Type type = OPAQUE;
        if (m_byType && (info.userFlags & DRAW_EFFECTS))
            type = EFFECT;
        else if (m_byType && (info.definitionFlags & GR_MAT_TRANSLUCENT))
            type = TRANSLUCENT;
        const u32 oneSidedRecord = 2 * type;      // the two-sided one follows it
        const u32 record = info.userFlags & DRAW_TWO_SIDED ? oneSidedRecord + 1 : oneSidedRecord;
        const u32 sortOrder = info.sortOrder;
        info = m_records[record].info;
        info.sortOrder = sortOrder;
    }

private:
    struct Record {
        GrRef<CIGrMaterial> material;
        GrDrawInfo info;
    };
    std::vector<Record> m_records;                // for each type, a one-sided material and a two-sided one
    const bool m_byType;
};

}  // namespace

CIGrDebugView* GrDebugViewCreate(u32 view) {
    // GR_LAYER_NEW_PASS has a second effect: the layer's pass is drawn as a wireframe.
    constexpr u32 wireframe = GR_LAYER_NEW_PASS, lit = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
    constexpr GrColor dark = 0xFF202020;
    constexpr bool clears = true, byType = true;
    View* object = nullptr;
    switch (view) {
        case 2:                                   // overdraw: every surface makes the image a little brighter
            object = new View(clears, !byType);
            object->AddMaterials({{dark, GR_BLEND_ADD, 0}});
            break;
        case 3:                                   // overdraw with edges
            object = new View(clears, !byType);
            object->AddMaterials({{dark, GR_BLEND_ADD, 0}, {dark, GR_BLEND_ADD, wireframe}});
            break;
        case 4:                                   // edges over lit surfaces
            object = new View(!clears, !byType);
            object->AddMaterials({{0xFFE0E0FF, GR_BLEND_REPLACE, lit}, {0xFF303040, GR_BLEND_REPLACE, wireframe}});
            break;
        case 5:                                   // a colour for each type of material: opaque, translucent, effects
            object = new View(!clears, byType);
            object->AddMaterials({{0xFFE0E0E0, GR_BLEND_REPLACE, lit}}, 0xFF00A0FF);
            object->AddMaterials({{0xFFFF0000, GR_BLEND_REPLACE, lit}});
            object->AddMaterials({{0xFFE000E0, GR_BLEND_REPLACE, lit}});
            break;
    }
    constexpr u32 queueBeforeDrawing = 1;         // see GrDdi.h
    GrDevPacketAlloc<DdiPerfOverlay>(GrDevGetCurrentId(), queueBeforeDrawing, DDI_PERF_OVERLAY)->on = view == 1;
    return object;
}

void GrDebugViewAdjustClear(const CIGrDebugView& view, u32& flags, GrColor& color) {
    if (!view.clearsColor)
        return;
    flags |= DDI_CLEAR_COLOR;
    color = BACKGROUND;
}
