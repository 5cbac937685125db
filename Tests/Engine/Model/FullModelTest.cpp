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

class FullModel : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        const Vec3 eye{20, 100, -60}, target{0, 0, -42};
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));

        std::vector<u32> texels(16 * 16);
        for (u32 i = 0; i < texels.size(); ++i)
            texels[i] = (i / 16 / 4 + i % 16 / 4) % 2 ? 0xFFC0C0C0 : 0xFF808080;
        const u8* const level = reinterpret_cast<const u8*>(texels.data());
        TArray<u8> image;
        ASSERT_TRUE(GrImageSaveMemory(image, "tga", &level, nullptr, IMG_ARGB_8888, {16, 16}, 1));
        Write("Texture.tga", {image.begin(), image.end()});
        Write("Crackle.mp3", {std::begin(kMp3Tone22), std::end(kMp3Tone22)});
        Write("Effect.mdl", FullModelFile(FullModelGeometry(false), FullModelDefinition(false), Names(u"Effect.mdl")));
    }
    void TearDown() override { ModelFlushCaches(); }

    static FullModelNames Names(const char16_t* effect) { return {u"Texture.tga", u"Crackle.mp3", effect}; }
    void Write(const std::string& name, const std::vector<u8>& bytes) const {
        folder.Write(name, {bytes.begin(), bytes.end()});
    }
    HandlePtr<HModel> Create(const std::vector<u8>& geometry, const std::vector<u8>& definition, u32 flags,
                             const char16_t* effect = u"") {
        Write("Model.mdl", FullModelFile(geometry, definition, Names(effect)));
        return HandlePtr<HModel>(ModelCreate(folder.Path(u"Model.mdl").c_str(), {0, 0, 0}, flags));
    }

    void DrawFor(HModel model, f32 seconds, const char* name = nullptr, f32 longestFrame = 1 / 60.f) {
        const f32 frame = std::min(seconds, longestFrame);
        for (f32 passed = 0; passed < seconds; passed += frame) {
            ModelAdvanceTime(frame);
            std::vector<HGrModel> list;
            ModelRender(model, &list, frame, 0);
            Begin();
            GrModelsCaptureView(u32(list.size()), list.data());
            GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
            if (!name || passed + frame < seconds)
                GrDevEndScene(nullptr);
        }
        if (name)
            Capture(std::string("Model-Full-") + name);
    }
    static CGrModel::Part& PartOf(HModel model, u32 part) { return GrModelGet(MdlGet(model)->renderModel.get())->At(part); }

    TestFolder folder;
};

// Parts of the renderer model
constexpr u32 WALL = 0, DETAIL_WALL = 1, SPARKS = 2, FLAG = 3, BOLTS = 4, RIBBON = 5;

}  // namespace

TEST_F(FullModel, EverythingOfAFileIsDrawn) {
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    ASSERT_TRUE(ModelIsLoaded(model.get()));
    DrawFor(model.get(), 0.45f, "First");
    for (u32 part : {SPARKS, FLAG, BOLTS, RIBBON})
        EXPECT_FALSE(PartOf(model.get(), part).geometry->IsEmpty()) << part;
    EXPECT_TRUE(PartOf(model.get(), DETAIL_WALL).enabled);

    // Its groups go after half a second; the sparks that there are live on.
    ModelSetAlpha(model.get(), 128);
    DrawFor(model.get(), 0.1f);
    EXPECT_FALSE(PartOf(model.get(), DETAIL_WALL).enabled);
    EXPECT_FALSE(PartOf(model.get(), FLAG).enabled);
    EXPECT_GT(ModelGetEffectTimeLeft(model.get(), false), 0);
    for (u32 part : {SPARKS, BOLTS})
        EXPECT_EQ(PartOf(model.get(), part).color >> 24, 128u) << part;
    DrawFor(model.get(), 0.35f, "Second");
    EXPECT_EQ(ModelGetEffectTimeLeft(model.get(), false), 0);
}

TEST_F(FullModel, ItIsLitFromTheFirstFrameOn) {
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    const CGrLight& lamp = *HandleGet(MdlGet(model.get())->lights[0].get(), HandleKey("grlt"));
    EXPECT_FALSE(lamp.enabled) << "in the middle of the world";
    const auto drawFlag = [&](f32 seconds, const char* name) {
        DrawFor(model.get(), seconds, name);
        u32 light = 0;
        for (u32 y = 90; y < 130; ++y)
            for (u32 x = 180; x < 220; ++x)
                light += pixels[y * SIZE + x] >> 8 & 0xFF;
        return f32(light);
    };
    const f32 first = drawFlag(1e-9f, "Frame-1");
    EXPECT_TRUE(lamp.enabled);
    EXPECT_NEAR(first / drawFlag(0.05f, "Frame-2"), 1, 0.1f);
}

// Arrows begin at its hand, and its lamp lights the ground around it.
TEST_F(FullModel, WhatIsUnseenHasItsPlacesWhereItStands) {
    const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false);
    Write("Spark.mdl", FullModelFile(geometry, definition, Names(u"")));
    const HandlePtr<HModel> handle = Create(geometry, definition, MODEL_NO_IMPOSTOR, u"Spark.mdl");
    CModel& model = *MdlGet(handle.get());
    const auto find = [&] {
        std::vector<Vec3> places;
        ModelFindLocations(handle.get(), FULL_MODEL_PLACE, places);
        for (const CModel* lit : {&model, model.creationEffect.Get()})
            places.push_back(HandleGet(lit->lights[0].get(), HandleKey("grlt"))->vector);
        places.push_back(model.creationEffect->position);
        return places;
    };
    DrawFor(handle.get(), 0.1f);
    const std::vector<Vec3> before = find();
    const Vec3 way{300, 200, -20};
    for (u32 step = 1; step <= 4; ++step) {
        ModelSetPositionForward(handle.get(), way * (f32(step) / 4), {0, 1, 0});
        ModelRender(handle.get(), nullptr, 1e-5f, 0);
    }
    const std::vector<Vec3> after = find();
    for (size_t i = 0; i < before.size(); ++i)
        EXPECT_LT(Vec3Length(after[i] - before[i] - way), 0.01f) << i;
}

// A few steps behind somebody's back, and when the server sets somebody back
TEST_F(FullModel, AFlagHangsAsBeforeWhereNobodySawItGo) {
    constexpr f32 frame = 1 / 60.f, speed = 288;
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    DrawFor(model.get(), 1);
    const auto top = [&] {
        const GrBounds& flag = GrModelGet(MdlGet(model.get())->renderModel.get())->GetPartBounds(FLAG);
        return flag.half.z - flag.centre.z;
    };
    const f32 before = top();
    f32 x = 0;
    const auto go = [&](f32 way) { ModelSetPositionForward(model.get(), {x += way, 0, 0}, {0, 1, 0}); };
    for (const bool isSetBack : {false, true}) {
        while (!isSetBack && x < 18) {
            ModelAdvanceTime(frame);
            go(speed * frame);
            ModelRender(model.get(), nullptr, frame, 0);
        }
        if (isSetBack)
            go(-30);
        f32 highest = 0;
        for (u32 i = 0; i < 30; ++i) {
            DrawFor(model.get(), frame);
            highest = std::max(highest, top());
        }
        EXPECT_LT(highest, before + 6) << isSetBack;
    }
}

// As a cape does when its wearer gets up
TEST_F(FullModel, AFlagStaysDownWhenItsModelRisesInSlowFrames) {
    constexpr f32 frame = 0.12f;
    constexpr s32 frames = 6;
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    DrawFor(model.get(), 1);
    const auto top = [&] {
        const GrBounds& flag = GrModelGet(MdlGet(model.get())->renderModel.get())->GetPartBounds(FLAG);
        return flag.half.z - flag.centre.z;
    };
    const f32 before = top();
    for (s32 left = frames; left > -frames; --left) {
        const f32 tilt = PI / 2 * f32(std::max(left, 0)) / frames;
        ModelSetPositionFacing(model.get(), {}, {0, std::cos(tilt), std::sin(tilt)},
                               {0, std::sin(tilt), -std::cos(tilt)});
        DrawFor(model.get(), left == frames ? 2 : frame, nullptr, frame);
        if (left <= 0)
            EXPECT_LT(top(), before + 12) << left;
    }
}

// Its particles die out. Its groups go on meanwhile, and show parts when the sequence begins again.
TEST_F(FullModel, AStoppedModelStaysHidden) {
    const HandlePtr<HModel> model =
        Create(FullModelGeometry(false), FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
    DrawFor(model.get(), 0.7f);
    ModelGetEffectTimeLeft(model.get(), true);
    for (u32 frame = 0; frame < 30; ++frame) {
        DrawFor(model.get(), 1 / 60.f);
        for (u32 part : {WALL, DETAIL_WALL})
            EXPECT_FALSE(PartOf(model.get(), part).enabled) << part << " in frame " << frame;
    }
    EXPECT_TRUE(PartOf(model.get(), FLAG).enabled);
}

TEST_F(FullModel, ItIsHeardWhereItStands) {
    SndDevSetLoopback(true);
    SndInit(1);
    ASSERT_FALSE(SndIsOff());
    const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false);
    Write("Spark.mdl", FullModelFile(geometry, definition, Names(u"")));
    const struct { u32 flags; bool isApart, isHeard; } cases[] = {
        {0, false, true}, {MODEL_SILENT, false, false}, {0, true, false}};
    for (const auto& [flags, isApart, isHeard] : cases) {
        const HandlePtr<HModel> model = Create(geometry, definition, flags | MODEL_NO_IMPOSTOR, u"Spark.mdl");
        if (isApart)
            ModelIsolate(model.get());
        EXPECT_EQ(MdlGet(model.get())->creationEffect->sounds.size(), isApart ? 0u : 1u) << "of its effect";
        ModelSetPositionForward(model.get(), {20, 0, 0}, {1, 0, 0});
        const auto& sounds = MdlGet(model.get())->sounds;
        DrawFor(model.get(), 0.05f);
        EXPECT_EQ(HandleGet(MdlGet(model.get())->lights[0].get(), HandleKey("grlt"))->enabled, !isApart);
        EXPECT_EQ(sounds.size(), isHeard ? 1u : 0u) << "one for as long as it is there";
        size_t most = 0;                          // a busy decoder lets short sounds go
        for (u32 frame = 0; frame < 6; ++frame) {
            DrawFor(model.get(), 0.01f);
            most = std::max(most, sounds.size());
        }
        EXPECT_EQ(most, isHeard ? 2u : 0u) << "and one of its sequence";

        std::vector<Vec3> places;
        ModelFindLocations(model.get(), FULL_MODEL_PLACE, places);
        const Vec3 way = MdlGet(model.get())->ModelToWorld({-30, 10, -70}) - places.at(0);
        EXPECT_LT(Vec3Length(way), 0.5f) << "the bone has moved a little";
    }
    SndShutdown();
    SndDevSetLoopback(false);
}

// Each copy begins another one.
TEST_F(FullModel, AnEffectThatCreatesItselfComesToAnEnd) {
    const HandlePtr<HModel> model(ModelCreate(folder.Path(u"Effect.mdl").c_str(), {0, 0, 0}, MODEL_NO_IMPOSTOR));
    DrawFor(model.get(), 0.1f);
    u32 depth = 0;
    for (CModel* at = MdlGet(model.get()); at; at = at->creationEffect.Get())
        ++depth;
    EXPECT_EQ(depth, 9u);
}

TEST_F(FullModel, AFigureKeepsItsEffectWhenItIsDressedAnew) {
    Write("Skeleton.mdl", FullModelFile({}, FullModelDefinition(true), Names(u"Spark.mdl")));
    Write("Spark.mdl", FullModelFile(FullModelGeometry(false), FullModelDefinition(false), Names(u"")));
    Write("Part.mdl", FullModelFile(FullModelGeometry(true), {}, Names(u"")));
    const HandlePtr<HModel> figure(
        ModelCreateAssembled(folder.Path(u"Skeleton.mdl").c_str(), {0, 0, 0}, MODEL_SHOW_AT_ONCE));
    const std::u16string part = folder.Path(u"Part.mdl");
    const char16_t* const parts[] = {part.c_str()};
    ModelSetPartFiles(figure.get(), 1, parts);
    ASSERT_TRUE(ModelIsLoaded(figure.get()));
    const CModel* const effect = MdlGet(figure.get())->creationEffect.Get();
    EXPECT_TRUE(effect);
    DrawFor(figure.get(), 0.2f, "Dressed");
    ModelSetPartFiles(figure.get(), 1, parts);
    EXPECT_EQ(MdlGet(figure.get())->creationEffect.Get(), effect);
    DrawFor(figure.get(), 0.2f);
    EXPECT_EQ(MdlGet(figure.get())->childCount, 2u) << "and the one of its sequence";
}

// Whoever names a place that the skeleton doesn't have is left out, and the rest of the model is drawn.
TEST_F(FullModel, AnEffectWithoutAPlaceCostsOnlyItself) {
    constexpr u32 glow = 1, nowhere = 77;
    const auto bits = [](f32 value) { return std::bit_cast<u32>(value); };
    const struct { const char* what; std::vector<u32> words, damaged; u32 part; bool isDrawn; } cases[] = {
        {"ribbon's material", {0, glow, MDL_NO_BONE, 0}, {0, nowhere, MDL_NO_BONE, 0}, RIBBON, true},
        {"ribbon's edge", {0, 0, 2, 3}, {0, 0, 2, nowhere}, RIBBON, false},
        {"bolt's end", {1, 2, bits(1), bits(2)}, {nowhere, 2, bits(1), bits(2)}, BOLTS, false},
        {"what stands behind a source's place", {bits(5), 0, 0, 3}, {bits(5), 0, 0x12300, 3}, SPARKS, true},
        {"source", {bits(5), 0, 0, 3}, {bits(5), 0, nowhere, 3}, SPARKS, true},             // there is another one
        {"particles' size", {70, bits(6)}, {70, bits(-6)}, SPARKS, false},
    };
    for (const auto& c : cases) {
        std::vector<u8> geometry = FullModelGeometry(false);
        const auto found = std::ranges::search(geometry, std::as_bytes(std::span(c.words)), {}, [](u8 value) {
            return std::byte(value);
        });
        ASSERT_FALSE(found.empty()) << c.what;
        std::memcpy(found.data(), c.damaged.data(), found.size());
        const HandlePtr<HModel> model =
            Create(geometry, FullModelDefinition(false), MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR);
        ASSERT_TRUE(ModelIsLoaded(model.get())) << c.what;
        DrawFor(model.get(), 0.3f);
        EXPECT_EQ(!PartOf(model.get(), c.part).geometry->IsEmpty(), c.isDrawn) << c.what;
        ModelFlushCaches();
    }
}

// Models come from servers: whatever stands in them, the program goes on. The file's effect is a good one.
TEST_F(FullModel, NoDamageEndsTheProgram) {
    ImpostorSystemInit();
    const std::vector<u8> geometry = FullModelGeometry(false), definition = FullModelDefinition(false);
    {
        const HandlePtr<HModel> model = Create({1, 2, 3, 4, 5}, definition, 0);
        EXPECT_FALSE(ModelIsLoaded(model.get()));
        DrawFor(model.get(), 0.02f);
    }
    CRandomLcg random(1);
    u32 used = 0;
    constexpr u32 copies = 80;
    for (u32 copy = 0; copy < copies; ++copy) {
        std::vector<u8> chunks[] = {geometry, definition};
        std::vector<u8>& chunk = chunks[copy % 2];
        chunk[random.NextRange(4, u32(chunk.size()) - 1)] = u8(copy % 3 ? random.NextRange(0, 4) : random.NextU32());
        const HandlePtr<HModel> model =
            Create(chunks[0], chunks[1], copy % 4 ? u32(MODEL_SHOW_AT_ONCE) : 0, u"Effect.mdl");
        ModelPlaySequenceById(model.get(), FULL_MODEL_SEQUENCE + copy % 3, 0);
        ModelLayerSequence(model.get(), FULL_MODEL_SEQUENCE + 1, 0.5f, 0);
        DrawFor(model.get(), 0.04f);
        used += ModelIsLoaded(model.get());
        ModelFlushCaches();
    }
    EXPECT_GT(used, copies / 3);
    EXPECT_LT(used, copies);
    ImpostorSystemShutdown();
}
