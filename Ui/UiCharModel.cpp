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

// Returns the idle poses that suit a type of weapon. Each letter is a pose; the model takes the first one that it has.
// The letters are a: spear, b: bow, c: staff, d: daggers, h: hammer, p: bundle, r: rod, s: shield, t: thrown, u:
// unarmed, w: other items in one hand, y: scythe.
std::string_view GetIdlePoses(u32 weaponType) {
    constexpr u32 unnamedType = 1;
    switch (weaponType) {
    case ITEM_TYPE_SHIELD: return "stuhbcr";
    case unnamedType:
    case ITEM_TYPE_AXE:
    case ITEM_TYPE_FOCUS:
    case ITEM_TYPE_SWORD: return "wstuhcr";
    case ITEM_TYPE_HAMMER: return "hbwsucr";
    case ITEM_TYPE_BOW: return "bswuhcr";
    case ITEM_TYPE_THROWN: return "tsrcubh";
    case ITEM_TYPE_BUNDLE: return "phbuscr";
    case ITEM_TYPE_ROD: return "rswcubh";
    case ITEM_TYPE_STAFF: return "crswuhb";
    case ITEM_TYPE_DAGGERS: return "dswtuhc";
    case ITEM_TYPE_SCYTHE: return "yhcwsur";
    case ITEM_TYPE_SPEAR: return "atrswch";
    default: return "usthbcr";
    }
}

// The name of a sequence is stored as a number in base 23. These letters are its digits.
constexpr std::string_view NAME_DIGITS = "abcdefghijlmnopqrstuwxy";
constexpr u32 FIRST_SEQUENCE = 0x30000000, IDLE_NAME = 65'302'307;
u32 GetSequenceId(char poseLetter) {
    return FIRST_SEQUENCE + u32(NAME_DIGITS.size()) * IDLE_NAME + u32(NAME_DIGITS.find(poseLetter));
}

struct Lights {
    u32 userCount = 0;
    HandlePtr<HGrLightZone> zone;
    std::vector<HandlePtr<HGrLight>> lights;
} s_lights;

}  // namespace

// Shows the item in one slot, or nothing until the item's data has arrived. The two hands are always set together,
// because a two-handed weapon hides the item in the other hand.
void UiCharModelSetSlot(HComposite composite, HModel model, const u32* items, const u32* dyesOrNull, u32 slot,
                        u32 flags) {
    ASSERT(items && slot < COMPOSITE_SLOTS);
    const auto getLoadedItem = [&](u32 index) {
        return items[index] && ItCliFindItemInfo(items[index]) ? items[index] : 0;
    };
    const auto setItem = [&](u32 index, u32 item) {
        CompositeSetSlotItem(composite, index, item, dyesOrNull ? dyesOrNull[index] : 0);
    };
    if (slot > OFF_HAND) {
        const bool isHidden = (slot == HELM && flags & UI_CHAR_MODEL_HIDE_HELM) ||
                              (slot == COSTUME && flags & UI_CHAR_MODEL_HIDE_COSTUME) ||
                              (slot == HEAD_COSTUME && flags & UI_CHAR_MODEL_HIDE_HEAD_COSTUME);
        return setItem(slot, isHidden ? 0 : getLoadedItem(slot));
    }
    const u32 mainHandItem = getLoadedItem(MAIN_HAND);
    setItem(OFF_HAND,
            mainHandItem && ItCliFindItemInfo(mainHandItem)->flags & ITEM_TWO_HANDED ? 0 : getLoadedItem(OFF_HAND));
    setItem(MAIN_HAND, mainHandItem);
    UiCharModelPlayWeaponPose(model, mainHandItem ? mainHandItem : getLoadedItem(slot), flags & UI_CHAR_MODEL_NO_BLEND);
}

void UiCharModelPlayWeaponPose(HModel model, u32 itemOrNone, bool noBlend) {
    ASSERT(model);
    const auto* item = itemOrNone ? ItCliFindItemInfo(itemOrNone) : nullptr;
    std::vector<u32> poses;
    for (char letter : GetIdlePoses(item ? item->type : 0))
        poses.push_back(GetSequenceId(letter));
    poses.push_back(FIRST_SEQUENCE + IDLE_NAME);    // the plain idle pose, if the model has none of them
    ModelPlayFirstSequence(model, poses, MODEL_SEQ_KEEP_TIME | (noBlend ? u32(MODEL_SEQ_NO_BLEND) : 0));
}

// Creates the lights, unless something else already uses them.
void UiCharModelAcquireLights() {
    if (s_lights.userCount++)
        return;
    static constexpr struct { GrColor color; f32 intensity; Vec3 direction; GrColor ambient; } lights[] = {
        {0xFFD1A486, 0.347f, {0.219465f, -0.845841f, 0.484308f}, 0xFF626270},
        {0xFF7DCDFF, 0.323232f, {0, -1, 0}, UI_BLACK},
    };
    constexpr u32 onlyZoneLights = 1;             // the lights of the landscape don't affect the characters
    const f32 scale = ModelGetAltMaterials() ? 0.5f : 1;          // the alternative materials are brighter
    s_lights.zone.reset(GrLightZoneCreate(onlyZoneLights));
    for (const auto& settings : lights) {
        HGrLight light =
            GrLightCreateInZone(s_lights.zone.get(), GR_LIGHT_DIRECTIONAL, settings.color, settings.intensity * scale);
        s_lights.lights.emplace_back(light);
        GrLightSetAmbient(light, settings.ambient, scale);
        GrLightSetDirection(light, settings.direction, false);
    }
}

void UiCharModelBindLights(const HGrModel* models, u32 count) {
    ASSERT(s_lights.userCount);
    if (count)
        GrModelsSetLightZone(count, models, s_lights.zone.get());
}

void UiCharModelReleaseLights() {
    ASSERT(s_lights.userCount);
    if (--s_lights.userCount)
        return;
    s_lights.lights.clear();
    s_lights.zone.reset();
}
