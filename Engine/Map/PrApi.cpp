#include "Engine/Map/PrInt.h"
#include "Base/rtl/Hash.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlDebug.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"

#include <limits>

namespace {

// Sets the debug display of a prop. Walls and shapes are only shown if the prop uses them.
void ApplyDisplay(const Prop& prop, u32 display) {
    constexpr struct { u32 overlay, ignoredFlags; } overlays[PROP_DISPLAY_COUNT] = {
        {MODEL_OVERLAY_NONE, 0}, {MODEL_OVERLAY_WALLS, PROP_NO_OUTLINE}, {MODEL_OVERLAY_SHAPES, PROP_SEEN_THROUGH},
        {MODEL_OVERLAY_SHAPES_AND_WALLS, PROP_NO_OUTLINE | PROP_SEEN_THROUGH}, {MODEL_OVERLAY_ORIGIN, 0},
        {MODEL_OVERLAY_NONE, 0}};
    const HModel model = prop.model.get();
    ModelSetMaterialMode(model,
                         display == PROP_DISPLAY_PART_COUNT ? MODEL_MATERIALS_PART_COUNT : MODEL_MATERIALS_NORMAL);
    ModelSetDebugOverlay(model, prop.flags & overlays[display].ignoredFlags ? 0 : overlays[display].overlay);
}

constexpr u32 CELL_FACTOR = 16;                   // terrain cells per cell of the partition
constexpr f32 DISTANCE_PER_LEVEL = 21504, MAX_DISTANCE = 36864;
constexpr f32 UNKNOWN_RADIUS = 200;               // until the size of the model is known

constexpr u32 SLOT_PROP_TEXTURE = 3, SLOT_CUBE_MAP = 4, SLOT_SCENE = 5;
constexpr u32 CLASS_NEVER_FADES = 0x40;

u32 s_detailLevel = 1;

bool HasColorAdjustment(const Prop& prop) {
    return std::any_of(std::begin(prop.colorAdjust), std::end(prop.colorAdjust), [](f32 value) { return value != 0; });
}

} // namespace

size_t Props::NameHash::operator()(const std::u16string& name) const { return StrHashIW(name.c_str()); }
bool Props::NameEqual::operator()(const std::u16string& a, const std::u16string& b) const {
    return StrCompareNIW(a.c_str(), b.c_str()) == 0;
}

Props::Props(const Rect& mapRect) : drawDistance(std::min(f32(s_detailLevel) * DISTANCE_PER_LEVEL, MAX_DISTANCE)) {
    partition.Init(mapRect, CELL_FACTOR);
}

void PropsCloser::operator()(Props* props) const { delete props; }
PropsPtr PropsCreate(const Rect& mapRect) { return PropsPtr(new Props(mapRect)); }

void PropsSetDetailLevel(u32 level) { s_detailLevel = std::max(1u, level); }
void PropsSetFadeEnabled(Props& props, bool isEnabled) { props.canFade = isEnabled; }

// Sets the model file of a prop, and makes sure that PropsUpdateView finds the prop.
void Props::Place(Prop& prop, const std::u16string& fileName, f32 radius) {
    prop.file = &files.try_emplace(fileName, PropFile{fileName}).first->second;
    if (prop.flags & PROP_ALWAYS_DRAWN)
        alwaysDrawn.push_back(&prop);
    else
        partition.UpdateSquare(prop, {prop.position.x, prop.position.y}, radius != 0 ? radius : UNKNOWN_RADIUS);
}

void Props::CreateModel(Prop& prop) {
    HandlePtr<HGrTexture> propTexture, cubeMap;
    ModelTextures textures = {};
    if (!prop.texture.empty())
        propTexture.reset(GrTextureCreateFromFile(prop.texture.c_str(), 0));
    if (prop.flags & PROP_CUBE_MAPPED)
        cubeMap.reset(MapGetCubeMapTexture(prop.position));
    textures[SLOT_PROP_TEXTURE] = propTexture.get();
    textures[SLOT_CUBE_MAP] = cubeMap.get();
    if (prop.flags & PROP_REFRACTS)
        textures[SLOT_SCENE] = PostProcGetTarget(POST_PROC_SCENE);
    u32 modelFlags = MODEL_LOAD_ASYNC;
    if (prop.flags & PROP_PLAIN_LIGHT)
        modelFlags |= MODEL_PLAIN_LIGHT;
    prop.model.reset(ModelCreate(prop.file->name.c_str(), prop.position, modelFlags, &textures));

    // Apply the settings that were made before the model existed.
    const HModel model = prop.model.get();
    ModelPlaySequenceById(model, prop.sequence, prop.sequenceFlags);
    if (prop.flags & (PROP_ALWAYS_DRAWN | PROP_NO_IMPOSTOR))
        ModelSetImpostorDistance(model, std::numeric_limits<f32>::infinity());
    ModelSetPosition(model, prop.position, prop.forward, prop.up);
    if (prop.scale != 1)
        ModelSetScale(model, prop.scale);
    ModelSetLayer(model, GR_LAYER_PROPS);
    UpdateFromFile(prop);
}

// Reads the size of the model, unless it is already known. All props with the same model share it.
static void ReadSize(PropFile& file, HModel model, bool isFileMissing) {
    constexpr u32 sizeVector = 0;
    if (file.size.radius != 0)
        return;
    if (isFileMissing && !ModelIsLoaded(model))
        return;
    file.size = ModelGetFileVector(model, sizeVector);
    file.neverFades = ModelGetClassFlags(model) & CLASS_NEVER_FADES;
}

// Updates everything that depends on the model's file: the prop's textures, its size and its cells in the partition.
// Called when the model is created, and again when a missing file arrives.
void Props::UpdateFromFile(Prop& prop) {
    const HModel model = prop.model.get();
    prop.isFileMissing = ModelIsFileMissing(model);
    if (prop.paint || HasColorAdjustment(prop))
        PropApplyTexture(prop);
    ReadSize(*prop.file, model, prop.isFileMissing);
    // Props that are always drawn must not be in the partition, or they would be drawn twice.
    const bool isSizeKnown = prop.file->size.radius != 0;
    if (!(prop.flags & PROP_ALWAYS_DRAWN) && isSizeKnown)
        partition.UpdateSquare(prop, {prop.position.x, prop.position.y}, prop.file->size.radius * prop.scale);
    if (display != PROP_DISPLAY_PLAIN)
        ApplyDisplay(prop, display);
}

void Props::PrepareModel(Prop& prop) {
    if (!prop.model)
        CreateModel(prop);
    else if (prop.isFileMissing && !ModelIsFileMissing(prop.model.get()))
        UpdateFromFile(prop);
}

void Props::UpdateSceneTexture() {
    const HGrTexture texture = PostProcGetTarget(POST_PROC_SCENE);
    if (texture == sceneTexture)
        return;
    sceneTexture = texture;
    for (const Prop& prop : list)
        if (prop.model && prop.flags & PROP_REFRACTS)
            ModelSetTexture(prop.model.get(), SLOT_SCENE, texture);
}

void PropsCycleDisplayMode(Props& props) {
    props.display = (props.display + 1) % PROP_DISPLAY_COUNT;
    for (const Prop& prop : props.list)
        if (prop.model)
            ApplyDisplay(prop, props.display);
}

// Paints on the prop's texture or adjusts its colours. The texture is the one in slot 2, or in slot 1 if slot 2 is
// empty. The function that paints is told which of them it is.
void PropApplyTexture(Prop& prop) {
    constexpr u32 firstSlot = 1, secondSlot = 2;
    const HModel model = prop.model.get();
    HandlePtr<HGrTexture> texture(ModelGetTexture(model, secondSlot, nullptr));
    const bool isSecondSlot = texture != nullptr;
    const u32 slot = isSecondSlot ? secondSlot : firstSlot;
    if (!isSecondSlot)
        texture.reset(ModelGetTexture(model, slot, nullptr));
    if (!texture)
        return;
    ModelBlitTexture(model, slot);
    const auto& values = prop.colorAdjust;
    if (prop.paint)
        prop.paint(texture.get(), isSecondSlot);
    else if (HasColorAdjustment(prop))
        GrTextureAdjust(texture.get(), values[0], values[1], values[2], values[3], values[4]);
}

// Finds the props to draw, directly and in the reflection.
void PropsUpdateView(Props& props, const Vec3& eye, const Vec3& target, f32 distance) {
    props.eye = eye;
    props.toTarget = target - eye;
    if (Vec3LengthSq(props.toTarget) > 0)
        props.direction = Vec3Normalize(props.toTarget);
    props.toDraw.clear();
    props.toReflect.clear();
    const u32 level = props.partition.VisibilityLevel();
    const MapVisibilityBits inView = MapGetVisibilityBits(0, level), inReflection = MapGetVisibilityBits(1, level);
    const auto& cells =
        props.partition.MarkVisibleCells({eye.x, eye.y}, std::min(distance, props.drawDistance), inView, inReflection);

    // A prop can be in several cells. The marks prevent adding it twice: `mark` to the view, and `secondMark` to the
    // reflection.
    const s32 mark = props.partition.NextMark();
    for (const IPartition::Cell* cell : cells)
        for (IPartition::Member* member : cell->members) {
            Prop& prop = static_cast<Prop&>(*member);
            if (cell->flags & IPartition::CELL_IN_VIEW && prop.mark != mark) {
                prop.mark = mark;
                props.toDraw.push_back(&prop);
            }
            if (cell->flags & IPartition::CELL_IN_REFLECTION && prop.secondMark != mark) {
                prop.secondMark = mark;
                props.toReflect.push_back(&prop);
            }
        }
    props.toDraw.insert(props.toDraw.end(), props.alwaysDrawn.begin(), props.alwaysDrawn.end());
    props.toReflect.insert(props.toReflect.end(), props.alwaysDrawn.begin(), props.alwaysDrawn.end());
}

u32 PropsGetCount(const Props& props) { return u32(props.list.size()); }

HModel PropsGetModel(const Props& props, u32 index) {
    const HModel model = props.Get(index).model.get();
    return model ? HandleDuplicate(model) : nullptr;
}

const char16_t* PropsGetFile(const Props& props, u32 index) { return props.Get(index).file->name.c_str(); }

s32 PropsFindKey(const Props& props, u32 key) {
    const auto entry = props.keys.find(key);
    return entry == props.keys.end() ? -1 : s32(entry->second);
}

void PropsPlaySequence(Props& props, u32 index, u32 sequence, u32 flags) {
    Prop& prop = props.Get(index);
    prop.sequence = sequence;
    prop.sequenceFlags = flags;
    if (prop.model)
        ModelPlaySequenceById(prop.model.get(), sequence, flags);
}

void PropsSetColorAdjust(Props& props, u32 index, const f32 (&values)[5]) {
    Prop& prop = props.Get(index);
    if (std::equal(std::begin(values), std::end(values), prop.colorAdjust))
        return;
    std::copy(std::begin(values), std::end(values), prop.colorAdjust);
    if (prop.model)
        PropApplyTexture(prop);
}

void PropsSetTextureCallback(Props& props, u32 index, MapPropPainter paint) {
    Prop& prop = props.Get(index);
    prop.paint = std::move(paint);
    if (prop.model)
        PropApplyTexture(prop);
}

void PropsGetSummaries(const Props& props, std::vector<PropSummary>& out) {
    for (const Prop& prop : props.list)
        out.push_back({prop.file->name.c_str(), prop.position, prop.forward, prop.up, prop.scale, prop.key,
                       prop.flags});
}

const PropPathData& PropsGetPathData(const Props& props) { return props.pathData; }
