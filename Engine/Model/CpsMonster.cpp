#include "Engine/Model/CpsMonster.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/CpsTex.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"

#include <map>

namespace {

constexpr u32 QUIET_IN_OUTPOSTS = 0x8000;         // of a definition's flags
constexpr u32 QUIET_SOUND_VARIABLE = 0xD0997AE3;

// Creatures with the same appearance share a skin texture, which is coloured once.
struct Appearance {
    u32 model, skin, colors;
    std::vector<u32> partFiles;
    auto operator<=>(const Appearance&) const = default;
};
std::map<Appearance, HandlePtr<HGrTexture>> s_skins;

HandlePtr<HModel> MakeAgentModel(u32 definitionId, const std::vector<u32>& partFiles, const Vec3& position,
                                 HGrTexture skin) {
    const CharDefinition& definition = CharCliGetDefinition(definitionId);
    const bool isQuiet = definition.flags & QUIET_IN_OUTPOSTS;
    const u32 flags = MODEL_LOAD_ASYNC | (isQuiet && MsCliGetInstanceType() == MS_OUTPOST ? u32(MODEL_SILENT) : 0);
    const std::u16string name = MdlFileIdToName(definition.modelFile);
    const ModelTextures textures = {skin};
    HandlePtr<HModel> model;
    if (partFiles.empty()) {
        model.reset(ModelCreate(name.c_str(), position, flags, &textures));
    } else {
        model.reset(ModelCreateAssembled(name.c_str(), position, flags, &textures));
        ModelSetPartFileIds(model.get(), u32(partFiles.size()), partFiles.data());
    }
    if (isQuiet)
        ModelSetSoundVariable(model.get(), QUIET_SOUND_VARIABLE, 1);
    ModelSetLayer(model.get(), GR_LAYER_CHARACTERS);
    return model;
}

// The lowest three bytes of `colors` are signed changes of hue, saturation and brightness.
ColorTransform GetColorShift(u32 colors) {
    auto getByte = [&](u32 shift) { return f32(s8(colors >> shift)); };
    return {0, 1, getByte(0) * 0.0628f, getByte(8) * 0.01f + 1, getByte(16) * 0.01f + 1};
}

// Colours the skin of a model if its appearance has a colour, and caches the texture.
void ColorAndCacheSkin(const Appearance& appearance, HModel model, u32 definitionId) {
    HandlePtr<HGrTexture> texture(ModelGetTexture(model, COMPOSITE_BLIT_SKIN, nullptr));
    if (appearance.colors) {
        if (texture)
            CompositeTextureAdjust(texture.get(), GetColorShift(appearance.colors));
        else if (ModelIsLoaded(model))
            LogPrintf(LOG_ERROR,
                      "Monster class %u specifies a hue shift but model does not use MODEL_TEX_BLITID_SKIN.  "
                      "FileId=%x.",
                      definitionId, appearance.model);
    }
    // Remove skins that no creature uses any more.
    std::erase_if(s_skins, [](const auto& entry) { return entry.second->object->RefCount() == 1; });
    if (texture)
        s_skins[appearance] = std::move(texture);
}

// Returns the cached skin texture for an appearance, or else a new one from the definition's skin file, which isn't
// coloured yet. Returns null if the creature has the skin of its model file.
HandlePtr<HGrTexture> FindOrLoadSkin(const Appearance& appearance) {
    constexpr u32 dynamicTexture = 0x40;          // the texture can be coloured
    if (const auto cached = s_skins.find(appearance); cached != s_skins.end())
        return HandlePtr<HGrTexture>(HandleDuplicate(cached->second.get()));
    if (!appearance.skin)
        return nullptr;
    return HandlePtr<HGrTexture>(GrTextureCreateFromFile(MdlFileIdToName(appearance.skin).c_str(), dynamicTexture));
}

}  // namespace

// Creates the composite of a creature. `scale` receives the size at which it is shown.
CIComposite* CompositeMakeMonster(u32 agent, u32 definitionId, const Vec3& position, f32& scale) {
    const CharDefinition& definition = CharCliGetDefinition(definitionId);
    // The highest byte of `modelWord` is the size in percent, or 0 for the normal size. The others change the colours.
    const u32 modelWord = CharCliGetAgentModelWord(agent, definitionId);
    const u32 scalePercent = modelWord >> 24 ? modelWord >> 24 : 100;
    const u32 colors = modelWord & 0xFFFFFF;
    const std::vector<u32> partFiles =
        definition.flags & CHAR_COMPOSITE ? CompositeGetAgentParts(agent, definitionId) : std::vector<u32>();

    const Appearance appearance = {definition.modelFile, definition.skinFile, colors, partFiles};
    const bool hasOwnSkin = colors || definition.skinFile;
    const bool mustCacheSkin = hasOwnSkin && !s_skins.contains(appearance);
    const HandlePtr<HGrTexture> skin = FindOrLoadSkin(appearance);

    auto* monster = new CIComposite;
    monster->definition = definitionId;
    monster->model = MakeAgentModel(definitionId, partFiles, position, skin.get());
    if (mustCacheSkin)                            // a skin from the cache already has its colour
        ColorAndCacheSkin(appearance, monster->model.get(), definitionId);
    scale = f32(scalePercent) * 0.01f;
    if (scalePercent != 100)
        ModelSetScale(monster->model.get(), scale);
    return monster;
}

void CompositeMonsterTexturesRelease() { s_skins.clear(); }
