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

// Models that can be read, but hold nonsense: built, played and drawn, alone and put together on a skeleton.

namespace {

const TestFolder& Folder() {
    static const TestFolder folder;
    return folder;
}
void Write(const char* name, Bytes geometry, Bytes definition, const char16_t* effect) {
    const auto file =
        FullModelFile({geometry.begin(), geometry.end()}, {definition.begin(), definition.end()}, {u"", u"", effect});
    Folder().Write(name, {file.begin(), file.end()});
}

bool Start() {
    constexpr u32 size = 16;
    const HGrDevice device = GrDevCreate(GR_DRIVER_DX9, 0, nullptr);
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_WIDTH, size);
    GrDevSetProfileSetting(device, GR_PROFILE_WINDOWED, GR_SETTING_HEIGHT, size);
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
    Write("Effect.mdl", FullModelGeometry(false), FullModelDefinition(false), u"");
    return true;
}

// Only the last step is really drawn: that takes most of the time.
void Draw(HModel model, std::initializer_list<f32> steps) {
    std::vector<HGrModel> list;
    for (f32 seconds : steps) {
        ModelAdvanceTime(seconds);
        list.clear();
        ModelRender(model, &list, seconds, 0);
    }
    GrDevBeginFrame(nullptr);
    GrModelsCaptureView(u32(list.size()), list.data());
    GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
    GrDevEndScene(nullptr);
}

void Model(Bytes geometry, Bytes definition) {
    Write("Model.mdl", geometry, definition, u"Effect.mdl");
    const HandlePtr<HModel> model(ModelCreate(Folder().Path(u"Model.mdl").c_str(), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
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

void Figure(Bytes skeleton, Bytes part) {
    Write("Skeleton.mdl", {}, skeleton, u"Effect.mdl");
    Write("Part.mdl", part, {}, u"");
    const HandlePtr<HModel> figure(
        ModelCreateAssembled(Folder().Path(u"Skeleton.mdl").c_str(), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    const std::u16string name = Folder().Path(u"Part.mdl");
    const char16_t* const parts[] = {name.c_str(), name.c_str()};
    for (u32 count : {1, 2}) {
        ModelSetPartFiles(figure.get(), count, parts);
        Draw(figure.get(), {0, 0.1f, 0.6f});
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const bool isReady = Start();
    static const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false),
                                 skeleton = FullModelDefinition(true), part = FullModelGeometry(true);
    ASSERT(isReady);
    FuzzOneOf({[](Bytes changes) { Model(FuzzDamage(geometry, changes), definition); },
               [](Bytes changes) { Model(geometry, FuzzDamage(definition, changes)); },
               [](Bytes changes) { Figure(FuzzDamage(skeleton, changes), part); },
               [](Bytes changes) { Figure(skeleton, FuzzDamage(part, changes)); }},
              data, size);
    ModelFlushCaches();
    return 0;
}
