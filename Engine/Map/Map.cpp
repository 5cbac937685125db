#include "Engine/Map/Map.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapInt.h"
#include "Engine/Map/MapVis.h"
#include "Engine/Model/MdlDraw.h"

namespace {

enum Stream : u8 { STREAM_STRIPPED = 0, STREAM_BLOATED = 1 };
constexpr char16_t NO_NAME[] = u"(null)";

u32 s_reflections = 2;
bool s_isLodDisabled = false, s_showsVisibility = false;

void MapSetCurrent(std::unique_ptr<MapRecord> map) {
    delete MapGetCurrent();
    PropSet(PropMap, nullptr);
    if (map)
        MapParamsSelectMaterials(map->params);
    else
        MapParamsResetMaterials();
    PropSet(PropMap, map.release());
}

// The contents of a file, which stay in memory as long as this object exists.
struct LoadedFile {
    explicit LoadedFile(HFile opened) : file(opened) {
        u32 size = 0;
        if (void* bytes = file ? FileLoad(file.get(), &size) : nullptr)
            data = {static_cast<const u8*>(bytes), size};
    }
    ~LoadedFile() {
        if (data.data())
            FileFreeLoaded(file.get(), const_cast<u8*>(data.data()));
    }
    LoadedFile(const LoadedFile&) = delete;
    LoadedFile& operator=(const LoadedFile&) = delete;

    HandlePtr<HFile> file;
    std::span<const u8> data;
};

// Converts a stripped map into a bloated one (see MapData.h). Stores the result next to the original, unless files that
// the map needs were missing.
bool MapBloatAndStore(u32 id, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out) {
    const MapBloat result = MapDataBloat(FileIdToName(id), stripped, progress, out);
    if (result == MapBloat::Done) {
        const HandlePtr<HFile> file(FileOpenInArchive(nullptr, id, STREAM_BLOATED, ExeFileWrite));
        if (file)
            FileWrite(file.get(), out.Data(), out.Count());
        else
            LogPrintf(LOG_ERROR, "Map '%#08x' could not be opened for writing", id);
    }
    return result != MapBloat::Failed;
}

// Loads the bloated version of a map. `id` is 0 for a file outside the archive.
std::unique_ptr<MapRecord> MapLoadBloated(u32 id, const char16_t* name, MsProgress& progress) {
    const LoadedFile bloated(id ? FileOpenInArchive(nullptr, id, STREAM_BLOATED, ExeFileLoad)
                                : FileOpen(name, ExeFileLoad));
    return bloated.data.empty() ? nullptr : MapDataLoad(name, bloated.data, progress);
}

// Converts the stripped version of a map, and loads the result. Only the loading is shown as progress.
std::unique_ptr<MapRecord> MapConvertAndLoad(u32 id, const char16_t* name, MsProgress& progress) {
    const LoadedFile stripped(FileOpenInArchive(nullptr, id, STREAM_STRIPPED, ExeFileLoad));
    TArray<u8> bloated;
    MsProgress ignoredProgress;
    if (stripped.data.empty() || !MapBloatAndStore(id, stripped.data, ignoredProgress, bloated))
        return nullptr;
    return MapDataLoad(name, {bloated.Data(), bloated.Count()}, progress);
}

// Loads the bloated version of a map. If that fails, the stripped version is converted again. Returns null if the map
// can't be loaded at all.
std::unique_ptr<MapRecord> MapLoadFile(const char16_t* name, MsProgress& progress) {
    if (StrCompareNW(name, NO_NAME) == 0)
        return MapDataCreateDefault(MAP_DEFAULT_EXTENT, progress);
    const u32 id = FileNameToId(name);            // 0 for a file outside the archive, which can't be converted
    std::unique_ptr<MapRecord> map = MapLoadBloated(id, name, progress);
    if (!map && id) {
        LogPrintf(LOG_PERF, "Map file '%#08x' failed to load.  Attempting to re-bloat.", id);
        map = MapConvertAndLoad(id, name, progress);
    }
    if (!map)
        LogPrintf(LOG_ERROR, "Map '%s' failed to load", FileNameForLog(name).c_str());
    return map;
}

} // namespace

MapRecord* MapGetCurrent() { return static_cast<MapRecord*>(PropGet(PropMap)); }

// Always returns true: if the map can't be loaded, an empty plain takes its place.
bool MapLoad(const char16_t* name, void (*callback)(void* user, f32 done), void* user) {
    ASSERT(name);
    MapRelease();                                 // first, because it resets the fog and the materials
    MsProgress progress(callback, user);
    std::unique_ptr<MapRecord> map = MapLoadFile(name, progress);
    if (!map) {
        LogPrintf(LOG_ERROR, "Creating default map");
        MsProgress defaultMapProgress(callback, user);
        map = MapDataCreateDefault(MAP_DEFAULT_EXTENT, defaultMapProgress);
    }
    MapSetCurrent(std::move(map));
    if (!MapIsPathDataInSync())
        LogPrintf(LOG_ERROR, "Client pathing data out of sync with server.  You may observe your character 'warping' "
                             "during movement.");
    return true;
}

void MapRelease() {
    constexpr u32 fadeMs = 500;
    if (MapContextExists())
        SndStopAll(fadeMs);
    MapVisReset();
    MapSetCurrent(nullptr);
}

bool MapContextExists() { return MapGetCurrent() != nullptr; }
u32  MapGetMissionId() { return MapContextExists() ? MapGetCurrent()->missionId : 0; }
void MapSetMissionId(u32 id) { MapGetCurrent()->missionId = id; }

bool MapIsPathDataInSync() { return PathIsInSync(*MapGetCurrent()->path); }

bool MapBloatFile(u32 fileId, u32 size, const void* data) {
    MsProgress progress;
    TArray<u8> out;
    return MapBloatAndStore(fileId, {static_cast<const u8*>(data), size}, progress, out);
}

// Updates the environment, the water and the shores. Most other layers use their results.
static void UpdateEnvironment(MapRecord& map, const Vec3& eye, const Vec3& target, f32 seconds) {
    EnvUpdate(*map.env, seconds, target, map.direction);
    const EnvSettings& settings = EnvGetSettings(*map.env);
    const Vec3 sunDirection = EnvGetSunDirection(*map.env);
    map.water->Update(settings, eye, seconds, sunDirection, EnvGetWindDirection(*map.env));
    map.shore->Update(map.params.rect, eye, seconds, map.water->Height(), settings.light, sunDirection);
}

// Finds out which parts of the ground and the water are visible.
static void UpdateVisibility(MapRecord& map, const Vec3& eye) {
    const f32 waterHeight = -EnvGetSettings(*map.env).water.level;
    const MapVisResult visibility =
        MapVisUpdate(map.params.rect, *map.terrain, map.visData.get(), eye, waterHeight);
    map.isWaterVisible = visibility.isWaterVisible;
    if (map.mustShowEverything)
        MapVisMarkAllVisible();
}

// Defragments the memory of the graphics card, once after the map has been loaded.
static void DefragmentVideoMemory(MapRecord& map) {
    if (map.hasDefragmentedMemory)
        return;
    map.hasDefragmentedMemory = true;
    GrDevEndFrame(nullptr);                       // requests a device reset
}

// Sounds are heard from near the player, or from the camera in cinematics.
static void UpdateListener(const MapRecord& map, const Vec3& eye, const Vec3& target) {
    constexpr f32 earDistance = 360;
    const bool isHeardFromCamera = map.isCinematic || Vec3Length(target - eye) <= earDistance;
    SndSetListener(isHeardFromCamera ? eye : target - map.direction * earDistance, map.direction);
}

// Updates all layers of the map for a new position of the camera. `direction` receives the direction in which it looks.
void MapUpdateView(const Vec3& eye, const Vec3& target, f32 seconds, const Vec3& up, Vec3& direction) {
    MapRecord& map = *MapGetCurrent();
    ++map.frame;
    if (target != eye)
        map.direction = Vec3Normalize(target - eye);
    direction = map.direction;

    map.sound->Update({target.x, target.y});
    UpdateEnvironment(map, eye, target, seconds);
    UpdateVisibility(map, eye);
    DefragmentVideoMemory(map);

    // Update the ground and the objects on it.
    const EnvLightPart& light = EnvGetSettings(*map.env).light;
    TrnSetLightConstants(light.sunColor, light.sunIntensity, light.ambientColor, light.ambientIntensity,
                         EnvGetSunDirection(*map.env));
    TrnUpdateView(*map.terrain, eye);
    PropsUpdateView(*map.props, eye, target, EnvGetPropDistance(*map.env));
    ZnUpdateView(*map.zones, *map.terrain, eye, target);
    UpdateListener(map, eye, target);

    map.overlays.isOutdated |= map.eye != eye || map.target != target || map.up != up;
    map.eye = eye;
    map.target = target;
    map.up = up;
    map.mustShowEverything = false;
}

void MapGetView(Vec3& eye, Vec3& target) {
    eye = MapGetCurrent()->eye;
    target = MapGetCurrent()->target;
}

// Sets the view for the sky, the water and reflections. Each mode changes the position of both the camera and its
// target. `mirrorHeight` is only used by MAP_VIEW_MIRRORED.
void MapSetViewTransform(u32 mode, const Vec3& eye, const Vec3& target, const Vec3& up, f32 mirrorHeight) {
    ASSERT(mode != 0);
    Vec3 viewEye = eye, viewTarget = target;
    if (mode & MAP_VIEW_FROM_ORIGIN) {
        viewTarget.x -= viewEye.x;
        viewTarget.y -= viewEye.y;
        viewEye.x = viewEye.y = 0;
    }
    if (mode & MAP_VIEW_FROM_HEIGHT_0) {
        viewTarget.z -= viewEye.z;
        viewEye.z = 0;
    }
    if (mode & MAP_VIEW_MIRRORED) {
        viewEye.z = 2 * mirrorHeight - viewEye.z;
        viewTarget.z = 2 * mirrorHeight - viewTarget.z;
    }
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, viewEye, viewTarget, up);
}

// Collects the models of the sky and the water, which are only lit by the sun. They are built around the world's
// origin, and drawn as if the camera was there.
static std::vector<HGrModel> CollectModelsAroundCamera(MapRecord& map) {
    std::vector<HGrModel> models;
    GrTransPush(GR_TRANS_VIEW);
    MapSetViewTransform(MAP_VIEW_FROM_ORIGIN, map.eye, map.target, map.up, 0);
    EnvCollectModels(*map.env, map.eye, models);
    if (map.isWaterVisible)
        map.water->CollectModels(models);
    GrModelsCaptureView(u32(models.size()), models.data());
    MapUseLightZone(MAP_LIGHTS_SUN);
    GrModelsUseCurrentLightZone(u32(models.size()), models.data());
    MapUseLightZone(MAP_LIGHTS_DEFAULT);
    GrTransPop(GR_TRANS_VIEW, 1);
    return models;
}

// Collects the models of the current view, which the caller then draws. `refracted` may be null. Otherwise, it receives
// those models that distort the scene behind them, and have to be drawn again on top of it. Returns the colour of the
// fog, for the background.
GrColor MapDraw(std::vector<HGrModel>& models, std::vector<HGrModel>* refracted, f32 seconds) {
    MapRecord& map = *MapGetCurrent();
    PropsRender(*map.props, seconds, map.frame, models, refracted);
    ZnUpdateSway(*map.zones, seconds, EnvGetWindFactor(*map.env));
    ZnDraw(*map.zones, seconds, map.frame, models);
    if (map.drawsOverlays)
        MapOverlayDraw(map.overlays, seconds, models);
    TrnCollectModels(*map.terrain, TRN_MODELS_VIEW, models);
    if (map.isWaterVisible)
        map.shore->CollectModels(map.params.rect, models);
    if (map.pathModel)
        models.push_back(map.pathModel.get());
    map.occluders->Apply(map.eye, PropsGetFaded(*map.props));   // they become part of the captured view
    GrModelsCaptureView(u32(models.size()), models.data());
    if (refracted)
        GrModelsCaptureView(u32(refracted->size()), refracted->data());

    const std::vector<HGrModel> aroundCamera = CollectModelsAroundCamera(map);
    models.insert(models.end(), aroundCamera.begin(), aroundCamera.end());
    if (MapGetDetailSetting(MAP_DETAIL_VISIBILITY_DISPLAY))
        MapVisDrawDisplay(map, models);
    return EnvGetSettings(*map.env).fog.color | 0xFF000000;
}

// The player's setting for reflections in the water.
enum ReflectionLevel : u32 { REFLECT_NOTHING, REFLECT_TERRAIN, REFLECT_OBJECTS, REFLECT_EVERYTHING };

// At the highest level, everything is reflected. Below that, the map's environment chooses among the objects that the
// level allows.
static bool IsReflected(const EnvWaterPart& water, u32 environmentFlag, ReflectionLevel minLevel) {
    if (s_reflections == REFLECT_EVERYTHING)
        return true;
    const bool isChosenByMap = water.reflectionFlags & environmentFlag;
    return isChosenByMap && s_reflections >= minLevel;
}

// Collects the objects that the mirrored camera sees.
static std::vector<HGrModel> CollectReflectedModels(MapRecord& map, const std::vector<HGrModel>& agents, f32 seconds) {
    const EnvWaterPart& water = EnvGetSettings(*map.env).water;
    std::vector<HGrModel> models;
    if (IsReflected(water, ENV_REFLECT_AGENTS, REFLECT_OBJECTS))
        models = agents;
    if (IsReflected(water, ENV_REFLECT_PROPS, REFLECT_OBJECTS)) {
        PropsRenderReflection(*map.props, seconds, map.frame, models);
        ZnUpdateSway(*map.zones, 0, EnvGetWindFactor(*map.env));            // MapDraw advances the time
        ZnDrawReflection(*map.zones, seconds, map.frame, models);
    }
    if (IsReflected(water, ENV_REFLECT_TERRAIN, REFLECT_TERRAIN))
        TrnCollectModels(*map.terrain, TRN_MODELS_REFLECTION, models);
    return models;
}

// Draws the mirrored scene to the texture that the water shows as its reflection.
void MapRenderReflection(const std::vector<HGrModel>& agents, f32 seconds) {
    MapRecord& map = *MapGetCurrent();
    if (!map.isWaterVisible || !map.water->NeedsReflection())
        return;
    constexpr Vec3 up{0, 0, -1};
    const f32 height = map.water->Height();
    const Vec3 mirroredEye = {map.eye.x, map.eye.y, 2 * height - map.eye.z};
    const Vec3 mirroredDirection = {map.direction.x, map.direction.y, -map.direction.z};

    const GrTransScope view(GR_TRANS_VIEW);
    MapSetViewTransform(MAP_VIEW_MIRRORED, map.eye, map.target, up, height);
    ModelPushView();
    ModelViewChanged(mirroredEye, mirroredDirection);
    std::vector<HGrModel> models = CollectReflectedModels(map, agents, seconds);
    map.occluders->Apply(mirroredEye, PropsGetFaded(*map.props));
    GrModelsCaptureView(u32(models.size()), models.data());

    // The sky moves with the camera.
    std::vector<HGrModel> sky;
    MapSetViewTransform(MAP_VIEW_FROM_ORIGIN | MAP_VIEW_MIRRORED, map.eye, map.target, up, height);
    EnvCollectModels(*map.env, map.eye, sky);
    GrModelsCaptureView(u32(sky.size()), sky.data());
    models.insert(models.end(), sky.begin(), sky.end());
    map.water->RenderReflection(models, EnvGetSettings(*map.env).fog.color | 0xFF000000);
    ModelPopView();
}

void MapRenderAlternateView(const Vec3& eye, const Vec3& target, const Vec3& up, HGrTexture texture) {
    MapRecord& map = *MapGetCurrent();
    const Vec3 savedEye = map.eye, savedTarget = map.target, savedUp = map.up;
    Vec3 direction;
    GrTransPush(GR_TRANS_VIEW);
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, eye, target, up);
    map.mustShowEverything = true;                // MapUpdateView resets it
    MapUpdateView(eye, target, 0, up, direction);

    // Draw the map without impostors and overlays.
    ModelSuppressImpostors(true);
    ModelForceFullDetail(true);
    MapRenderReflection({}, 0);
    std::vector<HGrModel> models;
    map.drawsOverlays = false;
    const GrColor fog = MapDraw(models, nullptr, 0);
    map.drawsOverlays = true;
    if (texture) {
        GrDevSetRenderTarget(nullptr, texture, true);
        GrDevClear(nullptr, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, fog);
        GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
        GrDevSetRenderTarget(nullptr, nullptr, true);
    } else {
        PostProcManagerApply(models, nullptr, fog);
    }

    // Return to the previous view. Like the first view of a map, it shows everything until the next update.
    ModelForceFullDetail(false);
    ModelSuppressImpostors(false);
    GrTransPop(GR_TRANS_VIEW, 1);
    map.mustShowEverything = true;
    MapUpdateView(savedEye, savedTarget, 0, savedUp, direction);
}

// If `isDisabled`, everything is drawn in full detail, even in the distance, and the view distance is longer.
static void SetLodDisabled(bool isDisabled) {
    if (isDisabled == s_isLodDisabled)
        return;
    s_isLodDisabled = isDisabled;
    const f32 fogScale = isDisabled ? 1.55f : 1, terrainFactor = isDisabled ? 10 : 1;
    const u32 detail = isDisabled ? 2 : 1;
    EnvSetFogScale(fogScale);
    PropsSetDetailLevel(detail);
    ZnSetDetail(detail);
    TrnSetRegionScale(detail);
    TrnLodSetFactor(MapContextExists() ? MapGetCurrent()->terrain.get() : nullptr, terrainFactor);
    ModelForceFullDetail(isDisabled);
    ModelSuppressImpostors(isDisabled);
}

void MapSetDetailSetting(u32 setting, u32 value) {
    switch (setting) {
    case MAP_DETAIL_VISIBILITY_DISPLAY:
        s_showsVisibility = value != 0;
        break;
    case MAP_DETAIL_REFLECTIONS:
        s_reflections = value;
        TrnPrefsSet(TRN_PREF_REFLECTIONS, value);
        break;
    case MAP_DETAIL_TERRAIN:
        TrnPrefsSet(TRN_PREF_DETAIL, value);
        break;
    case MAP_DETAIL_NO_LOD:
        SetLodDisabled(value != 0);
        break;
    }
}

u32 MapGetDetailSetting(u32 setting) {
    switch (setting) {
    case MAP_DETAIL_VISIBILITY_DISPLAY: return s_showsVisibility;
    case MAP_DETAIL_REFLECTIONS: return s_reflections;
    case MAP_DETAIL_TERRAIN: return TrnPrefsGet(TRN_PREF_DETAIL);
    }
    FATAL("Invalid detail setting");
    return 0;
}

void MapApplyTerrainPrefs() {
    if (MapContextExists())
        TrnPrefsApply(*MapGetCurrent()->terrain);
}

void MapSetTerrainUpdateMode(u32 mode) { TrnSetUpdateMode(*MapGetCurrent()->terrain, mode); }
void MapSetTerrainUpdatesEnabled(bool isEnabled) { TrnSetUpdatesEnabled(*MapGetCurrent()->terrain, isEnabled); }

void MapEnterCinematicMode() {
    MapRecord& map = *MapGetCurrent();
    map.isCinematic = true;
    map.sound->SetEnabled(false, true);
    TrnSetUpdateMode(*map.terrain, TRN_UPDATE_CINEMATIC);
    PropsSetFadeEnabled(*map.props, false);
    ZnSetSeeThrough(*map.zones, false);
}

void MapLeaveCinematicMode() {
    if (!MapContextExists())
        return;
    MapRecord& map = *MapGetCurrent();
    map.isCinematic = false;
    map.sound->SetEnabled(true, true);
    TrnSetUpdateMode(*map.terrain, TRN_UPDATE_PLAY);
    TrnSetUpdatesEnabled(*map.terrain, true);
    PropsSetFadeEnabled(*map.props, true);
    ZnSetSeeThrough(*map.zones, true);
}

void MapEnvFade(u32 target, u32 source) { EnvFade(*MapGetCurrent()->env, target, source); }
void MapEnvStartFireworks(const EnvFireworksDesc& desc) { EnvFireworksStart(*MapGetCurrent()->env, desc); }
void MapEnvStopFireworks() { EnvFireworksStop(*MapGetCurrent()->env); }

void MapUseLightZone(u32 zone) { EnvLightZoneUse(*MapGetCurrent()->env, zone); }
