#include "Engine/Model/CpsPlayer.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Image/ImgBlt.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/CpsData.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstCostume.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 RACES = 3, SEXES = 2;
constexpr u32 REFLECTION_CUBE = 296939;           // used if the map has no reflection texture of its own
constexpr u8  NO_FILE = 255;

enum Part : u32 { PART_FACE, PART_OVER_HEAD, PART_HAIR, PART_EMBLEM = 7 };
constexpr u32 ALL_PARTS = 0xFF, HEAD_PARTS = 0x7, FACE_ONLY = 0x1;
constexpr u32 BODY_TYPES[] = {3, 5, 6, 4};        // types of components that every character has
constexpr f32 PROFESSION_SCALES[] = {1, 1.05f, 1, 0.95f, 1.03f, 1.05f, 1.05f, 1, 1.03f, 1, 1};
static_assert(std::size(PROFESSION_SCALES) == PROFESSION_COUNT, "every profession has a scale");

// Costumes that hide the whole head, or the face: component ids, and rows in the tables of costumes
constexpr u32 BODY_COSTUME_HIDES_HEAD = 2801;
constexpr u32 HEAD_COSTUMES_HIDE_FACE[] = {2784, 2795, 2804, 3548, 3668};
constexpr u32 BODY_ROW_HIDES_HEAD = 15;
constexpr u32 HEAD_ROWS_HIDE_FACE[] = {10, 12, 13, 16, 17};

template <typename List>
bool Contains(const List& list, u32 value) {
    return std::find(std::begin(list), std::end(list), value) != std::end(list);
}

u32 GetField(u32 appearance, CharAppearance field) { return CharCliUnpackAppearance(field, appearance); }
u32 GetFieldBelow(u32 appearance, CharAppearance field, u32 limit) {
    const u32 value = GetField(appearance, field);
    return value < limit ? value : 0;             // a server could send an invalid one
}

u32 GetFaceType(u32 sex) { return sex ? COMPOSITE_FACE_1 : COMPOSITE_FACE_0; }
u32 GetHairType(u32 sex) { return sex ? COMPOSITE_HAIR_1 : COMPOSITE_HAIR_0; }

// Returns what is missing for a character with these properties, or null if nothing is.
const char* FindMissing(u32 race, u32 sex, u32 profession, u32 skeletonType) {
    if (!CompositeFindSkeleton(skeletonType, race, profession, sex))
        return "Missing skeleton";
    if (CompositeGetList(GetFaceType(sex), race, profession).empty())
        return "Missing face";
    if (CompositeGetList(GetHairType(sex), race, profession).empty())
        return "Missing hair";
    if (ConstColorSkinGetPalette(race, sex, profession).empty())
        return "Missing skin color";
    if (ConstColorHairGetPalette(race, sex, profession).empty())
        return "Missing hair color";
    for (u32 type : BODY_TYPES) {
        const auto list = CompositeGetList(type, race, profession);
        if (list.empty())
            return "Missing base composite";
        if (!CompositeDataFind(list[0])->GetGeometry(sex))
            return "Missing base geometry";
    }
    return nullptr;
}

void LogAssets(const char* message, u32 race, u32 sex, u32 profession) {
    LogPrintf(LOG_PERF, "Composite: %s [race %u, sex %u, profession %u]", message, race, sex, profession);
}

// Returns an element of the list. Indices past the end wrap around to the beginning.
template <typename List>
auto GetWrapped(const List& list, u32 index) { return list[index % list.size()]; }

// Returns the reflection texture for characters: the map's own, or a default one if the map has none.
HandlePtr<HGrTexture> LoadReflection() {
    constexpr u32 characterReflection = 1;
    HandlePtr<HGrTexture> reflection(MapGetCubeMap(characterReflection));
    if (!reflection)
        reflection.reset(GrTextureCubeCreateFromFile(FileIdToName(REFLECTION_CUBE), 0));
    return reflection;
}

// The faces of all campaigns are numbered in one series. Returns the campaign that a number belongs to, and the face's
// number within it. If the number is too high, returns it unchanged, with `defaultCampaign`.
AppearanceOption FindFaceOption(u32 number, u32 profession, u32 sex, u32 defaultCampaign) {
    u32 firstNumber = 0;                          // of the campaign
    for (u32 campaign = 0; campaign < RACES; ++campaign) {
        const u32 count = ConstCharGetAppearanceCount(CHAR_FACE, campaign, profession, sex);
        if (number >= firstNumber && number < firstNumber + count)
            return {campaign, number - firstNumber};
        firstNumber += count;
    }
    return {defaultCampaign, number};
}

}  // namespace

u32 CompositeFindSkeleton(u32 type, u32 race, u32 profession, u32 sex) {
    const auto list = CompositeGetList(type, race, profession);
    return list.empty() ? 0 : CompositeDataFind(list[0])->GetGeometry(sex);
}

HandlePtr<HModel> CompositeCreatePlayerModel(u32 skeletonFile, u32 resolution, const Vec3& position, u32 modelFlags) {
    constexpr u32 dynamic = 0x40;                 // components are painted on these textures
    HandlePtr<HGrTexture> blitTextures[MODEL_TEXTURE_SLOTS];
    const bool hasWearer = !(modelFlags & MODEL_NO_OWN_TEXTURES);
    for (u32 blit : {COMPOSITE_BLIT_SKIN, COMPOSITE_BLIT_ARMOR, COMPOSITE_BLIT_EMBLEM}) {
        // A model that shows an item without its wearer only needs the armour texture.
        if (hasWearer || blit == COMPOSITE_BLIT_ARMOR)
            blitTextures[blit].reset(CompositeCreateBlitTexture(blit, resolution, dynamic));
    }
    constexpr u32 reflectionSlot = 4;
    blitTextures[reflectionSlot] = LoadReflection();
    ModelTextures textures;
    for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
        textures[slot] = blitTextures[slot].get();
    return HandlePtr<HModel>(ModelCreateAssembled(FileIdToName(skeletonFile), position, modelFlags, &textures));
}

// ---- One component ----

// Selects a component. Textures that the previous component also used stay loaded. Returns false if any are pending.
bool CompositeComponent::Set(u32 compositeId, u32 sex) {
    const CompositeRecord& record = *CompositeDataFind(compositeId);
    const u32* fields = &record.fields[sex * COMPOSITE_PER_SEX];
    id = compositeId;
    geometry = fields[COMPOSITE_GEOMETRY];
    isOverlay = record.header & COMPOSITE_OVERLAY;
    // Skin, hair and other components that aren't items are tinted completely if they have no mask.
    tintsDye = !record.IsItem() || fields[COMPOSITE_DYE_MASK];
    tintsSkin = !record.IsItem() || fields[COMPOSITE_SKIN_MASK] || record.header & COMPOSITE_TINTS_SKIN;
    bool areLoaded = true;
    for (u32 i = 0; i < std::size(textures); ++i) {
        const u32 file = fields[COMPOSITE_ARMOR + i];
        if (textures[i].file != file)
            textures[i] = {.file = file, .texture = nullptr, .isPending = file != 0};
        areLoaded = areLoaded && !textures[i].isPending;
    }
    return areLoaded;
}

bool CompositeComponent::HasAllTextures() const {
    return std::ranges::none_of(textures, [](const Texture& t) { return t.file && !t.texture; });
}

bool CompositeComponent::LoadTextures(u32 resolution, MissingFiles& missing) {
    bool areLoaded = true;
    for (Texture& texture : textures) {
        if (!texture.isPending)
            continue;
        bool isSubstitute = false;
        texture.texture = CompositeTextureGet(texture.file, resolution, true, &isSubstitute);
        texture.isPending = isSubstitute;         // until the file has arrived
        if (!isSubstitute)
            continue;
        areLoaded = false;
        // Also request the other resolution, because a substitute can be made from it. The next file has half the
        // resolution.
        for (u32 file : {texture.file, texture.file + 1})
            if (!CompositeTextureExists(file))
                missing.Add(file);
    }
    return areLoaded;
}

void CompositeComponent::Paint(HModel model, const CompositeTextureArea& area) const {
    const auto& [armor, dyeMask, skinTexture, skinMask] = textures;
    if (!HasAllTextures())
        return;
    const ColorTransform* skinTint = tintsSkin && skin ? &*skin : nullptr;
    const ColorTransform* dyeTint = tintsDye && dye ? &*dye : nullptr;
    // The body's skin stays visible where the skin texture of an item is transparent. Armour replaces what was there.
    if (skinTexture.texture)
        CompositeTextureBlit(model, COMPOSITE_BLIT_SKIN, area, skinTexture.texture.get(), IMG_BLT_BLEND, skinTint,
                             skinMask.texture.get());
    if (armor.texture)
        CompositeTextureBlit(model, COMPOSITE_BLIT_ARMOR, area, armor.texture.get(), 0, dyeTint,
                             dyeMask.texture.get());
}

// ---- The character ----

CICompositePlayer::CICompositePlayer(u32 createFlags, u32 resolution, u32 appearance, const Vec3& position)
    : m_createFlags(createFlags), m_resolution(resolution), m_appearance(appearance),
      m_profession(std::max(GetFieldBelow(appearance, CHAR_PROFESSION, PROFESSION_COUNT), 1u)),
      m_race(GetFieldBelow(appearance, CHAR_CAMPAIGN, RACES)), m_sex(GetField(appearance, CHAR_SEX)) {
    std::fill(std::begin(m_wornFileIndices), std::end(m_wornFileIndices), NO_FILE);
    ChooseAssets();
    const u32 type = createFlags & COMPOSITE_SECOND_SKELETON ? COMPOSITE_SKELETON_2 : COMPOSITE_SKELETON;
    // Characters in windows are created with COMPOSITE_LOADED_ITEMS_ONLY. The window needs their size immediately, so
    // their model isn't loaded in the background.
    const u32 modelFlags = MODEL_COMPOSITE | (createFlags & COMPOSITE_FULL_DETAIL ? u32(MODEL_FULL_DETAIL) : 0) |
                           (createFlags & COMPOSITE_LOADED_ITEMS_ONLY ? 0 : u32(MODEL_LOAD_ASYNC));
    model = CompositeCreatePlayerModel(CompositeFindSkeleton(type, m_race, m_profession, m_sex), resolution, position,
                                       modelFlags);
    UpdateScale(appearance);
    BuildBase();
    QueueUpdate();
}

// If components are missing for a race, sex or profession, selects the next combination that has all of them.
void CICompositePlayer::ChooseAssets() {
    const u32 type = m_createFlags & COMPOSITE_SECOND_SKELETON ? COMPOSITE_SKELETON_2 : COMPOSITE_SKELETON;
    const char* missing = FindMissing(m_race, m_sex, m_profession, type);
    if (!missing)
        return;
    LogAssets(missing, m_race, m_sex, m_profession);
    // Try all combinations. The race changes first, then the sex, and the profession last.
    for (u32 i = 0; i < PROFESSION_COUNT * SEXES * RACES; ++i) {
        const u32 race = (m_race + i) % RACES, sex = (m_sex + i / RACES) % SEXES;
        const u32 profession = (m_profession + i / (RACES * SEXES)) % PROFESSION_COUNT;
        if (!profession || FindMissing(race, sex, profession, type))
            continue;
        m_race = race;
        m_sex = sex;
        m_profession = profession;
        LogAssets("Substituting", race, sex, profession);
        return;
    }
    FATAL("Failed to find any composite assets");
}

void CICompositePlayer::UpdateScale(u32 appearance) {
    constexpr f32 range = 0.08f, sexDifference = 0.06f;
    constexpr u32 steps = 15;
    const f32 minimum = PROFESSION_SCALES[m_profession] - range - (m_sex ? sexDifference : 0);
    const u32 step = GetField(appearance, CHAR_SIZE) ^ 8;       // a signed field of four bits: -8 is the smallest size
    m_scale = minimum + 2 * range * f32(step) / steps;
    ModelSetScale(model.get(), m_scale);
}

void CICompositePlayer::SetBaseComponent(u32 part, u32 compositeId) {
    if (!m_base[part].Set(compositeId, m_sex))
        m_pendingTextures |= 1u << part;
}

// Selects the face component and its colours.
void CICompositePlayer::SetFace(u32 appearance) {
    const AppearanceOption option = FindFaceOption(GetField(appearance, CHAR_FACE), m_profession, m_sex, m_race);
    const u32 race = option.campaign;             // each campaign has one race, with the same number
    auto faces = CompositeGetList(GetFaceType(m_sex), race, m_profession);
    if (faces.empty())
        faces = CompositeGetList(GetFaceType(m_sex), m_race, m_profession);
    SetBaseComponent(PART_FACE, GetWrapped(faces, option.option));
    m_base[PART_FACE].dye = GetHairColor(appearance);
    m_base[PART_FACE].skin = GetSkinColor(appearance);
}

void CICompositePlayer::SetHair(u32 appearance) {
    const AppearanceOption option = ConstCharMapHairStyle(GetField(appearance, CHAR_HAIR_STYLE), m_profession, m_sex);
    auto styles = CompositeGetList(GetHairType(m_sex), option.campaign, m_profession);
    if (styles.empty())
        styles = CompositeGetList(GetHairType(m_sex), m_race, m_profession);
    SetBaseComponent(PART_HAIR, GetWrapped(styles, option.option));
    m_base[PART_HAIR].dye = GetHairColor(appearance);
}

ColorTransform CICompositePlayer::GetHairColor(u32 appearance) const {
    const AppearanceOption option = ConstCharMapHairColour(GetField(appearance, CHAR_HAIR_COLOR), m_profession);
    auto palette = ConstColorHairGetPalette(option.campaign, m_sex, m_profession);
    if (palette.empty())
        palette = ConstColorHairGetPalette(m_race, m_sex, m_profession);
    return ConstColorFromDyeBytes(GetWrapped(palette, option.option));
}

ColorTransform CICompositePlayer::GetSkinColor(u32 appearance) const {
    const AppearanceOption option = ConstCharMapSkinColour(GetField(appearance, CHAR_SKIN_COLOR), m_profession);
    auto palette = ConstColorSkinGetPalette(option.campaign, m_sex, m_profession);
    if (palette.empty())
        palette = ConstColorSkinGetPalette(m_race, m_sex, m_profession);
    return ConstColorFromDyeBytes(GetWrapped(palette, option.option));
}

void CICompositePlayer::BuildBase() {
    SetFace(m_appearance);
    SetHair(m_appearance);
    for (u32 type : BODY_TYPES) {
        const u32 part = ConstCompositeGetPartNumber(type);
        SetBaseComponent(part, CompositeGetList(type, m_race, m_profession)[0]);
        m_base[part].skin = GetSkinColor(m_appearance);
    }
}

void CICompositePlayer::MarkTexturesDirty(u32 parts) {
    m_textureDirty |= parts;
    QueueUpdate();
}
void CICompositePlayer::MarkGeometryDirty(u32 parts) {
    m_geometryDirty |= parts;
    MarkTexturesDirty(parts);
}

// Returns one bit for each field in which two appearances differ.
static u32 GetChangedFields(u32 oldAppearance, u32 newAppearance) {
    u32 changed = 0;
    for (u32 field = 0; field < CHAR_APPEARANCE_FIELDS; ++field)
        if (GetField(oldAppearance, CharAppearance(field)) != GetField(newAppearance, CharAppearance(field)))
            changed |= 1u << field;
    return changed;
}

// Applies the fields that have changed. Returns false and changes nothing if the character needs another skeleton.
bool CICompositePlayer::SetAppearance(u32 appearance) {
    const u32 changedFields = GetChangedFields(m_appearance, appearance);
    const auto hasChanged = [&](CharAppearance field) { return (changedFields >> field & 1) != 0; };
    if (hasChanged(CHAR_PROFESSION) || hasChanged(CHAR_CAMPAIGN) || hasChanged(CHAR_SEX))
        return false;
    if (hasChanged(CHAR_SIZE))
        UpdateScale(appearance);
    if (hasChanged(CHAR_SKIN_COLOR)) {
        for (u32 type : BODY_TYPES)
            m_base[ConstCompositeGetPartNumber(type)].skin = GetSkinColor(appearance);
        MarkTexturesDirty(ALL_PARTS);
    }
    // Some areas of the face have the colour of the hair. Only another face or hair style needs new geometry.
    if (hasChanged(CHAR_FACE) || hasChanged(CHAR_HAIR_COLOR) || hasChanged(CHAR_SKIN_COLOR)) {
        SetFace(appearance);
        MarkTexturesDirty(1u << PART_FACE);
    }
    if (hasChanged(CHAR_FACE))
        MarkGeometryDirty(1u << PART_FACE);
    if (hasChanged(CHAR_HAIR_COLOR) || hasChanged(CHAR_HAIR_STYLE)) {
        SetHair(appearance);
        MarkTexturesDirty(1u << PART_HAIR);
    }
    if (hasChanged(CHAR_HAIR_STYLE))
        MarkGeometryDirty(1u << PART_HAIR);
    m_appearance = appearance;
    return true;
}

// ---- Items ----

// Returns the part of the body on which a component is worn. If the character can't wear it, returns COMPOSITE_NO_PART,
// and logs the reason.
u32 CICompositePlayer::FindWornPart(u32 compositeId) const {
    const CompositeRecord* record = CompositeDataFind(compositeId);
    if (!record || record->Profession() != m_profession) {
        LogPrintf(LOG_ERROR, "Composite item %u is not compatible with character profession %u", compositeId,
                  m_profession);
        return COMPOSITE_NO_PART;
    }
    if (record->header & COMPOSITE_DEVELOPMENT) {
        LogPrintf(LOG_ERROR,
                  "Composite::ValidateComposite(): Composite item %u marked with DEV flag used in LIVE build",
                  compositeId);
        return COMPOSITE_NO_PART;
    }
    const u32 part = ConstCompositeGetPartNumber(record->Type());
    if (part == COMPOSITE_NO_PART)
        LogPrintf(LOG_ERROR, "CICompositePlayer::SetItem(): Undefined component for composite item %u.", compositeId);
    return part;
}

// Puts on a component. Ignores components that the character can't wear.
void CICompositePlayer::SetItem(u32 compositeId, u32 color, u32 itemFlags, u32 dye) {
    const u32 part = FindWornPart(compositeId);
    if (part == COMPOSITE_NO_PART)
        return;
    CompositeComponent& worn = m_worn[part];
    if (worn.id != compositeId) {
        worn = {};
        if (!worn.Set(compositeId, m_sex))
            m_pendingTextures |= 1u << part;
        m_geometryDirty |= 1u << part;
    }
    worn.dye.reset();
    if (!ConstColorIsDefault(color, itemFlags))
        worn.dye = ConstItemColorTransform(color, itemFlags, dye);
    worn.skin = worn.dye;                         // an item has one colour, also for the skin texture that it replaces
    MarkTexturesDirty(1u << part);
}

void CICompositePlayer::ClearItems() {
    for (CompositeComponent& worn : m_worn)
        worn = {};
    MarkGeometryDirty(ALL_PARTS);
}

void CICompositePlayer::SetVisibility(u32 showBase, u32 hideBase, u32 showItems, u32 hideItems) {
    const u32 visibleBase = (m_visibleBase & ~hideBase) | showBase,
              visibleWorn = (m_visibleWorn & ~hideItems) | showItems;
    const u32 changed = (visibleBase ^ m_visibleBase) | (visibleWorn ^ m_visibleWorn);
    m_visibleBase = visibleBase;
    m_visibleWorn = visibleWorn;
    MarkGeometryDirty(changed & ALL_PARTS);
}

// Checks the worn components as well as the costume slots, because a character can wear a component of a costume
// without having the costume in its slot.
u32 CICompositePlayer::GetPartsHiddenByCostumes() const {
    const u32 column = m_profession - 1;          // the tables of costumes have a column for each profession
    bool hidesHead = m_shownItems[EQUIP_COSTUME].model == BODY_COSTUME_HIDES_HEAD;
    bool hidesFace = Contains(HEAD_COSTUMES_HIDE_FACE, m_shownItems[EQUIP_COSTUME_HEAD].model);
    for (const CompositeComponent& worn : m_worn) {
        const u32 bodyRow = ConstCostumeFindA(worn.id, column);       // searches the body costumes
        const u32 headRow = ConstCostumeFindRow(worn.id, column);     // searches the head costumes
        hidesHead |= bodyRow == BODY_ROW_HIDES_HEAD;
        hidesFace |= Contains(HEAD_ROWS_HIDE_FACE, headRow);
    }
    if (hidesHead)
        return HEAD_PARTS;
    return hidesFace ? FACE_ONLY : 0;
}

void CICompositePlayer::ApplySlot(u32 slot) {
    const ItemInfo& info = m_shownItems[slot];
    if (slot == EQUIP_COSTUME_HEAD || slot == EQUIP_COSTUME) {
        QueueUpdate();                            // updates the hidden parts; the covered slots show the costume
    } else if (info.flags & ITEM_COMPOSITE) {
        SetItem(info.model, info.color, info.flags, info.dyeMaterial);
    } else {
        CIComposite::ApplySlot(slot);
    }
}

void CICompositePlayer::RefreshSlot(u32 slot) {
    const ItemInfo& info = m_shownItems[slot];
    if (slot == EQUIP_COSTUME_HEAD || slot == EQUIP_COSTUME)
        return;                                   // shown by the slots that it covers
    if (info.flags & ITEM_COMPOSITE)
        SetItem(info.model, info.color, info.flags, info.dyeMaterial);
    else
        CIComposite::RefreshSlot(slot);
}

// Takes off what the slot shows.
void CICompositePlayer::RemoveItem(u32 slot) {
    const ItemInfo& info = m_shownItems[slot];
    if (slot == EQUIP_COSTUME_HEAD || slot == EQUIP_COSTUME) {
        QueueUpdate();                            // shows the parts that were hidden by the costume
        return;
    }
    if (!(info.flags & ITEM_COMPOSITE)) {
        CIComposite::RemoveItem(slot);
        return;
    }
    const CompositeRecord* record = CompositeDataFind(info.model);
    const u32 part = record ? ConstCompositeGetPartNumber(record->Type()) : COMPOSITE_NO_PART;
    if (part == COMPOSITE_NO_PART) {
        LogPrintf(LOG_ERROR, "CICompositePlayer::RemoveItem(): Undefined component for composite item %u.",
                  info.model);
        return;
    }
    // Headgear is worn either over the hair (PART_OVER_HEAD) or instead of it (PART_HAIR). Take off both types.
    constexpr u32 hairParts = 1u << PART_HAIR | 1u << PART_OVER_HEAD;
    u32 parts = 1u << part;
    if (parts & hairParts)
        parts = hairParts;
    for (u32 i = 0; i < COMPOSITE_PARTS; ++i)
        if (parts >> i & 1)
            m_worn[i] = {};
    MarkGeometryDirty(parts);
}

u32 CICompositePlayer::GetItemClassFlags(u32 slot) const {
    const ItemInfo& info = m_shownItems[slot];
    if (!(info.flags & ITEM_COMPOSITE))
        return CIComposite::GetItemClassFlags(slot);
    const CompositeRecord* record = CompositeDataFind(info.model);
    const u32 part = record ? ConstCompositeGetPartNumber(record->Type()) : COMPOSITE_NO_PART;
    if (part == COMPOSITE_NO_PART || m_wornFileIndices[part] == NO_FILE)
        return 0;
    return m_fileClassFlags[m_wornFileIndices[part]];
}

bool CICompositePlayer::AcceptLinkedModel(HModel linked) const {
    return !(m_createFlags & COMPOSITE_LOADED_ITEMS_ONLY) || ModelIsLoaded(linked);
}

// ---- The rebuild ----

// Loads the part files of all components in the background, and returns false until they are loaded. The model isn't
// assembled before that, because assembling it again for each new component would take too long.
bool CICompositePlayer::LoadComponents() {
    std::vector<u32> files;
    for (u32 part = 0; part < COMPOSITE_PARTS; ++part)
        for (u32 file : {m_base[part].geometry, m_worn[part].geometry})
            if (file && CompositeDataHasModel(file))
                files.push_back(file);
    return LoadPartFiles(files);
}

// Marks the parts that have to be assembled or painted again because costumes hide other parts than before, or because
// a missing file has arrived.
void CICompositePlayer::MarkChangedParts() {
    const u32 previouslyHidden = m_hiddenByCostumes;
    m_hiddenByCostumes = GetPartsHiddenByCostumes();
    const u32 changed = m_hiddenByCostumes ^ previouslyHidden;
    m_geometryDirty |= changed;
    m_textureDirty |= changed;
    if (m_textureDirty & HEAD_PARTS)
        m_textureDirty |= HEAD_PARTS;             // they share areas of the textures
    const bool hasFileArrived = std::ranges::any_of(m_missingPartFiles, CompositeDataHasModel);
    if (hasFileArrived)
        m_geometryDirty = ALL_PARTS;
}

// Loads what is still pending, and rebuilds the model if something has changed.
void CICompositePlayer::Update() {
    CIComposite::Update();
    if (m_pendingEmblem)
        DrawEmblem();
    LoadPendingTextures();
    MarkChangedParts();
    const bool areLoaded = !m_geometryDirty || LoadComponents();
    const bool hasChanged = m_geometryDirty || m_textureDirty;
    if (hasChanged && areLoaded)
        RebuildModel();
    for (u32 file : m_missingPartFiles)           // CIComposite::Update has cleared `m_missing`
        m_missing.Add(file);
}

bool CICompositePlayer::HasAllTextures(u32 part) const {
    return m_base[part].HasAllTextures() && m_worn[part].HasAllTextures();
}

// Loads pending textures, and marks the parts of the body that have to be painted again. A part is painted as soon as
// it has substitutes for all missing textures, and once more when it has the real ones.
void CICompositePlayer::LoadPendingTextures() {
    for (u32 part = 0; part < COMPOSITE_PARTS; ++part) {
        if (!(m_pendingTextures >> part & 1))
            continue;
        const bool hadAllTextures = HasAllTextures(part);
        const bool isBaseLoaded = m_base[part].LoadTextures(m_resolution, m_missing);
        const bool isWornLoaded = m_worn[part].LoadTextures(m_resolution, m_missing);
        const bool hasRealTextures = isBaseLoaded && isWornLoaded;
        if (hasRealTextures) {
            m_pendingTextures &= ~(1u << part);
            m_textureDirty |= 1u << part;
        }
        if (HasAllTextures(part) != hadAllTextures) {
            m_textureDirty |= 1u << part;
            m_geometryDirty |= 1u << part;        // worn components are hidden until they have all textures
        }
    }
}

bool CICompositePlayer::IsBaseShown(u32 part) const {
    return (m_visibleBase & ~m_hiddenByCostumes) >> part & 1 && m_base[part].id;
}
bool CICompositePlayer::IsWornShown(u32 part) const {
    return (m_visibleWorn & ~m_hiddenByCostumes) >> part & 1 && m_worn[part].id && m_worn[part].HasAllTextures();
}

// Paints the textures of the parts of the body that have changed.
void CICompositePlayer::PaintParts() {
    for (u32 part = 0; part < COMPOSITE_PARTS; ++part) {
        if (!(m_textureDirty >> part & 1))
            continue;
        const CompositeTextureArea area{m_profession, m_sex, part, m_resolution};
        if (IsBaseShown(part))
            m_base[part].Paint(model.get(), area);
        if (IsWornShown(part))
            m_worn[part].Paint(model.get(), area);
    }
}

// Adds a component's part file to the list, or to the missing ones. Does nothing if `file` is 0.
void CICompositePlayer::AddPartFile(u32 file, bool isAvailable, std::vector<u32>& files) {
    if (file)
        (isAvailable ? files : m_missingPartFiles).push_back(file);
}

// Returns the part files of the components that are shown.
std::vector<u32> CICompositePlayer::ListPartFiles() {
    std::vector<u32> files;
    m_missingPartFiles.clear();
    std::fill(std::begin(m_wornFileIndices), std::end(m_wornFileIndices), NO_FILE);
    for (u32 part = 0; part < COMPOSITE_PARTS; ++part) {
        const u32 baseFile = IsBaseShown(part) ? m_base[part].geometry : 0;
        const u32 wornFile = IsWornShown(part) ? m_worn[part].geometry : 0;
        // A worn component replaces the base, unless it is an overlay or its file is missing. Only check this once: the
        // file cache has its own thread, so a missing file can arrive at any time.
        const bool isWornAvailable = wornFile && CompositeDataHasModel(wornFile);
        const bool isBaseCovered = isWornAvailable && !m_worn[part].isOverlay;
        if (!isBaseCovered)
            AddPartFile(baseFile, CompositeDataHasModel(baseFile), files);
        if (isWornAvailable)
            m_wornFileIndices[part] = u8(files.size());
        AddPartFile(wornFile, isWornAvailable, files);
    }
    return files;
}

// Selects the part files of the model, and paints the textures that have changed.
void CICompositePlayer::RebuildModel() {
    const std::vector<u32> files = ListPartFiles();
    PaintParts();
    if (!files.empty() && m_geometryDirty)
        ModelSetPartFileIds(model.get(), u32(files.size()), files.data(), m_fileClassFlags);
    m_geometryDirty = m_textureDirty = 0;
}

// ---- The emblem ----

void CICompositePlayer::SetEmblem(const CompositeEmblemDesign* design, u32 teamColor) {
    m_pendingEmblem = {design ? std::optional(*design) : std::nullopt, teamColor};
    if (!DrawEmblem())
        QueueUpdate();
}

// Returns whether the archive has all files of an emblem. Requests those that are missing.
bool CICompositePlayer::HasEmblemFiles(const CompositeEmblemDesign* design) {
    bool hasAllFiles = true;
    for (u32 file : CompositeGetEmblemFiles(design))
        if (!CompositeTextureExists(file)) {
            m_missing.Add(file);
            hasAllFiles = false;
        }
    return hasAllFiles;
}

// Draws the pending emblem. Returns false if one of its files is missing.
bool CICompositePlayer::DrawEmblem() {
    const Emblem emblem = *m_pendingEmblem;
    const CompositeEmblemDesign* design = emblem.design ? &*emblem.design : nullptr;
    if (!HasEmblemFiles(design))
        return false;
    m_pendingEmblem.reset();
    const auto emblems = CompositeGetList(COMPOSITE_EMBLEM, m_race, m_profession);
    if (emblems.empty()) {
        LogPrintf(LOG_ERROR, "Composite: no emblems found for profession %u", m_profession);
        return true;
    }
    const HandlePtr<HGrTexture> texture(ModelGetTexture(model.get(), COMPOSITE_BLIT_EMBLEM, nullptr));
    if (!texture) {
        LogPrintf(LOG_ERROR, "Composite: emblem texture not found in model for profession %u", m_profession);
        return true;
    }
    CompositeDrawEmblem(texture.get(), m_resolution, design, emblem.teamColor);
    if (emblem.teamColor) {
        const Color32 color = ConstColorGetTeamColor(emblem.teamColor);
        ModelSetEffectParam(model.get(), MODEL_PARAM_COLOR, {color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, 0});
    }
    ShowEmblem(emblems[0]);
    return true;
}

// Puts on the component that shows the emblem, and has its textures painted again.
void CICompositePlayer::ShowEmblem(u32 compositeId) {
    const bool isNewComponent = m_base[PART_EMBLEM].id != compositeId;
    SetBaseComponent(PART_EMBLEM, compositeId);
    MarkTexturesDirty(1u << PART_EMBLEM);
    if (isNewComponent)
        MarkGeometryDirty(1u << PART_EMBLEM);
}

void CICompositePlayer::ClearEmblem() {
    m_pendingEmblem.reset();
    m_base[PART_EMBLEM] = {};
    MarkGeometryDirty(1u << PART_EMBLEM);
}

// Lists the components that the character wears, with their colours.
void CICompositePlayer::GetData(CompositePlayerData& out) const {
    constexpr u32 unspecifiedMaterial = 43;
    out = {};
    out.appearance = m_appearance;
    for (u32 slot : {EQUIP_HEAD, EQUIP_CHEST, EQUIP_GLOVES, EQUIP_LEGS, EQUIP_BOOTS}) {
        const ItemInfo& info = m_shownItems[slot];
        if (!(info.flags & ITEM_COMPOSITE))
            continue;
        out.ids[out.count] = info.model;
        out.colors[out.count] = info.color;
        if (info.flags & ITEM_IS_DYED)
            out.dyes[out.count] = info.dyeMaterial ? info.dyeMaterial : unspecifiedMaterial;
        ++out.count;
    }
}
