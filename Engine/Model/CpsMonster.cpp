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

// All that look the same share the skin that was coloured for the first of them.
struct Look {
    u32 model, skin, colors;
    std::vector<u32> pieces;
    auto operator<=>(const Look&) const = default;
};
std::map<Look, HandlePtr<HGrTexture>> s_skins;

HandlePtr<HModel> MakeAgentModel(u32 definitionId, const std::vector<u32>& pieces, const Vec3& position,
                                 HGrTexture skin) {
    const CharDefinition& definition = CharCliGetDefinition(definitionId);
    const bool isQuiet = definition.flags & QUIET_IN_OUTPOSTS;
    const u32 flags = MODEL_LOAD_ASYNC | (isQuiet && MsCliGetInstanceType() == MS_OUTPOST ? u32(MODEL_SILENT) : 0);
    const std::u16string name = MdlFileIdToName(definition.modelFile);
    const ModelTextures textures = {skin};
    HandlePtr<HModel> model;
    if (pieces.empty()) {
        model.reset(ModelCreate(name.c_str(), position, flags, &textures));
    } else {
        model.reset(ModelCreateAssembled(name.c_str(), position, flags, &textures));
        ModelSetPartFileIds(model.get(), u32(pieces.size()), pieces.data());
    }
    if (isQuiet)
        ModelSetSoundVariable(model.get(), QUIET_SOUND_VARIABLE, 1);
    ModelSetLayer(model.get(), GR_LAYER_CHARACTERS);
    return model;
}

// Hue, saturation and brightness, a signed byte each.
ColorTransform ShiftOf(u32 shape) {
    auto byte = [&](u32 at) { return f32(s8(shape >> at)); };
    return {0, 1, byte(0) * 0.0628f, byte(8) * 0.01f + 1, byte(16) * 0.01f + 1};
}

}  // namespace

CIComposite* CompositeMakeMonster(u32 agent, u32 definitionId, const Vec3& position, f32& scale) {
    const CharDefinition& definition = CharCliGetDefinition(definitionId);
    const u32 shape = CharCliGetAgentModelWord(agent, definitionId);
    const u32 percent = shape >> 24 ? shape >> 24 : 100;
    const u32 colors = shape & 0xFFFFFF;
    const std::vector<u32> pieces =
        definition.flags & CHAR_COMPOSITE ? CompositeGetAgentParts(agent, definitionId) : std::vector<u32>();

    HandlePtr<HGrTexture> skin;
    const Look look = {definition.modelFile, definition.skinFile, colors, pieces};
    const auto known = s_skins.find(look);
    if (known != s_skins.end())
        skin.reset(HandleDuplicate(known->second.get()));
    else if (definition.skinFile)
        skin.reset(GrTextureCreateFromFile(MdlFileIdToName(definition.skinFile).c_str(), 0x40));

    auto* monster = new CIComposite;
    monster->definition = definitionId;
    monster->model = MakeAgentModel(definitionId, pieces, position, skin.get());
    if (known == s_skins.end() && (colors || definition.skinFile)) {
        HandlePtr<HGrTexture> texture(ModelGetTexture(monster->model.get(), COMPOSITE_BLIT_SKIN, nullptr));
        if (texture && colors)
            CompositeTextureAdjust(texture.get(), ShiftOf(shape));
        else if (colors && ModelIsLoaded(monster->model.get()))
            LogPrintf(LOG_ERROR,
                      "Monster class %u specifies a hue shift but model does not use MODEL_TEX_BLITID_SKIN.  "
                      "FileId=%x.",
                      definitionId, definition.modelFile);
        // Nobody wears most of those that were made before.
        std::erase_if(s_skins, [](const auto& made) { return made.second->object->RefCount() == 1; });
        if (texture)
            s_skins[look] = std::move(texture);
    }
    scale = f32(percent) * 0.01f;
    if (percent != 100)
        ModelSetScale(monster->model.get(), scale);
    return monster;
}

void CompositeMonsterTexturesRelease() { s_skins.clear(); }
