#include "Ui/UiCharModel.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Model/MdlSeq.h"
#include "Engine/Model/MdlTex.h"
#include "Item/ItCli.h"
#include "Ui/UiPalette.h"

#include <string_view>

namespace {

enum : u32 { MAIN_HAND, OFF_HAND, HELM = 4, COSTUME = 7, HEAD_COSTUME };

// Each letter names a way to stand; the first one that the model knows is taken.
std::string_view GetPoses(u32 weaponType) {
    switch (weaponType) {
    case 24: return "stuhbcr";
    case 1:
    case 2:
    case 12:
    case 27: return "wstuhcr";
    case 15: return "hbwsucr";
    case 5: return "bswuhcr";
    case 28: return "tsrcubh";
    case 6: return "phbuscr";
    case 22: return "rswcubh";
    case 26: return "crswuhb";
    case 32: return "dswtuhc";
    case 35: return "yhcwsur";
    case 36: return "atrswch";
    default: return "usthbcr";
    }
}

// Names of sequences are numbers to the base 23, in which some letters share a digit.
constexpr u32 FIRST_SEQUENCE = 0x30000000, IDLE_NAME = 65'302'307;
u32 GetSequenceId(char letter) {
    const u32 digit = u32(letter - 'a' - (letter >= 'k') - (letter >= 'v') - 4 * (letter == 'v') - 2 * (letter == 'z'));
    return FIRST_SEQUENCE + 23 * IDLE_NAME + digit;
}

struct Lights {
    u32 users = 0;
    HandlePtr<HGrLightZone> zone;
    std::vector<HandlePtr<HGrLight>> lights;
} s_lights;

}  // namespace

void UiCharModelSetSlot(HComposite composite, HModel model, const u32* items, const u32* dyesOrNull, u32 slot,
                        u32 flags) {
    ASSERT(items && slot < COMPOSITE_SLOTS);
    const auto known = [&](u32 i) { return items[i] && ItCliFindItemInfo(items[i]) ? items[i] : 0; };
    const auto set = [&](u32 i, u32 item) { CompositeSetSlotItem(composite, i, item, dyesOrNull ? dyesOrNull[i] : 0); };
    if (slot > OFF_HAND) {
        const bool isHidden = (slot == HELM && flags & UI_CHAR_MODEL_HIDE_HELM) ||
                              (slot == COSTUME && flags & UI_CHAR_MODEL_HIDE_COSTUME) ||
                              (slot == HEAD_COSTUME && flags & UI_CHAR_MODEL_HIDE_HEAD_COSTUME);
        return set(slot, isHidden ? 0 : known(slot));
    }
    constexpr u32 twoHanded = 0x200000;
    const u32 main = known(MAIN_HAND);
    set(OFF_HAND, main && ItCliFindItemInfo(main)->flags & twoHanded ? 0 : known(OFF_HAND));
    set(MAIN_HAND, main);
    UiCharModelPlayWeaponPose(model, main ? main : known(slot), flags & UI_CHAR_MODEL_NO_BLEND);
}

void UiCharModelPlayWeaponPose(HModel model, u32 itemOrNone, bool noBlend) {
    ASSERT(model);
    const auto* item = itemOrNone ? ItCliFindItemInfo(itemOrNone) : nullptr;
    std::vector<u32> poses;
    for (char letter : GetPoses(item ? item->type : 0))
        poses.push_back(GetSequenceId(letter));
    poses.push_back(FIRST_SEQUENCE + IDLE_NAME);
    ModelPlayFirstSequence(model, poses, MODEL_SEQ_KEEP_TIME | (noBlend ? u32(MODEL_SEQ_NO_BLEND) : 0));
}

void UiCharModelAcquireLights() {
    if (s_lights.users++)
        return;
    static constexpr struct { GrColor color; f32 intensity; Vec3 direction; GrColor ambient; } lights[] = {
        {0xFFD1A486, 0.347f, {0.219465f, -0.845841f, 0.484308f}, 0xFF626270},
        {0xFF7DCDFF, 0.323232f, {0, -1, 0}, UI_BLACK},
    };
    constexpr u32 onlyOwnLights = 1;
    const f32 scale = ModelGetAltMaterials() ? 0.5f : 1;
    s_lights.zone.reset(GrLightZoneCreate(onlyOwnLights));
    for (const auto& record : lights) {
        HGrLight light =
            GrLightCreateInZone(s_lights.zone.get(), GR_LIGHT_DIRECTIONAL, record.color, record.intensity * scale);
        s_lights.lights.emplace_back(light);
        GrLightSetAmbient(light, record.ambient, scale);
        GrLightSetDirection(light, record.direction, false);
    }
}

void UiCharModelBindLights(const HGrModel* models, u32 count) {
    ASSERT(s_lights.users);
    if (count)
        GrModelsSetLightZone(count, models, s_lights.zone.get());
}

void UiCharModelReleaseLights() {
    ASSERT(s_lights.users);
    if (--s_lights.users)
        return;
    s_lights.lights.clear();
    s_lights.zone.reset();
}
