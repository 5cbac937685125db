#include "Engine/Graphics/GrDebugView.h"
#include "Engine/Graphics/GrDdi.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMatInt.h"

#include <vector>

namespace {

// User flags that tell what a draw is.
constexpr u32 DRAW_BOTH_SIDES = 0x80, DRAW_EFFECTS = 0xE0000;
constexpr u32 FIRST_OF_PAIR = 0x100, SECOND_OF_PAIR = 0x180;
constexpr GrColor CLEAR_COLOR = 0x00000080;

struct Layer {
    GrColor color;
    u32     op, flags;
};

class View final : public CIGrDebugView {
public:
    View(bool clears, bool byKind) : m_byKind(byKind) { clearsColor = clears; }

    // A material twice: for what is seen from one side and, perhaps in a colour of its own, from both.
    void Add(std::vector<Layer> layers, GrColor secondColor = 0) {
        for (u32 flags : {FIRST_OF_PAIR, SECOND_OF_PAIR}) {
            if (flags == SECOND_OF_PAIR && secondColor)
                layers.front().color = secondColor;
            std::vector<GrRef<CIGrTexture>> textures;
            std::vector<HandlePtr<HGrTexture>> owned;
            std::vector<u32> ops, layerFlags;
            std::vector<s32> texArrays;
            for (const Layer& layer : layers) {
                owned.emplace_back(GrTextureCreateSolid(layer.color, 0));
                textures.push_back(HandleGet(owned.back().get(), HandleKey("grtx")));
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

    void SelectMaterial(GrDrawInfo& info) const override {
        u32 record = info.userFlags & DRAW_BOTH_SIDES ? 1 : 0;
        if (m_byKind)
            record += info.userFlags & DRAW_EFFECTS ? 4 : info.definitionFlags & GR_MAT_TRANSLUCENT ? 2 : 0;
        u32 sortOrder = info.sortOrder;
        info = m_records[record].info;
        info.sortOrder = sortOrder;
    }

private:
    struct Record {
        GrRef<CIGrMaterial> material;
        GrDrawInfo info;
    };
    std::vector<Record> m_records;
    const bool m_byKind;
};

}  // namespace

CIGrDebugView* GrDebugViewCreate(u32 view) {
    constexpr u32 wire = GR_LAYER_NEW_PASS, lit = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR;
    constexpr GrColor dark = 0xFF202020;
    View* object = nullptr;
    switch (view) {
        case 2:                                   // overdraw: every surface adds a little light
            object = new View(true, false);
            object->Add({{dark, 3, 0}});
            break;
        case 3:
            object = new View(true, false);
            object->Add({{dark, 3, 0}, {dark, 3, wire}});
            break;
        case 4:                                   // edges over lit surfaces
            object = new View(false, false);
            object->Add({{0xFFE0E0FF, 0, lit}, {0xFF303040, 0, wire}});
            break;
        case 5:                                   // ordinary, translucent and effect materials by colour
            object = new View(false, true);
            object->Add({{0xFFE0E0E0, 0, lit}}, 0xFF00A0FF);
            object->Add({{0xFFFF0000, 0, lit}});
            object->Add({{0xFFE000E0, 0, lit}});
            break;
    }
    GrDevPacketAlloc<DdiPerfOverlay>(GrDevGetCurrentId(), 1, DDI_PERF_OVERLAY)->on = view == 1;
    return object;
}

void GrDebugViewAdjustClear(const CIGrDebugView& view, u32& flags, GrColor& color) {
    if (!view.clearsColor)
        return;
    flags |= DDI_CLEAR_COLOR;
    color = CLEAR_COLOR;
}
