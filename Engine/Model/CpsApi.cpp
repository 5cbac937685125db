#include "Engine/Model/CpsApi.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Image/ImgBlt.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/CpsMonster.h"
#include "Engine/Model/CpsPlayer.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Const/ConstChar.h"

#include <list>

namespace {

constexpr u32 COMPOSITE_KEY = HandleKey("comp");
HandlePtr<HComposite> s_default;

// An item or model whose image the user interface shows. `id` is the id of a component if the flags contain
// ITEM_COMPOSITE, and otherwise that of a model file.
struct UiImage { u32 id, flags, color, dye; };

// A texture for the user interface whose file is missing. Until it arrives, the texture shows a placeholder.
struct PendingTexture {
    void Load();

    HandlePtr<HGrTexture> placeholder;
    UiImage image;
    MissingFiles missing{[this](u32) { Load(); }};
};
std::list<PendingTexture> s_pendingTextures;

CICompositePlayer& GetPlayer(HComposite composite) {
    auto* player = dynamic_cast<CICompositePlayer*>(CompositeGet(composite));
    ASSERT(player);
    return *player;
}
CICompositePlayer* FindPlayerOrDefault(HComposite composite) {
    HComposite characterOrDefault = composite ? composite : s_default.get();
    return characterOrDefault ? &GetPlayer(characterOrDefault) : nullptr;
}

// Returns a handle to a new composite. `model` receives a handle to its model, and `scale` receives `modelScale`.
// Either may be null.
HComposite CreateHandles(CIComposite* composite, HModel* model, f32* scale, f32 modelScale) {
    HComposite handle = CompositeWrap(composite);
    if (model)
        *model = HandleDuplicate(composite->model.get());
    if (scale)
        *scale = modelScale;
    return handle;
}

}  // namespace

CIComposite* CompositeGet(HComposite handle) {
    CIComposite* composite = HandleGet(handle, COMPOSITE_KEY);
    ASSERT(composite);
    return composite;
}
HComposite CompositeWrap(CIComposite* composite) { return HandleCreate(composite, "HComposite", COMPOSITE_KEY); }

void CompositePollPending() {
    CIComposite::ProcessPending(s_default ? CompositeGet(s_default.get()) : nullptr);
    // Remove entries whose texture has been loaded, or isn't used by anything else any more.
    s_pendingTextures.remove_if([](const PendingTexture& pending) {
        return !pending.placeholder || pending.placeholder->object->RefCount() == 1;
    });
}
void CompositeShutdown() {
    s_pendingTextures.clear();
    CompositeTexturesRelease();
    CompositeMonsterTexturesRelease();
    s_default.reset();
}

// ---- Creation ----

HCompositePlayer CompositePlayerCreate(u32 createFlags, u32 resolution, u32 appearance, const Vec3& position,
                                       HModel* model, f32* scale) {
    auto* player = new CICompositePlayer(createFlags, resolution, appearance, position);
    return CreateHandles(player, model, scale, player->GetScale());
}

HComposite CompositeMonsterCreate(u32 agentId, u32 definitionId, const Vec3& position, HModel* model, f32* scale) {
    f32 size = 1;
    CIComposite* monster = CompositeMakeMonster(agentId, definitionId, position, size);
    return CreateHandles(monster, model, scale, size);
}

HComposite CompositeCreate(u32 skeletonFileId, u32 partFileId, const Vec3& position, HModel* model, f32* scale) {
    auto* composite = new CIComposite;
    const FileStreamName skeleton = FileIsId(skeletonFileId) ? FileIdToName(skeletonFileId) : FileStreamName();
    if (partFileId) {
        composite->model.reset(ModelCreateAssembled(skeleton, position, 0));
        ModelSetPartFileIds(composite->model.get(), 1, &partFileId);
    } else {
        composite->model.reset(ModelCreate(skeleton, position, 0));
    }
    ModelSetLayer(composite->model.get(), GR_LAYER_CHARACTERS);
    constexpr f32 normalScale = 1;
    return CreateHandles(composite, model, scale, normalScale);
}

// ---- Characters ----

void CompositePlayerSetDefault(HCompositePlayer character) {
    s_default.reset(character ? HandleDuplicate(character) : nullptr);
}

bool CompositePlayerSetAppearance(HCompositePlayer character, u32 appearance, f32* scale) {
    CICompositePlayer* player = FindPlayerOrDefault(character);
    ASSERT(player);
    const bool isApplied = player->SetAppearance(appearance);
    if (scale)
        *scale = player->GetScale();
    return isApplied;
}

void CompositePlayerSetItem(HCompositePlayer character, u32 compositeId, u32 color, u32 dye) {
    ASSERT(compositeId != 0);
    if (CICompositePlayer* player = FindPlayerOrDefault(character))
        player->SetItem(compositeId, color, dye ? ITEM_IS_DYED : 0, dye);
}
void CompositePlayerReset(HCompositePlayer character) {
    if (CICompositePlayer* player = FindPlayerOrDefault(character))
        player->ClearItems();
}
bool CompositePlayerGetData(HCompositePlayer character, CompositePlayerData& out) {
    out = {};
    CICompositePlayer* player = FindPlayerOrDefault(character);
    if (player)
        player->GetData(out);
    return player;
}
void CompositePlayerSetVisibility(HCompositePlayer character, u32 showBase, u32 hideBase, u32 showItems,
                                  u32 hideItems) {
    GetPlayer(character).SetVisibility(showBase, hideBase, showItems, hideItems);
}
void CompositePlayerSetEmblem(HCompositePlayer character, const CompositeEmblemDesign* design, u32 teamColor) {
    GetPlayer(character).SetEmblem(design, teamColor);
}
void CompositePlayerSetEmblemColor(HCompositePlayer character, u32 teamColor) {
    ASSERT(teamColor != 0);
    GetPlayer(character).SetEmblem(nullptr, teamColor);
}
void CompositePlayerClearEmblem(HCompositePlayer character) { GetPlayer(character).ClearEmblem(); }

// ---- All composites ----

HModel CompositeGetModel(HComposite composite) { return HandleDuplicate(CompositeGet(composite)->model.get()); }
void CompositeSetSlotItem(HComposite composite, u32 slot, u32 itemId, u32 color) {
    CompositeGet(composite)->SetSlotItem(slot, itemId, color);
}
u32 CompositeGetSlotItem(HComposite composite, u32 slot) {
    ASSERT(slot < COMPOSITE_SLOTS);
    return composite ? CompositeGet(composite)->GetItem(slot) : 0;
}
HModel CompositeGetSlotModel(HComposite composite, u32 slot) { return CompositeGet(composite)->GetSlotModel(slot); }
u32 CompositeGetSlotClassFlags(HComposite composite, u32 slot) {
    ASSERT(slot < COMPOSITE_SLOTS);
    return CompositeGet(composite)->GetItemClassFlags(slot);
}
void CompositeSetAgentGeometry(HComposite composite, u32 agentId) {
    CompositeGet(composite)->SetAgentGeometry(agentId);
}
void CompositeItemChanged(u32 itemId) { CIComposite::NotifyItemChanged(itemId); }

// ---- Items without a wearer ----

// Returns the sex whose version of an item is shown: that of the default character, unless the item only exists for the
// other sex.
static u32 ChooseWearerSex(const CompositeRecord& item) {
    const CICompositePlayer* player = FindPlayerOrDefault(nullptr);
    const u32 sex = player ? player->GetSex() : 0;
    const u32 otherSex = 1 - sex;
    return item.GetGeometry(sex) ? sex : otherSex;
}

u32 CompositeGetGeometry(u32 compositeId) {
    const CompositeRecord* record = CompositeDataFind(compositeId);
    if (!record || !record->IsItem()) {
        LogPrintf(LOG_ERROR, "CICompositePlayer::GetCompositeGeometry(): Composite id %u is not an item.",
                  compositeId);
        return 0;
    }
    u32 file = record->fields[COMPOSITE_STANDALONE_GEOMETRY];
    if (!file)
        file = record->GetGeometry(ChooseWearerSex(*record));
    if (!file)
        LogPrintf(LOG_ERROR,
                  "CICompositePlayer::GetCompositeGeometry(): Composite id %u does not have a geometry file.",
                  compositeId);
    return file;
}

// Logs why an item can't be shown, and returns an empty model in its place.
static HModel CreateEmptyItemModel(const char* reason, u32 compositeId, const Vec3& position) {
    LogPrintf(LOG_ERROR, reason, compositeId);
    return ModelCreateAssembled(u"", position, 0);
}

// Creates a model of the component that a character wears, without the character. This is for items that have no model
// of their own.
static HModel CreateWornComponentModel(const ItemInfo& info, const CompositeRecord& record, const Vec3& position,
                                       MissingFiles& missing) {
    const u32 sex = ChooseWearerSex(record);
    const u32 geometry = record.GetGeometry(sex);
    if (!geometry)
        return CreateEmptyItemModel("CICompositePlayer::CreateItemModel(): No geometry defined for composite id %u.",
                                    info.model, position);
    const u32 profession = record.Profession(), chapter = ConstCharGetProfessionChapter(profession);
    const u32 race = chapter ? chapter - 1 : 0;   // that of the campaign which introduced the profession
    const u32 skeleton = CompositeFindSkeleton(COMPOSITE_SKELETON, race, profession, sex);
    if (!skeleton)
        return CreateEmptyItemModel("Composite: Failed to find skeleton for composite item %u", info.model, position);

    HandlePtr<HModel> model = CompositeCreatePlayerModel(skeleton, COMPOSITE_HALF, position, MODEL_NO_OWN_TEXTURES);
    ModelSetPartFileIds(model.get(), 1, &geometry);
    CompositeComponent component;
    component.Set(info.model, sex);
    component.LoadTextures(COMPOSITE_HALF, missing);
    if (!ConstColorIsDefault(info.color, info.flags))
        component.dye = component.skin = ConstItemColorTransform(info.color, info.flags, info.dyeMaterial);
    component.Paint(model.get(), {profession, sex, ConstCompositeGetPartNumber(record.Type()), COMPOSITE_HALF});
    return model.release();
}

HModel CompositeCreateItemModel(u32 itemId, const Vec3& position, MissingFiles& missing) {
    const ItemInfo* info = ItCliFindItemInfo(itemId);
    if (!info || !(info->flags & ITEM_COMPOSITE))
        return nullptr;
    const CompositeRecord* record = CompositeDataFind(info->model);
    if (!record || !record->IsItem())
        return CreateEmptyItemModel("CICompositePlayer::CreateItemModel(): Composite id %u is not an item.",
                                    info->model, position);
    if (record->fields[COMPOSITE_STANDALONE_GEOMETRY])
        return ModelCreateSimple(FileIdToName(record->fields[COMPOSITE_STANDALONE_GEOMETRY]), position);
    return CreateWornComponentModel(*info, *record, position, missing);
}

// ---- Manifests ----

// Adds the files that a component needs. If `halfTextures` is true, adds the half-resolution version of each texture
// instead of the full one. Its file id is one higher.
static void AddFiles(const CompositeRecord& record, bool halfTextures, std::vector<u32>& fileIds) {
    if (record.header & COMPOSITE_DEVELOPMENT)
        return;
    for (u32 field = 0; field < COMPOSITE_FIELDS; ++field) {
        const bool isGeometry =
            field == COMPOSITE_STANDALONE_GEOMETRY || field % COMPOSITE_PER_SEX == COMPOSITE_GEOMETRY;
        if (record.fields[field])
            fileIds.push_back(record.fields[field] + (halfTextures && !isGeometry ? 1 : 0));
    }
}

void CompositeAddToManifest(std::span<const u32> compositeIds, std::vector<u32>& fileIds) {
    for (u32 id : compositeIds) {
        if (!CompositeIsItem(id))
            LogPrintf(LOG_PERF, "Non-item composite %u requested for manifest", id);
        if (const CompositeRecord* record = CompositeDataFind(id))
            AddFiles(*record, false, fileIds);
    }
}
void CompositeAddAllToManifest(std::vector<u32>& fileIds) {
    for (u32 id = 1; id < CompositeDataCount(); ++id)
        if (const CompositeRecord* record = CompositeDataFind(id))
            AddFiles(*record, true, fileIds);
}

// ---- Textures for the user interface ----

static HGrTexture LoadUiTexture(UiImage wanted);

void PendingTexture::Load() {
    const HandlePtr<HGrTexture> loaded(LoadUiTexture(image));
    const HandlePtr<HGrTexture> target = std::exchange(placeholder, nullptr);       // it is no longer pending
    GrTextureBltFull(target.get(), {0, 0}, loaded.get(), 0);
}

bool CompositeIsUiTexturePending(HGrTexture texture) {
    return std::ranges::any_of(s_pendingTextures, [=](const PendingTexture& pending) {
        return pending.placeholder && pending.placeholder->object == texture->object;
    });
}

constexpr u32 UI_IMAGE_FLAGS = 0x70;              // texture flags

// Copies an image to a DXT3 texture, because IMG_BLT_ALPHA_ONLY only works with block formats.
static HandlePtr<HGrTexture> CopyUiImage(HGrTexture image) {
    constexpr ImgSize size{64, 64};
    HandlePtr<HGrTexture> copy(GrTextureCreateEmpty(IMG_DXT3, size, 0, UI_IMAGE_FLAGS));
    GrTextureBltFull(copy.get(), {0, 0}, image, 0);
    return copy;
}

// Returns a copy of the image that is tinted where the mask is set.
static HandlePtr<HGrTexture> TintUiImage(HGrTexture image, HGrTexture mask, const ColorTransform& color) {
    const HandlePtr<HGrTexture> tinted = CopyUiImage(image);
    CompositeTextureAdjust(tinted.get(), color);
    GrTextureBltFull(tinted.get(), {0, 0}, mask, IMG_BLT_ALPHA_ONLY);
    HandlePtr<HGrTexture> result = CopyUiImage(image);
    GrTextureBltFull(result.get(), {0, 0}, tinted.get(), IMG_BLT_BLEND | IMG_BLT_COLOR_ONLY);
    return result;
}

// Returns a texture that shows the default image. As soon as the missing file has been downloaded, it shows the wanted
// image.
static HGrTexture CreatePendingTexture(HGrTexture defaultImage, const UiImage& wanted, u32 missingFile) {
    PendingTexture& pending = s_pendingTextures.emplace_back(CopyUiImage(defaultImage), wanted);
    pending.missing.Add(missingFile, FILE_USE_REQUESTED);
    return HandleDuplicate(pending.placeholder.get());
}

// An image, and the mask of its areas that are tinted. The mask may be null.
struct MaskedImage { HandlePtr<HGrTexture> image, mask; };

// Loads the image from a model file. If there is none, returns the default image.
static MaskedImage LoadImageOrDefault(u32 file) {
    constexpr u32 defaultImage = 54560, defaultMask = 54561, maskFlags = 0x2;
    HandlePtr<HGrTexture> image(MdlLoadUiImage(file, MDL_STREAM_UI_IMAGE, UI_IMAGE_FLAGS));
    HandlePtr<HGrTexture> mask(MdlLoadUiImage(file, MDL_STREAM_UI_IMAGE2, maskFlags));
    if (!image) {
        LogPrintf(LOG_ERROR, "LoadUiTexture(): Model (fileId = 0x%x) missing ui texture.", file);
        image.reset(GrTextureCreateFromFile(FileIdToName(defaultImage), UI_IMAGE_FLAGS));
        mask.reset(GrTextureCreateFromFile(FileIdToName(defaultMask), UI_IMAGE_FLAGS));
    }
    return {std::move(image), std::move(mask)};
}

// Loads the image of an item or model, and tints it if the item is dyed. If the file is missing, returns a texture that
// shows a default image until the file has arrived.
static HGrTexture LoadUiTexture(UiImage wanted) {
    constexpr GrColor white = 0xFFFFFFFF;
    const bool isComponent = wanted.id && wanted.flags & ITEM_COMPOSITE;      // otherwise, the id is a model file's
    const u32 file = isComponent ? CompositeGetGeometry(wanted.id) : wanted.id;
    if (!file) {
        LogPrintf(LOG_ERROR, "LoadUiTexture(): Composite %u does not have geometry.", wanted.id);
        return GrTextureCreateSolidDefault(white);
    }
    auto [image, mask] = LoadImageOrDefault(file);
    const bool isFileMissing =
        !CompositeDataHasModel(file) && !FileArchiveHasStream(nullptr, file, MDL_STREAM_UI_IMAGE);
    if (isFileMissing)
        return CreatePendingTexture(image.get(), wanted, file);
    if (!mask || ConstColorIsDefault(wanted.color, wanted.flags))
        return image.release();
    const ColorTransform color = ConstItemColorTransform(wanted.color, wanted.flags, wanted.dye);
    return TintUiImage(image.get(), mask.get(), color).release();
}
HGrTexture CompositeLoadModelUiTexture(u32 id, u32 flags, u32 color, u32 dye) {
    return LoadUiTexture({id, flags | ITEM_IS_DYED, color, dye});
}
HGrTexture CompositeLoadUiTexture(u32 modelFileId) { return CompositeLoadModelUiTexture(modelFileId, 0); }
HGrTexture CompositeLoadItemUiTexture(u32 itemId) {
    const ItemInfo* info = ItCliFindItemInfo(itemId);
    return info ? LoadUiTexture({info->model, info->flags, info->color, info->dyeMaterial})
                : GrTextureCreateSolidDefault(0xFFFFFFFF);
}
