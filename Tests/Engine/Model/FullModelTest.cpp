/*
 * Builds small model files in code, loads them through the engine and checks what their effects do
 * as time passes: which parts are drawn, where lamps, sounds and locations end up, how cloth
 * swings, and how corrupt files are handled. The fixture first writes a texture, a sound and an
 * effect model, because model files refer to them by name. A test then creates its model and calls
 * DrawFor, which advances the model clock, collects the renderer models and draws them frame by
 * frame. Finally it looks straight into the CModel and its renderer parts.
 */
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Engine/Graphics/GrModelInt.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlImpostor.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Sound/SndDev.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Engine/Model/FullModel.h"
#include "Tests/Host/Mp3Tones.h"
#include "Tests/Host/TestFolder.h"

namespace {

class FullModelScene : public GrScene {
protected:
    // The base class must set up the scene before the camera is placed. LookAt takes two points,
    // whereas ModelViewChanged takes the eye and a unit direction, here (-20, -100, 18) divided by
    // its length of about 103.6.
    void SetUp() override {
        GrScene::SetUp();
        const Vec3 eye{20, 100, -60}, target{0, 0, -42};
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));

        std::vector<u32> texels(16 * 16);
        // A checkerboard with squares of 4 x 4 texels. Texel 4 is in row 0, column 4, so 0 + 1 is
        // odd and it is light; texel 68 is in row 4, column 4, so 1 + 1 is even and it is dark.
        for (u32 i = 0; i < texels.size(); ++i)
            texels[i] = (i / 16 / 4 + i % 16 / 4) % 2 ? 0xFFC0C0C0 : 0xFF808080;
        // GrImageSaveMemory takes an array of level pointers, so the address of this one pointer
        // serves as an array with a single level.
        const u8* const level = reinterpret_cast<const u8*>(texels.data());
        TArray<u8> image;
        ASSERT_TRUE(GrImageSaveMemory(image, "tga", &level, nullptr, IMG_ARGB_8888, {16, 16}, 1));
        Write("Texture.tga", {image.begin(), image.end()});
        Write("Crackle.mp3", {std::begin(kMp3Tone22), std::end(kMp3Tone22)});
        // This model names itself as its effect. RecursiveEffectsAreLimited depends on that, and
        // SurvivesCorruptFiles uses it as a valid effect file.
        Write("Effect.mdl", FullModelFile(FullModelGeometry(false), FullModelDefinition(false), Names(u"Effect.mdl")));
    }
    // Runs before the members are destroyed, so the caches are flushed while the folder object
    // still exists.
    void TearDown() override { ModelFlushCaches(); }

    static FullModelNames Names(const char16_t* effect) { return {u"Texture.tga", u"Crackle.mp3", effect}; }
    void Write(const std::string& name, const std::vector<u8>& bytes) const {
        folder.Write(name, {bytes.begin(), bytes.end()});
    }
    // Overwrites the same Model.mdl on every call. A test that creates models with different
    // contents in a loop must therefore flush the caches between rounds.
    HandlePtr<HModel> Create(const std::vector<u8>& geometry, const std::vector<u8>& definition, u32 flags,
                             const char16_t* effect = u"") {
        Write("Model.mdl", FullModelFile(geometry, definition, Names(effect)));
        return HandlePtr<HModel>(ModelCreate(folder.Path(u"Model.mdl").c_str(), {0, 0, 0}, flags));
    }

    // Simulates at least the given time in equal steps of at most maxFrameTime. For example, 0.04
    // s at the default rate takes three frames, so 0.05 s pass, and a time shorter than one step
    // gives a single frame of just that length. If there is a name, the last image is captured
    // under it.
    void DrawFor(HModel model, f32 seconds, const char* name = nullptr, f32 maxFrameTime = 1 / 60.f) {
        const f32 frameTime = std::min(seconds, maxFrameTime);
        for (f32 elapsed = 0; elapsed < seconds; elapsed += frameTime) {
            ModelAdvanceTime(frameTime);
            std::vector<HGrModel> list;
            // Starts empty in each frame, because ModelRender fills it with the renderer models to
            // draw. Tests that pass a null list instead update the model as if it were off-screen.
            ModelRender(model, &list, frameTime, 0);
            Begin();
            GrModelsCaptureView(u32(list.size()), list.data());
            GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
            // The last frame of a named run is left open for Capture.
            if (!name || elapsed + frameTime < seconds)
                GrDevEndScene(nullptr);
        }
        if (name)
            Capture(std::string("Model-Full-") + name);
    }
    // Returns a reference to the live part, so a test sees the state that the latest ModelRender
    // left behind. The number must be one of the part constants below, which follow the order of
    // the parts in the renderer model.
    static CGrModel::Part& GetPart(HModel model, u32 part) {
        return GrModelGet(MdlGet(model)->renderModel.get())->At(part);
    }

    TestFolder folder;
};

// The indices of parts in the renderer model.
constexpr u32 WALL = 0, DETAIL_WALL = 1, SPARKS = 2, FLAG = 3, BOLTS = 4, RIBBON = 5;

}  // namespace

TEST_F(FullModelScene, DrawsEffectsAndHidesPartsOnSchedule) {
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    ASSERT_TRUE(ModelIsLoaded(model.get()));
    // Stops just before the half second at which the sequence hides parts, so everything must
    // still be there.
    DrawFor(model.get(), 0.45f, "First");
    for (u32 part : {SPARKS, FLAG, BOLTS, RIBBON})
        EXPECT_FALSE(GetPart(model.get(), part).geometry->IsEmpty()) << part;
    EXPECT_TRUE(GetPart(model.get(), DETAIL_WALL).enabled);

    // After half a second, groups of parts are hidden. Sparks that exist already continue.
    ModelSetAlpha(model.get(), 128);
    // Brings the total to about 0.55 s, just past the moment of hiding. The alpha was set before,
    // so these frames already use it.
    DrawFor(model.get(), 0.1f);
    EXPECT_FALSE(GetPart(model.get(), DETAIL_WALL).enabled);
    EXPECT_FALSE(GetPart(model.get(), FLAG).enabled);
    // With false, this only asks for the time left. StoppedEffectsStayHidden passes true.
    EXPECT_GT(ModelGetEffectTimeLeft(model.get(), false), 0);
    // Alpha is in the top byte of the colour. The particles and bolts must take over the 128 that
    // was set for the whole model.
    for (u32 part : {SPARKS, BOLTS})
        EXPECT_EQ(GetPart(model.get(), part).color >> 24, 128u) << part;
    // Now about 0.9 s have passed, by which time the last sparks must have died.
    DrawFor(model.get(), 0.35f, "Second");
    EXPECT_EQ(ModelGetEffectTimeLeft(model.get(), false), 0);
}

TEST_F(FullModelScene, LightsAffectTheFirstFrame) {
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    // A reference to the light itself, so the later check sees the change that the first frame
    // makes. It is valid as long as the model lives.
    const CGrLight& lamp = *HandleGet(MdlGet(model.get())->lights[0].get(), HandleKey("grlt"));
    EXPECT_FALSE(lamp.enabled) << "the model isn't posed yet";
    // Draws, then adds up bits 8 to 15 of 40 x 40 pixels around the flag. That byte is green in
    // both ARGB and ABGR order.
    const auto getFlagBrightness = [&](f32 seconds, const char* name) {
        DrawFor(model.get(), seconds, name);
        u32 brightness = 0;
        for (u32 y = 90; y < 130; ++y)
            for (u32 x = 180; x < 220; ++x)
                brightness += pixels[y * SIZE + x] >> 8 & 0xFF;
        return f32(brightness);
    };
    // The time is far below the length of a step, so exactly one frame is drawn and the animation
    // hardly moves.
    const f32 first = getFlagBrightness(1e-9f, "Frame-1");
    EXPECT_TRUE(lamp.enabled);
    // If the lamp took effect one frame late, the first image would be darker than the second one
    // and the ratio would leave the range from 0.9 to 1.1.
    EXPECT_NEAR(first / getFlagBrightness(0.05f, "Frame-2"), 1, 0.1f);
}

// Arrows start at the hands of characters who are off-screen, for example, and their lamps light the ground.
TEST_F(FullModelScene, LocationsAndLightsOfOffScreenModelsKeepMoving) {
    const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false);
    Write("Spark.mdl", FullModelFile(geometry, definition, Names(u"")));
    const HandlePtr<HModel> handle = Create(geometry, definition, MODEL_NO_IMPOSTOR, u"Spark.mdl");
    CModel& model = *MdlGet(handle.get());
    // Collects the locations, the lamps of the model and of its effect, and the effect's own
    // position, in this order. The index in a failure message refers to this list.
    const auto getPositions = [&] {
        std::vector<Vec3> positions;
        ModelFindLocations(handle.get(), FULL_MODEL_LOCATION, positions);
        for (const CModel* lightOwner : {&model, model.creationEffect.Get()})
            positions.push_back(HandleGet(lightOwner->lights[0].get(), HandleKey("grlt"))->vector);
        positions.push_back(model.creationEffect->position);
        return positions;
    };
    DrawFor(handle.get(), 0.1f);
    const std::vector<Vec3> before = getPositions();
    const Vec3 movement{300, 200, -20};
    // Moves by a quarter of the way, (75, 50, -5), in each step. The list is null, so nothing is
    // drawn, and the tiny time keeps the animation from adding movement of its own.
    for (u32 step = 1; step <= 4; ++step) {
        ModelSetPositionForward(handle.get(), movement * (f32(step) / 4), {0, 1, 0});
        ModelRender(handle.get(), nullptr, 1e-5f, 0);
    }
    const std::vector<Vec3> after = getPositions();
    // Everything attached to the model must have shifted by exactly the same vector, apart from
    // rounding.
    for (size_t i = 0; i < before.size(); ++i)
        EXPECT_LT(Vec3Length(after[i] - before[i] - movement), 0.01f) << i;
}

// The model first walks while it is off-screen. Then it jumps back, as if the server had corrected its position.
TEST_F(FullModelScene, ClothIsNotBlownByOffScreenMovement) {
    constexpr f32 frameTime = 1 / 60.f, speed = 288;
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    DrawFor(model.get(), 1);
    // The z axis points down, so the highest point is at centre.z - half.z, and its negative grows
    // as the flag rises. A centre of -50 and a half size of 20 give 70.
    const auto getFlagTop = [&] {
        const GrBounds& flag = GrModelGet(MdlGet(model.get())->renderModel.get())->GetPartBounds(FLAG);
        return flag.half.z - flag.centre.z;
    };
    const f32 initialTop = getFlagTop();
    f32 x = 0;
    // Adds to x and moves the model there, so calls accumulate. At 288 units per second a frame
    // covers 4.8 units, and the walk below ends after four of them at about 19.2. The jump of -30
    // then leads to about -10.8.
    const auto move = [&](f32 distance) { ModelSetPositionForward(model.get(), {x += distance, 0, 0}, {0, 1, 0}); };
    for (const bool isMovedBack : {false, true}) {
        while (!isMovedBack && x < 18) {
            ModelAdvanceTime(frameTime);
            move(speed * frameTime);
            ModelRender(model.get(), nullptr, frameTime, 0);
        }
        if (isMovedBack)
            move(-30);
        // A flag that is blown up falls down again, so the highest value within half a second
        // counts, not the last one.
        f32 maxTop = 0;
        for (u32 i = 0; i < 30; ++i) {
            DrawFor(model.get(), frameTime);
            maxTop = std::max(maxTop, getFlagTop());
        }
        EXPECT_LT(maxTop, initialTop + 6) << isMovedBack;
    }
}

// When its wearer stands up, a cape must not be thrown upwards.
TEST_F(FullModelScene, ClothStaysDownWhenModelRisesAtLowFrameRate) {
    // Passed to DrawFor as the longest step as well, because otherwise it would split this time
    // into steps of 1/60 s and the low frame rate would not be tested.
    constexpr f32 frameTime = 0.12f;
    constexpr s32 frameCount = 6;
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    DrawFor(model.get(), 1);
    const auto getFlagTop = [&] {
        const GrBounds& flag = GrModelGet(MdlGet(model.get())->renderModel.get())->GetPartBounds(FLAG);
        return flag.half.z - flag.centre.z;
    };
    const f32 initialTop = getFlagTop();
    // Counts from 6 down to -5. The tilt goes from 90 degrees at 6 through 45 degrees at 3 to zero
    // at 0, and the remaining frames keep the model upright so that the cloth can react.
    for (s32 remainingFrames = frameCount; remainingFrames > -frameCount; --remainingFrames) {
        const f32 tilt = PI / 2 * f32(std::max(remainingFrames, 0)) / frameCount;
        // At full tilt the model faces down along z. Without tilt it faces along y, and its up
        // vector is (0, 0, -1).
        ModelSetPositionFacing(model.get(), {}, {0, std::cos(tilt), std::sin(tilt)},
                               {0, std::sin(tilt), -std::cos(tilt)});
        // The first pose lasts 2 s so that the cloth comes to rest before the model starts to
        // rise.
        DrawFor(model.get(), remainingFrames == frameCount ? 2 : frameTime, nullptr, frameTime);
        if (remainingFrames <= 0)
            EXPECT_LT(getFlagTop(), initialTop + 12) << remainingFrames;
    }
}

// When the sequence starts again, it must not show the parts. Only the remaining particles stay visible.
TEST_F(FullModelScene, StoppedEffectsStayHidden) {
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    // Goes past the half second after which the sequence hides parts, so the walls are already
    // disabled when the effects are stopped.
    DrawFor(model.get(), 0.7f);
    ModelGetEffectTimeLeft(model.get(), true);
    // Half a second in single frames, so that a wall which appears in just one of them is noticed.
    // This time has to include the restart of the sequence.
    for (u32 frame = 0; frame < 30; ++frame) {
        DrawFor(model.get(), 1 / 60.f);
        for (u32 part : {WALL, DETAIL_WALL})
            EXPECT_FALSE(GetPart(model.get(), part).enabled) << part << " in frame " << frame;
    }
    // Shows that the checks above did not pass merely because the entire model was disabled.
    EXPECT_TRUE(GetPart(model.get(), FLAG).enabled);
}

TEST_F(FullModelScene, SoundsPlayAtTheModelsPosition) {
    // Loopback has to be chosen before SndInit opens the device, and is turned off again after
    // SndShutdown at the end of the test.
    SndDevSetLoopback(true);
    SndInit(1);
    ASSERT_FALSE(SndIsOff());
    const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false);
    Write("Spark.mdl", FullModelFile(geometry, definition, Names(u"")));
    const struct { u32 flags; bool isIsolated, isAudible; } cases[] = {
        {0, false, true}, {MODEL_SILENT, false, false}, {0, true, false}};
    for (const auto& [flags, isIsolated, isAudible] : cases) {
        const HandlePtr<HModel> model = Create(geometry, definition, flags | MODEL_NO_IMPOSTOR, u"Spark.mdl");
        if (isIsolated)
            ModelIsolate(model.get());
        // Isolation removes the sound of the effect, but MODEL_SILENT doesn't: the second case
        // still expects one here, although the model itself has none.
        EXPECT_EQ(MdlGet(model.get())->creationEffect->sounds.size(), isIsolated ? 0u : 1u) << "sounds of the effect";
        ModelSetPositionForward(model.get(), {20, 0, 0}, {1, 0, 0});
        // A reference to the live container, so its size changes as frames are drawn.
        const auto& sounds = MdlGet(model.get())->sounds;
        DrawFor(model.get(), 0.05f);
        EXPECT_EQ(HandleGet(MdlGet(model.get())->lights[0].get(), HandleKey("grlt"))->enabled, !isIsolated);
        EXPECT_EQ(sounds.size(), isAudible ? 1u : 0u) << "the looping sound";
        size_t maxCount = 0;                      // because a short sound may end early if the decoder is slow
        for (u32 frame = 0; frame < 6; ++frame) {
            DrawFor(model.get(), 0.01f);
            maxCount = std::max(maxCount, sounds.size());
        }
        EXPECT_EQ(maxCount, isAudible ? 2u : 0u) << "the looping sound and that of the sequence";

        std::vector<Vec3> positions;
        ModelFindLocations(model.get(), FULL_MODEL_LOCATION, positions);
        // The position and direction set above are not the defaults, so this also covers the
        // conversion from model to world space.
        const Vec3 difference = MdlGet(model.get())->ModelToWorld({-30, 10, -70}) - positions.at(0);
        EXPECT_LT(Vec3Length(difference), 0.5f) << "the animation has only moved the bone a little";
    }
    SndShutdown();
    SndDevSetLoopback(false);
}

// Each copy of the effect creates another one.
TEST_F(FullModelScene, RecursiveEffectsAreLimited) {
    const HandlePtr<HModel> model(ModelCreate(folder.Path(u"Effect.mdl").c_str(), {0, 0, 0}, MODEL_NO_IMPOSTOR));
    DrawFor(model.get(), 0.1f);
    u32 depth = 0;
    // The count includes the model itself, so 9 means that eight effects are nested inside it.
    for (CModel* effect = MdlGet(model.get()); effect; effect = effect->creationEffect.Get())
        ++depth;
    EXPECT_EQ(depth, 9u);
}

TEST_F(FullModelScene, ReassembledModelsKeepTheirEffect) {
    // The skeleton file has a definition but no geometry, and the part file is the opposite. Only
    // the skeleton names an effect.
    Write("Skeleton.mdl", FullModelFile({}, FullModelDefinition(true), Names(u"Spark.mdl")));
    Write("Spark.mdl", FullModelFile(FullModelGeometry(false), FullModelDefinition(false), Names(u"")));
    Write("Part.mdl", FullModelFile(FullModelGeometry(true), {}, Names(u"")));
    const HandlePtr<HModel> model(
        ModelCreateAssembled(folder.Path(u"Skeleton.mdl").c_str(), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    const std::u16string part = folder.Path(u"Part.mdl");
    const char16_t* const parts[] = {part.c_str()};
    ModelSetPartFiles(model.get(), 1, parts);
    ASSERT_TRUE(ModelIsLoaded(model.get()));
    const CModel* const effect = MdlGet(model.get())->creationEffect.Get();
    EXPECT_TRUE(effect);
    DrawFor(model.get(), 0.2f);
    // Assembles the model from the same file again. The effect must be the same object as before,
    // not a new one that starts from the beginning.
    ModelSetPartFiles(model.get(), 1, parts);
    EXPECT_EQ(MdlGet(model.get())->creationEffect.Get(), effect);
    DrawFor(model.get(), 0.2f);
    EXPECT_EQ(MdlGet(model.get())->childCount, 2u) << "the first effect, and that of the sequence";
}

// If an effect refers to something that doesn't exist, only this effect is left out.
TEST_F(FullModelScene, InvalidEffectsDoNotAffectOtherParts) {
    constexpr u32 glow = 1, invalid = 77;
    const auto bits = [](f32 value) { return std::bit_cast<u32>(value); };
    // The words of a valid effect are searched for in the geometry and replaced by the corrupt
    // ones, so both lists of a case must have the same length. An invalid material, or one bad
    // source out of two, still leaves something to draw; an invalid edge, end or size does not.
    const struct { const char* name; std::vector<u32> validWords, corruptWords; u32 part; bool isDrawn; } cases[] = {
        {"ribbon's material", {0, glow, MDL_NO_BONE, 0}, {0, invalid, MDL_NO_BONE, 0}, RIBBON, true},
        {"ribbon's edge", {0, 0, 2, 3}, {0, 0, 2, invalid}, RIBBON, false},
        {"bolt's end", {1, 2, bits(1), bits(2)}, {invalid, 2, bits(1), bits(2)}, BOLTS, false},
        {"high bytes of a source's location", {bits(5), 0, 0, 3}, {bits(5), 0, 0x12300, 3}, SPARKS, true},
        {"location of one of two sources", {bits(5), 0, 0, 3}, {bits(5), 0, invalid, 3}, SPARKS, true},
        {"particles' size", {70, bits(6)}, {70, bits(-6)}, SPARKS, false},
    };
    for (const auto& c : cases) {
        std::vector<u8> geometry = FullModelGeometry(false);
        // The geometry consists of u8 and the pattern of std::byte, so the projection converts the
        // former. The result is a range within geometry, which the memcpy below changes in place.
        const auto found = std::ranges::search(geometry, std::as_bytes(std::span(c.validWords)), {}, [](u8 value) {
            return std::byte(value);
        });
        // Without a match the memcpy would copy nothing, and the test would check an intact model.
        ASSERT_FALSE(found.empty()) << c.name;
        std::memcpy(found.data(), c.corruptWords.data(), found.size());
        const HandlePtr<HModel> model =
            Create(geometry, FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
        ASSERT_TRUE(ModelIsLoaded(model.get())) << c.name;
        DrawFor(model.get(), 0.3f);
        EXPECT_EQ(!GetPart(model.get(), c.part).geometry->IsEmpty(), c.isDrawn) << c.name;
        // The next case writes other contents to the same path, so nothing may remain cached.
        ModelFlushCaches();
    }
}

// Model files come from servers, so corrupt ones must not crash the client. The file of the effect is valid.
TEST_F(FullModelScene, SurvivesCorruptFiles) {
    // Unlike in most tests here, the models are created without MODEL_NO_IMPOSTOR.
    ImpostorSystemInit();
    const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false);
    {
        // Even a model that could not be loaded gets a handle, and drawing it must do no harm.
        const HandlePtr<HModel> model = Create({1, 2, 3, 4, 5}, definition, 0);
        EXPECT_FALSE(ModelIsLoaded(model.get()));
        DrawFor(model.get(), 0.02f);
    }
    // The fixed seed makes every run corrupt the same bytes.
    CRandomLcg random(1);
    u32 loadedCount = 0;
    constexpr u32 copyCount = 80;
    for (u32 copy = 0; copy < copyCount; ++copy) {
        std::vector<u8> chunks[] = {geometry, definition};
        // Even copies get a corrupt geometry, odd ones a corrupt definition.
        std::vector<u8>& chunk = chunks[copy % 2];
        // The first four bytes stay intact. Two of three copies get a small value between 0 and 4,
        // the others an arbitrary byte. Since C++17 the right side is evaluated first, so the
        // order of the random numbers is well defined.
        chunk[random.NextRange(4, u32(chunk.size()) - 1)] = u8(copy % 3 ? random.NextRange(0, 4) : random.NextU32());
        const HandlePtr<HModel> model =
            Create(chunks[0], chunks[1], copy % 4 ? u32(MODEL_SHOW_AT_ONCE) : 0, u"Effect.mdl");
        ModelPlaySequenceById(model.get(), FULL_MODEL_SEQUENCE + copy % 3, 0);
        ModelLayerSequence(model.get(), FULL_MODEL_SEQUENCE + 1, 0.5f, 0);
        DrawFor(model.get(), 0.04f);
        loadedCount += ModelIsLoaded(model.get());
        ModelFlushCaches();
    }
    // More than 26 of the 80 copies must load, or too few would reach the drawing code. At least
    // one must be rejected, which shows that the changes matter.
    EXPECT_GT(loadedCount, copyCount / 3);
    EXPECT_LT(loadedCount, copyCount);
    ImpostorSystemShutdown();
}
