#include "Base/rtl/File.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlDebug.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlEffects.h"
#include "Engine/Model/MdlImpostor.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlPreload.h"
#include "Engine/Model/MdlSeq.h"
#include "Engine/Sound/SndDev.h"
#include "Engine/Sound/SndSound.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Practice/ContentArchive.h"
#include "Practice/EffectsFile.h"
#include "Practice/Character.h"
#include "Practice/Shape.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Engine/Model/FullModel.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

#include <set>

namespace {

constexpr u32 TEXTURE = 1000, FIGURE = 1001, EFFECTS = 1002, GLOWS_RED = 5, GLOWS_BLUE = 8;
constexpr u32 UNPAINTED = 1006, NO_TEXTURE = 1007, STONE = 1005, STONE_TOP = 77, SKELETON = 1010, FAR_FIGURE = 1020,
              FIRST_PIECE = 1011, PAINTED_SLOT = 2, BORROWER = 1040, BORROWING_SKELETON = 1041, ANIMATIONS = 1042;

// Practice models in an archive, drawn on a small window.
class ModelScene : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        const CharacterStyle style{.cloth = 0x406890};
        ModelFile figure;
        figure.materials = {{TEXTURE}};
        CharacterAddSkeleton(figure);
        std::vector<ContentFile> files = {
            {{TEXTURE}, CharacterDrawAll(style)},
            {{EFFECTS}, EffectsWrite({{GLOWS_RED, 0x800000}, {GLOWS_BLUE, 0x000060}})},
        };
        for (u32 i = 0; i < std::size(CHARACTER_PARTS); ++i) {
            ModelFile piece;
            piece.materials = figure.materials;
            piece.meshes = CharacterMakePart(CHARACTER_PARTS[i], style, true);
            files.push_back({{FIRST_PIECE + i}, ModelWrite(piece), 2});
            figure.meshes.insert(figure.meshes.end(), piece.meshes.begin(), piece.meshes.end());
        }
        files.push_back({{FIGURE}, ModelWrite(figure), 2});
        ModelMesh flag;
        ShapeAddRound(flag, 0, {{{20, 0, -60}, 9, 2}, {{20, 0, -36}, 9, 2}}, {}, 8, 0);
        figure.meshes.push_back(flag);
        figure.pictureFrom = 800;
        figure.radius = 46;                      // large enough for large pictures
        figure.materials = {{.texture = TEXTURE, .slot = PAINTED_SLOT + 1}};
        files.push_back({{FAR_FIGURE, FAR_FIGURE + 1}, ModelWrite(figure), 2});
        ModelFile stone;                          // stands still, and is worth a picture
        stone.materials = {{TEXTURE}};
        stone.bones = {{{0, 0, 0}}};
        stone.sequences = {{1, 0, {}}};
        stone.locations = {{STONE_TOP, {0, 0, -30}, 0}};
        stone.pictureFrom = 800;
        stone.meshes.resize(1);
        ShapeAddRound(stone.meshes[0], 0, {{{0, 0, -28}, 8, 8}, {{0, 0, 0}, 9, 9}}, {}, 12, 2);
        files.push_back({{STONE}, ModelWrite(stone), 2});
        stone.materials = {{NO_TEXTURE}};
        files.push_back({{UNPAINTED}, ModelWrite(stone), 2});
        ModelFile lender = figure;
        figure.pictureFrom = 0;
        figure.sequences.resize(1);
        figure.animations = {ANIMATIONS};
        files.push_back({{BORROWER}, ModelWritePacked(figure)});
        figure.meshes.clear();
        lender.meshes.clear();
        figure.isForParts = lender.isForParts = true;
        files.push_back({{BORROWING_SKELETON}, ModelWritePacked(figure)});
        files.push_back({{ANIMATIONS}, ModelWritePacked(lender)});
        files.push_back({{SKELETON}, ModelWrite(lender), 2});
        const std::u16string path = folder.Path(u"Models.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());

        sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1));
        GrLightSetAmbient(sun.get(), 0xFF606878, 1);
        GrLightSetDirection(sun.get(), Vec3Normalize({0.4f, -0.6f, 0.7f}), false);
        GrLightEnable(sun.get());
    }
    void TearDown() override {
        sun.reset();
        geometry = {};
        ModelFlushCaches();
    }

    u32 DrawFrame(HModel model, f32 seconds) {
        ModelAdvanceTime(seconds);
        std::vector<HGrModel> list;
        ModelRender(model, &list, seconds, 0);
        Begin();
        GrModelsCaptureView(u32(list.size()), list.data());
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
        return u32(list.size());
    }
    // Its textures come from the disk when they like; then it fades in.
    void WaitFor(HModel model) {
        for (u32 i = 0; i < 100 && DrawFrame(model, 0) == 0; ++i) {
            WaitForThreads();
            ModelAdvanceTime(0.02f);              // at the first moment of its fading in nothing is seen yet
        }
        ModelAdvanceTime(1);
        DrawFrame(model, 0);
    }
    void Show(HModel model, f32 seconds, const std::string& name) {
        const Vec3 eye{35, 75, -50}, target{0, 0, -36};
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        WaitFor(model);
        DrawFrame(model, seconds);
        Capture("Model-" + name);
    }
    void UseMaterialFile(u32 model, u32 material) {
        geometry = MdlLoadModelFile(FileIdToName(model), MDL_WANT_GEOMETRY).geometry;
        geometry->programNames = {FileIdToName(material).text};
        geometry->programStages = {{0, 0, MDL_BLIT_NONE}};
        geometry->programs.assign(1, {.stageCount = 1});
        geometry->geosets[0].material = u32(geometry->materials.size());
    }
    bool IsDrawnAt(f32 x, f32 y) const { return !Near(At(x, y), 0x203040); }

    TestFolder folder;
    HandlePtr<HArchive> archive;
    HandlePtr<HGrLight> sun;
    MdlRef<ModelGeometry> geometry;
};

}  // namespace

TEST_F(ModelScene, AFigureStandsAndRuns) {
    HandlePtr<HModel> model(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    ASSERT_TRUE(ModelIsLoaded(model.get()));
    ModelPlaySequenceById(model.get(), CHARACTER_IDLE, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.5f, "Idle");
    const std::vector<u32> standing = pixels;
    EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << "its chest";
    EXPECT_FALSE(IsDrawnAt(0, 0.95f)) << "above its head";
    ModelPlaySequenceById(model.get(), CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.15f, "Run");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));
    EXPECT_NE(pixels, standing);
}

// Whatever comes while it flinches, and whenever
TEST_F(ModelScene, AFigureThatIsHitMovesOnSmoothly) {
    constexpr u32 hurt = IAgentView::SeqAppendLetter(0x338019B5, 'u'), hand = 0x5F19EA9B;
    constexpr f32 frame = 0.005f, step = 0.03f;
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    u32 count, flinch;
    ModelFindSequence(model.get(), hurt, count, flinch);
    ASSERT_EQ(count, 1u);
    f32 longest = 0;
    for (f32 hitAt = 0; hitAt < 0.3f; hitAt += step)
        for (f32 changeAt = 0; changeAt < 0.3f; changeAt += step) {
            ModelPlaySequenceById(model.get(), CHARACTER_IDLE, MODEL_SEQ_NO_BLEND);
            std::vector<Vec3> hands;
            for (f32 time = 0; time < 0.8f; time += frame) {
                const auto isNow = [&](f32 moment) { return time <= moment && moment < time + frame; };
                if (time == 0 || isNow(hitAt + changeAt))
                    ModelPlaySequenceById(model.get(), time == 0 ? CHARACTER_RUN : CHARACTER_IDLE, 0);
                if (isNow(hitAt))
                    ModelPlaySequenceSegment(model.get(), flinch, 0, 0.4f, 0.1f, 0.3f, 0.8f);
                std::vector<HGrModel> list;
                ModelRender(model.get(), &list, frame, 0);
                ModelFindLocations(model.get(), hand, hands);
                if (hands.size() > 1)
                    longest = std::max(longest, Vec3Length(hands.back() - hands[hands.size() - 2]));
            }
        }
    EXPECT_LT(longest, 12) << "of its hand in a frame: what it leaves behind shows half at most";
}

TEST_F(ModelScene, EffectsAndAlphaChangeTheLook) {
    const DelayedFile effects(EFFECTS);
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    HandlePtr<HModel> model(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    ModelAddEffect(model.get(), GLOWS_RED);       // in vain, as nobody knows yet what that is
    ModelRemoveEffect(model.get(), GLOWS_RED);
    effects.Arrive();
    constexpr f32 x = 0, y = 0.2f;
    auto channel = [&](u32 shift) { return int(At(x, y) >> shift & 0xFF); };
    Show(model.get(), 0, "Plain");
    const int red = channel(16), blue = channel(0);

    ModelAddEffect(model.get(), GLOWS_RED);
    Show(model.get(), 0, "Effect");
    EXPECT_GT(channel(16), red + 0x60);
    EXPECT_NEAR(channel(0), blue, 4);
    ModelAddEffect(model.get(), GLOWS_BLUE);
    ModelAddEffect(model.get(), 200);             // not in the file: changes nothing
    Show(model.get(), 0, "Effects");
    EXPECT_GT(channel(16), red + 0x60);
    EXPECT_GT(channel(0), blue + 0x40);
    ModelRemoveEffect(model.get(), GLOWS_BLUE);
    ModelRemoveEffect(model.get(), GLOWS_RED);
    Show(model.get(), 0, "Effect-Gone");
    EXPECT_NEAR(channel(16), red, 4);

    ModelSetAlpha(model.get(), 128);
    Show(model.get(), 0, "Translucent");
    EXPECT_NEAR(channel(0), (blue + 0x40) / 2, 8) << "half of the background";
}

TEST_F(ModelScene, WhatStandsStillTakesItsColors) {
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    WaitFor(stone.get());
    auto isStill = [&] {
        return !(ModelRender(stone.get(), nullptr, 0, 0) & MDL_INST_CHANGING & ~u32(MDL_INST_IMPOSTOR));
    };
    EXPECT_TRUE(isStill());
    ModelSetEffectParam(stone.get(), MODEL_PARAM_COLOR, {1, 0, 0, 0});
    std::vector<HGrModel> list;
    ModelRender(stone.get(), &list, 0, 0);
    ASSERT_EQ(list.size(), 1u);
    EXPECT_EQ(GrModelGet(list[0])->At(0).color, 0xFFFF0000);
    ModelAddEffect(stone.get(), GLOWS_RED);
    DrawFrame(stone.get(), 0);
    EXPECT_TRUE(isStill());
}

TEST_F(ModelScene, PartsOnASkeletonLookLikeOneFile) {
    HandlePtr<HModel> whole(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    HandlePtr<HModel> dressed(ModelCreateAssembled(FileIdToName(SKELETON), {0, 0, 0}, 0));
    const u32 parts[] = {FIRST_PIECE,     FIRST_PIECE + 1, FIRST_PIECE + 2,
                         FIRST_PIECE + 3, FIRST_PIECE + 4, FIRST_PIECE + 5};
    ModelSetPartFileIds(dressed.get(), 6, parts);
    ASSERT_TRUE(ModelIsLoaded(dressed.get()));
    std::vector<u32> first;
    for (HModel model : {whole.get(), dressed.get()}) {
        ModelPlaySequenceById(model, CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
        Show(model, 0.15f, model == whole.get() ? "Whole" : "Dressed");
        if (first.empty())
            first = pixels;
    }
    u32 differences = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        differences += pixels[i] != first[i];
    EXPECT_LT(differences, 20u) << "where two surfaces meet, another one may win";

    ModelSetPartFileIds(dressed.get(), 1, parts + 2);
    Show(dressed.get(), 0, "Half-Dressed");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));
    EXPECT_FALSE(IsDrawnAt(0, -0.4f)) << "its legs";
}

// What stands in for a model becomes the model, with all that was done to it meanwhile.
TEST_F(ModelScene, AModelMayComeBeforeItsFile) {
    const u32 parts[] = {FIRST_PIECE, FIRST_PIECE + 1, FIRST_PIECE + 2, FIRST_PIECE + 3};
    struct { const char* name; std::vector<u32> late; u32 figure, skeleton; } cases[] = {
        {"Figure", {FIGURE}, FIGURE, 0},
        {"Skeleton", {SKELETON}, 0, SKELETON},
        {"Part", {FIRST_PIECE + 2}, 0, SKELETON},
        {"Parts", {FIRST_PIECE + 1, SKELETON, FIRST_PIECE + 2}, 0, SKELETON},
        {"Animation", {ANIMATIONS}, BORROWER, 0},
        {"Part-Animation", {ANIMATIONS, FIRST_PIECE + 2}, 0, BORROWING_SKELETON},
    };
    for (const auto& c : cases) {
        const auto make = [&] {
            HandlePtr<HModel> model(c.skeleton ? ModelCreateAssembled(FileIdToName(c.skeleton), {}, 0)
                                               : ModelCreate(FileIdToName(c.figure), {}, 0));
            if (c.skeleton)
                ModelSetPartFileIds(model.get(), std::size(parts), parts);
            ModelPlaySequenceById(model.get(), CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
            ModelSetAlpha(model.get(), 200);
            return model;
        };
        std::vector<DelayedFile> files(c.late.begin(), c.late.end());
        HandlePtr<HModel> late = make();
        Show(late.get(), 0, std::string("Late-") + c.name + "-Before");
        const std::vector<u32> before = pixels;
        for (const DelayedFile& file : files)
            file.Arrive();
        EXPECT_TRUE(ModelIsLoaded(late.get())) << c.name;
        Show(late.get(), 0.15f, std::string("Late-") + c.name);
        const std::vector<u32> shown = pixels;
        late.reset();
        Show(make().get(), 0.15f, "Late-Whole");
        EXPECT_TRUE(before != pixels) << c.name;
        EXPECT_TRUE(shown == pixels) << c.name;
    }
}

// The download of what one has left behind holds up nothing.
TEST_F(ModelScene, AModelThatIsGoneIsNotAwaited) {
    const DelayedFile late(FIGURE);
    HandlePtr<HModel> first(ModelCreate(FileIdToName(FIGURE), {}, 0)), last(ModelCreate(FileIdToName(FIGURE), {}, 0));
    first.reset();
    EXPECT_TRUE(FileGetPriority(FIGURE));
    last.reset();
    EXPECT_FALSE(FileGetPriority(FIGURE));
}

// Else who has fallen would fall again. What it was to play, and couldn't, begins.
TEST_F(ModelScene, AModelGoesOnWhenItGetsFurtherAnimations) {
    constexpr f32 passed = 0.7f;
    const DelayedFile animations(ANIMATIONS);
    const auto create = [] { return HandlePtr<HModel>(ModelCreate(FileIdToName(BORROWER), {}, 0)); };
    const HandlePtr<HModel> first = create(), second = create();
    std::vector<u32> own;
    ModelGetSequenceIds(first.get(), own);
    ASSERT_EQ(own.size(), 1u);
    ModelPlaySequenceById(first.get(), own[0], MODEL_SEQ_HOLD);
    ModelPlayFirstSequence(second.get(), std::array{CHARACTER_RUN, own[0]}, 0);
    for (const auto& model : {first.get(), second.get()})
        ModelRender(model, nullptr, passed, 0);
    const u32 before = ModelGetRepertoire(first.get());
    animations.Arrive();
    EXPECT_NE(ModelGetRepertoire(first.get()), before);
    const MdlSequenceState &goesOn = MdlGet(first.get())->primary, &begins = MdlGet(second.get())->primary;
    EXPECT_EQ(goesOn.sequence->id, own[0]);
    EXPECT_EQ(goesOn.time - goesOn.sequence->start, MdlSecondsToTicks(passed));
    EXPECT_EQ(begins.sequence->id, CHARACTER_RUN);
    EXPECT_EQ(begins.time, begins.sequence->start);
}

// The next model can open a file before it is told that this has come, or while it is being read.
TEST_F(ModelScene, AModelGetsWhatAnotherHasOpened) {
    const auto create = [](u32 flags) { return HandlePtr<HModel>(ModelCreate(FileIdToName(BORROWER), {}, flags)); };
    const auto count = [](const HandlePtr<HModel>& model) { return MdlGet(model.get())->repertoire->sequences.size(); };
    {
        const DelayedFile animations(ANIMATIONS), other(STONE);
        const HandlePtr<HModel> first = create(0), stone(ModelCreate(FileIdToName(STONE), {}, 0));
        other.Write();
        animations.Write();
        const MdlLoaded next = MdlLoadModelFile(FileIdToName(ANIMATIONS), MDL_WANT_DEFINITION);
        while (FileNotifyArrivals()) {}
        EXPECT_GT(count(first), 1u);
    }
    ModelFlushCaches();
    ModelEnableAsyncLoading(true);
    const HandlePtr<HModel> first = create(MODEL_LOAD_ASYNC), second = create(0);
    ModelEnableAsyncLoading(false);
    while (FileNotifyArrivals()) {}
    EXPECT_TRUE(ModelIsLoaded(first.get()));
    EXPECT_EQ(count(first), count(second));
}

// A rider, a load or a lamp
TEST_F(ModelScene, WhatAModelCarriesMayComeAfterIt) {
    constexpr u32 BEARER = 1050, RIDER = 1051;
    const auto write = [](u32 file, const char16_t* rider) {
        const std::vector<u8> bytes =
            FullModelFile(FullModelGeometry(false), FullModelDefinition(false), {u"", u"", rider});
        const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, MDL_STREAM_BLOATED_MODEL, ExeFileWrite));
        FileWrite(out.get(), bytes.data(), u32(bytes.size()));
    };
    write(BEARER, FileIdToName(RIDER));
    write(RIDER, u"");
    const DelayedFile rider(RIDER), other(STONE);
    const HandlePtr<HModel> bearer(ModelCreate(FileIdToName(BEARER), {}, 0));
    ASSERT_TRUE(ModelIsLoaded(bearer.get()));
    for (const DelayedFile* file : {&other, &rider}) {
        EXPECT_EQ(MdlGet(bearer.get())->childCount, 0u);
        file->Arrive();
    }
    EXPECT_EQ(MdlGet(bearer.get())->childCount, 1u);
}

// In a town a quiet creature that burns still crackles. What is only loaded ahead stands nowhere.
TEST_F(ModelScene, EffectsAreHeardOnlyWhereTheyAreSeen) {
    constexpr u32 BURNING = 1052, FIRE = 1053;
    constexpr u32 CRACKLE = 1054;               // isn't there yet, so that the sound can't be over before one looks
    for (const auto& [file, effect] : {std::pair{BURNING, FIRE}, {FIRE, 0u}}) {
        const std::vector<u8> bytes =
            FullModelFile(FullModelGeometry(false), FullModelDefinition(false),
                          {u"", std::u16string(FileIdToName(CRACKLE)), effect ? FileIdToName(effect) : u""});
        const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, MDL_STREAM_BLOATED_MODEL, ExeFileWrite));
        FileWrite(out.get(), bytes.data(), u32(bytes.size()));
    }
    SndDevSetLoopback(true);
    SndInit(1);
    for (u32 tries = 0; tries < 100 && !ModelPreload(FileIdToName(BURNING)); ++tries)
        WaitForThreads();
    EXPECT_TRUE(MdlIsCached(FileIdToName(BURNING), MDL_WANT_GEOMETRY));
    EXPECT_EQ(SndSoundsCount().waiting, 0u);
    {
        const HandlePtr<HModel> creature(ModelCreate(FileIdToName(BURNING), {0, 0, 0}, MODEL_SILENT));
        EXPECT_EQ(SndSoundsCount().waiting, 1u);
    }
    SndShutdown();
    SndDevSetLoopback(false);
}

// Some materials are files of their own.
TEST_F(ModelScene, AMaterialMayComeAfterItsModel) {
    constexpr u32 MATERIAL = 1030;
    const std::vector<u8> data = GrMaterialWriteData({.textureCount = 1, .layers = {{.texture = 0}}});
    FileWrite(HandlePtr<HFile>(FileOpenId(MATERIAL, ExeFileWrite)).get(), data.data(), u32(data.size()));
    UseMaterialFile(STONE, MATERIAL);
    const auto draw = [&](HModel model, const std::string& name) {
        Show(model, 0, "Material-" + name);
        return pixels;
    };
    for (u32 flags : {0u, u32(MODEL_SHOW_AT_ONCE)}) {
        const auto create = [&] { return HandlePtr<HModel>(ModelCreate(FileIdToName(STONE), {}, flags)); };
        const std::vector<u32> whole = draw(create().get(), "Whole");
        EXPECT_FALSE(Near(whole[SIZE * SIZE / 2 + SIZE / 2], 0x203040)) << "it is drawn";
        MdlMaterialCacheFlush();
        const DelayedFile file(MATERIAL);
        const HandlePtr<HModel> first = create(), second = create();
        EXPECT_FALSE(ModelIsFileMissing(first.get())) << "its size and its sequences are known";
        EXPECT_TRUE(draw(first.get(), "Late-Before") != whole);
        file.Arrive();
        EXPECT_TRUE(draw(first.get(), "Late") == whole);
        EXPECT_TRUE(draw(second.get(), "Late-Second") == whole);
    }
}

TEST_F(ModelScene, ADamagedMaterialHidesOnlyWhatItCovers) {
    constexpr u32 DAMAGED = 1031;
    FileWrite(HandlePtr<HFile>(FileOpenId(DAMAGED, ExeFileWrite)).get(), "AMAT", 4);
    UseMaterialFile(FIGURE, DAMAGED);
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(FIGURE), {}, 0));
    ModelPlaySequenceById(model.get(), CHARACTER_IDLE, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.5f, "Damaged-Material");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << "its chest";
}

// Then the effect is seen as soon as it has come.
TEST_F(ModelScene, AModelStaysAsItIsWhileItsEffectHasNoMaterialYet) {
    constexpr u32 MATERIAL = 1030, GLOWING = 1031;
    for (const auto& [file, add] : {std::pair(MATERIAL, 0u), {GLOWING, 3u}}) {
        const std::vector<u8> data =
            GrMaterialWriteData({.textureCount = 1, .layers = {{.texture = 0}, {.op = add, .texture = 0}}});
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), data.data(), u32(data.size()));
    }
    const std::vector<u8> effects = EffectsWrite({{GLOWS_RED, 0x800000}}, {{MATERIAL, GLOWING}});
    FileWrite(HandlePtr<HFile>(FileOpenId(EFFECTS, ExeFileWrite)).get(), effects.data(), u32(effects.size()));
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    UseMaterialFile(STONE, MATERIAL);
    const DelayedFile late(GLOWING);
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
    const auto draw = [&](const std::string& name) {
        Show(model.get(), 0, "Material-" + name);
        return pixels;
    };
    const std::vector<u32> plain = draw("Plain");
    EXPECT_FALSE(Near(plain[SIZE * SIZE / 2 + SIZE / 2], 0x203040)) << "it is drawn";
    ModelAddEffect(model.get(), GLOWS_RED);
    EXPECT_TRUE(draw("Glowing-Late") == plain);
    late.Arrive();
    for (u32 i = 0; i < 5'000 && MdlGet(model.get())->state & MDL_STATE_MATERIAL_PENDING; ++i) {
        WaitForThreads();                         // until it is read
        DrawFrame(model.get(), 0);
    }
    EXPECT_TRUE(draw("Glowing") != plain);
}

// Each kind has a list of its own. The keys lie at 0 and 100; in the middle of them it is all the same colour.
TEST_F(ModelScene, AShaderGetsTheConstantsThatItsModelAnimates) {
    constexpr u32 MATERIAL = 1030, TRACK = 7;
    GrMatWritePass pass;
    pass.stages = {{}};
    pass.words = {0};
    pass.pixel = {"ps_1_1\n mov r0, c0", {{"ModelSceneTint", 0, 1}}};
    const std::vector<u8> data =
        GrMaterialWriteData({.textureCount = 1, .layers = {{.texture = 0}}, .techniques = {{"low", {pass}}}});
    FileWrite(HandlePtr<HFile>(FileOpenId(MATERIAL, ExeFileWrite)).get(), data.data(), u32(data.size()));
    UseMaterialFile(STONE, MATERIAL);
    geometry->programs[0].constantCount = 1;

    const MdlRef<ModelDefinition> definition = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_DEFINITION).definition;
    auto file = std::make_shared<MdlDefinitionFile>(*definition->file);
    const auto add = [&](auto& tracks, auto from, auto to) { tracks.push_back({{{0, 100}, {from, to}}, TRACK}); };
    add(file->floatTracks, 0.25f, 0.75f);
    add(file->byteTracks, u8(64), u8(192));
    add(file->vectorTracks, Vec4{0.25f, 1, 0, 1}, Vec4{0.75f, 1, 0, 1});
    add(file->colorTracks, Color32::FromArgb(0xFF40FF00), Color32::FromArgb(0xFFC0FF00));
    definition->file = file;
    const struct { u32 flags, color; } cases[] = {{MDL_CONST_SCALAR, 0x808080},
                                                  {MDL_CONST_SCALAR | MDL_CONST_BYTES, 0x808080},
                                                  {0, 0x80FF00},
                                                  {MDL_CONST_BYTES, 0x80FF00}};
    for (const auto& c : cases) {
        geometry->constants = {{c.flags | MDL_CONST_SEQUENCE_TIME, TRACK, 0, "ModelSceneTint", 0}};
        MdlMaterialCacheFlush();
        const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
        MdlGet(model.get())->primary.time = 50;
        Show(model.get(), 0, "Constant");
        EXPECT_TRUE(Near(At(0, -0.4f), c.color)) << c.flags << std::hex << " " << At(0, -0.4f);
    }
}

// A scene can have other materials than the one before, of which a model may still be there.
TEST_F(ModelScene, AlternativeMaterialsAreOnlyForNewModels) {
    const auto look = [&] {
        const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, MODEL_SHOW_AT_ONCE));
        Show(model.get(), 0, "Alternative");
        return pixels;
    };
    ModelSetAltMaterials(true);
    const std::vector<u32> alternative = look();
    ModelSetAltMaterials(false);
    const HandlePtr<HModel> old(ModelCreate(FileIdToName(STONE), {}, MODEL_SHOW_AT_ONCE));
    EXPECT_TRUE(look() != alternative);
    ModelSetAltMaterials(true);
    EXPECT_TRUE(look() == alternative);
    ModelSetAltMaterials(false);
}

TEST_F(ModelScene, FarModelsArePicturesOfThemselves) {
    ImpostorSystemInit();
    ASSERT_TRUE(ImpostorsAvailable());
    struct Spot { f32 x, y, size; };
    auto draw = [&](HModel model, const std::string& name) {
        const Vec3 eye{320, 780, -205}, target{0, 0, -36};
        LookAt(eye, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 0.5f, 1, 2000);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        WaitFor(model);
        Capture("Far-" + name);
        Spot spot{};
        for (u32 i = 0; i < pixels.size(); ++i)
            if (!Near(pixels[i], 0x203040)) {
                spot.x += f32(i % SIZE);
                spot.y += f32(i / SIZE);
                ++spot.size;
            }
        return Spot{spot.x / spot.size, spot.y / spot.size, spot.size};
    };
    // The flag in its one hand makes it uneven.
    for (const Vec3& forward : {Vec3{0, 1, 0}, Vec3{0, -1, 0}, Vec3{-1, 0, 0}}) {
        HandlePtr<HModel> model(ModelCreate(FileIdToName(FAR_FIGURE), {0, 0, 0}, 0));
        ModelSetPositionForward(model.get(), {0, 0, 0}, forward);
        ModelSuppressImpostors(true);
        const Spot whole = draw(model.get(), "Model");
        const std::vector<u32> before = pixels;
        ModelSuppressImpostors(false);
        const Spot picture = draw(model.get(), "Picture");
        EXPECT_NE(pixels, before);
        EXPECT_NEAR(picture.x, whole.x, 1.5f);
        EXPECT_NEAR(picture.y, whole.y, 2);
        EXPECT_NEAR(picture.size / whole.size, 1.2f, 0.3f);
        const std::vector<u32> asPicture = pixels;
        HostD3dFail("Present", D3DERR_DEVICELOST, 1);       // it forgets what was drawn
        draw(model.get(), "Picture-Again");
        EXPECT_EQ(pixels, asPicture);
        ModelSuppressImpostors(true);
        draw(model.get(), "Model-Again");
        EXPECT_EQ(pixels, before);
        ModelSuppressImpostors(false);

        // Another one has been painted by its owner.
        const HandlePtr<HModel> painted(ModelCreate(FileIdToName(FAR_FIGURE), {0, 0, 0}, 0));
        ModelSetPositionForward(painted.get(), {0, 0, 0}, forward);
        const HandlePtr<HGrTexture> texture(ModelGetTexture(painted.get(), PAINTED_SLOT, nullptr));
        GrTextureAdjust(texture.get(), 0, 1, PI, 1, 1);
        draw(painted.get(), "Painted");
        EXPECT_NE(pixels, asPicture);
        draw(model.get(), "Picture");
        EXPECT_EQ(pixels, asPicture);
    }
    ImpostorSystemShutdown();
}

TEST_F(ModelScene, WhatGlowsAddsItsLightFromAfarToo) {
    constexpr u8 sky = 0x40;
    for (u32 op : {GR_BLEND_ADD, GR_BLEND_ADD_BY_ALPHA}) {
        geometry = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_GEOMETRY).geometry;
        geometry->stages[0].op = op;
        geometry->stages[0].flags = 0;
        ImpostorSystemInit();
        {
            const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
            const Vec3 eye{320, 780, -205}, target{0, 0, -14};
            LookAt(eye, target);
            GrTransIdentity(GR_TRANS_PROJECTION);
            GrTransPerspective(GR_TRANS_PROJECTION, 0.1f, 1, 2000);
            ModelViewChanged(eye, Vec3Normalize(target - eye));
            const auto look = [&](const char* name) {
                WaitFor(model.get());
                Capture(name);
                return Color32::FromArgb(At(0, 0.1f));
            };
            const Color32 far = look("Glow-Far");
            ModelSuppressImpostors(true);
            const Color32 near = look("Glow");
            ModelSuppressImpostors(false);
            EXPECT_GT(near.b, sky + 60);
            EXPECT_NEAR(far.b, near.b, 12);
            EXPECT_NEAR(far.r, near.r, 12);
        }
        ImpostorSystemShutdown();
        ModelFlushCaches();
    }
}

// They follow the daylight, one in each frame.
TEST_F(ModelScene, FarModelsAreAsDarkAsNearOnes) {
    ImpostorSystemInit();
    const Vec3 eye{0, 1500, -205}, target{0, 0, -14};
    std::vector<HandlePtr<HModel>> stones;        // each with a picture of its own
    for (u32 i = 0; i < 3; ++i) {
        const Vec3 position{30 * f32(i) - 30, 0, 0};
        stones.emplace_back(ModelCreate(FileIdToName(STONE), position, MODEL_SHOW_AT_ONCE));
        ModelSetPositionForward(stones[i].get(), position, {std::sin(f32(i)), std::cos(f32(i)), 0});
    }
    const auto look = [&] {
        LookAt(eye, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 0.06f, 1, 4000);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        ModelAdvanceTime(0.02f);
        std::vector<HGrModel> list;
        for (const auto& stone : stones)
            ModelRender(stone.get(), &list, 0, 0);
        Begin();
        GrModelsCaptureView(u32(list.size()), list.data());
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
        Capture("Far-Stones");
        std::vector<u32> brightness;
        for (f32 x : {-0.65f, 0.f, 0.65f})
            brightness.push_back(At(x, 0) >> 8 & 0xFF);
        return brightness;
    };
    for (u32 frame = 0; frame < 100; ++frame) {
        WaitForThreads();
        look();
    }
    const std::vector<u32> bright = look();
    GrLightSetDiffuse(sun.get(), 0, 0);
    GrLightSetAmbient(sun.get(), 0, 0);
    for (size_t darker = 1; darker <= stones.size(); ++darker) {
        const std::vector<u32> now = look();
        size_t count = 0;
        for (size_t i = 0; i < now.size(); ++i)
            count += now[i] + 20 < bright[i];
        EXPECT_EQ(count, darker);
    }
    stones.clear();
    ImpostorSystemShutdown();
}

// For the picture, the file of effects names a material that mixes nothing into the colours and keeps their alpha.
TEST_F(ModelScene, GlassIsAsClearFromAfarWhenItsMaterialIsAFile) {
    constexpr u32 GLASS = 1030, OF_PICTURE = 1031, pictureEffect = 2, blended = 6, afterSolids = 8, translucent = 0x180;
    const auto write = [](u32 file, const void* bytes, size_t size) {
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), bytes, u32(size));
    };
    const std::vector<u32> texels(64, 0x80FF8000);
    const u8* level = reinterpret_cast<const u8*>(texels.data());
    TArray<u8> texture;
    ASSERT_TRUE(GrImageSaveMemory(texture, "dds", &level, nullptr, IMG_ARGB_8888, {8, 8}, 1));
    write(TEXTURE, texture.Data(), texture.Count());
    GrMatWriteDesc glass{.textureCount = 1, .layers = {{.op = blended, .texture = 0}}};
    glass.sortOrder = afterSolids;
    glass.flags = translucent;
    GrMatWritePass pass;
    pass.stages = {{}};
    pass.words = {0};
    pass.pixel = {"ps_1_1\n tex t0\n mov r0, t0", {}};
    const std::vector<u8> near = GrMaterialWriteData(glass),
                          effects = EffectsWrite({{pictureEffect, 0}}, {{GLASS, OF_PICTURE}}),
                          far = GrMaterialWriteData(
                              {.textureCount = 1, .layers = {{.texture = 0}}, .techniques = {{"low", {pass}}}});
    write(GLASS, near.data(), near.size());
    write(OF_PICTURE, far.data(), far.size());
    write(EFFECTS, effects.data(), effects.size());
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    UseMaterialFile(STONE, GLASS);
    geometry->materials.clear();
    geometry->geosets[0].material = 0;

    ImpostorSystemInit();
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
    const auto look = [&](const char* name) {
        const Vec3 eye{320, 780, -205}, target{0, 0, -14};
        LookAt(eye, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 0.1f, 1, 2000);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        WaitFor(model.get());
        Capture(name);
        return At(0, 0);
    };
    ModelSuppressImpostors(true);
    EXPECT_TRUE(Near(look("Glass"), 0x905820));
    const std::vector<u32> whole = pixels;
    ModelSuppressImpostors(false);
    const DelayedFile late(OF_PICTURE);
    EXPECT_FALSE(Near(look("Glass-Far-Late"), 0x905820));
    EXPECT_EQ(GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME), 1u) << "only the picture, which stays as it is";
    late.Arrive();
    DrawFrame(model.get(), 0);
    WaitForThreads();                             // until it is read
    EXPECT_TRUE(Near(look("Glass-Far"), 0x905820));
    EXPECT_NE(pixels, whole);
    ImpostorSystemShutdown();
}

// The water draws its reflection first, with the detail that the picture has.
TEST_F(ModelScene, WhatIsReflectedIsWholeFromNearby) {
    ImpostorSystemInit();
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    std::vector<HGrModel> whole, shown;
    ModelSuppressImpostors(true);
    ModelRender(model.get(), &whole, 0, 0);
    ModelSuppressImpostors(false);
    for (f32 distance : {1200.f, 100.f}) {
        ModelViewChanged({0, distance, 0}, {0, -1, 0});
        for (u32 frame = 0; frame < 20; ++frame) {
            ModelAdvanceTime(0.1f);
            for (u32 flags : {u32(MODEL_DRAW_KEEP_DETAIL), 0u}) {
                shown.clear();
                ModelRender(model.get(), &shown, 0.1f, flags);
            }
        }
        EXPECT_EQ(shown == whole, distance < 800) << distance;
    }
    DrawFrame(model.get(), 0);
    ImpostorSystemShutdown();
}

// There is room for 224 of them, and these figures have 256 sides to show.
TEST_F(ModelScene, PicturesOfOtherSidesMakeRoom) {
    ImpostorSystemInit();
    std::vector<HandlePtr<HModel>> models;
    for (u32 i = 0; i < 8; ++i)
        for (f32 angle = 0.4f; angle < 6.2f; angle += 0.785f) {
            const Vec3 position{f32(i) * 60, angle * 50, 0};
            models.emplace_back(
                ModelCreate(FileIdToName(FAR_FIGURE + i / 2 % 2), position, i % 2 ? u32(MODEL_PLAIN_LIGHT) : 0));
            ModelSetPositionForward(models.back().get(), position, {std::sin(angle), std::cos(angle), 0});
        }
    const Vec3 target{200, 150, 0};
    for (f32 angle = 0; angle < 6.2f; angle += 0.3f) {       // once around them all
        const Vec3 eye = target + Vec3{1500 * std::sin(angle), 1500 * std::cos(angle), -400};
        LookAt(eye, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 0.5f, 1, 4000);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        std::vector<HGrModel> list;
        auto collect = [&] {
            list.clear();
            for (const auto& model : models)
                ModelRender(model.get(), &list, 0, 0);
            return std::set(list.begin(), list.end());
        };
        for (u32 frame = 0; frame < 10; ++frame) {
            ModelAdvanceTime(0.6f);
            collect();
            Begin();
            GrModelsCaptureView(u32(list.size()), list.data());
            GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
        }
        const std::set<HGrModel> shown = collect();
        ModelSuppressImpostors(true);
        const std::set<HGrModel> whole = collect();
        ModelSuppressImpostors(false);
        EXPECT_EQ(shown.size(), models.size());
        EXPECT_TRUE(std::ranges::none_of(shown, [&](HGrModel model) { return whole.contains(model); })) << angle;
    }
    Capture("Crowd");
    models.clear();
    ImpostorSystemShutdown();
}

TEST_F(ModelScene, DebugDisplays) {
    HandlePtr<HModel> model(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    Show(model.get(), 0, "Plain");
    const std::vector<u32> plain = pixels;
    ModelSetMaterialMode(model.get(), MODEL_MATERIALS_PART_COUNT);      // more than 5
    Show(model.get(), 0, "Part-Count");
    EXPECT_EQ(At(0, 0.2f) & 0xFF, 0u);
    EXPECT_GT(At(0, 0.2f) >> 8 & 0xFF, 0x80u);
    ModelSetMaterialMode(model.get(), MODEL_MATERIALS_MIP_LEVELS);
    Show(model.get(), 0, "Mip-Levels");
    EXPECT_NE(pixels, plain);
    ModelSetMaterialMode(model.get(), MODEL_MATERIALS_NORMAL);
    Show(model.get(), 0, "Plain");
    EXPECT_EQ(pixels, plain);

    EXPECT_TRUE(ModelSetDebugOverlay(model.get(), MODEL_OVERLAY_SIZE));
    Show(model.get(), 0, "Size");
    EXPECT_NE(pixels, plain);
    EXPECT_TRUE(ModelSetDebugOverlay(model.get(), MODEL_OVERLAY_SHAPES)) << "it has none";
    EXPECT_FALSE(ModelSetDebugOverlay(model.get(), MODEL_OVERLAY_NONE));
    Show(model.get(), 0, "Plain");
    EXPECT_EQ(pixels, plain);
}

// A mark that turns over somebody's head turns on, whatever he begins to do.
TEST_F(ModelScene, WhatHangsFromAModelKeepsItsOwnLoop) {
    const HandlePtr<HModel> bearer(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, 0));
    const HandlePtr<HModel> mark(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    ModelAttach(bearer.get(), MODEL_AT_MIDDLE, mark.get(), 0);
    MdlGet(mark.get())->primary.time = 7;
    for (u32 sequence : {CHARACTER_RUN, CHARACTER_IDLE}) {
        ModelPlaySequenceById(bearer.get(), sequence, 0);
        EXPECT_EQ(MdlGet(mark.get())->primary.time, 7);
    }
}

TEST_F(ModelScene, WhatHangsFromAModelStaysThere) {
    HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    Show(stone.get(), 0, "Stone");
    EXPECT_FALSE(IsDrawnAt(0, 0.2f));
    {
        const HandlePtr<HModel> other(ModelCreate(FileIdToName(STONE), {500, 0, 0}, 0));
        ModelAttach(stone.get(), STONE_TOP, other.get(), 0);
        ModelAttach(stone.get(), STONE_TOP + 1, other.get(), 0);        // no such place
    }
    for (u32 i = 0; i < 3; ++i) {                 // both stand still: neither may be left out
        Show(stone.get(), 0.1f, "Stones");
        EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << i;
        EXPECT_EQ(DrawFrame(stone.get(), 0), 2u);
    }
    ModelSetAlpha(stone.get(), 0);
    DrawFrame(stone.get(), 0);
    EXPECT_EQ(DrawFrame(stone.get(), 0), 0u);
}

// An arrow that rises, somebody dead on a slope
TEST_F(ModelScene, WhoeverIsTurnedAndTiltedLooksWhereHeShould) {
    const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    for (f32 turn = 0; turn < 6.2f; turn += 0.4f)
        for (f32 rise : {-1.2f, -0.5f, 0.f, 0.3f, 1.f}) {
            const Vec3 level{std::cos(turn), std::sin(turn), 0}, upward{0, 0, -1};
            const Vec3 forward = level * std::cos(rise) + upward * std::sin(rise),
                       up = upward * std::cos(rise) - level * std::sin(rise);
            ModelSetPositionFacing(stone.get(), {0, 0, 0}, forward, up);
            const CModel& model = *MdlGet(stone.get());
            EXPECT_LT(Vec3Length(model.ModelToWorld({0, 1, 0}) - forward), 1e-5f) << turn << ", " << rise;
            EXPECT_LT(Vec3Length(model.ModelToWorld({0, 0, -1}) - up), 1e-5f) << turn << ", " << rise;
        }
}

// Its opaque look, blended with what stands behind
TEST_F(ModelScene, WhatHasSeveralLayersFadesToo) {
    constexpr u32 added = 3, underAlpha = 5, blended = 7, modulated = 13, ground = 0x203040;
    const MdlRef<ModelGeometry> geometry = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_BOTH).geometry;
    const MdlStage first = geometry->stages.at(0);
    ASSERT_NE(first.flags, 0u) << "it is lit";
    geometry->materials.at(0).kind = 1;
    geometry->materials[0].stageCount = 2;
    const struct { u32 op; bool isLit; } cases[] = {
        {added, false}, {underAlpha, false}, {blended, false}, {blended, true}, {modulated, true}};
    for (const auto& c : cases) {
        geometry->stages = {first, first};
        geometry->stages[1].op = c.op;
        geometry->stages[1].flags = c.isLit ? first.flags : 0;
        const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_NO_IMPOSTOR));
        Show(stone.get(), 0, "Layers");
        const u32 opaque = At(0, -0.2f);
        ModelSetAlpha(stone.get(), 128);
        Show(stone.get(), 0, "Layers-Faded");
        u32 expected = 0;
        for (u32 shift : {0, 8, 16})
            expected |= ((opaque >> shift & 0xFF) + (ground >> shift & 0xFF)) / 2 << shift;
        EXPECT_FALSE(Near(opaque, ground));
        EXPECT_TRUE(Near(At(0, -0.2f), expected)) << "operation " << c.op << ", lit " << c.isLit;
        MdlMaterialCacheFlush();
    }
}

// A ring on a bridge of many small stones has all that lie under it, wherever it goes.
TEST_F(ModelScene, ARingLiesOnAllTrianglesUnderIt) {
    constexpr u32 side = 40;
    constexpr f32 radius = 12;
    const MdlRef<ModelGeometry> geometry = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_BOTH).geometry;
    MdlCollisionMesh& mesh = geometry->collisionMeshes.emplace_back();
    for (u32 i = 0; i < side * side; ++i) {
        mesh.positions.push_back({f32(i % side) * 4, f32(i / side) * 4, 0});
        if (i % side + 1 < side && i / side + 1 < side)
            for (u32 corner : {0u, 1u, side, side, 1u, side + 1})
                mesh.indices.push_back(u16(i + corner));
    }
    const HandlePtr<HModel> bridge(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    HGrGeoset under = nullptr;
    u32 key = 0;
    for (Vec3 at = {20, 20, 0}; at.x < 120; at = at + Vec3{1, 0.5f, 0}) {
        ModelBuildSurfaceGeoset(bridge.get(), at, 1, radius, under, key);
        const GrTransScope world(GR_TRANS_WORLD);
        for (f32 angle = 0; angle < 2 * PI; angle += 0.3f) {
            const Vec3 edge = at + Vec3{std::cos(angle), std::sin(angle), 0} * (0.9f * radius);
            f32 distance = 1000;
            EXPECT_TRUE(GrGeosetRayHeight(under, edge - Vec3{0, 0, 100}, {0, 0, 1}, 0, distance))
                << at.x << " " << angle;
        }
    }
    HandleClose(under);
}

TEST_F(ModelScene, ASwordAppearsWithItsBearer) {
    const HandlePtr<HModel> sword(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    {
        const HandlePtr<HModel> bearer(ModelCreate(FileIdToName(UNPAINTED), {0, 0, 0}, 0));
        ModelAttach(bearer.get(), STONE_TOP, sword.get(), 0);
        for (u32 frame = 0; frame < 3; ++frame)
            EXPECT_EQ(DrawFrame(bearer.get(), 0.02f), 0u);
        ModelDetach(bearer.get(), STONE_TOP, sword.get());
    }
    const HandlePtr<HModel> bearer(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    ModelAttach(bearer.get(), STONE_TOP, sword.get(), 0);
    WaitFor(bearer.get());
    CModel& body = *MdlGet(bearer.get());
    body.state |= MDL_STATE_FADE_PENDING;
    body.visibleSince = MdlClock();
    for (u32 alpha : {63, 127, 191, 255}) {
        DrawFrame(bearer.get(), 0.1f);
        EXPECT_EQ(body.alpha, alpha);
        EXPECT_EQ(MdlGet(sword.get())->alpha, alpha);
    }
}

// No frame waits for a new file: what is made from it is unseen, and then as it should be.
TEST_F(ModelScene, WhatIsReadOnTheSideAppearsALittleLater) {
    ModelEnableAsyncLoading(true);
    const HandlePtr<HModel> figure(ModelCreate(FileIdToName(FIGURE), {0, 0, 0}, MODEL_LOAD_ASYNC));
    ModelPlaySequenceById(figure.get(), CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
    EXPECT_TRUE(ModelIsLoading(figure.get()));
    LookAt({35, 75, -50}, {0, 0, -36});
    DrawFrame(figure.get(), 0);
    Capture("Model-Coming");
    EXPECT_FALSE(IsDrawnAt(0, 0.2f));
    for (u32 i = 0; i < 5000 && ModelIsLoading(figure.get()); ++i) {
        WaitForThreads();
        ModelFinishLoading();
    }
    EXPECT_TRUE(ModelIsLoaded(figure.get()));
    EXPECT_EQ(MdlGet(figure.get())->primary.sequence->id, CHARACTER_RUN);
    Show(figure.get(), 0, "Ahead");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));

    // An effect has to be there when it is wanted.
    EXPECT_TRUE(ModelIsLoaded(HandlePtr<HModel>(ModelCreate(FileIdToName(FAR_FIGURE), {0, 0, 0}, 0)).get()));
    // A name that is no file of the archive is looked for at once.
    EXPECT_FALSE(ModelIsLoading(HandlePtr<HModel>(ModelCreate(u"nowhere", {0, 0, 0}, MODEL_LOAD_ASYNC)).get()));

    // Whoever stops that has the rest in the next frames.
    const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_LOAD_ASYNC));
    ModelEnableAsyncLoading(false);
    while (FileNotifyArrivals()) {}
    EXPECT_TRUE(ModelIsLoaded(stone.get()));
}
