/*
 * Corrupts one file of an otherwise valid model, then creates, animates, draws and queries that
 * model. StartRenderer runs once before the first input, since drawing needs a default device and
 * the models refer to the effect file that it writes. An input then picks one of four corruptions:
 * UseModel handles complete models, and UseAssembledModel a skeleton with parts. The files keep
 * their names from input to input, so the model caches are flushed at the end of each.
 */
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlImpostor.h"
#include "Engine/Model/MdlSeq.h"
#include "Tests/Engine/Model/FullModel.h"
#include "Tests/Fuzz/Fuzz.h"
#include "Tests/Host/TestFolder.h"

// Creates, animates and draws models whose files contain corrupt values. Some of them are assembled from a skeleton and
// parts.

namespace {

const TestFolder& GetFolder() {
    // Created by the first call and kept until the process exits, so later inputs overwrite its
    // files instead of making new folders.
    static const TestFolder folder;
    return folder;
}
void WriteModelFile(const char* name, Bytes geometry, Bytes definition, const char16_t* effect) {
    const auto file =
        FullModelFile({geometry.begin(), geometry.end()}, {definition.begin(), definition.end()}, {u"", u"", effect});
    GetFolder().Write(name, {file.begin(), file.end()});
}

bool StartRenderer() {
    constexpr u32 screenSize = 16;
    const HGrDevice device = GrDevCreate(GR_DRIVER_DX9, 0, nullptr);
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, screenSize);
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, screenSize);
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_SHADER_LEVEL, 3);
    GrDevSetProfile(device, GR_PROFILE_WINDOWED);
    ASSERT(GrDevValidate(device));
    GrDevSetDefault(device);
    for (u32 stack = 0; stack < GR_TRANS_STACKS; ++stack)
        GrTransIdentity(stack);
    GrTransLookAt(GR_TRANS_VIEW, {20, 100, -60}, {0, 0, -42}, {0, 0, -1});
    GrTransPerspective(GR_TRANS_PROJECTION, 1, 1, 1000);
    ModelViewChanged({20, 100, -60}, {0, -1, 0});
    ImpostorSystemInit();
    ModelSetKeepCache(true);
    // Models written later name this file as their effect, so it must exist before the first of
    // them is loaded.
    WriteModelFile("Effect.mdl", FullModelGeometry(false), FullModelDefinition(false), u"");
    return true;
}

// Advances the time by several steps. Only the last one is drawn, because drawing is slow.
void Draw(HModel model, std::initializer_list<f32> steps) {
    std::vector<HGrModel> drawnModels;
    for (f32 seconds : steps) {
        ModelAdvanceTime(seconds);
        // ModelRender adds to this list. Without the clearing, the models of earlier steps would
        // be drawn, too.
        drawnModels.clear();
        ModelRender(model, &drawnModels, seconds, 0);
    }
    GrDevBeginFrame(nullptr);
    GrModelsCaptureView(u32(drawnModels.size()), drawnModels.data());
    GrDevRenderModels(nullptr, u32(drawnModels.size()), drawnModels.data(), 0);
    GrDevEndScene(nullptr);
}

void UseModel(Bytes geometry, Bytes definition) {
    WriteModelFile("Model.mdl", geometry, definition, u"Effect.mdl");
    // The handle is local, so it lets go of the model before the caller flushes the caches.
    const HandlePtr<HModel> model(ModelCreate(GetFolder().Path(u"Model.mdl").c_str(), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    ModelLayerSequence(model.get(), FULL_MODEL_SEQUENCE + 1, 0.5f, 0);
    Draw(model.get(), {0, 0.05f, 0.6f});
    ModelPlaySequenceById(model.get(), FULL_MODEL_SEQUENCE + 1, 0);
    ModelSetAlpha(model.get(), 100);
    ModelAddEffect(model.get(), 7);
    Draw(model.get(), {0.1f, 1});
    f32 height, distance = 1000;
    if (ModelIsLoaded(model.get()))
        ModelGetGroundHeight(model.get(), {0, 0, 0}, 1, 0, height);
    ModelIntersectRay(model.get(), {0, 0, -500}, {0, 0, 1}, 0, distance);
    ModelGetEffectTimeLeft(model.get(), true);
    ModelRender(model.get(), nullptr, 0.1f, 0);
}

void UseAssembledModel(Bytes skeleton, Bytes part) {
    WriteModelFile("Skeleton.mdl", {}, skeleton, u"Effect.mdl");
    WriteModelFile("Part.mdl", part, {}, u"");
    const HandlePtr<HModel> model(
        ModelCreateAssembled(GetFolder().Path(u"Skeleton.mdl").c_str(), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    const std::u16string partFile = GetFolder().Path(u"Part.mdl");
    // Both entries are the same file. The first pass sets one part and the second both, which
    // changes the parts of a model that has already been drawn.
    const char16_t* const parts[] = {partFile.c_str(), partFile.c_str()};
    for (u32 count : {1, 2}) {
        ModelSetPartFiles(model.get(), count, parts);
        Draw(model.get(), {0, 0.1f, 0.6f});
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const bool isReady = StartRenderer();
    // Built once and kept unchanged. An input corrupts one of them, and the file that goes with it
    // stays valid.
    static const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false),
                                 skeleton = FullModelDefinition(true), part = FullModelGeometry(true);
    ASSERT(isReady);
    FuzzOneOf({[](Bytes changes) { UseModel(FuzzCorrupt(geometry, changes), definition); },
               [](Bytes changes) { UseModel(geometry, FuzzCorrupt(definition, changes)); },
               [](Bytes changes) { UseAssembledModel(FuzzCorrupt(skeleton, changes), part); },
               [](Bytes changes) { UseAssembledModel(skeleton, FuzzCorrupt(part, changes)); }},
              data, size);
    // The next input writes other content under the same file names, and data that stayed cached
    // could hide it.
    ModelFlushCaches();
    return 0;
}
