#pragma once
#include "Practice/Character.h"
#include "Practice/Things.h"

// The images of the item windows, and the practice world's items. Each item is a model file with an icon.

enum PracticeItemFile : u32 {
    ITEM_MODEL_SWORD = THING_SWORD, ITEM_MODEL_BOW, ITEM_MODEL_STAFF, ITEM_MODEL_SHIELD,
    ITEM_MODEL_MOONLIT = THING_MOONLIT_BLADE,
    ITEM_MODEL_BACKPACK = 916'004, ITEM_MODEL_POUCH, ITEM_MODEL_TONIC, ITEM_MODEL_DYE, ITEM_MODEL_KIT,
    ITEM_MODEL_TIMBER, ITEM_MODEL_CLOTH, ITEM_MODEL_INGOT, ITEM_MODEL_FEATHER, ITEM_MODEL_GEM, ITEM_MODEL_BOOK,
    ITEM_MODEL_GOLD, ITEM_MODEL_EDGE, ITEM_MODEL_LOUPE, ITEM_MODEL_ALBUM, ITEM_MODEL_PRIMER,
};
constexpr u32 ARMOR_CLOTH = 0xA04830;               // red, the colour that dyes start from

void ContentAddItemArt(std::vector<ContentFile>& files);

// These functions add an icon to the model of a weapon or a piece of armour.
void ItemPaintWeaponIcon(ModelFile& model, u32 file);
void ItemPaintArmorIcon(ModelFile& model, CharacterPart part);
