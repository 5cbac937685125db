/*
 * Draws models from a generated archive in a small window, and judges them by captured pixels, by
 * the lists of render models and by their internal state. SetUp makes the archive the default one,
 * so the tests can create models by file number. Show then sets the camera, waits for the model,
 * draws one frame and captures it into `pixels`, which the next capture overwrites. Several tests
 * change cached geometry or definitions in place; this has to happen before they create the models
 * that should use the changes.
 */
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

constexpr u32 BACKGROUND = 0x203040;              // of GrScene::Begin

// Files in the archive. SPLIT_CHARACTER and SPLIT_SKELETON get most of their sequences from ANIMATIONS.
constexpr u32 TEXTURE = 1000, CHARACTER = 1001, EFFECTS = 1002, STONE = 1005, UNTEXTURED_STONE = 1006,
              MISSING_TEXTURE = 1007, SKELETON = 1010, FIRST_PART = 1011, DISTANT_CHARACTER = 1020,
              SPLIT_CHARACTER = 1040, SPLIT_SKELETON = 1041, ANIMATIONS = 1042, SPARKS = 1043;
constexpr u32 GLOW_RED = 5, GLOW_BLUE = 8;        // effects in EFFECTS
constexpr u32 STONE_TOP = 77;                     // a location of STONE
constexpr u32 DYED_SLOT = 2;                      // the texture slot of DISTANT_CHARACTER

// Draws models of the practice world in a small window.
class ModelScene : public GrScene {
protected:
    // The archive is opened for writing too, because some tests replace its files or add their
    // own. They pass no archive when they open a file, so this one has to be the default.
    void SetUp() override {
        GrScene::SetUp();
        const std::u16string path = folder.Path(u"Models.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), MakeFiles(), nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());

        sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1));
        GrLightSetAmbient(sun.get(), 0xFF606878, 1);
        GrLightSetDirection(sun.get(), Vec3Normalize({0.4f, -0.6f, 0.7f}), false);
        GrLightEnable(sun.get());
    }
    // `character` is changed step by step and written in between, so the order of the steps
    // decides what each file contains.
    static std::vector<ContentFile> MakeFiles() {
        // A character, as a single file and in parts.
        const CharacterStyle style{.cloth = 0x406890};
        ModelFile character;
        character.materials = {{TEXTURE}};
        CharacterAddSkeleton(character);
        std::vector<ContentFile> files = {
            {{TEXTURE}, CharacterDrawAll(style)},
            {{EFFECTS}, EffectsWrite({{GLOW_RED, 0x800000}, {GLOW_BLUE, 0x000060}})},
        };
        // The parts get consecutive numbers from 1011 on. The next number in use is 1020, which
        // leaves room for nine. The same meshes go into the single file, so both forms of the
        // character should look alike.
        for (u32 i = 0; i < std::size(CHARACTER_PARTS); ++i) {
            ModelFile part;
            part.materials = character.materials;
            part.meshes = CharacterMakePart(CHARACTER_PARTS[i], style, true);
            files.push_back({{FIRST_PART + i}, ModelWrite(part)});
            character.meshes.insert(character.meshes.end(), part.meshes.begin(), part.meshes.end());
        }
        // Written before the flag and the impostor distance are added, so this file has neither.
        files.push_back({{CHARACTER}, ModelWrite(character)});

        // The character with a flag, as an impostor at a distance.
        ModelMesh flag;
        ShapeAddRound(flag, 0, {{{20, 0, -60}, 9, 2}, {{20, 0, -36}, 9, 2}}, {}, 8, 0);
        character.meshes.push_back(flag);
        character.impostorDistance = 800;
        character.radius = 46;                    // large enough for impostors with large images
        // The slot in the file is one higher than the number that ModelGetTexture takes: 3 here, 2
        // there.
        character.materials = {{.texture = TEXTURE, .slot = DYED_SLOT + 1}};
        // One content under two numbers, which gives VisibleImpostorsReplaceHiddenOnes two
        // different models without a second figure.
        files.push_back({{DISTANT_CHARACTER, DISTANT_CHARACTER + 1}, ModelWrite(character)});

        // A stone without animations, but with enough triangles for an impostor.
        ModelFile stone;
        stone.materials = {{TEXTURE}};
        stone.bones = {{{0, 0, 0}}};
        stone.sequences = {{1, 0, {}}};
        stone.locations = {{STONE_TOP, {0, 0, -30}, 0}};
        stone.impostorDistance = 800;
        stone.meshes.resize(1);
        ShapeAddRound(stone.meshes[0], 0, {{{0, 0, -28}, 8, 8}, {{0, 0, 0}, 9, 9}}, {}, 24, 4);
        files.push_back({{STONE}, ModelWrite(stone)});
        // No file has this number, so the texture doesn't arrive and the stone stays invisible.
        // AttachedModelsFadeInWithParent needs such a parent.
        stone.materials = {{MISSING_TEXTURE}};
        files.push_back({{UNTEXTURED_STONE}, ModelWrite(stone)});

        // Particles above the position of the model.
        ModelFile sparks;
        sparks.materials = {{.texture = TEXTURE, .isForParticles = true}};
        sparks.emitters = {{}};
        sparks.bones = {{}};
        sparks.sequences = {{1, 0, {}}};
        sparks.locations = {{0, {0, 0, -16}, 0}};
        files.push_back({{SPARKS}, ModelWrite(sparks)});

        // A character and a skeleton with a single sequence each. The others are in the animation file.
        ModelFile animationFile = character;
        character.impostorDistance = 0;
        // `animationFile` was copied before this and keeps the full list of sequences. The
        // character keeps its first one, and reaches the others through the file that it names in
        // `animations`.
        character.sequences.resize(1);
        character.animations = {ANIMATIONS};
        files.push_back({{SPLIT_CHARACTER}, ModelWrite(character)});
        character.meshes.clear();
        animationFile.meshes.clear();
        // SPLIT_CHARACTER is already written, so the flag affects just the files without meshes.
        // The last two files have the same content: it serves as the shared animations and as a
        // complete skeleton.
        character.isForParts = animationFile.isForParts = true;
        files.push_back({{SPLIT_SKELETON}, ModelWrite(character)});
        files.push_back({{ANIMATIONS}, ModelWrite(animationFile)});
        files.push_back({{SKELETON}, ModelWrite(animationFile)});
        return files;
    }
    // Tests may have changed cached geometry. Dropping the reference and flushing the caches keeps
    // these changes from reaching the next test.
    void TearDown() override {
        sun.reset();
        geometry = {};
        ModelFlushCaches();
    }

    // Returns the length of the render list, which includes attached models and is 0 while the
    // model is invisible. `seconds` is used twice: ModelAdvanceTime moves the common clock, on
    // which fading depends, and ModelRender moves the model's own animation.
    u32 DrawFrame(HModel model, f32 seconds) {
        ModelAdvanceTime(seconds);
        std::vector<HGrModel> list;
        ModelRender(model, &list, seconds, 0);
        Begin();
        GrModelsCaptureView(u32(list.size()), list.data());
        GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
        return u32(list.size());
    }
    // Waits until the model's textures are loaded, and until it has faded in. At the start of the fade-in, the model is
    // still invisible, so time has to pass.
    void WaitFor(HModel model) {
        // Draws with 0 seconds, so that waiting doesn't move the animation, however many rounds it
        // takes. After 100 rounds it gives up without an error, and the caller's checks have to
        // notice that nothing is drawn.
        for (u32 i = 0; i < 100 && DrawFrame(model, 0) == 0; ++i) {
            WaitForThreads();
            ModelAdvanceTime(0.02f);
        }
        // One second is longer than the fade-in. The frame after it lets the model take over its
        // final alpha.
        ModelAdvanceTime(1);
        DrawFrame(model, 0);
    }
    void Show(HModel model, f32 seconds, const std::string& name) {
        // Negative z is up: the eye at -50 is above the target at -36.
        const Vec3 eye{35, 75, -50}, target{0, 0, -36};
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        WaitFor(model);
        // Of the frames drawn here, this one alone moves the animation. If a sequence has just
        // been started, 0.15 shows it exactly 0.15 seconds after its start. Further calls for the
        // same model continue from there.
        DrawFrame(model, seconds);
        Capture("Model-" + name);
    }
    // Gives the first part of a model a material that is stored in a file of its own.
    void UseMaterialFile(u32 model, u32 material) {
        // Changes the geometry in the cache, and the member keeps a reference to it. Call this
        // before creating the models that should show the material.
        geometry = MdlLoadModelFile(FileIdToName(model), MDL_WANT_GEOMETRY).geometry;
        geometry->programNames = {FileIdToName(material).text};
        geometry->programStages = {{0, 0, MDL_BLIT_NONE}};
        geometry->programs.assign(1, {.stageCount = 1});
        // Numbers from materials.size() on mean programs. With one ordinary material, 0 is that
        // material and 1 is the first program.
        geometry->geosets[0].material = u32(geometry->materials.size());
    }
    // The coordinates start at the centre of the image, and positive y is up. A surface that has
    // nearly the colour of the background counts as not drawn.
    bool IsDrawnAt(f32 x, f32 y) const { return !Near(At(x, y), BACKGROUND); }

    // Members are destroyed from last to first, so the archive is closed before its folder goes.
    TestFolder folder;
    HandlePtr<HArchive> archive;
    HandlePtr<HGrLight> sun;
    MdlRef<ModelGeometry> geometry;
};

}  // namespace

TEST_F(ModelScene, PlaysIdleAndRunSequences) {
    HandlePtr<HModel> model(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, 0));
    ASSERT_TRUE(ModelIsLoaded(model.get()));
    ModelPlaySequenceById(model.get(), CHARACTER_IDLE, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.5f, "Idle");
    // A copy is needed, because the next Show overwrites `pixels`.
    const std::vector<u32> idlePixels = pixels;
    EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << "chest";
    EXPECT_FALSE(IsDrawnAt(0, 0.95f)) << "above the head";
    ModelPlaySequenceById(model.get(), CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.15f, "Run");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));
    EXPECT_NE(pixels, idlePixels);
}

// Tries different times for the hit, and for another sequence that starts during the reaction.
TEST_F(ModelScene, HitReactionsBlendSmoothly) {
    constexpr u32 hitId = IAgentView::SeqAppendLetter(0x338019B5, 'u'), handKey = 0x5F19EA9B;
    constexpr f32 frameTime = 0.005f, step = 0.03f;
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, 0));
    u32 count, hitSequence;
    ModelFindSequence(model.get(), hitId, count, hitSequence);
    // With several variations, the sequence number wouldn't say which of them is played, and the
    // result could change from run to run.
    ASSERT_EQ(count, 1u);
    f32 maxDistance = 0;
    for (f32 hitTime = 0; hitTime < 0.3f; hitTime += step)
        for (f32 changeDelay = 0; changeDelay < 0.3f; changeDelay += step) {
            // Starts each combination from the same pose, without a blend left over from the
            // previous one.
            ModelPlaySequenceById(model.get(), CHARACTER_IDLE, MODEL_SEQ_NO_BLEND);
            std::vector<Vec3> handPositions;
            for (f32 time = 0; time < 0.8f; time += frameTime) {
                // The interval includes its start but not its end, which is the start of the next
                // frame. An event therefore happens in one frame, and not in two or none.
                const auto isInFrame = [&](f32 eventTime) { return time <= eventTime && eventTime < time + frameTime; };
                // If both the hit and the delay are 0, the change falls on the first frame. The
                // run sequence wins then, and the idle sequence isn't started.
                if (time == 0 || isInFrame(hitTime + changeDelay))
                    ModelPlaySequenceById(model.get(), time == 0 ? CHARACTER_RUN : CHARACTER_IDLE, 0);
                if (isInFrame(hitTime))
                    ModelPlaySequenceSegment(model.get(), hitSequence, 0, 0.4f, 0.1f, 0.3f, 0.8f);
                std::vector<HGrModel> list;
                // Rendering moves the skeleton, so the hand has to be looked up after it.
                ModelRender(model.get(), &list, frameTime, 0);
                // Adds to the list, so from the second frame on, its last two entries are the
                // hand's positions in successive frames.
                ModelFindLocations(model.get(), handKey, handPositions);
                if (handPositions.size() > 1)
                    maxDistance = std::max(maxDistance,
                                           Vec3Length(handPositions.back() - handPositions[handPositions.size() - 2]));
            }
        }
    EXPECT_LT(maxDistance, 12) << "the hand jumps between two frames";
}

TEST_F(ModelScene, EffectsTintModelAndAlphaMakesItTranslucent) {
    // The effects file is held back while the defaults are loaded, so the first effect is added
    // before its definition is known.
    const DelayedFile effectsFile(EFFECTS);
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    HandlePtr<HModel> model(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, 0));
    ModelAddEffect(model.get(), GLOW_RED);        // has no effect, because the effects file is missing
    ModelRemoveEffect(model.get(), GLOW_RED);
    effectsFile.Arrive();
    constexpr f32 x = 0, y = 0.2f;
    // With the background 0x203040, a shift of 16 returns 0x20 and a shift of 0 returns 0x40.
    auto getChannel = [&](u32 shift) { return int(At(x, y) >> shift & 0xFF); };
    Show(model.get(), 0, "Plain");
    const int red = getChannel(16), blue = getChannel(0);

    ModelAddEffect(model.get(), GLOW_RED);
    Show(model.get(), 0, "Effect");
    // The effect's colour is 0x800000. The check asks for a little less than the 0x80 that this
    // can add.
    EXPECT_GT(getChannel(16), red + 0x60);
    EXPECT_NEAR(getChannel(0), blue, 4);
    ModelAddEffect(model.get(), GLOW_BLUE);
    ModelAddEffect(model.get(), 200);             // not in the effects file: changes nothing
    Show(model.get(), 0, "Effects");
    // Two effects add up: the blue one must not replace the red one.
    EXPECT_GT(getChannel(16), red + 0x60);
    EXPECT_GT(getChannel(0), blue + 0x40);
    ModelRemoveEffect(model.get(), GLOW_BLUE);
    ModelRemoveEffect(model.get(), GLOW_RED);
    Show(model.get(), 0, "Effect-Gone");
    EXPECT_NEAR(getChannel(16), red, 4);

    ModelSetAlpha(model.get(), 128);
    Show(model.get(), 0, "Translucent");
    // Alpha 128 is about half of 255, so the result is the mean of the model's blue and the
    // background's 0x40.
    EXPECT_NEAR(getChannel(0), (blue + 0x40) / 2, 8) << "half of the background's blue";
}

TEST_F(ModelScene, StaticModelsShowNewColors) {
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    WaitFor(stone.get());
    // A null list asks for the flags without collecting anything. The impostor bit is masked out,
    // because it may be set although nothing about the model changes.
    auto isStatic = [&] {
        return !(ModelRender(stone.get(), nullptr, 0, 0) & MDL_INST_CHANGING & ~u32(MDL_INST_IMPOSTOR));
    };
    EXPECT_TRUE(isStatic());
    ModelSetEffectParam(stone.get(), MODEL_PARAM_COLOR, {1, 0, 0, 0});
    std::vector<HGrModel> list;
    ModelRender(stone.get(), &list, 0, 0);
    ASSERT_EQ(list.size(), 1u);
    // The parameter's components are red, green and blue from 0 to 1. The alpha remains 0xFF
    // although the fourth component is 0.
    EXPECT_EQ(GrModelGet(list[0])->At(0).color, 0xFFFF0000);
    ModelAddEffect(stone.get(), GLOW_RED);
    // The new colour may take one frame to be applied. After that, the stone has to count as
    // static again, although the effect is still there.
    DrawFrame(stone.get(), 0);
    EXPECT_TRUE(isStatic());
}

TEST_F(ModelScene, AssembledModelsLookLikeSingleFileModels) {
    HandlePtr<HModel> whole(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, 0));
    HandlePtr<HModel> assembled(ModelCreateAssembled(FileIdToName(SKELETON), {0, 0, 0}, 0));
    const u32 parts[] = {FIRST_PART,     FIRST_PART + 1, FIRST_PART + 2,
                         FIRST_PART + 3, FIRST_PART + 4, FIRST_PART + 5};
    ModelSetPartFileIds(assembled.get(), 6, parts);
    ASSERT_TRUE(ModelIsLoaded(assembled.get()));
    std::vector<u32> wholePixels;
    // The single-file model comes first, so its image becomes the reference. The sequence is
    // restarted for both models, which puts them at the same time.
    for (HModel model : {whole.get(), assembled.get()}) {
        ModelPlaySequenceById(model, CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
        Show(model, 0.15f, model == whole.get() ? "Whole" : "Assembled");
        if (wholePixels.empty())
            wholePixels = pixels;
    }
    u32 differences = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
        differences += pixels[i] != wholePixels[i];
    EXPECT_LT(differences, 20u) << "where two surfaces touch, either one may be visible";

    // Replaces the whole list of parts by the third one. It covers the chest, and the legs
    // disappear with the other parts.
    ModelSetPartFileIds(assembled.get(), 1, parts + 2);
    Show(assembled.get(), 0, "Single-Part");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));
    EXPECT_FALSE(IsDrawnAt(0, -0.4f)) << "legs";
}

// No bone of such a file moves vertices. Its particles follow the model (bone 0), or stay where they are in the world.
TEST_F(ModelScene, ModelsOfOnlyParticlesAppear) {
    const MdlLoaded sparks = MdlLoadModelFile(FileIdToName(SPARKS), MDL_WANT_BOTH);
    // Marks the one bone as a helper in the cached definition, before any model is created from
    // it.
    sparks.definition->skeleton.bones.at(0).flags |= MDL_BONE_AUXILIARY;
    for (u32 bone : {0u, MDL_NO_BONE}) {
        // The models share this geometry, so the bone has to be set before the next one is
        // created.
        sparks.geometry->emitters.at(0).bone = bone;
        const HandlePtr<HModel> model(ModelCreate(FileIdToName(SPARKS), {0, 0, -20}, 0));
        Show(model.get(), 0.1f, "Sparks");
        EXPECT_TRUE(IsDrawnAt(0, 0)) << "bone " << s32(bone);
        EXPECT_FALSE(IsDrawnAt(0, 0.5f));
    }
}

// For example, the light around a character's hands may follow the character, but not each movement of the hands.
TEST_F(ModelScene, ParticlesStartAtLocationButMayMoveWithParent) {
    const MdlLoaded sparks = MdlLoadModelFile(FileIdToName(SPARKS), MDL_WANT_BOTH);
    sparks.definition->skeleton.bones.at(0).flags |= MDL_BONE_AUXILIARY;
    sparks.geometry->emitters.at(0).bone = 0;
    // A changed copy takes the place of the definition's file. The test keeps a pointer to the
    // copy, through which it sets the flags for each case before the effect is created.
    auto file = std::make_shared<MdlDefinitionFile>(*sparks.definition->file);
    sparks.definition->file = file;
    // The position of the particles' space, and the direction of its y axis.
    const Vec3 forward = {1, 0, 0};
    // The stone faces along x, and its location is at (0, 0, -30). By default, the space is at the
    // location and turns with the stone. With the first flag, it is at the stone's own position
    // and keeps the axes of the world. With the second, it is at the same position but turns.
    const struct { u32 kindFlags; Vec3 origin, yAxis; } cases[] = {
        {0, {0, 0, -30}, forward}, {MDL_KIND_AT_PARENT, {}, {0, 1, 0}}, {MDL_KIND_WITH_PARENT, {}, forward}};
    for (const auto& c : cases) {
        file->kindFlags = c.kindFlags;
        const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {}, MODEL_NO_IMPOSTOR)),
            effect(ModelCreate(FileIdToName(SPARKS), {}, 0));
        ModelSetPositionFacing(stone.get(), {}, forward, {0, 0, -1});
        ModelAttach(stone.get(), STONE_TOP, effect.get(), 0);
        Show(stone.get(), 0.1f, "Attached-Sparks");
        // Holds in all three cases: the flags move the space of the particles, but not the place
        // where they start.
        EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << std::hex << c.kindFlags;
        // The matrix is set when the model is rendered, so it can be read after Show. The image of
        // the zero point is its translation, and TransformVector leaves the translation out.
        const GrMatrix34& space = GrModelGetMatrix(GrModelGet(MdlGet(effect.get())->renderModel.get()), 0);
        EXPECT_LT(Vec3Length(space.TransformPoint({}) - c.origin), 1e-3f) << std::hex << c.kindFlags;
        EXPECT_LT(Vec3Length(space.TransformVector({0, 1, 0}) - c.yAxis), 1e-3f) << std::hex << c.kindFlags;
    }
}

// Characters of different sizes can share their animations.
TEST_F(ModelScene, AnimationFilesDoNotChangeProportions) {
    const auto draw = [&] {
        const HandlePtr<HModel> model(ModelCreate(FileIdToName(SPLIT_CHARACTER), {}, 0));
        ModelPlaySequenceById(model.get(), CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
        Show(model.get(), 0.15f, "Shared-Animations");
        return pixels;
    };
    const MdlRef<ModelDefinition> animations =
        MdlLoadModelFile(FileIdToName(ANIMATIONS), MDL_WANT_DEFINITION).definition;
    // Drawn before the pivots are changed. The second image comes from a new model that uses the
    // changed animations.
    const std::vector<u32> expected = draw();
    auto file = std::make_shared<MdlDefinitionFile>(*animations->file);
    // If the pivots of the animation file were used instead of the character's own, its limbs
    // would become longer here.
    for (MdlBoneKeys& keys : file->boneKeys)
        keys.pivot = keys.pivot * 1.5f;
    animations->file = file;
    EXPECT_TRUE(draw() == expected);
}

// While a file is missing, the model is shown as a placeholder. Changes that are made before the file arrives must not
// be lost.
TEST_F(ModelScene, ModelsAppearWhenDelayedFilesArrive) {
    const u32 parts[] = {FIRST_PART, FIRST_PART + 1, FIRST_PART + 2, FIRST_PART + 3};
    struct { const char* name; std::vector<u32> delayedFiles; u32 model, skeleton; } cases[] = {
        {"Character", {CHARACTER}, CHARACTER, 0},
        {"Skeleton", {SKELETON}, 0, SKELETON},
        {"Part", {FIRST_PART + 2}, 0, SKELETON},
        {"Parts", {FIRST_PART + 1, SKELETON, FIRST_PART + 2}, 0, SKELETON},
        {"Animation", {ANIMATIONS}, SPLIT_CHARACTER, 0},
        {"Part-Animation", {ANIMATIONS, FIRST_PART + 2}, 0, SPLIT_SKELETON},
    };
    for (const auto& c : cases) {
        // The parts, the sequence and the alpha are set right after creation, when a delayed file
        // is still missing. Used again after the arrival, the same function makes the model for
        // comparison.
        const auto create = [&] {
            HandlePtr<HModel> model(c.skeleton ? ModelCreateAssembled(FileIdToName(c.skeleton), {}, 0)
                                               : ModelCreate(FileIdToName(c.model), {}, 0));
            if (c.skeleton)
                ModelSetPartFileIds(model.get(), std::size(parts), parts);
            ModelPlaySequenceById(model.get(), CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
            ModelSetAlpha(model.get(), 200);
            return model;
        };
        std::vector<DelayedFile> files(c.delayedFiles.begin(), c.delayedFiles.end());
        HandlePtr<HModel> delayed = create();
        // Shows the model while files are missing. The alpha and the sequence set above must
        // survive this state.
        Show(delayed.get(), 0, std::string("Delayed-") + c.name + "-Before");
        const std::vector<u32> pixelsBefore = pixels;
        for (const DelayedFile& file : files)
            file.Arrive();
        EXPECT_TRUE(ModelIsLoaded(delayed.get())) << c.name;
        Show(delayed.get(), 0.15f, std::string("Delayed-") + c.name);
        const std::vector<u32> pixelsAfter = pixels;
        // Only the model for comparison may be in the next image.
        delayed.reset();
        // The temporary handle lives until the end of the statement, so the model exists while it
        // is shown.
        Show(create().get(), 0.15f, "Not-Delayed");
        // `pixels` now has the image of the model that had its files from the start. The
        // placeholder must differ from it, and the delayed model must match it exactly.
        EXPECT_TRUE(pixelsBefore != pixels) << c.name;
        EXPECT_TRUE(pixelsAfter == pixels) << c.name;
    }
}

TEST_F(ModelScene, DoesNotWaitForFilesOfDestroyedModels) {
    const DelayedFile delayedFile(CHARACTER);
    const auto create = [] { return HandlePtr<HModel>(ModelCreate(FileIdToName(CHARACTER), {}, 0)); };
    // Both models wait for the same file. The request has to outlast the first of them and end
    // with the second.
    HandlePtr<HModel> first = create(), second = create();
    first.reset();
    EXPECT_TRUE(FileGetPriority(CHARACTER));
    second.reset();
    EXPECT_FALSE(FileGetPriority(CHARACTER));
}

// A dead character must not fall again, for example. If a model couldn't play the requested sequence before, it starts
// now.
TEST_F(ModelScene, PlayingSequenceContinuesWhenAnimationsArrive) {
    constexpr f32 elapsed = 0.7f;
    const DelayedFile animations(ANIMATIONS);
    const auto create = [] { return HandlePtr<HModel>(ModelCreate(FileIdToName(SPLIT_CHARACTER), {}, 0)); };
    const HandlePtr<HModel> first = create(), second = create();
    std::vector<u32> ownIds;
    // Without the animation file, the character has just the one sequence that was left in its own
    // file.
    ModelGetSequenceIds(first.get(), ownIds);
    ASSERT_EQ(ownIds.size(), 1u);
    // This sequence is available now and stays so when the others arrive, so there is no reason to
    // start it again.
    ModelPlaySequenceById(first.get(), ownIds[0], MODEL_SEQ_HOLD);
    // The first choice is missing, so the model starts with the second one. It must change to the
    // run sequence as soon as it can.
    ModelPlayFirstSequence(second.get(), std::array{CHARACTER_RUN, ownIds[0]}, 0);
    // No list is needed, since rendering is used here to move the animations by 0.7 seconds.
    for (const auto& model : {first.get(), second.get()})
        ModelRender(model, nullptr, elapsed, 0);
    const u32 previousRepertoire = ModelGetRepertoire(first.get());
    animations.Arrive();
    // Callers can compare this number to learn that the choice of sequences has changed.
    EXPECT_NE(ModelGetRepertoire(first.get()), previousRepertoire);
    const MdlSequenceState &continued = MdlGet(first.get())->primary, &started = MdlGet(second.get())->primary;
    EXPECT_EQ(continued.sequence->id, ownIds[0]);
    // A sequence that had been restarted would be at 0 instead of 0.7 seconds.
    EXPECT_EQ(continued.time - continued.sequence->start, MdlSecondsToTicks(elapsed));
    EXPECT_EQ(started.sequence->id, CHARACTER_RUN);
    // The time spent in the substitute sequence isn't carried over: the run begins at its first
    // tick.
    EXPECT_EQ(started.time, started.sequence->start);
}

// Another model may open the animation file before the first one is notified of its arrival, or while it is being read.
TEST_F(ModelScene, UsesAnimationsOpenedForAnotherModel) {
    const auto create = [](u32 flags) {
        return HandlePtr<HModel>(ModelCreate(FileIdToName(SPLIT_CHARACTER), {}, flags));
    };
    const auto countSequences = [](const HandlePtr<HModel>& model) {
        return MdlGet(model.get())->repertoire->sequences.size();
    };
    {
        const DelayedFile animations(ANIMATIONS), other(STONE);
        const HandlePtr<HModel> first = create(0), stone(ModelCreate(FileIdToName(STONE), {}, 0));
        // Write stores the files but doesn't notify the models yet. In between, the animation file
        // can be opened by someone else.
        other.Write();
        animations.Write();
        // The file is now in the cache while the first model still waits for it. The variable
        // keeps it there until the notifications are done.
        const MdlLoaded openedBefore = MdlLoadModelFile(FileIdToName(ANIMATIONS), MDL_WANT_DEFINITION);
        while (FileNotifyArrivals()) {}
        EXPECT_GT(countSequences(first), 1u);
    }
    // Without this, the second half would find the animations in the cache, and nothing would have
    // to be read in the background.
    ModelFlushCaches();
    ModelEnableAsyncLoading(true);
    // The first model requests its files in the background, and the second one needs the same
    // files at once, while the first is still loading.
    const HandlePtr<HModel> first = create(MODEL_LOAD_ASYNC), second = create(0);
    ModelEnableAsyncLoading(false);
    while (FileNotifyArrivals()) {}
    EXPECT_TRUE(ModelIsLoaded(first.get()));
    // Both must end up with the full set, whichever of them opened the file.
    EXPECT_EQ(countSequences(first), countSequences(second));
}

TEST_F(ModelScene, AttachesCreationEffectWhenItsFileArrives) {
    constexpr u32 PARENT = 1050, EFFECT = 1051;
    // The third string of the file names the model that is attached on creation. An empty one
    // means none.
    const auto write = [](u32 file, const char16_t* effect) {
        const std::vector<u8> bytes =
            FullModelFile(FullModelGeometry(false), FullModelDefinition(false), {u"", u"", effect});
        const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, MDL_STREAM_BLOATED_MODEL, ExeFileWrite));
        FileWrite(out.get(), bytes.data(), u32(bytes.size()));
    };
    write(PARENT, FileIdToName(EFFECT));
    write(EFFECT, u"");
    const DelayedFile effect(EFFECT), other(STONE);
    const HandlePtr<HModel> parent(ModelCreate(FileIdToName(PARENT), {}, 0));
    ASSERT_TRUE(ModelIsLoaded(parent.get()));
    // The unrelated stone comes first, and its arrival must not attach anything. The count is
    // checked before each arrival, and once more after the last.
    for (const DelayedFile* file : {&other, &effect}) {
        EXPECT_EQ(MdlGet(parent.get())->childCount, 0u);
        file->Arrive();
    }
    EXPECT_EQ(MdlGet(parent.get())->childCount, 1u);
}

// A silent model can have audible effects, such as the flames of a burning creature. But a preloaded model isn't in the
// world yet, so its effects must be silent, too.
TEST_F(ModelScene, EffectsOfPreloadedModelsAreSilent) {
    constexpr u32 BURNING = 1052, FIRE = 1053;
    constexpr u32 CRACKLE = 1054;                 // a missing file, so that the sound keeps waiting
    // Both files name the sound. The first one also names the second as its effect, which has no
    // effect of its own.
    for (const auto& [file, effect] : {std::pair{BURNING, FIRE}, {FIRE, 0u}}) {
        const std::vector<u8> bytes =
            FullModelFile(FullModelGeometry(false), FullModelDefinition(false),
                          {u"", std::u16string(FileIdToName(CRACKLE)), effect ? FileIdToName(effect) : u""});
        const HandlePtr<HFile> out(FileOpenInArchive(nullptr, file, MDL_STREAM_BLOATED_MODEL, ExeFileWrite));
        FileWrite(out.get(), bytes.data(), u32(bytes.size()));
    }
    SndDevSetLoopback(true);
    SndInit(1);
    // The preload takes several calls, since files are read in the background between them. The
    // limit of 100 keeps a failure from hanging the test.
    for (u32 tries = 0; tries < 100 && !ModelPreload(FileIdToName(BURNING)); ++tries)
        WaitForThreads();
    EXPECT_TRUE(MdlIsCached(FileIdToName(BURNING), MDL_WANT_GEOMETRY));
    EXPECT_EQ(SndSoundsCount().waiting, 0u);
    {
        const HandlePtr<HModel> creature(ModelCreate(FileIdToName(BURNING), {0, 0, 0}, MODEL_SILENT));
        // There are two sounds, the creature's and that of its fire. The flag silences the first,
        // so one is left.
        EXPECT_EQ(SndSoundsCount().waiting, 1u);
    }
    SndShutdown();
    SndDevSetLoopback(false);
}

TEST_F(ModelScene, ModelsAppearWhenMaterialFileArrives) {
    constexpr u32 MATERIAL = 1030;
    const std::vector<u8> data = GrMaterialWriteData({.textureCount = 1, .layers = {{.texture = 0}}});
    // The temporary handle is closed at the end of the statement, so the file is complete before
    // it is used.
    FileWrite(HandlePtr<HFile>(FileOpenId(MATERIAL, ExeFileWrite)).get(), data.data(), u32(data.size()));
    UseMaterialFile(STONE, MATERIAL);
    const auto draw = [&](HModel model, const std::string& name) {
        Show(model, 0, "Material-" + name);
        return pixels;
    };
    // Models that fade in and models that appear at once both have to wait for the material.
    for (u32 flags : {0u, u32(MODEL_SHOW_AT_ONCE)}) {
        const auto create = [&] { return HandlePtr<HModel>(ModelCreate(FileIdToName(STONE), {}, flags)); };
        const std::vector<u32> expected = draw(create().get(), "Expected");
        // This index is the centre: for a SIZE of 8, it is 36, which is row 4 and column 4.
        // Without this check, two empty images would count as equal.
        EXPECT_FALSE(Near(expected[SIZE * SIZE / 2 + SIZE / 2], BACKGROUND)) << "the model is drawn";
        // The expected image has already brought the material into the cache. It has to go, or the
        // delayed file wouldn't be needed at all.
        MdlMaterialCacheFlush();
        const DelayedFile file(MATERIAL);
        const HandlePtr<HModel> first = create(), second = create();
        EXPECT_FALSE(ModelIsFileMissing(first.get())) << "only the material is missing";
        EXPECT_TRUE(draw(first.get(), "Delayed-Before") != expected);
        file.Arrive();
        EXPECT_TRUE(draw(first.get(), "Delayed") == expected);
        // The second model hasn't been drawn before the arrival, but it was waiting for the same
        // material.
        EXPECT_TRUE(draw(second.get(), "Delayed-Second") == expected);
    }
}

TEST_F(ModelScene, CorruptMaterialHidesOnlyItsOwnParts) {
    constexpr u32 CORRUPT = 1031;
    // The file ends after these four bytes, so it exists but has no usable content.
    FileWrite(HandlePtr<HFile>(FileOpenId(CORRUPT, ExeFileWrite)).get(), "AMAT", 4);
    UseMaterialFile(CHARACTER, CORRUPT);
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(CHARACTER), {}, 0));
    ModelPlaySequenceById(model.get(), CHARACTER_IDLE, MODEL_SEQ_NO_BLEND);
    Show(model.get(), 0.5f, "Corrupt-Material");
    // UseMaterialFile changes the first geoset only, and the chest belongs to another one.
    EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << "chest";
}

// Until the material arrives, the model keeps its previous appearance.
TEST_F(ModelScene, EffectAppearsWhenItsMaterialArrives) {
    constexpr u32 MATERIAL = 1030, GLOW_MATERIAL = 1031;
    // The two materials differ in their second layer: the first has operation 0, and the one for
    // the effect adds the texture again, which makes it brighter.
    for (const auto& [file, op] : {std::pair(MATERIAL, 0u), {GLOW_MATERIAL, u32(GR_BLEND_ADD)}}) {
        const std::vector<u8> data =
            GrMaterialWriteData({.textureCount = 1, .layers = {{.texture = 0}, {.op = op, .texture = 0}}});
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), data.data(), u32(data.size()));
    }
    // Besides the effect's colour, the file has pairs of materials: while the effect is active,
    // the second replaces the first.
    const std::vector<u8> effects = EffectsWrite({{GLOW_RED, 0x800000}}, {{MATERIAL, GLOW_MATERIAL}});
    FileWrite(HandlePtr<HFile>(FileOpenId(EFFECTS, ExeFileWrite)).get(), effects.data(), u32(effects.size()));
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    UseMaterialFile(STONE, MATERIAL);
    const DelayedFile delayedFile(GLOW_MATERIAL);
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
    const auto draw = [&](const std::string& name) {
        Show(model.get(), 0, "Material-" + name);
        return pixels;
    };
    const std::vector<u32> plain = draw("Plain");
    EXPECT_FALSE(Near(plain[SIZE * SIZE / 2 + SIZE / 2], BACKGROUND)) << "the model is drawn";
    ModelAddEffect(model.get(), GLOW_RED);
    // The whole image has to stay the same, so neither the colour nor an incomplete material may
    // show yet.
    EXPECT_TRUE(draw("Glow-Before") == plain);
    delayedFile.Arrive();
    // Drawing and waiting alternate until the model no longer reports a pending material. The
    // limit ends the loop if the material doesn't come.
    for (u32 i = 0; i < 5'000 && MdlGet(model.get())->state & MDL_STATE_MATERIAL_PENDING; ++i) {
        WaitForThreads();                         // until the material is read
        DrawFrame(model.get(), 0);
    }
    EXPECT_TRUE(draw("Glow") != plain);
}

// Tests each type of constant. The tracks have keys at 0 and 100, and all have the same colour halfway between them.
TEST_F(ModelScene, AnimatedConstantsReachShader) {
    constexpr u32 MATERIAL = 1030, TRACK = 7;
    GrMatWritePass pass;
    pass.stages = {{}};
    pass.words = {0};
    // The shader writes its constant to each pixel without light or texture, so the colour in the
    // image is the constant's value.
    pass.pixel = {"ps_1_1\n mov r0, c0", {{"ModelSceneTint", 0, 1}}};
    const std::vector<u8> data =
        GrMaterialWriteData({.textureCount = 1, .layers = {{.texture = 0}}, .techniques = {{"low", {pass}}}});
    FileWrite(HandlePtr<HFile>(FileOpenId(MATERIAL, ExeFileWrite)).get(), data.data(), u32(data.size()));
    UseMaterialFile(STONE, MATERIAL);
    geometry->programs[0].constantCount = 1;

    const MdlRef<ModelDefinition> definition = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_DEFINITION).definition;
    auto file = std::make_shared<MdlDefinitionFile>(*definition->file);
    // The tracks are in separate lists but share one number, so the flags of the constant have to
    // select the right list. Halfway, the floats give 0.5 and the bytes 64 and 192 give 128: both
    // are 0x80 on the screen. The vector and the colour both give 0x80FF00.
    const auto addTrack = [&](auto& tracks, auto from, auto to) { tracks.push_back({{{0, 100}, {from, to}}, TRACK}); };
    addTrack(file->floatTracks, 0.25f, 0.75f);
    addTrack(file->byteTracks, u8(64), u8(192));
    addTrack(file->vectorTracks, Vec4{0.25f, 1, 0, 1}, Vec4{0.75f, 1, 0, 1});
    addTrack(file->colorTracks, Color32::FromArgb(0xFF40FF00), Color32::FromArgb(0xFFC0FF00));
    definition->file = file;
    const struct { u32 flags, color; } cases[] = {{MDL_CONST_SCALAR, 0x808080},
                                                  {MDL_CONST_SCALAR | MDL_CONST_BYTES, 0x808080},
                                                  {0, 0x80FF00},
                                                  {MDL_CONST_BYTES, 0x80FF00}};
    for (const auto& c : cases) {
        geometry->constants = {{c.flags | MDL_CONST_SEQUENCE_TIME, TRACK, 0, "ModelSceneTint", 0}};
        // The constants have just been replaced in the geometry, so a material that was built with
        // the previous ones must not be used again.
        MdlMaterialCacheFlush();
        const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
        // Sets the time to the middle between the keys at 0 and 100. Show moves the animation by 0
        // seconds, so it stays there.
        MdlGet(model.get())->primary.time = 50;
        Show(model.get(), 0, "Constant");
        EXPECT_TRUE(Near(At(0, -0.4f), c.color)) << c.flags << std::hex << " " << At(0, -0.4f);
    }
}

// For example, a new scene with other materials may begin while a model of the previous scene still exists.
TEST_F(ModelScene, AlternativeMaterialsOnlyAffectNewModels) {
    const auto drawNewModel = [&] {
        const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, MODEL_SHOW_AT_ONCE));
        Show(model.get(), 0, "Alternative");
        return pixels;
    };
    ModelSetAltMaterials(true);
    const std::vector<u32> alternative = drawNewModel();
    ModelSetAltMaterials(false);
    // This model uses the normal materials and lives to the end of the test. The next two images
    // show that it neither forces its materials on new models nor takes theirs.
    const HandlePtr<HModel> existing(ModelCreate(FileIdToName(STONE), {}, MODEL_SHOW_AT_ONCE));
    EXPECT_TRUE(drawNewModel() != alternative);
    ModelSetAltMaterials(true);
    EXPECT_TRUE(drawNewModel() == alternative);
    // The setting isn't part of a model, so it has to be turned off again for whatever follows.
    ModelSetAltMaterials(false);
}

TEST_F(ModelScene, ImpostorsLookLikeTheirModels) {
    ImpostorSystemInit();
    ASSERT_TRUE(ImpostorsAvailable());
    struct Shape { f32 x, y, size; };             // the centre and the number of drawn pixels
    const auto draw = [&](HModel model, const std::string& name) {
        // The eye is about 868 units from the model's position, beyond the impostor distance of
        // 800.
        const Vec3 eye{320, 780, -205}, target{0, 0, -36};
        LookAt(eye, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 0.5f, 1, 2000);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        WaitFor(model);
        Capture("Far-" + name);
        Shape sum{};
        for (u32 i = 0; i < pixels.size(); ++i)
            if (!Near(pixels[i], BACKGROUND)) {
                sum.x += f32(i % SIZE);
                sum.y += f32(i / SIZE);
                ++sum.size;
            }
        // Divides by the number of drawn pixels, so the model has to be visible. Comparing centres
        // and sizes allows small differences that comparing pixels wouldn't.
        return Shape{sum.x / sum.size, sum.y / sum.size, sum.size};
    };
    // The character has a flag in one hand, so that the left side differs from the right one.
    for (const Vec3& forward : {Vec3{0, 1, 0}, Vec3{0, -1, 0}, Vec3{-1, 0, 0}}) {
        HandlePtr<HModel> model(ModelCreate(FileIdToName(DISTANT_CHARACTER), {0, 0, 0}, 0));
        ModelSetPositionForward(model.get(), {0, 0, 0}, forward);
        // The same model is drawn both ways. This gives the full model at a distance where the
        // impostor would normally be used.
        ModelSuppressImpostors(true);
        const Shape modelShape = draw(model.get(), "Model");
        const std::vector<u32> modelPixels = pixels;
        ModelSuppressImpostors(false);
        const Shape impostorShape = draw(model.get(), "Impostor");
        // If the images were equal, the impostor wouldn't have been used, and the comparisons
        // below would prove nothing.
        EXPECT_NE(pixels, modelPixels);
        EXPECT_NEAR(impostorShape.x, modelShape.x, 1.5f);
        EXPECT_NEAR(impostorShape.y, modelShape.y, 2);
        // The impostor may cover between 0.9 and 1.5 times as many pixels as the model.
        EXPECT_NEAR(impostorShape.size / modelShape.size, 1.2f, 0.3f);
        const std::vector<u32> impostorPixels = pixels;
        // The next Present fails once. The impostor's image has to be made again, and must come
        // out the same.
        HostD3dFail("Present", D3DERR_DEVICELOST, 1);       // textures lose their contents
        draw(model.get(), "Impostor-Again");
        EXPECT_EQ(pixels, impostorPixels);
        ModelSuppressImpostors(true);
        draw(model.get(), "Model-Again");
        EXPECT_EQ(pixels, modelPixels);
        ModelSuppressImpostors(false);

        // A model with another texture has an impostor of its own.
        const HandlePtr<HModel> dyed(ModelCreate(FileIdToName(DISTANT_CHARACTER), {0, 0, 0}, 0));
        // Both models face the same way, so the texture is the only difference that can give them
        // separate images.
        ModelSetPositionForward(dyed.get(), {0, 0, 0}, forward);
        const HandlePtr<HGrTexture> texture(ModelGetTexture(dyed.get(), DYED_SLOT, nullptr));
        GrTextureAdjust(texture.get(), 0, 1, PI, 1, 1);
        draw(dyed.get(), "Dyed");
        EXPECT_NE(pixels, impostorPixels);
        // The first model is drawn again to show that the changed texture didn't get into its
        // image.
        draw(model.get(), "Impostor");
        EXPECT_EQ(pixels, impostorPixels);
    }
    ImpostorSystemShutdown();
}

TEST_F(ModelScene, ImpostorsOfGlowingModelsAddLight) {
    constexpr u8 backgroundBlue = 0x40;
    for (u32 op : {GR_BLEND_ADD, GR_BLEND_ADD_BY_ALPHA}) {
        // Loaded again for each operation, because the caches are flushed at the end of the round.
        geometry = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_GEOMETRY).geometry;
        geometry->stages[0].op = op;
        // Without its flags the layer is unlit, so the texture alone decides how much light is
        // added.
        geometry->stages[0].flags = 0;
        ImpostorSystemInit();
        {
            const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
            const Vec3 eye{320, 780, -205}, target{0, 0, -14};
            LookAt(eye, target);
            GrTransIdentity(GR_TRANS_PROJECTION);
            GrTransPerspective(GR_TRANS_PROJECTION, 0.1f, 1, 2000);
            ModelViewChanged(eye, Vec3Normalize(target - eye));
            const auto draw = [&](const char* name) {
                WaitFor(model.get());
                Capture(name);
                return Color32::FromArgb(At(0, 0.1f));
            };
            const Color32 impostor = draw("Glow-Impostor");
            ModelSuppressImpostors(true);
            const Color32 expected = draw("Glow");
            ModelSuppressImpostors(false);
            // The background has 64 of blue, so the model must bring it above 124. Otherwise the
            // impostor could match it by adding nothing.
            EXPECT_GT(expected.b, backgroundBlue + 60);
            EXPECT_NEAR(impostor.b, expected.b, 12);
            EXPECT_NEAR(impostor.r, expected.r, 12);
        }
        ImpostorSystemShutdown();
        // The inner block has destroyed the model by now. The next round needs the stage as it is
        // in the file.
        ModelFlushCaches();
    }
}

// When the light changes, one impostor is drawn again in each frame.
TEST_F(ModelScene, ImpostorsFollowDaylight) {
    ImpostorSystemInit();
    const Vec3 eye{0, 1500, -205}, target{0, 0, -14};
    std::vector<HandlePtr<HModel>> stones;        // they face different ways, so each has its own image
    for (u32 i = 0; i < 3; ++i) {
        const Vec3 position{30 * f32(i) - 30, 0, 0};
        stones.emplace_back(ModelCreate(FileIdToName(STONE), position, MODEL_SHOW_AT_ONCE));
        ModelSetPositionForward(stones[i].get(), position, {std::sin(f32(i)), std::cos(f32(i)), 0});
    }
    // Each call draws one frame, so calling this also lets the impostors advance by one update.
    // The loops below depend on that.
    const auto getBrightness = [&] {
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
        // One sample for each stone, from left to right. The green channel stands for the
        // brightness.
        for (f32 x : {-0.65f, 0.f, 0.65f})
            brightness.push_back(At(x, 0) >> 8 & 0xFF);
        return brightness;
    };
    // Gives the textures time to load and the three impostors time to get their first images,
    // before the brightness is recorded.
    for (u32 frame = 0; frame < 100; ++frame) {
        WaitForThreads();
        getBrightness();
    }
    const std::vector<u32> initial = getBrightness();
    GrLightSetDiffuse(sun.get(), 0, 0);
    GrLightSetAmbient(sun.get(), 0, 0);
    // The light is gone now. The first frame darkens one stone, the second another, and the third
    // the last. Updating two at once would fail as much as updating none.
    for (size_t updatedCount = 1; updatedCount <= stones.size(); ++updatedCount) {
        const std::vector<u32> current = getBrightness();
        size_t darkerCount = 0;
        // The margin of 20 is added to the new value instead of being subtracted from the old one,
        // because unsigned values would wrap around below 0.
        for (size_t i = 0; i < current.size(); ++i)
            darkerCount += current[i] + 20 < initial[i];
        EXPECT_EQ(darkerCount, updatedCount);
    }
    stones.clear();
    ImpostorSystemShutdown();
}

// For impostors, the effects file replaces the material by one that keeps the colours and the alpha as they are.
TEST_F(ModelScene, ImpostorsOfGlassAreTranslucent) {
    constexpr u32 GLASS = 1030, IMPOSTOR_GLASS = 1031;
    constexpr u32 impostorEffect = 2, blended = 6, afterSolids = 8, translucent = 0x180;
    const auto write = [](u32 file, const void* bytes, size_t size) {
        FileWrite(HandlePtr<HFile>(FileOpenId(file, ExeFileWrite)).get(), bytes, u32(size));
    };

    // An orange texture with half the alpha, the material with this texture, and its replacement.
    const std::vector<u32> texels(64, 0x80FF8000);
    const u8* level = reinterpret_cast<const u8*>(texels.data());
    TArray<u8> texture;
    ASSERT_TRUE(GrImageSaveMemory(texture, "dds", &level, nullptr, IMG_ARGB_8888, {8, 8}, 1));
    // Replaces the texture file before the stone is first loaded, which happens in
    // UseMaterialFile.
    write(TEXTURE, texture.Data(), texture.Count());
    GrMatWriteDesc glass{.textureCount = 1, .layers = {{.op = blended, .texture = 0}}};
    glass.sortOrder = afterSolids;
    glass.flags = translucent;
    const std::vector<u8> glassData = GrMaterialWriteData(glass);
    write(GLASS, glassData.data(), glassData.size());
    GrMatWritePass pass;
    pass.stages = {{}};
    pass.words = {0};
    // Passes on the colour and the alpha of the impostor's image unchanged, as the replacement
    // material has to.
    pass.pixel = {"ps_1_1\n tex t0\n mov r0, t0", {}};
    const std::vector<u8> impostorGlassData =
        GrMaterialWriteData({.textureCount = 1, .layers = {{.texture = 0}}, .techniques = {{"low", {pass}}}});
    write(IMPOSTOR_GLASS, impostorGlassData.data(), impostorGlassData.size());
    const std::vector<u8> effectsData = EffectsWrite({{impostorEffect, 0}}, {{GLASS, IMPOSTOR_GLASS}});
    write(EFFECTS, effectsData.data(), effectsData.size());
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    UseMaterialFile(STONE, GLASS);
    // With no ordinary materials left, number 0 is the first program, which is the glass.
    geometry->materials.clear();
    geometry->geosets[0].material = 0;

    ImpostorSystemInit();
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {}, 0));
    const auto draw = [&](const char* name) {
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
    // For red, half of 0xFF and half of 0x20 give 0x90. Green has 0x40 + 0x18 = 0x58, and blue has
    // nothing from the texture and 0x20 from the background.
    constexpr u32 blendedColor = 0x905820;        // half of the texture, half of the background
    EXPECT_TRUE(Near(draw("Glass"), blendedColor));
    const std::vector<u32> modelPixels = pixels;
    ModelSuppressImpostors(false);

    // The impostor becomes translucent when its material arrives.
    const DelayedFile delayedFile(IMPOSTOR_GLASS);
    EXPECT_FALSE(Near(draw("Glass-Impostor-Before"), blendedColor));
    // The one call is for the impostor itself. Drawing its image again would need more.
    EXPECT_EQ(GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME), 1u) << "the image isn't drawn again while waiting";
    delayedFile.Arrive();
    // This frame notices the arrived material and requests it. Waiting before it would be too
    // early.
    DrawFrame(model.get(), 0);
    WaitForThreads();                             // until the material is read
    EXPECT_TRUE(Near(draw("Glass-Impostor"), blendedColor));
    // The colours at the centre agree, so another difference has to show that this was the
    // impostor and not the model.
    EXPECT_NE(pixels, modelPixels);
    ImpostorSystemShutdown();
}

// Each frame first draws the reflection in the water, which uses the same level of detail.
TEST_F(ModelScene, ReflectionsDoNotAffectImpostors) {
    ImpostorSystemInit();
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    std::vector<HGrModel> modelList, list;
    // Collects the full model once, so that the lists below can be compared with it.
    ModelSuppressImpostors(true);
    ModelRender(model.get(), &modelList, 0, 0);
    ModelSuppressImpostors(false);
    for (f32 distance : {1200.f, 100.f}) {
        ModelViewChanged({0, distance, 0}, {0, -1, 0});
        // Two seconds in all, enough for a change between the model and its impostor to finish.
        for (u32 frame = 0; frame < 20; ++frame) {
            ModelAdvanceTime(0.1f);
            // The pass with the flag comes first, like a reflection, and must not disturb the
            // choice in the normal pass. The list is cleared each time, so it finally holds the
            // normal pass.
            for (u32 flags : {u32(MODEL_DRAW_KEEP_DETAIL), 0u}) {
                list.clear();
                ModelRender(model.get(), &list, 0.1f, flags);
            }
        }
        // At 1200 the list must differ from the full model, and at 100 it must be the same.
        EXPECT_EQ(list == modelList, distance < 800) << "at distance " << distance;
    }
    DrawFrame(model.get(), 0);
    ImpostorSystemShutdown();
}

// There is space for 224 images, but these models have 256 sides.
TEST_F(ModelScene, VisibleImpostorsReplaceHiddenOnes) {
    ImpostorSystemInit();
    std::vector<HandlePtr<HModel>> models;
    // Makes 8 * 8 = 64 models. Two files and two kinds of light give four variants: for i = 3, it
    // is the second file with plain light.
    for (u32 i = 0; i < 8; ++i)
        for (f32 angle = 0.4f; angle < 6.2f; angle += 0.785f) {
            const Vec3 position{f32(i) * 60, angle * 50, 0};
            models.emplace_back(
                ModelCreate(FileIdToName(DISTANT_CHARACTER + i / 2 % 2), position, i % 2 ? u32(MODEL_PLAIN_LIGHT) : 0));
            ModelSetPositionForward(models.back().get(), position, {std::sin(angle), std::cos(angle), 0});
        }
    const Vec3 target{200, 150, 0};
    // The models are less than 300 units from the target, so the camera stays more than 800 away
    // from all of them.
    for (f32 angle = 0; angle < 6.2f; angle += 0.3f) {       // moves the camera in a circle around the models
        const Vec3 eye = target + Vec3{1500 * std::sin(angle), 1500 * std::cos(angle), -400};
        LookAt(eye, target);
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransPerspective(GR_TRANS_PROJECTION, 0.5f, 1, 4000);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        std::vector<HGrModel> list;
        // Fills the common list, which is also used for drawing. The set removes duplicates, so
        // its size shows whether each model has an entry of its own.
        auto collect = [&] {
            list.clear();
            for (const auto& model : models)
                ModelRender(model.get(), &list, 0, 0);
            return std::set(list.begin(), list.end());
        };
        // After each step of the camera, other sides are visible. Ten frames give their images
        // time to replace those that are no longer seen.
        for (u32 frame = 0; frame < 10; ++frame) {
            ModelAdvanceTime(0.6f);
            collect();
            Begin();
            GrModelsCaptureView(u32(list.size()), list.data());
            GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
        }
        const std::set<HGrModel> drawn = collect();
        ModelSuppressImpostors(true);
        const std::set<HGrModel> fullModels = collect();
        ModelSuppressImpostors(false);
        // No model may be left out because there is no space for its image, and none may fall back
        // to the full model.
        EXPECT_EQ(drawn.size(), models.size());
        EXPECT_TRUE(std::ranges::none_of(drawn, [&](HGrModel model) { return fullModels.contains(model); })) << angle;
    }
    Capture("Crowd");
    models.clear();
    ImpostorSystemShutdown();
}

TEST_F(ModelScene, DebugDisplaysCanBeTurnedOnAndOff) {
    HandlePtr<HModel> model(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, 0));
    Show(model.get(), 0, "Plain");
    const std::vector<u32> plain = pixels;
    ModelSetMaterialMode(model.get(), MODEL_MATERIALS_PART_COUNT);      // between yellow and red, for more than 5 parts
    Show(model.get(), 0, "Part-Count");
    // Colours between yellow and red have no blue. Enough green means that it is still closer to
    // yellow.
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
    EXPECT_TRUE(ModelSetDebugOverlay(model.get(), MODEL_OVERLAY_SHAPES)) << "although the model has no shapes";
    // The result tells whether an overlay is on, so turning it off returns false without being an
    // error.
    EXPECT_FALSE(ModelSetDebugOverlay(model.get(), MODEL_OVERLAY_NONE));
    Show(model.get(), 0, "Plain");
    EXPECT_EQ(pixels, plain);
}

// For example, an icon that spins above a character's head keeps spinning, whatever the character does.
TEST_F(ModelScene, AttachedModelsKeepPlayingTheirOwnAnimation) {
    const HandlePtr<HModel> parent(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, 0));
    const HandlePtr<HModel> child(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    ModelAttach(parent.get(), MODEL_AT_MIDDLE, child.get(), 0);
    // An arbitrary time other than 0, so that a restart of the child's sequence would be noticed.
    MdlGet(child.get())->primary.time = 7;
    for (u32 sequence : {CHARACTER_RUN, CHARACTER_IDLE}) {
        ModelPlaySequenceById(parent.get(), sequence, 0);
        EXPECT_EQ(MdlGet(child.get())->primary.time, 7);
    }
}

TEST_F(ModelScene, AttachedModelsAreDrawnWithParent) {
    HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    Show(stone.get(), 0, "Stone");
    EXPECT_FALSE(IsDrawnAt(0, 0.2f));
    {
        // Starts far outside the image. It can only appear there if the attachment moves it to the
        // location.
        const HandlePtr<HModel> child(ModelCreate(FileIdToName(STONE), {500, 0, 0}, 0));
        ModelAttach(stone.get(), STONE_TOP, child.get(), 0);
        // This must fail without undoing the first attachment. The child's handle is closed after
        // it, so from then on the parent alone keeps the child.
        ModelAttach(stone.get(), STONE_TOP + 1, child.get(), 0);        // no such location
    }
    for (u32 i = 0; i < 3; ++i) {                 // still models must not be left out either
        Show(stone.get(), 0.1f, "Stones");
        EXPECT_TRUE(IsDrawnAt(0, 0.2f)) << i;
        // The list has the stone and its child.
        EXPECT_EQ(DrawFrame(stone.get(), 0), 2u);
    }
    ModelSetAlpha(stone.get(), 0);
    // The change of alpha may need one frame to take effect, so the list is checked in the frame
    // after it.
    DrawFrame(stone.get(), 0);
    EXPECT_EQ(DrawFrame(stone.get(), 0), 0u);
}

// Examples are an arrow that rises, and a dead character on a slope.
TEST_F(ModelScene, TiltedModelsFaceRequestedDirection) {
    const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    for (f32 angle = 0; angle < 6.2f; angle += 0.4f)
        for (f32 slope : {-1.2f, -0.5f, 0.f, 0.3f, 1.f}) {
            const Vec3 level{std::cos(angle), std::sin(angle), 0}, upward{0, 0, -1};
            // The two vectors are perpendicular for any slope: the products of sine and cosine
            // cancel out. With slope 0, they are simply `level` and `upward`.
            const Vec3 forward = level * std::cos(slope) + upward * std::sin(slope),
                       up = upward * std::cos(slope) - level * std::sin(slope);
            ModelSetPositionFacing(stone.get(), {0, 0, 0}, forward, up);
            // In a model, y is forward and negative z is up. The stone is at the origin, so its
            // position adds nothing to the transformed axes.
            const CModel& model = *MdlGet(stone.get());
            EXPECT_LT(Vec3Length(model.ModelToWorld({0, 1, 0}) - forward), 1e-5f) << angle << ", " << slope;
            EXPECT_LT(Vec3Length(model.ModelToWorld({0, 0, -1}) - up), 1e-5f) << angle << ", " << slope;
        }
}

// The translucent model must look like the opaque one, blended with the background.
TEST_F(ModelScene, LayeredMaterialsFadeEvenly) {
    constexpr u32 opaque = 0, added = 3, addedToDimmed = 5, blended = 7, blendedInverted = 8, modulated = 13;
    const MdlRef<ModelGeometry> geometry = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_BOTH).geometry;
    // A copy, because the list of stages is replaced in each case. Its flags are also needed to
    // light the second layer.
    const MdlStage first = geometry->stages.at(0);
    ASSERT_NE(first.flags, 0u) << "the material must be lit";
    geometry->textures.resize(1);
    geometry->materials.at(0).kind = 1;
    geometry->materials[0].stageCount = 2;
    const struct { u32 firstOp, op; bool isLit; } cases[] = {
        {opaque, added, false},  {opaque, addedToDimmed, false}, {opaque, blended, false},
        {opaque, blended, true}, {opaque, modulated, true},      {blended, modulated, true},
        {blended, added, false}, {blendedInverted, modulated, true}};
    for (const auto& c : cases) {
        // The first layer always covers the background completely.
        const GrColor color = c.firstOp == blendedInverted ? 0x00C08040 : 0xFFC08040;
        geometry->textures[0].reset(GrTextureCreateSolidDefault(color));
        geometry->stages = {first, first};
        geometry->stages[0].op = c.firstOp;
        geometry->stages[1].op = c.op;
        geometry->stages[1].flags = c.isLit ? first.flags : 0;
        const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_NO_IMPOSTOR));
        Show(stone.get(), 0, "Layers");
        // The opaque model serves as the measure, so the test needs no knowledge of what each
        // operation computes.
        const u32 fullColor = At(0, -0.2f);
        ModelSetAlpha(stone.get(), 128);
        Show(stone.get(), 0, "Layers-Translucent");
        u32 expected = 0;
        // Takes the mean with the background for each channel: 0xC0 with 0x20 gives 0x70. The
        // fraction is dropped, which Near has to allow.
        for (u32 shift : {0, 8, 16})
            expected |= ((fullColor >> shift & 0xFF) + (BACKGROUND >> shift & 0xFF)) / 2 << shift;
        EXPECT_FALSE(Near(fullColor, BACKGROUND));
        EXPECT_TRUE(Near(At(0, -0.2f), expected))
            << "operations " << c.firstOp << " and " << c.op << ", lit " << c.isLit;
        // The next case changes the stages and the texture of the same geometry, so the materials
        // built from them have to be made again.
        MdlMaterialCacheFlush();
    }
}

// A layer without a texture can multiply the other layers by the light. Not all such materials can fade, but they must
// stay visible.
TEST_F(ModelScene, TranslucentModelsCanHaveLayersWithoutTexture) {
    const MdlRef<ModelGeometry> geometry = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_BOTH).geometry;
    // All three start as copies of the stone's own layer, so they differ only in what is set
    // below.
    MdlStage light = geometry->stages.at(0), brighterTexture = light, textureWithSecondSet = light;
    light.flags |= GR_LAYER_COLOR_ONLY;
    brighterTexture.op = GR_BLEND_MODULATE_2X;
    textureWithSecondSet.op = GR_BLEND_MODULATE;
    textureWithSecondSet.texArray = 1;
    geometry->materials.at(0).stageCount = 2;
    for (const MdlStage& texture : {brighterTexture, textureWithSecondSet}) {
        geometry->stages = {light, texture};
        const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_NO_IMPOSTOR));
        ModelSetAlpha(stone.get(), 128);
        Show(stone.get(), 0, "Layer-Without-Texture");
        EXPECT_TRUE(IsDrawnAt(0, -0.2f)) << "texture coordinate set " << texture.texArray;
        MdlMaterialCacheFlush();
    }
}

// Characters have a ring under their feet, which must also be complete on a bridge of many small triangles.
TEST_F(ModelScene, SurfaceGeosetHasAllTrianglesInRadius) {
    constexpr u32 side = 40;
    constexpr f32 radius = 12;
    const MdlRef<ModelGeometry> geometry = MdlLoadModelFile(FileIdToName(STONE), MDL_WANT_BOTH).geometry;
    MdlCollisionMesh& mesh = geometry->collisionMeshes.emplace_back();
    // A grid of 40 * 40 points that are 4 apart. The last row and column start no squares. For i =
    // 0, the triangles are 0, 1, 40 and 40, 1, 41.
    for (u32 i = 0; i < side * side; ++i) {
        mesh.positions.push_back({f32(i % side) * 4, f32(i / side) * 4, 0});
        if (i % side + 1 < side && i / side + 1 < side)
            for (u32 corner : {0u, 1u, side, side, 1u, side + 1})
                mesh.indices.push_back(u16(i + corner));
    }
    const HandlePtr<HModel> bridge(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    HGrGeoset surface = nullptr;
    u32 hash = 0;
    // The centre goes from (20, 20) to (119, 69.5). The circle around it stays within the grid,
    // which ends at 156, so no ray can miss because the bridge ends.
    for (Vec3 centre = {20, 20, 0}; centre.x < 120; centre = centre + Vec3{1, 0.5f, 0}) {
        // The geoset and the hash of the previous step are passed in again, so this also covers
        // updating an existing surface.
        ModelBuildSurfaceGeoset(bridge.get(), centre, 1, radius, surface, hash);
        const GrTransScope world(GR_TRANS_WORLD);
        for (f32 angle = 0; angle < 2 * PI; angle += 0.3f) {
            // Samples the circle at 10.8 units, just inside the radius. The ray starts 100 above
            // the bridge and goes down, towards positive z.
            const Vec3 edge = centre + Vec3{std::cos(angle), std::sin(angle), 0} * (0.9f * radius);
            f32 distance = 1000;
            EXPECT_TRUE(GrGeosetRayHeight(surface, edge - Vec3{0, 0, 100}, {0, 0, 1}, 0, distance))
                << centre.x << " " << angle;
        }
    }
    HandleClose(surface);
}

TEST_F(ModelScene, AttachedModelsFadeInWithParent) {
    const HandlePtr<HModel> child(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    {
        // The child may appear at once, but its parent remains invisible for lack of a texture.
        // While attached, the child has to stay hidden as well.
        const HandlePtr<HModel> parent(ModelCreate(FileIdToName(UNTEXTURED_STONE), {0, 0, 0}, 0));
        ModelAttach(parent.get(), STONE_TOP, child.get(), 0);
        for (u32 frame = 0; frame < 3; ++frame)
            EXPECT_EQ(DrawFrame(parent.get(), 0.02f), 0u);
        ModelDetach(parent.get(), STONE_TOP, child.get());
    }
    const HandlePtr<HModel> parent(ModelCreate(FileIdToName(STONE), {0, 0, 0}, 0));
    ModelAttach(parent.get(), STONE_TOP, child.get(), 0);
    WaitFor(parent.get());
    CModel& parentModel = *MdlGet(parent.get());
    // Starts the fade again from the present time, after loading is finished, so that the alpha
    // depends on nothing but the clock.
    parentModel.state |= MDL_STATE_FADE_PENDING;
    parentModel.visibleSince = MdlClock();
    // The fade takes 0.4 seconds. After 0.1 seconds, a quarter of 255 is 63.75, which is cut to
    // 63. The child must have the parent's alpha in each frame.
    for (u32 alpha : {63, 127, 191, 255}) {
        DrawFrame(parent.get(), 0.1f);
        EXPECT_EQ(parentModel.alpha, alpha);
        EXPECT_EQ(MdlGet(child.get())->alpha, alpha);
    }
}

// New files are read in the background, so that no frame has to wait. Until then, the model is invisible.
TEST_F(ModelScene, BackgroundLoadedModelsAppearWhenReady) {
    ModelEnableAsyncLoading(true);
    const HandlePtr<HModel> model(ModelCreate(FileIdToName(CHARACTER), {0, 0, 0}, MODEL_LOAD_ASYNC));
    // Requested before the model knows its sequences, so it has to be remembered until they are
    // loaded.
    ModelPlaySequenceById(model.get(), CHARACTER_RUN, MODEL_SEQ_NO_BLEND);
    EXPECT_TRUE(ModelIsLoading(model.get()));
    // Draws directly instead of using Show, which would wait until the model is visible.
    LookAt({35, 75, -50}, {0, 0, -36});
    DrawFrame(model.get(), 0);
    Capture("Model-Loading");
    EXPECT_FALSE(IsDrawnAt(0, 0.2f));
    // Waiting lets the files be read, but the model takes them over in ModelFinishLoading, so both
    // are repeated.
    for (u32 i = 0; i < 5000 && ModelIsLoading(model.get()); ++i) {
        WaitForThreads();
        ModelFinishLoading();
    }
    EXPECT_TRUE(ModelIsLoaded(model.get()));
    EXPECT_EQ(MdlGet(model.get())->primary.sequence->id, CHARACTER_RUN);
    Show(model.get(), 0, "Loaded");
    EXPECT_TRUE(IsDrawnAt(0, 0.2f));

    // Models without the flag are loaded immediately.
    EXPECT_TRUE(ModelIsLoaded(HandlePtr<HModel>(ModelCreate(FileIdToName(DISTANT_CHARACTER), {0, 0, 0}, 0)).get()));
    // Files on disk are loaded immediately, too.
    EXPECT_FALSE(ModelIsLoading(HandlePtr<HModel>(ModelCreate(u"nowhere", {0, 0, 0}, MODEL_LOAD_ASYNC)).get()));

    // When background loading is disabled, the remaining files are loaded in the next frames.
    const HandlePtr<HModel> stone(ModelCreate(FileIdToName(STONE), {0, 0, 0}, MODEL_LOAD_ASYNC));
    ModelEnableAsyncLoading(false);
    // Repeats until nothing is left to report. The stone was requested for the background and must
    // be complete after this, without ModelFinishLoading.
    while (FileNotifyArrivals()) {}
    EXPECT_TRUE(ModelIsLoaded(stone.get()));
}
