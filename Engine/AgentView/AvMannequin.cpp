/*
 * Shows dressed character models that belong to no agent, one for each slot. MannequinSetLook
 * builds a slot's model and MannequinPlace moves it; they can come in either order, because the
 * slot remembers its place and applies it to a new model. MannequinDrawNear then adds the models
 * near a point to those to be drawn.
 */
#include "Engine/AgentView/AvMannequin.h"

#include "Base/Patcher/DnRequest.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"

namespace IAgentView {

namespace {

struct Mannequin {
    Vec3 position;
    Vec2 facing = {1, 0};
    HandlePtr<HComposite> composite;
    HandlePtr<HModel> model;

    void Place() const {
        if (model)
            ModelSetPositionForward(model.get(), position, {facing.x, facing.y, 0});
    }
};
std::map<u32, Mannequin> s_mannequins;

}  // namespace

void MannequinDrawNear(const Vec3& point, std::vector<HGrModel>& models) {
    // Slots that were placed but have no look yet, or were released, have no model and are
    // skipped.
    for (const auto& [slot, mannequin] : s_mannequins)
        if (mannequin.model && Vec3LengthSq(mannequin.position - point) < VIEW_DISTANCE * VIEW_DISTANCE)
            ModelRender(mannequin.model.get(), &models, 0, 0);
}

void MannequinClearAll() { s_mannequins.clear(); }

}  // namespace IAgentView

using namespace IAgentView;

void MannequinSetLook(u32 slot, u32 appearance, std::span<const u32> items, std::span<const u32> colors,
                      std::span<const u32> flags) {
    constexpr f32 scale = 2.5f;
    // The three lists are parallel: entry i of each describes the same piece.
    ASSERT(slot < MANNEQUIN_COUNT && colors.size() == items.size() && flags.size() == items.size());
    if (!ManagerExists())
        return;
    Mannequin& mannequin = s_mannequins[slot];
    HModel model;
    mannequin.composite.reset(
        CompositePlayerCreate(COMPOSITE_FULL_DETAIL, COMPOSITE_FULL, appearance, mannequin.position, &model, nullptr));
    // The slot takes ownership here; `model` remains a plain handle for the calls below.
    mannequin.model.reset(model);
    std::vector<u32> pieces, files;                     // these files are requested with priority
    for (size_t i = 0; i < items.size(); ++i)
        if (CompositeIsItem(items[i])) {
            pieces.push_back(items[i]);
            CompositePlayerSetItem(mannequin.composite.get(), items[i], colors[i], flags[i]);
        }
    CompositeAddToManifest(pieces, files);
    DnRequestFiles(u32(files.size()), files.data(), DN_HIGH);
    mannequin.Place();
    ModelPlaySequenceById(model, SEQUENCE_STANDING, MODEL_SEQ_NO_BLEND);
    ModelSetScale(model, scale);
}

void MannequinPlace(u32 slot, const Vec3& position, Vec2 facing) {
    ASSERT(slot < MANNEQUIN_COUNT);
    // One infinite or NaN component makes the whole sum non-finite, so a single test covers all
    // five. The slot then keeps its previous place.
    if (!std::isfinite(Vec3LengthSq(position) + Vec2LengthSq(facing)))
        return;
    Mannequin& mannequin = s_mannequins[slot];
    mannequin.position = position;
    // A direction of length zero can't be normalized, so the default direction replaces it.
    mannequin.facing = facing.Normalize() ? facing : Vec2{1, 0};
    mannequin.Place();
}

// Keeps the entry with its position and direction, so a later MannequinSetLook appears at the same
// place. MannequinClearAll forgets these too.
void MannequinRelease(u32 slot) {
    if (const auto found = s_mannequins.find(slot); found != s_mannequins.end()) {
        found->second.model.reset();
        found->second.composite.reset();
    }
}
